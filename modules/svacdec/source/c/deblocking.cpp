// The deblocking filter of a macroblock, line by line.
#include <cstdlib>

#include "svacdec/include/kernel_forms.h"
#include "svacdec/include/qp_tables.h"

namespace orv::svacdec {
namespace {

// A quarter of an edge.
struct Segment {
    // The limits hold for four luma or two chroma lines, so the table lookups are made once and
    // not for each line.
    s32 strength, tc0, alpha, beta;

    // The strength shifts only the tc0 lookup: with a qp of 30, no offsets and a strength of 2,
    // tc0 comes from entry 31, alpha and beta from entry 30. The offsets can push an index past
    // either end of a table, hence the clipping.
    Segment(const SVACDecSliceState& slice, s32 qp, s32 bS)
        : strength(bS),
          tc0(kDeblockTc0[Clip3(0, kMaxQp, qp + slice.s8AlphaOffset + bS - 1)]),
          alpha(kDeblockAlpha[Clip3(0, kMaxQp, qp + slice.s8AlphaOffset)]),
          beta(kDeblockBeta[Clip3(0, kMaxQp, qp + slice.s8BetaOffset)]) {}
};

// The samples of a line on one side of the edge, as they were before it was filtered.
struct Side {
    // `away` is negative for the side before the edge, so index 0 touches the edge on both sides
    // and index 3 lies furthest from it. The four samples are copied because filtering one side
    // writes to the picture before the other side is computed.
    Side(u8* nearest, ptrdiff_t away) : at(nearest), step(away), s{at[0], at[step], at[2 * step], at[3 * step]} {}
    void Set(s32 i, s32 value) const { at[i * step] = ClipU8(value); }
    bool IsSmooth(s32 beta) const { return std::abs(s[2] - s[0]) < beta; }

    u8* at;
    ptrdiff_t step;
    s32 s[4];
};

// Works from the copies of both sides, so the two calls for a line may come in either order.
template <bool kLuma>
void FilterSideStrongly(const Side& side, const Side& other, const Segment& segment) {
    const s32 *const p = side.s, *const q = other.s;
    // A rough side or a large step changes the nearest sample only. With an alpha of 40 the limit
    // is 12, so a step of 11 still gets the wide filter.
    if (!side.IsSmooth(segment.beta) || std::abs(p[0] - q[0]) >= (segment.alpha >> 2) + 2)
        return side.Set(0, (2 * p[1] + p[0] + q[1] + 2) >> 2);
    side.Set(0, (p[2] + p[1] + 3 * p[0] + 2 * q[0] + q[1] + 4) >> 3);
    if (!kLuma) return;
    side.Set(1, (p[2] + p[1] + p[0] + q[0] + 2) >> 2);
    side.Set(2, (2 * (p[3] + p[2] + p[1]) + p[0] + q[0] + 4) >> 3);
}

// Returns whether the side is smooth, and its second sample therefore filtered.
bool FilterSecondSample(const Side& side, const Side& other, const Segment& segment) {
    // The caller adds this result to its clipping limit, so the return value matters as much as
    // the write.
    if (!side.IsSmooth(segment.beta)) return false;
    const s32* const p = side.s;
    // With p[3], p[2] and p[1] at 100, p[0] at 104 and the other side's nearest at 108, the
    // correction is 14 >> 2 = 3; a tc0 of 2 cuts it, and the sample becomes 102.
    side.Set(1, p[1] + Clip3(-segment.tc0, segment.tc0, (p[3] + p[2] + p[0] + other.s[0] - 4 * p[1] + 2) >> 2));
    return true;
}

template <bool kLuma>
void FilterLine(u8* edge, ptrdiff_t across, const Segment& segment) {
    const Side p(edge - across, -across), q(edge, across);
    // A step of alpha or more counts as picture content and stays as it is.
    if (std::abs(p.s[0] - q.s[0]) >= segment.alpha || std::abs(p.s[1] - p.s[0]) >= segment.beta ||
        std::abs(q.s[1] - q.s[0]) >= segment.beta)
        return;
    if (segment.strength == kStrongEdge) {
        FilterSideStrongly<kLuma>(p, q, segment);
        return FilterSideStrongly<kLuma>(q, p, segment);
    }
    // Luma gains one unit of tolerance for each smooth side, so tc lies between tc0 and tc0 + 2;
    // chroma has tc0 + 1.
    const s32 tc = segment.tc0 + (kLuma ? FilterSecondSample(p, q, segment) + FilterSecondSample(q, p, segment) : 1);
    // For 100, 100 | 108, 108 this gives (32 - 8 + 4) >> 3 = 3. With a tc of 2 the nearest samples
    // become 102 and 106.
    const s32 delta = Clip3(-tc, tc, (4 * (q.s[0] - p.s[0]) + p.s[1] - q.s[1] + 4) >> 3);
    p.Set(0, p.s[0] + delta);
    q.Set(0, q.s[0] - delta);
}

template <bool kLuma>
void FilterEdge(u8* edge, ptrdiff_t across, ptrdiff_t along, const u8* strengths, s32 qp,
                const SVACDecSliceState& slice) {
    constexpr s32 kLines = kLuma ? 4 : 2;
    for (s32 k = 0; k < 4; ++k) {
        // Strength 0 also marks an outer edge without an available neighbour, so this keeps the
        // filter from touching samples there.
        if (strengths[k] == 0) continue;
        const Segment segment(slice, qp, strengths[k]);
        for (s32 line = k * kLines; line < (k + 1) * kLines; ++line)
            FilterLine<kLuma>(edge + line * along, across, segment);
    }
}

}  // namespace

void SVACDecDeblockMB_c(SVACDecSliceContext& context) {
    const SVACDecMBInfo& mb = *context.ptMBInfo;
    const SVACDecSliceState& slice = context.tSliceState;
    const ptrdiff_t stride = context.tCurPic.l32YStride, chromaStride = context.tCurPic.l32UVStride;
    // Left edges come before top edges, whose filter takes the results as input. Here x is both
    // the sample offset and the index of the edge's first strength, as each edge has four: the
    // edge at x = 8 uses strengths 8 to 11.
    for (s32 x = 0; x < 16; x += 4)
        FilterEdge<true>(context.pu8MbY + x, 1, stride, mb.u8BsVer + x, x ? mb.u8Qp : mb.u8QpEdgeLeft, slice);
    for (s32 y = 0; y < 16; y += 4)
        FilterEdge<true>(context.pu8MbY + y * stride, stride, 1, mb.u8BsHor + y, y ? mb.u8Qp : mb.u8QpEdgeTop, slice);
    // Chroma has its outer edges filtered only, with the first four strengths of each direction,
    // each covering two lines.
    for (u8* const plane : {context.pu8MbU, context.pu8MbV}) {
        FilterEdge<false>(plane, 1, chromaStride, mb.u8BsVer, mb.u8QpChromaEdgeLeft, slice);
        FilterEdge<false>(plane, chromaStride, 1, mb.u8BsHor, mb.u8QpChromaEdgeTop, slice);
    }
}

}  // namespace orv::svacdec
