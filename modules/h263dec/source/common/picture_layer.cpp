// The macroblocks of a picture in their order, with the headers of their groups (GOBs) between them.
#include <algorithm>
#include <cstring>

#include "h263dec/include/blocks.h"
#include "h263dec/source/common/macroblock_header.h"

namespace orv::h263dec {
namespace {

constexpr u32 kPictureEnded = 1;  // no error: the start of the next picture or the end of the sequence follows

// With the reader in front of 16 zeros. Its number does not move the decoding: that goes on with the next macroblock.
[[gnu::noinline]] u32 H263DecDecodeGOBHeader(H263DecHandle& decoder, bool endPermitted) {
    constexpr u32 kPictureStart = 0, kEndOfSequence = 31;
    constexpr u32 kOutOfRange = kErrors["ERR_VID_H263DEC_GOB_HEADER_GOB_NUM_OUT_RANGE"];
    BitReader& reader = decoder.reader;
    if (!SeekStartCode(reader)) return kErrors["ERR_VID_H263DEC_GOB_HEADER_START_CODE_UNFOUND"];
    const u32 number = reader.Peek(kStartCodeBits + 5) & 31;
    if (number == kPictureStart || number == kEndOfSequence) return endPermitted ? kPictureEnded : kOutOfRange;
    if (static_cast<s32>(number) > decoder.current.l32MbHeight) return kOutOfRange;
    reader.Bits(kStartCodeBits + 5 + 2);  // with GFID
    decoder.quant = std::max(1, static_cast<s32>(reader.Bits(5)));
    return 0;
}

// A reference of another size is of no use; prediction then starts from zeros, as at the start of a stream.
void FitReference(H263DecHandle& decoder) {
    const PictureSize size = decoder.header.size;
    if (decoder.referenceSize == size) return;
    decoder.referenceSize = size;
    decoder.reference.LayOut(size.width, size.height);
    std::memset(decoder.reference.pu8Base, 0, static_cast<size_t>(H263DecFrame::Bytes(size.width, size.height)));
}

// Takes the macroblock from the reference picture. In a still scene it is mostly there already.
void KeepMacroblock(H263DecHandle& decoder, const Macroblock& mb) {
    if (mb.info->type == mpeg::MB_NOT_CODED) return;
    *mb.info = {{}, mpeg::MB_NOT_CODED};
    H263DecReconInterMB(decoder, mb, 0);
}

u32 DecodeIntraBlocks(H263DecHandle& decoder, const Macroblock& mb, u32 cbp) {
    if (const u32 error = H263DecDecodeIntraBlocks(decoder, cbp)) return error;
    H263DecReconIntraMB(decoder, mb);
    return 0;
}

u32 DecodeIFrameMacroblock(H263DecHandle& decoder, const Macroblock& mb) {
    u32 cbp;
    if (const u32 error = H263DecDecodeIntraMBHeader(decoder, mb, cbp)) return error;
    return DecodeIntraBlocks(decoder, mb, cbp);
}

u32 DecodePFrameMacroblock(H263DecHandle& decoder, const Macroblock& mb) {
    if (decoder.reader.Flag()) {  // COD
        KeepMacroblock(decoder, mb);
        return 0;
    }
    u32 cbp;
    if (const u32 error = H263DecDecodeInterMBHeader(decoder, mb, cbp)) return error;
    if (mpeg::IsIntra(mb.info->type)) return DecodeIntraBlocks(decoder, mb, cbp);
    if (cbp)
        if (const u32 error = H263DecDecodeInterBlocks(decoder, cbp)) return error;
    H263DecReconInterMB(decoder, mb, cbp);
    return 0;
}

// The zeros behind the data are neither a macroblock nor a start code, so the loop need not look for its end.
template <auto kDecodeMacroblock>
u32 DecodeRow(H263DecHandle& decoder, s32 row, mpeg::VlcCode stuffing) {
    const H263DecFrame& frame = decoder.current;
    Macroblock mb = {0, row, frame.At(0, row), decoder.mbInfo + row * frame.l32MbWidth, row == 0};
    for (; mb.column < frame.l32MbWidth; ++mb.column, ++mb.info, mb.place.MoveRight()) {
        mpeg::SkipRepeatedCode(decoder.reader, stuffing);
        if (decoder.reader.Peek(16) == 0) [[unlikely]] {
            const bool last = row == frame.l32MbHeight - 1 && mb.column == frame.l32MbWidth - 1;
            const u32 answer = H263DecDecodeGOBHeader(decoder, last);
            if (answer == kPictureEnded) {
                FitReference(decoder);
                KeepMacroblock(decoder, mb);
                return 0;
            }
            if (answer) return answer;
            mb.firstRowOfGob = true;
            mpeg::SkipRepeatedCode(decoder.reader, stuffing);
        }
        if (const u32 error = kDecodeMacroblock(decoder, mb)) return error;
    }
    return 0;
}

void H263DecSetFrameGeometry(H263DecHandle& decoder) {
    const PictureSize size = decoder.header.size;
    decoder.current.LayOut(size.width, size.height);
    if (decoder.mbInfoSize == size) return;
    decoder.mbInfoSize = size;
    std::fill_n(decoder.mbInfo, decoder.current.l32MbWidth * decoder.current.l32MbHeight, H263DecMbInfo{});
}

template <auto kDecodeMacroblock>
u32 DecodePicture(H263DecHandle& decoder, const mpeg::HostPicture& picture, mpeg::VlcCode stuffing) {
    constexpr u32 kEndOfData = kErrors["ERR_VID_H263DEC_BITSTREAM"];
    H263DecSetFrameGeometry(decoder);
    for (s32 row = 0; row < decoder.current.l32MbHeight; ++row) {
        if (const u32 error = DecodeRow<kDecodeMacroblock>(decoder, row, stuffing))
            return mpeg::RanDry(decoder.reader) ? kEndOfData : error;
        decoder.current.MP4DecExtendBorders(row);
        decoder.current.CopyOut(row, picture);
    }
    // A last byte of zeros may be missing: hosts that split a stream take it for part of the next start code.
    return decoder.reader.BitsLeft() <= -8 ? kEndOfData : 0;
}

}  // namespace

u32 H263DecDecodeIFrame(H263DecHandle& decoder, const mpeg::HostPicture& picture) {
    return DecodePicture<DecodeIFrameMacroblock>(decoder, picture, mpeg::kMcbpcStuffing);
}

[[gnu::flatten]] u32 H263DecDecodePFrame(H263DecHandle& decoder, const mpeg::HostPicture& picture) {
    FitReference(decoder);
    return DecodePicture<DecodePFrameMacroblock>(decoder, picture, mpeg::kInterStuffing);
}

}  // namespace orv::h263dec
