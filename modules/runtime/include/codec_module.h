// What a codec module offers: a descriptor with its id, its nine operations and its name.
#pragma once

#include "common/base/types.h"
#include "orvcodec/orvcodec.h"

namespace orv {

class VideoManager;

// Every operation returns 0 or an error code of the module. Open takes all its memory from the manager and no more
// arena bytes than GetMemSize answered for the same record. A decoder's Process writes contiguous planar 4:2:0 with
// strides of the picture's width and half of it, and answers VID_NO_PICTURE when it delivers none. An encoder's
// Process reads a picture of that form. GetStatus and Debug may be missing.
template <class Param, class Input, class Output>
struct VidCodecOps {
    u32 (*Open)(void** handle, const Param* param, VideoManager* manager);
    u32 (*Process)(void* handle, Input* input, Output* output);
    u32 (*Close)(void* handle);
    u32 (*SetParam)(void* handle, const Param* param);
    u32 (*GetVersion)(char* buffer, s32 length, s32* textLength);
    u32 (*GetStatus)(void* handle, Param* param);
    u32 (*Debug)(void* handle, const char* command);
    u32 (*AnalyzeErrorCode)(u32 code, s32 length, char* buffer);
    u32 (*GetMemSize)(const Param* param, s32* bytes);
};

using VidEncoderOps = VidCodecOps<VidEncParam, const VidEncInput, VidEncOutput>;
using VidDecoderOps = VidCodecOps<VidDecParam, VidDecInput, VidDecOutput>;

template <class Ops>
struct VidCodecDesc {
    u32 codecId;
    const Ops* operations;
    const char* name;
};

using VidEncoderDesc = VidCodecDesc<VidEncoderOps>;
using VidDecoderDesc = VidCodecDesc<VidDecoderOps>;

// What a host asks for with an input. It may have left the word unset: large ones count as none.
constexpr u32 VidDecFlags(const VidDecInput& input) {
    return input.u32Flags < 4096 ? input.u32Flags : 0;
}

// A few bytes can stand for a whole picture. Decoders that take several pictures from one input refuse those beyond
// this number, which is more than they can keep, or a sender could hold one call for minutes.
constexpr s32 kDecMostPicturesOfInput = 128;

// In l32NoPicture, beside an error: a damaged picture has been written all the same, with its holes filled, and the
// record tells its size and type.
constexpr s32 kDecFilledPicture = 2;

// Each module defines its own; the registries pass over those that are not linked.
extern const VidEncoderDesc MPEG4_ENC, H264_ENC, H263_ENC, H265_ENC, MPEG2_ENC, JPEG_ENC;
extern const VidDecoderDesc MPEG4_DEC, H264_DEC, H263_DEC, H265_DEC, SVAC2_DEC, MPEG2_DEC, JPEG_DEC, SVAC_DEC;

}  // namespace orv
