// Sample adaptive offset on a rectangle, as H.265 and SVAC2 have it. Every sample of the rectangle is written, so the
// caller leaves out those whose neighbours may not be used. The source is a copy: it never overlaps the destination.
#pragma once

#include "common/base/types.h"

namespace orv::h265 {

// The four edge classes, by the line through a sample and its two neighbours; then band offset
enum SaoType : u8 { kSaoHorizontal, kSaoVertical, kSaoFalling, kSaoRising, kSaoBand };

struct SaoOffsets {
    u8 type;
    u8 startBand;
    s8 offset[4];  // of four bands in a row; or of a valley, a low corner, a high corner and a peak
};

using SaoBlockKernel = void(const SaoOffsets& sao, const u8* src, ptrdiff_t srcStride, u8* dst, ptrdiff_t dstStride,
                            s32 width, s32 height);

namespace {  // the including file may be compiled for another processor

// From a sample to one of its neighbours; the other lies opposite.
constexpr ptrdiff_t SaoNeighbourStep(s32 type, ptrdiff_t stride) {
    return type == kSaoHorizontal ? 1 : type == kSaoVertical ? stride : type == kSaoFalling ? stride + 1 : stride - 1;
}

inline void SaoBlock(const SaoOffsets& sao, const u8* src, ptrdiff_t srcStride, u8* __restrict dst, ptrdiff_t dstStride,
                     s32 width, s32 height) {
    const ptrdiff_t step = SaoNeighbourStep(sao.type, srcStride);
    const s8 byShape[5] = {sao.offset[0], sao.offset[1], 0, sao.offset[2], sao.offset[3]};
    s8 byBand[32] = {};
    for (s32 k = 0; k < 4; ++k)
        byBand[(sao.startBand + k) & 31] = sao.offset[k];
    const auto sign = [](s32 a, s32 b) { return (a > b) - (a < b); };
    for (s32 y = 0; y < height; ++y, src += srcStride, dst += dstStride) {
        if (sao.type == kSaoBand)
            for (s32 x = 0; x < width; ++x)
                dst[x] = ClipU8(src[x] + byBand[src[x] >> 3]);
        else
            for (s32 x = 0; x < width; ++x)
                dst[x] = ClipU8(src[x] + byShape[2 + sign(src[x], src[x - step]) + sign(src[x], src[x + step])]);
    }
}

}  // namespace
}  // namespace orv::h265
