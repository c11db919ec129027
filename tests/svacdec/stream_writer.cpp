/*
 * Builds small streams in memory for the decoder tests. A syntax callback writes its fields
 * through a BitWriter, Payload turns them into bytes, and Unit adds the header, escapes the result
 * and puts a start code in front. Parameter sets and slices are made this way and joined with
 * operator+. The same Sequence must go to all of them, since its field and region settings decide
 * which syntax elements are present.
 */
#include "stream_writer.h"

#include "common/nal/nal_escape.h"

namespace orv::svacdec {
namespace {

void WriteWeights(BitWriter& writer, s32 lumaOffset) {
    writer.Flag(true);
    writer.Bits(1, 2);
    for (const s32 offset : {lumaOffset, 0}) {
        writer.Bits(32, 8);
        // The cast keeps the low 8 bits in two's complement, so -1 is written as 255.
        writer.Bits(static_cast<u8>(offset), 8);
        writer.Flag(true);
    }
    writer.Flag(false);  // no flags in macroblocks
}

void WriteSliceHeader(BitWriter& writer, const Sequence& sequence, const Slice& slice) {
    writer.Ue(0);
    writer.Bits(slice.frameNum, 8);
    if (slice.idr) writer.Ue(0);
    if (sequence.fields) writer.Flag(slice.structure != kFrame);
    // A field slice needs a sequence with fields; otherwise this flag would follow without the one
    // that announces it.
    if (slice.structure != kFrame) writer.Flag(slice.structure == kBottomField);
    writer.Ue(slice.firstMb);
    writer.Ue(slice.type);
    if (slice.type != kSliceI) writer.Flag(false);  // macroblocks name their references
    writer.Flag(false);                             // and change the quantiser
    writer.Se(0);
    if (slice.type != kSliceI) WriteWeights(writer, slice.brighter);
}

}  // namespace

Bytes operator+(Bytes first, const Bytes& second) {
    first.insert(first.end(), second.begin(), second.end());
    return first;
}

Bytes Payload(const Syntax& syntax) {
    // The syntax has to fit in these 16384 bytes. The buffer is cut afterwards to the length that
    // Flush returns.
    Bytes bytes(1 << 14);
    BitWriter writer(bytes.data(), std::ssize(bytes));
    syntax(writer);
    writer.TrailingBits();
    bytes.resize(static_cast<size_t>(writer.Flush()));
    return bytes;
}

Bytes Unit(u32 header, const Syntax& syntax) {
    const Bytes raw = Bytes{static_cast<u8>(header)} + Payload(syntax);
    // Escaping adds at most one byte for every two, so twice the size is enough. The start code is
    // added later, or it would be escaped too.
    Bytes escaped(2 * raw.size());
    escaped.resize(
        static_cast<size_t>(EscapeNalUnit(raw.data(), std::ssize(raw), escaped.data(), std::ssize(escaped))));
    return Bytes{0, 0, 0, 1} + escaped;
}

Bytes Sps(const Sequence& sequence) {
    return Unit(kUnitSps << 2, [&](BitWriter& writer) {
        writer.Bits(sequence.profile << 8, 16);
        writer.Ue(0);
        writer.Bits(0b0111, 4);  // 4:2:0 with 8 bits
        writer.Ue(sequence.columns - 1);
        // With fields the height is counted in pairs of rows, so rows should be even: 4 rows are
        // written as 2 - 1 = 1.
        writer.Ue(sequence.rows / (sequence.fields ? 2 : 1) - 1);
        writer.Flag(!sequence.fields);
        writer.Flag(!sequence.regions.empty());
        writer.Bits(0, 2);
    });
}

Bytes Pps(const Sequence& sequence) {
    return Unit(kUnitPps << 2, [&](BitWriter& writer) {
        writer.Bits(0b110, 3);  // both ids are 0, slices have data
        writer.Bits(sequence.qp, 6);
        // This part must be present exactly when Sps has set its flag for regions.
        if (!sequence.regions.empty()) {
            writer.Ue(static_cast<u32>(sequence.regions.size()));
            writer.Flag(true);
            writer.Bits(sequence.qp, 6);
        }
        for (const auto& [first, last] : sequence.regions) {
            writer.Ue(first);
            writer.Ue(last);
        }
        writer.Bits(0b011, 3);  // weights, no deblocking
    });
}

void WriteDcMacroblock(BitWriter& writer, u32 pattern) {
    writer.Ue(1 + pattern);
    writer.Bits(0b1111, 4);
    writer.Ue(0);
}

Bytes SliceUnit(const Sequence& sequence, const Slice& slice) {
    const u32 all = sequence.columns * sequence.rows / (slice.structure == kFrame ? 1 : 2);
    // Zero macroblocks means all from firstMb to the end of the picture. For 4 columns and 4 rows
    // a field has 8, so a slice starting at 3 gets 5.
    const u32 mbs = slice.mbs ? slice.mbs : all - slice.firstMb;
    const u32 header = slice.reference << 6 | (slice.idr ? kUnitIdrSlice : kUnitSlice) << 2 | slice.encrypted << 1;
    return Unit(header, [&](BitWriter& writer) {
        WriteSliceHeader(writer, sequence, slice);
        if (slice.data) return slice.data(writer);
        if (slice.type != kSliceI) return writer.Ue(mbs);
        for (u32 i = 0; i < mbs; ++i)
            WriteDcMacroblock(writer);
    });
}

Bytes KeyPicture(const Sequence& sequence) {
    return Sps(sequence) + Pps(sequence) + SliceUnit(sequence, {.type = kSliceI, .idr = true});
}

}  // namespace orv::svacdec
