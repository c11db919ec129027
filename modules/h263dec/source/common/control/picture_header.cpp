// The picture header, in its baseline form and with PLUSPTYPE.
#include <algorithm>

#include "h263dec/include/decoder.h"

namespace orv::h263dec {
namespace {

enum SourceFormat : u32 { kNoFormat = 0, kCustomFormat = 6, kExtendedType = 7 };
// Indexed by format - 1: format 2 is 176 by 144. The numbers 0, 6 and 7 have to be sorted out
// before.
constexpr PictureSize kStandardSizes[5] = {{128, 96}, {176, 144}, {352, 288}, {704, 576}, {1408, 1152}};

// The optional modes in the order of OPPTYPE. Behind them comes the only one that is decoded.
constexpr u32 kModeRefusals[] = {
    kErrors["ERR_VID_H263DEC_PIC_HEADER_UNSUPPORT_CUSTOM_PCF"], kErrors["ERR_VID_H263DEC_PIC_HEADER_UNSUPPORT_UMV"],
    kErrors["ERR_VID_H263DEC_PIC_HEADER_UNSUPPORT_SAC"],        kErrors["ERR_VID_H263DEC_PIC_HEADER_UNSUPPORT_AP"],
    kErrors["ERR_VID_H263DEC_PIC_HEADER_UNSUPPORT_AIC"],        kErrors["ERR_VID_H263DEC_PIC_HEADER_UNSUPPORT_DF"],
    kErrors["ERR_VID_H263DEC_PIC_HEADER_UNSUPPORT_SS"],         kErrors["ERR_VID_H263DEC_PIC_HEADER_UNSUPPORT_RPS"],
    kErrors["ERR_VID_H263DEC_PIC_HEADER_UNSUPPORT_ISD"],        kErrors["ERR_VID_H263DEC_PIC_HEADER_UNSUPPORT_AIV"]};
// Ten refusals and Annex T make 11 bits. The first refusal stands at bit 10, the last at bit 1,
// Annex T at bit 0.
constexpr u32 kModeBits = std::size(kModeRefusals) + 1;
constexpr u32 kModifiedQuantisation = 1;

// Goes from the highest bit down and returns the error of the first mode that is on. Bit 0 is not
// looked at, so 0b1 passes, while 0b01000000000 is refused as UMV.
u32 CheckModes(u32 modes) {
    for (u32 i = 0; i < std::size(kModeRefusals); ++i)
        if (modes >> (kModeBits - 1 - i) & 1) return kModeRefusals[i];
    return 0;
}

// A quantiser of 0 is forbidden, and taken as the nearest one.
s32 ReadPictureQuant(BitReader& reader) {
    return std::max(1, static_cast<s32>(reader.Bits(5)));
}

u32 ParseBaselineType(H263DecHandle& decoder, u32 format) {
    constexpr u32 kSharedModesShift = 7;  // UMV, SAC and AP stand here as in OPPTYPE
    BitReader& reader = decoder.reader;
    decoder.header = {
        .type = reader.Flag(), .size = kStandardSizes[format - 1], .rounding = 0, .modifiedQuantisation = false};
    // The three bits land on 9, 8 and 7, so 0b100 becomes 512, the bit of UMV. The options are
    // replaced as a whole, for a later PLUSPTYPE without OPPTYPE builds on the format of this
    // header.
    decoder.options = {format, reader.Bits(3) << kSharedModesShift, {}};
    if (const u32 error = CheckModes(decoder.options.modes)) return error;
    if (reader.Flag()) return kErrors["ERR_VID_H263DEC_PIC_HEADER_UNSUPPORT_PB_FRAME"];
    decoder.quant = ReadPictureQuant(reader);
    return reader.Flag() ? kErrors["ERR_VID_H263DEC_PIC_HEADER_UNSUPPORT_CPM"] : 0;
}

// OPPTYPE
u32 ParseOptionalPart(BitReader& reader, LastingOptions& options) {
    const u32 format = reader.Bits(3), modes = reader.Bits(kModeBits);
    // The reserved format 7 is not stored, so sourceFormat stays within 0 to 6. customSize goes
    // back to 0 by 0, and CheckSize refuses a custom format unless a new size is read.
    options = {format == kExtendedType ? options.sourceFormat : format, modes, {}};
    if (const u32 error = CheckModes(modes)) return error;
    if (reader.Bits(4) != 0b1000) return kErrors["ERR_VID_H263DEC_PIC_HEADER_OPPTYPE_LAST_4_BITS"];
    return format == kExtendedType ? kErrors["ERR_VID_H263DEC_PIC_HEADER_UNSUPPORT_SOURCE_FORMAT_RESERVED"] : 0;
}

// MPPTYPE, and CPM behind it
u32 ParseMandatoryPart(BitReader& reader, PictureHeader& header) {
    constexpr u32 kTypeRefusals[8] = {0,
                                      0,
                                      kErrors["ERR_VID_H263DEC_PIC_HEADER_UNSUPPORT_IPB_FRAME"],
                                      kErrors["ERR_VID_H263DEC_PIC_HEADER_UNSUPPORT_B_FRAME"],
                                      kErrors["ERR_VID_H263DEC_PIC_HEADER_UNSUPPORT_EI_FRAME"],
                                      kErrors["ERR_VID_H263DEC_PIC_HEADER_UNSUPPORT_EP_FRAME"]};
    // Types 6 and 7 have no entry in the table, so its zero lets them through here; DecodePicture
    // refuses them.
    header.type = reader.Bits(3);
    if (kTypeRefusals[header.type]) return kTypeRefusals[header.type];
    if (reader.Flag()) return kErrors["ERR_VID_H263DEC_PIC_HEADER_UNSUPPORT_RPR"];
    if (reader.Flag()) return kErrors["ERR_VID_H263DEC_PIC_HEADER_UNSUPPORT_RRU"];
    header.rounding = static_cast<s32>(reader.Flag());
    if (reader.Bits(3) != 0b001) return kErrors["ERR_VID_H263DEC_PIC_HEADER_MPPTYPE_LAST_3_BITS"];
    return reader.Flag() ? kErrors["ERR_VID_H263DEC_PIC_HEADER_UNSUPPORT_CPM"] : 0;
}

// CPFMT and EPAR; the aspect ratio is only checked.
u32 ParseCustomFormat(BitReader& reader, PictureSize& size) {
    constexpr u32 kExtendedAspectRatio = 15;
    const u32 aspectRatio = reader.Bits(4);
    if (aspectRatio == 0) return kErrors["ERR_VID_H263DEC_PIC_HEADER_PAR_000"];
    // The width is sent as a quarter less one, the height as a quarter: 43 and 36 give 176 by 144.
    // A height of 0 is passed on, and CheckSize refuses it.
    const s32 width = 4 * static_cast<s32>(reader.Bits(9) + 1);
    if (!reader.Flag()) return kErrors["ERR_VID_H263DEC_PIC_HEADER_CPFMT_14TH_BIT"];
    size = {width, 4 * static_cast<s32>(reader.Bits(9))};
    if (aspectRatio != kExtendedAspectRatio) return 0;
    if (reader.Bits(8) == 0) return kErrors["ERR_VID_H263DEC_PIC_HEADER_PAR_WIDTH_000"];
    return reader.Bits(8) == 0 ? kErrors["ERR_VID_H263DEC_PIC_HEADER_PAR_HEIGHT_000"] : 0;
}

u32 ParsePlusType(H263DecHandle& decoder) {
    BitReader& reader = decoder.reader;
    LastingOptions& options = decoder.options;
    const u32 update = reader.Bits(3);  // UFEP
    if (update > 1) return kErrors["ERR_VID_H263DEC_PIC_HEADER_UNSUPPORT_UFEP_TYPE"];
    // Without OPPTYPE the kept modes are checked again, as a refused header has already stored its
    // own.
    if (const u32 error = update ? ParseOptionalPart(reader, options) : CheckModes(options.modes)) return error;
    if (const u32 error = ParseMandatoryPart(reader, decoder.header)) return error;
    // Also the case of a first header without OPPTYPE, since Open clears the options.
    if (options.sourceFormat == kNoFormat) return kErrors["ERR_VID_H263DEC_PIC_HEADER_UNSUPPORT_SOURCE_FORMAT_000"];
    const bool custom = options.sourceFormat == kCustomFormat;
    // CPFMT is only sent along with OPPTYPE; otherwise the size read earlier holds.
    if (custom && update)
        if (const u32 error = ParseCustomFormat(reader, options.customSize)) return error;
    decoder.header.size = custom ? options.customSize : kStandardSizes[options.sourceFormat - 1];
    decoder.header.modifiedQuantisation = options.modes & kModifiedQuantisation;
    // Here CPM has come before the quantiser; in the baseline header it comes behind.
    decoder.quant = ReadPictureQuant(reader);
    return 0;
}

// PTYPE and what it brings with it
u32 ParseType(H263DecHandle& decoder) {
    BitReader& reader = decoder.reader;
    if (!reader.Flag()) return kErrors["ERR_VID_H263DEC_PIC_HEADER_START_CODE_EMULATION"];
    if (reader.Flag()) return kErrors["ERR_VID_H263DEC_PIC_HEADER_DISTINCTION_H261"];
    if (reader.Flag()) return kErrors["ERR_VID_H263DEC_PIC_HEADER_UNSUPPORT_SPLIT_SCREEN"];
    if (reader.Flag()) return kErrors["ERR_VID_H263DEC_PIC_HEADER_UNSUPPORT_DOCUMENT_CAMERA"];
    reader.Flag();  // freeze release
    const u32 format = reader.Bits(3);
    if (format == kNoFormat) return kErrors["ERR_VID_H263DEC_PIC_HEADER_UNSUPPORT_SOURCE_FORMAT_000"];
    // 6 is reserved in PTYPE, and means a custom size only in OPPTYPE.
    if (format == kCustomFormat) return kErrors["ERR_VID_H263DEC_PIC_HEADER_UNSUPPORT_SOURCE_FORMAT_RESERVED"];
    return format == kExtendedType ? ParsePlusType(decoder) : ParseBaselineType(decoder, format);
}

u32 CheckSize(const H263DecHandle& decoder) {
    const PictureSize size = decoder.header.size, opened = decoder.openSize;
    // The height is enough to look at: a custom width that was read is at least 4, and one that
    // was not is 0 together with its height.
    if (size.height == 0) return kErrors["ERR_VID_H263DEC_PIC_HEADER_UNSUPPORT_SOURCE_FORMAT_000"];
    if (size.width > mpeg::kMostWidth || size.height > mpeg::kMostHeight)
        return kErrors["ERR_VID_H263DEC_PIC_HEADER_OVER_MAXSUPPORT_SIZE"];
    // openSize bounds the decoder's own frames, and hostRoom, which SetParam may change, the
    // host's picture, so both have to hold the coded size.
    const bool fits =
        size.width <= opened.width && size.height <= opened.height && decoder.hostRoom.Holds(size.width, size.height);
    return fits ? 0 : kErrors["ERR_VID_H263DEC_PIC_HEADER_OVER_INIT_SIZE"];
}

// PEI and PSUPP
u32 SkipSupplement(BitReader& reader) {
    constexpr s32 kMostBytes = 108;
    for (s32 bytes = 0; reader.Flag(); ++bytes) {
        // 108 bytes are let through; the flag that announces one more gives the error.
        if (bytes == kMostBytes) return kErrors["ERR_VID_H263DEC_PIC_HEADER_PEI_NUM"];
        reader.Bits(8);
    }
    return 0;
}

}  // namespace

bool SeekStartCode(BitReader& reader) {
    constexpr s32 kMostMoves = 500;
    // A start code is 16 zeros and a one, so its 17 bits read as 1. Up to 500 bits are skipped,
    // and the reader stops on the code, not behind it.
    for (s32 moves = 0; reader.Peek(kStartCodeBits) != 1; ++moves) {
        if (moves == kMostMoves) return false;
        reader.Skip(1);
    }
    return true;
}

u32 H263DecDecodePictureHeader(H263DecHandle& decoder) {
    BitReader& reader = decoder.reader;
    if (!SeekStartCode(reader)) return kErrors["ERR_VID_H263DEC_PIC_HEADER_START_CODE_UNFOUND"];
    reader.Skip(kStartCodeBits);
    // Five zeros complete the 22 bits of a picture start code.
    if (reader.Bits(5) != 0) return kErrors["ERR_VID_H263DEC_PIC_HEADER_START_CODE"];
    reader.Bits(8);  // TR
    if (const u32 error = ParseType(decoder)) return error;
    if (const u32 error = CheckSize(decoder)) return error;
    return SkipSupplement(reader);
}

}  // namespace orv::h263dec
