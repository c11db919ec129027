// Motion detection as part of an instance.
#pragma once

#include <algorithm>

#include "imagelib/include/img_motionsurveil.h"
#include "videounit/source/common/image_stage.h"
#include "videounit/source/common/picture_planes.h"

namespace orv {

enum { kMotionOff = 0, kMotionOn = 1, kMotionReserved = 2 };  // reserved: the module is opened, but does not run

// The host's part with a copy of what it points to.
struct MotionSettings {
    VidMotionPart part = {};
    bool hasParam = false;
    ImgMotionParam param = {};
};

MotionSettings ReadMotionSettings(const VidMotionPart& part);
void ReportMotionSettings(const MotionSettings& settings, VidMotionPart& part);

// Writes the first four words of the host's own record, when motion detection is on.
void TellMotionPicture(const VidMotionPart& part, s32 width, s32 height, s32 imageType);

// The arena bytes that an instance keeps for the module. In small ones a detection that SetParam brings would otherwise
// take the room of the other modules.
inline s64 MotionBytes(const MotionSettings& settings, s32 width, s32 height) {
    const s64 area = PictureArea(width, height);
    const bool wanted = settings.part.l32Mode == kMotionOn || settings.part.l32Mode == kMotionReserved;
    return wanted || area <= 720 * 576 ? 3 * (area + std::max(width, 0)) + kSmallModuleBytes : 0;
}

class MotionStage {
 public:
    // SetParam may ask for pictures up to that size.
    void Open(VideoManager* manager, s32 maxWidth, s32 maxHeight);

    // Sets the module up for planar 4:2:0 pictures; does nothing when motion detection is off.
    u32 Configure(const MotionSettings& settings, s32 width, s32 height, s32 imageType);

    bool IsOpen() const { return stage_.Get(); }
    u32 Detect(const MotionSettings& settings, const u8* picture) const;
    u32 GetAreas(ImgMotionParam* param) const { return ImgMotionSurveilGetStatus(stage_.Get(), param); }
    u32 Debug(const char* command) const { return ImgMotionSurveilDebug(stage_.Get(), command); }
    void Close() { stage_.Close(); }

 private:
    VideoManager* manager_ = nullptr;
    s32 maxWidth_ = 0;
    s32 maxHeight_ = 0;
    ImageStage<ImgMotionSurveilOpen, ImgMotionSurveilSetParam, ImgMotionSurveilClose> stage_;
};

}  // namespace orv
