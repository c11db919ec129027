// Luma interpolation of H.264 for files with SSE2 or SSSE3 instructions, each in the form that suits it. Works on units
// of eight columns, whose filter sums fill a vector of 16-bit words.
#pragma once

#ifdef __SSSE3__
#include <tmmintrin.h>
#endif

#include "common/simd/vectors.h"

namespace orv::h264 {
namespace {

using simd::Vector;

inline Vector Add(Vector a, Vector b) {
    return _mm_add_epi16(a, b);
}

#ifdef __SSSE3__

// (sum + 16) >> 5, not yet clipped.
inline Vector RoundHalf(Vector sums) {
    return _mm_mulhrs_epi16(sums, _mm_set1_epi16(1 << 10));
}

inline Vector ApplyTaps(Vector outer, Vector inner, Vector last) {
    const Vector first = _mm_set1_epi16(static_cast<s16>(0xFB01)), middle = _mm_set1_epi16(0x1414);
    const Vector end = _mm_set1_epi16(0x01FB);
    return Add(Add(_mm_maddubs_epi16(outer, first), _mm_maddubs_epi16(last, end)), _mm_maddubs_epi16(inner, middle));
}

// The filter along a row, for the eight columns from `src` on.
inline Vector RowSums(const u8* src) {
    const Vector bytes = simd::Load16(src - 2);
    const Vector pairs = _mm_setr_epi8(0, 1, 1, 2, 2, 3, 3, 4, 4, 5, 5, 6, 6, 7, 7, 8);
    const Vector two = _mm_set1_epi8(2);
    const Vector pairs2 = _mm_add_epi8(pairs, two), pairs4 = _mm_add_epi8(pairs2, two);
    return ApplyTaps(_mm_shuffle_epi8(bytes, pairs), _mm_shuffle_epi8(bytes, pairs2), _mm_shuffle_epi8(bytes, pairs4));
}

// The filter down eight columns: push six rows, then take the sums; each further row moves on by one line.
class ColumnFilter {
 public:
    void Push(Vector row) {
        for (s32 i = 0; i < 4; ++i)
            pairs_[i] = pairs_[i + 1];
        pairs_[4] = _mm_unpacklo_epi8(last_, row);
        last_ = row;
    }
    Vector Sums() const { return ApplyTaps(pairs_[0], pairs_[2], pairs_[4]); }

 private:
    Vector pairs_[5] = {}, last_ = {};
};

#else

inline Vector RoundHalf(Vector sums) {
    return _mm_srai_epi16(Add(sums, _mm_set1_epi16(16)), 5);
}

// outer - 5 * middle + 20 * inner
inline Vector ApplyTaps(Vector outer, Vector middle, Vector inner) {
    const Vector sum = _mm_sub_epi16(_mm_slli_epi16(inner, 2), middle);
    return Add(outer, Add(sum, _mm_slli_epi16(sum, 2)));
}

inline Vector RowSums(const u8* src) {
    const auto words = [&](s32 column) { return simd::LowWords(simd::Load8(src + column)); };
    return ApplyTaps(Add(words(-2), words(3)), Add(words(-1), words(2)), Add(words(0), words(1)));
}

class ColumnFilter {
 public:
    void Push(Vector row) {
        for (s32 i = 0; i < 5; ++i)
            rows_[i] = rows_[i + 1];
        rows_[5] = simd::LowWords(row);
    }
    Vector Sums() const { return ApplyTaps(Add(rows_[0], rows_[5]), Add(rows_[1], rows_[4]), Add(rows_[2], rows_[3])); }

