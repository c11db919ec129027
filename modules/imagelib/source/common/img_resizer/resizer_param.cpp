#include "imagelib/source/common/img_resizer/resizer_param.h"

#include "imagelib/source/common/img_resizer/resizer_errors.h"

namespace orv::resizer {
namespace {

constexpr s32 kMaxSourceHeight = 0x7FFF;

template <class... Values>
constexpr bool AllMultiplesOf(s32 factor, Values... values) {
    return ((values % factor == 0) && ...);
}

template <class... Values>
constexpr bool AnyNegative(Values... values) {
    return ((values < 0) || ...);
}

constexpr bool IsYuvType(s32 type) {
    for (const s32 known :
         {VID_YUV_420, VID_YUV_422, VID_YUV_422P, VID_YUV_YUYV, VID_YUV_NV12, VID_YUV_NV21, VID_YUV_YV12})
        if (type == known) return true;
    return false;
}

constexpr bool IsImageType(s32 type) {
    return type >= VID_IMAGE_FRAME && type <= VID_IMAGE_FRM_I;
}

constexpr bool Is420(s32 yuvType, s32 imageType, s32 wanted) {
    return yuvType == VID_YUV_420 && imageType == wanted;
}

u32 CheckSizesAndTypes(const ImgResizerParam& p) {
    if (s64{p.l32SrcWidth} - p.l32CutPointLeft - p.l32CutPointRight > IMG_RESIZER_MAX_WIDTH || p.l32SrcWidth <= 0 ||
        p.l32SrcWidth % 2)
        return kErrors["ERR_IMG_RESIZER_SELF_SRCWIDTH_ILLEGAL"];
    if (s64{p.l32DstWidth} - p.l32OffsetPointLeft - p.l32OffsetPointRight > IMG_RESIZER_MAX_WIDTH ||
        p.l32DstWidth <= 0 || p.l32DstWidth % 2)
        return kErrors["ERR_IMG_RESIZER_SELF_DSTWIDTH_ILLEGAL"];
    if (p.l32SrcHeight <= 0 || p.l32SrcHeight > kMaxSourceHeight ||
        p.l32SrcHeight % (p.l32SrcImageType == VID_IMAGE_FIELD ? 4 : 2))
        return kErrors["ERR_IMG_RESIZER_SELF_SRCHEIGHT_ILLEGAL"];
    if (p.l32DstHeight <= 0 || p.l32DstHeight % (p.l32DstImageType == VID_IMAGE_FIELD ? 4 : 2))
        return kErrors["ERR_IMG_RESIZER_SELF_DSTHEIGHT_ILLEGAL"];
    if (!IsYuvType(p.l32SrcYuvType)) return kErrors["ERR_IMG_RESIZER_SELF_SRCYUVTYPE_ILLEGAL"];
    if (!IsYuvType(p.l32DstYuvType)) return kErrors["ERR_IMG_RESIZER_SELF_DSTYUVTYPE_ILLEGAL"];
    if (!IsImageType(p.l32SrcImageType)) return kErrors["ERR_IMG_RESIZER_SELF_SRCIMAGETYPE_ILLEGAL"];
    if (!IsImageType(p.l32DstImageType)) return kErrors["ERR_IMG_RESIZER_SELF_DSTIMAGETYPE_ILLEGAL"];
    return 0;
}

// Each of the two fields of a 4:2:0 picture needs whole chroma rows.
u32 CheckCuts(const ImgResizerParam& p) {
    const s32 lineUnit = Is420(p.l32SrcYuvType, p.l32SrcImageType, VID_IMAGE_FIELD) ? 4 : 2;
    if (!AllMultiplesOf(lineUnit, p.l32CutLineTop, p.l32CutLineBottom) ||
        AnyNegative(p.l32CutLineTop, p.l32CutLineBottom) || s64{p.l32CutLineTop} + p.l32CutLineBottom >= p.l32SrcHeight)
        return kErrors["ERR_IMG_RESIZER_CUTLINE_ILLEGAL"];
    if (!AllMultiplesOf(2, p.l32CutPointLeft, p.l32CutPointRight) ||
        AnyNegative(p.l32CutPointLeft, p.l32CutPointRight) ||
        s64{p.l32CutPointLeft} + p.l32CutPointRight >= p.l32SrcWidth)
        return kErrors["ERR_IMG_RESIZER_CUTPOINT_ILLEGAL"];
    return 0;
}

bool LineMarginsFitFields(const ImgResizerParam& p) {
    if (Is420(p.l32DstYuvType, p.l32DstImageType, VID_IMAGE_FIELD))
        return AllMultiplesOf(4, p.l32FillLineTop, p.l32FillLineBottom, p.l32OffsetLineTop, p.l32OffsetLineBottom);
    if (Is420(p.l32DstYuvType, p.l32DstImageType, VID_IMAGE_FRM_I) && p.l32SrcImageType == VID_IMAGE_FRM_I)
        return AllMultiplesOf(4, p.l32FillLineTop, p.l32FillLineBottom, p.l32DstHeight);
    return true;
}

u32 CheckMargins(const ImgResizerParam& p) {
    if (!AllMultiplesOf(2, p.l32FillLineTop, p.l32FillLineBottom, p.l32OffsetLineTop, p.l32OffsetLineBottom) ||
        !LineMarginsFitFields(p) ||
        AnyNegative(p.l32FillLineTop, p.l32FillLineBottom, p.l32OffsetLineTop, p.l32OffsetLineBottom) ||
        s64{p.l32FillLineTop} + p.l32FillLineBottom + p.l32OffsetLineTop + p.l32OffsetLineBottom >= p.l32DstHeight)
        return kErrors["ERR_IMG_RESIZER_FILLLINE_ILLEGAL"];
    if (!AllMultiplesOf(2, p.l32FillPointLeft, p.l32FillPointRight, p.l32OffsetPointLeft, p.l32OffsetPointRight) ||
        AnyNegative(p.l32FillPointLeft, p.l32FillPointRight, p.l32OffsetPointLeft, p.l32OffsetPointRight) ||
        s64{p.l32FillPointLeft} + p.l32FillPointRight + p.l32OffsetPointLeft + p.l32OffsetPointRight >= p.l32DstWidth)
        return kErrors["ERR_IMG_RESIZER_FILLPOINT_ILLEGAL"];
    return 0;
}

constexpr bool IsByte(s32 value) {
    return value >= 0 && value <= 255;
}

u32 CheckColour(const ImgResizerParam& p) {
    if (!IsByte(p.l32FillY)) return kErrors["ERR_IMG_RESIZER_YCOLOR_ILLEGAL"];
    if (!IsByte(p.l32FillU)) return kErrors["ERR_IMG_RESIZER_UCOLOR_ILLEGAL"];
    if (!IsByte(p.l32FillV)) return kErrors["ERR_IMG_RESIZER_VCOLOR_ILLEGAL"];
    return 0;
}

}  // namespace

Rectangle SourceArea(const ImgResizerParam& p) {
    return {p.l32CutPointLeft, p.l32CutLineTop, p.l32SrcWidth - p.l32CutPointLeft - p.l32CutPointRight,
            p.l32SrcHeight - p.l32CutLineTop - p.l32CutLineBottom};
}

Rectangle WrittenArea(const ImgResizerParam& p) {
    return {p.l32OffsetPointLeft, p.l32OffsetLineTop, p.l32DstWidth - p.l32OffsetPointLeft - p.l32OffsetPointRight,
            p.l32DstHeight - p.l32OffsetLineTop - p.l32OffsetLineBottom};
}

Rectangle ActiveArea(const ImgResizerParam& p) {
    const Rectangle written = WrittenArea(p);
    return {written.left + p.l32FillPointLeft, written.top + p.l32FillLineTop,
            written.width - p.l32FillPointLeft - p.l32FillPointRight,
            written.height - p.l32FillLineTop - p.l32FillLineBottom};
}

u32 ImgResizerCheckParam(const ImgResizerParam& param) {
    u32 error = CheckSizesAndTypes(param);
    if (!error) error = CheckCuts(param);
    if (!error) error = CheckMargins(param);
    if (!error) error = CheckColour(param);
    return error;
}

}  // namespace orv::resizer
