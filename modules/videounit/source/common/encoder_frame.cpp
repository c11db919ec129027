// The encoder instances behind the exported functions: a chain of image modules in front of a codec.
#include "videounit/source/common/codec_slot.h"
#include "videounit/source/common/encoder_chain.h"
#include "videounit/source/common/entry.h"
#include "videounit/source/common/frame_errors.h"
#include "videounit/source/common/instance.h"
#include "videounit/source/common/picture_planes.h"
#include "videounit/source/common/registry.h"

// The record lives inside the arena that its manager leads to, so it goes away together with what
// the modules and the codec allocate there. The settings are the last ones that were accepted:
// Process and GetStatus work from them, and a failed change goes back to them.
struct VideoUnitEncoder {
    orv::VideoManager* manager = nullptr;
    orv::s32 openedWidth = 0;  // the largest pictures that SetParam may ask for
    orv::s32 openedHeight = 0;
    bool filtersNoise = false;  // the choice of Open, for all records that leave it open
    orv::EncoderSettings settings;
    orv::EncoderChain chain;
    orv::CodecSlot<orv::VidEncoderOps> codec;
};

namespace orv {
namespace {

// YV12 is not in this list, because the callers that accept it treat it separately.
bool IsConvertible(u32 yuvType) {
    return yuvType == VID_YUV_420 || yuvType == VID_YUV_422 || yuvType == VID_YUV_YUYV || yuvType == VID_YUV_422P;
}

// JPEG pictures can be coded in 4:2:2, but only from a picture of the host that is laid out so: direct mode.
bool WantsDirect422(const VidEncParam& param) {
    return param.tCodec.u32CodecId == VID_CODEC_JPEG && param.tCodec.l32InterlaceType == VID_YUV_422P;
}

// The codec reads planar 4:2:0 only. Hosts that give YV12 may name that layout twice.
bool AreLayoutsSupported(const VidEncParam& param) {
    // This check is reached outside direct mode only, where 4:2:2 coding cannot be served, so a
    // JPEG record that asks for it is refused whatever its input layout is.
    if (WantsDirect422(param)) return false;
    if (param.tInput.u32YuvType == VID_YUV_YV12) return IsPlanar420(param.tPicture.u32YuvType);
    return IsConvertible(param.tInput.u32YuvType) && param.tPicture.u32YuvType == VID_YUV_420;
}

// The codec gets pictures of its size: from the chain, in direct mode from the host.
bool HaveCodecSize(const VidEncParam& param) {
    const auto fits = [&](const VidPictureDesc& picture) {
        return picture.l32Width == param.tCodec.l32Width && picture.l32Height == param.tCodec.l32Height;
    };
    const bool direct = param.ptPreProc && param.ptPreProc->l32Type == VID_PREPROC_DIRECT;
    // A direct-mode host may leave its input size at 0 x 0, which counts as not given. If just one
    // of the two is 0, the size is compared and must match the codec's.
    const bool untold = param.tInput.l32Width == 0 && param.tInput.l32Height == 0;
    return fits(param.tPicture) && (!direct || untold || fits(param.tInput));
}

void CompleteMotionRecord(const EncoderSettings& settings, const VidEncParam& param) {
    const VidPictureDesc& picture = settings.picture;
    // In direct mode ReadEncoderSettings does not read the motion part, so the host's record is
    // left alone here too.
    if (!settings.direct) TellMotionPicture(param.tMotion, picture.l32Width, picture.l32Height, picture.l32ImageType);
}

u32 VideoUnitEncCreate(VideoUnitEncoder& encoder, const CodecChoice<VidEncoderOps>& choice, VidEncParam& param) {
    EncoderSettings& settings = encoder.settings;
    // Layouts are checked before anything is opened. Direct mode skips the check, since no
    // converter stands between the host's pictures and the codec.
    if (!settings.direct && !AreLayoutsSupported(param))
        return kFrameErrors["ERR_VID_ENC_OPEN_INPUT_YUVTYPE_UNSUPPORT"];
    // The chain needs the manager and the size limits before Configure, which may open modules.
    // Each later step runs only if the one before it succeeded; what is already open after a
    // failure is left for the caller to close.
    encoder.chain.Open(encoder.manager, encoder.openedWidth, encoder.openedHeight);
    u32 error = encoder.chain.Configure(settings, param.tOverlay.tBannerLogo);
    if (!error) error = encoder.chain.ReserveMotion(settings);
    if (!error) error = encoder.codec.Open(choice, param, encoder.manager);
    return error;
}

// Ends the instance and returns the first failure.
u32 CloseEncoder(VideoUnitEncoder* encoder) {
    // The codec and the chain are closed while the arena still exists, and the instance goes last
    // because its record lies in that arena. Every step runs even if an earlier one failed. With
    // codec 0, chain 5 and record -1, the answer is 5.
    const u32 codec = encoder->codec.Close();
    const u32 chain = encoder->chain.VideoUnitEncCloseChain();
    const InstanceEnd end = DestroyInstance(encoder);
    for (const u32 error : {codec, chain, static_cast<u32>(end.record)})
        if (error) return error;
    return static_cast<u32>(end.arena);
}

bool NeedsNewCodec(const VideoUnitEncoder& encoder, const EncoderSettings& next) {
    const VidPictureDesc& current = encoder.settings.picture;
    // A codec handle can only be kept for the same codec id and the same picture size. For
    // example, going from 704 x 576 to 352 x 288 needs a new codec, while other changes at 704 x
    // 576 go through its SetParam.
    return !encoder.codec.Handle() || next.codecId != encoder.settings.codecId ||
           next.picture.l32Width != current.l32Width || next.picture.l32Height != current.l32Height;
}

// Brings the chain and then the codec to the next settings, or leaves the encoder as it was.
u32 ChangeEncoder(VideoUnitEncoder& encoder, EncoderSettings& next, VidEncParam& param) {
    // This compares with the current settings, so it has to come before they are overwritten
    // below.
    const bool replace = NeedsNewCodec(encoder, next);
    CodecChoice<VidEncoderOps> choice = {};
    if (replace) {
        const CodecReplacementErrors errors = {kFrameErrors["ERR_VID_SELF_ENC_TYPE"],
                                               kFrameErrors["ERR_VID_ENC_SET_PARAM_ENC_FUNCTION"],
                                               kFrameErrors["ERR_VID_ENC_SET_PARAM_MEM_NOT_ENOUGH"]};
        // The replacement is chosen before the chain is touched, so a refusal here needs no way
        // back.
        const u32 error = encoder.codec.ChooseReplacement(VideoUnitFindEncoder(next.codecId), param, errors, &choice);
        if (error) return error;
    }
    // The chain is changed first and the codec second. If either fails, the chain is restored from
    // encoder.settings, which still hold the old values at that point.
    u32 error = encoder.chain.Configure(next, param.tOverlay.tBannerLogo);
    if (!error) {
        error = replace ? encoder.codec.Replace(choice, param, encoder.manager)
                        : encoder.codec.Operations().SetParam(encoder.codec.Handle(), &param);
    }
    if (error) {
        encoder.chain.Restore(encoder.settings);
        return error;
    }
    // The new settings are stored only after both the chain and the codec took them. Storing them
    // earlier would make Restore bring back the wrong state.
    encoder.settings = next;
    CompleteMotionRecord(next, param);
    return 0;
}

}  // namespace
}  // namespace orv

