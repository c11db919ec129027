/*
 * Walks through the units of a call and gathers sequence, group and picture headers with their
 * extensions in one Headers record, until a picture is complete and its slices come up. Each
 * header is parsed into a copy that replaces the record only if the data sufficed. The record
 * outlives the call, so a picture can rely on a sequence header from long before. Order counts: a
 * sequence header sets low bits and default matrices, and the extensions behind it complete or
 * replace them. startsGroup and startsAnew are raised here but not cleared.
 */
#include "mpeg2dec/include/headers.h"

#include "common/scans/zigzag.h"
#include "mpeg2dec/include/errors.h"

namespace orv::mpeg2dec {
namespace {

enum StartCode : u8 {
    kPicture = 0x00,
    kUserData = 0xB2,
    kSequenceHeader = 0xB3,
    kExtension = 0xB5,
    kGroupOfPictures = 0xB8
};

enum ExtensionId : u32 {
    kSequenceExtension = 1,
    kSequenceDisplay = 2,
    kQuantMatrix = 3,
    kCopyright = 4,
    kSequenceScalable = 5,
    kPictureDisplay = 7,
    kPictureCoding = 8,
    kPictureSpatialScalable = 9,
    kPictureTemporalScalable = 10
};

constexpr u32 kUnexpectedStartCode = kErrors["ERR_VID_MPEG2DEC_UNEXPECTED_NEXT_START_CODE"];
constexpr u32 kScalable = kErrors["ERR_VID_MPEG2DEC_UNSUPPORT_SCALABLE"];

// Its value is not tested.
void Mpeg2DecMarkerBit(BitReader& reader) {
    reader.Flag();
}

// A flag, and if it is set the weights.
bool LoadMatrix(BitReader& reader, mpeg::QuantMatrix& matrix) {
    // With the flag clear the matrix stays as it was, and the answer tells LoadLumaMatrices that
    // there is nothing to copy.
    if (!reader.Flag()) return false;
    // The weights come in zigzag order even for pictures with alternate_scan, and are stored by
    // raster position.
    for (const u8 position : kZigzag8x8)
        matrix[position] = static_cast<u16>(reader.Bits(8));
    return true;
}

// Those of luma serve chroma as well, until it gets its own.
void LoadLumaMatrices(BitReader& reader, Headers& headers) {
    for (auto* matrices : {headers.intraMatrices, headers.interMatrices})
        if (LoadMatrix(reader, matrices[0])) matrices[1] = matrices[0];
}

void DecSequenceHeader(BitReader& reader, Headers& headers) {
    // These are the low 12 bits of each size. The assignment also drops the upper two that an
    // earlier sequence extension put there.
    headers.format.horizontal_size = static_cast<s32>(reader.Bits(12));
    headers.format.vertical_size = static_cast<s32>(reader.Bits(12));
    headers.notes.aspect_ratio_information = reader.Bits(4);
    headers.notes.frame_rate_code = reader.Bits(4);
    headers.notes.bit_rate = reader.Bits(18);
    Mpeg2DecMarkerBit(reader);
    headers.notes.vbv_buffer_size = reader.Bits(10);
    reader.Flag();  // constrained_parameters_flag
    // Each sequence header brings the defaults back, so matrices loaded before it do not last,
    // unless it carries its own.
    headers.intraMatrices[0] = headers.intraMatrices[1] = mpeg::kMpeg2IntraMatrix;
    headers.interMatrices[0] = headers.interMatrices[1] = mpeg::kMpeg2InterMatrix;
    LoadLumaMatrices(reader, headers);
}

void DecSequenceExtension(BitReader& reader, Headers& headers) {
    SequenceFormat& format = headers.format;
    // Forgets the mark of an earlier sequence. A scalable extension behind this one sets it again.
    headers.scalable = false;
    headers.notes.profile_and_level_indication = reader.Bits(8);
    format.progressive_sequence = reader.Flag();
    format.chroma_format = reader.Bits(2);
    // Puts two bits above the 12 of the sequence header: 1 above 3584 gives 4096 + 3584 = 7680.
    // The mask lets a repeated extension replace the upper bits.
    for (s32* size : {&format.horizontal_size, &format.vertical_size})
        *size = static_cast<s32>(reader.Bits(2) << 12) | (*size & 0xFFF);
    // The header has assigned the low 18 bits and thereby cleared these 12. The buffer size below
    // is joined in the same way from 10 and 8 bits.
    headers.notes.bit_rate |= reader.Bits(12) << 18;
    Mpeg2DecMarkerBit(reader);
    headers.notes.vbv_buffer_size |= reader.Bits(8) << 10;
}

void DecSequenceDisplayExtension(BitReader& reader, StreamNotes& notes) {
    notes.video_format = reader.Bits(3);
    if (reader.Flag()) {
        notes.colour_primaries = reader.Bits(8);
        notes.transfer_characteristics = reader.Bits(8);
        notes.matrix_coefficients = reader.Bits(8);
    }
    notes.display_horizontal_size = reader.Bits(14);
    Mpeg2DecMarkerBit(reader);
    notes.display_vertical_size = reader.Bits(14);
}

void Mpeg2DecQuantMatrixExtension(BitReader& reader, Headers& headers) {
    // Must come before the chroma matrices: a luma matrix loaded here is copied over that of
    // chroma, and would wipe out one read earlier.
    LoadLumaMatrices(reader, headers);
    LoadMatrix(reader, headers.intraMatrices[1]);
    LoadMatrix(reader, headers.interMatrices[1]);
}

void CopyrightExtension(BitReader& reader, StreamNotes& notes) {
    notes.copyright_flag = reader.Flag();
    notes.copyright_identifier = reader.Bits(8);
    notes.original_or_copy = reader.Flag();
    reader.Bits(7);  // reserved
    notes.copyright_number = 0;
    // The number has 64 bits, highest first, in three pieces with a marker bit before each: 20 +
    // 22 + 22.
    for (const u32 bits : {20, 22, 22}) {
        Mpeg2DecMarkerBit(reader);
        notes.copyright_number = notes.copyright_number << bits | reader.Bits(bits);
    }
}

// An offset for each field or frame that the picture is shown for.
void DecPicDisplayExtension(BitReader& reader, Headers& headers) {
    const PictureHeader& picture = headers.picture;
    // Two fields, or three with a repeated one; a field picture has one offset. In a progressive
    // sequence whole frames are counted instead: one, or with repeat_first_field two, or three if
    // top_field_first is set too. So the count stays within the three places of the arrays. The
    // flags come from the picture coding extension, which has to be parsed before this one.
    s32 count = picture.IsFrame() ? 2 + picture.repeat_first_field : 1;
    if (headers.format.progressive_sequence) count = picture.repeat_first_field ? 2 + picture.top_field_first : 1;
    for (s32 i = 0; i < count; ++i) {
        headers.notes.frame_centre_horizontal_offset[i] = static_cast<s16>(reader.Bits(16));
        Mpeg2DecMarkerBit(reader);
        headers.notes.frame_centre_vertical_offset[i] = static_cast<s16>(reader.Bits(16));
        Mpeg2DecMarkerBit(reader);
    }
}

// The rest of it describes the analogue signal that the picture came from.
void Mpeg2DecPictureCodingExtension(BitReader& reader, PictureHeader& picture) {
    for (auto& direction : picture.f_code)
        for (u32& code : direction)
            code = reader.Bits(4);
    picture.intra_dc_precision = reader.Bits(2);
    picture.picture_structure = reader.Bits(2);
    // The flags lie in the stream in the order of this list, so it must not be rearranged.
    for (bool* flag :
         {&picture.top_field_first, &picture.frame_pred_frame_dct, &picture.concealment_motion_vectors,
          &picture.q_scale_type, &picture.intra_vlc_format, &picture.alternate_scan, &picture.repeat_first_field})
        *flag = reader.Flag();
}

void DecExtensionOfSequence(BitReader& reader, Headers& headers) {
    // An identifier without a case changes nothing. Its payload needs no skipping, as Units::Take
    // has already moved on to the next start code.
    switch (reader.Bits(4)) {
        case kSequenceExtension:
            return DecSequenceExtension(reader, headers);
        case kSequenceDisplay:
            return DecSequenceDisplayExtension(reader, headers.notes);
        case kQuantMatrix:
            return Mpeg2DecQuantMatrixExtension(reader, headers);
        case kSequenceScalable:
            // Stays set for the pictures that follow, until another sequence extension clears it.
            headers.scalable = true;
    }
}

// Those of a sequence are passed over here: damage that looks like one would spoil all pictures up to the next.
void DecExtensionOfPicture(BitReader& reader, Headers& headers) {
    switch (reader.Bits(4)) {
        case kQuantMatrix:
            return Mpeg2DecQuantMatrixExtension(reader, headers);
        case kCopyright:
            return CopyrightExtension(reader, headers.notes);
        case kPictureDisplay:
            return DecPicDisplayExtension(reader, headers);
        case kPictureCoding:
            return Mpeg2DecPictureCodingExtension(reader, headers.picture);
        case kPictureSpatialScalable:
        case kPictureTemporalScalable:
            // Concerns this picture alone, since the next picture header clears the whole
            // PictureHeader.
            headers.picture.scalable = true;
    }
}

void DecGOPHeader(BitReader& reader, Headers& headers) {
    headers.notes.time_code = reader.Bits(25);
    headers.notes.closed_gop = reader.Flag();
    headers.notes.broken_link = reader.Flag();
    headers.startsGroup = true;
    // Joined by or, so that a group with intact links does not undo a sequence end or a flush
    // before it.
    headers.startsAnew |= headers.notes.broken_link;
}

// The rest of it serves MPEG-1 and the model of the buffer.
void Mpeg2DecPictureHeader(BitReader& reader, Headers& headers) {
    // Nothing of the last picture's extensions may remain: picture_structure has to be 0 if no
    // coding extension follows.
    headers.picture = {};
    headers.picture.temporal_reference = reader.Bits(10);
    headers.picture.picture_coding_type = reader.Bits(3);
}

using Parser = void(BitReader& reader, Headers& headers);

// A header that is cut short changes nothing.
bool TakeHeader(Parser* parse, Units& units, Headers& headers) {
    BitReader reader = units.Take();
    // Overrun is asked only after parsing, so a parser may write to nothing but this copy. The
    // unit itself is used up even when the header is refused.
    Headers parsed = headers;
    parse(reader, parsed);
    if (!reader.Overrun()) headers = parsed;
    return !reader.Overrun();
}

bool Mpeg2DecExtensionAndUserData(Parser* parseExtension, Units& units, Headers& headers) {
    // Takes extensions and user data in any number and order, up to the first other start code.
    while (units.At(kUserData) || units.At(kExtension)) {
        if (units.At(kUserData))
            units.Take();
        else if (!TakeHeader(parseExtension, units, headers))
            return false;
    }
    return true;
}

}  // namespace

u32 Mpeg2DecGetHeaders(Headers& headers, Units& units) {
    while (!units.AtEnd()) {
        // Has no payload to parse, and would otherwise be refused below as an unexpected code.
        if (units.AtSequenceEnd()) {
            units.Take();
            headers.startsAnew = true;
            continue;
        }
        // Has to be read before TakeHeader, which moves the units on to the next start code.
        const u8 code = units.Code();
        const auto parse = code == kSequenceHeader    ? DecSequenceHeader
                           : code == kGroupOfPictures ? DecGOPHeader
                           : code == kPicture         ? Mpeg2DecPictureHeader
                                                      : nullptr;
        // Extensions behind a group header are treated like those of a picture, so they cannot
        // change the format either.
        const auto parseExtension = code == kSequenceHeader ? DecExtensionOfSequence : DecExtensionOfPicture;
        // A slice without a picture header before it has no parser, and ends here too.
        if (!parse || !TakeHeader(parse, units, headers) ||
            !Mpeg2DecExtensionAndUserData(parseExtension, units, headers))
            return kUnexpectedStartCode;
        // Asked after every header, so that groups and pictures of a scalable sequence are refused
        // as well, also in later calls.
        if (headers.scalable) return kScalable;
        if (code == kPicture) return headers.picture.scalable ? kScalable : 0;
    }
    return VID_NO_PICTURE;
}

}  // namespace orv::mpeg2dec
