// The portable kernels between samples and events.
#include "common/mpeg/dequantise.h"
#include "common/mpegenc/events.h"
#include "common/mpegenc/residual.h"
#include "common/transform/chen_wang.h"
#include "common/transform/forward_dct.h"
#include "h263enc/include/encoder.h"
#include "h263enc/include/kernels.h"

namespace orv::h263enc {

// Turns samples into levels and events, and levels back into samples, in plain C++. The encoder
// subtracts and transforms, quantises, dequantises and adds the inverse transform to the
// prediction, each step working on a block of 64 values. This form ignores the smallest coded size
// and answers true, so its coefficients are always there to be quantised.
bool H263SubDCT8x8Stride_c(s16* block, const Samples& cur, const u8* pred, ptrdiff_t predStride, s32) {
    Subtract8x8(block, cur.first, cur.stride, pred, predStride);
    DCT8x8_c(block);
    return true;
}

void H263AddiDCT8x8Stride_c(s16* block, const Samples& rec, const u8* pred, ptrdiff_t predStride) {
    IDCT8x8_c(block);
    Reconstruct8x8(block, rec.first, rec.stride, pred, predStride);
}

// The DC has its own step of 8, rounded to nearest: 1003 gives 1007 / 8 = 125. The answer covers
// the AC levels only, so false still leaves a DC to send.
bool H263QuantIntra_c(s16* levels, const s16* block, s32 qp) {
    levels[0] = IntraDcLevel(block[0]);
    return Quantise(levels, block, 1, qp, 0, kLargestLevel);
}

bool H263QuantInter_c(s16* levels, const s16* block, s32 qp) {
    return Quantise(levels, block, 0, qp, InterDeadZone(qp), kLargestLevel);
}

void H263DequantIntra_c(s16* block, const s16* levels, s32 qp, s32 dcScaler) {
    mpeg::Mp4DecH263DequantIntra_c(block, levels, qp, dcScaler);
}

void H263DequantInter_c(s16* block, const s16* levels, s32 qp) {
    mpeg::Mp4DecH263DequantInter_c(block, levels, qp);
}

void H263CodeCoeffInter_c(BitWriter& writer, const s16* levels) {
    WriteBlockEvents(levels, ScanMask(levels), false, writer);
}

void CodeCoeffIntra_c(BitWriter& writer, const s16* levels) {
    WriteBlockEvents(levels, ScanMask(levels), true, writer);
}

}  // namespace orv::h263enc
