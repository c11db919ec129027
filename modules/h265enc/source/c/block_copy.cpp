// Copies and fills blocks.
#include <algorithm>
#include <cstring>

#include "h265enc/include/kernel_forms.h"

namespace orv::h265enc {
namespace {

// In pieces of a fixed size, each of which is one move of the processor.
template <s32 kWidth>
void CopyStrips(Plane& to, ConstPlane& from, s32& width, s32 height) {
    for (; width >= kWidth; width -= kWidth, to.samples += kWidth, from.samples += kWidth) {
#pragma GCC unroll 4
        for (s32 y = 0; y < height; ++y)
            std::memcpy(to.At(0, y).samples, from.At(0, y).samples, kWidth);
    }
}

}  // namespace

void H265EncMemCopyStride(Plane to, ConstPlane from, s32 width, s32 height) {
    CopyStrips<16>(to, from, width, height);
    CopyStrips<8>(to, from, width, height);
    CopyStrips<4>(to, from, width, height);
    CopyStrips<2>(to, from, width, height);
}

void H265EncSaveBuf_c(Plane to, ConstPlane from, s32 size) {
    H265EncMemCopyStride(to, from, size, size);
}

void H265EncSetMvValue_c(PlaneOf<H265EncPartition> partitions, s32 columns, s32 rows, H265EncPartition value) {
    for (s32 y = 0; y < rows; ++y)
        std::fill_n(partitions.At(0, y).samples, columns, value);
}

}  // namespace orv::h265enc
