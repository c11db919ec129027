// The entries of the kernel table that have an SSE2 form.
#include "common/mpeg/block_store_simd.h"
#include "common/mpeg/dequantise_simd.h"
#include "common/mpeg/half_sample_simd.h"
#include "common/transform/ap922_sse2.h"
#include "mpeg4dec/include/kernel_forms.h"

namespace orv::mpeg4dec {
namespace {

using enum mpeg::HalfSample;

// Supplies SSE2 kernels for the decoder and enters them in its table. This one runs a block
// through the AP-922 inverse transform and adds the rows to the prediction that already stands at
// dst, so dst is both input and output. It serves as a slot of its own and as the building block
// of the macroblock form.
[[gnu::flatten]] void Mp4DecAddiDCT8x8Stride_sse2(s16* block, u8* dst, ptrdiff_t stride) {
    simd::Vector rows[8];
    Ap922Inverse(block, true, rows);
    simd::AddRows(dst, stride, dst, stride, rows);
}

}  // namespace

// The blocks lie one behind the other with 64 coefficients each, so block 2 starts at coefficient
// 128. A count of 0 or less does nothing.
void MP4DecIDCT8x8Multi_sse2(s16* blocks, s32 count) {
    for (s32 i = 0; i < count; ++i)
        InverseDctAp922_sse2(blocks + 64 * i);
}

// Slots that are not named here keep what the table already holds, so their forms have to come
// from elsewhere.
void Mp4DecInitSSE2Functions(Mp4DecKernelTable& table) {
    table.Mp4DecDeblockHorEdge = Mp4DecDeblockHorEdge_sse2;
    table.Mp4DecTranspose16x16 = Mp4DecTranspose16x16_sse2;
    table.Mp4DecTranspose8x8 = Mp4DecTranspose8x8_sse2;
    table.Mp4DecPixAvgC8x4 = simd::PixAvg<8, 4, HALF_CENTRE>;
    table.Mp4DecPixAvgV8x4 = simd::PixAvg<8, 4, HALF_DOWN>;
    table.Mp4DecPixAvgH8x4 = simd::PixAvg<8, 4, HALF_RIGHT>;
    table.Mp4DecPixAvgC8x8 = simd::PixAvg<8, 8, HALF_CENTRE>;
    table.Mp4DecPixAvgV8x8 = simd::PixAvg<8, 8, HALF_DOWN>;
    table.Mp4DecPixAvgH8x8 = simd::PixAvg<8, 8, HALF_RIGHT>;
    table.Mp4DecPixAvgC16x16 = simd::PixAvg<16, 16, HALF_CENTRE>;
    table.Mp4DecPixAvgV16x16 = simd::PixAvg<16, 16, HALF_DOWN>;
    table.Mp4DecPixAvgH16x16 = simd::PixAvg<16, 16, HALF_RIGHT>;
    table.Mp4DecAddBlock8x8 = simd::Mp4DecAddBlock8x8_sse2;
    table.Mp4DecPutBlock8x8 = simd::Mp4DecPutBlock8x8_sse2;
    // Copies share the template of the averages; the whole-sample position leaves nothing to
    // interpolate.
    table.Mp4DecCopyBlock8x4 = simd::PixAvg<8, 4, WHOLE_SAMPLE>;
    table.Mp4DecCopyBlock8x8 = simd::PixAvg<8, 8, WHOLE_SAMPLE>;
    table.Mp4DecCopyBlock16x16 = simd::PixAvg<16, 16, WHOLE_SAMPLE>;
    table.Mp4DecIQuantNonIntra8x8 = simd::Mp4DecIQuantNonIntra8x8_sse2;
    table.Mp4DecIQuantIntra8x8 = simd::Mp4DecIQuantIntra8x8_sse2;
    table.Mp4DecH263DequantInter = simd::Mp4DecH263DequantInter_sse2;
    table.Mp4DecH263DequantIntra = simd::Mp4DecH263DequantIntra_sse2;
    table.Mp4DecAddiDCTMB = Mp4DecAddiDCTMB<Mp4DecAddiDCT8x8Stride_sse2>;
    table.Mp4DecAddiDCT8x8Stride = Mp4DecAddiDCT8x8Stride_sse2;
    table.Mp4DecIDCT8x8 = InverseDctAp922_sse2;
}

}  // namespace orv::mpeg4dec
