// The calling thread's share of a picture: parameter sets, the first header, its frame and its references.
#include <optional>

#include "h265dec/include/decoder.h"
#include "h265dec/include/errors.h"
#include "runtime/include/codec_module.h"
#include "runtime/include/dec_workers.h"

namespace orv::h265dec {
namespace {

struct AccessUnit {
    std::optional<H265DecNalUnit> firstSlice;
    bool endsSequence;  // nothing from here on can overtake an older picture
};

u32 DecodeParameterSet(const H265DecNalUnit& unit, H265DecParamSets& sets) {
    H265DecBitstream reader = H265DecBitstreamInit(unit);
    return (unit.type == kNalVps ? DecodeVPS : unit.type == kNalSps ? DecodeSPS : DecodePPS)(reader, sets);
}

// Takes in the parameter sets before the first slice: also those behind a refused one, which may depend on it.
u32 H265DecH265DetectAccessUnit(H265DecParamSets& sets, const H265DecContext& context, AccessUnit& access) {
    u32 refused = 0;
    VidNalWalk walk(context.pu8Records, context.l32RecordBytes);
    for (VidNalRecord record; !access.firstSlice && walk.Next(record);) {
        const H265DecNalUnit unit(record);
        if (unit.IsRefusedSlice()) return refused ? refused : kErrors["ERR_VID_H265DEC_NALU_TYPE"];
        if (unit.IsSlice()) access.firstSlice = unit;
        if (unit.type < kNalVps || unit.type > kNalPps) continue;
        const u32 error = DecodeParameterSet(unit, sets);
        if (refused == 0) refused = error;
        access.endsSequence |= error != 0;
    }
    access.endsSequence |= access.firstSlice && access.firstSlice->IsRandomAccess();
    return refused;
}

H265DecContext& IdleContext(const H265DecMTDecoder& decoder) {
    return decoder.tConfig.l32Contexts > 1 ? decoder.tRing.Next() : *decoder.aptContext[0];
}

u32 TakeIn(H265DecMTDecoder& decoder, const VidDecInput& input, H265DecContext& context, AccessUnit& access) {
    if (!VidIsByteStream(input.pu8Stream, input.l32Length)) return kErrors["ERR_VID_H265DEC_UNPACK_NALU_HEADER"];
    context.l32RecordBytes = VidUnpackInput(input.pu8Stream, input.l32Length, context.pu8Records);
    return H265DecH265DetectAccessUnit(decoder.tSets, context, access);
}

// Gives the context copies of the sets that the slice names.
u32 ActivateSets(const H265DecMTDecoder& decoder, const H265DecNalUnit& slice, H265DecContext& context) {
    u32 ppsId;
    if (const u32 error = H265DecPeekPpsId(slice, ppsId)) return error;
    if (ppsId >= std::size(decoder.tSets.atPps)) return kErrors["ERR_VID_H265DEC_SLICE_PPS_ID_EXCEED_63"];
    context.tPps = decoder.tSets.atPps[ppsId];
    context.tSps = decoder.tSets.atSps[context.tPps.spsId];
    const H265DecPPS& pps = context.tPps;
    const H265DecSPS& sps = context.tSps;
    if (!pps.valid) return kErrors["ERR_VID_H265DEC_SLICE_PPS_INVALID"];
    if (!sps.valid) return kErrors["ERR_VID_H265DEC_SLICE_SPS_INVALID"];
    if (!decoder.tSets.atVps[sps.vpsId].valid) return kErrors["ERR_VID_H265DEC_SLICE_VPS_INVALID"];
    if (sps.geometry.picWidth > AlignUp(decoder.tConfig.l32MaxWidth, kMaxCtbSize))
        return kErrors["ERR_VID_H265DEC_SPS_WIDTH_EXCEED_DEC_MAXWIDTH"];
    if (sps.geometry.picHeight > AlignUp(decoder.tConfig.l32MaxHeight, kMaxCtbSize))
        return kErrors["ERR_VID_H265DEC_SPS_HEIGHT_EXCEED_DEC_MAXHEIGHT"];
    if (const u32 error = H265DecCheckWindow(decoder, sps.window)) return error;
    return H265DecPpsFitsSps(pps, sps) ? 0 : kErrors["ERR_VID_H265DEC_INPUT_PARAM"];
}

void H265DecInitDPBRecPic(H265DecDpbFrame& frame, const H265DecContext& context, const VidDecInput& input) {
    constexpr s32 kPictureTypes[] = {VID_PICTURE_B, VID_PICTURE_P, VID_PICTURE_I};
    frame.eMark = H265DecMark::kShortTerm;
    frame.tWindow = context.tSps.window;
    frame.l32PictureType = kPictureTypes[context.tHeader.sliceType];
    frame.u32UserValue = input.u32UserValue;
    frame.wanted = !(VidDecFlags(input) & VID_DECFLAG_NO_OUTPUT);
}

// Places the picture in its sequence, and holds its references and a frame for it. Every CRA picture starts a sequence,
// as if the stream had been joined there: without leading pictures nothing behind it refers to what was before it.
u32 TakeFrames(H265DecMTDecoder& decoder, const H265DecNalUnit& slice, const VidDecInput& input,
               H265DecContext& context) {
    const H265DecSPS& sps = context.tSps;
    const H265DecSliceHeader& header = context.tHeader;
    H265DecDpb& dpb = decoder.tDpb;
    if (context.startsSequence || sps.geometry != dpb.tGeometry) {
        H265DecBeginSequence(dpb, sps.geometry);
        dpb.prevPoc = header.slicePocLsb;
    }
    const s64 poc = H265DecDecodePOC(dpb, slice, header, sps);
    context.tReferences = H265DecMarkPicRefable(dpb, poc, header, sps);
    if (H265DecGetRecDpbFrame(dpb, decoder.ptManager, poc, context.ptPicture) != 0) {
        H265DecDrain(decoder);  // frees what the pictures in flight hold
        if (const u32 error = H265DecGetRecDpbFrame(dpb, decoder.ptManager, poc, context.ptPicture)) return error;
    }
    H265DecInitDPBRecPic(*context.ptPicture, context, input);
    return 0;
}

u32 PreparePicture(H265DecMTDecoder& decoder, const H265DecNalUnit& slice, const VidDecInput& input,
                   H265DecContext& context) {
    H265DecSliceHeader& header = context.tHeader;
    if (decoder.tOrder.Latched() && !context.startsSequence) {
        H265DecDrain(decoder);  // an IDR or CRA picture may be on its way
        if (decoder.tOrder.Latched()) return kErrors["ERR_VID_H265DEC_ERROR_FRAME"];
    }
    const u8* data;
    if (const u32 error = H265DecDecodeSliceHeader(slice, context.tSps, context.tPps, header, data)) return error;
    if (header.dependentSliceSegment) {
        // The header that it depends on is lost. A key picture must still begin its sequence, at whatever order count.
        if (!context.startsSequence) return kErrors["ERR_VID_H265DEC_DROP_SLICE"];
        header = {};
        header.sliceType = kSliceI;
    }
    if (const u32 error = InitDecParam(context, decoder.ptManager)) return error;
    return TakeFrames(decoder, slice, input, context);
}

// Its references were collected before it.
bool IsSound(const H265DecContext& context) {
    return context.u32Result == 0 &&
           std::ranges::none_of(context.tReferences.atEntry, [](const H265DecReference& reference) {
               return reference.listed && (reference.substitute || !reference.ptFrame->sound);
           });
}

void H265DecExitDecAccessUnit(H265DecMTDecoder& decoder, H265DecContext& context) {
    if (context.ptPicture) context.ptPicture->sound = IsSound(context);
    H265DecReleaseReferences(context.tReferences);
    decoder.tOrder.Judge(
        {context.ptPicture, context.u32Result, context.startsSequence, context.tSps.maxNumReorderPics});
}

void StartPicture(H265DecMTDecoder& decoder, const H265DecNalUnit& slice, const VidDecInput& input,
                  H265DecContext& context) {
    context.idr = slice.IsIdr();
    context.startsSequence = slice.IsRandomAccess();
    context.ptPicture = nullptr;
    context.u32Result = PreparePicture(decoder, slice, input, context);
    const H265DecGeometry& geometry = context.tSps.geometry;
    if (context.u32Result == 0 && decoder.tConfig.l32Contexts > 1 &&
        DecUsesWorkers(s64{geometry.picWidth} * geometry.picHeight)) {
        if (decoder.tRing.Full()) H265DecExitDecAccessUnit(decoder, *decoder.tRing.Collect());
        return decoder.tRing.Start();
    }
    H265DecDrain(decoder);
    if (context.u32Result == 0) H265DecoderProcessContext(context);
    H265DecExitDecAccessUnit(decoder, context);
}

}  // namespace

u32 H265DecCheckInput(const H265DecMTDecoder& decoder, const VidDecInput& input) {
    if (!input.pu8Stream) return kErrors["ERR_VID_H265DEC_PROCESS_PTDECINPUT_BS"];
    if (input.l32Length == 0) return kErrors["ERR_VID_H265DEC_PROCESS_BS_LEN_ZERO"];
    if (input.l32Length < 0 || input.l32Length > decoder.tConfig.l32BufferBytes)
        return kErrors["ERR_VID_H265DEC_INPUTBS_LEN_OUT_RANGE"];
    return 0;
}

u32 H265DecCheckWindow(const H265DecMTDecoder& decoder, const H265DecWindow& window) {
    if (window.width > decoder.l32HostWidth) return kErrors["ERR_VID_H265DEC_SPS_WIDTH_EXCEED_DEC_MAXWIDTH"];
    return window.height > decoder.l32HostHeight ? kErrors["ERR_VID_H265DEC_SPS_HEIGHT_EXCEED_DEC_MAXHEIGHT"] : 0;
}

void H265DecCollectFinished(H265DecMTDecoder& decoder) {
    decoder.tRing.CollectFinished([&](H265DecContext& context) { H265DecExitDecAccessUnit(decoder, context); });
}

void H265DecDrain(H265DecMTDecoder& decoder) {
    decoder.tRing.Drain([&](H265DecContext& context) { H265DecExitDecAccessUnit(decoder, context); });
}

u32 H265DecoderPreDecBs(H265DecMTDecoder& decoder, const VidDecInput& input, H265DecWindow& window) {
    if (const u32 error = H265DecCheckInput(decoder, input)) return error;
    H265DecContext& context = IdleContext(decoder);
    AccessUnit access = {};
    if (const u32 error = TakeIn(decoder, input, context, access)) return error;
    if (!access.firstSlice) return VID_NO_PICTURE;
    if (const u32 error = ActivateSets(decoder, *access.firstSlice, context)) return error;
    window = context.tSps.window;
    return 0;
}

bool H265DecHandOver(H265DecMTDecoder& decoder, const VidDecInput& input) {
    H265DecContext& context = IdleContext(decoder);
    AccessUnit access = {};
    u32 error = TakeIn(decoder, input, context, access);
    if (error == 0 && !access.firstSlice) return false;
    if (error == 0) error = ActivateSets(decoder, *access.firstSlice, context);
    if (error == 0) {
        StartPicture(decoder, *access.firstSlice, input, context);
    } else {
        H265DecDrain(decoder);
        if (access.endsSequence) decoder.tOrder.Finish();
        decoder.tOrder.AddError(error);
    }
    return true;
}

}  // namespace orv::h265dec
