// Predicts a block from its references.
#include "svac2dec/include/block_layer.h"

namespace orv::svac2dec {
namespace {

// A rectangle of one plane, in its samples
struct Area {
    s32 x, y, width, height;
};

// One direction of what a prediction reads: the whole sample at which it starts, and what the taps need around it.
struct Reach {
    ConvolveAxis axis;
    s32 start;
    s32 before, count;  // samples read before the start, and in all

    s32 First() const { return start - before; }
};

// The mask and the shift round down together, so negative vectors work: -5 sixteenths start at
// sample -1 with phase 11. A phase of 0 needs no samples around the area, and `before` = 0 later
// tells SVAC2DecInterPredictor to skip this direction.
Reach ReachOf(const InterpFilter& filter, s32 position, s32 sixteenths, s32 length) {
    const s32 phase = sixteenths & (kPhases - 1);
    return {{&filter, phase, kPhases},
            position + (sixteenths >> 4),
            phase ? kTapsBefore : 0,
            phase ? length + kFilterTaps - 1 : length};
}

// Takes the surrounding samples even at phase 0, because with a scaled step later samples can fall
// between positions. With phase 8, length 8 and step 32, the last one starts (8 + 7 * 32) >> 4 =
// 14 samples on, and the taps are added to that.
Reach ScaledReachOf(const InterpFilter& filter, s32 position, s32 sixteenths, s32 length, s32 step) {
    const s32 phase = sixteenths & (kPhases - 1);
    return {{&filter, phase, step},
            position + (sixteenths >> 4),
            kTapsBefore,
            ((phase + (length - 1) * step) >> 4) + kFilterTaps};
}

// Copies an area that reaches outside the plane; there the nearest sample inside stands.
void EmulateEdges(const SVAC2DecPicPlanes& planes, s32 plane, const Area& area, u8* out) {
    const s32 width = planes.Width(plane), lastRow = planes.Height(plane) - 1;
    // For x = -3, width 20 and a plane of 100, left is 3, right is 0 and 17 samples are copied. An
    // area wholly outside has one of them equal to its width, and nothing is copied.
    const s32 left = Clip3(0, area.width, -area.x), right = Clip3(0, area.width, area.x + area.width - width);
    const s32 inside = area.width - left - right;
    for (s32 y = 0; y < area.height; ++y, out += SVAC2DecBlockContext::kEdgeStride) {
        // Rows above the plane repeat the first row, rows below it the last.
        const u8* const row = planes.At(plane, 0, Clip3(0, lastRow, area.y + y));
        if (left > 0) std::memset(out, row[0], static_cast<size_t>(left));
        if (inside > 0) std::memcpy(out + left, row + area.x + left, static_cast<size_t>(inside));
        if (right > 0) std::memset(out + left + inside, row[width - 1], static_cast<size_t>(right));
    }
}

struct Source {
    const u8* samples;
    ptrdiff_t stride;
};

// Waits for the lines of the reference and returns where the prediction starts to read.
Source SVAC2DecSetupPrePlanes(SVAC2DecBlockContext& block, const SVAC2DecDpbFrame& frame, s32 plane, const Reach& x,
                              const Reach& y) {
    const SVAC2DecPicPlanes& planes = frame.tPlanes;
    const Area area = {x.First(), y.First(), x.count, y.count};
    // Has to come before any sample is read, as another thread may still be decoding the
    // reference. Progress counts luma rows, so a chroma area ending at row 20 waits for 40. An
    // area wholly above the picture still needs its first row, hence the minimum of 1.
    frame.l32DecodedLcuRows.WaitFor(std::max(area.y + area.height, 1) << PlaneShift(plane));
    if (area.x >= 0 && area.y >= 0 && area.x + area.width <= planes.Width(plane) &&
        area.y + area.height <= planes.Height(plane))
        return {planes.At(plane, x.start, y.start), planes.aStride[plane]};
    EmulateEdges(planes, plane, area, block.au8Edge);
    // The same offset inside the edge buffer. The buffer belongs to the block context and is
    // overwritten by the next area that crosses a border.
    return {block.au8Edge + y.before * block.kEdgeStride + x.before, block.kEdgeStride};
}

// The second prediction of a block is averaged into the first.
void SVAC2DecInterPredictor(const Source& source, u8* dst, ptrdiff_t stride, const Reach& x, const Reach& y, s32 width,
                            s32 height, bool second) {
    const SVAC2DecKernelTable& table = SVAC2DecDspTable;
    const auto [src, srcStride] = source;
    // A nonzero `before` marks a direction with a fraction or a scale; with neither, samples are
    // copied or averaged as they are.
    if (x.before && y.before)
        (second ? table.SVAC2DecConvolve8Avg : table.SVAC2DecConvolve8)(src, srcStride, dst, stride, x.axis, y.axis,
                                                                        width, height);
    else if (x.before)
        (second ? table.SVAC2DecConvolve8AvgHoriz : table.SVAC2DecConvolve8Horiz)(src, srcStride, dst, stride, x.axis,
                                                                                  width, height);
    else if (y.before)
        (second ? table.SVAC2DecConvolve8AvgVert : table.SVAC2DecConvolve8Vert)(src, srcStride, dst, stride, y.axis,
                                                                                width, height);
    else
        (second ? table.SVAC2DecConvolveAvg : table.SVAC2DecConvolveCopy)(src, srcStride, dst, stride, width, height);
}

// A vector in sixteenths of the plane's samples. Further outside than its own size and the taps, a block would only
// meet the same samples again.
struct PlaneVector {
    s32 x, y;
};

PlaneVector ClampedVector(const SVAC2DecBlockContext& block, s32 shift, MotionVector mv) {
    // Vectors are in eighths of a luma sample, so luma doubles them, while in chroma an eighth of
    // luma already is a sixteenth: 8 is one whole luma sample or half a chroma one.
    const s32 factor = 2 >> shift;
    const auto clamp = [&](s32 component, s32 toStart, s32 toEnd, s32 units) {
        const s32 size = units * kMiSize >> shift;
        // The distances to the picture's borders are scaled by the same factor as the vector. The
        // margin is the block's size plus the taps on the side facing the picture.
        return Clip3(toStart * factor - (size + kTapsAfter) * kPhases, toEnd * factor + (size + kTapsBefore) * kPhases,
                     component * factor);
    };
    return {clamp(mv.column, block.l32ToLeft, block.l32ToRight, block.l32MiWidth),
            clamp(mv.row, block.l32ToTop, block.l32ToBottom, block.l32MiHeight)};
}

// Predicts a part of the block in one plane from its first or second reference.
void SVAC2DecBuildInterPredictors(SVAC2DecContext& context, s32 plane, const Area& part, s32 refIndex,
                                  MotionVector mv) {
    SVAC2DecBlockContext& block = context.tBlock;
    const SVAC2DecRefBuffer& ref = context.atRef[block.ptInfo->Ref(refIndex) - 1];
    const InterpFilter& filter = kInterpFilters[block.ptInfo->u8InterpFilter];
    const s32 shift = PlaneShift(plane), lumaX = block.l32MiCol * kMiSize, lumaY = block.l32MiRow * kMiSize;
    const s32 left = (lumaX >> shift) + part.x, top = (lumaY >> shift) + part.y;
    // Clamped by the size and position of the whole block, even when `part` is one of its
    // sub-blocks.
    const PlaneVector vector = ClampedVector(block, shift, mv);
    Reach x = ReachOf(filter, left, vector.x, part.width), y = ReachOf(filter, top, vector.y, part.height);
    if (const SVAC2DecScaleFactors& scale = ref.tScale; SVAC2DecIsScaled(scale)) [[unlikely]] {
        // The fraction of the block's own position is taken from luma in every plane.
        const s32 xFraction = scale.ScaledX((lumaX + part.x) * kPhases) % kPhases;
        const s32 yFraction = scale.ScaledY((lumaY + part.y) * kPhases) % kPhases;
        // The scaled position loses its fraction, so that is added to the vector; if the sum
        // passes 16, ScaledReachOf carries it into the start.
        x = ScaledReachOf(filter, scale.ScaledX(left), scale.ScaledX(vector.x) + xFraction, part.width, scale.l32XStep);
        y = ScaledReachOf(filter, scale.ScaledY(top), scale.ScaledY(vector.y) + yFraction, part.height, scale.l32YStep);
    }
    const SVAC2DecPlaneDesc& desc = block.atPlane[plane];
    SVAC2DecInterPredictor(SVAC2DecSetupPrePlanes(block, *ref.ptFrame, plane, x, y),
                           desc.pu8Dst + part.y * desc.stride + part.x, desc.stride, x, y, part.width, part.height,
                           refIndex == 1);
}

// Rounded away from zero
MotionVector MeanVector(const SVAC2DecModeInfo& info, s32 refIndex, std::initializer_list<s32> subBlocks) {
    s32 rows = 0, columns = 0;
    for (const s32 subBlock : subBlocks) {
        rows += info.atSubMv[subBlock][refIndex].row;
        columns += info.atSubMv[subBlock][refIndex].column;
    }
    const s32 count = static_cast<s32>(subBlocks.size());
    const auto mean = [count](s32 sum) {
        // Division truncates towards zero, so half the count is added with the sign of the sum:
        // over four vectors, 6 gives 8 / 4 = 2 and -6 gives -2.
        return static_cast<s16>((sum < 0 ? sum - count / 2 : sum + count / 2) / count);
    };
    return {mean(rows), mean(columns)};
}

// Luma is predicted as four 4x4 parts, each with its own vector; sub-block 3 lies at (4, 4). Each
// chroma plane is a single 4x4 part, which takes the mean of the four vectors.
void PredictSubBlocks(SVAC2DecContext& context, s32 refIndex) {
    const SVAC2DecModeInfo& info = *context.tBlock.ptInfo;
    for (s32 i = 0; i < 4; ++i)
        SVAC2DecBuildInterPredictors(context, 0, {i % 2 * 4, i / 2 * 4, 4, 4}, refIndex, info.atSubMv[i][refIndex]);
    for (s32 plane = 1; plane < kPlanes; ++plane)
        SVAC2DecBuildInterPredictors(context, plane, {0, 0, 4, 4}, refIndex, SVAC2DecModenfoMVPredQ4(info, refIndex));
}

// As much of the block as lies in the picture, widened to what the kernels take
Area PartInside(const SVAC2DecBlockContext& block, s32 plane) {
    const s32 unit = kMiSize >> PlaneShift(plane);
    // A 64 wide luma block with 3 units inside has 24 samples, widened to 32. The block's own
    // width is the upper bound, so an 8 wide block stays at 8. The height is not widened.
    return {0, 0, std::min(block.l32MiWidth * unit, AlignUp(block.l32MiColsInside * unit, 16)),
            block.l32MiRowsInside * unit};
}

// A reference without a frame leaves nothing to predict from, so the part of the block inside the
// picture turns grey in each plane and the block is flagged as corrupted.
void PredictFromEmptySlot(SVAC2DecBlockContext& block) {
    block.bCorrupted = true;
    for (s32 plane = 0; plane < kPlanes; ++plane) {
        const Area part = PartInside(block, plane);
        for (s32 y = 0; y < part.height; ++y)
            std::fill_n(block.atPlane[plane].pu8Dst + y * block.atPlane[plane].stride, part.width, kGrey);
    }
}

}  // namespace

MotionVector SVAC2DecModenfoMVPredQ4(const SVAC2DecModeInfo& info, s32 refIndex) {
    return MeanVector(info, refIndex, {0, 1, 2, 3});
}

MotionVector SVAC2DecModeInfoMVPredQ2(const SVAC2DecModeInfo& info, s32 refIndex, s32 first, s32 second) {
    return MeanVector(info, refIndex, {first, second});
}

void SVAC2DecBuildInterPredictorsMB(SVAC2DecContext& context) {
    SVAC2DecBlockContext& block = context.tBlock;
    const SVAC2DecModeInfo& info = *block.ptInfo;
    for (s32 i = 0; i < info.RefCount(); ++i) {
        // Ends the loop for the whole block: if the second reference is the empty one, grey
        // replaces the prediction already made from the first.
        if (!context.atRef[info.Ref(i) - 1].ptFrame) return PredictFromEmptySlot(block);
        if (info.HasSubBlocks())
            PredictSubBlocks(context, i);
        else
            for (s32 plane = 0; plane < kPlanes; ++plane)
                SVAC2DecBuildInterPredictors(context, plane, PartInside(block, plane), i, info.tMotion.atMv[i]);
    }
}

}  // namespace orv::svac2dec
