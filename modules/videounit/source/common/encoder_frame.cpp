// The encoder instances behind the exported functions: a chain of image modules in front of a codec.
#include <cstring>
#include <new>

#include "videounit/source/common/codec_slot.h"
#include "videounit/source/common/encoder_settings.h"
#include "videounit/source/common/entry.h"
#include "videounit/source/common/frame_errors.h"
#include "videounit/source/common/overlays.h"
#include "videounit/source/common/picture_planes.h"
#include "videounit/source/common/registry.h"

// Lies in the arena of its own manager.
struct VideoUnitEncoder {
    orv::VideoManager* manager = nullptr;
    orv::CodecSlot<orv::VidEncoderOps> codec;
    orv::s32 openedWidth = 0;  // the largest pictures that SetParam may ask for
    orv::s32 openedHeight = 0;
    orv::EncoderSettings settings;

    orv::u8* picture = nullptr;  // the converter's output
    orv::s32 noiseFilterBytes = 0;
    orv::ImageStage<orv::ImgResizerOpen, orv::ImgResizerSetParam, orv::ImgResizerClose> resizer;
    orv::ImageStage<orv::ImgTemporalFilterOpen, orv::ImgTemporalFilterSetParam, orv::ImgTemporalFilterClose>
        noiseFilter;
    orv::ImageStage<orv::ImgDeinterlaceOpen, orv::ImgDeinterlaceSetParam, orv::ImgDeinterlaceClose> deinterlacer;
    orv::MotionStage motion;
    orv::Overlays overlays;
};

