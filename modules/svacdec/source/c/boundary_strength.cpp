// How strongly each edge of a macroblock is deblocked.
#include <cstdlib>
#include <cstring>

#include "svacdec/include/edge_quantisers.h"
#include "svacdec/include/kernel_forms.h"

namespace orv::svacdec {
namespace {

// Between 8x8 block i of one macroblock and block j of the same or another one, both inter.
u8 InterStrength(const SVACDecMbNbInfo& a, s32 i, const SVACDecMbNbInfo& b, s32 j) {
    if ((a.u8Cbp >> i | b.u8Cbp >> j) & 1) return kResidualEdge;
    const SVACDecListMotion &p = a.tMotion.atList[0], &q = b.tMotion.atList[0];
    const bool differs = p.as8Ref[i] != q.as8Ref[j] || std::abs(p.atMv[i].x - q.atMv[j].x) >= 4 ||
                         std::abs(p.atMv[i].y - q.atMv[j].y) >= 4;
    return differs ? kMotionEdge : 0;
}

// The four edges of one direction; `across` leads from an 8x8 block to the one behind the middle edge.
void GetStrengths(const SVACDecMbNbInfo& mb, const SVACDecMbNbInfo& neighbour, bool available, s32 across,
                  u8 (&strengths)[16]) {
    const bool intra = IsIntra(mb.u8MbType);
    std::memset(strengths, mb.u8MbType == kMbIntra4x4 ? kResidualEdge : 0, sizeof strengths);
    for (s32 k = 0; k < 4; ++k) {
        const s32 along = 3 - across, block = k / 2 * along;  // the 8x8 block at part k of the outer edge
        strengths[k] = !available                             ? u8{0}
                       : intra || IsIntra(neighbour.u8MbType) ? u8{kStrongEdge}
                                                              : InterStrength(neighbour, block + across, mb, block);
        strengths[8 + k] = intra ? u8{kResidualEdge} : InterStrength(mb, block, mb, block + across);
    }
}

}  // namespace

void SVACDecGetStrength_c(SVACDecSliceContext& context) {
    SVACDecMBInfo& mb = *context.ptMBInfo;
    GetStrengths(*context.ptCurMbNb, *context.ptLeftMbNb, context.u8NbAvail & kNbLeft, 1, mb.u8BsVer);
    GetStrengths(*context.ptCurMbNb, *context.ptTopMbNb, context.u8NbAvail & kNbTop, 2, mb.u8BsHor);
    SetEdgeQuantisers(context);
}

}  // namespace orv::svacdec
