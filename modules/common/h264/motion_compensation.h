// Sample interpolation of H.264 and the averages and weights of its inter prediction.
#pragma once

#include <cstring>

#include "common/base/types.h"

namespace orv::h264 {
namespace {

// The half-sample filter over six samples `step` apart, of which `p` is the third.
template <class Sample>
s32 SixTap(const Sample* p, ptrdiff_t step) {
    return p[-2 * step] + p[3 * step] - 5 * (p[-step] + p[2 * step]) + 20 * (p[0] + p[step]);
}

// Samples halfway to the right neighbour, to the lower one, and between four.
template <s32 kWidth>
void HalfHorizontal(u8* dst, ptrdiff_t dstStride, const u8* src, ptrdiff_t srcStride, s32 height) {
    for (s32 y = 0; y < height; ++y, dst += dstStride, src += srcStride)
        for (s32 x = 0; x < kWidth; ++x)
            dst[x] = ClipU8((SixTap(src + x, 1) + 16) >> 5);
}

template <s32 kWidth>
void HalfVertical(u8* dst, ptrdiff_t dstStride, const u8* src, ptrdiff_t srcStride, s32 height) {
    for (s32 y = 0; y < height; ++y, dst += dstStride, src += srcStride)
        for (s32 x = 0; x < kWidth; ++x)
            dst[x] = ClipU8((SixTap(src + x, srcStride) + 16) >> 5);
}

template <s32 kWidth>
void HalfCentre(u8* dst, ptrdiff_t dstStride, const u8* src, ptrdiff_t srcStride, s32 height) {
    for (s32 y = 0; y < height; ++y, dst += dstStride, src += srcStride) {
        s16 sums[kWidth + 5];
        for (s32 x = 0; x < kWidth + 5; ++x)
            sums[x] = static_cast<s16>(SixTap(src + x - 2, srcStride));
        for (s32 x = 0; x < kWidth; ++x)
            dst[x] = ClipU8((SixTap(sums + x + 2, 1) + 512) >> 10);
    }
}

// dst = (a + b + 1) >> 1; dst may be a.
inline void AverageBlocks(const u8* a, ptrdiff_t strideA, const u8* b, ptrdiff_t strideB, u8* dst, ptrdiff_t dstStride,
                          s32 width, s32 height) {
    for (s32 y = 0; y < height; ++y, a += strideA, b += strideB, dst += dstStride)
        for (s32 x = 0; x < width; ++x)
            dst[x] = static_cast<u8>((a[x] + b[x] + 1) >> 1);
}

// Luma prediction at quarter-sample position (xFrac, yFrac) right of and below `src`. Quarter samples are averages of
// the two nearest whole or half samples. Reads two samples more above and left, three below and right.
template <s32 kWidth>
void InterpolateLuma(u8* dst, ptrdiff_t dstStride, const u8* src, ptrdiff_t srcStride, s32 xFrac, s32 yFrac,
                     s32 height) {
    const u8* const nearestColumn = src + (xFrac == 3);
    const u8* const nearestRow = yFrac == 3 ? src + srcStride : src;
    u8 second[kWidth * 16];
    const auto average = [&](const u8* other, ptrdiff_t otherStride) {
        AverageBlocks(dst, dstStride, other, otherStride, dst, dstStride, kWidth, height);
    };

    if (xFrac == 0 && yFrac == 0) {
        for (s32 y = 0; y < height; ++y, dst += dstStride, src += srcStride)
            std::memcpy(dst, src, kWidth);
    } else if (yFrac == 0) {
        HalfHorizontal<kWidth>(dst, dstStride, src, srcStride, height);
        if (xFrac != 2) average(nearestColumn, srcStride);
    } else if (xFrac == 0) {
        HalfVertical<kWidth>(dst, dstStride, src, srcStride, height);
        if (yFrac != 2) average(nearestRow, srcStride);
    } else if (xFrac == 2 || yFrac == 2) {
        HalfCentre<kWidth>(dst, dstStride, src, srcStride, height);
        if (xFrac == 2 && yFrac == 2) return;
        if (xFrac == 2)
            HalfHorizontal<kWidth>(second, kWidth, nearestRow, srcStride, height);
        else
            HalfVertical<kWidth>(second, kWidth, nearestColumn, srcStride, height);
        average(second, kWidth);
    } else {
        HalfHorizontal<kWidth>(dst, dstStride, nearestRow, srcStride, height);
        HalfVertical<kWidth>(second, kWidth, nearestColumn, srcStride, height);
        average(second, kWidth);
    }
}

// Chroma prediction at eighth-sample position (dx, dy). Reads one sample more to the right and below.
template <s32 kWidth>
void InterpolateChroma(u8* dst, ptrdiff_t dstStride, const u8* src, ptrdiff_t srcStride, s32 dx, s32 dy, s32 height) {
    const s32 a = (8 - dx) * (8 - dy), b = dx * (8 - dy), c = (8 - dx) * dy, d = dx * dy;
    for (s32 y = 0; y < height; ++y, dst += dstStride, src += srcStride) {
        const u8* const below = src + srcStride;
        for (s32 x = 0; x < kWidth; ++x)
            dst[x] = static_cast<u8>((a * src[x] + b * src[x + 1] + c * below[x] + d * below[x + 1] + 32) >> 6);
    }
}

// dst = Clip1(((dst * weight + 2^(d - 1)) >> d) + offset), without rounding for d = 0.
inline void WeightBlock(u8* dst, ptrdiff_t stride, s32 width, s32 height, s32 weight, s32 offset, s32 log2Denominator) {
    const s32 round = (1 << log2Denominator) >> 1;
    for (s32 y = 0; y < height; ++y, dst += stride)
        for (s32 x = 0; x < width; ++x)
            dst[x] = ClipU8(((dst[x] * weight + round) >> log2Denominator) + offset);
}

// dst = Clip1(((dst * w0 + other * w1 + 2^(shift - 1)) >> shift) + offset).
inline void WeightTwoBlocks(u8* dst, ptrdiff_t stride, const u8* other, ptrdiff_t otherStride, s32 width, s32 height,
                            s32 w0, s32 w1, s32 offset, s32 shift) {
    const s32 round = (1 << shift) >> 1;
    for (s32 y = 0; y < height; ++y, dst += stride, other += otherStride)
        for (s32 x = 0; x < width; ++x)
            dst[x] = ClipU8(((dst[x] * w0 + other[x] * w1 + round) >> shift) + offset);
}

}  // namespace
}  // namespace orv::h264
