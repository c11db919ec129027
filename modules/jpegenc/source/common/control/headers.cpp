// The quality's quantisers, and what stands in front of the scan.
#include "common/jpeg/annex_k.h"
#include "common/scans/zigzag.h"
#include "jpegenc/include/jpeg_encoder.h"

namespace orv::jpegenc {
namespace {

// The segment length counts its own two bytes, the id and 64 one-byte values. The id's high four
// bits stay 0, which announces 8-bit values. They go out in zigzag order, while the quantiser
// keeps them in raster order.
void JpegEncWriteDQT(JpegWriter& writer, u32 id, const JpegQuantizer& quantizer) {
    writer.JpegEncPutWord(0xFFDB);
    writer.JpegEncPutWord(2 + 1 + 64);
    writer.JpegEncPutByte(id);
    for (const u8 position : kZigzag8x8)
        writer.JpegEncPutByte(quantizer.values[position]);
}

// The high four bits of classAndId tell DC (0) from AC (1); the low four are the table number that
// the scan header refers to.
void JpegEncWriteDHT(JpegWriter& writer, u32 classAndId, const JpegHuffmanTable& table) {
    writer.JpegEncPutWord(0xFFC4);
    writer.JpegEncPutWord(static_cast<u32>(2 + 1 + 16 + table.SymbolCount()));
    writer.JpegEncPutByte(classAndId);
    writer.JpegEncWriteBytes(table.counts, 16);
    writer.JpegEncWriteBytes(table.symbols, table.SymbolCount());
}

}  // namespace

void JpegEncSetQuality(JpegEncHandle& encoder, s32 quality) {
    // Percentage applied to the base tables: 200 at quality 25, 100 at 50, 0 at 100.
    const s32 percent = quality < 50 ? 5000 / quality : 200 - 2 * quality;
    // Rounds and keeps 1 to 255, as 0 cannot divide and a larger value does not fit its byte. At
    // quality 75 a 16 becomes (16 * 50 + 50) / 100 = 8.
    const auto scale = [percent](s32 value) { return Clip3(1, 255, (value * percent + 50) / 100); };
    for (s32 i = 0; i < 64; ++i) {
        encoder.tLuma.Set(i, scale(kJpegLumaQuant[i]));
        encoder.tChroma.Set(i, scale(kJpegChromaQuant[i]));
    }
}

void JpegEncWriteHeaders(JpegWriter& writer, const JpegEncHandle& encoder) {
    static constexpr u8 kStart[] = {0xFF, 0xD8, 0xFF, 0xE0, 0, 16, 'J', 'F', 'I', 'F', 0, 1, 1, 0, 0, 1, 0, 1, 0, 0};
    writer.JpegEncWriteBytes(kStart, sizeof kStart);
    JpegEncWriteDQT(writer, 0, encoder.tLuma);
    JpegEncWriteDQT(writer, 1, encoder.tChroma);
    writer.JpegEncPutWord(0xFFC0);
    writer.JpegEncPutWord(17);
    writer.JpegEncPutByte(8);
    writer.JpegEncPutWord(static_cast<u32>(encoder.l32Height));
    writer.JpegEncPutWord(static_cast<u32>(encoder.l32Width));
    // The luma factors, 0x22 or 0x21, must agree with the order of blocks in JpegEncEncodePicture.
    const u8 components[] = {3, 1, static_cast<u8>(0x20 | encoder.LumaBlockRows()), 0, 2, 0x11, 1, 3, 0x11, 1};
    writer.JpegEncWriteBytes(components, sizeof components);
    JpegEncWriteDHT(writer, 0x00, kJpegLumaDc);
    JpegEncWriteDHT(writer, 0x10, kJpegLumaAc);
    JpegEncWriteDHT(writer, 0x01, kJpegChromaDc);
    JpegEncWriteDHT(writer, 0x11, kJpegChromaAc);
    static constexpr u8 kScan[] = {0xFF, 0xDA, 0, 12, 3, 1, 0x00, 2, 0x11, 3, 0x11, 0, 63, 0};
    writer.JpegEncWriteBytes(kScan, sizeof kScan);
}

}  // namespace orv::jpegenc
