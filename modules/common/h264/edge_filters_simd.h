// The deblocking filter of H.264 for files with SSE2 or later instructions: a whole edge at once, one vector for each
// row of samples along it, p3 to p0 before the edge and q0 to q3 behind it.
#pragma once

#include "common/simd/transpose.h"

namespace orv::h264 {
namespace {

using simd::Choose;
using simd::TransposeIn;
using simd::TransposeOut;
using simd::Vector;

// Per sample, as in the tables; an alpha of 0 leaves the sample alone. tC0 serves strengths 1 to 3.
struct EdgeLimits {
    Vector alpha, beta, tc0;
};

// Not 0 where |a - b| < limit.
inline Vector Near(Vector a, Vector b, Vector limit) {
    return _mm_subs_epu8(limit, simd::Difference(a, b));
}

inline Vector IsZero(Vector bytes) {
    return _mm_cmpeq_epi8(bytes, _mm_setzero_si128());
}

// 0xFF for samples that the filter leaves alone.
inline Vector Untouched(Vector p1, Vector p0, Vector q0, Vector q1, const EdgeLimits& limits) {
    return IsZero(
        _mm_min_epu8(Near(p0, q0, limits.alpha), _mm_min_epu8(Near(p1, p0, limits.beta), Near(q1, q0, limits.beta))));
}

// (a + b) >> 1
inline Vector AverageDown(Vector a, Vector b) {
    return _mm_sub_epi8(_mm_avg_epu8(a, b), _mm_and_si128(_mm_xor_si128(a, b), _mm_set1_epi8(1)));
}

// Moves p0 and q0 towards each other by Clip3(-tc, tc, (4 * (q0 - p0) + (p1 - q1) + 4) >> 3). That value plus 161
// comes out of averages that each add a constant.
inline void MoveTogether(Vector p1, Vector& p0, Vector& q0, Vector q1, Vector tc) {
    const Vector ones = _mm_set1_epi8(-1), middle = _mm_set1_epi8(static_cast<s8>(161));
    const Vector odd = _mm_and_si128(_mm_xor_si128(p0, q0), _mm_set1_epi8(1));
    const Vector outer = _mm_avg_epu8(_mm_avg_epu8(p1, _mm_xor_si128(q1, ones)), _mm_set1_epi8(3));
    const Vector sum = _mm_adds_epu8(_mm_avg_epu8(outer, odd), _mm_avg_epu8(q0, _mm_xor_si128(p0, ones)));
    const Vector up = _mm_min_epu8(_mm_subs_epu8(sum, middle), tc), down = _mm_min_epu8(_mm_subs_epu8(middle, sum), tc);
    p0 = _mm_subs_epu8(_mm_adds_epu8(p0, up), down);
    q0 = _mm_subs_epu8(_mm_adds_epu8(q0, down), up);
}

// Strengths 1 to 3.
inline void FilterLumaNormal(Vector p2, Vector& p1, Vector& p0, Vector& q0, Vector& q1, Vector q2,
                             const EdgeLimits& limits, Vector untouched) {
    const Vector roughP = _mm_or_si128(IsZero(Near(p2, p0, limits.beta)), untouched);
    const Vector roughQ = _mm_or_si128(IsZero(Near(q2, q0, limits.beta)), untouched);
    const Vector middle = _mm_avg_epu8(p0, q0);
    const auto smooth = [&](Vector outer, Vector sample, Vector rough) {
        const Vector range = _mm_andnot_si128(rough, limits.tc0);
        const Vector low = _mm_subs_epu8(sample, range), high = _mm_adds_epu8(sample, range);
        return _mm_min_epu8(_mm_max_epu8(AverageDown(outer, middle), low), high);
    };
    const Vector newP1 = smooth(p2, p1, roughP), newQ1 = smooth(q2, q1, roughQ);
    // One more for each smooth side; a mask counts as -1.
    const Vector tc = _mm_add_epi8(_mm_add_epi8(limits.tc0, _mm_set1_epi8(2)), _mm_add_epi8(roughP, roughQ));
    MoveTogether(p1, p0, q0, q1, _mm_andnot_si128(untouched, tc));
    p1 = newP1;
    q1 = newQ1;
}

// (2 * a + b + c + 2) >> 2
inline Vector WeightedAverage(Vector a, Vector b, Vector c) {
    return _mm_avg_epu8(a, AverageDown(b, c));
}

// One side of an edge of strength 4: s0 to s3 lead away from it, o0 and o1 stand on the other side.
inline void FilterLumaStrongSide(Vector s3, Vector& s2, Vector& s1, Vector& s0, Vector o0, Vector o1, Vector untouched,
                                 Vector smooth) {
    const auto half = [&](auto words, Vector& new0, Vector& new1, Vector& new2) {
        const auto add = [](Vector a, Vector b) { return _mm_add_epi16(a, b); };
        const Vector two = _mm_set1_epi16(2), w2 = words(s2);
        const Vector sum = add(add(words(s1), words(s0)), add(words(o0), two));  // + 2
        const Vector sum2 = add(sum, w2);
        new0 = _mm_srli_epi16(add(add(sum, sum), add(w2, words(o1))), 3);
        new1 = _mm_srli_epi16(sum2, 2);
        const Vector outer = add(words(s3), w2);
        new2 = _mm_srli_epi16(add(add(sum2, two), add(outer, outer)), 3);
    };
    Vector low[3], high[3];
    half(simd::LowWords, low[0], low[1], low[2]);
    half(simd::HighWords, high[0], high[1], high[2]);
    const Vector weak = WeightedAverage(s1, s0, o1);
    s0 = Choose(untouched, s0, Choose(smooth, _mm_packus_epi16(low[0], high[0]), weak));
    s1 = Choose(smooth, _mm_packus_epi16(low[1], high[1]), s1);
    s2 = Choose(smooth, _mm_packus_epi16(low[2], high[2]), s2);
}

// Strength 4.
inline void FilterLumaStrong(Vector p3, Vector& p2, Vector& p1, Vector& p0, Vector& q0, Vector& q1, Vector& q2,
                             Vector q3, const EdgeLimits& limits, Vector untouched) {
    // |p0 - q0| < (alpha >> 2) + 2
    const Vector quarter = _mm_and_si128(_mm_srli_epi16(limits.alpha, 2), _mm_set1_epi8(63));
    const Vector flat = Near(p0, q0, _mm_add_epi8(quarter, _mm_set1_epi8(2)));
    const auto smooth = [&](Vector outer, Vector inner) {
        const Vector rough = IsZero(_mm_min_epu8(flat, Near(outer, inner, limits.beta)));
        return _mm_andnot_si128(_mm_or_si128(rough, untouched), _mm_set1_epi8(-1));
    };
    const Vector smoothP = smooth(p2, p0), smoothQ = smooth(q2, q0);
    const Vector oldP0 = p0, oldP1 = p1;
    FilterLumaStrongSide(p3, p2, p1, p0, q0, q1, untouched, smoothP);
    FilterLumaStrongSide(q3, q2, q1, q0, oldP0, oldP1, untouched, smoothQ);
}

inline void FilterChromaNormal(Vector p1, Vector& p0, Vector& q0, Vector q1, const EdgeLimits& limits,
                               Vector untouched) {
    MoveTogether(p1, p0, q0, q1, _mm_andnot_si128(untouched, _mm_add_epi8(limits.tc0, _mm_set1_epi8(1))));
}

inline void FilterChromaStrong(Vector p1, Vector& p0, Vector& q0, Vector q1, Vector untouched) {
    const Vector newP0 = WeightedAverage(p1, p0, q1);
    q0 = Choose(untouched, q0, WeightedAverage(q1, q0, p1));
    p0 = Choose(untouched, p0, newP0);
}

}  // namespace
}  // namespace orv::h264
