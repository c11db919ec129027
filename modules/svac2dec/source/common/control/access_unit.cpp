// The two walks of the calling thread over the units of an input.
#include "svac2dec/include/decoder.h"
#include "svac2dec/include/errors.h"

namespace orv::svac2dec {
namespace {

// Walks the units of an input twice: once to take over sequence headers, once to read picture
// headers and side data and to note where the data behind the picture header starts. The sequence
// walk has to come first, as picture headers are refused until bSpsValid is set. A sequence header
// is parsed into a local copy and stored only once it passes, but the old one counts as invalid
// from the start, so a failure blocks the pictures that follow.
u32 ReadSequenceHeader(SVAC2DecMTDecoder& decoder, SVAC2DecBitstream bits) {
    decoder.bSpsValid = false;
    SVAC2DecSPS sps = {};
    if (const u32 error = SVAC2DecodeSPS(bits, sps)) return error;
    if (const u32 error = SVAC2DecCheckSize(decoder, sps.l32Width, sps.l32Height)) return error;
    if (!sps.SameGrid(decoder.tSps)) SVAC2DecStartAnew(decoder);
    decoder.tSps = sps;
    decoder.bSpsValid = true;
    decoder.u32HeldError = 0;
    return 0;
}

u32 ReadPictureHeader(SVAC2DecMTDecoder& decoder, SVAC2DecBitstream bits, SVAC2DecAccessUnit& unit) {
    if (!decoder.bSpsValid) return kErrors["ERR_VID_SVAC2DEC_SLICE_SPS_INVALID"];
    SVAC2DecHeaderState next = decoder.tHeaders;
    const u32 error = SVAC2DecodePPS(bits, decoder.tSps, next);
    // While an error is held, inter pictures are passed over without a report, even if their
    // header failed to parse; an intra picture ends this state.
    if (decoder.u32HeldError && next.tPps.u8Inter) return 0;
    if (error) return error;
    decoder.u32HeldError = 0;
    ++decoder.tDpb.s64DecodeCount;
    // Must be worked out before tHeaders is overwritten, as it asks about the previous picture of
    // this unit.
    const bool losesVectors = unit.bHasHeader && decoder.tHeaders.tPps.u8Inter;
    decoder.tHeaders = next;
    if (losesVectors && next.tPps.u8Inter && decoder.tSps.UsesPreviousVectors())
        unit.u32Fault = kErrors["ERR_VID_SVAC2DEC_DROP_FRAME"];
    else if (unit.bHasHeader)
        unit.u32Fault = 0;  // it was that of the picture before
    unit.bHasHeader = true;
    // Slices count for the latest picture header only.
    unit.bHasSlice = false;
    return 0;
}

}  // namespace

u32 SVAC2DecCheckSize(const SVAC2DecMTDecoder& decoder, s32 width, s32 height) {
    if (width > decoder.l32HostWidth) return kErrors["ERR_VID_SVAC2DEC_SPS_WIDTH_EXCEED_DEC_MAXWIDTH"];
    return height > decoder.l32HostHeight ? kErrors["ERR_VID_SVAC2DEC_SPS_HEIGHT_EXCEED_DEC_MAXHEIGHT"] : 0;
}

u32 SVAC2DecDetectAccessUnitSPS(SVAC2DecMTDecoder& decoder, SVAC2DecNaluChain units) {
    VidNalWalk walk = units.Walk();
    for (VidNalRecord record; walk.Next(record);)
        if (HeaderOf(record).Type() == kUnitSequenceHeader)
            if (const u32 error = ReadSequenceHeader(decoder, SVAC2DecBitstreamInit(record))) return error;
    return 0;
}

u32 SVAC2DecDetectAccessUnitPPS(SVAC2DecMTDecoder& decoder, SVAC2DecNaluChain units, SVAC2DecAccessUnit& unit) {
    unit = {};
    decoder.tExtensions = {};
    VidNalWalk walk = units.Walk();
    for (VidNalRecord record; walk.Next(record);) {
        SVAC2DecBitstream bits = SVAC2DecBitstreamInit(record);
        const SVAC2DecNaluHeader header = HeaderOf(record);
        unit.bHasSlice |= header.IsSlice();
        if (header.Type() == kUnitSurveillance) {
            SVAC2DecReadSurveillance(decoder.tExtensions, bits);
        } else if (header.Type() == kUnitSecurity || header.Type() == kUnitSecurityAlso) {
            SVAC2DecReadSecRbsp(decoder.tSecurity, bits);
        } else if (header.Type() == kUnitPictureHeader) {
            if (const u32 error = ReadPictureHeader(decoder, bits, unit)) return error;
            const s32 offset = static_cast<s32>(walk.Offset());
            // A later picture header replaces this, and a passed-over one sets it too; bHasHeader
            // tells whether a header was accepted.
            unit.tBehindHeader = {units.pu8Records + offset, units.l32Bytes - offset};
        } else if (header.Type() == kUnitEndOfStream && !unit.bHasSlice) {
            unit.u32Fault = kErrors["ERR_VID_SVAC2DEC_NALU_TYPE"];
        }
    }
    return 0;
}

}  // namespace orv::svac2dec
