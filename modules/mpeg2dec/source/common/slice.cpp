// The slice and macroblock layers. A code that is not in its table ends the slice: every step returns false for it.
#include <algorithm>

#include "mpeg2dec/include/macroblock.h"

namespace orv::mpeg2dec {
namespace {

using namespace mpeg;

constexpr auto MbTypeLookupOf(std::span<const Mpeg2MbTypeCode> codes) {
    std::array<VlcEntry, 64> lookup = {};
    for (const Mpeg2MbTypeCode& c : codes)
        Spread(lookup, c.code, {static_cast<s8>(c.flags), c.code.length});
    return lookup;
}
constexpr std::array<VlcEntry, 64> kMbTypeLookups[3] = {MbTypeLookupOf(kMpeg2MbTypesI), MbTypeLookupOf(kMpeg2MbTypesP),
                                                        MbTypeLookupOf(kMpeg2MbTypesB)};
constexpr auto kIncrementLookup = SplitLookupOf<11, 5, 2>(kMpeg2AddressIncrementCodes);
constexpr auto kPatternLookup = LookupOf<9>(kMpeg2PatternCodes);

// The motion codes are the first of MPEG-4's, whose reader serves here too.
static_assert(std::equal(std::begin(kMpeg2MotionCodes), std::end(kMpeg2MotionCodes), kMvdCodes,
                         [](VlcCode a, VlcCode b) { return a.bits == b.bits && a.length == b.length; }));
constexpr s32 kMostMotionCode = std::size(kMpeg2MotionCodes) - 1;

// 0 for no such code, as at the end of a slice, or for more than a picture has macroblocks.
s32 Mpeg2DecGetMBAddressIncrement(BitReader& reader) {
    constexpr s32 kEscaped = std::size(kMpeg2AddressIncrementCodes), kMost = 1 << 20;
    for (s32 escaped = 0; escaped < kMost;) {
        const s32 index = ReadCode<11>(reader, kIncrementLookup);
        if (index != kNoSuchCode) return escaped + index + 1;
        if (SkipCode(reader, kMpeg2AddressEscape))
            escaped += kEscaped;
        else if (!SkipCode(reader, kMpeg2AddressStuffing))
            break;
    }
    return 0;
}

s32 Mpeg2DecGetMBType(BitReader& reader, const PictureHeader& picture) {
    return ReadCode<6>(reader, kMbTypeLookups[picture.picture_coding_type - PICTURE_I]);
}

bool Mpeg2DecGetCodedBlockPattern(BitReader& reader, s32 blocks, u32& pattern) {
    const s32 firstSix = ReadCode<9>(reader, kPatternLookup);
    pattern = static_cast<u32>(firstSix);
    const u32 moreBlocks = static_cast<u32>(blocks - 6);
    if (moreBlocks) pattern = pattern << moreBlocks | reader.Bits(moreBlocks);
    return firstSix != kNoSuchCode;
}

s16 Mpeg2DecGetDmvector(BitReader& reader) {
    return !reader.Flag() ? 0 : reader.Flag() ? -1 : 1;
}

s32 ReadQuantiserScale(BitReader& reader, const PictureHeader& picture) {
    const u32 code = reader.Bits(5);
    return picture.q_scale_type ? kMpeg2NonLinearScale[code] : 2 * static_cast<s32>(code);
}

// Turns a predicted component into the coded one.
bool Mpeg2DecDecodeMotionVector(BitReader& reader, u32 fCode, s32& component) {
    constexpr u32 kLargestFCode = 9;
    s32 difference;
    if (fCode < 1 || fCode > kLargestFCode || !ReadVectorDifference<kMostMotionCode>(reader, fCode - 1, difference))
        return false;
    component = WrapComponent(component + difference, 4 + fCode);
    return true;
}

bool Mpeg2DecMotionVector(BitReader& reader, const PictureHeader& picture, s32 which, s32 direction, Macroblock& mb) {
    const bool dualPrime = mb.motionType == MOTION_DUAL_PRIME;
    const s32 halved = picture.IsFrame() && mb.motionType != MOTION_FRAME;
    MotionVector& vector = mb.vectors[which][direction];
    s32 x = vector.x, y = vector.y >> halved;
    if (!Mpeg2DecDecodeMotionVector(reader, picture.f_code[direction][0], x)) return false;
    if (dualPrime) mb.dualPrimeCorrection.x = Mpeg2DecGetDmvector(reader);
    if (!Mpeg2DecDecodeMotionVector(reader, picture.f_code[direction][1], y)) return false;
    if (dualPrime) mb.dualPrimeCorrection.y = Mpeg2DecGetDmvector(reader);
    vector = VectorOf(x, y * (1 << halved));
    return true;
}

bool Mpeg2DecMotionVectors(BitReader& reader, const PictureHeader& picture, s32 direction, Macroblock& mb) {
    const bool two = mb.motionType == (picture.IsFrame() ? MOTION_FIELD : MOTION_16X8);
    const bool selectsField = two || mb.motionType == MOTION_FIELD;
    for (s32 which = 0; which <= s32{two}; ++which) {
        if (selectsField) mb.fieldSelect[which][direction] = static_cast<s32>(reader.Flag());
        if (!Mpeg2DecMotionVector(reader, picture, which, direction, mb)) return false;
    }
    if (!two) mb.vectors[1][direction] = mb.vectors[0][direction];
    return true;
}

// The whole macroblock from the frame, or from the field of its own parity: what holds when nothing else is coded.
void SetPlainMotionType(const PictureHeader& picture, Macroblock& mb) {
    mb.motionType = picture.IsFrame() ? MOTION_FRAME : MOTION_FIELD;
    mb.fieldSelect[0][0] = mb.fieldSelect[0][1] = picture.Parity();
}

// A macroblock of a P picture that has no vector is predicted with one of zero.
void StandStill(Macroblock& mb) {
    mb.flags |= MPEG2_MB_FORWARD;
    mb.vectors[0][0] = mb.vectors[1][0] = {};
}

bool Mpeg2DecMacroblockModes(BitReader& reader, const PictureHeader& picture, Macroblock& mb) {
    const s32 flags = Mpeg2DecGetMBType(reader, picture);
    if (flags == kNoSuchCode) return false;
    mb.flags = static_cast<u32>(flags);
    SetPlainMotionType(picture, mb);
    mb.fieldDct = false;
    if (picture.IsFrame() && picture.frame_pred_frame_dct) return true;
    if (flags & (MPEG2_MB_FORWARD | MPEG2_MB_BACKWARD)) mb.motionType = reader.Bits(2);
    if (picture.IsFrame() && (flags & (MPEG2_MB_INTRA | MPEG2_MB_PATTERN))) mb.fieldDct = reader.Flag();
    return mb.motionType != 0 && (mb.motionType != MOTION_DUAL_PRIME || picture.picture_coding_type == PICTURE_P);
}

// Concealment vectors only serve the prediction of later ones.
bool ParseIntra(BitReader& reader, const PictureHeader& picture, s32 blocks, Macroblock& mb) {
    mb.pattern = (1u << blocks) - 1;
    if (!picture.concealment_motion_vectors) {
        std::memset(mb.vectors, 0, sizeof(mb.vectors));
        return true;
    }
    const bool good = Mpeg2DecMotionVectors(reader, picture, 0, mb);
    reader.Flag();  // marker
    return good;
}

bool ParseNonIntra(BitReader& reader, const PictureHeader& picture, s32 blocks, Macroblock& mb) {
    std::fill_n(mb.dcPredictors, 3, 0);
    if (mb.flags & MPEG2_MB_FORWARD) {
        if (!Mpeg2DecMotionVectors(reader, picture, 0, mb)) return false;
    } else if (picture.picture_coding_type == PICTURE_P) {
        StandStill(mb);
    }
    if ((mb.flags & MPEG2_MB_BACKWARD) && !Mpeg2DecMotionVectors(reader, picture, 1, mb)) return false;
    mb.pattern = 0;
    return !(mb.flags & MPEG2_MB_PATTERN) || Mpeg2DecGetCodedBlockPattern(reader, blocks, mb.pattern);
}

bool Mpeg2DecDecodeMacroblock(Mpeg2DecHandle& decoder, BitReader& reader, Macroblock& mb) {
    const PictureHeader& picture = decoder.headers.picture;
    const s32 blocks = decoder.layout.blocksPerMacroblock;
    if (!Mpeg2DecMacroblockModes(reader, picture, mb)) return false;
    if (mb.flags & MPEG2_MB_QUANT) mb.quantiserScale = ReadQuantiserScale(reader, picture);
    const bool good = mb.flags & MPEG2_MB_INTRA ? ParseIntra(reader, picture, blocks, mb)
                                                : ParseNonIntra(reader, picture, blocks, mb);
    return good && (!mb.pattern || Mpeg2DecDecodeBlocks(decoder, reader, mb));
}

// In a B picture it repeats the directions and vectors of the one before.
void Mpeg2DecSkippedMacroblock(const PictureHeader& picture, Macroblock& mb) {
    std::fill_n(mb.dcPredictors, 3, 0);
    mb.flags &= MPEG2_MB_FORWARD | MPEG2_MB_BACKWARD;
    mb.pattern = 0;
    SetPlainMotionType(picture, mb);
    if (picture.picture_coding_type == PICTURE_P) StandStill(mb);
}

// Bytes that each follow a 1; the first of them holds intra_slice.
void Mpeg2DecExtraInformation(BitReader& reader) {
    while (reader.Flag())
        reader.Bits(8);
}

void Mpeg2DecSliceHeader(BitReader& reader, const Headers& headers, u8 startCode, Macroblock& mb) {
    constexpr s32 kMostLinesOfStartCodes = 2800;
    mb.row = startCode - 1;
    if (headers.format.vertical_size > kMostLinesOfStartCodes)
        mb.row += static_cast<s32>(reader.Bits(3) << 7);  // slice_vertical_position_extension
    mb.quantiserScale = ReadQuantiserScale(reader, headers.picture);
    Mpeg2DecExtraInformation(reader);
}

// Finds the first macroblock; false when it is not in the picture.
bool Mpeg2DecStartOfSlice(const Mpeg2DecHandle& decoder, BitReader& reader, u8 startCode, Macroblock& mb) {
    Mpeg2DecSliceHeader(reader, decoder.headers, startCode, mb);
    const s32 increment = Mpeg2DecGetMBAddressIncrement(reader), columns = decoder.layout.width / 16;
    mb.row += (increment - 1) / columns;
    mb.column = (increment - 1) % columns;
    return increment > 0 && mb.row < decoder.views.current.height / 16;
}

// Reconstructs the macroblock and moves on; false behind the last of the picture.
bool Finish(Mpeg2DecHandle& decoder, Macroblock& mb) {
    Mpeg2DecReconstructMacroblock(decoder, mb);
    if (++mb.column < decoder.layout.width / 16) return true;
    mb.column = 0;
    return ++mb.row < decoder.views.current.height / 16;
}

// False when they reach to the end of the picture, or when there is nothing that they could be predicted from.
bool SkipMacroblocks(Mpeg2DecHandle& decoder, s32 count, Macroblock& mb) {
    constexpr s32 kShortestCopiedRun = 3;
    const PictureHeader& picture = decoder.headers.picture;
    Mpeg2DecSkippedMacroblock(picture, mb);
    if (!mb.flags) return false;
    if (picture.picture_coding_type == PICTURE_P && count >= kShortestCopiedRun &&
        mb.column + count < decoder.layout.width / 16) {
        Mpeg2DecCopyMacroblocks(decoder, mb.column, mb.row, count);
        mb.column += count;
        return true;
    }
    for (; count > 0; --count)
        if (!Finish(decoder, mb)) return false;
    return true;
}

// Up to the end of the slice, or of the picture, behind which a camera may have bytes of its own. False when the data
// went wrong before.
bool DecodeMacroblocks(Mpeg2DecHandle& decoder, BitReader& reader, Macroblock& mb) {
    constexpr u32 kZerosBehindSlice = 23;  // they begin the next start code
    while (Mpeg2DecDecodeMacroblock(decoder, reader, mb)) {
        if (!Finish(decoder, mb)) return !reader.Overrun();
        const s32 increment = Mpeg2DecGetMBAddressIncrement(reader);
        if (increment == 0) return reader.Peek(kZerosBehindSlice) == 0 && !reader.Overrun();
        if (increment > 1 && !SkipMacroblocks(decoder, increment - 1, mb)) break;
    }
    return false;
}

}  // namespace

[[gnu::flatten]] void Mpeg2DecDecodeSlice(Mpeg2DecHandle& decoder, BitReader reader, u8 startCode) {
    const s32 columns = decoder.layout.width / 16;
    Macroblock mb = {};
    const bool starts = Mpeg2DecStartOfSlice(decoder, reader, startCode, mb);
    const s32 number = mb.row * columns + mb.column;
    decoder.damaged |= !starts || number != decoder.macroblocks;
    if (!starts) return;
    Mpeg2DecReplaceMacroblocks(decoder, number);
    Mpeg2DecOutputPicture(decoder, mb.row * (decoder.headers.picture.IsFrame() ? 16 : 32));
    decoder.damaged |= !DecodeMacroblocks(decoder, reader, mb);
    decoder.macroblocks = std::max(decoder.macroblocks, mb.row * columns + mb.column);
}

}  // namespace orv::mpeg2dec
