#include "h265dec/include/param_sets.h"

#include "h265dec/include/errors.h"

namespace orv::h265dec {
namespace {

constexpr u32 kOutOfRange = kErrors["ERR_VID_H265DEC_INPUT_PARAM"];
constexpr u32 kMaxSubLayersMinus1 = 6;
constexpr s32 kMaxPocStep = 32767;

// No profile, tier or level is refused: the tools are, one by one.
void DecodePTL(H265DecBitstream& reader, u32 subLayersMinus1) {
    constexpr s32 kProfileBits = 88, kLevelBits = 8;
    reader.SkipBits(kProfileBits + kLevelBits);
    s64 bits = subLayersMinus1 > 0 ? 2 * (8 - subLayersMinus1) : 0;  // pads the pairs of flags to eight
    for (u32 i = 0; i < subLayersMinus1; ++i) {
        if (reader.Flag()) bits += kProfileBits;
        if (reader.Flag()) bits += kLevelBits;
    }
    reader.SkipBits(bits);
}

// Returns max_num_reorder_pics of the highest sub-layer.
u32 DecodeSubLayerOrdering(H265DecBitstream& reader, u32 subLayersMinus1) {
    u32 reorder = 0;
    for (u32 i = reader.Flag() ? 0 : subLayersMinus1; i <= subLayersMinus1; ++i) {
        reader.Ue();  // frames are taken as they are needed
        reorder = reader.Ue();
        reader.Ue();  // latency
    }
    return reorder;
}

void DecodePictureSize(H265DecBitstream& reader, H265DecSPS& sps) {
    sps.geometry.picWidth = reader.InRange(reader.Ue(), 8, kMaxSide);
    sps.geometry.picHeight = reader.InRange(reader.Ue(), 8, kMaxSide);
    sps.window = {0, 0, sps.geometry.picWidth, sps.geometry.picHeight};
    if (!reader.Flag()) return;  // conformance_window_flag
    const auto crop = [&](s32& start, s32& size) {
        start = 2 * reader.UeUpTo(size / 2 - 1);
        size -= start;
        size -= 2 * reader.UeUpTo(size / 2 - 1);
    };
    crop(sps.window.left, sps.window.width);
    crop(sps.window.top, sps.window.height);
}

void DecodeBlockSizes(H265DecBitstream& reader, H265DecSPS& sps) {
    sps.log2MinCbSize = 3 + reader.UeUpTo(3);
    const s32 log2CtbSize = sps.geometry.log2CtbSize = reader.InRange(sps.log2MinCbSize + reader.UeUpTo(3), 4, 6);
    sps.log2MinTbSize = 2 + reader.UeUpTo(sps.log2MinCbSize - 3);
    sps.log2MaxTbSize = sps.log2MinTbSize + reader.UeUpTo(std::min(log2CtbSize, 5) - sps.log2MinTbSize);
    // The stock encoder writes depths that its smallest CTBs cannot reach.
    sps.maxTrDepthInter = reader.UeUpTo(4);
    sps.maxTrDepthIntra = reader.UeUpTo(4);
    reader.Require((sps.geometry.picWidth | sps.geometry.picHeight) % (1 << sps.log2MinCbSize) == 0);
}

void DecodePcmParameters(H265DecBitstream& reader, H265DecSPS& sps) {
    sps.pcmBitDepthLuma = reader.InRange(reader.Bits(4) + 1, 1, 8);
    sps.pcmBitDepthChroma = reader.InRange(reader.Bits(4) + 1, 1, 8);
    sps.log2MinPcmCbSize = 3 + reader.UeUpTo(2);
    sps.log2MaxPcmCbSize = sps.log2MinPcmCbSize + reader.UeUpTo(5 - sps.log2MinPcmCbSize);
    sps.pcmLoopFilterDisabled = reader.Flag();
}

u32 DecodeReferenceSets(H265DecBitstream& reader, H265DecSPS& sps) {
    const u32 sets = reader.Ue();
    if (sets > kMaxShortTermSets) return kErrors["ERR_VID_H265DEC_SPS_NUM_SHORT_TERM_REF_PIC_SETS_EXCEED_1"];
    sps.numShortTermRps = static_cast<s32>(sets);
    for (s32 i = 0; i < sps.numShortTermRps; ++i)
        sps.shortTermRps[i] = DecodeShortTermRefPicSets(reader, i, sps);

    sps.longTermRefPicsPresent = reader.Flag();
    const u32 candidates = sps.longTermRefPicsPresent ? reader.Ue() : 0;
    if (candidates > kMaxLongTermCandidates)
        return kErrors["ERR_VID_H265DEC_SPS_NUM_LONGT_TERM_REF_PICS_SPS_EXCEED_32"];
    sps.numLongTermRefPicsSps = static_cast<s32>(candidates);
    for (u32 i = 0; i < candidates; ++i) {
        sps.ltRefPicPocLsbSps[i] = static_cast<u16>(reader.Bits(sps.log2MaxPocLsb));
        sps.usedByCurrPicLtSps[i] = reader.Flag();
    }
    return 0;
}

// From the block sizes to the last flag that matters; the VUI and extensions behind it are not looked at.
u32 DecodeCodingTools(H265DecBitstream& reader, H265DecSPS& sps) {
    DecodeBlockSizes(reader, sps);
    if (reader.Flag()) return kErrors["ERR_VID_H265DEC_SPS_SCALING_LIST_ENABLE_FLAG_UNEQUAL_0"];
    sps.ampEnabled = reader.Flag();
    sps.saoEnabled = reader.Flag();
    sps.pcmEnabled = reader.Flag();
    if (sps.pcmEnabled) DecodePcmParameters(reader, sps);
    if (const u32 error = DecodeReferenceSets(reader, sps)) return error;
    sps.temporalMvpEnabled = reader.Flag();
    sps.strongIntraSmoothing = reader.Flag();
    return reader.Bad() ? kOutOfRange : 0;
}

// The pictures of another set and that set's own picture, all moved by one step.
H265DecShortTermRps PredictShortTermSet(H265DecBitstream& reader, const H265DecShortTermRps& from) {
    struct Entry {
        s32 deltaPoc;
        bool used;
    } entries[kMaxReferences + 1];
    const s32 sign = reader.Flag() ? -1 : 1;
    const s32 step = sign * (reader.UeUpTo(kMaxPocStep) + 1);
    s32 count = 0;
    for (s32 i = 0; i <= from.numDeltaPocs; ++i) {
        const Entry entry = {step + (i < from.numDeltaPocs ? from.deltaPoc[i] : 0), reader.Flag() != 0};
        if ((entry.used || reader.Flag()) && entry.deltaPoc != 0) entries[count++] = entry;
    }
    // Into the order of H265DecShortTermRps
    std::sort(entries, entries + count, [](const Entry& a, const Entry& b) {
        return std::pair(a.deltaPoc > 0, std::abs(a.deltaPoc)) < std::pair(b.deltaPoc > 0, std::abs(b.deltaPoc));
    });
    H265DecShortTermRps rps = {};
    rps.numDeltaPocs = reader.InRange(count, 0, kMaxReferences);
    for (s32 i = 0; i < rps.numDeltaPocs; ++i) {
        rps.deltaPoc[i] = entries[i].deltaPoc;
        rps.used[i] = entries[i].used;
        rps.numNegative += entries[i].deltaPoc < 0;
    }
    return rps;
}

void DecodeTiles(H265DecBitstream& reader, H265DecPPS& pps) {
    pps.tileColumns.count = pps.tileRows.count = 1;
    pps.uniformSpacing = pps.loopFilterAcrossTiles = true;
    if (!pps.tilesEnabled) return;
    pps.tileColumns.count += reader.UeUpTo(kMaxTilesAcross - 1);
    pps.tileRows.count += reader.UeUpTo(kMaxTilesAcross - 1);
    pps.uniformSpacing = reader.Flag();
    for (H265DecTileSizes* sizes : {&pps.tileColumns, &pps.tileRows})
        for (s32 i = 0; !pps.uniformSpacing && i < sizes->count - 1; ++i)
            sizes->ctbs[i] = static_cast<u16>(1 + reader.UeUpTo(kMaxSide / 16));
    pps.loopFilterAcrossTiles = reader.Flag();
}

u32 DecodeQuantisation(H265DecBitstream& reader, H265DecPPS& pps) {
    const s32 initQpMinus26 = reader.Se();
    if (initQpMinus26 < -26 || initQpMinus26 > 25) return kErrors["ERR_VID_H265DEC_PIC_INIT_QP_MINUS26_EXCEED_RANGE"];
    pps.initQp = 26 + initQpMinus26;
    pps.constrainedIntraPred = reader.Flag();
    pps.transformSkipEnabled = reader.Flag();
    pps.cuQpDeltaEnabled = reader.Flag();
    if (pps.cuQpDeltaEnabled) pps.diffCuQpDeltaDepth = reader.UeUpTo(3);
    for (s32& offset : pps.chromaQpOffset)
        offset = reader.SeIn(-12, 12);
    pps.sliceChromaQpOffsetsPresent = reader.Flag();
    return 0;
}

void DecodeLoopFilters(H265DecBitstream& reader, H265DecPPS& pps) {
    pps.loopFilterAcrossSlices = reader.Flag();
    if (!reader.Flag()) return;  // deblocking_filter_control_present_flag
    pps.deblockingOverrideEnabled = reader.Flag();
    pps.deblocking.disabled = reader.Flag();
    if (pps.deblocking.disabled) return;
    pps.deblocking.betaOffsetDiv2 = static_cast<s8>(reader.SeIn(-6, 6));
    pps.deblocking.tcOffsetDiv2 = static_cast<s8>(reader.SeIn(-6, 6));
}

u32 DecodePictureTools(H265DecBitstream& reader, H265DecPPS& pps) {
    if (const u32 error = DecodeQuantisation(reader, pps)) return error;
    pps.weightedPred = reader.Flag();
    pps.weightedBipred = reader.Flag();
    if (reader.Flag())
        return kErrors["ERR_VID_H265DEC_PPS_SLICE_CHROMA_QP_OFFSET_TO_TRANSQUANT_BYPASS_ENABLE_FLAG_UNEQUAL_0"];
    pps.tilesEnabled = reader.Flag();
    pps.entropyCodingSync = reader.Flag();
    DecodeTiles(reader, pps);
    DecodeLoopFilters(reader, pps);
    if (reader.Flag()) return kErrors["ERR_VID_H265DEC_PPS_SCALING_LIST_DATA_PRESENT_FLAG_UNEQUAL_0"];
    pps.listsModificationPresent = reader.Flag();
    pps.log2ParallelMergeLevel = 2 + reader.UeUpTo(4);
    pps.sliceHeaderExtensionPresent = reader.Flag();
    if (reader.Flag()) return kErrors["ERR_VID_H265DEC_PPS_EXTENSION_FLAG_UNEQUAL_0"];
    return reader.Bad() ? kOutOfRange : 0;
}

}  // namespace

H265DecShortTermRps DecodeShortTermRefPicSets(H265DecBitstream& reader, s32 index, const H265DecSPS& sps) {
    if (index > 0 && reader.Flag()) {  // inter_ref_pic_set_prediction_flag
        const s32 back = index == sps.numShortTermRps ? reader.UeUpTo(index - 1) : 0;
        return PredictShortTermSet(reader, sps.shortTermRps[index - 1 - back]);
    }
    H265DecShortTermRps rps = {};
    rps.numNegative = reader.UeUpTo(kMaxReferences);
    rps.numDeltaPocs = rps.numNegative + reader.UeUpTo(kMaxReferences - rps.numNegative);
    for (s32 i = 0, distance = 0; i < rps.numDeltaPocs; ++i) {
        if (i == rps.numNegative) distance = 0;
        distance += reader.UeUpTo(kMaxPocStep) + 1;
        rps.deltaPoc[i] = i < rps.numNegative ? -distance : distance;
        rps.used[i] = reader.Flag();
    }
    return rps;
}

u32 DecodeVPS(H265DecBitstream& reader, H265DecParamSets& sets) {
    H265DecVPS vps = {};
    vps.vpsId = static_cast<u8>(reader.Bits(4));
    if (!reader.Overrun()) sets.atVps[vps.vpsId].valid = false;
    reader.SkipBits(8);  // layers
    const u32 subLayersMinus1 = reader.Bits(3);
    if (subLayersMinus1 > kMaxSubLayersMinus1) return kErrors["ERR_VID_H265DEC_VPS_MAX_SUB_LAYERS_MINUS1_UNEQUAL_6"];
    vps.temporalIdNesting = reader.Flag();
    if (!vps.temporalIdNesting && subLayersMinus1 == 0) return kErrors["ERR_VID_H265DEC_VPS_TEMPORAL_ID_NESTING_FLAG"];
    reader.SkipBits(16);  // reserved
    DecodePTL(reader, subLayersMinus1);
    DecodeSubLayerOrdering(reader, subLayersMinus1);
    reader.SkipBits(6);  // vps_max_layer_id
    if (reader.Ue() != 0) return kErrors["ERR_VID_H265DEC_VPS_NUM_LAYER_SET_MINUS1_UNEQUAL_0"];
    vps.valid = true;
    sets.atVps[vps.vpsId] = vps;
    return 0;
}

u32 DecodeSPS(H265DecBitstream& reader, H265DecParamSets& sets) {
    H265DecSPS sps = {};
    sps.vpsId = static_cast<u8>(reader.Bits(4));
    const u32 subLayersMinus1 = reader.Bits(3);
    if (subLayersMinus1 > kMaxSubLayersMinus1) return kErrors["ERR_VID_H265DEC_SPS_MAX_SUB_LAYERS_MINUS1_EXCEED_6"];
    sps.temporalIdNesting = reader.Flag();
    DecodePTL(reader, subLayersMinus1);
    const u32 id = reader.Ue();
    if (id >= std::size(sets.atSps)) return kErrors["ERR_VID_H265DEC_SPS_SEQ_PARAM_SET_ID_EXCEED_15"];
    sps.spsId = static_cast<u8>(id);
    if (!reader.Overrun()) sets.atSps[id].valid = false;
    if (!sps.temporalIdNesting && subLayersMinus1 == 0) return kErrors["ERR_VID_H265DEC_SPS_TEMPORAL_ID_NESTING_FLAG"];
    if (reader.Ue() != 1) return kErrors["ERR_VID_H265DEC_SPS_CHROMA_FORMAT_IDC_UNEQUAL_CHROMA_420"];
    DecodePictureSize(reader, sps);
    if (reader.Ue() != 0 || reader.Ue() != 0) return kErrors["ERR_VID_H265DEC_SPS_BIT_DEPTH_UNEQUAL_8"];
    const u32 pocBitsMinus4 = reader.Ue();
    if (pocBitsMinus4 > 12) return kErrors["ERR_VID_H265DEC_SPS_LOG2_MAX_PIC_ORDER_CNT_LSB_MINUS4_EXCEED_12"];
    sps.log2MaxPocLsb = static_cast<s32>(4 + pocBitsMinus4);
    sps.maxNumReorderPics = reader.InRange(DecodeSubLayerOrdering(reader, subLayersMinus1), 0, kMaxReferences - 1);
    if (const u32 error = DecodeCodingTools(reader, sps)) return error;

    const H265DecVPS& vps = sets.atVps[sps.vpsId];
    if (vps.temporalIdNesting && !sps.temporalIdNesting) return kErrors["ERR_VID_H265DEC_SPS_TEMPORAL_ID_NESTING_FLAG"];
    if (!vps.valid) return kErrors["ERR_VID_H265DEC_SLICE_VPS_INVALID"];
    sps.valid = true;
    sets.atSps[id] = sps;
    return 0;
}

u32 DecodePPS(H265DecBitstream& reader, H265DecParamSets& sets) {
    H265DecPPS pps = {};
    const u32 id = reader.Ue();
    if (id >= std::size(sets.atPps)) return kErrors["ERR_VID_H265DEC_PPS_PARAM_SET_ID_EXCEED_63"];
    if (!reader.Overrun()) sets.atPps[id].valid = false;
    const u32 spsId = reader.Ue();
    if (spsId >= std::size(sets.atSps)) return kErrors["ERR_VID_H265DEC_PPS_SEQ_PARAM_SET_ID_EXCEED_15"];
    pps.ppsId = static_cast<u8>(id);
    pps.spsId = static_cast<u8>(spsId);
    pps.dependentSliceSegmentsEnabled = reader.Flag();
    if (reader.Flag()) return kErrors["ERR_VID_H265DEC_PPS_OUTPUT_FLAG_PRESENT_FLAG_UNEQUAL_0"];
    if (reader.Bits(3)) return kErrors["ERR_VID_H265DEC_PPS_NUM_EXTRA_SLICE_HEADER_BITS_UNEQUAL_0"];
    pps.signDataHiding = reader.Flag();
    pps.cabacInitPresent = reader.Flag();
    const u32 list0Minus1 = reader.Ue(), list1Minus1 = reader.Ue();
    if (list0Minus1 > 14) return kErrors["ERR_VID_H265DEC_NUM_REF_IDX_L0_DEFAULT_ACTIVE_MINUS1_EXCEED_14"];
    if (list1Minus1 > 14) return kErrors["ERR_VID_H265DEC_NUM_REF_IDX_L1_DEFAULT_ACTIVE_MINUS1_EXCEED_14"];
    pps.numRefIdxDefault[0] = static_cast<s32>(list0Minus1 + 1);
    pps.numRefIdxDefault[1] = static_cast<s32>(list1Minus1 + 1);
    if (const u32 error = DecodePictureTools(reader, pps)) return error;
    if (!sets.atSps[spsId].valid) return kErrors["ERR_VID_H265DEC_SLICE_SPS_INVALID"];
    pps.valid = true;
    sets.atPps[id] = pps;
    return 0;
}

bool H265DecPpsFitsSps(const H265DecPPS& pps, const H265DecSPS& sps) {
    const auto fits = [](const H265DecTileSizes& tiles, s32 ctbs) {
        s32 sum = 0;
        for (s32 i = 0; i < tiles.count - 1; ++i)
            sum += tiles.ctbs[i];
        return tiles.count <= ctbs && sum < ctbs;
    };
    const H265DecGeometry& geometry = sps.geometry;
    return fits(pps.tileColumns, geometry.CtbColumns()) && fits(pps.tileRows, geometry.CtbRows()) &&
           geometry.log2CtbSize - pps.diffCuQpDeltaDepth >= 3 && pps.log2ParallelMergeLevel <= geometry.log2CtbSize;
}

}  // namespace orv::h265dec
