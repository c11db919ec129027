// The header of a slice.
#pragma once

#include "h264dec/include/param_sets.h"

namespace orv::h264dec {

constexpr s32 kMaxListOps = 17;  // with the one that ends the list
constexpr s32 kMaxMarkingOps = 34;

struct H264DecListOp {
    u32 u32ModificationOfPicNumsIdc;  // 3 ends the list
    u32 u32Value;                     // abs_diff_pic_num_minus1 or long_term_pic_num
};

struct H264DecMarkingOp {
    u32 u32Operation;  // memory_management_control_operation; 0 ends the list
    u32 u32DifferenceOfPicNumsMinus1;
    u32 u32LongTermPicNum;
    u32 u32LongTermFrameIdx;
    u32 u32MaxLongTermFrameIdxPlus1;
};

struct H264DecSliceState {
    H264DecSliceParams tParams;  // what the macroblocks read
    u8 u8NalRefIdc;
    u8 u8IdrFlag;
    u8 u8PicParameterSetId;
    s32 l32PicStructure;  // H264DecPicStruct
    s32 l32FrameNum;
    u32 u32IdrPicId;
    s32 l32PicOrderCntLsb;
    s32 l32DeltaPicOrderCntBottom;
    s32 al32DeltaPicOrderCnt[2];
    H264DecListOp atListOps[2][kMaxListOps];
    u8 u8LongTermReferenceFlag;
    u8 u8AdaptiveRefPicMarkingModeFlag;
    H264DecMarkingOp atMarkingOps[kMaxMarkingOps];

    // Marking operation 5: no reference is left, and frame_num and picture order count start again.
    bool RestartsCounts() const {
        const H264DecMarkingOp* op = atMarkingOps;
        while (op->u32Operation != 0 && op->u32Operation != 5)
            ++op;
        return op->u32Operation == 5;
    }
};

// The first fields of a header, from the NAL header byte on: what is needed to find the PPS.
struct H264DecSliceStart {
    u32 u32FirstMb;
    u32 u32SliceType;
    u32 u32PicParameterSetId;

    bool IsIntra() const { return u32SliceType % 5 == 2; }
};
H264DecSliceStart H264DecReadSliceStart(H264DecBitReader& reader, H264DecSliceState& slice);

// The fields behind them, which tell one picture from the next.
u32 H264DecReadPictureFields(H264DecBitReader& reader, const H264DecSPS& sps, const H264DecPPS& pps,
                             H264DecSliceState& slice);
bool H264DecIsSamePicture(const H264DecSliceState& a, const H264DecSliceState& b);

// Reads a whole header; the reader then stands at the slice data. `pps` and `sps` are those of the picture: a slice
// that names another PPS is refused. Explicit weights go to `weights`.
u32 H264DecDecodeSliceHeader(H264DecBitReader& reader, const H264DecSPS& sps, const H264DecPPS& pps,
                             H264DecSliceState& slice, H264DecWeights& weights);

}  // namespace orv::h264dec
