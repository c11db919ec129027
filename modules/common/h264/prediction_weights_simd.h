// Averages and weights of inter prediction for files with SSE2 instructions.
#pragma once

#include <algorithm>

#include "common/simd/vectors.h"

namespace orv::h264 {
namespace {

using simd::Vector;

// For even heights.
template <s32 kWidth>
void AverageBlocksSimd(const u8* a, ptrdiff_t strideA, const u8* b, ptrdiff_t strideB, u8* dst, ptrdiff_t dstStride,
                       s32 height) {
    // Rows go in twos, so a height of 5 would take three turns and write a sixth row. _mm_avg_epu8
    // rounds halves up, as (a + b + 1) >> 1 does.
    for (s32 y = 0; y < height; y += 2)
        for (s32 i = 0; i < 2; ++i, a += strideA, b += strideB, dst += dstStride)
            simd::StoreRow<kWidth>(dst, _mm_avg_epu8(simd::LoadRow<kWidth>(a), simd::LoadRow<kWidth>(b)));
}

// ((a * w0 + b * w1 + 2^(shift - 1)) >> shift) + offset for eight samples of each, in 16 bits.
class WeightedSum {
 public:
    // For shift 0 the rounding term is (1 << 0) >> 1 = 0. The shift count sits in a vector because
    // _mm_sra_epi16 takes it from there. The one-block operator does not read w1.
    WeightedSum(s32 w0, s32 w1, s32 offset, s32 shift)
        : w0_(_mm_set1_epi16(static_cast<s16>(w0))),
          w1_(_mm_set1_epi16(static_cast<s16>(w1))),
          round_(_mm_set1_epi16(static_cast<s16>((1 << shift) >> 1))),
          shift_(_mm_cvtsi32_si128(shift)),
          offset_(_mm_set1_epi16(static_cast<s16>(offset))) {}

    // Whether no sum leaves 16 bits: so for all weights that the standard allows.
    static bool Fits(s32 w0, s32 w1, s32 shift) {
        // With samples of 0..255 the extreme sums are 255 times w0, w1 or w0 + w1. 255 * 128 + 64
        // = 32704 still fits for shift 7, but shift 8 rounds with 128 and would reach 32768, hence
        // the limit of 127.
        return std::min({w0, w1, w0 + w1}) >= -128 && std::max({w0, w1, w0 + w1}) <= (shift > 7 ? 127 : 128);
    }

    Vector operator()(Vector a, Vector b) const {
        // Products and their sum keep just the low 16 bits, so the result holds only for weights
        // that pass Fits.
        return Finish(_mm_add_epi16(_mm_mullo_epi16(a, w0_), _mm_mullo_epi16(b, w1_)));
    }
    Vector operator()(Vector a) const { return Finish(_mm_mullo_epi16(a, w0_)); }

 private:
    Vector Finish(Vector sum) const {
        // Saturation in the last addition keeps the sign of a large sum, so that the later clip to
        // 0..255 picks the right end.
        return _mm_adds_epi16(_mm_sra_epi16(_mm_add_epi16(sum, round_), shift_), offset_);
    }

    Vector w0_, w1_, round_, shift_, offset_;
};

template <s32 kWidth>
void WeightBlockSimd(u8* dst, ptrdiff_t stride, s32 height, const WeightedSum& sum) {
    for (s32 y = 0; y < height; ++y, dst += stride) {
        const Vector samples = simd::LoadRow<kWidth>(dst), low = sum(simd::LowWords(samples));
        // _mm_packus_epi16 does the clipping. Up to width 8 the low words hold the whole row, and
        // the upper half is mere filling.
        simd::StoreRow<kWidth>(dst, _mm_packus_epi16(low, kWidth == 16 ? sum(simd::HighWords(samples)) : low));
    }
}

// dst is both the first prediction and the result, so w0 of `sum` applies to dst and w1 to other.
template <s32 kWidth>
void WeightTwoBlocksSimd(u8* dst, ptrdiff_t stride, const u8* other, ptrdiff_t otherStride, s32 height,
                         const WeightedSum& sum) {
    for (s32 y = 0; y < height; ++y, dst += stride, other += otherStride) {
        const Vector a = simd::LoadRow<kWidth>(dst), b = simd::LoadRow<kWidth>(other);
        const Vector low = sum(simd::LowWords(a), simd::LowWords(b));
        simd::StoreRow<kWidth>(dst,
                               _mm_packus_epi16(low, kWidth == 16 ? sum(simd::HighWords(a), simd::HighWords(b)) : low));
    }
}

}  // namespace
}  // namespace orv::h264
