/*
 * Copies the host's motion record into settings of its own and runs the detection module from that
 * copy. Open must come before Configure, which needs the manager and the largest size, and Detect
 * relies on a successful Configure with detection on.
 */
#include "videounit/source/common/motion_stage.h"

namespace orv {
namespace {

void DescribePicture(ImgMotionParam& param, s32 width, s32 height, s32 imageType) {
    param.l32Width = width;
    param.l32Height = height;
    param.u32YuvType = VID_YUV_420;
    param.l32ImageType = imageType;
}

}  // namespace

MotionSettings ReadMotionSettings(const VidMotionPart& part) {
    // A host may have freed the record of a detection that it switches off.
    MotionSettings settings = {part, part.l32Mode == kMotionOn && part.ptParam, {}};
    if (settings.hasParam) settings.param = *part.ptParam;
    // The copy must not keep a pointer that the host may free later.
    settings.part.ptParam = nullptr;
    return settings;
}

void ReportMotionSettings(const MotionSettings& settings, VidMotionPart& part) {
    // The stored part holds a null pointer, so the host's pointer is saved before the assignment
    // and put back after it.
    ImgMotionParam* const param = part.ptParam;  // the host's own
    part = settings.part;
    part.ptParam = param;
}

void TellMotionPicture(const VidMotionPart& part, s32 width, s32 height, s32 imageType) {
    if (part.l32Mode == kMotionOn && part.ptParam) DescribePicture(*part.ptParam, width, height, imageType);
}

void MotionStage::Open(VideoManager* manager, s32 maxWidth, s32 maxHeight) {
    manager_ = manager;
    maxWidth_ = maxWidth;
    maxHeight_ = maxHeight;
}

u32 MotionStage::Configure(const MotionSettings& settings, s32 width, s32 height, s32 imageType) {
    if (settings.part.l32Mode != kMotionOn) return 0;
    if (!settings.hasParam) {
        ImgMotionSurveilHandle* none = nullptr;
        return ImgMotionSurveilOpen(&none, nullptr, manager_);  // its error for a missing record
    }
    ImgMotionParam param = settings.param;
    // The first opening tries the largest size, so that later growth finds room. If that fails,
    // Configure below opens the module at the current size.
    DescribePicture(param, maxWidth_, maxHeight_, imageType);
    stage_.Reserve(param, manager_);
    DescribePicture(param, width, height, imageType);
    return stage_.Configure(&param, manager_);
}

u32 MotionStage::Detect(const MotionSettings& settings, const u8* picture) const {
    if (settings.part.l32Mode != kMotionOn) return 0;
    const ImgMotionInput input = {picture, settings.part.pu8Result};
    return ImgMotionSurveilProcess(stage_.Get(), &input);
}

}  // namespace orv
