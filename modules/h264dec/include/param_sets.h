// Sequence and picture parameter sets. Every value has been checked when it stands here.
#pragma once

#include "common/bits/bit_reader.h"
#include "h264dec/include/slice_context.h"

namespace orv::h264dec {

using H264DecBitReader = BitReader;

enum H264DecScalingListState : u8 { kListAbsent, kListDefault, kListCoded };

// The scaling lists of one parameter set, in raster order: Intra Y, Cb, Cr, Inter Y, Cb, Cr; then Intra Y, Inter Y.
struct H264DecScalingLists {
    u8 u8MatrixPresentFlag;
    u8 au8State[8];  // H264DecScalingListState
    u8 au8List4x4[6][16];
    u8 au8List8x8[2][64];
};

struct H264DecSPS {
    u8 u8Valid;
    u8 u8ProfileIdc;
    u8 u8SeqParameterSetId;
    u8 u8Log2MaxFrameNum;
    u8 u8PicOrderCntType;
    u8 u8Log2MaxPicOrderCntLsb;
    u8 u8DeltaPicOrderAlwaysZeroFlag;
    u8 u8NumRefFramesInPicOrderCntCycle;
    u8 u8MaxNumRefFrames;
    u8 u8GapsInFrameNumAllowedFlag;
    u8 u8FrameMbsOnlyFlag;
    u8 u8MbAdaptiveFrameFieldFlag;
    u8 u8Direct8x8InferenceFlag;
    s32 l32OffsetForNonRefPic;
    s32 l32OffsetForTopToBottomField;
    s32 al32OffsetForRefFrame[255];
    // In luma samples: the frame, a multiple of 16 wide and high, and what is cut off
    s32 l32Width, l32Height;
    s32 l32CropLeft, l32CropRight, l32CropTop, l32CropBottom;
    H264DecScalingLists tScaling;

    s32 CroppedWidth() const { return l32Width - l32CropLeft - l32CropRight; }
    s32 CroppedHeight() const { return l32Height - l32CropTop - l32CropBottom; }
};

struct H264DecPPS {
    u8 u8Valid;
    u8 u8PicParameterSetId;
    u8 u8SeqParameterSetId;
    u8 u8EntropyCodingModeFlag;  // 1: CABAC
    u8 u8BottomFieldPicOrderInFramePresentFlag;
    u8 u8NumRefIdxL0DefaultActive;  // counts, 1 to 32
    u8 u8NumRefIdxL1DefaultActive;
    u8 u8WeightedPredFlag;
    u8 u8WeightedBipredIdc;
    u8 u8PicInitQp;
    s8 s8ChromaQpIndexOffset;
    s8 s8SecondChromaQpIndexOffset;
    u8 u8DeblockingFilterControlPresentFlag;
    u8 u8ConstrainedIntraPredFlag;
    u8 u8RedundantPicCntPresentFlag;
    u8 u8Transform8x8ModeFlag;
    H264DecScalingLists tScaling;
};

constexpr s32 kMaxSps = 32;
constexpr s32 kMaxPps = 256;

struct H264DecParamSets {
    H264DecSPS atSps[kMaxSps];
    H264DecPPS atPps[kMaxPps];
};

// Each takes a reader behind the NAL header. A set replaces the one of its id; when it is refused, none is left there.
u32 H264DecDecodeSPS(H264DecBitReader reader, H264DecParamSets& sets);
u32 H264DecDecodePPS(H264DecBitReader reader, H264DecParamSets& sets);

// Chooses between the lists of both sets by the standard's fall-back rules and makes the dequantisation tables.
void H264DecInitLevelScale(const H264DecSPS& sps, const H264DecPPS& pps, H264DecLevelScale& scale);

}  // namespace orv::h264dec
