// Deblocks a row of CTUs along the edges that were marked while it was decoded.
#include "h265dec/source/common/ctu.h"

namespace orv::h265dec {
namespace {

// The edges of one direction in one CTU.
template <EdgeDirection kDirection>
class EdgeFilter {
 public:
    EdgeFilter(H265DecContext& context, const H265DecCU& ctu)
        : context_(context),
          picture_(*context.ptPicture),
          betaOffset_(2 * ctu.tDeblocking.betaOffsetDiv2),
          tcOffset_(2 * ctu.tDeblocking.tcOffsetDiv2) {}

    // A line of H265DecDeblockEdgeMaps that starts at (x, y); chroma has a grid twice as wide.
    void Line(s32 x, s32 y, u32 marks) const {
        const u32 intra = marks >> 16;
        for (u32 rest = marks & 0xFFFF; rest != 0;) {  // two marks at a time
            const s32 part = std::countr_zero(rest) & ~1;
            EdgeFilterLuma(Along(x, y, 4 * part, 8), rest >> part, intra >> part & 1);
            rest &= ~(0b11u << part);
        }
        if ((kIsVertical ? x : y) % 16 != 0) return;
        for (u32 rest = intra; rest != 0;) {  // four at a time, of which the first and the third count
            const s32 part = std::countr_zero(rest) & ~3;
            EdgeFilterChroma(x, y, 4 * part, rest >> part & 0b001, rest >> part & 0b100);
            rest &= ~(0b1111u << part);
        }
    }

 private:
    static constexpr bool kIsVertical = kDirection == kVertical;

    // The blocks behind a stretch of the edge.
    static Block Along(s32 x, s32 y, s32 offset, s32 length) {
        return kIsVertical ? Block{x, y + offset, 8, length} : Block{x + offset, y, length, 8};
    }
    static Block BothSides(const Block& q) {
        return kIsVertical ? Block{q.x - 8, q.y, 16, q.height} : Block{q.x, q.y - 8, q.width, 16};
    }

    s32 MeanQp(const Block& q) const {
        const s8* const qp = context_.tTables.ps8Qp + BlockIndex(context_, q.x, q.y);
        return (qp[0] + qp[kIsVertical ? -1 : -context_.tTables.blockStride] + 1) >> 1;
    }

    s32 Tc(s32 qp, bool intra) const { return kTc[Clip3(0, 53, qp + 2 * intra + tcOffset_)]; }

    s32 ChromaTc(s32 lumaQp, s32 plane) const {
        const s32 qp = lumaQp + context_.tPps.chromaQpOffset[plane - 1];
        // Beyond its ends the table goes on in straight lines.
        return Tc(qp < 0 ? qp : qp > 57 ? qp - 6 : kChromaQp[qp], true);
    }

    // The two lowest bits of `halves` tell which halves are filtered. CUs are 8 samples wide, so both have one QP.
    void EdgeFilterLuma(const Block& q, u32 halves, bool intra) const {
        const s32 qp = MeanQp(q), tc = Tc(qp, intra), beta = kBeta[Clip3(0, 51, qp + betaOffset_)];
        if (tc == 0) return;
        const H265DecKernelTable& table = H265DecDspTable;
        SparingPcm(context_, 0, BothSides(q), [&] {
            (kIsVertical ? table.H265DecEdgeFilterLumaVer8x8In : table.H265DecEdgeFilterLumaHor8x8In)(
                picture_.Sample(0, q.x, q.y), picture_.Stride(0), beta, halves & 1 ? tc : 0, halves & 2 ? tc : 0);
        });
    }

    // 16 luma samples, whose halves may lie in different CUs.
    void EdgeFilterChroma(s32 x, s32 y, s32 offset, bool first, bool second) const {
        const H265DecGeometry& geometry = context_.tSps.geometry;
        const bool whole = kIsVertical ? y + offset + 8 < geometry.picHeight : x + offset + 8 < geometry.picWidth;
        const Block q = Along(x, y, offset, whole ? 16 : 8);
        const s32 qp0 = MeanQp(q), qp1 = MeanQp(Along(x, y, offset + 8, 8));
        const H265DecKernelTable& table = H265DecDspTable;
        for (s32 plane = 1; plane < 3; ++plane) {
            u8* const edge = picture_.Sample(plane, q.x >> 1, q.y >> 1);
            const s32 tc0 = first ? ChromaTc(qp0, plane) : 0, tc1 = second ? ChromaTc(qp1, plane) : 0;
            SparingPcm(context_, plane, BothSides(q), [&] {
                if (whole)
                    (kIsVertical ? table.H265DecEdgeFilterChromaVer8x8In : table.H265DecEdgeFilterChromaHor8x8In)(
                        edge, picture_.Stride(1), tc0, tc1);
                else
                    (kIsVertical ? table.H265DecEdgeFilterChromaVer4x4In : table.H265DecEdgeFilterChromaHor4x4In)(
                        edge, picture_.Stride(1), tc0);
            });
        }
    }

    H265DecContext& context_;
    const H265DecDpbFrame& picture_;
    const s32 betaOffset_, tcOffset_;
};

// The marks of the CTU's first line, which it shares with the CTU before it; none where the filter may not cross it.
template <EdgeDirection kDirection>
u32 SetLoopfilterParam(const H265DecContext& context, const H265DecCU* ctu, s32 column, s32 row) {
    const H265DecGeometry& geometry = context.tSps.geometry;
    if ((kDirection == kVertical ? column : row) == 0) return 0;
    const H265DecCU& before = ctu[kDirection == kVertical ? -1 : -geometry.CtbColumns()];
    if (!FiltersAcross(context, *ctu, before)) return 0;
    return ctu->tEdges.lines[kDirection][0] | before.tEdges.lines[kDirection][geometry.CtbSize() / 8];
}

template <EdgeDirection kDirection>
void DeblockCU(H265DecContext& context, s32 column, s32 row) {
    constexpr bool kIsVertical = kDirection == kVertical;
    const H265DecGeometry& geometry = context.tSps.geometry;
    const H265DecCU* const ctu = context.tTables.ptCtu + row * geometry.CtbColumns() + column;
    if (ctu->tDeblocking.disabled) return;
    const s32 size = geometry.CtbSize(), x = column * size, y = row * size;
    const EdgeFilter<kDirection> filter(context, *ctu);
    const u32* const lines = ctu->tEdges.lines[kDirection];
    if (const u32 marks = SetLoopfilterParam<kDirection>(context, ctu, column, row)) filter.Line(x, y, marks);
    const s32 extent = std::min(size, kIsVertical ? geometry.picWidth - x : geometry.picHeight - y);
    for (s32 offset = 8; offset < extent; offset += 8)
        if (const u32 marks = lines[offset / 8])
            filter.Line(kIsVertical ? x + offset : x, kIsVertical ? y : y + offset, marks);
}

}  // namespace

// The horizontal edges of a CTU follow the vertical ones of the next, while its samples are still at hand.
void H265DecDeblockRow(H265DecContext& context, s32 row) {
    const s32 columns = context.tSps.geometry.CtbColumns();
    for (s32 column = 0; column <= columns; ++column) {
        if (column < columns) DeblockCU<kVertical>(context, column, row);
        if (column > 0) DeblockCU<kHorizontal>(context, column - 1, row);
    }
}

}  // namespace orv::h265dec
