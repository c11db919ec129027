// The decoder instances behind the exported functions: a codec in front of a chain of image modules.
#include <algorithm>
#include <cstring>
#include <new>

#include "imagelib/include/img_crossfilter.h"
#include "imagelib/include/img_deblock.h"
#include "videounit/source/common/codec_slot.h"
#include "videounit/source/common/decoder_settings.h"
#include "videounit/source/common/entry.h"
#include "videounit/source/common/frame_errors.h"
#include "videounit/source/common/overlays.h"
#include "videounit/source/common/picture_planes.h"
#include "videounit/source/common/registry.h"

namespace orv {
namespace {

// Lies in the arena of its own manager.
struct Decoder {
    VideoManager* manager = nullptr;
    CodecSlot<VidDecoderOps> codec;
    DecoderSettings settings;
    s32 openedWidth = 0;  // the largest pictures that SetParam may ask for
    s32 openedHeight = 0;
    s32 codecWidth = 0;  // the largest pictures that the codec was opened for
    s32 codecHeight = 0;

    DecodedPicture source;  // what the chain is set up for; empty after a failure
    u8* decodeBuffer = nullptr;
    u8* deblockBuffer = nullptr;  // the codec writes here while pictures are deblocked into the decode buffer
    bool crossFilterFits = false;
    bool deblockFits = false;
    ImageStage<ImgResizerOpen, ImgResizerSetParam, ImgResizerClose> resizer;
    ImageStage<ImgCrossFilterOpen, ImgCrossFilterSetParam, ImgCrossFilterClose> crossFilter;
    ImageStage<ImgDeblockOpen, ImgDeblockSetParam, ImgDeblockClose> deblock;
    MotionStage motion;
    Overlays overlays;
};

constexpr s64 kRecordBytes = sizeof(Decoder) + 16;

}  // namespace
}  // namespace orv

// What the host holds: an instance that meets an SVAC2 stream is replaced behind it.
struct VideoUnitDecoder {
    orv::Decoder* decoder;
    bool foundSvac2;  // the host asked for SVAC and goes on doing so
};

