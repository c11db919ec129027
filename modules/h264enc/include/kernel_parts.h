// What the portable and the vector forms of the kernels have in common.
#pragma once

#include <algorithm>
#include <utility>

#include "common/h264/macroblock_edges.h"
#include "common/h264/macroblock_tables.h"
#include "h264enc/include/kernels.h"
#include "h264enc/include/picture.h"

namespace orv::h264enc {
namespace {  // the including file may be compiled for another processor

// The cost of a level of magnitude 1 by the zeros before it.
constexpr u8 kRunCost[16] = {3, 2, 2, 1, 1, 1};

// Where the counts of an area's four blocks lie in a cache.
constexpr s32 kAreaInCache[4] = {0, 1, kCacheStride, kCacheStride + 1};

// A scan of blocks of kSize x kSize in row order, or in column order.
template <s32 kSize>
constexpr auto ScanOrder(const u8* raster, bool columns) {
    std::array<u8, kSize * kSize> order{};
    for (s32 i = 0; i < kSize * kSize; ++i)
        order[i] = columns ? static_cast<u8>(raster[i] % kSize * kSize + raster[i] / kSize) : raster[i];
    return order;
}
constexpr auto kZigzagDc = ScanOrder<4>(h264::kZigzag4x4, false), kFieldDc = ScanOrder<4>(h264::kFieldScan4x4, false);
constexpr auto kZigzag4 = ScanOrder<4>(h264::kZigzag4x4, true), kField4 = ScanOrder<4>(h264::kFieldScan4x4, true);
constexpr auto kZigzag8 = ScanOrder<8>(h264::kZigzag8x8, true), kField8 = ScanOrder<8>(h264::kFieldScan8x8, true);

// Completes a block whose levels and their number are known.
inline void FindTrailingOnes(H264EncResidualBlock& block) {
    u32 ones = 0, signs = 0;
    for (; ones < std::min<u32>(block.totalCoeff, 3) && (block.levels[ones] == 1 || block.levels[ones] == -1); ++ones)
        signs = 2 * signs + (block.levels[ones] < 0);
    block.trailingOnes = static_cast<u8>(ones);
    block.trailingOneSigns = static_cast<u8>(signs);
}

// The form of a mode for a block that may lack the samples above on the right.
constexpr IntraMode ModeByTopRight(IntraMode mode, bool topRight) {
    if (!topRight && mode == kDownLeft) return kDownLeftNoTopRight;
    if (!topRight && mode == kVerticalLeft) return kVerticalLeftNoTopRight;
    return mode;
}

template <s32 kCount>
std::array<u8, kCount> LeftColumn(const u8* block, ptrdiff_t stride) {
    std::array<u8, kCount> left;
    for (s32 y = 0; y < kCount; ++y)
        left[y] = block[y * stride - 1];
    return left;
}

template <class Sad>
[[gnu::always_inline]] inline IntraChoice CheapestMode(IntraScheme scheme, Sad sadOfMode) {
    IntraChoice best = {kDc128, INT32_MAX};
#pragma GCC unroll 9
    for (s32 i = 0; i < kSchemeModes[scheme].count; ++i) {
        const IntraMode mode = kSchemeModes[scheme].modes[i];
        if (const s32 sad = sadOfMode(mode); sad < best.sad) best = {mode, sad};
    }
    return best;
}

// The instances of a kernel template for the first kCount numbers.
template <size_t kCount, class Instance>
constexpr auto Instances(Instance instance) {
    return [&]<size_t... k>(std::index_sequence<k...>) {
        return std::array{instance(std::integral_constant<u8, k>{})...};
    }
    (std::make_index_sequence<kCount>{});
}

// Finds the strengths and quantisers of a macroblock's edges and calls filter(planes, edges) if any is to be filtered.
template <class Filter>
[[gnu::always_inline]] inline void WithEdges(const PictureSetup& picture, s32 x, s32 y, Filter filter) {
    const H264EncMBInfo* const mb = picture.mbInfo + y * picture.mbWidth + x;
    const H264EncMBInfo *const left = x ? mb - 1 : nullptr, *const top = y ? mb - picture.mbWidth : nullptr;
    EdgeStrengths strengths;
    if (!H264EncDspTable.GetStrengthInter(*mb, left, top, picture.field, strengths)) return;
    const auto averages = [](s32 own, s32 leftQp, s32 topQp) {
        return h264::EdgeQps{static_cast<u8>(own), static_cast<u8>((own + leftQp + 1) >> 1),
                             static_cast<u8>((own + topQp + 1) >> 1)};
    };
    const s32 leftQp = left ? left->qp : 0, topQp = top ? top->qp : 0;
    const h264::EdgeQps chroma = averages(h264::kChromaQp[mb->qp], h264::kChromaQp[leftQp], h264::kChromaQp[topQp]);
    filter(picture.MacroblockOf(picture.recon, x, y),
           h264::MacroblockEdges{
               strengths.vertical, strengths.horizontal, averages(mb->qp, leftQp, topQp), chroma, chroma, {0, 0}});
}

}  // namespace
}  // namespace orv::h264enc
