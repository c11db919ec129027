// Deblocking of a macroblock for files with SSE2 or SSSE3 instructions.
#pragma once

#include <bit>

#ifdef __SSSE3__
#include <tmmintrin.h>
#endif

#include "common/h264/deblocking_tables.h"
#include "common/h264/edge_filters_simd.h"
#include "common/h264/macroblock_edges.h"

namespace orv::h264 {
namespace {

// The thresholds by quantiser plus slice offset, which reaches from -12 to 63.
struct ThresholdTable {
    static constexpr s32 kFirst = -12, kCount = 76;
    // A row has eight bytes so that Pick can load it whole and index it by strength; entries that
    // the constructor does not set stay 0.
    u8 alpha[kCount][8], tc0[kCount][8];  // by strength 0 to 4
    u8 beta[kCount];

    constexpr ThresholdTable() : alpha(), tc0(), beta() {
        for (s32 i = 0; i < kCount; ++i) {
            // Clamping while the table is built spares the lookups from doing it: i = 2 stands for
            // -10 and takes index 0, i = 70 stands for 58 and takes index 51.
            const s32 index = Clip3(0, 51, i + kFirst);
            beta[i] = kDeblockBeta[index];
            for (s32 strength = 1; strength <= 4; ++strength) {
                // Strength 0 keeps an alpha of 0. Filtering requires |p0 - q0| < alpha, which then
                // cannot hold, so such segments stay unchanged even when others on the edge are
                // filtered.
                alpha[i][strength] = kDeblockAlpha[index];
                tc0[i][strength] = strength < 4 ? kDeblockTc0[index][strength - 1] : u8{0};
            }
        }
    }
};
constexpr ThresholdTable kThresholds;

// The copy makes no demand on alignment. The result is zero exactly when all four segments have
// strength 0.
inline u32 LoadStrengths(const u8* strengths) {
    u32 four;
    std::memcpy(&four, strengths, sizeof(four));
    return four;
}

// What the strengths of an edge pick from a row of the table: for each of 16 luma samples, or of 8 chroma samples
// twice.
class Strengths {
 public:
    Strengths(const u8* strengths, bool luma) {
#ifdef __SSSE3__
        // Repeats each strength over the samples of its segment. Strengths 2, 0, 1, 3 become 2 2 2
        // 2 0 0 0 0 and so on for luma, and 2 2 0 0 1 1 3 3, twice, for chroma.
        spread_ = _mm_shuffle_epi8(simd::Load4(strengths),
                                   luma ? _mm_setr_epi8(0, 0, 0, 0, 1, 1, 1, 1, 2, 2, 2, 2, 3, 3, 3, 3)
                                        : _mm_setr_epi8(0, 0, 1, 1, 2, 2, 3, 3, 0, 0, 1, 1, 2, 2, 3, 3));
#else
        four_ = LoadStrengths(strengths);
        luma_ = luma;
#endif
    }

    Vector Pick(const u8 (&row)[8]) const {
#ifdef __SSSE3__
        // The strengths themselves serve as shuffle indices into the row, so one instruction looks
        // up all 16 bytes.
        return _mm_shuffle_epi8(simd::Load8(row), spread_);
#else
        // Looks up one byte per segment. The top strength is not masked, so it must be below 8;
        // the cast keeps a value of 128 or more from being shifted into the sign of an int.
        const u32 picked = row[four_ & 7] | row[four_ >> 8 & 7] << 8 | row[four_ >> 16 & 7] << 16 |
                           static_cast<u32>(row[four_ >> 24]) << 24;
        const Vector bytes = _mm_cvtsi32_si128(static_cast<s32>(picked)), pairs = _mm_unpacklo_epi8(bytes, bytes);
        // Doubling the pairs gives four equal bytes per segment for luma; chroma keeps two per
        // segment and repeats the eight bytes in the high half.
        return luma_ ? _mm_unpacklo_epi16(pairs, pairs) : _mm_unpacklo_epi64(pairs, pairs);
#endif
    }

