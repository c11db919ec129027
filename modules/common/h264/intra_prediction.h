// Intra prediction of H.264, written into the picture, by the modes of intra_modes.h.
//
// Only the samples that a mode needs are used. Other modes write nothing.
#pragma once

#include <cstring>

#include "common/base/types.h"
#include "common/h264/intra_modes.h"

namespace orv::h264 {
namespace {

inline u8 Average2(s32 a, s32 b) {
    return static_cast<u8>((a + b + 1) >> 1);
}

inline u8 Average3(s32 a, s32 b, s32 c) {
    return static_cast<u8>((a + 2 * b + c + 2) >> 2);
}

// The sum stays unrounded, so that callers can add two sums and round once.
inline s32 SumOf(const u8* samples, s32 count) {
    s32 sum = 0;
    for (s32 i = 0; i < count; ++i)
        sum += samples[i];
    return sum;
}

inline void FillBlock(u8* dst, ptrdiff_t stride, s32 width, s32 height, s32 value) {
    for (s32 y = 0; y < height; ++y, dst += stride)
        std::memset(dst, value, static_cast<size_t>(width));
}

inline void PredictVertical(u8* dst, ptrdiff_t stride, s32 size, const u8* top) {
    for (s32 y = 0; y < size; ++y, dst += stride)
        std::memcpy(dst, top, static_cast<size_t>(size));
}

inline void PredictHorizontal(u8* dst, ptrdiff_t stride, s32 size, const u8* left) {
    for (s32 y = 0; y < size; ++y, dst += stride)
        std::memset(dst, left[y], static_cast<size_t>(size));
}

// The samples around a block of N x N in one row: left column from below, corner, upper row and beyond. The ends are
// prolonged with their last sample, which is what the diagonal modes want.
template <s32 N>
struct IntraEdge {
    // For N = 4 these are 18 bytes: left(7) to left(0) in bytes 0 to 7, the corner in byte 8 and
    // top(0) to top(8) in bytes 9 to 17.
    u8 samples[4 * N + 2];

