// The temporal noise filter, in plain C++.
#include <algorithm>
#include <cstdlib>

#include "imagelib/include/img_temporalfilter_kernels.h"

namespace orv {
namespace {

constexpr s32 kBlock = 4;
constexpr s32 kWeightOne = 1024;

// Where a 4x4 block lies, cut at the edge of the plane.
struct Block {
    const ImgNoisePlane& plane;
    s32 left, top;

    template <class Function>
    void ForEachPixel(Function function) const {
        for (s32 y = top; y < std::min(top + kBlock, plane.height); ++y)
            for (s32 x = left; x < std::min(left + kBlock, plane.width); ++x) {
                const ptrdiff_t at = ptrdiff_t{y} * plane.width + x;
                function(plane.current[at], plane.previous[at]);
            }
    }
};

// Blocks that hardly changed take the last output; those that changed more take more of the new picture.
void FilterPlane(const ImgNoisePlane& plane) {
    for (s32 top = 0; top < plane.height; top += kBlock)
        for (s32 left = 0; left < plane.width; left += kBlock) {
            const Block block = {plane, left, top};
            s32 difference = 0;
            block.ForEachPixel([&](u8 current, u8 previous) { difference += std::abs(current - previous); });
            const s32 weight = difference <= 32 ? 0 : std::min(16 * difference, kWeightOne);
            block.ForEachPixel([=](u8& current, u8& previous) {
                current = previous = static_cast<u8>((previous * (kWeightOne - weight) + current * weight) >> 10);
            });
        }
}

}  // namespace

void ImgTemporalFilterFrame_c(const ImgNoisePlane (&planes)[3], s32 (&)[3], u8*) {
    std::ranges::for_each(planes, FilterPlane);
}

}  // namespace orv
