// The module's operations.
#include <algorithm>
#include <utility>

#include "common/version/version_text.h"
#include "h263dec/include/decoder.h"
#include "h263dec/include/kernels.h"
#include "runtime/include/codec_module.h"
#include "runtime/include/memory_plan.h"

namespace orv {
namespace h263dec {
namespace {

constexpr u32 kBadSize = kErrors["ERR_VID_H263DEC_OPEN_INPUT_WIDTH_HEIGHT"];

// 600 lines are 37.5 macroblocks, so the buffers are made for 608. GetMemSize and Open both ask
// here, which keeps the bytes counted and the blocks taken on one size.
PictureSize OpenSizeOf(const VidDecParam& param) {
    const PictureSize size = {param.tCodec.l32MaxWidth, param.tCodec.l32MaxHeight};
    return size == kSvga ? kCodedSvga : size;
}

// The blocks beside the instance record. Returns the error of the first that could not be had.
u32 PlanBuffers(MemoryPlan& plan, H263DecHandle& decoder) {
    // One list of blocks serves to count, to take and to release them, so the three agree.
    // openSize must be set before the call, as the sizes come from it.
    const auto [width, height] = decoder.openSize;
    plan.Block(&decoder.frameBlocks[0], H263DecFrame::Bytes(width, height));
    plan.Block(&decoder.frameBlocks[1], H263DecFrame::Bytes(width, height));
    plan.Block(&decoder.mbInfo, mpeg::MacroblocksOf(width) * mpeg::MacroblocksOf(height));
    if (!decoder.frameBlocks[0]) return kErrors["ERR_VID_H263DEC_MALLOC_CUR_FRAME"];
    if (!decoder.frameBlocks[1]) return kErrors["ERR_VID_H263DEC_MALLOC_REF_FRAME"];
    // Both frames are there by now, so a failed plan is put down to the macroblock records.
    return plan.Failed() ? kErrors["ERR_VID_H263DEC_MALLOC_CTX_INFO"] : 0;
}

// The record goes last, since PlanBuffers still reads the size and the pointers from it. Open also
// comes here when some blocks could not be had.
void Release(H263DecHandle* decoder) {
    MemoryPlan plan = MemoryPlan::Releasing(decoder->manager);
    PlanBuffers(plan, *decoder);
    plan.Block(&decoder, 1);
}

// One column and one row more are counted than the picture has: 352 by 288 gives 36 * 23 * 19 =
// 15732 bytes of records.
s64 PromisedBytes(PictureSize size) {
    constexpr s64 kPerMacroblock = 36, kFixed = 1040;
    const s64 records = kPerMacroblock * (mpeg::MacroblocksOf(size.width) + 1) * (mpeg::MacroblocksOf(size.height) + 1);
    return records + 2 * H263DecFrame::Bytes(size.width, size.height) + kFixed;
}

u32 H263DecoderGetMemSize(const VidDecParam* param, s32* bytes) {
    if (!param || !bytes) return kErrors["ERR_VID_H263DEC_GETMEMSIZE_INPUT_POINT"];
    H263DecHandle sized = {};
    sized.openSize = OpenSizeOf(*param);
    if (!mpeg::IsCountableSize(sized.openSize.width, sized.openSize.height)) return kBadSize;
    MemoryPlan plan = MemoryPlan::Counting();
    plan.Block<H263DecHandle>(nullptr, 1);
    // The error is dropped, as only the sum counts here; the larger of it and the promise is
    // answered.
    PlanBuffers(plan, sized);
    *bytes = static_cast<s32>(std::max(PromisedBytes(sized.openSize), plan.Bytes()));
    return 0;
}

u32 H263DecoderOpen(void** handle, const VidDecParam* param, VideoManager* manager) {
    if (!handle || !param || !manager) return kErrors["ERR_VID_H263DEC_OPEN_INPUT_POINT"];
    const PictureSize size = OpenSizeOf(*param);
    if (!mpeg::IsOpenSize(size.width, size.height)) return kBadSize;
    H263DecHandle* decoder = nullptr;
    MemoryPlan plan = MemoryPlan::Taking(manager);
    plan.Block(&decoder, 1);
    if (!decoder) return kErrors["ERR_VID_H263DEC_MALLOC_DEC_HANDLE"];
    *decoder = {};
    // Set before PlanBuffers, which sizes the blocks by openSize, and before a possible Release,
    // which needs the manager.
    decoder->manager = manager;
    decoder->openSize = size;
    decoder->hostRoom = {size.width, size.height};
    if (const u32 error = PlanBuffers(plan, *decoder)) {
        Release(decoder);
        return error;
    }
    // frameBlocks keeps the addresses for Release, while current and reference trade places after
    // each good picture.
    decoder->current.pu8Base = decoder->frameBlocks[0];
    decoder->reference.pu8Base = decoder->frameBlocks[1];
    H263DecGlobalInit();
    *handle = decoder;
    return 0;
}

// A picture that fails leaves the reference picture as it was.
u32 DecodePicture(H263DecHandle& decoder, VidDecOutput& output) {
    const PictureHeader& header = decoder.header;
    if (header.type != PICTURE_I && header.type != PICTURE_P) return kErrors["ERR_VID_H263DEC_UNSUPPORT_FRAME_TYPE"];
    const bool intra = header.type == PICTURE_I;
    const PictureSize shown = header.size == kCodedSvga ? kSvga : header.size;
    const mpeg::HostPicture picture = {output.pu8Picture, shown.width, shown.height};
    output.l32PictureType = intra ? VID_PICTURE_I : VID_PICTURE_P;
    if (const u32 error = intra ? H263DecDecodeIFrame(decoder, picture) : H263DecDecodePFrame(decoder, picture))
        return error;
    // The new picture becomes the reference, and the old reference's buffer is written next.
    // referenceSize takes the coded size, 608 lines for SVGA, whereas the host is told 600.
    std::swap(decoder.current, decoder.reference);
    decoder.referenceSize = header.size;
    output.l32Width = shown.width;
    output.l32Height = shown.height;
    return 0;
}

u32 H263DecoderProcess(void* handle, VidDecInput* input, VidDecOutput* output) {
    constexpr u32 kNullPointer = kErrors["ERR_VID_H263DEC_PROC_INPUT_POINT"];
    if (!handle || !input || !output) return kNullPointer;
    // No picture is held back, so a flush is answered at once, before the check of stream and
    // picture, which may then be null.
    if (input->u8Flush == 1) {
        output->u8LastPicture = 1;
        return VID_NO_PICTURE;
    }
    if (!input->pu8Stream || !output->pu8Picture) return kNullPointer;
    output->u32UserValue = input->u32UserValue;

    H263DecHandle& decoder = *static_cast<H263DecHandle*>(handle);
    decoder.reader = BitReader(input->pu8Stream, std::max(input->l32Length, 0));
    if (const u32 error = H263DecDecodePictureHeader(decoder)) return error;
    if (const u32 error = DecodePicture(decoder, *output)) return error;
    // On success the host learns how many whole bytes were used: 1003 bits give 125. After an
    // error the length is left as it came.
    input->l32Length = static_cast<s32>(decoder.reader.Position() / 8);
    return 0;
}

u32 H263DecoderClose(void* handle) {
    if (!handle) return kErrors["ERR_VID_H263DEC_CLOSE_INPUT_POINT"];
    Release(static_cast<H263DecHandle*>(handle));
    return 0;
}

// Moves only the host's limit, which CheckSize applies from the next picture header on; the
// buffers keep the size of Open. Null arguments are ignored and still give 0.
u32 H263DecoderSetParam(void* handle, const VidDecParam* param) {
    if (handle && param)
        static_cast<H263DecHandle*>(handle)->hostRoom = {param->tCodec.l32MaxWidth, param->tCodec.l32MaxHeight};
    return 0;
}

u32 H263DecoderGetVersion(char* buffer, s32 length, s32* textLength) {
    constexpr u32 kNullPointer = kErrors["ERR_VID_H263DEC_GET_VERSION_INPUT_POINT"];
    return WriteVersionText("Version: video.h263dec_v301.008", buffer, length, textLength,
                            {kNullPointer, kNullPointer, kErrors["ERR_VID_H263DEC_GET_VERSION"]});
}

u32 H263DecoderGetStatus(void* handle, VidDecParam* param) {
    if (!handle || !param) return kErrors["ERR_VID_H263DEC_GETSTATUS_INPUT_POINT"];
    // This is the coded size: a decoder opened with 800 by 600 answers 608 lines.
    const PictureSize size = static_cast<const H263DecHandle*>(handle)->openSize;
    param->tCodec.u32CodecId = VID_CODEC_H263;
    param->tCodec.l32MaxWidth = size.width;
    param->tCodec.l32MaxHeight = size.height;
    return 0;
}

u32 H263DecoderDebug(void*, const char*) {
    return 0;
}

u32 H263DecoderAnalyzeErrorCode(u32 code, s32 length, char* buffer) {
    return kErrors.Analyze(code, length, buffer);
}

// The entries go by position, so their order must be that of the fields in VidDecoderOps.
constexpr VidDecoderOps kOperations = {H263DecoderOpen,     H263DecoderProcess,          H263DecoderClose,
                                       H263DecoderSetParam, H263DecoderGetVersion,       H263DecoderGetStatus,
                                       H263DecoderDebug,    H263DecoderAnalyzeErrorCode, H263DecoderGetMemSize};

}  // namespace
}  // namespace h263dec

const VidDecoderDesc H263_DEC = {VID_CODEC_H263, &h263dec::kOperations, "H263_DEC"};

}  // namespace orv
