/*
 * Resizes pictures and converts their layout through a kernel that is chosen from the parameters.
 * Open and SetParam check the parameters and select the kernel, so that Process only has to check
 * the pictures, describe them as planes and run it. The handle keeps the parameters, the kernel
 * that belongs to them, and the means by which some kernels tell a change of scene from one
 * picture to the next.
 */
#include "imagelib/include/img_resizer.h"

#include "common/version/version_text.h"
#include "imagelib/source/common/img_resizer/resizer_errors.h"
#include "imagelib/source/common/img_resizer/resizer_scene.h"
#include "imagelib/source/common/img_resizer/resizer_selection.h"

namespace orv {

using namespace resizer;

struct ImgResizerHandle : ImgHandle {
    ImgResizerParam tParam;
    // Belongs to tParam; SourcePicture and RunKernel get both, so one must not change without the
    // other.
    const ImgResizerKernel* ptKernel;
    SceneMeans tScene;
    // Settled at Open. SetParam selects with this value and does not read the mode from the new
    // extension.
    bool bNearest;
};

namespace {

constexpr s64 kPromisedMemSize = 160;
// Only builds with 4-byte pointers are held to the promised size; with wider pointers the first
// condition is already true.
static_assert(sizeof(void*) != 4 || sizeof(ImgResizerHandle) + kImgHandleAlignment <= kPromisedMemSize);

// No extension, an item of another type or another mode all mean the usual scaling.
bool WantsNearest(const ImgResizerParam& param) {
    const auto* item = static_cast<const ImgResizerModeItem*>(param.ptExtension);
    return item && item->u32Type == IMG_ITEM_RESIZER_MODE && item->l32Mode == IMG_RESIZER_MODE_NEAREST;
}

}  // namespace

u32 ImgResizerOpen(ImgResizerHandle** handle, const ImgResizerParam* param, VideoManager* manager) {
    if (!handle || !param || !manager) return kErrors["ERR_IMG_RESIZER_SELF_INIT_POINTER"];
    if (const u32 error = ImgResizerCheckParam(*param)) return error;
    const bool nearest = WantsNearest(*param);
    const ImgResizerKernel* kernel = nullptr;
    // Selecting before memory is taken means that an unsupported combination leaves nothing to
    // release.
    if (const u32 error = ImgResizerSelectKernel(*param, nearest, RoundsWeights(), kernel)) return error;
    ImgResizerHandle* opened = nullptr;
    const u32 error =
        ImgTakeHandle(opened, manager,
                      {kErrors["ERR_IMG_RESIZER_SELF_HANDLE_MEM_MALLOC"],
                       kErrors["ERR_IMG_RESIZER_FAST_SCRATCH_MEM_MALLOC"], kErrors["ERR_IMG_RESIZER_GET_DMA_HANDLE"]});
    if (error) return error;
    opened->tParam = *param;
    opened->ptKernel = kernel;
    opened->bNearest = nearest;
    *handle = opened;
    return 0;
}

u32 ImgResizerProcess(ImgResizerHandle* handle, const ImgPicture* source, ImgPicture* destination) {
    if (!handle || !source || !destination) return kErrors["ERR_IMG_RESIZER_SELF_INPUT_POINTER"];
    const ImgResizerParam& p = handle->tParam;
    if (source->l32YStride < p.l32SrcWidth) return kErrors["ERR_IMG_RESIZER_SELF_SRCSTRIDE_ILLEGAL"];
    if (destination->l32YStride < p.l32DstWidth) return kErrors["ERR_IMG_RESIZER_SELF_DSTSTRIDE_ILLEGAL"];
    if (!source->pu8Y) return kErrors["ERR_IMG_RESIZER_SELF_INPUT_DATA_POINTER"];
    if (!destination->pu8Y) return kErrors["ERR_IMG_RESIZER_SELF_OUTPUT_DATA_POINTER"];

    const ImgResizerKernel& kernel = *handle->ptKernel;
    const Picture from = SourcePicture(p, kernel, *source), to = WrittenPicture(p, *destination);
    // Compares the planes as prepared for the kernel, not the caller's pointers; those may differ,
    // since the parameters and the kernel take part in preparing the source.
    if (from.planes[0].data == to.planes[0].data) return kErrors["ERR_IMG_RESIZER_SELF_INPUT_OUTPUT_POINTER_SAME"];
    RunKernel(WorkFor(handle->pu8Scratch), kernel, p, from, to);
    // Has to follow RunKernel, as it looks at the written picture. Other kernels leave the
    // caller's flag as it was.
    if (kernel.reportsSceneChange) destination->l32Flag = SceneChanged(handle->tScene, to);
    return 0;
}

u32 ImgResizerClose(ImgResizerHandle* handle) {
    if (!handle) return kErrors["ERR_IMG_RESIZER_SELF_CLOSE_POINTER"];
    return ImgReleaseHandle(handle, kErrors["ERR_IMG_RESIZER_SELF_CLOSE_MEM_POINTER"]);
}

u32 ImgResizerSetParam(ImgResizerHandle* handle, const ImgResizerParam* param) {
    if (!handle || !param) return kErrors["ERR_IMG_RESIZER_SELF_SETPARAM_POINTER"];
    if (const u32 error = ImgResizerCheckParam(*param)) return error;
    if (const u32 error = ImgResizerSelectKernel(*param, handle->bNearest, RoundsWeights(), handle->ptKernel))
        return error;
    // Reached only when the check and the selection have both succeeded, so a refused call keeps
    // the old parameters.
    handle->tParam = *param;
    return 0;
}

u32 ImgResizerGetVersion(char* buffer, s32 length, s32* textLength) {
    return WriteVersionText("ImageResizer Version: imagelib_v300.ImageResizer.034", buffer, length, textLength,
                            {kErrors["ERR_IMG_RESIZER_SELF_GET_VERSION_POINTER"],
                             kErrors["ERR_IMG_RESIZER_SELF_GET_VERSION_VERLEN_POINTER"],
                             kErrors["ERR_IMG_RESIZER_SELF_VERSION_BUFLEN_TOO_SHORT"]});
}

u32 ImgResizerGetStatus(ImgResizerHandle* handle, ImgResizerParam* param) {
    if (!handle || !param) return kErrors["ERR_IMG_RESIZER_SELF_STATUS_POINTER"];
    *param = handle->tParam;
    return 0;
}

u32 ImgResizerAnalyzeErrorCode(u32 code, s32 length, char* buffer) {
    if (!buffer) return kErrors["ERR_IMG_RESIZER_SELF_ANALYZE_ERROR_CODE_HANDLE"];
    return kErrors.Analyze(code, length, buffer);
}

// There is nothing to set; every call succeeds, even with null pointers.
u32 ImgResizerDebug(ImgResizerHandle*, const char*) {
    return 0;
}

// The answer is the same for all parameters, which may therefore be null.
u32 ImgResizerGetMemSize(const ImgResizerParam*, s32* bytes) {
    if (!bytes) return kErrors["ERR_IMG_RESIZER_GETMEMSIZE_INPUT_POINTER"];
    *bytes = ImgMemSize<ImgResizerHandle>(kPromisedMemSize);
    return 0;
}

}  // namespace orv
