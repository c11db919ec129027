// The decoder instances behind the exported functions: a codec in front of a chain of image modules.
#include <algorithm>
#include <new>
#include <utility>

#include "videounit/source/common/codec_slot.h"
#include "videounit/source/common/decoder_chain.h"
#include "videounit/source/common/entry.h"
#include "videounit/source/common/frame_errors.h"
#include "videounit/source/common/instance.h"
#include "videounit/source/common/picture_planes.h"
#include "videounit/source/common/registry.h"

namespace orv {
namespace {

struct VideoUnitDecHandle {
    VideoManager* manager = nullptr;
    s32 openedWidth = 0;  // the largest pictures that SetParam may ask for
    s32 openedHeight = 0;
    s32 codecWidth = 0;  // the largest pictures that the codec was opened for
    s32 codecHeight = 0;
    DecoderSettings settings;
    DecoderChain chain;
    CodecSlot<VidDecoderOps> codec;
};

}  // namespace
}  // namespace orv

// What the host holds: an instance that meets an SVAC2 stream is replaced behind it.
struct VideoUnitDecoder {
    orv::VideoUnitDecHandle* decoder;
    bool foundSvac2;  // the host asked for SVAC and goes on doing so
    // That SVAC decoder, until SVAC2 has given a picture: one damaged bit looks like the other generation too.
    orv::VideoUnitDecHandle* standby;
};

