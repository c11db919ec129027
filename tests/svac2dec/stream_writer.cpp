/*
 * Builds small streams unit by unit and plays them through one decoder instance. A caller joins
 * the results of Header() and Slice() with operator+ and hands them to Decoder. Each unit goes
 * through Unit, which runs a callback over a bit writer and then frames and escapes the result.
 * The fields in a picture header depend on the sequence's switches, so both headers must come from
 * the same Sequence to agree. Decode and Flush share Process, which refreshes output and picture
 * on each call.
 */
#include "stream_writer.h"

#include <random>

#include "common/nal/nal_escape.h"
#include "runtime/include/dec_workers.h"
#include "support/error_names.h"

namespace orv::svac2dec {
namespace {

// Without a stored set the loop reads one distance per reference, so the picture needs at least
// count of them.
void WriteReferences(BitWriter& bits, const Picture& picture, u32 count) {
    bits.Bits(0, 5);  // no reference is released
    bits.Flag(!picture.storedSet);
    bits.Bits(0, 6);  // the place where the set is stored
    for (u32 i = 0; i < count && !picture.storedSet; ++i) {
        // Only the third reference carries a sign; the others are written by magnitude. Distances
        // 1, 2, -4 become 1, 2, a set flag, 4.
        if (i == 2) bits.Flag(picture.distances[i] < 0);
        bits.Bits(static_cast<u32>(std::abs(picture.distances[i])), 6);
    }
    bits.Bits(static_cast<u32>(picture.released.size()), 3);
    for (const u32 distance : picture.released)
        bits.Bits(distance, 6);
    bits.Flag(true);                   // vectors with eighths
    bits.Bits(picture.filterCode, 4);  // one filter for all blocks
}

// Deblocking at a level that depends on the reference, and all three planes of SAO and ALF
void WriteFilters(BitWriter& bits) {
    bits.Bits(30, 6);
    bits.Bits(0, 3);
    bits.Bits(0b10, 2);
    bits.Bits(0b111111, 6);
    bits.Bits(0, 4);  // one luma filter
    for (s32 i = 0; i < kPlanes * kAlfCoefs; ++i)
        bits.Se(i % 5 - 2);
}

// Workers, where there are any, decode pictures of every size.
test::CodecInstance<VidDecoderOps> Open(s32 width, s32 height, s32 workers) {
    // The rule is not tied to an instance, so it has to be in place before the one below is
    // created.
    DecSetWorkerRule(workers > 0 ? DecWorkerRule::kAlways : DecWorkerRule::kNever);
    VidDecThreadItem item = {VID_ITEM_DEC_THREADS, 1, workers};
    VidDecParam param = {};
    param.tCodec.l32MaxWidth = width;
    param.tCodec.l32MaxHeight = height;
    param.tCodec.ptExtension = &item;
    return {SVAC2_DEC, param};
}

}  // namespace

// The left side is taken by value, so a chain such as a + b + c extends one temporary instead of
// copying it at each step.
Bytes operator+(Bytes a, const Bytes& b) {
    a.insert(a.end(), b.begin(), b.end());
    return a;
}

Bytes Unit(s32 type, const Fields& fields) {
    Bytes payload(1 << 16);
    BitWriter bits(payload.data(), std::ssize(payload));
    // The type sits above the two lowest bits: type 3 gives 0x80 | 0x0C = 0x8C.
    bits.Bits(0x80 | static_cast<u32>(type) << 2, 8);
    fields(bits);
    bits.TrailingBits();
    Bytes escaped(2 * payload.size());
    escaped.resize(
        static_cast<size_t>(EscapeNalUnit(payload.data(), bits.Flush(), escaped.data(), std::ssize(escaped))));
    // The start code is added after escaping, which would otherwise break up its zeros.
    return Bytes{0, 0, 1} + escaped;
}

Bytes Sequence::Header() const {
    return Unit(kUnitSequenceHeader, [this](BitWriter& bits) {
        bits.Bits(profile, 8);
        bits.Bits(0, 9);
        bits.Bits(width - 1, 16);
        bits.Bits(height - 1, 16);
        bits.Bits(chromaFormat, 2);
        bits.Bits(bitDepth, 2);
        bits.Bits(references << 3, 6);
        for (const bool flag : {large, tiles, wavefronts, filters, filters, false, temporal})
            bits.Flag(flag);
        if (temporal) bits.Bits(0, 2);
        // A negative ratio means that none is written. Otherwise it takes the upper three of four
        // bits, so it must stay within 0 to 7.
        bits.Flag(svcRatio >= 0);
        if (svcRatio >= 0) bits.Bits(static_cast<u32>(svcRatio) << 1, 4);
    });
}

Bytes Picture::Header(const Sequence& sequence) const {
    return Unit(kUnitPictureHeader, [&](BitWriter& bits) {
        bits.Bits(number, 8);
        if (sequence.temporal) bits.Bits(0, 3);
        bits.Flag(!distances.empty());
        bits.Flag(false);  // one quantiser
        if (!distances.empty()) WriteReferences(bits, *this, sequence.references);
        if (sequence.filters)
            WriteFilters(bits);
        else
            bits.Bits(0, 10);
        bits.Bits(40 << 3, 11);  // the quantiser, without deltas
        if (tileFields) tileFields(bits);
        // Ends the plain part of the header on a byte boundary, where the arithmetic-coded part
        // begins. Unit closes that part with a stop bit of its own.
        bits.TrailingBits();
        // Arithmetic-coded: transform sizes by block, and no updates
        bits.Bits(markerBit ? 0xF0 : 0x70, 8);
        for (s32 i = 0; i < 8; ++i)
            bits.Bits(0, 32);
    });
}

Bytes Slice(u32 noiseSeed, s32 bytes) {
    return Unit(kUnitFirstSlice, [=](BitWriter& bits) {
        std::mt19937 noise(noiseSeed);
        // The mask keeps the top bit of the first noise byte clear, the same bit that markerBit
        // sets in a picture header.
        for (s32 i = 0; i < bytes; ++i)
            bits.Bits(noiseSeed == 0 ? 0 : noise() & (i == 0 ? 0x7F : 0xFF), 8);
    });
}

Decoder::Decoder(s32 width, s32 height, s32 workers)
    : buffer_(static_cast<size_t>(width * height * 3 / 2)), instance_(Open(width, height, workers)) {}

std::string Decoder::Decode(const Bytes& input, u32 flags) {
    VidDecInput record = {};
    record.pu8Stream = input.data();
    record.l32Length = static_cast<s32>(input.size());
    record.u32Flags = flags;
    return Process(record);
}

std::string Decoder::Flush() {
    VidDecInput record = {};
    record.u8Flush = 1;
    return Process(record);
}

std::string Decoder::Process(VidDecInput input) {
    output = {};
    output.pu8Picture = buffer_.data();
    VidDecOutItem valid = {VID_ITEM_DEC_OUT_VALID_AREA, 0, {}, 0};
    output.ptItems = &valid;
    const u32 result = instance_.Process(input, output);
    // The output was cleared before the call, so if no size is set, picture ends up empty rather
    // than keeping the last one.
    picture.assign(buffer_.begin(), buffer_.begin() + output.l32Width * output.l32Height * 3 / 2);
    if (result == 0)
        return std::string(output.l32PictureType == VID_PICTURE_I ? "I" : "P") + (valid.l32ValidArea == 100 ? "" : "?");
    if (result == VID_NO_PICTURE) return "";
    return test::ErrorName(instance_.operations.AnalyzeErrorCode, result, "SVAC2DEC_");
}

}  // namespace orv::svac2dec
