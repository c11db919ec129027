// The operations of the module, but for decoding.
#include <algorithm>
#include <limits>
#include <memory>

#include "common/version/version_text.h"
#include "runtime/include/codec_module.h"
#include "runtime/include/dec_workers.h"
#include "svacdec/include/decoder.h"
#include "svacdec/include/errors.h"
#include "svacdec/include/kernels.h"

namespace orv::svacdec {
namespace {

bool HasUsableSize(const VidDecParam& param) {
    constexpr s32 kMaxSide = 32768;
    const s32 width = param.tCodec.l32MaxWidth, height = param.tCodec.l32MaxHeight;
    return width > 0 && height > 0 && width <= kMaxSide && height <= kMaxSide;
}

SVACDecConfig MakeConfig(const VidDecParam& param) {
    const s64 width = AlignUp(param.tCodec.l32MaxWidth, 16), height = AlignUp(param.tCodec.l32MaxHeight, 16);
    SVACDecConfig config = {};
    config.l32CodedWidth = static_cast<s32>(width);
    config.l32CodedHeight = static_cast<s32>(height);
    config.l32InputBufSize = param.tCodec.l32MaxWidth * height > kMaxWidth * kMaxMapUnitHeight ? 4 << 20 : 1 << 20;
    config.l32ThreadNum = DecWorkerCount(param);
    config.l32MTEnabled = DecWorkersWanted(param) && DecUsesWorkers(width * height);
    config.l32SubDecoderNum = config.l32MTEnabled ? config.l32ThreadNum + 1 : 1;
    config.u8DiBuffers = DecOutputNeedsBuffers(param, width, height);
    return config;
}

// The arena blocks of an instance but for its own record, which is null while counting.
void PlanParts(MemoryPlan& plan, const SVACDecConfig& config, SVACDecMTDecoder* decoder) {
    plan.Block(decoder ? &decoder->pu8InputBuf : nullptr, config.l32InputBufSize);
    for (s32 i = 0; i < config.l32SubDecoderNum; ++i) {
        plan.Block(decoder ? &decoder->ptSubDecoder[i] : nullptr, 1, alignof(SVACDecSubDecoder));
        if (config.l32MTEnabled) plan.Block(decoder ? &decoder->pu8Bitstream[i] : nullptr, config.l32InputBufSize);
    }
    if (config.u8DiBuffers)
        DecOutputPlan(plan, decoder ? &decoder->tOutput : nullptr, config.l32CodedWidth, config.l32CodedHeight);
}

u32 SVACDecCreateSubDecoder(SVACDecMTDecoder& decoder, s32 index) {
    if (!decoder.ptSubDecoder[index]) return kErrors["ERR_VID_SVACDEC_FASTMEM_PERSIST_PTDECODER"];
    if (decoder.tConfig.l32MTEnabled && !decoder.pu8Bitstream[index]) return kErrors["ERR_VID_SVACDEC_SLOW_MEM_PU8Y"];
    std::construct_at(decoder.ptSubDecoder[index])->pu8Bitstream = decoder.pu8Bitstream[index];
    return 0;
}

// Names the first block that the arena had no room for.
u32 CreateParts(SVACDecMTDecoder& decoder) {
    if (!decoder.pu8InputBuf) return kErrors["ERR_VID_SVACDEC_SLOWMEM_PERSIST_MT_BSBUF"];
    for (s32 i = 0; i < decoder.tConfig.l32SubDecoderNum; ++i)
        if (const u32 error = SVACDecCreateSubDecoder(decoder, i)) return error;
    if (!decoder.tConfig.u8DiBuffers) return 0;
    if (!decoder.tOutput.pu8DiLineBuf) return kErrors["ERR_VID_SVACDEC_SLOWMEM_PERSIST_DI_TMPBUF"];
    return decoder.tOutput.pu8DiPrevFieldBuf ? 0 : kErrors["ERR_VID_SVACDEC_SLOW_MEM_DI_PREFIELD_BUF"];
}

bool StartWorkers(SVACDecMTDecoder& decoder) {
    decoder.l32Threading = decoder.tConfig.l32MTEnabled;
    return !decoder.l32Threading ||
           decoder.tRing.Open(SVACDecRunPicture, decoder.ptSubDecoder, decoder.tConfig.l32SubDecoderNum);
}

u32 Start(const VidDecParam& param, SVACDecMTDecoder& decoder) {
    if (const u32 error = CreateParts(decoder)) return error;
    const s32 width = decoder.tConfig.l32CodedWidth, height = decoder.tConfig.l32CodedHeight;
    decoder.u32CodecId = param.tCodec.u32CodecId;
    decoder.u32OpenWord = static_cast<u32>(param.tCodec.l32UserWord);
    decoder.l32OutWidth = decoder.l32MaxWidth = param.tCodec.l32MaxWidth;
    decoder.l32OutHeight = decoder.l32MaxHeight = param.tCodec.l32MaxHeight;
    const bool television = (width == 352 || width == 720) && (height == 480 || height == 576);
    decoder.tOutput.l32CodingStructure = television ? VID_IMAGE_FIELD : VID_IMAGE_FRAME;
    if (!DecOutputOpen(decoder.tOutput, param)) return kErrors["ERR_VID_SVACDEC_DI_MODE"];
    decoder.tDpb.ptVideoManager = decoder.ptVideoManager;
    decoder.tDpb.u8ValidMap = decoder.tOutput.l32ValidMapOn != 0;
    return StartWorkers(decoder) ? 0 : kErrors["ERR_VID_SVACDEC_CREAT_THREAD"];
}

u32 SVACDecoderClose(void* handle) {
    auto* decoder = static_cast<SVACDecMTDecoder*>(handle);
    if (!decoder) return kErrors["ERR_VID_SVACDEC_CLOSE_INPUT_PARAM"];
    decoder->tRing.Close();
    SVACDecReleaseDpb(decoder->tDpb);
    MemoryPlan plan = MemoryPlan::Releasing(decoder->ptVideoManager);
    PlanParts(plan, decoder->tConfig, decoder);
    plan.Block(&decoder, 1);
    return 0;
}

u32 SVACDecoderOpen(void** handle, const VidDecParam* param, VideoManager* manager) {
    if (!handle) return kErrors["ERR_VID_SVACDEC_INIT_INPUT_PPVHANDLE"];
    if (!param || !HasUsableSize(*param)) return kErrors["ERR_VID_SVACDEC_INIT_INPUT_PTDECPARAM"];
    if (!manager) return kErrors["ERR_VID_SVACDEC_INIT_INPUT_PVMENHANDLE"];
    DecPostProcInitOnce();
    SVACDecGlobalInit();
    DecTellWorkerCount(*param);

    MemoryPlan plan = MemoryPlan::Taking(manager);
    SVACDecMTDecoder* decoder = nullptr;
    plan.Block(&decoder, 1);
    if (!decoder) return kErrors["ERR_VID_SVACDEC_FASTMEM_PERSIST_MTDECODER"];
    std::construct_at(decoder);
    decoder->ptVideoManager = manager;
    decoder->tConfig = MakeConfig(*param);
    PlanParts(plan, decoder->tConfig, decoder);
    const u32 error = Start(*param, *decoder);
    if (error)
        SVACDecoderClose(decoder);
    else
        *handle = decoder;
    return error;
}

u32 SVACDecoderSetParam(void* handle, const VidDecParam* param) {
    if (!handle || !param) return kErrors["ERR_VID_SVACDEC_SET_PARAM_HANDLE"];
    auto& decoder = *static_cast<SVACDecMTDecoder*>(handle);
    if (!DecOutputApplyItems(decoder.tOutput, *param)) return kErrors["ERR_VID_SVACDEC_DI_MODE"];
    if (HasUsableSize(*param)) {
        decoder.l32OutWidth = std::min(param->tCodec.l32MaxWidth, decoder.l32MaxWidth);
        decoder.l32OutHeight = std::min(param->tCodec.l32MaxHeight, decoder.l32MaxHeight);
    }
    return 0;
}

u32 SVACDecoderGetVersion(char* buffer, s32 length, s32* textLength) {
    constexpr u32 kError = kErrors["ERR_VID_SVACDEC_GET_VERSION"];
    return WriteVersionText("Version: video.svacdec_v100.019", buffer, length, textLength, {kError, kError, kError});
}

u32 SVACDecoderGetStatus(void* handle, VidDecParam* param) {
    if (!handle || !param) return kErrors["ERR_VID_SVACDEC_GET_STATUS_INPUT_PARAM"];
    const auto& decoder = *static_cast<const SVACDecMTDecoder*>(handle);
    param->tCodec.u32CodecId = decoder.u32CodecId;
    param->tCodec.l32UserWord = static_cast<s32>(decoder.u32OpenWord);
    param->tCodec.l32MaxWidth = decoder.l32MaxWidth;
    param->tCodec.l32MaxHeight = decoder.l32MaxHeight;
    return 0;
}

u32 SVACDecoderDebug(void*, const char*) {
    return 0;
}

u32 SVACDecoderAnalyzeErrorCode(u32 code, s32 length, char* buffer) {
    return kErrors.Analyze(code, length, buffer);
}

// What hosts of the 32-bit library reckon with; an instance there needs no more.
s64 PromisedMemSize(const SVACDecConfig& config, s64 maxWidth) {
    const s64 width = config.l32CodedWidth, height = config.l32CodedHeight, columns = width / 16, rows = height / 16;
    constexpr s64 kPerSubDecoder = 109520, kFixedBytes = 816912;
    const s64 buffer = config.l32InputBufSize + 16;
    const s64 neighbours =
        128 * ((columns + 2) * rows + 2 * columns) + 2 * width + 4 * (columns * rows + columns + rows);
    const s64 deinterlace = config.u8DiBuffers ? width * height / 2 + 10 * maxWidth + 32 : 0;
    return buffer + (neighbours + buffer + kPerSubDecoder) * (config.l32ThreadNum + 1) + deinterlace + kFixedBytes;
}

u32 SVACDecoderGetMemSize(const VidDecParam* param, s32* bytes) {
    constexpr u32 kError = kErrors["ERR_VID_SVACDEC_GETMEMSIZE_INPUT_POINT"];
    if (!param || !bytes || !HasUsableSize(*param)) return kError;
    const SVACDecConfig config = MakeConfig(*param);
    MemoryPlan plan = MemoryPlan::Counting();
    plan.Block<SVACDecMTDecoder>(nullptr, 1);
    PlanParts(plan, config, nullptr);
    const s64 size = std::max(PromisedMemSize(config, param->tCodec.l32MaxWidth), plan.Bytes());
    if (size > std::numeric_limits<s32>::max()) return kError;
    *bytes = static_cast<s32>(size);
    return 0;
}

constexpr VidDecoderOps kOperations = {SVACDecoderOpen,     SVACDecoderProcess,          SVACDecoderClose,
                                       SVACDecoderSetParam, SVACDecoderGetVersion,       SVACDecoderGetStatus,
                                       SVACDecoderDebug,    SVACDecoderAnalyzeErrorCode, SVACDecoderGetMemSize};

}  // namespace
}  // namespace orv::svacdec

namespace orv {
constexpr VidDecoderDesc SVAC_DEC = {VID_CODEC_SVAC, &svacdec::kOperations, "SVAC_DEC"};
}  // namespace orv
