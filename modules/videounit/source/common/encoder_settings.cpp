/*
 * Turns a host's parameter record into the settings that the encoder works from, and derives from
 * these the module records and the arena size. Whether noise is filtered is decided apart from the
 * rest and passed in, so that an open instance can keep its choice. Direct mode cuts the path
 * short: motion and overlays stay at their defaults, and the arena holds just the record and the
 * codec. Nothing is stored between calls.
 */
#include "videounit/source/common/encoder_settings.h"

#include "videounit/source/common/picture_planes.h"

namespace orv {
namespace {

constexpr s32 kNoiseFilterMaxWidth = 720;
constexpr s32 kNoiseFilterMaxHeight = 576;

bool IsNoiseFilterSize(s32 width, s32 height) {
    return width <= kNoiseFilterMaxWidth && height <= kNoiseFilterMaxHeight;
}

// Interlaced television pictures of which the codec drops some: the rest would show combs.
bool DeinterlacingHelps(const VidEncParam& param) {
    // At 25 captured and 12 coded pictures per second, a 704 x 576 frame picture qualifies. At 25
    // coded ones it does not, since none are dropped.
    const s32 captured = param.tCodec.l32CaptureRate;
    const VidPictureDesc& picture = param.tPicture;
    return (captured == 25 || captured == 30) && param.tCodec.l32FrameRate < captured &&
           (picture.l32Width == 352 || picture.l32Width == 704 || picture.l32Width == 720) &&
           (picture.l32Height == 480 || picture.l32Height == 576) &&
           (picture.l32ImageType == VID_IMAGE_FRAME || picture.l32ImageType == VID_IMAGE_FRM_I);
}

bool NeedsConversion(const VidPictureDesc& input, const VidPictureDesc& picture) {
    // Conversion is skipped only for 4:2:0 input of the same size and image type whose rows have
    // no gaps. A 352 wide picture with a stride of 384 is therefore converted.
    return input.u32YuvType != VID_YUV_420 || input.l32Width != picture.l32Width ||
           input.l32Height != picture.l32Height || input.l32ImageType != picture.l32ImageType ||
           input.l32YStride != input.l32Width;
}

}  // namespace

bool WantsNoiseFilter(const VidEncParam& param) {
    // Without a preprocessing record the size decides, and both sides must fit: 720 x 576 is
    // filtered, 704 x 600 is not. With a record, only an explicit request counts.
    if (!param.ptPreProc) return IsNoiseFilterSize(param.tCodec.l32Width, param.tCodec.l32Height);
    return param.ptPreProc->l32Type == VID_PREPROC_NOISE && param.ptPreProc->l32WordB == 1;
}

EncoderSettings ReadEncoderSettings(const VidEncParam& param, bool noiseFilter) {
    const VidEncPreProcParam preProc = param.ptPreProc ? *param.ptPreProc : VidEncPreProcParam{};
    EncoderSettings settings;
    settings.codecId = param.tCodec.u32CodecId;
    settings.direct = preProc.l32Type == VID_PREPROC_DIRECT;

    settings.input = param.tInput;
    // Strides are settled before NeedsConversion compares the luma stride with the width.
    SettleStrides(settings.input);
    const s32 width = param.tPicture.l32Width;
    const s32 height = param.tPicture.l32Height;
    // The codec's picture has no gaps: a width of 352 gives strides of 352 and 176, whatever the
    // host wrote.
    settings.picture = {VID_YUV_420, param.tPicture.l32ImageType, width, height, width, width >> 1};
    settings.given = settings.picture;
    // The host's strides for this picture are taken over only if its input is planar 4:2:0;
    // otherwise the gapless ones stay.
    if (IsPlanar420(param.tInput.u32YuvType)) {
        settings.given.l32YStride = param.tPicture.l32YStride;
        settings.given.l32ChromaStride = param.tPicture.l32ChromaStride;
    }
    settings.convert = !settings.direct && NeedsConversion(settings.input, settings.picture);

    // Direct mode ignores the argument and reads the host's word instead. JPEG is never filtered,
    // even on request.
    settings.noiseFilter =
        (settings.direct ? preProc.l32WordB == 1 : noiseFilter) && settings.codecId != VID_CODEC_JPEG;
    settings.deinterlacer = {width, height, width, width >> 1, 0, VID_IMAGE_FRAME};
    // Direct mode counts as asked, so the host's words decide there and DeinterlacingHelps is not
    // consulted.
    settings.deinterlaceAsked = settings.direct || preProc.l32Type == VID_PREPROC_DEINTERLACE;
    if (settings.deinterlaceAsked) {
        settings.deinterlace = preProc.l32WordA == 1;
        settings.deinterlacer.l32Mode = preProc.l32WordB;
        settings.deinterlacer.l32FrameType = preProc.l32WordC;
    } else {
        settings.deinterlace = DeinterlacingHelps(param);
    }
    if (settings.direct) return settings;  // nothing else looks at the pictures
    settings.motion = ReadMotionSettings(param.tMotion);
    settings.overlay =
        ReadOverlaySettings(param.tOverlay, {width, height, param.tPicture.l32ImageType, 0, VID_YUV_420});
    return settings;
}

ImgResizerParam ResizerParamOf(const EncoderSettings& settings) {
    ImgResizerParam param = {};
    param.l32SrcWidth = settings.input.l32Width;
    param.l32SrcHeight = settings.input.l32Height;
    // The converter is shown where U and V lie, so their order makes no difference to it.
    const bool yv12 = settings.input.u32YuvType == VID_YUV_YV12;
    param.l32SrcYuvType = static_cast<s32>(yv12 ? u32{VID_YUV_420} : settings.input.u32YuvType);
    param.l32SrcImageType = settings.input.l32ImageType;
    param.l32DstWidth = settings.picture.l32Width;
    param.l32DstHeight = settings.picture.l32Height;
    param.l32DstYuvType = VID_YUV_420;
    param.l32DstImageType = settings.picture.l32ImageType;
    return param;
}

ImgTemporalFilterParam NoiseFilterParamOf(const EncoderSettings& settings) {
    const VidPictureDesc& picture = settings.picture;
    return {picture.l32Width, picture.l32Height, picture.l32YStride, picture.l32ChromaStride, 0};
}

s64 EncoderPictureBytes(s32 width, s32 height) {
    // Multiplying before halving keeps the fraction: an area of 101376 gives 152064 + 200 = 152264
    // bytes.
    return 3 * PictureArea(width, height) / 2 + 200;
}

s64 VideoUnitEncGetMemSize(const EncoderSettings& settings, s64 recordBytes, s64 codecBytes) {
    // Direct mode needs no picture between converter and codec and no room for the image modules
    // counted below.
    if (settings.direct) return recordBytes + codecBytes;

    const s32 width = settings.picture.l32Width;
    const s32 height = settings.picture.l32Height;
    s64 bytes = recordBytes + codecBytes + EncoderPictureBytes(width, height) + 16 + 6 * kSmallModuleBytes;
    bytes += MotionBytes(settings.motion, width, height);
    // SetParam may bring the deinterlacer at any size, and the noise filter up to television sizes.
    bytes += ImageStageBytes(ImgDeinterlaceGetMemSize, settings.deinterlacer);
    // This room is kept even while the filter is off. The sides are rounded up to multiples of 8,
    // so 350 x 286 counts as 352 x 288. Larger pictures pay only if the filter is on, and then
    // what the module itself reports.
    if (IsNoiseFilterSize(width, height))
        bytes += 3 * PictureArea(AlignUp<s64>(width, 8), AlignUp<s64>(height, 8)) + kSmallModuleBytes;
    else if (settings.noiseFilter)
        bytes += ImageStageBytes(ImgTemporalFilterGetMemSize, NoiseFilterParamOf(settings));
    return bytes;
}

}  // namespace orv