namespace orv {
namespace {

bool IsSetParamLayout(u32 yuvType) {
    return yuvType == VID_YUV_420 || yuvType == VID_YUV_422 || yuvType == VID_YUV_422P || yuvType == VID_YUV_YUYV;
}

bool IsOpenLayout(u32 yuvType) {
    return IsSetParamLayout(yuvType) || yuvType == VID_YUV_NV12 || yuvType == VID_YUV_NV21;
}

void CompleteMotionRecord(const DecoderSettings& settings, const VidDecParam& param) {
    const DecodedPicture picture = LargestPicture(settings);
    if (!settings.direct) TellMotionPicture(param.tMotion, picture.width, picture.height, picture.imageType);
}

u32 VideoUnitDecCreate(VideoUnitDecHandle& decoder, const DecoderSettings& largest, ImgBannerLogoParam& movingLogos) {
    const DecoderSettings& settings = decoder.settings;
    if (settings.direct) return 0;
    if (!IsOpenLayout(settings.param.tOutput.u32YuvType))
        return kFrameErrors["ERR_VID_DEC_OPEN_OUTPUT_YUVTYPE_UNSUPPORT"];
    if (const u32 error = decoder.chain.Open(largest, decoder.manager)) return error;
    return decoder.chain.Configure(settings, movingLogos);
}

u32 VideoUnitDecFree(VideoUnitDecHandle* decoder) {
    decoder->codec.Close();
    decoder->chain.VideoUnitDecCloseChain();
    const InstanceEnd end = DestroyInstance(decoder);
    if (end.arena) return kFrameErrors["ERR_VID_DEC_CLOSE_MEM_CLOSE"];
    return end.record ? kFrameErrors["ERR_VID_DEC_CLOSE_FREE_DECHANDLE"] : 0;
}

// There is room for the largest pictures; the chain is set up for those of the settings.
u32 VideoUnitDecOpen(VideoUnitDecHandle** opened, const DecoderSettings& largest, const DecoderSettings& settings,
                     ImgBannerLogoParam& movingLogos) {
    const VidDecCodecPart& codec = largest.param.tCodec;
    if (!IsPictureSize(codec.l32MaxWidth, codec.l32MaxHeight)) return kFrameErrors["ERR_VID_DEC_OPEN_MEM_INIT"];
    const CodecChoiceErrors errors = {kFrameErrors["ERR_VID_SELF_DEC_TYPE"], kFrameErrors["ERR_VID_DEC_OPEN_HANDLE"],
                                      kFrameErrors["ERR_VID_SELF_DEC_FUNCTION"]};
    CodecChoice<VidDecoderOps> choice;
    const VidDecoderOps* const operations = VideoUnitFindDecoder(codec.u32CodecId);
    if (const u32 error = ChooseCodec(operations, largest.param, errors, &choice)) return error;

    const InstanceErrors memoryErrors = {kFrameErrors["ERR_VID_DEC_OPEN_MEM_INIT"],
                                         kFrameErrors["ERR_VID_DEC_OPEN_MALLOC_HANDLE"]};
    const s64 bytes = VideoUnitDecGetMemSize(largest, kInstanceBytes<VideoUnitDecHandle>, choice.bytes);
    VideoUnitDecHandle* decoder = nullptr;
    if (const u32 error = CreateInstance(bytes, memoryErrors, &decoder)) return error;
    decoder->settings = settings;
    decoder->openedWidth = decoder->codecWidth = codec.l32MaxWidth;
    decoder->openedHeight = decoder->codecHeight = codec.l32MaxHeight;

    u32 error = VideoUnitDecCreate(*decoder, largest, movingLogos);
    if (!error) error = decoder->codec.Open(choice, largest.param, decoder->manager);
    if (error) {
        VideoUnitDecFree(decoder);
        return error;
    }
    *opened = decoder;
    return 0;
}

// Opens another codec in the place of the current one. A stream's last picture must not shine through the next one.
u32 ReplaceCodec(VideoUnitDecHandle& decoder, const CodecChoice<VidDecoderOps>& choice, const VidDecParam& param) {
    decoder.chain.ClearBuffers();
    decoder.codecWidth = param.tCodec.l32MaxWidth;
    decoder.codecHeight = param.tCodec.l32MaxHeight;
    return decoder.codec.Replace(choice, param, decoder.manager);
}

// Brings the chain and then the codec to the next settings, or leaves the decoder as it was.
u32 ChangeDecoder(VideoUnitDecHandle& decoder, const DecoderSettings& next, ImgBannerLogoParam& movingLogos) {
    const VidDecCodecPart& wanted = next.param.tCodec;
    const bool replace = !decoder.codec.Handle() || wanted.u32CodecId != decoder.settings.param.tCodec.u32CodecId ||
                         wanted.l32MaxWidth > decoder.codecWidth || wanted.l32MaxHeight > decoder.codecHeight;
    CodecChoice<VidDecoderOps> choice = {};
    if (replace) {
        const CodecReplacementErrors errors = {kFrameErrors["ERR_VID_SELF_DEC_TYPE"],
                                               kFrameErrors["ERR_VID_SELF_DEC_FUNCTION"],
                                               kFrameErrors["ERR_VID_DEC_SET_PARAM_MEM_NOT_ENOUGH"]};
        const u32 error =
            decoder.codec.ChooseReplacement(VideoUnitFindDecoder(wanted.u32CodecId), next.param, errors, &choice);
        if (error) return error;
    }
    u32 error = next.direct ? 0 : decoder.chain.Configure(next, movingLogos);
    if (!error) {
        error = replace ? ReplaceCodec(decoder, choice, next.param)
                        : decoder.codec.Operations().SetParam(decoder.codec.Handle(), &next.param);
        if (error) error = kFrameErrors["ERR_VID_DEC_SET_PARAM_DECODE"];
    }
    if (!error)
        decoder.settings = next;
    else if (!next.direct)
        decoder.chain.Restore(decoder.settings);
    return error;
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

// Opens an SVAC2 decoder that has the room of the SVAC decoder, and its latest settings.
u32 OpenSvac2(const VideoUnitDecHandle& svac, VideoUnitDecHandle** opened) {
    DecoderSettings latest = svac.settings;
    latest.param.tCodec.u32CodecId = VID_CODEC_SVAC2;
    latest.param.tCodec.ptExtension = &latest.threads;  // the host's items may be long gone
    DecoderSettings largest = latest;
    largest.param.tCodec.l32MaxWidth = svac.openedWidth;
    largest.param.tCodec.l32MaxHeight = svac.openedHeight;
    // Motion detection that is off just now may come back.
    if (latest.motion.part.l32Mode == kMotionOff) largest.motion.part.l32Mode = kMotionReserved;
    // The moving logos are taken over as they are, so any record will do to open their module.
    ImgBannerLogoParam movingLogos = {};
    movingLogos.l32BannerCount = 1;
    VidBannerPart& banner = movingLogos.atBanner[0];
    banner.l32Width = banner.l32Height = banner.l32RefWidth = banner.l32RefHeight = 1;
    if (const u32 error = VideoUnitDecOpen(opened, largest, latest, movingLogos)) return error;
    const u32 error = ChangeDecoder(**opened, latest, movingLogos);
    if (error)
        VideoUnitDecFree(*opened);
    else
        (*opened)->chain.TakeOverlays(svac.chain);
    return error;
}

void DropStandby(VideoUnitDecoder& handle) {
    if (handle.standby) VideoUnitDecFree(std::exchange(handle.standby, nullptr));
}

// Puts the decoder of the input's generation in place. When that fails, the other one stays.
u32 FollowSvacGeneration(VideoUnitDecoder& handle, const VidDecInput& input) {
    const bool undecided = handle.standby || handle.decoder->settings.param.tCodec.u32CodecId == VID_CODEC_SVAC;
    if (!undecided || input.u8Flush) return 0;
    bool isSvac2 = false;
    if (const u32 error = ReadSvacGeneration(input, &isSvac2)) return error;
    if (isSvac2 == handle.foundSvac2) return 0;

    if (isSvac2) {
        VideoUnitDecHandle* svac2 = nullptr;
        if (const u32 error = OpenSvac2(*handle.decoder, &svac2)) return error;
        handle.standby = std::exchange(handle.decoder, svac2);
    } else {
        std::swap(handle.decoder, handle.standby);
        DropStandby(handle);
    }
    handle.foundSvac2 = isSvac2;
    return 0;
}

// The SVAC decoder that stands by keeps up with the host's settings, or leaves.
void ChangeStandby(VideoUnitDecoder& handle, DecoderSettings next) {
    next.param.tCodec.u32CodecId = VID_CODEC_SVAC;
    if (!handle.foundSvac2 || ChangeDecoder(*handle.standby, next, next.param.tOverlay.tBannerLogo))
        DropStandby(handle);
}

// One call of the codec, and of the chain when a picture comes out.
u32 ProcessWith(VideoUnitDecoder& handle, VideoUnitDecHandle& decoder, VidDecInput* input, VidDecOutput* output) {
    if (!decoder.codec.Handle()) {  // a flush: nothing is held back
        output->u8LastPicture = 1;
        return VID_NO_PICTURE;
    }
    const bool direct = decoder.settings.direct;
    const bool hasBuffer = output->pu8Picture || !(VidDecFlags(*input) & VID_DECFLAG_NO_OUTPUT);
    if (direct && !output->pu8Picture && hasBuffer) return kFrameErrors["ERR_VID_DEC_PROCESS_HANDLE"];

    VidDecOutput decoded = {};
    // When the host needs no buffer and brings none, the codec gets none either: older pictures can't go out.
    decoded.pu8Picture = direct || !hasBuffer ? output->pu8Picture : decoder.chain.BufferForCodec(decoder.settings);
    decoded.ptMbInfo = direct ? output->ptMbInfo : nullptr;
    decoded.ptItems = output->ptItems;
    const u32 answer = decoder.codec.Operations().Process(decoder.codec.Handle(), input, &decoded);
    output->u8LastPicture = decoded.u8LastPicture;
    if (answer && !(direct && decoded.l32NoPicture == kDecFilledPicture)) return answer;
    if (&decoder != handle.standby) DropStandby(handle);

    output->l32Width = decoded.l32Width;
    output->l32Height = decoded.l32Height;
    output->l32PictureType = decoded.l32PictureType;
    output->l32ImageType = decoded.l32ImageType;
    output->u32UserValue = decoded.u32UserValue;
    if (direct) return answer;
    if (const u32 error = decoder.chain.VideoUnitDecReconfigure(decoder.settings, decoded)) return error;
    if (input->l32NoPostProc || !hasBuffer) return 0;
    return decoder.chain.Process(decoder.settings, decoded.pu8Picture, output->pu8Picture);
}

}  // namespace
}  // namespace orv

using namespace orv;

ORV_ENTRY u32 VideoUnitDecoderOpen(VideoUnitDecoder** handle, VidDecParam* param) {
    if (!handle || !param) return kFrameErrors["ERR_VID_DEC_OPEN_HANDLE"];
    *handle = nullptr;
    VideoUnitDecHandle* decoder = nullptr;
    const DecoderSettings settings = ReadDecoderSettings(*param);
    if (const u32 error = VideoUnitDecOpen(&decoder, settings, settings, param->tOverlay.tBannerLogo)) return error;
    CompleteMotionRecord(settings, *param);
    *handle = new (std::nothrow) VideoUnitDecoder{decoder, false, nullptr};
    if (*handle) return 0;
    VideoUnitDecFree(decoder);
    return kFrameErrors["ERR_VID_DEC_OPEN_MALLOC_HANDLE"];
}

ORV_ENTRY u32 VideoUnitDecoderProcess(VideoUnitDecoder* handle, VidDecInput* input, VidDecOutput* output) {
    if (!handle || !input || !output || !(input->u8Flush || handle->decoder->codec.Handle()))
        return kFrameErrors["ERR_VID_DEC_PROCESS_HANDLE"];
    if (const u32 error = FollowSvacGeneration(*handle, *input)) return error;
    u32 older = VID_NO_PICTURE;
    if (input->u8Flush && handle->standby) {
        // No SVAC2 picture has come, so the pictures that the SVAC decoder holds are still owed, ahead of all errors.
        older = ProcessWith(*handle, *handle->standby, input, output);
        output->u8LastPicture = 0;
        if (older == 0) return 0;
    }
    const u32 answer = ProcessWith(*handle, *handle->decoder, input, output);
    return answer == VID_NO_PICTURE ? older : answer;
}

ORV_ENTRY u32 VideoUnitDecoderSetParam(VideoUnitDecoder* handle, VidDecParam* param) {
    if (!handle || !param) return kFrameErrors["ERR_VID_DEC_SET_PARAM_HANDLE"];
    VideoUnitDecHandle& decoder = *handle->decoder;
    if (!IsPictureSize(param->tCodec.l32MaxWidth, param->tCodec.l32MaxHeight) ||
        param->tCodec.l32MaxWidth > decoder.openedWidth || param->tCodec.l32MaxHeight > decoder.openedHeight)
        return kFrameErrors["ERR_VID_DEC_SET_PARAM_OVER_ORG_WIDTH_HEIGHT"];

    DecoderSettings next = ReadDecoderSettings(*param);
    next.direct = decoder.settings.direct;  // for good
    if (!next.direct && !IsSetParamLayout(param->tOutput.u32YuvType))
        return kFrameErrors["ERR_VID_DEC_OPEN_OUTPUT_YUVTYPE_UNSUPPORT"];
    if (!param->ptMode || param->ptMode->l32Type != VID_DECMODE_FILTER) next.filterMode = decoder.settings.filterMode;
    u32& codecId = next.param.tCodec.u32CodecId;
    if (handle->foundSvac2 && codecId == VID_CODEC_SVAC) codecId = VID_CODEC_SVAC2;
    if (const u32 error = ChangeDecoder(decoder, next, param->tOverlay.tBannerLogo)) return error;
    CompleteMotionRecord(next, *param);
    handle->foundSvac2 = handle->foundSvac2 && codecId == VID_CODEC_SVAC2;
    if (handle->standby) ChangeStandby(*handle, next);
    return 0;
}

ORV_ENTRY u32 VideoUnitDecoderGetStatus(VideoUnitDecoder* handle, VidDecParam* param) {
    if (!handle || !param || !handle->decoder->codec.Handle()) return kFrameErrors["ERR_VID_SELF_STATUS_HANDLE"];
    const VideoUnitDecHandle& decoder = *handle->decoder;
    const VidDecoderOps& codec = decoder.codec.Operations();
    if (!codec.GetStatus) return kFrameErrors["ERR_VID_SELF_STATUS_TYPE"];
    if (const u32 error = codec.GetStatus(decoder.codec.Handle(), param)) return error;
    return decoder.chain.GetStatus(decoder.settings, *param);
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
    DropStandby(*handle);
    const u32 error = VideoUnitDecFree(handle->decoder);
    delete handle;
    return error;
}
