#include "videounit/source/common/encoder_chain.h"

#include "videounit/source/common/frame_errors.h"
#include "videounit/source/common/picture_planes.h"

namespace orv {

void EncoderChain::Open(VideoManager* manager, s32 maxWidth, s32 maxHeight) {
    manager_ = manager;
    maxWidth_ = maxWidth;
    maxHeight_ = maxHeight;
    motion_.Open(manager, maxWidth, maxHeight);
}

u32 EncoderChain::Configure(EncoderSettings& settings, ImgBannerLogoParam& movingLogos) {
    overlays_.Remember();
    if (settings.direct) return overlays_.Configure(settings.overlay, movingLogos, manager_);  // all are off
    u32 error = VideoUnitEncSetResizer(settings);
    if (!error) error = overlays_.Configure(settings.overlay, movingLogos, manager_);
    if (!error) error = ConfigureFilters(settings);
    return error;
}

void EncoderChain::Restore(EncoderSettings& settings) {
    overlays_.Restore(settings.overlay, manager_);
    if (settings.direct) return;
    VideoUnitEncSetResizer(settings);
    ConfigureFilters(settings);
}

u32 EncoderChain::ConfigureFilters(EncoderSettings& settings) {
    u32 error = ConfigureMotion(settings);
    if (!error) error = ConfigureNoiseFilter(settings);
    if (!error) error = ConfigureDeinterlacer(settings);
    return error;
}

// The converter comes with the picture that it writes, large enough for every later size.
u32 EncoderChain::VideoUnitEncOpenResizer(const ImgResizerParam& param) {
    converted_ = static_cast<u8*>(VideoManagerSlowMalloc(manager_, EncoderPictureBytes(maxWidth_, maxHeight_), 16));
    if (!converted_) return kFrameErrors["ERR_VID_ENC_OPEN_MALLOC_INPUT_IMAGE"];
    return converter_.Configure(&param, manager_);
}

u32 EncoderChain::VideoUnitEncSetResizer(const EncoderSettings& settings) {
    const ImgResizerParam param = ResizerParamOf(settings);
    return converted_ ? converter_.Configure(&param, manager_) : VideoUnitEncOpenResizer(param);
}

u32 EncoderChain::ConfigureMotion(const EncoderSettings& settings) {
    const VidPictureDesc& picture = settings.picture;
    return motion_.Configure(settings.motion, picture.l32Width, picture.l32Height, picture.l32ImageType);
}

u32 EncoderChain::ReserveMotion(const EncoderSettings& settings) {
    if (settings.motion.part.l32Mode != kMotionReserved) return 0;
    EncoderSettings reserved = settings;
    reserved.motion.part.l32Mode = kMotionOn;
    reserved.motion.hasParam = true;
    reserved.motion.param = {};
    reserved.motion.param.s16Sensitivity = 1;
    reserved.motion.param.s16AreaCount = 1;
    reserved.motion.param.atArea[0] = {1, 1, 1, 1};
    return ConfigureMotion(reserved);
}

u32 EncoderChain::ConfigureNoiseFilter(const EncoderSettings& settings) {
    if (!settings.noiseFilter) return 0;
    const ImgTemporalFilterParam param = NoiseFilterParamOf(settings);
    s32 bytes = 0;
    if (const u32 error = ImgTemporalFilterGetMemSize(&param, &bytes)) return error;
    if (!noiseFilter_.Get()) {
        noiseFilterBytes_ = bytes;
        return noiseFilter_.Configure(&param, manager_);
    }
    ImgTemporalFilterParam current = {};
    ImgTemporalFilterGetStatus(noiseFilter_.Get(), &current);
    // Left alone, the filter keeps the strength that a debug command gave it.
    if (current.l32Width == param.l32Width && current.l32Height == param.l32Height) return 0;
    if (bytes > noiseFilterBytes_) return kFrameErrors["ERR_VID_ENC_TEMFILTER_SET_PARAM_MEM_NOT_ENOUGH"];
    return noiseFilter_.Configure(&param, manager_);
}

u32 EncoderChain::ConfigureDeinterlacer(EncoderSettings& settings) {
    if (!settings.deinterlace) return 0;
    ImgDeinterlaceParam largest = settings.deinterlacer;
    largest.l32Width = largest.l32YStride = maxWidth_;
    largest.l32ChromaStride = maxWidth_ >> 1;
    largest.l32Height = maxHeight_;
    deinterlacer_.Reserve(largest, manager_);
    const u32 error = deinterlacer_.Configure(&settings.deinterlacer, manager_);
    if (!error || settings.deinterlaceAsked) return error;
    settings.deinterlace = false;
    return 0;
}

u32 EncoderChain::Process(const EncoderSettings& settings, VidEncInput& coded) {
    if (const u32 error = Convert(settings, coded)) return error;
    const ImgPicture picture = PictureAt(coded.pu8Picture, settings.picture);
    u32 error = motion_.Detect(settings.motion, picture.pu8Y);
    if (!error) error = FilterNoise(settings, picture);
    if (!error) error = Deinterlace(settings, picture);
    if (!error) error = overlays_.Draw(settings.overlay, picture);
    return error;
}

u32 EncoderChain::Convert(const EncoderSettings& settings, VidEncInput& coded) {
    if (!settings.convert) return 0;
    ImgPicture source = PictureAt(coded.pu8Picture, settings.input);
    ImgDeriveChroma(source, static_cast<s32>(settings.input.u32YuvType), settings.input.l32Height);
    ImgPicture converted = PictureAt(converted_, settings.picture);
    if (const u32 error = ImgResizerProcess(converter_.Get(), &source, &converted)) return error;
    coded.pu8Picture = converted_;
    // A scene change is worth a key picture.
    if (settings.input.u32YuvType == VID_YUV_422) coded.l32ForceKey = coded.l32ForceKey || converted.l32Flag;
    return 0;
}

// In direct mode no filter is at work; one that was asked for nevertheless refuses by itself.
u32 EncoderChain::FilterNoise(const EncoderSettings& settings, const ImgPicture& picture) const {
    if (!settings.noiseFilter) return 0;
    return ImgTemporalFilterProcess(settings.direct ? nullptr : noiseFilter_.Get(), &picture);
}

u32 EncoderChain::Deinterlace(const EncoderSettings& settings, const ImgPicture& picture) const {
    if (!settings.deinterlace) return 0;
    return ImgDeinterlaceProcess(settings.direct ? nullptr : deinterlacer_.Get(), &picture);
}

u32 EncoderChain::VideoUnitEncGetResizerStatus(const EncoderSettings& settings, VidEncParam& param) const {
    ImgResizerParam converter = {};  // in direct mode there is none, and its error ends the report
    if (const u32 error = ImgResizerGetStatus(converter_.Get(), &converter)) return error;
    param.tInput = settings.input;
    param.tPicture = settings.given;
    return 0;
}

u32 EncoderChain::GetStatus(const EncoderSettings& settings, VidEncParam& param) const {
    if (const u32 error = overlays_.GetStatus(settings.overlay, param.tOverlay)) return error;
    if (const u32 error = VideoUnitEncGetResizerStatus(settings, param)) return error;
    if (!motion_.IsOpen()) return 0;
    ReportMotionSettings(settings.motion, param.tMotion);
    param.tMotion.u8UserByte = 0;
    return param.tMotion.ptParam ? motion_.GetAreas(param.tMotion.ptParam) : 0;
}

u32 EncoderChain::Debug(const EncoderSettings& settings, const char* command, u32 refusal) const {
    u32 answer = refusal;
    if (settings.motion.part.l32Mode == kMotionOn) answer = motion_.Debug(command);
    if (answer && settings.noiseFilter) answer = ImgTemporalFilterDebug(noiseFilter_.Get(), command);
    return answer;
}

u32 EncoderChain::VideoUnitEncCloseChain() {
    const u32 noiseFilter = noiseFilter_.Close();
    const u32 converter = converter_.Close();
    overlays_.Close();
    motion_.Close();
    deinterlacer_.Close();
    if (converted_) VideoManagerSlowFree(manager_, converted_);
    return noiseFilter ? noiseFilter : converter;
}

}  // namespace orv
