// One call of the host: an access unit or a flush goes in, one answer comes out.
#include "common/params/param_items.h"
#include "h265dec/include/decoder.h"
#include "h265dec/include/errors.h"
#include "h265dec/include/kernels.h"
#include "runtime/include/codec_module.h"
#include "runtime/include/dec_output.h"

namespace orv::h265dec {
namespace {

void H265DecVopOutput(const H265DecDpbFrame& frame, VidDecOutput& output) {
    const auto [left, top, width, height] = frame.tWindow;
    H265DecDspTable.H265DecOutputRecImageFunc(
        {frame.Sample(0, left, top), frame.Sample(1, left / 2, top / 2), frame.Sample(2, left / 2, top / 2),
         frame.Stride(0), frame.Stride(1), width, height},
        output.pu8Picture);
    output.l32Width = width;
    output.l32Height = height;
    output.l32ImageType = VID_IMAGE_FRAME;
    output.l32PictureType = frame.l32PictureType;
    output.u32UserValue = frame.u32UserValue;
    DecOutputPresetValidArea(output, frame.sound);
}

// Without a buffer, pictures are dropped.
u32 Deliver(H265DecMTDecoder& decoder, VidDecOutput& output) {
    for (;;) {
        const auto [frame, status] = decoder.tOrder.Take();
        if (!frame) return status;
        H265DecMarkDpbFrameFree(*frame);
        if (!output.pu8Picture) continue;
        // SetParam may have announced smaller buffers since the picture went in.
        if (const u32 error = H265DecCheckWindow(decoder, frame->tWindow)) return error;
        output.l32NoPicture = 0;
        H265DecVopOutput(*frame, output);
        return 0;
    }
}

// Another stream follows, or another position in this one, which predicts nothing from the old one.
void ForgetStream(H265DecMTDecoder& decoder) {
    H265DecDrain(decoder);
    decoder.tOrder.Discard();
    H265DecBeginSequence(decoder.tDpb, decoder.tDpb.tGeometry);
}

u32 Decode(H265DecMTDecoder& decoder, const VidDecInput& input, VidDecOutput& output) {
    if (const u32 error = H265DecCheckInput(decoder, input)) return error;
    DecOutputPresetValidArea(output);
    if (VidDecFlags(input) & VID_DECFLAG_FORGET_PARAM_SETS) ForgetStream(decoder);
    if (!H265DecHandOver(decoder, input)) return VID_NO_PICTURE;
    H265DecCollectFinished(decoder);
    // A host that wants no picture of this input need not bring a buffer. Older ones then wait for the next call.
    if (!output.pu8Picture && decoder.tOrder.CanWait()) return VID_NO_PICTURE;
    return Deliver(decoder, output);
}

u32 Flush(H265DecMTDecoder& decoder, VidDecOutput& output) {
    H265DecDrain(decoder);
    decoder.tOrder.Flush();
    const u32 answer = Deliver(decoder, output);
    output.u8LastPicture = decoder.tOrder.Empty();
    return answer;
}

}  // namespace

u32 H265DecoderProcess(void* handle, VidDecInput* input, VidDecOutput* output) {
    if (!handle) return kErrors["ERR_VID_H265DEC_PROCESS_PTDEC"];
    if (!input) return kErrors["ERR_VID_H265DEC_PROCESS_PTDECINPUT"];
    if (!output) return kErrors["ERR_VID_H265DEC_PROCESS_PTDECOUTPUT"];
    auto& decoder = *static_cast<H265DecMTDecoder*>(handle);
    output->l32NoPicture = 1;
    return input->u8Flush ? Flush(decoder, *output) : Decode(decoder, *input, *output);
}

}  // namespace orv::h265dec
