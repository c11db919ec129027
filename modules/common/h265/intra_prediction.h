// H.265 intra prediction of square blocks from 4x4 on, up to the 64x64 that an encoder may want for its estimates.
#pragma once

#include <algorithm>
#include <array>
#include <cstdlib>
#include <cstring>

#include "common/h265/tables.h"

namespace orv::h265 {

enum IntraMode : s32 {
    kIntraPlanar = 0,
    kIntraDc = 1,
    kIntraHorizontal = 10,
    kIntraDiagonal = 18,
    kIntraVertical = 26
};

// Each line starts with the corner and goes on for twice the block's side. SIMD forms read into the rest. The sample
// behind the last is set too: the steepest modes give it a weight of 0, but a memory checker would mark all it touches.
struct IntraReferences {
    static constexpr s32 kLine = 1 + 2 * 64 + 15;
    u8 above[kLine], left[kLine];
};

using IntraKernel = void(u8* dst, ptrdiff_t stride, const IntraReferences& references, s32 log2Size);

// The modes below kIntraDiagonal come out transposed. Luma blocks below 32x32 take the edge filter.
using IntraAngularKernel = void(u8* dst, ptrdiff_t stride, const IntraReferences& references, s32 log2Size, s32 mode,
                                bool edgeFilter);

// dst may not overlap src.
using TransposeKernel = void(u8* dst, ptrdiff_t dstStride, const u8* src, ptrdiff_t srcStride, s32 size);

// From the modes to the left and above, DC where there is none.
constexpr std::array<s32, 3> MostProbableModes(s32 left, s32 above) {
    if (left == above && left <= kIntraDc) return {kIntraPlanar, kIntraDc, kIntraVertical};
    if (left == above) return {left, 2 + (left + 29) % 32, 2 + (left - 1) % 32};
    if (left != kIntraPlanar && above != kIntraPlanar) return {left, above, kIntraPlanar};
    return {left, above, left + above == kIntraPlanar + kIntraDc ? kIntraVertical : kIntraDc};
}

namespace {  // the including file may be compiled for another processor

// For luma.
inline bool UsesSmoothedReferences(s32 mode, s32 log2Size) {
    if (mode == kIntraDc || log2Size == 2 || log2Size > 5) return false;
    const s32 distance = std::min(std::abs(mode - kIntraHorizontal), std::abs(mode - kIntraVertical));
    return distance > (log2Size == 3 ? 7 : log2Size == 4 ? 1 : 0);
}

inline void SmoothLine(u8* __restrict out, const u8* line, s32 length, bool straight) {
    if (straight)
        for (s32 i = 1; i < 64; ++i)
            out[i] = static_cast<u8>(((64 - i) * line[0] + i * line[64] + 32) >> 6);
    else
        for (s32 i = 1; i <= length; ++i)  // whole vectors, though the last sample stays as it is
            out[i] = static_cast<u8>((line[i - 1] + 2 * line[i] + line[i + 1] + 2) >> 2);
    out[length] = line[length];
}

// The frame of both forms of the smoothing; smoothLine is called like SmoothLine.
template <class Line>
[[gnu::always_inline]] inline void SmoothBothLines(IntraReferences& out, const IntraReferences& in, s32 log2Size,
                                                   bool strongSmoothing, Line smoothLine) {
    const auto nearlyStraight = [](const u8* line) { return std::abs(line[0] + line[64] - 2 * line[32]) < 8; };
    const bool straight = strongSmoothing && log2Size == 5 && nearlyStraight(in.above) && nearlyStraight(in.left);
    const s32 length = 2 << log2Size;
    smoothLine(out.above, in.above, length, straight);
    smoothLine(out.left, in.left, length, straight);
    out.above[1 + length] = out.left[1 + length] = 0;
    out.above[0] = out.left[0] =
        straight ? in.above[0] : static_cast<u8>((in.left[1] + 2 * in.above[0] + in.above[1] + 2) >> 2);
}

// With strongSmoothing the nearly straight lines of a 32x32 block become straight.
inline void SmoothReferences(IntraReferences& out, const IntraReferences& in, s32 log2Size, bool strongSmoothing) {
    SmoothBothLines(out, in, log2Size, strongSmoothing, SmoothLine);
}

// Calls form.template operator()<kLog2Size>(), so that the compiler knows the size.
template <class Form>
[[gnu::always_inline]] inline void WithBlockSize(s32 log2Size, Form form) {
    switch (log2Size) {
        case 2:
            return form.template operator()<2>();
        case 3:
            return form.template operator()<3>();
        case 4:
            return form.template operator()<4>();
        case 5:
            return form.template operator()<5>();
        default:
            return form.template operator()<6>();
    }
}

inline void IntraPlanar(u8* dst, ptrdiff_t stride, const IntraReferences& references, s32 log2Size) {
    WithBlockSize(log2Size, [&]<s32 kLog2Size>() {
        constexpr s32 kSize = 1 << kLog2Size;
        const s32 right = references.above[1 + kSize], bottom = references.left[1 + kSize];
        s16 sums[kSize], steps[kSize], leftWeights[kSize];  // the sums lack only the share of the left column
        for (s32 x = 0; x < kSize; ++x) {
            sums[x] = static_cast<s16>(kSize * references.above[1 + x] + (x + 1) * right + kSize);
            steps[x] = static_cast<s16>(bottom - references.above[1 + x]);
            leftWeights[x] = static_cast<s16>(kSize - 1 - x);
        }
        for (s32 y = 0; y < kSize; ++y) {
            const u8 left = references.left[1 + y];
            u8* const row = dst + y * stride;
#pragma GCC unroll 1  // or the compiler takes it apart before it can make vectors of it
            for (s32 x = 0; x < kSize; ++x) {
                sums[x] = static_cast<s16>(sums[x] + steps[x]);
                row[x] = static_cast<u8>(static_cast<u16>(sums[x] + leftWeights[x] * left) >> (kLog2Size + 1));
            }
        }
    });
}

inline void IntraDc(u8* dst, ptrdiff_t stride, const IntraReferences& references, s32 log2Size) {
    WithBlockSize(log2Size, [&]<s32 kLog2Size>() {
        constexpr s32 kSize = 1 << kLog2Size;
        s32 sum = kSize;
        for (s32 i = 1; i <= kSize; ++i)
            sum += references.above[i] + references.left[i];
        for (s32 y = 0; y < kSize; ++y)
            std::memset(dst + y * stride, sum >> (kLog2Size + 1), kSize);
    });
}

// Follows IntraDc in luma blocks below 32x32.
inline void FilterDcEdges(u8* dst, ptrdiff_t stride, const IntraReferences& references, s32 log2Size) {
    const s32 dc = dst[0];
    for (s32 i = 1; i < 1 << log2Size; ++i) {
        dst[i] = static_cast<u8>((references.above[1 + i] + 3 * dc + 2) >> 2);
        dst[i * stride] = static_cast<u8>((references.left[1 + i] + 3 * dc + 2) >> 2);
    }
    dst[0] = static_cast<u8>((references.above[1] + 2 * dc + references.left[1] + 2) >> 2);
}

// The frame of both angular forms: row(dst, samples, fraction) fills a row from between samples[x] and samples[x + 1].
template <s32 kSize, class Row>
[[gnu::always_inline]] inline void AngularRows(u8* dst, ptrdiff_t stride, const IntraReferences& references, s32 mode,
                                               bool edgeFilter, Row row) {
    const u8* main = mode >= kIntraDiagonal ? references.above : references.left;
    const u8* const side = mode >= kIntraDiagonal ? references.left : references.above;
    const s32 angle = kIntraAngle[mode];
    u8 extended[2 * kSize + 16];
    if (angle < 0) {
        std::memcpy(extended + kSize, main, kSize + 16);
        for (s32 k = -1; k > -kSize && k > (kSize * angle) >> 5; --k)
            extended[kSize + k] = side[(k * kInverseAngle[mode] + 128) >> 8];
        main = extended + kSize;
    }
    for (s32 y = 0, position = angle; y < kSize; ++y, position += angle)
        row(dst + y * stride, main + 1 + (position >> 5), position & 31);
    if (angle != 0 || !edgeFilter) return;
    for (s32 y = 0; y < kSize; ++y)
        dst[y * stride] = ClipU8(main[1] + ((side[1 + y] - side[0]) >> 1));
}

inline void IntraAngular(u8* dst, ptrdiff_t stride, const IntraReferences& references, s32 log2Size, s32 mode,
                         bool edgeFilter) {
    WithBlockSize(log2Size, [&]<s32 kLog2Size>() {
        AngularRows<1 << kLog2Size>(
            dst, stride, references, mode, edgeFilter, [](u8* __restrict row, const u8* samples, s32 fraction) {
                for (s32 x = 0; x < 1 << kLog2Size; ++x)
                    row[x] = static_cast<u8>(((32 - fraction) * samples[x] + fraction * samples[x + 1] + 16) >> 5);
            });
    });
}

inline void TransposeBlock(u8* dst, ptrdiff_t dstStride, const u8* src, ptrdiff_t srcStride, s32 size) {
    for (s32 y = 0; y < size; ++y)
        for (s32 x = 0; x < size; ++x)
            dst[y * dstStride + x] = src[x * srcStride + y];
}

}  // namespace
}  // namespace orv::h265
