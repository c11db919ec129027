// The orders in which H.265 passes the levels of a block, and the models of their significance flags.
#pragma once

#include <array>

#include "common/base/types.h"

namespace orv::h265 {

enum ScanIndex : s32 { kScanDiagonal, kScanHorizontal, kScanVertical };

struct ScanPosition {
    u8 x, y;
};

using Scan = std::array<ScanPosition, 64>;

// The three scans of a square.
constexpr void InitSigLastScan(Scan& diagonal, Scan& horizontal, Scan& vertical, u32 size) {
    const auto at = [](u32 x, u32 y) { return ScanPosition{static_cast<u8>(x), static_cast<u8>(y)}; };
    u32 count = 0;
    for (u32 line = 0; line < 2 * size; ++line)
        for (u32 x = 0; x <= line; ++x)
            if (x < size && line - x < size) diagonal[count++] = at(x, line - x);
    for (u32 i = 0; i < size * size; ++i) {
        horizontal[i] = at(i % size, i / size);
        vertical[i] = at(i / size, i % size);
    }
}

constexpr auto CreateRom() {
    std::array<std::array<Scan, 4>, 3> scans{};
    for (u32 log2Size = 0; log2Size < 4; ++log2Size)
        InitSigLastScan(scans[kScanDiagonal][log2Size], scans[kScanHorizontal][log2Size],
                        scans[kScanVertical][log2Size], 1u << log2Size);
    return scans;
}

// By ScanIndex and log2 of the side, for squares of 1 to 8: of the levels in a group of 4x4, or of a block's groups.
inline constexpr auto kScans = CreateRom();

constexpr const ScanPosition* ScanOrder(s32 scanIndex, s32 log2Size) {
    return kScans[static_cast<u32>(scanIndex)][static_cast<u32>(log2Size)].data();
}

// The model of a sig_coeff_flag is the sum of kChromaSignificance for chroma, SignificanceOffset and the position's
// entry of SignificanceIncrements. The last two count 0 for the DC of a block.
constexpr s32 kChromaSignificance = 27;

constexpr s32 SignificanceOffset(s32 scanIndex, s32 log2Size, bool chroma, bool firstGroup) {
    if (log2Size == 2) return 0;
    if (chroma) return log2Size == 3 ? 9 : 12;
    return (firstGroup ? 0 : 3) + (log2Size > 3 ? 21 : scanIndex == kScanDiagonal ? 9 : 15);
}

// By ScanIndex, the neighbouring groups (4: the block is 4x4) and the place in the scan.
inline constexpr auto kSignificanceIncrements = [] {
    constexpr u8 kOf4x4[16] = {0, 1, 4, 5, 2, 3, 4, 5, 6, 6, 8, 8, 7, 7, 8, 8};
    std::array<std::array<std::array<u8, 16>, 5>, 3> increments{};
    for (u32 scan = 0; scan < 3; ++scan)
        for (u32 n = 0; n < 16; ++n) {
            const auto [x, y] = kScans[scan][2][n];
            const auto nearness = [](s32 distance, s32 limit) {
                return static_cast<u8>((distance == 0) + (distance < limit));
            };
            increments[scan][0][n] = nearness(x + y, 3);
            increments[scan][1][n] = nearness(y, 2);
            increments[scan][2][n] = nearness(x, 2);
            increments[scan][3][n] = 2;
            increments[scan][4][n] = kOf4x4[4 * y + x];
        }
    return increments;
}();

// neighbours: bit 0 the group to the right has levels, bit 1 that below.
constexpr const u8* SignificanceIncrements(s32 scanIndex, s32 log2Size, u32 neighbours) {
    return kSignificanceIncrements[static_cast<u32>(scanIndex)][log2Size == 2 ? 4 : neighbours].data();
}

}  // namespace orv::h265
