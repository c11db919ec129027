// The output stage of the H.264 and SVAC decoders: their items, what the stream's private messages say, and the
// writing of a picture by copying, weaving or deinterlacing. Only the calling thread uses it.
//
//     Open:     DecPostProcInitOnce, DecOutputPlan, DecOutputOpen        SetParam: DecOutputApplyItems
//     Process:  DecOutputBeginCall; DecOutputNoteUserData and DecOutputNoteSequence for the units of the input;
//               DecOutputIsStacked for each new picture; DecOutputTellDigest;
//               DecOutputTellValidArea and DecOutputWrite for the picture that is delivered
#pragma once

#include "common/picture/copy_picture.h"
#include "common/sei/private_data.h"
#include "orvcodec/orvcodec.h"
#include "runtime/include/dec_deinterlace.h"
#include "runtime/include/memory_plan.h"

namespace orv {

// Starts as all zeros.
struct DecOutputStage {
    s32 l32ValidMapOn;

    s32 l32DiOn;
    DecDeinterlaceKernel* pfDeinterlace;  // null: none was chosen
    u8* pu8DiLineBuf;                     // both null: the instance never deinterlaces
    u8* pu8DiPrevFieldBuf;

    s32 l32CodingStructure;  // VidImageType that the stream named last
    u8 u8TextSeen;           // it did so in this call
    s32 l32HintWidth;        // the host knows better for pictures of this size
    s32 l32HintHeight;
    s32 l32HintStructure;

    s32 l32DigestCheck;
    s32 l32DigestMismatch;  // in this call
    Md5Digest au8Digest;    // of the latest input that was long enough
};

// Whether an instance for pictures up to this size, rounded to macroblocks, gets buffers for deinterlacing.
bool DecOutputNeedsBuffers(const VidDecParam& param, s64 width, s64 height);

// Lists these buffers; `stage` is null while counting.
void DecOutputPlan(MemoryPlan& plan, DecOutputStage* stage, s64 width, s64 height);

// Take the items for deinterlacing, structure and digest, Open also that for the valid map. False: an unknown
// deinterlacing mode.
bool DecOutputOpen(DecOutputStage& stage, const VidDecParam& param);
bool DecOutputApplyItems(DecOutputStage& stage, const VidDecParam& param);

// Says that the whole picture is valid, or none of it. No more can be said where a decoder keeps no valid map.
void DecOutputPresetValidArea(VidDecOutput& output, bool sound = true);

// Presets the output items and digests the input. False: the digest is to be checked, but there is no item for the
// answer.
bool DecOutputBeginCall(DecOutputStage& stage, const VidDecInput& input, VidDecOutput& output);

void DecOutputNoteUserData(DecOutputStage& stage, const PrivateUserData& info);
void DecOutputNoteSequence(DecOutputStage& stage);  // frames again, unless this input said otherwise

// Whether a frame of this size that is decoded now holds one field above the other.
bool DecOutputIsStacked(const DecOutputStage& stage, s32 width, s32 height);

void DecOutputTellDigest(const DecOutputStage& stage, VidDecOutput& output);
void DecOutputTellValidArea(const DecOutputStage& stage, s64 validPixels, s64 pixels, VidDecOutput& output);

// Only the sizes of interlaced television are deinterlaced.
bool DecIsInterlacedSize(s32 width, s32 height);

struct DecOutputPicture {
    Picture420 tPlanes;    // what is delivered; no larger than the size given to DecOutputPlan
    s32 l32LowerFieldRow;  // stacked fields: the luma line at which the second one starts; else 0
    bool bInterlaced;      // is deinterlaced when the host wants that
};

// Writes the picture into the host's buffer, and its size and image type into the record.
void DecOutputWrite(DecOutputStage& stage, const DecOutputPicture& picture, CopyPicture420Kernel* copy,
                    const VidDecInput& input, VidDecOutput& output);

}  // namespace orv
