// Decodes one picture whose frame store and references the calling thread has chosen.
#pragma once

#include "svacdec/include/dpb.h"
#include "svacdec/include/slice_context.h"

namespace orv::svacdec {

// A member of the ring. The calling thread fills it, one worker uses it, and the calling thread collects the result.
struct SVACDecSubDecoder {
    SVACDecSliceContext tContext;

    // The picture's units: in the buffer of the calling thread, or in this one when that thread goes on.
    const u8* pu8Records;
    s32 l32RecordBytes;
    u8* pu8Bitstream;

    SVACDecStoreList aptUsedRef;  // its own and its references
    u8 u8CompletesFrame;
    s32 l32CallsEnded;  // between it and the next picture

    s32 l32ValidCount;
    u32 l32LastResult;  // 0 or an error code
};

// Reads the header of a slice of the picture into the context.
u32 SVACDecStartSlice(SVACDecSliceContext& context, const VidNalRecord& unit, s32 structure);

// Whatever happens, all samples of the picture are written and published in the end.
void SVACDecRunPicture(SVACDecSubDecoder& sub);

}  // namespace orv::svacdec
