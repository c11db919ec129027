// A picture of the H.263 and MPEG-4 decoders: three planes of whole macroblocks with borders, in one block of memory.
#pragma once

#include <array>

#include "common/base/types.h"

namespace orv::mpeg {

constexpr s32 kLumaBorder = 32, kChromaBorder = kLumaBorder / 2;

// The largest picture that either decoder takes.
constexpr s32 kMostWidth = 1920, kMostHeight = 1088;

constexpr s32 MacroblocksOf(s32 samples) {
    return static_cast<s32>((s64{samples} + 15) / 16);
}

// Where the samples of a macroblock begin.
struct MacroblockPlace {
    u8 *pu8MbY, *pu8MbU, *pu8MbV;

    void MoveRight() { *this = {pu8MbY + 16, pu8MbU + 8, pu8MbV + 8}; }
};

// Where the six blocks of a macroblock begin. With field DCT the upper luma blocks hold its even lines, the lower ones
// its odd lines.
struct BlockPlaces {
    BlockPlaces(const MacroblockPlace& mb, ptrdiff_t frameStride, bool fieldDct = false)
        : lumaStride(fieldDct ? 2 * frameStride : frameStride), chromaStride(frameStride >> 1) {
        u8* const lower = mb.pu8MbY + (fieldDct ? frameStride : 8 * frameStride);
        samples = {mb.pu8MbY, mb.pu8MbY + 8, lower, lower + 8, mb.pu8MbU, mb.pu8MbV};
    }
    ptrdiff_t Stride(s32 block) const { return block < 4 ? lumaStride : chromaStride; }

    std::array<u8*, 6> samples;
    ptrdiff_t lumaStride, chromaStride;
};

// A host's buffer: planar 4:2:0 without gaps. The chroma planes have half the sides, rounded down.
struct HostPicture {
    u8* y;
    s32 width, height;

    u8* U() const { return y + width * height; }
    u8* V() const { return y + width * height * 5 / 4; }
};

struct DecodedFrame {
    static constexpr s64 Bytes(s32 width, s32 height) {
        return (16 * s64{MacroblocksOf(width)} + 2 * kLumaBorder) *
               (16 * s64{MacroblocksOf(height)} + 2 * kLumaBorder) * 3 / 2;
    }

    // Places the planes of a picture in the block; its bytes stay as they are.
    void LayOut(s32 width, s32 height);

    ptrdiff_t ChromaStride() const { return l32Stride >> 1; }
    MacroblockPlace At(s32 column, s32 row) const {
        const ptrdiff_t chroma = 8 * (row * ChromaStride() + column);
        return {pu8Y + 16 * (row * l32Stride + column), pu8U + chroma, pu8V + chroma};
    }

    // Both take a finished row of macroblocks, while it is still in the cache. The copy stops at the picture's size.
    void MP4DecExtendBorders(s32 row) const;
    void CopyOut(s32 row, const HostPicture& picture) const;

    u8 *pu8Y, *pu8U, *pu8V;
    u8* pu8Base;
    ptrdiff_t l32Stride;  // of luma
    s32 l32MbWidth, l32MbHeight;
};

}  // namespace orv::mpeg
