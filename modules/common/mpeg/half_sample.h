// Prediction at whole and half sample positions, as H.263, MPEG-2 and MPEG-4 have it.
#pragma once

#include "common/base/types.h"

namespace orv::mpeg {

// The low bits of a vector's components.
enum HalfSample { WHOLE_SAMPLE, HALF_RIGHT, HALF_DOWN, HALF_CENTRE };

constexpr HalfSample HalfSampleOf(s32 x, s32 y) {
    return static_cast<HalfSample>((x & 1) + 2 * (y & 1));
}

// One component of the chroma vector in H.263 and MPEG-4: quarter positions move to the half between them.
constexpr s32 ChromaComponent(s32 luma) {
    return (luma >> 1) | (luma & 1);
}

using PixAvgKernel = void(u8* dst, ptrdiff_t dstStride, const u8* src, ptrdiff_t srcStride, s32 rounding);

namespace {  // the including file may be compiled for another processor

// Reads one column more for positions to the right, one row more for those below. A rounding of 1 rounds halves down.
// With kAverage the result is the mean, rounded up, of this prediction and the one that dst holds.
template <s32 kWidth, HalfSample kPosition, bool kAverage = false>
void Interpolate(u8* __restrict dst, ptrdiff_t dstStride, const u8* __restrict src, ptrdiff_t srcStride, s32 height,
                 s32 rounding) {
    for (s32 y = 0; y < height; ++y, dst += dstStride, src += srcStride) {
        for (s32 x = 0; x < kWidth; ++x) {
            s32 value = src[x];
            if (kPosition == HALF_RIGHT) value = (value + src[x + 1] + 1 - rounding) >> 1;
            if (kPosition == HALF_DOWN) value = (value + src[x + srcStride] + 1 - rounding) >> 1;
            if (kPosition == HALF_CENTRE)
                value = (value + src[x + 1] + src[x + srcStride] + src[x + srcStride + 1] + 2 - rounding) >> 2;
            dst[x] = static_cast<u8>(kAverage ? (dst[x] + value + 1) >> 1 : value);
        }
    }
}

// The same for a position that is known only at run time.
template <s32 kWidth, bool kAverage = false>
void InterpolateAt(HalfSample position, u8* dst, ptrdiff_t dstStride, const u8* src, ptrdiff_t srcStride, s32 height,
                   s32 rounding) {
    switch (position) {
        case WHOLE_SAMPLE:
            return Interpolate<kWidth, WHOLE_SAMPLE, kAverage>(dst, dstStride, src, srcStride, height, rounding);
        case HALF_RIGHT:
            return Interpolate<kWidth, HALF_RIGHT, kAverage>(dst, dstStride, src, srcStride, height, rounding);
        case HALF_DOWN:
            return Interpolate<kWidth, HALF_DOWN, kAverage>(dst, dstStride, src, srcStride, height, rounding);
        case HALF_CENTRE:
            return Interpolate<kWidth, HALF_CENTRE, kAverage>(dst, dstStride, src, srcStride, height, rounding);
    }
}

// A block of a fixed size, as the tables of the decoders hold it.
template <s32 kWidth, s32 kHeight, HalfSample kPosition>
void PixAvg(u8* dst, ptrdiff_t dstStride, const u8* src, ptrdiff_t srcStride, s32 rounding) {
    Interpolate<kWidth, kPosition>(dst, dstStride, src, srcStride, kHeight, rounding);
}

}  // namespace
}  // namespace orv::mpeg