using namespace orv;

ORV_ENTRY u32 VideoUnitEncoderOpen(VideoUnitEncoder** handle, VidEncParam* param) {
    if (!handle || !param) return kFrameErrors["ERR_VID_DEC_OPEN_HANDLE"];
    // The size is checked first, because the memory sum and the limits for SetParam are both
    // derived from it.
    if (!IsPictureSize(param->tCodec.l32Width, param->tCodec.l32Height))
        return kFrameErrors["ERR_VID_ENC_OPEN_MEM_INIT"];
    const CodecChoiceErrors errors = {kFrameErrors["ERR_VID_SELF_ENC_TYPE"], kFrameErrors["ERR_VID_DEC_OPEN_HANDLE"],
                                      kFrameErrors["ERR_VID_ENC_OPEN_ENC_FUNCTION"]};
    CodecChoice<VidEncoderOps> choice;
    // The codec is chosen before the instance exists, since its byte count is part of the arena
    // size.
    if (const u32 error = ChooseCodec(VideoUnitFindEncoder(param->tCodec.u32CodecId), *param, errors, &choice))
        return error;
    if (!HaveCodecSize(*param)) return kFrameErrors["ERR_VID_ENC_OPEN_PRE_WIDTH_HEIGHT"];

    const EncoderSettings settings = ReadEncoderSettings(*param, WantsNoiseFilter(*param));
    const InstanceErrors memoryErrors = {kFrameErrors["ERR_VID_ENC_OPEN_MEM_INIT"],
                                         kFrameErrors["ERR_VID_ENC_OPEN_MALLOC_VIDEOUNIT"]};
    // The arena gets its size here, once, so the sum also has to cover modules that a later
    // SetParam may open.
    const s64 bytes = VideoUnitEncGetMemSize(settings, kInstanceBytes<VideoUnitEncoder>, choice.bytes);
    VideoUnitEncoder* encoder = nullptr;
    if (const u32 error = CreateInstance(bytes, memoryErrors, &encoder)) return error;
    // The limits must be set before VideoUnitEncCreate, which hands them to the chain. They stay
    // as they are for the life of the instance, even after SetParam chose smaller pictures.
    encoder->openedWidth = param->tCodec.l32Width;
    encoder->openedHeight = param->tCodec.l32Height;
    encoder->filtersNoise = settings.noiseFilter;
    encoder->settings = settings;
    if (const u32 error = VideoUnitEncCreate(*encoder, choice, *param)) {
        // From CreateInstance on, a failure has to end the whole instance. The host's handle is
        // written only on success, so it keeps its old value here.
        CloseEncoder(encoder);
        return error;
    }
    CompleteMotionRecord(encoder->settings, *param);
    *handle = encoder;
    return 0;
}

