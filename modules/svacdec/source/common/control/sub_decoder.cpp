#include "svacdec/include/sub_decoder.h"

#include "svacdec/include/errors.h"
#include "svacdec/include/slice_loop.h"

namespace orv::svacdec {
namespace {

u32 DecodeSliceData(SVACDecSliceContext& context) {
    const u8 type = context.tSliceState.u8SliceType;
    if (type == kSliceP && context.atRefList[0].l32Count == 0) return kErrors["ERR_VID_SVACDEC_SPS_REFNUML0"];
    if (type == kSliceB && (context.atRefList[0].l32Count == 0 || context.atRefList[1].l32Count == 0))
        return kErrors["ERR_VID_SVACDEC_SPS_REFNUML1"];
    return context.tPps.u8RoiCount > 0 ? SVACDecDecodeSliceRoi(context) : SVACDecDecodeSlice(context);
}

// The last slice decides: a good one makes up for a bad one before it, and the valid map tells of the hole. One whose
// data ran out counts as little as a lost one.
u32 SVACDecDecodePicture(SVACDecSliceContext& context, VidNalWalk walk) {
    u32 result = 0;
    for (VidNalRecord unit; context.l32DecodedMbs < context.l32PicMbNum && walk.Next(unit);) {
        if (!SVACDecUnitHeader(unit).IsSlice()) continue;
        u32 error = SVACDecStartSlice(context, unit, context.tCurPic.l32PicStructure);
        if (!error) {
            if (context.tSliceState.l32FirstMb < context.l32LeadingMbs)
                continue;  // others may be reading these already
            error = DecodeSliceData(context);
        }
        if (!context.tReader.Overrun()) result = error;
    }
    return result;
}

}  // namespace

u32 SVACDecStartSlice(SVACDecSliceContext& context, const VidNalRecord& unit, s32 structure) {
    context.tReader = SVACDecBitReaderInit(unit);
    SVACDecSliceState& slice = context.tSliceState;
    const SVACDecUnitHeader header(unit);
    if (const u32 error = SVACDecDecodeSliceHeader(context.tReader, header, context.tSps, context.tPps, slice))
        return error;
    return slice.Structure() == structure ? 0 : kErrors["ERR_VID_SVACDEC_CURR_SLICE_FRAME_INCONTINUITY"];
}

void SVACDecRunPicture(SVACDecSubDecoder& sub) {
    SVACDecResetPictureState(sub.tContext);
    sub.l32LastResult = SVACDecDecodePicture(sub.tContext, VidNalWalk(sub.pu8Records, sub.l32RecordBytes));
    SVACDecFinishPicture(sub.tContext);
    sub.l32ValidCount = static_cast<s32>(ValidMapCount(sub.tContext.tCurPic.tValidMap));
}

}  // namespace orv::svacdec
