// The syntax of a CTU's coding quadtree, down to the flags of its transform trees.
#include <algorithm>
#include <cstdlib>

#include "common/h265/scans.h"
#include "h265enc/include/intra.h"
#include "h265enc/include/neighbours.h"
#include "h265enc/include/residual_syntax.h"
#include "h265enc/include/stages.h"

namespace orv::h265enc {
namespace {

using namespace h265;

// Writes the CABAC bins of one CTU by walking its quadtree from the root, guided by the CTU's list
// of CUs, not by a stored tree. cu_ points to the next CU to write and moves on once for each
// leaf, so the list must be in coding order. A CU's prediction syntax goes first, then its
// transform tree, read from the CTU's nodes and levels. Contexts come from neighbouring
// partitions, which must be filled in beforehand. Writing also updates predictedQp and partition
// QPs in the shared context, so it is not a pure output step.
class CtuWriter {
 public:
    explicit CtuWriter(H265EncContext& context)
        : context_(context), config_(context.config), ctu_(*context.ctu.record), cabac_(context.cabac), cu_(ctu_.cus) {}

    void CabacWriteOneCU(const H265EncSquare& square) {
        // The next CU lies within this square, so a greater depth means a split. A first CU of
        // depth 2 gives splits at depths 0 and 1 and a leaf at 2.
        const bool split = cu_->square.depth > square.depth;
        if (square.depth < config_.splitDepth) CabacEncodeBin(split, kCtxSplitCuFlag + GetCtxSplitFlag(square));
        if (split) {
            for (s32 q = 0; q < 4; ++q)
                CabacWriteOneCU(square.Quadrant(q));
            return;
        }
        // Must precede the comparison of QPs: it may write the difference, which makes predictedQp
        // equal to qp. CUs before the first one with levels thus get the predicted QP, and later
        // ones keep their own.
        CodeUnit();
        // Until a difference is written, a decoder deblocks with the QP that it has predicted.
        if (const u8 qp = static_cast<u8>(context_.predictedQp); qp != context_.qp)
            SetVarSubParts(context_.ctu, AreaOf(square), [=](H265EncPartition& partition) { partition.qp = qp; });
        ++cu_;
    }

 private:
    void CabacEncodeBin(bool bin, s32 context) { cabac_.coder.Decision(cabac_.states[context], bin); }
    void CabacEncodeBinEP(bool bin) { cabac_.coder.Bypass(bin); }
    void CabacEncodeBinsEP(s32 value, s32 count) {
        cabac_.coder.BypassBins(static_cast<u32>(value), static_cast<u32>(count));
    }
    void CodeEpExGolomb(s32 value, u32 order) { cabac_.coder.BypassExpGolomb(static_cast<u32>(value), order); }

    // Yields 0 to 2, used as an offset to the first context; a missing neighbour counts as 0.
    template <class Test>
    s32 CountNeighbours(const H265EncSquare& square, Test test) const {
        const Neighbours around(context_, AreaOf(square));
        const H265EncPartition *left = around.H265EncGetPULeft(), *above = around.H265EncGetPUAbove();
        return (left && test(*left)) + (above && test(*above));
    }
    s32 GetCtxSplitFlag(const H265EncSquare& square) const {
        return CountNeighbours(square, [&](const H265EncPartition& other) { return other.depth > square.depth; });
    }
    s32 GetCtxSkipFlag(const H265EncSquare& square) const {
        return CountNeighbours(square, [](const H265EncPartition& other) { return other.mode == kSkip; });
    }

    void CodeUnit() {
        if (!context_.intraSlice) {
            CabacEncodeBin(cu_->skip, kCtxCuSkipFlag + GetCtxSkipFlag(cu_->square));
            // A skipped CU ends with its merge index: it has neither a partition size nor a
            // residual.
            if (cu_->skip) return CodeMergeIndex();
            CabacEncodeBin(cu_->intra, kCtxPredModeFlag);
        }
        CodePartSize();
        if (cu_->intra) {
            CodeIntraDirModeLuma();
            CodeIntraDirModeChroma();
        } else {
            CodePUWise();
        }
        CodeCoeff();
    }