namespace orv {
namespace {

template <class Param>
Param FilterParamOf(const DecodedPicture& picture) {
    const s32 width = picture.width, height = picture.height;
    return {width, height, width, width >> 1, width, height, width, width >> 1};
}

bool IsCrossFilterSize(const DecodedPicture& picture) {
    return (picture.width == 640 && picture.height == 480) || (picture.width == 800 && picture.height == 600) ||
           (picture.width == 1024 && picture.height == 768);
}

bool Deblocks(const Decoder& decoder) {
    return decoder.deblock.Get() && decoder.settings.filterMode == kFilterDeblock &&
           decoder.settings.param.tOutput.u32YuvType == VID_YUV_420;
}

// Sets the chain up for decoded pictures of this kind. A failure leaves it to the next picture to try again.
u32 SetSource(Decoder& decoder, const DecodedPicture& source) {
    decoder.source = {};
    u32 error = decoder.motion.Configure(decoder.settings.motion, source.width, source.height, source.imageType,
                                         decoder.manager);
    if (error) return error;
    const ImgResizerParam resizer = ResizerParamOf(decoder.settings, source);
    if ((error = decoder.resizer.Configure(&resizer, decoder.manager))) return error;

    // The filters pass over pictures that don't suit them.
    const auto crossFilter = FilterParamOf<ImgCrossFilterParam>(source);
    decoder.crossFilterFits = decoder.crossFilter.Get() && IsCrossFilterSize(source) &&
                              decoder.crossFilter.Configure(&crossFilter, decoder.manager) == 0;
    const auto deblock = FilterParamOf<ImgDeblockParam>(source);
    decoder.deblockFits = Deblocks(decoder) && decoder.deblock.Configure(&deblock, decoder.manager) == 0;
    decoder.source = source;
    return 0;
}

u32 TakeBuffers(Decoder& decoder) {
    const s64 bytes = DecodeBufferBytes(decoder.settings);
    decoder.decodeBuffer = static_cast<u8*>(VideoManagerSlowMalloc(decoder.manager, bytes, 16));
    if (decoder.settings.filterMode == kFilterDeblock)
        decoder.deblockBuffer = static_cast<u8*>(VideoManagerSlowMalloc(decoder.manager, bytes, 16));
    return decoder.decodeBuffer ? 0 : kFrameErrors["ERR_VID_DEC_OPEN_MALLOC_DECOUT_IMAGE"];
}

// Opens the filters that a decoder has for good; whether they work is decided by its pictures.
u32 OpenFilters(Decoder& decoder) {
    const DecodedPicture largest = LargestPicture(decoder.settings);
    if (decoder.settings.param.tOutput.u32YuvType != VID_YUV_420) return 0;
    if (decoder.deblockBuffer) {
        const auto param = FilterParamOf<ImgDeblockParam>(largest);
        decoder.deblock.Configure(&param, decoder.manager);
    }
    const bool crossFilter = IsCrossFilterSize(largest) && largest.width < 1024 &&
                             decoder.settings.param.tCodec.u32CodecId != VID_CODEC_JPEG;
    if (!crossFilter) return 0;
    const auto param = FilterParamOf<ImgCrossFilterParam>(largest);
    return decoder.crossFilter.Configure(&param, decoder.manager);
}

bool IsOpenLayout(u32 yuvType) {
    return yuvType == VID_YUV_420 || yuvType == VID_YUV_422 || yuvType == VID_YUV_422P || yuvType == VID_YUV_YUYV ||
           yuvType == VID_YUV_NV12 || yuvType == VID_YUV_NV21;
}

u32 BuildChain(Decoder& decoder) {
    if (!IsOpenLayout(decoder.settings.param.tOutput.u32YuvType))
        return kFrameErrors["ERR_VID_DEC_OPEN_OUTPUT_YUVTYPE_UNSUPPORT"];
    u32 error = TakeBuffers(decoder);
    if (!error) error = OpenFilters(decoder);
    if (!error) error = SetSource(decoder, LargestPicture(decoder.settings));
    if (!error)
        error = decoder.overlays.Configure(decoder.settings.param.tOverlay, OverlayPictureOf(decoder.settings),
                                           decoder.manager);
    return error;
}

u32 CloseDecoder(Decoder* decoder) {
    VideoManager* const manager = decoder->manager;
    decoder->codec.Close();
    decoder->deblock.Close();
    decoder->crossFilter.Close();
    decoder->resizer.Close();
    decoder->overlays.Close();
    decoder->motion.Close();
    for (u8* const buffer : {decoder->decodeBuffer, decoder->deblockBuffer})
        if (buffer) VideoManagerSlowFree(manager, buffer);
    const bool freed = VideoManagerSlowFree(manager, decoder) == 0;
    if (VideoManagerClose(manager) != 0) return kFrameErrors["ERR_VID_DEC_CLOSE_MEM_CLOSE"];
    return freed ? 0 : kFrameErrors["ERR_VID_DEC_CLOSE_FREE_DECHANDLE"];
}

u32 OpenDecoder(Decoder** opened, const DecoderSettings& settings) {
    const CodecChoiceErrors errors = {kFrameErrors["ERR_VID_SELF_DEC_TYPE"], kFrameErrors["ERR_VID_DEC_OPEN_HANDLE"],
                                      kFrameErrors["ERR_VID_SELF_DEC_FUNCTION"]};
    CodecChoice<VidDecoderOps> choice;
    const u32 codecId = settings.param.tCodec.u32CodecId;
    if (const u32 error = ChooseCodec(VideoUnitFindDecoder(codecId), settings.param, errors, &choice)) return error;

    VideoManager* const manager = OpenArena(DecoderArenaBytes(settings, kRecordBytes, choice.bytes));
    if (!manager) return kFrameErrors["ERR_VID_DEC_OPEN_MEM_INIT"];
    void* const record = VideoManagerSlowMalloc(manager, sizeof(Decoder), 16);
    if (!record) {
        VideoManagerClose(manager);
        return kFrameErrors["ERR_VID_DEC_OPEN_MALLOC_HANDLE"];
    }
    auto* const decoder = new (record) Decoder;
    decoder->manager = manager;
    decoder->settings = settings;
    decoder->openedWidth = decoder->codecWidth = settings.param.tCodec.l32MaxWidth;
    decoder->openedHeight = decoder->codecHeight = settings.param.tCodec.l32MaxHeight;

    u32 error = settings.direct ? 0 : BuildChain(*decoder);
    if (!error) error = decoder->codec.Open(choice, settings.param, manager);
    if (error) {
        CloseDecoder(decoder);
        return error;
    }
    *opened = decoder;
    return 0;
}

// The header byte behind the first start code tells the two generations of SVAC apart.
u32 ReadSvacGeneration(const VidDecInput& input, bool* isSvac2) {
    constexpr u32 kNoStartCode = kFrameErrors["ERR_VID_DEC_UNPACK_NALU_HEADER"];
    if (!input.pu8Stream || input.l32Length <= 0) return kNoStartCode;
    const u8* const end = input.pu8Stream + input.l32Length;
    const u8* const first = std::find_if(input.pu8Stream, end, [](u8 byte) { return byte != 0; });
    if (end - first < 2 || *first != 1 || first - input.pu8Stream < 2) return kNoStartCode;
    *isSvac2 = first[1] & 0x80;
    return 0;
}

// Puts an SVAC2 decoder in the place of the SVAC decoder, which stays when that fails.
u32 FollowSvacGeneration(VideoUnitDecoder& handle, const VidDecInput& input) {
    const DecoderSettings& settings = handle.decoder->settings;
    if (settings.param.tCodec.u32CodecId != VID_CODEC_SVAC || input.u8Flush) return 0;
    bool isSvac2 = false;
    if (const u32 error = ReadSvacGeneration(input, &isSvac2)) return error;
    if (!isSvac2) return 0;

    DecoderSettings next = settings;
    next.param.tCodec.u32CodecId = VID_CODEC_SVAC2;
    Decoder* decoder = nullptr;
    if (const u32 error = OpenDecoder(&decoder, next)) return error;
    CloseDecoder(handle.decoder);
    handle.decoder = decoder;
    handle.foundSvac2 = true;
    return 0;
}

u32 FilterCrosswise(const Decoder& decoder, const ImgPicture& picture) {
    if (!decoder.crossFilterFits) return 0;
    const ImgCrossFilterPlanes planes = {picture.pu8Y, picture.pu8U, picture.pu8V,
                                         picture.pu8Y, picture.pu8U, picture.pu8V};
    return ImgCrossFilterProcess(decoder.crossFilter.Get(), &planes);
}

// Deblocks into the decode buffer; picture then leads there. A size that can't be deblocked stays where it is.
u32 Deblock(const Decoder& decoder, ImgPicture& picture, const VidPictureDesc& decoded) {
    if (!decoder.deblockFits) return 0;
    constexpr s32 kStrength = 20;
    const ImgPicture smooth = PlanesOf(decoder.decodeBuffer, decoded);
    const ImgDeblockPlanes planes = {picture.pu8Y, picture.pu8U, picture.pu8V, smooth.pu8Y,
                                     smooth.pu8U,  smooth.pu8V,  kStrength};
    picture = smooth;
    return ImgDeblockProcess(decoder.deblock.Get(), &planes);
}

u32 Convert(const Decoder& decoder, const ImgPicture& picture, u8* output) {
    const VidPictureDesc& wanted = decoder.settings.param.tOutput;
    ImgPicture converted = {output, nullptr, nullptr, wanted.l32YStride, wanted.l32ChromaStride, 0};
    return ImgResizerProcess(decoder.resizer.Get(), &picture, &converted);
}

// Everything between the codec and the host's buffer.
u32 Postprocess(const Decoder& decoder, u8* decodedPicture, u8* output) {
    const DecodedPicture& source = decoder.source;
    const VidPictureDesc decoded = {VID_YUV_420,   source.imageType, source.width,
                                    source.height, source.width,     source.width >> 1};
    ImgPicture picture = PlanesOf(decodedPicture, decoded);
    u32 error = decoder.motion.Detect(decoder.settings.motion, picture.pu8Y);
    if (!error) error = FilterCrosswise(decoder, picture);
    if (!error) error = Deblock(decoder, picture, decoded);
    if (!error) error = Convert(decoder, picture, output);
    if (!error) error = decoder.overlays.Draw(PlanesOf(output, decoder.settings.param.tOutput));
    return error;
}

bool IsSetParamLayout(u32 yuvType) {
    return yuvType == VID_YUV_420 || yuvType == VID_YUV_422 || yuvType == VID_YUV_422P || yuvType == VID_YUV_YUYV;
}

// Brings the chain to the decoder's settings.
u32 ChangeChain(Decoder& decoder) {
    if (decoder.settings.direct) return 0;
    if (!IsSetParamLayout(decoder.settings.param.tOutput.u32YuvType))
        return kFrameErrors["ERR_VID_DEC_OPEN_OUTPUT_YUVTYPE_UNSUPPORT"];
    if (const u32 error = SetSource(decoder, LargestPicture(decoder.settings))) return error;
    return decoder.overlays.Configure(decoder.settings.param.tOverlay, OverlayPictureOf(decoder.settings),
                                      decoder.manager);
}

// Opens another codec in the place of the current one. A stream's last picture must not shine through the next one.
u32 ReplaceCodec(Decoder& decoder, const CodecChoice<VidDecoderOps>& choice) {
    const size_t bytes = static_cast<size_t>(DecodeBufferBytes(decoder.settings));
    for (u8* const buffer : {decoder.decodeBuffer, decoder.deblockBuffer})
        if (buffer) std::memset(buffer, 0, bytes);
    decoder.codecWidth = decoder.settings.param.tCodec.l32MaxWidth;
    decoder.codecHeight = decoder.settings.param.tCodec.l32MaxHeight;
    return decoder.codec.Replace(choice, decoder.settings.param, decoder.manager);
}

// Brings chain and codec to new settings, or leaves the decoder as it was.
u32 ChangeDecoder(Decoder& decoder, const DecoderSettings& next) {
    const VidDecCodecPart& wanted = next.param.tCodec;
    const bool replace = !decoder.codec.Handle() || wanted.u32CodecId != decoder.settings.param.tCodec.u32CodecId ||
                         wanted.l32MaxWidth > decoder.codecWidth || wanted.l32MaxHeight > decoder.codecHeight;
    CodecChoice<VidDecoderOps> choice = {};
    if (replace) {
        constexpr u32 kIncomplete = kFrameErrors["ERR_VID_SELF_DEC_FUNCTION"];
        const CodecChoiceErrors errors = {kFrameErrors["ERR_VID_SELF_DEC_TYPE"], kIncomplete, kIncomplete};
        if (const u32 error = ChooseCodec(VideoUnitFindDecoder(wanted.u32CodecId), next.param, errors, &choice))
            return error;
        if (!decoder.codec.HasRoomFor(choice)) return kFrameErrors["ERR_VID_DEC_SET_PARAM_MEM_NOT_ENOUGH"];
    }

    const DecoderSettings settings = decoder.settings;
    const DecodedPicture source = decoder.source;
    const OverlaySettings overlays = decoder.overlays.Settings();
    decoder.settings = next;
    u32 error = ChangeChain(decoder);
    if (!error) {
        error = replace ? ReplaceCodec(decoder, choice)
                        : decoder.codec.Operations().SetParam(decoder.codec.Handle(), &next.param);
        if (error) error = kFrameErrors["ERR_VID_DEC_SET_PARAM_DECODE"];
    }
    if (error) {
        decoder.settings = settings;
        if (!settings.direct) SetSource(decoder, source);
        decoder.overlays.Restore(overlays, decoder.manager);
    }
    return error;
}

// The library corrects the host's record of moving logos.
void ReportMovingLogos(const Decoder& decoder, VidDecParam& param) {
    if (param.tOverlay.l32BannerLogoOn == 1) param.tOverlay.tBannerLogo = decoder.settings.param.tOverlay.tBannerLogo;
}

}  // namespace
}  // namespace orv

