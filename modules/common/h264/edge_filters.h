// The deblocking filter of H.264 across one edge and over a macroblock.
#pragma once

#include "common/base/types.h"
#include "common/h264/deblocking_tables.h"
#include "common/h264/macroblock_edges.h"

namespace orv::h264 {
namespace {

// Thresholds of an edge with quantiser `qp`; strengths look up their tC0.
struct EdgeThresholds {
    // Alpha limits the step across the edge, beta the steps between samples on one side of it.
    s32 alpha, beta;
    const u8* tc0;

    // The quantiser plus its offset may leave the range of the tables, so the index is clipped to
    // 0..51. Alpha and tC0 share one index, beta has its own.
    EdgeThresholds(s32 qp, s32 offsetA, s32 offsetB)
        : alpha(kDeblockAlpha[Clip3(0, 51, qp + offsetA)]),
          beta(kDeblockBeta[Clip3(0, 51, qp + offsetB)]),
          tc0(kDeblockTc0[Clip3(0, 51, qp + offsetA)]) {}
};

inline s32 Distance(s32 a, s32 b) {
    return a < b ? b - a : a - b;
}

// One line of samples across the edge; `q` is the first sample behind it, `step` leads away from it.
template <bool kLuma>
void FilterEdgeLine(u8* q, ptrdiff_t step, s32 strength, const EdgeThresholds& limits) {
    // These are read before anything is written, since both sides are computed from the old
    // samples of the other.
    const s32 p0 = q[-step], p1 = q[-2 * step], q0 = q[0], q1 = q[step];
    if (Distance(p0, q0) >= limits.alpha || Distance(p1, p0) >= limits.beta || Distance(q1, q0) >= limits.beta) return;
    const s32 p2 = kLuma ? q[-3 * step] : 0, q2 = kLuma ? q[2 * step] : 0;
    const bool smoothP = kLuma && Distance(p2, p0) < limits.beta, smoothQ = kLuma && Distance(q2, q0) < limits.beta;

    if (strength < 4) {
        // Strength 1 takes the first entry, so strength 0 must not get here; FilterEdge skips it.
        const s32 tc0 = limits.tc0[strength - 1];
        const s32 tc = kLuma ? tc0 + smoothP + smoothQ : tc0 + 1;
        // With p1 = p0 = 60 and q0 = q1 = 68 this is (32 - 8 + 4) >> 3 = 3. A tc of 2 cuts it to
        // 2, and the edge becomes 62 | 66.
        const s32 delta = Clip3(-tc, tc, (4 * (q0 - p0) + (p1 - q1) + 4) >> 3);
        q[-step] = ClipU8(p0 + delta);
        q[0] = ClipU8(q0 - delta);
        const s32 middle = (p0 + q0 + 1) >> 1;
        // ClipU8 is not needed: unlimited, p1 would become (p2 + middle) >> 1, which is a byte,
        // and the limit stops it somewhere on the way there.
        if (smoothP) q[-2 * step] = static_cast<u8>(p1 + Clip3(-tc0, tc0, (p2 + middle - 2 * p1) >> 1));
        if (smoothQ) q[step] = static_cast<u8>(q1 + Clip3(-tc0, tc0, (q2 + middle - 2 * q1) >> 1));
        return;
    }

    // With an alpha of 40 the step must be below 12 for the long filter; otherwise a side changes
    // its nearest sample alone.
    const bool flat = Distance(p0, q0) < (limits.alpha >> 2) + 2;
    if (flat && smoothP) {
        const s32 p3 = q[-4 * step];
        q[-step] = static_cast<u8>((p2 + 2 * (p1 + p0 + q0) + q1 + 4) >> 3);
        q[-2 * step] = static_cast<u8>((p2 + p1 + p0 + q0 + 2) >> 2);
        q[-3 * step] = static_cast<u8>((2 * p3 + 3 * p2 + p1 + p0 + q0 + 4) >> 3);
    } else {
        // Chroma of strength 4 ends up here, as smoothP is false for it.
        q[-step] = static_cast<u8>((2 * p1 + p0 + q1 + 2) >> 2);
    }
    if (flat && smoothQ) {
        const s32 q3 = q[3 * step];
        q[0] = static_cast<u8>((q2 + 2 * (q1 + q0 + p0) + p1 + 4) >> 3);
        q[step] = static_cast<u8>((q2 + q1 + q0 + p0 + 2) >> 2);
        q[2 * step] = static_cast<u8>((2 * q3 + 3 * q2 + q1 + q0 + p0 + 4) >> 3);
    } else {
        q[0] = static_cast<u8>((2 * q1 + q0 + p1 + 2) >> 2);
    }
}

// A whole edge of four segments, each with its strength: 16 luma or 8 chroma lines, `along` apart.
template <bool kLuma>
void FilterEdge(u8* q, ptrdiff_t across, ptrdiff_t along, const u8* strengths, const EdgeThresholds& limits) {
    constexpr s32 kLines = kLuma ? 4 : 2;
    // No distance is below 0, so FilterEdgeLine would turn down every line anyway.
    if (limits.alpha == 0 || limits.beta == 0) return;
    for (s32 segment = 0; segment < 4; ++segment, q += kLines * along)
        if (strengths[segment])
            for (s32 line = 0; line < kLines; ++line)
                FilterEdgeLine<kLuma>(q + line * along, across, strengths[segment], limits);
}

inline void FilterMacroblockLuma(u8* luma, ptrdiff_t stride, const MacroblockEdges& mb) {
    const auto limits = [&](s32 qp) { return EdgeThresholds(qp, mb.offsets.a, mb.offsets.b); };
    // Vertical edges go first and the horizontal ones work on their output, so the order of the
    // loops matters. Edge 0 also changes up to three samples of the neighbour on the left.
    for (s32 edge = 0; edge < 4; ++edge)
        FilterEdge<true>(luma + 4 * edge, 1, stride, mb.vertical + 4 * edge,
                         limits(edge ? mb.luma.inner : mb.luma.left));
    for (s32 edge = 0; edge < 4; ++edge)
        FilterEdge<true>(luma + 4 * edge * stride, stride, 1, mb.horizontal + 4 * edge,
                         limits(edge ? mb.luma.inner : mb.luma.top));
}

inline void FilterMacroblockChroma(u8* u, u8* v, ptrdiff_t stride, const MacroblockEdges& mb) {
    const auto limits = [&](s32 qp) { return EdgeThresholds(qp, mb.offsets.a, mb.offsets.b); };
    const auto filterPlane = [&](u8* plane, EdgeQps qps) {
        FilterEdge<false>(plane, 1, stride, mb.vertical, limits(qps.left));
        // The inner chroma edge lies at sample 4 and takes the strengths of luma edge 2, which
        // start at 2 * 4 = 8.
        FilterEdge<false>(plane + 4, 1, stride, mb.vertical + 8, limits(qps.inner));
        FilterEdge<false>(plane, stride, 1, mb.horizontal, limits(qps.top));
        FilterEdge<false>(plane + 4 * stride, stride, 1, mb.horizontal + 8, limits(qps.inner));
    };
    filterPlane(u, mb.cb);
    filterPlane(v, mb.cr);
}

}  // namespace
}  // namespace orv::h264
