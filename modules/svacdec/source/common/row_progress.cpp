// Lines become final, get their borders and are published; other pictures wait for them.
#include <limits>

#include "common/picture/borders.h"
#include "svacdec/include/kernel_forms.h"
#include "svacdec/source/common/recon.h"

namespace orv::svacdec {

void SVACDecExtendPictureBorder(SVACDecSliceContext& context, s32 end) {
    const SVACDecRefPicEntry& picture = context.tCurPic;
    const s32 first = context.l32FinalLines, width = picture.l32Width, height = picture.l32Height;
    context.l32FinalLines = end;
    if (!context.u8Referenced) return;
    ExtendPlaneRows(picture.pu8Y, picture.l32YStride, width, height, kLumaBorder, first, end);
    for (u8* const plane : {picture.pu8U, picture.pu8V})
        ExtendPlaneRows(plane, picture.l32UVStride, width / 2, height / 2, kLumaBorder / 2, first / 2, end / 2);
    ValidMapExtendRows(picture.tValidMap, first, end);
}

void SVACDecExtendBorderRow_c(SVACDecSliceContext& context) {
    // Deblocking the next row changes up to three luma lines and one chroma line of this one.
    constexpr s32 kUnfinished = 4;
    SVACDecExtendPictureBorder(context, 16 * (context.ptMBInfo->u8MbY + 1) - kUnfinished);
}

void SVACDecPublishRowProgress(const SVACDecSliceContext& context) {
    const SVACDecRefPicEntry& picture = context.tCurPic;
    const s32 lines = context.l32FinalLines == picture.l32Height ? std::numeric_limits<s32>::max()
                      : picture.u8PicStructure == kFrame         ? context.l32FinalLines / 2
                                                                 : context.l32FinalLines;
    if (picture.u8PicStructure & kTopField) picture.ptRowsDone[0].Publish(lines);
    if (picture.u8PicStructure & kBottomField) picture.ptRowsDone[1].Publish(lines);
}

void SVACDecWaitRefRows(const SVACDecSliceContext& context, s32 lines) {
    const SVACDecRefPicList& list = context.atRefList[0];
    for (s32 i = 0; i < list.l32Count; ++i) {
        const SVACDecRefPicEntry& entry = list.atEntry[i];
        const s32 fieldLines = entry.u8PicStructure == kFrame ? (lines + 1) / 2 : lines;
        if (entry.u8PicStructure & kTopField) entry.ptRowsDone[0].WaitFor(fieldLines);
        if (entry.u8PicStructure & kBottomField) entry.ptRowsDone[1].WaitFor(fieldLines);
    }
}

}  // namespace orv::svacdec
