// The way of a block from samples to levels and back, compiled once for SSE2 and once for SSSE3.
#pragma once

#include "common/base/copy_plane.h"
#include "common/mpegenc/ap922_blocks_simd.h"
#include "mpeg4enc/include/kernels.h"

namespace orv::mpeg4enc {
namespace {

[[gnu::flatten]] inline bool TransformIntra(const Samples& src, s16* levels, s32 qp, s32 dcScaler, const Samples& rec) {
    simd::Vector rows[8];
    simd::Mp4EncSubDCT8x8Stride_sse2_intrinsic(rows, src, kZeroRow, 0, 0);
    const auto dcLevel = [dcScaler](s32 dc) { return DivideRounded(dc, dcScaler); };
    const bool coded = simd::Mp4EncQuantIntra_sse2<kAnyLevel>(levels, rows, qp, dcLevel);
    alignas(16) s16 block[64];
    simd::Mp4DecH263DequantIntra_sse2(block, levels, qp, dcScaler);
    Ap922Inverse(block, true, rows);
    simd::PutRows(rec.first, rec.stride, rows);
    return coded;
}

[[gnu::flatten]] inline bool TransformInter(const Samples& src, const Samples& pred, s16* levels, s32 qp,
                                            const Samples& rec) {
    simd::Vector rows[8];
    if (!simd::Mp4EncSubDCT8x8Stride_sse2_intrinsic(rows, src, pred.first, pred.stride, SmallestCodedInter(qp)) ||
        !simd::Mp4EncQuantInter_sse2<kAnyLevel>(levels, rows, qp)) {
        CopyPlane(pred.first, pred.stride, rec.first, rec.stride, 8, 8);
        return false;
    }
    alignas(16) s16 block[64];
    simd::Mp4DecH263DequantInter_sse2(block, levels, qp);
    simd::Mp4EncAddiDCT8x8Stride_sse2_intrinsic(block, rec, pred.first, pred.stride);
    return true;
}

}  // namespace
}  // namespace orv::mpeg4enc
