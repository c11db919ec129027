// The final reconstruction of a CTU. The luma of each CU chooses its transform tree by squared error alone; chroma
// follows that tree.
#include <cstring>

#include "h265enc/include/intra.h"
#include "h265enc/include/kernels.h"
#include "h265enc/include/stages.h"
#include "h265enc/include/transform_units.h"

namespace orv::h265enc {
namespace {

// Codes the residual of one CU and leaves its reconstruction, levels, transform tree and coded
// flags in the CTU. Code first runs the luma recursion, which compares a TU with its four
// quadrants, then lets chroma follow the depths found, and last enters the leaves in the partition
// map. Tree and flags live in nodes_, indexed by partition, where a TU and its first quadrant
// share a node. RecurIntraPUQT and RecurInterPUQT run this over the CUs in order; the inter one
// then settles which merged CUs are skipped.
class TreeCoder {
 public:
    TreeCoder(H265EncContext& context, const H265EncCU& cu)
        : context_(context),
          cu_(cu),
          nodes_(context.ctu.record->nodes),
          log2Smallest_(H265EncGetQuadtreeTULog2MinSizeInCU(context.config, cu)) {}

    // Tells whether the CU has levels.
    bool Code() {
        const H265EncSquare root = cu_.square.TransformRoot();
        LumaTUPartitionAndRecon(root, false);
        // Has to come after luma, which sets the depths and clears the chroma flags.
        ChromaTUPartitionAndRecon(root);
        const H265EncTuNode& node = nodes_[root.partition];
        // An unsplit CU without luma levels leaves its map entries untouched.
        if (node.depth > 0 || node.Coded(kLuma, 0)) H265EncSetEdgefilterTU(root);
        return node.Coded(kLuma, 0) || node.Coded(kCb, 0) || node.Coded(kCr, 0);
    }

 private:
    Plane Picture(const H265EncSquare& tu) const { return context_.ctu.reconstruction.At(kLuma, tu.x, tu.y); }

    u32 CalDistPart(const H265EncSquare& tu) const {
        const ConstPlane source = context_.ctu.source.At(kLuma, tu.x, tu.y), picture = Picture(tu);
        return H265EncDspTable.H265EncGetSSE(source.samples, source.stride, picture.samples, picture.stride, tu.Size());
    }

    ConstPlane PredictLuma(const H265EncSquare& tu) const {
        // Inter prediction is finished beforehand, while intra is made for each TU from samples
        // around it and so depends on what has been reconstructed.
        if (!cu_.intra) return context_.Prediction().At(kLuma, tu.x, tu.y);
        return PredictIntraLuma(context_, tu, cu_.LumaModeAt(tu.partition));
    }

    H265EncBlockBuf PredictChroma(const H265EncSquare& tu) const {
        if (!cu_.intra) return context_.Prediction().At(tu.x, tu.y);
        return H265EncIntraPredChroma(context_, tu, cu_.ChromaMode());
    }

    bool TransAndQuantLumaBlk(const H265EncSquare& tu) const {
        // At the root the decision may already have coded the luma. Nothing is written then, so
        // samples and levels must be in place.
        if (tu.depth == 0 && cu_.known != KnownResidual::kUnknown) return cu_.known == KnownResidual::kLuma;
        return CodeBlock(context_, kLuma, tu, PredictLuma(tu), cu_.intra ? kDst : kDct);
    }

    bool TransAndQuantChromaBlk(s32 component, const H265EncSquare& square, ConstPlane prediction) const {
        // Only kNone spares chroma the transform; kLuma says nothing about it. The prediction is
        // then the reconstruction.
        if (square.depth > 0 || cu_.known != KnownResidual::kNone)
            return CodeBlock(context_, component, square, prediction, kDct);
        H265EncDspTable.H265EncSaveBuf(context_.ctu.reconstruction.At(component, square.x, square.y), prediction,
                                       square.Size() / 2);
        return false;
    }

    // A node has levels when one of its quadrants has.
    void GatherFlags(s32 component, const H265EncSquare& tu) {
        bool coded = false;
        for (s32 q = 0; q < 4; ++q)
            coded |= nodes_[tu.Quadrant(q).partition].Coded(component, tu.depth + 1);
        // Bit d of a flag belongs to depth d. Since the first quadrant uses the same node, the bit
        // is added rather than assigned: if it is coded at depth 1, the root's node holds 0b11.
        nodes_[tu.partition].cbf[component] |= static_cast<u8>(coded << tu.depth);
    }

    void MakeLeaf(const H265EncSquare& tu, bool coded) {
        // Replaces the whole node, including flags that a rejected split left at greater depths.
        nodes_[tu.partition] = {static_cast<u8>(tu.depth), {static_cast<u8>(coded << tu.depth), 0, 0}};
    }

