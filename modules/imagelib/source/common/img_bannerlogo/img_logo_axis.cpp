/*
 * Moves a logo along one axis picture by picture, with pauses on the way, and counts the pictures
 * that a number of passes takes. Position, moves since the last pause and pictures already paused
 * stay in the axis between calls.
 */
#include "imagelib/include/img_logo_axis.h"

namespace orv {
namespace {

s64 PicturesFor(const ImgLogoAxis& axis, s32 passes) {
    constexpr s64 kForever = s64{1} << 61;
    const s64 stride = std::abs(axis.step);
    if (stride == 0) return passes;
    const s64 distance = (axis.VisibleEnd() - axis.VisibleStart() + axis.logo) * passes;
    const s64 pauses = axis.pauseDistance > stride ? std::min<s64>(distance / axis.pauseDistance, INT32_MAX) : 0;
    return std::min(distance / stride, kForever) + pauses * std::max<s64>(axis.pauseLength, 0);
}

}  // namespace

// With step 2, pauseDistance 6 and pauseLength 3, three calls move the logo, the next three hold
// it with pause at 1, 2 and 3, and the seventh moves it again with moves at 1.
void ImgLogoAxis::Advance() {
    const s64 stride = std::abs(step);
    const bool pauses = pauseDistance >= stride && pauseLength > 0;
    if (pauses && pause == 0 && moves * stride == pauseDistance) {
        moves = 0;
        pause = 1;
    } else if (pauses && pause > 0 && pause < pauseLength) {
        ++pause;
    } else {
        if (pauses) moves = pause == 0 ? moves + 1 : 1;
        pause = 0;
        position += step;
    }
}

void ImgLogoAxis::ComeBack() {
    const bool pauseBegins = pauseDistance > 0 && moves * std::abs(step) == pauseDistance;
    if (pauseBegins || (pause > 0 && pause < pauseLength)) {
        moves = 0;
        ++pause;
        return;
    }
    pause = 0;
    ++moves;
    // A step of zero gives no direction, so the old position decides the side.
    const bool fromStart = step != 0 ? step > 0 : position < VisibleEnd();
    position = (fromStart ? VisibleStart() - logo : VisibleEnd()) + step;
}

s64 ImgBannerLogoCycleLength(const ImgLogoAxis& x, const ImgLogoAxis& y, s32 passes) {
    return std::max(PicturesFor(x, passes), PicturesFor(y, passes));
}

}  // namespace orv
