#include "svacdec/include/slice_header.h"

#include <algorithm>

#include "svacdec/include/errors.h"
#include "svacdec/include/qp_tables.h"

namespace orv::svacdec {
namespace {

void ReadWeights(SVACDecBitReader& reader, SVACDecSliceState& slice) {
    slice.u8WeightTable = static_cast<u8>(reader.Flag());
    if (!slice.u8WeightTable) return;
    constexpr SVACDecWeight kNeutral = {32, 0, 32, 0};
    std::fill(std::begin(slice.atWeight), std::end(slice.atWeight), kNeutral);
    slice.u8WeightNum = static_cast<u8>(reader.Bits(2));
    for (s32 i = 0; i < slice.u8WeightNum; ++i) {
        SVACDecWeight& weight = slice.atWeight[i];
        weight.u8LumaWeight = static_cast<u8>(reader.Bits(8));
        weight.s8LumaOffset = static_cast<s8>(reader.Bits(8));
        reader.Flag();  // a marker
        weight.u8ChromaWeight = static_cast<u8>(reader.Bits(8));
        weight.s8ChromaOffset = static_cast<s8>(reader.Bits(8));
        reader.Flag();
    }
    slice.u8MbWeighting = static_cast<u8>(reader.Flag());
}

bool ReadFilterOffset(SVACDecBitReader& reader, s8& offset) {
    const s32 value = reader.Se();
    offset = static_cast<s8>(value);
    return value >= -kMaxFilterOffset && value <= kMaxFilterOffset;
}

}  // namespace

SVACDecBitReader SVACDecBitReaderInit(const VidNalRecord& unit) {
    SVACDecBitReader reader = SVACDecBitReader::Rbsp(unit.pu8Unit, unit.l32Bytes);
    const SVACDecUnitHeader header(unit);
    reader.Bits(header.IsSlice() && header.authenticated ? 16 : 8);
    return reader;
}

SVACDecFirstSliceInfo SVACDecReadSliceIdentity(SVACDecBitReader& reader, const SVACDecUnitHeader& header,
                                               const SVACDecSPS& sps) {
    SVACDecFirstSliceInfo slice = {};
    slice.u8IdrFlag = header.type == kUnitIdrSlice;
    slice.u8RefFlag = header.reference;
    slice.l32PpsId = static_cast<s32>(reader.Ue());
    slice.l32FrameNum = static_cast<s32>(reader.Bits(8));
    if (slice.u8IdrFlag) slice.l32IdrPicId = static_cast<s32>(reader.Ue());
    slice.u8FieldPic = !sps.u8FrameMbsOnly && reader.Flag();
    slice.u8BottomField = slice.u8FieldPic && reader.Flag();
    return slice;
}

u32 SVACDecDecodeSliceHeader(SVACDecBitReader& reader, const SVACDecUnitHeader& header, const SVACDecSPS& sps,
                             const SVACDecPPS& pps, SVACDecSliceState& slice) {
    slice = {};
    static_cast<SVACDecFirstSliceInfo&>(slice) = SVACDecReadSliceIdentity(reader, header, sps);
    slice.l32FirstMb = static_cast<s32>(reader.Ue());
    if (slice.l32PpsId != pps.u8PpsId || slice.l32FirstMb < 0) return kErrors["ERR_VID_SVACDEC_SLICE_PPSID"];
    const u32 type = reader.Ue();
    constexpr u32 kSliceTypes = kSliceI + 1;  // each has two codes
    if (type >= 2 * kSliceTypes) return kErrors["VID_SVACDEC_SLICE_TYPE_NOT_SUPPORT"];
    slice.u8SliceType = static_cast<u8>(type % kSliceTypes);

    if (slice.u8SliceType == kSliceP || (slice.u8SliceType == kSliceB && !slice.u8FieldPic))
        slice.u8RefIdxAbsent = static_cast<u8>(reader.Flag());
    slice.u8FixedSliceQp = pps.u8FixedQp || reader.Flag();
    if (!pps.u8FixedQp) slice.s8SliceQpDelta = static_cast<s8>(reader.Se());
    if (slice.u8SliceType != kSliceI && pps.u8WeightedPred) ReadWeights(reader, slice);
    slice.u8DeblockDisable = pps.u8LoopFilterDisable;
    const bool hasOffsets = !slice.u8DeblockDisable && reader.Flag();
    if (hasOffsets && !(ReadFilterOffset(reader, slice.s8AlphaOffset) && ReadFilterOffset(reader, slice.s8BetaOffset)))
        return kErrors["ERR_VID_SVACDEC_SLICE_ALPHA_C0_OFFSET_DIV2"];
    return reader.Overrun() ? kErrors["ERR_VID_SVACDEC_MB_NUMBER"] : 0;
}

}  // namespace orv::svacdec