namespace orv {
namespace {

constexpr s64 kRecordBytes = sizeof(VideoUnitEncoder) + 16;

u32 ConfigureResizer(VideoUnitEncoder& encoder, const EncoderSettings& settings) {
    if (!encoder.picture) {
        const s64 bytes = EncoderPictureBytes(encoder.openedWidth, encoder.openedHeight);
        encoder.picture = static_cast<u8*>(VideoManagerSlowMalloc(encoder.manager, bytes, 16));
        if (!encoder.picture) return kFrameErrors["ERR_VID_ENC_OPEN_MALLOC_INPUT_IMAGE"];
    }
    const ImgResizerParam param = ResizerParamOf(settings);
    return encoder.resizer.Configure(&param, encoder.manager);
}

u32 ConfigureNoiseFilter(VideoUnitEncoder& encoder, const EncoderSettings& settings) {
    if (!settings.noiseFilter) return 0;
    const ImgTemporalFilterParam param = NoiseFilterParamOf(settings);
    s32 bytes = 0;
    if (const u32 error = ImgTemporalFilterGetMemSize(&param, &bytes)) return error;
    if (!encoder.noiseFilter.Get()) {
        encoder.noiseFilterBytes = bytes;
    } else {
        ImgTemporalFilterParam current = {};
        ImgTemporalFilterGetStatus(encoder.noiseFilter.Get(), &current);
        // Left alone, the filter keeps its strength.
        if (current.l32Width == param.l32Width && current.l32Height == param.l32Height) return 0;
        if (bytes > encoder.noiseFilterBytes) return kFrameErrors["ERR_VID_ENC_TEMFILTER_SET_PARAM_MEM_NOT_ENOUGH"];
    }
    return encoder.noiseFilter.Configure(&param, encoder.manager);
}

u32 ConfigureDeinterlacer(VideoUnitEncoder& encoder, EncoderSettings& settings) {
    if (!settings.deinterlace) return 0;
    const u32 error = encoder.deinterlacer.Configure(&settings.deinterlacer, encoder.manager);
    if (!error) return 0;
    settings.deinterlace = false;
    return settings.deinterlaceAsked ? error : 0;
}

u32 ConfigureMotion(VideoUnitEncoder& encoder, const EncoderSettings& settings) {
    const VidPictureDesc& picture = settings.picture;
    return encoder.motion.Configure(settings.motion, picture.l32Width, picture.l32Height, picture.l32ImageType,
                                    encoder.manager);
}

u32 ConfigureFilters(VideoUnitEncoder& encoder, EncoderSettings& settings) {
    u32 error = ConfigureResizer(encoder, settings);
    if (!error) error = ConfigureMotion(encoder, settings);
    if (!error) error = ConfigureNoiseFilter(encoder, settings);
    if (!error) error = ConfigureDeinterlacer(encoder, settings);
    return error;
}

u32 ConfigureChain(VideoUnitEncoder& encoder, EncoderSettings& settings, VidOverlayPart& overlay) {
    if (settings.direct) return 0;
    if (const u32 error = ConfigureFilters(encoder, settings)) return error;
    return encoder.overlays.Configure(overlay, OverlayPictureOf(settings), encoder.manager);
}

// Mode 2 takes the module's memory, so that SetParam can switch motion detection on.
u32 ReserveMotion(VideoUnitEncoder& encoder, const EncoderSettings& settings) {
    if (settings.direct || settings.motion.part.l32Mode != kMotionReserved) return 0;
    EncoderSettings reserved = settings;
    reserved.motion.part.l32Mode = kMotionOn;
    reserved.motion.hasParam = true;
    reserved.motion.param = {};
    reserved.motion.param.s16Sensitivity = 1;
    reserved.motion.param.s16AreaCount = 1;
    reserved.motion.param.atArea[0] = {1, 1, 1, 1};
    return ConfigureMotion(encoder, reserved);
}

// Ends the instance and returns the first failure.
u32 CloseEncoder(VideoUnitEncoder* encoder) {
    VideoManager* const manager = encoder->manager;
    u32 result = encoder->codec.Close();
    const auto keepFirst = [&result](u32 answer) { result = result ? result : answer; };
    keepFirst(encoder->noiseFilter.Close());
    keepFirst(encoder->resizer.Close());
    encoder->overlays.Close();
    encoder->motion.Close();
    encoder->deinterlacer.Close();
    if (encoder->picture) keepFirst(static_cast<u32>(VideoManagerSlowFree(manager, encoder->picture)));
    keepFirst(static_cast<u32>(VideoManagerSlowFree(manager, encoder)));
    keepFirst(static_cast<u32>(VideoManagerClose(manager)));
    return result;
}

// Brings the host's picture into the codec's form and points coded to it.
u32 Convert(VideoUnitEncoder& encoder, VidEncInput& coded) {
    const EncoderSettings& settings = encoder.settings;
    if (!settings.convert) return 0;
    ImgPicture source = {
        coded.pu8Picture, nullptr, nullptr, settings.input.l32YStride, settings.input.l32ChromaStride, 0};
    if (settings.input.u32YuvType == VID_YUV_YV12) source = PlanesOf(coded.pu8Picture, settings.input);
    ImgPicture converted = {
        encoder.picture, nullptr, nullptr, settings.picture.l32YStride, settings.picture.l32ChromaStride, 0};
    if (const u32 error = ImgResizerProcess(encoder.resizer.Get(), &source, &converted)) return error;
    coded.pu8Picture = encoder.picture;
    // A scene change is worth a key picture.
    if (settings.input.u32YuvType == VID_YUV_422) coded.l32ForceKey = coded.l32ForceKey || converted.l32Flag;
    return 0;
}

u32 FilterNoise(const VideoUnitEncoder& encoder, const ImgPicture& picture) {
    return encoder.settings.noiseFilter ? ImgTemporalFilterProcess(encoder.noiseFilter.Get(), &picture) : 0;
}

u32 Deinterlace(const VideoUnitEncoder& encoder, const ImgPicture& picture) {
    return encoder.settings.deinterlace ? ImgDeinterlaceProcess(encoder.deinterlacer.Get(), &picture) : 0;
}

// Everything between the host's picture and the codec. Without a conversion the host's own picture is changed.
u32 Preprocess(VideoUnitEncoder& encoder, VidEncInput& coded) {
    if (const u32 error = Convert(encoder, coded)) return error;
    const ImgPicture picture = PlanesOf(coded.pu8Picture, encoder.settings.picture);
    u32 error = encoder.motion.Detect(encoder.settings.motion, picture.pu8Y);
    if (!error) error = FilterNoise(encoder, picture);
    if (!error) error = Deinterlace(encoder, picture);
    if (!error) error = encoder.overlays.Draw(picture);
    return error;
}

// In direct mode no filter is open: one that was asked for refuses by itself.
u32 RefuseFilters(const EncoderSettings& settings, const VidEncInput& coded) {
    const ImgPicture picture = PlanesOf(coded.pu8Picture, settings.picture);
    if (settings.noiseFilter) return ImgTemporalFilterProcess(nullptr, &picture);
    if (settings.deinterlace) return ImgDeinterlaceProcess(nullptr, &picture);
    return 0;
}

bool IsConvertible(u32 yuvType) {
    return yuvType == VID_YUV_420 || yuvType == VID_YUV_422 || yuvType == VID_YUV_YUYV || yuvType == VID_YUV_422P;
}

// The codec reads planar 4:2:0 only. Hosts that give YV12 may name that layout twice.
bool AreLayoutsSupported(const VidEncParam& param) {
    if (param.tInput.u32YuvType == VID_YUV_YV12) return IsPlanar420(param.tPicture.u32YuvType);
    return IsConvertible(param.tInput.u32YuvType) && param.tPicture.u32YuvType == VID_YUV_420;
}

u32 BuildEncoder(VideoUnitEncoder& encoder, const CodecChoice<VidEncoderOps>& choice, VidEncParam& param) {
    EncoderSettings& settings = encoder.settings;
    if (!settings.direct && !AreLayoutsSupported(param))
        return kFrameErrors["ERR_VID_ENC_OPEN_INPUT_YUVTYPE_UNSUPPORT"];
    u32 error = ConfigureChain(encoder, settings, param.tOverlay);
    if (!error) error = ReserveMotion(encoder, settings);
    if (!error) error = encoder.codec.Open(choice, param, encoder.manager);
    return error;
}

// Brings codec and chain to a new record; after a failure the chain is still to be put back.
u32 ChangeEncoder(VideoUnitEncoder& encoder, EncoderSettings& next, VidEncParam& param) {
    const VidPictureDesc& current = encoder.settings.picture;
    const bool replace = !encoder.codec.Handle() || next.codecId != encoder.settings.codecId ||
                         next.picture.l32Width != current.l32Width || next.picture.l32Height != current.l32Height;
    CodecChoice<VidEncoderOps> choice = {};
    if (replace) {
        constexpr u32 kIncomplete = kFrameErrors["ERR_VID_ENC_SET_PARAM_ENC_FUNCTION"];
        const CodecChoiceErrors errors = {kFrameErrors["ERR_VID_SELF_ENC_TYPE"], kIncomplete, kIncomplete};
        if (const u32 error = ChooseCodec(VideoUnitFindEncoder(next.codecId), param, errors, &choice)) return error;
        if (!encoder.codec.HasRoomFor(choice)) return kFrameErrors["ERR_VID_ENC_SET_PARAM_MEM_NOT_ENOUGH"];
    }
    if (const u32 error = ConfigureChain(encoder, next, param.tOverlay)) return error;
    return replace ? encoder.codec.Replace(choice, param, encoder.manager)
                   : encoder.codec.Operations().SetParam(encoder.codec.Handle(), &param);
}

}  // namespace
}  // namespace orv

