// The road of a picture: its kind, its fields, their bands, and what is delivered.
//
// Nothing that the next picture refers to changes before a picture is whole, digest included: a decoder never sees one
// that failed, so the encoder must not remember it either.
#include <algorithm>
#include <cstring>

#include "h264enc/include/encoder.h"
#include "h264enc/include/errors.h"
#include "h264enc/include/headers.h"

namespace orv::h264enc {
namespace {

// The host's buffer, filled by all bands of a frame or of both fields.
struct PictureOutput {
    u8* data;
    s32 bytes;
    s32 units;  // in the packet table
    s32 slices;
};

// Dynamic key pictures are for a stream that has stayed well below its bitrate.
bool GrantsDynamicKey(const H264EncHandle& encoder) {
    if (!encoder.dynamicKeys.requested || encoder.counter.delivered == 0) return false;
    const RateControl& rc = encoder.rateControl;
    const s64 bitrateSoFar = encoder.dynamicKeys.bytesCoded * 8 * rc.frameRate / encoder.counter.delivered;
    return bitrateSoFar < s64{rc.upperBitrate} * 4 / 5;
}

// Asks for a key picture when two calm pictures in a row follow a mean motion of a whole sample.
void WatchMotion(H264EncHandle& encoder, s64 macroblocks) {
    MotionStatistics sum = {};
    for (s32 band = 0; band < encoder.layout.bands; ++band) {
        sum.horizontal += encoder.instances[band]->motion.horizontal;
        sum.vertical += encoder.instances[band]->motion.vertical;
    }
    DynamicKeyFrames& dynamic = encoder.dynamicKeys;
    const s64 motion = std::max(sum.horizontal, sum.vertical);
    if (motion / macroblocks >= 4) dynamic.motionSeen = true;
    if (!dynamic.motionSeen) return;
    const bool calm = motion == 0 || macroblocks / motion > 100;
    if (dynamic.calmOnce) {
        dynamic.requested = calm;
        dynamic.motionSeen = dynamic.calmOnce = false;
    } else {
        dynamic.calmOnce = calm;
    }
}

PictureSetup FrameSetup(const H264EncHandle& encoder, const u8* samples, bool key) {
    const Layout& layout = encoder.layout;
    const ptrdiff_t lumaBytes = ptrdiff_t{layout.width} * layout.height;
    const ptrdiff_t chromaBytes = ptrdiff_t{layout.width / 2} * (layout.height / 2);
    PictureSetup setup = {};
    setup.tools = key ? encoder.wantedTools : encoder.tools;
    setup.mbWidth = layout.mbWidth;
    setup.mbHeight = layout.mbHeight;
    setup.source = {.y = samples,
                    .u = samples + lumaBytes,
                    .v = samples + lumaBytes + chromaBytes,
                    .lumaStride = layout.width,
                    .chromaStride = layout.width / 2,
                    .width = layout.width,
                    .height = layout.height};
    setup.recon = encoder.recon;
    setup.reference = encoder.reference;
    setup.lumaStride = layout.LumaStride();
    setup.chromaStride = layout.LumaStride() / 2;
    setup.mbInfo = encoder.mbInfo;
    setup.key = key;
    setup.structure = encoder.structure;
    setup.frameCounter = static_cast<u32>(encoder.counter.SinceKey(key));
    setup.orderCounter = 2 * setup.frameCounter;
    setup.idrPicId = static_cast<u32>(encoder.counter.delivered % 2);
    setup.fineFlatRuns = encoder.rateControl.captureRate > 30;
    setup.intraRegions = encoder.regions;
    if (const auto [count, position] = encoder.refresh; count > 0)
        setup.intraRegions.runs[setup.intraRegions.count++] = {position, position + count - 1};
    setup.mbsPerSlice = encoder.mbsPerSlice;
    setup.sliceBytes = encoder.sliceBytes;
    setup.sliceLimit = layout.sliceLimit;
    return setup;
}

// Every other line of a frame. The bottom field of a key picture is predicted from the top one.
PictureSetup FieldSetup(const PictureSetup& frame, bool bottom) {
    PictureSetup field = frame;
    field.field = true;
    field.mbHeight /= 2;
    field.lumaStride *= 2;
    field.chromaStride *= 2;
    field.source.height /= 2;
    field.source.lumaStride *= 2;
    field.source.chromaStride *= 2;
    if (!bottom) return field;

    const auto lineDown = [&](const H264EncPicture& picture) {
        return H264EncPicture{picture.y + frame.lumaStride, picture.u + frame.chromaStride,
                              picture.v + frame.chromaStride};
    };
    field.bottomField = true;
    field.key = false;
    field.refersToFirstField = frame.key;
    ++field.orderCounter;
    field.source.y += frame.source.lumaStride;
    field.source.u += frame.source.chromaStride;
    field.source.v += frame.source.chromaStride;
    field.recon = lineDown(frame.recon);
    field.reference = frame.key ? frame.recon : lineDown(frame.reference);
    return field;
}

u32 WriteParameterSets(H264EncInstance& inst) {
    if (const u32 error = SeqHeaderWrite_c(inst.writer, inst.picture)) return error;
    if (const u32 error = PicHeaderWrite_c(inst.writer, inst.picture.tools)) return error;
    return inst.picture.structure ? UserDataWrite_c(inst.writer, inst.picture.structure) : 0;
}

u32 H264EncoderProcessKern(H264EncInstance& inst, bool firstBand) {
    const PictureSetup& picture = inst.picture;
    if (picture.key && firstBand)
        if (const u32 error = WriteParameterSets(inst)) return error;
    if (inst.firstRow == inst.endRow) return 0;
    if (picture.key) return EncodeISlice(inst);
    if (picture.tools.Has(kToolPartitions)) return EncodePSlice_8x8(inst);
    return picture.tools.Has(kToolFullSearch) ? EncodePSlice(inst) : EncodePSlice_16x16(inst);
}

// What each thread does for a picture.
void H264EncoderProcessProc(const H264EncHandle& encoder, s32 band) {
    H264EncInstance& inst = *encoder.instances[band];
    inst.result = H264EncoderProcessKern(inst, band == 0);
    if (inst.result == 0 && inst.picture.bandsFinish)
        FinishBand(inst, band + 1 < encoder.layout.bands ? encoder.instances[band + 1] : nullptr);
}

void PrepareBands(H264EncHandle& encoder, const PictureSetup& picture, const PictureOutput& output) {
    const s32 bands = encoder.layout.bands, rows = picture.mbHeight / bands;
    for (s32 band = 0; band < bands; ++band) {
        H264EncInstance& inst = *encoder.instances[band];
        inst.picture = picture;
        inst.firstRow = band * rows;
        inst.endRow = band == bands - 1 ? picture.mbHeight : inst.firstRow + rows;
        inst.slices = 0;
        inst.motion = {};
        inst.seamHalfReady = false;
        BitStreamInit_c(inst.writer, band ? inst.ownOutput : output.data + output.bytes,
                        encoder.layout.outputLimit - output.bytes);
    }
}

u32 EnterPacket(PictureOutput& output, s32 bytes) {
    if (output.units == kPacketTableEntries) return kErrors["ERR_VID_H264ENC_MAX_SLICE_NUM"];
    u8* const entry = output.data + 4 * output.units++;
    for (s32 i = 0; i < 4; ++i)
        entry[i] = static_cast<u8>(bytes >> (8 * i));
    return 0;
}

// The first band has written in place.
u32 JoinBands(const H264EncHandle& encoder, PictureOutput& output) {
    for (s32 band = 0; band < encoder.layout.bands; ++band) {
        const H264EncInstance& inst = *encoder.instances[band];
        if (band > 0) {
            if (inst.writer.bytes >= encoder.layout.outputLimit - output.bytes)
                return kErrors["ERR_VID_H264ENC_MAX_FRAME_LEN"];
            std::memcpy(output.data + output.bytes, inst.ownOutput, static_cast<size_t>(inst.writer.bytes));
        }
        output.bytes += inst.writer.bytes;
        output.slices += inst.slices;
        if (output.slices > encoder.layout.sliceLimit) return kErrors["ERR_VID_H264ENC_MAX_SLICE_NUM"];
        for (s32 unit = 0; unit < inst.writer.units; ++unit)
            if (const u32 error = EnterPacket(output, inst.writer.unitBytes[unit])) return error;
    }
    return 0;
}

u32 CodeBands(H264EncHandle& encoder, const PictureSetup& picture, PictureOutput& output) {
    PrepareBands(encoder, picture, output);
    encoder.workers.Run([&](s32 band) { H264EncoderProcessProc(encoder, band); });
    u32 error = 0;
    s32 failedBands = 0;
    for (s32 band = 0; band < encoder.layout.bands; ++band) {
        const u32 result = encoder.instances[band]->result;
        if (!error) error = result;
        failedBands += result != 0;
    }
    if (!error) error = JoinBands(encoder, output);
    if (error) {
        RateControlAfterFailure(encoder.rateControl, failedBands);
        return error;
    }
    if (!picture.bandsFinish) {
        if (picture.tools.Has(kToolDeblocking)) DeblockFrame(picture);
        PictureExtendBorder1(picture, 0, 16 * picture.mbHeight);
    }
    return 0;
}

// A frame or a field. Returns 0, an error code, or VID_NO_PICTURE when rate control drops it.
u32 H264EncoderProcessInternal(H264EncHandle& encoder, PictureSetup picture, PictureOutput& output) {
    RateControl& rc = encoder.rateControl;
    const s32 macroblocks = picture.mbWidth * picture.mbHeight;
    const RateControlPicture planned = {.key = picture.key,
                                        .secondField = picture.bottomField,
                                        .picturesCoded = encoder.counter.delivered,
                                        .rows = picture.mbHeight,
                                        .blocks = macroblocks};
    if (RateControlBeforePicture(rc, planned)) return VID_NO_PICTURE;
    picture.qp = rc.pictureQp;
    picture.rowSteps = !picture.key || rc.fixedKeyQp < 0;
    picture.bandsFinish = BandsCanFinishThemselves(picture, encoder.layout.bands, encoder.layout.workBytes);

    const s32 before = output.bytes;
    if (encoder.packets && before == 0) {
        if (encoder.layout.outputLimit < kPacketTableBytes) return kErrors["ERR_VID_H264ENC_BS_BUFFER_OVERFLOW"];
        std::memset(output.data, 0, kPacketTableBytes);
        output.bytes = kPacketTableBytes;
    }
    if (const u32 error = CodeBands(encoder, picture, output)) return error;
    if (encoder.dynamicKeys.on && !picture.key) WatchMotion(encoder, macroblocks);
    RateControlAfterPicture(rc, 8 * std::min(output.bytes - before, INT32_MAX / 8));
    return 0;
}

u32 AppendDigest(H264EncHandle& encoder, PictureOutput& output) {
    u32 error = 0;
    if (kDigestUnitBytes > encoder.layout.outputLimit - output.bytes)
        error = kErrors["ERR_VID_H264ENC_MAX_FRAME_LEN"];
    else if (encoder.packets)
        error = EnterPacket(output, kDigestUnitBytes);
    if (error) {
        RateControlAfterFailure(encoder.rateControl, 0);
        return error;
    }
    encoder.noise = encoder.noise * 1664525 + 1013904223;  // a linear congruential generator
    Md5CheckDataWrite(Md5::Of(output.data, static_cast<size_t>(output.bytes)), encoder.noise, encoder.packets,
                      output.data + output.bytes);
    output.bytes += kDigestUnitBytes;
    return 0;
}

u32 CodePicture(H264EncHandle& encoder, const PictureSetup& frame, PictureOutput& output) {
    if (encoder.layout.fields) {
        for (const bool bottom : {false, true})
            if (const u32 result = H264EncoderProcessInternal(encoder, FieldSetup(frame, bottom), output))
                return result;
    } else if (const u32 result = H264EncoderProcessInternal(encoder, frame, output)) {
        return result;
    }
    return encoder.digest ? AppendDigest(encoder, output) : 0;
}

// Makes a delivered picture the one that the next refers to.
void Commit(H264EncHandle& encoder, const PictureSetup& frame, s32 bytes) {
    std::swap(encoder.recon, encoder.reference);
    encoder.tools = frame.tools;
    encoder.counter.Deliver(frame.key);
    encoder.dynamicKeys.bytesCoded += bytes;
    if (frame.key) return;
    encoder.regions.count = 0;
    CyclicRefresh& refresh = encoder.refresh;  // both fields refresh the same run
    refresh.position += refresh.count;
    if (refresh.position >= encoder.layout.Macroblocks() / (encoder.layout.fields ? 2 : 1)) refresh.position = 0;
}

}  // namespace

u32 H264EncoderProcess(void* handle, const VidEncInput* input, VidEncOutput* output) {
    if (!handle || !input || !output || !input->pu8Picture || !output->pu8Stream)
        return kErrors["ERR_VID_H264ENC_INPUT_PARAM"];
    H264EncHandle& encoder = *static_cast<H264EncHandle*>(handle);
    output->l32Bytes = 0;
    output->l32PictureType = VID_PICTURE_NONE;
    const bool key = encoder.counter.ChooseKey(input->l32ForceKey || GrantsDynamicKey(encoder));
    encoder.dynamicKeys.requested = false;
    const PictureSetup frame = FrameSetup(encoder, input->pu8Picture, key);
    PictureOutput stream = {output->pu8Stream, 0, 0, 0};
    if (const u32 result = CodePicture(encoder, frame, stream)) {
        if (result == VID_NO_PICTURE) return 0;
        const RateControl& rc = encoder.rateControl;
        encoder.counter.Refuse(key, rc.pictureQp == rc.maxQp, rc.captureRate);
        return result;
    }
    Commit(encoder, frame, stream.bytes);
    output->l32Bytes = stream.bytes;
    output->l32PictureType = frame.key ? VID_PICTURE_I : VID_PICTURE_P;
    return 0;
}

}  // namespace orv::h264enc
