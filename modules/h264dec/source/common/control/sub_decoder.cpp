#include "h264dec/include/sub_decoder.h"

#include <algorithm>
#include <limits>
#include <span>

#include "h264dec/include/errors.h"

namespace orv::h264dec {
namespace {

// Rows count lines of fields: a frame line belongs to one of two fields.
void WaitForEntries(const H264DecRefPicList& list, s32 line) {
    for (s32 i = 0; i < list.l32RefCount; ++i) {
        const H264DecRefPicEntry& entry = list.atEntry[i];
        if (!entry.ptFrameStore) continue;
        const RowProgress* rows = entry.ptFrameStore->atRows;
        const s32 lines = entry.u8RefStruct == kFrame ? line / 2 + 1 : line + 1;
        if (entry.u8RefStruct & kTopField) rows[0].WaitFor(lines);
        if (entry.u8RefStruct & kBottomField) rows[1].WaitFor(lines);
    }
}

void H264DecWaitRefRows(void*, const H264DecSliceContext& context, s32 line) {
    WaitForEntries(context.tRefList0, line);
    WaitForEntries(context.tRefList1, line);
}

void PublishLines(const H264DecSubDecoder& sub, s32 fieldLines) {
    RowProgress* rows = sub.ptStore->atRows;
    if (sub.tContext.tPic.l32CurPicStruct & kTopField) rows[0].Publish(fieldLines);
    if (sub.tContext.tPic.l32CurPicStruct & kBottomField) rows[1].Publish(fieldLines);
}

void H264DecSetRowProgress(void* user, const H264DecSliceContext& context, s32 mbRow) {
    // Every report may wake a worker that then has little to do, so a picture makes no more than its followers need.
    constexpr s32 kReports = 12;
    const s32 step = std::max(context.tPic.u16PicHeightInMbs / kReports, 1);
    // The last lines of the row still change with the row below.
    if (context.tPic.u8NalRefIdc != 0 && mbRow % step == 0)
        PublishLines(*static_cast<H264DecSubDecoder*>(user), mbRow * (context.tPic.l32CurPicStruct == kFrame ? 8 : 16));
}

u32 PrepareReferences(H264DecSubDecoder& sub) {
    H264DecSliceContext& context = sub.tContext;
    const u8 type = sub.tSlice.tParams.u8SliceType;
    if (const u32 error = H264DecInitRefPicLists(sub.tRefs, sub.tSps, sub.tSlice, context.tPic.l32CurPoc,
                                                 context.tRefList0, context.tRefList1))
        return error;
    if (type == kSliceP && context.tRefList0.l32RefCount == 0) return kErrors["ERR_VID_H264DEC_SPS_REFNUML0"];
    // Modification has left the first place empty; a frame that the stream leaves out on purpose may stand there.
    if (type == kSliceP && context.l32SliceNum == 0 && context.tRefList0.atEntry[0].u8RefStruct == 0)
        return kErrors["ERR_VID_H264DEC_CANNOT_FOUND_REFFRAME"];
    if (type != kSliceB) return 0;
    if (context.tRefList0.l32RefCount == 0 || context.tRefList1.l32RefCount == 0)
        return kErrors["ERR_VID_H264DEC_SPS_REFNUML1"];
    if (!sub.tSlice.tParams.u8DirectSpatialMvPredFlag) H264DecInitDistScaleFactors(context);
    if (sub.tPps.u8WeightedBipredIdc != 0) H264DecInitWeightTables(sub.tPps.u8WeightedBipredIdc, context);
    return 0;
}

u32 H264DecDecodeSlice(H264DecSubDecoder& sub, const VidNalRecord& unit) {
    H264DecSliceContext& context = sub.tContext;
    H264DecBitReader reader = H264DecBitReaderInit(unit);
    if (const u32 error = H264DecDecodeSliceHeader(reader, sub.tSps, sub.tPps, sub.tSlice, context.tWeights))
        return error;
    sub.tOutcome.u8Intra &= sub.tSlice.tParams.u8SliceType == kSliceI;
    // Other pictures may already predict from what was decoded, so no slice goes back: such a one is redundant.
    if (sub.tSlice.tParams.l32FirstMbInSlice < context.l32CurMbAddr) return sub.tOutcome.u32Status;
    if (sub.tSlice.tParams.l32FirstMbInSlice >= context.tPic.l32MbCount) return kErrors["ERR_VID_H264DEC_MB_NUMBER"];
    if (const u32 error = PrepareReferences(sub)) return error;
    H264DecConcealUpTo(sub, sub.tSlice.tParams.l32FirstMbInSlice);
    context.tSlice = sub.tSlice.tParams;
    return H264DecDecodeSliceData(context, reader);
}

// Whether the latest slice has left both macroblocks and data: then what it decoded was damaged.
bool EndsTooEarly(const H264DecSliceContext& context) {
    constexpr s32 kMostBehindTheEnd = 8;  // bytes that do no harm
    return context.tSlice.u8EntropyCodingMode && context.l32CurMbAddr < context.tPic.l32MbCount &&
           CabacBytesLeft(context.tCabac) > kMostBehindTheEnd;
}

struct Slice {
    u32 u32FirstMb;
    VidNalRecord tUnit;
};

// Where a slice was lost, some of the next picture may stand in the same input.
bool BelongsToPicture(const H264DecSubDecoder& sub, Slice& slice) {
    H264DecBitReader reader = H264DecBitReaderInit(slice.tUnit);
    H264DecSliceState fields;
    const H264DecSliceStart start = H264DecReadSliceStart(reader, fields);
    slice.u32FirstMb = start.u32FirstMb;
    if (start.u32PicParameterSetId != sub.tPps.u8PicParameterSetId) return false;
    H264DecReadPictureFields(reader, sub.tSps, sub.tPps, fields);
    return H264DecIsSamePicture(sub.tFirst, fields);
}

// Takes the next slices of the picture and puts them in their order, which the stream need not keep.
std::span<const Slice> NextSlices(const H264DecSubDecoder& sub, VidNalWalk& walk, std::span<Slice> slices) {
    size_t count = 0;
    while (count < slices.size() && walk.Next(slices[count].tUnit))
        if (H264DecIsSlice(slices[count].tUnit) && BelongsToPicture(sub, slices[count])) ++count;
    const auto earlier = [](const Slice& a, const Slice& b) {
        return a.u32FirstMb != b.u32FirstMb ? a.u32FirstMb < b.u32FirstMb : a.tUnit.pu8Unit < b.tUnit.pu8Unit;
    };
    std::sort(slices.begin(), slices.begin() + static_cast<ptrdiff_t>(count), earlier);
    return slices.first(count);
}

}  // namespace

void H264DecDecodePicture(H264DecSubDecoder& sub) {
    H264DecSliceContext& context = sub.tContext;
    sub.tSync = {H264DecWaitRefRows, H264DecSetRowProgress, &sub};
    sub.tOutcome.u32Status = 0;
    sub.tOutcome.u8Intra = 1;
    H264DecInitLevelScale(sub.tSps, sub.tPps, context.tScale);
    H264DecResetSubDecoder(context);
    ValidMapClear(context.tPic.Validity());

    // A good slice makes up for a bad one before it: the picture then has a hole, which the valid map tells.
    VidNalWalk walk(sub.pu8Records, sub.l32RecordBytes);
    constexpr s32 kSortedSlices = 64;  // at a time
    Slice room[kSortedSlices];
    for (std::span<const Slice> slices; !(slices = NextSlices(sub, walk, room)).empty();)
        for (const Slice& slice : slices)
            if (context.l32CurMbAddr < context.tPic.l32MbCount)
                sub.tOutcome.u32Status = H264DecDecodeSlice(sub, slice.tUnit);
    if (sub.tOutcome.u32Status == 0 && EndsTooEarly(context))
        sub.tOutcome.u32Status = kErrors["ERR_VID_H264DEC_MB_NUMBER"];
    H264DecConcealUpTo(sub, context.tPic.l32MbCount);

    sub.s64ValidPixels = ValidMapCount(context.tPic.Validity());
    PublishLines(sub, std::numeric_limits<s32>::max());
}

}  // namespace orv::h264dec
