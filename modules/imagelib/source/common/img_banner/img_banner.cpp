/*
 * Paints a rectangle of one colour, solid or translucent, into a YUV picture. ImgBannerSetup
 * checks the parameters, scales the rectangle and converts the colour into a layer;
 * ImgBannerDrawLayer then works from that layer and the plane pointers alone. The handle functions
 * keep one such layer between calls, while other modules can hold layers of their own. The kernel
 * table is shared by all of them and is chosen during the first setup that passes its checks, so
 * setup comes before drawing.
 */
#include "imagelib/include/img_banner.h"

#include "common/errors/error_names.h"
#include "common/version/version_text.h"
#include "imagelib/include/img_banner_layer.h"
#include "imagelib/include/img_overlay.h"
#include "runtime/include/cpu_features.h"

namespace orv {

struct ImgBannerHandle : ImgHandle {
    ImgBannerLayer layer;
};

namespace {

// The place in this list makes the code: the first name is 0xC1400023 and each further one is one
// higher. Inserting or moving a name changes the codes that callers receive.
constexpr const char* kNames[] = {"ERR_IMG_BANNER_OPEN_POINTER",
                                  "ERR_IMG_BANNER_PROCESS_POINTER",
                                  "ERR_IMG_BANNER_PROCESS_PRIVATE_POINTER",
                                  "ERR_IMG_BANNER_CLOSE_HANDLE",
                                  "ERR_IMG_BANNER_CLOSE_MEMHANDLE",
                                  "ERR_IMG_BANNER_SETPARAM_POINTER",
                                  "ERR_IMG_BANNER_VER_POINTER",
                                  "ERR_IMG_BANNER_DATA_POINTER",
                                  "ERR_IMG_BANNER_BG_WIDTH",
                                  "ERR_IMG_BANNER_BG_HEIGHT",
                                  "ERR_IMG_BANNER_YUVTYPE",
                                  "ERR_IMG_BANNER_IMAGETYPE",
                                  "ERR_IMG_BANNER_FG_WIDTH_HEIGHT",
                                  "ERR_IMG_BANNER_FG_REFHEIGHT",
                                  "ERR_IMG_BANNER_FG_REFWIDTH",
                                  "ERR_IMG_BANNER_FG_TOP",
                                  "ERR_IMG_BANNER_FG_LEFT",
                                  "ERR_IMG_BANNER_BUFFERLEN",
                                  "ERR_IMG_BANNER_MALLOC_MEMORY",
                                  "ERR_IMG_BANNER_FREE_MEMORY",
                                  "ERR_IMG_BANNER_STATUS_INPUT_POINTER",
                                  "ERR_IMG_BANNER_MALLOC_FAST_SCRATCH",
                                  "ERR_IMG_BANNER_GET_DMA_HANDLE",
                                  "ERR_IMG_BANNER_ANALYZE_ERROR_CODE_HANDLE",
                                  "ERR_IMG_BANNER_END"};
constexpr ErrorNames kErrors(0xC1400023, kNames);
// With 24 names before it, the end mark is 0xC1400023 + 0x18. A name added or lost stops the build
// here.
static_assert(kErrors["ERR_IMG_BANNER_END"] == 0xC140003B);

struct BannerKernels {
    ImgBannerKernel *opaque, *translucent;
};
// Starts with the plain C++ kernels, which stay in use when the processor lacks SSE2.
BannerKernels ImgBannerKernelTable = {ImgBannerFill_c, ImgBannerBlend_c};

void SelectKernels(u32 cpu) {
    if (cpu & VID_CPU_SSE2) ImgBannerKernelTable = {ImgBannerFill_sse2, ImgBannerBlend_sse2};
}

// Lengths are scaled down by a whole number, never up.
s32 Ratio(s32 reference, s32 picture) {
    // The division drops the remainder: a reference of 1920 on a picture of 720 gives 2, not 2.67.
    return reference > picture ? reference / picture : 1;
}

// The picture's size is tested first because Ratio divides by it. The first failing test decides
// the code.
u32 Check(const VidBannerPart& banner, const VidOverlayPicture& picture) {
    if (picture.l32Width < 1) return kErrors["ERR_IMG_BANNER_BG_WIDTH"];
    if (picture.l32Height < 1) return kErrors["ERR_IMG_BANNER_BG_HEIGHT"];
    if (!ImgIsOverlayLayout(picture.l32YuvType)) return kErrors["ERR_IMG_BANNER_YUVTYPE"];
    if (picture.l32ImageType < VID_IMAGE_FRAME || picture.l32ImageType > VID_IMAGE_FRM_I)
        return kErrors["ERR_IMG_BANNER_IMAGETYPE"];
    if (banner.l32Width < 1 || banner.l32Height < 1) return kErrors["ERR_IMG_BANNER_FG_WIDTH_HEIGHT"];
    if (banner.l32RefHeight < 1) return kErrors["ERR_IMG_BANNER_FG_REFHEIGHT"];
    if (banner.l32RefWidth < 1) return kErrors["ERR_IMG_BANNER_FG_REFWIDTH"];
    // Uses the same ratio as Place, so a start that passes leaves at least one line of the picture
    // below it.
    if (banner.l32Top < 0 || banner.l32Top / Ratio(banner.l32RefHeight, picture.l32Height) >= picture.l32Height)
        return kErrors["ERR_IMG_BANNER_FG_TOP"];
    if (banner.l32Left < 0 || banner.l32Left / Ratio(banner.l32RefWidth, picture.l32Width) >= picture.l32Width)
        return kErrors["ERR_IMG_BANNER_FG_LEFT"];
    return 0;
}

// Scales one direction and cuts it at the picture's end.
void Place(s32 start, s32 length, s32 reference, s32 picture, s32& placedStart, s32& placedLength) {
    // Start and length are made even, since chroma has half the resolution. With ratio 2, start
    // 103 and length 303 become 51 and 151, then 50 and 150. A length that shrinks to nothing
    // becomes 0 and is no error.
    const s32 ratio = Ratio(reference, picture);
    const s32 from = start / ratio;
    placedLength = std::min(length / ratio, picture - from) & ~1;
    placedStart = from & ~1;
}

// Integer weights in 256ths, with 128 added to round. Pure red gives y = 76 and u = 85, while v
// comes to 256 and needs the clipping to 255.
void ConvertColour(ImgBannerLayer& layer) {
    const s32 r = layer.param.tBanner.u8R, g = layer.param.tBanner.u8G, b = layer.param.tBanner.u8B;
    layer.y = ClipU8((76 * r + 150 * g + 29 * b + 128) >> 8);
    layer.u = ClipU8(((128 * b - 43 * r - 84 * g + 128) >> 8) + 128);
    layer.v = ClipU8(((128 * r - 107 * g - 20 * b + 128) >> 8) + 128);
}

// A rectangle within one plane, its rows counted in lines and its columns in bytes, so the same
// type serves planar, paired and packed samples.
struct Area {
    s32 top, lines;
    s32 firstByte, bytes;
};

// The four pattern bytes repeat along the row. Alpha 255 covers the picture completely and takes
// the fill kernel; lower values blend.
void Paint(const ImgLines& lines, const Area& area, u8 alpha, const u8 (&pattern)[4]) {
    ImgBannerKernel* const kernel = alpha == 255 ? ImgBannerKernelTable.opaque : ImgBannerKernelTable.translucent;
    for (s32 y = area.top; y < area.top + area.lines; ++y)
        kernel(lines[y] + area.firstByte, area.bytes, pattern, alpha);
}

// The planes come by value, so completing them leaves the caller's pointers as they were.
u32 Draw(const ImgBannerLayer& layer, ImgPicture planes) {
    if (!ImgCompleteOverlayPlanes(layer.param.tPicture, planes)) return kErrors["ERR_IMG_BANNER_DATA_POINTER"];
    ImgBannerDrawLayer(layer, planes);
    return 0;
}

}  // namespace

u32 ImgBannerSetup(ImgBannerLayer& layer, const ImgBannerParam& param) {
    const VidBannerPart& banner = param.tBanner;
    const VidOverlayPicture& picture = param.tPicture;
    // Nothing is written before the checks pass, so a refused parameter set leaves the layer as it
    // was. ImgBannerSetParam relies on this to keep the old banner.
    if (const u32 error = Check(banner, picture)) return error;
    // A local static is initialised once even with several threads, so the processor is asked a
    // single time.
    [[maybe_unused]] static const bool once = (SelectKernels(VidCpuDetect()), true);
    layer.param = param;
    Place(banner.l32Top, banner.l32Height, banner.l32RefHeight, picture.l32Height, layer.top, layer.height);
    Place(banner.l32Left, banner.l32Width, banner.l32RefWidth, picture.l32Width, layer.left, layer.width);
    ConvertColour(layer);
    return 0;
}

void ImgBannerDrawLayer(const ImgBannerLayer& layer, const ImgPicture& planes) {
    const VidOverlayPicture& format = layer.param.tPicture;
    const u8 alpha = layer.param.tBanner.u8Alpha, y = layer.y, u = layer.u, v = layer.v;
    // Alpha 0 would leave every sample as it is, so no plane is touched.
    if (alpha == 0) return;
    const ImgLines luma = ImgLines::Luma(format, planes);
    const Area area = {layer.top, layer.height, layer.left, layer.width};
    // For left 100 and width 50 a chroma plane is painted from byte 50 for 25 bytes, paired chroma
    // from 100 for 50, and packed samples from 200 for 100.
    const Area chromaArea = {area.top / 2, area.lines / 2, area.firstByte / 2, area.bytes / 2};
    const Area pairArea = {area.top / 2, area.lines / 2, area.firstByte, area.bytes};
    const Area packedArea = {area.top, area.lines, 2 * area.firstByte, 2 * area.bytes};
    switch (format.l32YuvType) {
        // An even left edge makes the byte offset a multiple of four, so the pattern begins on a
        // whole group of two pixels and u and v stay in their places.
        case VID_YUV_422:
            return Paint(luma, packedArea, alpha, {u, y, v, y});
        case VID_YUV_YUYV:
            return Paint(luma, packedArea, alpha, {y, u, y, v});
        case VID_YUV_NV12:
            Paint(luma, area, alpha, {y, y, y, y});
            return Paint(ImgLines::Chroma(format, planes, planes.pu8U), pairArea, alpha, {u, v, u, v});
        // The other layouts are painted as three planes, with chroma halved in both directions.
        default:
            Paint(luma, area, alpha, {y, y, y, y});
            Paint(ImgLines::Chroma(format, planes, planes.pu8U), chromaArea, alpha, {u, u, u, u});
            Paint(ImgLines::Chroma(format, planes, planes.pu8V), chromaArea, alpha, {v, v, v, v});
    }
}

u32 ImgBannerOpen(ImgBannerHandle** handle, const ImgBannerParam* param, VideoManager* manager) {
    if (!handle || !param || !manager) return kErrors["ERR_IMG_BANNER_OPEN_POINTER"];
    // The layer is built before a handle is taken, so a bad parameter costs no memory and needs no
    // release. The caller's handle is written on success alone.
    ImgBannerLayer layer;
    if (const u32 error = ImgBannerSetup(layer, *param)) return error;
    constexpr ImgOpenErrors kOpenErrors = {kErrors["ERR_IMG_BANNER_MALLOC_MEMORY"],
                                           kErrors["ERR_IMG_BANNER_MALLOC_FAST_SCRATCH"],
                                           kErrors["ERR_IMG_BANNER_GET_DMA_HANDLE"]};
    ImgBannerHandle* taken;
    if (const u32 error = ImgTakeHandle(taken, manager, kOpenErrors)) return error;
    taken->layer = layer;
    *handle = taken;
    return 0;
}

// Takes just the luma pointer from the picture and derives the other planes from the format, as
// for one contiguous buffer. ImgBannerProcessPrivate uses the caller's plane pointers instead.
u32 ImgBannerProcess(ImgBannerHandle* handle, const ImgPicture* picture) {
    if (!handle || !picture) return kErrors["ERR_IMG_BANNER_PROCESS_POINTER"];
    return Draw(handle->layer, ImgContiguousPicture(handle->layer.param.tPicture, picture->pu8Y));
}

u32 ImgBannerProcessPrivate(ImgBannerHandle* handle, const ImgPicture* picture) {
    if (!handle || !picture) return kErrors["ERR_IMG_BANNER_PROCESS_PRIVATE_POINTER"];
    return Draw(handle->layer, *picture);
}

u32 ImgBannerClose(ImgBannerHandle* handle) {
    if (!handle) return kErrors["ERR_IMG_BANNER_CLOSE_HANDLE"];
    // The manager stored in the handle is tested before the release, and its absence has its own
    // error code.
    if (!handle->ptManager) return kErrors["ERR_IMG_BANNER_CLOSE_MEMHANDLE"];
    return ImgReleaseHandle(handle, kErrors["ERR_IMG_BANNER_FREE_MEMORY"]);
}

u32 ImgBannerSetParam(ImgBannerHandle* handle, const ImgBannerParam* param) {
    if (!handle || !param) return kErrors["ERR_IMG_BANNER_SETPARAM_POINTER"];
    return ImgBannerSetup(handle->layer, *param);
}

u32 ImgBannerGetVersion(char* buffer, s32 length, s32* textLength) {
    return WriteVersionText("Banner Version: imagelib_v300.Banner.006", buffer, length, textLength,
                            {kErrors["ERR_IMG_BANNER_VER_POINTER"], kErrors["ERR_IMG_BANNER_VER_POINTER"],
                             kErrors["ERR_IMG_BANNER_BUFFERLEN"]});
}

// Gives back the parameters as they were set: the scaled rectangle and the converted colour are
// kept in separate fields of the layer.
u32 ImgBannerGetStatus(ImgBannerHandle* handle, ImgBannerParam* param) {
    if (!handle || !param) return kErrors["ERR_IMG_BANNER_STATUS_INPUT_POINTER"];
    *param = handle->layer.param;
    return 0;
}

u32 ImgBannerAnalyzeErrorCode(u32 code, s32 length, char* buffer) {
    if (!buffer) return kErrors["ERR_IMG_BANNER_ANALYZE_ERROR_CODE_HANDLE"];
    return kErrors.Analyze(code, length, buffer);
}

u32 ImgBannerDebug(ImgBannerHandle*, const char*) {
    return 0;
}

u32 ImgBannerGetMemSize(const ImgBannerParam*, s32* bytes) {
    *bytes = ImgMemSize<ImgBannerHandle>(92);
    return 0;
}

}  // namespace orv
