// The records that carry a macroblock from entropy decoding to reconstruction, deblocking and later pictures.
//
// The 16 luma 4x4 blocks of a macroblock are numbered quadrant by quadrant, in raster order inside a quadrant:
//      0  1  4  5
//      2  3  6  7
//      8  9 12 13
//     10 11 14 15
// Every array of 16 and every mask of 16 bits is indexed that way; the four 8x8 quadrants count in raster order.
#pragma once

#include <bit>

#include "common/base/types.h"

namespace orv::h264dec {

constexpr u16 kNoSlice = 0xFFFF;

// H264DecMBInfo::s8MbType tells how to predict, H264DecMbNbInfo::s8MbType what was coded.
enum H264DecMbType : s8 {
    kMbSkip = 0,     // P_Skip and B_Skip, in neighbour records only
    kMb16x16L0 = 1,  // one 16x16 block from list 0 (P_Skip too),
    kMb16x16L1 = 2,  // from list 1,
    kMb16x16Bi = 3,  // from both
    kMb16x8 = 4,     // blocks of 8x8 and smaller: u8Split4x4 tells
    kMb8x16 = 7,
    kMb8x8 = 12,     // P_8x8, B_8x8
    kMbDirect = 13,  // B_Skip and B_Direct_16x16 unless one 16x16 block does; in neighbour records B_Direct_16x16
    kMbIntra4x4 = 16,
    kMbIntra8x8 = 17,
    kMbIntra16x16 = 18,
    kMbIntraPcm = 19,  // the samples stand in the picture already
};

constexpr bool IsIntra(s32 mbType) {
    return (mbType & 16) != 0;
}

// In quarter luma samples; the vertical component counts lines of the field in field pictures.
struct alignas(4) H264DecMv {
    s16 x, y;

    bool operator==(const H264DecMv& other) const { return std::bit_cast<u32>(*this) == std::bit_cast<u32>(other); }
};

// Reference indices: 0 and above name an entry of the slice's list.
constexpr s8 H264DEC_REF_NOT_USED = -1;     // the block does not use the list, or is intra
constexpr s8 H264DEC_REF_UNAVAILABLE = -2;  // in caches only: outside the picture or in another slice

// Bits of u8MbAvail and of H264DecMBInfo::u8NbAvail.
enum H264DecNeighbour : u8 { kNbLeft = 1, kNbTop = 2, kNbTopRight = 4, kNbTopLeft = 8, kNbAll = 15 };

// Modes of common/h264/intra_modes.h, with the availability of the neighbours folded in: they read only samples that
// exist.
struct H264DecIntraModes {
    u8 au8IntraKernelMode[16];  // of each 4x4 block; an 8x8 block repeats its mode four times
    u8 u8Intra16x16KernelMode;
    u8 u8ChromaKernelMode;
};

// Motion of one macroblock. Reference pictures keep these records for the direct prediction of later pictures.
struct alignas(16) H264DecMbMotion {
    union {
        H264DecMv atMvL0[16];      // (0, 0) where the list is not used, as in intra macroblocks
        H264DecIntraModes tIntra;  // of intra macroblocks, in place of the first blocks
    };
    H264DecMv atMvL1[16];
    s8 as8RefIdxL0[16];  // -1: list not used; intra macroblocks have -1 throughout
    s8 as8RefIdxL1[16];
    // Which picture a quadrant refers to, comparable across slices and pictures: u32PicId of the list entry, 0 for
    // none. The two fields of a frame differ; a frame and its top field do not.
    u64 au64RefPicL0[4];
    u64 au64RefPicL1[4];

