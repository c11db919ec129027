// The walk over the macroblocks of a slice: neighbour records, parsing in batches, reconstruction.
//
// In a picture with regions of interest each region is a slice that begins at its first corner and fills its
// rectangle. The other slices pass over the regions; P pictures may leave them out and copy that background.
#include "svacdec/include/slice_loop.h"

#include <algorithm>

#include "svacdec/include/errors.h"
#include "svacdec/include/kernel_forms.h"
#include "svacdec/source/common/recon.h"

namespace orv::svacdec {
namespace {

// Walks a slice's macroblocks in two alternating stages: parsing fills a batch, then the batch is
// reconstructed as a whole. The context carries all state between them, and the map of slice
// numbers decides both which neighbours may be used and which macroblocks are still holes.
// SVACDecResetPictureState has to run before the first slice of a picture and SVACDecFinishPicture
// after the last, which fills the holes and releases the pictures that wait. Slices with regions
// differ only in their start, their quantiser, their way of advancing and the reconstruction
// kernel.
constexpr u8 kProfileWithoutMotionField = 17;

// Motion compensation reads at most this many lines below the block that a vector points at.
constexpr s32 kFilterLines = 4;

// Slices may overlap, and a few bytes can skip through the whole picture: this many times its macroblocks are enough.
constexpr s32 kMostVisits = 8;

void ReconstructBatch(SVACDecSliceContext& context, MbKernel* reconstruct) {
    const s32 count = context.l32BatchIndex;
    // The walk never goes upwards, so the last macroblock of the batch is the lowest. With it in
    // row 2 and a largest vertical vector of 10 quarter samples, the wait is for 48 + 2 + 4 = 54
    // lines.
    if (count > 0 && context.tSliceState.u8SliceType != kSliceI)
        SVACDecWaitRefRows(context, 16 * (context.atBatch[count - 1].u8MbY + 1) + context.l32MaxMvY / 4 + kFilterLines);
    for (s32 i = 0; i < count; ++i) {
        context.ptMBInfo = &context.atBatch[i];
        // The last macroblock's successor is not parsed yet, so it is treated as if an intra one
        // followed.
        context.u8IntraFollows = i + 1 == count || IsIntra(context.atBatch[i + 1].s8MbType);
        reconstruct(context);
    }
    context.l32VisitedMbs += count;
    context.l32BatchIndex = 0;
    context.l32MaxMvY = 0;
    // The coefficient store may start over only now, when no macroblock of the batch needs its
    // coefficients any more.
    context.pl32FreeCoeff = context.al32Coeff;
}

bool SVACDecIsSliceEnd(const SVACDecSliceContext& context) {
    const s32 rows = context.ptRoi ? context.ptRoi->l32Bottom + 1 : context.tCurPic.l32Height / 16;
    // A skip run can outlast the bits: the macroblocks it still covers belong to the slice
    // although nothing is left to read.
    return context.l32MbY >= rows || (context.l32SkipRun <= 0 && context.tReader.BitsLeft() <= 0);
}

// Parses the current macroblock into the batch.
u32 ParseMacroblock(SVACDecSliceContext& context) {
    SVACDecPrepareMacroblock(context);
    if (const u32 error = SVACDecDspTable.SVACDecDecodeMB(context)) return error;
    // Has to come before the macroblock is entered in the map and the batch, so that one made from
    // bits past the end is neither counted nor reconstructed.
    if (context.tReader.Overrun()) return kErrors["ERR_VID_SVACDEC_MB_NUMBER"];
    if (!context.tSliceState.u8DeblockDisable) SVACDecDspTable.SVACDecGetStrength(context);
    const SVACDecRefPicEntry& picture = context.tCurPic;
    if (context.tSliceState.u8RefFlag && context.tSps.u8ProfileIdc != kProfileWithoutMotionField)
        picture.ptMBInfo[context.l32MbY * picture.l32MBInfoStride + context.l32MbX] = context.ptMBInfo->tMotion;

    s16& owner = *context.SliceNumAt(context.l32MbX, context.l32MbY);
    // Counts a macroblock only the first time a slice takes it. Overlapping slices therefore
    // cannot push the count up to l32PicMbNum while a hole remains.
    context.l32DecodedMbs += owner == kNoSlice;
    owner = context.s16SliceNum;
    ++context.l32BatchIndex;
    return 0;
}

u32 DecodeMacroblocks(SVACDecSliceContext& context, MbKernel* advance, MbKernel* reconstruct) {
    // B macroblocks read the motion of a reference while they are parsed, and nothing notes how far they reach.
    if (context.tSliceState.u8SliceType == kSliceB) SVACDecWaitRefRows(context, context.tCurPic.l32Height);
    u32 error = 0;
    for (; !error && !SVACDecIsSliceEnd(context); advance(context)) {
        error = ParseMacroblock(context);
        if (context.l32BatchIndex == kMbBatch) ReconstructBatch(context, reconstruct);
    }
    // Also runs after an error: the macroblocks parsed before it are complete, and the failed one
    // did not raise l32BatchIndex.
    ReconstructBatch(context, reconstruct);
    return error;
}

// `qp` is the one that the slice's difference is added to.
u32 SVACDecInitSliceAddr(SVACDecSliceContext& context, s32 qp) {
    const SVACDecSliceState& slice = context.tSliceState;
    // The slice number must not overflow, as it tells the slices apart in the map. The visits are
    // tested only here, so a running slice may still go past the limit.
    if (slice.l32FirstMb >= context.l32PicMbNum || context.s16SliceNum == INT16_MAX ||
        context.l32VisitedMbs > kMostVisits * context.l32PicMbNum)
        return kErrors["ERR_VID_SVACDEC_MB_NUMBER"];
    // In a picture 22 macroblocks wide, address 50 is column 6 of row 2.
    context.l32MbX = slice.l32FirstMb % context.l32WidthInMbs;
    context.l32MbY = slice.l32FirstMb / context.l32WidthInMbs;
    context.l32SkipRun = -1;
    context.u8Qp = static_cast<u8>(qp + slice.s8SliceQpDelta);
    ++context.s16SliceNum;
    return 0;
}

bool InAnyRegion(const SVACDecSliceContext& context, s32 x, s32 y) {
    return std::any_of(context.atRoi, context.atRoi + context.tPps.u8RoiCount, [=](const SVACDecRoiRect& roi) {
        return x >= roi.l32Left && x <= roi.l32Right && y >= roi.l32Top && y <= roi.l32Bottom;
    });
}

void PassRegions(SVACDecSliceContext& context) {
    // Passed macroblocks count as visits too, so slices that mostly pass over regions still reach
    // the limit. The loop ends at the latest below the lowest region.
    for (; InAnyRegion(context, context.l32MbX, context.l32MbY); ++context.l32VisitedMbs)
        SVACDecNextMBAddr_c(context);
}

// Fills the macroblocks that no slice has decoded. A background that was left out on purpose is as valid as the
// reference; all else is a hole.
void FillMissingMacroblocks(SVACDecSliceContext& context) {
    const SVACDecRefPicEntry& picture = context.tCurPic;
    SVACDecWaitRefRows(context, picture.l32Height);
    for (s32 y = 0; y < picture.l32Height / 16; ++y) {
        for (s32 x = 0; x < context.l32WidthInMbs; ++x) {
            const bool background = context.u8BackgroundCopied && !InAnyRegion(context, x, y);
            // Background is copied even where a slice has decoded it; elsewhere only macroblocks
            // without an owner are.
            if (!background && *context.SliceNumAt(x, y) != kNoSlice) continue;
            SVACDecCopyBlock(context, 16 * x, 16 * y, 16);
            if (!background) continue;
            // Only background takes over the reference's validity. A hole gets the samples but not
            // the mark that they are good.
            ValidMapCopy(picture.tValidMap, context.atRefList[0].atEntry[0].tValidMap,
                         {16 * x, 16 * y, 16, 16, 16 * x, 16 * y});
            context.u32UsedRefs |= 1;
        }
    }
}

}  // namespace

void SVACDecNextMBAddr_c(SVACDecSliceContext& context) {
    if (++context.l32MbX < context.l32WidthInMbs) return;
    context.l32MbX = 0;
    ++context.l32MbY;
}

// Outside the regions the walk follows picture order and jumps over them. Inside one it wraps at
// the region's own sides: with columns 3 to 5, column 5 of row 2 is followed by column 3 of row 3.
void SVACDecNextMBAddrRoi_c(SVACDecSliceContext& context) {
    if (!context.ptRoi) {
        SVACDecNextMBAddr_c(context);
        PassRegions(context);
    } else if (++context.l32MbX > context.ptRoi->l32Right) {
        context.l32MbX = context.ptRoi->l32Left;
        ++context.l32MbY;
    }
}

void SVACDecPrepareMacroblock(SVACDecSliceContext& context) {
    const s32 x = context.l32MbX, y = context.l32MbY;
    // At the picture's outline these pointers are read one column or row outside it, so the map
    // needs entries there that match no slice number.
    const s16 *const own = context.SliceNumAt(x, y), *const above = context.SliceNumAt(x, y - 1);
    // Two rows of records suffice, because neighbours reach only one row up. Row 5 writes to
    // record row 1 and finds row 4 in record row 0.
    SVACDecMbNbInfo *const row = context.ptMbNb[y & 1], *const rowAbove = context.ptMbNb[~y & 1];
    u32 avail = 0;
    const auto neighbour = [&](s16 owner, SVACDecNeighbour which, const SVACDecMbNbInfo* records, s32 column) {
        if (owner != context.s16SliceNum) return &kMissingNeighbour;
        avail |= which;
        return records + column;
    };
    context.ptCurMbNb = row + x;
    context.ptLeftMbNb = neighbour(own[-1], kNbLeft, row, x - 1);
    context.ptTopMbNb = neighbour(above[0], kNbTop, rowAbove, x);
    context.ptTopLeftMbNb = neighbour(above[-1], kNbTopLeft, rowAbove, x - 1);
    context.ptTopRightMbNb = neighbour(above[1], kNbTopRight, rowAbove, x + 1);
    context.u8NbAvail = static_cast<u8>(avail);

    context.ptMBInfo = &context.atBatch[context.l32BatchIndex];
    context.ptMBInfo->u16MbX = static_cast<u16>(x);
    context.ptMBInfo->u8MbY = static_cast<u8>(y);
}

// Reads tCurPic and tPps, so both must be set for the new picture beforehand.
void SVACDecResetPictureState(SVACDecSliceContext& context) {
    const s32 width = context.tCurPic.l32Width / 16, height = context.tCurPic.l32Height / 16;
    context.l32WidthInMbs = width;
    context.l32PicMbNum = width * height;
    context.l32DecodedMbs = context.l32VisitedMbs = context.l32LeadingMbs = context.l32FinalLines = 0;
    context.u8BackgroundCopied = 0;
    context.u32UsedRefs = 0;
    context.ptRoi = nullptr;
    context.s16SliceNum = 0;
    context.l32BatchIndex = context.l32MaxMvY = 0;
    context.pl32FreeCoeff = context.al32Coeff;
    // Starts at the array's beginning rather than at macroblock 0, so the entries around the
    // picture are reset as well.
    std::fill(context.as16SliceNum, context.SliceNumAt(0, height), kNoSlice);
    for (s32 i = 0; i < context.tPps.u8RoiCount; ++i) {
        const s32 first = static_cast<s32>(context.tPps.u32RoiTopLeft[i]);
        const s32 last = static_cast<s32>(context.tPps.u32RoiBottomRight[i]);
        context.atRoi[i] = {first % width, first / width, last % width, last / width};
    }
    ValidMapClear(context.tCurPic.tValidMap);
}

u32 SVACDecDecodeSlice(SVACDecSliceContext& context) {
    // Nothing is counted as decoded then, so SVACDecFinishPicture fills the whole picture from the
    // reference.
    if (context.tPps.u8SkipSliceData) return 0;
    if (const u32 error = SVACDecInitSliceAddr(context, context.tPps.u8PicQp)) return error;
    return DecodeMacroblocks(context, SVACDecDspTable.SVACDecNextMBAddr, SVACDecReconMB);
}

u32 SVACDecDecodeSliceRoi(SVACDecSliceContext& context) {
    const SVACDecPPS& pps = context.tPps;
    const SVACDecSliceState& slice = context.tSliceState;
    const u32* const corners = pps.u32RoiTopLeft;
    // A slice belongs to a region only if it starts exactly at that region's first corner;
    // otherwise `region` equals u8RoiCount and the slice is background.
    const ptrdiff_t region = std::find(corners, corners + pps.u8RoiCount, static_cast<u32>(slice.l32FirstMb)) - corners;
    context.ptRoi = region < pps.u8RoiCount ? &context.atRoi[region] : nullptr;
    if (const u32 error = SVACDecInitSliceAddr(context, context.ptRoi ? pps.u8RoiQp : pps.u8PicQp)) return error;
    if (!context.ptRoi) PassRegions(context);
    if (pps.u8RoiSkipBackground && region == pps.u8RoiCount - 1 && slice.u8SliceType != kSliceI)
        context.u8BackgroundCopied = 1;
    return DecodeMacroblocks(context, SVACDecDspTable.SVACDecNextMBAddrRoi, SVACDecReconMBRoi);
}

void SVACDecFinishPicture(SVACDecSliceContext& context) {
    // The order matters: holes are filled before the borders repeat the outer samples, and
    // publishing comes last. It is due after failed slices too, or pictures waiting for this one
    // would not go on.
    if (context.l32DecodedMbs < context.l32PicMbNum || context.u8BackgroundCopied) FillMissingMacroblocks(context);
    SVACDecExtendPictureBorder(context, context.tCurPic.l32Height);
    SVACDecPublishRowProgress(context);
}

}  // namespace orv::svacdec
