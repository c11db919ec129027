#include "runtime/include/dec_output.h"

#include "common/base/copy_plane.h"
#include "common/params/param_items.h"
#include "runtime/include/codec_module.h"

namespace orv {
namespace {

template <class Item>
const Item* FindItem(const VidDecParam& param, u32 type) {
    return FindParamItem<Item>(param.tCodec.ptExtension, type);
}

bool IsStandardDefinition(s64 width, s64 height) {
    return (width == 352 || width == 704 || width == 720) && (height == 480 || height == 576);
}

// The two fields of a plane of the picture, and the lines of the host's buffer that they go to.
DecFieldPlane FieldsOf(const DecOutputStage& stage, const DecOutputPicture& picture, s32 component, u8* out) {
    const Picture420& planes = picture.tPlanes;
    const s32 shift = component > 0;
    const s32 width = planes.width >> shift, height = planes.height >> shift;
    const ptrdiff_t lumaBytes = ptrdiff_t{planes.width} * planes.height;
    const ptrdiff_t offsets[3] = {0, lumaBytes, lumaBytes + lumaBytes / 4};
    const u8* const sources[3] = {planes.y, planes.u, planes.v};
    const ptrdiff_t stride = component == 0 ? planes.lumaStride : planes.chromaStride;
    const bool stacked = picture.l32LowerFieldRow != 0;
    return {.top = sources[component],
            .bottom = sources[component] + (stacked ? picture.l32LowerFieldRow >> shift : 1) * stride,
            .stride = stacked ? stride : 2 * stride,
            .outTop = out + offsets[component],
            .outBottom = out + offsets[component] + width,
            .outStride = 2 * ptrdiff_t{width},
            .width = width,
            .height = height,
            .work = stage.pu8DiLineBuf,
            .history = stage.pu8DiPrevFieldBuf};
}

void Weave(const DecFieldPlane& plane) {
    CopyPlane(plane.top, plane.stride, plane.outTop, plane.outStride, plane.width, (plane.height + 1) / 2);
    CopyPlane(plane.bottom, plane.stride, plane.outBottom, plane.outStride, plane.width, plane.height / 2);
}

}  // namespace

bool DecOutputNeedsBuffers(const VidDecParam& param, s64 width, s64 height) {
    return FindItem<VidDeinterlaceItem>(param, VID_ITEM_DEC_DEINTERLACE) || IsStandardDefinition(width, height) ||
           (width >= 720 && height >= 576);
}

void DecOutputPlan(MemoryPlan& plan, DecOutputStage* stage, s64 width, s64 height) {
    plan.Block(stage ? &stage->pu8DiLineBuf : nullptr, DecDeinterlaceWorkBytes(width));
    plan.Block(stage ? &stage->pu8DiPrevFieldBuf : nullptr, DecDeinterlaceHistoryBytes(width, height));
}

bool DecOutputOpen(DecOutputStage& stage, const VidDecParam& param) {
    const auto* validMap = FindItem<VidSwitchItem>(param, VID_ITEM_DEC_VALID_MAP);
    stage.l32ValidMapOn = validMap && validMap->l32Value == 1;
    return DecOutputApplyItems(stage, param);
}

bool DecOutputApplyItems(DecOutputStage& stage, const VidDecParam& param) {
    if (const auto* hint = FindItem<VidStructHintItem>(param, VID_ITEM_DEC_STRUCT_HINT)) {
        stage.l32HintWidth = hint->l32ValueA;
        stage.l32HintHeight = hint->l32ValueB;
        stage.l32HintStructure = hint->l32Structure;
    }
    const auto* deinterlace = FindItem<VidDeinterlaceItem>(param, VID_ITEM_DEC_DEINTERLACE);
    if (deinterlace && stage.pu8DiLineBuf) {
        const bool known = deinterlace->l32Mode >= 0 && deinterlace->l32Mode < DEC_DEINTERLACE_MODES;
        stage.l32DiOn = deinterlace->l32On == 1;
        stage.pfDeinterlace = known ? DecDeinterlaceTable[deinterlace->l32Mode] : nullptr;
        if (!known) return false;
    }
    if (const auto* digest = FindItem<VidSwitchItem>(param, VID_ITEM_DEC_DIGEST_CHECK))
        stage.l32DigestCheck = digest->l32Value != 0;
    return true;
}

void DecOutputPresetValidArea(VidDecOutput& output, bool sound) {
    if (auto* area = FindParamItem<VidDecOutItem>(output.ptItems, VID_ITEM_DEC_OUT_VALID_AREA)) {
        area->l32Value = 0;
        area->l32ValidArea = sound ? 100 : 0;
    }
}

bool DecOutputBeginCall(DecOutputStage& stage, const VidDecInput& input, VidDecOutput& output) {
    DecOutputPresetValidArea(output);
    stage.l32DigestMismatch = stage.u8TextSeen = 0;
    if (!stage.l32DigestCheck) return true;
    if (!FindParamItem<VidDecOutItem>(output.ptItems, VID_ITEM_DEC_OUT_DIGEST)) return false;
    constexpr s32 kStartCodeBytes = 4;
    if (input.l32Length > kDigestUnitBytes + kStartCodeBytes)
        stage.au8Digest = ComputeDigest(input.pu8Stream, input.l32Length - kDigestUnitBytes);
    return true;
}

void DecOutputNoteUserData(DecOutputStage& stage, const PrivateUserData& info) {
    stage.u8TextSeen |= info.u8TextSeen;
    if (info.u8StructCode != 0) stage.l32CodingStructure = info.u8StructCode;
    if (info.u8DigestPresent && info.au8CarriedDigest != stage.au8Digest) stage.l32DigestMismatch = 1;
}

void DecOutputNoteSequence(DecOutputStage& stage) {
    if (!stage.u8TextSeen) stage.l32CodingStructure = VID_IMAGE_FRAME;
}

bool DecOutputIsStacked(const DecOutputStage& stage, s32 width, s32 height) {
    const bool hinted = stage.l32HintWidth == width && stage.l32HintHeight == height;
    return (hinted ? stage.l32HintStructure : stage.l32CodingStructure) == VID_IMAGE_FIELD;
}

void DecOutputTellDigest(const DecOutputStage& stage, VidDecOutput& output) {
    auto* item = FindParamItem<VidDecOutItem>(output.ptItems, VID_ITEM_DEC_OUT_DIGEST);
    if (item && stage.l32DigestCheck) item->l32Value = !stage.l32DigestMismatch;
}

void DecOutputTellValidArea(const DecOutputStage& stage, s64 validPixels, s64 pixels, VidDecOutput& output) {
    auto* item = FindParamItem<VidDecOutItem>(output.ptItems, VID_ITEM_DEC_OUT_VALID_AREA);
    if (item) item->l32ValidArea = stage.l32ValidMapOn ? static_cast<s32>(validPixels * 100 / pixels) : 100;
}

bool DecIsInterlacedSize(s32 width, s32 height) {
    return IsStandardDefinition(width, height) || (width == 1920 && height == 1088);
}

void DecOutputWrite(DecOutputStage& stage, const DecOutputPicture& picture, CopyPicture420Kernel* copy,
                    const VidDecInput& input, VidDecOutput& output) {
    output.l32Width = picture.tPlanes.width;
    output.l32Height = picture.tPlanes.height;
    output.l32ImageType = VID_IMAGE_FRAME;
    // Asking for it once chooses the best kernel for the rest of the stream.
    if (input.u32Flags & VID_DECFLAG_DEINTERLACE) stage.pfDeinterlace = DecDeinterlaceTable[DecDeinterlaceMotionEdge];
    const bool wanted = stage.l32DiOn || VidDecFlags(input) & VID_DECFLAG_DEINTERLACE;
    const bool deinterlace = wanted && picture.bInterlaced && stage.pfDeinterlace && stage.pu8DiLineBuf;
    if (!deinterlace && picture.l32LowerFieldRow == 0) return copy(picture.tPlanes, output.pu8Picture);

    DecDeinterlaceKernel* const luma = deinterlace ? stage.pfDeinterlace : Weave;
    DecDeinterlaceKernel* const chroma = deinterlace ? DecDeinterlaceTable[DecDeinterlaceMedian] : Weave;
    for (s32 component = 0; component < 3; ++component)
        (component == 0 ? luma : chroma)(FieldsOf(stage, picture, component, output.pu8Picture));
}

}  // namespace orv
