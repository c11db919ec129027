// The module's operations, but for Process.
#include <memory>

#include "common/params/param_items.h"
#include "common/version/version_text.h"
#include "h265dec/include/decoder.h"
#include "h265dec/include/errors.h"
#include "h265dec/include/kernels.h"
#include "runtime/include/codec_module.h"
#include "runtime/include/dec_workers.h"

namespace orv::h265dec {
namespace {

// The longest input: for pictures up to full HD, and for larger ones.
constexpr s32 kSmallBufferBytes = 1 << 20, kLargeBufferBytes = 4 << 20;

H265DecConfig MakeConfig(const VidDecParam& param) {
    const s32 width = Clip3(0, kMaxSide, param.tCodec.l32MaxWidth);
    const s32 height = Clip3(0, kMaxSide, param.tCodec.l32MaxHeight);
    const s64 codedPixels = s64{AlignUp(width, kMaxCtbSize)} * AlignUp(height, kMaxCtbSize);
    const bool threaded = DecWorkersWanted(param) && DecUsesWorkers(codedPixels);
    return {.l32MaxWidth = width,
            .l32MaxHeight = height,
            .l32BufferBytes = s64{width} * height > 1920 * 1088 ? kLargeBufferBytes : kSmallBufferBytes,
            .l32Contexts = threaded ? DecWorkerCount(param) + 1 : 1};
}

// A context and its copy of an access unit lie in one block.
s64 ContextBytes(const H265DecConfig& config) {
    return s64{sizeof(H265DecContext)} + config.l32BufferBytes;
}

u32 H265DecoderOpenContext(H265DecMTDecoder& decoder, H265DecContext*& context) {
    void* const memory =
        VideoManagerSlowMalloc(decoder.ptManager, ContextBytes(decoder.tConfig), alignof(H265DecContext));
    if (!memory) return kErrors["ERR_VID_H265DEC_FASTMEM_PERSIST_PTDECODER"];
    context = std::construct_at(static_cast<H265DecContext*>(memory));
    context->pu8Records = reinterpret_cast<u8*>(context + 1);
    return 0;
}

void H265DecoderCloseContext(H265DecContext* context, VideoManager* manager) {
    UnitDec(*context, manager);
    VideoManagerSlowFree(manager, context);
}

u32 OpenContexts(H265DecMTDecoder& decoder) {
    const s32 count = decoder.tConfig.l32Contexts;
    for (s32 i = 0; i < count; ++i)
        if (const u32 error = H265DecoderOpenContext(decoder, decoder.aptContext[i])) return error;
    if (count > 1 && !decoder.tRing.Open(H265DecoderProcessContext, decoder.aptContext, count))
        return kErrors["ERR_VID_H265DEC_CREAT_THREAD"];
    return 0;
}

u32 H265DecoderClose(void* handle) {
    auto* const decoder = static_cast<H265DecMTDecoder*>(handle);
    if (!decoder) return kErrors["ERR_VID_H265DEC_CLOSE_INPUT_PARAM"];
    decoder->tRing.Close();
    for (H265DecContext* context : decoder->aptContext)
        if (context) H265DecoderCloseContext(context, decoder->ptManager);
    H265DecUninitDpbFrames(decoder->tDpb, decoder->ptManager);
    VideoManagerSlowFree(decoder->ptManager, decoder);
    return 0;
}

// Nothing changes but the size of the pictures that the host can take.
u32 H265DecoderSetParam(void* handle, const VidDecParam* param) {
    if (auto* const decoder = static_cast<H265DecMTDecoder*>(handle); decoder && param) {
        decoder->l32HostWidth = std::min(param->tCodec.l32MaxWidth, decoder->tConfig.l32MaxWidth);
        decoder->l32HostHeight = std::min(param->tCodec.l32MaxHeight, decoder->tConfig.l32MaxHeight);
        // Senders of 800x600 code 608 lines and do not crop them; the buffers have room for these.
        if (decoder->l32HostWidth == 800 && decoder->l32HostHeight == 600) decoder->l32HostHeight = 608;
    }
    return 0;
}

u32 H265DecoderOpen(void** handle, const VidDecParam* param, VideoManager* manager) {
    if (!handle) return kErrors["ERR_VID_H265DEC_INIT_INPUT_PPVHANDLE"];
    if (!param) return kErrors["ERR_VID_H265DEC_INIT_INPUT_PTDECPARAM"];
    if (!manager) return kErrors["ERR_VID_H265DEC_INIT_INPUT_PVMENHANDLE"];
    for (const u32 type :
         {VID_ITEM_DEC_VALID_MAP, VID_ITEM_DEC_DEINTERLACE, VID_ITEM_DEC_STRUCT_HINT, VID_ITEM_DEC_DIGEST_CHECK})
        if (FindParamItem<VidParamItem>(param->tCodec.ptExtension, type))
            return kErrors["ERR_VID_H265DEC_RESERVED_UNSPPORTTED"];
    H265DecGlobalInit();
    DecTellWorkerCount(*param);

    void* const memory = VideoManagerSlowMalloc(manager, sizeof(H265DecMTDecoder), alignof(H265DecMTDecoder));
    if (!memory) return kErrors["ERR_VID_H265DEC_FASTMEM_PERSIST_MTDECODER"];
    H265DecMTDecoder* const decoder = std::construct_at(static_cast<H265DecMTDecoder*>(memory));
    decoder->ptManager = manager;
    decoder->tConfig = MakeConfig(*param);
    H265DecoderSetParam(decoder, param);
    if (const u32 error = OpenContexts(*decoder)) {
        H265DecoderClose(decoder);
        return error;
    }
    *handle = decoder;
    return 0;
}

u32 H265DecoderGetVersion(char* buffer, s32 length, s32* textLength) {
    constexpr u32 kError = kErrors["ERR_VID_H265DEC_GET_VERSION"];
    return WriteVersionText("Version: video.h265dec_v100.0050", buffer, length, textLength, {kError, kError, kError});
}

u32 H265DecoderAnalyzeErrorCode(u32 code, s32 length, char* buffer) {
    return kErrors.Analyze(code, length, buffer);
}

// The figure that hosts reckon with. It allows a context this much beside its stream buffer, and leaves a whole stream
// buffer for the instance.
constexpr s32 kContextAllowance = 64440;
constexpr s32 kBytesPer16Lines = 552, kFixedBytes = 227048;  // parts of that figure which nothing here needs
static_assert(sizeof(H265DecContext) + alignof(H265DecContext) <= kContextAllowance);
static_assert(sizeof(H265DecMTDecoder) + alignof(H265DecMTDecoder) <= kSmallBufferBytes);

u32 H265DecoderGetMemSize(const VidDecParam* param, s32* bytes) {
    if (!param || !bytes) return kErrors["ERR_VID_H265DEC_GETMEMSIZE_INPUT_PTR"];
    const H265DecConfig config = MakeConfig(*param);
    const s32 rowTerm = AlignUp(config.l32MaxHeight, kMaxCtbSize) / 16 * kBytesPer16Lines;
    const s32 buffer = config.l32BufferBytes;
    *bytes = DecWorkersCounted(*param) * (rowTerm + buffer + kContextAllowance) + 2 * buffer + rowTerm + kFixedBytes;
    return 0;
}

constexpr VidDecoderOps kOperations = {H265DecoderOpen,
                                       H265DecoderProcess,
                                       H265DecoderClose,
                                       H265DecoderSetParam,
                                       H265DecoderGetVersion,
                                       nullptr,
                                       nullptr,
                                       H265DecoderAnalyzeErrorCode,
                                       H265DecoderGetMemSize};

}  // namespace
}  // namespace orv::h265dec

namespace orv {
constexpr VidDecoderDesc H265_DEC = {VID_CODEC_H265, &h265dec::kOperations, "H265_DEC"};
}  // namespace orv
