/*
 * Reads an H.264 slice header bit by bit into the slice state, the slice parameters and the weight
 * tables. The reading is staged: the start needs no parameter set, the picture fields need the SPS
 * and PPS, and the full decode runs both stages and then the rest. The first two stages also serve
 * alone, to tell whether a slice belongs to a given picture. All steps share one reader whose
 * position is the only link between them, so each must consume exactly its own syntax elements, in
 * stream order. Errors come back as codes, with zero for success.
 */
#include "h264dec/include/slice_header.h"

#include <iterator>

#include "h264dec/include/errors.h"

namespace orv::h264dec {
namespace {

// Compared with the coded count minus one: 30 passes and gives 31 entries, 31 is refused.
constexpr u32 kMaxActiveRefs = 31;
// An index must stay below this, while a "maximum index plus 1" may equal it.
constexpr u32 kMaxLongTermFrames = 16;

// The refusal concerns frame pictures only: a field picture passes even if the SPS allows
// macroblock-adaptive coding. The structure is set in either case, so a caller may go on reading
// after the error.
u32 ReadPicStructure(H264DecBitReader& reader, const H264DecSPS& sps, H264DecSliceState& slice) {
    slice.l32PicStructure = kFrame;
    if (sps.u8FrameMbsOnlyFlag) return 0;
    if (reader.Flag())
        slice.l32PicStructure = reader.Flag() ? kBottomField : kTopField;
    else if (sps.u8MbAdaptiveFrameFieldFlag)
        return kErrors["VID_H264DEC_MBAFF_NOT_SUPPORT"];
    return 0;
}

// Fields that the stream does not carry become zero, because H264DecIsSamePicture compares all of
// them whatever the order count type. Type 2 reads nothing here. The bottom deltas exist only for
// frames, as a field has a single order count.
void ReadPicOrderCnt(H264DecBitReader& reader, const H264DecSPS& sps, const H264DecPPS& pps, H264DecSliceState& slice) {
    const bool both = pps.u8BottomFieldPicOrderInFramePresentFlag && slice.l32PicStructure == kFrame;
    slice.l32PicOrderCntLsb = slice.l32DeltaPicOrderCntBottom = 0;
    slice.al32DeltaPicOrderCnt[0] = slice.al32DeltaPicOrderCnt[1] = 0;
    if (sps.u8PicOrderCntType == 0) {
        slice.l32PicOrderCntLsb = static_cast<s32>(reader.Bits(sps.u8Log2MaxPicOrderCntLsb));
        if (both) slice.l32DeltaPicOrderCntBottom = reader.Se();
    } else if (sps.u8PicOrderCntType == 1 && !sps.u8DeltaPicOrderAlwaysZeroFlag) {
        slice.al32DeltaPicOrderCnt[0] = reader.Se();
        if (both) slice.al32DeltaPicOrderCnt[1] = reader.Se();
    }
}

// The PPS defaults hold unless the slice overrides them. An override in a P slice changes list 0
// alone, so the list 1 count keeps its default there and means nothing without a look at the slice
// type.
u32 ReadActiveRefs(H264DecBitReader& reader, const H264DecPPS& pps, H264DecSliceParams& params) {
    params.u8NumRefIdxL0Active = pps.u8NumRefIdxL0DefaultActive;
    params.u8NumRefIdxL1Active = pps.u8NumRefIdxL1DefaultActive;
    if (params.u8SliceType == kSliceI || !reader.Flag()) return 0;
    const u32 minus1 = reader.Ue();
    if (minus1 >= kMaxActiveRefs) return kErrors["ERR_VID_H264DEC_SLICE_NUM_REF_IDX_L0ACTIVE"];
    params.u8NumRefIdxL0Active = static_cast<u8>(minus1 + 1);
    if (params.u8SliceType != kSliceB) return 0;
    const u32 minus1L1 = reader.Ue();
    if (minus1L1 >= kMaxActiveRefs) return kErrors["ERR_VID_H264DEC_SLICE_NUM_REF_IDX_L1ACTIVE"];
    params.u8NumRefIdxL1Active = static_cast<u8>(minus1L1 + 1);
    return 0;
}

// Returns false when the list does not end in time. An unknown operation ends list 0 and is passed over in list 1.
bool ReadListOps(H264DecBitReader& reader, s32 list, H264DecSliceState& slice) {
    if (!reader.Flag()) return true;
    H264DecListOp* op = slice.atListOps[list];
    for (s32 i = 0; i < kMaxListOps; ++i) {
        const u32 idc = reader.Ue();
        if (idc < 3) {
            *op++ = {idc, reader.Ue()};
        } else if (idc == 3 || list == 0) {
            // The end mark takes the place of the next operation. At most one entry is stored per
            // turn of the loop, so op is still inside the array here.
            op->u32ModificationOfPicNumsIdc = 3;
            return true;
        }
    }
    return false;
}

u32 H264DecRefPicListModification(H264DecBitReader& reader, H264DecSliceState& slice) {
    slice.atListOps[0][0].u32ModificationOfPicNumsIdc = slice.atListOps[1][0].u32ModificationOfPicNumsIdc = 3;
    if (slice.tParams.u8SliceType == kSliceI) return 0;
    if (!ReadListOps(reader, 0, slice)) return kErrors["ERR_VID_H264DEC_SLICE_REF_PIC_LIST_REORDERING_FLAG_L0"];
    if (slice.tParams.u8SliceType == kSliceB && !ReadListOps(reader, 1, slice))
        return kErrors["ERR_VID_H264DEC_SLICE_REF_PIC_LIST_REORDERING_FLAG_L1"];
    return 0;
}

u32 H264DecDecodePredWeightTable(H264DecBitReader& reader, const H264DecSliceParams& params, H264DecWeights& weights) {
    const u32 luma = reader.Ue();
    if (luma > 7) return kErrors["ERR_VID_H264DEC_SLICE_PRED_WEIGHT_LUMA_LOG2_DENOM"];
    const u32 chroma = reader.Ue();
    if (chroma > 7) return kErrors["ERR_VID_H264DEC_SLICE_PRED_WEIGHT_CHROMA_LOG2_DENOM"];
    weights.u8LumaLog2WD = static_cast<u8>(luma);
    weights.u8ChromaLog2WD = static_cast<u8>(chroma);
    // A P slice has no list 1 weights in the stream, though its list 1 count may be nonzero from
    // the PPS.
    const s32 counts[2] = {params.u8NumRefIdxL0Active, params.u8SliceType == kSliceB ? params.u8NumRefIdxL1Active : 0};
    for (s32 list = 0; list < 2; ++list) {
        for (s32 i = 0; i < counts[list]; ++i) {
            s16(&weight)[3] = weights.Weights(list)[i];
            s16(&offset)[3] = weights.Offsets(list)[i];
            // The default weight is 1.0 at the chosen precision: with a denominator of 5 it is 32,
            // which the later shift by 5 cancels. Entries without a flag thus predict unchanged.
            weight[0] = static_cast<s16>(1 << luma);
            weight[1] = weight[2] = static_cast<s16>(1 << chroma);
            offset[0] = offset[1] = offset[2] = 0;
            const auto read = [&](s32 plane) {
                weight[plane] = static_cast<s16>(reader.Se());
                offset[plane] = static_cast<s16>(reader.Se());
            };
            if (reader.Flag()) read(0);
            // One flag covers both chroma planes, each with its own weight and offset.
            if (reader.Flag()) {
                read(1);
                read(2);
            }
        }
    }
    return 0;
}

u32 ReadWeights(H264DecBitReader& reader, const H264DecPPS& pps, const H264DecSliceParams& params,
                H264DecWeights& weights) {
    const u8 idc = params.u8SliceType == kSliceB ? pps.u8WeightedBipredIdc : 0;
    const bool isExplicit = idc == 1 || (params.u8SliceType == kSliceP && pps.u8WeightedPredFlag);
    weights.u8WeightedPred = isExplicit;
    weights.u8WeightedBiPred = idc != 0;
    return isExplicit ? H264DecDecodePredWeightTable(reader, params, weights) : 0;
}

// Pictures that are not references carry no marking syntax, so nothing may be read for them. The
// cleared flags and the leading operation 0 then say that there is nothing to do.
u32 ReadRefPicMarking(H264DecBitReader& reader, H264DecSliceState& slice) {
    slice.u8LongTermReferenceFlag = slice.u8AdaptiveRefPicMarkingModeFlag = 0;
    slice.atMarkingOps[0].u32Operation = 0;
    if (slice.u8NalRefIdc == 0) return 0;
    if (slice.u8IdrFlag) {
        // Read only to move the reader on to the next flag.
        reader.Flag();  // no_output_of_prior_pics_flag
        slice.u8LongTermReferenceFlag = static_cast<u8>(reader.Flag());
        return 0;
    }
    slice.u8AdaptiveRefPicMarkingModeFlag = static_cast<u8>(reader.Flag());
    if (!slice.u8AdaptiveRefPicMarkingModeFlag) return 0;
    for (H264DecMarkingOp& op : slice.atMarkingOps) {
        // Clears what an earlier slice left, so that the range check below sees zero in fields
        // this operation does not read.
        op = {};
        op.u32Operation = reader.Ue();
        switch (op.u32Operation) {
            case 0:
                return 0;
            case 1:
                op.u32DifferenceOfPicNumsMinus1 = reader.Ue();
                break;
            case 2:
                op.u32LongTermPicNum = reader.Ue();
                break;
            case 3:
                op.u32DifferenceOfPicNumsMinus1 = reader.Ue();
                op.u32LongTermFrameIdx = reader.Ue();
                break;
            case 4:
                op.u32MaxLongTermFrameIdxPlus1 = reader.Ue();
                break;
            case 5:
                break;
            case 6:
                op.u32LongTermFrameIdx = reader.Ue();
                break;
            default:
                return kErrors["ERR_VID_H264DEC_SLICE_REF_PIC_MARKING"];
        }
        if (op.u32LongTermFrameIdx >= kMaxLongTermFrames || op.u32MaxLongTermFrameIdxPlus1 > kMaxLongTermFrames)
            return kErrors["ERR_VID_H264DEC_SLICE_REF_PIC_MARKING"];
    }
    // The array is full and no operation 0 has ended the list.
    return kErrors["ERR_VID_H264DEC_SLICE_REF_PIC_MARKING"];
}

// Offsets are coded halved: -6 to 6 becomes -12 to 12. With idc 1 the filter is off and no offsets
// follow in the stream.
u32 ReadDeblocking(H264DecBitReader& reader, const H264DecPPS& pps, H264DecSliceParams& params) {
    params.u8DisableDeblock = 0;
    params.s8FilterOffsetA = params.s8FilterOffsetB = 0;
    if (!pps.u8DeblockingFilterControlPresentFlag) return 0;
    const u32 idc = reader.Ue();
    if (idc > 2) return kErrors["ERR_VID_H264DEC_DISABLE_DEBLOCKING_FILTER_IDC"];
    params.u8DisableDeblock = static_cast<u8>(idc);
    if (idc == 1) return 0;
    // The declarators are evaluated from left to right, so offset A is read before B.
    const s32 a = reader.Se(), b = reader.Se();
    if (a < -6 || a > 6 || b < -6 || b > 6) return kErrors["ERR_VID_H264DEC_SLICE_ALPHA_C0_OFFSET_DIV2"];
    params.s8FilterOffsetA = static_cast<s8>(2 * a);
    params.s8FilterOffsetB = static_cast<s8>(2 * b);
    return 0;
}

u32 ReadQuantiser(H264DecBitReader& reader, const H264DecPPS& pps, H264DecSliceParams& params) {
    params.u8CabacInitIdc = 0;
    if (pps.u8EntropyCodingModeFlag && params.u8SliceType != kSliceI) {
        const u32 idc = reader.Ue();
        if (idc > 2) return kErrors["ERR_VID_H264DEC_SLICE_QP"];
        params.u8CabacInitIdc = static_cast<u8>(idc);
    }
    // The sum has 64 bits so that an extreme delta cannot overflow before the range check. An
    // initial 26 with a delta of -30 gives -4 and is refused.
    const s64 qp = s64{pps.u8PicInitQp} + reader.Se();
    if (qp < 0 || qp > 51) return kErrors["ERR_VID_H264DEC_SLICE_QP"];
    params.u8SliceQp = static_cast<u8>(qp);
    return 0;
}

}  // namespace

// The reader must stand on the NAL header byte. For 0x65 the reference idc is 3 and the unit type
// 5, so the slice is IDR. The numbers are returned unchecked, and the PPS id tells the caller
// which sets the next stage needs.
H264DecSliceStart H264DecReadSliceStart(H264DecBitReader& reader, H264DecSliceState& slice) {
    const u32 header = reader.Bits(8);
    slice.u8NalRefIdc = header >> 5 & 3;
    slice.u8IdrFlag = (header & 31) == 5;
    H264DecSliceStart start;
    start.u32FirstMb = reader.Ue();
    start.u32SliceType = reader.Ue();
    start.u32PicParameterSetId = reader.Ue();
    return start;
}

// Needs u8IdrFlag from H264DecReadSliceStart. An error from the picture structure is held back
// until all fields are read, since BelongsToPicture ignores it and compares the fields.
u32 H264DecReadPictureFields(H264DecBitReader& reader, const H264DecSPS& sps, const H264DecPPS& pps,
                             H264DecSliceState& slice) {
    slice.u8PicParameterSetId = pps.u8PicParameterSetId;
    slice.l32FrameNum = static_cast<s32>(reader.Bits(sps.u8Log2MaxFrameNum));
    const u32 error = ReadPicStructure(reader, sps, slice);
    slice.u32IdrPicId = slice.u8IdrFlag ? reader.Ue() : 0;
    ReadPicOrderCnt(reader, sps, pps, slice);
    return error;
}

// Both states must have passed through the two reading stages. Reference idcs count only as zero
// or not: 2 and 3 may share a picture, 0 and 1 may not.
bool H264DecIsSamePicture(const H264DecSliceState& a, const H264DecSliceState& b) {
    return a.u8PicParameterSetId == b.u8PicParameterSetId && a.l32FrameNum == b.l32FrameNum &&
           a.l32PicStructure == b.l32PicStructure && (a.u8NalRefIdc == 0) == (b.u8NalRefIdc == 0) &&
           a.u8IdrFlag == b.u8IdrFlag && a.u32IdrPicId == b.u32IdrPicId && a.l32PicOrderCntLsb == b.l32PicOrderCntLsb &&
           a.l32DeltaPicOrderCntBottom == b.l32DeltaPicOrderCntBottom &&
           a.al32DeltaPicOrderCnt[0] == b.al32DeltaPicOrderCnt[0] &&
           a.al32DeltaPicOrderCnt[1] == b.al32DeltaPicOrderCnt[1];
}

// On success the reader stands at the slice data, where H264DecDecodeSliceData goes on. On an
// error the slice state is left partly overwritten.
u32 H264DecDecodeSliceHeader(H264DecBitReader& reader, const H264DecSPS& sps, const H264DecPPS& pps,
                             H264DecSliceState& slice, H264DecWeights& weights) {
    H264DecSliceParams& params = slice.tParams;
    const H264DecSliceStart start = H264DecReadSliceStart(reader, slice);
    if (start.u32FirstMb > 0x7FFFFFFF) return kErrors["ERR_VID_H264DEC_SLICE_PPSID"];
    // Types 5 to 9 repeat 0 to 4, so 6 is B like 1. Refusing remainder 4 also keeps the index into
    // kTypes within its four entries.
    if (start.u32SliceType > 9 || start.u32SliceType % 5 == 4) return kErrors["VID_H264DEC_SLICE_TYPE_NOT_SUPPORT"];
    // The caller has already chosen the PPS; the fields that follow cannot be parsed with a
    // different one.
    if (start.u32PicParameterSetId != pps.u8PicParameterSetId) return kErrors["ERR_VID_H264DEC_SLICE_PPSID"];
    constexpr u8 kTypes[4] = {kSliceP, kSliceB, kSliceI, kSliceI};  // an SP slice is read as I
    params.l32FirstMbInSlice = static_cast<s32>(start.u32FirstMb);
    params.u8SliceType = kTypes[start.u32SliceType % 5];
    if (const u32 error = H264DecReadPictureFields(reader, sps, pps, slice)) return error;
    if (pps.u8RedundantPicCntPresentFlag) reader.Ue();
    params.u8DirectSpatialMvPredFlag = params.u8SliceType == kSliceB ? static_cast<u8>(reader.Flag()) : 0;
    if (const u32 error = ReadActiveRefs(reader, pps, params)) return error;
    if (const u32 error = H264DecRefPicListModification(reader, slice)) return error;
    if (const u32 error = ReadWeights(reader, pps, params, weights)) return error;
    if (const u32 error = ReadRefPicMarking(reader, slice)) return error;
    if (const u32 error = ReadQuantiser(reader, pps, params)) return error;
    if (const u32 error = ReadDeblocking(reader, pps, params)) return error;
    // One check serves for all reads above, whose loops are bounded even when the data has run
    // out.
    if (reader.Overrun()) return kErrors["ERR_VID_H264DEC_INPUTBS_LEN_OUT_RANGE"];

    // The macroblock stage gets these through the slice parameters, which H264DecDecodeSlice
    // copies into its context only after the header has succeeded.
    params.s8ChromaQpOffset = pps.s8ChromaQpIndexOffset;
    params.s8SecondChromaQpOffset = pps.s8SecondChromaQpIndexOffset;
    params.u8EntropyCodingMode = pps.u8EntropyCodingModeFlag;
    params.u8ConstrainedIntraPredFlag = pps.u8ConstrainedIntraPredFlag;
    params.u8Transform8x8ModeFlag = pps.u8Transform8x8ModeFlag;
    params.u8Direct8x8InferenceFlag = sps.u8Direct8x8InferenceFlag;
    return 0;
}

}  // namespace orv::h264dec
