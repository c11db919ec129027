#include "imagelib/include/img_temporalfilter.h"

#include "common/errors/error_names.h"
#include "common/params/debug_command.h"
#include "common/version/version_text.h"
#include "imagelib/include/img_temporalfilter_kernels.h"
#include "runtime/include/cpu_features.h"

namespace orv {

// The buffer holds the last output, in the picture's own layout, then the kernel's work area.
struct ImgTemporalFilterHandle : ImgBufferHandle {
    ImgTemporalFilterParam tParam;
    s32 al32Level[3];  // estimated noise of Y, U and V
};

namespace {

constexpr const char* kNames[] = {
    "ERR_IMG_TEMPORALFILTER_OPEN_HANDLE",
    "ERR_IMG_TEMPORALFILTER_OPEN_MALLOC_HANDLE",
    "ERR_IMG_TEMPORALFILTER_OPEN_MALLOC_PREFRAME",
    "ERR_IMG_TEMPORALFILTER_OPEN_MALLOC_ALIGNED_CURFRAME",
    "ERR_IMG_TEMPORALFILTER_OPEN_MALLOC_FAST_SCRATCH",
    "ERR_IMG_TEMPORALFILTER_OPEN_MALLOC_TEMP_BUF",
    "ERR_IMG_TEMPORALFILTER_PARAM_WIDTH",
    "ERR_IMG_TEMPORALFILTER_PARAM_HEIGHT",
    "ERR_IMG_TEMPORALFILTER_PARAM_STRIDE",
    "ERR_IMG_TEMPORALFILTER_PROCESS_HANDLE",
    "ERR_IMG_TEMPORALFILTER_PROCESS_INPUT_POINTER",
    "ERR_IMG_TEMPORALFILTER_PROCESS_OUTPUT_POINTER",
    "ERR_IMG_TEMPORALFILTER_CLOSE_HANDLE",
    "ERR_IMG_TEMPORALFILTER_CLOSE_FREE",
    "ERR_IMG_TEMPORALFILTER_SET_PARAM_HANDLE",
    "ERR_IMG_TEMPORALFILTER_GETVERSION_HANDLE",
    "ERR_IMG_TEMPORALFILTER_GETVERSION_POINTER",
    "ERR_IMG_TEMPORALFILTER_GETVERSION_LENGTH",
    "ERR_IMG_TEMPORALFILTER_GETSTATUS_HANDLE",
    "ERR_IMG_TEMPORALFILTER_ANALYZE_ERROR_CODE_HANDLE",
    "ERR_IMG_TEMPORALFILTER_GETMEMSIZE_PARAM_POINTER",
    "ERR_IMG_TEMPORALFILTER_DEBUG_HANDLE",
    "ERR_IMG_TEMPORALFILTER_DEBUG_MODULE",
};
constexpr ErrorNames kErrors(0xC6400001, kNames);
static_assert(kErrors["ERR_IMG_TEMPORALFILTER_DEBUG_MODULE"] == 0xC6400017);
constexpr ImgOpenErrors kOpenErrors = {kErrors["ERR_IMG_TEMPORALFILTER_OPEN_MALLOC_HANDLE"],
                                       kErrors["ERR_IMG_TEMPORALFILTER_OPEN_MALLOC_FAST_SCRATCH"],
                                       kErrors["ERR_IMG_TEMPORALFILTER_OPEN_MALLOC_FAST_SCRATCH"]};

ImgTemporalFilterKernel* g_kernel = ImgTemporalFilterFrame_c;

void SelectKernels(u32 cpu) {
    if (cpu & VID_CPU_SSE2) g_kernel = ImgTemporalFilterFrame_sse2;
}

u32 CheckSize(const ImgTemporalFilterParam& param) {
    if (param.l32Width <= 0) return kErrors["ERR_IMG_TEMPORALFILTER_PARAM_WIDTH"];
    if (param.l32Height <= 0) return kErrors["ERR_IMG_TEMPORALFILTER_PARAM_HEIGHT"];
    return 0;
}

u32 CheckParam(const ImgTemporalFilterParam& param) {
    if (const u32 error = CheckSize(param)) return error;
    if (param.l32Width > param.l32YStride || param.l32Width / 2 > param.l32ChromaStride)
        return kErrors["ERR_IMG_TEMPORALFILTER_PARAM_STRIDE"];
    return 0;
}

// The last output, then 37 bytes a column for the kernel's work area; the handle takes most of the rest.
s64 MemSize(const ImgTemporalFilterParam& param) {
    constexpr s64 kRest = 376;
    static_assert(kImgBufferHandleBytes<ImgTemporalFilterHandle> + ImgNoiseWorkBytes(8) + 16 <= kRest + 37 * 8);
    const s64 width = AlignUp<s64>(param.l32Width, 8), height = AlignUp<s64>(param.l32Height, 8);
    return width * height / 2 * 3 + 37 * width + kRest;
}

s64 PictureBytes(const ImgTemporalFilterParam& param) {
    return s64{param.l32Width} * param.l32Height + 2 * s64{param.l32Width / 2} * (param.l32Height / 2);
}

void FilterPicture(ImgTemporalFilterHandle& handle, u8* picture) {
    const ImgTemporalFilterParam& param = handle.tParam;
    u8* work = handle.pu8Buffer + AlignUp<s64>(PictureBytes(param), 16);
    ImgNoisePlane planes[3];
    ptrdiff_t offset = 0;
    for (s32 i = 0; i < 3; ++i) {
        const s32 part = i == 0 ? 1 : 2;
        planes[i] = {picture + offset,       handle.pu8Buffer + offset,         param.l32Width / part,
                     param.l32Height / part, AlignUp(param.l32Width, 8) / part, AlignUp(param.l32Height, 8) / part};
        offset += ptrdiff_t{planes[i].width} * planes[i].height;
    }
    g_kernel(planes, handle.al32Level, work);
}

}  // namespace

u32 ImgTemporalFilterOpen(ImgTemporalFilterHandle** handle, const ImgTemporalFilterParam* param,
                          VideoManager* manager) {
    if (!handle || !param || !manager) return kErrors["ERR_IMG_TEMPORALFILTER_OPEN_HANDLE"];
    if (const u32 error = CheckParam(*param)) return error;
    [[maybe_unused]] static const bool once = (SelectKernels(VidCpuDetect()), true);
    ImgTemporalFilterHandle* opened = nullptr;
    if (const u32 error = ImgTakeBufferHandle(opened, manager, MemSize(*param), kOpenErrors,
                                              kErrors["ERR_IMG_TEMPORALFILTER_OPEN_MALLOC_PREFRAME"]))
        return error;
    opened->tParam = *param;
    std::memset(opened->pu8Buffer, 0, static_cast<size_t>(PictureBytes(*param)));
    *handle = opened;
    return 0;
}

u32 ImgTemporalFilterProcess(ImgTemporalFilterHandle* handle, const ImgPicture* picture) {
    if (!handle || !picture) return kErrors["ERR_IMG_TEMPORALFILTER_PROCESS_HANDLE"];
    if (!picture->pu8Y) return kErrors["ERR_IMG_TEMPORALFILTER_PROCESS_INPUT_POINTER"];
    for (s32& level : handle->al32Level)
        level = static_cast<s32>(Clip3<s64>(0, kImgNoiseLevels - 1, s64{level} + handle->tParam.l32AddNoise));
    FilterPicture(*handle, picture->pu8Y);
    return 0;
}

u32 ImgTemporalFilterClose(ImgTemporalFilterHandle* handle) {
    if (!handle) return kErrors["ERR_IMG_TEMPORALFILTER_CLOSE_HANDLE"];
    return ImgReleaseBufferHandle(handle, kErrors["ERR_IMG_TEMPORALFILTER_CLOSE_FREE"]);
}

// Another size starts anew, within the buffer that Open took.
u32 ImgTemporalFilterSetParam(ImgTemporalFilterHandle* handle, const ImgTemporalFilterParam* param) {
    if (!handle || !param) return kErrors["ERR_IMG_TEMPORALFILTER_SET_PARAM_HANDLE"];
    if (const u32 error = CheckParam(*param)) return error;
    if (MemSize(*param) > handle->s64MemSize) return kErrors["ERR_IMG_TEMPORALFILTER_OPEN_MALLOC_PREFRAME"];
    if (param->l32Width != handle->tParam.l32Width || param->l32Height != handle->tParam.l32Height)
        std::memset(handle->pu8Buffer, 0, static_cast<size_t>(PictureBytes(*param)));
    handle->tParam = *param;
    return 0;
}

u32 ImgTemporalFilterGetVersion(char* buffer, s32 length, s32* textLength) {
    return WriteVersionText(
        "Version: imagelib_v300.temporalfilter.009", buffer, length, textLength,
        {kErrors["ERR_IMG_TEMPORALFILTER_GETVERSION_HANDLE"], kErrors["ERR_IMG_TEMPORALFILTER_GETVERSION_POINTER"],
         kErrors["ERR_IMG_TEMPORALFILTER_GETVERSION_LENGTH"]});
}

u32 ImgTemporalFilterGetStatus(ImgTemporalFilterHandle* handle, ImgTemporalFilterParam* param) {
    if (!handle || !param) return kErrors["ERR_IMG_TEMPORALFILTER_GETSTATUS_HANDLE"];
    *param = handle->tParam;
    return 0;
}

u32 ImgTemporalFilterAnalyzeErrorCode(u32 code, s32 length, char* buffer) {
    if (!buffer) return kErrors["ERR_IMG_TEMPORALFILTER_ANALYZE_ERROR_CODE_HANDLE"];
    return kErrors.Analyze(code, length, buffer);
}

// "h=vid/enc/temfilter addnoise=3" makes the filter stronger.
u32 ImgTemporalFilterDebug(ImgTemporalFilterHandle* handle, const char* command) {
    if (!handle || !command) return kErrors["ERR_IMG_TEMPORALFILTER_DEBUG_HANDLE"];
    if (!std::strstr(command, "h=vid/enc/temfilter")) return kErrors["ERR_IMG_TEMPORALFILTER_DEBUG_MODULE"];
    s32 strength = 0;
    if (FindDebugSetting(command, "addnoise=", strength)) handle->tParam.l32AddNoise = strength;
    return 0;
}

u32 ImgTemporalFilterGetMemSize(const ImgTemporalFilterParam* param, s32* bytes) {
    if (!param || !bytes) return kErrors["ERR_IMG_TEMPORALFILTER_GETMEMSIZE_PARAM_POINTER"];
    if (const u32 error = CheckSize(*param)) return error;
    *bytes = ImgMemSize<ImgTemporalFilterHandle>(MemSize(*param));
    return 0;
}

}  // namespace orv
