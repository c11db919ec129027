#include <algorithm>
#include <cstring>

#include "h264dec/include/decoder.h"
#include "h264dec/include/errors.h"

namespace orv::h264dec {
namespace {

void Keep(u32& result, u32 status) {
    if (status != 0) result = status;
}

// Takes the stores that a picture in flight needs (1), or gives them back (-1).
void HoldStores(const H264DecSubDecoder& sub, s32 change) {
    for (s32 i = 0; i < sub.tRefs.l32Count; ++i)
        if (H264DecFrameStore* store = sub.tRefs.atFrame[i].ptStore) store->l32InFlight += change;
    sub.ptStore->l32InFlight += change;
    sub.ptStore->l32Decoding += change;
}

u32 FinishPicture(H264DecMTDecoder& decoder, const H264DecSubDecoder& sub) {
    HoldStores(sub, -1);
    sub.ptStore->s64ValidPixels += sub.s64ValidPixels;
    if (sub.u32Status != 0) {
        // The host is told of the error in place of the picture.
        H264DecReleaseOutput(*sub.ptStore);
        if (sub.s64PictureNum >= decoder.s64LastIdr) decoder.u32LatchedError = sub.u32Status;
    }
    return sub.u32Status;
}

// Waits for the oldest picture in flight.
bool CollectOne(H264DecMTDecoder& decoder, u32& result) {
    const auto* sub = static_cast<const H264DecSubDecoder*>(decoder.tRing.Collect());
    if (sub) Keep(result, FinishPicture(decoder, *sub));
    return sub != nullptr;
}

// Sizes beyond those of Open are refused before anything is allocated for them.
u32 CheckSize(const H264DecConfig& config, const H264DecSPS& sps) {
    if (sps.CroppedHeight() > config.l32MaxHeight) return kErrors["ERR_VID_H264DEC_BSHEIGHT_GREATER_MAXDECHEIGHT"];
    if (sps.CroppedWidth() > config.l32MaxWidth) return kErrors["ERR_VID_H264DEC_BSWIDTH_GREATER_MAXDECWIDTH"];
    if (sps.l32Width > config.l32CodedWidth || sps.l32Height > config.l32CodedHeight)
        return kErrors["ERR_VID_H264DEC_SPS_PICHINMAPUNNITMINU1"];
    return 0;
}

// Makes the picture buffer fit the sequence; the references are lost when it changes.
u32 FitBuffer(H264DecMTDecoder& decoder, const H264DecSPS& sps, u32& result) {
    const bool threading = decoder.tConfig.u8Threaded && DecUsesWorkers(s64{sps.l32Width} * sps.l32Height);
    if (decoder.l32DpbWidth == sps.l32Width && decoder.l32DpbHeight == sps.l32Height &&
        decoder.l32DpbRefs == sps.u8MaxNumRefFrames && decoder.u8Threading == threading)
        return 0;
    Keep(result, H264DecDrain(decoder));
    decoder.u8Threading = threading;
    decoder.l32DpbRefs = kNoBuffer;
    const s32 inFlight = threading ? decoder.tConfig.l32Threads : 1;
    const s32 stores = std::max<s32>(sps.u8MaxNumRefFrames, 1) + inFlight + kOutputDelay + 1;
    if (!H264DecAllocDPB(decoder.tDpb, decoder.ptManager, sps.l32Width, sps.l32Height, stores,
                         decoder.tOutput.l32ValidMapOn))
        return kErrors["ERR_VID_H264DEC_SLOW_MEM_DPB_BUF"];
    decoder.l32DpbWidth = sps.l32Width;
    decoder.l32DpbHeight = sps.l32Height;
    decoder.l32DpbRefs = sps.u8MaxNumRefFrames;
    return 0;
}

// Reads the first header that is good; the ones before are reported when the picture is decoded.
u32 ReadFirstHeader(H264DecSubDecoder& sub) {
    u32 status = 0;
    VidNalWalk walk(sub.pu8Records, sub.l32RecordBytes);
    for (VidNalRecord unit; walk.Next(unit);) {
        if (!H264DecIsSlice(unit)) continue;
        H264DecBitReader reader = H264DecReadUnit(unit);
        status = H264DecDecodeSliceHeader(reader, sub.tSps, sub.tPps, sub.tSlice, sub.tContext.tWeights);
        if (status == 0) break;
    }
    return status;
}

// The store that waits for this picture as its second field, or null.
H264DecFrameStore* FindFirstField(H264DecMTDecoder& decoder, const H264DecSliceState& slice) {
    H264DecFrameStore* store = decoder.tDpb.ptSecondField;
    const bool fits = store && (store->u8Fields ^ kFrame) == slice.u8PicStructure &&
                      decoder.l32PrevFrameNum == slice.l32FrameNum &&
                      (!slice.u8IdrFlag || decoder.u32PrevIdrPicId == slice.u32IdrPicId);
    if (fits) return store;
    H264DecCloseFirstField(decoder.tDpb);
    return nullptr;
}

H264DecFrameStore* TakeStore(H264DecMTDecoder& decoder, u32& result) {
    H264DecFrameStore* store;
    while (!(store = H264DecFindFreeStore(decoder.tDpb)) && CollectOne(decoder, result)) {
    }
    return store ? store : H264DecReclaimStore(decoder.tDpb);
}

// A private unit announces a frame of which only the upper half was coded. It counts for small pictures alone.
bool IsHalfHeight(const H264DecAccessUnit& unit, const H264DecSliceState& slice) {
    return unit.u8PrivateUnit && slice.u8PicStructure == kFrame &&
           (unit.tSps.l32Width <= 720 || unit.tSps.l32Height <= 576) && unit.tSps.l32Height % 32 == 0;
}

// What is known about the frame from its first picture.
void StartFrameStore(const H264DecMTDecoder& decoder, const H264DecAccessUnit& unit, const H264DecSubDecoder& sub,
                     u32 userValue, H264DecFrameStore& store) {
    constexpr u8 kPictureTypes[3] = {VID_PICTURE_P, VID_PICTURE_B, VID_PICTURE_I};
    const H264DecSPS& sps = sub.tSps;
    store.u8Waiting = 1;
    store.u8Fields = 0;
    store.u8KeyPicture = 0;
    store.u8HalfHeight = IsHalfHeight(unit, sub.tSlice);
    store.u8Borders = sub.tSlice.u8PicStructure != kFrame ? kFieldBorders
                      : store.u8HalfHeight                ? kHalfBorders
                                                          : kFrameBorders;
    store.u8PictureType = kPictureTypes[sub.tSlice.tParams.u8SliceType];
    store.s64ValidPixels = 0;
    store.u32UserValue = userValue;
    store.l32CropLeft = sps.l32CropLeft;
    store.l32CropTop = sps.l32CropTop;
    store.l32CropWidth = sps.CroppedWidth();
    store.l32CropHeight = sps.CroppedHeight();
    store.u8StackedFields = sub.tSlice.u8PicStructure == kFrame &&
                            DecOutputIsStacked(decoder.tOutput, store.l32CropWidth, store.l32CropHeight);
    for (RowProgress& rows : store.atRows)
        rows.Restart();
}

void FillPictureState(const H264DecPoc& poc, const VidDecInput& input, H264DecSubDecoder& sub) {
    const H264DecGeometry& geometry = sub.ptStore->tGeometry;
    const u8 structure = sub.tSlice.u8PicStructure;
    const H264DecPlanes planes = H264DecPlanesOf(*sub.ptStore, structure);
    H264DecPictureState& picture = sub.tContext.tPic;
    picture.pu8PicY = planes.pu8Y;
    picture.pu8PicU = planes.pu8U;
    picture.pu8PicV = planes.pu8V;
    picture.l32YStride = planes.l32YStride;
    picture.l32UVStride = planes.l32UVStride;
    picture.pu8ValidMap = planes.pu8ValidMap;
    picture.ptMotion = planes.ptMotion;
    picture.l32MotionPitch = planes.l32MotionPitch;
    picture.u16PicWidthInMbs = static_cast<u16>(geometry.l32Width / 16);
    const bool half = structure != kFrame || sub.ptStore->u8HalfHeight;
    picture.u16PicHeightInMbs = static_cast<u16>(geometry.l32Height / (half ? 32 : 16));
    picture.l32MbCount = picture.u16PicWidthInMbs * picture.u16PicHeightInMbs;
    picture.l32CurPoc = poc.l32PicOrderCnt;
    picture.u8PicStructure = structure;
    picture.u8NalRefIdc = sub.tSlice.u8NalRefIdc;
    picture.u8DeblockChroma = (input.u32Flags & VID_DECFLAG_NO_OUTPUT) == 0;
    // The information of a bottom field follows that of the top field.
    picture.ptMbInfoOut =
        input.u8MbInfo ? sub.ptStore->ptMbInfo + (structure == kBottomField ? picture.l32MbCount : 0) : nullptr;
}

// Gives the references the borders that the picture needs; nobody may be reading them then.
void FitBorders(H264DecMTDecoder& decoder, H264DecBorders borders, u32& result) {
    H264DecRefFrames& refs = decoder.tDpb.tRefs;
    for (s32 i = 0; i < refs.l32Count; ++i) {
        H264DecFrameStore*& store = refs.atFrame[i].ptStore;
        if (!store || store->u8Borders == borders) continue;
        Keep(result, H264DecDrain(decoder));
        // The border of a half picture would overwrite what is still to be delivered.
        H264DecFrameStore* copy =
            borders == kHalfBorders && store->u8Waiting ? H264DecFindFreeStore(decoder.tDpb) : nullptr;
        if (copy) {
            H264DecCopyStore(*store, *copy);
            store = copy;
        }
        H264DecFitBorders(*store, borders);
    }
}

// The store that the picture is decoded into: that of its first field, or another one.
H264DecFrameStore* ChooseStore(H264DecMTDecoder& decoder, const H264DecAccessUnit& unit, const H264DecSubDecoder& sub,
                               u32 userValue, u32& result) {
    const H264DecSliceState& slice = sub.tSlice;
    if (H264DecFrameStore* store = FindFirstField(decoder, slice)) return store;
    if (slice.u8IdrFlag)
        decoder.tDpb.tRefs.l32Count = 0;
    else
        H264DecFillFrameNumGap(decoder.tDpb.tRefs, sub.tSps, decoder.l32PrevRefFrameNum, slice.l32FrameNum);
    H264DecFrameStore* store = TakeStore(decoder, result);
    if (store) StartFrameStore(decoder, unit, sub, userValue, *store);
    return store;
}

// Gives the picture its frame store and its references, and brings the bookkeeping to the state behind it.
u32 PreparePicture(H264DecMTDecoder& decoder, const H264DecAccessUnit& unit, const VidDecInput& input,
                   H264DecSubDecoder& sub, u32& result) {
    H264DecDPB& dpb = decoder.tDpb;
    const H264DecSliceState& slice = sub.tSlice;
    const s32 maxFrameNum = 1 << sub.tSps.u8Log2MaxFrameNum;
    H264DecFrameStore* store = ChooseStore(decoder, unit, sub, input.u32UserValue, result);
    if (!store) return kErrors["ERR_VID_H264DEC_ALLOC_RECPIC"];
    const bool secondField = store->u8Fields != 0;
    FitBorders(decoder, store->u8Borders, result);
    H264DecUpdateFrameNumWrap(dpb.tRefs, slice.l32FrameNum, maxFrameNum);

    H264DecPoc poc = H264DecDecodePOC(sub.tSps, slice, secondField, decoder.tPoc);
    if (!secondField) store->s64OutputKey = poc.s64OutputKey;
    if (unit.l32RecoveryFrameCnt != kNoRecovery)
        decoder.l32RecoveryFrameNum = (unit.l32RecoveryFrameCnt + slice.l32FrameNum) % maxFrameNum;
    store->u8KeyPicture |= slice.tParams.u8SliceType == kSliceI || slice.l32FrameNum == decoder.l32RecoveryFrameNum;
    store->u8Fields |= slice.u8PicStructure;
    dpb.ptSecondField = store->u8Fields == kFrame ? nullptr : store;
    decoder.l32PrevFrameNum = slice.RestartsCounts() ? 0 : slice.l32FrameNum;
    decoder.u32PrevIdrPicId = slice.u8IdrFlag ? slice.u32IdrPicId : kNoIdrPicture;

    sub.ptStore = store;
    sub.tRefs = dpb.tRefs;
    HoldStores(sub, 1);
    FillPictureState(poc, input, sub);

    if (slice.RestartsCounts()) H264DecRestartPOC(slice, poc, decoder.tPoc);
    if (slice.u8NalRefIdc != 0) {
        H264DecRefPicMarking(dpb.tRefs, sub.tSps, slice, poc, store);
        decoder.l32PrevRefFrameNum = decoder.l32PrevFrameNum;
    }
    return 0;
}

}  // namespace

u32 H264DecDrain(H264DecMTDecoder& decoder) {
    u32 result = 0;
    while (CollectOne(decoder, result)) {
    }
    return result;
}

u32 H264DecHandOver(H264DecMTDecoder& decoder, const H264DecAccessUnit& unit, const u8* records,
                    const VidDecInput& input) {
    u32 result = 0;
    if (decoder.tRing.Full()) CollectOne(decoder, result);
    ++decoder.s64PictureNum;
    if (unit.tFirst.u8IdrFlag) {
        decoder.u32LatchedError = 0;
        decoder.s64LastIdr = decoder.s64PictureNum;
    }
    if (decoder.u32LatchedError != 0) return decoder.u32LatchedError;

    decoder.l32OutputDelay = unit.tSps.u8ProfileIdc == 66 ? 0 : kOutputDelay;
    u32 error = CheckSize(decoder.tConfig, unit.tSps);
    if (error == 0) error = FitBuffer(decoder, unit.tSps, result);
    if (error == 0) {
        H264DecSubDecoder& sub = *static_cast<H264DecSubDecoder*>(
            decoder.u8Threading ? decoder.tRing.Next() : static_cast<void*>(decoder.aptSub[0]));
        sub.tSps = unit.tSps;
        sub.tPps = unit.tPps;
        sub.s64PictureNum = decoder.s64PictureNum;
        sub.pu8Records = records;
        sub.l32RecordBytes = unit.l32Bytes;
        error = ReadFirstHeader(sub);
        if (error == 0) error = PreparePicture(decoder, unit, input, sub, result);
        if (error == 0 && decoder.u8Threading) {
            std::memcpy(sub.pu8Buffer, records, static_cast<size_t>(unit.l32Bytes));
            sub.pu8Records = sub.pu8Buffer;
            sub.tContext.ptSync = &sub.tSync;
            decoder.tRing.Start();
        } else if (error == 0) {
            sub.tContext.ptSync = nullptr;
            H264DecDecodePicture(sub);
            Keep(result, FinishPicture(decoder, sub));
        }
    }
    if (error != 0) decoder.u32LatchedError = error;
    return error != 0 ? error : result;
}

}  // namespace orv::h264dec
