// The resizer's work on single rows, in plain C++.
#include "imagelib/source/common/img_resizer/resizer_kernels.h"

namespace orv::resizer {
namespace {

// Reads the sample at left and the one after it, so the row needs two samples. The weights of a
// pair add up to 8 or 64, which keeps a sum at or below 255 * 64 = 16320, within 16 bits.
void ScaleRow_c(const ColumnTable& columns, const u8* source, u16* sums) {
    for (s32 i = 0; i < columns.count; ++i) {
        const u8* pair = source + columns.left[i];
        sums[i] = static_cast<u16>(pair[0] * columns.weights[2 * i] + pair[1] * columns.weights[2 * i + 1]);
    }
}

// Both passes have multiplied by 1 << kShift, hence the double shift. In eighths, sums of 800 and
// 1600 with weight 2 and rounding 32 give (4800 + 3200 + 32) >> 6 = 125.
template <s32 kShift>
void BlendRows_c(const u16* upper, const u16* lower, s32 weight, s32 rounding, s32 count, u8* samples) {
    for (s32 i = 0; i < count; ++i)
        samples[i] =
            static_cast<u8>((upper[i] * ((1 << kShift) - weight) + lower[i] * weight + rounding) >> 2 * kShift);
}

void SplitPairs_c(const u8* pairs, s32 count, u8* first, u8* second) {
    for (s32 i = 0; i < count; ++i) {
        first[i] = pairs[2 * i];
        second[i] = pairs[2 * i + 1];
    }
}

void JoinPairs_c(const u8* first, const u8* second, s32 count, u8* pairs) {
    for (s32 i = 0; i < count; ++i) {
        pairs[2 * i] = first[i];
        pairs[2 * i + 1] = second[i];
    }
}

}  // namespace

const RowKernels kPortableRows = {ScaleRow_c, BlendRows_c<3>, BlendRows_c<6>, SplitPairs_c, JoinPairs_c};

}  // namespace orv::resizer
