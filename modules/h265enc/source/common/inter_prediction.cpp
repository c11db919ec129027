// The vectors that neighbours offer, and the prediction of a vector. There is one reference picture and no
// temporal candidate, so a vector is all the motion that a block has.
#include "h265enc/include/inter.h"
#include "h265enc/include/kernels.h"
#include "h265enc/include/neighbours.h"

namespace orv::h265enc {
namespace {

// Turns the vectors of neighbouring PUs into merge candidates and vector predictors, and a vector
// into predicted samples. GetTotalCands gathers pointers to the neighbours' vectors, and both list
// functions pass them through AsMotion to the shared h265 derivation. Luma is read from the
// half-sample planes of the CTU where possible and filtered only for quarter positions, while
// chroma is copied or filtered from the reference. Passes in two directions share
// context.scratch.filtered[0], so its rows last for one call only.
constexpr ptrdiff_t kFilteredStride = kMaxCtuSize;
constexpr s32 kNeighbours = 5;

constexpr h265::MotionSlice kSlice = {.refCount = {1, 0},
                                      .distance = {{1}},
                                      .longTerm = {},
                                      .maxMergeCandidates = kMergeCandidates,
                                      .noBackwardPrediction = true,
                                      .collocatedFromL0 = true};

// The result points into `motions`.
[[gnu::always_inline]] inline h265::MotionNeighbours AsMotion(const H265EncInterNeighbours& from,
                                                              h265::Motion (&motions)[kNeighbours]) {
    // Each neighbour has a fixed slot, which stays unset when the neighbour is missing. The
    // indices {0, -1} mean the first picture of list 0 and nothing from list 1.
    const auto at = [&](s32 i, const H265EncMv* mv) -> const h265::Motion* {
        if (!mv) return nullptr;
        motions[i] = {{*mv, {}}, {0, -1}};
        return &motions[i];
    };
    // The last two are the temporal neighbours.
    return {at(0, from.belowLeft),
            at(1, from.left),
            at(2, from.aboveRight),
            at(3, from.above),
            at(4, from.aboveLeft),
            nullptr,
            nullptr};
}

void H265EncFilterChromaMC(H265EncContext& context, Plane dst, ConstPlane src, s32 width, s32 height, s32 phaseX,
                           s32 phaseY) {
    const H265EncKernelTable& kernels = H265EncDspTable;
    if (phaseX == 0 && phaseY == 0) return H265EncMemCopyStride(dst, src, width, height);
    // With one phase at zero the sum is the other phase, and the last argument tells the kernel to
    // filter vertically.
    if (phaseX == 0 || phaseY == 0)
        return kernels.H265EncFilterCMC(dst.samples, dst.stride, src.samples, src.stride, width, height,
                                        phaseX + phaseY, phaseX == 0);
    s16* const filtered = context.scratch.filtered[0];
    // The vertical filter has four taps and needs one row above the block and two below, hence the
    // start at row -1 and three extra rows.
    kernels.H265EncFilterCHor(filtered, kFilteredStride, src.At(0, -1).samples, src.stride, width, height + 3, phaseX);
    kernels.H265EncFilterCVer(dst.samples, dst.stride, filtered + kFilteredStride, kFilteredStride, width, height,
                              phaseY);
}

}  // namespace

H265EncInterNeighbours GetTotalCands(const H265EncContext& context, const H265EncCU& cu, s32 pu) {
    const H265EncPuDesc area = H265EncGetPartIndexAndSize(cu, pu);
    // Only with four PUs can a neighbour inside the CU be one that is yet to come.
    const s32 coded =
        cu.partSize == kNxN ? cu.square.Quadrant(pu).partition : cu.square.partition + cu.square.Partitions();
    const Neighbours around(context, area, coded);
    // Gives the address of the neighbour's vector, not a copy, so the result must be used before
    // that partition is overwritten.
    const auto mvOf = [](const H265EncPartition* other) { return other && !other->Intra() ? &other->mv : nullptr; };
    return {.belowLeft = mvOf(around.H265EncGetPUBelowLeft()),
            .left = mvOf(around.H265EncGetPULeft(area.height - 1)),
            .aboveRight = mvOf(around.H265EncGetPUAboveRight()),
            .above = mvOf(around.H265EncGetPUAbove(area.width - 1)),
            .aboveLeft = mvOf(around.H265EncGetPUAboveLeft())};
}

H265EncMergeList H265EncGetInterMergeCandidates(const H265EncInterNeighbours& neighbours) {
    h265::Motion motions[kNeighbours], candidates[kMergeCandidates];
    h265::GetInterMergeCandidates(kSlice, AsMotion(neighbours, motions), kMergeCandidates, candidates);
    H265EncMergeList list;
    // Only the vector of list 0 is kept, as there is no other reference. Vectors may repeat, and
    // InterPreMerge2Nx2N skips the repeats.
    std::ranges::transform(candidates, list.begin(), [](const h265::Motion& motion) { return motion.mv[0]; });
    return list;
}

H265EncMvpList GetMvpCand(const H265EncInterNeighbours& neighbours) {
    h265::Motion motions[kNeighbours];
    H265EncMv predictors[2];
    h265::FillMvpCand(kSlice, AsMotion(neighbours, motions), 0, 0, 2, predictors);
    return std::to_array(predictors);
}

// The result may point into a shared plane of the CTU and leave room untouched, so callers must
// use the returned plane and not assume that room was filled.
ConstPlane H265EncPredInterLumaBlk(H265EncContext& context, const H265EncPuDesc& pu, H265EncMv mv, Plane room) {
    const H265EncKernelTable& kernels = H265EncDspTable;
    // The shift rounds down, so negative vectors keep a phase from 0 to 3: -3 becomes -1 whole
    // sample and phase 1.
    const s32 x = pu.x + (mv.x >> 2), y = pu.y + (mv.y >> 2), phaseX = mv.x & 3, phaseY = mv.y & 3;
    if (((phaseX | phaseY) & 1) == 0) return context.ctu.halfPel[phaseY / 2][phaseX / 2].At(x, y);

    const ConstPlane reference = context.ctu.halfPel[0][0].At(x, y);
    if (phaseX == 0 || phaseY == 0) {
        kernels.H265EncFilterYMC(room.samples, room.stride, reference.samples, reference.stride, pu.width, pu.height,
                                 phaseX + phaseY, phaseX == 0);
        return room;
    }
    // For a horizontal half phase the CTU already holds the rows of the first pass, and only the
    // vertical pass remains.
    PlaneOf<const s16> filtered = context.ctu.intermediate.At(x, y);
    if (phaseX != 2) {
        s16* const rows = context.scratch.filtered[0];
        // Eight taps need three rows above the block and four below; the block itself then starts
        // at row 3 of the scratch.
        kernels.H265EncFilterYHor(rows, kFilteredStride, reference.At(0, -3).samples, reference.stride, pu.width,
                                  pu.height + 7, phaseX);
        filtered = {rows + 3 * kFilteredStride, kFilteredStride};
    }
    kernels.H265EncFilterYVer(room.samples, room.stride, filtered.samples, filtered.stride, pu.width, pu.height,
                              phaseY);
    return room;
}

void KeepLumaPrediction(H265EncContext& context, const H265EncPuDesc& pu, ConstPlane prediction) {
    H265EncMemCopyStride(context.Prediction().At(kLuma, pu.x, pu.y), prediction, pu.width, pu.height);
}

// A quarter of a luma sample is an eighth of a chroma sample at half the resolution: 13 means one
// whole sample and phase 5.
void H265EncPredInterChromaBlk(H265EncContext& context, const H265EncPuDesc& pu, H265EncMv mv) {
    for (const s32 component : {kCb, kCr})
        H265EncFilterChromaMC(context, context.Prediction().At(component, pu.x, pu.y),
                              context.ctu.reference.At(component, pu.x, pu.y).At(mv.x >> 3, mv.y >> 3), pu.width / 2,
                              pu.height / 2, mv.x & 7, mv.y & 7);
}

}  // namespace orv::h265enc
