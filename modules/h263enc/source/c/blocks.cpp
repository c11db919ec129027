// The portable kernels between samples and events.
#include "common/mpeg/dequantise.h"
#include "common/mpegenc/events.h"
#include "common/mpegenc/residual.h"
#include "common/transform/chen_wang.h"
#include "common/transform/forward_dct.h"
#include "h263enc/include/encoder.h"
#include "h263enc/include/kernels.h"

namespace orv::h263enc {

bool H263SubDCT8x8Stride_c(s16* block, const Samples& cur, const u8* pred, ptrdiff_t predStride, s32) {
    Subtract8x8(block, cur.first, cur.stride, pred, predStride);
    ForwardDct_c(block);
    return true;
}

void H263AddiDCT8x8Stride_c(s16* block, const Samples& rec, const u8* pred, ptrdiff_t predStride) {
    InverseDctChenWang(block);
    Reconstruct8x8(block, rec.first, rec.stride, pred, predStride);
}

bool H263QuantIntra_c(s16* levels, const s16* block, s32 qp) {
    levels[0] = IntraDcLevel(block[0]);
    return Quantise(levels, block, 1, qp, 0, kLargestLevel);
}

bool H263QuantInter_c(s16* levels, const s16* block, s32 qp) {
    return Quantise(levels, block, 0, qp, qp / 2, kLargestLevel);
}

void H263DequantIntra_c(s16* block, const s16* levels, s32 qp, s32 dcScaler) {
    mpeg::H263DequantIntra(block, levels, qp, dcScaler);
}

void H263DequantInter_c(s16* block, const s16* levels, s32 qp) {
    mpeg::H263DequantInter(block, levels, qp);
}

void H263CodeCoeffInter_c(BitWriter& writer, const s16* levels) {
    WriteBlockEvents(levels, ScanMask(levels), false, writer);
}

void CodeCoeffIntra_c(BitWriter& writer, const s16* levels) {
    WriteBlockEvents(levels, ScanMask(levels), true, writer);
}

}  // namespace orv::h263enc
