// One call of the host: an access unit goes in, the oldest outcome comes out.
#include "common/params/param_items.h"
#include "runtime/include/codec_module.h"
#include "runtime/include/dec_output.h"
#include "svac2dec/include/decoder.h"
#include "svac2dec/include/errors.h"

namespace orv::svac2dec {
namespace {

// Takes one input, queues its picture or its error, and hands out at most one outcome per call.
// SVAC2DecoderProcess runs DecodeInput and then Deliver, which share the queue decoder.tOutcomes;
// an error becomes an entry without a frame, so it comes out in its turn behind earlier pictures.
// A flush skips the parsing and just drains the queue. The input must have a stream and a length
// between 1 and the configured buffer size.
u32 CheckInput(const SVAC2DecMTDecoder& decoder, const VidDecInput& input) {
    if (!input.pu8Stream) return kErrors["ERR_VID_SVAC2DEC_PROCESS_PTDECINPUT_BS"];
    if (input.l32Length == 0) return kErrors["ERR_VID_SVAC2DEC_PROCESS_BS_LEN_ZERO"];
    const bool fits = input.l32Length > 0 && input.l32Length <= decoder.tConfig.l32BufferBytes;
    return fits ? 0 : kErrors["ERR_VID_SVAC2DEC_INPUTBS_LEN_OUT_RANGE"];
}

u32 SVAC2DecUnpackBitstreamToNaluChain(SVAC2DecMTDecoder& decoder, const VidDecInput& input, SVAC2DecNaluChain& units) {
    if (!VidIsByteStream(input.pu8Stream, input.l32Length)) return kErrors["ERR_VID_SVAC2DEC_UNPACK_NALU_HEADER"];
    // The records live in a buffer of the decoder, so a chain holds until the next input is
    // unpacked.
    units = {decoder.pu8Records, VidUnpackInput(input.pu8Stream, input.l32Length, decoder.pu8Records)};
    return 0;
}

// Queues the picture of the input, if there is one, or returns what is wrong.
u32 DecodeInput(SVAC2DecMTDecoder& decoder, const VidDecInput& input) {
    if (const u32 error = CheckInput(decoder, input)) return error;
    SVAC2DecNaluChain units;
    if (const u32 error = SVAC2DecUnpackBitstreamToNaluChain(decoder, input, units)) return error;
    if (const u32 error = SVAC2DecDetectAccessUnitSPS(decoder, units)) return error;
    if (VidDecFlags(input) & VID_DECFLAG_FORGET_PARAM_SETS) SVAC2DecStartAnew(decoder);
    // While an error is held, each further input ends here with that same error. The sequence
    // parameters and the request to start anew are handled first, so they still take effect.
    if (decoder.u32HeldError) return decoder.u32HeldError;

    SVAC2DecAccessUnit unit;
    u32 error = SVAC2DecDetectAccessUnitPPS(decoder, units, unit);
    if (!error && unit.bHasHeader) error = SVAC2DecHandOver(decoder, unit, input.u32UserValue);
    if (error) {
        // Every header builds on the probabilities of the one before, so only a key picture can follow.
        SVAC2DecForgetReferences(decoder.tDpb);
        return decoder.u32HeldError = error;
    }
    // A slice without a header is reported but not held, and the references stay as they are.
    return unit.bHasSlice && !unit.bHasHeader ? kErrors["ERR_VID_SVAC2DEC_SLICE_PPS_INVALID"] : 0;
}

void SVAC2DecVopOutput(SVAC2DecMTDecoder& decoder, const SVAC2DecDpbFrame& frame, VidDecOutput& output) {
    const SVAC2DecPicPlanes& planes = frame.tPlanes;
    SVAC2DecDspTable.SVAC2DecOutputRecImage({planes.apu8Plane[0], planes.apu8Plane[1], planes.apu8Plane[2],
                                             planes.aStride[0], planes.aStride[1], planes.l32Width, planes.l32Height},
                                            output.pu8Picture);
    // Draws into the host's copy after it has been written. The frame itself may still serve as a
    // reference and must stay without text.
    SVAC2DecFrontToImage(decoder.tOsd, decoder.ptManager, frame.tExtensions, output.pu8Picture, planes.l32Width,
                         planes.l32Height);
    output.l32Width = planes.l32Width;
    output.l32Height = planes.l32Height;
    output.l32PictureType = frame.u8Inter ? VID_PICTURE_P : VID_PICTURE_I;
    output.l32ImageType = VID_IMAGE_FRAME;
    output.u32UserValue = frame.u32UserValue;
}

void SVAC2DecMarkDpbFrameFree(SVAC2DecDpbFrame* frame) {
    // The frame is null for an outcome that carries just an error.
    if (frame) --frame->l32Holds;
}

// Hands out the oldest outcome if it is there; waits for it when more than `patience` are queued.
u32 Deliver(SVAC2DecMTDecoder& decoder, s32 patience, const VidDecInput& input, VidDecOutput& output) {
    SVAC2DecCollectFinished(decoder);
    auto& outcomes = decoder.tOutcomes;
    // With a patience of 4, a fifth queued outcome makes this wait for work in flight; with fewer
    // the host gets no picture yet and can send more input.
    if (outcomes.Count() > patience && outcomes.begin()->bInFlight) SVAC2DecoderThreadWaitFinish(decoder);
    output.l32NoPicture = 1;
    if (outcomes.Empty() || outcomes.begin()->bInFlight) return VID_NO_PICTURE;

    SVAC2DecOutcome outcome = outcomes.TakeOldest();
    // The size is checked before anything is written to the host's picture; a failure replaces the
    // good status.
    if (outcome.u32Status == 0)
        outcome.u32Status =
            SVAC2DecCheckSize(decoder, outcome.ptFrame->tPlanes.l32Width, outcome.ptFrame->tPlanes.l32Height);
    const bool wanted = !(VidDecFlags(input) & VID_DECFLAG_NO_OUTPUT);
    output.l32NoPicture = outcome.u32Status != 0;
    if (outcome.u32Status == 0 && wanted) SVAC2DecVopOutput(decoder, *outcome.ptFrame, output);
    // Gives up the queue's hold after the copy is made, because a frame without holds can be
    // reused for another picture. This also happens when the picture is unwanted or fails the size
    // check.
    SVAC2DecMarkDpbFrameFree(outcome.ptFrame);
    if (outcome.u32Status != 0) return outcome.u32Status;
    return wanted ? 0 : VID_NO_PICTURE;
}

}  // namespace

u32 SVAC2DecoderProcess(void* handle, VidDecInput* input, VidDecOutput* output) {
    if (!handle) return kErrors["ERR_VID_SVAC2DEC_PROCESS_PTDEC"];
    if (!input) return kErrors["ERR_VID_SVAC2DEC_PROCESS_PTDECINPUT"];
    auto& decoder = *static_cast<SVAC2DecMTDecoder*>(handle);
    if (!output) {
        // Faults of the input take precedence over the missing output, except in a flush, which
        // needs no stream.
        const u32 earlier = input->u8Flush ? 0 : CheckInput(decoder, *input);
        return earlier ? earlier : kErrors["ERR_VID_SVAC2DEC_PROCESS_PTDECOUTPUT"];
    }
    if (input->u8Flush) {
        // Counted before Deliver removes an outcome, so one left means that this call hands out
        // the last.
        output->u8LastPicture = decoder.tOutcomes.Count() <= 1;
        // With a patience of 0, a flush waits for the oldest picture.
        return Deliver(decoder, 0, *input, *output);
    }
    DecOutputPresetValidArea(*output);
    if (const u32 error = DecodeInput(decoder, *input)) decoder.tOutcomes.Add({nullptr, error, false});
    return Deliver(decoder, decoder.tConfig.l32Workers, *input, *output);
}

u32 SVAC2DecoderPreDecBs(SVAC2DecMTDecoder& decoder, const VidDecInput& input, s32& width, s32& height) {
    // Tested ahead of CheckInput, which would report an empty input with a different error.
    if (input.l32Length == 0) return kErrors["ERR_VID_SVAC2DEC_NALU_START_CODE"];
    if (const u32 error = CheckInput(decoder, input)) return error;
    SVAC2DecNaluChain units;
    SVAC2DecUnpackBitstreamToNaluChain(decoder, input, units);
    width = decoder.tSps.l32Width;
    height = decoder.tSps.l32Height;
    return 0;
}

}  // namespace orv::svac2dec
