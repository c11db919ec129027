// The levels of a transform block, read in groups of 4x4 from the last one back to the first.
#include "common/h265/scans.h"
#include "h265dec/source/common/ctu.h"

namespace orv::h265dec {
namespace {

// The inverse of kScans: by ScanIndex, log2 of the side, and 8 * y + x.
constexpr auto kScanPlaces = [] {
    std::array<std::array<std::array<u8, 64>, 4>, 3> places{};
    for (u32 scan = 0; scan < 3; ++scan)
        for (u32 log2Side = 0; log2Side < 4; ++log2Side)
            for (u32 n = 0; n < 1u << 2 * log2Side; ++n)
                places[scan][log2Side][8u * kScans[scan][log2Side][n].y + kScans[scan][log2Side][n].x] =
                    static_cast<u8>(n);
    return places;
}();

// The places in the scan of a group's levels that are not zero, from the last one back.
struct Significant {
    u8 place[16 + 1];
    s32 count = 0;
};

// All of it is inlined into one function, so that the arithmetic decoder stays in registers.
class ResidualReader {
 public:
    ResidualReader(H265DecContext& context, s32 plane, s32 log2Size, s32 scanIndex, s32 qp)
        : cabac_(context.tCabac),
          context_(context),
          chroma_(plane > 0),
          log2Size_(log2Size),
          scanIndex_(scanIndex),
          scale_(kLevelScale[qp % 6] << qp / 6) {}

    [[gnu::always_inline]] Residual Read() {
        const bool skipped = H265DecDecodeTransformSkipFlags();
        const ScanPosition last = DecodeLastSignificantCoeffXY();
        const s32 lastGroup = kScanPlaces[scanIndex_][log2Size_ - 2][8 * (last.y >> 2) + (last.x >> 2)];
        const s32 lastPlace = kScanPlaces[scanIndex_][2][8 * (last.y & 3) + (last.x & 3)];
        const ScanPosition* const groups = ScanOrder(scanIndex_, log2Size_ - 2);
        u16 codedGroups[8 + 1] = {};  // by row, a bit for each column
        u32 reach = 0;                // at least the last row and column of groups with levels
        for (s32 i = lastGroup; i >= 0; --i) {
            const auto [x, y] = groups[i];
            // Bit 0: the group to the right has levels; bit 1: the one below has.
            const u32 neighbours = (codedGroups[y] >> (x + 1) & 1) | (codedGroups[y + 1] >> x & 1) << 1;
            const bool flagged = i > 0 && i < lastGroup;  // the first and the last group are always coded
            if (flagged && !cabac_.Decision(kCtxCodedSubBlockFlag + 2 * chroma_ + (neighbours != 0))) continue;
            codedGroups[y] |= static_cast<u16>(1 << x);
            reach |= x | y;
            Significant significant;
            if (i == lastGroup) significant.place[significant.count++] = static_cast<u8>(lastPlace);
            ReadSignificance(significant, i == lastGroup ? lastPlace - 1 : 15, neighbours, i == 0, flagged);
            if (significant.count > 0)
                ReadLevels(significant, i == 0, context_.H265DecDequantScratch + (4 * y << log2Size_) + 4 * x);
        }
        return {(last.x | last.y) == 0 ? 1 : static_cast<s32>(4 * (reach + 1)), skipped};
    }

 private:
    [[gnu::always_inline]] CabacContext* Model(s32 index) const { return context_.tCabac.atContext + index; }

    [[gnu::always_inline]] bool H265DecDecodeTransformSkipFlags() {
        return context_.tPps.transformSkipEnabled && log2Size_ == 2 &&
               cabac_.Decision(kCtxTransformSkipFlagLuma + chroma_);
    }

    [[gnu::always_inline]] u32 ReadLastPrefix(s32 firstModel) {
        CabacContext* const models = Model(firstModel + (chroma_ ? 15 : 3 * (log2Size_ - 2) + ((log2Size_ - 1) >> 2)));
        const s32 shift = chroma_ ? log2Size_ - 2 : (log2Size_ + 1) >> 2;
        s32 prefix = 0;
        while (prefix < 2 * log2Size_ - 1 && cabac_.Decision(models + (prefix >> shift)))
            ++prefix;
        return static_cast<u32>(prefix);
    }

    [[gnu::always_inline]] u8 ReadLastSuffix(u32 prefix) {
        if (prefix < 4) return static_cast<u8>(prefix);
        const u32 bits = prefix / 2 - 1;
        return static_cast<u8>(((2 + (prefix & 1)) << bits) + cabac_.BypassBits(bits));
    }

    [[gnu::always_inline]] ScanPosition DecodeLastSignificantCoeffXY() {
        const u32 prefixX = ReadLastPrefix(kCtxLastXPrefix), prefixY = ReadLastPrefix(kCtxLastYPrefix);
        const u8 x = ReadLastSuffix(prefixX), y = ReadLastSuffix(prefixY);
        return scanIndex_ == kScanVertical ? ScanPosition{y, x} : ScanPosition{x, y};
    }

