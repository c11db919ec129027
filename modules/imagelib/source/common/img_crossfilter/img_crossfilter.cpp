/*
 * Filters the three planes of a picture into a second picture of the same size, through a handle
 * that keeps the checked sizes and strides. Open checks the param, has the kernel chosen for the
 * CPU and hands out the handle; process reads the stored param on each call, and set param
 * replaces it in between. The kernel is shared by the handles, while the sizes belong to each
 * handle.
 */
#include "imagelib/include/img_crossfilter.h"

#include "common/errors/error_names.h"
#include "common/version/version_text.h"
#include "imagelib/include/img_crossfilter_kernels.h"
#include "runtime/include/cpu_features.h"

namespace orv {

struct ImgCrossFilterHandle : ImgHandle {
    ImgCrossFilterParam tParam;
};

namespace {

constexpr const char* kNames[] = {
    "ERR_IMG_CROSS_FILTER_OPEN_HANDLE",
    "ERR_IMG_CROSS_FILTER_PARAM_WIDTH_HEIGHT",
    "ERR_IMG_CROSS_FILTER_PARAM_SRC",
    "ERR_IMG_CROSS_FILTER_PARAM_DST",
    "ERR_IMG_CROSS_FILTER_OPEN_MALLOC",
    "ERR_IMG_CROSS_FILTER_PROCESS_HANDLE",
    "ERR_IMG_CROSS_FILTER_PROCESS_INPUT_POINTER",
    "ERR_IMG_CROSS_FILTER_PROCESS_OUTPUT_POINTER",
    "ERR_IMG_CROSS_FILTER_CLOSE_HANDLE",
    "ERR_IMG_CROSS_FILTER_CLOSE_FREE",
    "ERR_IMG_CROSS_FILTER_SETPARAM_HANDLE",
    "ERR_IMG_CROSS_FILTER_GETVERSION_HANDLE",
    "ERR_IMG_CROSS_FILTER_GETVERSION_POINTER",
    "ERR_IMG_CROSS_FILTER_GETVERSION_LENGTH",
    "ERR_IMG_CROSS_FILTER_GETSTATUS_HANDLE",
    "ERR_IMG_CROSS_FILTER_ANALYZE_ERROR_CODE_HANDLE",
    "ERR_IMG_CROSS_FILTER_MALLOC_FAST_SCRATCH",
    "ERR_IMG_CROSS_FILTER_GET_DMA_HANDLE",
};
// Codes follow the order of the names, so a name inserted or moved shifts the codes behind it. The
// eighteenth name gets 0xC3800001 + 17 = 0xC3800012, which the assert below pins at compile time.
constexpr ErrorNames kErrors(0xC3800001, kNames);
static_assert(kErrors["ERR_IMG_CROSS_FILTER_GET_DMA_HANDLE"] == 0xC3800012);
constexpr ImgOpenErrors kOpenErrors = {kErrors["ERR_IMG_CROSS_FILTER_OPEN_MALLOC"],
                                       kErrors["ERR_IMG_CROSS_FILTER_MALLOC_FAST_SCRATCH"],
                                       kErrors["ERR_IMG_CROSS_FILTER_GET_DMA_HANDLE"]};

// Starts as the C kernel, so the pointer is valid from the beginning and stays as it is on a CPU
// without SSE2.
ImgCrossFilterKernel* g_kernel = ImgCrossFilterPlane_c;

void SelectKernels(u32 cpu) {
    if (cpu & VID_CPU_SSE2) g_kernel = ImgCrossFilterPlane_sse2;
}

// Source and destination sizes must be equal first, so the later test for a positive source size
// holds for the destination too. Returns 0 when the param can be used.
u32 CheckParam(const ImgCrossFilterParam& p) {
    if (p.l32SrcHeight != p.l32DstHeight || p.l32SrcWidth != p.l32DstWidth)
        return kErrors["ERR_IMG_CROSS_FILTER_PARAM_WIDTH_HEIGHT"];
    if (p.l32SrcWidth <= 0 || p.l32SrcHeight <= 0 || p.l32SrcYStride <= 0 || p.l32SrcChromaStride <= 0)
        return kErrors["ERR_IMG_CROSS_FILTER_PARAM_SRC"];
    if (p.l32DstYStride <= 0 || p.l32DstChromaStride <= 0) return kErrors["ERR_IMG_CROSS_FILTER_PARAM_DST"];
    return 0;
}

}  // namespace

u32 ImgCrossFilterOpen(ImgCrossFilterHandle** handle, const ImgCrossFilterParam* param, VideoManager* manager) {
    if (!handle || !param || !manager) return kErrors["ERR_IMG_CROSS_FILTER_OPEN_HANDLE"];
    if (const u32 error = CheckParam(*param)) return error;
    // A static local is initialised once, even when several threads open at the same time, so
    // later opens skip the CPU detection and leave the shared kernel pointer alone.
    [[maybe_unused]] static const bool once = (SelectKernels(VidCpuDetect()), true);
    // The caller's pointer is set only at the end, so a failed open leaves it as it was.
    ImgCrossFilterHandle* opened = nullptr;
    if (const u32 error = ImgTakeHandle(opened, manager, kOpenErrors)) return error;
    opened->tParam = *param;
    *handle = opened;
    return 0;
}

u32 ImgCrossFilterProcess(ImgCrossFilterHandle* handle, const ImgCrossFilterPlanes* planes) {
    if (!handle || !planes) return kErrors["ERR_IMG_CROSS_FILTER_PROCESS_HANDLE"];
    if (!planes->pu8SrcY || !planes->pu8SrcU || !planes->pu8SrcV)
        return kErrors["ERR_IMG_CROSS_FILTER_PROCESS_INPUT_POINTER"];
    if (!planes->pu8DstY || !planes->pu8DstU || !planes->pu8DstV)
        return kErrors["ERR_IMG_CROSS_FILTER_PROCESS_OUTPUT_POINTER"];
    const ImgCrossFilterParam& p = handle->tParam;
    // Chroma has half the luma size in both directions: 720x576 luma gives 360x288 for U and for
    // V. Odd sizes round down, so a width of 5 gives 2.
    const auto filterChroma = [&p](const u8* source, u8* out) {
        g_kernel(source, p.l32SrcChromaStride, out, p.l32DstChromaStride, p.l32SrcWidth / 2, p.l32SrcHeight / 2);
    };
    g_kernel(planes->pu8SrcY, p.l32SrcYStride, planes->pu8DstY, p.l32DstYStride, p.l32SrcWidth, p.l32SrcHeight);
    filterChroma(planes->pu8SrcU, planes->pu8DstU);
    filterChroma(planes->pu8SrcV, planes->pu8DstV);
    return 0;
}

u32 ImgCrossFilterClose(ImgCrossFilterHandle* handle) {
    if (!handle) return kErrors["ERR_IMG_CROSS_FILTER_CLOSE_HANDLE"];
    return ImgReleaseHandle(handle, kErrors["ERR_IMG_CROSS_FILTER_CLOSE_FREE"]);
}

u32 ImgCrossFilterSetParam(ImgCrossFilterHandle* handle, const ImgCrossFilterParam* param) {
    if (!handle || !param) return kErrors["ERR_IMG_CROSS_FILTER_SETPARAM_HANDLE"];
    // The check runs before the copy, so a refused param leaves the old one in force.
    if (const u32 error = CheckParam(*param)) return error;
    handle->tParam = *param;
    return 0;
}

u32 ImgCrossFilterGetVersion(char* buffer, s32 length, s32* textLength) {
    return WriteVersionText(
        "CrossFilter Version: imagelib_v300.crossfilter.001", buffer, length, textLength,
        {kErrors["ERR_IMG_CROSS_FILTER_GETVERSION_HANDLE"], kErrors["ERR_IMG_CROSS_FILTER_GETVERSION_POINTER"],
         kErrors["ERR_IMG_CROSS_FILTER_GETVERSION_LENGTH"]});
}

u32 ImgCrossFilterGetStatus(ImgCrossFilterHandle* handle, ImgCrossFilterParam* param) {
    if (!handle || !param) return kErrors["ERR_IMG_CROSS_FILTER_GETSTATUS_HANDLE"];
    *param = handle->tParam;
    return 0;
}

u32 ImgCrossFilterAnalyzeErrorCode(u32 code, s32 length, char* buffer) {
    if (!buffer) return kErrors["ERR_IMG_CROSS_FILTER_ANALYZE_ERROR_CODE_HANDLE"];
    return kErrors.Analyze(code, length, buffer);
}

// Does nothing and reports success, even for a null handle.
u32 ImgCrossFilterDebug(ImgCrossFilterHandle*, const char*) {
    return 0;
}

// The param is not read: the handle holds no picture-sized buffer, so the result is the same for
// each size.
u32 ImgCrossFilterGetMemSize(const ImgCrossFilterParam*, s32* bytes) {
    *bytes = ImgMemSize<ImgCrossFilterHandle>(56);
    return 0;
}

}  // namespace orv
