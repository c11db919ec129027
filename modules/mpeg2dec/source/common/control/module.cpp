// The module's operations.
#include <algorithm>
#include <new>

#include "common/version/version_text.h"
#include "mpeg2dec/include/decoder.h"
#include "mpeg2dec/include/kernels.h"
#include "runtime/include/codec_module.h"
#include "runtime/include/memory_plan.h"

namespace orv {
namespace mpeg2dec {
namespace {

constexpr u32 kBadSize = kErrors["ERR_VID_MPEG2DEC_INI_WIDTH_HEIGHT"];

// What GetMemSize answers beside the frames.
constexpr s64 kPromisedFixedBytes = 7104;
// Mpeg2DecGetMemSize adds this figure to the frames, so a handle that outgrows it stops the build.
static_assert(sizeof(Mpeg2DecHandle) + 2 * 16 <= kPromisedFixedBytes);

// Counting, taking and releasing all go through this one list, so they cannot disagree about the
// blocks. The handle must stay first: Mpeg2DecOpen tells from it which of the two could not be
// had.
void PlanMemory(MemoryPlan& plan, Mpeg2DecHandle** decoder, u8** frameStore, s32 maxWidth, s32 maxHeight) {
    plan.Block(decoder, 1);
    plan.Block(frameStore, FrameStoreBytes(maxWidth, maxHeight));
}

// Works on its own copies of the pointers, so the frame store can still be found when the handle
// that holds its address is gone.
void Release(VideoManager* manager, Mpeg2DecHandle* decoder, u8* frameStore) {
    MemoryPlan plan = MemoryPlan::Releasing(manager);
    PlanMemory(plan, &decoder, &frameStore, 0, 0);
}

u32 Mpeg2DecGetMemSize(const VidDecParam* param, s32* bytes) {
    if (!param || !bytes) return kErrors["ERR_VID_MPEG2DEC_GETMEMSIZE_INPUT_POINT"];
    const s32 width = param->tCodec.l32MaxWidth, height = param->tCodec.l32MaxHeight;
    if (!mpeg::IsCountableSize(width, height)) return kBadSize;
    // The larger of a plain formula and the real plan is answered, because the store rounds the
    // height up to 32 lines. For 1920x1080 the formula gives 9331200 + 7104 = 9338304 bytes, but
    // the frames alone take 1920 * 1088 * 9 / 2 = 9400320, so there the plan decides.
    MemoryPlan plan = MemoryPlan::Counting();
    PlanMemory(plan, nullptr, nullptr, width, height);
    *bytes = static_cast<s32>(std::max(s64{width} * height * 9 / 2 + kPromisedFixedBytes, plan.Bytes()));
    return 0;
}

u32 Mpeg2DecOpen(void** handle, const VidDecParam* param, VideoManager* manager) {
    if (!handle || !param || !manager) return kErrors["ERR_VID_MPEG2DEC_OPEN_INPUT_POINT"];
    const s32 width = param->tCodec.l32MaxWidth, height = param->tCodec.l32MaxHeight;
    if (!mpeg::IsOpenSize(width, height)) return kBadSize;
    Mpeg2DecHandle* decoder = nullptr;
    u8* frameStore = nullptr;
    MemoryPlan plan = MemoryPlan::Taking(manager);
    PlanMemory(plan, &decoder, &frameStore, width, height);
    // Release leaves the local pointers alone, so afterwards a handle that is not null still means
    // that it was the frame store that failed.
    if (plan.Failed()) {
        Release(manager, decoder, frameStore);
        return decoder ? kErrors["ERR_VID_MPEG2DEC_MALLOC_REF_FRAME"] : kErrors["ERR_VID_MPEG2DEC_MALLOC_DEC_HANDLE"];
    }
    // Gives every field its zero before the first use: no references, no layout, no output. The
    // host's handle is written only at the end, so a failed Open leaves it untouched.
    new (decoder) Mpeg2DecHandle{};
    decoder->frameStore = frameStore;
    decoder->maxWidth = width;
    decoder->maxHeight = height;
    decoder->hostRoom = {width, height};
    decoder->manager = manager;
    Mpeg2DecGlobalInit();
    *handle = decoder;
    return 0;
}

// Up to the end of the first frame that the data completes.
u32 DecodeFrame(Mpeg2DecHandle& decoder, Units units, u32 userValue, VidDecOutput& output) {
    constexpr s32 kMostPictures = 3;  // a field that has lost its partner, and a pair
    u32 answer = VID_NO_PICTURE;
    for (s32 i = 0; i < kMostPictures && answer == VID_NO_PICTURE; ++i) {
        // VID_NO_PICTURE from here means that the data is used up, and ends the loop. The same
        // answer from Mpeg2DecDecodePicture means that no frame is finished yet, and lets the loop
        // go on to the next picture.
        answer = Mpeg2DecGetHeaders(decoder.headers, units);
        if (answer) break;
        answer = Mpeg2DecDecodePicture(decoder, units, userValue, output);
    }
    // A sequence end right behind the frame is noted but not taken, so that the next call knows of
    // it even if its data begins after it.
    decoder.headers.startsAnew |= units.AtSequenceEnd();
    // Replaced macroblocks turn the answer into an error, although the output record describes a
    // picture.
    const bool damaged = output.l32NoPicture == kDecFilledPicture;
    return damaged ? kErrors["ERR_VID_MPEG2DEC_INVALID_MACADDRESS_INCREMENT"] : answer;
}

u32 Mpeg2DecProcess(void* handle, VidDecInput* input, VidDecOutput* output) {
    constexpr u32 kNullPointer = kErrors["ERR_VID_MPEG2DEC_PROC_INPUT_POINT"];
    if (!handle || !input || !output) return kNullPointer;
    Mpeg2DecHandle& decoder = *static_cast<Mpeg2DecHandle*>(handle);
    // Comes before the test of the stream pointer, so a flush needs no data. Nothing is decoded by
    // it.
    if (input->u8Flush == 1) {
        output->u8LastPicture = 1;
        decoder.headers.startsAnew = true;  // a host that seeks goes on with an I picture from elsewhere
        return VID_NO_PICTURE;
    }
    if (!input->pu8Stream) return kNullPointer;
    // A negative length counts as 0. Empty data is no error: it passes the test below and
    // DecodeFrame answers VID_NO_PICTURE.
    const Units units(input->pu8Stream, input->pu8Stream + std::max(input->l32Length, 0));
    // Without a start code it can only be the rest of a picture.
    if (units.AtEnd() && input->l32Length > 0) return kErrors["ERR_VID_MPEG2DEC_UNEXPECTED_NEXT_START_CODE"];
    return DecodeFrame(decoder, units, input->u32UserValue, *output);
}

u32 Mpeg2DecClose(void* handle) {
    if (!handle) return kErrors["ERR_VID_MPEG2DEC_PROC_INPUT_POINT"];
    auto* decoder = static_cast<Mpeg2DecHandle*>(handle);
    Release(decoder->manager, decoder, decoder->frameStore);
    return 0;
}

// Changes only the room at the host. The frame store keeps its size from Mpeg2DecOpen, so maxWidth
// and maxHeight must not follow. Null arguments are passed over and answered with 0.
u32 Mpeg2DecSetParam(void* handle, const VidDecParam* param) {
    if (handle && param)
        static_cast<Mpeg2DecHandle*>(handle)->hostRoom = {param->tCodec.l32MaxWidth, param->tCodec.l32MaxHeight};
    return 0;
}

u32 Mpeg2DecGetVersion(char* buffer, s32 length, s32* textLength) {
    constexpr u32 kError = kErrors["ERR_VID_MPEG2DEC_GET_VERSION"];
    return WriteVersionText("Version: video.mpeg2dec_v100.007", buffer, length, textLength, {kError, kError, kError});
}

// The size is that of the frames in use, 0 before the first picture.
u32 Mpeg2DecGetStatus(void* handle, VidDecParam* param) {
    if (!handle || !param) return kErrors["ERR_VID_MPEG2DEC_GETSTATUS_INPUT_POINT"];
    const FrameLayout& layout = static_cast<const Mpeg2DecHandle*>(handle)->layout;
    param->tCodec.u32CodecId = VID_CODEC_MPEG2;
    param->tCodec.l32MaxWidth = layout.width;
    param->tCodec.l32MaxHeight = layout.height;
    return 0;
}

u32 Mpeg2DecDebug(void*, const char*) {
    return 0;
}

u32 Mpeg2DecAnalyzeErrorCode(u32 code, s32 length, char* buffer) {
    return kErrors.Analyze(code, length, buffer);
}

// Filled by position, so the order has to match the members of VidDecoderOps.
constexpr VidDecoderOps kOperations = {Mpeg2DecOpen,     Mpeg2DecProcess,          Mpeg2DecClose,
                                       Mpeg2DecSetParam, Mpeg2DecGetVersion,       Mpeg2DecGetStatus,
                                       Mpeg2DecDebug,    Mpeg2DecAnalyzeErrorCode, Mpeg2DecGetMemSize};

}  // namespace
}  // namespace mpeg2dec

// The operations above have internal linkage and are reached from outside through this record.
const VidDecoderDesc MPEG2_DEC = {VID_CODEC_MPEG2, &mpeg2dec::kOperations, "MPEG2_DEC"};

}  // namespace orv
