// The headers of sequences, groups, pictures and slices. Bit rates, times and buffer sizes are left 0.
#include "mpeg2enc/include/encoder.h"

namespace orv::mpeg2enc {
namespace {

enum StartCode : u32 {
    PICTURE = 0x100,
    FIRST_SLICE = 0x101,
    SEQUENCE = 0x1B3,
    EXTENSION = 0x1B5,
    SEQUENCE_END = 0x1B7,
    GROUP = 0x1B8
};
enum Extension : u32 { SEQUENCE_EXTENSION = 1, SEQUENCE_DISPLAY_EXTENSION = 2, PICTURE_CODING_EXTENSION = 8 };

void WriteStartCode(BitWriter& writer, u32 code) {
    writer.ByteAlign();
    writer.Bits(code, 32);
}

void StartExtension(BitWriter& writer, Extension extension) {
    WriteStartCode(writer, EXTENSION);
    writer.Bits(extension, 4);
}

}  // namespace

void Mpeg2EncWriteSequenceHeader(BitWriter& writer, const Geometry& geometry, s32 frameRate) {
    const u32 width = static_cast<u32>(geometry.width), height = static_cast<u32>(geometry.height);
    WriteStartCode(writer, SEQUENCE);
    writer.Bits(width, 12);
    writer.Bits(height, 12);
    writer.Bits(2, 4);                        // 4:3
    writer.Bits(frameRate == 30 ? 5 : 3, 4);  // 30 or 25 Hz
    writer.Bits(1, 19);                       // bit_rate_value, marker
    writer.Bits(0, 13);                       // vbv_buffer_size_value, constrained_parameters_flag, no matrices

    StartExtension(writer, SEQUENCE_EXTENSION);
    writer.Bits(0x48, 8);  // Main profile, Main level
    writer.Flag(false);    // progressive_sequence
    writer.Bits(1, 2);     // 4:2:0
    writer.Bits(1, 17);    // high bits of the size and the bit rate, marker
    writer.Bits(0, 16);    // vbv_buffer_size_extension, low_delay, frame rate extension

    StartExtension(writer, SEQUENCE_DISPLAY_EXTENSION);
    writer.Bits(1, 3);          // PAL
    writer.Flag(true);          // colour_description
    writer.Bits(0x050505, 24);  // primaries, transfer and matrix of BT.470 B and G
    writer.Bits(width, 14);
    writer.Flag(true);  // marker
    writer.Bits(height, 14);
}

void Mpeg2EncWriteSequenceEnd(BitWriter& writer) {
    WriteStartCode(writer, SEQUENCE_END);
}

void Mpeg2EncWriteGOPHeader(BitWriter& writer) {
    WriteStartCode(writer, GROUP);
    writer.Bits(1 << 12, 25);  // a time code of nothing but its marker
    writer.Flag(true);         // closed_gop
    writer.Flag(false);        // broken_link
}

void Mpeg2EncWritePictureHeader(BitWriter& writer, bool key) {
    WriteStartCode(writer, PICTURE);
    writer.Bits(0, 10);  // temporal_reference
    writer.Bits(key ? 1 : 2, 3);
    writer.Bits(0, 16);           // vbv_delay
    if (!key) writer.Bits(7, 4);  // the f_code is in the extension
    writer.Flag(false);           // extra_bit_picture

    StartExtension(writer, PICTURE_CODING_EXTENSION);
    writer.Bits(key ? 0xFFFF : 0x11FF, 16);  // f_codes, 15 where there are no vectors
    writer.Bits(1, 2);                       // intra_dc_precision: nine bits
    writer.Bits(3, 2);                       // a frame picture
    writer.Flag(true);                       // top_field_first
    writer.Bits(0, 9);                       // frame_pred_frame_dct to composite_display_flag
}

void Mpeg2EncWriteSliceHeader(BitWriter& writer, const Geometry& geometry, s32 row, s32 qp) {
    const bool tall = geometry.height > 2800;
    WriteStartCode(writer, FIRST_SLICE + static_cast<u32>(tall ? row & 127 : row));
    if (tall) writer.Bits(static_cast<u32>(row >> 7), 3);
    writer.Bits(static_cast<u32>(qp), 5);
    writer.Flag(false);  // extra_bit_slice
}

}  // namespace orv::mpeg2enc
