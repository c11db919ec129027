// Coding of a picture: headers, one scan of all components, end.
#include <algorithm>
#include <bit>
#include <cstring>

#include "common/jpeg/annex_k.h"
#include "common/scans/zigzag.h"
#include "jpegenc/include/jpeg_encoder.h"

namespace orv::jpegenc {
namespace {

struct HuffmanCode {
    u16 code;
    u16 length;
};

// Indexed by symbol; symbols that the table lacks keep length 0.
struct JpegEncHuffCodeTable {
    HuffmanCode codes[256];
};

constexpr JpegEncHuffCodeTable JpegEncBuildHuffCodes(const JpegHuffmanTable& table) {
    JpegEncHuffCodeTable codes = {};
    ForEachHuffmanCode(table, [&codes](u32 symbol, u32 code, s32 length) {
        codes.codes[symbol] = {static_cast<u16>(code), static_cast<u16>(length)};
    });
    return codes;
}

constexpr JpegEncHuffCodeTable kLumaDcCodes = JpegEncBuildHuffCodes(kJpegLumaDc),
                               kLumaAcCodes = JpegEncBuildHuffCodes(kJpegLumaAc);
constexpr JpegEncHuffCodeTable kChromaDcCodes = JpegEncBuildHuffCodes(kJpegChromaDc),
                               kChromaAcCodes = JpegEncBuildHuffCodes(kJpegChromaAc);

// One plane with its coding state. Rows follow each other without padding, so width is also the
// stride. l32Pred is the DC level of the component's previous block, 0 at the start of the scan.
struct JpegEncComponent {
    const u8* plane;
    s32 width;
    s32 height;
    const JpegQuantizer* ptQuant;
    const JpegEncHuffCodeTable* ptDcCode;
    const JpegEncHuffCodeTable* ptAcCode;
    s32 l32Pred;
};

// Turns bits that stand for coefficients in raster order into bits in coding order, a row at a time.
struct CodingOrder {
    // Indexed by the row and its eight raster bits. Raster bit 8 is row 1, column 0, and third in
    // zigzag order, so rows[1][1] is 1 << 2.
    u64 rows[8][256];
};
constexpr CodingOrder kCodingOrder = [] {
    CodingOrder order = {};
    for (s32 position = 0; position < 64; ++position) {
        const s32 row = kZigzag8x8[position] >> 3, column = kZigzag8x8[position] & 7;
        for (s32 bits = 0; bits < 256; ++bits)
            if (bits >> column & 1) order.rows[row][bits] |= u64{1} << position;
    }
    return order;
}();

// Each row's bits land on coding positions of their own, so eight lookups joined by OR reorder the
// whole mask.
u64 ToCodingOrder(u64 raster) {
    const auto row = [raster](s32 y) { return kCodingOrder.rows[y][raster >> (8 * y) & 255]; };
    return row(0) | row(1) | row(2) | row(3) | row(4) | row(5) | row(6) | row(7);
}

constexpr s32 JpegEncBitLength(s32 magnitude) {
    return std::bit_width(static_cast<u32>(magnitude));
}

// How a value follows its code: in as many bits as its magnitude has, a negative one less 1.
struct ValueBits {
    u16 bits;
    u16 size;
};
struct ValueTable {
    ValueBits values[4096];  // from 0 to 2047, then from -2048 to -1
};
// A negative value sits at 4096 minus its magnitude, which is what value & 4095 gives. For -5 that
// is entry 4091, with size 3 and bits ~5 & 7 = 010. Entry 0 has size 0, so nothing follows its
// code.
constexpr ValueTable kValueTable = [] {
    ValueTable table = {};
    for (s32 magnitude = 1; magnitude < 2048; ++magnitude) {
        const s32 size = JpegEncBitLength(magnitude);
        table.values[magnitude] = {static_cast<u16>(magnitude), static_cast<u16>(size)};
        table.values[4096 - magnitude] = {static_cast<u16>(~magnitude & ((1 << size) - 1)), static_cast<u16>(size)};
    }
    return table;
}();

// Codes a run of zeros and the value behind it; a DC difference passes run 0. The value must lie
// between -2047 and 2047 and the run between 0 and 15. A run of 2 before -3 gives symbol 0x22,
// followed by the bits 00. Code and value take at most 16 + 11 bits, so one JpegEncPutBits call
// can hold them.
inline void JpegEncPutSymbol(JpegWriter& writer, const JpegEncHuffCodeTable& codes, s32 run, s32 value) {
    const ValueBits follow = kValueTable.values[value & 4095];
    const HuffmanCode code = codes.codes[run << 4 | follow.size];
    writer.JpegEncPutBits(u32{code.code} << follow.size | follow.bits, code.length + follow.size);
}

void JpegEncHuffmanBlock(JpegWriter& shared, JpegEncComponent& component, const s16* levels, u64 nonzero) {
    constexpr s32 kEndOfBlock = 0x00, kSixteenZeros = 0xF0;
    const JpegEncHuffCodeTable& ac = *component.ptAcCode;
    // A local copy, since stores through a u8 pointer may alias the shared writer's fields and
    // force them to be reloaded. It has to be copied back at the end, or the bits are lost.
    JpegWriter writer = shared;
    // The DC difference is coded even when it is 0. The predictor then takes the quantised level,
    // the same value that a decoder rebuilds.
    JpegEncPutSymbol(writer, *component.ptDcCode, 0, levels[0] - component.l32Pred);
    component.l32Pred = levels[0];
    s32 next = 1;
    // Visits only nonzero AC levels, lowest coding position first; left & (left - 1) removes the
    // one just coded. Bit 0 is masked out because the DC level is already written.
    for (u64 left = ToCodingOrder(nonzero & ~u64{1}); left; left &= left - 1) {
        const s32 position = std::countr_zero(left);
        s32 run = position - next;
        // A symbol has four bits for the run, so longer ones are split: with next at 3 and
        // position at 20, the run of 17 becomes one sixteen-zeros code and a run of 1.
        for (; run > 15; run -= 16)
            writer.JpegEncPutBits(ac.codes[kSixteenZeros].code, ac.codes[kSixteenZeros].length);
        JpegEncPutSymbol(writer, ac, run, levels[kZigzag8x8[position]]);
        next = position + 1;
    }
    // Needed only when zeros remain. If the level at position 63 was coded, next is 64 and the
    // block ends by itself.
    if (next < 64) writer.JpegEncPutBits(ac.codes[kEndOfBlock].code, ac.codes[kEndOfBlock].length);
    shared = writer;
}

// Samples outside the picture are coded as middle grey.
void JpegEncLoadEdgeBlock(const JpegEncComponent& component, s32 x, s32 y, u8* samples) {
    std::memset(samples, 128, 64);
    // Either count can be 0 or negative for a block wholly outside: with a width of 2, the block
    // at x = 8 has -6 columns. Nothing is copied then and the block stays grey.
    const s32 columns = std::min(component.width - x, 8), rows = std::min(component.height - y, 8);
    for (s32 row = 0; row < rows && columns > 0; ++row)
        std::memcpy(samples + 8 * row, component.plane + static_cast<ptrdiff_t>(y + row) * component.width + x,
                    static_cast<size_t>(columns));
}

void JpegEncEncodeBlock(JpegWriter& writer, JpegEncComponent& component, s32 x, s32 y) {
    alignas(16) s16 levels[64];
    u8 partial[64];
    const u8* samples = component.plane + static_cast<ptrdiff_t>(y) * component.width + x;
    ptrdiff_t stride = component.width;
    // The kernel reads a full 8x8 block, so one that crosses the right or bottom border goes
    // through the padded copy with its own stride of 8.
    if (x + 8 > component.width || y + 8 > component.height) {
        JpegEncLoadEdgeBlock(component, x, y, partial);
        samples = partial;
        stride = 8;
    }
    const u64 nonzero = JpegEncBlockFunc(samples, stride, *component.ptQuant, levels);
    JpegEncHuffmanBlock(writer, component, levels, nonzero);
}

}  // namespace

// Expects the Y, U and V planes one behind the other without gaps. The handle is not changed;
// predictors live in atComp and start at 0 for each picture.
u32 JpegEncEncodePicture(const JpegEncHandle& encoder, const u8* picture, JpegWriter& writer) {
    const s32 width = encoder.l32Width, height = encoder.l32Height;
    const s32 lumaRows = encoder.LumaBlockRows();
    const s32 chromaWidth = width / 2, chromaHeight = height / lumaRows;
    const u8* u = picture + static_cast<ptrdiff_t>(width) * height;
    const u8* v = u + static_cast<ptrdiff_t>(chromaWidth) * chromaHeight;
    JpegEncComponent atComp[3] = {
        {picture, width, height, &encoder.tLuma, &kLumaDcCodes, &kLumaAcCodes, 0},
        {u, chromaWidth, chromaHeight, &encoder.tChroma, &kChromaDcCodes, &kChromaAcCodes, 0},
        {v, chromaWidth, chromaHeight, &encoder.tChroma, &kChromaDcCodes, &kChromaAcCodes, 0}};

    JpegEncWriteHeaders(writer, encoder);
    // Each step codes one MCU: the luma blocks row by row, then one block of U and one of V. At x
    // = 32, y = 16 in 4:2:0 the chroma blocks start at 16, 8.
    for (s32 y = 0; y < height; y += 8 * lumaRows)
        for (s32 x = 0; x < width; x += 16) {
            for (s32 row = 0; row < lumaRows; ++row) {
                JpegEncEncodeBlock(writer, atComp[0], x, y + 8 * row);
                JpegEncEncodeBlock(writer, atComp[0], x + 8, y + 8 * row);
            }
            JpegEncEncodeBlock(writer, atComp[1], x / 2, y / lumaRows);
            JpegEncEncodeBlock(writer, atComp[2], x / 2, y / lumaRows);
        }
    // The end marker has to start on a byte boundary and must not be stuffed, so the waiting bits
    // go out first.
    writer.JpegEncFinish();
    writer.JpegEncPutWord(0xFFD9);
    // One test at the end is enough, because a full writer stays full. A stream that ends exactly
    // at the limit counts as full too.
    return writer.Full() ? kErrors["ERR_VID_JPEGENC_STREAM_BUFFER_FULL"] : 0;
}

}  // namespace orv::jpegenc
