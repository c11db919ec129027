// The steps of a block of H.263 or MPEG-4 around the transforms of AP-922, which keep it in eight registers.
#pragma once

#include "common/mpeg/block_store.h"
#include "common/mpegenc/frames.h"
#include "common/mpegenc/residual_simd.h"
#include "common/transform/ap922_sse2.h"

namespace orv::simd {
namespace {

// The coefficients of cur - pred. False, and none made, when all would lie below `smallestCoded`; 0 asks for them
// anyway.
[[gnu::always_inline]] inline bool Mp4EncSubDCT8x8Stride_sse2_intrinsic(Vector (&rows)[8], const mpegenc::Samples& cur,
                                                                        const u8* pred, ptrdiff_t predStride,
                                                                        s32 smallestCoded) {
    SubtractRows(rows, cur.first, cur.stride, pred, predStride);
    if (smallestCoded > 0 && Energy(rows) <= mpegenc::FaintEnergy(smallestCoded)) return false;
    Ap922Forward(rows);
    return true;
}

[[gnu::always_inline]] inline void Mp4EncAddiDCT8x8Stride_sse2_intrinsic(const s16* block, const mpegenc::Samples& rec,
                                                                         const u8* pred, ptrdiff_t predStride) {
    Vector rows[8];
    Ap922Inverse(block, true, rows);
    AddRows(rec.first, rec.stride, pred, predStride, rows);
}

// Stores all levels, the DC as dcLevel(coefficient) makes it. Answers whether another is left.
template <s32 kLargestLevel, class DcLevel>
[[gnu::always_inline]] inline bool Mp4EncQuantIntra_sse2(s16* levels, Vector (&rows)[8], s32 qp, DcLevel dcLevel) {
    const s32 dc = TakeDc(rows);
    const bool coded = QuantiseRows<kLargestLevel>(levels, rows, qp, 0);
    if (!coded) mpeg::ClearBlock(levels);
    Store16(levels, _mm_insert_epi16(Load16(levels), static_cast<s16>(dcLevel(dc)), 0));
    return coded;
}

// When no level is left, none is stored.
template <s32 kLargestLevel>
[[gnu::always_inline]] inline bool Mp4EncQuantInter_sse2(s16* levels, const Vector (&rows)[8], s32 qp) {
    return QuantiseRows<kLargestLevel>(levels, rows, qp, mpegenc::InterDeadZone(qp));
}

}  // namespace
}  // namespace orv::simd
