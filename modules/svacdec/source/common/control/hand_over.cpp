// Prepares pictures for the sub-decoders and takes them back, both in the order of the stream. What the host gets to
// see follows from that order alone, so workers change nothing but the time.
#include <cstring>

#include "runtime/include/dec_workers.h"
#include "svacdec/include/decoder.h"
#include "svacdec/include/errors.h"

namespace orv::svacdec {
namespace {

constexpr s64 kKeepThreadingPixels = 352 * 288;  // workers that have started go on down to this size

// They have ended before the picture. A second field refers to the frame before too, unless an IDR picture began its
// own: where it finds only that, the stream was joined here, and its references have moved up.
bool UsesSoundReferences(const SVACDecSliceContext& context) {
    const SVACDecRefPicList& list = context.atRefList[0];
    const SVACDecFrameStore* const own = context.tCurPic.ptFrameStore;
    const bool alone = list.l32Count == 1 && list.atEntry[0].ptFrameStore == own;
    bool sound = !alone || own->u8Idr || !context.u32UsedRefs;
    for (s32 i = 0; i < list.l32Count; ++i)
        if (context.u32UsedRefs >> i & 1) sound &= list.atEntry[i].ptFrameStore->u8Sound;
    return sound;
}

void TakeBack(SVACDecMTDecoder& decoder, SVACDecSubDecoder& sub) {
    SVACDecFrameStore& store = *sub.tContext.tCurPic.ptFrameStore;
    const SVACDecRefPicEntry& picture = sub.tContext.tCurPic;
    s32 valid = sub.l32ValidCount;
    // Filters and intra blocks spread what lies in holes and around them, so covering them does not make a picture
    // whole.
    if (!UsesSoundReferences(sub.tContext)) valid = std::min(valid, picture.l32Width * picture.l32Height - 1);
    store.l32ValidCount += valid;
    store.u8Sound &= valid == picture.l32Width * picture.l32Height;
    if (sub.l32LastResult != 0) {
        store.u8Failed = 1;
        store.u8Sound = 0;
        decoder.tAnswers.NoteFailure(sub.l32LastResult);
    }
    if (sub.u8CompletesFrame) decoder.tAnswers.NoteFrame(decoder.tDpb, store);
    sub.aptUsedRef.Clear();
    for (; sub.l32CallsEnded > 0; --sub.l32CallsEnded, --decoder.l32UnsettledCalls)
        decoder.tAnswers.SettleCall(decoder.tDpb);
    if (decoder.ptCurSubDecoder == &sub) decoder.ptCurSubDecoder = nullptr;
}

// Waits for the oldest picture in flight; false when there is none.
bool SVACDecWaitSubDecoder(SVACDecMTDecoder& decoder) {
    SVACDecSubDecoder* const oldest = decoder.tRing.Collect();
    if (oldest) TakeBack(decoder, *oldest);
    return oldest != nullptr;
}

void Drain(SVACDecMTDecoder& decoder) {
    decoder.tRing.Drain([&](SVACDecSubDecoder& sub) { TakeBack(decoder, sub); });
}

void SetPendingField(SVACDecDpb& dpb, SVACDecFrameStore* store) {
    if (dpb.ptPendingField) --dpb.ptPendingField->l32Users;
    dpb.ptPendingField = store;
    if (store) ++store->l32Users;
}

// A field that is a reference completes no frame that is none: the two have lost their partners.
bool IsSecondField(const SVACDecDpb& dpb, const SVACDecAccessUnit& unit) {
    const SVACDecFrameStore* const first = dpb.ptPendingField;
    return first && (first->u8Fields ^ kFrame) == unit.tFirst.Structure() &&
           (first->u8RefFields || !unit.tFirst.u8RefFlag) && first->tOrder.l32FrameNum == unit.tFirst.l32FrameNum &&
           dpb.l32LastSpsWidth == unit.tSps.u16Width && dpb.l32LastSpsHeight == unit.tSps.u16FrameHeight;
}

SVACDecSubDecoder& ChooseSubDecoder(SVACDecMTDecoder& decoder, const SVACDecSPS& sps) {
    const s64 threshold = decoder.l32Threading ? kKeepThreadingPixels : kDecThreadedPixels;
    decoder.l32Threading = decoder.tConfig.l32MTEnabled && DecUsesWorkers(sps.u16Width * sps.u16FrameHeight, threshold);
    if (!decoder.l32Threading) {
        Drain(decoder);
        return *decoder.ptSubDecoder[0];
    }
    if (decoder.tRing.Full()) SVACDecWaitSubDecoder(decoder);
    return decoder.tRing.Next();
}

// Reads the first header that is good; the ones before are met again when the picture is decoded.
u32 ReadFirstHeader(SVACDecSliceContext& context, const SVACDecAccessUnit& unit) {
    context.tSps = unit.tSps;
    context.tPps = unit.tPps;
    u32 error = 0;
    VidNalWalk walk(unit.pu8Records, unit.l32Bytes);
    for (VidNalRecord record; walk.Next(record);) {
        if (!SVACDecUnitHeader(record).IsSlice()) continue;
        error = SVACDecStartSlice(context, record, unit.tFirst.Structure());
        if (error == 0) break;
    }
    static_cast<SVACDecFirstSliceInfo&>(context.tSliceState) = unit.tFirst;
    return error;
}

SVACDecFrameStore* TakeStore(SVACDecMTDecoder& decoder) {
    SVACDecDpb& dpb = decoder.tDpb;
    SVACDecFrameStore* store;
    while (!(store = SVACDecGetFreeFrameStore(dpb)))
        if (!SVACDecWaitSubDecoder(decoder)) return nullptr;
    return SVACDecInitFrameStore(dpb, *store) ? store : nullptr;
}

// Of a pair of fields, the second has the last word.
void SVACDecSetCurrentPicture(SVACDecSubDecoder& sub, SVACDecDpb& dpb, SVACDecFrameStore& store) {
    constexpr s32 kPictureTypes[] = {VID_PICTURE_P, VID_PICTURE_B, VID_PICTURE_I};
    SVACDecSliceContext& context = sub.tContext;
    const SVACDecSliceState& slice = context.tSliceState;
    store.tOrder = dpb.tOrder;
    if (store.u8Fields == 0) {
        store.s16Structure = slice.Structure();
        store.u8Idr = slice.u8IdrFlag;
    }
    store.u8Fields |= slice.Structure();
    store.u8FieldBorders = slice.u8FieldPic;
    store.l32PicType = kPictureTypes[slice.u8SliceType];
    context.tCurPic = SVACDecFillRefPicEntry(store, slice.Structure());
    context.u8Referenced = slice.u8RefFlag || slice.u8FieldPic;  // the other field may make the frame a reference
    sub.aptUsedRef.Add(store);
    sub.u8CompletesFrame = store.u8Fields == kFrame;
    SetPendingField(dpb, sub.u8CompletesFrame ? nullptr : &store);
}

// Holds the references, and gives them the borders that the picture needs.
void PrepareReferences(SVACDecMTDecoder& decoder, SVACDecSubDecoder& sub) {
    const SVACDecSliceState& slice = sub.tContext.tSliceState;
    SVACDecInitRefLists(decoder.tDpb, slice, sub.tContext.atRefList);
    for (const SVACDecRefPicList& list : sub.tContext.atRefList) {
        for (s32 i = 0; i < list.l32Count; ++i) {
            SVACDecFrameStore& store = *list.atEntry[i].ptFrameStore;
            sub.aptUsedRef.Add(store);
            if (store.u8FieldBorders == slice.u8FieldPic) continue;
            Drain(decoder);
            SVACDecExtendStoreBorders(store, slice.u8FieldPic);
        }
    }
}

void SVACDecStartSubDecoder(SVACDecMTDecoder& decoder, SVACDecSubDecoder& sub, const SVACDecAccessUnit& unit) {
    sub.l32RecordBytes = unit.l32Bytes;
    if (decoder.l32Threading) {
        std::memcpy(sub.pu8Bitstream, unit.pu8Records, static_cast<size_t>(unit.l32Bytes));
        sub.pu8Records = sub.pu8Bitstream;
        decoder.ptCurSubDecoder = &sub;
        decoder.tRing.Start();
    } else {
        sub.pu8Records = unit.pu8Records;
        SVACDecRunPicture(sub);
        TakeBack(decoder, sub);
    }
}

}  // namespace

u32 SVACDecHandOver(SVACDecMTDecoder& decoder, const SVACDecAccessUnit& unit, const VidDecInput& input) {
    SVACDecDpb& dpb = decoder.tDpb;
    const SVACDecSPS& sps = unit.tSps;
    if (dpb.ptPendingField && !IsSecondField(dpb, unit)) {
        dpb.ptPendingField->l32Complete = 0;
        SVACDecEndPictures(decoder);
    }
    if (sps.u16Width > decoder.tConfig.l32CodedWidth || sps.u16FrameHeight > decoder.tConfig.l32CodedHeight)
        return kErrors["ERR_VID_SVACDEC_SPS_PICHINMAPUNNITMINU1"];
    // The sequence may have changed since the regions were read.
    if (!SVACDecRegionsFit(unit.tPps, sps)) return kErrors["ERR_VID_SVACDEC_INVALID_ROI_RANGE"];

    SVACDecSubDecoder& sub = ChooseSubDecoder(decoder, sps);
    if (const u32 error = ReadFirstHeader(sub.tContext, unit)) return error;
    SVACDecInitDpb(dpb, sps.u16Width, sps.u16FrameHeight);
    SVACDecFrameStore* const store = dpb.ptPendingField ? dpb.ptPendingField : TakeStore(decoder);
    if (!store) return kErrors["ERR_VID_SVACDEC_SLOW_MEM_DPB_BUF"];
    store->u32UserValue = input.u32UserValue;
    store->u8Wanted = !(input.u32Flags & VID_DECFLAG_NO_OUTPUT);
    store->u32OutFlags = unit.u32OutFlags;

    if (!dpb.ptPendingField && dpb.u8ValidMap && SVACDecFollowsLoss(dpb, unit.tFirst)) {
        Drain(decoder);
        SVACDecDistrustReferences(dpb);
    }
    SVACDecComputeOrderCount(unit.tFirst, dpb.tOrder);
    SVACDecSetCurrentPicture(sub, dpb, *store);
    PrepareReferences(decoder, sub);
    SVACDecMarkSlidingWindow(dpb, unit.tFirst, *store);
    SVACDecStartSubDecoder(decoder, sub, unit);
    return 0;
}

void SVACDecEndCall(SVACDecMTDecoder& decoder) {
    if (!decoder.ptCurSubDecoder) return decoder.tAnswers.SettleCall(decoder.tDpb);
    ++decoder.ptCurSubDecoder->l32CallsEnded;
    ++decoder.l32UnsettledCalls;
    decoder.tRing.CollectFinished([&](SVACDecSubDecoder& sub) { TakeBack(decoder, sub); });
    // A call that hands out an answer adds nothing to what is owed; one that has none must leave room for the next.
    while (decoder.tAnswers.Owed() == 0 && decoder.l32UnsettledCalls == kMaxOwedAnswers)
        SVACDecWaitSubDecoder(decoder);
}

void SVACDecEndPictures(SVACDecMTDecoder& decoder) {
    Drain(decoder);
    SVACDecFrameStore* const store = decoder.tDpb.ptPendingField;
    if (!store) return;
    SVACDecFillMissingField(*store);
    decoder.tAnswers.NoteFrame(decoder.tDpb, *store);
    SetPendingField(decoder.tDpb, nullptr);
}

void SVACDecFail(SVACDecMTDecoder& decoder, u32 error) {
    Drain(decoder);
    decoder.tAnswers.NoteFailure(error);
}

}  // namespace orv::svacdec
