/*
 * Computes at compile time the factors that turn coefficients into levels and back, for each QP in
 * an inter and an intra variant. MakeQuantiser fills one entry, two thin wrappers fix its block
 * size and first shift, and MakeTables gathers the entries into kQuantTables, which is indexed by
 * QP and then by the intra flag.
 */
#include "h264enc/include/quant_tables.h"

#include "common/h264/scaling_tables.h"

namespace orv::h264enc {
namespace {

// The forward multipliers by QP % 6, in the columns of the normAdjust tables.
constexpr s16 kMultiplier4x4[6][3] = {{13107, 5243, 8066}, {11916, 4660, 7490}, {10082, 4194, 6554},
                                      {9362, 3647, 5825},  {8192, 3355, 5243},  {7282, 2893, 4559}};
// One class number picks the column here and in normAdjust, so the columns of both tables must
// stay in the same order.
constexpr s16 kMultiplier8x8[6][6] = {
    {13107, 11428, 20972, 12222, 16777, 15481}, {11916, 10826, 19174, 11058, 14980, 14290},
    {10082, 8943, 15978, 9675, 12710, 11985},   {9362, 8228, 14913, 8931, 11984, 11259},
    {8192, 7346, 13159, 7740, 10486, 9777},     {7282, 6428, 11570, 6830, 9118, 8640}};

// Intra levels round up from two thirds of a step, inter levels from five sixths.
template <s32 kSize, s32 kClasses, class ClassOf>
constexpr Quantiser<kSize * kSize> MakeQuantiser(s32 qp, bool intra, s32 firstShift,
                                                 const s16 (&multipliers)[6][kClasses],
                                                 const u8 (&normAdjust)[6][kClasses], ClassOf classOf) {
    Quantiser<kSize * kSize> quantiser{};
    quantiser.shift = firstShift + qp / 6;
    quantiser.rounding = (1 << quantiser.shift) / (intra ? 3 : 6);
    // Rounding for a shift one bit longer. It is divided afresh, as doubling would lose a unit: at
    // shift 15, 65536 / 3 is 21845, but 2 * 10922 is 21844.
    quantiser.dcRounding = (2 << quantiser.shift) / (intra ? 3 : 6);
    for (s32 i = 0; i < kSize * kSize; ++i) {
        const s32 positionClass = classOf(i / kSize, i % kSize);
        quantiser.scale[i] = multipliers[qp % 6][positionClass];
        // The largest magnitude that still gives level 0. For intra QP 0 and scale 13107 it is
        // 21845 / 13107 = 1: a coefficient of 2 gives (26214 + 10922) >> 15 = 1.
        quantiser.deadZone[i] =
            static_cast<s16>(((1 << quantiser.shift) - quantiser.rounding - 1) / quantiser.scale[i]);
        quantiser.step[i] = static_cast<s16>(normAdjust[qp % 6][positionClass] << (qp / 6));
    }
    return quantiser;
}

constexpr Quantiser4x4 CalculateQuantParam(s32 qp, bool intra) {
    return MakeQuantiser<4>(qp, intra, 15, kMultiplier4x4, h264::kNormAdjust4x4, h264::PositionClass4x4);
}

constexpr Quantiser8x8 CalculateQuant8Param(s32 qp, bool intra) {
    return MakeQuantiser<8>(qp, intra, 16, kMultiplier8x8, h264::kNormAdjust8x8, h264::PositionClass8x8);
}

constexpr H264EncQuantTables MakeTables() {
    H264EncQuantTables tables{};
    for (s32 qp = 0; qp <= kMaxQp; ++qp) {
        for (s32 intra = 0; intra < 2; ++intra) {
            tables.acOnly[qp][intra] = tables.blocks4x4[qp][intra] = CalculateQuantParam(qp, intra);
            tables.acOnly[qp][intra].scale[0] = 0;
            // With scale 0 and the widest dead zone, position 0 yields level 0 whatever it holds.
            // Its step stays as it was.
            tables.acOnly[qp][intra].deadZone[0] = INT16_MAX;
            tables.blocks8x8[qp][intra] = CalculateQuant8Param(qp, intra);
        }
    }
    return tables;
}

}  // namespace

constexpr H264EncQuantTables kQuantTables = MakeTables();

}  // namespace orv::h264enc
