// Goes through the NAL units of an access unit and passes each to its reader.
#include <utility>

#include "h264dec/include/decoder.h"
#include "h264dec/include/errors.h"

namespace orv::h264dec {
namespace {

enum UnitType : s32 { kUnitSei = 6, kUnitSps = 7, kUnitPps = 8, kUnitPrivate = 26 };

u32 ReadSei(H264DecMTDecoder& decoder, const VidNalRecord& record) {
    H264DecSei sei;
    if (const u32 error = H264DecDecodeSEI(record.pu8Unit + 1, record.l32Bytes - 1, sei)) return error;
    DecOutputNoteUserData(decoder.tOutput, sei.tPrivate);
    if (sei.l32RecoveryFrameCnt != kNoRecovery) decoder.l32RecoveryFrameCnt = sei.l32RecoveryFrameCnt;
    return 0;
}

u32 ReadSps(H264DecMTDecoder& decoder, const VidNalRecord& record) {
    H264DecBitReader reader = H264DecBitReaderInit(record);
    reader.Bits(8);
    if (const u32 error = H264DecDecodeSPS(reader, decoder.tSets)) return error;
    DecOutputNoteSequence(decoder.tOutput);
    return 0;
}

u32 ReadPps(H264DecMTDecoder& decoder, const VidNalRecord& record) {
    H264DecBitReader reader = H264DecBitReaderInit(record);
    reader.Bits(8);
    return H264DecDecodePPS(reader, decoder.tSets);
}

// Returns true when the slice belongs to the next picture.
bool ReadSlice(H264DecMTDecoder& decoder, const VidNalRecord& record, H264DecAccessUnit& unit, u32& error) {
    const H264DecParamSets& sets = decoder.tSets;
    H264DecBitReader reader = H264DecBitReaderInit(record);
    H264DecSliceState slice = {};
    const H264DecSliceStart start = H264DecReadSliceStart(reader, slice);
    const u32 id = start.u32PicParameterSetId;
    if (id >= kMaxPps || !sets.atPps[id].u8Valid) {
        error = kErrors["ERR_VID_H264DEC_SLICE_PPS_VALID"];
        return false;
    }
    const H264DecPPS& pps = sets.atPps[id];
    const H264DecSPS& sps = sets.atSps[pps.u8SeqParameterSetId];
    if (!sps.u8Valid) {
        error = kErrors["ERR_VID_H264DEC_SLICE_SPS_VALID"];
        return false;
    }
    H264DecReadPictureFields(reader, sps, pps, slice);  // what it refuses is refused again when the picture is decoded
    // Streams of frames alone give one picture an input: rather an IDR picture, which all that follows refers to.
    if (unit.u8HasSlice && !(sps.u8FrameMbsOnlyFlag && slice.u8IdrFlag && !unit.tFirst.u8IdrFlag)) {
        if (!H264DecIsSamePicture(unit.tFirst, slice)) return true;
        unit.u8Intra &= start.IsIntra();
        return false;
    }
    unit.u8HasSlice = 1;
    unit.u8Intra = start.IsIntra();
    unit.l32RecoveryFrameCnt = std::exchange(decoder.l32RecoveryFrameCnt, kNoRecovery);
    unit.tFirst = slice;
    unit.tSps = sps;
    unit.tPps = pps;
    return false;
}

}  // namespace

u32 H264DecDetectAccessUnit(H264DecMTDecoder& decoder, const u8* records, s32 bytes, H264DecAccessUnit& unit) {
    unit.u8HasSlice = 0;
    unit.l32Bytes = bytes;
    u32 status = 0, sliceError = 0;
    s64 lastSliceEnd = 0, privateUnitEnd = 0;
    VidNalWalk walk(records, bytes);
    for (VidNalRecord record; walk.Next(record);) {
        const s32 type = record.pu8Unit[0] & 31;
        if (H264DecIsSlice(record)) {
            // What stands between the pictures belongs to the second one, and is read again with it.
            if (ReadSlice(decoder, record, unit, sliceError)) {
                unit.l32Bytes = static_cast<s32>(lastSliceEnd);
                break;
            }
            lastSliceEnd = walk.Offset();
        } else if (type == kUnitSei) {
            status = ReadSei(decoder, record);
        } else if (type == kUnitSps) {
            status = ReadSps(decoder, record);
        } else if (type == kUnitPps) {
            status = ReadPps(decoder, record);
        } else if (type == kUnitPrivate) {
            privateUnitEnd = walk.Offset();
        }
    }
    unit.u8PrivateUnit = privateUnitEnd > 0 && privateUnitEnd <= unit.l32Bytes;
    unit.u8HasLostSlice = sliceError != 0;
    if (unit.u8HasSlice) return 0;
    return unit.u8HasLostSlice ? sliceError : status;
}

}  // namespace orv::h264dec
