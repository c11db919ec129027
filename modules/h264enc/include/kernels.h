// The pixel and coefficient kernels of the encoder: three tables for the whole process, filled once.
//
// A pointer to samples is followed by its stride, sources come before destinations, and samples may lie at any address.
// Blocks of coefficients are aligned to 16 bytes (2x2 blocks need not be) and stored column by column; only the luma DC
// block is in row order. An 8x8 area holds its four 4x4 blocks in raster order, a 16x16 area its four 8x8 areas.
#pragma once

#include "h264enc/include/macroblock.h"
#include "h264enc/include/quant_tables.h"

namespace orv::h264enc {

struct PictureSetup;

// A block of levels as CAVLC writes it: the last in scan order first.
struct H264EncResidualBlock {
    s16 levels[16];
    u8 runs[16];  // zeros before each level
    u8 trailingOnes;
    u8 trailingOneSigns;  // the first in the highest of the used bits; 1 is negative
    u8 totalZeros;
    u8 totalCoeff;
    u8 maxNumCoeff;
};

// Four edges of four segments in each direction.
struct alignas(16) EdgeStrengths {
    u8 vertical[16], horizontal[16];
};

// Half samples around a 16x16 block: element (i, j) lies right of (h), below (v) or right of and below (c) the whole
// sample in row i - 1 and column j - 1. Kernels may write beyond the 18 columns.
struct alignas(64) HalfPlanes {
    static constexpr s32 kSize = 18, kStride = 32;
    u8 h[kSize * kStride], v[kSize * kStride], c[kSize * kStride];
    s16 rowSums[kSize + 5][24];  // the horizontal filter before rounding, from two rows further up
};

constexpr s32 kNeighbourStride = 32;  // of the buffers in which 4x4 and 8x8 blocks lie between their neighbours
constexpr s32 kCostOfLargeLevel = 256;

// The filtered neighbours of an 8x8 block.
struct alignas(16) Reference8x8 {
    u8 top[16], left[8], corner;
};

using CostKernel = s32(const u8* cur, ptrdiff_t curStride, const u8* ref, ptrdiff_t refStride);
using AreaCostKernel = s32(const u8* cur, ptrdiff_t curStride, const u8* ref, ptrdiff_t refStride, s32 width,
                           s32 height);
using PairCostKernel = s32(const u8* u, const u8* v, ptrdiff_t stride, const u8* pair, ptrdiff_t pairStride);
using DeviationKernel = s32(const u8* src, ptrdiff_t stride);
using AverageKernel = void(const u8* a, ptrdiff_t strideA, const u8* b, ptrdiff_t strideB, u8* dst,
                           ptrdiff_t dstStride);
using MedianKernel = MotionVector(MotionVector a, MotionVector b, MotionVector c);

// In the search kernels `cur` is a macroblock with stride 16, aligned to 16 bytes; so is `dst`.
using PointsKernel = void(const u8* cur, const u8* ref, ptrdiff_t stride, s32* sads);
using ThreePointKernel = void(const u8* cur, const u8* const* refs, ptrdiff_t stride, s32* sads);
using SquareKernel = void(const u8* cur, const u8* win, ptrdiff_t stride, u16* costs, MotionVector predictor,
                          MotionVector centre, s32 lambda);
using HalfPointsKernel = void(const u8* cur, const u8* above, const u8* left, ptrdiff_t stride, s32* sads);
using QuarterPointsKernel = void(const u8* cur, Block base, Block above, Block left, s32* sads);
using AverageSadKernel = s32(const u8* cur, Block a, Block b);
using AverageStoreSadKernel = s32(const u8* cur, Block a, Block b, u8* dst);

using HalfBlockKernel = void(const u8* src, ptrdiff_t srcStride, u8* dst, ptrdiff_t dstStride);
using HalfPlanesKernel = void(const u8* src, ptrdiff_t stride, HalfPlanes& planes);
using CentrePlaneKernel = void(HalfPlanes& planes);
using ChromaKernel = void(const u8* src, ptrdiff_t srcStride, u8* dst, ptrdiff_t dstStride, s32 mvx, s32 mvy);
using ChromaPairKernel = void(const u8* u, const u8* v, ptrdiff_t srcStride, u8* dst, ptrdiff_t dstStride, s32 mvx,
                              s32 mvy);

using ForwardKernel = void(const u8* src, ptrdiff_t srcStride, const u8* pred, ptrdiff_t predStride, s16* out);
using InverseKernel = void(const s16* coeff, u8* dst, ptrdiff_t stride);  // adds to the prediction in dst
using HadamardKernel = void(s16* values);
using ChromaDcKernel = void(const s16* blocks, s16* out);
using Quant4x4Kernel = bool(s16* coeff, const Quantiser4x4& quantiser);  // true when all levels are 0
using Quant8x8Kernel = bool(s16* coeff, const Quantiser8x8& quantiser);
using Dequant4x4Kernel = void(const s16* levels, s16* out, const Quantiser4x4& quantiser);  // out may be levels
using Dequant8x8Kernel = void(const s16* levels, s16* out, const Quantiser8x8& quantiser);

using ScanKernel = void(s16* out, const s16* in);
using CountKernel = s32(const s16* values);
using LevelCostKernel = s32(const s16* scanned, s32 count);  // 15 or 16
using AreaLevelsKernel = s32(const s16* scanned, s32 start, u8* counts);
using RunLevelKernel = void(H264EncResidualBlock& block, const s16* scanned, s32 start);  // levels before start are 0
using ChromaRunLevelKernel = void(H264EncResidualBlock& block, const s16* scanned);

using OneSideKernel = void(u8* dst, ptrdiff_t stride, const u8* side);
using TwoSidesKernel = void(u8* dst, ptrdiff_t stride, const u8* top, const u8* left);
using PlaneKernel = void(u8* dst, ptrdiff_t stride, const u8* top, const u8* left, u8 corner);
using ThreeModesKernel = void(const u8* cur, const u8* left, const u8* top, u8 (*pred)[256], s32* sads);
using ReferenceFilterKernel = void(Reference8x8& ref, u32 neighbours, const u8* block, ptrdiff_t stride);

// Neighbours that the picture does not have are null. False when all strengths are 0.
using StrengthKernel = bool(const H264EncMBInfo& mb, const H264EncMBInfo* left, const H264EncMBInfo* top, bool field,
                            EdgeStrengths& strengths);
using DeblockKernel = void(const PictureSetup& picture, s32 x, s32 y);

struct H264EncKernelTable {
    CostKernel *H264SAD4x4, *SAD8x8, *SAD16x16;
    CostKernel *PixelSatd_4x4, *PixelSatd_8x8, *PixelSatd_16x16, *H264EncSa8d_16x16;
    PairCostKernel* H264SADUV8x8;  // against a prediction with U beside V
    DeviationKernel* Deviation16x16;
    AverageKernel *PixAvg8x8, *PixAvg16x16;
    MedianKernel* H264EncGetMedian;

