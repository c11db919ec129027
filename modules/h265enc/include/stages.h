// The stages that a CTU passes, in this order. Each works on the CTU in the context's window.
#pragma once

#include "h265enc/include/encoder.h"

namespace orv::h265enc {

// The decisions list the CUs in the CTU's record and leave a rough reconstruction of their luma in the picture, for
// intra candidates to predict from. The inter decisions also leave the prediction of inter CUs in the context.
void PredictIntraCU(H265EncContext& context);       // every size of CU below the CTU's
void PredictIntraCU16x16(H265EncContext& context);  // 16x16 alone, in a CTU of 64
void PredictInterCU(H265EncContext& context);       // every size
void PredictInterCU1(H265EncContext& context);      // 16x16 alone, in a CTU of 32
void PredictInterCU2(H265EncContext& context);      // 16x16 alone, in a CTU of 64

// Choose the transform trees of the CUs, quantise, and reconstruct for good.
void RecurIntraPUQT(H265EncContext& context);
void RecurInterPUQT(H265EncContext& context);

void CabacWriteCTU(H265EncContext& context);

// The edges inside the CTU, and that at its left or top.
enum class EdgeDirection { kVertical, kHorizontal };
template <EdgeDirection kDirection>
void H265EncDeblockCU(H265EncContext& context);

// Appends a CU that the decision has settled on to the CTU's list, and enters it in the map.
void CommitCU(H265EncContext& context, const H265EncCU& cu);

// Whether a node of the CU's transform tree must, or may, be split.
inline bool MustSplitTU(const H265EncConfig& config, const H265EncCU& cu, const H265EncSquare& tu) {
    const bool partitioned = cu.intra ? cu.partSize == kNxN : cu.partSize != k2Nx2N && config.interTuDepth == 1;
    return tu.log2Size > config.log2MaxTu || (tu.depth == 0 && partitioned);
}

inline s32 H265EncGetQuadtreeTULog2MinSizeInCU(const H265EncConfig& config, const H265EncCU& cu) {
    const s32 splits = cu.intra ? config.intraTuDepth - 1 + (cu.partSize == kNxN)
                                : config.interTuDepth - 1 + (config.interTuDepth == 1 && cu.partSize != k2Nx2N);
    return Clip3(config.log2MinTu, config.log2MaxTu, cu.square.log2Size - splits);
}

// A cost less a bonus, never below 0.
inline u32 Discounted(u32 cost, u32 bonus) {
    return cost > bonus ? cost - bonus : 0;
}

// A split is given up as soon as its quadrants so far cost this share of the whole; `first` is that of the first alone.
inline u32 SplitLimit(u32 unsplit, s32 quadrant, double first = 0.4) {
    const double shares[] = {first, 0.6, 0.8, 1.0};
    return static_cast<u32>(unsplit * shares[quadrant]);
}

}  // namespace orv::h265enc
