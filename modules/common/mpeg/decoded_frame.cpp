/*
 * Lays three bordered planes out in one block of memory and serves them a macroblock row at a
 * time. LayOut needs pu8Base and has to come first, as the other methods use the pointers, stride
 * and counts it sets.
 */
#include "common/mpeg/decoded_frame.h"

#include <algorithm>

#include "common/base/copy_plane.h"
#include "common/picture/borders.h"

namespace orv::mpeg {

void DecodedFrame::LayOut(s32 width, s32 height) {
    l32MbWidth = MacroblocksOf(width);
    l32MbHeight = MacroblocksOf(height);
    l32Stride = 16 * l32MbWidth + 2 * kLumaBorder;
    const ptrdiff_t lumaBytes = l32Stride * (16 * l32MbHeight + 2 * kLumaBorder);
    pu8Y = pu8Base + kLumaBorder * l32Stride + kLumaBorder;
    pu8U = pu8Base + lumaBytes + kChromaBorder * ChromaStride() + kChromaBorder;
    // A chroma plane has half the stride and half the lines: 176x144 gives 240 * 208 = 49920 bytes
    // of luma and 12480 for each chroma plane.
    pu8V = pu8U + lumaBytes / 4;
}

void DecodedFrame::MP4DecExtendBorders(s32 row) const {
    ExtendPlaneRows(pu8Y, l32Stride, 16 * l32MbWidth, 16 * l32MbHeight, kLumaBorder, 16 * row, 16 * row + 16);
    for (u8* plane : {pu8U, pu8V})
        ExtendPlaneRows(plane, ChromaStride(), 8 * l32MbWidth, 8 * l32MbHeight, kChromaBorder, 8 * row, 8 * row + 8);
}

void DecodedFrame::CopyOut(s32 row, const HostPicture& picture) const {
    const MacroblockPlace from = At(0, row);
    // At a height of 1080, row 67 has only 8 lines left.
    const s32 width = picture.width, lines = std::min(16, picture.height - 16 * row);
    CopyPlane(from.pu8MbY, l32Stride, picture.y + 16 * row * width, width, width, lines);
    const s32 chromaWidth = width / 2, chromaOffset = 8 * row * chromaWidth;
    CopyPlane(from.pu8MbU, ChromaStride(), picture.U() + chromaOffset, chromaWidth, chromaWidth, lines / 2);
    CopyPlane(from.pu8MbV, ChromaStride(), picture.V() + chromaOffset, chromaWidth, chromaWidth, lines / 2);
}

}  // namespace orv::mpeg
