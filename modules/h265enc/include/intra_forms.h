// What the portable and the fast forms of the angular predictors have in common.
#pragma once

#include "h265enc/include/kernels.h"

namespace orv::h265enc {
namespace {  // the including file may be compiled for another processor

inline const h265::IntraReferences& H265EncGetRealRefPtr(const H265EncLumaReferences& references, s32 mode,
                                                         s32 log2Size) {
    return h265::UsesSmoothedReferences(mode, log2Size) ? references.smoothed : references.plain;
}

// The horizontal modes are predicted like vertical ones, and then turned.
template <h265::IntraAngularKernel kPredict, h265::TransposeKernel kTranspose>
void H265EncIntraPredAng(u8* dst, ptrdiff_t stride, const h265::IntraReferences& references, s32 log2Size, s32 mode,
                         bool edgeFilter) {
    if (mode >= h265::kIntraDiagonal) return kPredict(dst, stride, references, log2Size, mode, edgeFilter);
    alignas(16) u8 transposed[kMaxCtuSize * kMaxCtuSize];
    const s32 size = 1 << log2Size;
    kPredict(transposed, size, references, log2Size, mode, edgeFilter);
    kTranspose(dst, stride, transposed, size, size);
}

template <class Predict>
[[gnu::always_inline]] inline void PredictSevenAngles(u8* blocks, const H265EncLumaReferences& references,
                                                      Predict predict) {
    constexpr s32 kLog2Size = 4, kSize = 16;
#pragma GCC unroll 7
    for (const s32 mode : H265EncAngs16Modes) {
        predict(blocks, kSize, H265EncGetRealRefPtr(references, mode, kLog2Size), mode);
        blocks += kSize * kSize;
    }
}

}  // namespace
}  // namespace orv::h265enc
