// One call of the host: its input is decoded, and it gets a picture or an error.
#include <algorithm>

#include "runtime/include/codec_module.h"
#include "svacdec/include/decoder.h"
#include "svacdec/include/errors.h"
#include "svacdec/include/kernels.h"

namespace orv::svacdec {
namespace {

u32 CheckInput(const SVACDecMTDecoder& decoder, const VidDecInput& input) {
    if (!input.pu8Stream) return kErrors["ERR_VID_SVACDEC_PROCESS_PTDECINPUT_BS"];
    if (input.l32Length == 0) return kErrors["ERR_VID_SVACDEC_PROCESS_BS_LEN_ZERO"];
    if (input.l32Length < 0 || input.l32Length > decoder.tConfig.l32InputBufSize)
        return kErrors["ERR_VID_SVACDEC_INPUTBS_LEN_OUT_RANGE"];
    return 0;
}

// The host has moved to another place or stream: nothing of the old one is kept.
void ForgetStream(SVACDecMTDecoder& decoder) {
    std::ranges::fill(decoder.atSps, SVACDecSPS{});
    std::ranges::fill(decoder.atPps, SVACDecPPS{});
    SVACDecEndPictures(decoder);
    SVACDecDropReferences(decoder.tDpb);
    decoder.tAnswers.DropWaitingPictures(decoder.tDpb);
}

u32 SVACDecConvertInput(const VidDecInput& input, u8* records, s32& bytes) {
    constexpr s32 kMaxPacketBytes = 0x1FFFC;
    if (input.l32Length >= kPacketTableBytes && !VidIsByteStream(input.pu8Stream, input.l32Length)) {
        const s32 first = VidPacketLength(input.pu8Stream, 0);
        if (first < 0) return kErrors["ERR_VID_SVACDEC_RTP_PACKET_LEN_LESS_ZERO"];
        if (first > kMaxPacketBytes) return kErrors["ERR_VID_SVACDEC_RTP_PACKET_LEN_LARGE"];
    }
    bytes = VidUnpackInput(input.pu8Stream, input.l32Length, records);
    return bytes > 0 ? 0 : kErrors["ERR_VID_SVACDEC_NALU_START_CODE"];
}

// An error does not keep the pictures behind it from being decoded.
void DecodeInput(SVACDecMTDecoder& decoder, const VidDecInput& input) {
    s32 bytes = 0;
    if (const u32 error = SVACDecConvertInput(input, decoder.pu8InputBuf, bytes)) return SVACDecFail(decoder, error);
    SVACDecAccessUnit unit;
    for (s32 offset = 0, pictures = 0; offset < bytes; offset += unit.l32Bytes) {
        decoder.tOutput.l32DigestMismatch = 0;  // the digest of an input stands behind its last picture
        u32 error = SVACDecDetectAccessUnit(decoder, decoder.pu8InputBuf + offset, bytes - offset, unit);
        if (unit.u8HasSlice)
            error = ++pictures > kDecMostPicturesOfInput ? kErrors["ERR_VID_SVACDEC_ALLOC_RECPIC"]
                                                         : SVACDecHandOver(decoder, unit, input);
        if (error) SVACDecFail(decoder, error);
    }
}

void SVACDecOutputPicture(SVACDecMTDecoder& decoder, const SVACDecFrameStore& store, const VidDecInput& input,
                          VidDecOutput& output) {
    const SVACDecRefPicEntry& frame = store.tFrame;
    const DecOutputPicture picture = {
        .tPlanes = {frame.pu8Y, frame.pu8U, frame.pu8V, frame.l32YStride, frame.l32UVStride,
                    std::min(frame.l32Width, decoder.l32OutWidth), std::min(frame.l32Height, decoder.l32OutHeight)},
        .l32LowerFieldRow = store.u32OutFlags & kOutStacked ? frame.l32Height / 2 : 0,
        .bInterlaced = DecIsInterlacedSize(frame.l32Width, frame.l32Height)};
    DecOutputWrite(decoder.tOutput, picture, SVACDecDspTable.SVACDecCopyPicture420, input, output);
    output.l32PictureType = store.l32PicType;
    output.u32UserValue = store.u32UserValue;
}

// Gives the host the oldest answer that it is owed.
u32 Answer(SVACDecMTDecoder& decoder, const VidDecInput& input, VidDecOutput& output) {
    const auto [store, error] = decoder.tAnswers.Take(output.pu8Picture != nullptr);
    output.l32NoPicture = store == nullptr;
    if (!store) return error != 0 ? error : VID_NO_PICTURE;
    DecOutputTellValidArea(decoder.tOutput, store->l32ValidCount, store->tFrame.l32Width * store->tFrame.l32Height,
                           output);
    SVACDecOutputPicture(decoder, *store, input, output);
    SVACDecReleaseOutputPicture(*store);
    return error;
}

u32 Decode(SVACDecMTDecoder& decoder, const VidDecInput& input, VidDecOutput& output) {
    if (const u32 error = CheckInput(decoder, input)) return error;
    output.l32NoPicture = 0;
    if (!DecOutputBeginCall(decoder.tOutput, input, output))
        return kErrors["ERR_VID_SVACDEC_PROCESS_CHECK_OUTPUT_PTR_NULL"];
    if (input.u32Flags & VID_DECFLAG_FORGET_PARAM_SETS) ForgetStream(decoder);
    DecodeInput(decoder, input);
    DecOutputTellDigest(decoder.tOutput, output);
    SVACDecEndCall(decoder);
    return Answer(decoder, input, output);
}

// Hands out what is still owed or held back, one answer a call.
u32 Flush(SVACDecMTDecoder& decoder, const VidDecInput& input, VidDecOutput& output) {
    SVACDecEndPictures(decoder);
    // The flags do not count here, but a host that wants no output need not bring a buffer.
    if (!output.pu8Picture) decoder.tAnswers.DropAllPictures(decoder.tDpb);
    decoder.tAnswers.SettleFlush(decoder.tDpb);
    output.u8LastPicture = decoder.tAnswers.Owed() + decoder.tDpb.tReady.Count() <= 1;
    return Answer(decoder, input, output);
}

}  // namespace

u32 SVACDecoderProcess(void* handle, VidDecInput* input, VidDecOutput* output) {
    if (!handle) return kErrors["ERR_VID_SVACDEC_PROCESS_PTDEC"];
    if (!input) return kErrors["ERR_VID_SVACDEC_PROCESS_PTDECINPUT"];
    if (!output) return kErrors["ERR_VID_SVACDEC_PROCESS_PTDECOUTPUT"];
    auto& decoder = *static_cast<SVACDecMTDecoder*>(handle);
    VidDecInput call = *input;
    call.u32Flags = VidDecFlags(*input);  // for the output stage too
    return call.u8Flush ? Flush(decoder, call, *output) : Decode(decoder, call, *output);
}

}  // namespace orv::svacdec
