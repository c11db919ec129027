// The forms of intra_prediction.h for files with SSE2 or later instructions; those of the angular modes for SSSE3.
// The forms for one size fit the same slots as those for all, and do not look at log2Size.
#pragma once

#include "common/h265/intra_prediction.h"
#include "common/pixels/sad_simd.h"
#include "common/simd/transpose.h"
#ifdef __SSSE3__
#include <tmmintrin.h>
#endif

namespace orv::h265 {
namespace {

using namespace simd;

// (a + 2b + c + 2) >> 2 in bytes: the mean of a and c is rounded down, that with b up.
inline Vector ThreeTaps(Vector a, Vector b, Vector c) {
    // The mean instruction rounds up, so 1 comes off where a + c is odd. With a = 0, b = 0, c = 1
    // the result is 0; without that step it would be 1.
    return _mm_avg_epu8(_mm_sub_epi8(_mm_avg_epu8(a, c), _mm_and_si128(_mm_xor_si128(a, c), Bytes(1))), b);
}

inline Vector CountFromOne() {
    return _mm_setr_epi16(1, 2, 3, 4, 5, 6, 7, 8);
}

inline Vector EveryWord(s32 value) {
    return _mm_set1_epi16(static_cast<s16>(value));
}

// The 64 samples behind the corner, on the straight line from it to the last.
inline void StraightenLineSimd(u8* out, const u8* line) {
    const Vector slope = EveryWord(line[64] - line[0]);
    // Sample i gets 64 * line[0] + 32 + i * slope, which stays between 32 and 64 * 255 + 32 =
    // 16352 and so fits a word.
    Vector sums = _mm_add_epi16(EveryWord(64 * line[0] + 32), _mm_mullo_epi16(CountFromOne(), slope));
    // At i = 64 the shift gives back line[64], so the last sample needs no copy of its own.
    for (s32 i = 1; i <= 64; i += 8, sums = _mm_add_epi16(sums, _mm_slli_epi16(slope, 3)))
        Store8(out + i, _mm_packus_epi16(_mm_srli_epi16(sums, 6), sums));
}

// out must not be line: each load after the first starts with a sample that the store before it
// would have replaced.
inline void SmoothLineSimd(u8* out, const u8* line, s32 length, bool straight) {
    if (straight) return StraightenLineSimd(out, line);
    if (length == 8) Store8(out + 1, ThreeTaps(Load8(line), Load8(line + 1), Load8(line + 2)));
    // The last turn also reads line[length + 1] and filters out[length], which is why that sample
    // is put back afterwards.
    for (s32 i = 0; i + 16 <= length; i += 16)
        Store16(out + i + 1, ThreeTaps(Load16(line + i), Load16(line + i + 1), Load16(line + i + 2)));
    out[length] = line[length];
}

inline void SmoothReferencesSimd(IntraReferences& out, const IntraReferences& in, s32 log2Size, bool strongSmoothing) {
    SmoothBothLines(out, in, log2Size, strongSmoothing, SmoothLineSimd);
}

// In groups of eight columns, whose sums lack only the share of the left column.
template <s32 kLog2Size>
void PlanarBlockSimd(u8* dst, ptrdiff_t stride, const IntraReferences& references, s32) {
    // At size 4 the one group has four lanes too many, with left weights from -1 down; the store
    // of four bytes drops them.
    constexpr s32 kSize = 1 << kLog2Size, kGroups = (kSize + 7) / 8, kWidth = std::min(kSize, 16);
    const Vector right = EveryWord(references.above[1 + kSize]), bottom = EveryWord(references.left[1 + kSize]);
    Vector sums[kGroups], steps[kGroups], leftWeights[kGroups];
    for (s32 i = 0; i < kGroups; ++i) {
        const Vector above = LowWords(Load8(references.above + 1 + 8 * i));
        const Vector rightWeights = _mm_add_epi16(CountFromOne(), EveryWord(8 * i));
        // A finished sum is at most 2 * 64 * 255 + 64 = 32704, so signed words suffice even for
        // 64x64.
        sums[i] = _mm_add_epi16(_mm_add_epi16(_mm_slli_epi16(above, kLog2Size), EveryWord(kSize)),
                                _mm_mullo_epi16(rightWeights, right));
        steps[i] = _mm_sub_epi16(bottom, above);
        leftWeights[i] = _mm_sub_epi16(EveryWord(kSize), rightWeights);
    }
    for (s32 y = 0; y < kSize; ++y, dst += stride) {
        const Vector left = EveryWord(references.left[1 + y]);
        // Moves a group's sums down a row before using them, so it must run exactly once per group
        // and row.
        const auto next = [&](s32 i) {
            sums[i] = _mm_add_epi16(sums[i], steps[i]);
            return _mm_srli_epi16(_mm_add_epi16(sums[i], _mm_mullo_epi16(leftWeights[i], left)), kLog2Size + 1);
        };
        for (s32 i = 0; i < kGroups; i += 2) {
            const Vector first = next(i);
            StoreRow<kWidth>(dst + 8 * i, _mm_packus_epi16(first, kGroups > 1 ? next(i + 1) : first));
        }
    }
}

template <s32 kLog2Size>
void DcBlockSimd(u8* dst, ptrdiff_t stride, const IntraReferences& references, s32) {
    constexpr s32 kSize = 1 << kLog2Size, kWidth = std::min(kSize, 16);
    // Starts with half the divisor, for rounding: at size 8, samples that add up to 1592 give
    // (1592 + 8) >> 4 = 100.
    Vector sums = _mm_cvtsi32_si128(kSize);
    for (s32 x = 1; x <= kSize; x += kWidth) {
        sums = AddSad(sums, LoadRow<kWidth>(references.above + x), _mm_setzero_si128());
        sums = AddSad(sums, LoadRow<kWidth>(references.left + x), _mm_setzero_si128());
    }
    const Vector mean = Bytes(static_cast<s32>(SadTotal(sums) >> (kLog2Size + 1)));
    for (s32 y = 0; y < kSize; ++y, dst += stride)
        for (s32 x = 0; x < kSize; x += kWidth)
            StoreRow<kWidth>(dst + x, mean);
}

inline void TransposeBlockSimd(u8* dst, ptrdiff_t dstStride, const u8* src, ptrdiff_t srcStride, s32 size) {
    if (size == 4) {
        Vector rows = LoadRows<4>(src, srcStride);
        // Each step moves byte i to 2 * i, less 15 from the upper half, so two steps swap row and
        // column: byte 1, row 0 column 1, goes to 2 and then to 4, row 1 column 0.
        for (s32 step = 0; step < 2; ++step)
            rows = _mm_unpacklo_epi8(rows, _mm_srli_si128(rows, 8));
        for (s32 y = 0; y < 4; ++y, rows = _mm_srli_si128(rows, 4))
            Store4(dst + y * dstStride, rows);
        return;
    }
    for (s32 y = 0; y < size; y += 8)
        for (s32 x = 0; x < size; x += 8) {
            Vector pairs[4];
            // The tile at row y, column x comes from row x, column y; each vector returns two of
            // its rows.
            TransposeBytes8x8(src + x * srcStride + y, srcStride, pairs);
            for (s32 i = 0; i < 4; ++i) {
                Store8(dst + (y + 2 * i) * dstStride + x, pairs[i]);
                StoreHigh8(dst + (y + 2 * i + 1) * dstStride + x, pairs[i]);
            }
        }
}

#ifdef __SSSE3__

template <s32 kSize>
[[gnu::always_inline]] inline void AngularRowSimd(u8* row, const u8* samples, s32 fraction) {
    constexpr s32 kWidth = kSize < 16 ? kSize : 16;
    // In each pair the low byte, the near sample, gets 32 - fraction and the high byte gets
    // fraction.
    const Vector weights = _mm_set1_epi16(static_cast<s16>(fraction << 8 | (32 - fraction)));
    const auto blend = [&](Vector pairs) {
        // The sums reach at most 32 * 255 = 8160. Multiplying by 1024 with rounding is (sum + 16)
        // >> 5: near 100, far 120 and fraction 8 give 3360, then 105.
        return _mm_mulhrs_epi16(_mm_maddubs_epi16(pairs, weights), _mm_set1_epi16(0x8000 >> 5));
    };
    for (s32 x = 0; x < kSize; x += kWidth) {
        const Vector near = LoadRow<kWidth>(samples + x), far = LoadRow<kWidth>(samples + x + 1);
        const Vector low = blend(_mm_unpacklo_epi8(near, far));
        StoreRow<kWidth>(row + x, _mm_packus_epi16(low, kWidth == 16 ? blend(_mm_unpackhi_epi8(near, far)) : low));
    }
}

template <s32 kLog2Size>
void AngularBlockSimd(u8* dst, ptrdiff_t stride, const IntraReferences& references, s32, s32 mode, bool edgeFilter) {
    // AngularRows chooses and extends the line and filters the edge; only the blend along a row is
    // replaced here.
    AngularRows<1 << kLog2Size>(
        dst, stride, references, mode, edgeFilter,
        [](u8* row, const u8* samples, s32 fraction) { AngularRowSimd<1 << kLog2Size>(row, samples, fraction); });
}

inline void IntraAngularSimd(u8* dst, ptrdiff_t stride, const IntraReferences& references, s32 log2Size, s32 mode,
                             bool edgeFilter) {
    WithBlockSize(log2Size, [&]<s32 kLog2Size>() {
        AngularBlockSimd<kLog2Size>(dst, stride, references, log2Size, mode, edgeFilter);
    });
}

#endif

}  // namespace
}  // namespace orv::h265