    // With AMP above the smallest size, k2NxnD gives the bins 0, 1, 0 and a bypass 1, while kNx2N
    // gives 0, 0, 1.
    void CodePartSize() {
        const PartSize size = cu_->partSize;
        const bool smallest = cu_->square.depth == config_.splitDepth;
        // Only the smallest intra CU may have four PUs, so elsewhere a decoder infers one.
        if (cu_->intra && !smallest) return;
        CabacEncodeBin(size == k2Nx2N, kCtxPartMode);
        if (cu_->intra || size == k2Nx2N) return;

        const bool stacked = size == k2NxN || size == k2NxnU || size == k2NxnD;
        CabacEncodeBin(stacked, kCtxPartMode + 1);
        // Tells kNx2N from kNxN. At 8x8 an inter CU cannot have four PUs, so the bin is left out.
        if (smallest && !stacked && cu_->square.Size() > 8) CabacEncodeBin(size == kNx2N, kCtxPartMode + 2);
        if (smallest || !config_.amp) return;
        const bool halves = size == k2NxN || size == kNx2N;
        CabacEncodeBin(halves, kCtxPartMode + 3);
        if (!halves) CabacEncodeBinEP(size == k2NxnD || size == knRx2N);
    }

    // The CTU above is never asked.
    std::array<s32, 3> GetIntraDirLumaPredictor(const H265EncPuDesc& pu) const {
        // A neighbour that is missing or not intra counts as DC.
        const auto modeOf = [](const H265EncPartition* other) {
            return other && other->Intra() ? other->mode : s32{kIntraDc};
        };
        const Neighbours around(context_, pu);
        return MostProbableModes(modeOf(around.H265EncGetPULeft()),
                                 modeOf(pu.y > 0 ? around.H265EncGetPUAbove() : nullptr));
    }

    // Takes two passes because the syntax puts the flags of all PUs before the first index or
    // remaining mode.
    void CodeIntraDirModeLuma() {
        struct {
            s32 bins, count;
        } codes[4];  // the index among the three probable modes, or the number among the 32 others
        for (s32 pu = 0; pu < PuCount(cu_->partSize); ++pu) {
            const s32 mode = cu_->lumaMode[pu];
            const auto probable = GetIntraDirLumaPredictor(H265EncGetPartIndexAndSize(*cu_, pu));
            const s32 index = static_cast<s32>(std::ranges::find(probable, mode) - probable.begin());
            CabacEncodeBin(index < 3, kCtxPrevIntraLumaPredFlag);
            // The indices 0, 1 and 2 become the bins 0, 10 and 11. Another mode is lowered by the
            // number of probable modes below it, to fit five bins: with 0, 1 and 26 probable, mode
            // 10 is sent as 8.
            if (index == 0)
                codes[pu] = {0, 1};
            else if (index < 3)
                codes[pu] = {index + 1, 2};
            else
                codes[pu] = {mode - (probable[0] < mode) - (probable[1] < mode) - (probable[2] < mode), 5};
        }
        for (s32 pu = 0; pu < PuCount(cu_->partSize); ++pu)
            CabacEncodeBinsEP(codes[pu].bins, codes[pu].count);
    }

    void CodeIntraDirModeChroma() {
        CabacEncodeBin(cu_->chromaMode != kChromaAsLuma, kCtxIntraChromaPredMode);
        if (cu_->chromaMode == kChromaAsLuma) return;
        // The list depends on the first PU's luma mode, even with four PUs. The chroma mode must
        // be in it, since its position is written unchecked.
        const auto allowed = H265EncGetAllowedChromaDir(cu_->lumaMode[0]);
        CabacEncodeBinsEP(static_cast<s32>(std::ranges::find(allowed, cu_->chromaMode) - allowed.begin()), 2);
    }

