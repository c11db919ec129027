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

// tC0 by strength 0 to 3, 0xFF for strength 0.
struct Tc0Table {
    u8 row[52][4];

    constexpr Tc0Table() : row() {
        for (s32 index = 0; index < 52; ++index) {
            row[index][0] = 0xFF;
            for (s32 strength = 1; strength < 4; ++strength)
                row[index][strength] = h264::kDeblockTc0[index][strength - 1];
        }
    }
};
constexpr Tc0Table kTc0;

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

// An edge of one plane: its thresholds from the tables.
struct Thresholds {
    s32 alpha, beta;
    const u8 (&tc0)[4];

    Thresholds(const H264DecSliceParams& slice, s32 qp)
        : alpha(h264::kDeblockAlpha[Clip3(0, 51, qp + slice.s8FilterOffsetA)]),
          beta(h264::kDeblockBeta[Clip3(0, 51, qp + slice.s8FilterOffsetB)]),
          tc0(kTc0.row[Clip3(0, 51, qp + slice.s8FilterOffsetA)]) {}

    bool Off() const { return alpha == 0 || beta == 0; }
};

inline Vector Repeat(s32 value) {
    return _mm_set1_epi8(static_cast<s8>(value));
}

// Filters between rows[3] and rows[4].
inline void FilterLuma(Vector (&rows)[8], const Thresholds& edge, const u8* strengths) {
    EdgeLimits limits = {Repeat(edge.alpha - 1), Repeat(edge.beta - 1), {}};
    if (strengths[0] == 4) {
        FilterLumaStrong(rows[0], rows[1], rows[2], rows[3], rows[4], rows[5], rows[6], rows[7], limits, edge.alpha);
        return;
    }
    const Vector tc0 = SegmentTc0(edge.tc0, strengths), twice = _mm_unpacklo_epi8(tc0, tc0);
    limits.tc0 = _mm_unpacklo_epi16(twice, twice);
    FilterLumaNormal(rows[1], rows[2], rows[3], rows[4], rows[5], rows[6], limits);
}

inline void FilterLumaVertical(u8* q, ptrdiff_t stride, const Thresholds& edge, const u8* strengths) {
    if (LoadStrengths(strengths) == 0 || edge.Off()) return;
    u8* const rows[2] = {q - 4, q - 4 + 8 * stride};
    Vector columns[8];
    h264::TransposeIn({rows[0], rows[1]}, stride, columns);
    FilterLuma(columns, edge, strengths);
    h264::TransposeOut(columns, rows, stride);
}

inline void FilterLumaHorizontal(u8* q, ptrdiff_t stride, const Thresholds& edge, const u8* strengths) {
    if (LoadStrengths(strengths) == 0 || edge.Off()) return;
    Vector rows[8];
    for (s32 i = 0; i < 8; ++i)
        rows[i] = simd::Load16(q + (i - 4) * stride);
    FilterLuma(rows, edge, strengths);
    for (s32 i = 1; i < 7; ++i)
        simd::Store16(q + (i - 4) * stride, rows[i]);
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
        p0 = h264::Choose(on, p0, oldP0);
        q0 = h264::Choose(on, q0, oldQ0);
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

    const Thresholds inner(slice, mb.u8QpY);
    FilterLumaVertical(luma, stride, Thresholds(slice, mb.u8QpAvgLeft), mb.au8BsVer);
    for (s32 edge = 1; edge < 4; ++edge)
        FilterLumaVertical(luma + 4 * edge, stride, inner, mb.au8BsVer + 4 * edge);
    FilterLumaHorizontal(luma, stride, Thresholds(slice, mb.u8QpAvgTop), mb.au8BsHor);
    for (s32 edge = 1; edge < 4; ++edge)
        FilterLumaHorizontal(luma + 4 * edge * stride, stride, inner, mb.au8BsHor + 4 * edge);
    if (context.tPic.u8DeblockChroma) DeblockChroma(context);
}

}  // namespace
}  // namespace orv::h264dec
