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

void H264DecExitDecAccessUnit(H264DecMTDecoder& decoder, const H264DecSubDecoder& sub) {
    HoldStores(sub, -1);
    sub.ptStore->s64ValidPixels += sub.s64ValidPixels;
    if (sub.tContext.u8DirectRefMissing) Warn(decoder, kDirectRefMissing);
    decoder.tOrder.Judge(sub.tOutcome);
}

// Waits for the oldest picture in flight; false when there is none.
bool TakeBackOldest(H264DecMTDecoder& decoder) {
    const H264DecSubDecoder* const oldest = decoder.tRing.Collect();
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
// Only its own slices can stand for an IDR picture: another one would end the refusal, yet keep the broken references.
u32 ReadFirstHeader(H264DecSubDecoder& sub, bool idr) {
    u32 status = 0;
    VidNalWalk walk(sub.pu8Records, sub.l32RecordBytes);
    for (VidNalRecord unit; walk.Next(unit);) {
        if (!(idr ? H264DecIsIdrSlice(unit) : H264DecIsSlice(unit))) continue;
        H264DecBitReader reader = H264DecBitReaderInit(unit);
        status = H264DecDecodeSliceHeader(reader, sub.tSps, sub.tPps, sub.tSlice, sub.tContext.tWeights);
        if (status == 0) break;
    }
    return status;
}

// The store that waits for this picture as its second field, or null.
H264DecFrameStore* FindFirstField(H264DecMTDecoder& decoder, const H264DecSliceState& slice) {
    H264DecFrameStore* store = decoder.tDpb.ptSecondField;
    const bool fits = store && (store->u8Fields ^ kFrame) == slice.l32PicStructure &&
                      decoder.l32PrevFrameNum == slice.l32FrameNum &&
                      (!slice.u8IdrFlag || decoder.u32PrevIdrPicId == slice.u32IdrPicId);
    if (fits) return store;
    H264DecCloseFirstField(decoder);
    return nullptr;
}

// Stores run out only with inputs that bring more pictures than their calls can deliver.
H264DecFrameStore* TakeStore(H264DecMTDecoder& decoder) {
    for (;;) {
        if (H264DecFrameStore* store = H264DecFindFreeStore(decoder.tDpb)) return store;
        if (!TakeBackOldest(decoder) && !decoder.tOrder.GiveUpPicture(kErrors["ERR_VID_H264DEC_ALLOC_RECPIC"]))
            return nullptr;
    }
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

void H264DecInitCurrentPicture(const H264DecPoc& poc, const VidDecInput& input, H264DecSubDecoder& sub) {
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
    picture.u16PicWidthInMbs = static_cast<u16>(geometry.l32Width / 16);
    const bool half = structure != kFrame || sub.ptStore->u8HalfHeight;
    picture.u16PicHeightInMbs = static_cast<u16>(geometry.l32Height / (half ? 32 : 16));
    picture.l32MbCount = picture.u16PicWidthInMbs * picture.u16PicHeightInMbs;
    picture.l32CurPoc = poc.l32PicOrderCnt;
    picture.l32CurPicStruct = structure;
    picture.u8NalRefIdc = sub.tSlice.u8NalRefIdc;
    picture.l32DeblockChroma = (input.u32Flags & VID_DECFLAG_NO_OUTPUT) == 0;
    // The information of a bottom field follows that of the top field.
    picture.ptMbInfoOut =
        input.u8MbInfo ? sub.ptStore->ptMbInfo + (structure == kBottomField ? picture.l32MbCount : 0) : nullptr;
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

// The store that the picture is decoded into: that of its first field, or another one.
H264DecFrameStore* ChooseStore(H264DecMTDecoder& decoder, const H264DecAccessUnit& unit, const H264DecSubDecoder& sub,
                               const VidDecInput& input) {
    const H264DecSliceState& slice = sub.tSlice;
    if (H264DecFrameStore* store = FindFirstField(decoder, slice)) return store;
    if (slice.u8IdrFlag)
        decoder.tDpb.tRefs.l32Count = 0;
    else
        H264DecFillFrameNumGap(decoder.tDpb.tRefs, sub.tSps, decoder.l32PrevRefFrameNum, slice.l32FrameNum);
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
    if (unit.l32RecoveryFrameCnt != kNoRecovery)
        decoder.l32RecoveryFrameNum = (unit.l32RecoveryFrameCnt + slice.l32FrameNum) % maxFrameNum;
    store->u8Fields |= slice.l32PicStructure;
    dpb.ptSecondField = store->u8Fields == H264DEC_PIC_COMPLETE ? nullptr : store;
    decoder.l32PrevFrameNum = slice.RestartsCounts() ? 0 : slice.l32FrameNum;
    decoder.u32PrevIdrPicId = slice.u8IdrFlag ? slice.u32IdrPicId : kNoIdrPicture;

    sub.tOutcome = {
        .ptStore = store,
        .s64Call = decoder.s64Call,
        .u32Status = 0,
        .l32OutputDelay = sub.tSps.u8ProfileIdc == 66 ? 0 : kOutputDelay,
        .u8Idr = unit.tFirst.u8IdrFlag,
        .u8KeyPicture = slice.tParams.u8SliceType == kSliceI || slice.l32FrameNum == decoder.l32RecoveryFrameNum,
        .u8EndsFrame = store->u8Fields == H264DEC_PIC_COMPLETE};
    sub.ptStore = store;
    sub.tRefs = dpb.tRefs;
    HoldStores(sub, 1);
    H264DecInitCurrentPicture(poc, input, sub);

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
        decoder.tRing.Start();
    } else {
        sub.tContext.ptSync = nullptr;
        H264DecDecodePicture(sub);
        H264DecExitDecAccessUnit(decoder, sub);
    }
    return 0;
}

}  // namespace

void H264DecCollectFinished(H264DecMTDecoder& decoder) {
    decoder.tRing.CollectFinished([&](H264DecSubDecoder& sub) { H264DecExitDecAccessUnit(decoder, sub); });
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
}

void H264DecHandOver(H264DecMTDecoder& decoder, const H264DecAccessUnit& unit, const u8* records,
                     const VidDecInput& input) {
    // An IDR picture that is still in flight may end the refusal.
    const bool idr = unit.tFirst.u8IdrFlag;
    if (!idr && decoder.tOrder.LatchedError() != 0) H264DecDrain(decoder);
    u32 error = idr ? 0 : decoder.tOrder.LatchedError();
    if (error == 0) error = StartPicture(decoder, unit, records, input);
    if (error != 0) H264DecRefusePicture(decoder, unit, error);
}

void H264DecRefusePicture(H264DecMTDecoder& decoder, const H264DecAccessUnit& unit, u32 error) {
    H264DecDrain(decoder);
    H264DecCloseFirstField(decoder);
    H264DecOutcome refusal = {};
    refusal.s64Call = decoder.s64Call;
    refusal.u32Status = error;
    refusal.u8Idr = unit.tFirst.u8IdrFlag;
    decoder.tOrder.Judge(refusal);
}

}  // namespace orv::h264dec
