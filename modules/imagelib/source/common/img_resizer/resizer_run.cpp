// Takes one picture through the resizer.
#include "imagelib/source/common/img_resizer/resizer_selection.h"

namespace orv::resizer {
namespace {

Picture Paint(const ImgResizerParam& p, const Picture& picture, s32 lineShare) {
    const Margins margins = {p.l32FillLineTop / lineShare, p.l32FillLineBottom / lineShare, p.l32FillPointLeft,
                             p.l32FillPointRight};
    const Colour colour = {static_cast<u8>(p.l32FillY), static_cast<u8>(p.l32FillU), static_cast<u8>(p.l32FillV)};
    return PaintMargins(picture, margins, colour);
}

}  // namespace

Picture SourcePicture(const ImgResizerParam& param, const ImgResizerKernel& kernel, const ImgPicture& memory) {
    Rectangle area = SourceArea(param);
    if (param.l32SrcImageType == VID_IMAGE_FIELD) area.top /= 2;  // each field has lost half of the lines
    if (kernel.takesCentre704 && area.width == 720) {
        area.left += 8;
        area.width = 704;
    }
    return MakePicture(param.l32SrcYuvType, memory, param.l32SrcHeight, area, param.l32SrcHeight);
}

Picture WrittenPicture(const ImgResizerParam& param, const ImgPicture& memory) {
    const Rectangle area = WrittenArea(param);
    return MakePicture(param.l32DstYuvType, memory, param.l32DstHeight, area, area.height);
}

void RunKernel(const ImgResizerWork& work, const ImgResizerKernel& kernel, const ImgResizerParam& param,
               const Picture& source, const Picture& written) {
    ImgResizerWork used = work;
    used.roundsWeights &= !kernel.cutsWeights;
    if (kernel.destination == Fields::Stacked) {  // each field is a picture with its half of the margins
        for (s32 field = 0; field < 2; ++field)
            kernel.convert(used, SourceField(source, kernel.source, field),
                           Paint(param, DestinationField(written, Fields::Stacked, field), 2));
        return;
    }
    const Picture active = Paint(param, written, 1);
    const s32 fields = kernel.destination == Fields::Alternate ? 2 : 1;
    for (s32 field = 0; field < fields; ++field)
        kernel.convert(used, SourceField(source, kernel.source, field),
                       DestinationField(active, kernel.destination, field));
}

}  // namespace orv::resizer
