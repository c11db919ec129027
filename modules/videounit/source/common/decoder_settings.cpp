#include "videounit/source/common/decoder_settings.h"

#include "common/params/param_items.h"
#include "videounit/source/common/picture_planes.h"

namespace orv {
namespace {

// Some codecs write whole macroblocks, also below the last line.
s64 CodedHeight(s32 height) {
    return AlignUp<s64>(height, 16);
}

}  // namespace

DecoderSettings ReadDecoderSettings(const VidDecParam& param) {
    DecoderSettings settings;
    settings.param = param;
    SettleStrides(settings.param.tOutput);

    if (param.ptCrop && param.ptCrop->u32Type == VID_ITEM_DEC_CROP) settings.crop = *param.ptCrop;
    settings.motion = ReadMotionSettings(param.tMotion);
    const VidPictureDesc& output = param.tOutput;
    settings.overlay = ReadOverlaySettings(param.tOverlay, {output.l32Width, output.l32Height, output.l32ImageType, 0,
                                                            static_cast<s32>(output.u32YuvType)});
    const VidDecModeParam mode = param.ptMode ? *param.ptMode : VidDecModeParam{};
    settings.direct = mode.l32Type == VID_DECMODE_DIRECT;
    if (mode.l32Type == VID_DECMODE_FILTER) settings.filterMode = mode.l32Value;
    settings.param.ptCrop = nullptr;
    settings.param.tMotion.ptParam = nullptr;
    settings.param.ptMode = nullptr;

    if (const auto* threads = FindParamItem<VidDecThreadItem>(param.tCodec.ptExtension, VID_ITEM_DEC_THREADS))
        settings.threads = *threads;
    const auto* fields = FindParamItem<VidSwitchItem>(param.tCodec.ptExtension, VID_ITEM_DEC_IMAGE_TYPE);
    if (param.tCodec.u32CodecId == VID_CODEC_JPEG)
        settings.fixedImageType = VID_IMAGE_FRAME;
    else if (fields)
        settings.fixedImageType = fields->l32Value;
    return settings;
}

DecodedPicture LargestPicture(const DecoderSettings& settings) {
    const VidDecCodecPart& codec = settings.param.tCodec;
    return {codec.l32MaxWidth, codec.l32MaxHeight, settings.fixedImageType ? settings.fixedImageType : VID_IMAGE_FRAME};
}

DecodedPicture DeliveredPicture(const DecoderSettings& settings, const VidDecOutput& delivered) {
    s32 imageType = settings.fixedImageType ? settings.fixedImageType : delivered.l32ImageType;
    if (imageType == 0) imageType = VID_IMAGE_FRAME;
    return {delivered.l32Width, delivered.l32Height, imageType};
}

ImgResizerParam ResizerParamOf(const DecoderSettings& settings, const DecodedPicture& source) {
    ImgResizerParam param = {};
    param.l32SrcWidth = source.width;
    param.l32SrcHeight = source.height;
    param.l32SrcYuvType = VID_YUV_420;
    param.l32SrcImageType = source.imageType;
    const VidPictureDesc& output = settings.param.tOutput;
    param.l32DstWidth = output.l32Width;
    param.l32DstHeight = output.l32Height;
    param.l32DstYuvType = static_cast<s32>(output.u32YuvType);
    param.l32DstImageType = output.l32ImageType;
    const VidDecCropParam& crop = settings.crop;
    param.l32CutLineTop = crop.l32CutTop;
    param.l32CutLineBottom = crop.l32CutBottom;
    param.l32CutPointLeft = crop.l32CutLeft;
    param.l32CutPointRight = crop.l32CutRight;
    param.l32FillLineTop = crop.l32FillTop;
    param.l32FillLineBottom = crop.l32FillBottom;
    param.l32FillPointLeft = crop.l32FillLeft;
    param.l32FillPointRight = crop.l32FillRight;
    param.l32FillY = crop.l32FillY;
    param.l32FillU = crop.l32FillU;
    param.l32FillV = crop.l32FillV;
    return param;
}

s64 DecodeBufferBytes(const DecoderSettings& settings) {
    const VidDecCodecPart& codec = settings.param.tCodec;
    return 3 * PictureArea(codec.l32MaxWidth, CodedHeight(codec.l32MaxHeight)) / 2;
}

s64 VideoUnitDecGetMemSize(const DecoderSettings& settings, s64 recordBytes, s64 codecBytes) {
    if (settings.direct) return recordBytes + codecBytes;

    s64 bytes = recordBytes + codecBytes + 6 * kSmallModuleBytes;
    bytes += (settings.filterMode == kFilterDeblock ? 2 : 1) * (DecodeBufferBytes(settings) + 16);
    const VidDecCodecPart& codec = settings.param.tCodec;
    return bytes + MotionBytes(settings.motion, codec.l32MaxWidth, codec.l32MaxHeight);
}

}  // namespace orv
