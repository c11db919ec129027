/*
 * Prepares the motion search of a macroblock and turns its vectors into predictions. StartSearch
 * derives the predictor, the skip vector and the permitted window. PredictLuma builds quarter
 * samples from blocks on the half-sample grid, while PredictChroma reads the type and vectors
 * already stored for the macroblock. The last two functions try and complete the intra
 * alternative.
 */
#include "h264enc/include/motion.h"

#include "common/base/copy_plane.h"

namespace orv::h264enc {
namespace {

// The whole or half samples at a vector with even components; half samples go into the buffer.
Block HalfGridBlock(Block origin, MotionVector mv, s32 size, u8* buffer) {
    const H264EncKernelTable& dsp = H264EncDspTable;
    // The shift rounds down for negative vectors too: x = -2 gives sample -1 with the half bit
    // set, halfway between -1 and 0.
    const u8* const src = origin.samples + (mv.y() >> 2) * origin.stride + (mv.x() >> 2);
    // Whole samples are not copied; the result points into the reference picture.
    if (((mv.x() | mv.y()) & 2) == 0) return {src, origin.stride};
    HalfBlockKernel* const kernels[2][3] = {
        {dsp.Intp6TapHalfPel8x8H, dsp.Intp6TapHalfPel8x8V, dsp.Intp6TapHalfPel8x8C},
        {dsp.Intp6TapHalfPel16x16H, dsp.Intp6TapHalfPel16x16V, dsp.Intp6TapHalfPel16x16C}};
    const s32 halves = (mv.y() & 2) + (mv.x() & 2) / 2;  // 1: horizontal, 2: vertical, 3: both
    kernels[size == 16][halves - 1](src, origin.stride, buffer, 16);
    return {buffer, 16};
}

}  // namespace

Search StartSearch(H264EncInstance& inst) {
    constexpr s32 kMacroblock = 64, kLongest = 1020;  // in quarter samples
    H264EncMBContext& mb = inst.mb;
    const PictureSetup& picture = inst.picture;
    const s32 width = picture.mbWidth;
    const VectorEntry a = NeighbourEntry(mb, kLeft, 1, 1), b = NeighbourEntry(mb, kTop, width, 2);
    // The upper left neighbour stands in when the upper right one is not available.
    const VectorEntry c = mb.neighbourAvail & kTopRight ? NeighbourEntry(mb, kTopRight, width - 1, 2)
                                                        : NeighbourEntry(mb, kTopLeft, width + 1, 3);
    const MotionVector predictor = PredictVector(a, b, c);
    // The kind has to be checked because FinishIntraMacroblock stores zero vectors for intra
    // macroblocks.
    const auto stands = [](VectorEntry entry) {
        return entry.kind != VectorEntry::kIntra && entry.mv == MotionVector{};
    };
    mb.skipVector = stands(a) || stands(b) ? MotionVector{} : predictor;

    // A block may lie at most one macroblock outside the picture. In column 3 of 20, x runs from
    // -256 to 1088, and kLongest cuts the latter to 1020.
    const VectorRange toMargins = {-kMacroblock * (mb.x + 1), kMacroblock * (width - mb.x), -kMacroblock * (mb.y + 1),
                                   kMacroblock * (picture.mbHeight - mb.y)};
    return {.origin = {picture.MacroblockOf(picture.reference, mb.x, mb.y).y, picture.lumaStride},
            .window = toMargins.Within({-kLongest, kLongest, -kLongest, kLongest}),
            .predictor = predictor,
            .best = {},
            .cost = kUnbeatenCost};
}

// A quarter position is the average of two grid points on opposite sides: x = 1 averages x = 0 and
// x = 2. The output has a stride of 16.
void PredictLuma(Block origin, MotionVector mv, s32 size, u8* dst) {
    const MotionVector towards = SubSampleGrid::TowardsNearest(mv);
    const Block first = HalfGridBlock(origin, mv + towards, size, dst);
    if (towards == MotionVector{}) {
        // Half samples were already written to dst; whole ones are still in the reference.
        if (first.samples != dst) CopyPlane(first.samples, first.stride, dst, 16, size, size);
        return;
    }
    // The first block may occupy dst, so the second needs its own buffer, and the average may work
    // in place.
    alignas(16) u8 buffer[16 * 16];
    const Block second = HalfGridBlock(origin, mv - towards, size, buffer);
    AverageKernel* const average = size == 16 ? H264EncDspTable.PixAvg16x16 : H264EncDspTable.PixAvg8x8;
    average(first.samples, first.stride, second.samples, second.stride, dst, 16);
}

void PredictChroma(H264EncInstance& inst) {
    const H264EncKernelTable& dsp = H264EncDspTable;
    H264EncMBContext& mb = inst.mb;
    const ptrdiff_t stride = inst.picture.chromaStride;
    const H264EncPicture origin = inst.picture.MacroblockOf(inst.picture.reference, mb.x, mb.y);
    // Chroma of a bottom field lies a quarter of a sample below that of the top field.
    const MotionVector fieldOffset = MotionVector(0, inst.picture.refersToFirstField ? 2 : 0);
    // Luma quarters are chroma eighths: 13 means one whole sample and five eighths. The kernels
    // get the full vector.
    const auto offsetOf = [&](MotionVector mv) { return (mv.y() >> 3) * stride + (mv.x() >> 3); };
    mb.chromaPred = inst.chroma[0];
    if (mb.mbType == kP16x16) {
        const MotionVector mv = mb.info->mv[0] + fieldOffset;
        return dsp.H264EncChromaUVMC8x8(origin.u + offsetOf(mv), origin.v + offsetOf(mv), stride, inst.chroma[0], 16,
                                        mv.x(), mv.y());
    }
    ChromaKernel* const predict = mb.mbType == kP16x8   ? dsp.McUVEighthPix8x4
                                  : mb.mbType == kP8x16 ? dsp.McUVEighthPix4x8
                                                        : dsp.McUVEighthPix4x4;
    // Each set bit is the quarter where a partition starts, and the lowest is cleared each round.
    // Quarter 2 gives x = 0, y = 4.
    for (u32 rest = PartitionStarts(mb.mbType); rest; rest &= rest - 1) {
        const s32 quarter = std::countr_zero(rest), x = quarter % 2 * 4, y = quarter / 2 * 4;
        const MotionVector mv = mb.info->mv[quarter] + fieldOffset;
        const ptrdiff_t offset = offsetOf(mv) + y * stride + x;
        predict(origin.u + offset, stride, inst.chroma[0] + 16 * y + x, 16, mv.x(), mv.y());
        predict(origin.v + offset, stride, inst.chroma[0] + 16 * y + x + 8, 16, mv.x(), mv.y());
    }
}

// A cheap test before the real one: at a cost of 2000, a deviation of 1400 is turned down and 1399
// is tried. True means only that intraSadCost is now valid, not that intra won.
bool TryIntraIfPromising(H264EncInstance& inst) {
    constexpr s32 kIntraHandicap = 600;
    if (H264EncDspTable.Deviation16x16(inst.source, 16) + kIntraHandicap >= inst.mb.cost) return false;
    TryIntra16x16PredModeSAD(inst, inst.mb.intraAvail);
    return true;
}

// Clears all four vectors so that none from the inter search remains in the record.
void FinishIntraMacroblock(H264EncInstance& inst) {
    DecisionInterMBIntra8x8Chroma(inst);
    std::fill_n(inst.mb.info->mv, 4, MotionVector{});
}

}  // namespace orv::h264enc
