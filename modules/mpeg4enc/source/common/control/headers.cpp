// The headers in front of a picture, and its end.
#include <string_view>

#include "mpeg4enc/include/encoder.h"

namespace orv::mpeg4enc {
namespace {

enum StartCode : u32 {
    VIDEO_OBJECT = 0x100,
    VIDEO_OBJECT_LAYER = 0x120,
    VISUAL_OBJECT_SEQUENCE = 0x1B0,
    USER_DATA = 0x1B2,
    VISUAL_OBJECT = 0x1B5,
    VOP = 0x1B6
};

// Streams claim this many pictures a second, whatever the host's rates are.
constexpr u32 kTimeResolution = 25, kTimeBits = 5;

// A 0 and then ones up to the end of a started byte.
void BsAlign_c(BitWriter& writer) {
    const u32 bits = writer.BitsToByteEnd();
    writer.Bits(((1u << bits) - 1) >> 1, bits);
}

void WriteStartCode(BitWriter& writer, StartCode code) {
    BsAlign_c(writer);
    writer.Bits(code, 32);
}

void WriteBetweenMarkers(BitWriter& writer, u32 value, u32 bits) {
    writer.Flag(true);
    writer.Bits(value, bits);
    writer.Flag(true);
}

void WriteUserData(BitWriter& writer, s32 imageType) {
    WriteStartCode(writer, USER_DATA);
    const char* structure = imageType == VID_IMAGE_FRAME ? "FRAME" : imageType == VID_IMAGE_FIELD ? "FIELD" : "FRM_I";
    for (const std::string_view text : {"MP4V501", structure})
        for (const char letter : text)
            writer.Bits(static_cast<u8>(letter), 8);
}

void WriteVideoObjectLayer(BitWriter& writer, const Geometry& geometry) {
    WriteStartCode(writer, VIDEO_OBJECT_LAYER);
    writer.Flag(false);  // random_accessible_vol
    writer.Bits(1, 8);   // video_object_type_indication: simple
    writer.Flag(true);   // is_object_layer_identifier
    writer.Bits(2, 4);   // video_object_layer_verid
    writer.Bits(1, 3);   // video_object_layer_priority
    writer.Bits(2, 4);   // aspect_ratio_info: 12:11
    writer.Flag(true);   // vol_control_parameters
    writer.Bits(1, 2);   // chroma_format: 4:2:0
    writer.Flag(true);   // low_delay
    writer.Flag(false);  // vbv_parameters
    writer.Bits(0, 2);   // video_object_layer_shape: rectangular
    WriteBetweenMarkers(writer, kTimeResolution, 16);
    writer.Flag(true);          // fixed_vop_rate
    writer.Bits(1, kTimeBits);  // fixed_vop_time_increment
    WriteBetweenMarkers(writer, static_cast<u32>(geometry.width), 13);
    writer.Bits(static_cast<u32>(geometry.height), 13);
    writer.Flag(true);   // marker
    writer.Flag(false);  // interlaced
    writer.Flag(true);   // obmc_disable
    writer.Bits(0, 5);   // sprite_enable, not_8_bit, quant_type, quarter_sample
    writer.Flag(true);   // complexity_estimation_disable
    writer.Flag(true);   // resync_marker_disable
    writer.Bits(0, 4);   // data_partitioned, newpred_enable, reduced_resolution_vop_enable, scalability
}

}  // namespace

void BsWriteVolHdr_c(Mp4EncHandle& encoder) {
    BitWriter& writer = encoder.writer;
    if (encoder.userData) WriteUserData(writer, encoder.imageType);
    WriteStartCode(writer, VISUAL_OBJECT_SEQUENCE);
    writer.Bits(3, 8);  // Simple profile, level 3
    WriteStartCode(writer, VISUAL_OBJECT);
    writer.Flag(false);  // is_visual_object_identifier
    writer.Bits(1, 4);   // visual_object_type: video
    writer.Flag(false);  // video_signal_type
    WriteStartCode(writer, VIDEO_OBJECT);
    WriteVideoObjectLayer(writer, encoder.geometry);
}

void BsWriteVopHdr_c(Mp4EncHandle& encoder) {
    BitWriter& writer = encoder.writer;
    WriteStartCode(writer, VOP);
    writer.Bits(encoder.key ? 0 : 1, 2);  // vop_coding_type
    writer.Flag(false);                   // modulo_time_base
    WriteBetweenMarkers(writer, static_cast<u32>(encoder.counter.delivered % kTimeResolution), kTimeBits);
    writer.Flag(true);  // vop_coded
    if (!encoder.key) writer.Flag(encoder.rounding);
    writer.Bits(0, 3);  // intra_dc_vlc_thr
    writer.Bits(static_cast<u32>(encoder.rc.qp), 5);
    if (!encoder.key) writer.Bits(1, 3);  // vop_fcode_forward
}

s64 BsFlush_c(BitWriter& writer) {
    // Decoders know the end of a picture by its stuffing, so there is a whole byte of it where none is started.
    if (writer.BitsToByteEnd() == 0) writer.Bits(0x7F, 8);
    BsAlign_c(writer);
    writer.Bits(0, 8);
    return writer.Flush();
}

}  // namespace orv::mpeg4enc
