// Hands a parsed picture to a worker, and collects it when it is done.
#include <algorithm>
#include <cstdio>
#include <cstring>
#include <utility>

#include "h264dec/include/decoder.h"
#include "h264dec/include/errors.h"

namespace orv::h264dec {
namespace {

enum Warning { kDirectRefMissing, kLongTermFrameMissing, kLongTermFieldMissing };

// A stream can give cause in every picture, so an instance prints each line only once.
void Warn(H264DecMTDecoder& decoder, Warning warning) {
    static constexpr const char* kLines[] = {"temporal direct error: colocated block has ref that is unavailable!",
                                             "Warning: reference frame for long term marking not found",
                                             "Warning: reference field for long term marking not found"};
    if (decoder.u8Warned >> warning & 1) return;
    decoder.u8Warned |= static_cast<u8>(1 << warning);
    std::puts(kLines[warning]);
}

// Takes the stores that a picture in flight needs (1), or gives them back (-1).
void HoldStores(const H264DecSubDecoder& sub, s32 change) {
    for (s32 i = 0; i < sub.tRefs.l32Count; ++i)
        if (H264DecFrameStore* store = sub.tRefs.atFrame[i].ptStore) store->l32InFlight += change;
    sub.ptStore->l32InFlight += change;
}

void H264DecExitDecAccessUnit(H264DecMTDecoder& decoder, H264DecSubDecoder& sub) {
    HoldStores(sub, -1);
    sub.ptStore->s64ValidPixels += sub.s64ValidPixels;
    if (sub.tContext.u8DirectRefMissing) Warn(decoder, kDirectRefMissing);
    decoder.tOrder.Judge(sub.tOutcome);
    for (; sub.l32CallsEnded > 0; --sub.l32CallsEnded, --decoder.l32UnsettledCalls)
        decoder.tOrder.SettleCall();
    if (decoder.ptLatest == &sub) decoder.ptLatest = nullptr;
}

// Waits for the oldest picture in flight; false when there is none.
bool TakeBackOldest(H264DecMTDecoder& decoder) {
    H264DecSubDecoder* const oldest = decoder.tRing.Collect();
    if (oldest) H264DecExitDecAccessUnit(decoder, *oldest);
    return oldest != nullptr;
}

// Sizes beyond the host's are refused before anything is allocated for them.
u32 CheckSize(const H264DecMTDecoder& decoder, const H264DecSPS& sps) {
    if (sps.CroppedHeight() > decoder.l32HostHeight) return kErrors["ERR_VID_H264DEC_BSHEIGHT_GREATER_MAXDECHEIGHT"];
    if (sps.CroppedWidth() > decoder.l32HostWidth) return kErrors["ERR_VID_H264DEC_BSWIDTH_GREATER_MAXDECWIDTH"];
    if (sps.l32Width > decoder.tConfig.l32CodedWidth || sps.l32Height > decoder.tConfig.l32CodedHeight)
        return kErrors["ERR_VID_H264DEC_SPS_PICHINMAPUNNITMINU1"];
    return 0;
}

// Makes the picture buffer fit the sequence; the references are lost when it changes.
void FitBuffer(H264DecMTDecoder& decoder, const H264DecSPS& sps) {
    const H264DecGeometry& geometry = decoder.tDpb.tGeometry;
    if (geometry.l32Width == sps.l32Width && geometry.l32Height == sps.l32Height &&
        decoder.l32DpbRefs == sps.u8MaxNumRefFrames)
        return;
    H264DecDrain(decoder);
    H264DecCloseFirstField(decoder);
    decoder.u8Threading = decoder.tConfig.u8Threaded && DecUsesWorkers(s64{sps.l32Width} * sps.l32Height);
    decoder.l32DpbRefs = sps.u8MaxNumRefFrames;
    H264DecAllocDPB(decoder.tDpb, decoder.ptManager, sps.l32Width, sps.l32Height, sps.u8MaxNumRefFrames,
                    decoder.tOutput.l32ValidMapOn);
}

// Reads the first header that is good; the ones before are reported when the picture is decoded.
// Only its own slices can stand for an IDR picture, which needs no references.
u32 ReadFirstHeader(H264DecSubDecoder& sub, bool idr) {
    u32 status = 0;
    VidNalWalk walk(sub.pu8Records, sub.l32RecordBytes);
    for (VidNalRecord unit; walk.Next(unit);) {
        if (!(idr ? H264DecIsIdrSlice(unit) : H264DecIsSlice(unit))) continue;
        H264DecBitReader reader = H264DecBitReaderInit(unit);
        status = H264DecDecodeSliceHeader(reader, sub.tSps, sub.tPps, sub.tSlice, sub.tContext.tWeights);
        if (status == 0) break;
    }
    sub.tFirst = sub.tSlice;
    return status;
}

// The store that waits for this picture as its second field, or null. Both fields of a frame are references, or none.
H264DecFrameStore* FindFirstField(H264DecMTDecoder& decoder, const H264DecSliceState& slice) {
    H264DecFrameStore* store = decoder.tDpb.ptSecondField;
    const bool fits = store && (store->u8Fields ^ kFrame) == slice.l32PicStructure &&
                      decoder.l32PrevFrameNum == slice.l32FrameNum &&
                      decoder.u8PrevIsReference == (slice.u8NalRefIdc != 0) &&
                      (!slice.u8IdrFlag || decoder.u32PrevIdrPicId == slice.u32IdrPicId);
    if (fits) return store;
    H264DecCloseFirstField(decoder);
    return nullptr;
}

// Without pictures in flight there is always a free store; only the memory can be short.
H264DecFrameStore* TakeStore(H264DecMTDecoder& decoder) {
    for (;;) {
        if (H264DecFrameStore* store = H264DecFindFreeStore(decoder.tDpb)) return store;
        if (!TakeBackOldest(decoder)) return nullptr;
    }
}

// Pictures were lost that the next ones may refer to, so what these predict is not sound.
void DistrustReferences(H264DecMTDecoder& decoder) {
    H264DecDrain(decoder);
    decoder.tOrder.NoteLoss();
    const H264DecRefFrames& refs = decoder.tDpb.tRefs;
    for (s32 i = 0; i < refs.l32Count; ++i)
        if (const H264DecFrameStore* store = refs.atFrame[i].ptStore) H264DecClearValidMap(*store);
}

// A private unit announces a frame of which only the upper half was coded. It counts for small pictures alone.
bool IsHalfHeight(const H264DecAccessUnit& unit, const H264DecSliceState& slice) {
    return unit.u8PrivateUnit && slice.l32PicStructure == kFrame &&
           (unit.tSps.l32Width <= 720 || unit.tSps.l32Height <= 576) && unit.tSps.l32Height % 32 == 0;
}

// What is known about the frame from its first picture.
void H264DecStartFrameStore(const H264DecMTDecoder& decoder, const H264DecAccessUnit& unit,
                            const H264DecSubDecoder& sub, const VidDecInput& input, H264DecFrameStore& store) {
    constexpr u8 kPictureTypes[3] = {VID_PICTURE_P, VID_PICTURE_B, VID_PICTURE_I};
    const H264DecSPS& sps = sub.tSps;
    store.u8Waiting = 1;
    store.u8Unwanted = (input.u32Flags & VID_DECFLAG_NO_OUTPUT) != 0;
    store.u8Fields = 0;
    store.u8HalfHeight = IsHalfHeight(unit, sub.tSlice);
    store.u8Borders = sub.tSlice.l32PicStructure != kFrame ? kFieldBorders
                      : store.u8HalfHeight                 ? kHalfBorders
                                                           : kFrameBorders;
    store.u8PictureType = kPictureTypes[sub.tSlice.tParams.u8SliceType];
    store.s64ValidPixels = 0;
    store.u32UserValue = input.u32UserValue;
    // A lost field, or the lower half of a half picture, describes nothing.
    store.u8Described = input.u8MbInfo != 0;
    if (store.u8Described) std::fill_n(store.ptMbInfo, sps.l32Width / 16 * (sps.l32Height / 16), VidMbInfo{});
    store.l32CropLeft = sps.l32CropLeft;
    store.l32CropTop = sps.l32CropTop;
    store.l32CropWidth = sps.CroppedWidth();
    store.l32CropHeight = sps.CroppedHeight();
    store.u8StackedFields = sub.tSlice.l32PicStructure == kFrame &&
                            DecOutputIsStacked(decoder.tOutput, store.l32CropWidth, store.l32CropHeight);
    for (RowProgress& rows : store.atRows)
        rows.Restart();
}

void H264DecInitCurrentPicture(const H264DecPoc& poc, bool describe, H264DecSubDecoder& sub) {
    const H264DecGeometry& geometry = sub.ptStore->tGeometry;
    const u8 structure = sub.tSlice.l32PicStructure;
    const H264DecPlanes planes = H264DecPlanesOf(*sub.ptStore, structure);
    H264DecPictureState& picture = sub.tContext.tPic;
    picture.pu8PicY = planes.pu8Y;
    picture.pu8PicU = planes.pu8U;
    picture.pu8PicV = planes.pu8V;
    picture.l32YStride = planes.l32YStride;
    picture.l32UVStride = planes.l32UVStride;
    picture.pu8ValidMap = planes.pu8ValidMap;
    picture.ptMotionStore = planes.ptMotion;
    picture.l32MotionStorePitch = planes.l32MotionPitch;
    picture.l32CodedMbCount = geometry.l32Width / 16 * (geometry.l32Height / (structure == kFrame ? 16 : 32));
    picture.u16PicWidthInMbs = static_cast<u16>(geometry.l32Width / 16);
    const bool half = structure != kFrame || sub.ptStore->u8HalfHeight;
    picture.u16PicHeightInMbs = static_cast<u16>(geometry.l32Height / (half ? 32 : 16));
    picture.l32MbCount = picture.u16PicWidthInMbs * picture.u16PicHeightInMbs;
    picture.l32CurPoc = poc.l32PicOrderCnt;
    picture.l32CurPicStruct = structure;
    picture.u8NalRefIdc = sub.tSlice.u8NalRefIdc;
    picture.l32DeblockChroma = picture.u8NalRefIdc != 0 || !sub.ptStore->u8Unwanted;
    // The information of a bottom field follows that of the top field.
    picture.ptMbInfoOut =
        describe ? sub.ptStore->ptMbInfo + (structure == kBottomField ? picture.l32MbCount : 0) : nullptr;
}

// Gives the references the borders that the picture needs; nobody may be reading them then.
void H264DecRepadFrameStores(H264DecMTDecoder& decoder, H264DecBorders borders) {
    H264DecRefFrames& refs = decoder.tDpb.tRefs;
    for (s32 i = 0; i < refs.l32Count; ++i) {
        H264DecFrameStore*& store = refs.atFrame[i].ptStore;
        if (!store || store->u8Borders == borders) continue;
        H264DecDrain(decoder);
        // The border of a half picture would overwrite what is still to be delivered.
        H264DecFrameStore* copy =
            borders == kHalfBorders && store->u8Waiting ? H264DecFindFreeStore(decoder.tDpb) : nullptr;
        if (copy) {
            H264DecCopyStore(*store, *copy);
            store = copy;
        }
        H264DecExtendBorderRow(*store, borders);
    }
}

// The stream leaves out pictures on the way to this one, or repeats one. Behind a flush, a host may have jumped to it.
void LeaveGap(H264DecMTDecoder& decoder, const H264DecAccessUnit& unit) {
    if (!decoder.u8Flushed || !unit.u8Intra) return DistrustReferences(decoder);
    decoder.tDpb.tRefs.l32Count = 0;
    decoder.tOrder.Rejoin();
}

// The store that the picture is decoded into: that of its first field, or another one.
H264DecFrameStore* ChooseStore(H264DecMTDecoder& decoder, const H264DecAccessUnit& unit, const H264DecSubDecoder& sub,
                               const VidDecInput& input) {
    const H264DecSliceState& slice = sub.tSlice;
    if (H264DecFrameStore* store = FindFirstField(decoder, slice)) return store;
    const s32 missing = H264DecMissingFrames(sub.tSps, decoder.l32PrevRefFrameNum, slice.l32FrameNum);
    if (slice.u8IdrFlag)
        decoder.tDpb.tRefs.l32Count = 0;
    else if (sub.tSps.u8GapsInFrameNumAllowedFlag)
        H264DecFillFrameNumGap(decoder.tDpb.tRefs, sub.tSps, missing, slice.l32FrameNum);
    else if (missing > 0 || slice.l32FrameNum == decoder.l32PrevRefFrameNum)
        LeaveGap(decoder, unit);
    decoder.u8Flushed = 0;
    H264DecFrameStore* store = TakeStore(decoder);
    if (!store) return nullptr;
    store->u32PicId = decoder.tDpb.u32LastPicId = std::max(decoder.tDpb.u32LastPicId + 2, 2u);  // wraps past 0
    H264DecStartFrameStore(decoder, unit, sub, input, *store);
    return store;
}

// Gives the picture its frame store and its references, and brings the bookkeeping to the state behind it.
u32 PreparePicture(H264DecMTDecoder& decoder, const H264DecAccessUnit& unit, const VidDecInput& input,
                   H264DecSubDecoder& sub) {
    H264DecDPB& dpb = decoder.tDpb;
    const H264DecSliceState& slice = sub.tSlice;
    const s32 maxFrameNum = 1 << sub.tSps.u8Log2MaxFrameNum;
    H264DecFrameStore* store = ChooseStore(decoder, unit, sub, input);
    if (!store) return kErrors["ERR_VID_H264DEC_SLOW_MEM_DPB_BUF"];
    const bool secondField = store->u8Fields != 0;
    H264DecRepadFrameStores(decoder, store->u8Borders);
    H264DecUpdateFrameNumWrap(dpb.tRefs, slice.l32FrameNum, maxFrameNum);

    H264DecPoc poc = H264DecDecodePOC(sub.tSps, slice, secondField, decoder.tPoc);
    if (!secondField) store->s64OutputKey = poc.s64OutputKey;
    const bool startsRefresh = unit.l32RecoveryFrameCnt != kNoRecovery;
    if (startsRefresh) decoder.l32RecoveryFrameNum = (unit.l32RecoveryFrameCnt + slice.l32FrameNum) % maxFrameNum;
    const bool endsRefresh = slice.l32FrameNum == decoder.l32RecoveryFrameNum;
    if (endsRefresh) decoder.l32RecoveryFrameNum = kNoRecovery;
    store->u8Fields |= slice.l32PicStructure;
    dpb.ptSecondField = store->u8Fields == H264DEC_PIC_COMPLETE ? nullptr : store;
    decoder.l32PrevFrameNum = slice.RestartsCounts() ? 0 : slice.l32FrameNum;
    decoder.u32PrevIdrPicId = slice.u8IdrFlag ? slice.u32IdrPicId : kNoIdrPicture;
    decoder.u8PrevIsReference = slice.u8NalRefIdc != 0;

    sub.tOutcome = {.ptStore = store,
                    .s64Call = decoder.s64Call,
                    .u32Status = 0,
                    .l32OutputDelay = sub.tSps.u8ProfileIdc == 66 ? 0 : kOutputDelay,
                    .u8Idr = slice.u8IdrFlag,
                    .u8Intra = 0,
                    .u8StartsRefresh = startsRefresh,
                    .u8EndsRefresh = endsRefresh,
                    .u8SecondField = secondField,
                    .u8EndsFrame = store->u8Fields == H264DEC_PIC_COMPLETE};
    sub.ptStore = store;
    sub.tRefs = dpb.tRefs;
    HoldStores(sub, 1);
    H264DecInitCurrentPicture(poc, input.u8MbInfo, sub);

    if (slice.RestartsCounts()) H264DecRestartPOC(slice, poc, decoder.tPoc);
    if (slice.u8NalRefIdc != 0) {
        if (!H264DecRefPicMarking(dpb.tRefs, sub.tSps, slice, poc, store))
            Warn(decoder, slice.l32PicStructure == kFrame ? kLongTermFrameMissing : kLongTermFieldMissing);
        decoder.l32PrevRefFrameNum = decoder.l32PrevFrameNum;
    }
    return 0;
}

// Returns the error that keeps the picture from being decoded at all.
u32 StartPicture(H264DecMTDecoder& decoder, const H264DecAccessUnit& unit, const u8* records,
                 const VidDecInput& input) {
    if (const u32 error = CheckSize(decoder, unit.tSps)) return error;
    FitBuffer(decoder, unit.tSps);
    if (decoder.u8Threading && decoder.tRing.Full()) TakeBackOldest(decoder);
    H264DecSubDecoder& sub = decoder.u8Threading ? decoder.tRing.Next() : *decoder.aptSub[0];
    sub.tSps = unit.tSps;
    sub.tPps = unit.tPps;
    sub.pu8Records = records;
    sub.l32RecordBytes = unit.l32Bytes;
    if (const u32 error = ReadFirstHeader(sub, unit.tFirst.u8IdrFlag)) return error;
    if (const u32 error = PreparePicture(decoder, unit, input, sub)) return error;
    if (decoder.u8Threading) {
        std::memcpy(sub.pu8Buffer, records, static_cast<size_t>(unit.l32Bytes));
        sub.pu8Records = sub.pu8Buffer;
        sub.tContext.ptSync = &sub.tSync;
        decoder.ptLatest = &sub;
        decoder.tRing.Start();
    } else {
        sub.tContext.ptSync = nullptr;
        H264DecDecodePicture(sub);
        H264DecExitDecAccessUnit(decoder, sub);
    }
    return 0;
}

}  // namespace

void H264DecEndCall(H264DecMTDecoder& decoder) {
    if (!decoder.ptLatest) return decoder.tOrder.SettleCall();
    ++decoder.ptLatest->l32CallsEnded;
    ++decoder.l32UnsettledCalls;
    decoder.tRing.CollectFinished([&](H264DecSubDecoder& sub) { H264DecExitDecAccessUnit(decoder, sub); });
    // A call that hands out an answer adds nothing to what is owed; one that has none must leave room for the next.
    while (decoder.tOrder.Owed() == 0 && decoder.l32UnsettledCalls == kMaxOwedAnswers)
        TakeBackOldest(decoder);
}

void H264DecDrain(H264DecMTDecoder& decoder) {
    decoder.tRing.Drain([&](H264DecSubDecoder& sub) { H264DecExitDecAccessUnit(decoder, sub); });
}

void H264DecCloseFirstField(H264DecMTDecoder& decoder) {
    H264DecFrameStore* const store = std::exchange(decoder.tDpb.ptSecondField, nullptr);
    if (!store) return;
    H264DecDrain(decoder);
    H264DecRepeatField(*store);
    decoder.tOrder.AddLoneField(*store);
    if (decoder.u8PrevIsReference) DistrustReferences(decoder);  // the other field would be one, too
}

void H264DecHandOver(H264DecMTDecoder& decoder, const H264DecAccessUnit& unit, const u8* records,
                     const VidDecInput& input) {
    const u32 error = StartPicture(decoder, unit, records, input);
    if (error != 0) H264DecRefusePicture(decoder, error, unit.tFirst.u8IdrFlag);
}

void H264DecRefusePicture(H264DecMTDecoder& decoder, u32 error, bool idr) {
    H264DecDrain(decoder);
    H264DecCloseFirstField(decoder);
    H264DecOutcome refusal = {};
    refusal.s64Call = decoder.s64Call;
    refusal.u32Status = error;
    refusal.u8Idr = idr;
    decoder.tOrder.Judge(refusal);
}

}  // namespace orv::h264dec
