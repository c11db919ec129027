// The module's operations.
#include "jpegenc/include/jpeg_encoder.h"

#include <algorithm>

#include "common/version/version_text.h"
#include "runtime/include/codec_module.h"
#include "runtime/include/memory_plan.h"

namespace orv {
namespace jpegenc {
namespace {

constexpr s32 kPromisedMemSize = 6324;
static_assert(sizeof(void*) == 8 || sizeof(JpegEncHandle) + 16 <= kPromisedMemSize);

// The one description of the instance's memory. Opening, closing and counting run the same plan in
// different modes, so a block added here is taken, released and counted alike.
void PlanMemory(MemoryPlan& plan, JpegEncHandle** encoder) {
    plan.Block(encoder, 1);
}

// Answers 0 for usable parameters. The quality arrives in l32ToolFlags, and its lower bound of 1
// keeps JpegEncSetQuality from dividing by zero.
u32 JpegEncCheckParam(const VidEncParam* param) {
    if (!param) return kErrors["ERR_VID_JPEGENC_SETPARAM_INPUT_POINT"];
    const VidEncCodecPart& codec = param->tCodec;
    if (codec.l32ToolFlags < 1 || codec.l32ToolFlags > 100) return kErrors["ERR_VID_JPEGENC_QUALITY_LEVEL"];
    // The frame header stores sizes in 16 bits, and the chroma planes have half the width and, in
    // 4:2:0, half the height.
    const auto good = [](s32 size) { return size > 0 && size <= 65535 && size % 2 == 0; };
    return good(codec.l32Width) && good(codec.l32Height) ? 0 : kErrors["ERR_VID_JPEGENC_WIDTH_HEIGHT"];
}

// Expects parameters that JpegEncCheckParam accepted. A layout other than VID_YUV_422P is taken as
// VID_YUV_420.
void JpegEncSetSize(JpegEncHandle& encoder, const VidEncCodecPart& codec) {
    encoder.l32Width = codec.l32Width;
    encoder.l32Height = codec.l32Height;
    encoder.u32Quality = static_cast<u32>(codec.l32ToolFlags);
    encoder.u32Layout = codec.l32InterlaceType == VID_YUV_422P ? VID_YUV_422P : VID_YUV_420;
    JpegEncSetQuality(encoder, codec.l32ToolFlags);
}

u32 JpegEncOpen(void** handle, const VidEncParam* param, VideoManager* manager) {
    if (!handle || !param || !manager) return kErrors["ERR_VID_JPEGENC_OPEN_INPUT_POINT"];
    if (const u32 error = JpegEncCheckParam(param)) return error;
    JpegEncHandle* encoder = nullptr;
    MemoryPlan plan = MemoryPlan::Taking(manager);
    PlanMemory(plan, &encoder);
    // Must come before the first use of encoder, which is still null if no memory was given. The
    // caller's handle is written only on success.
    if (plan.Failed()) return kErrors["ERR_VID_JPEGENC_MALLOC_ENC_HANDLE"];
    // Kept because JpegEncClose gets nothing but the handle and has to return the memory to the
    // same manager.
    encoder->ptMem = manager;
    JpegEncGlobalInit();
    JpegEncSetSize(*encoder, param->tCodec);
    *handle = encoder;
    return 0;
}

u32 JpegEncProcess(void* handle, const VidEncInput* input, VidEncOutput* output) {
    if (!handle || !input || !output || !input->pu8Picture || !output->pu8Stream)
        return kErrors["ERR_VID_JPEGENC_PROC_INPUT_POINT"];
    const JpegEncHandle& encoder = *static_cast<const JpegEncHandle*>(handle);
    // The room in pu8Stream is not passed to the writer but derived from the picture size, so the
    // caller must provide at least this much. The cap keeps the byte count within the 32-bit
    // l32Bytes.
    const s64 limit = std::min<s64>(VID_JPEG_MAX_BYTES(encoder.l32Width, encoder.l32Height), INT32_MAX);
    JpegWriter writer(output->pu8Stream, limit);
    const u32 error = JpegEncEncodePicture(encoder, input->pu8Picture, writer);
    // After an error the stream is incomplete, so its length is given as 0.
    output->l32Bytes = error ? 0 : static_cast<s32>(writer.BytesWritten());
    return error;
}

u32 JpegEncClose(void* handle) {
    if (!handle) return kErrors["ERR_VID_JPEGENC_CLOSE_INPUT_POINT"];
    auto* encoder = static_cast<JpegEncHandle*>(handle);
    // The manager is read from the handle before the plan releases the memory that holds it.
    MemoryPlan plan = MemoryPlan::Releasing(encoder->ptMem);
    PlanMemory(plan, &encoder);
    return 0;
}

u32 JpegEncSetParam(void* handle, const VidEncParam* param) {
    if (!handle) return kErrors["ERR_VID_JPEGENC_SETPARAM_INPUT_POINT"];
    // Checking before changing leaves the encoder with its former settings when the new ones are
    // refused. A null param is caught here too.
    if (const u32 error = JpegEncCheckParam(param)) return error;
    JpegEncSetSize(*static_cast<JpegEncHandle*>(handle), param->tCodec);
    return 0;
}

u32 JpegEncGetVersion(char* buffer, s32 length, s32* textLength) {
    constexpr u32 kError = kErrors["ERR_VID_JPEGENC_GET_VERSION"];
    return WriteVersionText("JpegEncoder Version: video.jpegenc_v100.1.011", buffer, length, textLength,
                            {kError, kError, kError});
}

u32 JpegEncGetStatus(void* handle, VidEncParam* param) {
    if (!handle || !param) return kErrors["ERR_VID_JPEGENC_GETSTATUS_INPUT_POINT"];
    const JpegEncHandle& encoder = *static_cast<const JpegEncHandle*>(handle);
    // Resets the whole part first, so that fields not filled below do not keep what the caller had
    // in them.
    param->tCodec = {};
    param->tCodec.u32CodecId = VID_CODEC_JPEG;
    param->tCodec.l32Width = encoder.l32Width;
    param->tCodec.l32Height = encoder.l32Height;
    param->tCodec.l32ToolFlags = static_cast<s32>(encoder.u32Quality);
    return 0;
}

u32 JpegEncDebug(void*, const char*) {
    return 0;
}

u32 JpegEncAnalyzeErrorCode(u32 code, s32 length, char* buffer) {
    return kErrors.Analyze(code, length, buffer);
}

// The parameters are only tested for null: the instance holds no picture-sized buffers, so its
// size is the same for all pictures. The answer is never below kPromisedMemSize.
u32 JpegEncGetMemSize(const VidEncParam* param, s32* bytes) {
    if (!param || !bytes) return kErrors["ERR_VID_JPEGENC_GETMEMSIZE_INPUT_POINT"];
    MemoryPlan plan = MemoryPlan::Counting();
    PlanMemory(plan, nullptr);
    *bytes = std::max(kPromisedMemSize, static_cast<s32>(plan.Bytes()));
    return 0;
}

constexpr VidEncoderOps kOperations = {JpegEncOpen,     JpegEncProcess,          JpegEncClose,
                                       JpegEncSetParam, JpegEncGetVersion,       JpegEncGetStatus,
                                       JpegEncDebug,    JpegEncAnalyzeErrorCode, JpegEncGetMemSize};

}  // namespace
}  // namespace jpegenc

const VidEncoderDesc JPEG_ENC = {VID_CODEC_JPEG, &jpegenc::kOperations, "JPEG_ENC"};

}  // namespace orv
