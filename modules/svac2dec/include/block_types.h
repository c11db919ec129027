// How blocks, transforms, modes and references are numbered. Positions count units of 8x8 luma samples ("mi").
#pragma once

#include <algorithm>

#include "common/base/types.h"

namespace orv::svac2dec {

constexpr s32 kPlanes = 3;
constexpr s32 kMiSize = 8;
constexpr s32 kMaxBlockSide = 128;
constexpr s32 kMaxSbUnits = kMaxBlockSide / kMiSize;  // "sb": a superblock, the root of a tree of blocks
constexpr u8 kGrey = 128;                             // stands in for samples that are missing or lost

// Pictures are 4:2:0.
constexpr s32 PlaneShift(s32 plane) {
    return plane > 0;
}

// Width first. Each square size follows its two halves and its quarter: size - partition is the size of the parts.
enum BlockSize : u8 {
    kBlock4x4,
    kBlock4x8,
    kBlock8x4,
    kBlock8x8,
    kBlock8x16,
    kBlock16x8,
    kBlock16x16,
    kBlock16x32,
    kBlock32x16,
    kBlock32x32,
    kBlock32x64,
    kBlock64x32,
    kBlock64x64,
    kBlock64x128,
    kBlock128x64,
    kBlock128x128,
    kBlockSizes
};
enum Partition : u8 { kPartitionNone, kPartitionHorizontal, kPartitionVertical, kPartitionSplit };
enum TxSize : u8 { kTx4x4, kTx8x8, kTx16x16, kTx32x32, kTxSizes };

// The vertical transform is named first.
enum SVAC2DecTxType : s32 { SVAC2_TX_DCT_DCT, SVAC2_TX_ADST_DCT, SVAC2_TX_DCT_ADST, SVAC2_TX_ADST_ADST };

// In units of 8x8; smaller blocks fill one.
inline constexpr u8 kMiWidth[kBlockSizes] = {1, 1, 1, 1, 1, 2, 2, 2, 4, 4, 4, 8, 8, 8, 16, 16};
inline constexpr u8 kMiHeight[kBlockSizes] = {1, 1, 1, 1, 2, 1, 2, 4, 2, 4, 8, 4, 8, 16, 8, 16};
inline constexpr u8 kLargestTx[kBlockSizes] = {0, 0, 0, 1, 1, 1, 2, 2, 2, 3, 3, 3, 3, 3, 3, 3};
inline constexpr u8 kLargestChromaTx[kBlockSizes] = {0, 0, 0, 0, 0, 0, 1, 1, 1, 2, 2, 2, 3, 3, 3, 3};

// The modes from 3 to 36 are angular.
enum Mode : u8 {
    kModeDc,
    kModeTm,  // left + above - corner
    kModePlane,
    kFirstAngularMode,
    kModeVertical = 13,
    kModeHorizontal = 27,
    kLastAngularMode = 36,
    kModeNearest,
    kModeNear,
    kModeZero,
    kModeNew,
    kModes
};
constexpr s32 kIntraModes = kLastAngularMode + 1;

// The references of inter blocks are numbered from 1.
constexpr s8 kNoRef = -1;
constexpr s8 kIntraRef = 0;
constexpr s32 kMaxRefs = 5;
constexpr s8 kFixedRef = 3;  // the one that may lie in the future, and the second of every compound block

// In eighths of a luma sample
struct alignas(4) MotionVector {
    s16 row, column;
    bool operator==(const MotionVector& other) const {
        return __builtin_bit_cast(u32, *this) == __builtin_bit_cast(u32, other);
    }
};

// What a frame keeps of each unit for the next picture.
struct BlockMotion {
    MotionVector atMv[2];
    s8 as8Ref[2];
};

// One coded block; every cell of the picture's grid points at the block that covers it.
struct SVAC2DecModeInfo {
    BlockMotion tMotion;
    u8 u8BlockSize;
    u8 u8Mode;  // of blocks below 8x8: that of the last sub-block
    u8 u8UvMode;
    u8 u8TxSize;
    u8 u8Skip;
    u8 u8SegmentId;
    u8 u8SegmentPredicted;
    u8 u8InterpFilter;
    u8 au8SubMode[4];  // the four 4x4 parts of a block below 8x8, in raster order
    MotionVector atSubMv[4][2];

    s32 Ref(s32 index) const { return tMotion.as8Ref[index]; }
    bool IsInter() const { return Ref(0) > kIntraRef; }
    bool IsCompound() const { return Ref(1) > kIntraRef; }
    s32 RefCount() const { return 1 + IsCompound(); }
    bool HasSubBlocks() const { return u8BlockSize < kBlock8x8; }
    // The sub-block that is coded for this one: the first of its half in 4x8 and 8x4 blocks.
    s32 CodedSubBlock(s32 subBlock) const {
        return subBlock & (u8BlockSize == kBlock4x8 ? 1 : u8BlockSize == kBlock8x4 ? 2 : 3);
    }
    s32 TxSizeOf(s32 plane) const { return plane ? std::min(u8TxSize, kLargestChromaTx[u8BlockSize]) : u8TxSize; }
};

// A tile in units; the ends are not part of it.
struct SVAC2DecTileInfo {
    s32 l32MiRowStart, l32MiRowEnd;
    s32 l32MiColStart, l32MiColEnd;
};

}  // namespace orv::svac2dec
