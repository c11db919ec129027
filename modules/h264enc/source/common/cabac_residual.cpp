// The levels of a macroblock in CABAC slices.
#include <cstdlib>

#include "common/h264/cabac_blocks.h"
#include "h264enc/include/instance.h"
#include "h264enc/include/kernel_parts.h"

namespace orv::h264enc {
namespace {

using namespace h264::cabac_blocks;

// The significance map of a block with at least one level. Collects the levels and returns their number.
template <BlockCategory kCategory>
[[gnu::always_inline]] inline u32 WritePositions(CabacEncoder& coder, CabacState* state, bool frame, const s16* scanned,
                                                 s16* levels) {
    constexpr u32 kEnd = kLastPosition<kCategory>;
    const u8* const increments = frame ? h264::kSignificantInc8x8Frame : h264::kSignificantInc8x8Field;
    CabacState* const significant = state + kSignificant[frame][kCategory];
    CabacState* const isLast = state + kLast[frame][kCategory];
    u32 last = kEnd, count = 0;
    // Needs a level that is not zero, or the index would run below 0.
    while (scanned[last] == 0)
        --last;
    // For levels 5, 0, -1, 0 the last is at 2: position 0 sends 1 and "not last", position 1 sends
    // 0, position 2 sends 1 and "last". Position 3 is not mentioned.
    for (u32 i = 0; i <= last && i < kEnd; ++i) {
        coder.Decision(significant[kCategory == kLuma8x8 ? increments[i] : i], scanned[i] != 0);
        if (scanned[i] == 0) continue;
        coder.Decision(isLast[kCategory == kLuma8x8 ? h264::kLastInc8x8[i] : i], i == last);
        levels[count++] = scanned[i];
    }
    // When no earlier level was marked as the last, a decoder knows that the final position holds
    // one, so no bin is sent for it.
    if (last == kEnd) levels[count++] = scanned[last];
    return count;
}

template <BlockCategory kCategory>
void CabacWriteBlockResidual(H264EncInstance& inst, const s16* scanned) {
    // Works on a copy of the coder, which must be stored back at the end or the bins written here
    // are lost.
    CabacEncoder coder = inst.cabac.coder;
    s16 levels[kLastPosition<kCategory> + 1];
    const u32 count = WritePositions<kCategory>(coder, inst.cabac.state, !inst.picture.field, scanned, levels);

    // The contexts follow the number of levels of 1 so far, then the number of larger ones.
    constexpr u32 kPrefixBins = 14, kFirstOfLaterBins = 5, kMaxLarger = kCategory == kChromaDC ? 3 : 4;
    CabacState* const contexts = inst.cabac.state + kAbsLevel[kCategory];
    u32 first = 1, larger = 0;
    // Levels go out from the highest position down, the reverse of the order in which they were
    // collected.
    for (u32 i = count; i-- > 0;) {
        const u32 aboveOne = static_cast<u32>(std::abs(levels[i])) - 1;
        coder.Decision(contexts[first], aboveOne > 0);
        if (aboveOne == 0) {
            // Counts the ones up to context 4. After the first larger level the index is 0 and
            // stays there.
            first += first > 0 && first < 4;
        } else {
            // A magnitude of 4 has aboveOne = 3: the bin above sends 1, and these send 1, 1, 0.
            // The closing 0 is left out once all 14 prefix bins are ones.
            for (u32 bin = 1; bin <= aboveOne && bin < kPrefixBins; ++bin)
                coder.Decision(contexts[kFirstOfLaterBins + larger], bin < aboveOne);
            // A magnitude of 20 has aboveOne = 19, so 14 ones are followed by an Exp-Golomb code
            // for 5.
            if (aboveOne >= kPrefixBins) coder.BypassExpGolomb(aboveOne - kPrefixBins, 0);
            larger += larger < kMaxLarger;
            first = 0;
        }
        coder.Bypass(levels[i] < 0);
    }
    inst.cabac.coder = coder;
}

// From the counts of the two neighbouring blocks. A missing one counts as coded beside intra macroblocks.
u32 CabacMbCbfCtxIdxInc(const H264EncMBContext& mb, u32 left, u32 top) {
    // kCountUnavailable marks a missing neighbour and must not be taken for a count.
    const auto coded = [&](u32 count) { return count == kCountUnavailable ? IsIntra(mb.mbType) : count != 0; };
    return coded(left) + 2 * coded(top);
}

template <BlockCategory kCategory>
void WriteBlock(H264EncInstance& inst, bool coded, u32 left, u32 top, const s16* scanned) {
    inst.cabac.coder.Decision(inst.cabac.state[kCodedBlockFlag[kCategory] + CabacMbCbfCtxIdxInc(inst.mb, left, top)],
                              coded);
    if (coded) CabacWriteBlockResidual<kCategory>(inst, scanned);
}

template <BlockCategory kCategory>
void WriteDcBlock(H264EncInstance& inst, u32 dcBit, const s16* scanned) {
    const u32 available = inst.mb.neighbourAvail;
    // DC blocks have no entry in the cache of counts, so the neighbours' flags come from the DC
    // bits that SaveRecord put into cbpWord.
    const u32 left = available & kLeft ? (inst.Left().cbpWord & dcBit) != 0 : kCountUnavailable;
    const u32 top = available & kTop ? (inst.Top().cbpWord & dcBit) != 0 : kCountUnavailable;
    WriteBlock<kCategory>(inst, inst.mb.codedDc & dcBit, left, top, scanned);
}

template <BlockCategory kCategory>
void WriteArea(H264EncInstance& inst, const u8* counts, const s16* scanned) {
    // Blocks whose DC is sent separately start at position 1.
    constexpr s32 kStart = kCategory != kLuma4x4;
    for (s32 block = 0; block < 4; ++block) {
        const u8* const count = counts + kAreaInCache[block];
        // The count of the block itself decides its coded flag; those to the left and above choose
        // the context.
        WriteBlock<kCategory>(inst, *count, count[-1], count[-kCacheStride], scanned + 16 * block + kStart);
    }
}

}  // namespace

// The order is fixed by the syntax: luma DC, luma by quadrant, the DC of both chroma planes, then
// the AC of both.
void CabacWriteResidual(H264EncInstance& inst) {
    const H264EncMBContext& mb = inst.mb;
    LoadNonZeroCoeff1(inst);
    if (mb.mbType == kI16x16) WriteDcBlock<kLumaDC16x16>(inst, kCodedLumaDc, mb.lumaDcLevels);
    // Each turn clears the lowest bit that is set, so a pattern of 0b1010 visits quadrants 1 and
    // 3.
    for (u32 rest = mb.cbpLuma; rest; rest &= rest - 1) {
        const s32 quadrant = std::countr_zero(rest);
        const u8* const counts = mb.nzCache + kLumaBlockInCache[4 * quadrant];
        // No coded flag is sent for an 8x8 block, as its pattern bit already tells that it has
        // levels.
        if (mb.transform8x8)
            CabacWriteBlockResidual<kLuma8x8>(inst, mb.lumaLevels[quadrant]);
        else if (mb.mbType == kI16x16)
            WriteArea<kLumaAC16x16>(inst, counts, mb.lumaLevels[quadrant]);
        else
            WriteArea<kLuma4x4>(inst, counts, mb.lumaLevels[quadrant]);
    }
    // Chroma pattern 1 means DC only, and 2 means DC and AC.
    for (s32 plane = 0; plane < 2 && mb.cbpChroma > 0; ++plane)
        WriteDcBlock<kChromaDC>(inst, kCodedCbDc << plane, mb.chromaDcLevels[plane]);
    for (s32 plane = 0; plane < 2 && mb.cbpChroma == 2; ++plane)
        WriteArea<kChromaAC>(inst, mb.nzCache + kChromaInCache[plane], mb.chromaLevels[plane]);
}

}  // namespace orv::h264enc
