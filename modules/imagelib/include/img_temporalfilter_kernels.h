// The forms of the temporal noise filter. They are two different filters, not one at two speeds.
#pragma once

#include "common/base/types.h"

namespace orv {

// A plane of the new picture and the same plane of the last output; both receive the result. The filter sees the plane
// as if it were continued with zeros up to the padded size.
struct ImgNoisePlane {
    u8 *current, *previous;  // stride equal to the width
    s32 width, height;
    s32 paddedWidth, paddedHeight;
};

constexpr s32 kImgNoiseLevels = 30;

constexpr s64 ImgNoiseWorkBytes(s64 paddedWidth) {
    return 19 * AlignUp<s64>(paddedWidth, 16) + 80;
}

// Filters Y, U and V. The levels are the last estimates of their noise, which a form may replace for the next picture.
using ImgTemporalFilterKernel = void(const ImgNoisePlane (&planes)[3], s32 (&levels)[3], u8* work);

ImgTemporalFilterKernel ImgTemporalFilterFrame_c, ImgTemporalFilterFrame_sse2;

// One of the planes; answers its next level.
s32 ImgTemporalFilterPlane_sse2(const ImgNoisePlane& plane, s32 level, u8* work);

}  // namespace orv
