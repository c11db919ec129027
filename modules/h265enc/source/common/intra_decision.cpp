// The intra modes of a CU by SATD and a rough count of bits, and the CUs of an I picture.
#include "h265enc/include/intra.h"
#include "h265enc/include/kernels.h"
#include "h265enc/include/lambda.h"
#include "h265enc/include/stages.h"
#include "h265enc/include/transform_units.h"

namespace orv::h265enc {
namespace {

using namespace h265;

// In the order of trial: the earlier wins a tie.
constexpr u8 kAllModes[35] = {26, 10, 1,  0,  18, 22, 30, 34, 14, 6,  2,  20, 24, 28, 32, 16, 12, 8,
                              4,  19, 21, 23, 25, 27, 29, 31, 33, 17, 15, 13, 11, 9,  7,  5,  3};
constexpr u8 kModesOf32[4] = {kIntraDc, kIntraPlanar, kIntraVertical, kIntraHorizontal};

constexpr u32 ModeBits(s32 mode) {
    return mode == kIntraPlanar ? 1 : mode == kIntraDc || mode == kIntraVertical ? 2 : 6;
}

// The constructor runs the whole search, so an object holds its final mode and cost from the
// start. It predicts into the context's trial buffer 0, which RoughRecon overwrites afterwards, so
// just the mode and the cost outlive the search.
class ModeSearch {
 public:
    ModeSearch(H265EncContext& context, const H265EncSquare& pu)
        : size_(pu.Size()),
          log2Size_(pu.log2Size),
          source_(context.ctu.source.At(kLuma, pu.x, pu.y)),
          room_(context.Trial(0)),
          bitWeight_(kModeBitWeight[context.qp]) {
        H265EncInitRefLuma(references_, context, pu);
        if (size_ == 16) {
            SearchCoarseToFine();
        } else {
            for (const u8 mode : size_ == 32 ? std::span<const u8>(kModesOf32) : kAllModes)
                Try(mode);
        }
    }

    u8 BestMode() const { return mode_; }
    u32 Cost() const { return cost_; }

 private:
    void Measure(s32 mode, ConstPlane source, ConstPlane prediction) {
        // With a weight of 10, planar pays 10 and mode 18 pays 60, so mode 18 must have a SATD
        // lower by more than 50 to win.
        const u32 cost = CalcSatd(source, prediction, size_, size_) + ModeBits(mode) * bitWeight_;
        if (cost >= cost_) return;
        cost_ = cost;
        mode_ = static_cast<u8>(mode);
    }

    void Try(s32 mode) {
        H265EncIntraPredLuma(room_, references_, mode, log2Size_);
        Measure(mode, source_, room_);
    }

    // SATD does not mind transposition: the source is turned once, in place of every horizontal prediction.
    void SearchCoarseToFine() {
        constexpr s32 kBlock = 16 * 16;
        Try(kIntraDc);
        Try(kIntraPlanar);
        alignas(16) u8 transposed[kBlock];
        H265EncDspTable.H265EncTranspose(transposed, 16, source_.samples, source_.stride, 16);
        // The predictions lie back to back in the order of H265EncAngs16Modes, each 256 bytes long
        // with a stride of 16; room_.stride does not apply to them.
        H265EncDspTable.H265EncPredIntraAngs16(room_.samples, references_);
        const u8* prediction = room_.samples;
        for (const s32 mode : H265EncAngs16Modes) {
            Measure(mode, mode < kIntraDiagonal ? ConstPlane{transposed, 16} : source_, {prediction, 16});
            prediction += kBlock;
        }
        // Copied because the first refining Try may change mode_, while both neighbours must be
        // those of the coarse winner: 10 leads to 9 and 11. Planar and DC have no neighbouring
        // angles and end the search. H265EncAngs16Modes has to leave out 34, or 35 would be tried.
        const s32 coarse = mode_;
        if (coarse <= kIntraDc) return;
        Try(coarse - 1);
        Try(coarse + 1);
    }