    void CodePUWise() {
        for (s32 pu = 0; pu < PuCount(cu_->partSize); ++pu) {
            CabacEncodeBin(cu_->merge, kCtxMergeFlag);
            // The merge flag is held once for the CU, so this relies on a merged CU having a
            // single PU.
            if (cu_->merge) return CodeMergeIndex();
            CodeMvdPU(cu_->mvd[pu]);
            CodeUnaryMaxSymbol(cu_->mvpIndex[pu], kCtxMvpFlag, 1);
        }
    }

    // Index 0 gives 0, index 2 gives 110, and the last index, 4, gives 1111 without a closing
    // zero. Only the first bin has a context.
    void CodeMergeIndex() {
        constexpr s32 kLast = 4;
        CabacEncodeBin(cu_->mergeIndex > 0, kCtxMergeIdx);
        for (s32 i = 1; i < kLast && cu_->mergeIndex >= i; ++i)
            CabacEncodeBinEP(cu_->mergeIndex > i);
    }

    // The flags of both components come before either remainder. For (-5, 0) the bins are 1 and 0,
    // then 1, then the remainder 3 and the sign 1.
    void CodeMvdPU(H265EncMv mvd) {
        const s32 components[] = {mvd.x, mvd.y};
        for (const s32 value : components)
            CabacEncodeBin(value != 0, kCtxAbsMvdGreater0);
        for (const s32 value : components)
            if (value != 0) CabacEncodeBin(std::abs(value) > 1, kCtxAbsMvdGreater1);
        for (const s32 value : components) {
            if (std::abs(value) > 1) CodeEpExGolomb(std::abs(value) - 2, 1);
            if (value != 0) CabacEncodeBinEP(value < 0);
        }
    }

    // The first bin has a model of its own.
    void CodeUnaryMaxSymbol(s32 value, s32 context, s32 most) {
        // Value 2 with a limit of 5 gives 110; value 5 gives 11111, as the limit needs no closing
        // zero.
        for (s32 i = 0; i < most && i <= value; ++i)
            CabacEncodeBin(i < value, context + (i > 0));
    }

    // The difference counts modulo 52 and must lie from -26 to 25.
    void CodeDeltaQP() {
        constexpr s32 kPrefix = 5;
        constexpr s32 kQps = 52;
        // Adding 52 keeps the dividend positive. QP 50 predicted from 2 gives 126 % 52 - 26 = -4,
        // which wraps round to the same QP.
        const s32 delta = (context_.qp - context_.predictedQp + kQps + kQps / 2) % kQps - kQps / 2;
        const s32 magnitude = std::abs(delta);
        CodeUnaryMaxSymbol(magnitude, kCtxCuQpDeltaAbs, kPrefix);
        if (magnitude >= kPrefix) CodeEpExGolomb(magnitude - kPrefix, 0);
        if (delta != 0) CabacEncodeBinEP(delta < 0);
        context_.predictedQp = context_.qp;
        qpWritten_ = true;
    }

    void CodeCoeff() {
        const H265EncSquare root = cu_->square.TransformRoot();
        const H265EncTuNode& node = ctu_.nodes[root.partition];
        // A merged CU sends no flag here and a decoder infers residual, so one without levels must
        // already be marked as skipped.
        if (!cu_->intra && !cu_->merge) {
            const bool coded = node.Coded(kLuma, 0) || node.Coded(kCb, 0) || node.Coded(kCr, 0);
            CabacEncodeBin(coded, kCtxRqtRootCbf);
            if (!coded) return;
        }
        EncodeTransform(root, root);
    }

