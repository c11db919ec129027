// The arithmetic-coded part of the picture header: transform mode, reference mode and updates of probabilities.
#include <array>

#include "svac2dec/include/headers.h"

namespace orv::svac2dec {
namespace {

// Reads the transform mode, the reference mode and changes to probabilities from an
// arithmetic-coded header. Each value steers what is parsed after it, so the calls in
// SVAC2DecReadCompressedHeader follow the order of the bitstream and cannot be swapped. Most
// tables go through Update, which codes a new probability as a distance from the old one, so probs
// must already hold the right starting values. Vector probabilities are replaced outright instead.
constexpr u32 kKeepProb = 252;  // that a probability stays as it is

// The distances from the old probability, less one: twenty coarse ones have the shortest codes, the others follow.
constexpr std::array<u8, 254> kUpdateDistances = [] {
    // Values 6, 19, 32 and so on up to 253 are coarse and fill entries 0 to 19; the other 234
    // follow from entry 20. Code 0 thus stands for a distance of 7 and code 20 for a distance of
    // 1.
    constexpr u32 kCoarseStep = 13;
    std::array<u8, 254> distances = {};
    size_t coarse = 0, fine = 20;
    for (u32 value = 0; value < distances.size(); ++value)
        distances[value % kCoarseStep == kCoarseStep / 2 ? coarse++ : fine++] = static_cast<u8>(value);
    return distances;
}();

// Distances alternate between below and above the centre, as long as there is room below.
s32 Recenter(s32 distance, s32 centre) {
    // Around a centre of 10, distance 3 gives 8 and distance 4 gives 12. Below 0 there is no room,
    // so from 21 on the distance is itself the result.
    if (distance > 2 * centre) return distance;
    return distance & 1 ? centre - (distance + 1) / 2 : centre + distance / 2;
}

s32 SVAC2DecodecUniform(SVAC2DecReader& reader) {
    constexpr s32 kShortCodes = 65;
    const s32 value = SVAC2DecReadLiteral(reader, 7);
    // Values up to 64 take 7 bits, larger ones an eighth: 65 becomes 65 or 66, and 127 becomes 189
    // or 190.
    return value < kShortCodes ? value : 2 * value - kShortCodes + SVAC2DecReadBit(reader);
}

// The end of the recursion for tables; it must stay declared above the template that calls it.
void Update(SVAC2DecReader& reader, u8& probability) {
    SVAC2DecDiffUpdateProb(reader, probability);
}

// A table of any depth, in storage order
template <class Row, size_t N>
void Update(SVAC2DecReader& reader, Row (&table)[N]) {
    for (Row& row : table)
        Update(reader, row);
}

u8 SVAC2DecReadTxMode(SVAC2DecReader& reader) {
    const s32 mode = SVAC2DecReadLiteral(reader, 2);
    // Only kTx32x32 is followed by a further bit, which can raise the mode by one.
    return static_cast<u8>(mode == kTx32x32 ? mode + SVAC2DecReadBit(reader) : mode);
}

void SVAC2ReadTxModeProbs(SVAC2DecReader& reader, TxProbs& probs) {
    Update(reader, probs.au8Tx8);
    Update(reader, probs.au8Tx16);
    Update(reader, probs.au8Tx32);
}

void UpdateBands(SVAC2DecReader& reader, CoefProbs& probs) {
    for (s32 band = 0; band < kCoefBands; ++band)
        for (s32 context = 0; context < CoefContextsOfBand(band); ++context)
            Update(reader, probs[band][context]);
}

void SVAC2DecReadCoefProbs(SVAC2DecReader& reader, s32 txMode, SVAC2DecProbContext& probs) {
    // The mode limits the sizes that have updates; the cap is needed because the mode can lie one
    // above kTx32x32.
    for (s32 txSize = 0; txSize <= std::min<s32>(txMode, kTx32x32); ++txSize) {
        // One bit for each size; if it is clear, all tables of that size stay as they are.
        if (!SVAC2DecReadBit(reader)) continue;
        for (auto& planeType : probs.au8Coef[txSize])
            for (CoefProbs& refType : planeType)
                UpdateBands(reader, refType);
    }
}

void SVAC2ReadInterModeProbs(SVAC2DecReader& reader, const SVAC2DecPPS& pps, SVAC2DecProbContext& probs) {
    Update(reader, probs.au8InterMode);
    if (pps.u8InterpFilter == kSwitchableFilter) Update(reader, probs.au8InterpFilter);
    Update(reader, probs.au8IntraInter);
}

// Compound blocks need a reference on either side in time.
u8 SVAC2DecSetCompoundRefMode(SVAC2DecReader& reader, const SVAC2DecPPS& pps) {
    // No bit is read when the sign bias of kFixedRef is zero. Otherwise the codes are 0 for
    // single, 10 for compound and 11 for a choice by block.
    if (!pps.SignBias(kFixedRef) || !SVAC2DecReadBit(reader)) return kSingleRefs;
    return SVAC2DecReadBit(reader) ? kRefsByBlock : kCompoundRefs;
}

void SVAC2DecReadFrameRefModeProbs(SVAC2DecReader& reader, s32 refMode, SVAC2DecProbContext& probs) {
    if (refMode == kRefsByBlock) Update(reader, probs.au8CompInter);
    if (refMode != kCompoundRefs) Update(reader, probs.au8SingleRef);
    if (refMode != kSingleRefs) Update(reader, probs.au8CompRef);
}

// The probabilities of vectors are sent whole, without their lowest bit.
void SVAC2UpdateMVProbs(SVAC2DecReader& reader, u8& probability) {
    // Seven bits v become 2v + 1, so 64 gives 129. The result is odd and lies in 1 to 255, never
    // zero.
    if (SVAC2DecRead(reader, kKeepProb)) probability = static_cast<u8>(2 * SVAC2DecReadLiteral(reader, 7) + 1);
}

template <class Row, size_t N>
void SVAC2UpdateMVProbs(SVAC2DecReader& reader, Row (&table)[N]) {
    for (Row& row : table)
        SVAC2UpdateMVProbs(reader, row);
}

void SVAC2ReadMVProbs(SVAC2DecReader& reader, bool highPrecision, MvProbs& probs) {
    SVAC2UpdateMVProbs(reader, probs.au8Joints);
    for (MvComponentProbs& component : probs.atComponent) {
        SVAC2UpdateMVProbs(reader, component.u8Sign);
        SVAC2UpdateMVProbs(reader, component.au8Classes);
        SVAC2UpdateMVProbs(reader, component.u8Class0);
        SVAC2UpdateMVProbs(reader, component.au8Bits);
    }
    // A loop of its own, because the fractions of both components follow the classes and bits of
    // both. Joining the loops would read the bits in the wrong order.
    for (MvComponentProbs& component : probs.atComponent) {
        SVAC2UpdateMVProbs(reader, component.au8Class0Fraction);
        SVAC2UpdateMVProbs(reader, component.au8Fraction);
    }
    if (!highPrecision) return;
    for (MvComponentProbs& component : probs.atComponent) {
        SVAC2UpdateMVProbs(reader, component.u8Class0Hp);
        SVAC2UpdateMVProbs(reader, component.u8Hp);
    }
}

}  // namespace

s32 SVAC2DecodeTermSubExp(SVAC2DecReader& reader) {
    // The prefixes 0, 10, 110 and 111 open the ranges 0 to 15, 16 to 31, 32 to 63 and 64 to 254.
    if (!SVAC2DecReadBit(reader)) return SVAC2DecReadLiteral(reader, 4);
    if (!SVAC2DecReadBit(reader)) return 16 + SVAC2DecReadLiteral(reader, 4);
    if (!SVAC2DecReadBit(reader)) return 32 + SVAC2DecReadLiteral(reader, 5);
    return 64 + SVAC2DecodecUniform(reader);
}

u8 SVAC2InvRemapProb(s32 delta, s32 probability) {
    // The largest code, 254, is one past the table and is held to its last entry. The added one
    // means that an update always changes the probability.
    const s32 distance = kUpdateDistances[std::min(static_cast<size_t>(delta), kUpdateDistances.size() - 1)] + 1;
    // Distances are taken from the nearer end of 1 to 255, the upper half mirrored. For code 0,
    // with distance 7, 128 becomes 1 + 123 = 124 and 200 becomes 255 - 51 = 204.
    return static_cast<u8>(probability <= 128 ? 1 + Recenter(distance, probability - 1)
                                              : 255 - Recenter(distance, 255 - probability));
}

void SVAC2DecDiffUpdateProb(SVAC2DecReader& reader, u8& probability) {
    if (SVAC2DecRead(reader, kKeepProb)) probability = SVAC2InvRemapProb(SVAC2DecodeTermSubExp(reader), probability);
}

void SVAC2DecReadCompressedHeader(SVAC2DecReader& reader, SVAC2DecPPS& pps, SVAC2DecProbContext& probs) {
    pps.u8TxMode = SVAC2DecReadTxMode(reader);
    if (pps.u8TxMode == kTxModeSelect) SVAC2ReadTxModeProbs(reader, probs.tTx);
    SVAC2DecReadCoefProbs(reader, pps.u8TxMode, probs);
    Update(reader, probs.au8Skip);
    for (s32 plane = 0; plane < kPlanes; ++plane)
        if (pps.atAlf[plane].u8Enabled) Update(reader, probs.au8Alf[plane]);
    // Intra pictures end here, and u8RefMode keeps the value it had.
    if (!pps.u8Inter) return;
    SVAC2ReadInterModeProbs(reader, pps, probs);
    pps.u8RefMode = SVAC2DecSetCompoundRefMode(reader, pps);
    SVAC2DecReadFrameRefModeProbs(reader, pps.u8RefMode, probs);
    Update(reader, probs.au8Partition);
    Update(reader, probs.au8DeltaQ);
    SVAC2ReadMVProbs(reader, pps.u8HighPrecisionMv, probs.tMv);
}

}  // namespace orv::svac2dec