ORV_ENTRY u32 VideoUnitEncoderProcess(VideoUnitEncoder* handle, const VidEncInput* input, VidEncOutput* output) {
    if (!handle || !input || !input->pu8Picture || !output || !handle->codec.Handle())
        return kFrameErrors["ERR_VID_ENC_PROCESS_HANDLE"];
    // The chain may redirect the input to its own picture, so it works on a copy and the host's
    // record stays unchanged.
    VidEncInput coded = *input;
    if (const u32 error = handle->chain.Process(handle->settings, coded)) return error;
    return handle->codec.Operations().Process(handle->codec.Handle(), &coded, output);
}

ORV_ENTRY u32 VideoUnitEncoderSetParam(VideoUnitEncoder* handle, VidEncParam* param) {
    if (!handle || !param) return kFrameErrors["ERR_VID_ENC_SET_PARAM_HANDLE"];
    if (!HaveCodecSize(*param)) return kFrameErrors["ERR_VID_ENC_SET_PARAM_PRE_WIDTH_HEIGHT"];
    // Width and height are limited separately, not by area. An instance opened at 704 x 576 takes
    // 352 x 288, but refuses 720 x 480 because 720 > 704.
    if (!IsPictureSize(param->tCodec.l32Width, param->tCodec.l32Height) ||
        param->tCodec.l32Width > handle->openedWidth || param->tCodec.l32Height > handle->openedHeight)
        return kFrameErrors["ERR_VID_ENC_SET_PARAM_OVER_ORG_WIDTH_HEIGHT"];
    // The noise filter choice made at Open is used again; outside direct mode the new record
    // cannot change it.
    EncoderSettings next = ReadEncoderSettings(*param, handle->filtersNoise);
    if (!next.direct && (!IsConvertible(param->tInput.u32YuvType) || WantsDirect422(*param)))
        return kFrameErrors["ERR_VID_ENC_SETPARAM_INPUT_YUVTYPE_UNSUPPORT"];

    return ChangeEncoder(*handle, next, *param);
}

ORV_ENTRY u32 VideoUnitEncoderGetStatus(VideoUnitEncoder* handle, VidEncParam* param) {
    if (!handle || !param || !handle->codec.Handle()) return kFrameErrors["ERR_VID_ENC_GET_STATUS_HANDLE"];
    const VidEncoderOps& codec = handle->codec.Operations();
    // GetStatus is optional in a codec's table. When present, it fills the record first, and the
    // chain adds its part only after the codec succeeded.
    if (!codec.GetStatus) return kFrameErrors["ERR_VID_ENC_SELF_STATUS_TYPE"];
    if (const u32 error = codec.GetStatus(handle->codec.Handle(), param)) return error;
    return handle->chain.GetStatus(handle->settings, *param);
}

ORV_ENTRY u32 VideoUnitEncoderGetStatis(VideoUnitEncoder* handle, VidEncStatis* statis) {
    // No codec handle is needed, because the answer is a record of zeros.
    if (!handle || !statis) return kFrameErrors["ERR_VID_ENC_GET_STATIS_HANDLE"];
    *statis = {};
    return 0;
}

ORV_ENTRY u32 VideoUnitEncoderDebug(VideoUnitEncoder* handle, const char* command) {
    if (!handle || !command || !handle->codec.Handle()) return kFrameErrors["ERR_VID_ENC_DEBUG_HANDLE"];
    const VidEncoderOps& codec = handle->codec.Operations();
    if (!codec.Debug) return kFrameErrors["ERR_VID_ENC_SELF_DEBUG_TYPE"];
    // The codec sees the command first. Only if it answers with an error does the chain get the
    // command, along with that error.
    const u32 refusal = codec.Debug(handle->codec.Handle(), command);
    return refusal ? handle->chain.Debug(handle->settings, command, refusal) : 0;
}

ORV_ENTRY u32 VideoUnitEncoderClose(VideoUnitEncoder* handle) {
    // After this call the handle points into a closed arena, so the host must not use it again.
    return handle ? CloseEncoder(handle) : kFrameErrors["ERR_VID_ENC_CLOSE_HANDLE"];
}
