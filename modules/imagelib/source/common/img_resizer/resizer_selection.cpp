#include "imagelib/source/common/img_resizer/resizer_selection.h"

#include "imagelib/source/common/img_resizer/resizer_catalogue.h"
#include "imagelib/source/common/img_resizer/resizer_errors.h"

namespace orv::resizer {
namespace {

// What a pair of layouts is asked for.
struct ImgResizerGeometry {
    Rectangle source, active, written;
    s32 from, to;  // VidImageType
    bool equalSize;
    bool painted;  // there are fill margins
    bool bare;     // there are no margins at all
    bool nearest;
    bool roundsWeights;

    bool Is(s32 wantedFrom, s32 wantedTo) const { return from == wantedFrom && to == wantedTo; }
};

// Bytes of line buffers that a conversion is counted with for each column of the source and of the written picture.
// Pictures whose lines would not fit the scratch block are refused.
struct LineCost {
    s32 source, written;
};

// A kernel, or null when there is none, and its costs where those of the pair of layouts don't tell.
struct Choice {
    Choice(const ImgResizerKernel* chosen, LineCost lineCost = {0, 0}) : kernel(chosen), cost(lineCost) {}

    const ImgResizerKernel* kernel;
    LineCost cost;
};

constexpr s32 F = VID_IMAGE_FRAME, D = VID_IMAGE_FIELD, I = VID_IMAGE_FRM_I;

const ImgResizerKernel* Copy420(const ImgResizerGeometry& g) {
    if (g.from == D) return g.to == D ? &ImgCopy420Fld : &ImgConvert420FldTo420;
    return g.to == D ? &ImgConvert420To420Fld : &ImgCopy420;
}

const ImgResizerKernel* Scale420(const ImgResizerGeometry& g) {
    if (g.from == D) return g.to == D ? &ImgScale420Fld : &ImgScale420FldTo420;
    if (g.to == D) return &ImgScale420To420Fld;
    if (g.from == F) return &ImgScale420;
    return g.to == I ? &ImgScale420FrmI : &ImgScale420FrmIToFrame;
}

Choice Choose420To420(const ImgResizerGeometry& g) {
    constexpr LineCost kScaling = {16, 4};
    const s32 sw = g.source.width, sh = g.source.height, dw = g.active.width, dh = g.active.height;
    if (g.nearest) return !g.Is(F, F) ? nullptr : g.equalSize ? &ImgCopy420 : &ImgScaleNearest420;
    if (g.Is(F, D) && sw == 352 && sh == 288 && dw == 720 && dh == 576 && !g.painted && g.roundsWeights)
        return {&ImgScaleCifTo420Fld, kScaling};
    if (g.Is(D, F) && (sw == 352 || sw == 704 || sw == 720) && dw <= 352 && dh <= 288) return &ImgScale420FldToSmall;
    if (g.equalSize) return Copy420(g);
    return {Scale420(g), kScaling};
}

Choice Choose420To422P(const ImgResizerGeometry& g) {
    if (g.Is(I, F)) return &ImgScale420FrmITopTo422P;
    if (g.equalSize && g.Is(D, I)) return &ImgConvert420FldTo422PFrmI;
    if (g.Is(I, I)) return g.equalSize ? &ImgConvert420To422PFrmI : &ImgScale420To422PFrmI;
    if (g.equalSize) return g.from == F && g.to != D ? &ImgConvert420To422P : nullptr;
    return g.Is(F, F) ? &ImgScale420To422P : nullptr;
}

Choice Choose420ToUyvy(const ImgResizerGeometry& g) {
    if (g.equalSize) {
        if (g.Is(D, F)) return {&ImgConvert420FldToUyvy, {12, 16}};
        if (g.Is(F, F) || g.Is(I, I)) return {&ImgConvert420ToUyvy, {6, 8}};
        return nullptr;
    }
    constexpr LineCost kScaling = {16, 6};
    if (g.Is(D, F)) return {&ImgScale420FldToUyvy, kScaling};
    if (g.Is(F, F)) return {&ImgScale420ToUyvy, kScaling};
    return {g.Is(I, I) ? &ImgScale420ToUyvyFrmI : nullptr, kScaling};
}

// Standard-definition input has kernels of its own, most of which make small pictures from one field.
const ImgResizerKernel* KernelD1UyvyTo420(const ImgResizerGeometry& g) {
    const s32 dw = g.active.width;
    if (g.to == F && g.from != D && (dw == 96 || dw == 112 || dw == 176)) return &ImgScaleUyvyD1ToSmall420;
    if (dw == 352) {
        if (g.from == D) return &ImgScaleUyvyD1FldTo420Cif;
        return g.to == D ? &ImgScaleUyvyD1To420CifFld : &ImgScaleUyvyD1To420Cif;
    }
    if (dw != 720 || !g.equalSize || g.from == D) return nullptr;
    return g.to == D ? &ImgConvertUyvyD1To420Fld : &ImgConvertUyvyD1To420;
}

Choice ChooseUyvyTo420(const ImgResizerGeometry& g) {
    if (g.Is(D, D) && !g.painted)
        return g.equalSize && g.source.width == 720 && g.source.height == 576 ? &ImgConvertUyvyFldTo420Fld : nullptr;
    if (g.source.width == 720 && !g.painted)
        if (const ImgResizerKernel* kernel = KernelD1UyvyTo420(g)) return kernel;
    if (g.from == D) return nullptr;
    if (g.equalSize) return g.to == D ? &ImgConvertUyvyTo420Fld : &ImgConvertUyvyTo420;
    if (g.from == F) return g.to == F ? &ImgScaleUyvyTo420 : g.to == D ? &ImgScaleUyvyTo420Fld : nullptr;
    return g.to == I ? &ImgScaleUyvyTo420FrmI : g.to == F ? &ImgScaleUyvyFrmITo420 : nullptr;
}

Choice ChooseUyvyToUyvy(const ImgResizerGeometry& g) {
    if (g.from == D || g.to == D) return nullptr;
    if (g.equalSize) return &ImgCopyUyvy;
    return g.from == F ? &ImgScaleUyvy : g.to == I ? &ImgScaleUyvyFrmI : &ImgScaleUyvyFrmIToFrame;
}

Choice Choose422PTo420(const ImgResizerGeometry& g) {
    if (g.Is(I, F)) return &ImgScale422PFrmITopTo420;
    return g.equalSize ? &ImgConvert422PTo420 : g.Is(F, F) ? &ImgScale422PTo420 : nullptr;
}

Choice Choose422PTo422P(const ImgResizerGeometry& g) {
    if (g.Is(I, F)) return &ImgScale422PFrmITop;
    if (g.equalSize) return &ImgCopy422P;
    return !g.Is(F, F) ? nullptr : g.nearest ? &ImgScaleNearest422P : &ImgScale422P;
}

Choice ChooseYv12ToYv12(const ImgResizerGeometry& g) {
    return g.equalSize && g.Is(F, F) ? &ImgCopy420 : nullptr;
}

template <const ImgResizerKernel& kKernel>
Choice OnlyFrames(const ImgResizerGeometry& g) {
    return g.Is(F, F) ? &kKernel : nullptr;
}

// At equal size and without margins.
template <const ImgResizerKernel& kKernel>
Choice OnlyBare(const ImgResizerGeometry& g) {
    return g.equalSize && g.bare ? &kKernel : nullptr;
}

template <const ImgResizerKernel& kKernel>
Choice OnlyBareFrames(const ImgResizerGeometry& g) {
    return g.Is(F, F) ? OnlyBare<kKernel>(g) : nullptr;
}

template <const ImgResizerKernel& kToFrame, const ImgResizerKernel& kToFields>
Choice FromBareFrames(const ImgResizerGeometry& g) {
    return g.Is(F, D) ? OnlyBare<kToFields>(g) : OnlyBareFrames<kToFrame>(g);
}

struct LayoutPair {
    s32 from, to;  // VidYuvType
    LineCost cost;
    Choice (*choose)(const ImgResizerGeometry& geometry);
    u32 error;
};

// clang-format off
constexpr LayoutPair ImgResizerKernelTable[] = {
    {VID_YUV_420, VID_YUV_420, {4, 2}, Choose420To420,
     kErrors["ERR_IMG_RESIZER_420TO420_YUVTYPE_ILLEGAL"]},
    {VID_YUV_420, VID_YUV_422P, {16, 4}, Choose420To422P,
     kErrors["ERR_IMG_RESIZER_420TO422P_YUVTYPE_ILLEGAL"]},
    {VID_YUV_420, VID_YUV_YUYV, {6, 8}, OnlyBare<ImgConvert420ToYuyv>,
     kErrors["ERR_IMG_RESIZER_420TOYUYV_YUVTYPE_ILLEGAL"]},
    {VID_YUV_420, VID_YUV_NV12, {0, 0}, OnlyBareFrames<ImgConvert420ToNv12>,
     kErrors["ERR_IMG_RESIZER_420TONV12_YUVTYPE_ILLEGAL"]},
    {VID_YUV_420, VID_YUV_NV21, {0, 0}, OnlyBareFrames<ImgConvert420ToNv21>,
     kErrors["ERR_IMG_RESIZER_420TONV21_YUVTYPE_ILLEGAL"]},
    {VID_YUV_420, VID_YUV_422, {0, 0}, Choose420ToUyvy,
     kErrors["ERR_IMG_RESIZER_420TO422_YUVTYPE_ILLEGAL"]},
    {VID_YUV_422, VID_YUV_420, {8, 6}, ChooseUyvyTo420,
     kErrors["ERR_IMG_RESIZER_422TO420_YUVTYPE_ILLEGAL"]},
    {VID_YUV_422, VID_YUV_422, {8, 6}, ChooseUyvyToUyvy,
     kErrors["ERR_IMG_RESIZER_422TO422_YUVTYPE_ILLEGAL"]},
    {VID_YUV_YUYV, VID_YUV_420, {8, 6}, OnlyBare<ImgConvertYuyvTo420>,
     kErrors["ERR_IMG_RESIZER_YUYVTO420_YUVTYPE_ILLEGAL"]},
    {VID_YUV_YUYV, VID_YUV_YUYV, {8, 6}, OnlyFrames<ImgScaleYuyv>,
     kErrors["ERR_IMG_RESIZER_YUYVTOYUYV_YUVTYPE_ILLEGAL"]},
    {VID_YUV_YUYV, VID_YUV_NV12, {0, 0}, OnlyFrames<ImgScaleYuyvToNv12>,
     kErrors["ERR_IMG_RESIZER_YUYVTONV12_YUVTYPE_ILLEGAL"]},
    {VID_YUV_422P, VID_YUV_420, {16, 4}, Choose422PTo420,
     kErrors["ERR_IMG_RESIZER_422PTO420_YUVTYPE_ILLEGAL"]},
    {VID_YUV_422P, VID_YUV_422P, {16, 4}, Choose422PTo422P,
     kErrors["ERR_IMG_RESIZER_422PTO422P_YUVTYPE_ILLEGAL"]},
    {VID_YUV_NV12, VID_YUV_NV12, {0, 0}, OnlyFrames<ImgScaleNv12>,
     kErrors["ERR_IMG_RESIZER_NV12TONV12_YUVTYPE_ILLEGAL"]},
    {VID_YUV_NV12, VID_YUV_420, {0, 0}, FromBareFrames<ImgConvertNv12To420, ImgConvertNv12To420Fld>,
     kErrors["ERR_IMG_RESIZER_NV12TO420_YUVTYPE_ILLEGAL"]},
    {VID_YUV_NV12, VID_YUV_NV21, {0, 0}, OnlyBareFrames<ImgConvertNv12ToNv21>,
     kErrors["ERR_IMG_RESIZER_NV12TONV21_YUVTYPE_ILLEGAL"]},
    {VID_YUV_NV21, VID_YUV_420, {0, 0}, FromBareFrames<ImgConvertNv21To420, ImgConvertNv21To420Fld>,
     kErrors["ERR_IMG_RESIZER_NV21TO420_YUVTYPE_ILLEGAL"]},
    {VID_YUV_NV21, VID_YUV_NV12, {0, 0}, OnlyBareFrames<ImgConvertNv21ToNv12>,
     kErrors["ERR_IMG_RESIZER_NV21TONV12_YUVTYPE_ILLEGAL"]},
    {VID_YUV_YV12, VID_YUV_YV12, {0, 0}, ChooseYv12ToYv12,
     kErrors["ERR_IMG_RESIZER_END"]},
};
// clang-format on

ImgResizerGeometry GeometryOf(const ImgResizerParam& p, bool nearest, bool roundsWeights) {
    const Rectangle source = SourceArea(p), active = ActiveArea(p), written = WrittenArea(p);
    const auto sameSize = [](const Rectangle& area, s32 width, s32 height) {
        return area.width == width && area.height == height;
    };
    return {
        .source = source,
        .active = active,
        .written = written,
        .from = p.l32SrcImageType,
        .to = p.l32DstImageType,
        .equalSize = sameSize(source, active.width, active.height),
        .painted = !sameSize(written, active.width, active.height),
        .bare = sameSize(source, p.l32SrcWidth, p.l32SrcHeight) && sameSize(active, p.l32DstWidth, p.l32DstHeight),
        .nearest = nearest,
        .roundsWeights = roundsWeights,
    };
}

}  // namespace

u32 ImgResizerSelectKernel(const ImgResizerParam& param, bool nearest, bool roundsWeights,
                           const ImgResizerKernel*& kernel) {
    for (const LayoutPair& pair : ImgResizerKernelTable) {
        if (pair.from != param.l32SrcYuvType || pair.to != param.l32DstYuvType) continue;
        const ImgResizerGeometry geometry = GeometryOf(param, nearest, roundsWeights);
        const Choice choice = pair.choose(geometry);
        for (const LineCost& cost : {pair.cost, choice.cost})
            if (s64{cost.source} * geometry.source.width + s64{cost.written} * geometry.written.width > kScratchBytes)
                return kErrors["ERR_IMG_RESIZER_SELF_SRCWIDTH_ILLEGAL"];
        if (!choice.kernel) return pair.error;
        kernel = choice.kernel;
        return 0;
    }
    return kErrors["ERR_IMG_RESIZER_YUVTYPE_ILLEGAL"];
}

}  // namespace orv::resizer
