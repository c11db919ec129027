// Deblocking of a macroblock for files with SSE2 or SSSE3 instructions.
#pragma once

#ifdef __SSSE3__
#include <tmmintrin.h>
#endif

#include "common/h264/deblocking_tables.h"
#include "common/h264/edge_filters_simd.h"
#include "h264dec/include/kernel_forms.h"

namespace orv::h264dec {
namespace {

using h264::EdgeLimits;
using simd::Vector;

// The thresholds by quantiser plus slice offset, which reaches from -12 to 63.
struct ThresholdTable {
    static constexpr s32 kFirst = -12, kCount = 76;
    u8 alpha[kCount], beta[kCount];
    u8 tc0[kCount][4];  // by strength; 0xFF for strength 0

    constexpr ThresholdTable() : alpha(), beta(), tc0() {
        for (s32 i = 0; i < kCount; ++i) {
            const s32 index = Clip3(0, 51, i + kFirst);
            alpha[i] = h264::kDeblockAlpha[index];
            beta[i] = h264::kDeblockBeta[index];
            tc0[i][0] = 0xFF;
            for (s32 strength = 1; strength < 4; ++strength)
                tc0[i][strength] = h264::kDeblockTc0[index][strength - 1];
        }
    }
};
constexpr ThresholdTable kThresholds;

inline u32 LoadStrengths(const u8* strengths) {
    u32 four;
    std::memcpy(&four, strengths, sizeof(four));
    return four;
}

// tC0 of the four segments in bytes 0 to 3.
inline Vector SegmentTc0(const u8 (&row)[4], const u8* strengths) {
#ifdef __SSSE3__
    return _mm_shuffle_epi8(simd::Load4(row), simd::Load4(strengths));
#else
    const u32 four = LoadStrengths(strengths);
    return _mm_cvtsi32_si128(static_cast<s32>(row[four & 3] | row[four >> 8 & 3] << 8 | row[four >> 16 & 3] << 16 |
                                              static_cast<u32>(row[four >> 24 & 3]) << 24));
#endif
}

// An edge of one plane.
struct Thresholds {
    s32 alpha, beta;
    const u8 (&tc0)[4];

    Thresholds(const H264DecSliceParams& slice, s32 qp)
        : Thresholds(qp + slice.s8FilterOffsetA, qp + slice.s8FilterOffsetB) {}
    Thresholds(s32 indexA, s32 indexB)
        : alpha(kThresholds.alpha[indexA - ThresholdTable::kFirst]),
          beta(kThresholds.beta[indexB - ThresholdTable::kFirst]),
          tc0(kThresholds.tc0[indexA - ThresholdTable::kFirst]) {}