    ThreePointKernel* SAD16_3Point;
    SquareKernel* H264SquareSAD8Point;  // in raster order, with the vectors' cost; win is the first of the eight blocks
    HalfPointsKernel* H264HalfSAD4Point;        // right, down, left, up
    QuarterPointsKernel* H264QuarterSAD4Point;  // right, left, down, up
    AverageSadKernel* H264PixelAverageSAD16x16;

    HalfBlockKernel *Intp6TapHalfPel16x16H, *Intp6TapHalfPel16x16V, *Intp6TapHalfPel16x16C;
    HalfBlockKernel *Intp6TapHalfPel8x8H, *Intp6TapHalfPel8x8V, *Intp6TapHalfPel8x8C;
    HalfPlanesKernel* Intp6TapHalfPelALL18x18HV;  // src is one row above and one column left of the block
    CentrePlaneKernel* Intp6TapHalfPelALL18x18CFinal;
    HalfPlanesKernel* Intp2TapHalfPelALL18x18;  // plain averages; 17 of them between 18 samples
    ChromaKernel *McUVEighthPix4x4, *McUVEighthPix4x8, *McUVEighthPix8x4;
    ChromaPairKernel* H264EncChromaUVMC8x8;

    ForwardKernel *H264SubDCT4x4, *H264SubDCT8x8, *H264SubDCT16x16;  // 4x4 transforms
    ForwardKernel* H264EncSUB8x8DCT8;
    InverseKernel *H264AddiDCT4x4, *H264AddiDCT8x8;
    InverseKernel* H264EncAddiDCT8x8I8;
    InverseKernel* H264AddDC8x8;   // from the four DC coefficients alone
    HadamardKernel* IHadamard4x4;  // forward: halves its results
    HadamardKernel *Hadamard4x4, *Hadamard2x2;
    ChromaDcKernel* Hadamard2x2UV;  // of the DC coefficients of four U and four V blocks
    Quant4x4Kernel *H264Quant4x4, *H264Quant8x8, *H264DCQuant2x2;
    Quant8x8Kernel* H264Quant8x8I8;
    Dequant4x4Kernel *H264Dequant4x4, *H264Dequant8x8;
    Dequant8x8Kernel* H264Dequant8x8I8;

