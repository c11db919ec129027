// The predictors of intra blocks, for files with SSE2 or later instructions.
#pragma once

#include "common/simd/transpose.h"
#include "svac2dec/include/intra_angles.h"
#include "svac2dec/include/kernel_forms.h"
#ifdef __SSSE3__
#include <tmmintrin.h>
#endif

namespace orv::svac2dec {
namespace {

using namespace simd;

// Rows are made in pieces of this many bytes, and of this many words.
constexpr s32 BytePiece(s32 side) {
    return side < 16 ? side : 16;
}
constexpr s32 WordPiece(s32 side) {
    return side < 8 ? side : 8;
}

// Calls samplesAt(x, y) once for each vector of a row, with x going up by 16. Sides up to 16 take
// one call a row, side 32 takes two, at x = 0 and x = 16.
template <s32 kSide, class Samples>
[[gnu::always_inline]] inline void PutBytes(u8* dst, ptrdiff_t stride, Samples samplesAt) {
    for (s32 y = 0; y < kSide; ++y, dst += stride)
        for (s32 x = 0; x < kSide; x += 16)
            StoreRow<BytePiece(kSide)>(dst + x, samplesAt(x, y));
}

// The words are clipped to bytes.
template <s32 kSide, class Words>
[[gnu::always_inline]] inline void PutWords(u8* dst, ptrdiff_t stride, Words wordsAt) {
    // For sides 4 and 8 the second call repeats the same x, as the upper half of the packed vector
    // is not stored then. Asking for x + 8 would make a callback load edge samples that the row
    // does not need.
    PutBytes<kSide>(dst, stride,
                    [&](s32 x, s32 y) { return _mm_packus_epi16(wordsAt(x, y), wordsAt(kSide > 8 ? x + 8 : x, y)); });
}

// Keeps the low 16 bits of `value`, so callers can also pass two packed bytes, such as 64 << 8 |
// 32.
inline Vector Words(s32 value) {
    return _mm_set1_epi16(static_cast<s16>(value));
}
inline Vector WordsFrom(s32 first) {
    return _mm_add_epi16(Words(first), _mm_setr_epi16(0, 1, 2, 3, 4, 5, 6, 7));
}

// Calls a template with the side as its constant.
template <class Call>
[[gnu::always_inline]] inline void WithSide(s32 side, Call call) {
    if (side == 4) return call.template operator()<4>();
    if (side == 8) return call.template operator()<8>();
    // A side other than 4, 8 and 16 is handled as 32, so callers must pass one of these four.
    return side == 16 ? call.template operator()<16>() : call.template operator()<32>();
}

inline void SVAC2DecPredIntraVertAdi_simd(u8* dst, ptrdiff_t stride, s32 side, const u8* above, const u8*) {
    WithSide(side, [&]<s32 kSide> {
        PutBytes<kSide>(dst, stride, [=](s32 x, s32) { return LoadRow<BytePiece(kSide)>(above + x); });
    });
}

inline void SVAC2DecPredIntraHorAdi_simd(u8* dst, ptrdiff_t stride, s32 side, const u8*, const u8* left) {
    WithSide(side, [&]<s32 kSide> { PutBytes<kSide>(dst, stride, [=](s32, s32 y) { return Bytes(left[y]); }); });
}

// _mm_sad_epu8 against zero adds up the bytes of each 8-byte half, which leaves two partial sums
// to join at the end. It counts all sixteen bytes, so for sides 4 and 8 the total relies on
// LoadRow clearing the rest of the vector.
template <s32 kSide>
s32 SumOfEdge(const u8* edge) {
    Vector sums = {};
    for (s32 x = 0; x < kSide; x += 16)
        sums = _mm_add_epi32(sums, _mm_sad_epu8(LoadRow<BytePiece(kSide)>(edge + x), Vector{}));
    return _mm_cvtsi128_si32(_mm_add_epi32(sums, _mm_srli_si128(sums, 8)));
}

// A single edge counts twice.
template <s32 kSide, bool kHaveLeft, bool kHaveAbove>
void PredictorDc_sse2(u8* dst, ptrdiff_t stride, const u8* above, const u8* left) {
    u32 mean = kGrey;
    if constexpr (kHaveLeft || kHaveAbove) {
        const s32 sum = SumOfEdge<kSide>(kHaveAbove ? above : left) + SumOfEdge<kSide>(kHaveLeft ? left : above);
        // The sum covers 2 * kSide samples, and adding kSide rounds halves up. One edge of side 4
        // that sums to 10 gives (20 + 4) / 8 = 3 for a mean of 2.5.
        mean = static_cast<u32>(sum + kSide) / (2 * kSide);
    }
    PutBytes<kSide>(dst, stride, [samples = Bytes(static_cast<s32>(mean))](s32, s32) { return samples; });
}

constexpr DcPredictors SVAC2DecDcPredTableSse2 = SVAC2DecInitIntraPredictorsInternal(
    []<s32 kSide, bool kHaveLeft, bool kHaveAbove> { return PredictorDc_sse2<kSide, kHaveLeft, kHaveAbove>; });

inline void SVAC2DecIntraPredDC_sse2(u8* dst, ptrdiff_t stride, s32 txSize, const u8* above, const u8* left,
                                     bool haveAbove, bool haveLeft) {
    // The table is indexed by left before above, in the order of the template's flags, while the
    // parameters name above first.
    SVAC2DecDcPredTableSse2.of[haveLeft][haveAbove][txSize](dst, stride, above, left);
}

// Adds to each sample above the difference between the left sample and the corner, above[-1].
// Results run from -255 to 510, which words hold, and packing clips them: 200 above, 100 left and
// a corner of 40 give 260, stored as 255.
template <s32 kSide>
void PredictorTm_sse2(u8* __restrict dst, ptrdiff_t stride, s32, const u8* above, const u8* left) {
    PutWords<kSide>(dst, stride, [=](s32 x, s32 y) {
        return _mm_add_epi16(LowWords(LoadRow<WordPiece(kSide)>(above + x)), Words(left[y] - above[-1]));
    });
}

// The plane stays within 16 bits inside the block.
template <s32 kSide>
void PredictorPlane_simd(u8* dst, ptrdiff_t stride, s32, const u8* above, const u8* left) {
    const IntraPlane plane = FitIntraPlane(kSide, above, left);
    PutWords<kSide>(dst, stride, [=](s32 x, s32 y) {
        // Products and sums may wrap on the way. Arithmetic modulo 65536 still ends at the right
        // total as long as that total fits a signed word.
        return _mm_srai_epi16(
            _mm_add_epi16(_mm_mullo_epi16(WordsFrom(x), Words(plane.across)), Words(plane.base + plane.down * y)), 5);
    });
}

// ---- Angular modes. What comes from the left column is made like a row, and transposed.

// An edge of the block, continued through the corner into the other edge, with room for whole vectors on both sides.
template <s32 kSide>
class Edge {
 public:
    // Needs 2 * kSide readable samples in `own` and two in `other`.
    Edge(const u8* own, u8 corner, const u8* other) {
        u8* const first = samples_ + kMargin;
        // Has to come before the three writes in front of `first`, as it covers those bytes too.
        Store16(samples_, Vector{});
        // Repeats the last sample, so that a filter reaching past the end still finds defined
        // samples.
        Store16(first + 2 * kSide, Bytes(own[2 * kSide - 1]));
        std::memcpy(first, own, 2 * kSide);
        first[-1] = corner;
        first[-2] = other[0];
        first[-3] = other[1];
    }

