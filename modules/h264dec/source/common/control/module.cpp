// The module's operations other than Process.
#include <algorithm>
#include <limits>
#include <memory>

#include "common/version/version_text.h"
#include "h264dec/include/decoder.h"
#include "h264dec/include/errors.h"
#include "h264dec/include/kernels.h"
#include "runtime/include/codec_module.h"

namespace orv::h264dec {
namespace {

constexpr s32 kMaxSide = 32768;  // of any picture that a stream can describe

// The sizes that the memory estimate counts with: one macroblock more where a side is no multiple of 16.
s64 PaddedSide(s32 side) {
    return side % 16 == 0 ? side : AlignUp<s64>(side, 16) + 16;
}

H264DecConfig MakeConfig(const VidDecParam& param) {
    const s32 width = Clip3(0, kMaxSide, param.tCodec.l32MaxWidth);
    const s32 height = Clip3(0, kMaxSide, param.tCodec.l32MaxHeight);
    const s64 paddedWidth = PaddedSide(width), paddedHeight = PaddedSide(height);
    H264DecConfig config = {};
    config.l32MaxWidth = width;
    config.l32MaxHeight = height;
    config.l32CodedWidth = AlignUp(width, 16) + 16;
    config.l32CodedHeight = AlignUp(height, 16) + 16;
    config.l32BufferBytes = s64{width} * height > 2088960 ? 0x400000 : 0x100000;
    config.l32Threads = DecWorkerCount(param);
    config.u8Threaded = DecUsesWorkers(paddedWidth * paddedHeight);

    if (DecOutputNeedsBuffers(param, paddedWidth, paddedHeight)) {
        config.l32DeinterlaceWidth = static_cast<s32>(paddedWidth);
        config.l32DeinterlaceHeight = static_cast<s32>(paddedHeight);
    }
    return config;
}

// All arena memory of an instance, for GetMemSize, Open and Close alike. A record that is given back can still be read
// here, so its parts can follow it in every case.
class Memory {
 public:
    enum Use { kCount, kTake, kRelease };

    Memory(Use use, VideoManager* manager)
        : use_(use),
          plan_(use == kCount  ? MemoryPlan::Counting()
                : use == kTake ? MemoryPlan::Taking(manager)
                               : MemoryPlan::Releasing(manager)) {}

    void Instance(const H264DecConfig& config, H264DecMTDecoder** instance) {
        H264DecMTDecoder* const decoder = Record(instance);
        plan_.Block(decoder ? &decoder->pu8Records : nullptr, config.l32BufferBytes);
        NameFailure(kErrors["ERR_VID_H264DEC_SLOWMEM_PERSIST_MT_BSBUF"]);
        const s32 subDecoders = config.u8Threaded ? config.l32Threads + 1 : 1;
        for (s32 i = 0; i < subDecoders; ++i)
            SubDecoder(config, decoder ? &decoder->aptSub[i] : nullptr);
        if (config.l32DeinterlaceWidth == 0) return;
        DecOutputPlan(plan_, decoder ? &decoder->tOutput : nullptr, config.l32DeinterlaceWidth,
                      config.l32DeinterlaceHeight);
        NameFailure(decoder && decoder->tOutput.pu8DiLineBuf ? kErrors["ERR_VID_H264DEC_SLOW_MEM_DI_PREFIELD_BUF"]
                                                             : kErrors["ERR_VID_H264DEC_SLOWMEM_PERSIST_DI_TMPBUF"]);
    }

    s64 Bytes() const { return plan_.Bytes(); }
    u32 Error() const { return error_; }  // names the first block that could not be had

 private:
    void SubDecoder(const H264DecConfig& config, H264DecSubDecoder** slot) {
        H264DecSubDecoder* const sub = Record(slot);
        NameFailure(kErrors["ERR_VID_H264DEC_FASTMEM_PERSIST_PTDECODER"]);
        H264DecPlanSliceContext(plan_, sub ? &sub->tContext : nullptr, config.l32CodedWidth / 16);
        NameFailure(kErrors["ERR_VID_H264DEC_FASTMEM_SCRATCH"]);
        if (config.u8Threaded) plan_.Block(sub ? &sub->pu8Buffer : nullptr, config.l32BufferBytes);
        NameFailure(kErrors["ERR_VID_H264DEC_SLOW_MEM_PU8Y"]);
    }

    void NameFailure(u32 error) {
        if (plan_.Failed() && error_ == 0) error_ = error;
    }

    template <class T>
    T* Record(T** record) {
        T* const old = record ? *record : nullptr;
        plan_.Block(record, 1, 64);
        // Another codec may have used the memory before.
        return use_ == kTake && record && *record ? std::construct_at(*record) : old;
    }

