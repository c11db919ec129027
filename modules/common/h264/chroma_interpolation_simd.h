// Chroma interpolation of H.264 for files with SSE2 or SSSE3 instructions. A vector holds eight columns of one plane or
// four of both.
#pragma once

#include <utility>

#ifdef __SSSE3__
#include <tmmintrin.h>
#endif

#include "common/simd/vectors.h"

namespace orv::h264 {
namespace {

using simd::Vector;

#ifdef __SSSE3__

// Each sample beside its right neighbour.
inline Vector WithNeighbours(Vector samples, Vector right) {
    // Interleaves the bytes as s0 r0 s1 r1 and so on, so that one multiply-add can weigh both
    // samples of a pair.
    return _mm_unpacklo_epi8(samples, right);
}

// left * sample + right * neighbour
class PairWeights {
 public:
    // The left weight goes into the low byte of each word and the right one into the high byte,
    // matching the order of the interleaved pairs.
    PairWeights(s32 left, s32 right) : weights_(_mm_set1_epi16(static_cast<s16>(left | right << 8))) {}
    // The samples count as unsigned and the weights as signed bytes. Weights that add up to 64
    // keep each sum at 64 * 255 = 16320 or less, so the saturating addition never clips.
    Vector operator()(Vector pairs) const { return _mm_maddubs_epi16(pairs, weights_); }

 private:
    Vector weights_;
};

#else

// SSE2 has no multiply-add for bytes, so sample and neighbour stay apart as 16-bit words, each
// with its own multiplication.
struct SamplePairs {
    Vector samples, right;
};

inline SamplePairs WithNeighbours(Vector samples, Vector right) {
    return {simd::LowWords(samples), simd::LowWords(right)};
}

class PairWeights {
 public:
    PairWeights(s32 left, s32 right)
        : left_(_mm_set1_epi16(static_cast<s16>(left))), right_(_mm_set1_epi16(static_cast<s16>(right))) {}
    Vector operator()(const SamplePairs& pairs) const {
        return _mm_add_epi16(_mm_mullo_epi16(pairs.samples, left_), _mm_mullo_epi16(pairs.right, right_));
    }