 private:
#ifdef __SSSE3__
    Vector spread_;
#else
    u32 four_;
    bool luma_;
#endif
};

inline EdgeLimits LumaLimits(FilterOffsets offsets, s32 qp, const u8* strengths) {
    // Subtracting kFirst makes the smallest sum index 0: qp 30 with offset -6 gives 36, the entry
    // for 24. Quantisers of 0 to 51 with offsets of -12 to 12 stay inside the table.
    const s32 indexA = qp + offsets.a - ThresholdTable::kFirst;
    const s32 indexB = qp + offsets.b - ThresholdTable::kFirst;
    const Strengths each(strengths, true);
    return {each.Pick(kThresholds.alpha[indexA]), simd::Bytes(kThresholds.beta[indexB]),
            each.Pick(kThresholds.tc0[indexA])};
}

// Cb in the low half of the vectors, Cr in the high one.
inline EdgeLimits ChromaLimits(FilterOffsets offsets, s32 qpCb, s32 qpCr, const u8* strengths) {
    const s32 offsetA = offsets.a - ThresholdTable::kFirst;
    const s32 offsetB = offsets.b - ThresholdTable::kFirst;
    const Strengths each(strengths, false);
    const auto pick = [&](const auto& table) {
        const Vector cb = each.Pick(table[qpCb + offsetA]);
        // Pick gives equal halves for chroma, so one lookup serves both planes when their
        // quantisers agree; otherwise the low half of the Cr lookup becomes the high half.
        return qpCb == qpCr ? cb : _mm_unpacklo_epi64(cb, each.Pick(table[qpCr + offsetA]));
    };
    const Vector beta = _mm_unpacklo_epi64(simd::Bytes(kThresholds.beta[qpCb + offsetB]),
                                           simd::Bytes(kThresholds.beta[qpCr + offsetB]));
    return {pick(kThresholds.alpha), beta, pick(kThresholds.tc0)};
}

// A bit for each of the four edges that has a strength.
inline u32 EdgesWithStrength(const u8* strengths) {
    // Compares the four strengths of an edge as one word. If only edges 0 and 2 have any, the mask
    // of empty edges is 0b1010, and the exclusive or turns it into 0b0101.
    const Vector none = _mm_cmpeq_epi32(simd::Load16(strengths), _mm_setzero_si128());
    return static_cast<u32>(_mm_movemask_ps(_mm_castsi128_ps(none))) ^ 15;
}

// The columns are turned into vectors once for all edges, and stored only in the end: a load that overlaps the stores
// of the edge before would have to wait for them.
[[gnu::always_inline]] inline void FilterLumaVertical(u8* luma, ptrdiff_t stride, const MacroblockEdges& mb) {
    const u32 edges = EdgesWithStrength(mb.vertical);
    if (edges == 0) return;
    // Columns -4 to 15, in three groups of eight that start at these; and the edges that need each group.
    Vector columns[20];
    // The last group starts at 8, not 12, so that it ends at column 15. It shares columns 8 to 11
    // with the second group, which does no harm: both are stored from the same entries of
    // `columns` after all filtering.
    constexpr s32 kFirstColumn[3] = {-4, 4, 8};
    // Bit n stands for edge n, which uses four columns on either side. Edge 1 at column 4 uses
    // columns 0 to 7 and so needs the first two groups.
    constexpr u32 kNeededBy[3] = {0b0011, 0b1110, 0b1000};
    const auto forGroups = [&](auto move) {
#pragma GCC unroll 3
        for (s32 i = 0; i < 3; ++i)
            if (edges & kNeededBy[i]) move(luma + kFirstColumn[i], columns + 4 + kFirstColumn[i]);
    };
    forGroups([&](const u8* rows, Vector* group) {
        Vector turned[8];
        TransposeIn({rows, rows + 8 * stride}, stride, turned);
        for (s32 i = 0; i < 8; ++i)
            group[i] = turned[i];
    });
    // Takes the lowest set bit each time, so edges go from left to right. The order matters: an
    // edge reads columns that the one before may have changed.
    for (u32 left = edges; left != 0; left &= left - 1) {
        const s32 edge = std::countr_zero(left);
        const u8* const strengths = mb.vertical + 4 * edge;
        const EdgeLimits limits = LumaLimits(mb.offsets, edge ? mb.luma.inner : mb.luma.left, strengths);
        // c[0] to c[3] are the columns left of the edge, c[3] the nearest, and c[4] to c[7] those
        // from the edge on.
        Vector* const c = columns + 4 * edge;
        const Vector untouched = Untouched(c[2], c[3], c[4], c[5], limits);
        // The first segment chooses the filter for the whole edge, so strength 4 must hold for all
        // four segments or for none.
        if (strengths[0] == 4)
            FilterLumaStrong(c[0], c[1], c[2], c[3], c[4], c[5], c[6], c[7], limits, untouched);
        else
            FilterLumaNormal(c[1], c[2], c[3], c[4], c[5], c[6], limits, untouched);
    }
    forGroups([&](u8* rows, const Vector* c) {
        TransposeOut({c[0], c[1], c[2], c[3], c[4], c[5], c[6], c[7]}, {rows, rows + 8 * stride}, stride);
    });
}

[[gnu::always_inline]] inline void FilterLumaHorizontal(u8* luma, ptrdiff_t stride, const MacroblockEdges& mb) {
    for (u32 left = EdgesWithStrength(mb.horizontal); left != 0; left &= left - 1) {
        const s32 edge = std::countr_zero(left);
        const u8* const strengths = mb.horizontal + 4 * edge;
        const EdgeLimits limits = LumaLimits(mb.offsets, edge ? mb.luma.inner : mb.luma.top, strengths);
        // row(0) is the first line below the edge and row(-1) the last one above it. Lines already
        // lie along vectors, so no transpose is needed, and each edge is stored before the next
        // one loads.
        const auto row = [q = luma + 4 * edge * stride, stride](s32 i) { return q + i * stride; };
        Vector p2 = simd::Load16(row(-3)), p1 = simd::Load16(row(-2)), p0 = simd::Load16(row(-1));
        Vector q0 = simd::Load16(row(0)), q1 = simd::Load16(row(1)), q2 = simd::Load16(row(2));
        const Vector untouched = Untouched(p1, p0, q0, q1, limits);
        if (strengths[0] == 4) {
            // The outermost lines, -4 and 3, are loaded for the strong filter alone and are not
            // written back.
            FilterLumaStrong(simd::Load16(row(-4)), p2, p1, p0, q0, q1, q2, simd::Load16(row(3)), limits, untouched);
            simd::Store16(row(-3), p2);
            simd::Store16(row(2), q2);
        } else {
            FilterLumaNormal(p2, p1, p0, q0, q1, q2, limits, untouched);
        }
        simd::Store16(row(-2), p1);
        simd::Store16(row(-1), p0);
        simd::Store16(row(0), q0);
        simd::Store16(row(1), q1);
    }
}

// Changes only p0 and q0, which are references; p1 and q1 are just read. As for luma, the first
// strength picks the filter for the edge, in both planes at once.
inline void FilterChroma(Vector p1, Vector& p0, Vector& q0, Vector q1, s32 qpCb, s32 qpCr, FilterOffsets offsets,
                         const u8* strengths) {
    const EdgeLimits limits = ChromaLimits(offsets, qpCb, qpCr, strengths);
    const Vector untouched = Untouched(p1, p0, q0, q1, limits);
    if (strengths[0] == 4)
        FilterChromaStrong(p1, p0, q0, q1, untouched);
    else
        FilterChromaNormal(p1, p0, q0, q1, limits, untouched);
}

[[gnu::always_inline]] inline void FilterChromaVertical(u8* u, u8* v, ptrdiff_t stride, const MacroblockEdges& mb) {
    // Chroma has half the luma columns, so its edges at columns 0 and 4 take the strengths of luma
    // edges 0 and 2, the latter 8 bytes on.
    const u8 *const left = mb.vertical, *const middle = mb.vertical + 8;
    if (LoadStrengths(left) | LoadStrengths(middle)) {
        // Columns -2 to 5 hold all that both vertical edges need.
        Vector c[8];
        // Each vector holds one column, eight lines of Cb and then eight of Cr. The edges lie
        // between c[1] and c[2] and between c[5] and c[6], so they share no vector.
        TransposeIn({u - 2, v - 2}, stride, c);
        if (LoadStrengths(left)) FilterChroma(c[0], c[1], c[2], c[3], mb.cb.left, mb.cr.left, mb.offsets, left);
        if (LoadStrengths(middle)) FilterChroma(c[4], c[5], c[6], c[7], mb.cb.inner, mb.cr.inner, mb.offsets, middle);
        TransposeOut(c, {u - 2, v - 2}, stride);
    }
}

[[gnu::always_inline]] inline void FilterChromaHorizontal(u8* u, u8* v, ptrdiff_t stride, const MacroblockEdges& mb) {
    const auto filterRows = [&](s32 y, s32 qpCb, s32 qpCr, const u8* strengths) {
        if (LoadStrengths(strengths) == 0) return;
        Vector rows[4];
        for (s32 i = 0; i < 4; ++i) {
            const ptrdiff_t line = (y - 2 + i) * stride;
            rows[i] = _mm_unpacklo_epi64(simd::Load8(u + line), simd::Load8(v + line));
        }
        FilterChroma(rows[0], rows[1], rows[2], rows[3], qpCb, qpCr, mb.offsets, strengths);
        // Only the lines next to the edge, y - 1 and y, can have changed, so rows 0 and 3 are not
        // stored.
        for (s32 i = 1; i < 3; ++i) {
            const ptrdiff_t line = (y - 2 + i) * stride;
            simd::Store8(u + line, rows[i]);
            simd::StoreHigh8(v + line, rows[i]);
        }
    };
    filterRows(0, mb.cb.top, mb.cr.top, mb.horizontal);
    filterRows(4, mb.cb.inner, mb.cr.inner, mb.horizontal + 8);
}

[[gnu::always_inline]] inline void FilterMacroblockLumaSimd(u8* luma, ptrdiff_t stride, const MacroblockEdges& mb) {
    // The vertical edges come first, as the standard orders it; the horizontal pass reads the
    // samples they have stored, so swapping the two would change the picture.
    FilterLumaVertical(luma, stride, mb);
    FilterLumaHorizontal(luma, stride, mb);
}

[[gnu::always_inline]] inline void FilterMacroblockChromaSimd(u8* u, u8* v, ptrdiff_t stride,
                                                              const MacroblockEdges& mb) {
    FilterChromaVertical(u, v, stride, mb);
    FilterChromaHorizontal(u, v, stride, mb);
}

}  // namespace
}  // namespace orv::h264