    // The squared error of the quadrants, or kNoCost when they are given up.
    u32 CodeQuadrants(const H265EncSquare& tu, u32 unsplitError, bool measure) {
        u32 sum = 0;
        for (s32 q = 0; q < 4; ++q) {
            sum += LumaTUPartitionAndRecon(tu.Quadrant(q), measure);
            // Giving up leaves quadrants half done, so the caller must restore the unsplit TU.
            if (sum >= SplitLimit(unsplitError, q, cu_.intra ? 0.3 : 0.4)) return kNoCost;
        }
        GatherFlags(kLuma, tu);
        return sum;
    }

    // The squared error, if the caller wants it measured. A TU without levels is never split.
    u32 LumaTUPartitionAndRecon(const H265EncSquare& tu, bool measure) {
        // A forced split has no unsplit version to compare with or to return to.
        if (MustSplitTU(context_.config, cu_, tu)) return CodeQuadrants(tu, kNoCost, measure);
        const bool coded = TransAndQuantLumaBlk(tu);
        if (!coded || tu.log2Size <= log2Smallest_) {
            MakeLeaf(tu, coded);
            return measure ? CalDistPart(tu) : 0;
        }

        // One buffer for each size, from index 0 for 8x8, so the recursion into smaller TUs does
        // not overwrite what a larger one keeps.
        auto& unsplit = context_.scratch.unsplit[tu.log2Size - 3];
        const Plane kept = {unsplit.samples, tu.Size()};
        s16* const levels = context_.ctu.record->Levels(kLuma, tu.partition);
        // Two bytes for each level: 2 << 8 = 512 for the 256 levels of a 16x16 TU.
        const size_t levelBytes = sizeof(s16) << 2 * tu.log2Size;
        // Measured and saved now because the quadrants overwrite the same samples and levels.
        const u32 unsplitError = CalDistPart(tu);
        H265EncDspTable.H265EncSaveBuf(kept, Picture(tu), tu.Size());
        std::memcpy(unsplit.levels, levels, levelBytes);
        // Always measured, even if the caller does not ask, as the comparison needs it.
        const u32 splitError = CodeQuadrants(tu, unsplitError, true);
        if (splitError < unsplitError) return splitError;
        // A tie also ends here. Samples and levels must both return, since later TUs predict from
        // these samples and the syntax is written from these levels.
        H265EncDspTable.H265EncSaveBuf(Picture(tu), kept, tu.Size());
        std::memcpy(levels, unsplit.levels, levelBytes);
        MakeLeaf(tu, true);
        return unsplitError;
    }

    // Four luma TUs of 4x4 share one block of each chroma plane.
    void ChromaTUPartitionAndRecon(const H265EncSquare& tu) {
        H265EncTuNode& node = nodes_[tu.partition];
        // Goes no deeper at 8x8: its chroma blocks are already 4x4, the smallest transform.
        if (node.depth == tu.depth || tu.Size() == 8) {
            const H265EncBlockBuf prediction = PredictChroma(tu);
            for (const s32 component : {kCb, kCr})
                node.cbf[component] =
                    static_cast<u8>(TransAndQuantChromaBlk(component, tu, prediction.plane[component]) << tu.depth);
            return;
        }
        for (s32 q = 0; q < 4; ++q)
            ChromaTUPartitionAndRecon(tu.Quadrant(q));
        GatherFlags(kCb, tu);
        GatherFlags(kCr, tu);
    }

    // Enters the leaves in the map, for the deblocking filter.
    void H265EncSetEdgefilterTU(const H265EncSquare& tu) const {
        const H265EncTuNode& node = nodes_[tu.partition];
        // A greater depth in the node means that a quadrant's leaf was stored there, so this TU
        // was split.
        if (node.depth > tu.depth) {
            for (s32 q = 0; q < 4; ++q)
                H265EncSetEdgefilterTU(tu.Quadrant(q));
            return;
        }
        // The size and the flag share one byte; levels in chroma alone do not set the flag.
        const u8 transform = static_cast<u8>(tu.log2Size | (node.Coded(kLuma, tu.depth) ? kCodedTransform : 0));
        SetVarSubParts(context_.ctu, AreaOf(tu), [=](H265EncPartition& partition) { partition.transform = transform; });
    }

    H265EncContext& context_;
    const H265EncCU& cu_;
    H265EncTuNode* const nodes_;
    // Limits only the splits that are tried, as forced ones are handled before it is looked at.
    const s32 log2Smallest_;
};

}  // namespace

void RecurIntraPUQT(H265EncContext& context) {
    for (const H265EncCU& cu : context.ctu.record->Cus())
        TreeCoder(context, cu).Code();
}

void RecurInterPUQT(H265EncContext& context) {
    for (H265EncCU& cu : context.ctu.record->Cus()) {
        const bool coded = TreeCoder(context, cu).Code();
        // A merged CU can be skipped only when neither luma nor chroma has levels, which is not
        // known before its tree is coded.
        cu.skip = cu.merge && !coded;
        // With levels left it is an ordinary inter CU, and its map entries are set to say so.
        if (cu.merge && coded)
            SetVarSubParts(context.ctu, AreaOf(cu.square),
                           [](H265EncPartition& partition) { partition.mode = kInter; });
    }
}

}  // namespace orv::h265enc