 private:
    Vector left_, right_;
};

#endif

// (sum + 32) >> 6
inline Vector RoundChroma(Vector sum) {
#ifdef __SSSE3__
    // The instruction gives (sum * 512 + 16384) >> 15, which equals (sum + 32) >> 6. A sum of 96
    // becomes 49152, then 65536 >> 15 = 2.
    return _mm_mulhrs_epi16(sum, _mm_set1_epi16(1 << 9));
#else
    return _mm_srli_epi16(_mm_add_epi16(sum, _mm_set1_epi16(32)), 6);
#endif
}

// load(offset) gives eight samples, store(offset, words) takes them. A whole-sample position in one direction leaves a
// blend of two neighbours.
template <class Load, class Store>
[[gnu::always_inline]] inline void InterpolateChromaColumns(ptrdiff_t dstStride, ptrdiff_t srcStride, s32 dx, s32 dy,
                                                            s32 height, Load load, Store store) {
    ptrdiff_t src = 0, dst = 0;
    // With one offset zero, two of the four bilinear weights vanish. For dx = 3 and dy = 0 the
    // others are 8 * 5 = 40 and 8 * 3 = 24. With both zero they are 64 and 0, which returns the
    // samples unchanged, though the right neighbours are still loaded.
    if (dx == 0 || dy == 0) {
        const PairWeights weights(8 * (8 - dx - dy), 8 * (dx + dy));
        const ptrdiff_t other = dy == 0 ? 1 : srcStride;
        for (s32 y = 0; y < height; ++y, src += srcStride, dst += dstStride)
            store(dst, RoundChroma(weights(WithNeighbours(load(src), load(src + other)))));
        return;
    }
    // The four weights add up to 64: dx = 2 and dy = 3 give 30 and 10 for the upper row, 18 and 6
    // for the lower.
    const PairWeights upper((8 - dx) * (8 - dy), dx * (8 - dy)), lower((8 - dx) * dy, dx * dy);
    // Each row's pairs are kept for the next turn, where they are the upper ones, so a row is
    // loaded once. In all, height + 1 rows are read, and one column to the right of the block.
    auto row = WithNeighbours(load(0), load(1));
    for (s32 y = 0; y < height; ++y, dst += dstStride) {
        src += srcStride;
        const auto next = WithNeighbours(load(src), load(src + 1));
        store(dst, RoundChroma(_mm_add_epi16(upper(row), lower(next))));
        row = next;
    }
}

inline void InterpolateChroma8Simd(u8* dst, ptrdiff_t dstStride, const u8* src, ptrdiff_t srcStride, s32 dx, s32 dy,
                                   s32 height) {
    // A whole-sample position in both directions is a plain copy below, which needs no neighbours.
    if (dx | dy)
        return InterpolateChromaColumns(
            dstStride, srcStride, dx, dy, height, [=](ptrdiff_t offset) { return simd::Load8(src + offset); },
            [=](ptrdiff_t offset, Vector words) { simd::Store8(dst + offset, _mm_packus_epi16(words, words)); });
    for (s32 y = 0; y < height; ++y, src += srcStride, dst += dstStride)
        simd::Store8(dst, simd::Load8(src));
}

inline void InterpolateChroma4Simd(u8* dst, ptrdiff_t dstStride, const u8* src, ptrdiff_t srcStride, s32 dx, s32 dy,
                                   s32 height) {
    // There is no separate copy here: for dx = dy = 0 the shared function blends with weights 64
    // and 0.
    InterpolateChromaColumns(
        dstStride, srcStride, dx, dy, height, [=](ptrdiff_t offset) { return simd::Load4(src + offset); },
        [=](ptrdiff_t offset, Vector words) { simd::Store4(dst + offset, _mm_packus_epi16(words, words)); });
}

// Eight columns of two planes, for even heights.
[[gnu::flatten]] inline void InterpolateChromaPair8Simd(u8* dstU, u8* dstV, ptrdiff_t dstStride, const u8* srcU,
                                                        const u8* srcV, ptrdiff_t srcStride, s32 dx, s32 dy,
                                                        s32 height) {
    ptrdiff_t src = 0, dst = 0;
    // Calls predict once per row, before src moves on; the lambdas see the current src because
    // they capture it by reference. Rows go in twos, so a height of 5 would write 6.
    const auto forRows = [&](auto predict) {
        for (s32 y = 0; y < height; y += 2) {
            for (s32 i = 0; i < 2; ++i, src += srcStride, dst += dstStride) {
                // The U row lies in the low eight bytes, the V row in the high eight.
                const Vector both = predict();
                simd::Store8(dstU + dst, both);
                simd::StoreHigh8(dstV + dst, both);
            }
        }
    };
    const auto pairs = [&](const u8* plane, ptrdiff_t offset, ptrdiff_t other) {
        return WithNeighbours(simd::Load8(plane + offset), simd::Load8(plane + offset + other));
    };
    if (dx == 0 && dy == 0)
        return forRows([&] { return _mm_unpacklo_epi64(simd::Load8(srcU + src), simd::Load8(srcV + src)); });
    if (dx == 0 || dy == 0) {
        const PairWeights weights(8 * (8 - dx - dy), 8 * (dx + dy));
        const ptrdiff_t other = dy == 0 ? 1 : srcStride;
        const auto blend = [&](const u8* plane) { return RoundChroma(weights(pairs(plane, src, other))); };
        return forRows([&] { return _mm_packus_epi16(blend(srcU), blend(srcV)); });
    }
    const PairWeights upper((8 - dx) * (8 - dy), dx * (8 - dy)), lower((8 - dx) * dy, dx * dy);
    // These hold the upper row already weighted, and src then starts one row further down, so that
    // each prediction loads just its lower row.
    Vector aboveU = upper(pairs(srcU, 0, 1)), aboveV = upper(pairs(srcV, 0, 1));
    src = srcStride;
    const auto blend = [&](const u8* plane, Vector& above) {
        const auto row = pairs(plane, src, 1);
        // Takes the weighted row from the turn before and leaves this row, with the upper weights,
        // for the next. So blend must run exactly once per plane and row, in row order.
        return RoundChroma(_mm_add_epi16(std::exchange(above, upper(row)), lower(row)));
    };
    forRows([&] { return _mm_packus_epi16(blend(srcU, aboveU), blend(srcV, aboveV)); });
}

// Four columns of two planes.
inline void InterpolateChromaPair4Simd(u8* dstU, u8* dstV, ptrdiff_t dstStride, const u8* srcU, const u8* srcV,
                                       ptrdiff_t srcStride, s32 dx, s32 dy, s32 height) {
    // Four U samples and four V samples share one vector of eight columns, so both planes are
    // filtered at the cost of one.
    InterpolateChromaColumns(
        dstStride, srcStride, dx, dy, height,
        [=](ptrdiff_t offset) { return _mm_unpacklo_epi32(simd::Load4(srcU + offset), simd::Load4(srcV + offset)); },
        [=](ptrdiff_t offset, Vector words) {
            const Vector samples = _mm_packus_epi16(words, words);
            simd::Store4(dstU + offset, samples);
            // Brings the V samples, bytes 4 to 7 after packing, down to where the four-byte store
            // takes them.
            simd::Store4(dstV + offset, _mm_srli_epi64(samples, 32));
        });
}

}  // namespace
}  // namespace orv::h264
