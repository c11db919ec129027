// What has been decided about a picture, in three forms: each CTU lists its CUs in coding order, its transform trees
// and levels lie in z-order, and what neighbours ask about lies in one map of 4x4 partitions for the whole picture.
// Positions count luma samples from the corner of the CTU.
#pragma once

#include <array>
#include <span>

#include "common/h265/motion_prediction.h"
#include "h265enc/include/config.h"
#include "h265enc/include/sao.h"

namespace orv::h265enc {

using H265EncMv = h265::Mv;

constexpr u32 kNoCost = 0xFFFFFFFF;  // of a candidate that does not exist

constexpr s32 kPartitionsPerRow = kMaxCtuSize / 4;

constexpr auto InitRasterToZscan() {
    std::array<u8, kPartitionsPerRow * kPartitionsPerRow> order{};
    for (u32 raster = 0; raster < order.size(); ++raster) {
        const u32 column = raster % kPartitionsPerRow, row = raster / kPartitionsPerRow;
        for (u32 bit = 0; bit < 4; ++bit)
            order[raster] |= static_cast<u8>(((column >> bit & 1) + 2 * (row >> bit & 1)) << 2 * bit);
    }
    return order;
}
inline constexpr auto kRasterToZscan = InitRasterToZscan();

// A square of the CU or TU quadtree.
struct H265EncSquare {
    s32 x, y;
    s32 log2Size;
    s32 depth;      // of a CU below the CTU, of a TU below its CU
    s32 partition;  // its first, in z-order

    s32 Size() const { return 1 << log2Size; }
    s32 Partitions() const { return 1 << 2 * (log2Size - 2); }
    H265EncSquare Quadrant(s32 q) const {
        const s32 half = Size() / 2;
        return {x + (q & 1) * half, y + (q >> 1) * half, log2Size - 1, depth + 1, partition + q * (Partitions() >> 2)};
    }
    H265EncSquare TransformRoot() const { return {x, y, log2Size, 0, partition}; }
};

enum PartSize : u8 { k2Nx2N, k2NxN, kNx2N, kNxN, k2NxnU, k2NxnD, knLx2N, knRx2N };

constexpr s32 PuCount(PartSize partSize) {
    return partSize == k2Nx2N ? 1 : partSize == kNxN ? 4 : 2;
}

constexpr u8 kChromaAsLuma = 36;

// What stands in place of the intra mode in the partitions of other CUs.
constexpr u8 kInter = 64, kSkip = 65;

// What the decision's own transform of a whole inter CU has found; the reconstruction need not find it again.
enum class KnownResidual : u8 {
    kUnknown,
    kLuma,    // its levels and its reconstruction are in their places
    kNoLuma,  // the prediction is in the picture
    kNone     // the same, and chroma has no levels either
};

struct H265EncPuDesc {
    s32 x, y, width, height;
};

struct H265EncCU {
    H265EncSquare square;
    u32 cost;
    u32 distortion;  // SAD of the best inter prediction
    u32 indexRate;   // the share of the merge or predictor indexes in the cost
    PartSize partSize;
    bool intra, merge, skip;
    u8 mergeIndex;
    u8 chromaMode;
    KnownResidual known;
    u8 lumaMode[4];  // these four by PU
    u8 mvpIndex[4];
    H265EncMv mv[4];
    H265EncMv mvd[4];

    s32 LumaModeAt(s32 partition) const {
        return lumaMode[partSize == kNxN ? (partition - square.partition) >> 2 * (square.log2Size - 3) : 0];
    }
    s32 ChromaMode() const { return chromaMode == kChromaAsLuma ? lumaMode[0] : chromaMode; }
};

// A fresh record for the CTU, or for a quadrant of a CU.
inline H265EncCU InitSubCU(const H265EncSquare& square) {
    H265EncCU cu = {};
    cu.square = square;
    cu.cost = kNoCost;
    cu.chromaMode = kChromaAsLuma;
    return cu;
}

inline H265EncPuDesc H265EncGetPartIndexAndSize(const H265EncCU& cu, s32 pu) {
    // Where the CU is cut, in quarters of its side; 4: not at all.
    constexpr struct { u8 x, y; } kCuts[] = {{4, 4}, {4, 2}, {2, 4}, {2, 2}, {4, 1}, {4, 3}, {1, 4}, {3, 4}};
    const s32 size = cu.square.Size(), cutX = kCuts[cu.partSize].x * size / 4, cutY = kCuts[cu.partSize].y * size / 4;
    const bool right = cutX < size && (pu & 1), lower = cutY < size && pu >= (cu.partSize == kNxN ? 2 : 1);
    return {cu.square.x + (right ? cutX : 0), cu.square.y + (lower ? cutY : 0), right ? size - cutX : cutX,
            lower ? size - cutY : cutY};
}

struct H265EncPartition {
    H265EncMv mv;
    u8 mode;
    u8 depth = 0;
    u8 qp = 0;
    u8 transform = 0;  // log2 of the luma TU's size, and kCodedTransform

    bool Intra() const { return mode < kInter; }
};
constexpr u8 kCodedTransform = 0x80;

// Kept at the first partition of a TU, for all nodes of the tree that begin there.
struct H265EncTuNode {
    u8 depth;   // of the leaf
    u8 cbf[3];  // bit t: the node of depth t has levels

    bool Coded(s32 component, s32 nodeDepth) const { return cbf[component] >> nodeDepth & 1; }
};

struct H265EncCTU {
    s32 x, y;  // in the picture
    s32 address;
    bool left, above, aboveLeft, aboveRight;  // these CTUs belong to the same slice, and so to the same tile
    H265EncNDBFBlock saoSides;
    u32 cost, distortion;  // outlast the picture: the next one's thresholds read them
    H265EncCU* cus;
    s32 cuCount;
    H265EncTuNode* nodes;
    s16* levels[3];

    std::span<H265EncCU> Cus() const { return {cus, static_cast<size_t>(cuCount)}; }

    // Of the TU that begins at this partition, row after row.
    s16* Levels(s32 component, s32 partition) const { return levels[component] + partition * (component ? 4 : 16); }
};

}  // namespace orv::h265enc
