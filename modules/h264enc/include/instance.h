// The coder of one band of macroblock rows, and the steps that a macroblock goes through.
#pragma once

#include <atomic>

#include "common/cabac/cabac_encoder.h"
#include "common/h264/cabac_contexts.h"
#include "h264enc/include/kernels.h"
#include "h264enc/include/nal_writer.h"
#include "h264enc/include/picture.h"
#include "runtime/include/rate_control.h"

namespace orv::h264enc {

struct H264EncCabac {
    CabacEncoder coder;
    CabacState state[h264::kCabacContexts];
    bool lastQpDeltaSent;  // the macroblock before had one that was not 0
};

// lambda times the bits of a vector difference from -128 to 127.
struct H264EncMvCostTable {
    static constexpr s32 kFirst = -128, kLast = 127;
    s16 costs[kLast - kFirst + 1];
};

// A macroblock behind the samples left of it, below the row above it.
struct alignas(16) NeighbourBuffer {
    u8 samples[17 * kNeighbourStride];

    u8* Macroblock() { return samples + kNeighbourStride + 8; }
};

// Sums of the magnitudes of the vector components.
struct MotionStatistics {
    s64 horizontal, vertical;
};

// While a picture is coded an instance writes only itself, its own rows of the reconstruction and of the macroblock
// records, and the rate control; of other bands it reads nothing. Only a seam is filtered across two that have ended.
struct H264EncInstance {
    PictureSetup picture;
    RateControl* rateControl;
    s32 firstRow, endRow;
    u8* ownOutput;  // null for the caller's band

    // What the band leaves
    u32 result;
    s32 slices;
    MotionStatistics motion;
    std::atomic<bool> seamHalfReady;  // this band or the one above has filtered itself

    H264EncBitWriter writer;
    H264EncCabac cabac;
    s32 skipRun;

    H264EncMBContext mb;
    H264EncPicture recon;  // at the macroblock
    alignas(16) u8 source[16 * 16];
    alignas(16) u8 sourceChroma[8 * 16];    // Cb beside Cr
    alignas(16) u8 leftLuma[16];            // the reconstructed column before the macroblock
    alignas(16) u8 intra16x16[4][16 * 16];  // by mode
    alignas(16) u8 interLuma[3][16 * 16];
    alignas(16) u8 chroma[3][8 * 16];  // by intra mode; inter prediction takes the first
    NeighbourBuffer intra4x4, intra8x8;
    alignas(16) s16 intraLevels[4][64];  // of the accepted 4x4 or 8x8 decision, not yet scanned
    HalfPlanes halfPlanes;
    H264EncMvCostTable mvCosts;

    // The record at this distance from the current one; null outside the band.
    const H264EncMBInfo* RecordInBand(s32 distance) const {
        const s32 address = mb.address + distance;
        return address >= firstRow * picture.mbWidth && address < endRow * picture.mbWidth ? mb.info + distance
                                                                                           : nullptr;
    }
    const H264EncMBInfo& Left() const { return mb.info[-1]; }
    const H264EncMBInfo& Top() const { return mb.info[-picture.mbWidth]; }
};

// ---- Bands: each returns 0 or an error code

u32 EncodeISlice(H264EncInstance& inst);
u32 EncodePSlice(H264EncInstance& inst);        // hexagon search, decisions by SATD, intra refresh
u32 EncodePSlice_16x16(H264EncInstance& inst);  // diamond search on averaged half samples
u32 EncodePSlice_8x8(H264EncInstance& inst);    // the same with partitions

// What sets those four apart. Each has its own decide above it, in intra_macroblock.cpp or a p_coder_*.cpp.
struct BandCoder {
    void (*decide)(H264EncInstance& inst);  // leaves the type, modes or vectors, both predictions and the cost
    bool steered;  // follows rate control from row to row and the limit of macroblocks in a slice
};
u32 EncodeBand(H264EncInstance& inst, BandCoder coder);

// The band at the top filters its rows but the last as it goes, while they are still in the cache. FinishBand follows
// a band's last slice, in its thread; `below` is null for the last band. Where bands cannot finish themselves,
// DeblockFrame follows when all have ended.
bool BandsCanFinishThemselves(const PictureSetup& picture, s32 bands, s32 workBytes);
void DeblockRow(const PictureSetup& picture, s32 row);
void FinishBand(H264EncInstance& inst, H264EncInstance* below);
void DeblockFrame(const PictureSetup& picture);

inline constexpr u8 H264EncLambdaTable[kMaxQp + 1] = {
    1, 1, 1, 1, 1, 1, 1,  1,  1,  1,  1,  1,  1,  1,  1,  1,  2,  2,  2,  2,  3,  3,  3,  4,  4,  4,
    5, 6, 6, 7, 8, 9, 10, 11, 13, 14, 16, 18, 20, 23, 25, 29, 32, 36, 40, 45, 51, 57, 64, 72, 81, 91};

// ---- Intra decisions, with the Neighbours that they may use

constexpr s32 kUnbeatenCost = 0x10000000;

// Sets intra16x16Mode and intraSadCost; Use16x16Prediction makes that the decision.
void TryIntra16x16PredModeSAD(H264EncInstance& inst, u32 neighbours);
void Use16x16Prediction(H264EncInstance& inst);

// P pictures: take that mode when it beats intraCostP, or the cost of the motion search.
void TryIntra16x16PredModeSATD(H264EncInstance& inst);
void AcceptIntra16x16(H264EncInstance& inst);

// Take the block size, with its levels and reconstruction, when it beats bestCost and in P pictures intraCostP.
bool DecisionIntraMB4x4Luma(H264EncInstance& inst, u32 neighbours, s32 bestCost);
bool DecisionIntraMB8x8Luma(H264EncInstance& inst, u32 neighbours, s32 bestCost);

void DecisionIntraMB8x8Chroma(H264EncInstance& inst);
void DecisionInterMBIntra8x8Chroma(H264EncInstance& inst);

// Fills the neighbours' entries of the mode cache; the prediction for the block at a place in it.
void H264I4x4LoadRef(H264EncInstance& inst, u32 neighbours);
inline s32 H264MbPredictIntra4x4Mode(const H264EncMBContext& mb, s32 place) {
    const s32 left = mb.modeCache[place - 1], top = mb.modeCache[place - kCacheStride];
    return left < 0 || top < 0 ? s32{kDc} : left < top ? left : top;
}

// ---- Residual and syntax

// Transforms, quantises and reconstructs; leaves the pattern, the counts and the levels.
void TransInterEncodeMB16x16(H264EncInstance& inst);

// Fills the neighbours' entries of nzCache.
void LoadNonZeroCoeff1(H264EncInstance& inst);

// The mode of each 4x4 or 8x8 block in decoding order, as the syntax wants it: -1 when it is the predicted one, else
// its number among the others. Returns how many there are.
s32 IntraModesToSend(H264EncInstance& inst, s8 (&remainders)[16]);

void BsWriteCavlc_c(H264EncInstance& inst);

void CabacCtxInit(H264EncCabac& cabac, bool intraSlice, s32 qp);
void CabacEncodeInit(H264EncCabac& cabac, H264EncBitWriter& writer);  // behind the slice header
void CabacMbSkip(H264EncInstance& inst, bool skip);
void CabacWriteOneMB_c(H264EncInstance& inst);
void CabacWriteResidual(H264EncInstance& inst);

}  // namespace orv::h264enc
