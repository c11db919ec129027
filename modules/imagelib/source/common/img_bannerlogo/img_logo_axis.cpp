#include "imagelib/include/img_logo_axis.h"

namespace orv {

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
    position = (step > 0 ? VisibleStart() - logo : VisibleEnd()) + step;
}

s64 ImgLogoAxis::PicturesFor(s32 passes) const {
    constexpr s64 kForever = s64{1} << 61;
    const s64 stride = std::abs(step);
    if (stride == 0) return passes;
    const s64 distance = (std::min(window + windowLength, picture) - std::max<s64>(window, 0) + logo) * passes;
    const s64 pauses = pauseDistance > stride ? std::min<s64>(distance / pauseDistance, INT32_MAX) : 0;
    return std::min(distance / stride, kForever) + pauses * std::max<s64>(pauseLength, 0);
}

}  // namespace orv
