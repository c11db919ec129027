// Entropy decoding and reconstruction.
#include <algorithm>
#include <cstring>

#include "common/scans/zigzag.h"
#include "jpegdec/include/huffman_lookup.h"
#include "jpegdec/include/jpeg_decoder.h"
#include "jpegdec/include/jpeg_idct.h"

namespace orv::jpegdec {
namespace {

// Where the samples of a component go.
struct OutputPlane {
    u8* data;
    ptrdiff_t stride;
    s32 width;
    s32 height;   // decoded rows that are used
    s32 rowStep;  // 2: every other decoded row is left out
};

// What a coding position means: a place in the block and a quantiser.
struct Coefficient {
    u16 raster;
    u16 quant;
};

struct ScanComponent {
    const JpegDecHuffTable* dc;
    const JpegDecHuffTable* ac;
    Coefficient coefficients[64 + 16];  // damaged runs end behind the last position and are taken for it
    u8 u8H;                             // blocks in an MCU
    u8 u8V;
    OutputPlane plane;
    s16 predictor;
};

// What a scan needs besides the instance.
struct WorkArea {
    JpegDecHuffTable dc[4];
    JpegDecHuffTable ac[4];
    alignas(16) s16 block[64];
    u8 samples[64];
};

// The picture is 4:2:0 whatever the file: of 4:2:2, a frame gives every other chroma row, a first field all of its
// chroma rows and a second field none.
OutputPlane PlaceComponent(const JpegDecHandle& decoder, s32 component, u8* picture) {
    const JpegFrame& frame = decoder.tFrame;
    const bool field = decoder.l32FieldMode != JPEG_DEC_FRAME;
    const bool second = decoder.l32FieldMode == JPEG_DEC_SECOND_FIELD;
    const s32 width = component == 0 ? frame.width : frame.width / 2;
    const ptrdiff_t lumaSize = static_cast<ptrdiff_t>(frame.width) * frame.height * (field ? 2 : 1);
    u8* data = picture + (component == 0 ? 0 : component == 1 ? lumaSize : lumaSize * 5 / 4);
    if (component == 0 || frame.HalfChromaHeight()) {
        const s32 height = component == 0 ? frame.height : frame.height / 2;
        return {data + (second ? width : 0), ptrdiff_t{width} * (field ? 2 : 1), width, height, 1};
    }
    if (field) return {data, width, width, second ? 0 : frame.height, 1};
    return {data, width, width, frame.height / 2 * 2, 2};
}

constexpr s32 kBadCode = -1;

// The symbol of a code that is longer than the lookup, or kBadCode.
s32 DecodeLongCode(const JpegDecHuffTable& table, u64 window, s32& length) {
    const u32 code = static_cast<u32>(window >> 48);
    for (length = kLookupBits + 1; length <= 16; ++length)
        if (code < table.limits[length]) return table.symbols[table.offsets[length] + (code >> (16 - length))];
    return kBadCode;
}

inline s32 ReadValue(JpegReader& reader, s32 size) {
    if (size == 0) return 0;
    const s32 value = ExtendJpegValue(static_cast<s32>(reader.Window() >> (64 - size)), size);
    reader.Consume(size);
    return value;
}

// Reads a code with the value behind it; answers the symbol or kBadCode.
inline s32 ReadCode(JpegReader& reader, const JpegDecHuffTable& table, s32& value) {
    reader.Refill();
    const HuffmanEntry entry = table.entries[reader.Window() >> (64 - kLookupBits)];
    value = entry.value;
    s32 symbol = entry.symbol, length = entry.length;
    if (value == 0) {
        if (length == 0) {
            symbol = DecodeLongCode(table, reader.Window(), length);
            if (symbol == kBadCode) return kBadCode;
        }
        reader.Consume(length);
        value = ReadValue(reader, symbol & 15);
    } else {
        reader.Consume(length);
    }
    return symbol;
}

// Answers the coding position of the last coefficient, or kBadCode.
inline s32 JpegDecDecodeACCoefs(JpegReader& reader, const ScanComponent& component, s16 (&block)[64]) {
    s32 last = 0;
    for (s32 position = 1; position < 64; ++position) {
        s32 value;
        const s32 symbol = ReadCode(reader, *component.ac, value);
        if (symbol == kBadCode) return kBadCode;
        if (symbol == 0) break;  // end of block
        position += symbol >> 4;
        last = position;
        const Coefficient coefficient = component.coefficients[position];
        block[coefficient.raster] = static_cast<s16>(value * coefficient.quant);
    }
    return last;
}

// Decodes and dequantises a block; answers the same.
inline s32 DecodeBlock(JpegReader& reader, ScanComponent& component, s16 (&block)[64]) {
    std::fill(std::begin(block), std::end(block), s16{0});
    s32 difference;
    if (ReadCode(reader, *component.dc, difference) == kBadCode) return kBadCode;
    component.predictor = static_cast<s16>(component.predictor + difference);
    block[0] = static_cast<s16>(component.predictor * component.coefficients[0].quant);
    return JpegDecDecodeACCoefs(reader, component, block);
}

// Writes the part of a block that belongs to the picture.
void StorePartialBlock(const OutputPlane& plane, s32 x, s32 y, s32 last, WorkArea& work) {
    const s32 columns = std::min(plane.width - x, 8), rows = std::min(plane.height - y, 8);
    if (columns <= 0 || rows <= 0) return;
    JpegDecIdctFunc(work.block, last, work.samples, 8);
    u8* dst = plane.data + y / plane.rowStep * plane.stride + x;
    for (s32 row = 0; row < rows; row += plane.rowStep, dst += plane.stride)
        std::memcpy(dst, work.samples + 8 * row, static_cast<size_t>(columns));
}

// Transforms a block that was dequantised while it was read, and writes it to its place.
void JpegDecDequantIdctStore(const OutputPlane& plane, s32 x, s32 y, s32 last, WorkArea& work) {
    if (x + 8 <= plane.width && y + 8 <= plane.height && plane.rowStep == 1)
        JpegDecIdctFunc(work.block, last, plane.data + y * plane.stride + x, plane.stride);
    else
        StorePartialBlock(plane, x, y, last, work);
}

class ScanDecoder {
 public:
    ScanDecoder(const JpegDecHandle& decoder, const JpegScan& scan, u8* picture, WorkArea& work);
    u32 Decode(JpegReader& reader, s32 restartInterval);

