// Lines become final, get their borders and are published; other pictures wait for them.
#include <limits>

#include "common/picture/borders.h"
#include "svacdec/include/kernel_forms.h"
#include "svacdec/source/common/recon.h"

namespace orv::svacdec {

// Moves the boundary of final lines down a picture and tells waiting pictures how far it has come.
// l32FinalLines is the shared state: the lines between its old value and `end` get their borders,
// and publishing converts the new value into counts for each field. Waiting applies the same
// conversion to every reference entry. Borders are due before the publication, because a waiting
// picture may read them at once. Unreferenced pictures only move the boundary.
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
    const s32 fieldLines = picture.l32PicStructure == kFrame ? context.l32FinalLines / 2 : context.l32FinalLines;
    // A complete picture counts as endless, since vectors into the lower border ask for lines
    // beyond the height.
    const s32 lines = context.l32FinalLines == picture.l32Height ? std::numeric_limits<s32>::max() : fieldLines;
    if (picture.l32PicStructure & kTopField) picture.ptRowsDone->l32TopRowsDone.Publish(lines);
    if (picture.l32PicStructure & kBottomField) picture.ptRowsDone->l32BottomRowsDone.Publish(lines);
}

void SVACDecWaitRefRows(const SVACDecSliceContext& context, s32 lines) {
    for (const SVACDecRefPicList& list : context.atRefList) {
        for (s32 i = 0; i < list.l32Count; ++i) {
            const SVACDecRefPicEntry& entry = list.atEntry[i];
            // Rounds up: 21 frame lines need 11 lines of each field.
            const s32 fieldLines = entry.l32PicStructure == kFrame ? (lines + 1) / 2 : lines;
            if (entry.l32PicStructure & kTopField) entry.ptRowsDone->l32TopRowsDone.WaitFor(fieldLines);
            if (entry.l32PicStructure & kBottomField) entry.ptRowsDone->l32BottomRowsDone.WaitFor(fieldLines);
        }
    }
}

}  // namespace orv::svacdec
