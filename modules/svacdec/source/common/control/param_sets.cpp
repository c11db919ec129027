#include "svacdec/include/param_sets.h"

#include "svacdec/include/errors.h"

namespace orv::svacdec {
namespace {

u32 ReadSampleFormat(SVACDecBitReader& reader) {
    constexpr u32 kChroma420 = 1;
    if (reader.Bits(2) != kChroma420) return kErrors["VID_SVACDEC_CHROMA_FORMAT_IDC_NOT_SUPPORT"];
    if (reader.Ue() != 0) return kErrors["ERR_VID_SVACDEC_LUMA_DEPTH_EXCEED_NOT_SUPPORT"];
    if (reader.Ue() != 0) return kErrors["ERR_VID_SVACDEC_CHROMA_DEPTH_NOT_SUPPORT"];
    return 0;
}

u32 ReadSize(SVACDecBitReader& reader, SVACDecSPS& sps) {
    const u32 lastColumn = reader.Ue();
    if (lastColumn >= kMaxWidth / 16) return kErrors["ERR_VID_SVACDEC_SPS_PIC_WIDTH"];
    const u32 lastRow = reader.Ue();
    if (lastRow >= kMaxMapUnitHeight / 16) return kErrors["ERR_VID_SVACDEC_SPS_PIC_HEIGHT"];
    sps.u8FrameMbsOnly = static_cast<u8>(reader.Flag());
    sps.u8WidthInMbs = static_cast<u8>(lastColumn + 1);
    sps.u8MapUnitHeightInMbs = static_cast<u8>(lastRow + 1);
    sps.u16MapUnitMbs = static_cast<u16>(sps.u8WidthInMbs * sps.u8MapUnitHeightInMbs);
    sps.u16Width = static_cast<u16>(16 * sps.u8WidthInMbs);
    sps.u16MapUnitHeight = static_cast<u16>(16 * sps.u8MapUnitHeightInMbs);
    sps.u16FrameHeight = static_cast<u16>((2 - sps.u8FrameMbsOnly) * sps.u16MapUnitHeight);
    return 0;
}

u32 ReadRegions(SVACDecBitReader& reader, SVACDecPPS& pps, const SVACDecSPS& sps) {
    const u32 count = reader.Ue();
    if (count > kMaxRegions) return kErrors["ERR_VID_SVACDEC_INVALID_ROI_NUM"];
    pps.u8RoiCount = static_cast<u8>(count);
    if (count == 0) return 0;
    pps.u8RoiSkipBackground = static_cast<u8>(reader.Flag());
    if (!pps.u8RoiSkipBackground && sps.u8RoiExtFlag) pps.u8RoiExtBit = static_cast<u8>(reader.Flag());
    pps.u8RoiQp = static_cast<u8>(reader.Bits(6));
    for (u32 i = 0; i < count; ++i) {
        pps.u32RoiTopLeft[i] = reader.Ue();
        pps.u32RoiBottomRight[i] = reader.Ue();
    }
    return SVACDecRegionsFit(pps, sps) ? 0 : kErrors["ERR_VID_SVACDEC_INVALID_ROI_RANGE"];
}

}  // namespace

u32 SVACDecDecodeSPS(SVACDecBitReader& reader, SVACDecSPS& sps) {
    sps = {};
    const u32 profile = reader.Bits(8);
    reader.Bits(8);  // the level
    if (profile != 17 && profile != 34 && profile != 51) return kErrors["VID_SVACDEC_PROFILE_NOT_SUPPORT"];
    const u32 id = reader.Ue();
    if (id >= kSpsCount) return kErrors["ERR_VID_SVACDEC_SPS_ID_EXCEED_31"];
    sps.u8ProfileIdc = static_cast<u8>(profile);
    sps.u8SpsId = static_cast<u8>(id);
    if (const u32 error = ReadSampleFormat(reader)) return error;
    if (const u32 error = ReadSize(reader, sps)) return error;
    sps.u8RoiFlag = static_cast<u8>(reader.Flag());
    sps.u8RoiExtFlag = static_cast<u8>(reader.Flag());
    if (reader.Overrun()) return kErrors["ERR_VID_SVACDEC_SLICE_SPS_VALID"];
    sps.u8Valid = 1;
    return 0;
}

u32 SVACDecDecodePPS(SVACDecBitReader& reader, SVACDecPPS& pps, const SVACDecSPS& sps) {
    pps = {};
    const u32 id = reader.Ue();
    if (id >= kPpsCount) return kErrors["ERR_VID_SVACDEC_PPS_PPSID_EXCEED_255"];
    const u32 spsId = reader.Ue();
    if (spsId >= kSpsCount) return kErrors["ERR_VID_SVACDEC_PPS_SPSID"];
    if (spsId != 0) return kErrors["ERR_VID_SVACDEC_ENTROPY_TYPE"];
    pps.u8PpsId = static_cast<u8>(id);
    pps.u8SkipSliceData = static_cast<u8>(reader.Flag());
    pps.u8PicQp = static_cast<u8>(reader.Bits(6));
    if (sps.u8RoiFlag) {
        if (const u32 error = ReadRegions(reader, pps, sps)) return error;
    }
    pps.u8FixedQp = static_cast<u8>(reader.Flag());
    pps.u8WeightedPred = static_cast<u8>(reader.Flag());
    pps.u8LoopFilterDisable = static_cast<u8>(reader.Flag());
    if (reader.Overrun()) return kErrors["ERR_VID_SVACDEC_SLICE_PPS_VALID"];
    pps.u8Valid = 1;
    return 0;
}

u32 SVACDecReadSpsId(SVACDecBitReader reader) {
    reader.Bits(16);  // profile and level
    return reader.Ue();
}

u32 SVACDecReadPpsId(SVACDecBitReader reader) {
    return reader.Ue();
}

bool SVACDecRegionsFit(const SVACDecPPS& pps, const SVACDecSPS& sps) {
    for (s32 i = 0; i < pps.u8RoiCount; ++i) {
        const u32 first = pps.u32RoiTopLeft[i], last = pps.u32RoiBottomRight[i];
        if (first > last || last >= sps.u16MapUnitMbs || first % sps.u8WidthInMbs > last % sps.u8WidthInMbs)
            return false;
    }
    return true;
}

}  // namespace orv::svacdec
