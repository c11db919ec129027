// The portable way of a block from samples to levels and back.
#include "common/base/copy_plane.h"
#include "common/mpeg/dequantise.h"
#include "common/mpeg/saturating_lanes.h"
#include "common/mpegenc/events.h"
#include "common/mpegenc/residual.h"
#include "common/transform/q15_idct.h"
#include "mpeg2enc/include/kernels.h"

namespace orv::mpeg2enc {
namespace {

constexpr s32 RoundToEven(s32 value, s32 shift) {
    return (value + (1 << (shift - 1)) - 1 + (value >> shift & 1)) >> shift;
}

// One pass over eight values that lie `step` apart; their sums and differences are divided before they are weighed.
void Transform8(s16* x, s32 step, s32 divisor, s32 shift) {
    mpeg::Lanes front, back;
    for (s32 k = 0; k < 4; ++k) {
        front[k] = x[k * step];
        back[k] = x[(7 - k) * step];
    }
    mpeg::Lanes parts[2] = {mpeg::Mp4DecAddSat16x4_c(front, back), mpeg::Mp4DecSubSat16x4_c(front, back)};
    for (mpeg::Lanes& lanes : parts)
        for (s16& part : lanes)
            part = static_cast<s16>(DivideRounded(part, divisor));
    for (s32 u = 0; u < 8; ++u) {
        s32 sum = 0;
        for (s32 k = 0; k < 4; ++k)
            sum += kForwardFactors[u][k] * parts[u & 1][k];
        x[u * step] = static_cast<s16>(RoundToEven(sum, shift));
    }
}

// Differences of 8-bit samples never leave 16 bits on their way.
void Mpeg2EncFDCT8x8_c(s16* block) {
    for (s32 row = 0; row < 8; ++row)
        Transform8(block + 8 * row, 1, 1, kForwardRowShift);
    for (s32 column = 0; column < 8; ++column)
        Transform8(block + column, 8, 4, kForwardColumnShift);
}

void Mpeg2EncQuantIntra_c(const s16* block, s16* levels, s32 qp) {
    levels[0] = static_cast<s16>(DivideRounded(block[0], kDcStep));
    for (s32 i = 1; i < 64; ++i) {
        const s32 weighted = DivideRounded(16 * std::abs(block[i]), mpeg::kMpeg2IntraMatrix[i]);
        const s32 level = (weighted + IntraRounding(qp)) * Mp4EncQuantRecipTable[qp] >> 16;
        levels[i] = static_cast<s16>(block[i] < 0 ? -level : level);
    }
}

// Without a dead zone. Answers whether a level is left.
bool Mpeg2EncQuantInter_c(const s16* block, s16* levels, s32 qp) {
    return Quantise(levels, block, 0, qp, 0, kAnyLevel);
}

// Streams load no matrices, and their scale is the linear one: twice the quantiser.
void Mpeg2EncDequantIntra_c(const s16* levels, s16* block, s32 qp) {
    mpeg::Mp4DecIQuantIntra8x8_c(block, levels, mpeg::kMpeg2IntraMatrix.data(), 2 * qp, kDcStep);
}

void Mpeg2EncDequantInter_c(const s16* levels, s16* block, s32 qp) {
    mpeg::Mp4DecIQuantNonIntra8x8_c(block, levels, mpeg::kMpeg2InterMatrix.data(), 2 * qp);
}

// Both serve luma and chroma alike, a block at a time.
void Mpeg2EncResidualDCT(s16* block, const Samples& src, const u8* pred, ptrdiff_t predStride) {
    Subtract8x8(block, src.first, src.stride, pred, predStride);
    Mpeg2EncFDCT8x8_c(block);
}

void Mpeg2EncReconAdd(s16* block, const Samples& rec, const u8* pred, ptrdiff_t predStride) {
    InverseDctQ15_c(block);
    Reconstruct8x8(block, rec.first, rec.stride, pred, predStride);
}

}  // namespace

void Mpeg2EncCodeIntraBlock_c(const Samples& src, s16* levels, s32 qp, const Samples& rec) {
    s16 block[64];
    Mpeg2EncResidualDCT(block, src, kGreyRow, 0);
    Mpeg2EncQuantIntra_c(block, levels, qp);
    Mpeg2EncDequantIntra_c(levels, block, qp);
    Mpeg2EncReconAdd(block, rec, kGreyRow, 0);
}

bool Mpeg2EncCodeInterBlock_c(const Samples& src, const Samples& pred, s16* levels, s32 qp, const Samples& rec) {
    s16 block[64];
    Mpeg2EncResidualDCT(block, src, pred.first, pred.stride);
    if (!Mpeg2EncQuantInter_c(block, levels, qp)) {
        CopyPlane(pred.first, pred.stride, rec.first, rec.stride, 8, 8);
        return false;
    }
    Mpeg2EncDequantInter_c(levels, block, qp);
    Mpeg2EncReconAdd(block, rec, pred.first, pred.stride);
    return true;
}

u64 Mpeg2EncScanMask_c(const s16* levels) {
    return ScanMask(levels);
}

}  // namespace orv::mpeg2enc
