// Decodes one picture whose frame store and references the calling thread has chosen.
#pragma once

#include "common/nal/nal_records.h"
#include "h264dec/include/output_order.h"

namespace orv::h264dec {

// A member of the ring. The calling thread fills it, one worker reads it, and the calling thread collects the result.
struct H264DecSubDecoder {
    H264DecSliceContext tContext;
    H264DecSPS tSps;
    H264DecPPS tPps;
    H264DecSliceState tFirst;  // the first good slice
    H264DecSliceState tSlice;  // the latest one

    // The picture's units: in a buffer of the calling thread, or in this one when that thread goes on.
    const u8* pu8Records;
    s32 l32RecordBytes;
    u8* pu8Buffer;

    H264DecRefFrames tRefs;  // the references as this picture finds them
    H264DecFrameStore* ptStore;
    H264DecRowSync tSync;

    H264DecOutcome tOutcome;  // all but its status and slice types is known before the picture is decoded
    s64 s64ValidPixels;
    s32 l32CallsEnded;  // while this was the latest picture
};

// Decodes the picture; whatever happens, all its rows are published in the end.
void H264DecDecodePicture(H264DecSubDecoder& sub);

// Fills the macroblocks from the current one to before `end` from the newest reference, or with grey.
void H264DecConcealUpTo(H264DecSubDecoder& sub, s32 end);

inline bool H264DecIsIdrSlice(const VidNalRecord& unit) {
    return (unit.pu8Unit[0] & 31) == 5;
}

inline bool H264DecIsSlice(const VidNalRecord& unit) {
    return (unit.pu8Unit[0] & 31) == 1 || H264DecIsIdrSlice(unit);
}

inline H264DecBitReader H264DecBitReaderInit(const VidNalRecord& unit) {
    return H264DecBitReader::Rbsp(unit.pu8Unit, unit.l32Bytes);
}

}  // namespace orv::h264dec
