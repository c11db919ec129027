/*
 * Deinterlaces a picture in place, one plane after another, with a pair of luma and chroma kernels
 * looked up by mode. The handle owns one buffer, sized at open from the picture size, with the
 * history at the front and the work area behind it. Each accepted param goes through the same
 * check and the same store step, which clears the history on a change of size and fills in a
 * missing chroma stride. Process relies on that: it uses the mode as a table index and the stride
 * without testing them again.
 */
#include "imagelib/include/img_deinterlace.h"

#include <cstring>

#include "common/errors/error_names.h"
#include "common/version/version_text.h"
#include "imagelib/include/img_deinterlace_kernels.h"
#include "runtime/include/cpu_features.h"

namespace orv {

// The buffer holds the history of the edge-directed kernel, then the work area.
struct ImgDeinterlaceHandle : ImgBufferHandle {
    ImgDeinterlaceParam tParam;  // with the chroma stride in force
};

namespace {

constexpr const char* kNames[] = {
    "ERR_IMG_DEINTERLACE_OPEN_HANDLE",
    "ERR_IMG_DEINTERLACE_OPEN_MALLOC",
    "ERR_IMG_DEINTERLACE_OPEN_MALLOC_TEMP_BUF",
    "ERR_IMG_DEINTERLACE_OPEN_MALLOC_PRE_FIELD_BUF",
    "ERR_IMG_DEINTERLACE_PARAM_WIDTH",
    "ERR_IMG_DEINTERLACE_PARAM_HEIGHT",
    "ERR_IMG_DEINTERLACE_PARAM_STRIDE",
    "ERR_IMG_DEINTERLACE_PROCESS_HANDLE",
    "ERR_IMG_DEINTERLACE_PROCESS_INPUT_POINTER",
    "ERR_IMG_DEINTERLACE_PROCESS_OUTPUT_POINTER",
    "ERR_IMG_DEINTERLACE_CLOSE_HANDLE",
    "ERR_IMG_DEINTERLACE_CLOSE_FREE",
    "ERR_IMG_DEINTERLACE_SET_PARAM_HANDLE",
    "ERR_IMG_DEINTERLACE_GETVERSION_HANDLE",
    "ERR_IMG_DEINTERLACE_GETVERSION_POINTER",
    "ERR_IMG_DEINTERLACE_GETVERSION_LENGTH",
    "ERR_IMG_DEINTERLACE_GETSTATUS_HANDLE",
    "ERR_IMG_DEINTERLACE_ANALYZE_ERROR_CODE_HANDLE",
    "ERR_IMG_DEINTERLACE_MALLOC_FAST_SCRATCH",
    "ERR_IMG_DEINTERLACE_GET_DMA_HANDLE",
    "ERR_IMG_DEINTERLACE_PARAM_MODE",
    "ERR_IMG_DEINTERLACE_FRAME_TYPE",
    "ERR_IMG_DEINTERLACE_SELF_GETMEMSIZE_PARAM_POINTER",
};
// Codes are given by position, starting at 0xC7400001; the twenty-third name gets 0xC7400017,
// which the assert below holds fast. That is why names are best added at the end, whatever group
// they belong to.
constexpr ErrorNames kErrors(0xC7400001, kNames);
static_assert(kErrors["ERR_IMG_DEINTERLACE_SELF_GETMEMSIZE_PARAM_POINTER"] == 0xC7400017);
constexpr ImgOpenErrors kOpenErrors = {kErrors["ERR_IMG_DEINTERLACE_OPEN_MALLOC"],
                                       kErrors["ERR_IMG_DEINTERLACE_MALLOC_FAST_SCRATCH"],
                                       kErrors["ERR_IMG_DEINTERLACE_GET_DMA_HANDLE"]};
// Serves two cases: no memory for the buffer at open, and a new param that needs more than the
// buffer holds.
constexpr u32 kNoBuffer = kErrors["ERR_IMG_DEINTERLACE_OPEN_MALLOC_PRE_FIELD_BUF"];

constexpr s32 kCombRepair = 0;

struct ModeKernels {
    DecDeinterlaceKernel *luma, *chroma;
};

// By mode. All but the comb repair are the decoders' kernels, at work in place.
ModeKernels ImgDeinterlaceTable[DEC_DEINTERLACE_MODES] = {{ImgDeinterlaceCombRepair_c, ImgDeinterlaceCombRepair_c},
                                                          {DecDeinterlaceLineDouble_c, DecDeinterlaceLineDouble_c},
                                                          {DecDeinterlaceMotionAdaptive_c, DecDeinterlaceMedian_c},
                                                          {DecDeinterlaceMotionEdge_c, DecDeinterlaceMedian_c}};

// Replaces only the entries that have a faster kernel; line doubling and the median chroma kernels
// stay in C. The SSSE3 test must come after the SSE2 one, as both write the luma entry of the
// motion edge mode and the last write wins.
void SelectKernels(u32 cpu) {
    if (cpu & VID_CPU_SSE2) {
        ImgDeinterlaceTable[kCombRepair] = {ImgDeinterlaceCombRepair_sse2, ImgDeinterlaceCombRepair_sse2};
        ImgDeinterlaceTable[DecDeinterlaceMotionAdaptive].luma = DecDeinterlaceMotionAdaptive_sse2;
        ImgDeinterlaceTable[DecDeinterlaceMotionEdge].luma = DecDeinterlaceMotionEdge_sse2;
    }
    if (cpu & VID_CPU_SSSE3) ImgDeinterlaceTable[DecDeinterlaceMotionEdge].luma = DecDeinterlaceMotionEdge_ssse3;
}

// Kept apart from the full check so that the memory size can be asked for before strides, mode and
// frame type are filled in. Multiples of eight leave chroma planes with multiples of four, so each
// chroma field still has an even number of rows.
u32 CheckSize(const ImgDeinterlaceParam& param) {
    if (param.l32Width <= 0 || param.l32Width % 8) return kErrors["ERR_IMG_DEINTERLACE_PARAM_WIDTH"];
    if (param.l32Height <= 0 || param.l32Height % 8) return kErrors["ERR_IMG_DEINTERLACE_PARAM_HEIGHT"];
    return 0;
}

u32 CheckParam(const ImgDeinterlaceParam& param) {
    if (const u32 error = CheckSize(param)) return error;
    // A chroma stride of 0 is allowed and means half the luma stride. Any other value must cover
    // half the width.
    if (param.l32YStride < param.l32Width || (param.l32ChromaStride && param.l32ChromaStride < param.l32Width / 2))
        return kErrors["ERR_IMG_DEINTERLACE_PARAM_STRIDE"];
    // Keeps the mode inside the kernel table, which process indexes directly.
    if (param.l32Mode < 0 || param.l32Mode >= DEC_DEINTERLACE_MODES) return kErrors["ERR_IMG_DEINTERLACE_PARAM_MODE"];
    // Depends on the frame type constants being consecutive in this range. Comb repair refuses
    // pictures whose fields are stored one above the other.
    const bool knownType = param.l32FrameType >= VID_IMAGE_FRAME && param.l32FrameType <= VID_IMAGE_FRM_I;
    if (!knownType || (param.l32Mode == kCombRepair && param.l32FrameType == VID_IMAGE_FIELD))
        return kErrors["ERR_IMG_DEINTERLACE_FRAME_TYPE"];
    return 0;
}

s64 HistoryBytes(const ImgDeinterlaceParam& param) {
    return DecDeinterlaceHistoryBytes(param.l32Width, param.l32Height);
}

// Sums history, work area and a fixed remainder that has to cover the handle's own share, as the
// assert checks. A new member in the handle may therefore require a larger remainder.
s64 MemSize(const ImgDeinterlaceParam& param) {
    constexpr s64 kRest = 112;
    static_assert(kImgBufferHandleBytes<ImgDeinterlaceHandle> <= kRest);
    return HistoryBytes(param) + DecDeinterlaceWorkBytes(param.l32Width) + kRest;
}

// Another size starts without history.
void StoreParam(ImgDeinterlaceHandle& handle, const ImgDeinterlaceParam& param) {
    // Compares with the size still stored in the handle, so this must come before the copy below.
    // A change of mode, stride or frame type alone keeps the history.
    if (param.l32Width != handle.tParam.l32Width || param.l32Height != handle.tParam.l32Height)
        std::memset(handle.pu8Buffer, 0, static_cast<size_t>(HistoryBytes(param)));
    handle.tParam = param;
    // With a luma stride of 720 the stored chroma stride becomes 360, and that is what get status
    // later reports instead of 0.
    if (param.l32ChromaStride == 0) handle.tParam.l32ChromaStride = param.l32YStride / 2;
}

// Works in place on the two fields of a plane.
void DeinterlacePlane(const ImgDeinterlaceHandle& handle, DecDeinterlaceKernel* kernel, u8* plane, ptrdiff_t stride,
                      s32 width, s32 height) {
    // With stride 16 and height 8, stacked fields put the bottom field at byte 64 with rows 16
    // apart. Interleaved fields put it at byte 16, the second row, with rows 32 apart.
    const bool stacked = handle.tParam.l32FrameType == VID_IMAGE_FIELD;
    u8* bottom = plane + (stacked ? height / 2 * stride : stride);
    const ptrdiff_t fieldStride = stacked ? stride : 2 * stride;
    // The same addresses are passed twice because the result overwrites the input. The work area
    // begins where the history of the current size ends, so it moves when the size changes. All
    // planes get the same two areas, so planes of one handle must not run at the same time.
    kernel({plane, bottom, fieldStride, plane, bottom, fieldStride, width, height,
            handle.pu8Buffer + HistoryBytes(handle.tParam), handle.pu8Buffer});
}

}  // namespace

u32 ImgDeinterlaceOpen(ImgDeinterlaceHandle** handle, const ImgDeinterlaceParam* param, VideoManager* manager) {
    if (!handle || !param || !manager) return kErrors["ERR_IMG_DEINTERLACE_OPEN_HANDLE"];
    if (const u32 error = CheckParam(*param)) return error;
    [[maybe_unused]] static const bool once = (SelectKernels(VidCpuDetect()), true);
    ImgDeinterlaceHandle* opened = nullptr;
    // The buffer is sized for this param, and that sets the upper limit for later calls to set
    // param.
    if (const u32 error = ImgTakeBufferHandle(opened, manager, MemSize(*param), kOpenErrors, kNoBuffer)) return error;
    StoreParam(*opened, *param);
    *handle = opened;
    return 0;
}

u32 ImgDeinterlaceProcess(ImgDeinterlaceHandle* handle, const ImgPicture* picture) {
    if (!handle || !picture) return kErrors["ERR_IMG_DEINTERLACE_PROCESS_HANDLE"];
    if (!picture->pu8Y) return kErrors["ERR_IMG_DEINTERLACE_PROCESS_INPUT_POINTER"];
    const ImgDeinterlaceParam& p = handle->tParam;
    u8 *u = picture->pu8U, *v = picture->pu8V;
    // If either chroma pointer is missing, both are replaced by planes packed behind the luma
    // plane. With strides 720 and 360 and height 576, U starts 414720 bytes after Y and V another
    // 103680 bytes on.
    if (!u || !v) {
        u = picture->pu8Y + ptrdiff_t{p.l32YStride} * p.l32Height;
        v = u + ptrdiff_t{p.l32ChromaStride} * (p.l32Height / 2);
    }
    const ModeKernels& kernels = ImgDeinterlaceTable[p.l32Mode];
    DeinterlacePlane(*handle, kernels.luma, picture->pu8Y, p.l32YStride, p.l32Width, p.l32Height);
    for (u8* chroma : {u, v})
        DeinterlacePlane(*handle, kernels.chroma, chroma, p.l32ChromaStride, p.l32Width / 2, p.l32Height / 2);
    return 0;
}

u32 ImgDeinterlaceClose(ImgDeinterlaceHandle* handle) {
    if (!handle) return kErrors["ERR_IMG_DEINTERLACE_CLOSE_HANDLE"];
    return ImgReleaseBufferHandle(handle, kErrors["ERR_IMG_DEINTERLACE_CLOSE_FREE"]);
}

u32 ImgDeinterlaceSetParam(ImgDeinterlaceHandle* handle, const ImgDeinterlaceParam* param) {
    if (!handle || !param) return kErrors["ERR_IMG_DEINTERLACE_SET_PARAM_HANDLE"];
    if (const u32 error = CheckParam(*param)) return error;
    // The buffer is never enlarged here. A smaller picture fits into it, while one that needs more
    // memory is refused and the handle keeps its former param; it takes a new open.
    if (MemSize(*param) > handle->s64MemSize) return kNoBuffer;
    StoreParam(*handle, *param);
    return 0;
}

u32 ImgDeinterlaceGetVersion(char* buffer, s32 length, s32* textLength) {
    return WriteVersionText(
        "Deinterlace Version: imagelib_v300.deinterlace.009", buffer, length, textLength,
        {kErrors["ERR_IMG_DEINTERLACE_GETVERSION_HANDLE"], kErrors["ERR_IMG_DEINTERLACE_GETVERSION_POINTER"],
         kErrors["ERR_IMG_DEINTERLACE_GETVERSION_LENGTH"]});
}

u32 ImgDeinterlaceGetStatus(ImgDeinterlaceHandle* handle, ImgDeinterlaceParam* param) {
    if (!handle || !param) return kErrors["ERR_IMG_DEINTERLACE_GETSTATUS_HANDLE"];
    *param = handle->tParam;
    return 0;
}

u32 ImgDeinterlaceAnalyzeErrorCode(u32 code, s32 length, char* buffer) {
    if (!buffer) return kErrors["ERR_IMG_DEINTERLACE_ANALYZE_ERROR_CODE_HANDLE"];
    return kErrors.Analyze(code, length, buffer);
}

// Has no effect and returns success for whatever it is given.
u32 ImgDeinterlaceDebug(ImgDeinterlaceHandle*, const char*) {
    return 0;
}

u32 ImgDeinterlaceGetMemSize(const ImgDeinterlaceParam* param, s32* bytes) {
    if (!param || !bytes) return kErrors["ERR_IMG_DEINTERLACE_SELF_GETMEMSIZE_PARAM_POINTER"];
    // Only width and height matter for the size, so the other fields may still be unset.
    if (const u32 error = CheckSize(*param)) return error;
    *bytes = ImgMemSize<ImgDeinterlaceHandle>(MemSize(*param));
    return 0;
}

}  // namespace orv