using namespace orv;

ORV_ENTRY u32 VideoUnitDecoderOpen(VideoUnitDecoder** handle, VidDecParam* param) {
    if (!handle || !param) return kFrameErrors["ERR_VID_DEC_OPEN_HANDLE"];
    *handle = nullptr;
    Decoder* decoder = nullptr;
    if (const u32 error = OpenDecoder(&decoder, ReadDecoderSettings(*param))) return error;
    *handle = new (std::nothrow) VideoUnitDecoder{decoder, false};
    if (!*handle) {
        CloseDecoder(decoder);
        return kFrameErrors["ERR_VID_DEC_OPEN_MALLOC_HANDLE"];
    }
    ReportMovingLogos(*decoder, *param);
    return 0;
}

ORV_ENTRY u32 VideoUnitDecoderProcess(VideoUnitDecoder* handle, VidDecInput* input, VidDecOutput* output) {
    if (!handle || !input || !output || !handle->decoder->codec.Handle())
        return kFrameErrors["ERR_VID_DEC_PROCESS_HANDLE"];
    if (const u32 error = FollowSvacGeneration(*handle, *input)) return error;
    Decoder& decoder = *handle->decoder;
    const bool direct = decoder.settings.direct;
    if (direct && !output->pu8Picture && !(input->u32Flags & VID_DECFLAG_NO_OUTPUT))
        return kFrameErrors["ERR_VID_DEC_PROCESS_HANDLE"];

    VidDecOutput decoded = {};
    decoded.pu8Picture = direct ? output->pu8Picture : Deblocks(decoder) ? decoder.deblockBuffer : decoder.decodeBuffer;
    decoded.ptMbInfo = direct ? output->ptMbInfo : nullptr;
    decoded.ptItems = output->ptItems;
    const u32 answer = decoder.codec.Operations().Process(decoder.codec.Handle(), input, &decoded);
    output->u8LastPicture = decoded.u8LastPicture;
    if (answer) return answer;

    output->l32Width = decoded.l32Width;
    output->l32Height = decoded.l32Height;
    output->l32PictureType = decoded.l32PictureType;
    output->l32ImageType = decoded.l32ImageType;
    output->u32UserValue = decoded.u32UserValue;
    if (direct) return 0;

    const DecodedPicture source = DeliveredPicture(decoder.settings, decoded);
    if (source != decoder.source)
        if (const u32 error = SetSource(decoder, source)) return error;
    return input->l32NoPostProc ? 0 : Postprocess(decoder, decoded.pu8Picture, output->pu8Picture);
}

