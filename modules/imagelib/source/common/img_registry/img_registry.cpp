// Only tests reach this file.
#include "imagelib/include/img_registry.h"

#include "imagelib/include/img_banner.h"
#include "imagelib/include/img_bannerlogo.h"
#include "imagelib/include/img_deinterlace.h"
#include "imagelib/include/img_logo.h"
#include "imagelib/include/img_motionsurveil.h"
#include "imagelib/include/img_resizer.h"
#include "imagelib/include/img_temporalfilter.h"

namespace orv {
namespace {

// Calls an operation with its pointers cast back to the types that it takes.
template <class... Typed, class... Plain>
u32 Call(u32 (*operation)(Typed...), Plain... arguments) {
    // Both packs are expanded together, so a wrong number of arguments does not compile. The cast
    // from void* is not checked at run time: a handle must come from the open operation of the
    // same module.
    return operation(static_cast<Typed>(arguments)...);
}

// With the operation as a template argument, each instance is a plain function whose address fits
// a slot of ImgModuleOps. The types in Plain are deduced from that slot.
template <auto kOperation, class... Plain>
u32 Untyped(Plain... arguments) {
    return Call(kOperation, arguments...);
}

// Opening needs its own wrapper because a void** cannot be cast to a Handle** with static_cast. A
// typed local pointer takes the handle instead, and its value is then handed over as void*.
template <class Handle, class Param>
u32 CallOpen(u32 (*open)(Handle**, Param*, VideoManager*), void** handle, void* param, VideoManager* manager) {
    Handle* opened = nullptr;
    // A null handle is passed on as null, so that the module answers with its own error code. The
    // assignment below relies on that error, since it writes through the handle without another
    // test.
    const u32 error = open(handle ? &opened : nullptr, static_cast<Param*>(param), manager);
    if (!error) *handle = opened;
    return error;
}

// Passing the function on as an argument lets CallOpen deduce the handle and parameter types.
template <auto kOpen>
u32 UntypedOpen(void** handle, void* param, VideoManager* manager) {
    return CallOpen(kOpen, handle, param, manager);
}

// For modules whose process operation takes one record besides the handle; the third argument of
// the slot is dropped. Motion surveillance, for example, returns its result through a pointer
// inside that record.
template <auto kProcess>
u32 WithoutOutput(void* handle, const void* input, void*) {
    return Call(kProcess, handle, input);
}

// Entries go by position: open, process, close, set parameters, version, status, error text,
// debug, memory size. Version and error text have no module types in their signatures and go in
// without a wrapper. The resizer alone uses the third argument of process, for its destination.
constexpr ImgModuleOps kResizer = {
    UntypedOpen<ImgResizerOpen>, Untyped<ImgResizerProcess>, Untyped<ImgResizerClose>,
    Untyped<ImgResizerSetParam>, ImgResizerGetVersion,       Untyped<ImgResizerGetStatus>,
    ImgResizerAnalyzeErrorCode,  Untyped<ImgResizerDebug>,   Untyped<ImgResizerGetMemSize>};

constexpr ImgModuleOps kLogo = {
    UntypedOpen<ImgLogoOpen>,  WithoutOutput<ImgLogoProcess>, Untyped<ImgLogoClose>,   Untyped<ImgLogoSetParam>,
    ImgLogoGetVersion,         Untyped<ImgLogoGetStatus>,     ImgLogoAnalyzeErrorCode, Untyped<ImgLogoDebug>,
    Untyped<ImgLogoGetMemSize>};

constexpr ImgModuleOps kBanner = {
    UntypedOpen<ImgBannerOpen>,  WithoutOutput<ImgBannerProcess>, Untyped<ImgBannerClose>,   Untyped<ImgBannerSetParam>,
    ImgBannerGetVersion,         Untyped<ImgBannerGetStatus>,     ImgBannerAnalyzeErrorCode, Untyped<ImgBannerDebug>,
    Untyped<ImgBannerGetMemSize>};

constexpr ImgModuleOps kBannerLogo = {UntypedOpen<ImgBannerLogoOpen>,  WithoutOutput<ImgBannerLogoProcess>,
                                      Untyped<ImgBannerLogoClose>,     Untyped<ImgBannerLogoSetParam>,
                                      ImgBannerLogoGetVersion,         Untyped<ImgBannerLogoGetStatus>,
                                      ImgBannerLogoAnalyzeErrorCode,   Untyped<ImgBannerLogoDebug>,
                                      Untyped<ImgBannerLogoGetMemSize>};

// Known to callers as IMG_MOTION_DETECT, although the functions say MotionSurveil.
constexpr ImgModuleOps kMotionSurveil = {UntypedOpen<ImgMotionSurveilOpen>,  WithoutOutput<ImgMotionSurveilProcess>,
                                         Untyped<ImgMotionSurveilClose>,     Untyped<ImgMotionSurveilSetParam>,
                                         ImgMotionSurveilGetVersion,         Untyped<ImgMotionSurveilGetStatus>,
                                         ImgMotionSurveilAnalyzeErrorCode,   Untyped<ImgMotionSurveilDebug>,
                                         Untyped<ImgMotionSurveilGetMemSize>};

constexpr ImgModuleOps kTemporalFilter = {UntypedOpen<ImgTemporalFilterOpen>,  WithoutOutput<ImgTemporalFilterProcess>,
                                          Untyped<ImgTemporalFilterClose>,     Untyped<ImgTemporalFilterSetParam>,
                                          ImgTemporalFilterGetVersion,         Untyped<ImgTemporalFilterGetStatus>,
                                          ImgTemporalFilterAnalyzeErrorCode,   Untyped<ImgTemporalFilterDebug>,
                                          Untyped<ImgTemporalFilterGetMemSize>};

constexpr ImgModuleOps kDeinterlace = {UntypedOpen<ImgDeinterlaceOpen>,  WithoutOutput<ImgDeinterlaceProcess>,
                                       Untyped<ImgDeinterlaceClose>,     Untyped<ImgDeinterlaceSetParam>,
                                       ImgDeinterlaceGetVersion,         Untyped<ImgDeinterlaceGetStatus>,
                                       ImgDeinterlaceAnalyzeErrorCode,   Untyped<ImgDeinterlaceDebug>,
                                       Untyped<ImgDeinterlaceGetMemSize>};

// Each module has a number of its own, which is unrelated to its place in kModules.
constexpr ImgModuleDesc IMG_RESIZER = {24, &kResizer, "IMG_RESIZER"};
constexpr ImgModuleDesc IMG_LOGO = {8, &kLogo, "IMG_LOGO"};
constexpr ImgModuleDesc IMG_BANNER = {9, &kBanner, "IMG_BANNER"};
constexpr ImgModuleDesc IMG_BANNER_LOGO = {10, &kBannerLogo, "IMG_BANNER_LOGO"};
constexpr ImgModuleDesc IMG_MOTION_DETECT = {38, &kMotionSurveil, "IMG_MOTION_DETECT"};
constexpr ImgModuleDesc IMG_TEMPORAL_FILTER = {37, &kTemporalFilter, "IMG_TEMPORAL_FILTER"};
constexpr ImgModuleDesc IMG_DEINTERLACE = {32, &kDeinterlace, "IMG_DEINTERLACE"};

// The span below takes its length from this array, so a new module appears in the registry once
// its description is listed here.
constexpr const ImgModuleDesc* kModules[] = {
    &IMG_RESIZER, &IMG_LOGO, &IMG_BANNER, &IMG_BANNER_LOGO, &IMG_MOTION_DETECT, &IMG_TEMPORAL_FILTER, &IMG_DEINTERLACE};

}  // namespace

// The span views constant data with static lifetime: it stays valid for the whole run, and the
// caller has nothing to free.
std::span<const ImgModuleDesc* const> ImageRegistry() {
    return kModules;
}

}  // namespace orv
