// Coefficients of a macroblock in CABAC slices.
#include "common/h264/cabac_blocks.h"
#include "h264dec/source/common/cabac_syntax.h"
#include "h264dec/source/common/residual.h"

namespace orv::h264dec {
namespace {

using namespace h264::cabac_blocks;

// Reads the positions of the coefficients and returns how many there are. Whether a position has one, and whether that
// was the last, is hard to foresee: one loop reads both kinds of bins, and no branch but its end depends on them.
template <BlockCategory kCategory>
[[gnu::always_inline]] inline u32 ReadPositions(CabacReader& cabac, CabacContext* contexts, bool frame, u8* positions) {
    const u8* const increments = frame ? h264::kSignificantInc8x8Frame : h264::kSignificantInc8x8Field;
    const auto significant = [&](u32 i) {
        return contexts + kSignificant[frame][kCategory] + (kCategory == kLuma8x8 ? increments[i] : i);
    };
    const auto last = [&](u32 i) {
        return contexts + kLast[frame][kCategory] + (kCategory == kLuma8x8 ? h264::kLastInc8x8[i] : i);
    };
    // Starts with the significance bin of position 0. `coded` tells whether the bin before was a
    // significance bin of 1, which makes the current one a last bin. The bins 0, 1, 0, 1, 1 give
    // positions 1 and 2: the second 1 counts position 2, and the final 1 ends the list.
    CabacContext* context = significant(0);
    u32 ranges = context->rangesLps, count = 0, coded = 0;
    for (u32 i = 0; i < kLastPosition<kCategory>;) {
        CabacContext *const behindOne = last(i), *const behindZero = significant(i + 1);
        const u32 bin = cabac.FlatDecision(context, ranges);
        // Written whatever the bin is, to save a branch. The entry stands only if count goes up
        // below; otherwise a later pass or the line behind the loop writes over it.
        positions[count] = static_cast<u8>(i);
        if (coded & bin) return count;
        coded = bin;
        count += bin;
        // After a 1 the position stays, because its last bin comes next; after a 0 of either kind
        // the next position's significance bin follows.
        i += bin ^ 1;
        context = Select(bin, behindOne, behindZero);
        ranges = Select(bin, behindOne->rangesLps, behindZero->rangesLps);
    }
    // No last bin ended the loop, so the final position must hold a coefficient. The stream sends
    // no bins for it.
    positions[count] = kLastPosition<kCategory>;
    return count + 1;
}

// How far a magnitude of at least 2 lies above that.
[[gnu::always_inline]] inline u32 H264DecCabacAbsLevelRest(CabacReader& cabac, CabacContext* context) {
    // The bin that told 1 from larger was read by the caller, so 13 more complete the prefix of
    // 14. Two ones and a zero give 2, hence a magnitude of 4; thirteen ones add an Exp-Golomb
    // suffix.
    constexpr u32 kLongestPrefix = 13;
    u32 ones = 0;
    while (ones < kLongestPrefix && cabac.Decision(context))
        ++ones;
    return ones == kLongestPrefix ? ones + cabac.BypassExpGolomb(0) : ones;
}

// Reads the coefficients of one coded block and hands each to store(scan position, level), the last one first.
template <BlockCategory kCategory, class Store>
[[gnu::always_inline]] inline u32 ReadBlock(CabacReader& cabac, CabacContext* contexts, bool frame, Store store) {
    u8 positions[kLastPosition<kCategory> + 1];
    const u32 count = ReadPositions<kCategory>(cabac, contexts, frame, positions);

    // The contexts follow the number of levels of 1 seen so far, then the number of larger ones.
    constexpr u32 kMaxLarger = kCategory == kChromaDC ? 3 : 4;
    CabacContext* const levels = contexts + kAbsLevel[kCategory];
    // `first` goes 1, 2, 3, 4 with levels of 1 and stays at 4. A larger level sets it to 0, where
    // the test for first > 0 holds it for the rest of the block.
    u32 first = 1, larger = 0;
    for (u32 i = count; i-- > 0;) {
        s32 level = 1;
        if (!cabac.Decision(levels + first)) {
            first += first > 0 && first < 4;
        } else {
            level = 2 + static_cast<s32>(H264DecCabacAbsLevelRest(cabac, levels + 5 + larger));
            larger += larger < kMaxLarger;
            first = 0;
        }
        // A sign bin of 1 gives -1, and (3 ^ -1) + 1 = -3; a bin of 0 leaves the level as it is.
        const s32 sign = -static_cast<s32>(cabac.Bypass());
        store(positions[i], (level ^ sign) - sign);
    }
    return count;
}

// coded_block_flag of a 4x4 block, from the coefficient counts to its left and above it.
[[gnu::always_inline]] inline u32 ReadCodedFlag(CabacReader& cabac, CabacContext* contexts, const s8* cell) {
    return cabac.Decision(contexts + (cell[-1] != 0) + 2 * (cell[-8] != 0));
}

// Returns 1 if the block is coded, for the caller to shift into its flags. An uncoded block leaves
// both its cell and its coefficients untouched, so callers clear the coefficients beforehand. The
// count stored in the cell selects the contexts of the blocks to the right and below.
template <BlockCategory kCategory>
[[gnu::always_inline]] inline u32 ReadBlock4x4(CabacReader& cabac, CabacContext* contexts, bool frame,
                                               const LevelScaler& scaler, s8* cell, s16* coeff) {
    if (!ReadCodedFlag(cabac, contexts + kCodedBlockFlag[kCategory], cell)) return 0;
    // AC blocks leave out the DC coefficient, so their position 0 is entry 1 of the scan.
    const u8* const scan = H264DecScan4x4[frame].data() + (kCategory == kLuma4x4 ? 0 : 1);
    const u32 count = ReadBlock<kCategory>(cabac, contexts, frame, [&](u32 position, s32 level) {
        coeff[scan[position]] = scaler.Scale<4>(level, scan[position]);
    });
    *cell = static_cast<s8>(count);
    return 1;
}

// Serves plain 4x4 blocks and the AC blocks of Intra16x16. The latter must not clear the
// coefficients here, since the DC values are already in place, and for the same reason the coded
// flags are added to those that the DC step set.
template <BlockCategory kCategory>
[[gnu::noinline]] void H264DecCabacResidualLuma4x4(H264DecSliceContext& context, const LevelScaler& scaler) {
    CabacReader cabac(context.tCabac);
    H264DecMBInfo& mb = *context.ptMBInfo;
    const bool frame = context.tPic.l32CurPicStruct == kFrame;
    u32 coded = 0;
    if (kCategory == kLuma4x4) ClearCoefficients<256>(mb.as16Coeff);
    // Takes the lowest set bit first, so blocks go in ascending order. That order matters: coded
    // flags depend on the counts that earlier blocks left in the cache.
    for (u32 blocks = BlocksOfPattern(mb.u8Cbp); blocks != 0; blocks &= blocks - 1) {
        const s32 b = std::countr_zero(blocks);
        coded |= ReadBlock4x4<kCategory>(cabac, context.tCabac.atContext, frame, scaler,
                                         context.as8NnzCache + H264DecCachePos[b], mb.as16Coeff + 16 * b)
                 << b;
    }
    mb.u16LumaCodedFlags |= static_cast<u16>(coded);
}

// No coded flag is read for an 8x8 block: its bit in the pattern alone says that it is present.
// Quadrants whose bit is clear are skipped, and their coefficients are not cleared.
void H264DecCabacResidualLuma8x8(H264DecSliceContext& context, const LevelScaler& scaler) {
    CabacReader cabac(context.tCabac);
    H264DecMBInfo& mb = *context.ptMBInfo;
    const bool frame = context.tPic.l32CurPicStruct == kFrame;
    const u8* const scan = H264DecScan8x8[frame].data();
    for (u32 quadrants = mb.u8Cbp & 15; quadrants != 0; quadrants &= quadrants - 1) {
        const s32 quadrant = std::countr_zero(quadrants);
        s16* const coeff = mb.as16Coeff + 64 * quadrant;
        ClearCoefficients<64>(coeff);
        ReadBlock<kLuma8x8>(cabac, context.tCabac.atContext, frame, [&](u32 position, s32 level) {
            coeff[scan[position]] = scaler.Scale<6>(level, scan[position]);
        });
        s8* const cell = context.as8NnzCache + H264DecCachePos[4 * quadrant];
        // The four cells of the quadrant only need to be nonzero, because ReadCodedFlag tests for
        // nothing else; the true count is dropped.
        cell[0] = cell[1] = cell[8] = cell[9] = 1;
        // Marks all four 4x4 blocks of the quadrant: quadrant 2 sets 0x0F00.
        mb.u16LumaCodedFlags |= static_cast<u16>(15 << 4 * quadrant);
    }
}

// coded_block_flag of a DC block: `bit` in u8CodedDCFlags. Missing neighbours count as coded for intra macroblocks.
bool ReadCodedDCFlag(H264DecSliceContext& context, CabacReader& cabac, BlockCategory category, u32 bit) {
    const u32 missing = IsIntra(context.ptMBInfo->s8MbType);
    const auto coded = [&](H264DecNeighbour which, const H264DecMbNbInfo& record) {
        return context.u8MbAvail & which ? record.u8CodedDCFlags >> bit & 1u : missing;
    };
    const u32 flag = cabac.Decision(kCodedBlockFlag[category] + coded(kNbLeft, *context.ptLeftMbNb) +
                                    2 * coded(kNbTop, *context.ptTopMbNb));
    // Kept in the current record, where macroblocks to the right and below find it as neighbours.
    // Bits are only added, so they must be zero beforehand.
    context.ptCurMbNb->u8CodedDCFlags |= static_cast<u8>(flag << bit);
    return flag != 0;
}

// Must run before the AC blocks, because it assigns the luma flags where they add to them. The
// levels are gathered unscaled, as PlaceLumaDC takes the scaler itself and spreads the results
// over the macroblock's coefficients.
void H264DecCabacResidualLumaDC(H264DecSliceContext& context, const LevelScaler& scaler) {
    CabacReader cabac(context.tCabac);
    H264DecMBInfo& mb = *context.ptMBInfo;
    if (!ReadCodedDCFlag(context, cabac, kLumaDC16x16, 2)) return;
    const bool frame = context.tPic.l32CurPicStruct == kFrame;
    const u8* const scan = H264DecDCScan4x4[frame];
    s16 levels[16] = {};
    ReadBlock<kLumaDC16x16>(cabac, context.tCabac.atContext, frame,
                            [&](u32 position, s32 level) { levels[scan[position]] = static_cast<s16>(level); });
    mb.u16LumaCodedFlags = static_cast<u16>(PlaceLumaDC(levels, scaler, mb.as16Coeff));
}

// Clears both chroma planes, 64 coefficients each, even if neither DC block is coded: the AC step
// relies on that and clears nothing. Positions index the four levels directly, without a scan
// table. Bits 0 and 1 of the chroma flags stand for the two DC blocks.
void H264DecCabacResidualChromaDC(H264DecSliceContext& context, const ChromaScalers& scalers) {
    CabacReader cabac(context.tCabac);
    H264DecMBInfo& mb = *context.ptMBInfo;
    CabacContext* const contexts = context.tCabac.atContext;
    const bool frame = context.tPic.l32CurPicStruct == kFrame;
    ClearCoefficients<128>(mb.as16Coeff + 256);
    for (u32 plane = 0; plane < 2; ++plane) {
        if (!ReadCodedDCFlag(context, cabac, kChromaDC, plane)) continue;
        s16 levels[4] = {};
        ReadBlock<kChromaDC>(cabac, contexts, frame,
                             [&](u32 position, s32 level) { levels[position] = static_cast<s16>(level); });
        PlaceChromaDC(levels, scalers[plane], mb.as16Coeff + 256 + 64 * plane);
        mb.u32ChromaCodedFlags |= 1u << plane;
    }
}

// Runs after the DC step, whose values and flags it keeps. Blocks 0 to 3 belong to the first plane
// and 4 to 7 to the second: block 5 takes scaler 1, coefficients from 336 on and flag bit 13.
[[gnu::noinline]] void H264DecCabacResidualChromaAC(H264DecSliceContext& context, const ChromaScalers& scalers) {
    CabacReader cabac(context.tCabac);
    H264DecMBInfo& mb = *context.ptMBInfo;
    CabacContext* const contexts = context.tCabac.atContext;
    const bool frame = context.tPic.l32CurPicStruct == kFrame;
    for (u32 b = 0; b < 8; ++b) {
        mb.u32ChromaCodedFlags |=
            ReadBlock4x4<kChromaAC>(cabac, contexts, frame, scalers[b >> 2],
                                    context.as8NnzCache + H264DecCachePos[16 + b], mb.as16Coeff + 256 + 16 * b)
            << (8 + b);
    }
}

}  // namespace

// Follows the order of the stream: luma DC, luma blocks, both chroma DC blocks, then chroma AC.
// Intra16x16 reads its DC block whatever the pattern says, so it clears the luma coefficients
// first.
void H264DecCabacResidual(H264DecSliceContext& context) {
    H264DecMBInfo& mb = *context.ptMBInfo;
    const bool intra = IsIntra(mb.s8MbType);
    if (mb.s8MbType == kMbIntra16x16) {
        const LevelScaler scaler = LumaScaler4x4(context, true, mb.u8QpY);
        ClearCoefficients<256>(mb.as16Coeff);
        H264DecCabacResidualLumaDC(context, scaler);
        if (mb.u8Cbp & 15) H264DecCabacResidualLuma4x4<kLumaAC16x16>(context, scaler);
    } else if (mb.u8Cbp & 15) {
        if (mb.u8Transform8x8Flag)
            H264DecCabacResidualLuma8x8(context, LumaScaler8x8(context, intra, mb.u8QpY));
        else
            H264DecCabacResidualLuma4x4<kLuma4x4>(context, LumaScaler4x4(context, intra, mb.u8QpY));
    }
    // The low four bits of the pattern are luma quadrants; above them, 16 means chroma DC alone
    // and 32 means DC and AC. So 0x1F stops after the DC blocks, while 0x2F reads everything.
    if (mb.u8Cbp < 16) return;
    const ChromaScalers scalers = ChromaScalersOf(context, intra);
    H264DecCabacResidualChromaDC(context, scalers);
    if (mb.u8Cbp >= 32) H264DecCabacResidualChromaAC(context, scalers);
}

}  // namespace orv::h264dec