 private:
    bool JpegDecDecodeMCU(JpegReader& reader, s32 column, s32 row);
    bool DecodeMcus(JpegReader& reader, s32 first, s32 end);

    WorkArea& work_;
    s32 count_;
    ScanComponent components_[3];
    s32 l32McuCols;
    s32 l32McuRows;
};

ScanDecoder::ScanDecoder(const JpegDecHandle& decoder, const JpegScan& scan, u8* picture, WorkArea& work)
    : work_(work), count_(scan.l32ScanCompNum) {
    const JpegFrame& frame = decoder.tFrame;
    for (s32 i = 0; i < scan.l32ScanCompNum; ++i) {
        const JpegScanComponent& selected = scan.components[i];
        const JpegFrameComponent& source = frame.components[selected.component];
        ScanComponent& component = components_[i];
        JpegDecBuildHuffTable(decoder.atDcTable[selected.u8Td], work.dc[selected.u8Td]);
        JpegDecBuildHuffTable(decoder.atAcTable[selected.u8Ta], work.ac[selected.u8Ta]);
        component.dc = &work.dc[selected.u8Td];
        component.ac = &work.ac[selected.u8Ta];
        for (s32 k = 0; k < std::ssize(component.coefficients); ++k) {
            const s32 position = std::min(k, 63);
            component.coefficients[k] = {kZigzag8x8[position], decoder.atQuantTab[source.u8Tq][position]};
        }
        component.u8H = source.u8H;
        component.u8V = source.u8V;
        component.plane = PlaceComponent(decoder, selected.component, picture);
        component.predictor = 0;
    }
    s32 mcuWidth = 16, mcuHeight = 8 * frame.components[0].u8V;
    if (scan.l32ScanCompNum == 1) {
        // Alone, a component has one block in an MCU, and no blocks beyond its own size.
        components_[0].u8H = components_[0].u8V = 1;
        if (scan.components[0].component == 0) mcuWidth = mcuHeight = 8;
    }
    l32McuCols = (frame.width + mcuWidth - 1) / mcuWidth;
    l32McuRows = (frame.height + mcuHeight - 1) / mcuHeight;
}

inline bool ScanDecoder::JpegDecDecodeMCU(JpegReader& reader, s32 column, s32 row) {
    for (s32 i = 0; i < count_; ++i) {
        ScanComponent& component = components_[i];
        for (s32 v = 0; v < component.u8V; ++v)
            for (s32 h = 0; h < component.u8H; ++h) {
                const s32 last = DecodeBlock(reader, component, work_.block);
                if (last == kBadCode) return false;
                JpegDecDequantIdctStore(component.plane, 8 * (column * component.u8H + h),
                                        8 * (row * component.u8V + v), last, work_);
            }
    }
    return !reader.Overrun();
}

// Answers whether the data were all there and good.
bool ScanDecoder::DecodeMcus(JpegReader& shared, s32 first, s32 end) {
    JpegReader reader = shared;
    s32 row = first / l32McuCols, column = first % l32McuCols;
    bool good = true;
    for (s32 mcu = first; mcu < end && good; ++mcu) {
        good = JpegDecDecodeMCU(reader, column, row);
        if (++column == l32McuCols) {
            column = 0;
            ++row;
        }
    }
    shared = reader;
    return good;
}

u32 ScanDecoder::Decode(JpegReader& reader, s32 restartInterval) {
    const s32 total = l32McuCols * l32McuRows;
    s32 interval = restartInterval ? restartInterval : total;
    bool damaged = false;
    for (s32 mcu = 0, expected = 0;;) {
        const s32 end = std::min(total - mcu, interval) + mcu;
        const bool good = DecodeMcus(reader, mcu, end);
        mcu = end;
        if (mcu == total) return good && !damaged ? 0 : kErrors["ERR_VID_JPEGDEC_SCAN_LESS_BYTE"];

        JpegReader ahead = reader;
        const bool unread = ahead.SeekMarker();
        const u32 marker = ahead.Marker();
        if (marker >= JPEG_RST0 && marker <= JPEG_RST7) {
            // The marker's number tells how many intervals are lost: the picture keeps what it held there.
            const s32 lost = (static_cast<s32>(marker) - JPEG_RST0 - expected) & 7;
            damaged |= !good || unread || lost;
            mcu += lost * interval;
            if (mcu >= total) return kErrors["ERR_VID_JPEGDEC_SCAN_LESS_BYTE"];
            expected = (expected + lost + 1) & 7;
            for (ScanComponent& component : components_)
                component.predictor = 0;
            reader = ahead;
        } else if (good && unread) {
            interval = total;  // announced, but the file has none: read on
        } else {
            return kErrors["ERR_VID_JPEGDEC_SCAN_LESS_BYTE"];
        }
    }
}

}  // namespace

u32 JpegDecDecodeScan(const JpegDecHandle& decoder, const JpegScan& scan, JpegReader& reader, u8* picture) {
    auto* ptWork = reinterpret_cast<WorkArea*>(VideoManagerGetFastScratch(decoder.ptMem, sizeof(WorkArea)));
    if (!ptWork) return kErrors["ERR_VID_JPEGDEC_MALLOC_MB_BUF"];
    const u32 result = ScanDecoder(decoder, scan, picture, *ptWork).Decode(reader, decoder.u16RestartInterval);
    VideoManagerFreeFastScratch(decoder.ptMem, ptWork);
    return result;
}

}  // namespace orv::jpegdec
