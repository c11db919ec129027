// The way of a block from samples to levels and back, compiled once for SSE2 and once for SSSE3.
#pragma once

#include "common/base/copy_plane.h"
#include "common/mpeg/block_store.h"
#include "common/mpegenc/residual_simd.h"
#include "common/transform/ap922_sse2.h"
#include "mpeg4enc/include/kernels.h"

namespace orv::mpeg4enc {
namespace {

[[gnu::flatten]] inline bool TransformIntra(const Samples& src, s16* levels, s32 qp, s32 dcScaler, const Samples& rec) {
    simd::Vector rows[8];
    simd::SubtractRows(rows, src.first, src.stride, kZeroRow, 0);
    Ap922Forward(rows);
    const s32 dc = simd::TakeDc(rows);
    const bool coded = simd::QuantiseRows(levels, rows, qp, 0);
    if (!coded) mpeg::ClearBlock(levels);
    alignas(16) s16 block[64];
    simd::H263DequantInter(block, levels, qp);
    levels[0] = static_cast<s16>(DivideRounded(dc, dcScaler));
    simd::Store16(block, _mm_insert_epi16(simd::Load16(block), mpeg::SaturateCoefficient(levels[0] * dcScaler), 0));
    Ap922Inverse(block, true, rows);
    simd::PutRows(rec.first, rec.stride, rows);
    return coded;
}

[[gnu::flatten]] inline bool TransformInter(const Samples& src, const Samples& pred, s16* levels, s32 qp,
                                            const Samples& rec) {
    simd::Vector rows[8];
    simd::SubtractRows(rows, src.first, src.stride, pred.first, pred.stride);
    if (simd::Energy(rows) > FaintEnergy(2 * qp + qp / 2)) {
        Ap922Forward(rows);
        if (simd::QuantiseRows(levels, rows, qp, qp / 2)) {
            alignas(16) s16 block[64];
            simd::H263DequantInter(block, levels, qp);
            Ap922Inverse(block, true, rows);
            simd::AddRows(rec.first, rec.stride, pred.first, pred.stride, rows);
            return true;
        }
    }
    CopyPlane(pred.first, pred.stride, rec.first, rec.stride, 8, 8);
    return false;
}

}  // namespace
}  // namespace orv::mpeg4enc
