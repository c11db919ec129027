// The deblocking filters of H.265, for the length of 8 luma samples: two segments, each with its tc. A tc of 0 leaves
// a segment as it is, though it may be written back. The pointers stand at the first sample behind the edge.
#pragma once

#include <cstdlib>

#include "common/h265/tables.h"

namespace orv::h265 {

using LumaEdgeKernel = void(u8* edge, ptrdiff_t stride, s32 beta, s32 tc0, s32 tc1);
using ChromaEdgeKernel = void(u8* cb, u8* cr, ptrdiff_t stride, s32 tc0, s32 tc1);

namespace {  // the including file may be compiled for another processor

// One side of one line: sample 0 touches the edge.
struct EdgeSide {
    u8* first;
    // Leads away from the edge and is therefore negative on the p side, which lets one set of
    // formulas serve both sides.
    ptrdiff_t step;

    s32 operator[](s32 i) const { return first[i * step]; }
    // The second difference: 0 for an even ramp such as 10, 20, 30, so that a slope does not count
    // as texture.
    s32 Bend() const { return std::abs((*this)[2] - 2 * (*this)[1] + (*this)[0]); }
    // `by` is relative to the sample as it is now, which an earlier Move of the same index would
    // have changed.
    void Move(s32 i, s32 by, s32 limit) const { first[i * step] = ClipU8((*this)[i] + Clip3(-limit, limit, by)); }
};

inline void PelFilterLuma_Strong(EdgeSide side, s32 across0, s32 across1, s32 tc) {
    // All samples are read before the first Move overwrites one. With 100 throughout p, 108
    // throughout q and tc 4, p becomes 103, 102, 101 going away from the edge, and q becomes 105,
    // 106, 107.
    const s32 s0 = side[0], s1 = side[1], s2 = side[2], s3 = side[3], inner = s1 + s0 + across0;
    side.Move(0, ((s2 + 2 * inner + across1 + 4) >> 3) - s0, 2 * tc);
    side.Move(1, ((s2 + inner + 2) >> 2) - s1, 2 * tc);
    side.Move(2, ((2 * s3 + 3 * s2 + inner + 4) >> 3) - s2, 2 * tc);
}

inline void PelFilterLuma_Weak(EdgeSide side, s32 delta, bool second, s32 tc) {
    // Sample 1 goes first because its formula needs sample 0 unfiltered.
    if (second) side.Move(1, (((side[2] + side[0] + 1) >> 1) - side[1] + delta) >> 1, tc >> 1);
    side.Move(0, delta, tc);
}

inline void PelFilterLuma(u8* edge, ptrdiff_t across, ptrdiff_t along, s32 beta, s32 tc) {
    const auto p = [=](s32 line) { return EdgeSide{edge + line * along - across, -across}; };
    const auto q = [=](s32 line) { return EdgeSide{edge + line * along, across}; };
    const s32 bendP = p(0).Bend() + p(3).Bend(), bendQ = q(0).Bend() + q(3).Bend();
    // A beta of 0 also ends here, since the bends are never negative.
    if (tc == 0 || bendP + bendQ >= beta) return;
    const auto flat = [&](s32 line) {
        return 2 * (p(line).Bend() + q(line).Bend()) < beta >> 2 &&
               std::abs(p(line)[3] - p(line)[0]) + std::abs(q(line)[3] - q(line)[0]) < beta >> 3 &&
               std::abs(p(line)[0] - q(line)[0]) < (5 * tc + 1) >> 1;
    };
    // Decided before the loop, which overwrites the very lines that are tested.
    const bool strong = flat(0) && flat(3);
    // About 3/16 of beta: 64 gives 96 >> 3 = 12. A side that bends less than this has its second
    // sample filtered too.
    const s32 smoothSide = (beta + (beta >> 1)) >> 3;
    for (s32 line = 0; line < 4; ++line) {
        // Kept from before filtering, because the q side is filtered after p has changed but needs
        // the old p samples.
        const s32 p0 = p(line)[0], p1 = p(line)[1], q0 = q(line)[0], q1 = q(line)[1];
        // A step from 100 to 108 between flat sides gives (72 - 24 + 8) >> 4 = 3, hence 103 and
        // 105. In the weak case a delta of 10 * tc or more leaves the line alone, as a step of the
        // picture itself.
        const s32 delta = (9 * (q0 - p0) - 3 * (q1 - p1) + 8) >> 4;
        if (strong) {
            PelFilterLuma_Strong(p(line), q0, q1, tc);
            PelFilterLuma_Strong(q(line), p0, p1, tc);
        } else if (std::abs(delta) < 10 * tc) {
            PelFilterLuma_Weak(p(line), Clip3(-tc, tc, delta), bendP < smoothSide, tc);
            PelFilterLuma_Weak(q(line), -Clip3(-tc, tc, delta), bendQ < smoothSide, tc);
        }
    }
}

template <bool kVerticalEdge>
void FilterLumaEdge(u8* edge, ptrdiff_t stride, s32 beta, s32 tc0, s32 tc1) {
    const ptrdiff_t across = kVerticalEdge ? 1 : stride, along = kVerticalEdge ? stride : 1;
    PelFilterLuma(edge, across, along, beta, tc0);
    // The second segment starts four lines on and makes its own decisions; only beta is shared.
    PelFilterLuma(edge + 4 * along, across, along, beta, tc1);
}

inline void FilterChromaLine(u8* edge, ptrdiff_t across, s32 tc) {
    const EdgeSide p = {edge - across, -across}, q = {edge, across};
    // Computed once before either side moves, so that both move by the same amount in opposite
    // directions. For 100, 100 against 108, 108 it is (32 - 8 + 4) >> 3 = 3.
    const s32 delta = (4 * (q[0] - p[0]) + p[1] - q[1] + 4) >> 3;
    p.Move(0, delta, tc);
    q.Move(0, -delta, tc);
}

template <bool kVerticalEdge>
void FilterChromaEdge(u8* cb, u8* cr, ptrdiff_t stride, s32 tc0, s32 tc1) {
    const ptrdiff_t across = kVerticalEdge ? 1 : stride, along = kVerticalEdge ? stride : 1;
    u8* const planes[] = {cb, cr};
    // Eight luma samples are four chroma lines at half resolution, so each tc covers two of them.
    for (u8* const edge : planes)
        for (s32 line = 0; line < 4; ++line)
            FilterChromaLine(edge + line * along, across, line < 2 ? tc0 : tc1);
}

}  // namespace
}  // namespace orv::h265
