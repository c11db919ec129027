// The forms of inverse_transforms.h for files with SSE2 or later instructions. Nothing needs to be aligned.
#pragma once

#include "common/h265/inverse_transforms.h"
#include "common/h265/word_products.h"
#include "common/pixels/sad_simd.h"
#include "common/simd/transpose.h"

namespace orv::h265 {
namespace {

inline void DequantiseSimd(s16* coefficients, const s16* levels, s32 log2Size, s32 qp) {
    const s32 shift = log2Size - 1;
    // Each level is paired with a 1, so one multiply-add both scales and rounds: level 3, scale
    // 1024 and shift 2 give (3 * 1024 + 1 * 2) >> 2 = 768.
    const Vector factors = FactorPair(kLevelScale[qp % 6] << qp / 6, 1 << (shift - 1));
    for (s32 i = 0; i < 1 << 2 * log2Size; i += 8)
        Store16(coefficients + i, Wide::Pairs(Load16(levels + i), _mm_set1_epi16(1)).Times(factors).Shifted(shift));
}

inline void AddResidualSimd(u8* dst, ptrdiff_t dstStride, const u8* prediction, ptrdiff_t predictionStride,
                            const s16* residual, s32 size) {
    // The addition saturates because a residual may be any word: 32767 + 255 would wrap to a
    // negative number and come out as 0 instead of 255.
    const auto sum = [](Vector samples, Vector words) {
        return _mm_packus_epi16(_mm_adds_epi16(LowWords(samples), words), words);
    };
    for (s32 y = 0; y < size; ++y, dst += dstStride, prediction += predictionStride, residual += size) {
        if (size == 4) Store4(dst, sum(Load4(prediction), Load8(residual)));
        for (s32 x = 0; x + 8 <= size; x += 8)
            Store8(dst + x, sum(Load8(prediction + x), Load16(residual + x)));
    }
}

// The inverse transform of in[0], in[kStep], ... in eight lanes, with the half that rounds it. Only the first kTerms
// are read; the others count 0.
template <s32 kSize, s32 kTerms, s32 kShift, s32 kStep = 1>
[[gnu::always_inline]] inline void InverseSums(Wide* out, const Vector* in) {
    const auto term = [&](s32 k) { return k < kTerms ? in[k * kStep] : _mm_setzero_si128(); };
    if constexpr (kSize == 2) {
        const Wide pairs = Wide::Pairs(term(0), term(1));
        // The rounding half goes in just here, at the innermost level, and reaches each result
        // through its even part.
        out[0] = pairs.Times(FactorPair(64, 64)) + Wide::Half(kShift);
        out[1] = pairs.Times(FactorPair(64, -64)) + Wide::Half(kShift);
    } else {
        // The odd terms below kTerms go two to a pair; row k of this size is row k * kRow of the
        // 32-point matrix.
        constexpr s32 kPairs = (kTerms + 2) / 4, kRow = 32 / kSize;
        // One spare element keeps the array from being empty: 32 points with 8 terms come down to
        // 4 points with 1 term, and no odd pair.
        Wide even[kSize / 2], pairs[kPairs + 1];
        InverseSums<kSize / 2, (kTerms + 1) / 2, kShift, 2 * kStep>(even, in);
        for (s32 i = 0; i < kPairs; ++i)
            pairs[i] = Wide::Pairs(term(4 * i + 1), term(4 * i + 3));
#pragma GCC unroll 16  // makes constants of the factors
        for (s32 j = 0; j < kSize / 2; ++j) {
            Wide odd;
#pragma GCC unroll 8
            for (s32 i = 0; i < kPairs; ++i)
                odd = odd +
                      pairs[i].Times(FactorPair(kDctMatrix[(4 * i + 1) * kRow][j], kDctMatrix[(4 * i + 3) * kRow][j]));
            // Odd basis rows change sign when mirrored, so one odd sum serves two results.
            out[j] = even[j] + odd;
            out[kSize - 1 - j] = even[j] - odd;
        }
    }
}

// Transforms eight lanes and calls use(lane, first, words) with the results of a lane, eight at a time.
template <s32 kSize, s32 kTerms, s32 kShift, class Use>
[[gnu::always_inline]] inline void InverseLanes(const Vector* in, Use use) {
    Wide sums[kSize];
    InverseSums<kSize, kTerms, kShift>(sums, in);
    for (s32 first = 0; first < kSize; first += 8) {
        Vector block[8];
        for (s32 i = 0; i < 8; ++i)
            block[i] = sums[first + i].Shifted(kShift);
        // Before this a vector holds one result of eight lanes, after it eight results of one
        // lane.
        Transpose8x8(block);
        for (s32 lane = 0; lane < 8; ++lane)
            use(lane, first, block[lane]);
    }
}

// Only the first kTerms rows and columns hold coefficients.
template <s32 kSize, s32 kTerms>
void InverseOfCorner(u8* dst, ptrdiff_t dstStride, const u8* prediction, ptrdiff_t predictionStride,
                     const s16* coefficients) {
    // The first pass leaves columns with eight rows as lanes, just the input the second pass
    // needs. Columns from kTerms on are 0 and not kept.
    Vector between[kSize / 8][kTerms];  // eight rows of a column
    for (s32 left = 0; left < kTerms; left += 8) {
        Vector rows[kTerms];
        for (s32 k = 0; k < kTerms; ++k)
            rows[k] = Load16(coefficients + k * kSize + left);
        InverseLanes<kSize, kTerms, kColumnPassShift>(
            rows, [&](s32 column, s32 top, Vector words) { between[top / 8][left + column] = words; });
    }
    for (s32 top = 0; top < kSize; top += 8, dst += 8 * dstStride, prediction += 8 * predictionStride)
        InverseLanes<kSize, kTerms, kRowPassShift>(between[top / 8], [&](s32 row, s32 left, Vector residual) {
            // A plain addition is enough: with factors up to 90, a residual is at most 32 * 90 *
            // 32768 >> 12 = 23040.
            const Vector sum = _mm_add_epi16(residual, LowWords(Load8(prediction + row * predictionStride + left)));
            Store8(dst + row * dstStride + left, _mm_packus_epi16(sum, sum));
        });
}

template <s32 kSize, s32 kTerms>
bool OnlyCornerCoded(const s16* coefficients) {
    // Gathers the bits of what lies outside the corner: for 16 and 8, columns 8 to 15 of the first
    // eight rows and all of the last eight. kTerms must be a multiple of 8, or the loads would run
    // past the row.
    Vector any = _mm_setzero_si128();
    for (s32 y = 0; y < kSize; ++y)
        for (s32 x = y < kTerms ? kTerms : 0; x < kSize; x += 8)
            any = _mm_or_si128(any, Load16(coefficients + y * kSize + x));
    return _mm_movemask_epi8(_mm_cmpeq_epi8(any, _mm_setzero_si128())) == 0xFFFF;
}

// Rows 0 and 1, and 2 and 3, share a vector; the result is transposed.
template <bool kDst, s32 kShift>
void InversePass4x4(Vector& upper, Vector& lower) {
    const auto entry = [](s32 k, s32 j) { return kDst ? kDstMatrix[k][j] : kDctMatrix[8 * k][j]; };
    const Wide pairs = Wide::Pairs(upper, lower);  // of rows 0 and 2, and of 1 and 3
    const auto row = [&](s32 j) {
        return _mm_add_epi32(_mm_madd_epi16(pairs.low, FactorPair(entry(0, j), entry(2, j))),
                             _mm_madd_epi16(pairs.high, FactorPair(entry(1, j), entry(3, j))));
    };
    // Two interleavings turn the four results of each column into a row: first 0 with 2 and 1 with
    // 3, then both, which leaves 0, 1, 2, 3 side by side.
    const Wide once = Wide::Pairs(Wide{row(0), row(1)}.Rounded(kShift), Wide{row(2), row(3)}.Rounded(kShift));
    const Wide twice = Wide::Pairs(once.low, once.high);
    upper = twice.low;
    lower = twice.high;
}

template <s32 kSize, bool kDst = false>
void InverseTransformSimd(u8* dst, ptrdiff_t dstStride, const u8* prediction, ptrdiff_t predictionStride,
                          const s16* coefficients) {
    if constexpr (kSize == 4) {
        Vector upper = Load16(coefficients), lower = Load16(coefficients + 8);
        InversePass4x4<kDst, kColumnPassShift>(upper, lower);
        // Each pass transposes, so after the second the rows are rows again.
        InversePass4x4<kDst, kRowPassShift>(upper, lower);
        // All of the prediction is read before the first store, so dst may be the prediction.
        const Vector predicted = LoadRows<4>(prediction, predictionStride);
        Vector rows =
            _mm_packus_epi16(_mm_add_epi16(upper, LowWords(predicted)), _mm_add_epi16(lower, HighWords(predicted)));
        for (s32 y = 0; y < 4; ++y, rows = _mm_srli_si128(rows, 4))
            Store4(dst + y * dstStride, rows);
    } else if (kSize > 8 && OnlyCornerCoded<kSize, 8>(coefficients)) {
        // Sizes 16 and 32 with coefficients in the top left 8x8 alone skip the work on zeros; the
        // result is the same.
        InverseOfCorner<kSize, 8>(dst, dstStride, prediction, predictionStride, coefficients);
    } else {
        InverseOfCorner<kSize, kSize>(dst, dstStride, prediction, predictionStride, coefficients);
    }
}

}  // namespace
}  // namespace orv::h265
