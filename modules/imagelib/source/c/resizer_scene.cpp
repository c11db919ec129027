#include "imagelib/source/common/img_resizer/resizer_scene.h"

#include <cstdlib>

namespace orv::resizer {
namespace {

// The sum of the differences, and the sum of each as a share (in 256ths) of the new mean.
constexpr s32 kLeastDifference = 20;
constexpr s32 kLeastShare = 60;

s32 MeanSample(const Plane& plane) {
    u64 sum = 0;
    for (s32 y = 0; y < plane.height; ++y) {
        const u8* row = plane.Row(y);
        u32 rowSum = 0;
        for (s32 x = 0; x < plane.width; ++x)
            rowSum += row[x];
        sum += rowSum;
    }
    return static_cast<s32>(sum / (static_cast<u64>(plane.width) * static_cast<u64>(plane.height)));
}

}  // namespace

bool SceneChanged(SceneMeans& previous, const Picture& picture) {
    s32 difference = 0, share = 0;
    for (s32 i = 0; i < 3; ++i) {
        const s32 mean = MeanSample(picture.planes[i]);
        const s32 change = std::abs(previous.means[i] - mean);
        difference += change;
        share += change * 256 / (mean + 1);
        previous.means[i] = static_cast<u8>(mean);
    }
    return difference >= kLeastDifference && share >= kLeastShare;
}

}  // namespace orv::resizer
