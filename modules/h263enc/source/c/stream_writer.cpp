// The syntax of pictures, GOBs, macroblocks and blocks.
#include "common/mpeg/syntax_reader.h"
#include "common/mpegenc/events.h"
#include "h263enc/include/encoder.h"
#include "h263enc/include/kernels.h"

namespace orv::h263enc {
namespace {

// Writes pictures as bits, from the picture header down to the events of a block. A macroblock's
// header goes first and its blocks follow through the kernel table, whose portable writers come
// back to WriteBlockEvents. Each record remembers the quantiser that the stream last told, so
// macroblocks have to be written in coding order. The table here is built at compile time and
// split by the last flag of an event.
constexpr auto kCodesByLast = [] {
    std::array<EventCodes<12>, 2> codes;
    for (const mpeg::TcoefCode& event : mpeg::kTcoefInterCodes)
        codes[event.last].Set(event.run, event.level, event.code.bits, event.code.length);
    return codes;
}();

// A picture begins like a GOB of number 0.
void WriteStartCode(BitWriter& writer, s32 gob) {
    // Start codes stand at byte boundaries; the 17 bits are 16 zeros and a one.
    writer.ByteAlign();
    writer.Bits(1, 17);
    writer.Bits(static_cast<u32>(gob), 5);
}

void WritePlusType(BitWriter& writer, const H263EncPicHeader& header, bool key) {
    writer.Bits(7, 3);  // extended PTYPE
    writer.Bits(1, 3);  // UFEP: OPPTYPE follows
    writer.Bits(kCustomFormat, 3);
    writer.Bits(0, 11);  // no optional mode
    // The set bit breaks the run of zeros, which could otherwise look like a start code.
    writer.Bits(0b1000, 4);
    writer.Bits(key ? 0 : 1, 3);
    writer.Bits(0, 3);  // RPR, RRU, RTYPE
    writer.Bits(0b001, 3);
    writer.Flag(false);  // CPM
    writer.Bits(2, 4);   // pixels of 12:11
    writer.Bits(header.pwi, 9);
    writer.Flag(true);
    writer.Bits(header.phi, 9);
}

void H263PutIntraCBPCM(BitWriter& writer, u32 type, u32 chromaPattern) {
    PutCode(writer, mpeg::kMcbpcIntraCodes[4 * (type - mpeg::MB_INTRA) + chromaPattern]);
}

void H263PutInterCBPCM(BitWriter& writer, u32 type, u32 chromaPattern) {
    PutCode(writer, mpeg::kMcbpcInterCodes[4 * type + chromaPattern]);
}

// Inter macroblocks use the same codes for the complement: a luma pattern of 0 takes entry 15, one
// of 15 takes entry 0.
void H263PutCBPY(BitWriter& writer, u32 lumaPattern, bool intra) {
    PutCode(writer, mpeg::kCbpyCodes[intra ? lumaPattern : 15 - lumaPattern]);
}

// Differences count modulo 64. From a predictor of -20 to a vector of 20 it is 40, the same entry
// as -24; the reader gets -44 and wraps it to 20.
void H263PutMV(BitWriter& writer, s32 difference) {
    PutCode(writer, kVectorDifferenceCodes[difference & 63]);
}

void H263WriteMBHeader(BitWriter& writer, const H263EncMbRecord& mb, bool key) {
    const bool newQp = mb.qp != mb.streamQp;
    // Relies on each type with a new quantiser coming directly after the one without.
    const u32 type = (mb.intra ? mpeg::MB_INTRA : mpeg::MB_INTER) + newQp;
    if (key)
        H263PutIntraCBPCM(writer, type, mb.pattern & 3);
    else
        H263PutInterCBPCM(writer, type, mb.pattern & 3);
    H263PutCBPY(writer, mb.pattern >> 2, mb.intra);
    // Only the direction is told, so qp must not be more than one away from streamQp.
    if (newQp) writer.Bits(mb.qp > mb.streamQp ? 0b10 : 0b00, 2);  // DQUANT: one step up or down
    if (mb.intra) return;
    H263PutMV(writer, mb.vector.x - mb.predictor.x);
    H263PutMV(writer, mb.vector.y - mb.predictor.y);
}

}  // namespace

void WritePictHeader_c(H263EncHandle& encoder) {
    BitWriter& writer = encoder.writer;
    const u32 qp = static_cast<u32>(encoder.rc.pictureQp);
    WriteStartCode(writer, 0);
    // Being a byte, the count goes from 255 to 0 by itself.
    writer.Bits(encoder.header.temporalReference++, 8);
    writer.Bits(0b10000, 5);  // no split screen, document camera or freeze release
    if (encoder.header.sourceFormat == kCustomFormat) {
        WritePlusType(writer, encoder.header, encoder.key);
        // Here the quantiser comes behind CPM, in the short header before it.
        writer.Bits(qp, 5);
    } else {
        writer.Bits(encoder.header.sourceFormat, 3);
        writer.Flag(!encoder.key);
        writer.Bits(0, 4);  // UMV, SAC, AP, PB
        writer.Bits(qp, 5);
        writer.Flag(false);  // CPM
    }
    writer.Flag(false);  // PEI
}

void WriteGobHeader_c(BitWriter& writer, s32 number, s32 qp) {
    WriteStartCode(writer, number);
    writer.Bits(0, 2);  // GFID
    writer.Bits(static_cast<u32>(qp), 5);
}

void WriteMacroblock(BitWriter& writer, H263EncMbRecord& mb, bool key) {
    // A changed quantiser alone prevents skipping, because a skipped macroblock has no header to
    // tell it.
    const bool skipped = !mb.intra && mb.pattern == 0 && mb.vector == kNoMotion && mb.qp == mb.streamQp;
    if (!key) writer.Flag(skipped);
    if (skipped) return;
    H263WriteMBHeader(writer, mb, key);
    mb.streamQp = mb.qp;
    for (s32 block = 0; block < 6; ++block) {
        // Intra blocks go out even when their pattern bit is clear, as each has a DC.
        if (mb.intra)
            H263EncDspTable.CodeCoeffIntra(writer, mb.levels[block]);
        else if (mpeg::IsCoded(mb.pattern, block))
            H263EncDspTable.H263CodeCoeffInter(writer, mb.levels[block]);
    }
}

void WriteBlockEvents(const s16* levels, u64 scanMask, bool intra, BitWriter& stream) {
    if (intra) stream.Bits(levels[0] == 128 ? 255 : static_cast<u32>(levels[0]), 8);  // 128 is sent as 255
    PutEvents(stream, levels, scanMask, intra, [](BitWriter& writer, u32 last, u32 run, s32 level) {
        // An event without a code of its own takes the escape of 22 bits; the level is then a
        // signed byte, -20 becoming 0xEC.
        if (kCodesByLast[last].Write(writer, run, level)) return;
        const u32 head = (mpeg::kTcoefEscape.bits << 1 | last) << 6 | run;
        writer.Bits(head << 8 | static_cast<u8>(level), 7 + 1 + 6 + 8);  // escape, last, run, level
    });
}

}  // namespace orv::h263enc