using namespace orv;

ORV_ENTRY u32 VideoUnitEncoderOpen(VideoUnitEncoder** handle, VidEncParam* param) {
    if (!handle || !param) return kFrameErrors["ERR_VID_DEC_OPEN_HANDLE"];
    const CodecChoiceErrors errors = {kFrameErrors["ERR_VID_SELF_ENC_TYPE"], kFrameErrors["ERR_VID_DEC_OPEN_HANDLE"],
                                      kFrameErrors["ERR_VID_ENC_OPEN_ENC_FUNCTION"]};
    CodecChoice<VidEncoderOps> choice;
    if (const u32 error = ChooseCodec(VideoUnitFindEncoder(param->tCodec.u32CodecId), *param, errors, &choice))
        return error;
    if (param->tCodec.l32Width != param->tPicture.l32Width || param->tCodec.l32Height != param->tPicture.l32Height)
        return kFrameErrors["ERR_VID_ENC_OPEN_PRE_WIDTH_HEIGHT"];

    const EncoderSettings settings = ReadEncoderSettings(*param, WantsNoiseFilter(*param));
    VideoManager* const manager = OpenArena(EncoderArenaBytes(settings, kRecordBytes, choice.bytes));
    if (!manager) return kFrameErrors["ERR_VID_ENC_OPEN_MEM_INIT"];
    void* const record = VideoManagerSlowMalloc(manager, sizeof(VideoUnitEncoder), 16);
    if (!record) {
        VideoManagerClose(manager);
        return kFrameErrors["ERR_VID_ENC_OPEN_MALLOC_VIDEOUNIT"];
    }
    auto* const encoder = new (record) VideoUnitEncoder;
    encoder->manager = manager;
    encoder->openedWidth = param->tCodec.l32Width;
    encoder->openedHeight = param->tCodec.l32Height;
    encoder->settings = settings;
    if (const u32 error = BuildEncoder(*encoder, choice, *param)) {
        CloseEncoder(encoder);
        return error;
    }
    *handle = encoder;
    return 0;
}

