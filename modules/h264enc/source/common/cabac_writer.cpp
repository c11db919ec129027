// The syntax of a macroblock in CABAC slices, up to its residual.
#include <algorithm>
#include <cstdlib>

#include "h264enc/include/instance.h"

namespace orv::h264enc {
namespace {

// The first context of each syntax element.
enum Context : u32 {
    kMbTypeI = 3,
    kMbSkip = 11,
    kMbTypeP = 14,
    kMbTypeIntraInP = 17,
    kSubMbType = 21,
    kMvdX = 40,
    kMvdY = 47,
    kQpDelta = 60,
    kChromaMode = 64,
    kModeIsPredicted = 68,
    kModeRemainder = 69,
    kPatternLuma = 73,
    kPatternChroma = 77,
    kTransformSize = 399
};

void CabacEncodeDecision(H264EncInstance& inst, u32 context, bool bin) {
    inst.cabac.coder.Decision(inst.cabac.state[context], bin);
}

// 1 when the left neighbour is available and has the property, plus topWeight when the upper one does.
template <class Property>
u32 CountNeighbours(const H264EncInstance& inst, Property has, u32 topWeight = 1) {
    // The availability bit is tested first, so a record outside the slice is not read.
    const u32 available = inst.mb.neighbourAvail;
    return (available & kLeft && has(inst.Left())) + topWeight * (available & kTop && has(inst.Top()));
}

void WriteIntraMbType(H264EncInstance& inst) {
    struct Contexts {
        u32 luma, chroma, chromaAc, modeHigh, modeLow;
    };
    constexpr Contexts kInI = {6, 7, 8, 9, 10}, kInP = {18, 19, 19, 20, 20};
    const H264EncMBContext& mb = inst.mb;
    const u32 first =
        inst.picture.key
            ? kMbTypeI + CountNeighbours(inst, [](const H264EncMBInfo& n) { return !IsIntraNxN(n.mbType); })
            : kMbTypeIntraInP;
    // A 0 stands for 4x4 or 8x8 prediction and ends the type; the transform size flag tells the
    // two apart.
    CabacEncodeDecision(inst, first, mb.mbType == kI16x16);
    if (mb.mbType != kI16x16) return;
    inst.cabac.coder.Continue();  // not I_PCM
    const Contexts& contexts = inst.picture.key ? kInI : kInP;
    // The type of a 16x16 macroblock carries its coded block pattern, which is why
    // CabacWriteOneMB_c sends none for it. For luma it has one bin for all quadrants together.
    CabacEncodeDecision(inst, contexts.luma, mb.cbpLuma);
    CabacEncodeDecision(inst, contexts.chroma, mb.cbpChroma);
    if (mb.cbpChroma) CabacEncodeDecision(inst, contexts.chromaAc, mb.cbpChroma == 2);
    CabacEncodeDecision(inst, contexts.modeHigh, mb.intra16x16Mode & 2);
    CabacEncodeDecision(inst, contexts.modeLow, mb.intra16x16Mode & 1);
}

void CabacWriteMbType(H264EncInstance& inst) {
    const MbType type = inst.mb.mbType;
    if (!inst.picture.key) CabacEncodeDecision(inst, kMbTypeP, IsIntra(type));
    if (IsIntra(type)) return WriteIntraMbType(inst);
    const bool halves = type == kP16x8 || type == kP8x16;
    // After the 0 for inter, 16x16 sends 0 0, 8x8 sends 0 1, 8x16 sends 1 0 and 16x8 sends 1 1.
    // The context of the last bin depends on the one before it.
    CabacEncodeDecision(inst, kMbTypeP + 1, halves);
    CabacEncodeDecision(inst, kMbTypeP + 2 + halves, type == kP16x8 || type == kP8x8);
    for (s32 i = 0; i < 4 && type == kP8x8; ++i)
        CabacEncodeDecision(inst, kSubMbType, true);  // P_L0_8x8
}

void CabacMbTransformSize8x8(H264EncInstance& inst) {
    // Without the tool a decoder does not expect the flag, so nothing may be written.
    if (!inst.picture.tools.Has(kToolTransform8x8)) return;
    CabacEncodeDecision(inst,
                        kTransformSize + CountNeighbours(inst, [](const H264EncMBInfo& n) { return n.transform8x8; }),
                        inst.mb.transform8x8);
}

void WriteIntraModes(H264EncInstance& inst) {
    s8 remainders[16];
    for (s32 i = 0, count = IntraModesToSend(inst, remainders); i < count; ++i) {
        // A negative remainder means that the predicted mode is used, and then no further bins
        // follow.
        CabacEncodeDecision(inst, kModeIsPredicted, remainders[i] < 0);
        // The lowest bit goes first: a remainder of 6 sends 0, 1, 1.
        for (s32 bit = 0; bit < 3 && remainders[i] >= 0; ++bit)
            CabacEncodeDecision(inst, kModeRemainder, remainders[i] >> bit & 1);
    }
}

// intra_chroma_pred_mode
void CabacMbIntra8x8PredMode(H264EncInstance& inst) {
    u32 context =
        kChromaMode + CountNeighbours(inst, [](const H264EncMBInfo& n) { return n.intraChromaMode != kChromaDc; });
    for (s32 bin = 0; bin <= inst.mb.intraChromaMode; ++bin, context = kChromaMode + 3)
        CabacEncodeDecision(inst, context, bin < inst.mb.intraChromaMode);
}

// Writes one component of a vector difference and notes its magnitude for the contexts of later
// ones. Partitions must come in the order of their quarters, since the right and lower quarters
// read what the earlier ones left in own.
void CabacMbMvdCpn(H264EncInstance& inst, s32 quarter, s32 component, s32 value) {
    constexpr u32 kPrefixBins = 9, kLargeSum = 33;
    const H264EncMBContext& mb = inst.mb;
    auto& own = mb.info->mvd;
    // The left quarters, 0 and 2, look at the right column of the left macroblock (1 and 3); the
    // others look within this one.
    const u32 left = quarter % 2                 ? own[quarter - 1][component]
                     : mb.neighbourAvail & kLeft ? inst.Left().mvd[quarter + 1][component]
                                                 : 0;
    const u32 top = quarter / 2                ? own[quarter - 2][component]
                    : mb.neighbourAvail & kTop ? inst.Top().mvd[quarter + 2][component]
                                               : 0;
    const u32 first = component ? kMvdY : kMvdX, magnitude = static_cast<u32>(std::abs(value));

    // The sum of the neighbouring magnitudes chooses among three contexts: below 3, from 3 to 32,
    // and from 33 on.
    CabacEncodeDecision(inst, first + (left + top >= 3) + (left + top >= kLargeSum), magnitude > 0);
    // A magnitude of 3 sends 1 above and then 1, 1, 0. From 9 on the prefix is nine ones with no
    // 0, and the rest follows as an Exp-Golomb code of order 3.
    for (u32 bin = 1; bin <= magnitude && bin < kPrefixBins; ++bin)
        CabacEncodeDecision(inst, first + std::min(bin + 2, 6u), bin < magnitude);
    if (magnitude >= kPrefixBins) inst.cabac.coder.BypassExpGolomb(magnitude - kPrefixBins, 3);
    if (magnitude > 0) inst.cabac.coder.Bypass(value < 0);

    // A quarter belongs to the partition that begins at its number less the bits that no partition's number has.
    const s32 startBits = mb.mbType == kP8x8 ? 3 : mb.mbType == kP16x8 ? 2 : mb.mbType == kP8x16 ? 1 : 0;
    // Fills every quarter of the partition, so that a 16x8 half starting at quarter 2 also sets
    // quarter 3. The cap of 33 keeps the value within a byte and changes no context, since 33
    // alone already reaches the highest class.
    for (s32 other = quarter; other < 4; ++other)
        if ((other & startBits) == quarter) own[other][component] = static_cast<u8>(std::min(magnitude, kLargeSum));
}

void WriteCodedBlockPattern(H264EncInstance& inst) {
    const H264EncMBContext& mb = inst.mb;
    const u32 left = mb.neighbourAvail & kLeft ? inst.Left().cbpWord : 15;  // a missing neighbour counts as coded
    const u32 top = mb.neighbourAvail & kTop ? inst.Top().cbpWord : 15;
    for (u32 quadrant = 0; quadrant < 4; ++quadrant) {
        // Quadrants 1 and 3 have their left neighbour inside this macroblock, 0 and 2 in the one
        // beside it. Flipping the low bit of the number names the right quadrant in both cases;
        // flipping the next bit does the same for above.
        const u32 beside = (quadrant % 2 ? mb.cbpLuma : left) >> (quadrant ^ 1) & 1;
        const u32 above = (quadrant / 2 ? mb.cbpLuma : top) >> (quadrant ^ 2) & 1;
        CabacEncodeDecision(inst, kPatternLuma + !beside + 2 * !above, mb.cbpLuma >> quadrant & 1);
    }
    // Chroma 0 sends 0, 1 sends 1 0, and 2 sends 1 1. Unlike in luma, a missing neighbour counts
    // as not coded here.
    for (u32 bin = 0; bin < 2 && bin <= mb.cbpChroma; ++bin) {
        const u32 increment = CountNeighbours(
            inst, [=](const H264EncMBInfo& n) { return (n.cbpWord >> 4 & 3u) > bin; }, 2);
        CabacEncodeDecision(inst, kPatternChroma + 4 * bin + increment, mb.cbpChroma > bin);
    }
}

void WriteQpDelta(H264EncInstance& inst) {
    const s32 delta = inst.mb.qpDelta;
    // Maps the signed delta to a count of ones: 1 becomes 1, -1 becomes 2, 2 becomes 3. A closing
    // 0 follows.
    const s32 ones = delta > 0 ? 2 * delta - 1 : -2 * delta;
    for (s32 bin = 0; bin <= ones; ++bin) {
        // The first bin depends on whether the macroblock before in the slice had a delta other
        // than zero, the second has context 2, and all later ones share 3.
        const s32 increment = bin == 0 ? inst.cabac.lastQpDeltaSent : std::min(bin + 1, 3);
        CabacEncodeDecision(inst, kQpDelta + static_cast<u32>(increment), bin < ones);
    }
}

}  // namespace

void CabacCtxInit(H264EncCabac& cabac, bool intraSlice, s32 qp) {
    const auto& table = h264::kCabacContextInit[intraSlice ? 3 : 0];  // P slices have cabac_init_idc 0
    // The states start from the slice QP, so this must get the same value as the slice header.
    for (s32 i = 0; i < h264::kCabacContexts; ++i)
        cabac.state[i] = CabacInitialState(table[i].m, table[i].n, qp);
    cabac.lastQpDeltaSent = false;
}

void CabacEncodeInit(H264EncCabac& cabac, H264EncBitWriter& writer) {
    // The coder carries on in the writer's buffer behind the flushed header, which has to end on a
    // whole byte by then.
    cabac.coder = CabacEncoder(writer.work, writer.workBytes, writer.bits.Flush());
}

void CabacMbSkip(H264EncInstance& inst, bool skip) {
    CabacEncodeDecision(
        inst, kMbSkip + CountNeighbours(inst, [](const H264EncMBInfo& n) { return n.mbType != kPSkip; }), skip);
    // A skipped macroblock never reaches CabacWriteOneMB_c, so the flag has to be reset here.
    if (skip) inst.cabac.lastQpDeltaSent = false;
}

void CabacWriteOneMB_c(H264EncInstance& inst) {
    const H264EncMBContext& mb = inst.mb;
    CabacWriteMbType(inst);
    if (IsIntraNxN(mb.mbType)) {
        CabacMbTransformSize8x8(inst);
        WriteIntraModes(inst);
    }
    if (IsIntra(mb.mbType)) {
        CabacMbIntra8x8PredMode(inst);
    } else {
        // One difference for each partition, taken from the quarter where it starts, x before y.
        for (u32 rest = PartitionStarts(mb.mbType); rest; rest &= rest - 1) {
            const s32 quarter = std::countr_zero(rest);
            CabacMbMvdCpn(inst, quarter, 0, mb.mvd[quarter].x());
            CabacMbMvdCpn(inst, quarter, 1, mb.mvd[quarter].y());
        }
    }
    if (mb.mbType != kI16x16) WriteCodedBlockPattern(inst);
    // Inter macroblocks send the transform size only after the pattern, and only if luma has
    // levels to transform.
    if (!IsIntra(mb.mbType) && mb.cbpLuma) CabacMbTransformSize8x8(inst);
    if (mb.SendsQpDelta()) {
        WriteQpDelta(inst);
        CabacWriteResidual(inst);
    }
    // Also covers macroblocks that send no delta, because SettleMacroblock sets qpDelta to 0 for
    // them.
    inst.cabac.lastQpDeltaSent = mb.qpDelta != 0;
}

}  // namespace orv::h264enc
