// Prediction from two references or with weights: each reference is interpolated into intermediates (see
// interpolation.h), which are then combined into samples.
#pragma once

#include "h265dec/include/kernels.h"

namespace orv::h265dec {
namespace {  // the including file may be compiled for another processor

using namespace h265;

// How the sums of a first pass, and those of a second, become intermediates.
constexpr auto kLessOffset = [](s32 sum) { return static_cast<s16>(sum - kIntermediateOffset); };
// The taps of a filter add up to 64, so a constant part of the input passes the second pass
// unchanged. The offset that the first pass took out stays out and must not be subtracted again
// here.
constexpr auto kScaledBack = [](s32 sum) { return static_cast<s16>(sum >> 6); };

inline void H265DecBiFilterYMC_c(s16* dst, ptrdiff_t dstStride, const u8* src, ptrdiff_t srcStride, s32 width,
                                 s32 height, s32 fraction, bool vertical) {
    // The step between taps picks the direction: 1 filters along the row, srcStride down the
    // column. The source must be readable beyond the block on that axis.
    FilterBlock<kLumaTaps>(dst, dstStride, src, srcStride, width, height, fraction, vertical ? srcStride : 1,
                           kLessOffset);
}

inline void H265DecBiFilterCMC_c(s16* dst, ptrdiff_t dstStride, const u8* src, ptrdiff_t srcStride, s32 width,
                                 s32 height, s32 fraction, bool vertical) {
    FilterBlock<kChromaTaps>(dst, dstStride, src, srcStride, width, height, fraction, vertical ? srcStride : 1,
                             kLessOffset);
}

inline void H265DecBiFilterLumaVer_c(s16* dst, ptrdiff_t dstStride, const s16* src, ptrdiff_t srcStride, s32 width,
                                     s32 height, s32 fraction) {
    // The taps reach above and below the block, so the first pass must have filled those rows too.
    FilterBlock<kLumaTaps>(dst, dstStride, src, srcStride, width, height, fraction, srcStride, kScaledBack);
}

inline void H265DecBiFilterCVer_c(s16* dst, ptrdiff_t dstStride, const s16* src, ptrdiff_t srcStride, s32 width,
                                  s32 height, s32 fraction) {
    FilterBlock<kChromaTaps>(dst, dstStride, src, srcStride, width, height, fraction, srcStride, kScaledBack);
}

// Takes the intermediates' own offsets out, puts the references' in, and rounds.
constexpr s32 WeightBias(H265DecWpEntry ofA, H265DecWpEntry ofB, s32 log2Denominator) {
    // Offsets count in samples, so they are scaled up for the later shift by log2Denominator + 7.
    // With a denominator of 0 and offsets 3 and 5 this part is 9 * 64 = 576, or 4.5 samples: their
    // average and the rounding half.
    return (ofA.weight + ofB.weight) * kIntermediateOffset + (ofA.offset + ofB.offset + 1) * (64 << log2Denominator);
}

inline void H265DecAddWeightBi_c(u8* __restrict dst, ptrdiff_t dstStride, const s16* a, const s16* b,
                                 ptrdiff_t srcStride, s32 width, s32 height, H265DecWpEntry ofA, H265DecWpEntry ofB,
                                 s32 log2Denominator) {
    const s32 bias = WeightBias(ofA, ofB, log2Denominator);
    for (s32 y = 0; y < height; ++y, dst += dstStride, a += srcStride, b += srcStride)
        for (s32 x = 0; x < width; ++x)
            dst[x] = ClipU8((a[x] * ofA.weight + b[x] * ofB.weight + bias) >> (log2Denominator + 7));
}

inline void H265DecAddWeightUni_c(u8* __restrict dst, ptrdiff_t dstStride, const s16* src, ptrdiff_t srcStride,
                                  s32 width, s32 height, H265DecWpEntry entry, s32 log2Denominator) {
    // The shift is at least 6, so `half` is valid for a denominator of 0 too. There a restored
    // value of 6400 with weight 2 and offset 10 gives (12800 + 32) >> 6 = 200, then 210.
    const s32 shift = log2Denominator + 6, half = 1 << (shift - 1);
    for (s32 y = 0; y < height; ++y, dst += dstStride, src += srcStride)
        for (s32 x = 0; x < width; ++x)
            dst[x] = ClipU8((((src[x] + kIntermediateOffset) * entry.weight + half) >> shift) + entry.offset);
}

inline void H265DecGetWeightedAverage_c(u8* dst, ptrdiff_t dstStride, const s16* a, const s16* b, ptrdiff_t srcStride,
                                        s32 width, s32 height) {
    // With these weights the shift is 7 and halves round up: restored values of 6400 and 6592,
    // samples 100 and 103, give (12992 + 64) >> 7 = 102.
    H265DecAddWeightBi_c(dst, dstStride, a, b, srcStride, width, height, {1, 0}, {1, 0}, 0);
}

}  // namespace
}  // namespace orv::h265dec
