// The module's operations, and the memory of an instance.
#include <limits>
#include <memory>

#include "common/version/version_text.h"
#include "runtime/include/codec_module.h"
#include "runtime/include/dec_workers.h"
#include "svac2dec/include/decoder.h"
#include "svac2dec/include/errors.h"

namespace orv::svac2dec {
namespace {

constexpr s32 kMaxSide = 65536;  // of any picture that a stream can describe

// The result has 64 bits because callers multiply two sides: 65536 * 65536 would overflow an s32.
s64 PaddedSide(s32 side) {
    return AlignUp<s64>(side, kMaxBlockSide);
}

SVAC2DecConfig MakeConfig(const VidDecParam& param) {
    const s32 width = param.tCodec.l32MaxWidth, height = param.tCodec.l32MaxHeight;
    // The unit buffer is 2 MiB if the padded picture has more than 1920 * 1088 samples and 1 MiB
    // otherwise. Whether workers are used goes by the size without padding.
    return {.l32MaxWidth = width,
            .l32MaxHeight = height,
            .l32BufferBytes = PaddedSide(width) * PaddedSide(height) > 1920 * 1088 ? 2 << 20 : 1 << 20,
            .l32Workers = DecUsesWorkers(s64{width} * height) ? DecWorkerCount(param) : 0};
}

// What hosts reckon with, far more than an instance takes; 0 for sizes that cannot be had.
s32 PromisedMemSize(const VidDecParam& param, s64 workers) {
    const SVAC2DecConfig config = MakeConfig(param);
    const s64 width = PaddedSide(config.l32MaxWidth), height = PaddedSide(config.l32MaxHeight);
    // Checking the sides before the multiplication keeps the 64-bit sums below from overflowing.
    if (std::min(width, height) <= 0 || std::max(width, height) > kMaxSide) return 0;
    constexpr s64 kPerWorker = 234824, kFixedBytes = 29026720;
    const s64 context = 6 * width * height + 24 * width + config.l32BufferBytes;
    // For padded sides of 1920 and 1152 and no workers, a context counts 13271040 + 46080 +
    // 2097152 = 15414272 bytes. With one more buffer and the fixed part the total is 46538144.
    // Totals beyond an s32 give 0, which callers treat as a bad parameter.
    const s64 bytes = (workers + 1) * context + kPerWorker * workers + config.l32BufferBytes + kFixedBytes;
    return bytes <= std::numeric_limits<s32>::max() ? static_cast<s32>(bytes) : 0;
}

// A record in the arena, cleared: another codec may have used the memory before.
template <class Record>
Record* TakeRecord(VideoManager* manager) {
    void* const memory = VideoManagerSlowMalloc(manager, sizeof(Record), 64);
    // The empty construct_at sets pointers and counts to zero. SVAC2DecoderClose depends on this
    // when it takes down an instance that was only partly opened.
    return memory ? std::construct_at(static_cast<Record*>(memory)) : nullptr;
}

u8* TakeUnitBuffer(const SVAC2DecMTDecoder& decoder) {
    return static_cast<u8*>(VideoManagerSlowMalloc(decoder.ptManager, decoder.tConfig.l32BufferBytes, 16));
}

u32 SVAC2DecoderOpenContext(SVAC2DecContext*& context, const SVAC2DecMTDecoder& decoder) {
    // The record goes straight into the caller's slot, so that closing finds it even if the buffer
    // below cannot be had.
    context = TakeRecord<SVAC2DecContext>(decoder.ptManager);
    if (!context) return kErrors["ERR_VID_SVAC2DEC_FASTMEM_PERSIST_PTDECODER"];
    // Without workers a picture is decoded within the call that brings it, directly from its
    // units, so no copy is needed.
    if (decoder.tConfig.l32Workers == 0) return 0;
    context->pu8UnitCopy = TakeUnitBuffer(decoder);
    return context->pu8UnitCopy ? 0 : kErrors["ERR_VID_SVAC2DEC_SLOW_MEM_PU8Y"];
}

void SVAC2DecoderCloseContext(SVAC2DecContext& context, VideoManager* manager) {
    // The tables and the unit copy go first, as the context itself holds the pointers to them.
    // Tables return to the heap, the other two to the slow memory they came from.
    SVAC2DecFreeTables(context.tTables, manager);
    if (context.pu8UnitCopy) VideoManagerSlowFree(manager, context.pu8UnitCopy);
    VideoManagerSlowFree(manager, &context);
}

// Stops at the first failure and leaves what it has taken in place; SVAC2DecoderOpen then calls
// SVAC2DecoderClose to give it back.
u32 Start(SVAC2DecMTDecoder& decoder) {
    decoder.pu8Records = TakeUnitBuffer(decoder);
    if (!decoder.pu8Records) return kErrors["ERR_VID_SVAC2DEC_SLOWMEM_PERSIST_MT_BSBUF"];
    const s32 contexts = decoder.tConfig.Contexts();
    for (s32 i = 0; i < contexts; ++i)
        if (const u32 error = SVAC2DecoderOpenContext(decoder.aptContext[i], decoder)) return error;
    // The ring comes last because it is handed the finished contexts. Without workers it is not
    // opened at all, and pictures use context 0.
    const bool started =
        decoder.tConfig.l32Workers == 0 || decoder.tRing.Open(SVAC2DecProcessContext, decoder.aptContext, contexts);
    return started ? 0 : kErrors["ERR_VID_SVAC2DEC_CREAT_THREAD"];
}

u32 SVAC2DecoderClose(void* handle) {
    auto* decoder = static_cast<SVAC2DecMTDecoder*>(handle);
    if (!decoder) return kErrors["ERR_VID_SVAC2DEC_CLOSE_INPUT_PARAM"];
    // Kept in a local because the decoder's own record is the last to be freed.
    VideoManager* const manager = decoder->ptManager;
    // The ring must close before anything is freed, since workers use the contexts, their tables
    // and the frames.
    decoder->tRing.Close();
    SVAC2DecCloseOsd(decoder->tOsd, manager);
    SVAC2DecStartAnew(*decoder);
    SVAC2DecUninitDpbFrames(decoder->tDpb, manager);
    for (SVAC2DecContext* context : decoder->aptContext)
        if (context) SVAC2DecoderCloseContext(*context, manager);
    if (decoder->pu8Records) VideoManagerSlowFree(manager, decoder->pu8Records);
    VideoManagerSlowFree(manager, decoder);
    return 0;
}

u32 SVAC2DecoderOpen(void** handle, const VidDecParam* param, VideoManager* manager) {
    if (!handle) return kErrors["ERR_VID_SVAC2DEC_INIT_INPUT_PPVHANDLE"];
    if (!param) return kErrors["ERR_VID_SVAC2DEC_INIT_INPUT_PTDECPARAM"];
    if (!manager) return kErrors["ERR_VID_SVAC2DEC_INIT_INPUT_PVMENHANDLE"];
    // Sizes are refused before any memory is taken, by the same sum that SVAC2DecoderGetMemSize
    // reports.
    if (PromisedMemSize(*param, DecWorkerCount(*param)) == 0) return kErrors["ERR_VID_SVAC2DEC_INPUT_PARAM"];
    SVAC2DecGlobalInit();
    DecTellWorkerCount(*param);

    auto* const decoder = TakeRecord<SVAC2DecMTDecoder>(manager);
    if (!decoder) return kErrors["ERR_VID_SVAC2DEC_FASTMEM_PERSIST_MTDECODER"];
    // Must be set before Start, which allocates through it, as does the cleanup after a failure.
    // The handle is written only on success.
    decoder->ptManager = manager;
    decoder->tConfig = MakeConfig(*param);
    decoder->l32HostWidth = decoder->tConfig.l32MaxWidth;
    decoder->l32HostHeight = decoder->tConfig.l32MaxHeight;
    if (const u32 error = Start(*decoder)) {
        SVAC2DecoderClose(decoder);
        return error;
    }
    *handle = decoder;
    return 0;
}

u32 SVAC2DecoderSetParam(void* handle, const VidDecParam* param) {
    if (!handle || !param) return 0;
    auto& decoder = *static_cast<SVAC2DecMTDecoder*>(handle);
    // The host can only go below the size given at opening: after opening with 1920, a request for
    // 3840 stays at 1920 and one for 1280 gives 1280. The buffers keep their size.
    decoder.l32HostWidth = std::min(decoder.tConfig.l32MaxWidth, param->tCodec.l32MaxWidth);
    decoder.l32HostHeight = std::min(decoder.tConfig.l32MaxHeight, param->tCodec.l32MaxHeight);
    return 0;
}

u32 SVAC2DecoderGetVersion(char* buffer, s32 length, s32* textLength) {
    constexpr u32 kError = kErrors["ERR_VID_SVAC2DEC_GET_VERSION"];
    return WriteVersionText("Version: video.svac2dec_v100.027", buffer, length, textLength, {kError, kError, kError});
}

u32 SVAC2DecoderAnalyzeErrorCode(u32 code, s32 length, char* buffer) {
    return kErrors.Analyze(code, length, buffer);
}

u32 SVAC2DecoderGetMemSize(const VidDecParam* param, s32* bytes) {
    // The promise has a unit buffer for every context and one more, and megabytes beside them.
    static_assert(sizeof(SVAC2DecMTDecoder) + kMaxRingMembers * sizeof(SVAC2DecContext) < 2 << 20);
    if (!param || !bytes) return kErrors["ERR_VID_SVAC2DEC_GETMEMSIZE_INPUT_PTR"];
    *bytes = PromisedMemSize(*param, DecWorkersCounted(*param));
    // On bad sizes the caller's value has already been set to 0 when the error is returned.
    return *bytes > 0 ? 0 : kErrors["ERR_VID_SVAC2DEC_INPUT_PARAM"];
}

// The entries are matched by position, so their order must follow the members of VidDecoderOps;
// the two null entries hold places.
constexpr VidDecoderOps kOperations = {SVAC2DecoderOpen,
                                       SVAC2DecoderProcess,
                                       SVAC2DecoderClose,
                                       SVAC2DecoderSetParam,
                                       SVAC2DecoderGetVersion,
                                       nullptr,
                                       nullptr,
                                       SVAC2DecoderAnalyzeErrorCode,
                                       SVAC2DecoderGetMemSize};

}  // namespace
}  // namespace orv::svac2dec

namespace orv {
constexpr VidDecoderDesc SVAC2_DEC = {VID_CODEC_SVAC2, &svac2dec::kOperations, "SVAC2_DEC"};
}  // namespace orv
