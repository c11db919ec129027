// Which kernel draws which logo on which picture, and how a moving logo is followed.
#include <cstdlib>

#include "imagelib/include/img_logo_layer.h"
#include "imagelib/include/img_overlay.h"

namespace orv {
namespace {

// Sets of pictures.
enum : u32 { k420Frame = 1, k420Fields = 2, kUyvyFrame = 4, kUyvyFields = 8, kYuyvFrame = 16 };

// One row of the table: pictures is a set of bits, of which KindOf yields at most one. A sampling
// of 0 fits any ratio, so scaling rows must follow the exact ones they would otherwise hide.
struct KernelCase {
    bool text;
    u32 pictures;
    ImgLogoKernel kernel;
};

using enum ImgLogoSmoothing;

// The first case that fits is taken.
constexpr KernelCase ImgLogoKernelTable[] = {
    {false, k420Frame, {ImgLogoBlend420Frame_c, {1, 1}, kNever}},
    {false, k420Frame, {ImgLogoBlend420Frame_c, {2, 2}, kNever}},
    {false, k420Frame, {ImgLogoBlend420Frame_c, {4, 4}, kNever}},
    {false, k420Frame, {ImgLogoBlend420FrameScale_c, {0, 0}, kByPicMode}},
    {false, k420Fields, {ImgLogoBlend420Frame_c, {1, 1}, kFields}},
    {false, k420Fields, {ImgLogoBlend420Frame_c, {2, 1}, kFields}},
    {false, k420Fields, {ImgLogoBlend420FrameScale_c, {0, 0}, kFields}},
    {false, kUyvyFrame | kUyvyFields | kYuyvFrame, {ImgLogoBlendPackedFrame_c, {1, 1}, kFields}},
    {false, kUyvyFrame | kYuyvFrame, {ImgLogoBlendPackedFrameScale_c, {0, 0}, kByPicMode}},
    {true, k420Frame | k420Fields | kUyvyFrame | kUyvyFields, {ImgLogoText420Frame_c, {1, 1}, kNever}},
    {true, k420Frame, {ImgLogoText420Frame_c, {2, 2}, kNever}},
    {true, k420Fields, {ImgLogoText420Frame_c, {2, 1}, kNever}},
    {true, k420Frame, {ImgLogoBlend420Frame_c, {4, 4}, kNever}},  // keeps its own colour
};

u32 KindOf(const VidOverlayPicture& picture) {
    // A result of 0 shares no bit with any row, so no kernel is found.
    if (picture.l32ImageType < VID_IMAGE_FRAME || picture.l32ImageType > VID_IMAGE_FRM_I) return 0;
    const bool fields = picture.l32ImageType == VID_IMAGE_FIELD;
    switch (picture.l32YuvType) {
        case VID_YUV_420:
        case VID_YUV_NV12:
            return fields ? k420Fields : k420Frame;
        case VID_YUV_422:
            return fields ? kUyvyFields : kUyvyFrame;
        case VID_YUV_YUYV:
            return fields ? 0 : u32{kYuyvFrame};
    }
    return 0;
}

// Texts are never scaled, so for them a ratio above 1 need only be met roughly.
bool HasRatio(s32 reference, s32 picture, s32 ratio, bool text) {
    if (ratio == 0) return true;
    // 1920 to 960 is 2 for logos and texts alike; 1920 to 720 is 2 with 480 left over, which only
    // a text accepts. A picture larger than its reference gives 0 and fits only the scaling rows.
    return reference / picture == ratio && (reference % picture == 0 || (text && ratio > 1));
}

// Positive means to the left. Left going from 100 to 92 gives 8, a left cut growing from 8 to 16
// also gives 8, and a right cut growing from 0 to 6 gives -6.
s32 MeasureStep(const ImgLogoMovement& before, const VidLogoPart& now) {
    if (now.l32CutLeft != before.cutLeft) return now.l32CutLeft - before.cutLeft;
    if (now.l32CutRight > before.cutRight) return before.cutRight - now.l32CutRight;
    return before.left - now.l32Left;
}

// The shift of odd lines, which show a later moment: half of a picture's step.
s32 FollowMovement(ImgLogoMovement& movement, const VidLogoPart& logo) {
    const bool moved =
        logo.l32Left != movement.left || logo.l32CutLeft != movement.cutLeft || logo.l32CutRight != movement.cutRight;
    // The step is measured once, at the second picture, and kept while the logo goes on moving; a
    // picture without movement sets it to 0. This needs the old movement, which the next line
    // replaces.
    const s32 step = !moved ? 0 : movement.pictures == 1 ? MeasureStep(movement, logo) : movement.step;
    movement = {logo.l32Left, logo.l32CutLeft, logo.l32CutRight, step, std::min(movement.pictures + 1, 2)};
    // A step of -7 gives 3 and so a shift of -3; a step of 1 gives no shift.
    const s32 shift = std::abs(step) / 2 % 256;
    return step < 0 ? -shift : shift;
}

}  // namespace

// Divides by the picture's sizes, so CheckSizes must have passed. The result points into the
// constant table, so a layer can keep it without owning it.
const ImgLogoKernel* ImgLogoSelectKernel(const ImgLogoParam& param) {
    const VidLogoPart& logo = param.tLogo;
    const VidOverlayPicture& picture = param.tPicture;
    const bool text = logo.l32TextMode == 1;
    for (const KernelCase& entry : ImgLogoKernelTable) {
        const ImgLogoSampling& sampling = entry.kernel.sampling;
        if (entry.text == text && (entry.pictures & KindOf(picture)) &&
            HasRatio(logo.l32RefWidth, picture.l32Width, sampling.columns, text) &&
            HasRatio(logo.l32RefHeight, picture.l32Height, sampling.lines, text))
            return &entry.kernel;
    }
    return nullptr;
}

void ImgLogoDrawLayer(ImgLogoLayer& layer, const ImgPicture& planes) {
    const ImgLogoKernel& kernel = *layer.kernel;
    const VidOverlayPicture& picture = layer.param.tPicture;
    const bool asked = kernel.smoothing != kNever && picture.l32PicMode == IMG_PICMODE_FIELDS;
    // Rows with kByPicMode are smoothed only when l32PicMode asks for it, those with kFields also
    // for pictures that are not frames. Other pictures leave the movement untouched.
    const bool smooth = asked || (kernel.smoothing == kFields && picture.l32ImageType != VID_IMAGE_FRAME);
    kernel.draw(layer, planes, smooth ? FollowMovement(layer.movement, layer.param.tLogo) : 0);
}

}  // namespace orv