    // Eight smoothed samples as words, from `position` thirty-seconds of a sample on
    [[gnu::always_inline]] Vector SVAC2DecIntraPredictorAngleFract(s32 position) const {
        // Position 0 centres the filter on own[0], so its four taps begin one sample earlier, at
        // the corner. The shift rounds down for negative positions too: -1 becomes whole -1 with
        // fraction 31.
        const u8* const at = samples_ + kMargin + (position >> 5) - 1;
        // With fraction f the taps weigh 32 - f, 64 - f, 32 + f and f, together 128. Position 48
        // has f = 16 and gives own[0] to own[3] the weights 16, 48, 48 and 16.
        const s32 fraction = position & 31;
#ifdef __SSSE3__
        const Vector samples = Load16(at), neighbours = _mm_setr_epi8(0, 1, 1, 2, 2, 3, 3, 4, 4, 5, 5, 6, 6, 7, 7, 8);
        const Vector moved = Bytes(fraction);
        // The low byte of each weight word belongs to the earlier sample of a pair. Subtracting f
        // from both bytes of 64 << 8 | 32 leaves 32 - f and 64 - f, which are still positive as
        // signed bytes.
        const Vector near =
            _mm_maddubs_epi16(_mm_shuffle_epi8(samples, neighbours), _mm_sub_epi8(Words(64 << 8 | 32), moved));
        const Vector far = _mm_maddubs_epi16(_mm_shuffle_epi8(samples, _mm_add_epi8(neighbours, Bytes(2))),
                                             _mm_add_epi8(Words(32), moved));
#else
        const auto weighed = [at](s32 i, s32 weight) {
            return _mm_mullo_epi16(LowWords(Load8(at + i)), Words(weight));
        };
        const Vector near = _mm_add_epi16(weighed(0, 32 - fraction), weighed(1, 64 - fraction));
        const Vector far = _mm_add_epi16(weighed(2, 32 + fraction), weighed(3, fraction));
#endif
        // The largest sum is 128 * 255 + 64 = 32704, so words do not overflow.
        return _mm_srli_epi16(_mm_add_epi16(_mm_add_epi16(near, far), Words(64)), 7);
    }