    ScanKernel* ScanZigzag2x2;
    ScanKernel *ScanZigzag4x4, *ScanZigzag4x4Field;  // of the luma DC block
    ScanKernel *ScanZigzag8x8, *ScanZigzag8x8Field;  // of four 4x4 blocks
    ScanKernel *ScanZigzag8x8DCT8, *ScanZigzag8x8FieldDCT8;
    AreaLevelsKernel* GetResidualCoeffMulti;  // the cost of four blocks; their counts go to a cache
    RunLevelKernel* GetResidualCoeff16;
    ChromaRunLevelKernel* GetResidualCoeffUV;

    OneSideKernel *H264IntraPredict8x8Vert, *H264IntraPredict8x8Horz;
    OneSideKernel *H264IntraPredict16x16Vert, *H264IntraPredict16x16Horz;
    PlaneKernel* H264IntraPredict16x16Plane;
    ThreeModesKernel* H264IntraPredict16x16HVDC;  // vertical, horizontal and DC, aligned like cur
    ReferenceFilterKernel* IntraLumaPredict8x8Filter;

    StrengthKernel* GetStrengthInter;
    DeblockKernel* DeblockMB;  // in raster order

    // Only tests read these.
    AreaCostKernel* PixelSatd;   // in whole 4x4 blocks
    PointsKernel* SAD16_4Point;  // one sample left, up, right, down
    AverageStoreSadKernel* PixAvgSad16x16;
    HalfPlanesKernel* Intp6TapHalfPelALL18x18;
    ChromaKernel* McUVEighthPix8x8;
    InverseKernel* H264AddiDCT16x16;
    CountKernel *ArrayNonZeroCount4, *ArrayNonZeroCount16;
    LevelCostKernel* H264CoeffCost;  // little for scattered ones, kCostOfLargeLevel with any other level
    TwoSidesKernel* H264IntraPredict16x16DC;
};

// A scheme tries the modes that a set of neighbours allows; of equal costs the first stays.
enum IntraScheme : u8 { kSchemeNoCorner, kSchemeAll, kSchemeLeft, kSchemeTop, kSchemeNone, kIntraSchemes };

struct SchemeModes {
    s32 count;
    IntraMode modes[9];
};
inline constexpr SchemeModes kSchemeModes[kIntraSchemes] = {
    {6, {kDc, kHorizontal, kVertical, kDownLeft, kVerticalLeft, kHorizontalUp}},
    {9,
     {kDc, kHorizontal, kVertical, kDownLeft, kDownRight, kVerticalRight, kHorizontalDown, kVerticalLeft,
      kHorizontalUp}},
    {3, {kDcLeft, kHorizontal, kHorizontalUp}},
    {4, {kDcTop, kVertical, kDownLeft, kVerticalLeft}},
    {1, {kDc128}}};

struct IntraChoice {
    IntraMode mode;
    s32 sad;
};

// `block` lies in a buffer of kNeighbourStride; a scheme finds the source samples there. dst may be the block.
using Intra4x4Kernel = void(u8* dst, ptrdiff_t stride, const u8* block, bool topRight);
using Scheme4x4Kernel = IntraChoice(const u8* block, bool topRight);
using Intra8x8Kernel = void(const Reference8x8& ref, u8* dst, ptrdiff_t stride);
using Scheme8x8Kernel = IntraChoice(const Reference8x8& ref, const u8* src, ptrdiff_t srcStride);

template <class ModeKernel, class SchemeKernel>
struct IntraPredTable {
    std::array<ModeKernel*, kIntraModes> modes;
    std::array<SchemeKernel*, kIntraSchemes> schemes;
};
using Intra4x4PredTable = IntraPredTable<Intra4x4Kernel, Scheme4x4Kernel>;
using Intra8x8PredTable = IntraPredTable<Intra8x8Kernel, Scheme8x8Kernel>;

extern H264EncKernelTable H264EncDspTable;
extern Intra4x4PredTable H264EncIntra4x4PredTable;
extern Intra8x8PredTable H264EncIntra8x8PredTable;

// Selects the kernels for this processor, once.
void H264EncGlobalInit();

// What the three tables hold on a processor with these VidCpuFlags.
struct H264EncKernels : H264EncKernelTable {
    Intra4x4PredTable intra4x4;
    Intra8x8PredTable intra8x8;
};
H264EncKernels H264EncKernelsFor(u32 features);

// Each puts in the forms of its level.
void H264EncInitSSE2Functions(H264EncKernels& kernels);
void H264EncInitSSSE3Functions(H264EncKernels& kernels);

}  // namespace orv::h264enc
