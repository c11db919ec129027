// The measures of motion detection. All compare a luma plane with the one before it and keep it for the next call.
#pragma once

#include "common/base/types.h"
#include "orvcodec/orvcodec.h"

namespace orv {

struct ImgMotionPlane {
    const u8* current;
    u8* reference;      // the previous plane, stored alike; receives the current one
    s32 width, height;  // stride equal to the width
    bool stackedFields;

    ptrdiff_t LineOffset(s32 y) const {
        const s32 line = !stackedFields ? y : y % 2 ? (height + 1) / 2 + y / 2 : y / 2;
        return ptrdiff_t{line} * width;
    }
};

// What counts as motion: in one of the areas, more pixels than areaThreshold that changed by more than pixelThreshold.
struct ImgMotionRule {
    s32 pixelThreshold, areaThreshold;
    s32 areaCount;
    const ImgMotionArea* areas;
};

// Memory between two calls, and for one call.
struct ImgMotionWork {
    s8* lastChange;  // a byte a pixel, zeros at first: how it last changed
    u8* marks;       // a byte a pixel, and three lines
    u8* sums;        // a line
};

bool ImgMotionSurveilDetect_c(const ImgMotionPlane& plane, const ImgMotionRule& rule, const ImgMotionWork& work);

// Finer answers, which the module itself does not ask for. Pixels count that differ by more than the threshold.
void ImgMotionSurveilBlockCount_c(const ImgMotionPlane& plane, u8 threshold, u8* counts);  // a byte for 8x8 pixels
void ImgMotionSurveilChangeMask_c(const ImgMotionPlane& plane, u8 threshold, u8* masks);   // a bit a pixel

}  // namespace orv