ORV_ENTRY u32 VideoUnitEncoderProcess(VideoUnitEncoder* handle, const VidEncInput* input, VidEncOutput* output) {
    if (!handle || !input || !input->pu8Picture || !output || !handle->codec.Handle())
        return kFrameErrors["ERR_VID_ENC_PROCESS_HANDLE"];
    VidEncInput coded = *input;
    const u32 error = handle->settings.direct ? RefuseFilters(handle->settings, coded) : Preprocess(*handle, coded);
    return error ? error : handle->codec.Operations().Process(handle->codec.Handle(), &coded, output);
}

ORV_ENTRY u32 VideoUnitEncoderSetParam(VideoUnitEncoder* handle, VidEncParam* param) {
    if (!handle || !param) return kFrameErrors["ERR_VID_ENC_SET_PARAM_HANDLE"];
    if (param->tCodec.l32Width != param->tPicture.l32Width || param->tCodec.l32Height != param->tPicture.l32Height)
        return kFrameErrors["ERR_VID_ENC_SET_PARAM_PRE_WIDTH_HEIGHT"];
    if (param->tCodec.l32Width > handle->openedWidth || param->tCodec.l32Height > handle->openedHeight)
        return kFrameErrors["ERR_VID_ENC_SET_PARAM_OVER_ORG_WIDTH_HEIGHT"];
    EncoderSettings next = ReadEncoderSettings(*param, handle->settings.noiseFilter);
    if (!next.direct && !IsConvertible(param->tInput.u32YuvType))
        return kFrameErrors["ERR_VID_ENC_SETPARAM_INPUT_YUVTYPE_UNSUPPORT"];

    const OverlaySettings overlays = handle->overlays.Settings();
    if (const u32 error = ChangeEncoder(*handle, next, *param)) {
        // The host goes on with pictures of the old kind.
        if (!handle->settings.direct) ConfigureFilters(*handle, handle->settings);
        handle->overlays.Restore(overlays, handle->manager);
        return error;
    }
    handle->settings = next;
    return 0;
}

ORV_ENTRY u32 VideoUnitEncoderGetStatus(VideoUnitEncoder* handle, VidEncParam* param) {
    if (!handle || !param || !handle->codec.Handle()) return kFrameErrors["ERR_VID_ENC_GET_STATUS_HANDLE"];
    const VidEncoderOps& codec = handle->codec.Operations();
    if (!codec.GetStatus) return kFrameErrors["ERR_VID_ENC_SELF_STATUS_TYPE"];
    if (const u32 error = codec.GetStatus(handle->codec.Handle(), param)) return error;
    if (const u32 error = handle->overlays.GetStatus(param->tOverlay)) return error;

    ImgResizerParam resizer = {};  // in direct mode there is none, and its error ends the report
    if (const u32 error = ImgResizerGetStatus(handle->resizer.Get(), &resizer)) return error;
    param->tInput = handle->settings.input;
    param->tPicture = handle->settings.given;

    if (!handle->motion.IsOpen()) return 0;
    ImgMotionParam* const areas = param->tMotion.ptParam;
    param->tMotion = handle->settings.motion.part;
    param->tMotion.u8UserByte = 0;
    param->tMotion.ptParam = areas;
    return areas ? handle->motion.GetAreas(areas) : 0;
}

ORV_ENTRY u32 VideoUnitEncoderGetStatis(VideoUnitEncoder* handle, VidEncStatis* statis) {
    if (!handle || !statis) return kFrameErrors["ERR_VID_ENC_GET_STATIS_HANDLE"];
    *statis = {};
    return 0;
}

ORV_ENTRY u32 VideoUnitEncoderDebug(VideoUnitEncoder* handle, const char* command) {
    if (!handle || !command || !handle->codec.Handle()) return kFrameErrors["ERR_VID_ENC_DEBUG_HANDLE"];
    const VidEncoderOps& codec = handle->codec.Operations();
    if (!codec.Debug) return kFrameErrors["ERR_VID_ENC_SELF_DEBUG_TYPE"];
    // The first one that knows the command takes it.
    const EncoderSettings& settings = handle->settings;
    u32 answer = codec.Debug(handle->codec.Handle(), command);
    if (answer && settings.motion.part.l32Mode == kMotionOn) answer = handle->motion.Debug(command);
    if (answer && settings.noiseFilter) answer = ImgTemporalFilterDebug(handle->noiseFilter.Get(), command);
    return answer;
}

ORV_ENTRY u32 VideoUnitEncoderClose(VideoUnitEncoder* handle) {
    return handle ? CloseEncoder(handle) : kFrameErrors["ERR_VID_ENC_CLOSE_HANDLE"];
}
