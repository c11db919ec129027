// The module's operations.
#include "common/params/debug_command.h"
#include "common/params/param_items.h"
#include "common/version/version_text.h"
#include "mpeg4enc/include/encoder.h"
#include "mpeg4enc/include/errors.h"
#include "mpeg4enc/include/kernels.h"
#include "runtime/include/codec_module.h"
#include "runtime/include/memory_plan.h"

namespace orv {
namespace mpeg4enc {
namespace {

// Implements the operations that a host calls on the encoder, from opening to closing. Open checks
// the record, takes memory and sets up rate control and kernels; Process then carries each picture
// through rate control, coding and the exchange of frames. The buffers are listed in one place,
// and the same list serves to take them, to release them and to count their bytes. It reads the
// geometry from the handle, which therefore has to be set first.
void PlanBuffers(MemoryPlan& plan, Mp4EncHandle& encoder) {
    const Geometry& geometry = encoder.geometry;
    plan.Block(&encoder.columns, geometry.MbColumns() + 1);
    plan.Block(&encoder.frames.block, geometry.TwoFramesBytes());
}

// Answers 0 or the error of the first check that fails, in the order bit rate, frame rate,
// quantisers, capture rate. The minimum bit rate must lie above 1000, and a minimum may equal its
// maximum.
u32 CheckRates(const VidEncCodecPart& codec) {
    if (codec.l32BitRateMin <= 1000 || codec.l32BitRateMin > codec.l32BitRate)
        return kErrors["ERR_VID_MPEG4ENC_BITRATE"];
    if (codec.l32FrameRateMin < 1 || codec.l32FrameRateMin > codec.l32FrameRate || codec.l32FrameRate > 30)
        return kErrors["ERR_VID_MPEG4ENC_FRAMERATE"];
    if (!HasQpRange(codec)) return kErrors["ERR_VID_MPEG4ENC_QP"];
    if (codec.l32CaptureRate < 1 || codec.l32CaptureRate > 31) return kErrors["ERR_VID_MPEG4ENC_CAP_MOD"];
    return 0;
}

// Frames of 720x480 and 720x576 get QUALITY_FAST whatever the caller asks for. Otherwise flags of
// 0 choose by size: 352x288 has 396 macroblocks and gets QUALITY_GOOD, up to 792 get QUALITY_FAST,
// and larger ones QUALITY_FASTEST. Other flags go to ChooseTools as they are.
u32 ApplyProfile(Mp4EncHandle& encoder, u32 flags) {
    const Geometry& geometry = encoder.geometry;
    const s32 macroblocks = geometry.Macroblocks();
    constexpr s32 kCifMacroblocks = 396;
    if (geometry.width == 720 && (geometry.height == 480 || geometry.height == 576))
        flags = QUALITY_FAST;
    else if (flags == 0 && macroblocks <= kCifMacroblocks)
        flags = QUALITY_GOOD;
    else if (flags == 0)
        flags = macroblocks <= 2 * kCifMacroblocks ? QUALITY_FAST : QUALITY_FASTEST;
    return ChooseTools(flags, encoder.tools) ? 0 : kErrors["ERR_VID_MPEG4ENC_QUALITY_LEVEL"];
}

u32 Mp4vEncoderClose(void* handle) {
    if (!handle) return kErrors["ERR_VID_MPEG4ENC_CLOSE_INPUT_POINT"];
    auto* encoder = static_cast<Mp4EncHandle*>(handle);
    MemoryPlan plan = MemoryPlan::Releasing(encoder->manager);
    PlanBuffers(plan, *encoder);
    // The handle goes last, because the list of buffers reads its geometry and pointers.
    plan.Block(&encoder, 1);
    return 0;
}

// The record's sizes and rates are checked before memory is taken, and *handle is set only on
// success.
u32 Mp4vEncoderOpen(void** handle, const VidEncParam* param, VideoManager* manager) {
    if (!handle || !param || !manager) return kErrors["ERR_VID_MPEG4ENC_OPEN_INPUT_POINT"];
    const VidEncCodecPart& codec = param->tCodec;
    const Geometry geometry = {codec.l32Width, codec.l32Height};
    if (!geometry.IsWithin(kMaxSize, kMaxSize)) return kErrors["ERR_VID_MPEG4ENC_WIDTH_HEIGHT"];
    if (codec.l32KeyInterval <= 0) return kErrors["ERR_VID_MPEG4ENC_KEY_FRAME"];
    if (const u32 error = CheckRates(codec)) return error;

    Mp4EncHandle* encoder = nullptr;
    MemoryPlan plan = MemoryPlan::Taking(manager);
    plan.Block(&encoder, 1);
    if (plan.Failed()) return kErrors["ERR_VID_MPEG4ENC_MALLOC_ENC_HANDLE"];
    // Manager and geometry must be in place before the buffers are planned, since the plan sizes
    // them by the geometry and Close needs both if a later step fails.
    encoder->manager = manager;
    encoder->geometry = geometry;
    PlanBuffers(plan, *encoder);
    const u32 error = plan.Failed() ? kErrors["ERR_VID_MPEG4ENC_MALLOC_FRAME_BUF"]
                                    : ApplyProfile(*encoder, static_cast<u32>(codec.l32ToolFlags));
    if (error) {
        Mp4vEncoderClose(encoder);
        return error;
    }
    // User data is written unless the item is present with a value other than 0.
    const auto* noUserData = FindParamItem<const VidSwitchItem>(codec.ptExtension, VID_ITEM_ENC_NO_USER_DATA);
    encoder->userData = !noUserData || noUserData->l32Value == 0;
    encoder->imageType = codec.l32Interlaced == 1 ? codec.l32InterlaceType : s32{VID_IMAGE_FRAME};
    encoder->counter.keyInterval = codec.l32KeyInterval;
    encoder->frames.LayOut(geometry);
    encoder->rc.fit.SetLimit(VID_MPEG4_MAX_BYTES(geometry.width, geometry.height));
    MP4RateControlChange(encoder->rc, codec, geometry.CodedPixels());
    MP4EncGlobalInit();
    *handle = encoder;
    return 0;
}

// Answers the picture's bytes, which may be more than the writer took.
s64 EncodePicture(Mp4EncHandle& encoder, u8* picture) {
    encoder.frames.TakeSource(picture, encoder.geometry);
    encoder.rounding = encoder.key ? 1 : 1 - encoder.rounding;
    if (encoder.key) {
        BsWriteVolHdr_c(encoder);
        BsWriteVopHdr_c(encoder);
        MP4EncodeIFrame(encoder);
    } else {
        BsWriteVopHdr_c(encoder);
        MP4EncodePFrame(encoder);
    }
    return BsFlush_c(encoder.writer);
}

// A dropped picture answers 0 with no bytes and VID_PICTURE_NONE. The reference frame and the
// count of delivered pictures move on only when a picture is delivered.
u32 Mp4vEncoderProcess(void* handle, const VidEncInput* input, VidEncOutput* output) {
    if (!handle || !input || !output || !input->pu8Picture || !output->pu8Stream)
        return kErrors["ERR_VID_MPEG4ENC_PROC_INPUT_POINT"];
    Mp4EncHandle& encoder = *static_cast<Mp4EncHandle*>(handle);
    encoder.key = encoder.counter.ChooseKey(input->l32ForceKey != 0);
    output->l32Bytes = 0;
    if (MP4RateControlBeforePicture(encoder.rc, encoder.key)) {
        output->l32PictureType = VID_PICTURE_NONE;
        return 0;
    }
    output->l32PictureType = encoder.key ? VID_PICTURE_I : VID_PICTURE_P;

    const s32 limit = VID_MPEG4_MAX_BYTES(encoder.geometry.width, encoder.geometry.height);
    // The host's stream buffer has to hold this many bytes; the writer is bounded by the limit and
    // not by a size from the host.
    encoder.writer = BitWriter(output->pu8Stream, limit);
    const s64 coded = EncodePicture(encoder, input->pu8Picture);
    // The 4 bytes keep room for the padding below. A picture that is too large leaves l32Bytes at
    // 0 and the frames unswapped, so the next one still predicts from the last picture delivered.
    if (coded + 4 > limit) {
        MP4RateControlRefusePicture(encoder.rc, coded, encoder.key);
        encoder.counter.Refuse(encoder.key, encoder.rc.qp == encoder.rc.limits.maxQp, encoder.rc.inputRate);
        return kErrors["ERR_VID_MPEG4ENC_MAX_FRAME_LEN"];
    }
    // A picture of 1001 bytes gives -1001 & 3 = 3, so 24 zero bits bring it to 1004; a multiple of
    // 4 gets none.
    encoder.writer.Bits(0, static_cast<u32>(-coded & 3) * 8);  // to whole words
    output->l32Bytes = static_cast<s32>(encoder.writer.Flush());

    // The padded size is what rate control is charged with. The count is passed before Deliver, so
    // it covers the earlier pictures without this one.
    MP4RateControlAfterPicture(encoder.rc, 8 * output->l32Bytes, encoder.key, encoder.counter.delivered);
    encoder.counter.Deliver(encoder.key);
    // The margins must be filled before the swap, while this picture is still the reconstruction;
    // afterwards it is the reference, and the motion search can read past its edges.
    MP4EncPictureExtendBorder(encoder.frames.reconstruction, encoder.geometry);
    encoder.frames.Swap();
    return 0;
}

// Wrong rates return before anything is changed. The size in the record is not applied.
u32 Mp4vEncoderSetParams(void* handle, const VidEncParam* param) {
    if (!handle || !param) return kErrors["ERR_VID_MPEG4ENC_SETPARAM_INPUT_POINT"];
    Mp4EncHandle& encoder = *static_cast<Mp4EncHandle*>(handle);
    const VidEncCodecPart& codec = param->tCodec;
    if (NamesRates(codec)) {
        if (const u32 error = CheckRates(codec)) return error;
        MP4RateControlChange(encoder.rc, codec, encoder.geometry.CodedPixels());
    }
    if (codec.l32KeyInterval > 0) encoder.counter.keyInterval = codec.l32KeyInterval;
    // Flags of 0 choose the default for the size again, so they do not keep tools that were set
    // earlier.
    ApplyProfile(encoder, static_cast<u32>(codec.l32ToolFlags));  // unknown flags leave the tools as they are
    return 0;
}

u32 Mp4vEncoderGetVersion(char* buffer, s32 length, s32* textLength) {
    constexpr u32 kError = kErrors["ERR_VID_MPEG4ENC_GET_VERSION"];
    return WriteVersionText("Version: video.mpeg4enc_v501.015", buffer, length, textLength, {kError, kError, kError});
}

u32 Mp4vEncoderGetStatus(void* handle, VidEncParam* param) {
    if (!handle || !param) return kErrors["ERR_VID_MPEG4ENC_GETSTATUS_INPUT_POINT"];
    const Mp4EncHandle& encoder = *static_cast<const Mp4EncHandle*>(handle);
    VidEncCodecPart& codec = param->tCodec;
    codec.u32CodecId = VID_CODEC_MPEG4;
    ReportStatus(codec, encoder.rc.limits, encoder.geometry, encoder.counter.keyInterval);
    codec.l32ToolFlags = static_cast<s32>(encoder.tools);
    return 0;
}

u32 Mp4vEncoderDebug(void* handle, const char* command) {
    if (!handle || !command) return kErrors["ERR_VID_MPEG4ENC_DEBUG_HANDLE"];
    if (!std::strstr(command, "h=vid/enc/mpeg4_1")) return kErrors["ERR_VID_MPEG4ENC_DEBUG_MODULE"];
    s32 option = 0;
    if (FindDebugSetting(command, "ipicsize=", option))
        static_cast<Mp4EncHandle*>(handle)->rc.ignoreKeySize = option == 1;
    return 0;
}

u32 Mp4vEncoderAnalyzeErrorCode(u32 code, s32 length, char* buffer) {
    return kErrors.Analyze(code, length, buffer);
}

// The answer never grows when a side shrinks, so SetParam can always go to a smaller size.
u32 Mp4vEncoderGetMemSize(const VidEncParam* param, s32* bytes) {
    if (!param || !bytes) return kErrors["ERR_VID_MPEG4ENC_GETMEMSIZE_INPUT_POINT"];
    constexpr s32 kPromisedRecordBytes = 5162;
    *bytes = kPromisedRecordBytes;
    // No encoder exists yet, so an empty record carries the geometry for the plan.
    Mp4EncHandle sized = {};
    sized.geometry = {param->tCodec.l32Width, param->tCodec.l32Height};
    const Geometry& geometry = sized.geometry;
    if (!geometry.IsWithin(kMaxSize, kMaxSize)) return 0;  // Open tells why
    *bytes += geometry.TwoFramesBytes() + geometry.CodedWidth();
    // Adds up the same blocks that Open takes, the handle and its buffers, without taking any. The
    // larger of this sum and the promised size is answered.
    MemoryPlan plan = MemoryPlan::Counting();
    plan.Block<Mp4EncHandle>(nullptr, 1);
    PlanBuffers(plan, sized);
    *bytes = std::max(*bytes, static_cast<s32>(plan.Bytes()));
    return 0;
}

// The entries are matched by position, so their order must follow the members of VidEncoderOps.
constexpr VidEncoderOps kOperations = {Mp4vEncoderOpen,      Mp4vEncoderProcess,          Mp4vEncoderClose,
                                       Mp4vEncoderSetParams, Mp4vEncoderGetVersion,       Mp4vEncoderGetStatus,
                                       Mp4vEncoderDebug,     Mp4vEncoderAnalyzeErrorCode, Mp4vEncoderGetMemSize};

}  // namespace
}  // namespace mpeg4enc

const VidEncoderDesc MPEG4_ENC = {VID_CODEC_MPEG4, &mpeg4enc::kOperations, "MPEG4_ENC"};

}  // namespace orv
