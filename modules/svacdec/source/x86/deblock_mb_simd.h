// Deblocking of a macroblock for files with SSE2 or SSSE3 instructions: a whole edge at once, one vector for each row
// of samples along it. The tests and the step across the edge are those of H.264.
#pragma once

#ifdef __SSSE3__
#include <tmmintrin.h>
#endif

#include "common/h264/edge_filters_simd.h"
#include "common/simd/transpose.h"
#include "svacdec/include/kernel_forms.h"
#include "svacdec/include/qp_tables.h"

namespace orv::svacdec {
namespace {

using h264::EdgeLimits;
using h264::IsZero;
using h264::Near;
using simd::Choose;
using simd::Vector;

enum EdgeRow { P3, P2, P1, P0, Q0, Q1, Q2, Q3 };
using EdgeRows = Vector[8];

// The thresholds by quantiser plus slice offset.
struct ThresholdTable {
    static constexpr s32 kFirst = -kMaxFilterOffset, kCount = kMaxQp + 1 + 2 * kMaxFilterOffset;
    u8 alpha[kCount][4], tc0[kCount][4];  // by strength
    alignas(16) u8 beta[kCount][16];

    constexpr ThresholdTable() : alpha(), tc0(), beta() {
        for (s32 i = 0; i < kCount; ++i) {
            const s32 index = Clip3(0, kMaxQp, i + kFirst);
            for (u8& lane : beta[i])
                lane = kDeblockBeta[index];
            for (s32 strength = 1; strength <= kStrongEdge; ++strength) {
                alpha[i][strength] = kDeblockAlpha[index];
                tc0[i][strength] = kDeblockTc0[Clip3(0, kMaxQp, i + kFirst + strength - 1)];
            }
        }
    }
};
constexpr ThresholdTable kThresholds;

inline bool AnyStrength(const u8* strengths) {
    u32 four;
    std::memcpy(&four, strengths, sizeof four);
    return four != 0;
}

// For each of 16 luma samples, or of 8 chroma samples twice, what its strength picks from a row of the table.
template <bool kLuma>
Vector Pick(const u8 (&row)[4], const u8* strengths) {
#ifdef __SSSE3__
    const Vector spread = kLuma ? _mm_setr_epi8(0, 0, 0, 0, 1, 1, 1, 1, 2, 2, 2, 2, 3, 3, 3, 3)
                                : _mm_setr_epi8(0, 0, 1, 1, 2, 2, 3, 3, 0, 0, 1, 1, 2, 2, 3, 3);
    return _mm_shuffle_epi8(simd::Load4(row), _mm_shuffle_epi8(simd::Load4(strengths), spread));
#else
    const Vector bytes = _mm_cvtsi32_si128(row[strengths[0]] | row[strengths[1]] << 8 | row[strengths[2]] << 16 |
                                           row[strengths[3]] << 24);
    const Vector pairs = _mm_unpacklo_epi8(bytes, bytes);
    return kLuma ? _mm_unpacklo_epi16(pairs, pairs) : _mm_unpacklo_epi64(pairs, pairs);
#endif
}

template <bool kLuma>
EdgeLimits Limits(const SVACDecSliceState& slice, s32 qp, const u8* strengths) {
    const s32 indexA = qp + slice.s8AlphaOffset - ThresholdTable::kFirst;
    const s32 indexB = qp + slice.s8BetaOffset - ThresholdTable::kFirst;
    return {Pick<kLuma>(kThresholds.alpha[indexA], strengths), simd::LoadAligned16(kThresholds.beta[indexB]),
            Pick<kLuma>(kThresholds.tc0[indexA], strengths)};
}

// (a + b + c + d + 2) >> 2. The mean of two means is one too large when one of them and it itself were rounded up.
inline Vector MeanOfFour(Vector a, Vector b, Vector c, Vector d) {
    const Vector first = _mm_avg_epu8(a, b), second = _mm_avg_epu8(c, d);
    const Vector rounded = _mm_or_si128(_mm_xor_si128(a, b), _mm_xor_si128(c, d));
    const Vector excess = _mm_and_si128(_mm_and_si128(rounded, _mm_xor_si128(first, second)), simd::Bytes(1));
    return _mm_sub_epi8(_mm_avg_epu8(first, second), excess);
}

[[gnu::always_inline]] inline void FilterLumaNormal(EdgeRows& s, const EdgeLimits& limits, Vector untouched) {
    const Vector roughP = _mm_or_si128(IsZero(Near(s[P2], s[P0], limits.beta)), untouched);
    const Vector roughQ = _mm_or_si128(IsZero(Near(s[Q2], s[Q0], limits.beta)), untouched);
    const auto second = [&](Vector s3, Vector s2, Vector s1, Vector rough) {
        const Vector range = _mm_andnot_si128(rough, limits.tc0);
        const Vector low = _mm_subs_epu8(s1, range), high = _mm_adds_epu8(s1, range);
        return _mm_min_epu8(_mm_max_epu8(MeanOfFour(s3, s2, s[P0], s[Q0]), low), high);
    };
    const Vector p1 = second(s[P3], s[P2], s[P1], roughP), q1 = second(s[Q3], s[Q2], s[Q1], roughQ);
    // One more for each smooth side; a mask counts as -1.
    const Vector tc = _mm_add_epi8(_mm_add_epi8(limits.tc0, simd::Bytes(2)), _mm_add_epi8(roughP, roughQ));
    h264::MoveTogether(s[P1], s[P0], s[Q0], s[Q1], _mm_andnot_si128(untouched, tc));
    s[P1] = p1;
    s[Q1] = q1;
}

// One side of a strong edge: s0 to s3 lead away from it, o0 and o1 stand on the other side. Where the side is rough
// only its first sample changes.
template <bool kLuma>
[[gnu::always_inline]] inline void FilterSideStrongly(Vector s3, Vector& s2, Vector& s1, Vector& s0, Vector o0,
                                                      Vector o1, Vector untouched, Vector rough) {
    const auto first = [&](auto words) {
        const Vector near = _mm_add_epi16(words(s0), words(o0)), far = _mm_add_epi16(words(s2), words(s1));
        const Vector rest = _mm_add_epi16(_mm_add_epi16(words(s0), words(o1)), _mm_set1_epi16(4));
        return _mm_srli_epi16(_mm_add_epi16(_mm_add_epi16(near, near), _mm_add_epi16(far, rest)), 3);
    };
    const Vector new0 = _mm_packus_epi16(first(simd::LowWords), first(simd::HighWords));
    const Vector weak = Choose(untouched, s0, h264::WeightedAverage(s1, s0, o1));
    if constexpr (kLuma) {
        // The third is (2 * (s3 + s2 + s1) + s0 + o0 + 4) >> 3, which the lowest bit of s0 + o0 cannot change.
        const Vector new1 = MeanOfFour(s2, s1, s0, o0), new2 = MeanOfFour(s3, s2, s1, h264::AverageDown(s0, o0));
        s1 = Choose(rough, s1, new1);
        s2 = Choose(rough, s2, new2);
    }
    s0 = Choose(rough, weak, new0);
}

template <bool kLuma>
[[gnu::always_inline]] inline void FilterStrongly(EdgeRows& s, const EdgeLimits& limits, Vector untouched) {
    // |p0 - q0| < (alpha >> 2) + 2
    const Vector quarter = _mm_and_si128(_mm_srli_epi16(limits.alpha, 2), simd::Bytes(63));
    const Vector flat = _mm_andnot_si128(untouched, Near(s[P0], s[Q0], _mm_add_epi8(quarter, simd::Bytes(2))));
    const Vector roughP = IsZero(_mm_min_epu8(flat, Near(s[P2], s[P0], limits.beta)));
    const Vector roughQ = IsZero(_mm_min_epu8(flat, Near(s[Q2], s[Q0], limits.beta)));
    const Vector p0 = s[P0], p1 = s[P1];
    FilterSideStrongly<kLuma>(s[P3], s[P2], s[P1], s[P0], s[Q0], s[Q1], untouched, roughP);
    FilterSideStrongly<kLuma>(s[Q3], s[Q2], s[Q1], s[Q0], p0, p1, untouched, roughQ);
}

// Only the outer edges of a macroblock can be strong.
template <bool kLuma, bool kOuter>
[[gnu::always_inline]] inline void Filter(EdgeRows& s, const SVACDecSliceState& slice, s32 qp, const u8* strengths) {
    const EdgeLimits limits = Limits<kLuma>(slice, qp, strengths);
    const Vector untouched = h264::Untouched(s[P1], s[P0], s[Q0], s[Q1], limits);
    if (kOuter && strengths[0] == kStrongEdge)
        FilterStrongly<kLuma>(s, limits, untouched);
    else if (kLuma)
        FilterLumaNormal(s, limits, untouched);
    else
        h264::FilterChromaNormal(s[P1], s[P0], s[Q0], s[Q1], limits, untouched);
}

// Two times eight lines: the halves of a luma edge, or the edges of both chroma planes.
template <bool kLuma, bool kOuter>
void FilterVertical(u8* first, u8* second, ptrdiff_t stride, const SVACDecSliceState& slice, s32 qp,
                    const u8* strengths) {
    EdgeRows s;
    simd::TransposeIn({first - 4, second - 4}, stride, s);
    Filter<kLuma, kOuter>(s, slice, qp, strengths);
    simd::TransposeOut(s, {first - 4, second - 4}, stride);
}

template <bool kOuter>
void SVACDecFilterLumaVer(u8* edge, ptrdiff_t stride, const SVACDecSliceState& slice, s32 qp, const u8* strengths) {
    if (AnyStrength(strengths)) FilterVertical<true, kOuter>(edge, edge + 8 * stride, stride, slice, qp, strengths);
}

template <bool kOuter>
void SVACDecFilterLumaHor(u8* edge, ptrdiff_t stride, const SVACDecSliceState& slice, s32 qp, const u8* strengths) {
    if (!AnyStrength(strengths)) return;
    EdgeRows s;
    for (s32 i = P3; i <= Q3; ++i)
        s[i] = simd::Load16(edge + (i - Q0) * stride);
    Filter<true, kOuter>(s, slice, qp, strengths);
    for (s32 i = kOuter ? P2 : P1; i <= (kOuter ? Q2 : Q1); ++i)
        simd::Store16(edge + (i - Q0) * stride, s[i]);
}

inline void SVACDecFilterChromaVer(u8* u, u8* v, ptrdiff_t stride, const SVACDecSliceState& slice, s32 qp,
                                   const u8* strengths) {
    if (AnyStrength(strengths)) FilterVertical<false, true>(u, v, stride, slice, qp, strengths);
}

inline void SVACDecFilterChromaHor(u8* u, u8* v, ptrdiff_t stride, const SVACDecSliceState& slice, s32 qp,
                                   const u8* strengths) {
    if (!AnyStrength(strengths)) return;
    EdgeRows s = {};
    for (s32 i = P2; i <= Q2; ++i)
        s[i] = _mm_unpacklo_epi64(simd::Load8(u + (i - Q0) * stride), simd::Load8(v + (i - Q0) * stride));
    Filter<false, true>(s, slice, qp, strengths);
    for (s32 i = P0; i <= Q0; ++i) {
        simd::Store8(u + (i - Q0) * stride, s[i]);
        simd::StoreHigh8(v + (i - Q0) * stride, s[i]);
    }
}

inline void DeblockMb(const SVACDecSliceContext& context) {
    const SVACDecMBInfo& mb = *context.ptMBInfo;
    if (_mm_movemask_epi8(IsZero(_mm_or_si128(simd::Load16(mb.u8BsVer), simd::Load16(mb.u8BsHor)))) == 0xFFFF) return;
    const SVACDecSliceState& slice = context.tSliceState;
    const ptrdiff_t stride = context.tCurPic.l32YStride, chromaStride = context.tCurPic.l32UVStride;
    u8 *const luma = context.pu8MbY, *const u = context.pu8MbU, *const v = context.pu8MbV;

    // Chroma goes between the two directions, while the luma stores of the first get done.
    SVACDecFilterLumaVer<true>(luma, stride, slice, mb.u8QpEdgeLeft, mb.u8BsVer);
    for (s32 x = 4; x < 16; x += 4)
        SVACDecFilterLumaVer<false>(luma + x, stride, slice, mb.u8Qp, mb.u8BsVer + x);
    SVACDecFilterChromaVer(u, v, chromaStride, slice, mb.u8QpChromaEdgeLeft, mb.u8BsVer);
    SVACDecFilterLumaHor<true>(luma, stride, slice, mb.u8QpEdgeTop, mb.u8BsHor);
    for (s32 y = 4; y < 16; y += 4)
        SVACDecFilterLumaHor<false>(luma + y * stride, stride, slice, mb.u8Qp, mb.u8BsHor + y);
    SVACDecFilterChromaHor(u, v, chromaStride, slice, mb.u8QpChromaEdgeTop, mb.u8BsHor);
}

}  // namespace
}  // namespace orv::svacdec
