// H.265 prediction from one reference between its samples: 8 taps at quarter samples for luma, 4 taps at eighth
// samples for chroma. With a fraction in both directions the horizontal pass leaves an intermediate, its sums less
// kIntermediateOffset, for the vertical pass. Strides count elements; widths are even.
#pragma once

#include "common/h265/tables.h"

namespace orv::h265 {

// The number of taps also selects the table in FilterTaps, so it stands for luma or chroma
// throughout.
constexpr s32 kLumaTaps = 8, kChromaTaps = 4;
// Centres the sums around 0 so that they fit s16 with room for overshoot: flat areas of 0 and 255
// sum to 0 and 16320 and are kept as -8192 and 8128.
constexpr s32 kIntermediateOffset = 8192;

using FilterSamplesKernel = void(u8* dst, ptrdiff_t dstStride, const u8* src, ptrdiff_t srcStride, s32 width,
                                 s32 height, s32 fraction, bool vertical);
using FilterToIntermediateKernel = void(s16* dst, ptrdiff_t dstStride, const u8* src, ptrdiff_t srcStride, s32 width,
                                        s32 height, s32 fraction);
using FilterIntermediateKernel = void(u8* dst, ptrdiff_t dstStride, const s16* src, ptrdiff_t srcStride, s32 width,
                                      s32 height, s32 fraction);
using ScaleSamplesKernel = void(s16* dst, ptrdiff_t dstStride, const u8* src, ptrdiff_t srcStride, s32 width,
                                s32 height);
using RoundIntermediateKernel = void(u8* dst, ptrdiff_t dstStride, const s16* src, ptrdiff_t srcStride, s32 width,
                                     s32 height);

namespace {  // the including file may be compiled for another processor

template <s32 kTaps>
const s8* FilterTaps(s32 fraction) {
    // The fraction is an unchecked row index. The taps of a row add up to 64, which the shifts by
    // 6 undo.
    return kTaps == kLumaTaps ? kLumaFilter[fraction] : kChromaFilter[fraction];
}

// One loop serves both directions: `step` is the distance between taps, 1 along a row or srcStride
// down a column, and `finish` turns the raw sum into the output type. dst must not overlap src,
// because of __restrict.
template <s32 kTaps, class Out, class In, class Finish>
void FilterBlock(Out* __restrict dst, ptrdiff_t dstStride, const In* src, ptrdiff_t srcStride, s32 width, s32 height,
                 s32 fraction, ptrdiff_t step, Finish finish) {
    const s8* const taps = FilterTaps<kTaps>(fraction);
    for (s32 y = 0; y < height; ++y, dst += dstStride, src += srcStride)
        for (s32 x = 0; x < width; ++x) {
            // Taps reach from kTaps / 2 - 1 elements before the position to kTaps / 2 after it: -3
            // to 4 for luma, -1 to 2 for chroma. The caller must have these readable around the
            // whole block.
            s32 sum = 0;
            for (s32 k = 0; k < kTaps; ++k)
                sum += taps[k] * src[x + (k + 1 - kTaps / 2) * step];
            dst[x] = finish(sum);
        }
}

template <s32 kTaps>
void FilterSamples(u8* dst, ptrdiff_t dstStride, const u8* src, ptrdiff_t srcStride, s32 width, s32 height,
                   s32 fraction, bool vertical) {
    // Division by 64, rounded: a flat 100 sums to 6400, and 6432 >> 6 is 100 again. Clipping is
    // needed because negative taps let sums overshoot.
    FilterBlock<kTaps>(dst, dstStride, src, srcStride, width, height, fraction, vertical ? srcStride : 1,
                       [](s32 sum) { return ClipU8((sum + 32) >> 6); });
}

// Horizontally; fraction 0 only scales the samples.
template <s32 kTaps>
void FilterToIntermediate(s16* dst, ptrdiff_t dstStride, const u8* src, ptrdiff_t srcStride, s32 width, s32 height,
                          s32 fraction) {
    FilterBlock<kTaps>(dst, dstStride, src, srcStride, width, height, fraction, 1,
                       [](s32 sum) { return static_cast<s16>(sum - kIntermediateOffset); });
}

// Vertically.
template <s32 kTaps>
void FilterIntermediate(u8* dst, ptrdiff_t dstStride, const s16* src, ptrdiff_t srcStride, s32 width, s32 height,
                        s32 fraction) {
    // The taps multiply the missing offset by 64 as well, so 64 * kIntermediateOffset restores it.
    // The shift removes the factor 64 of both passes, and 2048 is half of 4096. A flat 100 arrives
    // as -1792, sums to -114688 and gives 411648 >> 12 = 100.
    FilterBlock<kTaps>(dst, dstStride, src, srcStride, width, height, fraction, srcStride,
                       [](s32 sum) { return ClipU8((sum + 64 * kIntermediateOffset + 2048) >> 12); });
}

// Samples as intermediates, without a filter.
inline void H265DecBiMemCopyStride_c(s16* __restrict dst, ptrdiff_t dstStride, const u8* src, ptrdiff_t srcStride,
                                     s32 width, s32 height) {
    // Same scale and offset as a filtered intermediate: 100 becomes 6400 - 8192 = -1792.
    for (s32 y = 0; y < height; ++y, dst += dstStride, src += srcStride)
        for (s32 x = 0; x < width; ++x)
            dst[x] = static_cast<s16>(64 * src[x] - kIntermediateOffset);
}

inline void RoundIntermediate(u8* __restrict dst, ptrdiff_t dstStride, const s16* src, ptrdiff_t srcStride, s32 width,
                              s32 height) {
    // Takes back offset and scale where no vertical pass follows: -1792 + 8192 + 32 = 6432, and
    // 6432 >> 6 = 100. Filtered intermediates can still lie outside the sample range, hence the
    // clip.
    for (s32 y = 0; y < height; ++y, dst += dstStride, src += srcStride)
        for (s32 x = 0; x < width; ++x)
            dst[x] = ClipU8((src[x] + kIntermediateOffset + 32) >> 6);
}

}  // namespace
}  // namespace orv::h265