    const s32 size_, log2Size_;
    const ConstPlane source_;
    const Plane room_;
    const u32 bitWeight_;
    H265EncLumaReferences references_;
    u8 mode_ = kIntraPlanar;
    u32 cost_ = kNoCost;
};

// Leaves a luma reconstruction from which H265EncInitRefLuma takes the references of blocks
// decided later.
void RoughRecon(H265EncContext& context, const H265EncSquare& pu, s32 mode) {
    CodeBlock(context, kLuma, pu, PredictIntraLuma(context, pu, mode), kDst);
}

// CUs above firstDepth are always split.
u32 DecideCU(H265EncContext& context, const H265EncSquare& square, s32 firstDepth) {
    const H265EncConfig& config = context.config;
    H265EncCU best = InitSubCU(square);
    if (square.depth >= firstDepth) IntraPredict(context, best, k2Nx2N);
    if (square.depth == config.splitDepth) {
        // Tried last, since its PUs are reconstructed during the trial and RoughIntraRecon does
        // not repeat that for a winner with four PUs.
        if (config.intraNxN) IntraPredict(context, best, kNxN);
    } else {
        const s32 cusBefore = context.ctu.record->cuCount;
        u32 splitCost = 0;
        // Stops once the split cannot win: against a whole CU of 1000, quadrants of 400, 350 and
        // 260 make 1010 and the fourth is not tried.
        for (s32 q = 0; q < 4 && splitCost < best.cost; ++q)
            splitCost += DecideCU(context, square.Quadrant(q), firstDepth);
        splitCost += 2 * static_cast<u32>(context.qp);
        if (splitCost < best.cost) return splitCost;
        // The quadrants have already committed their CUs, and setting the count back drops them.
        // Their samples are still in the reconstruction, so the whole CU has to be reconstructed
        // after this point.
        context.ctu.record->cuCount = cusBefore;
    }
    RoughIntraRecon(context, best);
    CommitCU(context, best);
    return best.cost;
}

}  // namespace

bool IntraPredict(H265EncContext& context, H265EncCU& best, PartSize partSize) {
    H265EncCU cu = InitSubCU(best.square);
    cu.intra = true;
    cu.partSize = partSize;
    cu.distortion = best.distortion;
    cu.cost = 0;
    for (s32 i = 0; i < PuCount(partSize); ++i) {
        const H265EncSquare pu = partSize == kNxN ? cu.square.Quadrant(i) : cu.square;
        const ModeSearch search(context, pu);
        cu.lumaMode[i] = search.BestMode();
        cu.cost += search.Cost();
        // The next PU takes its references from this one, so the reconstruction cannot wait until
        // the loop is over.
        if (partSize == kNxN) RoughRecon(context, pu, cu.lumaMode[i]);
    }
    if (partSize == k2Nx2N && (!context.intraSlice || cu.square.depth == 0))
        cu.cost = Discounted(cu.cost, static_cast<u32>(context.qp));
    if (cu.cost >= best.cost) return false;
    best = cu;
    return true;
}

// Four PUs have theirs already, and nothing in the CTU follows a CU that fills it.
void RoughIntraRecon(H265EncContext& context, const H265EncCU& cu) {
    if (cu.partSize == k2Nx2N && cu.square.depth > 0) RoughRecon(context, cu.square, cu.lumaMode[0]);
}

// The CTU stays whole only where it cannot be split.
void PredictIntraCU(H265EncContext& context) {
    context.ctu.record->cost = DecideCU(context, CtuSquare(context.config), context.config.splitDepth > 0 ? 1 : 0);
}

// Squares at depths 0 and 1 are only split, so in a CTU of 64 samples the trials begin at 16x16.
// This needs a splitDepth of at least 2, or the recursion would end before a 2Nx2N trial.
void PredictIntraCU16x16(H265EncContext& context) {
    context.ctu.record->cost = DecideCU(context, CtuSquare(context.config), 2);
}

}  // namespace orv::h265enc
