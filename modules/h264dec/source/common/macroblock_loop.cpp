// The macroblock loop of a slice: neighbour records, parsing in batches, reconstruction.
#include <algorithm>
#include <utility>

#include "h264dec/include/errors.h"
#include "h264dec/include/kernels.h"
#include "h264dec/include/macroblock_layer.h"
#include "h264dec/source/common/motion_prediction.h"
#include "h264dec/source/common/residual.h"

namespace orv::h264dec {
namespace {

// Finds out which neighbours the next macroblock has and takes its record of the batch.
void H264DecSetNeighbourAvail(H264DecSliceContext& context) {
    // A slice is a run of macroblocks, so their number tells how far back it reaches.
    const s32 width = context.tPic.u16PicWidthInMbs, x = context.u16MbX;
    const s32 before = context.l32CurMbAddr - context.tSlice.l32FirstMbInSlice;
    const auto reaches = [&](s32 back, H264DecNeighbour which) { return before >= back ? u32{which} : 0; };
    u32 avail = kNbAll;
    if (before <= width || x == 0 || x + 1 == width) [[unlikely]] {
        avail = reaches(width, kNbTop);
        if (x > 0) avail |= reaches(1, kNbLeft) | reaches(width + 1, kNbTopLeft);
        if (x + 1 < width) avail |= reaches(width - 1, kNbTopRight);
    }
    context.u8MbAvail = static_cast<u8>(avail);
    context.ptCurMbNb->u16SliceNum = static_cast<u16>(context.l32SliceNum);

    H264DecMBInfo& mb = context.atMBInfoBatch[context.l32MBInfoBatchIdx];
    mb.u16MbX = context.u16MbX;
    mb.u16MbY = context.u16MbY;
    mb.ptMotion =
        context.tPic.ptMotionStore + static_cast<ptrdiff_t>(mb.u16MbY) * context.tPic.l32MotionStorePitch + mb.u16MbX;
    context.ptMBInfo = &mb;
}

// Direct prediction will look at the co-located macroblocks: fetches list 0 of one that comes soon. Not inlined, the
// compiler takes this for a function without effect.
[[gnu::always_inline]] inline void PrefetchColocated(const H264DecSliceContext& context) {
    const H264DecRefPicEntry& entry = context.tRefList1.atEntry[0];
    if (!entry.ptMotion) return;
    const H264DecMbMotion* const soon =
        entry.ptMotion + static_cast<ptrdiff_t>(context.u16MbY) * entry.u16MotionPitch + context.u16MbX + 4;
    __builtin_prefetch(soon->atMvL0);
    __builtin_prefetch(soon->atMvL0 + 15);
    __builtin_prefetch(soon->as8RefIdxL0);
}

// Motion compensation reads at most this many lines below the block that a vector points at.
constexpr s32 kFilterLines = 4;

void MakeCurrent(H264DecSliceContext& context, H264DecMBInfo& mb) {
    context.ptMBInfo = &mb;
    context.u16MbX = mb.u16MbX;
    context.u16MbY = mb.u16MbY;
}

void DescribeMacroblock(const H264DecSliceContext& context) {
    const H264DecReconState& recon = context.tRecon;
    VidMbInfo& info = context.tPic.ptMbInfoOut[context.u16MbY * context.tPic.u16PicWidthInMbs + context.u16MbX];
    info = {context.tSlice.u8SliceType, 0, 0, 0};
    if (!IsIntra(context.ptMBInfo->s8MbType))
        info = {context.tSlice.u8SliceType, recon.u8InfoL0Only, recon.s16InfoMvX, recon.s16InfoMvY};
}

// Deblocking is a pass of its own: right behind the reconstruction its loads would wait for the stores of that.
u32 ReconstructBatch(H264DecSliceContext& context) {
    const s32 count = std::exchange(context.l32MBInfoBatchIdx, 0), width = context.tPic.u16PicWidthInMbs;
    if (count == 0) return 0;
    H264DecMBInfo* const batch = context.atMBInfoBatch;
    const H264DecRowSync* const sync = context.ptSync;
    if (sync && context.tSlice.u8SliceType != kSliceI) {
        const s32 lastLine = 16 * batch[count - 1].u16MbY + 15;
        sync->WaitRefLine(sync->user, context, lastLine + (context.l32MaxMvY >> 2) + kFilterLines);
        context.l32MaxMvY = 0;
    }
    const u16 x = context.u16MbX, y = context.u16MbY;
    u32 error = 0;
    s32 done = 0;
    for (; done < count; ++done) {
        MakeCurrent(context, batch[done]);
        error = H264DecReconMB(context, done + 1 < count ? batch[done + 1].s8MbType : s8{kMbIntra16x16});
        if (error) {
            context.l32CurMbAddr = context.u16MbY * width + context.u16MbX;  // what is missing starts here
            break;
        }
        if (context.tPic.ptMbInfoOut) DescribeMacroblock(context);
    }
    for (s32 i = 0; i < done; ++i) {
        MakeCurrent(context, batch[i]);
        H264DecFinishMB(context);
        if (sync && context.u16MbX + 1 == width) sync->PublishRow(sync->user, context, context.u16MbY);
    }
    context.u16MbX = x;
    context.u16MbY = y;
    return error;
}

// Whether the macroblock just parsed was the slice's last.
bool H264DecIsSliceEnd(H264DecSliceContext& context) {
    if (context.tSlice.u8EntropyCodingMode) return CabacReader(context.tCabac).Terminate() != 0;
    return context.tReader.BitsLeft() <= 0 && context.l32MbSkipRun <= 0;
}

// Five records in a row of the ring: left, current, and the three above. All move on by one.
void RotateNeighbours(H264DecSliceContext& context) {
    H264DecMbNbInfo* const last = context.ptMbNbRing + context.tPic.u16PicWidthInMbs + 1;
    context.ptLeftMbNb = context.ptCurMbNb;
    context.ptCurMbNb = context.ptTopLeftMbNb;
    context.ptTopLeftMbNb = context.ptTopMbNb;
    context.ptTopMbNb = context.ptTopRightMbNb;
    context.ptTopRightMbNb = context.ptTopMbNb == last ? context.ptMbNbRing : context.ptTopMbNb + 1;
}

void H264DecStartSlice(H264DecSliceContext& context, const BitReader& reader) {
    const H264DecSliceParams& slice = context.tSlice;
    const s32 width = context.tPic.u16PicWidthInMbs;
    context.l32CurMbAddr = slice.l32FirstMbInSlice;
    context.u16MbX = static_cast<u16>(slice.l32FirstMbInSlice % width);
    context.u16MbY = static_cast<u16>(slice.l32FirstMbInSlice / width);
    context.ptTopRightMbNb = context.ptMbNbRing + (slice.l32FirstMbInSlice + width + 1) % (width + 2);
    for (s32 i = 0; i < 4; ++i)
        RotateNeighbours(context);  // until that record is the left one
    context.l32MaxMvY = 0;
    context.l32MbSkipRun = -1;
    for (s32 i = 0; i < H264DecRefPicList::kEntries; ++i) {
        context.au64RefPic[0][i + 1] = context.tRefList0.atEntry[i].u32PicId;
        context.au64RefPic[1][i + 1] = context.tRefList1.atEntry[i].u32PicId;
    }
    SetCurrentQp(context, slice.u8SliceQp);
    context.s8MbQpDelta = 0;
    context.tReader = reader;
    if (slice.u8EntropyCodingMode) {
        context.tReader.ByteAlign();
        const u8* const data = context.tReader.BytePointer();
        H264DecCabacCtxInit(context.tCabac, slice.u8SliceType, slice.u8SliceQp, slice.u8CabacInitIdc);
        H264DecCabacDecodeInit(context.tCabac, data, data + context.tReader.BytesLeft());
    }
}

}  // namespace

void H264DecMBAdvance_c(H264DecSliceContext& context) {
    ++context.l32CurMbAddr;
    if (++context.u16MbX == context.tPic.u16PicWidthInMbs) {
        context.u16MbX = 0;
        ++context.u16MbY;
    }
    RotateNeighbours(context);
}

void H264DecResetSubDecoder(H264DecSliceContext& context) {
    for (s32 i = 0; i < context.tPic.u16PicWidthInMbs + 2; ++i)
        context.ptMbNbRing[i].u16SliceNum = kNoSlice;
    context.l32CurMbAddr = 0;
    context.l32SliceNum = 0;
    context.l32MBInfoBatchIdx = 0;
    context.u8DirectRefMissing = 0;
}

u32 H264DecDecodeSliceData(H264DecSliceContext& context, const BitReader& reader) {
    H264DecStartSlice(context, reader);
    H264DecReconStartSlice(context);
    const bool cabac = context.tSlice.u8EntropyCodingMode;
    const bool bidirectional = context.tSlice.u8SliceType == kSliceB;
    DecodeMbKernel* const decode = cabac ? H264DecDspTable.H264DecCabacDecodeMB : H264DecDspTable.H264DecCavlcDecodeMB;
    MbAdvanceKernel* const advance =
        cabac ? H264DecDspTable.H264DecCabacMBAdvance : H264DecDspTable.H264DecCavlcMBAdvance;
    MbKernel* const strength =
        bidirectional ? H264DecDspTable.H264DecGetStrengthB : H264DecDspTable.H264DecGetStrengthP;

    u32 error = 0;
    bool ends = false;
    while (!ends && !error && context.l32CurMbAddr < context.tPic.l32MbCount) {
        // Direct prediction reads the motion of the co-located row.
        if (bidirectional && context.ptSync &&
            (context.u16MbX == 0 || context.l32CurMbAddr == context.tSlice.l32FirstMbInSlice))
            context.ptSync->WaitRefLine(context.ptSync->user, context, 16 * context.u16MbY + 15);
        H264DecSetNeighbourAvail(context);
        if (bidirectional) PrefetchColocated(context);
        error = decode(context);
        if (error) break;
        ends = H264DecIsSliceEnd(context);
        strength(context);
        ++context.l32MBInfoBatchIdx;
        advance(context);
        if (context.l32MBInfoBatchIdx == kMbBatch) error = ReconstructBatch(context);
    }
    // Data that goes on behind the last macroblock was damaged before. Without CABAC it may just as well be padding.
    const bool whole = context.tPic.l32MbCount == context.tPic.l32CodedMbCount;
    if (cabac && whole && !ends && !error) error = kErrors["ERR_VID_H264DEC_MB_NUMBER"];
    const u32 batchError = ReconstructBatch(context);
    if (++context.l32SliceNum == kNoSlice) context.l32SliceNum = 0;
    return error ? error : batchError;
}

}  // namespace orv::h264dec
