// Averages and weights of inter prediction for files with SSE2 instructions.
#pragma once

#include "common/simd/vectors.h"

namespace orv::h264 {
namespace {

using simd::Vector;

template <s32 kWidth>
void AverageBlocksSimd(const u8* a, ptrdiff_t strideA, const u8* b, ptrdiff_t strideB, u8* dst, ptrdiff_t dstStride,
                       s32 height) {
    for (s32 y = 0; y < height; ++y, a += strideA, b += strideB, dst += dstStride)
        simd::StoreRow<kWidth>(dst, _mm_avg_epu8(simd::LoadRow<kWidth>(a), simd::LoadRow<kWidth>(b)));
}

// ((a * w0 + b * w1 + round) >> shift) + offset for eight samples of each, in 32 bits because the sum needs them.
class WeightedSum {
 public:
    WeightedSum(s32 w0, s32 w1, s32 round, s32 shift, s32 offset)
        : weights_(_mm_set1_epi32(static_cast<s32>((w0 & 0xFFFF) | static_cast<u32>(w1) << 16))),
          round_(_mm_set1_epi32(round)),
          shift_(_mm_cvtsi32_si128(shift)),
          offset_(_mm_set1_epi16(static_cast<s16>(offset))) {}

    Vector operator()(Vector a, Vector b) const {
        const auto half = [&](Vector pairs) {
            return _mm_sra_epi32(_mm_add_epi32(_mm_madd_epi16(pairs, weights_), round_), shift_);
        };
        const Vector sums = _mm_packs_epi32(half(_mm_unpacklo_epi16(a, b)), half(_mm_unpackhi_epi16(a, b)));
        return _mm_adds_epi16(sums, offset_);
    }

 private:
    Vector weights_, round_, shift_, offset_;
};

template <s32 kWidth>
void WeightRows(u8* dst, ptrdiff_t stride, const u8* other, ptrdiff_t otherStride, s32 height, const WeightedSum& sum) {
    for (s32 y = 0; y < height; ++y, dst += stride, other += otherStride) {
        const Vector a = simd::LoadRow<kWidth>(dst), b = simd::LoadRow<kWidth>(other);
        const Vector low = sum(simd::LowWords(a), simd::LowWords(b));
        simd::StoreRow<kWidth>(dst,
                               _mm_packus_epi16(low, kWidth == 16 ? sum(simd::HighWords(a), simd::HighWords(b)) : low));
    }
}

}  // namespace
}  // namespace orv::h264
