// The intra decisions about 4x4 and 8x8 blocks. Each block predicts from the reconstruction of those before it, so
// deciding is also coding: both leave their levels and their reconstruction behind.
#include <cstring>

#include "common/base/copy_plane.h"
#include "h264enc/include/instance.h"

namespace orv::h264enc {
namespace {

// The Neighbours of block (x, y) in a macroblock of kBlocks x kBlocks.
template <s32 kBlocks>
constexpr u32 BlockNeighbours(u32 ofMacroblock, s32 x, s32 y) {
    // Below the first row, in raster order: the blocks whose upper right neighbour is decoded before them.
    constexpr u32 kHaveTopRight = kBlocks == 4 ? 0x5750 : 0x4;
    const bool left = x > 0 || ofMacroblock & kLeft, top = y > 0 || ofMacroblock & kTop;
    const bool topLeft = x > 0 ? top : y > 0 ? left : (ofMacroblock & kTopLeft) != 0;
    const bool topRight =
        y > 0 ? kHaveTopRight >> (kBlocks * y + x) & 1 : ofMacroblock & (x < kBlocks - 1 ? kTop : kTopRight);
    return left * kLeft | top * kTop | topLeft * kTopLeft | topRight * kTopRight;
}

constexpr IntraScheme SchemeFor(u32 neighbours) {
    if (neighbours & kLeft && neighbours & kTop) return neighbours & kTopLeft ? kSchemeAll : kSchemeNoCorner;
    return neighbours & kLeft ? kSchemeLeft : neighbours & kTop ? kSchemeTop : kSchemeNone;
}

constexpr s8 ModeInStream(IntraMode mode) {
    return static_cast<s8>(mode > kHorizontalUp ? kDc : mode);
}

s32 ModeCost(const H264EncMBContext& mb, IntraMode mode, s32 predicted) {
    return ModeInStream(mode) == predicted ? mb.lambda : 4 * mb.lambda;
}

// Rows above another band are being written, so only what is available is read.
u8* LoadNeighbours(const H264EncInstance& inst, u32 neighbours, NeighbourBuffer& buffer) {
    u8 *const work = buffer.Macroblock(), *const above = work - kNeighbourStride;
    const u8* const top = inst.recon.y - inst.picture.lumaStride;
    if (neighbours & kTopLeft) above[-1] = top[-1];
    if (neighbours & kTop) std::memcpy(above, top, 16);
    if (neighbours & kTopRight) std::memcpy(above + 16, top + 16, 8);
    CopyPlane(inst.leftLuma, 1, work - 1, kNeighbourStride, 1, 16);
    return work;
}

void KeepModes(H264EncMBContext& mb) {
    for (s32 y = 0; y < 4; ++y)
        std::memcpy(mb.intraModes + 4 * y, mb.modeCache + kLumaInCache + kCacheStride * y, 4);
}

// Turns the prediction in `block` into the reconstruction.
void H264EncodeIntra4x4_c(const u8* src, u8* block, s16* levels, const Quantiser4x4& quantiser) {
    H264EncDspTable.H264SubDCT4x4(src, 16, block, kNeighbourStride, levels);
    if (H264EncDspTable.H264Quant4x4(levels, quantiser)) return;
    alignas(16) s16 coeff[16];
    H264EncDspTable.H264Dequant4x4(levels, coeff, quantiser);
    H264EncDspTable.H264AddiDCT4x4(coeff, block, kNeighbourStride);
}

void H264EncodeIntra8x8_c(const u8* src, u8* block, s16* levels, const Quantiser8x8& quantiser) {
    H264EncDspTable.H264EncSUB8x8DCT8(src, 16, block, kNeighbourStride, levels);
    if (H264EncDspTable.H264Quant8x8I8(levels, quantiser)) return;
    alignas(16) s16 coeff[64];
    H264EncDspTable.H264Dequant8x8I8(levels, coeff, quantiser);
    H264EncDspTable.H264EncAddiDCT8x8I8(coeff, block, kNeighbourStride);
}

// What the 4x4 size is charged at the outset: in the estimate from the source, and when it is coded.
constexpr s32 kOpenLoopBits = 48, kClosedLoopBits = 24;

// Chooses the modes with the source standing in for the reconstruction; gives up above the limit.
s32 Estimate4x4(const H264EncInstance& inst, u32 neighbours, u8* work, s32 limit, IntraMode (&modes)[16]) {
    CopyPlane(inst.source, 16, work, kNeighbourStride, 16, 16);
    s32 cost = kOpenLoopBits * inst.mb.lambda;
#pragma GCC unroll 16
    for (s32 i = 0; i < 16; ++i) {
        if (cost > limit) break;
        const s32 x = i % 4, y = i / 4;
        const u32 around = BlockNeighbours<4>(neighbours, x, y);
        const IntraChoice choice = H264EncIntra4x4PredTable.schemes[SchemeFor(around)](
            work + 4 * (y * kNeighbourStride + x), around & kTopRight);
        modes[i] = choice.mode;
        cost += choice.sad;
    }
    return cost;
}

// Codes the blocks with those modes; gives up at the limit.
s32 Code4x4(H264EncInstance& inst, u32 neighbours, u8* work, s32 limit, const IntraMode (&modes)[16]) {
    H264EncMBContext& mb = inst.mb;
    CostKernel* const measure = inst.picture.key ? H264EncDspTable.H264SAD4x4 : H264EncDspTable.PixelSatd_4x4;
    H264I4x4LoadRef(inst, neighbours);
    s32 cost = kClosedLoopBits * mb.lambda;
    for (s32 i = 0; i < 16 && cost < limit; ++i) {
        const s32 x = i % 4, y = i / 4, place = kLumaInCache + kCacheStride * y + x;
        const u8* const src = inst.source + 4 * (16 * y + x);
        u8* const block = work + 4 * (y * kNeighbourStride + x);
        H264EncIntra4x4PredTable.modes[modes[i]](block, kNeighbourStride, block,
                                                 BlockNeighbours<4>(neighbours, x, y) & kTopRight);
        cost +=
            measure(src, 16, block, kNeighbourStride) + ModeCost(mb, modes[i], H264MbPredictIntra4x4Mode(mb, place));
        mb.modeCache[place] = ModeInStream(modes[i]);
        s16* const levels = inst.intraLevels[y / 2 * 2 + x / 2] + 16 * (y % 2 * 2 + x % 2);
        H264EncodeIntra4x4_c(src, block, levels, kQuantTables.blocks4x4[mb.qp][true]);
    }
    return cost;
}

struct Choice8x8 {
    IntraMode mode = kDc128;
    s32 cost = kUnbeatenCost;
};

// With both sides there, only the diagonal modes near the better of vertical and horizontal are tried.
Choice8x8 Choose8x8(const H264EncMBContext& mb, const Reference8x8& ref, u32 around, const u8* src, s32 predicted) {
    Choice8x8 best;
    const auto offer = [&](IntraMode mode) {
        alignas(16) u8 pred[64];
        H264EncIntra8x8PredTable.modes[mode](ref, pred, 8);
        const s32 cost = H264EncDspTable.SAD8x8(src, 16, pred, 8) + ModeCost(mb, mode, predicted);
        if (cost < best.cost) best = {mode, cost};
        return cost;
    };
    const IntraScheme scheme = SchemeFor(around);
    if (scheme != kSchemeAll && scheme != kSchemeNoCorner) {
        for (s32 i = 0; i < kSchemeModes[scheme].count; ++i)
            offer(kSchemeModes[scheme].modes[i]);
        return best;
    }
    offer(kDc);
    const s32 horizontal = offer(kHorizontal);
    const bool upright = offer(kVertical) < horizontal;
    if (upright) offer(kDownLeft);
    if (scheme == kSchemeAll) {
        offer(kDownRight);
        offer(upright ? kVerticalRight : kHorizontalDown);
    }
    offer(upright ? kVerticalLeft : kHorizontalUp);
    return best;
}

// The 8x8 size gets a head start over 16x16, most in an area of such macroblocks.
s32 StartCost8x8(const H264EncInstance& inst) {
    const H264EncMBContext& mb = inst.mb;
    if (mb.mbType != kI16x16) return mb.mbType == kI4x4 ? 0 : 4 * mb.lambda;
    for (const s32 distance : {1, inst.picture.mbWidth, inst.picture.mbWidth + 1})
        if (const H264EncMBInfo* record = inst.RecordInBand(-distance); !record || record->mbType != kI16x16)
            return -2 * mb.lambda;
    return -4 * mb.lambda;
}

}  // namespace

bool DecisionIntraMB4x4Luma(H264EncInstance& inst, u32 neighbours, s32 bestCost) {
    H264EncMBContext& mb = inst.mb;
    const s32 limit = inst.picture.key ? bestCost : mb.intraCostP;
    if (limit <= (kClosedLoopBits + 16) * mb.lambda) return false;  // the modes alone cost more
    u8* const work = LoadNeighbours(inst, neighbours, inst.intra4x4);
    IntraMode modes[16];
    const s32 estimate = Estimate4x4(inst, neighbours, work, bestCost, modes);
    if (estimate >= bestCost) return false;
    const s32 cost = Code4x4(inst, neighbours, work, limit, modes);
    if (cost >= limit) return false;

    mb.mbType = kI4x4;
    mb.transform8x8 = false;
    mb.cost = mb.intraCostP = cost;
    mb.intraSadCost = inst.picture.key ? cost : estimate;
    KeepModes(mb);
    return true;
}

bool DecisionIntraMB8x8Luma(H264EncInstance& inst, u32 neighbours, s32 bestCost) {
    H264EncMBContext& mb = inst.mb;
    const bool rivalsInter = !inst.picture.key;
    u8* const work = LoadNeighbours(inst, neighbours, inst.intra8x8);
    H264I4x4LoadRef(inst, neighbours);
    alignas(16) s16 levels[4][64];
    s32 cost = StartCost8x8(inst), satdCost = cost;
    for (s32 i = 0; i < 4; ++i) {
        const s32 x = i % 2, y = i / 2, place = kLumaBlockInCache[4 * i];
        const u32 around = BlockNeighbours<2>(neighbours, x, y);
        const u8* const src = inst.source + 8 * (16 * y + x);
        u8* const block = work + 8 * (y * kNeighbourStride + x);
        Reference8x8 ref;
        H264EncDspTable.IntraLumaPredict8x8Filter(ref, around, block, kNeighbourStride);
        const s32 predicted = H264MbPredictIntra4x4Mode(mb, place);
        const Choice8x8 choice = Choose8x8(mb, ref, around, src, predicted);
        cost += choice.cost;
        if (cost >= bestCost) return false;
        H264EncIntra8x8PredTable.modes[choice.mode](ref, block, kNeighbourStride);
        if (rivalsInter) {
            satdCost +=
                H264EncDspTable.PixelSatd_8x8(src, 16, block, kNeighbourStride) + ModeCost(mb, choice.mode, predicted);
            if (satdCost >= mb.intraCostP) return false;
        }
        H264EncodeIntra8x8_c(src, block, levels[i], kQuantTables.blocks8x8[mb.qp][true]);
        for (const s32 offset : {0, 1, kCacheStride, kCacheStride + 1})
            mb.modeCache[place + offset] = ModeInStream(choice.mode);
    }
    mb.mbType = kI8x8;
    mb.transform8x8 = true;
    mb.cost = cost;
    mb.intraCostP = satdCost;
    KeepModes(mb);
    std::memcpy(inst.intraLevels, levels, sizeof(levels));
    return true;
}

}  // namespace orv::h264enc
