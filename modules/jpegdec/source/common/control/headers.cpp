// Marker segments.
#include "common/jpeg/annex_k.h"
#include "jpegdec/include/jpeg_decoder.h"

namespace orv::jpegdec {
namespace {

// Fills a local frame and stores it only when everything holds, so a bad header leaves the former
// frame in place.
u32 JpegDecParseSOF0(JpegDecHandle& decoder, JpegReader segment) {
    segment.Byte();  // precision
    JpegFrame frame = {};
    frame.height = static_cast<s32>(segment.Word());
    frame.width = static_cast<s32>(segment.Word());
    if (frame.height == 0) return kErrors["ERR_VID_JPEGDEC_SOF0_HEIGHT"];
    if (segment.Byte() != 3) return kErrors["ERR_VID_JPEGDEC_SOF0_COMNUM"];
    for (JpegFrameComponent& component : frame.components) {
        const bool luma = &component == frame.components;
        component.id = static_cast<u8>(segment.Byte());
        const u32 sampling = segment.Byte();
        // Luma may have 2x2 blocks in an MCU (0x22) or two side by side (0x21), and chroma just
        // one. PlaceComponent and the MCU size in ScanDecoder rely on this.
        if (luma ? sampling != 0x22 && sampling != 0x21 : sampling != 0x11)
            return kErrors["ERR_VID_JPEGDEC_SOF0_FACTOR"];
        component.u8H = static_cast<u8>(sampling >> 4);
        component.u8V = static_cast<u8>(sampling & 15);
        component.u8Tq = static_cast<u8>(segment.Byte());
        // The number later indexes atQuantTab, which has four tables.
        if (component.u8Tq > 3) return kErrors["ERR_VID_JPEGDEC_SOF0_QTID"];
    }
    // Missing bytes read as zeros, so one check at the end is enough. Width 0 must not be stored,
    // since it means that no frame is known.
    if (segment.Overrun() || frame.width == 0) return kErrors["ERR_VID_JPEGDEC_HEADER_SOF0"];
    decoder.tFrame = frame;
    return 0;
}

u32 JpegDecParseDQT(JpegDecHandle& decoder, JpegReader segment) {
    // A segment may hold several tables. The low four bits of the first byte choose the table, and
    // a nonzero upper half means 16-bit values: 0x11 fills table 1 with words.
    while (!segment.AtEnd()) {
        const u32 precisionAndId = segment.Byte();
        if ((precisionAndId & 15) > 3) return kErrors["ERR_VID_JPEGDEC_DQT_ID"];
        for (u16& value : decoder.atQuantTab[precisionAndId & 15])
            value = static_cast<u16>(precisionAndId >> 4 ? segment.Word() : segment.Byte());
    }
    return segment.Overrun() ? kErrors["ERR_VID_JPEGDEC_DQT_ID"] : 0;
}

u32 JpegDecParseDHT(JpegDecHandle& decoder, JpegReader segment) {
    while (!segment.AtEnd()) {
        const u32 classAndId = segment.Byte();
        if ((classAndId & 15) > 3) return kErrors["ERR_VID_JPEGDEC_DHT_ID"];
        if (classAndId >> 4 > 1) return kErrors["ERR_VID_JPEGDEC_DHT_TYPE"];
        // The table is built aside and copied to the decoder after the last check, so a damaged
        // one does not replace a good one.
        JpegHuffmanTable table = {};
        for (u8& count : table.counts)
            count = static_cast<u8>(segment.Byte());
        const s32 symbols = table.SymbolCount();
        // The counts are bytes and can add up to far more than 256, so the sum is checked before
        // the loop below writes symbols.
        if (symbols > 256) return kErrors["ERR_VID_JPEGDEC_DHT_ID"];
        for (s32 i = 0; i < symbols; ++i)
            table.symbols[i] = static_cast<u8>(segment.Byte());
        if (segment.Overrun()) return kErrors["ERR_VID_JPEGDEC_DHT_LESS_BYTE"];
        // The callback is empty because just the answer of the walk matters. JpegDecBuildHuffTable
        // uses codes as indices without checking them, so a refused table must not be stored.
        if (!ForEachHuffmanCode(table, [](u32, u32, s32) {})) return kErrors["ERR_VID_JPEGDEC_DHT_ID"];
        (classAndId >> 4 ? decoder.atAcTable : decoder.atDcTable)[classAndId & 15] = table;
    }
    return 0;
}

// AVI Motion-JPEG writers tell here which field the picture is.
u32 JpegDecParseAPP0(JpegDecHandle& decoder, JpegReader segment) {
    if (segment.BytesLeft() < 4) return 0;
    const u32 id = segment.DoubleWord();
    if (id == 0x41564931) {  // "AVI1"
        const s32 polarity = static_cast<s32>(segment.Byte());
        // The byte uses the numbers of JpegDecFieldMode: 1 is a first field, 2 a second one, and 0
        // or anything above 2 a frame.
        decoder.l32FieldMode = polarity <= JPEG_DEC_SECOND_FIELD ? polarity : s32{JPEG_DEC_FRAME};
        return 0;
    }
    // An identifier that starts with a zero byte is accepted like JFIF; other unknown ones end the
    // picture with an error.
    const bool known = id == 0x4A464946 || id >> 24 == 0;  // "JFIF"
    return known ? 0 : kErrors["ERR_VID_JPEGDEC_APP0_MJPEG_TYPE"];
}

// Motion-JPEG format A: a picture with an offset to the next field is the first of two.
u32 JpegDecParseAPP1(JpegDecHandle& decoder, JpegReader segment) {
    // Skip stops at the end of the segment, so a short one fails the length test that follows and
    // is ignored.
    segment.Skip(4);
    if (segment.BytesLeft() < 4 || segment.DoubleWord() != 0x6D6A7067) return 0;  // "mjpg"
    segment.Skip(8);
    if (segment.BytesLeft() < 4) return kErrors["ERR_VID_JPEGDEC_APPLE_MJPGA_LOSS"];
    const u32 nextField = segment.DoubleWord();
    // An offset of 0 is a second field only if the picture before announced one. Offsets 5000, 0,
    // 0 give first field, second field, frame. The old offset has to be read before it is replaced
    // below.
    decoder.l32FieldMode = nextField                  ? JPEG_DEC_FIRST_FIELD
                           : decoder.u32MjpgNextField ? JPEG_DEC_SECOND_FIELD
                                                      : JPEG_DEC_FRAME;
    decoder.u32MjpgNextField = nextField;
    return 0;
}

u32 JpegDecParseDRI(JpegDecHandle& decoder, JpegReader& segment) {
    decoder.u16RestartInterval = static_cast<u16>(segment.Word());
    return 0;
}

// The components of a common scan come in the order of the frame header; a scan of its own names its component.
u32 JpegDecParseSOS(const JpegDecHandle& decoder, JpegReader segment, JpegScan& scan) {
    const JpegFrame& frame = decoder.tFrame;
    // The frame may come from an earlier picture, but there must be one.
    if (frame.width == 0) return kErrors["ERR_VID_JPEGDEC_HEADER_SOF0"];
    scan.l32ScanCompNum = static_cast<s32>(segment.Byte());
    if (scan.l32ScanCompNum != 1 && scan.l32ScanCompNum != 3) return kErrors["ERR_VID_JPEGDEC_HEADER_SOS"];
    for (s32 i = 0; i < scan.l32ScanCompNum; ++i) {
        const u32 id = segment.Byte(), tables = segment.Byte();
        s32 component = i;
        // An unknown id leaves component at 3, which the next check refuses. With three components
        // the ids are not compared.
        while (scan.l32ScanCompNum == 1 && component < 3 && frame.components[component].id != id)
            ++component;
        if (component > 2 || tables >> 4 > 3 || (tables & 15) > 3) return kErrors["ERR_VID_JPEGDEC_HEADER_SOS"];
        // Quantiser tables also stay from earlier pictures; a first value of 0 shows that this one
        // never came.
        const bool quantTableCame = decoder.atQuantTab[frame.components[component].u8Tq][0] != 0;
        if (!quantTableCame) return kErrors["ERR_VID_JPEGDEC_DQT_ID"];
        scan.components[i] = {static_cast<u8>(component), static_cast<u8>(tables >> 4), static_cast<u8>(tables & 15)};
    }
    return segment.Overrun() ? kErrors["ERR_VID_JPEGDEC_HEADER_SOS"] : 0;
}

u32 JpegDecParseSegment(JpegDecHandle& decoder, u32 marker, JpegReader& reader) {
    // These markers have no length field. They must be left before Segment() takes the next two
    // bytes for a length.
    if ((marker >= JPEG_RST0 && marker <= JPEG_SOI) || marker == JPEG_TEM) return 0;
    if (marker == JPEG_EOI) return kErrors["ERR_VID_JPEGDEC_HEADER_LASTBLOCK"];
    // The reader moves past the whole segment however much of it the parser uses, and the parser's
    // copy ends where the segment does.
    JpegReader segment = reader.Segment();
    switch (marker) {
        case JPEG_SOF0:
            return JpegDecParseSOF0(decoder, segment);
        case JPEG_DHT:
            if (const u32 error = JpegDecParseDHT(decoder, segment)) return error;
            // A scan still has to follow the tables, so data that end here are cut off.
            return reader.AtEnd() ? kErrors["ERR_VID_JPEGDEC_DHT_LESS_BYTE"] : 0;
        case JPEG_DQT:
            return JpegDecParseDQT(decoder, segment);
        case JPEG_DRI:
            return JpegDecParseDRI(decoder, segment);
        case JPEG_APP0:
            return JpegDecParseAPP0(decoder, segment);
        case JPEG_APP1:
            return JpegDecParseAPP1(decoder, segment);
        case JPEG_DAC:
            return kErrors["ERR_VID_JPEGDEC_DAC_UNSUPPORT"];
        case JPEG_DHP:
            return kErrors["ERR_VID_JPEGDEC_DHP_UNSUPPORT"];
        case JPEG_EXP:
            return kErrors["ERR_VID_JPEGDEC_EXP_UNSUPPORT"];
        default:
            // DHT lies in this range too, but has its own case above. Other segments, such as
            // comments, are skipped by their length.
            return marker > JPEG_SOF0 && marker <= JPEG_SOF7 ? kErrors["ERR_VID_JPEGDEC_SOF_UNSUPPORT"] : 0;
    }
}

}  // namespace

// Motion-JPEG pictures often leave out the Huffman tables, so tables 0 and 1 return to the
// defaults. Tables 2 and 3, the quantisers and the frame stay as earlier pictures left them.
void JpegDecResetPicture(JpegDecHandle& decoder) {
    decoder.l32FieldMode = JPEG_DEC_FRAME;
    decoder.u16RestartInterval = 0;
    decoder.atDcTable[0] = kJpegLumaDc;
    decoder.atDcTable[1] = kJpegChromaDc;
    decoder.atAcTable[0] = kJpegLumaAc;
    decoder.atAcTable[1] = kJpegChromaAc;
}

u32 JpegDecParseHeaders(JpegDecHandle& decoder, JpegReader& reader, JpegScan& scan) {
    while (!reader.AtEnd()) {
        const u32 marker = reader.Marker();
        if (marker == 0) break;
        // Segment() leaves the reader at the first byte of entropy-coded data, where
        // JpegDecDecodeScan goes on.
        if (marker == JPEG_SOS) return JpegDecParseSOS(decoder, reader.Segment(), scan);
        if (const u32 error = JpegDecParseSegment(decoder, marker, reader)) return error;
    }
    // Tells data that ran out from bytes that stand where a marker should.
    return reader.AtEnd() ? kErrors["ERR_VID_JPEGDEC_HEADER_LESS_BYTE"] : kErrors["ERR_VID_JPEGDEC_UNEXPECTED_BYTE"];
}

}  // namespace orv::jpegdec
