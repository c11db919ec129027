/*
 * Parses the head of a slice segment into a slice header and finds the byte at which the
 * arithmetic-coded data begins. A caller can peek at the PPS id first, to choose the parameter
 * sets that the full parse needs. Fields are read strictly in stream order, since many are there
 * only if the parameter sets or earlier fields say so. A dependent segment keeps most of the
 * header passed in, so one header has to serve successive segments. Refusals come back as error
 * codes, and 0 means success.
 */
#include "h265dec/include/slice_header.h"

#include "h265dec/include/errors.h"

namespace orv::h265dec {
namespace {

// The peek and the full parse share this, so both take the same bits. Only random access units
// have the second flag; if it is set, the unit is refused and ppsId stays unwritten.
u32 DecodeStart(H265DecBitstream& reader, const H265DecNalUnit& unit, bool& firstSegment, u32& ppsId) {
    firstSegment = reader.Flag();
    if (unit.IsRandomAccess() && reader.Flag())
        return kErrors["ERR_VID_H265DEC_SLICE_NO_OUTPUT_OF_PRIOR_PICS_FLAG_UNEQUAL_0"];
    ppsId = reader.Ue();
    return 0;
}

void DecodeLongTermEntries(H265DecBitstream& reader, const H265DecSPS& sps, H265DecSliceHeader& header) {
    // Long-term entries get only the places that the short-term set has left. With 3 short-term
    // pictures and 2 entries from the SPS, at most kMaxReferences - 5 more can be sent explicitly.
    const s32 room = kMaxReferences - header.rps.numDeltaPocs;
    const s32 fromSps = sps.numLongTermRefPicsSps > 0 ? reader.UeUpTo(room) : 0;
    header.numLongTerm = fromSps + reader.UeUpTo(room - fromSps);
    for (s32 i = 0; i < header.numLongTerm; ++i) {
        H265DecLongTermEntry& entry = header.longTerm[i];
        if (i < fromSps) {
            const s32 index = reader.Index(sps.numLongTermRefPicsSps);
            entry.pocLsb = sps.ltRefPicPocLsbSps[index];
            entry.used = sps.usedByCurrPicLtSps[index];
        } else {
            entry.pocLsb = static_cast<s32>(reader.Bits(sps.log2MaxPocLsb));
            entry.used = reader.Flag();
        }
        entry.msbPresent = reader.Flag();
        entry.msbCycle = entry.msbPresent ? reader.Ue() : 0;
        // Cycles are sent as differences within each group, so the sum starts anew at entry 0 and
        // at the first explicit entry. With fromSps = 2, the sent values 1, 2, 1, 3 become 1, 3,
        // 1, 4. An entry without the flag adds 0 and passes the sum on.
        if (i != 0 && i != fromSps) entry.msbCycle += header.longTerm[i - 1].msbCycle;
    }
}

u32 DecodeReferencePictureSet(H265DecBitstream& reader, const H265DecSPS& sps, H265DecSliceHeader& header) {
    header.slicePocLsb = static_cast<s32>(reader.Bits(sps.log2MaxPocLsb));
    const bool fromSps = reader.Flag();
    if (!fromSps)
        header.rps = DecodeShortTermRefPicSets(reader, sps.numShortTermRps, sps);
    else if (sps.numShortTermRps == 0)
        return kErrors["ERR_VID_H265DEC_SLICE_SHORT_TERM_REF_PIC_SET_SPS_FLAG"];
    else
        header.rps = sps.shortTermRps[reader.Index(sps.numShortTermRps)];
    if (sps.longTermRefPicsPresent) DecodeLongTermEntries(reader, sps, header);
    header.sliceTemporalMvp = sps.temporalMvpEnabled && reader.Flag();
    return 0;
}

void DecodeRefPicListsModification(H265DecBitstream& reader, H265DecSliceHeader& header) {
    // Counts only pictures that the current one may use. With 2 of 3 short-term and 1 long-term
    // picture in use it is 3, and each list entry is then an index from 0 to 2. With fewer than
    // two there is nothing to reorder, and the stream has no flags here.
    s32 numPicTotalCurr = 0;
    for (s32 i = 0; i < header.rps.numDeltaPocs; ++i)
        numPicTotalCurr += header.rps.used[i];
    for (s32 i = 0; i < header.numLongTerm; ++i)
        numPicTotalCurr += header.longTerm[i].used;
    if (numPicTotalCurr <= 1) return;
    H265DecRefPicListModification& modification = header.listModification;
    // A P slice leaves the second count at 0, which ends the loop before a flag that was not sent
    // is read.
    for (s32 list = 0; list < 2 && header.numRefIdxActive[list] > 0; ++list) {
        modification.modified[list] = reader.Flag();
        for (s32 i = 0; modification.modified[list] && i < header.numRefIdxActive[list]; ++i)
            modification.listEntry[list][i] = static_cast<u8>(reader.Index(numPicTotalCurr));
    }
}

// Every entry starts out as one that changes nothing.
void H265DecInitWpScaling(H265DecSliceHeader& header) {
    // Both denominators must be known by now. Denominators of 6 and 5 give weights of 64 for luma
    // and 32 for chroma, which the later shift turns back into a factor of one.
    for (auto& list : header.weights)
        for (auto& planes : list)
            for (s32 plane = 0; plane < 3; ++plane)
                planes[plane] = {static_cast<s16>(1 << header.log2WeightDenominator[plane > 0]), 0};
}

H265DecWpEntry DecodeWeight(H265DecBitstream& reader, bool chroma, s32 log2Denominator) {
    // With a denominator of 6 and a sent difference of 16 the weight is 80. Grey, 128, would
    // become 128 * 80 >> 6 = 160, so a chroma offset difference of 0 yields -32, which brings it
    // back to 128.
    const s32 weight = (1 << log2Denominator) + reader.SeIn(-128, 127);
    // A chroma offset is sent as its difference from the one that leaves grey unchanged under this weight.
    const s32 offset = chroma ? Clip3(-128, 127, reader.SeIn(-512, 511) - ((128 * weight) >> log2Denominator) + 128)
                              : reader.SeIn(-128, 127);
    return {static_cast<s16>(weight), static_cast<s16>(offset)};
}

void H265DecDecodePredWeightTable(H265DecBitstream& reader, H265DecSliceHeader& header) {
    header.log2WeightDenominator[0] = reader.UeUpTo(7);
    header.log2WeightDenominator[1] = reader.InRange(s64{header.log2WeightDenominator[0]} + reader.Se(), 0, 7);
    H265DecInitWpScaling(header);
    for (s32 list = 0; list < 2; ++list) {
        const s32 count = header.numRefIdxActive[list];
        // For each list, all luma flags come first, then all chroma flags, and only then the
        // weights. The flags must therefore be kept until then. One chroma flag covers both chroma
        // planes.
        bool present[2][kMaxReferences];
        for (bool* flags : present)
            for (s32 i = 0; i < count; ++i)
                flags[i] = reader.Flag();
        for (s32 i = 0; i < count; ++i)
            for (s32 plane = 0; plane < 3; ++plane) {
                const bool chroma = plane > 0;
                if (present[chroma][i])
                    header.weights[list][i][plane] = DecodeWeight(reader, chroma, header.log2WeightDenominator[chroma]);
            }
    }
}

u32 DecodeInterParameters(H265DecBitstream& reader, const H265DecPPS& pps, H265DecSliceHeader& header) {
    const bool twoLists = header.sliceType == kSliceB, overridden = reader.Flag();
    for (s32 list = 0; list <= twoLists; ++list) {
        // The count is sent less one. Widening before the addition keeps the largest 32-bit value
        // from wrapping to 0 and passing the check, which the defaults of the PPS go through as
        // well.
        const s64 count = overridden ? s64{reader.Ue()} + 1 : pps.numRefIdxDefault[list];
        if (count >= kMaxReferences) return kErrors["ERR_VID_H265DEC_SLICE_NUM_REF_IDX_L0_ACTIVE_EXCEED_1_TO_15"];
        header.numRefIdxActive[list] = static_cast<s32>(count);
    }
    if (pps.listsModificationPresent) DecodeRefPicListsModification(reader, header);
    header.mvdL1Zero = twoLists && reader.Flag();
    header.cabacInit = pps.cabacInitPresent && reader.Flag();
    if (header.sliceTemporalMvp) {
        header.collocatedFromL0 = !twoLists || reader.Flag();
        const s32 count = header.numRefIdxActive[!header.collocatedFromL0];
        if (count > 1) header.collocatedRefIdx = reader.UeUpTo(count - 1);
    }
    header.weighted = twoLists ? pps.weightedBipred : pps.weightedPred;
    if (header.weighted) H265DecDecodePredWeightTable(reader, header);
    // The count is sent as the shortfall from kMaxMergeCandidates. Comparing it unsigned, before
    // the cast, refuses huge values and leaves at least one candidate.
    const u32 fewer = reader.Ue();
    if (fewer >= h265::kMaxMergeCandidates)
        return kErrors["ERR_VID_H265DEC_SLICE_FIVE_MINUS_MAX_NUM_MERGE_CAND_EXCEED_4"];
    header.maxNumMergeCand = h265::kMaxMergeCandidates - static_cast<s32>(fewer);
    return 0;
}

u32 DecodeLoopFilters(H265DecBitstream& reader, const H265DecPPS& pps, H265DecSliceHeader& header) {
    H265DecDeblocking& deblocking = header.deblocking = pps.deblocking;
    if (pps.deblockingOverrideEnabled && reader.Flag()) {
        deblocking.disabled = reader.Flag();
        for (s8* offset : {&deblocking.betaOffsetDiv2, &deblocking.tcOffsetDiv2}) {
            const s32 value = deblocking.disabled ? 0 : reader.Se();
            if (value < -6 || value > 6)
                return kErrors["ERR_VID_H265DEC_SLICE_DEBLOCKING_FILTER_OVERRIDE_FLAG_UNEQUAL_1"];
            *offset = static_cast<s8>(value);
        }
    }
    // The flag is sent only if the PPS allows crossing and some filter is on in this slice. With
    // all filters off, the value of the PPS holds.
    const bool filtered = header.saoLuma || header.saoChroma || !deblocking.disabled;
    header.loopFilterAcrossSlices = pps.loopFilterAcrossSlices && (!filtered || reader.Flag());
    return 0;
}

u32 DecodeIndependentPart(H265DecBitstream& reader, bool idr, const H265DecSPS& sps, const H265DecPPS& pps,
                          H265DecSliceHeader& header) {
    header.sliceType = static_cast<u8>(reader.UeUpTo(kSliceI));
    if (!idr) {
        if (const u32 error = DecodeReferencePictureSet(reader, sps, header)) return error;
    }
    header.saoLuma = sps.saoEnabled && reader.Flag();
    header.saoChroma = sps.saoEnabled && reader.Flag();
    if (header.sliceType != kSliceI) {
        if (const u32 error = DecodeInterParameters(reader, pps, header)) return error;
    }
    header.sliceQpY = reader.InRange(s64{pps.initQp} + reader.Se(), 0, 51);
    for (s32 i = 0; i < 2; ++i)
        header.chromaQpOffset[i] = pps.chromaQpOffset[i] + (pps.sliceChromaQpOffsetsPresent ? reader.SeIn(-12, 12) : 0);
    return DecodeLoopFilters(reader, pps, header);
}

// One thread reads all substreams in turn, and each begins where the one before it ends.
void SkipEntryPoints(H265DecBitstream& reader) {
    const s64 count = reader.Ue();
    // The length is sent less one: 3 offsets with a sent length of 15 skip 3 * 16 = 48 bits. The
    // 64-bit count keeps the product from overflowing.
    if (count > 0) reader.SkipBits(count * (reader.UeUpTo(31) + 1));
}

// A 1 and zeros up to the end of the byte. Returns the next byte, or null when the header was damaged.
const u8* H265DecBitstreamByteAlign(H265DecBitstream& reader) {
    // This bit is there even if the header ends on a byte boundary. The alignment then passes a
    // whole byte, and without this read the data would begin one byte early.
    reader.Flag();
    if (reader.Bad()) return nullptr;
    reader.ByteAlign();
    return reader.BytePointer();
}

}  // namespace

u32 H265DecPeekPpsId(const H265DecNalUnit& unit, u32& ppsId) {
    H265DecBitstream reader = H265DecBitstreamInit(unit);
    bool firstSegment;
    return DecodeStart(reader, unit, firstSegment, ppsId);
}

u32 H265DecDecodeSliceHeader(const H265DecNalUnit& unit, const H265DecSPS& sps, const H265DecPPS& pps,
                             H265DecSliceHeader& header, const u8*& data) {
    H265DecBitstream reader = H265DecBitstreamInit(unit);
    bool first;
    u32 ppsId;
    if (const u32 error = DecodeStart(reader, unit, first, ppsId)) return error;
    if (ppsId != pps.ppsId) return kErrors["ERR_VID_H265DEC_SLICE_PPSID_UNEQUAL_CURID"];
    const bool dependent = !first && pps.dependentSliceSegmentsEnabled && reader.Flag();
    // A dependent segment inherits the slice type, references, QP and filter settings of the
    // segment before it. Any other starts from a cleared header, on which fields that are not sent
    // rely for their defaults.
    if (!dependent) header = {};
    header.dependentSliceSegment = dependent;
    header.sliceSegmentAddress = first ? 0 : reader.Index(sps.geometry.CtbColumns() * sps.geometry.CtbRows());
    if (reader.Bad()) return kErrors["ERR_VID_H265DEC_SLICE_SEGMENT_ADDRESS"];
    if (!dependent) {
        if (const u32 error = DecodeIndependentPart(reader, unit.IsIdr(), sps, pps, header)) return error;
    }

    if (pps.tilesEnabled || pps.entropyCodingSync) SkipEntryPoints(reader);
    if (pps.sliceHeaderExtensionPresent) reader.SkipBits(8 * reader.UeUpTo(256));
    data = H265DecBitstreamByteAlign(reader);
    return data ? 0 : kErrors["ERR_VID_H265DEC_INPUT_PARAM"];
}

}  // namespace orv::h265dec
