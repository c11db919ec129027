/*
 * Deblocks a picture from one set of planes into another, with sizes in steps of eight pixels and
 * strides checked up front. Open and set param are the two ways a param gets into the handle, and
 * both run the same check, so process tests only its pointers. Process hands the planes and the
 * stored param to one kernel, which is shared by the handles and chosen during the first open that
 * passes its checks.
 */
#include "imagelib/include/img_deblock.h"

#include "common/errors/error_names.h"
#include "common/version/version_text.h"
#include "imagelib/include/img_deblock_kernels.h"
#include "runtime/include/cpu_features.h"

namespace orv {

struct ImgDeblockHandle : ImgHandle {
    ImgDeblockParam tParam;
};

namespace {

constexpr const char* kNames[] = {
    "ERR_IMG_DEBLOCK_OPEN_HANDLE",           "ERR_IMG_DEBLOCK_OPEN_MALLOC",
    "ERR_IMG_DEBLOCK_PARAM_WIDTH",           "ERR_IMG_DEBLOCK_PARAM_HEIGHT",
    "ERR_IMG_DEBLOCK_PARAM_WIDTH_HEIGHT",    "ERR_IMG_DEBLOCK_PARAM_SRC_STRIDE",
    "ERR_IMG_DEBLOCK_PARAM_DST_STRIDE",      "ERR_IMG_DEBLOCK_PROCESS_HANDLE",
    "ERR_IMG_DEBLOCK_PROCESS_INPUT_POINTER", "ERR_IMG_DEBLOCK_PROCESS_OUTPUT_POINTER",
    "ERR_IMG_DEBLOCK_CLOSE_HANDLE",          "ERR_IMG_DEBLOCK_CLOSE_FREE",
    "ERR_IMG_DEBLOCK_SET_PARAM_HANDLE",      "ERR_IMG_DEBLOCK_GETVERSION_HANDLE",
    "ERR_IMG_DEBLOCK_GETVERSION_POINTER",    "ERR_IMG_DEBLOCK_GETVERSION_LENGTH",
    "ERR_IMG_DEBLOCK_GETSTATUS_HANDLE",      "ERR_IMG_DEBLOCK_ANALYZE_ERROR_CODE_HANDLE",
    "ERR_IMG_DEBLOCK_MALLOC_FAST_SCRATCH",   "ERR_IMG_DEBLOCK_GET_DMA_HANDLE",
};
// The codes count up from 0xC2400001 in the order of the names, so new names belong at the end if
// existing codes are to stay. The twentieth name lands on 0xC2400014, as the assert below demands.
constexpr ErrorNames kErrors(0xC2400001, kNames);
static_assert(kErrors["ERR_IMG_DEBLOCK_GET_DMA_HANDLE"] == 0xC2400014);
constexpr ImgOpenErrors kOpenErrors = {kErrors["ERR_IMG_DEBLOCK_OPEN_MALLOC"],
                                       kErrors["ERR_IMG_DEBLOCK_MALLOC_FAST_SCRATCH"],
                                       kErrors["ERR_IMG_DEBLOCK_GET_DMA_HANDLE"]};

ImgDeblockKernel* g_kernel = ImgDeblockPicture_c;

// Without the SSE2 bit the C kernel set at start-up stays in place.
void SelectKernels(u32 cpu) {
    if (cpu & VID_CPU_SSE2) g_kernel = ImgDeblockPicture_sse2;
}

// The order of the tests decides which code a param with several errors gets: width, height, equal
// sizes, source strides, then destination strides.
u32 CheckParam(const ImgDeblockParam& p) {
    // Zero passes, as only negative sizes and those off the grid of eight are refused: 720 is
    // accepted, 724 leaves a remainder of 4.
    if (p.l32SrcWidth < 0 || p.l32SrcWidth % 8) return kErrors["ERR_IMG_DEBLOCK_PARAM_WIDTH"];
    if (p.l32SrcHeight < 0 || p.l32SrcHeight % 8) return kErrors["ERR_IMG_DEBLOCK_PARAM_HEIGHT"];
    if (p.l32SrcHeight != p.l32DstHeight || p.l32SrcWidth != p.l32DstWidth)
        return kErrors["ERR_IMG_DEBLOCK_PARAM_WIDTH_HEIGHT"];
    // A stride must cover its row, so a width of 720 needs at least 720 for luma and 360 for
    // chroma. As the width is not negative here, this turns away negative strides too.
    if (p.l32SrcWidth > p.l32SrcYStride || p.l32SrcWidth / 2 > p.l32SrcChromaStride)
        return kErrors["ERR_IMG_DEBLOCK_PARAM_SRC_STRIDE"];
    if (p.l32DstWidth > p.l32DstYStride || p.l32DstWidth / 2 > p.l32DstChromaStride)
        return kErrors["ERR_IMG_DEBLOCK_PARAM_DST_STRIDE"];
    return 0;
}

}  // namespace

u32 ImgDeblockOpen(ImgDeblockHandle** handle, const ImgDeblockParam* param, VideoManager* manager) {
    if (!handle || !param || !manager) return kErrors["ERR_IMG_DEBLOCK_OPEN_HANDLE"];
    if (const u32 error = CheckParam(*param)) return error;
    // Runs on the first open to get this far; C++ makes other threads wait here until the choice
    // is made.
    [[maybe_unused]] static const bool once = (SelectKernels(VidCpuDetect()), true);
    ImgDeblockHandle* opened = nullptr;
    // On failure the error goes straight back and the caller's handle pointer is not written.
    if (const u32 error = ImgTakeHandle(opened, manager, kOpenErrors)) return error;
    opened->tParam = *param;
    *handle = opened;
    return 0;
}

u32 ImgDeblockProcess(ImgDeblockHandle* handle, const ImgDeblockPlanes* planes) {
    if (!handle || !planes) return kErrors["ERR_IMG_DEBLOCK_PROCESS_HANDLE"];
    if (!planes->pu8SrcY || !planes->pu8SrcU || !planes->pu8SrcV)
        return kErrors["ERR_IMG_DEBLOCK_PROCESS_INPUT_POINTER"];
    if (!planes->pu8DstY || !planes->pu8DstU || !planes->pu8DstV)
        return kErrors["ERR_IMG_DEBLOCK_PROCESS_OUTPUT_POINTER"];
    // The kernel takes the whole picture in one call, so it handles the chroma planes itself from
    // the strides in the param.
    g_kernel(*planes, handle->tParam);
    return 0;
}

u32 ImgDeblockClose(ImgDeblockHandle* handle) {
    if (!handle) return kErrors["ERR_IMG_DEBLOCK_CLOSE_HANDLE"];
    return ImgReleaseHandle(handle, kErrors["ERR_IMG_DEBLOCK_CLOSE_FREE"]);
}

u32 ImgDeblockSetParam(ImgDeblockHandle* handle, const ImgDeblockParam* param) {
    if (!handle || !param) return kErrors["ERR_IMG_DEBLOCK_SET_PARAM_HANDLE"];
    // Checked before it is stored, so after an error the handle still works with its former param.
    if (const u32 error = CheckParam(*param)) return error;
    handle->tParam = *param;
    return 0;
}

u32 ImgDeblockGetVersion(char* buffer, s32 length, s32* textLength) {
    return WriteVersionText(
        "Deblock Version: imagelib_v300.deblock.003", buffer, length, textLength,
        {kErrors["ERR_IMG_DEBLOCK_GETVERSION_HANDLE"], kErrors["ERR_IMG_DEBLOCK_GETVERSION_POINTER"],
         kErrors["ERR_IMG_DEBLOCK_GETVERSION_LENGTH"]});
}

u32 ImgDeblockGetStatus(ImgDeblockHandle* handle, ImgDeblockParam* param) {
    if (!handle || !param) return kErrors["ERR_IMG_DEBLOCK_GETSTATUS_HANDLE"];
    *param = handle->tParam;
    return 0;
}

u32 ImgDeblockAnalyzeErrorCode(u32 code, s32 length, char* buffer) {
    if (!buffer) return kErrors["ERR_IMG_DEBLOCK_ANALYZE_ERROR_CODE_HANDLE"];
    return kErrors.Analyze(code, length, buffer);
}

// Accepts its arguments unread and returns success.
u32 ImgDeblockDebug(ImgDeblockHandle*, const char*) {
    return 0;
}

// Independent of the param, since the handle stores only the param and no picture data.
u32 ImgDeblockGetMemSize(const ImgDeblockParam*, s32* bytes) {
    *bytes = ImgMemSize<ImgDeblockHandle>(56);
    return 0;
}

}  // namespace orv
