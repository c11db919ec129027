// The SSE2 forms of half_sample.h, for 8 and 16 columns and heights that are multiples of 4.
#pragma once

#include "common/mpeg/half_sample.h"
#include "common/simd/vectors.h"

namespace orv::simd {
namespace {

// The mean of two rows, and in the lowest bits of odd whether it was rounded.
struct RowMean {
    Vector mean, odd;
};

// The processor's mean rounds up; roundDown holds 1 in every byte to take that back, else 0.
inline RowMean MeanOfRows(Vector a, Vector b, Vector roundDown) {
    const Vector odd = _mm_xor_si128(a, b);
    return {_mm_sub_epi8(_mm_avg_epu8(a, b), _mm_and_si128(odd, roundDown)), odd};
}

// The mean of four rows from two means that were rounded up. Rounding down is rounding up of the inverted samples, so
// the callers invert before and after.
inline Vector MeanOfMeans(const RowMean& upper, const RowMean& lower) {
    const Vector twiceUp = _mm_and_si128(_mm_or_si128(upper.odd, lower.odd), _mm_xor_si128(upper.mean, lower.mean));
    return _mm_sub_epi8(_mm_avg_epu8(upper.mean, lower.mean), _mm_and_si128(twiceUp, Bytes(1)));
}

// Makes the rows of a prediction one after the other; load(offset) gives the samples at an offset from the first.
template <mpeg::HalfSample kPosition, class Load>
class HalfSampleRows {
 public:
    HalfSampleRows(Load load, s32 rounding)
        : load_(load), roundDown_(Bytes(kPosition == mpeg::HALF_CENTRE ? -rounding : rounding)) {
        if (kPosition == mpeg::HALF_DOWN) above_.mean = load_(0);
        if (kPosition == mpeg::HALF_CENTRE) above_ = InvertedMean(0);
    }

    [[gnu::always_inline]] Vector Next(ptrdiff_t row, ptrdiff_t stride) {
        if (kPosition == mpeg::WHOLE_SAMPLE) return load_(row);
        if (kPosition == mpeg::HALF_RIGHT) return MeanOfRows(load_(row), load_(row + 1), roundDown_).mean;
        const RowMean upper = above_;
        if (kPosition == mpeg::HALF_DOWN) {
            above_.mean = load_(row + stride);
            return MeanOfRows(upper.mean, above_.mean, roundDown_).mean;
        }
        above_ = InvertedMean(row + stride);
        return _mm_xor_si128(MeanOfMeans(upper, above_), roundDown_);
    }

 private:
    [[gnu::always_inline]] RowMean InvertedMean(ptrdiff_t row) const {
        const Vector left = _mm_xor_si128(load_(row), roundDown_), right = _mm_xor_si128(load_(row + 1), roundDown_);
        return {_mm_avg_epu8(left, right), _mm_xor_si128(left, right)};
    }

    Load load_;
    Vector roundDown_;
    RowMean above_ = {};
};

template <s32 kWidth, mpeg::HalfSample kPosition, bool kAverage = false>
[[gnu::always_inline]] inline void Interpolate(u8* dst, ptrdiff_t dstStride, const u8* src, ptrdiff_t srcStride,
                                               s32 height, s32 rounding) {
    const auto load = [src](ptrdiff_t offset) { return LoadRow<kWidth>(src + offset); };
    HalfSampleRows<kPosition, decltype(load)> rows(load, rounding);
    ptrdiff_t offset = 0;
    for (s32 y = 0; y < height; y += 4) {
#pragma GCC unroll 4
        for (s32 i = 0; i < 4; ++i, dst += dstStride, offset += srcStride) {
            const Vector row = rows.Next(offset, srcStride);
            StoreRow<kWidth>(dst, kAverage ? _mm_avg_epu8(row, LoadRow<kWidth>(dst)) : row);
        }
    }
}

template <s32 kWidth, bool kAverage = false>
[[gnu::always_inline]] inline void InterpolateAt(mpeg::HalfSample position, u8* dst, ptrdiff_t dstStride, const u8* src,
                                                 ptrdiff_t srcStride, s32 height, s32 rounding) {
    using namespace mpeg;
    switch (position) {
        case WHOLE_SAMPLE:
            return simd::Interpolate<kWidth, WHOLE_SAMPLE, kAverage>(dst, dstStride, src, srcStride, height, rounding);
        case HALF_RIGHT:
            return simd::Interpolate<kWidth, HALF_RIGHT, kAverage>(dst, dstStride, src, srcStride, height, rounding);
        case HALF_DOWN:
            return simd::Interpolate<kWidth, HALF_DOWN, kAverage>(dst, dstStride, src, srcStride, height, rounding);
        case HALF_CENTRE:
            return simd::Interpolate<kWidth, HALF_CENTRE, kAverage>(dst, dstStride, src, srcStride, height, rounding);
    }
}

template <s32 kWidth, s32 kHeight, mpeg::HalfSample kPosition>
void PixAvg(u8* dst, ptrdiff_t dstStride, const u8* src, ptrdiff_t srcStride, s32 rounding) {
    simd::Interpolate<kWidth, kPosition>(dst, dstStride, src, srcStride, kHeight, rounding);
}

}  // namespace
}  // namespace orv::simd
