// The syntax of a macroblock in CAVLC slices.
#include <cstdlib>

#include "common/h264/cavlc_codes.h"
#include "h264enc/include/instance.h"
#include "h264enc/include/kernel_parts.h"

namespace orv::h264enc {
namespace {

// Writes a macroblock with variable length codes straight into the bit writer. BsWriteCavlc_c
// first sends the run of skipped macroblocks, then an intra or inter header, and last the QP delta
// and the residual if there is one. The code for a block's number of levels depends on the counts
// of its left and upper neighbours, so the cache of counts is loaded before the first block. The
// tables built here turn a coded block pattern into the number that stands for it, by inverting
// the tables that lead from number to pattern.
constexpr auto CodeNumbers(const u8 (&patterns)[48]) {
    std::array<u8, 48> numbers{};
    for (u8 number = 0; number < 48; ++number)
        numbers[patterns[number]] = number;
    return numbers;
}
constexpr auto kIntraPatternNumber = CodeNumbers(h264::kIntraCodedBlockPattern);
constexpr auto kInterPatternNumber = CodeNumbers(h264::kInterCodedBlockPattern);

// Expected counts of 0 and 1 share a table, as do 2 and 3, 4 to 7, and 8 to 16.
constexpr u8 kTokenTableOfCount[17] = {0, 0, 1, 1, 2, 2, 2, 2, 3, 3, 3, 3, 3, 3, 3, 3, 3};

[[gnu::always_inline]] inline void Put(BitWriter& bits, h264::VlcCode code) {
    bits.Bits(code.code, code.length);
}

// level_prefix as zeros before a one, then level_suffix.
[[gnu::always_inline]] inline void WriteLevelCode(BitWriter& bits, u32 code, u32 suffixLength) {
    constexpr u32 kEscapePrefix = 15, kEscapeBits = 12;
    // Without a suffix length there is a short escape before the long one.
    constexpr u32 kShortPrefix = 14, kShortBits = 4, kBehindShort = kShortPrefix + (1 << kShortBits);
    // With a suffix of 1 bit, code 5 has prefix 2 and suffix 1: two zeros, a one and a 1, in 4
    // bits. Without a suffix, codes 14 to 29 take the short escape and the long one starts at 30.
    const u32 prefix = code >> suffixLength;
    if (prefix < (suffixLength ? kEscapePrefix : kShortPrefix)) [[likely]]
        bits.Bits(1u << suffixLength | (code - (prefix << suffixLength)), prefix + 1 + suffixLength);
    else if (suffixLength == 0 && code < kBehindShort)
        bits.Bits(1u << kShortBits | (code - kShortPrefix), kShortPrefix + 1 + kShortBits);
    else
        bits.Bits(1u << kEscapeBits | (code - (suffixLength ? kEscapePrefix << suffixLength : kBehindShort)),
                  kEscapePrefix + 1 + kEscapeBits);
}

// All of a block that has levels, from its coeff_token on.
void ResidualBlockCavlc(BitWriter& writer, const H264EncResidualBlock& block, h264::VlcCode token) {
    // A local copy of the writer, stored back at the end; without that the bits of the block would
    // be lost.
    BitWriter bits = writer;
    const u32 total = block.totalCoeff, ones = block.trailingOnes;
    // The token and the signs of the trailing ones go out in a single write.
    bits.Bits(u32{token.code} << ones | block.trailingOneSigns, token.length + ones);

    u32 suffixLength = total > 10 && ones < 3;
    u32 known = ones < 3 ? 2 : 0;  // after fewer than three ones the next level cannot be one
    for (u32 i = ones; i < total; ++i, known = 0) {
        const u32 magnitude = static_cast<u32>(std::abs(block.levels[i]));
        // Sign and magnitude share one code: 1, -1, 2, -2 become 0, 1, 2, 3. When a level of one
        // is ruled out, `known` shifts the codes down by 2, so that 2 becomes 0.
        WriteLevelCode(bits, 2 * magnitude - 2 + (block.levels[i] < 0) - known, suffixLength);
        suffixLength += suffixLength == 0;
        // The suffix grows with the levels seen so far, up to 6 bits. After a first level of 5 it
        // goes from 0 to 1 and, as 5 > 3, on to 2.
        suffixLength += (suffixLength < 6) & (magnitude > 3u << (suffixLength - 1));
    }

    // A full block has no room for zeros, so their number is not sent.
    if (total < block.maxNumCoeff) {
        u32 zerosLeft = block.totalZeros;
        Put(bits, block.maxNumCoeff == 4 ? h264::kTotalZerosChromaDC[total - 1][zerosLeft]
                                         : h264::kTotalZeros[total - 1][zerosLeft]);
        // The run of the last level is not sent, as it must take all the zeros that are left. Once
        // none are left, the other runs are known to be 0 as well.
        for (u32 i = 0; i + 1 < total && zerosLeft > 0; zerosLeft -= block.runs[i++])
            Put(bits, h264::kRunBefore[std::min(zerosLeft, 7u) - 1][block.runs[i]]);
    }
    writer = bits;
}

// A block of 15 or 16 levels, whose neighbours' counts lie beside `count` in the cache.
[[gnu::always_inline]] inline void WriteTotalTrailingNonDC(BitWriter& bits, const u8* count, bool hasLevels,
                                                           const s16* scanned, s32 start) {
    const u32 sum = u32{count[-1]} + count[-kCacheStride];
    // The mean of both; where one is missing, the other; else 0.
    const u32 expected = sum < kCountUnavailable ? (sum + 1) / 2 : sum % kCountUnavailable;
    const auto& tokens = h264::kCoeffToken[kTokenTableOfCount[expected]];
    // An empty block still sends its token, because a decoder has no other sign that it is empty.
    if (!hasLevels) return Put(bits, tokens[0][0]);
    H264EncResidualBlock block;
    H264EncDspTable.GetResidualCoeff16(block, scanned, start);
    ResidualBlockCavlc(bits, block, tokens[block.trailingOnes][block.totalCoeff]);
}

void WriteTotalTrailingChromaDC(BitWriter& bits, bool hasLevels, const s16* scanned) {
    if (!hasLevels) return Put(bits, h264::kCoeffTokenChromaDC[0][0]);
    H264EncResidualBlock block;
    H264EncDspTable.GetResidualCoeffUV(block, scanned);
    ResidualBlockCavlc(bits, block, h264::kCoeffTokenChromaDC[block.trailingOnes][block.totalCoeff]);
}

void WriteArea(BitWriter& bits, const u8* counts, const s16* scanned, s32 start) {
    for (s32 block = 0; block < 4; ++block) {
        const u8* const count = counts + kAreaInCache[block];
        WriteTotalTrailingNonDC(bits, count, *count, scanned + 16 * block, start);
    }
}

void WriteResidual(H264EncInstance& inst) {
    const H264EncMBContext& mb = inst.mb;
    BitWriter& bits = inst.writer.bits;
    const bool separateDc = mb.mbType == kI16x16;
    LoadNonZeroCoeff1(inst);
    // Sent even when it has no levels. Its token is chosen by the neighbours of the macroblock's
    // first 4x4 block.
    if (separateDc)
        WriteTotalTrailingNonDC(bits, mb.nzCache + kLumaInCache, mb.codedDc & kCodedLumaDc, mb.lumaDcLevels, 0);
    for (u32 rest = mb.cbpLuma; rest; rest &= rest - 1) {
        const s32 quadrant = std::countr_zero(rest);
        // In 16x16 macroblocks the blocks start at position 1, as their DC has already been sent.
        WriteArea(bits, mb.nzCache + kLumaBlockInCache[4 * quadrant], mb.lumaLevels[quadrant], separateDc);
    }
    for (s32 plane = 0; plane < 2 && mb.cbpChroma > 0; ++plane)
        WriteTotalTrailingChromaDC(bits, mb.codedDc & kCodedCbDc << plane, mb.chromaDcLevels[plane]);
    for (s32 plane = 0; plane < 2 && mb.cbpChroma == 2; ++plane)
        WriteArea(bits, mb.nzCache + kChromaInCache[plane], mb.chromaLevels[plane], 1);
}

void WriteIntraHeader(H264EncInstance& inst) {
    const H264EncMBContext& mb = inst.mb;
    BitWriter& bits = inst.writer.bits;
    const u32 firstType = inst.picture.key ? 0 : 5;  // in P slices the five inter types come first
    if (mb.mbType == kI16x16) {
        // The type number holds mode and pattern in one. Mode 2 with chroma 1 and coded luma gives
        // 1 + 2 + 4 + 12 = 19, or 24 in a P slice.
        bits.Ue(firstType + 1 + mb.intra16x16Mode + 4 * mb.cbpChroma + (mb.cbpLuma ? 12 : 0));
        bits.Ue(mb.intraChromaMode);
        return;
    }
    bits.Ue(firstType);
    if (inst.picture.tools.Has(kToolTransform8x8)) bits.Flag(mb.transform8x8);
    s8 remainders[16];
    for (s32 i = 0, count = IntraModesToSend(inst, remainders); i < count; ++i)
        // A 1 for the predicted mode, else a 0 and three bits.
        bits.Bits(remainders[i] < 0 ? 1 : static_cast<u32>(remainders[i]), remainders[i] < 0 ? 1 : 4);
    bits.Ue(mb.intraChromaMode);
    bits.Ue(kIntraPatternNumber[mb.CodedBlockPattern()]);
}

void WriteInterHeader(H264EncInstance& inst) {
    const H264EncMBContext& mb = inst.mb;
    BitWriter& bits = inst.writer.bits;
    if (mb.mbType == kP8x8) {
        bits.Ue(4);            // P_8x8ref0
        bits.Bits(0b1111, 4);  // four times P_L0_8x8
    } else {
        // Relies on kP16x16 and the two types of halves standing in MbType in the order of their
        // code numbers.
        bits.Ue(mb.mbType - kP16x16);
    }
    for (u32 rest = PartitionStarts(mb.mbType); rest; rest &= rest - 1) {
        const MotionVector mvd = mb.mvd[std::countr_zero(rest)];
        bits.Se(mvd.x());
        bits.Se(mvd.y());
    }
    bits.Ue(kInterPatternNumber[mb.CodedBlockPattern()]);
    // The flag follows the pattern here, whereas intra macroblocks send it before their modes.
    // Without luma levels a decoder does not expect it.
    if (inst.picture.tools.Has(kToolTransform8x8) && mb.cbpLuma) bits.Flag(mb.transform8x8);
}

}  // namespace

void BsWriteCavlc_c(H264EncInstance& inst) {
    // P slices send a run before each coded macroblock, even a run of 0. Setting it back to 0 in
    // the same step keeps the end of the slice from sending it again.
    if (!inst.picture.key) inst.writer.bits.Ue(static_cast<u32>(std::exchange(inst.skipRun, 0)));
    if (IsIntra(inst.mb.mbType))
        WriteIntraHeader(inst);
    else
        WriteInterHeader(inst);
    // Without a residual to send the macroblock ends with its header.
    if (!inst.mb.SendsQpDelta()) return;
    inst.writer.bits.Se(inst.mb.qpDelta);
    WriteResidual(inst);
}

}  // namespace orv::h264enc
