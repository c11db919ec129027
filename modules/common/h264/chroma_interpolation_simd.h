// Chroma interpolation of H.264 for files with SSE2 or SSSE3 instructions. A vector holds eight columns of one plane or
// four of both.
#pragma once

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
    return _mm_unpacklo_epi8(samples, right);
}

// left * sample + right * neighbour
class PairWeights {
 public:
    PairWeights(s32 left, s32 right) : weights_(_mm_set1_epi16(static_cast<s16>(left | right << 8))) {}
    Vector operator()(Vector pairs) const { return _mm_maddubs_epi16(pairs, weights_); }

 private:
    Vector weights_;
};

#else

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

// load(line, column) gives eight samples, store(line, samples) takes them.
template <class Load, class Store>
void InterpolateChromaColumns(s32 dx, s32 dy, s32 height, Load load, Store store) {
    const PairWeights upper((8 - dx) * (8 - dy), dx * (8 - dy)), lower((8 - dx) * dy, dx * dy);
    auto row = WithNeighbours(load(0, 0), load(0, 1));
    for (s32 y = 0; y < height; ++y) {
        const auto next = WithNeighbours(load(y + 1, 0), load(y + 1, 1));
        const Vector sum = _mm_add_epi16(_mm_add_epi16(upper(row), lower(next)), _mm_set1_epi16(32));
        store(y, _mm_packus_epi16(_mm_srli_epi16(sum, 6), sum));
        row = next;
    }
}

inline void InterpolateChroma8Simd(u8* dst, ptrdiff_t dstStride, const u8* src, ptrdiff_t srcStride, s32 dx, s32 dy,
                                   s32 height) {
    const auto load = [&](s32 y, s32 x) { return simd::Load8(src + y * srcStride + x); };
    const auto store = [&](s32 y, Vector samples) { simd::Store8(dst + y * dstStride, samples); };
    if (dx | dy) return InterpolateChromaColumns(dx, dy, height, load, store);
    for (s32 y = 0; y < height; ++y)
        store(y, load(y, 0));
}

inline void InterpolateChroma4Simd(u8* dst, ptrdiff_t dstStride, const u8* src, ptrdiff_t srcStride, s32 dx, s32 dy,
                                   s32 height) {
    InterpolateChromaColumns(
        dx, dy, height, [&](s32 y, s32 x) { return simd::Load4(src + y * srcStride + x); },
        [&](s32 y, Vector samples) { simd::Store4(dst + y * dstStride, samples); });
}

// Four columns of two planes.
inline void InterpolateChromaPair4Simd(u8* dstU, u8* dstV, ptrdiff_t dstStride, const u8* srcU, const u8* srcV,
                                       ptrdiff_t srcStride, s32 dx, s32 dy, s32 height) {
    InterpolateChromaColumns(
        dx, dy, height,
        [&](s32 y, s32 x) {
            const ptrdiff_t offset = y * srcStride + x;
            return _mm_unpacklo_epi32(simd::Load4(srcU + offset), simd::Load4(srcV + offset));
        },
        [&](s32 y, Vector samples) {
            simd::Store4(dstU + y * dstStride, samples);
            simd::Store4(dstV + y * dstStride, _mm_srli_epi64(samples, 32));
        });
}

}  // namespace
}  // namespace orv::h264
