// One call of the host: an access unit goes in, the oldest outcome comes out.
#include "common/params/param_items.h"
#include "runtime/include/codec_module.h"
#include "runtime/include/dec_output.h"
#include "svac2dec/include/decoder.h"
#include "svac2dec/include/errors.h"

namespace orv::svac2dec {
namespace {

u32 CheckInput(const SVAC2DecMTDecoder& decoder, const VidDecInput& input) {
    if (!input.pu8Stream) return kErrors["ERR_VID_SVAC2DEC_PROCESS_PTDECINPUT_BS"];
    if (input.l32Length == 0) return kErrors["ERR_VID_SVAC2DEC_PROCESS_BS_LEN_ZERO"];
    const bool fits = input.l32Length > 0 && input.l32Length <= decoder.tConfig.l32BufferBytes;
    return fits ? 0 : kErrors["ERR_VID_SVAC2DEC_INPUTBS_LEN_OUT_RANGE"];
}

u32 SVAC2DecUnpackBitstreamToNaluChain(SVAC2DecMTDecoder& decoder, const VidDecInput& input, SVAC2DecNaluChain& units) {
    if (!VidIsByteStream(input.pu8Stream, input.l32Length)) return kErrors["ERR_VID_SVAC2DEC_UNPACK_NALU_HEADER"];
    units = {decoder.pu8Records, VidUnpackInput(input.pu8Stream, input.l32Length, decoder.pu8Records)};
    return 0;
}

// Queues the picture of the input, if there is one, or returns what is wrong.
u32 DecodeInput(SVAC2DecMTDecoder& decoder, const VidDecInput& input) {
    if (const u32 error = CheckInput(decoder, input)) return error;
    SVAC2DecNaluChain units;
    if (const u32 error = SVAC2DecUnpackBitstreamToNaluChain(decoder, input, units)) return error;
    if (const u32 error = SVAC2DecDetectAccessUnitSPS(decoder, units)) return error;
    if (VidDecFlags(input) & VID_DECFLAG_FORGET_PARAM_SETS) {
        SVAC2DecStartAnew(decoder);
        decoder.u32HeldError = 0;
    }
    SVAC2DecAccessUnit unit;
    u32 error = SVAC2DecDetectAccessUnitPPS(decoder, units, unit);
    if (!error) error = decoder.u32HeldError;
    if (!error && unit.bHasHeader) error = SVAC2DecHandOver(decoder, unit, input);
    if (error) {
        // Every header builds on the probabilities of the one before, so only a key picture can follow.
        SVAC2DecForgetReferences(decoder.tDpb);
        return decoder.u32HeldError = error;
    }
    return unit.bHasSlice && !unit.bHasHeader ? kErrors["ERR_VID_SVAC2DEC_SLICE_PPS_INVALID"] : 0;
}

void SVAC2DecVopOutput(SVAC2DecMTDecoder& decoder, const SVAC2DecDpbFrame& frame, VidDecOutput& output) {
    const SVAC2DecPicPlanes& planes = frame.tPlanes;
    SVAC2DecDspTable.SVAC2DecOutputRecImage({planes.apu8Plane[0], planes.apu8Plane[1], planes.apu8Plane[2],
                                             planes.aStride[0], planes.aStride[1], planes.l32Width, planes.l32Height},
                                            output.pu8Picture);
    SVAC2DecFrontToImage(decoder.tOsd, decoder.ptManager, frame.tExtensions, !frame.u8Inter, output.pu8Picture,
                         planes.l32Width, planes.l32Height);
    output.l32Width = planes.l32Width;
    output.l32Height = planes.l32Height;
    output.l32PictureType = frame.u8Inter ? VID_PICTURE_P : VID_PICTURE_I;
    output.l32ImageType = VID_IMAGE_FRAME;
    output.u32UserValue = frame.u32UserValue;
    DecOutputPresetValidArea(output, frame.bSound);
}

// The oldest outcome that this call can hand out. Without the host's buffer that is none with a wanted picture.
SVAC2DecOutcome* NextOutcome(SVAC2DecMTDecoder& decoder, const VidDecOutput& output) {
    return std::ranges::find_if(decoder.tOutcomes, [&](const SVAC2DecOutcome& outcome) {
        return output.pu8Picture || !outcome.bWanted || outcome.u32Status != 0;
    });
}

// Hands out the next outcome if it is there; waits for it when more than `patience` are queued.
u32 Deliver(SVAC2DecMTDecoder& decoder, s32 patience, VidDecOutput& output) {
    SVAC2DecCollectFinished(decoder);
    auto& outcomes = decoder.tOutcomes;
    SVAC2DecOutcome* next;
    while ((next = NextOutcome(decoder, output)) != outcomes.end() && next->bInFlight && outcomes.Count() > patience)
        SVAC2DecoderThreadWaitFinish(decoder);
    output.l32NoPicture = 1;
    if (next == outcomes.end() || next->bInFlight) return VID_NO_PICTURE;

    auto [frame, status, inFlight, wanted] = outcomes.Take(next);
    if (status == 0) status = SVAC2DecCheckSize(decoder, frame->tPlanes.l32Width, frame->tPlanes.l32Height);
    if (status == 0) SVAC2DecVopOutput(decoder, *frame, output);
    SVAC2DecMarkDpbFrameFree(frame);
    output.l32NoPicture = status != 0;
    return status;
}

// Of all that waits, only the errors stay.
void DropPictures(SVAC2DecMTDecoder& decoder) {
    for (SVAC2DecOutcome* outcome = decoder.tOutcomes.begin(); outcome != decoder.tOutcomes.end();) {
        if (outcome->u32Status == 0)
            SVAC2DecMarkDpbFrameFree(decoder.tOutcomes.Take(outcome).ptFrame);
        else
            ++outcome;
    }
}

u32 Flush(SVAC2DecMTDecoder& decoder, VidDecOutput& output) {
    SVAC2DecCollectAll(decoder);
    // The flags do not count here, but a host that wants no output need not bring a buffer.
    if (!output.pu8Picture) DropPictures(decoder);
    // Errors wait until no picture is left.
    std::stable_partition(decoder.tOutcomes.begin(), decoder.tOutcomes.end(),
                          [](const SVAC2DecOutcome& each) { return each.u32Status == 0; });
    output.u8LastPicture = std::ranges::count_if(decoder.tOutcomes, &SVAC2DecOutcome::bWanted) <= 1;
    return Deliver(decoder, 0, output);
}

}  // namespace

u32 SVAC2DecoderProcess(void* handle, VidDecInput* input, VidDecOutput* output) {
    if (!handle) return kErrors["ERR_VID_SVAC2DEC_PROCESS_PTDEC"];
    if (!input) return kErrors["ERR_VID_SVAC2DEC_PROCESS_PTDECINPUT"];
    auto& decoder = *static_cast<SVAC2DecMTDecoder*>(handle);
    if (!output) {
        const u32 earlier = input->u8Flush ? 0 : CheckInput(decoder, *input);
        return earlier ? earlier : kErrors["ERR_VID_SVAC2DEC_PROCESS_PTDECOUTPUT"];
    }
    if (input->u8Flush) return Flush(decoder, *output);
    if (const u32 error = DecodeInput(decoder, *input)) decoder.tOutcomes.Add({nullptr, error, false, true});
    return Deliver(decoder, decoder.tConfig.l32Workers, *output);
}

u32 SVAC2DecoderPreDecBs(SVAC2DecMTDecoder& decoder, const VidDecInput& input, s32& width, s32& height) {
    if (input.l32Length == 0) return kErrors["ERR_VID_SVAC2DEC_NALU_START_CODE"];
    if (const u32 error = CheckInput(decoder, input)) return error;
    SVAC2DecNaluChain units;
    SVAC2DecUnpackBitstreamToNaluChain(decoder, input, units);
    width = decoder.tSps.l32Width;
    height = decoder.tSps.l32Height;
    return 0;
}

}  // namespace orv::svac2dec
