// The samples of a macroblock, from its prediction and its blocks.
#include "h263dec/include/blocks.h"
#include "h263dec/include/kernels.h"

namespace orv::h263dec {
namespace {

using Table = H263DecKernelTable;

// By mpeg::HalfSample.
using Predictors = PixAvgKernel* Table::*[4];
// Predict indexes this with the value of mpeg::HalfSample, so the order is fixed: whole sample,
// half to the right, half down, both.
constexpr Predictors kLumaPredictors = {&Table::H263DecMemCopy16x16MC, &Table::H263DecPixAvgH16x16,
                                        &Table::H263DecPixAvgV16x16, &Table::H263DecPixAvgC16x16};
constexpr Predictors kChromaPredictors = {&Table::H263DecMemCopy8x8, &Table::H263DecPixAvgH8x8,
                                          &Table::H263DecPixAvgV8x8, &Table::H263DecPixAvgC8x8};

// Moves the source by the whole part of the vector and leaves the half part to the kernel. The
// shift rounds down: x = -3 starts 2 samples to the left, and the half step to the right gives
// -1.5. A division would start at -1 and end at -0.5.
void Predict(const Predictors& predictors, u8* dst, const u8* colocated, ptrdiff_t stride, s32 x, s32 y, s32 rounding) {
    const auto kernel = H263DecDspTable.*predictors[mpeg::HalfSampleOf(x, y)];
    kernel(dst, stride, colocated + (y >> 1) * stride + (x >> 1), stride, rounding);
}

}  // namespace

// Takes all six blocks without asking for the pattern, since an intra block has at least its DC.
void H263DecReconIntraMB(H263DecHandle& decoder, const Macroblock& mb) {
    const mpeg::BlockPlaces places(mb.place, decoder.current.l32Stride);
    for (s32 index = 0; index < 6; ++index) {
        H263DecDspTable.H263DecIDCT8x8(decoder.coefficients[index]);
        H263DecDspTable.H263DecPutBlock8x8(places.samples[index], decoder.coefficients[index], places.Stride(index));
    }
}

// With cbp 0 the prediction alone is the result. KeepMacroblock relies on this, with the vector
// set to zero first.
void H263DecReconInterMB(H263DecHandle& decoder, const Macroblock& mb, u32 cbp) {
    const H263DecFrame& reference = decoder.reference;
    const mpeg::MacroblockPlace from = reference.At(mb.column, mb.row);
    const auto [x, y] = mb.info->vector;
    const s32 chromaX = mpeg::ChromaComponent(x), chromaY = mpeg::ChromaComponent(y);
    const s32 rounding = decoder.header.rounding;
    Predict(kLumaPredictors, mb.place.pu8MbY, from.pu8MbY, reference.l32Stride, x, y, rounding);
    Predict(kChromaPredictors, mb.place.pu8MbU, from.pu8MbU, reference.ChromaStride(), chromaX, chromaY, rounding);
    Predict(kChromaPredictors, mb.place.pu8MbV, from.pu8MbV, reference.ChromaStride(), chromaX, chromaY, rounding);

    const mpeg::BlockPlaces places(mb.place, reference.l32Stride);
    // Coded blocks are stored without gaps: with only blocks 1 and 4 coded, they are
    // coefficients[0] and [1].
    for (s32 packed = 0; cbp; ++packed) {
        s16* const block = decoder.coefficients[packed];
        const s32 index = mpeg::TakeCodedBlock(cbp);
        // BlockQuant needs the block's index, which is known here; without this mode the
        // coefficients go to the transform as they are.
        if (decoder.header.modifiedQuantisation)
            H263DecDspTable.H263DecDequantInter(block, block, BlockQuant(decoder, index));
        H263DecDspTable.H263DecIDCT8x8(block);
        H263DecDspTable.H263DecAddBlock8x8(places.samples[index], block, places.Stride(index));
    }
}

}  // namespace orv::h263dec
