// The module's operations, but for Process.
#include <algorithm>
#include <cstring>
#include <new>

#include "common/params/debug_command.h"
#include "common/params/param_items.h"
#include "common/version/version_text.h"
#include "h264enc/include/encoder.h"
#include "h264enc/include/errors.h"
#include "runtime/include/codec_module.h"
#include "runtime/include/memory_plan.h"

namespace orv {
namespace h264enc {
namespace {

constexpr u32 kRecordAlignment = 64;
constexpr s32 kNoFixedQp = -1;

// Behind the handle: first the records, then the buffers, each with an error code of their own.
void PlanRecords(MemoryPlan& plan, H264EncHandle& encoder) {
    for (s32 band = 0; band < encoder.layout.bands; ++band)
        plan.Block(&encoder.instances[band], 1, kRecordAlignment);
}

void PlanBuffers(MemoryPlan& plan, H264EncHandle& encoder) {
    const Layout& layout = encoder.layout;
    plan.Block(&encoder.mbInfo, layout.Macroblocks(), kRecordAlignment);
    plan.Block(&encoder.pictureStore, 3 * layout.LumaBytes(), kRecordAlignment);  // two pictures of 4:2:0
    plan.Block(&encoder.rateControl.rows, layout.mbHeight);
    for (s32 band = 0; band < layout.bands; ++band) {
        H264EncInstance* const inst = encoder.instances[band];
        plan.Block(inst ? &inst->writer.work : nullptr, layout.workBytes);
        if (band > 0) plan.Block(inst ? &inst->ownOutput : nullptr, layout.outputLimit);
    }
}

// What hosts have always been told for whole macroblocks. Large pictures are reckoned with two bands unless an item
// says otherwise. Sizes off the grid need no copy of the input, so a smaller picture always fits where a larger one
// did.
s64 PromisedMemSize(const VidEncCodecPart& codec, const Layout& layout) {
    const bool counted = FindParamItem<const VidEncThreadItem>(codec.ptExtension, VID_ITEM_ENC_THREADS);
    const s64 bands = counted || layout.Pixels() < 1280 * 720 ? layout.bands : 2;
    const s64 padded = s64{layout.LumaStride()} * (16 * layout.mbHeight + 2 * kFrameMarginRows);
    constexpr s32 kFixedBytes = 26844, kBandBytes = 20010, kBytesPerMacroblock = 116, kBytesPerRow = 5;
    // The first band writes into the host's buffer.
    const s64 ofBands = bands * (s64{layout.outputLimit} + layout.workBytes + kBandBytes) - layout.outputLimit;
    const s64 records = kBytesPerMacroblock * layout.mbWidth * (layout.mbHeight + 1) + kBytesPerRow * layout.mbHeight;
    return kFixedBytes + ofBands + 3 * padded + records;
}

H264EncPicture PictureAt(u8* memory, const Layout& layout) {
    const ptrdiff_t lumaBytes = static_cast<ptrdiff_t>(layout.LumaBytes());
    const ptrdiff_t marginBytes = ptrdiff_t{layout.MarginRows()} * layout.LumaStride();
    u8* const u = memory + lumaBytes + marginBytes / 4 + kMarginColumns / 2;
    return {memory + marginBytes + kMarginColumns, u, u + lumaBytes / 4};
}

u32 H264EncoderClose(void* handle) {
    if (!handle) return kErrors["ERR_VID_H264ENC_INPUT_PARAM"];
    auto* encoder = static_cast<H264EncHandle*>(handle);
    encoder->workers.Close();
    OSCloseCritiSec(encoder->rateControl.lock);
    MemoryPlan plan = MemoryPlan::Releasing(encoder->memory);
    PlanBuffers(plan, *encoder);
    PlanRecords(plan, *encoder);
    plan.Block(&encoder, 1, kRecordAlignment);
    return 0;
}

void H264EncoderOpenInternal(H264EncHandle& encoder, H264EncInstance& inst, const VidEncCodecPart& codec) {
    inst.rateControl = &encoder.rateControl;
    inst.writer.workBytes = encoder.layout.workBytes;
    inst.writer.packets = encoder.packets;
    inst.writer.fill = ItemValue(codec, VID_ITEM_ENC_NAL_PAD4, 0) == 1;
}

void ChangeRateControl(H264EncHandle& encoder, const VidEncCodecPart& codec, s32 qp) {
    RateControlChange(encoder.rateControl, codec,
                      {qp, encoder.layout.Pixels(), encoder.layout.fields, encoder.layout.outputLimit});
}

void StartRateControl(H264EncHandle& encoder, const VidEncCodecPart& codec) {
    RateControl& rc = encoder.rateControl;
    if (encoder.dynamicKeys.on) {
        rc.keySizeMode = kKeySizeFixedQp;
        rc.keyQpFloor = 5;
    }
    rc.fixedKeyQp = ItemValue(codec, VID_ITEM_ENC_INIT_QP, kNoFixedQp);
    const auto model = encoder.dynamicKeys.on ? InitalQp4DynamicKeyFrame : InitalQp;
    const s32 qp =
        model(16 * encoder.layout.mbWidth, 16 * encoder.layout.mbHeight, codec.l32FrameRate, codec.l32BitRate);
    ChangeRateControl(encoder, codec, rc.fixedKeyQp == kNoFixedQp ? qp : rc.fixedKeyQp);
}

bool StartWorkers(H264EncHandle& encoder, const VidEncCodecPart& codec) {
    if (encoder.layout.bands > 1 && !(encoder.rateControl.lock = OSCreateCritiSec())) return false;
    const auto* threads = FindParamItem<const VidEncThreadItem>(codec.ptExtension, VID_ITEM_ENC_THREADS);
    return encoder.workers.Open(encoder.layout.bands, threads && threads->l32CpuFlag ? threads->al32Cpu : nullptr,
                                ItemValue(codec, VID_ITEM_ENC_THREAD_PRIORITY, 0) != 0);
}

u32 Build(H264EncHandle& encoder, const VidEncCodecPart& codec) {
    const Layout& layout = encoder.layout;
    MemoryPlan plan = MemoryPlan::Taking(encoder.memory);
    PlanRecords(plan, encoder);
    if (plan.Failed()) return kErrors["ERR_VID_H264ENC_FAST_MEM"];
    for (s32 band = 0; band < layout.bands; ++band)
        new (encoder.instances[band]) H264EncInstance{};
    PlanBuffers(plan, encoder);
    if (plan.Failed()) return kErrors["ERR_VID_H264ENC_SLOW_MEM"];

    encoder.recon = PictureAt(encoder.pictureStore, layout);
    encoder.reference = PictureAt(encoder.pictureStore + layout.LumaBytes() * 3 / 2, layout);
    encoder.packets = codec.l32PacketMode == 1;
    encoder.structure = codec.l32Interlaced == 1 ? codec.l32InterlaceType : 0;
    encoder.dynamicKeys.on = ItemValue(codec, VID_ITEM_ENC_DYNAMIC_KEY, 0) != 0;
    for (s32 band = 0; band < layout.bands; ++band)
        H264EncoderOpenInternal(encoder, *encoder.instances[band], codec);
    AdjustSliceNum(encoder, 1, layout.workBytes);
    ApplySettings(encoder, codec);
    StartRateControl(encoder, codec);
    return StartWorkers(encoder, codec) ? 0 : kErrors["ERR_VID_H264ENC_FAST_MEM"];
}

u32 H264EncoderOpen(void** handle, const VidEncParam* param, VideoManager* manager) {
    if (!handle || !param || !manager) return kErrors["ERR_VID_H264ENC_INPUT_PARAM"];
    const VidEncCodecPart& codec = param->tCodec;
    Layout layout;
    if (const u32 error = CheckParam(codec)) return error;
    if (const u32 error = ReadLayout(codec, layout)) return error;
    if (const s32 qp = ItemValue(codec, VID_ITEM_ENC_INIT_QP, 0); qp < 0 || qp > kMaxQp)
        return kErrors["ERR_VID_H264ENC_QP"];
    H264EncGlobalInit();

    H264EncHandle* encoder = nullptr;
    MemoryPlan::Taking(manager).Block(&encoder, 1, kRecordAlignment);
    if (!encoder) return kErrors["ERR_VID_H264ENC_FAST_MEM"];
    new (encoder) H264EncHandle;
    encoder->memory = manager;
    encoder->layout = layout;
    if (const u32 error = Build(*encoder, codec)) {
        H264EncoderClose(encoder);
        return error;
    }
    *handle = encoder;
    return 0;
}

u32 H264EncoderSetParams(void* handle, const VidEncParam* param) {
    if (!handle || !param) return kErrors["ERR_VID_H264ENC_INPUT_PARAM"];
    const VidEncCodecPart& codec = param->tCodec;
    if (const u32 error = CheckParam(codec)) return error;
    H264EncHandle& encoder = *static_cast<H264EncHandle*>(handle);
    ApplySettings(encoder, codec);
    if (const auto* item = SingleItem<VidIntraRefreshItem>(codec, VID_ITEM_ENC_INTRA_REFRESH)) {
        if (item->l32RefreshMbs >= 0) SetAutoRefreshIntraParam(encoder, item->l32RefreshMbs);
        AdjustSliceNum(encoder, item->l32Slices, 0);
    }
    const Layout& layout = encoder.layout;
    ChangeRateControl(encoder, codec,
                      InitalQp(16 * layout.mbWidth, 16 * layout.mbHeight, codec.l32FrameRate, codec.l32BitRate));
    return 0;
}

u32 H264EncoderGetVersion(char* buffer, s32 length, s32* textLength) {
    constexpr u32 kError = kErrors["ERR_VID_H264ENC_GET_VERSION"];
    return WriteVersionText("Version: video.h264enc_v603.030", buffer, length, textLength, {kError, kError, kError});
}

u32 H264EncoderGetStatus(void* handle, VidEncParam* param) {
    if (!handle || !param) return kErrors["ERR_VID_H264ENC_INPUT_PARAM"];
    const H264EncHandle& encoder = *static_cast<const H264EncHandle*>(handle);
    const RateControl& rc = encoder.rateControl;
    VidEncCodecPart& codec = param->tCodec;
    codec.u32CodecId = VID_CODEC_H264;
    codec.l32PacketMode = encoder.packets;
    codec.l32Width = 16 * encoder.layout.mbWidth;
    codec.l32Height = 16 * encoder.layout.mbHeight;
    codec.l32FrameRate = rc.upperFrameRate;
    codec.l32FrameRateMin = rc.lowerFrameRate;
    codec.l32BitRate = rc.upperBitrate;
    codec.l32BitRateMin = rc.lowerBitrate;
    codec.l32QpMax = rc.maxQp;
    codec.l32QpMin = rc.minQp;
    codec.l32KeyInterval = encoder.counter.keyInterval;
    codec.l32ToolFlags = static_cast<s32>(encoder.wantedTools.mask);
    return 0;
}

u32 H264EncoderDebug(void* handle, const char* command) {
    if (!handle || !command) return kErrors["ERR_VID_H264ENC_DEBUG_HANDLE"];
    if (!std::strstr(command, "h=vid/enc/h264_1")) return kErrors["ERR_VID_H264ENC_DEBUG_MODULE"];
    if (s32 mode = kKeySizeDefault; FindDebugSetting(command, "ipicsize=", mode))
        static_cast<H264EncHandle*>(handle)->rateControl.keySizeMode = mode;
    return 0;
}

u32 H264EncoderAnalyzeErrorCode(u32 code, s32 length, char* buffer) {
    return kErrors.Analyze(code, length, buffer);
}

u32 H264EncoderGetMemSize(const VidEncParam* param, s32* bytes) {
    if (!param || !bytes) return kErrors["ERR_VID_H264ENC_GETMEMSIZE_INPUT_POINT"];
    H264EncHandle empty;
    if (const u32 error = ReadLayout(param->tCodec, empty.layout)) return error;
    MemoryPlan plan = MemoryPlan::Counting();
    plan.Block<H264EncHandle>(nullptr, 1, kRecordAlignment);
    PlanRecords(plan, empty);
    PlanBuffers(plan, empty);
    const s64 need = std::max(plan.Bytes(), PromisedMemSize(param->tCodec, empty.layout));
    if (need > INT32_MAX) return kErrors["ERR_VID_H264ENC_WIDTH_HEIGHT"];
    *bytes = static_cast<s32>(need);
    return 0;
}

constexpr VidEncoderOps kOperations = {H264EncoderOpen,      H264EncoderProcess,          H264EncoderClose,
                                       H264EncoderSetParams, H264EncoderGetVersion,       H264EncoderGetStatus,
                                       H264EncoderDebug,     H264EncoderAnalyzeErrorCode, H264EncoderGetMemSize};

}  // namespace
}  // namespace h264enc

const VidEncoderDesc H264_ENC = {VID_CODEC_H264, &h264enc::kOperations, "H264_ENC"};

}  // namespace orv
