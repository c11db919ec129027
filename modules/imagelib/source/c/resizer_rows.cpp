#include "imagelib/source/common/img_resizer/resizer_kernels.h"

namespace orv::resizer {
namespace {

void ScaleRow_c(const ColumnTable& columns, const u8* source, u16* sums) {
    for (s32 i = 0; i < columns.count; ++i) {
        const u8* pair = source + columns.left[i];
        sums[i] = static_cast<u16>(pair[0] * columns.weights[2 * i] + pair[1] * columns.weights[2 * i + 1]);
    }
}

void BlendRows_c(const u16* upper, const u16* lower, s32 lowerWeight, s32 count, u8* samples) {
    for (s32 i = 0; i < count; ++i)
        samples[i] = static_cast<u8>((upper[i] * (8 - lowerWeight) + lower[i] * lowerWeight + 32) >> 6);
}

}  // namespace

const RowKernels kPortableRows = {ScaleRow_c, BlendRows_c};

}  // namespace orv::resizer
