// The macroblocks of a VOP in their order, with the stuffing and the video packets between them.
#include "common/scans/alternate.h"
#include "common/scans/zigzag.h"
#include "mpeg4dec/source/common/coefficients.h"
#include "mpeg4dec/source/common/macroblock_header.h"

namespace orv::mpeg4dec {
namespace {

void MoveTo(const MP4DecHandle& decoder, s32 number, MP4DecMacroblock& mb) {
    mb.number = number;
    mb.column = number % decoder.MbWidth();
    mb.row = number / decoder.MbWidth();
    mb.place = decoder.tCurFrame.At(mb.column, mb.row);
    mb.ptMbInfo = decoder.ptMbInfoOrigin + number;
}

void FinishRow(const MP4DecHandle& decoder, s32 row) {
    decoder.tCurFrame.MP4DecExtendBorders(row);
    if (decoder.l32OutputOn) MP4DecOutputRow(decoder, row);
}

// On to the next macroblock. Once packets are out of order, rows are finished only at the end, lest a few bytes cost
// the work of a whole picture again and again.
[[gnu::always_inline]] inline void Advance(const MP4DecHandle& decoder, MP4DecMacroblock& mb) {
    ++mb.number;
    ++mb.ptMbInfo;
    mb.place.MoveRight();
    if (++mb.column < decoder.MbWidth()) return;
    if (!decoder.vop.turnedBackAt) FinishRow(decoder, mb.row);
    MoveTo(decoder, mb.number, mb);
}

// Takes the macroblock from the reference picture. In a still scene it is mostly there already.
[[gnu::always_inline]] inline void KeepMacroblock(const MP4DecHandle& decoder, const MP4DecMacroblock& mb) {
    MP4DecMbInfo& info = *mb.ptMbInfo;
    if (info.s8MbType == mpeg::MB_NOT_CODED) return;
    info.s8MbType = mpeg::MB_NOT_CODED;
    SetVectors(info, {});
    const Mp4DecMbContext from = decoder.tRefFrame.At(mb.column, mb.row);
    const ptrdiff_t stride = decoder.tRefFrame.l32Stride, chromaStride = decoder.tRefFrame.ChromaStride();
    Mp4DecDspTable.Mp4DecCopyBlock16x16(mb.place.pu8MbY, stride, from.pu8MbY, stride, 0);
    Mp4DecDspTable.Mp4DecCopyBlock8x8(mb.place.pu8MbU, chromaStride, from.pu8MbU, chromaStride, 0);
    Mp4DecDspTable.Mp4DecCopyBlock8x8(mb.place.pu8MbV, chromaStride, from.pu8MbV, chromaStride, 0);
}

// A 0 and ones up to the end of the byte, then a marker: zeros and a 1.
[[gnu::always_inline]] inline bool AtResyncMarker(BitReader& reader, u32 markerBits) {
    constexpr u32 kZeroAtEveryOffset = 0x80FF8000;
    if (reader.Peek(32) & kZeroAtEveryOffset) [[likely]]
        return false;
    const u32 stuffingBits = 8 - static_cast<u32>(reader.Position() & 7);
    const u32 stuffing = (1u << (stuffingBits - 1)) - 1;
    return reader.Held(stuffingBits + markerBits) == (stuffing << markerBits | 1);
}

// Goes to the macroblock that the packet names. Those of lost packets stay as they were in the last picture.
[[gnu::noinline]] u32 StartPacket(MP4DecHandle& decoder, u32 markerBits, u32& fcode, MP4DecMacroblock& mb) {
    if (const u32 error = MP4DecParseVideoPacketHeader(decoder, markerBits, fcode)) return error;
    MP4DecVop& vop = decoder.vop;
    if (vop.packetStart < mb.number) vop.turnedBackAt = std::max(vop.turnedBackAt, mb.number);
    for (MoveTo(decoder, std::max(mb.number, vop.turnedBackAt), mb); mb.number < vop.packetStart; Advance(decoder, mb))
        KeepMacroblock(decoder, mb);
    MoveTo(decoder, vop.packetStart, mb);
    return 0;
}

bool DecodeIVopMacroblock(MP4DecHandle& decoder, u32, MP4DecMacroblock& mb) {
    return MP4DecParseIntraMbHeader(decoder, mb) && MP4DecDecodeIntraBlocks(decoder, mb);
}

bool DecodePVopMacroblock(MP4DecHandle& decoder, u32 fcode, MP4DecMacroblock& mb) {
    if (decoder.tBitReader.Flag()) {  // not_coded
        KeepMacroblock(decoder, mb);
        return true;
    }
    if (!MP4DecParseInterMbHeader(decoder, fcode, mb)) return false;
    if (mpeg::IsIntra(mb.ptMbInfo->s8MbType)) return MP4DecDecodeIntraBlocks(decoder, mb);
    if (mb.u32Cbp) {
        // The matrices are applied later, to whole blocks.
        const mpeg::LevelScale scale =
            decoder.vol.s16QuantType ? mpeg::kPlainLevels : mpeg::H263Scale(mb.ptMbInfo->u8Quant);
        const u8* scan = decoder.vop.l32AltVertScan ? kAlternateVertical8x8 : kZigzag8x8;
        if (!MP4DecReadInterCoeffs(decoder.tBitReader, decoder.as16Coef[0], scan, mb.u32Cbp, scale)) return false;
    }
    MP4DecMotionCompensate(decoder, mb);
    return true;
}

// The zeros behind the data are no macroblock, so the loop need not look for its end.
template <auto kDecodeMacroblock>
u32 DecodeMacroblocks(MP4DecHandle& decoder, mpeg::VlcCode stuffing) {
    BitReader& reader = decoder.tBitReader;
    const u32 markerBits = 16 + decoder.vop.l32FcodeForward;
    const s32 count = decoder.MbCount();
    MP4DecMacroblock mb = {};
    for (MoveTo(decoder, 0, mb); mb.number < count;) {
        u32 fcode = decoder.vop.l32FcodeForward;  // a packet's own holds for its first macroblock only
        if (AtResyncMarker(reader, markerBits))
            if (const u32 error = StartPacket(decoder, markerBits, fcode, mb)) return error;
        if (mpeg::SkipCode(reader, stuffing)) continue;
        if (!kDecodeMacroblock(decoder, fcode, mb))
            return mpeg::RanDry(reader) ? kErrors["ERR_VID_MPEG4DEC_BITSTREAM"] : kErrors["ERR_VID_MPEG4DEC_COEFF"];
        Advance(decoder, mb);
    }
    if (decoder.vop.turnedBackAt)
        for (s32 row = 0; row < decoder.tCurFrame.l32MbHeight; ++row)
            FinishRow(decoder, row);
    return reader.Overrun() ? kErrors["ERR_VID_MPEG4DEC_BITSTREAM"] : 0;
}

}  // namespace

u32 MP4DecDecodeIVop(MP4DecHandle& decoder) {
    return DecodeMacroblocks<DecodeIVopMacroblock>(decoder, mpeg::kMcbpcStuffing);
}

[[gnu::flatten]] u32 MP4DecDecodePVop(MP4DecHandle& decoder) {
    return DecodeMacroblocks<DecodePVopMacroblock>(decoder, mpeg::kInterStuffing);
}

}  // namespace orv::mpeg4dec
