#include "imagelib/source/common/img_resizer/resizer_selection.h"

#include "imagelib/source/common/img_resizer/resizer_errors.h"

namespace orv::resizer {
namespace {

constexpr ImgResizerKernel kCopy = {CopyPlanes};
constexpr ImgResizerKernel kCopyFields = {CopyPlanes, Fields::Stacked, Fields::Stacked};
constexpr ImgResizerKernel kCopyFrameToFields = {CopyPlanes, Fields::Alternate, Fields::Stacked};
constexpr ImgResizerKernel kCopyFieldsToFrame = {CopyPlanes, Fields::Stacked, Fields::Alternate};
constexpr ImgResizerKernel kCopyInterlaced = {CopyPlanes, Fields::Alternate, Fields::Alternate};

constexpr ImgResizerKernel kScale = {ScalePlanes};
constexpr ImgResizerKernel kScaleFields = {ScalePlanes, Fields::Stacked, Fields::Stacked};
constexpr ImgResizerKernel kScaleFrameToFields = {ScalePlanes, Fields::Alternate, Fields::Stacked};
constexpr ImgResizerKernel kScaleAndWeave = {ScalePlanes, Fields::Whole, Fields::Woven};
constexpr ImgResizerKernel kScaleFieldsToFrame = {ScalePlanes, Fields::Stacked, Fields::Alternate};
constexpr ImgResizerKernel kScaleInterlaced = {ScalePlanes, Fields::Alternate, Fields::Alternate};
constexpr ImgResizerKernel kScaleTopField = {ScalePlanes, Fields::Alternate, Fields::Whole};
constexpr ImgResizerKernel kScaleFirstField = {
    .convert = ScalePlanes, .source = Fields::Stacked, .takesCentre704 = true};
constexpr ImgResizerKernel kScale422P = {.convert = ScalePlanes, .cutsWeights = true};
constexpr ImgResizerKernel kScaleNearest = {ScalePlanesNearest};

constexpr ImgResizerKernel kConvertPairs = {ConvertPairs};
constexpr ImgResizerKernel kConvertPairsToFields = {ConvertPairs, Fields::Alternate, Fields::Stacked};
constexpr ImgResizerKernel kScaleNv12 = {.convert = ScaleNv12, .cutsWeights = true};

constexpr ImgResizerKernel k420ToPacked = {Convert420ToPacked};
constexpr ImgResizerKernel k420FieldsToPacked = {Convert420ToPacked, Fields::Woven};
constexpr ImgResizerKernel kScale420ToPacked = {Scale420ToPacked};
constexpr ImgResizerKernel kScale420FieldsToPacked = {Scale420ToPacked, Fields::Stacked, Fields::Alternate};
constexpr ImgResizerKernel kScale420InterlacedToPacked = {Scale420ToPacked, Fields::Alternate, Fields::Alternate};

constexpr ImgResizerKernel kPackedTo420 = {ConvertPackedTo420};
constexpr ImgResizerKernel kPackedTo420Fields = {ConvertPackedTo420, Fields::Alternate, Fields::Stacked};
constexpr ImgResizerKernel kD1To420 = {.convert = ConvertPackedTo420, .reportsSceneChange = true};
constexpr ImgResizerKernel kD1To420Fields = {
    .convert = ConvertPackedTo420, .destination = Fields::Woven, .reportsSceneChange = true};
constexpr ImgResizerKernel kD1FieldsTo420Fields = {ConvertD1FieldsTo420};
constexpr ImgResizerKernel kScalePackedTo420 = {ScalePackedTo420};
constexpr ImgResizerKernel kScalePackedTo420Fields = {ScalePackedTo420, Fields::Alternate, Fields::Stacked};
constexpr ImgResizerKernel kScalePackedTo420Interlaced = {ScalePackedTo420, Fields::Alternate, Fields::Alternate};
constexpr ImgResizerKernel kScalePackedTopFieldTo420 = {ScalePackedTo420, Fields::Alternate};
constexpr ImgResizerKernel kScaleD1TopFieldTo420 = {
    .convert = ScalePackedTo420, .source = Fields::Alternate, .takesCentre704 = true};
constexpr ImgResizerKernel kScaleD1FirstFieldTo420 = {
    .convert = ScalePackedTo420, .source = Fields::Stacked, .takesCentre704 = true};
constexpr ImgResizerKernel kScaleD1To420Fields = {
    .convert = ScalePackedTo420, .source = Fields::Alternate, .destination = Fields::Stacked, .takesCentre704 = true};
constexpr ImgResizerKernel kScaleYuyvToNv12 = {.convert = ScalePackedTo420, .cutsWeights = true};

constexpr ImgResizerKernel kScalePacked = {ScalePacked};
constexpr ImgResizerKernel kScalePackedInterlaced = {ScalePacked, Fields::Alternate, Fields::Alternate};
constexpr ImgResizerKernel kScalePackedTopField = {ScalePacked, Fields::Alternate};
constexpr ImgResizerKernel kScaleYuyv = {.convert = ScalePacked, .cutsWeights = true};

// What a pair of layouts is asked for.
struct Request {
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

const ImgResizerKernel* Copy420(const Request& r) {
    if (r.from == D) return r.to == D ? &kCopyFields : &kCopyFieldsToFrame;
    return r.to == D ? &kCopyFrameToFields : &kCopy;
}

const ImgResizerKernel* Scale420(const Request& r) {
    if (r.from == D) return r.to == D ? &kScaleFields : &kScaleFieldsToFrame;
    if (r.to == D) return &kScaleFrameToFields;
    if (r.from == F) return &kScale;
    return r.to == I ? &kScaleInterlaced : &kScaleTopField;
}

Choice Choose420To420(const Request& r) {
    constexpr LineCost kScaling = {16, 4};
    const s32 sw = r.source.width, sh = r.source.height, dw = r.active.width, dh = r.active.height;
    if (r.nearest) return !r.Is(F, F) ? nullptr : r.equalSize ? &kCopy : &kScaleNearest;
    if (r.Is(F, D) && sw == 352 && sh == 288 && dw == 720 && dh == 576 && !r.painted && r.roundsWeights)
        return {&kScaleAndWeave, kScaling};
    if (r.Is(D, F) && (sw == 352 || sw == 704 || sw == 720) && dw <= 352 && dh <= 288) return &kScaleFirstField;
    if (r.equalSize) return Copy420(r);
    return {Scale420(r), kScaling};
}

Choice Choose420To422P(const Request& r) {
    if (r.Is(I, F)) return &kScaleTopField;
    if (r.equalSize && r.Is(D, I)) return &kCopyFieldsToFrame;
    if (r.Is(I, I)) return r.equalSize ? &kCopyInterlaced : &kScaleInterlaced;
    if (r.Is(F, F)) return r.equalSize ? &kCopy : &kScale;
    return r.equalSize && r.Is(F, I) ? &kCopy : nullptr;
}

Choice Choose420ToYuyv(const Request& r) {
    return r.equalSize && r.bare ? &k420ToPacked : nullptr;
}

Choice Choose420ToUyvy(const Request& r) {
    if (r.equalSize) {
        if (r.Is(D, F)) return {&k420FieldsToPacked, {12, 16}};
        if (r.Is(F, F) || r.Is(I, I)) return {&k420ToPacked, {6, 8}};
        return nullptr;
    }
    constexpr LineCost kScaling = {16, 6};
    if (r.Is(D, F)) return {&kScale420FieldsToPacked, kScaling};
    if (r.Is(F, F)) return {&kScale420ToPacked, kScaling};
    return {r.Is(I, I) ? &kScale420InterlacedToPacked : nullptr, kScaling};
}

// Standard-definition input has kernels of its own, most of which make small pictures from one field.
const ImgResizerKernel* KernelD1UyvyTo420(const Request& r) {
    const s32 dw = r.active.width;
    if (r.to == F && r.from != D && (dw == 96 || dw == 112 || dw == 176)) return &kScaleD1TopFieldTo420;
    if (dw == 352) {
        if (r.from == D) return &kScaleD1FirstFieldTo420;
        return r.to == D ? &kScaleD1To420Fields : &kScaleD1TopFieldTo420;
    }
    if (dw == 720 && r.source.height == r.active.height && r.from != D) return r.to == D ? &kD1To420Fields : &kD1To420;
    return nullptr;
}

Choice ChooseUyvyTo420(const Request& r) {
    if (r.Is(D, D) && !r.painted)
        return r.equalSize && r.source.width == 720 && r.source.height == 576 ? &kD1FieldsTo420Fields : nullptr;
    if (r.source.width == 720 && !r.painted)
        if (const ImgResizerKernel* kernel = KernelD1UyvyTo420(r)) return kernel;
    if (r.from == D) return nullptr;
    if (r.equalSize) return r.to == D ? &kPackedTo420Fields : &kPackedTo420;
    if (r.from == F) return r.to == F ? &kScalePackedTo420 : r.to == D ? &kScalePackedTo420Fields : nullptr;
    return r.to == I ? &kScalePackedTo420Interlaced : r.to == F ? &kScalePackedTopFieldTo420 : nullptr;
}

Choice ChooseUyvyToUyvy(const Request& r) {
    if (r.from == D || r.to == D) return nullptr;
    if (r.equalSize) return &kCopy;
    return r.from == F ? &kScalePacked : r.to == I ? &kScalePackedInterlaced : &kScalePackedTopField;
}

Choice ChooseYuyvTo420(const Request& r) {
    return r.equalSize && r.bare ? &kPackedTo420 : nullptr;
}

Choice ChooseYuyvToYuyv(const Request& r) {
    return r.Is(F, F) ? &kScaleYuyv : nullptr;
}

Choice ChooseYuyvToNv12(const Request& r) {
    return r.Is(F, F) ? &kScaleYuyvToNv12 : nullptr;
}

Choice Choose422PTo420(const Request& r) {
    if (r.Is(I, F)) return &kScaleTopField;
    return r.equalSize ? &kCopy : r.Is(F, F) ? &kScale : nullptr;
}

Choice Choose422PTo422P(const Request& r) {
    if (r.Is(I, F)) return &kScaleTopField;
    return r.equalSize ? &kCopy : !r.Is(F, F) ? nullptr : r.nearest ? &kScaleNearest : &kScale422P;
}

// Semi-planar pictures from and to planar ones and each other.
Choice ChoosePairs(const Request& r) {
    return r.equalSize && r.bare && r.Is(F, F) ? &kConvertPairs : nullptr;
}

Choice ChoosePairsTo420(const Request& r) {
    return r.equalSize && r.bare && r.Is(F, D) ? &kConvertPairsToFields : ChoosePairs(r);
}

Choice ChooseNv12ToNv12(const Request& r) {
    return r.Is(F, F) ? &kScaleNv12 : nullptr;
}

Choice ChooseYv12ToYv12(const Request& r) {
    return r.equalSize && r.Is(F, F) ? &kCopy : nullptr;
}

struct LayoutPair {
    s32 from, to;  // VidYuvType
    LineCost cost;
    Choice (*choose)(const Request& request);
    u32 error;
};

constexpr LayoutPair kLayoutPairs[] = {
    {VID_YUV_420, VID_YUV_420, {4, 2}, Choose420To420, kErrors["ERR_IMG_RESIZER_420TO420_YUVTYPE_ILLEGAL"]},
    {VID_YUV_420, VID_YUV_422P, {16, 4}, Choose420To422P, kErrors["ERR_IMG_RESIZER_420TO422P_YUVTYPE_ILLEGAL"]},
    {VID_YUV_420, VID_YUV_YUYV, {6, 8}, Choose420ToYuyv, kErrors["ERR_IMG_RESIZER_420TOYUYV_YUVTYPE_ILLEGAL"]},
    {VID_YUV_420, VID_YUV_NV12, {0, 0}, ChoosePairs, kErrors["ERR_IMG_RESIZER_420TONV12_YUVTYPE_ILLEGAL"]},
    {VID_YUV_420, VID_YUV_NV21, {0, 0}, ChoosePairs, kErrors["ERR_IMG_RESIZER_420TONV21_YUVTYPE_ILLEGAL"]},
    {VID_YUV_420, VID_YUV_422, {0, 0}, Choose420ToUyvy, kErrors["ERR_IMG_RESIZER_420TO422_YUVTYPE_ILLEGAL"]},
    {VID_YUV_422, VID_YUV_420, {8, 6}, ChooseUyvyTo420, kErrors["ERR_IMG_RESIZER_422TO420_YUVTYPE_ILLEGAL"]},
    {VID_YUV_422, VID_YUV_422, {8, 6}, ChooseUyvyToUyvy, kErrors["ERR_IMG_RESIZER_422TO422_YUVTYPE_ILLEGAL"]},
    {VID_YUV_YUYV, VID_YUV_420, {8, 6}, ChooseYuyvTo420, kErrors["ERR_IMG_RESIZER_YUYVTO420_YUVTYPE_ILLEGAL"]},
    {VID_YUV_YUYV, VID_YUV_YUYV, {8, 6}, ChooseYuyvToYuyv, kErrors["ERR_IMG_RESIZER_YUYVTOYUYV_YUVTYPE_ILLEGAL"]},
    {VID_YUV_YUYV, VID_YUV_NV12, {0, 0}, ChooseYuyvToNv12, kErrors["ERR_IMG_RESIZER_YUYVTONV12_YUVTYPE_ILLEGAL"]},
    {VID_YUV_422P, VID_YUV_420, {16, 4}, Choose422PTo420, kErrors["ERR_IMG_RESIZER_422PTO420_YUVTYPE_ILLEGAL"]},
    {VID_YUV_422P, VID_YUV_422P, {16, 4}, Choose422PTo422P, kErrors["ERR_IMG_RESIZER_422PTO422P_YUVTYPE_ILLEGAL"]},
    {VID_YUV_NV12, VID_YUV_NV12, {0, 0}, ChooseNv12ToNv12, kErrors["ERR_IMG_RESIZER_NV12TONV12_YUVTYPE_ILLEGAL"]},
    {VID_YUV_NV12, VID_YUV_420, {0, 0}, ChoosePairsTo420, kErrors["ERR_IMG_RESIZER_NV12TO420_YUVTYPE_ILLEGAL"]},
    {VID_YUV_NV12, VID_YUV_NV21, {0, 0}, ChoosePairs, kErrors["ERR_IMG_RESIZER_NV12TONV21_YUVTYPE_ILLEGAL"]},
    {VID_YUV_NV21, VID_YUV_420, {0, 0}, ChoosePairsTo420, kErrors["ERR_IMG_RESIZER_NV21TO420_YUVTYPE_ILLEGAL"]},
    {VID_YUV_NV21, VID_YUV_NV12, {0, 0}, ChoosePairs, kErrors["ERR_IMG_RESIZER_NV21TONV12_YUVTYPE_ILLEGAL"]},
    {VID_YUV_YV12, VID_YUV_YV12, {0, 0}, ChooseYv12ToYv12, kErrors["ERR_IMG_RESIZER_END"]},
};

Request MakeRequest(const ImgResizerParam& p, bool nearest, bool roundsWeights) {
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
    for (const LayoutPair& pair : kLayoutPairs) {
        if (pair.from != param.l32SrcYuvType || pair.to != param.l32DstYuvType) continue;
        const Request request = MakeRequest(param, nearest, roundsWeights);
        const Choice choice = pair.choose(request);
        for (const LineCost& cost : {pair.cost, choice.cost})
            if (s64{cost.source} * request.source.width + s64{cost.written} * request.written.width > kScratchBytes)
                return kErrors["ERR_IMG_RESIZER_SELF_SRCWIDTH_ILLEGAL"];
        if (!choice.kernel) return pair.error;
        kernel = choice.kernel;
        return 0;
    }
    return kErrors["ERR_IMG_RESIZER_YUVTYPE_ILLEGAL"];
}

}  // namespace orv::resizer
