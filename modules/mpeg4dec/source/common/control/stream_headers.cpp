// The headers in front of a VOP: visual object and video object layer. Others, such as user data, are passed over.
#include <algorithm>
#include <bit>

#include "common/mpeg/start_codes.h"
#include "common/scans/zigzag.h"
#include "mpeg4dec/include/decoder.h"

namespace orv::mpeg4dec {
namespace {

// Any of the sixteen codes from 0x20 to 0x2F opens a layer; the number of the layer is not looked
// at.
enum StartCode : u8 {
    kFirstVol = 0x20,
    kLastVol = 0x2F,
    kVisualObject = 0xB5,
    kVop = 0xB6,
};

constexpr u32 kEndOfData = kErrors["ERR_VID_MPEG4DEC_BITSTREAM"];

u32 ParseVisualObject(BitReader& reader) {
    constexpr u32 kVideo = 1;
    if (reader.Flag()) reader.Bits(4 + 3);  // version and priority
    const u32 type = reader.Bits(4);
    // Comes before the type is judged, so that a header cut short is reported as missing data and
    // not as an unsupported type.
    if (reader.Overrun()) return kEndOfData;
    return type == kVideo ? 0 : kErrors["ERR_VID_MPEG4DEC_UNSUPPORT_VSOTYPE"];
}

// A weight of 0 ends the list; the last one before it fills the rest.
mpeg::QuantMatrix MP4DecReadQuantMatrix(BitReader& reader) {
    mpeg::QuantMatrix matrix;
    u32 weight = 0;
    bool ended = false;
    // The weights arrive in zigzag order and are stored at their places in the block. The weights
    // 8, 17 and 0 give 8 at the first place and 17 at the other 63; a full list of 64 has no
    // closing 0.
    for (const u8 position : kZigzag8x8) {
        // After the end no more bits are taken, as they belong to the next field.
        const u32 next = ended ? 0 : reader.Bits(8);
        ended = next == 0;
        if (!ended) weight = next;
        matrix[position] = static_cast<u16>(weight);
    }
    return matrix;
}

// Keeps none of the values; it only has to pass over exactly the right number of bits, so that
// ParseTiming starts at its marker.
void SkipDisplayAndBufferHints(BitReader& reader) {
    constexpr u32 kExtendedAspectRatio = 15;
    if (reader.Bits(4) == kExtendedAspectRatio) reader.Bits(8 + 8);
    if (!reader.Flag()) return;  // vol_control_parameters
    reader.Bits(2 + 1);          // chroma_format, low_delay
    if (!reader.Flag()) return;  // vbv_parameters
    reader.Bits(32);             // bit rate, buffer size and occupancy, with their markers
    reader.Bits(32);
    reader.Bits(15);
}

void ParseTiming(BitReader& reader, MP4DecVol& vol) {
    reader.Flag();  // marker
    const u32 resolution = reader.Bits(16);
    reader.Flag();  // marker
    // Enough bits for 0 to resolution - 1: a resolution of 25 gives bit_width(24) = 5, one of 16
    // gives 4. Resolutions of 0 and 1 still take one bit. The headers of VOPs and video packets
    // read their time increment with this width.
    vol.l32TimeIncBits = resolution > 1 ? static_cast<u32>(std::bit_width(resolution - 1)) : 1;
    if (reader.Flag()) reader.Bits(vol.l32TimeIncBits);  // fixed_vop_time_increment
}

u32 ParseSize(BitReader& reader, const MP4DecHandle& decoder, MP4DecVol& vol) {
    reader.Flag();  // marker
    vol.l32Width = static_cast<s32>(reader.Bits(13));
    reader.Flag();  // marker
    vol.l32Height = static_cast<s32>(reader.Bits(13));
    reader.Flag();  // marker
    if (vol.l32Width == 0 || vol.l32Height == 0) return kErrors["ERR_VID_MPEG4DEC_BITSTREAM"];
    if (vol.l32Width > mpeg::kMostWidth || vol.l32Height > mpeg::kMostHeight)
        return kErrors["ERR_VID_MPEG4DEC_OVER_MAXSUPPORT_SIZE"];
    // The frames and macroblock records were taken for the size of Open, so a larger picture would
    // not fit in them. Smaller ones are fine.
    if (vol.l32Width > decoder.l32OpenWidth || vol.l32Height > decoder.l32OpenHeight)
        return kErrors["ERR_VID_MPEG4DEC_OVER_INIT_SIZE"];
    return 0;
}

void ParseQuantisation(BitReader& reader, MP4DecVol& vol) {
    // Five bits hold the usual quantisers from 1 to 31; only a stream with not_8_bit set chooses
    // another width.
    vol.l32QuantPrecision = 5;
    if (reader.Flag()) {  // not_8_bit
        vol.l32QuantPrecision = reader.Bits(4);
        reader.Bits(4);  // bits_per_pixel
    }
    vol.s16QuantType = reader.Flag();
    // Without this type the matrices stay empty, and the flags that would announce them are not in
    // the stream.
    if (!vol.s16QuantType) return;
    vol.as16IntraMatrix = reader.Flag() ? MP4DecReadQuantMatrix(reader) : mpeg::Mp4DecDefaultIntraMatrix;
    vol.as16InterMatrix = reader.Flag() ? MP4DecReadQuantMatrix(reader) : mpeg::Mp4DecDefaultInterMatrix;
}

// Each refusal returns at once, since the fields that would follow an unsupported tool are not
// parsed and the reader would lose its place.
u32 ParseTools(BitReader& reader, bool firstVersion, MP4DecVol& vol) {
    vol.s16Interlaced = reader.Flag();
    // This flag and the one for complexity estimation disable their tools, so here a 0 is what
    // gets refused.
    if (!reader.Flag()) return kErrors["ERR_VID_MPEG4DEC_UNSUPPORT_OBMC"];
    // The sprite field is one bit wide in the first version and two in later ones.
    if (reader.Bits(firstVersion ? 1 : 2)) return kErrors["ERR_VID_MPEG4DEC_UNSUPPORT_SPRITE"];
    ParseQuantisation(reader, vol);
    // The first version has no such bit, and the order of the operands keeps it from being read
    // there.
    vol.s16QuarterSample = !firstVersion && reader.Flag();
    if (!reader.Flag()) return kErrors["ERR_VID_MPEG4DEC_UNSUPPORT_COMPLXES"];
    reader.Flag();  // resync_marker_disable: markers are looked for in any case
    if (reader.Flag()) return kErrors["ERR_VID_MPEG4DEC_UNSUPPORT_DP"];
    if (!firstVersion) {
        if (reader.Flag()) reader.Bits(2 + 1);  // NEWPRED and its settings
        if (reader.Flag()) return kErrors["ERR_VID_MPEG4DEC_UNSUPPORT_RRVOP"];
    }
    return reader.Flag() ? kErrors["ERR_VID_MPEG4DEC_UNSUPPORT_SCALABLE"] : 0;
}

u32 MP4DecParseVol(BitReader& reader, const MP4DecHandle& decoder, MP4DecVol& vol) {
    // Beside Simple and Advanced Simple, two reserved numbers that older encoders write for them.
    constexpr u32 kObjectTypes[] = {0, 1, 16, 17};
    constexpr u32 kRectangular = 0;
    reader.Flag();  // random_accessible_vol
    if (!std::count(std::begin(kObjectTypes), std::end(kObjectTypes), reader.Bits(8)))
        return kErrors["ERR_VID_MPEG4DEC_UNSUPPORT_VOTYPEID"];
    // Counts as the first version when the layer does not name one; ParseTools depends on it for
    // the width and presence of several fields.
    u32 version = 1;
    if (reader.Flag()) {
        version = reader.Bits(4);
        reader.Bits(3);  // priority
    }
    SkipDisplayAndBufferHints(reader);
    if (reader.Bits(2) != kRectangular) return kErrors["ERR_VID_MPEG4DEC_UNSUPPORT_SHAPE"];
    ParseTiming(reader, vol);
    if (const u32 error = ParseSize(reader, decoder, vol)) return error;
    return ParseTools(reader, version == 1, vol);
}

void MP4DecSetFrameSize(MP4DecHandle& decoder, s32 width, s32 height) {
    decoder.tCurFrame.LayOut(width, height);
    decoder.tRefFrame.LayOut(width, height);
    // The records describe macroblocks by number, and with another width the same number means
    // another place.
    std::fill_n(decoder.ptMbInfoOrigin, decoder.MbCount(), MP4DecMbInfo{});
}

// A layer that is refused changes nothing, so that the reference picture outlives a damaged repetition of the header.
u32 TakeVol(MP4DecHandle& decoder, BitReader& reader) {
    MP4DecVol vol = {};
    const u32 error = MP4DecParseVol(reader, decoder, vol);
    // Takes precedence over the error of the parser, because bits from beyond the end can look
    // like any unsupported tool.
    if (reader.Overrun()) return kEndOfData;
    if (error) return error;
    // A repeated header with the same size skips this, so the reference picture survives it.
    if (vol.l32Width != decoder.vol.l32Width || vol.l32Height != decoder.vol.l32Height)
        MP4DecSetFrameSize(decoder, vol.l32Width, vol.l32Height);
    decoder.vol = vol;
    return 0;
}

}  // namespace

// Walks from start code to start code until the first VOP. That one gets all the remaining data,
// and its reader is left in the decoder for MP4DecParseVopHeader.
u32 MP4DecParseHeaders(MP4DecHandle& decoder, const u8* data, const u8* end) {
    for (const u8* next = mpeg::FindStartCode(data, end); next != end;) {
        const u8 code = next[3];
        const u8* const payload = next + mpeg::kStartCodeBytes;
        if (code == kVop) {
            decoder.tBitReader = BitReader(payload, end - payload);
            return 0;
        }
        next = mpeg::FindStartCode(payload, end);
        // Ends at the next start code, so a short header overruns its own reader instead of eating
        // into what follows.
        BitReader reader(payload, next - payload);
        if (code == kVisualObject) {
            if (const u32 error = ParseVisualObject(reader)) return error;
        } else if (code >= kFirstVol && code <= kLastVol) {
            // Kept in the decoder as well as returned, because later calls may bring a VOP without
            // a header.
            decoder.l32VolStatus = TakeVol(decoder, reader);
            if (decoder.l32VolStatus) return decoder.l32VolStatus;
        }
    }
    // Data without a VOP ends here, but a layer accepted on the way stays in force.
    return kEndOfData;
}

}  // namespace orv::mpeg4dec
