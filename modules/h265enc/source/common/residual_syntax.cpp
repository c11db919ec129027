// Levels are written in groups of 4x4, from the last one that is not 0 backwards.
#include "h265enc/include/residual_syntax.h"

#include <algorithm>
#include <bit>
#include <cstdlib>
#include <cstring>

#include "common/h265/scans.h"

namespace orv::h265enc {
namespace {

using namespace h265;

// Writes the CABAC syntax of one block of quantized levels. CodeCoeffNxN gives BlockWriter a copy
// of the coder and stores the returned one, while the context states change in place. Write finds
// the last group with levels and walks backwards from it; each group that is not skipped is
// gathered in scan order, then its significance, flags, signs and remainders are written. Two
// things pass from group to group: which groups are coded, and whether the previous one had a
// level flagged above 1. The block must hold at least one level that is not 0.
struct Group {
    s32 x, y;         // in groups
    s16 levels[16];   // in scan order
    u32 significant;  // a bit for each of them
};

class BlockWriter {
 public:
    BlockWriter(H265EncCabac& cabac, const s16* levels, s32 log2Size, bool chroma, s32 scanIndex)
        : coder_(cabac.coder),
          states_(cabac.states),
          levels_(levels),
          log2Size_(log2Size),
          chroma_(chroma),
          scanIndex_(scanIndex) {}

    [[gnu::always_inline]] CabacEncoder Write() {
        const ScanPosition* const groups = ScanOrder(scanIndex_, log2Size_ - 2);
        s32 last = (1 << 2 * (log2Size_ - 2)) - 1;
        // Group 0 is not tested: if no other group has levels, it must have them.
        while (last > 0 && !HasLevels(groups[last]))
            --last;
        for (s32 i = last; i >= 0; --i) {
            const ScanPosition at = groups[i];
            // Both neighbours come earlier in the backward walk, so their bits are final. Past the
            // right or lower border the bits read as 0.
            const u32 right = codedGroups_[at.y] >> (at.x + 1) & 1, below = codedGroups_[at.y + 1] >> at.x & 1;
            const u32 neighbours = right | below << 1;
            // The last group surely has levels and the one at the origin counts as coded even when
            // empty, so neither gets a flag.
            const bool flagged = i > 0 && i < last;
            if (flagged) {
                const bool coded = HasLevels(at);
                Bin(coded, kCtxCodedSubBlockFlag + (chroma_ ? 2 : 0) + (neighbours != 0));
                if (!coded) continue;
            }
            codedGroups_[at.y] |= static_cast<u8>(1 << at.x);
            const Group group = Gather(at);
            s32 end = 16;
            // The coordinates already tell the last level, so significance starts below it. With
            // significant = 0b10011 the last index is 4 and positions 3 to 0 remain.
            if (i == last) {
                end = static_cast<s32>(std::bit_width(group.significant)) - 1;
                CodeLastSignificantXY(group, end);
            }
            CodeSignificance(group, neighbours, end, flagged);
            // Only the group at the origin can be empty here.
            if (group.significant) CodeLevels(group);
        }
        return coder_;
    }

 private:
    [[gnu::always_inline]] void Bin(bool bin, s32 context) { coder_.Decision(states_[context], bin); }

    // A row of levels is 1 << log2Size long. In a 16x16 block, group (1, 2) starts at 4 * (32 + 1)
    // = 132, which is row 8, column 4.
    const s16* Corner(ScanPosition group) const { return levels_ + 4 * ((group.y << log2Size_) + group.x); }

    bool HasLevels(ScanPosition group) const {
        u64 any = 0;
        for (s32 y = 0; y < 4; ++y) {
            u64 row;
            // Reads four 16-bit levels at once; memcpy asks for no alignment.
            std::memcpy(&row, Corner(group) + (y << log2Size_), sizeof(row));
            any |= row;
        }
        return any != 0;
    }

    [[gnu::always_inline]] Group Gather(ScanPosition at) const {
        const ScanPosition* const scan = ScanOrder(scanIndex_, 2);
        const s16* const corner = Corner(at);
        Group group = {at.x, at.y, {}, 0};
        // Counting down shifts position 0 into bit 0, so bit n stands for levels[n].
        for (s32 n = 15; n >= 0; --n) {
            group.levels[n] = corner[(scan[n].y << log2Size_) + scan[n].x];
            group.significant = 2 * group.significant + (group.levels[n] != 0);
        }
        return group;
    }

    // A coordinate's prefix counts half octaves; the suffix holds its bits below the upper two.
    [[gnu::always_inline]] void CodeLastSignificantXY(const Group& group, s32 index) {
        const ScanPosition within = ScanOrder(scanIndex_, 2)[index];
        u32 position[] = {static_cast<u32>(4 * group.x + within.x), static_cast<u32>(4 * group.y + within.y)};
        // For the vertical scan the coordinates are written in swapped order.
        if (scanIndex_ == kScanVertical) std::swap(position[0], position[1]);
        const auto suffixBits = [](u32 value) { return static_cast<u32>(std::bit_width(value >> 2)); };
        const s32 offset = chroma_ ? 15 : 3 * (log2Size_ - 2) + ((log2Size_ - 1) >> 2);
        const s32 shift = chroma_ ? log2Size_ - 2 : (log2Size_ + 1) >> 2;
        for (s32 i = 0; i < 2; ++i) {
            const u32 bits = suffixBits(position[i]);
            // Position 13 has 2 suffix bits and prefix 2 * 2 + 3 = 7; its suffix is 13 & 3 = 1.
            // Positions below 4 are their own prefix.
            const s32 prefix = static_cast<s32>(2 * bits + (position[i] >> bits));
            const s32 first = (i == 0 ? kCtxLastXPrefix : kCtxLastYPrefix) + offset;
            // Truncated unary: the greatest prefix has no closing 0. In a 32x32 block, position 31
            // gives prefix 9 and is written as nine ones.
            for (s32 bin = 0; bin < std::min(prefix + 1, 2 * log2Size_ - 1); ++bin)
                Bin(bin < prefix, first + (bin >> shift));
        }
        // Both suffixes follow both prefixes, so this can't be merged into the loop above.
        for (const u32 value : position)
            coder_.BypassBins(value & ((1u << suffixBits(value)) - 1), suffixBits(value));
    }

