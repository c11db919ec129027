// Cuts the units of an input into pictures, and takes in what stands between the slices.
#include "svacdec/include/decoder.h"
#include "svacdec/include/errors.h"

namespace orv::svacdec {
namespace {

using SVACDecSeiInfo = PrivateUserData;

// A payload type or size: bytes of 255, then the rest.
u32 ReadSeiNumber(SVACDecBitReader& reader) {
    for (u32 sum = 0;;) {
        const u32 byte = reader.Bits(8);
        sum += byte;
        if (byte != 255) return sum;
    }
}

// The sizes are not used, and the byte that could end the unit is lost to a further message: writers give each private
// message a unit of its own.
u32 SVACDecDecodeSEI(SVACDecBitReader& reader, SVACDecSeiInfo& info) {
    constexpr u32 kUserData = 5, kEnd = 0x80;
    constexpr s32 kMaxMessages = 128;
    for (s32 count = 1; ReadSeiNumber(reader) == kUserData; ++count) {
        ReadSeiNumber(reader);
        reader.SkipBytes(ReadUserData(reader.BytePointer(), static_cast<s32>(reader.BytesLeft()), info));
        if (count > kMaxMessages) return kErrors["ERR_VID_SVACDEC_NALU_TYPE"];
        if (reader.Bits(8) == kEnd) break;
    }
    return 0;
}

u32 TakeSei(SVACDecMTDecoder& decoder, SVACDecBitReader& reader) {
    SVACDecSeiInfo info;
    if (const u32 error = SVACDecDecodeSEI(reader, info)) return error;
    DecOutputNoteUserData(decoder.tOutput, info);
    return 0;
}

// The old set of an id is over when a new one comes, even if that is refused.
template <class Set, size_t kCount>
void Invalidate(Set (&sets)[kCount], u32 id) {
    if (id < kCount) sets[id].u8Valid = 0;
}

u32 TakeSps(SVACDecMTDecoder& decoder, SVACDecBitReader& reader) {
    Invalidate(decoder.atSps, SVACDecReadSpsId(reader));
    SVACDecSPS sps;
    if (const u32 error = SVACDecDecodeSPS(reader, sps)) return error;
    decoder.atSps[sps.u8SpsId] = sps;
    DecOutputNoteSequence(decoder.tOutput);
    return 0;
}

// One that comes before its sequence parameter set is dropped.
u32 TakePps(SVACDecMTDecoder& decoder, SVACDecBitReader& reader) {
    Invalidate(decoder.atPps, SVACDecReadPpsId(reader));
    SVACDecPPS pps;
    if (const u32 error = SVACDecDecodePPS(reader, pps, decoder.atSps[0])) return error;
    if (decoder.atSps[0].u8Valid) decoder.atPps[pps.u8PpsId] = pps;
    return 0;
}

bool SVACDecIsNewPicture(const SVACDecFirstSliceInfo& first, const SVACDecFirstSliceInfo& slice) {
    return slice.l32FrameNum != first.l32FrameNum || slice.l32PpsId != first.l32PpsId ||
           slice.Structure() != first.Structure() || slice.u8RefFlag != first.u8RefFlag;
}

u32 CheckParamSets(const SVACDecMTDecoder& decoder, const SVACDecFirstSliceInfo& slice) {
    if (static_cast<u32>(slice.l32PpsId) >= kPpsCount || !decoder.atPps[slice.l32PpsId].u8Valid)
        return kErrors["ERR_VID_SVACDEC_SLICE_PPS_VALID"];
    return decoder.atSps[0].u8Valid ? 0 : kErrors["ERR_VID_SVACDEC_SLICE_SPS_VALID"];
}

// Walks over the units of one picture.
class Detection {
 public:
    Detection(SVACDecMTDecoder& decoder, SVACDecAccessUnit& unit) : decoder_(decoder), unit_(unit) {}

    // False for the first slice of the next picture.
    bool Take(const VidNalRecord& record) {
        const SVACDecUnitHeader header(record);
        SVACDecBitReader reader = SVACDecBitReaderInit(record);
        if (header.IsSlice() && !TakeSlice(header, reader)) return false;
        if (header.type == kUnitSei) status_ = TakeSei(decoder_, reader);
        if (header.type == kUnitPps) status_ = TakePps(decoder_, reader);
        if (header.type == kUnitSps) status_ = TakeSps(decoder_, reader);
        // Messages behind the picture still count for it, unless they belong to the next sequence.
        nextSequence_ |= header.type == kUnitSps && unit_.u8HasSlice;
        if (nextSequence_) return true;
        const bool stacked = DecOutputIsStacked(decoder_.tOutput, unit_.tSps.u16Width, unit_.tSps.u16FrameHeight);
        unit_.u32OutFlags = stacked ? kOutStacked : 0;
        return true;
    }

    u32 Status() const { return unit_.u8HasSlice ? 0 : status_; }

 private:
    // An encrypted slice tells no pictures apart; it names one only as long as no other slice does.
    bool TakeSlice(const SVACDecUnitHeader& header, SVACDecBitReader& reader) {
        const SVACDecFirstSliceInfo slice = SVACDecReadSliceIdentity(reader, header, decoder_.atSps[0]);
        if (const u32 error = CheckParamSets(decoder_, slice)) {
            if (!header.encrypted) status_ = error;
            return true;
        }
        if (header.encrypted && unit_.u8HasSlice) return true;
        if (plainSlice_) return !SVACDecIsNewPicture(unit_.tFirst, slice);
        plainSlice_ = !header.encrypted;
        unit_.u8HasSlice = 1;
        unit_.tFirst = slice;
        unit_.tSps = decoder_.atSps[0];
        unit_.tPps = decoder_.atPps[slice.l32PpsId];
        return true;
    }

    SVACDecMTDecoder& decoder_;
    SVACDecAccessUnit& unit_;
    u32 status_ = 0;
    bool plainSlice_ = false;
    bool nextSequence_ = false;
};

}  // namespace

u32 SVACDecDetectAccessUnit(SVACDecMTDecoder& decoder, const u8* records, s32 bytes, SVACDecAccessUnit& unit) {
    unit = {};
    unit.pu8Records = records;
    Detection detection(decoder, unit);
    VidNalWalk walk(records, bytes);
    for (VidNalRecord record; walk.Next(record) && detection.Take(record);)
        unit.l32Bytes = static_cast<s32>(walk.Offset());
    return detection.Status();
}

}  // namespace orv::svacdec
