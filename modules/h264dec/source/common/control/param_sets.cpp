#include "h264dec/include/param_sets.h"

#include <iterator>

#include "common/h264/macroblock_tables.h"
#include "h264dec/include/errors.h"

namespace orv::h264dec {
namespace {

H264DecScalingListState ReadScalingList(H264DecBitReader& reader, const u8* scan, u32 size, u8* list) {
    s32 last = 8, next = 8;
    H264DecScalingListState state = kListCoded;
    for (u32 i = 0; i < size; ++i) {
        if (next != 0) {
            next = static_cast<s32>((static_cast<u32>(last) + static_cast<u32>(reader.Se())) & 255);
            if (i == 0 && next == 0) state = kListDefault;
        }
        if (next != 0) last = next;
        list[scan[i]] = static_cast<u8>(last);
    }
    return state;
}

void ReadScalingLists(H264DecBitReader& reader, s32 count, H264DecScalingLists& lists) {
    lists.u8MatrixPresentFlag = static_cast<u8>(reader.Flag());
    if (!lists.u8MatrixPresentFlag) return;
    for (s32 i = 0; i < count; ++i) {
        if (!reader.Flag()) continue;
        lists.au8State[i] = i < 6 ? ReadScalingList(reader, h264::kZigzag4x4, 16, lists.au8List4x4[i])
                                  : ReadScalingList(reader, h264::kZigzag8x8, 64, lists.au8List8x8[i - 6]);
    }
}

u32 ReadHighProfilePart(H264DecBitReader& reader, H264DecSPS& sps) {
    if (reader.Ue() != 1) return kErrors["VID_H264DEC_CHROMA_FORMAT_IDC_NOT_SUPPORT"];
    if (reader.Ue() != 0) return kErrors["ERR_VID_H264DEC_LUMA_DEPTH_EXCEED_NOT_SUPPORT"];
    if (reader.Ue() != 0) return kErrors["ERR_VID_H264DEC_CHROMA_DEPTH_NOT_SUPPORT"];
    if (reader.Flag()) return kErrors["ERR_VID_H264DEC_LOSSLESS_MOD_NOT_SUPPORT"];
    ReadScalingLists(reader, 8, sps.tScaling);
    return 0;
}

u32 ReadPicOrderCntPart(H264DecBitReader& reader, H264DecSPS& sps) {
    const u32 type = reader.Ue();
    if (type > 2) return kErrors["ERR_VID_H264DEC_SPS_L2MPOCLM4"];
    sps.u8PicOrderCntType = static_cast<u8>(type);
    if (type == 0) {
        const u32 bits = reader.Ue();
        if (bits > 12) return kErrors["ERR_VID_H264DEC_SPS_L2MPOCLM4"];
        sps.u8Log2MaxPicOrderCntLsb = static_cast<u8>(bits + 4);
    } else if (type == 1) {
        sps.u8DeltaPicOrderAlwaysZeroFlag = static_cast<u8>(reader.Flag());
        sps.l32OffsetForNonRefPic = reader.Se();
        sps.l32OffsetForTopToBottomField = reader.Se();
        const u32 cycle = reader.Ue();
        if (cycle > std::size(sps.al32OffsetForRefFrame)) return kErrors["ERR_VID_H264DEC_SPS_L2MPOCLM4"];
        sps.u8NumRefFramesInPicOrderCntCycle = static_cast<u8>(cycle);
        for (u32 i = 0; i < cycle; ++i)
            sps.al32OffsetForRefFrame[i] = reader.Se();
    }
    return 0;
}

u32 ReadSize(H264DecBitReader& reader, H264DecSPS& sps) {
    constexpr u32 kMaxWidthInMbs = 2048, kMaxHeightInMapUnits = 1024;
    const u32 widthMinus1 = reader.Ue();
    if (widthMinus1 >= kMaxWidthInMbs) return kErrors["ERR_VID_H264DEC_SPS_PIC_WIDTH"];
    const u32 heightMinus1 = reader.Ue();
    if (heightMinus1 >= kMaxHeightInMapUnits) return kErrors["ERR_VID_H264DEC_SPS_PIC_HEIGHT"];
    sps.u8FrameMbsOnlyFlag = static_cast<u8>(reader.Flag());
    if (!sps.u8FrameMbsOnlyFlag) sps.u8MbAdaptiveFrameFieldFlag = static_cast<u8>(reader.Flag());
    sps.u8Direct8x8InferenceFlag = static_cast<u8>(reader.Flag());
    if (!sps.u8FrameMbsOnlyFlag && !sps.u8Direct8x8InferenceFlag)
        return kErrors["ERR_VID_H264DEC_SPS_DIRECT_8x8_INFERENCE"];
    sps.l32Width = static_cast<s32>(widthMinus1 + 1) * 16;
    sps.l32Height = static_cast<s32>(heightMinus1 + 1) * 16 * (2 - sps.u8FrameMbsOnlyFlag);
    return 0;
}

u32 ReadCropping(H264DecBitReader& reader, H264DecSPS& sps) {
    if (!reader.Flag()) return 0;
    const u64 left = u64{reader.Ue()} * 2, right = u64{reader.Ue()} * 2;
    const u64 unit = sps.u8FrameMbsOnlyFlag ? 2 : 4;
    const u64 top = reader.Ue() * unit, bottom = reader.Ue() * unit;
    if (left + right >= static_cast<u64>(sps.l32Width)) return kErrors["ERR_VID_H264DEC_SPS_HORI_CROP_LENGTH"];
    if (top + bottom >= static_cast<u64>(sps.l32Height)) return kErrors["ERR_VID_H264DEC_SPS_VERT_CROP_LENGTH"];
    sps.l32CropLeft = static_cast<s32>(left);
    sps.l32CropRight = static_cast<s32>(right);
    sps.l32CropTop = static_cast<s32>(top);
    sps.l32CropBottom = static_cast<s32>(bottom);
    return 0;
}

u32 ReadSpsBehindId(H264DecBitReader& reader, H264DecSPS& sps) {
    const u32 profile = sps.u8ProfileIdc;
    if (profile != 66 && profile != 77 && profile != 88 && profile != 100)
        return kErrors["VID_H264DEC_PROFILE_NOT_SUPPORT"];
    if (profile == 100)
        if (const u32 error = ReadHighProfilePart(reader, sps)) return error;
    const u32 frameNumBits = reader.Ue();
    if (frameNumBits > 12) return kErrors["ERR_VID_H264DEC_SPS_L2MFNM4"];
    sps.u8Log2MaxFrameNum = static_cast<u8>(frameNumBits + 4);
    if (const u32 error = ReadPicOrderCntPart(reader, sps)) return error;
    const u32 references = reader.Ue();
    if (references > 16) return kErrors["ERR_VID_H264DEC_SPS_REF_FRAMES_EXCEED"];
    sps.u8MaxNumRefFrames = static_cast<u8>(references);
    sps.u8GapsInFrameNumAllowedFlag = static_cast<u8>(reader.Flag());
    if (const u32 error = ReadSize(reader, sps)) return error;
    if (const u32 error = ReadCropping(reader, sps)) return error;
    return reader.Overrun() ? kErrors["ERR_VID_H264DEC_INPUTBS_LEN_OUT_RANGE"] : 0;
}

u32 ReadPpsBehindIds(H264DecBitReader& reader, const H264DecSPS& sps, H264DecPPS& pps) {
    pps.u8EntropyCodingModeFlag = static_cast<u8>(reader.Flag());
    pps.u8BottomFieldPicOrderInFramePresentFlag = static_cast<u8>(reader.Flag());
    if (reader.Ue() != 0) return kErrors["ERR_VID_H264DEC_PPS_NUM_SLICE_GROUPS"];
    const u32 active0 = reader.Ue(), active1 = reader.Ue();
    if (active0 > 31) return kErrors["ERR_VID_H264DEC_PPS_NUM_REF_IDX_L0_ACTIVE"];
    if (active1 > 31) return kErrors["ERR_VID_H264DEC_PPS_NUM_REF_IDX_L1_ACTIVE"];
    pps.u8NumRefIdxL0DefaultActive = static_cast<u8>(active0 + 1);
    pps.u8NumRefIdxL1DefaultActive = static_cast<u8>(active1 + 1);
    pps.u8WeightedPredFlag = static_cast<u8>(reader.Flag());
    pps.u8WeightedBipredIdc = static_cast<u8>(reader.Bits(2));
    if (pps.u8WeightedBipredIdc == 3) return kErrors["VID_H264DEC_PPS_WEIGHTED_BIPRED_IDC_ERROR"];
    const s32 qp = reader.Se();
    if (qp < -26 || qp > 25) return kErrors["ERR_VID_H264DEC_PPS_PIC_INIT_QP"];
    pps.u8PicInitQp = static_cast<u8>(26 + qp);
    reader.Se();  // pic_init_qs_minus26
    const s32 chromaOffset = reader.Se();
    if (chromaOffset < -12 || chromaOffset > 12) return kErrors["ERR_VID_H264DEC_PPS_CHROMA_QP_INDEX_OFFSET"];
    pps.s8ChromaQpIndexOffset = pps.s8SecondChromaQpIndexOffset = static_cast<s8>(chromaOffset);
    pps.u8DeblockingFilterControlPresentFlag = static_cast<u8>(reader.Flag());
    pps.u8ConstrainedIntraPredFlag = static_cast<u8>(reader.Flag());
    pps.u8RedundantPicCntPresentFlag = static_cast<u8>(reader.Flag());
    if (reader.Overrun()) return kErrors["ERR_VID_H264DEC_INPUTBS_LEN_OUT_RANGE"];
    if (reader.BitsLeft() == 0 || sps.u8ProfileIdc != 100) return 0;

    pps.u8Transform8x8ModeFlag = static_cast<u8>(reader.Flag());
    ReadScalingLists(reader, 6 + 2 * pps.u8Transform8x8ModeFlag, pps.tScaling);
    const s32 secondOffset = reader.Se();
    if (secondOffset < -12 || secondOffset > 12) return kErrors["ERR_VID_H264DEC_PPS_CHROMA_QP_INDEX_OFFSET"];
    pps.s8SecondChromaQpIndexOffset = static_cast<s8>(secondOffset);
    return reader.Overrun() ? kErrors["ERR_VID_H264DEC_INPUTBS_LEN_OUT_RANGE"] : 0;
}

}  // namespace

u32 H264DecDecodeSPS(H264DecBitReader reader, H264DecParamSets& sets) {
    H264DecSPS sps = {};
    sps.u8ProfileIdc = static_cast<u8>(reader.Bits(8));
    reader.Bits(16);  // constraints and level
    const u32 id = reader.Ue();
    if (id >= kMaxSps) return kErrors["ERR_VID_H264DEC_SPS_ID_EXCEED_31"];
    sps.u8SeqParameterSetId = static_cast<u8>(id);
    const u32 error = ReadSpsBehindId(reader, sps);
    sps.u8Valid = error == 0;
    sets.atSps[id] = sps;
    return error;
}

u32 H264DecDecodePPS(H264DecBitReader reader, H264DecParamSets& sets) {
    const u32 id = reader.Ue(), spsId = reader.Ue();
    if (id >= kMaxPps) return kErrors["ERR_VID_H264DEC_PPS_PPSID_EXCEED_255"];
    H264DecPPS& pps = sets.atPps[id] = {};
    if (spsId >= kMaxSps) return kErrors["ERR_VID_H264DEC_PPS_SPSID"];
    const H264DecSPS& sps = sets.atSps[spsId];
    if (!sps.u8Valid) return 0;  // the end of a PPS cannot be read without its SPS
    pps.u8PicParameterSetId = static_cast<u8>(id);
    pps.u8SeqParameterSetId = static_cast<u8>(spsId);
    const u32 error = ReadPpsBehindIds(reader, sps, pps);
    pps.u8Valid = error == 0;
    return error;
}

}  // namespace orv::h264dec