    bool Off() const { return alpha == 0 || beta == 0; }
};

inline Vector Repeat(s32 value) {
    return _mm_set1_epi8(static_cast<s8>(value));
}

inline EdgeLimits LumaLimits(const Thresholds& edge, const u8* strengths) {
    const Vector tc0 = SegmentTc0(edge.tc0, strengths), twice = _mm_unpacklo_epi8(tc0, tc0);
    return {Repeat(edge.alpha - 1), Repeat(edge.beta - 1), _mm_unpacklo_epi16(twice, twice)};
}

inline void FilterLumaVertical(u8* q, ptrdiff_t stride, s32 qp, const H264DecSliceParams& slice, const u8* strengths) {
    if (LoadStrengths(strengths) == 0) return;
    const Thresholds edge(slice, qp);
    if (edge.Off()) return;
    const EdgeLimits limits = LumaLimits(edge, strengths);
    u8* const rows[2] = {q - 4, q - 4 + 8 * stride};
    Vector c[8];
    h264::TransposeIn({rows[0], rows[1]}, stride, c);
    if (!h264::AnyFiltered(c[2], c[3], c[4], c[5], limits)) return;
    if (strengths[0] == 4)
        FilterLumaStrong(c[0], c[1], c[2], c[3], c[4], c[5], c[6], c[7], limits, edge.alpha);
    else
        FilterLumaNormal(c[1], c[2], c[3], c[4], c[5], c[6], limits);
    h264::TransposeOut(c, rows, stride);
}

inline void FilterLumaHorizontal(u8* q, ptrdiff_t stride, s32 qp, const H264DecSliceParams& slice,
                                 const u8* strengths) {
    if (LoadStrengths(strengths) == 0) return;
    const Thresholds edge(slice, qp);
    if (edge.Off()) return;
    const EdgeLimits limits = LumaLimits(edge, strengths);
    const auto row = [&](s32 i) { return q + i * stride; };
    Vector p1 = simd::Load16(row(-2)), p0 = simd::Load16(row(-1)), q0 = simd::Load16(row(0)), q1 = simd::Load16(row(1));
    if (!h264::AnyFiltered(p1, p0, q0, q1, limits)) return;
    Vector p2 = simd::Load16(row(-3)), q2 = simd::Load16(row(2));
    if (strengths[0] == 4) {
        FilterLumaStrong(simd::Load16(row(-4)), p2, p1, p0, q0, q1, q2, simd::Load16(row(3)), limits, edge.alpha);
        simd::Store16(row(-3), p2);
        simd::Store16(row(2), q2);
    } else {
        FilterLumaNormal(p2, p1, p0, q0, q1, q2, limits);
    }
    simd::Store16(row(-2), p1);
    simd::Store16(row(-1), p0);
    simd::Store16(row(0), q0);
    simd::Store16(row(1), q1);
}

// Cb in the low half of the vectors, Cr in the high one. A plane whose thresholds are 0 is left alone.
inline void FilterChroma(Vector p1, Vector& p0, Vector& q0, Vector q1, const Thresholds& cb, const Thresholds& cr,
                         const u8* strengths) {
    if (LoadStrengths(strengths) == 0 || (cb.Off() && cr.Off())) return;
    const auto both = [](s32 low, s32 high) { return _mm_unpacklo_epi64(Repeat(low), Repeat(high)); };
    EdgeLimits limits = {both(cb.alpha - 1, cr.alpha - 1), both(cb.beta - 1, cr.beta - 1), {}};
    const Vector oldP0 = p0, oldQ0 = q0;
    if (strengths[0] == 4) {
        FilterChromaStrong(p1, p0, q0, q1, limits);
    } else {
        const Vector tc0 = _mm_unpacklo_epi32(SegmentTc0(cb.tc0, strengths), SegmentTc0(cr.tc0, strengths));
        limits.tc0 = _mm_unpacklo_epi8(tc0, tc0);
        FilterChromaNormal(p1, p0, q0, q1, limits);
    }
    if (cb.Off() || cr.Off()) {
        const Vector on = both(cb.Off() ? 0 : -1, cr.Off() ? 0 : -1);
        p0 = simd::Choose(on, p0, oldP0);
        q0 = simd::Choose(on, q0, oldQ0);
    }
}

inline void DeblockChroma(const H264DecSliceContext& context) {
    const H264DecMBInfo& mb = *context.ptMBInfo;
    const H264DecSliceParams& slice = context.tSlice;
    const ptrdiff_t stride = context.tPic.l32UVStride;
    u8 *const u = context.tRecon.pu8MbU, *const v = context.tRecon.pu8MbV;
    const Thresholds cb(slice, mb.u8QpCb), cr(slice, mb.u8QpCr);

    if (LoadStrengths(mb.au8BsVer) | LoadStrengths(mb.au8BsVer + 8)) {
        // Columns -2 to 5 hold all that both vertical edges need.
        Vector columns[8];
        h264::TransposeIn({u - 2, v - 2}, stride, columns);
        FilterChroma(columns[0], columns[1], columns[2], columns[3], Thresholds(slice, mb.u8QpcAvgLeftCb),
                     Thresholds(slice, mb.u8QpcAvgLeftCr), mb.au8BsVer);
        FilterChroma(columns[4], columns[5], columns[6], columns[7], cb, cr, mb.au8BsVer + 8);
        h264::TransposeOut(columns, {u - 2, v - 2}, stride);
    }

    const auto filterRows = [&](s32 y, const Thresholds& edgeCb, const Thresholds& edgeCr, const u8* strengths) {
        if (LoadStrengths(strengths) == 0) return;
        Vector rows[4];
        for (s32 i = 0; i < 4; ++i) {
            const ptrdiff_t line = (y - 2 + i) * stride;
            rows[i] = _mm_unpacklo_epi64(simd::Load8(u + line), simd::Load8(v + line));
        }
        FilterChroma(rows[0], rows[1], rows[2], rows[3], edgeCb, edgeCr, strengths);
        for (s32 i = 1; i < 3; ++i) {
            const ptrdiff_t line = (y - 2 + i) * stride;
            simd::Store8(u + line, rows[i]);
            simd::StoreHigh8(v + line, rows[i]);
        }
    };
    filterRows(0, Thresholds(slice, mb.u8QpcAvgTopCb), Thresholds(slice, mb.u8QpcAvgTopCr), mb.au8BsHor);
    filterRows(4, cb, cr, mb.au8BsHor + 8);
}

inline void DeblockMb(const H264DecSliceContext& context) {
    const H264DecMBInfo& mb = *context.ptMBInfo;
    const H264DecSliceParams& slice = context.tSlice;
    const ptrdiff_t stride = context.tPic.l32YStride;
    u8* const luma = context.tRecon.pu8MbY;
    if (const Vector any = _mm_or_si128(simd::Load16(mb.au8BsVer), simd::Load16(mb.au8BsHor));
        _mm_movemask_epi8(_mm_cmpeq_epi8(any, _mm_setzero_si128())) == 0xFFFF)
        return;

    FilterLumaVertical(luma, stride, mb.u8QpAvgLeft, slice, mb.au8BsVer);
    for (s32 edge = 1; edge < 4; ++edge)
        FilterLumaVertical(luma + 4 * edge, stride, mb.u8QpY, slice, mb.au8BsVer + 4 * edge);
    FilterLumaHorizontal(luma, stride, mb.u8QpAvgTop, slice, mb.au8BsHor);
    for (s32 edge = 1; edge < 4; ++edge)
        FilterLumaHorizontal(luma + 4 * edge * stride, stride, mb.u8QpY, slice, mb.au8BsHor + 4 * edge);
    if (context.tPic.u8DeblockChroma) DeblockChroma(context);
}

}  // namespace
}  // namespace orv::h264dec
