/*
 * Tells for each luma picture whether enough has moved since the one before. Open checks the
 * parameters, takes one buffer for handle and history, and has StoreParam turn sensitivity and
 * fine tune into two thresholds. Process wraps the picture in a View, either as it is or halved,
 * and SeesMotion compares that with the reference kept in the buffer. The first picture after Open
 * or after a real change of parameters only fills the reference and reports no motion. All state
 * lives in the handle.
 */
#include "imagelib/include/img_motionsurveil.h"

#include <cstring>

#include "common/errors/error_names.h"
#include "common/params/debug_command.h"
#include "common/version/version_text.h"
#include "imagelib/include/img_motionsurveil_kernels.h"
#include "imagelib/include/img_scale_plane.h"

namespace orv {

// The buffer holds the last picture, how its pixels changed, and their marks with three more lines.
struct ImgMotionSurveilHandle : ImgBufferHandle {
    // The size that the buffer was taken for. SetParam refuses anything wider or higher, because
    // the buffer does not grow afterwards.
    s32 l32OpenWidth, l32OpenHeight;
    ImgMotionParam tParam;
    // Looked up by StoreParam and replaced by Debug; the next StoreParam overwrites what Debug
    // set.
    s16 s16PixelThreshold, s16AreaThreshold;
    bool bPrimed;  // there is a last picture
};

namespace {

// The place in this list makes the code: the first name is 0xC1E00001 and each next one is one
// higher. A name put in the middle would shift all codes after it. Lookups need the exact spelling
// used here.
constexpr const char* kNames[] = {
    "ERR_IMG_MOTINOSURVEIL_SELF_INIT_POINTER",
    "ERR_IMG_MOTINOSURVEIL_SELF_HANDLE_MEM_MALLOC",
    "ERR_IMG_MOTINOSURVEIL_SELF_STORE_PIC_MEM_MALLOC",
    "ERR_IMG_MOTIONSURVEIL_SELF_WIDTH_ILLEGAL",
    "ERR_IMG_MOTIONSURVEIL_SELF_HEIGHT_ILLEGAL",
    "ERR_IMG_MOTIONSURVEIL_SELF_YUVTYPE_ILLEGAL",
    "ERR_IMG_MOTIONSURVEIL_SELF_SURVEIL_NUM",
    "ERR_IMG_MOTIONSURVEIL_SELF_SURVEIL_AREA",
    "ERR_IMG_MOTIONSURVEIL_SELF_SURVEIL_SENSITIVE",
    "ERR_IMG_MOTIONSURVEIL_SELF_SURVEIL_FINE_TUNE",
    "ERR_IMG_MOTIONSURVEIL_SELF_INPUT_POINTER",
    "ERR_IMG_MOTIONSURVEIL_SELF_INPUT_DATA_POINTER",
    "ERR_IMG_MOTIONSURVEIL_SELF_OUTPUT_DATA_POINTER",
    "ERR_IMG_MOTIONSURVEIL_SELF_CLOSE_POINTER",
    "ERR_IMG_MOTIONSURVEIL_SELF_CLOSE_MEM_POINTER",
    "ERR_IMG_MOTINOSURVEIL_SELF_SETPARAM_POINTER",
    "ERR_IMG_MOTIONSURVEIL_SELF_GET_VERSION_POINTER",
    "ERR_IMG_MOTIONSURVEIL_SELF_GET_VERSION_VERLEN_POINTER",
    "ERR_IMG_MOTIONSURVEIL_SELF_VERSION_BUFLEN_TOO_SHORT",
    "ERR_IMG_MOTINOSURVEIL_SELF_STATUS_POINTER",
    "ERR_IMG_MOTINOSURVEIL_SELF_MALLOC_FAST_SCRATCH",
    "ERR_IMG_MOTINOSURVEIL_SELF_GET_DMA_HANDLE",
    "ERR_IMG_MOTINOSURVEIL_SELF_ANALYZE_ERROR_CODE_HANDLE",
    "ERR_IMG_MOTIONSURVEIL_SELF_INTERLACE_ILLEGAL",
    "ERR_IMG_MOTIONSURVEIL_SELF_GETMEMSIZE_PARAM_POINTER",
    "ERR_IMG_MOTIONSURVEIL_SELF_TEMPLATE_IMG_MEM_MALLOC",
    "ERR_IMG_MOTIONSURVEIL_SELF_FILTER_MEM_MALLOC",
    "ERR_IMG_MOTINOSURVEIL_SELF_HANDLE_DEBUG",
    "ERR_IMG_MOTINOSURVEIL_DEBUG_MODULE",
    "ERR_IMG_MOTIONSURVEIL_SELF_WIDTH_HEIGHT_OVER_INIT",
};
constexpr ErrorNames kErrors(0xC1E00001, kNames);
// The thirtieth name must give 0xC1E00001 + 29 = 0xC1E0001E, so adding or dropping a name before
// it stops the build.
static_assert(kErrors["ERR_IMG_MOTIONSURVEIL_SELF_WIDTH_HEIGHT_OVER_INIT"] == 0xC1E0001E);
constexpr ImgOpenErrors kOpenErrors = {kErrors["ERR_IMG_MOTINOSURVEIL_SELF_HANDLE_MEM_MALLOC"],
                                       kErrors["ERR_IMG_MOTINOSURVEIL_SELF_MALLOC_FAST_SCRATCH"],
                                       kErrors["ERR_IMG_MOTINOSURVEIL_SELF_GET_DMA_HANDLE"]};

constexpr s32 kMaxWidth = 12288, kMaxHeight = 6144;
constexpr s32 kSensitivities = 5, kFineTuneMax = 10;

// By sensitivity, then fine tune.
using Thresholds = u8[kSensitivities][2 * kFineTuneMax + 1];
// The row is sensitivity - 1 and the column is fine tune + 10, so fine tune 0 is the eleventh
// entry. Sensitivity 3 with fine tune 0 gives a pixel threshold of 16 here and an area threshold
// of 24 below. Along a row the values never rise.
constexpr Thresholds ImgMotionPixelThTable = {
    {12, 12, 12, 12, 12, 12, 12, 12, 12, 12, 12, 11, 11, 10, 10, 9, 9, 8, 8, 7, 7},
    {14, 14, 14, 14, 14, 14, 14, 14, 14, 14, 13, 12, 12, 12, 12, 12, 12, 12, 12, 12, 12},
    {18, 18, 18, 18, 18, 17, 17, 17, 17, 17, 16, 15, 15, 15, 15, 15, 15, 15, 15, 15, 15},
    {24, 24, 24, 24, 23, 23, 22, 22, 21, 21, 20, 19, 19, 19, 19, 19, 18, 18, 18, 18, 18},
    {50, 48, 46, 44, 42, 40, 38, 36, 34, 32, 30, 29, 29, 28, 28, 27, 27, 26, 26, 26, 26}};
constexpr Thresholds ImgMotionAreaThTable = {
    {22, 22, 22, 22, 22, 21, 21, 21, 21, 21, 20, 19, 18, 17, 16, 15, 14, 13, 12, 11, 10},
    {24, 24, 24, 24, 24, 24, 24, 24, 24, 24, 24, 23, 23, 23, 23, 23, 23, 23, 23, 23, 23},
    {27, 27, 27, 27, 26, 26, 26, 25, 25, 25, 24, 24, 24, 24, 24, 24, 24, 24, 24, 24, 24},
    {32, 32, 32, 32, 32, 32, 32, 32, 32, 32, 32, 31, 31, 31, 30, 30, 30, 29, 29, 29, 29},
    {99, 95, 90, 85, 75, 67, 59, 51, 43, 35, 32, 32, 32, 32, 32, 32, 32, 32, 32, 32, 32}};

// The s16 values are added as int, so the sums cannot overflow. An area may touch the border, as
// left 700 with width 20 does in 720 columns, and may be empty.
bool FitsPicture(const ImgMotionArea& area, const ImgMotionParam& p) {
    return area.s16Top >= 0 && area.s16Left >= 0 && area.s16Width >= 0 && area.s16Height >= 0 &&
           area.s16Left + area.s16Width <= p.l32Width && area.s16Top + area.s16Height <= p.l32Height;
}

// The first rule broken decides the code. The order also matters for memory: the count is checked
// before the loop reads that many areas, and the size before areas are measured against it.
// StoreParam and MemSize rely on these ranges.
u32 CheckParam(const ImgMotionParam& p) {
    // Widths go in steps of 8: 720 passes, 724 does not.
    if (p.l32Width < 1 || p.l32Width > kMaxWidth || p.l32Width % 8)
        return kErrors["ERR_IMG_MOTIONSURVEIL_SELF_WIDTH_ILLEGAL"];
    if (p.l32Height < 1 || p.l32Height > kMaxHeight) return kErrors["ERR_IMG_MOTIONSURVEIL_SELF_HEIGHT_ILLEGAL"];
    if (p.u32YuvType != VID_YUV_420) return kErrors["ERR_IMG_MOTIONSURVEIL_SELF_YUVTYPE_ILLEGAL"];
    if (p.l32ImageType < VID_IMAGE_FRAME || p.l32ImageType > VID_IMAGE_FRM_I)
        return kErrors["ERR_IMG_MOTIONSURVEIL_SELF_INTERLACE_ILLEGAL"];
    if (p.s16AreaCount < 0 || p.s16AreaCount > IMG_MOTION_AREAS_MAX)
        return kErrors["ERR_IMG_MOTIONSURVEIL_SELF_SURVEIL_NUM"];
    for (s32 i = 0; i < p.s16AreaCount; ++i)
        if (!FitsPicture(p.atArea[i], p)) return kErrors["ERR_IMG_MOTIONSURVEIL_SELF_SURVEIL_AREA"];
    if (p.s16Sensitivity < 1 || p.s16Sensitivity > kSensitivities)
        return kErrors["ERR_IMG_MOTIONSURVEIL_SELF_SURVEIL_SENSITIVE"];
    if (p.l32FineTune < -kFineTuneMax || p.l32FineTune > kFineTuneMax)
        return kErrors["ERR_IMG_MOTIONSURVEIL_SELF_SURVEIL_FINE_TUNE"];
    return 0;
}

// The words that both records set; areas beyond the count are not looked at.
bool SameParam(const ImgMotionParam& a, const ImgMotionParam& b) {
    // The counts are compared before the areas, so the length of the memcmp is that of both
    // records. With the handle's record as the first argument, that count has already passed
    // CheckParam and stays within the array.
    return a.l32Width == b.l32Width && a.l32Height == b.l32Height && a.l32ImageType == b.l32ImageType &&
           a.l32FineTune == b.l32FineTune && a.s16Sensitivity == b.s16Sensitivity && a.s16AreaCount == b.s16AreaCount &&
           !std::memcmp(a.atArea, b.atArea, static_cast<size_t>(a.s16AreaCount) * sizeof(ImgMotionArea));
}

// Needs parameters that passed CheckParam, since sensitivity and fine tune become table indices
// without another test.
void StoreParam(ImgMotionSurveilHandle& handle, const ImgMotionParam& param) {
    const s32 sensitivity = param.s16Sensitivity - 1, fineTune = param.l32FineTune + kFineTuneMax;
    const bool small = param.l32Width <= 352 && param.l32Height <= 288;
    handle.tParam = param;
    handle.s16PixelThreshold = ImgMotionPixelThTable[sensitivity][fineTune];
    // Pictures up to 352 x 288 get a quarter of the area threshold, rounded down: 24 becomes 6,
    // and 27 becomes 6 as well.
    handle.s16AreaThreshold = static_cast<s16>(ImgMotionAreaThTable[sensitivity][fineTune] >> (small ? 2 : 0));
    // The old reference may have another size or layout, so the next picture has to replace it
    // before anything is compared.
    handle.bPrimed = false;
}

// Room for the last picture and its changes, width * height each, and for marks of height + 3
// lines. For 352 x 288 that is 202752 + 102432, and with the rest 305420 bytes. SeesMotion places
// the parts by the same sizes, so both must change together.
s64 MemSize(const ImgMotionParam& param) {
    constexpr s64 kRest = 236;
    // New fields in the handle may use up this share; beyond it the build stops.
    static_assert(kImgBufferHandleBytes<ImgMotionSurveilHandle> <= kRest);
    const s64 width = param.l32Width, height = param.l32Height;
    return width * (height + 3) + 2 * width * height + kRest;
}

// What is compared: the picture as it is, or a smaller one made from it.
struct View {
    ImgMotionPlane plane;
    ImgMotionArea areas[IMG_MOTION_AREAS_MAX];
    // Kept apart from the handle's threshold because the halved picture needs a smaller one.
    s32 areaThreshold;
};

// The current picture stays in the caller's memory and the reference is at the start of the
// buffer. Rows must follow one another without gaps, as the parameters have no stride and
// SeesMotion copies width * height bytes at once.
View WholePicture(const ImgMotionSurveilHandle& handle, const u8* picture) {
    const ImgMotionParam& p = handle.tParam;
    const bool stacked = p.l32ImageType == VID_IMAGE_FIELD;
    View view = {{picture, handle.pu8Buffer, p.l32Width, p.l32Height, stacked}, {}, handle.s16AreaThreshold};
    std::memcpy(view.areas, p.atArea, sizeof view.areas);
    return view;
}

// Pictures of television size are looked at in their first field, at half its width. The small picture and the one
// before it lie where the last whole picture lies otherwise.
View HalvedPicture(const ImgMotionSurveilHandle& handle, const u8* picture) {
    const ImgMotionParam& p = handle.tParam;
    const s32 width = p.l32Width / 2, height = p.l32Height / 2;
    // Stacked fields have the first one in the upper half, so its lines are one width apart.
    // Otherwise every second line is taken: at 720 columns the step is 1440 bytes.
    const ptrdiff_t stride = p.l32ImageType == VID_IMAGE_FIELD ? p.l32Width : 2 * p.l32Width;
    // Only the width shrinks here, as the field already has half the lines: 720 x 288 becomes 360
    // x 288.
    ImgScalePlaneBilinear(handle.pu8Scratch, {picture, stride, p.l32Width, height},
                          {handle.pu8Buffer, width, width, height});
    // The new small picture comes first and its reference right behind it. For 720 x 576 they take
    // 2 * 103680 bytes of the 414720 that a whole reference would need, so they stay clear of the
    // changes that follow. A quarter of the pixels remains, hence a quarter of the area threshold:
    // 24 becomes 6.
    View view = {{handle.pu8Buffer, handle.pu8Buffer + ptrdiff_t{width} * height, width, height, false},
                 {},
                 handle.s16AreaThreshold >> 2};
    // Halves are rounded down, which keeps an area inside the small picture: left 701 and width 19
    // become 350 and 9, within 360 columns. A width or height of 1 becomes 0.
    for (s32 i = 0; i < p.s16AreaCount; ++i) {
        const ImgMotionArea& area = p.atArea[i];
        view.areas[i] = {static_cast<s16>(area.s16Top >> 1), static_cast<s16>(area.s16Left >> 1),
                         static_cast<s16>(area.s16Width >> 1), static_cast<s16>(area.s16Height >> 1)};
    }
    return view;
}

bool SeesMotion(ImgMotionSurveilHandle& handle, const View& view) {
    const ImgMotionParam& p = handle.tParam;
    const size_t pixels = static_cast<size_t>(view.plane.width) * static_cast<size_t>(view.plane.height);
    // Placed by the full size from the parameters, not by the size of the view, so whole and
    // halved pictures find their changes and marks at the same offsets.
    u8* lastChange = handle.pu8Buffer + ptrdiff_t{p.l32Width} * p.l32Height;
    u8* marks = lastChange + ptrdiff_t{p.l32Width} * p.l32Height;
    // Without a last picture there is nothing to compare with: this one becomes the reference, the
    // changes start at zero and the answer is no motion.
    if (!handle.bPrimed) {
        std::memcpy(view.plane.reference, view.plane.current, pixels);
        std::memset(lastChange, 0, pixels);
        handle.bPrimed = true;
        return false;
    }
    return ImgMotionSurveilDetect_c(view.plane,
                                    {handle.s16PixelThreshold, view.areaThreshold, p.s16AreaCount, view.areas},
                                    {reinterpret_cast<s8*>(lastChange), marks, handle.pu8Scratch});
}

}  // namespace

// The caller's pointer is written only on success; after an error it keeps its old value.
u32 ImgMotionSurveilOpen(ImgMotionSurveilHandle** handle, const ImgMotionParam* param, VideoManager* manager) {
    if (!handle || !param || !manager) return kErrors["ERR_IMG_MOTINOSURVEIL_SELF_INIT_POINTER"];
    if (const u32 error = CheckParam(*param)) return error;
    ImgMotionSurveilHandle* opened = nullptr;
    if (const u32 error = ImgTakeBufferHandle(opened, manager, MemSize(*param), kOpenErrors,
                                              kErrors["ERR_IMG_MOTINOSURVEIL_SELF_STORE_PIC_MEM_MALLOC"]))
        return error;
    opened->l32OpenWidth = param->l32Width;
    opened->l32OpenHeight = param->l32Height;
    StoreParam(*opened, *param);
    *handle = opened;
    return 0;
}

u32 ImgMotionSurveilProcess(ImgMotionSurveilHandle* handle, const ImgMotionInput* input) {
    if (!handle || !input) return kErrors["ERR_IMG_MOTIONSURVEIL_SELF_INPUT_POINTER"];
    if (!input->pu8Y) return kErrors["ERR_IMG_MOTIONSURVEIL_SELF_INPUT_DATA_POINTER"];
    if (!input->pu8Result) return kErrors["ERR_IMG_MOTIONSURVEIL_SELF_OUTPUT_DATA_POINTER"];
    const ImgMotionParam& p = handle->tParam;
    // Only these exact sizes are halved; 720 x 480, for example, is compared whole. HalvedPicture
    // fills the buffer before SeesMotion reads it.
    const bool television = (p.l32Width == 720 || p.l32Width == 704) && p.l32Height == 576;
    *input->pu8Result =
        SeesMotion(*handle, television ? HalvedPicture(*handle, input->pu8Y) : WholePicture(*handle, input->pu8Y));
    return 0;
}

u32 ImgMotionSurveilClose(ImgMotionSurveilHandle* handle) {
    if (!handle) return kErrors["ERR_IMG_MOTIONSURVEIL_SELF_CLOSE_POINTER"];
    return ImgReleaseBufferHandle(handle, kErrors["ERR_IMG_MOTIONSURVEIL_SELF_CLOSE_MEM_POINTER"]);
}

// Parameters that change nothing keep the last picture; any other change starts anew with the next one.
u32 ImgMotionSurveilSetParam(ImgMotionSurveilHandle* handle, const ImgMotionParam* param) {
    if (!handle || !param) return kErrors["ERR_IMG_MOTINOSURVEIL_SELF_SETPARAM_POINTER"];
    // Leaving here also keeps thresholds set by Debug, because StoreParam is not reached.
    if (SameParam(handle->tParam, *param)) return 0;
    if (const u32 error = CheckParam(*param)) return error;
    // Each side is checked by itself: a handle opened for 704 x 576 refuses 720 x 288, although
    // that has fewer pixels.
    if (param->l32Width > handle->l32OpenWidth || param->l32Height > handle->l32OpenHeight)
        return kErrors["ERR_IMG_MOTIONSURVEIL_SELF_WIDTH_HEIGHT_OVER_INIT"];
    StoreParam(*handle, *param);
    return 0;
}

u32 ImgMotionSurveilGetVersion(char* buffer, s32 length, s32* textLength) {
    return WriteVersionText("ImageMotionSurveil Version: imagelib_v300.motionsurveil.007", buffer, length, textLength,
                            {kErrors["ERR_IMG_MOTIONSURVEIL_SELF_GET_VERSION_POINTER"],
                             kErrors["ERR_IMG_MOTIONSURVEIL_SELF_GET_VERSION_VERLEN_POINTER"],
                             kErrors["ERR_IMG_MOTIONSURVEIL_SELF_VERSION_BUFLEN_TOO_SHORT"]});
}

u32 ImgMotionSurveilGetStatus(ImgMotionSurveilHandle* handle, ImgMotionParam* param) {
    if (!handle || !param) return kErrors["ERR_IMG_MOTINOSURVEIL_SELF_STATUS_POINTER"];
    ImgMotionParam status = handle->tParam;
    // Entries beyond the count keep what the caller had in them: with two areas, only the first
    // two are overwritten.
    for (s32 i = status.s16AreaCount; i < IMG_MOTION_AREAS_MAX; ++i)
        status.atArea[i] = param->atArea[i];
    *param = status;
    return 0;
}

u32 ImgMotionSurveilAnalyzeErrorCode(u32 code, s32 length, char* buffer) {
    if (!buffer) return kErrors["ERR_IMG_MOTINOSURVEIL_SELF_ANALYZE_ERROR_CODE_HANDLE"];
    return kErrors.Analyze(code, length, buffer);
}

// "h=vid/enc/motionsurveil pixelth=5 areath=40" sets thresholds until the parameters change. A key without a number
// takes that of the key before it, or 0.
u32 ImgMotionSurveilDebug(ImgMotionSurveilHandle* handle, const char* command) {
    if (!handle || !command) return kErrors["ERR_IMG_MOTINOSURVEIL_SELF_HANDLE_DEBUG"];
    if (!std::strstr(command, "h=vid/enc/motionsurveil")) return kErrors["ERR_IMG_MOTINOSURVEIL_DEBUG_MODULE"];
    s32 threshold = 0;
    // The number is stored as given, without the quartering that StoreParam does for small
    // pictures. An area threshold of 40 stays 40 at 352 x 288, while HalvedPicture still makes 10
    // of it.
    if (FindDebugSetting(command, "pixelth=", threshold)) handle->s16PixelThreshold = static_cast<s16>(threshold);
    if (FindDebugSetting(command, "areath=", threshold)) handle->s16AreaThreshold = static_cast<s16>(threshold);
    return 0;
}

u32 ImgMotionSurveilGetMemSize(const ImgMotionParam* param, s32* bytes) {
    if (!param || !bytes) return kErrors["ERR_IMG_MOTIONSURVEIL_SELF_GETMEMSIZE_PARAM_POINTER"];
    // The formula is used only for sizes within the limits, and the caller's number stays
    // untouched on an error.
    if (const u32 error = CheckParam(*param)) return error;
    *bytes = ImgMemSize<ImgMotionSurveilHandle>(MemSize(*param));
    return 0;
}

}  // namespace orv