    u8* corner() { return samples + 2 * N; }
    u8& top(s32 i) { return corner()[1 + i]; }    // up to 2N
    u8& left(s32 i) { return corner()[-1 - i]; }  // up to 2N - 1
};

// Computes each sample from two or three neighbours that follow each other in the row of
// IntraEdge. As the row runs through the corner, a diagonal can pass from the left column to the
// upper row without a special case.
template <s32 N>
void PredictDirectional(s32 mode, u8* dst, ptrdiff_t stride, IntraEdge<N>& edge) {
    // p[0] is the corner, p[1 + i] is top(i) and p[-1 - i] is left(i).
    const u8* const p = edge.corner();
    const auto top = [&](s32 i) { return edge.top(i); };
    const auto left = [&](s32 i) { return edge.left(i); };
    for (s32 y = 0; y < N; ++y, dst += stride) {
        for (s32 x = 0; x < N; ++x) {
            const s32 right = x - (y >> 1), down = y - (x >> 1), across = 2 * x - y, below = 2 * y - x;
            const s32 i = mode == intra_block::kHorizontalUp ? y + (x >> 1) : x + (y >> 1);
            switch (mode) {
                case intra_block::kDownLeft:
                    // The last sample of the block reads up to top(2N), for N = 4 top(3 + 3 + 2) =
                    // top(8). This is why the row has one entry more above than on the left.
                    dst[x] = Average3(top(x + y), top(x + y + 1), top(x + y + 2));
                    break;
                case intra_block::kDownRight:
                    dst[x] = Average3(p[x - y - 1], p[x - y], p[x - y + 1]);
                    break;
                case intra_block::kVerticalRight:
                    // Samples whose direction meets the left column come first. For x = 0, y = 2,
                    // across is -2, and p[-2], p[-1] and p[0] are left(1), left(0) and the corner.
                    // An across of -1 belongs to the odd lines below and centres on the corner.
                    dst[x] = across < -1 ? Average3(p[across], p[across + 1], p[across + 2])
                             : y & 1     ? Average3(p[right - 1], p[right], p[right + 1])
                                         : Average2(p[right], p[right + 1]);
                    break;
                case intra_block::kHorizontalDown:
                    // The mirror image of vertical right: for x = 2, y = 0, below is -2, and the
                    // samples are top(1), top(0) and the corner.
                    dst[x] = below < -1 ? Average3(p[-below], p[-below - 1], p[-below - 2])
                             : x & 1    ? Average3(p[1 - down], p[-down], p[-down - 1])
                                        : Average2(p[-down], p[-down - 1]);
                    break;
                case intra_block::kVerticalLeft:
                    dst[x] = y & 1 ? Average3(top(i), top(i + 1), top(i + 2)) : Average2(top(i), top(i + 1));
                    break;
                default:
                    // This is horizontal up, the one mode left. It reads past left(N - 1), where
                    // the prolonged samples make the block run out flat: with N = 4, x = 1 and y =
                    // 3 it averages left(3) with its own copies.
                    dst[x] = x & 1 ? Average3(left(i), left(i + 1), left(i + 2)) : Average2(left(i), left(i + 1));
            }
        }
    }
}

// The modes of 4x4 and 8x8 blocks from samples that are ready for use.
template <s32 N>
void PredictFromEdge(s32 mode, u8* dst, ptrdiff_t stride, IntraEdge<N>& edge) {
    // The edge stores the left column backwards, while the helpers want it from above. The upper
    // row already ascends and can be used in place.
    u8 left[N];
    for (s32 i = 0; i < N; ++i)
        left[i] = edge.left(i);
    const u8* const top = &edge.top(0);
    switch (mode) {
        case intra_block::kVertical:
            return PredictVertical(dst, stride, N, top);
        case intra_block::kHorizontal:
            return PredictHorizontal(dst, stride, N, left);
        case intra_block::kDc:
            // The added N is half the divisor, so this rounds to nearest.
            return FillBlock(dst, stride, N, N, (SumOf(top, N) + SumOf(left, N) + N) / (2 * N));
        case intra_block::kDcLeft:
            return FillBlock(dst, stride, N, N, (SumOf(left, N) + N / 2) / N);
        case intra_block::kDcTop:
            return FillBlock(dst, stride, N, N, (SumOf(top, N) + N / 2) / N);
        case intra_block::kDc128:
            return FillBlock(dst, stride, N, N, 128);
        // The caller has already put copies of the last upper sample where those above right
        // belong, so the plain mode does the rest.
        case intra_block::kDownLeftNoTopRight:
            return PredictDirectional(intra_block::kDownLeft, dst, stride, edge);
        case intra_block::kVerticalLeftNoTopRight:
            return PredictDirectional(intra_block::kVerticalLeft, dst, stride, edge);
        default:
            if (mode >= intra_block::kDownLeft && mode <= intra_block::kHorizontalUp)
                PredictDirectional(mode, dst, stride, edge);
    }
}

// Relies on the order of the enum, in which the three modes that cross the corner follow each
// other.
constexpr bool UsesCorner(s32 mode) {
    return mode >= intra_block::kDownRight && mode <= intra_block::kHorizontalDown;
}
constexpr bool UsesTop(s32 mode) {
    using namespace intra_block;
    return mode != kHorizontal && mode != kHorizontalUp && mode != kDcLeft && mode != kDc128;
}
constexpr bool UsesLeft(s32 mode) {
    using namespace intra_block;
    return mode == kHorizontal || mode == kDc || UsesCorner(mode) || mode == kHorizontalUp || mode == kDcLeft;
}
// The modes without top right are left out, which keeps the callers from reading samples that they
// lack.
constexpr bool UsesTopRight(s32 mode) {
    return mode == intra_block::kDownLeft || mode == intra_block::kVerticalLeft;
}

// `top` holds 4 samples, and 4 more for the modes that use those above right.
inline void PredictIntra4x4(s32 mode, u8* dst, ptrdiff_t stride, const u8* top, const u8* left, u8 corner) {
    // Entries that the mode does not use stay 0; `top` and `left` are read just for modes that
    // need them.
    IntraEdge<4> edge = {};
    *edge.corner() = corner;
    if (UsesTop(mode)) {
        const s32 count = UsesTopRight(mode) ? 8 : 4;
        // Without the samples above right, entries 4 to 8 repeat top[3]; with them, entry 8 alone
        // repeats top[7].
        for (s32 i = 0; i <= 8; ++i)
            edge.top(i) = top[i < count ? i : count - 1];
    }
    if (UsesLeft(mode))
        for (s32 i = 0; i < 8; ++i)
            edge.left(i) = left[i < 4 ? i : 3];
    PredictFromEdge(mode, dst, stride, edge);
}

// Filters the neighbours first. `top` holds 8 samples, and 8 more with `hasTopRight`.
inline void PredictIntra8x8(s32 mode, u8* dst, ptrdiff_t stride, const u8* top, const u8* left, u8 corner,
                            bool hasCorner, bool hasTopRight) {
    IntraEdge<8> edge = {};
    if (UsesTop(mode)) {
        u8 row[18];  // one sample before, one behind
        // Without a corner the first sample takes its place and weighs three times: (3 * top[0] +
        // top[1] + 2) >> 2.
        row[0] = hasCorner ? corner : top[0];
        // Prolonging happens before the filter, so without samples above right top(7) becomes
        // (top[6] + 3 * top[7] + 2) >> 2, and the entries behind it equal the unfiltered top[7].
        for (s32 i = 0; i < 17; ++i)
            row[1 + i] = hasTopRight ? top[i < 16 ? i : 15] : top[i < 8 ? i : 7];
        for (s32 i = 0; i < 16; ++i)
            edge.top(i) = Average3(row[i], row[i + 1], row[i + 2]);
        // Read by down left alone, for its last sample at x = y = 7.
        edge.top(16) = edge.top(15);
    }
    if (UsesLeft(mode)) {
        edge.left(0) = Average3(hasCorner ? corner : left[0], left[0], left[1]);
        for (s32 i = 1; i < 7; ++i)
            edge.left(i) = Average3(left[i - 1], left[i], left[i + 1]);
        edge.left(7) = Average3(left[6], left[7], left[7]);
        // Here the filtered last sample is repeated, unlike in the upper row, where the unfiltered
        // one is.
        for (s32 i = 8; i < 16; ++i)
            edge.left(i) = edge.left(7);
    }
    // Takes the unfiltered neighbours, not edge.top(0) and edge.left(0). It does not look at
    // `hasCorner`: these modes require a corner.
    if (UsesCorner(mode)) *edge.corner() = Average3(top[0], corner, left[0]);
    PredictFromEdge(mode, dst, stride, edge);
}

// Plane prediction of 16x16 luma and 8x8 chroma blocks.
template <s32 N>
void PredictPlane(u8* dst, ptrdiff_t stride, const u8* top, const u8* left, u8 corner) {
    constexpr s32 kHalf = N / 2;
    s32 h = 0, v = 0;
    for (s32 i = 1; i <= kHalf; ++i) {
        // The pairs lie symmetrically around sample kHalf - 1. For i = kHalf, near is -1, which
        // stands for the corner.
        const s32 far = kHalf - 1 + i, near = kHalf - 1 - i;
        h += i * (top[far] - (near < 0 ? corner : top[near]));
        v += i * (left[far] - (near < 0 ? corner : left[near]));
    }
    // The slopes are in 1/32 of a sample value. For N = 16 and a row that rises by 2 per sample, h
    // = 4 * (1 + 4 + ... + 64) = 816 and b = 4112 >> 6 = 64, which is 2 again.
    const s32 b = N == 16 ? (5 * h + 32) >> 6 : (17 * h + 16) >> 5;
    const s32 c = N == 16 ? (5 * v + 32) >> 6 : (17 * v + 16) >> 5;
    // The value at the upper left sample, with 16 for rounding. The plane is anchored at x = y =
    // kHalf - 1, where it equals the mean of the last upper and the last left sample.
    const s32 start = 16 * (top[N - 1] + left[N - 1]) + 16 - (kHalf - 1) * (b + c);
    for (s32 y = 0; y < N; ++y, dst += stride)
        for (s32 x = 0; x < N; ++x)
            dst[x] = ClipU8((start + b * x + c * y) >> 5);
}

inline void PredictIntra16x16(s32 mode, u8* dst, ptrdiff_t stride, const u8* top, const u8* left, u8 corner) {
    switch (mode) {
        case intra_16x16::kVertical:
            return PredictVertical(dst, stride, 16, top);
        case intra_16x16::kHorizontal:
            return PredictHorizontal(dst, stride, 16, left);
        case intra_16x16::kDc:
            return FillBlock(dst, stride, 16, 16, (SumOf(top, 16) + SumOf(left, 16) + 16) >> 5);
        case intra_16x16::kPlane:
            return PredictPlane<16>(dst, stride, top, left, corner);
        case intra_16x16::kDcLeft:
            return FillBlock(dst, stride, 16, 16, (SumOf(left, 16) + 8) >> 4);
        case intra_16x16::kDcTop:
            return FillBlock(dst, stride, 16, 16, (SumOf(top, 16) + 8) >> 4);
        case intra_16x16::kDc128:
            return FillBlock(dst, stride, 16, 16, 128);
    }
}

// One plane of 8x8 samples; DC prediction works on its four quarters.
inline void PredictIntraChroma(s32 mode, u8* dst, ptrdiff_t stride, const u8* top, const u8* left, u8 corner) {
    const auto fill = [&](s32 x, s32 y, s32 value) { FillBlock(dst + x + y * stride, stride, 4, 4, value); };
    switch (mode) {
        case intra_chroma::kDc:
            // The quarters on the diagonal average both neighbours. The other two use just the
            // side they touch: upper right the samples above, lower left those beside it.
            fill(0, 0, (SumOf(top, 4) + SumOf(left, 4) + 4) >> 3);
            fill(4, 0, (SumOf(top + 4, 4) + 2) >> 2);
            fill(0, 4, (SumOf(left + 4, 4) + 2) >> 2);
            fill(4, 4, (SumOf(top + 4, 4) + SumOf(left + 4, 4) + 4) >> 3);
            return;
        case intra_chroma::kHorizontal:
            return PredictHorizontal(dst, stride, 8, left);
        case intra_chroma::kVertical:
            return PredictVertical(dst, stride, 8, top);
        case intra_chroma::kPlane:
            return PredictPlane<8>(dst, stride, top, left, corner);
        case intra_chroma::kDcLeft:
            // Without upper samples the two halves each take the mean of the four left samples
            // beside them, so the block has two values and not one.
            FillBlock(dst, stride, 8, 4, (SumOf(left, 4) + 2) >> 2);
            return FillBlock(dst + 4 * stride, stride, 8, 4, (SumOf(left + 4, 4) + 2) >> 2);
        case intra_chroma::kDcTop:
            FillBlock(dst, stride, 4, 8, (SumOf(top, 4) + 2) >> 2);
            return FillBlock(dst + 4, stride, 4, 8, (SumOf(top + 4, 4) + 2) >> 2);
        case intra_chroma::kDc128:
            return FillBlock(dst, stride, 8, 8, 128);
    }
}

}  // namespace
}  // namespace orv::h264
