// Copies blocks in pieces of fixed sizes, each of which is one move of the processor.
#include "h265enc/include/kernels.h"

namespace orv::h265enc {
namespace {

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

}  // namespace orv::h265enc