 private:
    Vector rows_[6] = {};
};

#endif

template <s32 kWidth>
constexpr s32 kUnits = kWidth == 16 ? 2 : 1;

template <s32 kWidth>
Vector HalfRow(const u8* src) {
    const Vector low = RoundHalf(RowSums(src));
    return _mm_packus_epi16(low, kWidth == 16 ? RoundHalf(RowSums(src + 8)) : low);
}

// Calls emit(line, samples) with the half samples below each of `height` lines.
template <s32 kWidth, class Emit>
void HalfColumns(const u8* src, ptrdiff_t stride, s32 height, Emit emit) {
    ColumnFilter filters[kUnits<kWidth>];
    const auto push = [&](const u8* row) {
        for (s32 unit = 0; unit < kUnits<kWidth>; ++unit)
            filters[unit].Push(simd::Load8(row + 8 * unit));
    };
    for (s32 y = -2; y < 3; ++y)
        push(src + y * stride);
    for (s32 y = 0; y < height; ++y) {
        push(src + (y + 3) * stride);
        const Vector low = RoundHalf(filters[0].Sums());
        emit(y, _mm_packus_epi16(low, kWidth == 16 ? RoundHalf(filters[kUnits<kWidth> - 1].Sums()) : low));
    }
}

// Samples between four neighbours, not yet clipped, from the sums of six rows. These are kept in 16 bits, and so is the
// second filter: dividing between its steps gives (a - 5b + 20c + 512) >> 10 exactly, and where the middle sum
// saturates, the sample is clipped anyway.
template <class Row>
[[gnu::always_inline]] inline Vector CentreOfRowSums(Row row) {
    const Vector a = Add(row(0), row(5)), b = Add(row(1), row(4)), c = Add(row(2), row(3));
    const Vector inner = _mm_adds_epi16(_mm_sub_epi16(_mm_srai_epi16(_mm_sub_epi16(a, b), 2), b), c);
    return _mm_srai_epi16(Add(Add(_mm_srai_epi16(inner, 2), c), _mm_set1_epi16(32)), 6);
}

// Calls emit(line, centre, row) with the samples between four neighbours and the horizontal half samples of
// line y + `rowOffset`.
template <s32 kWidth, class Emit>
void HalfCentres(const u8* src, ptrdiff_t stride, s32 height, s32 rowOffset, Emit emit) {
    constexpr s32 kCount = kUnits<kWidth>;
    alignas(16) s16 sums[21][8 * kCount];
    for (s32 y = 0; y < height + 5; ++y)
        for (s32 unit = 0; unit < kCount; ++unit)
            _mm_store_si128(reinterpret_cast<Vector*>(sums[y] + 8 * unit), RowSums(src + (y - 2) * stride + 8 * unit));
    const auto row = [&](s32 y, s32 unit) { return *reinterpret_cast<const Vector*>(sums[y] + 8 * unit); };
    for (s32 y = 0; y < height; ++y) {
        Vector centre[kCount], half[kCount];
        for (s32 unit = 0; unit < kCount; ++unit) {
            centre[unit] = CentreOfRowSums([&](s32 i) { return row(y + i, unit); });
            half[unit] = RoundHalf(row(y + 2 + rowOffset, unit));
        }
        emit(y, _mm_packus_epi16(centre[0], centre[kCount - 1]), _mm_packus_epi16(half[0], half[kCount - 1]));
    }
}

// As InterpolateLuma of the portable kernels. Blocks of 4 columns read up to 8 more to the right.
template <s32 kWidth>
void InterpolateLumaSimd(u8* dst, ptrdiff_t dstStride, const u8* src, ptrdiff_t srcStride, s32 xFrac, s32 yFrac,
                         s32 height) {
    const u8* const nearestColumn = src + (xFrac == 3);
    const u8* const nearestRow = yFrac == 3 ? src + srcStride : src;
    const auto store = [&](s32 y, Vector samples) { simd::StoreRow<kWidth>(dst + y * dstStride, samples); };
    const auto whole = [&](const u8* from, s32 y) { return simd::LoadRow<kWidth>(from + y * srcStride); };

    switch (4 * yFrac + xFrac) {
        case 0:
            for (s32 y = 0; y < height; ++y)
                store(y, whole(src, y));
            return;
        case 2:
            for (s32 y = 0; y < height; ++y)
                store(y, HalfRow<kWidth>(src + y * srcStride));
            return;
        case 1:
        case 3:
            for (s32 y = 0; y < height; ++y)
                store(y, _mm_avg_epu8(HalfRow<kWidth>(src + y * srcStride), whole(nearestColumn, y)));
            return;
        case 8:
            return HalfColumns<kWidth>(src, srcStride, height, store);
        case 4:
        case 12:
            return HalfColumns<kWidth>(src, srcStride, height,
                                       [&](s32 y, Vector half) { store(y, _mm_avg_epu8(half, whole(nearestRow, y))); });
        case 10:
            return HalfCentres<kWidth>(src, srcStride, height, 0,
                                       [&](s32 y, Vector centre, Vector) { store(y, centre); });
        case 6:
        case 14:
            return HalfCentres<kWidth>(src, srcStride, height, yFrac == 3, [&](s32 y, Vector centre, Vector half) {
                store(y, _mm_avg_epu8(centre, half));
            });
        case 9:
        case 11:
            HalfCentres<kWidth>(src, srcStride, height, 0, [&](s32 y, Vector centre, Vector) { store(y, centre); });
            return HalfColumns<kWidth>(nearestColumn, srcStride, height, [&](s32 y, Vector half) {
                store(y, _mm_avg_epu8(half, simd::LoadRow<kWidth>(dst + y * dstStride)));
            });
        default:
            return HalfColumns<kWidth>(nearestColumn, srcStride, height, [&](s32 y, Vector half) {
                store(y, _mm_avg_epu8(half, HalfRow<kWidth>(nearestRow + y * srcStride)));
            });
    }
}

}  // namespace
}  // namespace orv::h264
