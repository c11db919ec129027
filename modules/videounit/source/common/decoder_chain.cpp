/*
 * Takes each decoded picture through motion detection, the cross filter, deblocking, resizing and
 * overlays into the host's output. Open gets the buffers and the filters from the largest picture
 * the settings allow, and Configure then sets up the stages for that size. Before a picture is
 * processed, VideoUnitDecReconfigure has to see it, because Process lays out the planes by
 * source_, the picture that the stages were last set up for. The two filters are optional: flags
 * worked out with each new source decide whether a picture passes through them.
 */
#include "videounit/source/common/decoder_chain.h"

#include <cstring>

#include "videounit/source/common/frame_errors.h"
#include "videounit/source/common/picture_planes.h"

namespace orv {
namespace {

// The second four values repeat the first, because both filters write planes of the same size and
// layout as they read. A picture of 640x480 gives 640, 480, 640, 320 twice. Both parameter types
// must keep their fields in this order.
template <class Param>
Param FilterParamOf(const DecodedPicture& picture) {
    const s32 width = picture.width, height = picture.height;
    return {width, height, width, width >> 1, width, height, width, width >> 1};
}

// The planes lie back to back without padding: the luma stride is the picture width, and the
// chroma planes are derived from the luma plane and the height.
ImgPicture DecodedPlanes(u8* first, const DecodedPicture& picture) {
    ImgPicture planes = {first, nullptr, nullptr, picture.width, 0, 0};
    ImgDeriveChroma(planes, VID_YUV_420, picture.height);
    return planes;
}

bool IsSize(const DecodedPicture& picture, s32 width, s32 height) {
    return picture.width == width && picture.height == height;
}

// Decided once, when the chain opens, by the largest picture; SuitsCrossFilter decides again for
// each new source.
bool OpensCrossFilter(const DecoderSettings& settings) {
    const DecodedPicture largest = LargestPicture(settings);
    return settings.param.tCodec.u32CodecId != VID_CODEC_JPEG &&
           (IsSize(largest, 640, 480) || IsSize(largest, 800, 600));
}

bool SuitsCrossFilter(const DecoderSettings& settings, const DecodedPicture& picture) {
    return settings.param.tCodec.u32CodecId != VID_CODEC_JPEG &&
           (IsSize(picture, 640, 480) || IsSize(picture, 800, 600) || IsSize(picture, 1024, 768));
}

}  // namespace

// Filters are opened here or not at all. If deblocking is switched on later without having been
// opened, Deblocks stays false and pictures go on without it. After an error, what was already
// taken stays in the members for VideoUnitDecCloseChain.
u32 DecoderChain::Open(const DecoderSettings& settings, VideoManager* manager) {
    manager_ = manager;
    bufferBytes_ = DecodeBufferBytes(settings);
    decodeBuffer_ = static_cast<u8*>(VideoManagerSlowMalloc(manager, bufferBytes_, 16));
    if (!decodeBuffer_) return kFrameErrors["ERR_VID_DEC_OPEN_MALLOC_DECOUT_IMAGE"];
    const DecodedPicture largest = LargestPicture(settings);
    motion_.Open(manager, largest.width, largest.height);
    if (settings.param.tOutput.u32YuvType != VID_YUV_420) return 0;
    if (settings.filterMode == kFilterDeblock) VideoUnitDecOpenDeblock(largest);
    return OpensCrossFilter(settings) ? VideoUnitDecOpenCross(largest) : 0;
}

// Pictures can do without it, so nothing counts as a failure.
void DecoderChain::VideoUnitDecOpenDeblock(const DecodedPicture& largest) {
    deblockBuffer_ = static_cast<u8*>(VideoManagerSlowMalloc(manager_, bufferBytes_, 16));
    const auto param = FilterParamOf<ImgDeblockParam>(largest);
    // Without the second buffer the module stays closed, so Deblocks is false and the codec keeps
    // writing into the decode buffer.
    if (deblockBuffer_) deblock_.Configure(&param, manager_);
}

u32 DecoderChain::VideoUnitDecOpenCross(const DecodedPicture& largest) {
    const auto param = FilterParamOf<ImgCrossFilterParam>(largest);
    return crossFilter_.Configure(&param, manager_);
}

u32 DecoderChain::Configure(const DecoderSettings& settings, ImgBannerLogoParam& movingLogos) {
    // The overlays must be remembered before anything changes, so that Restore can go back to
    // them.
    overlays_.Remember();
    const DecodedPicture largest = LargestPicture(settings);
    // The resizer is tried before the overlays, so settings that it refuses leave the overlays
    // alone. SetSource then sets it once more, together with the other stages.
    if (const u32 error = VideoUnitDecSetResizer(settings, largest)) return error;
    if (const u32 error = overlays_.Configure(settings.overlay, movingLogos, manager_)) return error;
    return SetSource(settings, largest);
}

void DecoderChain::Restore(const DecoderSettings& settings) {
    // The result is dropped. If this fails, source_ stays empty, and the next decoded picture that
    // differs from it sets up the stages again.
    SetSource(settings, LargestPicture(settings));
    overlays_.Restore(settings.overlay, manager_);
}

u32 DecoderChain::SetSource(const DecoderSettings& settings, const DecodedPicture& source) {
    // Emptied first and filled only at the end, so that an early return can't leave a source that
    // looks set up. Otherwise VideoUnitDecReconfigure would find the next picture equal and skip
    // the work.
    source_ = {};
    const u32 motion = motion_.Configure(settings.motion, source.width, source.height, source.imageType);
    if (motion) return motion;
    if (const u32 error = VideoUnitDecSetResizer(settings, source)) return error;
    VideoUnitDecSetCross(settings, source);
    VideoUnitDecSetDeblock(settings, source);
    source_ = source;
    return 0;
}

u32 DecoderChain::VideoUnitDecSetResizer(const DecoderSettings& settings, const DecodedPicture& source) {
    const ImgResizerParam param = ResizerParamOf(settings, source);
    return converter_.Configure(&param, manager_);
}

// The two filters pass over pictures that don't suit them.
void DecoderChain::VideoUnitDecSetCross(const DecoderSettings& settings, const DecodedPicture& source) {
    const auto param = FilterParamOf<ImgCrossFilterParam>(source);
    // The order of the tests matters: an unopened filter or an unsuitable size ends the chain
    // before Configure is called. A refusal by the filter only clears the flag and isn't reported.
    crossFilterFits_ =
        crossFilter_.Get() && SuitsCrossFilter(settings, source) && !crossFilter_.Configure(&param, manager_);
}

void DecoderChain::VideoUnitDecSetDeblock(const DecoderSettings& settings, const DecodedPicture& source) {
    const auto param = FilterParamOf<ImgDeblockParam>(source);
    deblockFits_ = Deblocks(settings) && !deblock_.Configure(&param, manager_);
}

bool DecoderChain::Deblocks(const DecoderSettings& settings) const {
    return deblock_.Get() && settings.filterMode == kFilterDeblock && settings.param.tOutput.u32YuvType == VID_YUV_420;
}

// Has to agree with VideoUnitDecDeblockPicture, which writes into the decode buffer and so needs
// its input in the other one. If the filter refuses a picture size, the picture is simply
// converted from the deblocking buffer.
u8* DecoderChain::BufferForCodec(const DecoderSettings& settings) const {
    return Deblocks(settings) ? deblockBuffer_ : decodeBuffer_;
}

void DecoderChain::ClearBuffers() {
    for (u8* const buffer : {decodeBuffer_, deblockBuffer_})
        if (buffer) std::memset(buffer, 0, static_cast<size_t>(bufferBytes_));
}

u32 DecoderChain::VideoUnitDecReconfigure(const DecoderSettings& settings, const VidDecOutput& decoded) {
    const DecodedPicture source = DeliveredPicture(settings, decoded);
    // Pictures that match the current source cost only this comparison.
    return source == source_ ? 0 : SetSource(settings, source);
}

// The first error skips all later stages. Motion is detected on the luma as the codec left it,
// before a filter changes it, and overlays come last so that they are drawn at output size and
// never resized.
u32 DecoderChain::Process(const DecoderSettings& settings, u8* decodedPicture, u8* output) const {
    ImgPicture picture = DecodedPlanes(decodedPicture, source_);
    ImgPicture converted = PictureAt(output, settings.param.tOutput);
    u32 error = motion_.Detect(settings.motion, picture.pu8Y);
    if (!error) error = FilterCrosswise(picture);
    if (!error) error = VideoUnitDecDeblockPicture(picture);
    if (!error) error = ImgResizerProcess(converter_.Get(), &picture, &converted);
    if (!error) error = overlays_.Draw(settings.overlay, converted);
    return error;
}

u32 DecoderChain::FilterCrosswise(const ImgPicture& picture) const {
    if (!crossFilterFits_) return 0;
    // Source and target are the same planes, so the codec's picture itself is changed.
    const ImgCrossFilterPlanes planes = {picture.pu8Y, picture.pu8U, picture.pu8V,
                                         picture.pu8Y, picture.pu8U, picture.pu8V};
    return ImgCrossFilterProcess(crossFilter_.Get(), &planes);
}

// Deblocks into the decode buffer, where picture then leads.
u32 DecoderChain::VideoUnitDecDeblockPicture(ImgPicture& picture) const {
    if (!deblockFits_) return 0;
    constexpr s32 kStrength = 20;
    const ImgPicture smooth = DecodedPlanes(decodeBuffer_, source_);
    const ImgDeblockPlanes planes = {picture.pu8Y, picture.pu8U, picture.pu8V, smooth.pu8Y,
                                     smooth.pu8U,  smooth.pu8V,  kStrength};
    // The caller's planes are switched even if the filter then fails; Process stops at the error
    // and doesn't convert them.
    picture = smooth;
    return ImgDeblockProcess(deblock_.Get(), &planes);
}

u32 DecoderChain::VideoUnitDecGetResizerStatus(const DecoderSettings& settings, VidDecParam& param) const {
    ImgResizerParam converter = {};  // in direct mode there is none, and its error ends the report
    // Only the error counts here: the reported output comes from the settings, not from what the
    // resizer returns.
    if (const u32 error = ImgResizerGetStatus(converter_.Get(), &converter)) return error;
    param.tOutput = settings.param.tOutput;
    // The crop is filled in only if the caller supplied an item and marked it with the crop type.
    if (param.ptCrop && param.ptCrop->u32Type == VID_ITEM_DEC_CROP) {
        *param.ptCrop = settings.crop;
        // The assignment has overwritten the caller's type with the one in the settings, so it is
        // set again.
        param.ptCrop->u32Type = VID_ITEM_DEC_CROP;
    }
    return 0;
}

// An error ends the report, and the parts after it keep what the caller had in them.
u32 DecoderChain::GetStatus(const DecoderSettings& settings, VidDecParam& param) const {
    if (const u32 error = VideoUnitDecGetResizerStatus(settings, param)) return error;
    if (const u32 error = overlays_.GetStatus(settings.overlay, param.tOverlay)) return error;
    ReportMotionSettings(settings.motion, param.tMotion);
    return 0;
}

// Also serves after an Open that stopped halfway, since buffers that were never obtained are null
// and skipped. The modules are closed before the buffers they work on are given back.
void DecoderChain::VideoUnitDecCloseChain() {
    deblock_.Close();
    crossFilter_.Close();
    converter_.Close();
    overlays_.Close();
    motion_.Close();
    for (u8* const buffer : {decodeBuffer_, deblockBuffer_})
        if (buffer) VideoManagerSlowFree(manager_, buffer);
}

}  // namespace orv