 private:
    static constexpr s32 kMargin = 16;
    alignas(16) u8 samples_[kMargin + 2 * kSide + kMargin];
};

template <s32 kSide>
[[gnu::always_inline]] inline void StorePiece(u8* dst, Vector words) {
    StoreRow<WordPiece(kSide)>(dst, _mm_packus_epi16(words, words));
}

// The distance along the edge in 32nds: 2 whole samples and a fraction of 5 make 69.
inline s32 PositionAfter(IntraSlope slope, s32 steps) {
    return 32 * slope.Whole(steps) + slope.Fraction(steps);
}

// Rows that move along the edge, away from the corner. Beyond the edge's end they repeat what its last index gives.
template <s32 kSide>
void PredictOutwards(const Edge<kSide>& edge, IntraSlope slope, u8* dst, ptrdiff_t stride) {
    constexpr s32 kLast = 2 * kSide - 1;
    for (s32 y = 0; y < kSide; ++y, dst += stride) {
        const s32 position = PositionAfter(slope, y + 1), whole = position >> 5;
        // The last index of such a row is whole + kSide - 1, at most kLast, so no lane needs
        // replacing.
        if (whole <= kSide) {
            for (s32 x = 0; x < kSide; x += 8)
                StorePiece<kSide>(dst + x, edge.SVAC2DecIntraPredictorAngleFract(position + 32 * x));
            continue;
        }
        // Filtered at kLast with this row's fraction, so it still mixes in the sample before the
        // last. Words keeps the first lane of the result.
        const Vector end =
            Words(_mm_cvtsi128_si32(edge.SVAC2DecIntraPredictorAngleFract(32 * kLast + (position & 31))));
        for (s32 x = 0; x < kSide; x += 8) {
            // From kLast on every lane takes `end`, and the filter is skipped because its load
            // could run past the array. For side 8 and whole = 12, lanes 12 to 15 are kept and 16
            // to 19 become `end`.
            const Vector inside = whole + x < kLast ? edge.SVAC2DecIntraPredictorAngleFract(position + 32 * x) : end;
            StorePiece<kSide>(dst + x, Choose(_mm_cmpgt_epi16(WordsFrom(whole + x), Words(kLast)), end, inside));
        }
    }
}

// Columns that were made as rows
template <s32 kSide>
using Columns = u8[kSide < 8 ? 8 : kSide][kSide < 8 ? 8 : kSide];

// `count` is in effect rounded up to whole tiles, so some columns beyond it may receive leftover
// content. PredictFromCorner overwrites those afterwards.
template <s32 kSide>
void SVAC2DecIntraPredictTranspose(const Columns<kSide>& columns, s32 count, u8* dst, ptrdiff_t stride) {
    for (s32 x = 0; x < count; x += 8) {
        for (s32 y = 0; y < kSide; y += 8) {
            Vector pairs[4];
            TransposeBytes8x8(&columns[x][y], sizeof columns[0], pairs);
            for (s32 i = 0; i < WordPiece(kSide) / 2; ++i) {
                // Each vector holds two finished rows of eight samples. Side 4 takes four bytes
                // from each half of the first two vectors.
                StoreRow<WordPiece(kSide)>(dst + (y + 2 * i) * stride + x, pairs[i]);
                StoreRow<WordPiece(kSide)>(dst + (y + 2 * i + 1) * stride + x, _mm_srli_si128(pairs[i], 8));
            }
        }
    }
}

// From above-left: each column takes its lower part from the left edge, and the rows then get the rest from above.
template <s32 kSide>
void PredictFromCorner(const Edge<kSide>& top, const Edge<kSide>& flank, s32 mode, u8* dst, ptrdiff_t stride) {
    const IntraSlope dx = SVAC2DecIntraAngleDx[mode], dy = SVAC2DecIntraAngleDy[mode];
    alignas(16) Columns<kSide> columns;
    if (kSide <= 8) std::memset(columns, 0, sizeof columns);  // whole tiles are transposed, whatever is used of them
    s32 count = 0;
    // Column x is fed from the left edge from row dy.Whole(x + 1) down, and the loop ends at the
    // first column where that row lies below the block. Starts are rounded down to a multiple of
    // 8; the surplus samples are replaced from above later.
    for (; count < kSide && dy.Whole(count + 1) < kSide; ++count)
        for (s32 y = dy.Whole(count + 1) & ~7; y < kSide; y += 8)
            StorePiece<kSide>(&columns[count][y],
                              flank.SVAC2DecIntraPredictorAngleFract(32 * y - PositionAfter(dy, count + 1)));
    // Must come before the loop over the rows, which reads these samples back from dst.
    SVAC2DecIntraPredictTranspose<kSide>(columns, count, dst, stride);

    // Carried from row to row, as the boundary can only move right.
    s32 firstFromAbove = 0;
    for (s32 y = 0; y < kSide; ++y, dst += stride) {
        while (dy.Whole(firstFromAbove + 1) <= y)
            ++firstFromAbove;
        // This row lies wholly left of the boundary, and so do those below it.
        if (firstFromAbove >= kSide) return;
        for (s32 x = firstFromAbove & ~7; x < kSide; x += 8) {
            const Vector fromAbove = top.SVAC2DecIntraPredictorAngleFract(32 * x - PositionAfter(dx, y + 1));
            // A piece may straddle the boundary: with firstFromAbove = 3, lanes 0 to 2 keep what
            // the transposition stored and the others come from above.
            const Vector fromLeft = LowWords(LoadRow<WordPiece(kSide)>(dst + x));
            StorePiece<kSide>(dst + x,
                              Choose(_mm_cmplt_epi16(WordsFrom(x), Words(firstFromAbove)), fromLeft, fromAbove));
        }
    }
}

template <s32 kSide>
void SVAC2DecIntraPredictorAng_simd(u8* dst, ptrdiff_t stride, s32 mode, s32, const u8* above, const u8* left) {
    if (mode < kModeVertical) {
        PredictOutwards<kSide>({above, above[-1], left}, SVAC2DecIntraAngleDx[mode], dst, stride);
    } else if (mode < kModeHorizontal) {
        PredictFromCorner<kSide>({above, above[-1], left}, {left, above[-1], above}, mode, dst, stride);
    } else {
        alignas(16) Columns<kSide> columns;
        // A whole 8x8 tile is transposed even for side 4, where the prediction fills just 4x4 of
        // it.
        if (kSide < 8) std::memset(columns, 0, sizeof columns);
        // The same walk with the edges exchanged, so each row made here is a column of the block.
        PredictOutwards<kSide>({left, above[-1], above}, SVAC2DecIntraAngleDy[mode], columns[0], sizeof columns[0]);
        SVAC2DecIntraPredictTranspose<kSide>(columns, kSide, dst, stride);
    }
}

inline void InstallIntraPredictors(SVAC2DecKernelTable& table) {
    table.SVAC2DecPredIntraHorAdi = SVAC2DecPredIntraHorAdi_simd;
    table.SVAC2DecPredIntraVertAdi = SVAC2DecPredIntraVertAdi_simd;
    table.SVAC2DecIntraPredDC = SVAC2DecIntraPredDC_sse2;
    for (s32 txSize = 0; txSize < kTxSizes; ++txSize) {
        // txSize counts doublings of side 4, so entry 2 receives the 16x16 predictors.
        WithSide(4 << txSize, [&]<s32 kSide> {
            table.SVAC2DecPredIntraAngTable[txSize] = SVAC2DecIntraPredictorAng_simd<kSide>;
            table.SVAC2DecPredIntraPlaneTable[txSize] = PredictorPlane_simd<kSide>;
            table.SVAC2DecPredIntraTmTable[txSize] = PredictorTm_sse2<kSide>;
        });
    }
}

}  // namespace
}  // namespace orv::svac2dec
