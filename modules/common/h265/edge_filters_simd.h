// The forms of edge_filters.h for files with SSE2 or later instructions. Each line is a lane of 16 bits.
#pragma once

#include "common/h265/edge_filters.h"
#include "common/simd/transpose.h"
#ifdef __SSSE3__
#include <tmmintrin.h>
#endif

namespace orv::h265 {
namespace {

using namespace simd;

// The compiler's own vectors, so that the formulas read as they do in the portable form. Comparisons give masks.
using Lines = s16 __attribute__((vector_size(16)));

// The casts between the two types reinterpret the same 128 bits and convert nothing.
inline Lines AsLines(Vector words) {
    return reinterpret_cast<Lines>(words);
}
inline Vector AsVector(Lines lines) {
    return reinterpret_cast<Vector>(lines);
}
inline Lines EveryLine(s32 value) {
    return AsLines(_mm_set1_epi16(static_cast<s16>(value)));
}
inline Lines Abs(Lines value) {
#ifdef __SSSE3__
    return AsLines(_mm_abs_epi16(AsVector(value)));
#else
    // SSE2 has a maximum for signed words but no absolute value; the larger of value and -value is
    // the same here.
    return AsLines(_mm_max_epi16(AsVector(value), AsVector(-value)));
#endif
}
// The limit must not be negative, as its negation is the lower bound. A limit of 0 gives 0, which
// is how single lines are switched off below.
inline Lines Limit(Lines value, Lines limit) {
    return AsLines(_mm_max_epi16(_mm_min_epi16(AsVector(value), AsVector(limit)), AsVector(-limit)));
}
inline bool Any(Lines mask) {
    return _mm_movemask_epi8(AsVector(mask)) != 0;
}
inline Vector Pack(Lines first, Lines second) {
    return _mm_packus_epi16(AsVector(first), AsVector(second));
}

// For each line the sum of the first and the last line of its segment.
inline Lines OuterLines(Lines value) {
    const Vector words = AsVector(value);
    // Selector 0 repeats words 0 and 4 through their halves, 0xFF words 3 and 7. Lanes 0 to 3 thus
    // all get value[0] + value[3], and lanes 4 to 7 get value[4] + value[7].
    return AsLines(_mm_shufflehi_epi16(_mm_shufflelo_epi16(words, 0), 0)) +
           AsLines(_mm_shufflehi_epi16(_mm_shufflelo_epi16(words, 0xFF), 0xFF));
}

// Lines whose limit is 0 stay, in both of these.
inline void PelFilterLuma_Strong(Lines (&side)[4], Lines across0, Lines across1, Lines limit) {
    // Taken before the sides change: the updates below still need the old sample 2 and the old
    // sum. Sample 3 is only read.
    const Lines s2 = side[2], inner = side[1] + side[0] + across0;
    side[0] += Limit(((s2 + 2 * inner + across1 + 4) >> 3) - side[0], limit);
    side[1] += Limit(((s2 + inner + 2) >> 2) - side[1], limit);
    side[2] += Limit(((2 * side[3] + 3 * s2 + inner + 4) >> 3) - s2, limit);
}

inline void PelFilterLuma_Weak(Lines (&side)[4], Lines delta, Lines secondLimit) {
    // Must precede the change of side[0], which it reads. Results may leave 0..255 here; the
    // packing at the store clips them.
    side[1] += Limit((((side[2] + side[0] + 1) >> 1) - side[1] + delta) >> 1, secondLimit);
    side[0] += delta;
}

// Tells whether a line may have changed.
[[gnu::always_inline]] inline bool FilterLumaLines(Lines (&p)[4], Lines (&q)[4], s32 beta, Lines tc) {
    const Lines lineBendP = Abs(p[2] - 2 * p[1] + p[0]), lineBendQ = Abs(q[2] - 2 * q[1] + q[0]);
    const Lines bendP = OuterLines(lineBendP), bendQ = OuterLines(lineBendQ);
    const Lines filtered = bendP + bendQ < EveryLine(beta);
    // With both segments too uneven nothing changes, and the caller can skip the store.
    if (!Any(filtered)) return false;
    const Lines flat = (2 * (lineBendP + lineBendQ) < EveryLine(beta >> 2)) &
                       (Abs(p[3] - p[0]) + Abs(q[3] - q[0]) < EveryLine(beta >> 3)) &
                       (Abs(p[0] - q[0]) < (5 * tc + 1) >> 1);
    // A true lane is -1, so the sum is -2 exactly where both outer lines of the segment are flat.
    const Lines strong = filtered & (OuterLines(flat) == -2);

    // Both sides are computed from these copies, since p is already changed when q is filtered.
    const Lines p0 = p[0], p1 = p[1], q0 = q[0], q1 = q[1];
    const Lines delta = (9 * (q0 - p0) - 3 * (q1 - p1) + 8) >> 4;
    // Zero wherever the weak filter must not act: unfiltered segments, strong ones, deltas that
    // are too large and lines with tc 0, for which the comparison itself fails. Both filters can
    // then run over all lanes.
    const Lines weakTc = tc & filtered & ~strong & (Abs(delta) < 10 * tc);
    const Lines smoothSide = EveryLine((beta + (beta >> 1)) >> 3);
    PelFilterLuma_Weak(p, Limit(delta, weakTc), (weakTc >> 1) & (bendP < smoothSide));
    PelFilterLuma_Weak(q, -Limit(delta, weakTc), (weakTc >> 1) & (bendQ < smoothSide));
    if (Any(strong)) {
        // The weak filter left strong lanes as they were, so this still starts from unfiltered
        // samples. Multiplication binds before &, so the mask applies to 2 * tc.
        PelFilterLuma_Strong(p, q0, q1, 2 * tc & strong);
        PelFilterLuma_Strong(q, p0, p1, 2 * tc & strong);
    }
    return true;
}

template <bool kVerticalEdge>
void FilterLumaEdgeSimd(u8* edge, ptrdiff_t stride, s32 beta, s32 tc0, s32 tc1) {
    // Four samples or rows before the edge, so that rows 0 to 3 are the p side and 4 to 7 the q
    // side.
    u8* const first = edge - (kVerticalEdge ? 4 : 4 * stride);
    Vector rows[8];
    for (s32 i = 0; i < 8; ++i)
        rows[i] = LowWords(Load8(first + i * stride));
    // After transposing, each vector holds one distance from the edge for all eight lines, just as
    // the rows of a horizontal edge do.
    if constexpr (kVerticalEdge) Transpose8x8(rows);
    Lines p[4], q[4];
    for (s32 i = 0; i < 4; ++i) {
        // p counts away from the edge, so its order is the reverse of memory.
        p[i] = AsLines(rows[3 - i]);
        q[i] = AsLines(rows[4 + i]);
    }
    // tc0 fills lanes 0 to 3 and tc1 lanes 4 to 7, matching the two segments.
    if (!FilterLumaLines(p, q, beta, AsLines(_mm_unpacklo_epi64(AsVector(EveryLine(tc0)), AsVector(EveryLine(tc1))))))
        return;
    for (s32 i = 0; i < 4; ++i) {
        rows[3 - i] = AsVector(p[i]);
        rows[4 + i] = AsVector(q[i]);
    }
    if constexpr (kVerticalEdge) Transpose8x8(rows);
    // At a horizontal edge rows 0 and 7 are p[3] and q[3], which no filter changes, so rows 1 to 6
    // are stored. At a vertical edge every row holds samples from both sides and all eight are
    // needed.
    constexpr s32 kUnchangedRows = kVerticalEdge ? 0 : 1;
    for (s32 i = kUnchangedRows; i < 8 - kUnchangedRows; i += 2) {
        const Vector two = _mm_packus_epi16(rows[i], rows[i + 1]);
        Store8(first + i * stride, two);
        StoreHigh8(first + (i + 1) * stride, two);
    }
}

// Horizontal edges alone: four lines of Cb and four of Cr.
inline void FilterChromaEdgeSimd(u8* cb, u8* cr, ptrdiff_t stride, s32 tc0, s32 tc1) {
    // Lanes 0 to 3 are Cb and 4 to 7 are Cr, so one calculation serves both planes.
    const auto row = [&](s32 y) {
        return AsLines(LowWords(_mm_unpacklo_epi32(Load4(cb + y * stride), Load4(cr + y * stride))));
    };
    // Interleaving pairs of words gives tc0, tc0, tc1, tc1 twice, once for each plane.
    const Lines tc = AsLines(_mm_unpacklo_epi32(AsVector(EveryLine(tc0)), AsVector(EveryLine(tc1))));
    const Lines p0 = row(-1), q0 = row(0), delta = Limit((4 * (q0 - p0) + row(-2) - row(1) + 4) >> 3, tc);
    // Packing clips to samples and leaves four groups of four bytes: p of Cb, p of Cr, q of Cb, q
    // of Cr. The places below must keep that order.
    Vector samples = Pack(p0 + delta, q0 - delta);
    u8* const places[] = {cb - stride, cr - stride, cb, cr};
    for (u8* const place : places) {
        Store4(place, samples);
        samples = _mm_srli_si128(samples, 4);
    }
}

}  // namespace
}  // namespace orv::h265