    const H264DecMv* Mvs(s32 list) const { return list == 0 ? atMvL0 : atMvL1; }
    H264DecMv* Mvs(s32 list) { return list == 0 ? atMvL0 : atMvL1; }
    const s8* RefIdx(s32 list) const { return list == 0 ? as8RefIdxL0 : as8RefIdxL1; }
    s8* RefIdx(s32 list) { return list == 0 ? as8RefIdxL0 : as8RefIdxL1; }
    const u64* RefPic(s32 list) const { return list == 0 ? au64RefPicL0 : au64RefPicL1; }
    u64* RefPic(s32 list) { return list == 0 ? au64RefPicL0 : au64RefPicL1; }
};
static_assert(sizeof(H264DecMbMotion) == 224);

// The blocks of a macroblock that its neighbours below and to the right see.
constexpr s32 kBottomRow[4] = {10, 11, 14, 15};
constexpr s32 kRightColumn[4] = {5, 7, 13, 15};
static_assert(sizeof(H264DecIntraModes) <= kRightColumn[0] * sizeof(H264DecMv));  // so they see no modes as vectors

// Of a vector difference; more than kMvdLimit makes no difference to a context.
constexpr s32 kMvdLimit = 33;
struct H264DecMvdMagnitude {
    u8 x, y;
};

// What the contexts of CABAC slices ask about the motion at an edge, by list. All 0 where nothing was read.
struct H264DecMotionEdge {
    H264DecMvdMagnitude atMvd[2][4];  // of each block
    u8 au8RefAboveZero[2][2];         // of each half
};

// What a neighbour sees of the blocks at an edge, besides their vectors and references
struct H264DecMbEdge {
    u8 au8EdgeNnz[8];        // coefficients: 4 luma, 2 Cb, 2 Cr blocks; 16 for I_PCM
    u8 au8IntraPredMode[4];  // coded modes of Intra 4x4 and 8x8; 2 for the others
    H264DecMotionEdge tMotion;
};

// What later macroblocks need to know of one above or to their left
struct H264DecMbNbInfo {
    H264DecMbEdge tBottom;  // kBottomRow
    H264DecMbEdge tRight;   // kRightColumn
    u16 u16SliceNum;        // of the picture's slices; kNoSlice: no macroblock here
    s8 s8MbType;            // as coded: direct prediction does not change it here
    // Luma bits 0..3, chroma 0..2 in bits 4..5; 0x2F for I_PCM, 0 for skipped. With the 8x8 transform a luma bit means
    // that the quadrant really has coefficients.
    u8 u8Cbp;
    u8 u8QpY;  // the quantisers as in H264DecMBInfo
    u8 u8QpCb, u8QpCr;
    u8 u8Transform8x8Flag;
    u8 u8CodedDCFlags;  // CABAC: coded_block_flag of the DC blocks: bit 0 Cb, 1 Cr, 2 Intra 16x16 luma; 7 for I_PCM
    u8 u8IntraChromaPredMode;  // as coded; 0 for inter and I_PCM
};

// Coefficients are dequantised and stored column by column: horizontal frequency u, vertical frequency v at 4u + v of a
// 4x4 block and 8u + v of an 8x8 block. DC values of Intra 16x16 and of chroma stand in element 0 of their blocks.
struct alignas(16) H264DecMBInfo {
    s16 as16Coeff[384];  // luma block b at 16b or quadrant q at 64q, Cb block k at 256 + 16k, Cr at 320 + 16k
    H264DecMbMotion* ptMotion;

    // Boundary strengths 0..4: entry 4e + s is segment s (4 samples) of edge e; edge 0 is the macroblock's border.
    u8 au8BsHor[16];  // horizontal edges, at lines 0, 4, 8, 12
    u8 au8BsVer[16];  // vertical edges
    // Quantisers averaged with the neighbour's, for border edges that have a strength
    u8 u8QpAvgTop, u8QpAvgLeft;
    u8 u8QpcAvgTopCb, u8QpcAvgTopCr, u8QpcAvgLeftCb, u8QpcAvgLeftCr;

    s8 s8MbType;
    u8 u8Cbp;                 // as in H264DecMbNbInfo
    u8 u8QpY;                 // 0 for I_PCM
    u8 u8QpCb, u8QpCr;        // after the chroma QP table
    u8 u8NbAvail;             // H264DecNeighbour bits: samples for intra prediction
    u8 u8Transform8x8Flag;    // luma residual in 8x8 blocks
    u8 u8NoSubMbPartLess8x8;  // 0: the 8x8 transform is not allowed
    u8 u8Split4x4;            // types 4..13: bit q: quadrant q is predicted as four 4x4 blocks, else as one 8x8 block

    // Bit b: luma block b has coefficients (all four bits of a quadrant with the 8x8 transform). A quadrant without any
    // bit holds stale coefficients and adds nothing; in any other quadrant all 64 are valid.
    u16 u16LumaCodedFlags;
    // Bit 0 Cb DC, 1 Cr DC, 8..11 Cb AC blocks, 12..15 Cr AC blocks; the same rule for each plane's four blocks.
    u32 u32ChromaCodedFlags;
    u16 u16MbX, u16MbY;  // in macroblocks
};
static_assert(sizeof(H264DecMBInfo) <= 896);

constexpr s32 kPcmBytes = 384;  // the samples of an I_PCM macroblock
constexpr s32 kMbBatch = 40;    // macroblocks parsed before they are reconstructed together

// Caches around the current macroblock: rows of 8 cells, the macroblock at rows 1..4, columns 4..7, the blocks above it
// in row 0 and those to its left in column 3. So the neighbours of cell p are p - 1 and p - 8. The coefficient cache
// also holds Cb at rows 1..2 and Cr at rows 4..5, columns 1..2, with their neighbours likewise.
constexpr u8 H264DecCachePos[24] = {12, 13, 20, 21, 14, 15, 22, 23, 28, 29, 36, 37,
                                    30, 31, 38, 39, 9,  10, 17, 18, 33, 34, 41, 42};

}  // namespace orv::h264dec
