// H.265 prediction from two references or with weights: each reference is interpolated into intermediates (see
// interpolation.h), which are then combined into samples.
#pragma once

#include "common/h265/interpolation.h"

namespace orv::h265 {

// For one plane of one reference: -128 to 255, and -128 to 127.
struct Weight {
    s16 weight, offset;
};

using ScaleSamplesKernel = void(s16* dst, ptrdiff_t dstStride, const u8* src, ptrdiff_t srcStride, s32 width,
                                s32 height);
using FilterPreciselyKernel = void(s16* dst, ptrdiff_t dstStride, const u8* src, ptrdiff_t srcStride, s32 width,
                                   s32 height, s32 fraction, bool vertical);
using RefilterKernel = void(s16* dst, ptrdiff_t dstStride, const s16* src, ptrdiff_t srcStride, s32 width, s32 height,
                            s32 fraction);
using AverageKernel = void(u8* dst, ptrdiff_t dstStride, const s16* a, const s16* b, ptrdiff_t srcStride, s32 width,
                           s32 height);
// A single weighted prediction is the same as two equal ones.
using WeighKernel = void(u8* dst, ptrdiff_t dstStride, const s16* a, const s16* b, ptrdiff_t srcStride, s32 width,
                         s32 height, Weight ofA, Weight ofB, s32 log2Denominator);

namespace {  // the including file may be compiled for another processor

inline void ScaleSamples(s16* __restrict dst, ptrdiff_t dstStride, const u8* src, ptrdiff_t srcStride, s32 width,
                         s32 height) {
    for (s32 y = 0; y < height; ++y, dst += dstStride, src += srcStride)
        for (s32 x = 0; x < width; ++x)
            dst[x] = static_cast<s16>(64 * src[x] - kIntermediateOffset);
}

// With a fraction in one direction.
template <s32 kTaps>
void FilterPrecisely(s16* dst, ptrdiff_t dstStride, const u8* src, ptrdiff_t srcStride, s32 width, s32 height,
                     s32 fraction, bool vertical) {
    FilterBlock<kTaps>(dst, dstStride, src, srcStride, width, height, fraction, vertical ? srcStride : 1,
                       [](s32 sum) { return static_cast<s16>(sum - kIntermediateOffset); });
}

// The vertical pass of two fractions.
template <s32 kTaps>
void Refilter(s16* dst, ptrdiff_t dstStride, const s16* src, ptrdiff_t srcStride, s32 width, s32 height, s32 fraction) {
    FilterBlock<kTaps>(dst, dstStride, src, srcStride, width, height, fraction, srcStride,
                       [](s32 sum) { return static_cast<s16>(sum >> 6); });
}

// Takes the intermediates' own offsets out, puts the references' in, and rounds.
constexpr s32 WeightBias(Weight ofA, Weight ofB, s32 log2Denominator) {
    return (ofA.weight + ofB.weight) * kIntermediateOffset + (ofA.offset + ofB.offset + 1) * (64 << log2Denominator);
}

inline void Weigh(u8* __restrict dst, ptrdiff_t dstStride, const s16* a, const s16* b, ptrdiff_t srcStride, s32 width,
                  s32 height, Weight ofA, Weight ofB, s32 log2Denominator) {
    const s32 bias = WeightBias(ofA, ofB, log2Denominator);
    for (s32 y = 0; y < height; ++y, dst += dstStride, a += srcStride, b += srcStride)
        for (s32 x = 0; x < width; ++x)
            dst[x] = ClipU8((a[x] * ofA.weight + b[x] * ofB.weight + bias) >> (log2Denominator + 7));
}

inline void Average(u8* dst, ptrdiff_t dstStride, const s16* a, const s16* b, ptrdiff_t srcStride, s32 width,
                    s32 height) {
    Weigh(dst, dstStride, a, b, srcStride, width, height, {1, 0}, {1, 0}, 0);
}

}  // namespace
}  // namespace orv::h265
