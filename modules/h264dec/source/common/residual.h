// Where coefficients go and how they are scaled: what both residual decoders share.
#pragma once

#include <array>
#include <bit>
#include <cstring>

#include "common/h264/macroblock_tables.h"
#include "h264dec/include/slice_context.h"

namespace orv::h264dec {

// Storage index of each scan position, [0] in fields, [1] in frames. Blocks are stored column by column.
template <u32 kSize>
constexpr std::array<std::array<u8, kSize * kSize>, 2> ColumnScans(const u8* field, const u8* frame) {
    std::array<std::array<u8, kSize * kSize>, 2> scans{};
    for (u32 i = 0; i < kSize * kSize; ++i) {
        scans[0][i] = static_cast<u8>(field[i] % kSize * kSize + field[i] / kSize);
        scans[1][i] = static_cast<u8>(frame[i] % kSize * kSize + frame[i] / kSize);
    }
    return scans;
}
inline constexpr auto H264DecScan4x4 = ColumnScans<4>(h264::kFieldScan4x4, h264::kZigzag4x4);
inline constexpr auto H264DecScan8x8 = ColumnScans<8>(h264::kFieldScan8x8, h264::kZigzag8x8);

// The same scans in raster order, for the DC block of Intra 16x16.
inline constexpr const u8* H264DecDCScan4x4[2] = {h264::kFieldScan4x4, h264::kZigzag4x4};

// A bit for each 4x4 block of the quadrants that a coded_block_pattern names. Walking over bits needs one branch that
// is hard to foresee, asking for each quadrant four.
constexpr u32 BlocksOfPattern(u32 pattern) {
    return 15 * ((pattern & 1) | (pattern & 2) << 3 | (pattern & 4) << 6 | (pattern & 8) << 9);
}

// In small pieces, which become vector stores: one larger fill becomes a string instruction that is slow to start.
template <s32 kCount>
[[gnu::always_inline]] inline void ClearCoefficients(s16* coeff) {
    constexpr s32 kPiece = 16;
#pragma GCC unroll 16
    for (s32 i = 0; i < kCount; i += kPiece)
        std::memset(coeff + i, 0, kPiece * sizeof(s16));
}

// Scales the levels of 4x4 (shift 4) or 8x8 blocks (shift 6). Sums of damaged streams may wrap.
struct LevelScaler {
    const u16* scale;  // by storage index
    u32 qpDiv6;

    template <u32 kShift>
    s16 Scale(s32 level, u32 index) const {
        const u32 product = static_cast<u32>(level) * scale[index] << qpDiv6;
        return static_cast<s16>(static_cast<s32>(product + (1u << (kShift - 1))) >> kShift);
    }
};

enum ScaleList : u8 { kIntraY, kInterY, kIntraCb, kIntraCr, kInterCb, kInterCr };

inline LevelScaler LumaScaler4x4(const H264DecSliceContext& context, bool intra, s32 qp) {
    return {context.tScale.au16LevelScale4x4[intra ? kIntraY : kInterY][qp % 6], static_cast<u32>(qp) / 6};
}
inline LevelScaler LumaScaler8x8(const H264DecSliceContext& context, bool intra, s32 qp) {
    return {context.tScale.au16LevelScale8x8[intra ? 0 : 1][qp % 6], static_cast<u32>(qp) / 6};
}
using ChromaScalers = std::array<LevelScaler, 2>;  // Cb, Cr
inline ChromaScalers ChromaScalersOf(const H264DecSliceContext& context, bool intra) {
    const auto scaler = [&](s32 plane, u32 qp) {
        return LevelScaler{context.tScale.au16LevelScale4x4[(intra ? kIntraCb : kInterCb) + plane][qp % 6], qp / 6};
    };
    return {scaler(0, context.ptMBInfo->u8QpCb), scaler(1, context.ptMBInfo->u8QpCr)};
}

// Chroma quantiser of a luma one; `plane` is 0 for Cb and 1 for Cr.
inline u8 ChromaQp(const H264DecSliceContext& context, s32 plane, s32 qp) {
    const s32 offset = plane == 0 ? context.tSlice.s8ChromaQpOffset : context.tSlice.s8SecondChromaQpOffset;
    return h264::kChromaQp[Clip3(0, 51, qp + offset)];
}
inline void SetCurrentQp(H264DecSliceContext& context, s32 qp) {
    context.u8CurQp = static_cast<u8>(qp);
    context.u8CurQpCb = ChromaQp(context, 0, qp);
    context.u8CurQpCr = ChromaQp(context, 1, qp);
}

// Clears the coefficient counts of the current macroblock and fetches those around it. Those of missing neighbours are
// `missing`.
void FillNnzCache(H264DecSliceContext& context, u8 missing);
constexpr u8 kNnzUnavailable = 0x80;

// Transforms and scales the levels of a DC block, in raster order, and puts the results into element 0 of the
// macroblock's blocks. Luma returns a bit for each block that got a value other than 0.
u32 PlaceLumaDC(const s16* levels, const LevelScaler& scaler, s16* coeff);
void PlaceChromaDC(const s16* levels, const LevelScaler& scaler, s16* coeff);

}  // namespace orv::h264dec
