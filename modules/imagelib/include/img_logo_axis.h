// How a moving logo travels along one direction: through its window, out at one side, in at the other, with pauses.
#pragma once

#include <algorithm>
#include <cstdlib>

#include "common/base/types.h"

namespace orv {

// A length of the host's reference size in the picture; lengths that no picture has stay within 32 bits.
inline s64 ImgScaled(s64 length, s32 picture, s32 reference) {
    return Clip3<s64>(INT32_MIN, INT32_MAX, length * picture / reference);
}

// All lengths count picture pixels; forward is right or down.
struct ImgLogoAxis {
    s64 picture;
    s64 window, windowLength;
    s64 logo;
    s64 position;                    // of the logo, from the window's start
    s64 step;                        // a picture
    s64 pauseDistance, pauseLength;  // a pause of so many pictures after each distance, a multiple of the step
    s64 moves;                       // since the last pause
    s64 pause;                       // pictures of the present one, 0 while moving

    s64 VisibleStart() const { return std::max<s64>(0, -window); }
    s64 VisibleEnd() const { return std::min(windowLength, picture - window); }
    bool IsOutside() const { return position >= VisibleEnd() || position <= VisibleStart() - logo; }

    void Advance();   // to the next picture, from a place within the window
    void ComeBack();  // the same from a place outside, to the side from which the step leads inside
};

// The pictures that so many passes take, with their pauses, along the slower direction.
s64 ImgBannerLogoCycleLength(const ImgLogoAxis& x, const ImgLogoAxis& y, s32 passes);

}  // namespace orv