    // From place `from` down. A group that was flagged as coded has at least one level.
    [[gnu::always_inline]] void ReadSignificance(Significant& significant, s32 from, u32 neighbours, bool firstGroup,
                                                 bool flagged) {
        if (from < 0) return;
        CabacContext* const ofPlane = Model(kCtxSigCoeffFlag + (chroma_ ? kChromaSignificance : 0));
        CabacContext* const models = ofPlane + SignificanceOffset(scanIndex_, log2Size_, chroma_, firstGroup);
        const u8* const increments = SignificanceIncrements(scanIndex_, log2Size_, neighbours);
        u32 count = static_cast<u32>(significant.count);
        for (s32 place = from; place > 0; --place) {
            significant.place[count] = static_cast<u8>(place);
            count += cabac_.FlatDecision(models + increments[place]);
        }
        significant.place[count] = 0;
        count += flagged && count == 0 ? 1 : cabac_.FlatDecision(firstGroup ? ofPlane : models + increments[0]);
        significant.count = static_cast<s32>(count);
    }

    // A Rice code up to a prefix of three, an Exp-Golomb code beyond.
    [[gnu::always_inline]] u32 H265CoeffRemainingDecode(u32 rice) {
        constexpr u32 kLongestPrefix = 18;
        const u32 bins = cabac_.PeekBypass8();
        u32 prefix = static_cast<u32>(std::countl_one(static_cast<u8>(bins)));
        if (prefix <= 3) {
            const u32 length = prefix + 1 + rice;
            cabac_.SkipBypass(bins, length);
            return (prefix << rice) + (bins >> (8 - length) & ((1u << rice) - 1));
        }
        cabac_.SkipBypass(bins, std::min(prefix + 1, 8u));
        if (prefix == 8)
            while (prefix <= kLongestPrefix && cabac_.Bypass())
                ++prefix;
        context_.damaged |= prefix > kLongestPrefix;
        return (((1u << (prefix - 3)) + 2) << rice) + cabac_.BypassBits(prefix - 3 + rice);
    }

    // Returns a bit for each level whose rest is still to come, and raises the magnitudes by what the flags tell.
    [[gnu::always_inline]] u32 ReadGreaterFlags(u32* magnitudes, s32 count, bool firstGroup) {
        constexpr s32 kFlagged = 8;  // later levels have no flags
        const s32 set = (firstGroup || chroma_ ? 0 : 2) + sawGreater1_;
        CabacContext* const models = Model(kCtxGreater1Flag + (chroma_ ? 16 : 0) + 4 * set);
        u32 greater = 0;
        for (s32 i = 0; i < std::min(count, kFlagged); ++i) {
            const u32 flag = cabac_.FlatDecision(models + Select(greater, 0, std::min(i + 1, 3)));
            greater |= flag << i;
            magnitudes[i] += flag;
        }
        sawGreater1_ = greater != 0;
        if (greater != 0) {
            const s32 first = std::countr_zero(greater);
            const u32 flag = cabac_.FlatDecision(Model(kCtxGreater2Flag + (chroma_ ? 4 : 0) + set));
            magnitudes[first] += flag;
            greater ^= (flag ^ 1) << first;  // without the second flag it is 2, and complete
        }
        const u32 unflagged = ((1u << count) - 1) >> kFlagged << kFlagged;
        return greater | unflagged;
    }

    [[gnu::always_inline]] void ReadLevels(const Significant& significant, bool firstGroup, s16* group) {
        const s32 count = significant.count;
        u32 magnitudes[16];
        std::fill_n(magnitudes, 16, 1u);
        u32 open = ReadGreaterFlags(magnitudes, count, firstGroup);
        // The sign of the level read last may be hidden in the parity of the sum. The signs sent fill the word from its
        // top.
        const bool hidden = context_.tPps.signDataHiding & (significant.place[0] - significant.place[count - 1] > 3);
        u32 signs = cabac_.BypassBits(static_cast<u32>(count - hidden)) << hidden << (32 - count);
        for (u32 rice = 0; open != 0; open &= open - 1) {
            u32& magnitude = magnitudes[std::countr_zero(open)];
            magnitude += H265CoeffRemainingDecode(rice);
            rice += (rice < 4) & (magnitude > 3u << rice);
        }
        const ScanPosition* const scan = ScanOrder(scanIndex_, 2);
        u32 sum = 0;
        for (s32 i = 0; i < count; ++i, signs <<= 1) {
            sum += magnitudes[i];
            const u32 negative = signs >> 31 | (sum & hidden & (i == count - 1));
            const s16 level = static_cast<s16>((magnitudes[i] ^ (0 - negative)) + negative);
            const auto [x, y] = scan[significant.place[i]];
            group[(y << log2Size_) + x] = ScaleToWord(level * scale_, log2Size_ - 1);
        }
    }

    CabacReader cabac_;
    H265DecContext& context_;
    const bool chroma_;
    const s32 log2Size_, scanIndex_, scale_;
    bool sawGreater1_ = false;  // in the group before
};

}  // namespace

Residual DecodeResidualCoeffNxN(H265DecContext& context, s32 plane, s32 log2Size, s32 scanIndex, s32 qp) {
    return ResidualReader(context, plane, log2Size, scanIndex, qp).Read();
}

}  // namespace orv::h265dec