    Use use_;
    MemoryPlan plan_;
    u32 error_ = 0;
};

u32 Start(const VidDecParam& param, H264DecMTDecoder& decoder) {
    decoder.u32CodecId = param.tCodec.u32CodecId;
    decoder.l32UserWord = param.tCodec.l32UserWord;
    decoder.l32HostWidth = decoder.tConfig.l32MaxWidth;
    decoder.l32HostHeight = decoder.tConfig.l32MaxHeight;
    decoder.l32DpbRefs = kNoBuffer;
    decoder.u32PrevIdrPicId = kNoIdrPicture;
    decoder.l32RecoveryFrameCnt = decoder.l32RecoveryFrameNum = kNoRecovery;
    if (!DecOutputOpen(decoder.tOutput, param)) return kErrors["ERR_VID_H264DEC_DI_MODE"];
    if (!decoder.tConfig.u8Threaded) return 0;
    return decoder.tRing.Open(H264DecDecodePicture, decoder.aptSub, decoder.tConfig.l32Threads + 1)
               ? 0
               : kErrors["ERR_VID_H264DEC_CREAT_THREAD"];
}

u32 H264DecoderClose(void* handle) {
    auto* decoder = static_cast<H264DecMTDecoder*>(handle);
    if (!decoder) return kErrors["ERR_VID_H264DEC_CLOSE_INPUT_PARAM"];
    decoder->tRing.Close();
    H264DecFreeDPB(decoder->tDpb);
    const H264DecConfig config = decoder->tConfig;
    Memory(Memory::kRelease, decoder->ptManager).Instance(config, &decoder);
    return 0;
}

u32 H264DecoderOpen(void** handle, const VidDecParam* param, VideoManager* manager) {
    if (!handle) return kErrors["ERR_VID_H264DEC_INIT_INPUT_PPVHANDLE"];
    if (!param) return kErrors["ERR_VID_H264DEC_INIT_INPUT_PTDECPARAM"];
    if (!manager) return kErrors["ERR_VID_H264DEC_INIT_INPUT_PVMENHANDLE"];
    DecPostProcInitOnce();
    H264DecGlobalInit();
    DecTellWorkerCount(*param);

    const H264DecConfig config = MakeConfig(*param);
    H264DecMTDecoder* decoder = nullptr;
    Memory memory(Memory::kTake, manager);
    memory.Instance(config, &decoder);
    if (!decoder) return kErrors["ERR_VID_H264DEC_FASTMEM_PERSIST_MTDECODER"];
    decoder->ptManager = manager;
    decoder->tConfig = config;
    const u32 error = memory.Error() ? memory.Error() : Start(*param, *decoder);
    if (error) {
        H264DecoderClose(decoder);
        return error;
    }
    *handle = decoder;
    return 0;
}

u32 H264DecoderSetParam(void* handle, const VidDecParam* param) {
    if (!handle || !param) return kErrors["ERR_VID_H264DEC_SET_PARAM_HANDLE"];
    auto& decoder = *static_cast<H264DecMTDecoder*>(handle);
    if (!DecOutputApplyItems(decoder.tOutput, *param)) return kErrors["ERR_VID_H264DEC_DI_MODE"];
    decoder.l32HostWidth = Clip3(0, decoder.tConfig.l32MaxWidth, param->tCodec.l32MaxWidth);
    decoder.l32HostHeight = Clip3(0, decoder.tConfig.l32MaxHeight, param->tCodec.l32MaxHeight);
    return 0;
}

u32 H264DecoderGetVersion(char* buffer, s32 length, s32* textLength) {
    constexpr u32 kError = kErrors["ERR_VID_H264DEC_GET_VERSION"];
    return WriteVersionText("Version: video.h264dec_v706r1.091", buffer, length, textLength, {kError, kError, kError});
}

u32 H264DecoderGetStatus(void* handle, VidDecParam* param) {
    if (!handle || !param) return kErrors["ERR_VID_H264DEC_GET_STATUS_INPUT_PARAM"];
    const auto& decoder = *static_cast<const H264DecMTDecoder*>(handle);
    param->tCodec.u32CodecId = decoder.u32CodecId;
    param->tCodec.l32UserWord = decoder.l32UserWord;
    param->tCodec.l32MaxWidth = decoder.tConfig.l32MaxWidth;
    param->tCodec.l32MaxHeight = decoder.tConfig.l32MaxHeight;
    return 0;
}

u32 H264DecoderDebug(void*, const char*) {
    return 0;
}

u32 H264DecoderAnalyzeErrorCode(u32 code, s32 length, char* buffer) {
    return kErrors.Analyze(code, length, buffer);
}

// What hosts of the 32-bit library reckon with; an instance there needs no more.
s64 PromisedMemSize(const VidDecParam& param) {
    const H264DecConfig config = MakeConfig(param);
    const s64 width = PaddedSide(config.l32MaxWidth), height = PaddedSide(config.l32MaxHeight);
    const s64 buffer = config.l32BufferBytes + 16;
    const s64 subDecoder = width / 16 * 96 + 2 * width + 95756 + buffer;
    const s64 deinterlace = config.l32DeinterlaceWidth ? width * height / 2 + 10 * s64{config.l32MaxWidth} + 32 : 0;
    return buffer + subDecoder * (s64{DecWorkersAsked(param)} + 1) + deinterlace + 800624;
}

u32 H264DecoderGetMemSize(const VidDecParam* param, s32* bytes) {
    if (!param || !bytes) return kErrors["ERR_VID_H264DEC_GETMEMSIZE_INPUT_POINT"];
    Memory memory(Memory::kCount, nullptr);
    memory.Instance(MakeConfig(*param), nullptr);
    const s64 size = std::max(PromisedMemSize(*param), memory.Bytes());
    *bytes = static_cast<s32>(std::min<s64>(size, std::numeric_limits<s32>::max()));
    return 0;
}

constexpr VidDecoderOps kOperations = {H264DecoderOpen,     H264DecoderProcess,          H264DecoderClose,
                                       H264DecoderSetParam, H264DecoderGetVersion,       H264DecoderGetStatus,
                                       H264DecoderDebug,    H264DecoderAnalyzeErrorCode, H264DecoderGetMemSize};

}  // namespace
}  // namespace orv::h264dec

namespace orv {
constexpr VidDecoderDesc H264_DEC = {VID_CODEC_H264, &h264dec::kOperations, "H264_DEC"};
}  // namespace orv
