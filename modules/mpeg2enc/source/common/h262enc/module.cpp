// The module's operations.
#include "common/version/version_text.h"
#include "mpeg2enc/include/encoder.h"
#include "mpeg2enc/include/errors.h"
#include "mpeg2enc/include/kernels.h"
#include "runtime/include/codec_module.h"
#include "runtime/include/memory_plan.h"

namespace orv {
namespace mpeg2enc {
namespace {

constexpr u32 kNullPointer = kErrors["ERR_VID_MPEG2ENC_INPUT_POINT"];
constexpr s32 kWholeSamplesOnly = 0x200;  // of the tool flags, when no other is set

// All that the encoder reads of a host's record.
struct Mpeg2EncOpenParam {
    Geometry geometry;
    s32 keyInterval;
    s32 bitRate, frameRate;
    s32 minQp, maxQp;
    bool halfSamples;

    // A capture rate other than 30 counts as 25, so the frame rate needs no check later.
    static Mpeg2EncOpenParam Of(const VidEncCodecPart& codec) {
        return {.geometry = {codec.l32Width, codec.l32Height},
                .keyInterval = codec.l32KeyInterval,
                .bitRate = codec.l32BitRate,
                .frameRate = codec.l32CaptureRate == 30 ? 30 : 25,
                .minQp = codec.l32QpMin,
                .maxQp = codec.l32QpMax,
                .halfSamples = codec.l32ToolFlags != kWholeSamplesOnly};
    }
};

// Returns the first error found, or 0. Each quantiser limit is held to 1 to 31 by itself; the two
// are not compared with each other.
u32 CheckRates(const Mpeg2EncOpenParam& param) {
    if (param.bitRate <= 0) return kErrors["ERR_VID_MPEG2ENC_BITRATE"];
    if (param.minQp < 1 || param.minQp > 31) return kErrors["ERR_VID_MPEG2ENC_MINQP"];
    if (param.maxQp < 1 || param.maxQp > 31) return kErrors["ERR_VID_MPEG2ENC_MAXQP"];
    return 0;
}

// Bad values leave what they would set as it is.
void Mpeg2EncApplyParams(Mpeg2EncHandle& encoder, const Mpeg2EncOpenParam& param) {
    // The key interval stands apart from the rates: a good one is taken even if the rates are
    // refused, and the other way round. The bit rate and both quantiser limits are taken together
    // or not at all.
    if (param.keyInterval > 0) encoder.counter.keyInterval = param.keyInterval;
    if (CheckRates(param) == 0) Mpeg2EncRcInit(encoder.rc, param.bitRate, param.frameRate, param.minQp, param.maxQp);
}

// Also clears up after a failed Mpeg2EncCreate, where the record or its frames may not have been
// allocated. A null handle is then answered with an error, which Mpeg2EncCreate ignores.
u32 Mpeg2EncClose(void* handle) {
    if (!handle) return kNullPointer;
    auto* encoder = static_cast<Mpeg2EncHandle*>(handle);
    MemoryPlan plan = MemoryPlan::Releasing(encoder->manager);
    // The frames go first, because their address and size are read from the record, which the next
    // step releases. The size must be worked out as it was in Mpeg2EncCreate.
    plan.Block(encoder->frames.block, encoder->geometry.TwoFramesBytes());
    plan.Block(encoder, 1);
    return 0;
}

u32 Mpeg2EncCreate(void** handle, const Mpeg2EncOpenParam& param, VideoManager* manager) {
    const Geometry& geometry = param.geometry;
    // All parameters are checked before any memory is taken, so these early returns have nothing
    // to release.
    if (!geometry.IsWithin(kMaxSize, kMaxSize) || geometry.IsPadded()) return kErrors["ERR_VID_MPEG2ENC_WIDTH_HEIGHT"];
    if (param.keyInterval <= 0) return kErrors["ERR_VID_MPEG2ENC_GOBLEN"];
    if (const u32 error = CheckRates(param)) return error;

    Mpeg2EncHandle* encoder = nullptr;
    MemoryPlan plan = MemoryPlan::Taking(manager);
    plan.Block(encoder, 1);
    // The manager and geometry are stored before the frames are requested, as Mpeg2EncClose needs
    // both if that request fails.
    if (encoder) {
        encoder->manager = manager;
        encoder->geometry = geometry;
        plan.Block(encoder->frames.block, geometry.TwoFramesBytes());
    }
    // One test covers both blocks. It has to come before LayOut, which works on the frame block.
    if (plan.Failed()) {
        Mpeg2EncClose(encoder);
        return kErrors["ERR_VID_MPEG2ENC_MEMMALLOC"];
    }
    encoder->frames.LayOut(geometry);
    encoder->halfSamples = param.halfSamples;
    Mpeg2EncApplyParams(*encoder, param);
    // Kernels are chosen here, before the first picture can be coded. Further encoders find the
    // choice already made.
    Mpeg2EncGlobalInit();
    *handle = encoder;
    // The host's handle is written only on success; after an error it keeps its former value.
    return 0;
}

// Checks the pointers before the host's record is read; Mpeg2EncCreate relies on that and does not
// test them again.
u32 Mpeg2EncOpen(void** handle, const VidEncParam* param, VideoManager* manager) {
    if (!handle || !param || !manager) return kNullPointer;
    return Mpeg2EncCreate(handle, Mpeg2EncOpenParam::Of(param->tCodec), manager);
}

void Mpeg2EncEncodePicture(Mpeg2EncHandle& encoder) {
    Mpeg2EncRcClampQP(encoder.rc);
    if (encoder.key) {
        Mpeg2EncWriteSequenceHeader(encoder.writer, encoder.geometry);
        Mpeg2EncWriteGOPHeader(encoder.writer);
    }
    Mpeg2EncWritePictureHeader(encoder.writer, encoder.key);
    // The position is taken behind the headers, so their bits are not charged to the first row.
    // They still count in the size of the whole picture, which Mpeg2EncProcess hands to the rate
    // control.
    Mpeg2EncRcPictureInit(encoder.rc, encoder.geometry.MbRows(), encoder.writer.Position());
    if (encoder.key)
        Mpeg2EncCodeIFrame(encoder);
    else
        Mpeg2EncCodePFrame(encoder);
    Mpeg2EncRcPictureEnd(encoder.rc);
}

// Codes one picture into the host's buffer. The picture type is set even if the picture is
// refused, but the byte count is then 0.
u32 Mpeg2EncProcess(void* handle, const VidEncInput* input, VidEncOutput* output) {
    if (!handle || !input || !output || !input->pu8Picture || !output->pu8Stream) return kNullPointer;
    Mpeg2EncHandle& encoder = *static_cast<Mpeg2EncHandle*>(handle);
    encoder.key = encoder.counter.ChooseKey(input->l32ForceKey != 0);
    encoder.frames.TakeSource(input->pu8Picture, encoder.geometry);
    // The writer gets a fixed limit and not the size of the host's buffer, so that buffer must
    // have room for VID_MPEG2_MAX_BYTES.
    encoder.writer = BitWriter(output->pu8Stream, VID_MPEG2_MAX_BYTES);
    Mpeg2EncEncodePicture(encoder);
    const s64 bytes = encoder.writer.Flush();
    output->l32PictureType = encoder.key ? VID_PICTURE_I : 0;  // hosts know P pictures by 0 here
    // A refused picture returns before the frames are swapped and the counter moves on. The next
    // picture is therefore predicted from the last one delivered, which is also the last one the
    // host has received.
    if (encoder.writer.Overflow()) {
        Mpeg2EncRcRefusePicture(encoder.rc);
        output->l32Bytes = 0;
        return kErrors["ERR_VID_MPEG2ENC_BITSTREAM_EXCEED_128K"];
    }
    output->l32Bytes = static_cast<s32>(bytes);
    // The rate control counts in bits, the writer's result is in bytes.
    Mpeg2EncRcFrameUpdate(encoder.rc, 8 * bytes);
    encoder.frames.Swap();
    ++encoder.counter.delivered;
    return 0;
}

// Returns 0 even when values were ignored as bad, so the host does not learn of it. Changes of
// picture size or tool flags have no effect on an open encoder.
u32 Mpeg2EncSetParams(void* handle, const VidEncParam* param) {
    if (!handle || !param) return kNullPointer;
    Mpeg2EncApplyParams(*static_cast<Mpeg2EncHandle*>(handle), Mpeg2EncOpenParam::Of(param->tCodec));
    return 0;
}

u32 Mpeg2EncGetVersion(char* buffer, s32 length, s32* textLength) {
    return WriteVersionText("Version: video.mpeg2enc_v100.004", buffer, length, textLength,
                            {kNullPointer, kNullPointer, kErrors["ERR_VID_MPEG2ENC_BUFFER_LEN"]});
}

u32 Mpeg2EncGetStatus(void*, VidEncParam*) {
    return 0;
}

u32 Mpeg2EncDebug(void*, const char*) {
    return 0;
}

// Unlike the other modules, it answers with codes of its own.
u32 Mpeg2EncAnalyzeErrorCode(u32 code, s32 length, char* buffer) {
    if (!buffer) return kNullPointer;
    // The start and end values are themselves outside the range of known codes.
    if (code <= kErrors["ERR_VID_MPEG2ENC_START_VALUE"] || code >= kErrors["ERR_VID_MPEG2ENC_END_VALUE"])
        return kErrors["ERR_VID_MPEG2ENC_ERRORCODE_UNFOUND"];
    return kErrors.Analyze(code, length, buffer) ? kErrors["ERR_VID_MPEG2ENC_ERRORCODE_LENGTH_EXCESS_BUFLEN"] : 0;
}

// Size for the host to plan with. A picture beyond kMaxSize still returns 0 as the error code, but
// counts only the record and no frames.
u32 Mpeg2EncGetMemSize(const VidEncParam* param, s32* bytes) {
    if (!param || !bytes) return kErrors["ERR_VID_MPEG2ENC_GETMEMSIZE_INPUT_POINT"];
    constexpr s32 kPromisedRecordBytes = 11864;
    // Stops the build when the record outgrows the fixed figure. The 32 bytes added allow 16 for
    // aligning each of the two blocks.
    static_assert(sizeof(Mpeg2EncHandle) + 2 * 16 <= kPromisedRecordBytes);  // with the alignment of both blocks
    const Geometry geometry = {param->tCodec.l32Width, param->tCodec.l32Height};
    *bytes = kPromisedRecordBytes + (geometry.IsWithin(kMaxSize, kMaxSize) ? geometry.TwoFramesBytes() : 0);
    return 0;
}

// The entries are matched by position, so their order must follow the members of VidEncoderOps.
constexpr VidEncoderOps kOperations = {Mpeg2EncOpen,      Mpeg2EncProcess,          Mpeg2EncClose,
                                       Mpeg2EncSetParams, Mpeg2EncGetVersion,       Mpeg2EncGetStatus,
                                       Mpeg2EncDebug,     Mpeg2EncAnalyzeErrorCode, Mpeg2EncGetMemSize};

}  // namespace
}  // namespace mpeg2enc

const VidEncoderDesc MPEG2_ENC = {VID_CODEC_MPEG2, &mpeg2enc::kOperations, "MPEG2_ENC"};

}  // namespace orv
