// Process: from the host's input to the next picture that is due.
#include <algorithm>

#include "h264dec/include/decoder.h"
#include "h264dec/include/errors.h"
#include "runtime/include/codec_module.h"

namespace orv::h264dec {
namespace {

// Another stream follows, or another position in this one: of the old one only what earlier calls are owed comes out.
void ForgetStream(H264DecMTDecoder& decoder) {
    H264DecDrain(decoder);
    H264DecCloseFirstField(decoder);
    decoder.tOrder.Discard();
    decoder.l32RecoveryFrameCnt = decoder.l32RecoveryFrameNum = kNoRecovery;
    for (H264DecSPS& sps : decoder.tSets.atSps)
        sps.u8Valid = 0;
    for (H264DecPPS& pps : decoder.tSets.atPps)
        pps.u8Valid = 0;
    decoder.l32DpbRefs = kNoBuffer;
}

u32 CheckInput(const VidDecInput& input) {
    if (!input.pu8Stream) return kErrors["ERR_VID_H264DEC_PROCESS_PTDECINPUT_BS"];
    if (input.l32Length == 0) return kErrors["ERR_VID_H264DEC_PROCESS_BS_LEN_ZERO"];
    return 0;
}

// An error that costs no picture, as far as one can know.
void NoteError(H264DecMTDecoder& decoder, u32 error) {
    H264DecDrain(decoder);
    decoder.tOrder.AddError(error, decoder.s64Call);
}

// Decodes the pictures of the input. An error does not keep the pictures behind it from being decoded.
void DecodeInput(H264DecMTDecoder& decoder, const VidDecInput& input) {
    if (static_cast<u32>(input.l32Length) > static_cast<u32>(decoder.tConfig.l32BufferBytes))
        return H264DecRefusePicture(decoder, kErrors["ERR_VID_H264DEC_INPUTBS_LEN_OUT_RANGE"], false);
    const s32 bytes = VidUnpackInput(input.pu8Stream, input.l32Length, decoder.pu8Records);
    if (bytes == 0) return NoteError(decoder, kErrors["ERR_VID_H264DEC_NALU_START_CODE"]);
    H264DecAccessUnit unit;
    for (s32 offset = 0, pictures = 0; offset < bytes; offset += unit.l32Bytes, ++pictures) {
        const u8* records = decoder.pu8Records + offset;
        const u32 error = H264DecDetectAccessUnit(decoder, records, bytes - offset, unit);
        if (error) return unit.u8HasLostSlice ? H264DecRefusePicture(decoder, error, false) : NoteError(decoder, error);
        if (!unit.u8HasSlice) return;
        // Streams of frames alone: an input gives one picture, and what else is there is passed over.
        if (unit.tSps.u8FrameMbsOnlyFlag) unit.l32Bytes = bytes - offset;
        if (pictures < kDecMostPicturesOfInput)
            H264DecHandOver(decoder, unit, records, input);
        else
            H264DecRefusePicture(decoder, kErrors["ERR_VID_H264DEC_ALLOC_RECPIC"], unit.tFirst.u8IdrFlag);
    }
}

void WritePicture(H264DecMTDecoder& decoder, const VidDecInput& input, H264DecFrameStore& store, VidDecOutput& output) {
    if (store.u8Borders == kHalfBorders) {
        H264DecDrain(decoder);
        H264DecExtendBorderRow(store, kFrameBorders);
    }
    H264DecVopOutput(decoder, store, input, output);
    DecOutputTellValidArea(decoder.tOutput, store.s64ValidPixels,
                           s64{store.tGeometry.l32Width} * store.tGeometry.l32Height, output);
    output.l32PictureType = store.u8PictureType;
    output.u32UserValue = store.u32UserValue;
    if (input.u8MbInfo && output.ptMbInfo) {
        // The coded picture may have a row and a column of macroblocks more than the host knows of.
        const s32 coded = store.tGeometry.l32Width / 16 * (store.tGeometry.l32Height / 16);
        const s32 room = (decoder.l32HostWidth + 15) / 16 * ((decoder.l32HostHeight + 15) / 16);
        if (store.u8Described)
            std::copy_n(store.ptMbInfo, std::min(coded, room), output.ptMbInfo);
        else
            std::fill_n(output.ptMbInfo, std::min(coded, room), VidMbInfo{});
    }
}

// Gives the host the next picture or error that is owed, behind the pictures that have become too large for it through
// SetParam. A flush that carries the flag against output drops all pictures.
u32 Deliver(H264DecMTDecoder& decoder, const VidDecInput& input, VidDecOutput& output) {
    const bool wanted = !input.u8Flush || !(VidDecFlags(input) & VID_DECFLAG_NO_OUTPUT);
    for (;;) {
        if (input.u8Flush) decoder.tOrder.SettleFlush();
        const auto [store, status] = decoder.tOrder.Take();
        output.l32NoPicture = store == nullptr;
        if (!store) return status;
        const bool fits = store->l32CropWidth <= decoder.l32HostWidth && store->l32CropHeight <= decoder.l32HostHeight;
        if (fits && wanted) WritePicture(decoder, input, *store, output);
        H264DecReleaseOutput(*store);
        if (fits && wanted) return status;
    }
}

u32 Decode(H264DecMTDecoder& decoder, const VidDecInput& input, VidDecOutput& output) {
    if (const u32 error = CheckInput(input)) return error;
    output.l32NoPicture = 0;
    if (!DecOutputBeginCall(decoder.tOutput, input, output))
        return kErrors["ERR_VID_H264DEC_PROCESS_CHECK_OUTPUT_PTR_NULL"];
    if (VidDecFlags(input) & VID_DECFLAG_FORGET_PARAM_SETS) ForgetStream(decoder);

    VidDecInput request = input;
    request.u32Flags = VidDecFlags(input);
    ++decoder.s64Call;
    DecodeInput(decoder, request);
    DecOutputTellDigest(decoder.tOutput, output);
    // A host that wants no picture of this input may come without a buffer: then what is due waits for the next call.
    output.l32NoPicture = 1;
    if (!output.pu8Picture) return VID_NO_PICTURE;
    H264DecEndCall(decoder);
    return Deliver(decoder, input, output);
}

// Hands out what is left, one answer a call.
u32 Flush(H264DecMTDecoder& decoder, const VidDecInput& input, VidDecOutput& output) {
    H264DecDrain(decoder);
    H264DecCloseFirstField(decoder);
    decoder.tOrder.Finish();
    decoder.u8Flushed = 1;
    const u32 answer = Deliver(decoder, input, output);
    output.u8LastPicture = decoder.tOrder.Empty();
    return answer;
}

}  // namespace

u32 H264DecoderProcess(void* handle, VidDecInput* input, VidDecOutput* output) {
    if (!handle) return kErrors["ERR_VID_H264DEC_PROCESS_PTDEC"];
    if (!input) return kErrors["ERR_VID_H264DEC_PROCESS_PTDECINPUT"];
    if (!output) return kErrors["ERR_VID_H264DEC_PROCESS_PTDECOUTPUT"];
    auto& decoder = *static_cast<H264DecMTDecoder*>(handle);
    return input->u8Flush ? Flush(decoder, *input, *output) : Decode(decoder, *input, *output);
}

}  // namespace orv::h264dec
