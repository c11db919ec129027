// The syntax of macroblocks and blocks.
#include "common/mpeg/mpeg2_codes.h"
#include "common/mpeg/syntax_reader.h"
#include "common/mpegenc/events.h"
#include "mpeg2enc/include/encoder.h"
#include "mpeg2enc/include/kernels.h"

namespace orv::mpeg2enc {
namespace {

using namespace mpeg;

// Built at compile time from the list of table zero. Events that the list lacks make Write answer
// false and take the escape.
constexpr auto kEventCodes = [] {
    EventCodes<40> codes;
    for (const Mpeg2CoefficientCode& event : kMpeg2CoefficientsZero)
        codes.Set(event.run, event.level, event.code.bits, event.code.length);
    return codes;
}();

// Indexed by the macroblock's flags, with room for combinations up to and including the quantiser
// flag. Combinations without a P type stay empty codes, so FlagsOf must not produce them.
constexpr auto kPTypeCodesByFlags = [] {
    std::array<VlcCode, 2 * MPEG2_MB_QUANT> codes = {};
    for (const Mpeg2MbTypeCode& type : kMpeg2MbTypesP)
        codes[type.flags] = type.code;
    return codes;
}();

// The table's index is the increment less one. With 40 skipped, one escape stands for 33 and entry
// 7 tells an increment of 8, together 41.
void Mpeg2EncWriteMBAddrInc(BitWriter& writer, s32 skipped) {
    for (; skipped >= 33; skipped -= 33)
        PutCode(writer, kMpeg2AddressEscape);
    PutCode(writer, kMpeg2AddressIncrementCodes[skipped]);
}

void Mpeg2EncWriteMBType(BitWriter& writer, u32 flags, bool key) {
    PutCode(writer, key ? kMpeg2MbTypesI[0].code : kPTypeCodesByFlags[flags]);
    // Both fields are present because the picture header writes frame_pred_frame_dct as 0; the two
    // places must change together.
    if (flags & MPEG2_MB_FORWARD) writer.Bits(2, 2);                      // frame_motion_type: frame
    if (flags & (MPEG2_MB_INTRA | MPEG2_MB_PATTERN)) writer.Flag(false);  // dct_type: frame
}

// With f_code 1 the codes are the shorter ones of H.263.
void Mpeg2EncWriteMotionVector(BitWriter& writer, s32 difference) {
    // The mask turns negative differences into the upper half of the table: -1 becomes 63.
    PutCode(writer, kVectorDifferenceCodes[WrapComponent(difference, 5) & 63]);
}

// The levels from place `first` of the scan on, and the end of the block.
void Mpeg2EncWriteRunLevel(BitWriter& stream, const s16* levels, u32 first) {
    PutEvents(stream, levels, Mpeg2EncDspTable.ScanMask(levels), first, [](BitWriter& writer, u32, u32 run, s32 level) {
        if (kEventCodes.Write(writer, run, level)) return;
        // The level goes out as 12 bits in two's complement: -50 becomes 0xFCE.
        const u32 head = kMpeg2CoefficientEscape.bits << 6 | run;
        writer.Bits(head << 12 | static_cast<u32>(level & 0xFFF), 6 + 6 + 12);  // escape, run, level
    });
    // Intra blocks end with this code too, since the picture header leaves intra_vlc_format 0.
    PutCode(stream, kMpeg2EndOfBlockZero);
}

// The DC goes out as a difference from the block before it of the same component, so the run and
// level events begin at place 1.
void Mpeg2EncWriteIntraBlock(BitWriter& writer, const s16* levels, bool luma, s16& predictor) {
    PutDcDifference(writer, luma ? kMpeg2DcSizeLumaCodes : kMpeg2DcSizeChromaCodes, levels[0] - predictor);
    predictor = levels[0];
    Mpeg2EncWriteRunLevel(writer, levels, 1);
}

void Mpeg2EncWriteInterBlock(BitWriter& writer, const s16* levels) {
    // An inter block that opens with a level of 1 or -1 at place 0 has a two-bit code, 2 or 3. No
    // end of block can come first in a coded block, so this is not ambiguous. Otherwise nothing is
    // written here and the events begin at place 0.
    const bool shortFirst = std::abs(levels[0]) == 1;
    writer.Bits(shortFirst ? 2u + (levels[0] < 0) : 0u, shortFirst ? 2 : 0);
    Mpeg2EncWriteRunLevel(writer, levels, shortFirst);
}

// A pattern of 0 is forbidden, so a macroblock with nothing else to tell tells its vector.
u32 FlagsOf(const Mpeg2EncMBInfo& mb) {
    if (mb.intra) return MPEG2_MB_INTRA;
    if (mb.pattern == 0) return MPEG2_MB_FORWARD;
    return mb.vector == kNoMotion ? MPEG2_MB_PATTERN : MPEG2_MB_FORWARD | MPEG2_MB_PATTERN;
}

}  // namespace

void Mpeg2EncWriteMacroblock(BitWriter& writer, SliceContext& slice, const Mpeg2EncMBInfo& mb, bool key, bool atEdge) {
    if (!mb.intra && mb.pattern == 0 && mb.vector == kNoMotion && !atEdge) {
        // Decoders reset both kinds of predictors at a skipped macroblock, so all but the count
        // falls back to the defaults.
        slice = {.skipped = slice.skipped + 1};
        return;
    }
    const u32 flags = FlagsOf(mb);
    Mpeg2EncWriteMBAddrInc(writer, slice.skipped);
    Mpeg2EncWriteMBType(writer, flags, key);
    if (mb.intra) {
        // Blocks 0 to 3 share predictor 0; blocks 4 and 5 take 1 and 2.
        for (s32 block = 0; block < 6; ++block)
            Mpeg2EncWriteIntraBlock(writer, mb.levels[block], block < 4, slice.dcPredictors[std::max(block - 3, 0)]);
        // The DC predictors must outlast an intra macroblock, so the context is not replaced as a
        // whole here.
        slice.skipped = 0;
        slice.predictor = kNoMotion;
        return;
    }
    if (flags & MPEG2_MB_FORWARD) {
        Mpeg2EncWriteMotionVector(writer, mb.vector.x - slice.predictor.x);
        Mpeg2EncWriteMotionVector(writer, mb.vector.y - slice.predictor.y);
    }
    if (mb.pattern != 0) PutCode(writer, kMpeg2PatternCodes[mb.pattern]);
    for (s32 block = 0; block < 6; ++block)
        if (mpeg::IsCoded(mb.pattern, block)) Mpeg2EncWriteInterBlock(writer, mb.levels[block]);
    // This also clears the skip count and the DC predictors. When no vector was written, mb.vector
    // is kNoMotion, which is what decoders then assume.
    slice = {.predictor = mb.vector};
}

}  // namespace orv::mpeg2enc
