// One picture: its type and QP, its tiles side by side, and their output joined in the host's buffer.
#include <algorithm>
#include <utility>

#include "h265enc/include/encoder.h"
#include "h265enc/include/errors.h"

namespace orv::h265enc {
namespace {

std::span<H265EncContext> Contexts(H265EncHandle& encoder) {
    return {encoder.contexts, static_cast<size_t>(encoder.config.TileCount())};
}

// What the host's picture has of the tile; no other tile reads that. The last CTUs always begin inside the picture.
void MemFrameCopy(const H265EncContext& context) {
    const H265EncConfig& config = context.config;
    const s32 size = config.CtuSize(), x = context.tile.column * size, y = context.tile.row * size;
    const s32 width = std::min(context.tile.width * size, config.width - x);
    const s32 height = std::min(context.tile.height * size, config.height - y);
    const auto from = SourcePlanes::Packed(context.encoder->hostPicture, config.width, config.height);
    const auto to = H265EncBlockBuf::Packed(context.encoder->paddedInput, config.codedWidth, config.codedHeight);
    CopyArea(to.At(x, y), from.At(x, y), 3, width, height);
}

void TakeSource(H265EncHandle& encoder, const u8* picture) {
    encoder.hostPicture = picture;
    encoder.source = SourcePlanes::Packed(encoder.paddedInput ? encoder.paddedInput : picture,
                                          encoder.config.codedWidth, encoder.config.codedHeight);
}

void BeginPicture(H265EncHandle& encoder, bool intra, u8* hostBuffer) {
    encoder.saoChroma = encoder.counter.SinceKey(intra) <= 1;
    for (H265EncContext& context : Contexts(encoder)) {
        context.intraSlice = intra;
        context.result = 0;
        context.slices = 0;
        context.levelThreshold = encoder.contexts[0].levelThreshold;
        if (context.index == 0)
            BitStreamInit(context.stream, hostBuffer, encoder.config.maxPictureBytes);
        else
            BitStreamInit(context.stream, context.output, context.outputCapacity);
    }
    if (!intra) return encoder.referenceStripes.Restart();
    H265EncBitStream& stream = encoder.contexts[0].stream;
    VidHeaderWrite(stream);
    SeqHeaderWrite(stream, encoder.config);
    PicHeaderWrite(stream, encoder.config);
}

void H265EncoderProcessKern(H265EncContext& context, std::span<const H265EncTileStep> steps) {
    for (const H265EncTileStep step : steps)
        if (context.result == 0) step(context);
}

void PrepareTile(H265EncContext& context) {
    if (!context.intraSlice) PrepareReference(*context.encoder);
    if (context.config.Padded()) MemFrameCopy(context);
}

// Waking the workers is dear, so they are started once a picture unless the tiles must wait for each other's filters.
void EncodeTiles(H265EncHandle& encoder, std::span<const H265EncTileStep> steps) {
    const bool filtersCross = encoder.config.acrossTiles && encoder.config.acrossSlices;
    const size_t together = filtersCross ? 1 : steps.size();
    for (size_t i = 0; i < steps.size(); i += together)
        encoder.workers.Run([&](s32 share) {
            if (i == 0) PrepareTile(encoder.contexts[share]);
            H265EncoderProcessKern(encoder.contexts[share], steps.subspan(i, together));
        });
}

// Appends the other tiles' units to those of the first.
u32 JoinTiles(H265EncHandle& encoder) {
    s64 bytes = 0;
    for (const H265EncContext& context : Contexts(encoder)) {
        if (context.result) return context.result;
        bytes += context.stream.outputBytes;
    }
    if (bytes > encoder.config.maxPictureBytes) return kErrors["ERR_VID_H265ENC_MAX_FRAME_LEN"];
    H265EncBitStream& joined = encoder.contexts[0].stream;
    for (const H265EncContext& context : Contexts(encoder).subspan(1)) {
        std::memcpy(joined.output + joined.outputBytes, context.output,
                    static_cast<size_t>(context.stream.outputBytes));
        joined.outputBytes += context.stream.outputBytes;
    }
    return 0;
}

u32 H265EncoderProcessInternal(H265EncHandle& encoder, const VidEncInput& input, VidEncOutput& output) {
    const H265EncConfig& config = encoder.config;
    H265EncRateCtrl& rateControl = encoder.rateControl;
    const bool intra = encoder.counter.ChooseKey(input.l32ForceKey != 0);
    const RateControlPicture picture = {.key = intra,
                                        .secondField = false,
                                        .picturesCoded = encoder.counter.delivered,
                                        .rows = config.ctuRows,
                                        .blocks = config.CtuCount()};
    if (RateControlBeforePicture(rateControl, picture)) return 0;

    output.l32PictureType = intra ? VID_PICTURE_I : VID_PICTURE_P;
    TakeSource(encoder, input.pu8Picture);
    BeginPicture(encoder, intra, output.pu8Stream);
    EncodeTiles(encoder, intra ? encoder.functions.EncodeISliceFunc : encoder.functions.EncodePSliceFunc);
    if (const u32 error = JoinTiles(encoder)) {
        const auto failed = std::ranges::count_if(Contexts(encoder), [](const auto& tile) { return tile.result != 0; });
        RateControlAfterFailure(rateControl, static_cast<s32>(failed));
        encoder.counter.Refuse(intra, rateControl.pictureQp == rateControl.maxQp, rateControl.captureRate);
        return error;
    }

    output.l32Bytes = static_cast<s32>(encoder.contexts[0].stream.outputBytes);
    encoder.counter.Deliver(intra);
    std::swap(encoder.reconstruction, encoder.reference);
    AdaptLevelThreshold(encoder.contexts[0], 8 * output.l32Bytes, rateControl.pictureTarget);
    RateControlAfterPicture(rateControl, 8 * output.l32Bytes);
    return 0;
}

}  // namespace

u32 H265EncoderProcess(void* handle, const VidEncInput* input, VidEncOutput* output) {
    if (!handle || !input || !output || !input->pu8Picture || !output->pu8Stream)
        return kErrors["ERR_VID_H265ENC_INPUT_PARAM"];
    H265EncHandle& encoder = *static_cast<H265EncHandle*>(handle);
    output->l32Bytes = 0;
    output->l32PictureType = VID_PICTURE_NONE;
    if (encoder.config.fields) return 0;
    return H265EncoderProcessInternal(encoder, *input, *output);
}

}  // namespace orv::h265enc