    // Of the positions below `end`. That of the first is left out when the group's flag has told it.
    [[gnu::always_inline]] void CodeSignificance(const Group& group, u32 neighbours, s32 end, bool flagged) {
        const bool firstGroup = group.x == 0 && group.y == 0;
        const u8* const increments = SignificanceIncrements(scanIndex_, log2Size_, neighbours);
        const s32 component = kCtxSigCoeffFlag + (chroma_ ? kChromaSignificance : 0);
        const s32 first = component + SignificanceOffset(scanIndex_, log2Size_, chroma_, firstGroup);
        for (s32 n = end - 1; n > 0; --n)
            Bin(group.significant >> n & 1, first + increments[n]);
        // A flagged group has a level somewhere; if positions 15 to 1 are all 0, it must be at
        // position 0. Nothing is written either when the last level is itself at position 0.
        if (end > 0 && !(flagged && group.significant == 1))
            Bin(group.significant & 1, firstGroup ? component : first + increments[0]);
    }

    [[gnu::always_inline]] void CodeLevels(const Group& group) {
        constexpr s32 kFlagged = 8;  // so many levels tell whether they exceed 1
        s32 magnitudes[16], count = 0;
        u32 signs = 0;
        // Takes the highest bit first, so levels come out in reverse scan order and the first sign
        // ends up highest. Levels 1, -1 and -3 at positions 2, 0 and 5 give magnitudes 3, 1, 1 and
        // signs 0b101.
        for (u32 left = group.significant; left != 0;) {
            const u32 n = static_cast<u32>(std::bit_width(left)) - 1;
            left ^= 1u << n;
            signs = 2 * signs + (group.levels[n] < 0);
            magnitudes[count++] = std::abs(group.levels[n]);
        }

        const s32 set = (!chroma_ && (group.x | group.y) ? 2 : 0) + hadGreater1_;
        s32 firstGreater1 = -1;
        for (s32 i = 0; i < std::min(count, kFlagged); ++i) {
            // The model rises 1, 2, 3, 3 until a level exceeds 1, then stays 0. Magnitudes 1, 1,
            // 2, 1 use models 1, 2, 3, 0.
            const s32 model = firstGreater1 >= 0 ? 0 : std::min(i + 1, 3);
            Bin(magnitudes[i] > 1, kCtxGreater1Flag + (chroma_ ? 16 : 0) + 4 * set + model);
            if (firstGreater1 < 0 && magnitudes[i] > 1) firstGreater1 = i;
        }
        hadGreater1_ = firstGreater1 >= 0;
        if (hadGreater1_) Bin(magnitudes[firstGreater1] > 2, kCtxGreater2Flag + (chroma_ ? 4 : 0) + set);
        coder_.BypassBins(signs, static_cast<u32>(count));

        u32 rice = 0;
        // Flagged levels before the first one above 1 are exactly 1 and need no remainder.
        for (s32 i = hadGreater1_ ? firstGreater1 : kFlagged; i < count; ++i) {
            const s32 told = i >= kFlagged ? 1 : i == firstGreater1 ? 3 : 2;  // the most that its flags can tell
            if (magnitudes[i] < told) continue;
            CodeCoefRemainExGolomb(static_cast<u32>(magnitudes[i] - told), rice);
            // The parameter follows the magnitudes up to 4: a 7 raises it from 0 to 1, and another
            // 7 raises it to 2.
            if (magnitudes[i] > 3 << rice && rice < 4) ++rice;
        }
    }

    [[gnu::always_inline]] void CodeCoefRemainExGolomb(u32 value, u32 rice) {
        constexpr u32 kEscapeOnes = 3;
        // Value 5 with rice 1 has 2 ones: 110 and then the low bit 1, in 4 bins. From three ones
        // on, the rest goes to the Exp-Golomb code.
        const u32 ones = value >> rice;
        if (ones < kEscapeOnes) {
            const u32 prefix = (2u << ones) - 2;  // the ones and a zero
            return coder_.BypassBins(prefix << rice | (value - (ones << rice)), ones + 1 + rice);
        }
        coder_.BypassBins((1u << kEscapeOnes) - 1, kEscapeOnes);
        coder_.BypassExpGolomb(value - (kEscapeOnes << rice), rice);
    }

    CabacEncoder coder_;
    CabacState* const states_;
    const s16* const levels_;
    const s32 log2Size_;
    const bool chroma_;
    const s32 scanIndex_;
    // Eight rows of groups suffice for 32x32; the ninth stays 0 for the look below the lowest row.
    u8 codedGroups_[9] = {};    // a bit for each, row by row
    bool hadGreater1_ = false;  // in the last group with levels
};

}  // namespace

void CodeCoeffNxN(H265EncCabac& cabac, const s16* levels, s32 log2Size, bool chroma, s32 scanIndex) {
    cabac.coder = BlockWriter(cabac, levels, log2Size, chroma, scanIndex).Write();
}

}  // namespace orv::h265enc
