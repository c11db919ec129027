// Inter prediction, motion candidates and motion search, within the context's CTU.
#pragma once

#include "h265enc/include/encoder.h"
#include "h265enc/include/kernels.h"

namespace orv::h265enc {

// The vectors of the five neighbours of a PU; null where there is none or it is intra.
struct H265EncInterNeighbours {
    const H265EncMv *belowLeft, *left, *aboveRight, *above, *aboveLeft;
};

constexpr s32 kMergeCandidates = h265::kMaxMergeCandidates;
using H265EncMergeList = std::array<H265EncMv, kMergeCandidates>;
using H265EncMvpList = std::array<H265EncMv, 2>;

H265EncInterNeighbours GetTotalCands(const H265EncContext& context, const H265EncCU& cu, s32 pu);
H265EncMergeList H265EncGetInterMergeCandidates(const H265EncInterNeighbours& neighbours);
H265EncMvpList GetMvpCand(const H265EncInterNeighbours& neighbours);

// Enters a PU in the map.
inline void MapPU(const H265EncCtuWindow& ctu, const H265EncPuDesc& pu, H265EncPartition value) {
    H265EncDspTable.H265EncSetMvValue(ctu.partitions.At(pu.x / 4, pu.y / 4), pu.width / 4, pu.height / 4, value);
}

// The vectors of a CU that stay within the reference's border. Those beyond give the same prediction as their clipped
// form.
struct MvWindow {
    s32 left, top, right, bottom;

    MvWindow(const H265EncContext& context, const H265EncSquare& cu) {
        const s32 x = context.ctu.record->x + cu.x, y = context.ctu.record->y + cu.y;
        constexpr s32 kTaps = 7;
        left = -4 * (context.config.CtuSize() + kTaps + x);
        top = -4 * (context.config.CtuSize() + kTaps + y);
        right = 4 * (context.config.codedWidth + kTaps - x);
        bottom = 4 * (context.config.codedHeight + kTaps - y);
    }

    H265EncMv Clip(H265EncMv mv) const {
        return {static_cast<s16>(Clip3<s32>(left, right, mv.x)), static_cast<s16>(Clip3<s32>(top, bottom, mv.y))};
    }
    bool Holds(s32 x, s32 y) const { return x >= left && x <= right && y >= top && y <= bottom; }
};

// The context's two trial buffers: one keeps the best prediction so far while the other takes the next.
class TrialBuffers {
 public:
    explicit TrialBuffers(H265EncContext& context) : temporary_(context.Trial(0)), best_(context.Trial(1)) {}

    Plane Temporary() const { return temporary_; }
    void CopyTempPredDataToBest() { std::swap(temporary_.samples, best_.samples); }

 private:
    Plane temporary_, best_;
};

// Where the luma prediction lies: at whole and half samples in the reference's planes, else in `room`.
ConstPlane H265EncPredInterLumaBlk(H265EncContext& context, const H265EncPuDesc& pu, H265EncMv mv, Plane room);

// These write into the CTU's prediction.
void KeepLumaPrediction(H265EncContext& context, const H265EncPuDesc& pu, ConstPlane prediction);
void H265EncPredInterChromaBlk(H265EncContext& context, const H265EncPuDesc& pu, H265EncMv mv);

// A vector, with its prediction and the SAD of that.
struct Match {
    H265EncMv mv;
    u32 sad;
    ConstPlane prediction;
};

// The vectors that the merge evaluation has measured, which the predictors mostly repeat.
struct MeasuredVectors {
    s32 count = 0;
    H265EncMv mv[kMergeCandidates];
    u32 sad[kMergeCandidates];
};

// Searches the vector of the whole CU; the result replaces `best` when it is cheaper, and its luma is kept.
void InterPredict2Nx2N(H265EncContext& context, H265EncCU& best, const H265EncInterNeighbours& neighbours,
                       const MeasuredVectors& measured);

// The same for the PUs of another part size. Tells whether the result has replaced `best`; no prediction is kept.
bool MotionEstimation(H265EncContext& context, H265EncCU& best, PartSize partSize);

}  // namespace orv::h265enc
