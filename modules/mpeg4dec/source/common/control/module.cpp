// The module's operations.
#include <algorithm>
#include <utility>

#include "common/params/param_items.h"
#include "common/version/version_text.h"
#include "mpeg4dec/include/decoder.h"
#include "runtime/include/codec_module.h"
#include "runtime/include/dec_deinterlace.h"
#include "runtime/include/memory_plan.h"

namespace orv {
namespace mpeg4dec {
namespace {

constexpr u32 kBadSize = kErrors["ERR_VID_MPEG4DEC_INI_WIDTH_HEIGHT"];

// The blocks beside the instance record. Returns the error of the first that could not be had.
u32 PlanBuffers(MemoryPlan& plan, MP4DecHandle& decoder) {
    // The same list of blocks serves to count, to take and to release, according to the plan, so a
    // buffer added here is covered in all three. Only Open heeds the returned error.
    const s32 width = decoder.l32OpenWidth, height = decoder.l32OpenHeight;
    const s64 columns = mpeg::MacroblocksOf(width);
    plan.Block(&decoder.apu8FrameBuf[0], MP4DecFrame::Bytes(width, height));
    plan.Block(&decoder.apu8FrameBuf[1], MP4DecFrame::Bytes(width, height));
    plan.Block(&decoder.ptMbInfoOrigin, columns * mpeg::MacroblocksOf(height));
    // Two rows of macroblocks are enough, since prediction reaches no further than the row above;
    // PredictorsAt picks the row by its parity.
    plan.Block(&decoder.intraPredictors, 2 * columns);
    if (!decoder.apu8FrameBuf[0]) return kErrors["ERR_VID_MPEG4DEC_MALLOC_CUR_FRAME"];
    if (!decoder.apu8FrameBuf[1]) return kErrors["ERR_VID_MPEG4DEC_MALLOC_REF_FRAME"];
    return plan.Failed() ? kErrors["ERR_VID_MPEG4DEC_MALLOC_CTX_INFO"] : 0;
}

// Works from the manager and the opening size kept in the record, so these must stay as Open set
// them. The record itself goes last, because PlanBuffers still reads the size and the pointers
// from it. Open also calls this when only some of the buffers could be had.
void Release(MP4DecHandle* decoder) {
    MemoryPlan plan = MemoryPlan::Releasing(decoder->ptManager);
    PlanBuffers(plan, *decoder);
    plan.Block(&decoder, 1);
}

// The decoder never deinterlaces, but checks the item and counts memory for it as the other decoders do: when the item
// is given, and for the sizes of television when there are no items at all.
bool CountsOnDeinterlacing(const VidDecCodecPart& codec) {
    // Once there is a list of items, the list alone decides, whatever the size.
    if (codec.ptExtension) return FindParamItem<VidDeinterlaceItem>(codec.ptExtension, VID_ITEM_DEC_DEINTERLACE);
    const s32 width = codec.l32MaxWidth, height = codec.l32MaxHeight;
    const bool television = (width == 720 || width == 704 || width == 352) && (height == 480 || height == 576);
    // So 704x480 and 1920x1080 count, but 352x288 does not.
    return television || (width >= 720 && height >= 576);
}

// A missing item passes; one that is present must hold a mode from 0 to DEC_DEINTERLACE_MODES - 1.
u32 CheckDeinterlaceMode(const VidDecCodecPart& codec) {
    const auto* item = FindParamItem<VidDeinterlaceItem>(codec.ptExtension, VID_ITEM_DEC_DEINTERLACE);
    const bool known = !item || (item->l32Mode >= 0 && item->l32Mode < DEC_DEINTERLACE_MODES);
    return known ? 0 : kErrors["ERR_VID_MPEG4DEC_DI_MODE"];
}

// A fixed formula, independent of what PlanBuffers asks for. For 720x576 its share for
// deinterlacing is 720 * (288 + 10) + 16 = 214576 bytes.
s64 PromisedBytes(const VidDecCodecPart& codec) {
    constexpr s64 kPerMacroblock = 240, kFixed = 2784;
    const s32 width = codec.l32MaxWidth, height = codec.l32MaxHeight;
    const s64 records = kPerMacroblock * (mpeg::MacroblocksOf(width) + 1) * (mpeg::MacroblocksOf(height) + 1);
    const s64 deinterlacing = CountsOnDeinterlacing(codec) ? s64{width} * (height / 2 + 10) + 16 : 0;
    return records + 2 * MP4DecFrame::Bytes(width, height) + deinterlacing + kFixed;
}

// Goes through the same blocks as Open, the record first and then the buffers, on a plan that only
// counts. The answer is the larger of that count and the formula of PromisedBytes.
u32 Mp4vDecoderGetMemSize(const VidDecParam* param, s32* bytes) {
    if (!param || !bytes) return kErrors["ERR_VID_MPEG4DEC_GETMEMSIZE_INPUT_POINT"];
    MP4DecHandle sized = {};
    sized.l32OpenWidth = param->tCodec.l32MaxWidth;
    sized.l32OpenHeight = param->tCodec.l32MaxHeight;
    if (!mpeg::IsCountableSize(sized.l32OpenWidth, sized.l32OpenHeight)) return kBadSize;
    MemoryPlan plan = MemoryPlan::Counting();
    plan.Block<MP4DecHandle>(nullptr, 1);
    PlanBuffers(plan, sized);
    *bytes = static_cast<s32>(std::max(PromisedBytes(param->tCodec), plan.Bytes()));
    return 0;
}

// The size is checked first, because the later checks calculate with it.
u32 CheckOpenParam(const VidDecCodecPart& codec) {
    if (!mpeg::IsOpenSize(codec.l32MaxWidth, codec.l32MaxHeight)) return kBadSize;
    if (const u32 error = CheckDeinterlaceMode(codec)) return error;
    if (CountsOnDeinterlacing(codec) && DecDeinterlaceWorkBytes(codec.l32MaxWidth) + 16 > kScratchBytes)
        return kErrors["ERR_VID_MPEG4DEC_FAST_MEM_DITEMPBUF"];
    return 0;
}

// Checks everything that needs no memory, then takes the record and then its buffers. The handle
// is written only at the very end, so a caller sees no half-built decoder.
u32 Mp4vDecoderOpen(void** handle, const VidDecParam* param, VideoManager* manager) {
    if (!handle || !param || !manager) return kErrors["ERR_VID_MPEG4DEC_OPEN_INPUT_POINT"];
    if (const u32 error = CheckOpenParam(param->tCodec)) return error;
    MP4DecHandle* decoder = nullptr;
    MemoryPlan plan = MemoryPlan::Taking(manager);
    plan.Block(&decoder, 1);
    if (!decoder) return kErrors["ERR_VID_MPEG4DEC_MALLOC_DEC_HANDLE"];
    *decoder = {};
    // Manager and size must be in the record before PlanBuffers runs: it calculates from the size,
    // and Release needs both if a buffer is missing.
    decoder->ptManager = manager;
    decoder->l32OpenWidth = param->tCodec.l32MaxWidth;
    decoder->l32OpenHeight = param->tCodec.l32MaxHeight;
    decoder->hostRoom = {param->tCodec.l32MaxWidth, param->tCodec.l32MaxHeight};
    if (const u32 error = PlanBuffers(plan, *decoder)) {
        Release(decoder);
        return error;
    }
    decoder->tCurFrame.pu8Base = decoder->apu8FrameBuf[0];
    decoder->tRefFrame.pu8Base = decoder->apu8FrameBuf[1];
    // Until a video object layer has been accepted, this is the error that Process returns for a
    // VOP.
    decoder->l32VolStatus = kErrors["ERR_VID_MPEG4DEC_VOL_NOT_FOUND"];
    // Remembered from here, so that SetParam checks the mode by the parameters of Open and not by
    // its own.
    decoder->checksDeinterlaceMode = CountsOnDeinterlacing(param->tCodec);
    Mp4DecGlobalInit();
    *handle = decoder;
    return 0;
}

void PrepareOutput(MP4DecHandle& decoder, u32 flags, u8* picture) {
    constexpr u32 kFilterLevelMask = 0xF, kLastStrongLevel = 2;
    // Levels 0 to 2 give a threshold of 10, levels 3 to 15 one of 30.
    decoder.l32FilterQuantThr = (flags & kFilterLevelMask) > kLastStrongLevel ? 30 : 10;
    // An I-VOP is put out whenever there is a picture to write to, even under
    // VID_DECFLAG_NO_OUTPUT; the flag holds back the other types only.
    decoder.l32OutputOn = picture && (decoder.vop.s16VopType == VOP_I || !(flags & VID_DECFLAG_NO_OUTPUT));
    decoder.output = {picture, decoder.vol.l32Width, decoder.vol.l32Height};
}

// A VOP that fails leaves the reference picture as it was.
u32 DecodeVop(MP4DecHandle& decoder, VidDecOutput& output) {
    // Nothing is decoded and the frames are not swapped, so the next VOP still predicts from the
    // same reference.
    if (decoder.vop.s16VopType == VOP_NOT_CODED) {
        if (output.pu8Picture) MP4DecOutputPicture(decoder);
        output.l32PictureType = VID_PICTURE_SKIPPED;
        return 0;
    }
    const bool intra = decoder.vop.s16VopType == VOP_I;
    output.l32PictureType = intra ? VID_PICTURE_I : VID_PICTURE_P;
    if (const u32 error = intra ? MP4DecDecodeIVop(decoder) : MP4DecDecodePVop(decoder)) return error;
    // The frame just decoded becomes the reference, and the old reference is the one the next VOP
    // writes over. Errors return before this line, which is what keeps the reference.
    std::swap(decoder.tCurFrame, decoder.tRefFrame);
    return 0;
}

// The order matters: the headers must be parsed before the size is known, the size must fit before
// the VOP is touched, and PrepareOutput needs the type of the VOP.
u32 Mp4vDecoderProcess(void* handle, VidDecInput* input, VidDecOutput* output) {
    constexpr u32 kNullPointer = kErrors["ERR_VID_MPEG4DEC_PROC_INPUT_POINT"];
    if (!handle || !input || !output) return kNullPointer;
    // Answered before the length and the stream are checked, so a flush needs no data. Only the
    // value 1 counts as one.
    if (input->u8Flush == 1) {
        output->u8LastPicture = 1;
        return VID_NO_PICTURE;
    }
    output->u32UserValue = input->u32UserValue;
    const u32 flags = VidDecFlags(*input);
    if (input->l32Length <= 0) return kErrors["ERR_VID_MPEG4DEC_BS_LEN_ZERO"];
    // A missing picture is accepted only if the caller has asked for no output.
    if (!input->pu8Stream || (!output->pu8Picture && !(flags & VID_DECFLAG_NO_OUTPUT))) return kNullPointer;

    MP4DecHandle& decoder = *static_cast<MP4DecHandle*>(handle);
    if (const u32 error = MP4DecParseHeaders(decoder, input->pu8Stream, input->pu8Stream + input->l32Length))
        return error;
    // Holds the outcome of the last layer header, possibly from an earlier call. After a refused
    // layer, VOPs that come without a header keep failing until a good one arrives.
    if (decoder.l32VolStatus) return decoder.l32VolStatus;
    // Checked for every VOP and not just for new layers, since SetParam can shrink the host's room
    // between two calls.
    if (!decoder.hostRoom.Holds(decoder.vol.l32Width, decoder.vol.l32Height))
        return kErrors["ERR_VID_MPEG4DEC_OVER_INIT_SIZE"];
    if (const u32 error = MP4DecParseVopHeader(decoder)) return error;
    PrepareOutput(decoder, flags, output->pu8Picture);
    if (const u32 error = DecodeVop(decoder, *output)) return error;
    output->l32Width = decoder.vol.l32Width;
    output->l32Height = decoder.vol.l32Height;
    output->l32ImageType = VID_IMAGE_FRAME;
    return 0;
}

u32 Mp4vDecoderClose(void* handle) {
    if (!handle) return kErrors["ERR_VID_MPEG4DEC_CLOSE_INPUT_POINT"];
    Release(static_cast<MP4DecHandle*>(handle));
    return 0;
}

// Changes the room of the host's picture only. The buffers keep the size of Open, and so do
// l32OpenWidth and l32OpenHeight, by which Release finds the sizes of the blocks.
u32 Mp4vDecoderSetParam(void* handle, const VidDecParam* param) {
    if (!handle || !param) return kErrors["ERR_VID_MPEG4DEC_SET_PARAM_HANDLE"];
    MP4DecHandle& decoder = *static_cast<MP4DecHandle*>(handle);
    // A refused mode returns before the room is changed.
    if (decoder.checksDeinterlaceMode)
        if (const u32 error = CheckDeinterlaceMode(param->tCodec)) return error;
    decoder.hostRoom = {param->tCodec.l32MaxWidth, param->tCodec.l32MaxHeight};
    return 0;
}

u32 Mp4vDecoderGetVersion(char* buffer, s32 length, s32* textLength) {
    constexpr u32 kError = kErrors["ERR_VID_MPEG4DEC_GET_VERSION"];
    return WriteVersionText("Version: video.mpeg4dec_v501.023", buffer, length, textLength, {kError, kError, kError});
}

// Reports the size given to Open, even if SetParam has set another since.
u32 Mp4vDecoderGetStatus(void* handle, VidDecParam* param) {
    if (!handle || !param) return kErrors["ERR_VID_MPEG4DEC_GETSTATUS_INPUT_POINT"];
    const MP4DecHandle& decoder = *static_cast<const MP4DecHandle*>(handle);
    param->tCodec.u32CodecId = VID_CODEC_MPEG4;
    param->tCodec.l32MaxWidth = decoder.l32OpenWidth;
    param->tCodec.l32MaxHeight = decoder.l32OpenHeight;
    return 0;
}

u32 Mp4vDecoderDebug(void*, const char*) {
    return 0;
}

u32 Mp4DecAnalyzeErrorCode(u32 code, s32 length, char* buffer) {
    return kErrors.Analyze(code, length, buffer);
}

// Filled by position, so the order must follow the members of VidDecoderOps.
constexpr VidDecoderOps kOperations = {Mp4vDecoderOpen,     Mp4vDecoderProcess,     Mp4vDecoderClose,
                                       Mp4vDecoderSetParam, Mp4vDecoderGetVersion,  Mp4vDecoderGetStatus,
                                       Mp4vDecoderDebug,    Mp4DecAnalyzeErrorCode, Mp4vDecoderGetMemSize};

}  // namespace
}  // namespace mpeg4dec

const VidDecoderDesc MPEG4_DEC = {VID_CODEC_MPEG4, &mpeg4dec::kOperations, "MPEG4_DEC"};

}  // namespace orv
