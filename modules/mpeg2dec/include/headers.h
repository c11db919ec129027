// What the headers above the slices tell. Fields have the names that ISO/IEC 13818-2 gives them.
#pragma once

#include "common/bits/bit_reader.h"
#include "common/mpeg/quantiser_tables.h"
#include "common/mpeg/start_codes.h"

namespace orv::mpeg2dec {

using Mpeg2DecBitReader = BitReader;

enum ChromaFormat : u32 { CHROMA_420 = 1, CHROMA_422, CHROMA_444 };
enum PictureCodingType : u32 { PICTURE_I = 1, PICTURE_P, PICTURE_B };
enum PictureStructure : u32 { TOP_FIELD = 1, BOTTOM_FIELD, FRAME_PICTURE };

// What decides how frames lie in the store.
struct SequenceFormat {
    s32 horizontal_size, vertical_size;
    bool progressive_sequence;
    u32 chroma_format;

    bool operator==(const SequenceFormat&) const = default;
};

struct PictureHeader {
    u32 temporal_reference;
    u32 picture_coding_type;
    u32 f_code[2][2];  // forward and backward; horizontal and vertical
    u32 intra_dc_precision;
    u32 picture_structure;  // 0 without a picture coding extension, as in MPEG-1
    bool top_field_first, frame_pred_frame_dct, concealment_motion_vectors, q_scale_type;
    bool intra_vlc_format, alternate_scan, repeat_first_field;
    bool scalable;

    bool IsFrame() const { return picture_structure == FRAME_PICTURE; }
    s32 Parity() const { return picture_structure == BOTTOM_FIELD; }
};

// What a stream says about its showing and its owner; no sample depends on it.
struct StreamNotes {
    u32 aspect_ratio_information, frame_rate_code, bit_rate, vbv_buffer_size, profile_and_level_indication;
    u32 video_format, colour_primaries, transfer_characteristics, matrix_coefficients;
    u32 display_horizontal_size, display_vertical_size;
    s16 frame_centre_horizontal_offset[3], frame_centre_vertical_offset[3];
    u32 time_code;
    bool closed_gop, broken_link;
    bool copyright_flag, original_or_copy;
    u32 copyright_identifier;
    u64 copyright_number;
};

struct Headers {
    SequenceFormat format;
    bool scalable;
    mpeg::QuantMatrix intraMatrices[2], interMatrices[2];  // of luma, and of the chroma of 4:2:2 and 4:4:4
    PictureHeader picture;
    StreamNotes notes;
    bool startsGroup;  // what follows is the first picture of a group
    bool startsAnew;   // what follows is cut off from the pictures before it, if it begins with an I picture
};

// The data of a call, from start code to start code.
class Units {
 public:
    Units(const u8* data, const u8* end) : next_(mpeg::FindStartCode(data, end)), end_(end) {}

    bool AtEnd() const { return next_ == end_; }
    bool At(u8 code) const { return !AtEnd() && Code() == code; }
    bool AtSequenceEnd() const { return At(kSequenceEnd); }
    bool AtSlice() const { return !AtEnd() && Code() >= kFirstSlice && Code() <= kLastSlice; }
    u8 Code() const { return next_[3]; }

    // A reader of what lies between this start code and the next, which then comes up.
    Mpeg2DecBitReader Take() {
        const u8* const payload = next_ + mpeg::kStartCodeBytes;
        next_ = mpeg::FindStartCode(payload, end_);
        return BitReader(payload, next_ - payload);
    }

    void SkipSlices() {
        while (AtSlice())
            Take();
    }

 private:
    static constexpr u8 kFirstSlice = 0x01, kLastSlice = 0xAF, kSequenceEnd = 0xB7;

    const u8 *next_, *end_;
};

// Takes headers up to those of a picture with its extensions. Answers VID_NO_PICTURE when the data ends before that.
u32 Mpeg2DecGetHeaders(Headers& headers, Units& units);

}  // namespace orv::mpeg2dec
