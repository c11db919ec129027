// The SSE2 kernels between samples and events.
#include "common/mpeg/block_store.h"
#include "common/mpegenc/events_simd.h"
#include "common/mpegenc/residual_simd.h"
#include "common/transform/ap922_sse2.h"
#include "h263enc/include/encoder.h"
#include "h263enc/include/kernels.h"

namespace orv::h263enc {

[[gnu::flatten]] bool H263SubDCT8x8Stride_sse2(s16* block, const Samples& cur, const u8* pred, ptrdiff_t predStride,
                                               s32 smallestCoded) {
    simd::Vector rows[8];
    simd::SubtractRows(rows, cur.first, cur.stride, pred, predStride);
    if (smallestCoded > 0 && simd::Energy(rows) <= FaintEnergy(smallestCoded)) return false;
    Ap922Forward(rows);
    simd::StoreBlock(block, rows);
    return true;
}

[[gnu::flatten]] void H263AddiDCT8x8Stride_sse2(s16* block, const Samples& rec, const u8* pred, ptrdiff_t predStride) {
    simd::Vector rows[8];
    Ap922Inverse(block, true, rows);
    simd::AddRows(rec.first, rec.stride, pred, predStride, rows);
}

bool H263QuantIntra_sse2(s16* levels, const s16* block, s32 qp) {
    simd::Vector rows[8];
    simd::LoadBlock(block, rows);
    const s32 dc = simd::TakeDc(rows);
    const bool coded = simd::QuantiseRows<kLargestLevel>(levels, rows, qp, 0);
    if (!coded) mpeg::ClearBlock(levels);
    simd::Store16(levels, _mm_insert_epi16(simd::Load16(levels), IntraDcLevel(dc), 0));
    return coded;
}

bool H263QuantInter_sse2(s16* levels, const s16* block, s32 qp) {
    simd::Vector rows[8];
    simd::LoadBlock(block, rows);
    return simd::QuantiseRows<kLargestLevel>(levels, rows, qp, qp / 2);
}

void H263DequantIntra_sse2(s16* block, const s16* levels, s32 qp, s32 dcScaler) {
    simd::H263DequantIntra(block, levels, qp, dcScaler);
}

void H263DequantInter_sse2(s16* block, const s16* levels, s32 qp) {
    simd::H263DequantInter(block, levels, qp);
}

void H263CodeCoeffInter_sse2(BitWriter& writer, const s16* levels) {
    WriteBlockEvents(levels, simd::ScanMask(levels), false, writer);
}

void CodeCoeffIntra_sse2(BitWriter& writer, const s16* levels) {
    WriteBlockEvents(levels, simd::ScanMask(levels), true, writer);
}

}  // namespace orv::h263enc
