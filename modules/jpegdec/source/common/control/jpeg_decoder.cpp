// The module's operations.
#include "jpegdec/include/jpeg_decoder.h"

#include <algorithm>
#include <utility>

#include "common/version/version_text.h"
#include "jpegdec/include/jpeg_idct.h"
#include "runtime/include/codec_module.h"
#include "runtime/include/memory_plan.h"

namespace orv {
namespace jpegdec {
namespace {

constexpr s32 kPromisedMemSize = 9462;
// With 32-bit pointers the instance and 16 bytes more must fit into the promised size; with 64-bit
// pointers this is not demanded.
static_assert(sizeof(void*) == 8 || sizeof(JpegDecHandle) + 16 <= kPromisedMemSize);

// Opening, closing and counting all go through this one plan, so they agree on the memory. A new
// block belongs here.
void PlanMemory(MemoryPlan& plan, JpegDecHandle** decoder) {
    plan.Block(decoder, 1);
}

u32 JpegDecCheckParam(const VidDecParam* param) {
    if (!param) return kErrors["ERR_VID_JPEGDEC_SETPARAM_INPUT_POINT"];
    // The lowest bit of the combined value is set when either size is odd. Zero and negative sizes
    // pass; JpegDecReset turns negative ones into 0.
    const bool odd = (param->tCodec.l32MaxWidth | param->tCodec.l32MaxHeight) & 1;
    return odd ? kErrors["ERR_VID_JPEGDEC_WIDTH_HEIGHT"] : 0;
}

void JpegDecReset(JpegDecHandle& decoder, const VidDecCodecPart& codec) {
    decoder.u32MaxWidth = static_cast<u32>(std::max(codec.l32MaxWidth, 0));
    decoder.u32MaxHeight = static_cast<u32>(std::max(codec.l32MaxHeight, 0));
    // Forgets the frame, so the next picture must bring a frame header. The tables stay.
    decoder.tFrame = {};
}

// A field fills every other line, so a field of 240 lines belongs to a picture of 480.
s32 OutputHeight(const JpegDecHandle& decoder) {
    return decoder.tFrame.height * (decoder.l32FieldMode == JPEG_DEC_FRAME ? 1 : 2);
}

u32 JpegDecDecodePicture(JpegDecHandle& decoder, JpegReader reader, u8* picture) {
    // One bit for each component. The picture is done when all three are set, by one common scan
    // or by three of their own.
    constexpr u32 kAllComponents = 0b111;
    JpegDecResetPicture(decoder);
    // Cleared at once, so that any error below leaves no first field behind; the old answer is
    // kept for a second field.
    const bool hadFirstField = std::exchange(decoder.hasFirstField, false);
    for (u32 decoded = 0; decoded != kAllComponents;) {
        JpegScan scan;
        // Headers between scans may change the decoder, so frame and field mode are remembered for
        // the comparison below.
        const JpegFrame frame = decoder.tFrame;
        const s32 fieldMode = decoder.l32FieldMode;
        if (const u32 error = JpegDecParseHeaders(decoder, reader, scan)) return error;
        // With another layout, the scans before would have left parts of the picture unwritten.
        if (decoded != 0 && (decoder.tFrame != frame || decoder.l32FieldMode != fieldMode))
            return kErrors["ERR_VID_JPEGDEC_HEADER_SOF0"];
        // Must come before the scan writes, as the limits are what bounds the picture. A first
        // field of 600 lines needs a maximum height of 1200.
        if (s64{decoder.tFrame.width} > decoder.u32MaxWidth || s64{OutputHeight(decoder)} > decoder.u32MaxHeight)
            return kErrors["ERR_VID_JPEGDEC_MAX_WIDTH_HEIGHT"];
        for (s32 i = 0; i < scan.l32ScanCompNum; ++i) {
            const u32 bit = 1u << scan.components[i].component;
            // A repeated component is refused, which also bounds the loop to three scans.
            if (decoded & bit) return kErrors["ERR_VID_JPEGDEC_HEADER_SOS"];
            decoded |= bit;
        }
        if (const u32 error = JpegDecDecodeScan(decoder, scan, reader, picture)) return error;
        // The scan may end in front of leftover bytes; the next headers have to start at a marker.
        reader.SeekMarker();
        // Another scan needs at least a marker. After the last one nothing more is required, not
        // even an end marker.
        if (decoded != kAllComponents && reader.BytesLeft() < 2) return kErrors["ERR_VID_JPEGDEC_UNEXPECTED_BYTE"];
    }
    decoder.hasFirstField = decoder.l32FieldMode == JPEG_DEC_FIRST_FIELD;
    // A first field waits for its second, and a second field without its first is only half a
    // picture; both answer VID_NO_PICTURE. For the fields to meet, the caller must pass the same
    // picture memory for both.
    const bool lacksFirstField = decoder.l32FieldMode == JPEG_DEC_SECOND_FIELD && !hadFirstField;
    return decoder.hasFirstField || lacksFirstField ? VID_NO_PICTURE : 0;
}

u32 JpegDecOpen(void** handle, const VidDecParam* param, VideoManager* manager) {
    if (!handle || !param || !manager) return kErrors["ERR_VID_JPEGDEC_OPEN_INPUT_POINT"];
    if (const u32 error = JpegDecCheckParam(param)) return error;
    JpegDecHandle* decoder = nullptr;
    MemoryPlan plan = MemoryPlan::Taking(manager);
    PlanMemory(plan, &decoder);
    // The plan must be checked before the instance is written. The caller's handle is set only
    // when everything has succeeded.
    if (plan.Failed()) return kErrors["ERR_VID_JPEGDEC_MALLOC_DEC_HANDLE"];
    *decoder = {};
    decoder->ptMem = manager;
    JpegDecGlobalInit();
    JpegDecReset(*decoder, param->tCodec);
    *handle = decoder;
    return 0;
}

u32 JpegDecProcess(void* handle, VidDecInput* input, VidDecOutput* output) {
    if (!handle || !input || !output) return kErrors["ERR_VID_JPEGDEC_PROC_INPUT_POINT"];
    // No picture is held back, so a flush has nothing to deliver and needs no stream.
    if (input->u8Flush == 1) {
        output->u8LastPicture = 1;
        return VID_NO_PICTURE;
    }
    output->u32UserValue = input->u32UserValue;
    if (!input->pu8Stream) return kErrors["ERR_VID_JPEGDEC_PROCESS_PTDECINPUT_BS"];
    if (input->l32Length <= 0) return kErrors["ERR_VID_JPEGDEC_PROCESS_BS_LEN_ZERO"];
    if (!output->pu8Picture) return kErrors["ERR_VID_JPEGDEC_PROC_INPUT_POINT"];
    JpegDecHandle& decoder = *static_cast<JpegDecHandle*>(handle);
    const JpegReader reader(input->pu8Stream, static_cast<size_t>(input->l32Length));
    const u32 result = JpegDecDecodePicture(decoder, reader, output->pu8Picture);
    // Size is reported after errors too: it is that of the last accepted frame header, or 0
    // without one.
    output->l32Width = decoder.tFrame.width;
    output->l32Height = OutputHeight(decoder);
    output->l32ImageType = VID_IMAGE_FRAME;
    return result;
}

u32 JpegDecClose(void* handle) {
    if (!handle) return kErrors["ERR_VID_JPEGDEC_CLOSE_INPUT_POINT"];
    auto* decoder = static_cast<JpegDecHandle*>(handle);
    // The manager is read from the instance before the plan gives the instance back.
    MemoryPlan plan = MemoryPlan::Releasing(decoder->ptMem);
    PlanMemory(plan, &decoder);
    return 0;
}

u32 JpegDecSetParam(void* handle, const VidDecParam* param) {
    if (!handle) return kErrors["ERR_VID_JPEGDEC_SETPARAM_INPUT_POINT"];
    // Checked before the reset, so refused parameters leave the instance as it was.
    if (const u32 error = JpegDecCheckParam(param)) return error;
    JpegDecReset(*static_cast<JpegDecHandle*>(handle), param->tCodec);
    return 0;
}

u32 JpegDecGetVersion(char* buffer, s32 length, s32* textLength) {
    constexpr u32 kError = kErrors["ERR_VID_JPEGDEC_GET_VERSION"];
    return WriteVersionText("video.jpegdec_v300.015", buffer, length, textLength, {kError, kError, kError});
}

u32 JpegDecGetStatus(void* handle, VidDecParam* param) {
    if (!handle || !param) return kErrors["ERR_VID_JPEGDEC_GETSTATUS_INPUT_POINT"];
    const JpegDecHandle& decoder = *static_cast<const JpegDecHandle*>(handle);
    // These are the stored limits: a negative size given at opening comes back as 0.
    param->tCodec = {VID_CODEC_JPEG, 0, static_cast<s32>(decoder.u32MaxWidth), static_cast<s32>(decoder.u32MaxHeight),
                     nullptr};
    return 0;
}

u32 JpegDecDebug(void*, const char*) {
    return 0;
}

u32 JpegDecAnalyzeErrorCode(u32 code, s32 length, char* buffer) {
    return kErrors.Analyze(code, length, buffer);
}

u32 JpegDecGetMemSize(const VidDecParam* param, s32* bytes) {
    if (!param || !bytes) return kErrors["ERR_VID_JPEGDEC_GETMEMSIZE_INPUT_POINT"];
    // Only adds up the sizes; no instance exists, so the plan gets no place to put one.
    MemoryPlan plan = MemoryPlan::Counting();
    PlanMemory(plan, nullptr);
    *bytes = std::max(kPromisedMemSize, static_cast<s32>(plan.Bytes()));
    return 0;
}

// The entries are matched by position, so their order must follow the members of VidDecoderOps.
constexpr VidDecoderOps kOperations = {JpegDecOpen,     JpegDecProcess,          JpegDecClose,
                                       JpegDecSetParam, JpegDecGetVersion,       JpegDecGetStatus,
                                       JpegDecDebug,    JpegDecAnalyzeErrorCode, JpegDecGetMemSize};

}  // namespace
}  // namespace jpegdec

const VidDecoderDesc JPEG_DEC = {VID_CODEC_JPEG, &jpegdec::kOperations, "JPEG_DEC"};

}  // namespace orv