ORV_ENTRY u32 VideoUnitDecoderSetParam(VideoUnitDecoder* handle, VidDecParam* param) {
    if (!handle || !param) return kFrameErrors["ERR_VID_DEC_SET_PARAM_HANDLE"];
    Decoder& decoder = *handle->decoder;
    if (param->tCodec.l32MaxWidth > decoder.openedWidth || param->tCodec.l32MaxHeight > decoder.openedHeight)
        return kFrameErrors["ERR_VID_DEC_SET_PARAM_OVER_ORG_WIDTH_HEIGHT"];

    DecoderSettings next = ReadDecoderSettings(*param);
    next.direct = decoder.settings.direct;  // for good
    if (!param->ptMode || param->ptMode->l32Type != VID_DECMODE_FILTER) next.filterMode = decoder.settings.filterMode;
    u32& codecId = next.param.tCodec.u32CodecId;
    if (handle->foundSvac2 && codecId == VID_CODEC_SVAC) codecId = VID_CODEC_SVAC2;
    if (const u32 error = ChangeDecoder(decoder, next)) return error;
    handle->foundSvac2 = handle->foundSvac2 && codecId == VID_CODEC_SVAC2;
    ReportMovingLogos(decoder, *param);
    return 0;
}

ORV_ENTRY u32 VideoUnitDecoderGetStatus(VideoUnitDecoder* handle, VidDecParam* param) {
    if (!handle || !param || !handle->decoder->codec.Handle()) return kFrameErrors["ERR_VID_SELF_STATUS_HANDLE"];
    const Decoder& decoder = *handle->decoder;
    const VidDecoderOps& codec = decoder.codec.Operations();
    if (!codec.GetStatus) return kFrameErrors["ERR_VID_SELF_STATUS_TYPE"];
    if (const u32 error = codec.GetStatus(decoder.codec.Handle(), param)) return error;

    ImgResizerParam resizer = {};  // in direct mode there is none, and its error ends the report
    if (const u32 error = ImgResizerGetStatus(decoder.resizer.Get(), &resizer)) return error;
    param->tOutput = decoder.settings.param.tOutput;
    if (param->ptCrop && param->ptCrop->u32Type == VID_ITEM_DEC_CROP) {
        *param->ptCrop = decoder.settings.crop;
        param->ptCrop->u32Type = VID_ITEM_DEC_CROP;
    }
    if (const u32 error = decoder.overlays.GetStatus(param->tOverlay)) return error;

    ImgMotionParam* const areas = param->tMotion.ptParam;
    param->tMotion = decoder.settings.motion.part;
    param->tMotion.ptParam = areas;
    return 0;
}

ORV_ENTRY u32 VideoUnitDecoderGetStatis(VideoUnitDecoder* handle, VidDecStatis* statis) {
    if (!handle || !statis) return kFrameErrors["ERR_VID_DEC_GET_STATIS_HANDLE"];
    *statis = {};
    return 0;
}

ORV_ENTRY u32 VideoUnitDecoderDebug(VideoUnitDecoder* handle, const char* command) {
    if (!handle || !handle->decoder->codec.Handle()) return kFrameErrors["ERR_VID_DEC_DEBUG_HANDLE"];
    const CodecSlot<VidDecoderOps>& codec = handle->decoder->codec;
    return codec.Operations().Debug ? codec.Operations().Debug(codec.Handle(), command)
                                    : kFrameErrors["ERR_VID_SELF_DEC_DEBUG"];
}

ORV_ENTRY u32 VideoUnitDecoderClose(VideoUnitDecoder* handle) {
    if (!handle) return kFrameErrors["ERR_VID_DEC_CLOSE_HANDLE"];
    const u32 error = CloseDecoder(handle->decoder);
    delete handle;
    return error;
}