    void EncodeTransform(const H265EncSquare& tu, const H265EncSquare& parent) {
        const H265EncTuNode& node = ctu_.nodes[tu.partition];
        const bool split = node.depth > tu.depth;
        // The flag is left out where the decoder can infer it: on a forced split and at the
        // minimum size. The contexts run from 0 for 32x32 to 2 for 8x8.
        if (!MustSplitTU(config_, *cu_, tu) && tu.log2Size > H265EncGetQuadtreeTULog2MinSizeInCU(config_, *cu_))
            CabacEncodeBin(split, kCtxSplitTransformFlag + 5 - tu.log2Size);
        // A flag is sent only below a parent that has chroma levels. Luma blocks of 4x4 send none,
        // because their chroma is coded with the parent.
        for (const s32 component : {kCb, kCr})
            if (tu.Size() > 4 && (tu.depth == 0 || Coded(component, parent)))
                CabacEncodeBin(Coded(component, tu), kCtxCbfChroma + tu.depth);
        if (!split) return CodeTransformUnit(tu, tu.Size() > 4 ? tu : parent);
        for (s32 q = 0; q < 4; ++q)
            EncodeTransform(tu.Quadrant(q), tu);
    }

    // Chroma follows the last luma block of its square.
    void CodeTransformUnit(const H265EncSquare& tu, const H265EncSquare& chroma) {
        const bool lumaCoded = Coded(kLuma, tu), chromaCoded = Coded(kCb, chroma) || Coded(kCr, chroma);
        // An inter CU with an undivided transform and no chroma levels must have luma levels, so
        // the flag is inferred.
        if (cu_->intra || tu.depth > 0 || chromaCoded) CabacEncodeBin(lumaCoded, kCtxCbfLuma + (tu.depth == 0));
        // For 4x4 luma blocks chromaCoded looks at the parent, so the difference can go out with
        // the first block although the chroma levels follow the fourth.
        if ((lumaCoded || chromaCoded) && !qpWritten_) CodeDeltaQP();
        if (lumaCoded) CodeBlock(kLuma, tu.partition, tu.log2Size);
        // Both ends agree at once when the squares are the same; among four 4x4 blocks only the
        // last one reaches the parent's end.
        if (tu.partition + tu.Partitions() != chroma.partition + chroma.Partitions()) return;
        for (const s32 component : {kCb, kCr})
            if (Coded(component, chroma)) CodeBlock(component, chroma.partition, chroma.log2Size - 1);
    }

    void CodeBlock(s32 component, s32 partition, s32 log2Size) {
        CodeCoeffNxN(cabac_, ctu_.Levels(component, partition), log2Size, component != kLuma,
                     GetCoefScanIdx(component, partition, log2Size));
    }

    s32 GetCoefScanIdx(s32 component, s32 partition, s32 log2Size) const {
        // log2Size is that of the component's own block, so only intra luma up to 8x8 and chroma
        // of 4x4 depart from the diagonal scan.
        if (!cu_->intra || log2Size > (component == kLuma ? 3 : 2)) return kScanDiagonal;
        const s32 mode = component == kLuma ? cu_->LumaModeAt(partition) : cu_->ChromaMode();
        // Directions near vertical, modes 22 to 30, scan horizontally, and those near horizontal,
        // 6 to 14, vertically.
        if (std::abs(mode - kIntraVertical) < 5) return kScanHorizontal;
        return std::abs(mode - kIntraHorizontal) < 5 ? kScanVertical : kScanDiagonal;
    }

    bool Coded(s32 component, const H265EncSquare& tu) const {
        return ctu_.nodes[tu.partition].Coded(component, tu.depth);
    }

    H265EncContext& context_;
    const H265EncConfig& config_;
    const H265EncCTU& ctu_;
    H265EncCabac& cabac_;
    const H265EncCU* cu_;
    // Never cleared, so a CTU writes one difference at most; each CTU needs a new writer.
    bool qpWritten_ = false;
};

}  // namespace

void CabacWriteCTU(H265EncContext& context) {
    CtuWriter(context).CabacWriteOneCU(CtuSquare(context.config));
}

}  // namespace orv::h265enc
