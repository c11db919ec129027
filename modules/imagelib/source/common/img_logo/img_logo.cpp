/*
 * Draws a logo or a text over pictures for a host, which opens a handle, processes pictures with
 * it and closes it again. Opening and later changes of parameters pass through the same checks,
 * which also choose the drawing kernel and store it with the parameters in the handle's layer.
 * Processing then completes the picture's planes and runs that kernel. The layer carries letter
 * colours and the logo's movement from one picture to the next. Errors are returned as codes, with
 * 0 for success.
 */
#include "imagelib/include/img_logo.h"

#include <tuple>

#include "common/errors/error_names.h"
#include "common/version/version_text.h"
#include "imagelib/include/img_logo_layer.h"
#include "imagelib/include/img_overlay.h"

namespace orv {

struct ImgLogoHandle : ImgHandle {
    ImgLogoLayer layer;
    ImgLogoParam drawn;  // over the latest picture
};

namespace {

// A name's place in this list decides its code, so a name put in the middle renumbers those behind
// it.
constexpr const char* kNames[] = {"ERR_IMG_LOGO_OPEN_POINTER",
                                  "ERR_IMG_LOGO_PROCESS_POINTER",
                                  "ERR_IMG_LOGO_PROCESS_PRIVATE_POINTER",
                                  "ERR_IMG_LOGO_DATA_POINTER",
                                  "ERR_IMG_LOGO_CLOSE_HANDLE",
                                  "ERR_IMG_LOGO_CLOSE_MEMHANDLE",
                                  "ERR_IMG_LOGO_SETPARAM_POINTER",
                                  "ERR_IMG_LOGO_VER_POINTER",
                                  "ERR_IMG_LOGO_DATA",
                                  "ERR_IMG_LOGO_YUV_TYPE",
                                  "ERR_IMG_LOGO_BG_WIDTH",
                                  "ERR_IMG_LOGO_BG_HEIGHT",
                                  "ERR_IMG_LOGO_FG_REFWIDTH",
                                  "ERR_IMG_LOGO_FG_REFHEIGHT",
                                  "ERR_IMG_LOGO_DOWN_SIZE",
                                  "ERR_IMG_LOGO_UP_SIZE",
                                  "ERR_IMG_LOGO_WIDTH_UNMATCHED",
                                  "ERR_IMG_LOGO_FG_WIDTH",
                                  "ERR_IMG_LOGO_FG_HEIGHT",
                                  "ERR_IMG_LOGO_FG_TOP",
                                  "ERR_IMG_LOGO_FG_LEFT",
                                  "ERR_IMG_LOGO_FG_H_CUTLINE",
                                  "ERR_IMG_LOGO_FG_V_CUTLINE",
                                  "ERR_IMG_LOGO_BUFFERLEN",
                                  "ERR_IMG_LOGO_FORMAT_UNSUPPORT",
                                  "ERR_IMG_LOGO_MALLOC_MEMORY",
                                  "ERR_IMG_LOGO_FREE_MEMORY",
                                  "ERR_IMG_LOGO_MALLOC_FONTCOLOR",
                                  "ERR_IMG_LOGO_STATUS_INPUT_POINTER",
                                  "ERR_IMG_LOGO_CHAR_MAX",
                                  "ERR_IMG_BANNER_MALLOC_FAST_SCRATCH",
                                  "ERR_IMG_BANNER_GET_DMA_HANDLE",
                                  "ERR_IMG_LOGO_ANALYZE_ERROR_CODE_HANDLE",
                                  "ERR_IMG_LOGO_END"};
constexpr ErrorNames kErrors(0xC1400001, kNames);
// END is the 34th name, and 0xC1400001 + 33 = 0xC1400022; adding or dropping a name fails here.
static_assert(kErrors["ERR_IMG_LOGO_END"] == 0xC1400022);

constexpr bool IsPositiveMultiple(s32 value, s32 factor) {
    return value > 0 && value % factor == 0;
}

// Comes before the other checks because they divide by these sizes, and a positive multiple of 8
// or 4 cannot be zero.
u32 CheckSizes(const VidLogoPart& logo, const VidOverlayPicture& picture) {
    if (!logo.pu8Logo || !logo.pu8Alpha) return kErrors["ERR_IMG_LOGO_DATA"];
    if (picture.l32YuvType != logo.l32LogoYuvType) return kErrors["ERR_IMG_LOGO_YUV_TYPE"];
    if (!IsPositiveMultiple(picture.l32Width, 8)) return kErrors["ERR_IMG_LOGO_BG_WIDTH"];
    if (!IsPositiveMultiple(picture.l32Height, 4)) return kErrors["ERR_IMG_LOGO_BG_HEIGHT"];
    if (!IsPositiveMultiple(logo.l32RefWidth, 8)) return kErrors["ERR_IMG_LOGO_FG_REFWIDTH"];
    if (!IsPositiveMultiple(logo.l32RefHeight, 4)) return kErrors["ERR_IMG_LOGO_FG_REFHEIGHT"];
    return 0;
}

// For a text the sampling cancels the reduction to the picture: 100 lines at a sampling of 2, a
// reference height of 1080 and a picture height of 540 give 200 * 540 / 1080 = 100, so the cuts
// may cover all its own lines. A logo with the same numbers has only 50 lines to cut.
u32 CheckPlace(const VidLogoPart& logo, const VidOverlayPicture& picture, const ImgLogoSampling& sampling) {
    const bool text = logo.l32TextMode == 1;
    const s64 width = s64{logo.l32LogoWidth} * (text ? sampling.columns : 1);
    const s64 height = s64{logo.l32LogoHeight} * (text ? sampling.lines : 1);
    if (width <= 0 || width % 2) return kErrors["ERR_IMG_LOGO_FG_WIDTH"];
    if (height <= 0 || height % 2) return kErrors["ERR_IMG_LOGO_FG_HEIGHT"];
    // Packed layouts take two bytes per pixel and their offsets are kept in ptrdiff_t; where that
    // has 32 bits, the limit is 1073741823 pixels.
    if (s64{logo.l32LogoWidth} * logo.l32LogoHeight > PTRDIFF_MAX / 2) return kErrors["ERR_IMG_LOGO_FG_HEIGHT"];
    if (logo.l32Top > picture.l32Height || logo.l32Top < 0) return kErrors["ERR_IMG_LOGO_FG_TOP"];
    if (logo.l32Left > picture.l32Width || logo.l32Left < 0) return kErrors["ERR_IMG_LOGO_FG_LEFT"];
    // Neighbouring columns share their chroma, so a logo has to begin on a whole pair.
    if (logo.l32Top % 2) return kErrors["ERR_IMG_LOGO_FG_TOP"];
    if (logo.l32Left % 2) return kErrors["ERR_IMG_LOGO_FG_LEFT"];
    const s64 drawnHeight = height * picture.l32Height / logo.l32RefHeight;
    // The sum is taken in 64 bits because two large cuts could overflow s32. Cuts at the sides may
    // be odd, those at top and bottom may not.
    if (logo.l32CutTop < 0 || logo.l32CutBottom < 0 || s64{logo.l32CutTop} + logo.l32CutBottom > drawnHeight ||
        logo.l32CutTop % 2 || logo.l32CutBottom % 2)
        return kErrors["ERR_IMG_LOGO_FG_V_CUTLINE"];
    const s64 drawnWidth = width * picture.l32Width / logo.l32RefWidth;
    if (logo.l32CutLeft < 0 || logo.l32CutRight < 0 || s64{logo.l32CutLeft} + logo.l32CutRight > drawnWidth)
        return kErrors["ERR_IMG_LOGO_FG_H_CUTLINE"];
    return 0;
}

u32 CheckText(const VidLogoPart& logo) {
    if (logo.l32TextMode != 1) return 0;
    if (logo.l32CharNum > IMG_LOGO_CHAR_MAX) return kErrors["ERR_IMG_LOGO_CHAR_MAX"];
    // ForEachLetter advances by the line height, so 0 would keep it on the same line.
    if (!logo.pu8TextLayout || logo.l32LineHeight < 1) return kErrors["ERR_IMG_LOGO_DATA"];
    return 0;
}

// The letters of a text and where they stand.
auto Letters(const ImgLogoParam& param) {
    const VidLogoPart& text = param.tLogo;
    // The layout is compared by its address, not by the widths stored there. The cuts are left
    // out, so a text that scrolls by its cuts alone keeps its colours.
    return std::make_tuple(text.pu8TextLayout, text.l32CharNum, text.l32LineHeight, text.l32LogoWidth,
                           text.l32LogoHeight, text.l32Top, text.l32Left, param.tPicture.l32Width,
                           param.tPicture.l32Height);
}

// If the planes cannot be completed, drawn and the colours stay as they are, and the next picture
// is still compared with the last one drawn.
u32 Draw(ImgLogoHandle& handle, ImgPicture planes) {
    ImgLogoLayer& layer = handle.layer;
    if (!ImgCompleteOverlayPlanes(layer.param.tPicture, planes)) return kErrors["ERR_IMG_LOGO_DATA_POINTER"];
    // Only here is it certain that the host's change has not been taken back.
    if (Letters(layer.param) != Letters(handle.drawn)) layer.textColours = {};
    handle.drawn = layer.param;
    ImgLogoDrawLayer(layer, planes);
    return 0;
}

}  // namespace

// The layer changes only after every check has passed, so refused parameters leave the former ones
// in force. Choosing a kernel needs the sizes checked, and CheckPlace needs the kernel's sampling.
// The parameters are copied, but not the logo, alpha and layout buffers they point to, which must
// stay valid while pictures are drawn.
u32 ImgLogoSetLayer(ImgLogoLayer& layer, const ImgLogoParam& param) {
    const VidLogoPart& logo = param.tLogo;
    const VidOverlayPicture& picture = param.tPicture;
    if (const u32 error = CheckSizes(logo, picture)) return error;
    const ImgLogoKernel* const kernel = ImgLogoSelectKernel(param);
    // With equal sizes the ratio is 1 and only the format can fail to fit, as with YUYV fields.
    // Otherwise the width error is given, even if just the heights differ.
    if (!kernel)
        return logo.l32RefWidth == picture.l32Width && logo.l32RefHeight == picture.l32Height
                   ? kErrors["ERR_IMG_LOGO_FORMAT_UNSUPPORT"]
                   : kErrors["ERR_IMG_LOGO_WIDTH_UNMATCHED"];
    if (const u32 error = CheckPlace(logo, picture, kernel->sampling)) return error;
    if (const u32 error = CheckText(logo)) return error;
    layer.param = param;
    layer.kernel = kernel;
    // A logo in the top left corner without cuts begins a new movement, so the jump back there is
    // not measured as a step.
    if (!logo.l32Top && !logo.l32Left && !logo.l32CutTop && !logo.l32CutBottom && !logo.l32CutLeft && !logo.l32CutRight)
        layer.movement = {};
    return 0;
}

// The parameters are checked on a local layer first, so bad ones never take a handle; *handle is
// written only on success.
u32 ImgLogoOpen(ImgLogoHandle** handle, const ImgLogoParam* param, VideoManager* manager) {
    if (!handle || !param || !manager) return kErrors["ERR_IMG_LOGO_OPEN_POINTER"];
    constexpr ImgOpenErrors kOpenErrors = {kErrors["ERR_IMG_LOGO_MALLOC_MEMORY"],
                                           kErrors["ERR_IMG_BANNER_MALLOC_FAST_SCRATCH"],
                                           kErrors["ERR_IMG_BANNER_GET_DMA_HANDLE"]};
    ImgLogoLayer layer = {};
    if (const u32 error = ImgLogoSetLayer(layer, *param)) return error;
    ImgLogoHandle* taken;
    if (const u32 error = ImgTakeHandle(taken, manager, kOpenErrors)) return error;
    taken->layer = layer;
    *handle = taken;
    return 0;
}

// Reads only the luma pointer of the picture; the other planes follow from it and the stored
// picture description.
u32 ImgLogoProcess(ImgLogoHandle* handle, const ImgPicture* picture) {
    if (!handle || !picture) return kErrors["ERR_IMG_LOGO_PROCESS_POINTER"];
    return Draw(*handle, ImgContiguousPicture(handle->layer.param.tPicture, picture->pu8Y));
}

u32 ImgLogoProcessPrivate(ImgLogoHandle* handle, const ImgPicture* picture) {
    if (!handle || !picture) return kErrors["ERR_IMG_LOGO_PROCESS_PRIVATE_POINTER"];
    return Draw(*handle, *picture);
}

u32 ImgLogoClose(ImgLogoHandle* handle) {
    if (!handle) return kErrors["ERR_IMG_LOGO_CLOSE_HANDLE"];
    if (!handle->ptManager) return kErrors["ERR_IMG_LOGO_CLOSE_MEMHANDLE"];
    return ImgReleaseHandle(handle, kErrors["ERR_IMG_LOGO_FREE_MEMORY"]);
}

// Takes effect with the next picture processed.
u32 ImgLogoSetParam(ImgLogoHandle* handle, const ImgLogoParam* param) {
    if (!handle || !param) return kErrors["ERR_IMG_LOGO_SETPARAM_POINTER"];
    return ImgLogoSetLayer(handle->layer, *param);
}

u32 ImgLogoGetVersion(char* buffer, s32 length, s32* textLength) {
    return WriteVersionText(
        "Logo Version: imagelib_v300.logo.012", buffer, length, textLength,
        {kErrors["ERR_IMG_LOGO_VER_POINTER"], kErrors["ERR_IMG_LOGO_VER_POINTER"], kErrors["ERR_IMG_LOGO_BUFFERLEN"]});
}

// Gives the parameters last accepted, which may not have been drawn yet.
u32 ImgLogoGetStatus(ImgLogoHandle* handle, ImgLogoParam* param) {
    if (!handle || !param) return kErrors["ERR_IMG_LOGO_STATUS_INPUT_POINTER"];
    *param = handle->layer.param;
    return 0;
}

u32 ImgLogoAnalyzeErrorCode(u32 code, s32 length, char* buffer) {
    if (!buffer) return kErrors["ERR_IMG_LOGO_ANALYZE_ERROR_CODE_HANDLE"];
    return kErrors.Analyze(code, length, buffer);
}

u32 ImgLogoDebug(ImgLogoHandle*, const char*) {
    return 0;
}

u32 ImgLogoGetMemSize(const ImgLogoParam*, s32* bytes) {
    *bytes = ImgMemSize<ImgLogoHandle>(1176);
    return 0;
}

}  // namespace orv
