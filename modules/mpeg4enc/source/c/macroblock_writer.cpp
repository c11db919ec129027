// The syntax of macroblocks and blocks.
#include "common/mpeg/syntax_reader.h"
#include "common/mpegenc/events.h"
#include "mpeg4enc/include/encoder.h"
#include "mpeg4enc/include/kernels.h"

namespace orv::mpeg4enc {
namespace {

// Writes the syntax of a macroblock: its type and coded-block pattern, then vectors or DC
// differences, then the events of the coded blocks. The code tables are built at compile time and
// already include the first two escapes, so most of the work at run time is a lookup by last, run
// and level. The macroblock functions reach the event writer through the kernel table, which must
// be filled by then.
constexpr s32 kLargestEscapedLevel = 54;  // twice the largest of the standard's tables
using CodesByLast = std::array<EventCodes<kLargestEscapedLevel>, 2>;

// The standard's codes, and what the first two escapes make of them: a larger level, or else a longer run.
consteval CodesByLast InitVlcTables_c(std::span<const mpeg::TcoefCode> table, const mpeg::TcoefLimits& limits) {
    constexpr u32 kEscape = mpeg::kTcoefEscape.bits, kEscapeLength = mpeg::kTcoefEscape.length;
    CodesByLast codes;
    for (const auto& [code, last, run, level] : table) {
        // Runs past the table's largest for this level are coded as the remainder: if that largest
        // is 14, run 0 here stands for run 15. Runs of 64 or more cannot occur in a block and are
        // left out.
        const s32 longerRun = run + limits.rmax[last][level] + 1;
        if (longerRun < 64)
            codes[last].Set(longerRun, level, (kEscape << 2 | 2) << code.length | code.bits,
                            kEscapeLength + 2 + code.length);
    }
    // This pass comes second so that an event which both escapes can express ends up with the
    // larger-level form.
    for (const auto& [code, last, run, level] : table) {
        // If the largest level for a run is 27, level 28 is written as the escape and the code of
        // level 1.
        codes[last].Set(run, level + limits.lmax[last][run], kEscape << 1 << code.length | code.bits,
                        kEscapeLength + 1 + code.length);
        codes[last].Set(run, level, code.bits, code.length);
    }
    return codes;
}

constexpr CodesByLast kIntraCodes = InitVlcTables_c(mpeg::kTcoefIntraCodes, mpeg::kTcoefIntraLimits);
constexpr CodesByLast kInterCodes = InitVlcTables_c(mpeg::kTcoefInterCodes, mpeg::kTcoefInterLimits);

void BsSkipMB_c(BitWriter& writer) {
    writer.Flag(true);  // not_coded
}

}  // namespace

void WriteBlockEvents(const s16* levels, u64 scanMask, bool intra, BitWriter& stream) {
    const CodesByLast& codes = intra ? kIntraCodes : kInterCodes;
    PutEvents(stream, levels, scanMask, intra, [&codes](BitWriter& writer, u32 last, u32 run, s32 level) {
        if (codes[last].Write(writer, run, level)) return;
        // The third escape; the level stands between two markers.
        const u32 head = ((mpeg::kTcoefEscape.bits << 2 | 3) << 1 | last) << 6 | run;
        // The head takes 16 bits: 7 of escape, 2 that select this form, last, and 6 of run. The 14
        // below it are a marker, the level as 12 bits of two's complement, and a marker.
        writer.Bits(head << 14 | 1 << 13 | static_cast<u32>(level & 0xFFF) << 1 | 1, 30);
    });
}

void BsWriteMB_Intra(BitWriter& writer, const Mp4EncMbInfo& mb, bool key) {
    const u32 chromaPattern = mb.pattern & 3;
    if (!key) writer.Flag(false);  // not_coded
    PutCode(writer,
            key ? mpeg::kMcbpcIntraCodes[chromaPattern] : mpeg::kMcbpcInterCodes[4 * mpeg::MB_INTRA + chromaPattern]);
    writer.Flag(false);  // ac_pred_flag
    // Intra macroblocks index this table with the luma pattern itself, inter ones with its
    // complement. With block 0 alone coded the pattern's upper bits are 8, so the index is 8 here
    // and 7 there.
    PutCode(writer, mpeg::kCbpyCodes[mb.pattern >> 2]);
    for (s32 block = 0; block < 6; ++block) {
        // Differences of 8-bit samples are too small for the marker that follows large ones.
        PutDcDifference(writer, block < 4 ? mpeg::kDcSizeLumaCodes : mpeg::kDcSizeChromaCodes, mb.levels[block][0]);
        if (mpeg::IsCoded(mb.pattern, block)) Mp4EncDspTable.MP4EncBsWriteIntraBlockResidual(mb.levels[block], writer);
    }
}

void BsWriteMB_Inter(BitWriter& writer, const Mp4EncMbInfo& mb) {
    // A skipped macroblock carries no vector and the decoder takes zero, so the test is on the
    // vector itself and not on its difference from the predictor.
    if (mb.type == mpeg::MB_INTER && mb.vectors[0] == kNoMotion && mb.pattern == 0) return BsSkipMB_c(writer);
    writer.Flag(false);  // not_coded
    PutCode(writer, mpeg::kMcbpcInterCodes[4 * mb.type + (mb.pattern & 3)]);
    PutCode(writer, mpeg::kCbpyCodes[15 - (mb.pattern >> 2)]);
    for (s32 block = 0; block < (mb.type == mpeg::MB_INTER4V ? 4 : 1); ++block) {
        // Differences wrap modulo 64. From predictor -20 to vector 20 the difference is 40, which
        // shares its code with -24; the decoder reaches -44 and wraps it back to 20.
        PutCode(writer, kVectorDifferenceCodes[(mb.vectors[block].x - mb.predictors[block].x) & 63]);
        PutCode(writer, kVectorDifferenceCodes[(mb.vectors[block].y - mb.predictors[block].y) & 63]);
    }
    for (s32 block = 0; block < 6; ++block)
        if (mpeg::IsCoded(mb.pattern, block)) Mp4EncDspTable.MP4EncBsWriteInterBlockResidual(mb.levels[block], writer);
}

}  // namespace orv::mpeg4enc
