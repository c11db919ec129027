// Reads the syntax elements of the macroblock layer in CABAC slices.
#pragma once

#include <cstring>

#include "h264dec/source/common/cabac_reader.h"
#include "h264dec/source/common/motion_prediction.h"

namespace orv::h264dec {

// The residual of the current macroblock, whose type, pattern and quantisers are known.
void H264DecCabacResidual(H264DecSliceContext& context);

class CabacSyntax {
 public:
    static constexpr bool kCabac = true;

    explicit CabacSyntax(H264DecSliceContext& context)
        : context_(context),
          left_(*context.ptLeftMbNb),
          top_(*context.ptTopMbNb),
          hasLeft_(context.u8MbAvail & kNbLeft),
          hasTop_(context.u8MbAvail & kNbTop),
          lists_(context.tSlice.u8SliceType == kSliceB ? 2 : 1) {}

    bool Skipped();
    u32 MbType();  // as in the standard's tables of the slice type
    u32 SubMbType();
    bool Transform8x8Flag();
    s32 IntraMode();  // rem_intra_pred_mode, -1 for the predicted mode
    u32 IntraChromaPredMode();
    s32 CodedBlockPattern(bool intra);
    s32 QpDelta();
    u32 Residual() {
        H264DecCabacResidual(context_);
        return 0;
    }

    // Motion. References and vector differences are told back, because later elements depend on them.
    void BeginMotion();
    u32 RefIdx(s32 list, u32 quadrant);
    void SetRef(s32 list, u32 quadrants, bool aboveZero) {
        for (u32 q = 0; q < 4; ++q)
            if (quadrants >> q & 1) refAboveZero_[list][kQuadrantCell[q]] = aboveZero;
    }
    H264DecMv Mvd(s32 list, u32 block, s32 width, s32 height);
    void EndMotion();

    // The 384 samples of I_PCM, null when there are fewer.
    const u8* PcmSamples();

    u32 Finish(u32 error);

 private:
    // Cells of a 3x3 grid: quadrants in the lower right, the neighbours' ones around them.
    static constexpr u8 kQuadrantCell[4] = {4, 5, 7, 8};

    u32 IntraMbType(u32 firstContext, u32 step);
    s32 MvdComponent(CabacReader& cabac, u32 contexts, u32 neighbourSum);

    H264DecSliceContext& context_;
    H264DecMbNbInfo& left_;
    const H264DecMbNbInfo& top_;
    const bool hasLeft_, hasTop_;
    const s32 lists_;
    u8 refAboveZero_[2][9];
    u8 mvd_[2][40][2];  // magnitudes, in the layout of H264DecCachePos
};

}  // namespace orv::h264dec
