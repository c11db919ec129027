/*
 * Runs one call of the decoder: it checks the arguments, then either decodes an input and hands
 * out at most one picture, or, on a flush, hands out one that is still held back. Decoding unpacks
 * the stream into records, cuts them into access units and passes on those that have slices. Both
 * paths choose a store from decoder.tDpb in output order and end in Deliver, which writes the
 * picture and then releases the store. A host that flushes has to repeat the call until
 * u8LastPicture is set.
 */
#include <algorithm>
#include <cstring>

#include "h264dec/include/decoder.h"
#include "h264dec/include/errors.h"
#include "runtime/include/codec_module.h"

namespace orv::h264dec {
namespace {

// Decode calls this before it decodes the input, so parameter sets that arrive in the same input
// stay valid.
void ForgetParamSets(H264DecMTDecoder& decoder) {
    for (H264DecSPS& sps : decoder.tSets.atSps)
        sps.u8Valid = 0;
    for (H264DecPPS& pps : decoder.tSets.atPps)
        pps.u8Valid = 0;
    decoder.l32DpbRefs = kNoBuffer;
}

u32 CheckInput(const H264DecMTDecoder& decoder, const VidDecInput& input) {
    if (!input.pu8Stream) return kErrors["ERR_VID_H264DEC_PROCESS_PTDECINPUT_BS"];
    if (input.l32Length == 0) return kErrors["ERR_VID_H264DEC_PROCESS_BS_LEN_ZERO"];
    // The unsigned comparison also turns negative lengths away: -1 becomes 4294967295, which is
    // more than a non-negative s32 can hold.
    if (static_cast<u32>(input.l32Length) > static_cast<u32>(decoder.tConfig.l32BufferBytes))
        return kErrors["ERR_VID_H264DEC_INPUTBS_LEN_OUT_RANGE"];
    return 0;
}

// Decodes all pictures of the input. An error does not keep the pictures behind it from being decoded.
u32 DecodeInput(H264DecMTDecoder& decoder, const VidDecInput& input) {
    const s32 bytes = VidUnpackInput(input.pu8Stream, input.l32Length, decoder.pu8Records);
    if (bytes == 0) return kErrors["ERR_VID_H264DEC_NALU_START_CODE"];
    u32 result = 0;
    for (s32 offset = 0; offset < bytes;) {
        const u8* records = decoder.pu8Records + offset;
        H264DecAccessUnit unit;
        // Without the bounds of this unit the next offset is unknown, so the error ends the input
        // at once and takes the place of a status kept from an earlier picture.
        if (const u32 error = H264DecDetectAccessUnit(decoder, records, bytes - offset, unit)) return error;
        if (unit.u8HasSlice) {
            // Streams of frames alone: an input holds one picture, after what is refused.
            const bool refused = decoder.u32LatchedError != 0 && !unit.tFirst.u8IdrFlag;
            // Taking all the remaining bytes ends the loop after this picture. A refused picture
            // keeps its own length, so that an IDR picture behind it can still be reached.
            if (unit.tSps.u8FrameMbsOnlyFlag && !refused) unit.l32Bytes = bytes - offset;
            // A later success does not clear the status: when the first and third of four pictures
            // fail, the third one's status is returned.
            if (const u32 status = H264DecHandOver(decoder, unit, records, input)) result = status;
        } else {
            H264DecCloseFirstField(decoder.tDpb);
        }
        offset += unit.l32Bytes;
    }
    return result;
}

void WritePicture(H264DecMTDecoder& decoder, const VidDecInput& input, H264DecFrameStore& store, VidDecOutput& output) {
    // With half borders the lower half of the planes has not been made yet. H264DecFitBorders
    // writes it into the store itself, hence the drain before it.
    if (store.u8Borders == kHalfBorders) {
        H264DecDrain(decoder);
        H264DecFitBorders(store, kFrameBorders);
    }
    H264DecVopOutput(decoder, store, input, output);
    DecOutputTellValidArea(decoder.tOutput, store.s64ValidPixels,
                           s64{store.tGeometry.l32Width} * store.tGeometry.l32Height, output);
    output.l32PictureType = store.u8PictureType;
    output.u32UserValue = store.u32UserValue;
    if (input.u8MbInfo && output.ptMbInfo) {
        // Counts the macroblocks of the stored size, not of the cropped one: 1920x1088 gives 120 *
        // 68 = 8160 entries, for which the host's array must have room.
        const s32 mbs = store.tGeometry.l32Width / 16 * (store.tGeometry.l32Height / 16);
        std::memcpy(output.ptMbInfo, store.ptMbInfo, static_cast<size_t>(mbs) * sizeof *store.ptMbInfo);
    }
}

// Gives the host the picture, when there is one and it is wanted, and its store back.
u32 Deliver(H264DecMTDecoder& decoder, const VidDecInput& input, H264DecFrameStore* store, VidDecOutput& output) {
    output.l32NoPicture = store == nullptr;
    if (!store) return VID_NO_PICTURE;
    const bool wanted = !(VidDecFlags(input) & VID_DECFLAG_NO_OUTPUT);
    // Read before the store may be freed, since H264DecFreeStore resets u8Fields with everything
    // else.
    const bool whole = store->u8Fields == kFrame;
    if (wanted) WritePicture(decoder, input, *store, output);
    H264DecReleaseOutput(*store);
    // H264DecAllocDPB keeps an outdated store just for this output, so its memory can go back now.
    if (store->u8Outdated) H264DecFreeStore(*store, decoder.ptManager);
    return !wanted ? VID_NO_PICTURE : whole ? 0 : kErrors["ERR_VID_H264DEC_LOST_FIELD"];
}

u32 Decode(H264DecMTDecoder& decoder, const VidDecInput& input, VidDecOutput& output) {
    if (const u32 error = CheckInput(decoder, input)) return error;
    output.l32NoPicture = 0;
    if (!DecOutputBeginCall(decoder.tOutput, input, output))
        return kErrors["ERR_VID_H264DEC_PROCESS_CHECK_OUTPUT_PTR_NULL"];
    if (VidDecFlags(input) & VID_DECFLAG_FORGET_PARAM_SETS) ForgetParamSets(decoder);

    VidDecInput request = input;
    request.u32Flags = VidDecFlags(input);
    const u32 error = DecodeInput(decoder, request);
    DecOutputTellDigest(decoder.tOutput, output);
    // A failed call hands out no picture. Those that are complete stay in the buffer for a later
    // call.
    if (error) {
        output.l32NoPicture = 1;
        return error;
    }
    s32 waiting;
    H264DecFrameStore* store = H264DecChooseOutput(decoder.tDpb, decoder.l32OutputDelay, waiting);
    return Deliver(decoder, input, store, output);
}

// Hands out what is still held back, one picture a call.
u32 Flush(H264DecMTDecoder& decoder, const VidDecInput& input, VidDecOutput& output) {
    H264DecDrain(decoder);
    // A picture that still expects its second field does not count as complete, and
    // H264DecChooseOutput would pass it by.
    H264DecCloseFirstField(decoder.tDpb);
    s32 waiting;
    H264DecFrameStore* store = H264DecChooseOutput(decoder.tDpb, 0, waiting);
    // The count includes the picture handed out now: 1 means that none is left behind it, 0 that
    // there was none.
    output.u8LastPicture = waiting <= 1;
    // The stream has ended: what follows starts anew.
    if (store) H264DecDropReference(decoder.tDpb.tRefs, *store);
    const u32 result = Deliver(decoder, input, store, output);
    // During a flush a picture that lacks a field is delivered as a success, whereas Decode
    // reports the lost field.
    return result == kErrors["ERR_VID_H264DEC_LOST_FIELD"] ? 0 : result;
}

}  // namespace

// A flush does not go through CheckInput, so it needs no stream data.
u32 H264DecoderProcess(void* handle, VidDecInput* input, VidDecOutput* output) {
    if (!handle) return kErrors["ERR_VID_H264DEC_PROCESS_PTDEC"];
    if (!input) return kErrors["ERR_VID_H264DEC_PROCESS_PTDECINPUT"];
    if (!output) return kErrors["ERR_VID_H264DEC_PROCESS_PTDECOUTPUT"];
    auto& decoder = *static_cast<H264DecMTDecoder*>(handle);
    return input->u8Flush ? Flush(decoder, *input, *output) : Decode(decoder, *input, *output);
}

}  // namespace orv::h264dec
