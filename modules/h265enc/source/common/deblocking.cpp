// Finds the strength of the edges on the grid of 8 samples, and filters them.
#include "h265enc/include/kernels.h"
#include "h265enc/include/stages.h"

namespace orv::h265enc {
namespace {

constexpr s32 kIntraStrength = 2;

// An edge between PUs needs no mark: within a PU the vectors are equal.
s32 H265EncGetBoundaryStrengthSingle(const H265EncPartition& p, const H265EncPartition& q, s32 position) {
    const s32 transformSize = 1 << (q.transform & ~kCodedTransform);
    const bool transformEdge = (position & (transformSize - 1)) == 0;
    if (p.Intra() || q.Intra()) return transformEdge ? kIntraStrength : 0;
    if (transformEdge && ((p.transform | q.transform) & kCodedTransform)) return 1;
    return std::abs(p.mv.x - q.mv.x) >= 4 || std::abs(p.mv.y - q.mv.y) >= 4;
}

s32 Tc(s32 qp, s32 strength) {
    return strength ? h265::kTc[qp + 2 * (strength - 1)] : 0;
}

template <bool kVertical>
void H265EncEdgeFilterLuma(Plane edge, s32 qp, s32 firstStrength, s32 secondStrength) {
    const auto kernel = kVertical ? H265EncDspTable.H265EncEdgeFilterLumaV : H265EncDspTable.H265EncEdgeFilterLumaH;
    kernel(edge.samples, edge.stride, h265::kBeta[qp], Tc(qp, firstStrength), Tc(qp, secondStrength));
}

template <bool kVertical>
void H265EncEdgeFilterChroma(Plane cb, Plane cr, s32 qp) {
    const auto kernel = kVertical ? H265EncDspTable.H265EncEdgeFilterChromaV : H265EncDspTable.H265EncEdgeFilterChromaH;
    const s32 tc = Tc(h265::kChromaQp[qp], kIntraStrength);
    kernel(cb.samples, cr.samples, cb.stride, tc, tc);
}

// Eight samples of an edge. No CU is smaller, so both halves have the same QPs and are both intra or not.
template <bool kVertical>
void FilterEdge(const H265EncCtuWindow& ctu, s32 x, s32 y) {
    const ptrdiff_t across = kVertical ? 1 : ctu.partitions.stride, along = kVertical ? ctu.partitions.stride : 1;
    const H265EncPartition *const q = &ctu.PartitionAt(x, y), *const p = q - across;
    const s32 position = kVertical ? x : y;
    const s32 first = H265EncGetBoundaryStrengthSingle(p[0], q[0], position);
    const s32 second = H265EncGetBoundaryStrengthSingle(p[along], q[along], position);
    if ((first | second) == 0) return;

    const s32 qp = (p->qp + q->qp + 1) >> 1;
    H265EncEdgeFilterLuma<kVertical>(ctu.reconstruction.At(kLuma, x, y), qp, first, second);
    if (first == kIntraStrength && position % 16 == 0)
        H265EncEdgeFilterChroma<kVertical>(ctu.reconstruction.At(kCb, x, y), ctu.reconstruction.At(kCr, x, y), qp);
}

// Whether the CTU's own left or top edge is filtered.
template <bool kVertical>
bool H265EncSetLoopfilterParam(const H265EncContext& context) {
    const H265EncCTU& ctu = *context.ctu.record;
    const s32 position = kVertical ? ctu.x : ctu.y;
    const s32 tileStart = (kVertical ? context.tile.column : context.tile.row) * context.config.CtuSize();
    if (kVertical ? ctu.left : ctu.above) return true;
    return position > 0 && context.config.acrossSlices && (position > tileStart || context.config.acrossTiles);
}

// In samples from the CU's own left or top edge.
struct EdgeRange {
    s32 first, end;
};

// A CU of one PU and one TU has no edge but its own.
template <bool kVertical>
EdgeRange H265EncSetEdgefilterPU(const H265EncCtuWindow& ctu, const H265EncCU& cu, bool outerEdge) {
    const H265EncSquare& square = cu.square;
    const s32 log2Transform = ctu.PartitionAt(square.x, square.y).transform & ~kCodedTransform;
    const bool whole = cu.partSize == k2Nx2N && log2Transform == square.log2Size;
    const bool withOwnEdge = outerEdge || (kVertical ? square.x : square.y) > 0;
    return {.first = withOwnEdge ? 0 : 8, .end = whole ? 8 : square.Size()};
}

}  // namespace

template <EdgeDirection kDirection>
void H265EncDeblockCU(H265EncContext& context) {
    constexpr bool kVertical = kDirection == EdgeDirection::kVertical;
    const H265EncCtuWindow ctu = context.ctu;
    const bool outerEdge = H265EncSetLoopfilterParam<kVertical>(context);
    for (const H265EncCU& cu : ctu.record->Cus()) {
        const H265EncSquare square = cu.square;
        const auto [first, end] = H265EncSetEdgefilterPU<kVertical>(ctu, cu, outerEdge);
        for (s32 across = first; across < end; across += 8)
            for (s32 along = 0; along < square.Size(); along += 8)
                FilterEdge<kVertical>(ctu, square.x + (kVertical ? across : along),
                                      square.y + (kVertical ? along : across));
    }
}

template void H265EncDeblockCU<EdgeDirection::kVertical>(H265EncContext& context);
template void H265EncDeblockCU<EdgeDirection::kHorizontal>(H265EncContext& context);

}  // namespace orv::h265enc
