// The host's picture, and the post-filter that smooths block edges in it. The frames are never filtered.
//
// A macroblock's horizontal edges are smoothed first, then the vertical ones: by the same kernel, in a transposed copy.
#include <algorithm>

#include "common/base/copy_plane.h"
#include "mpeg4dec/include/decoder.h"

namespace orv::mpeg4dec {
namespace {

constexpr s32 kReach = 4;  // of the filter into the macroblocks above and to the left, rounded up

// A macroblock in one plane; width and height tell how much of it lies inside the picture.
struct Area {
    u8* samples;
    ptrdiff_t stride;
    s32 width, height;
};

// Needs memory for the whole size, but smooths no edge that lies outside the picture.
template <s32 kSize>
void SmoothEdges(const Area& area, s32 quantiser) {
    const Mp4DecKernelTable& kernels = Mp4DecDspTable;
    const auto smooth = [&](u8* samples, ptrdiff_t stride, s32 lines) {
        for (s32 y = 0; y < kSize && y < lines; y += 8)
            for (s32 x = 0; x < kSize; x += 8)
                kernels.Mp4DecDeblockHorEdge(samples + y * stride + x, stride, quantiser);
    };
    const auto transpose = kSize == 16 ? kernels.Mp4DecTranspose16x16 : kernels.Mp4DecTranspose8x8;
    smooth(area.samples, area.stride, area.height);
    alignas(16) u8 columns[kSize * kSize];
    transpose(columns, kSize, area.samples - kReach, area.stride);
    smooth(columns + kReach * kSize, kSize, area.width);
    transpose(area.samples - kReach, area.stride, columns, kSize);
}

// A macroblock that the picture's edge cuts is completed from the frame, in a copy.
template <s32 kSize>
void SmoothCutMacroblock(const Area& area, const u8* decoded, ptrdiff_t decodedStride, s32 quantiser) {
    constexpr s32 kSide = kReach + kSize;
    u8 copy[kSide * kSide];
    u8* const corner = area.samples - kReach * area.stride - kReach;
    CopyPlane(decoded - kReach * decodedStride - kReach, decodedStride, copy, kSide, kSide, kSide);
    CopyPlane(corner, area.stride, copy, kSide, kReach + area.width, kReach + area.height);
    SmoothEdges<kSize>({copy + kReach * kSide + kReach, kSide, area.width, area.height}, quantiser);
    CopyPlane(copy, kSide, corner, area.stride, kReach + area.width, kReach + area.height);
}

template <s32 kSize>
void SmoothMacroblock(const Area& plane, s32 column, s32 row, const u8* decoded, ptrdiff_t decodedStride,
                      s32 quantiser) {
    const s32 x = kSize * column, y = kSize * row;
    const s32 width = std::min(kSize, plane.width - x), height = std::min(kSize, plane.height - y);
    if (width <= 0 || height <= 0) return;  // a single luma line has no chroma
    const Area area = {plane.samples + y * plane.stride + x, plane.stride, width, height};
    if (width == kSize && height == kSize)
        SmoothEdges<kSize>(area, quantiser);
    else
        SmoothCutMacroblock<kSize>(area, decoded, decodedStride, quantiser);
}

// What is left to do for a macroblock once its row has been copied.
void MP4DecOutputMB(const MP4DecHandle& decoder, s32 column, s32 row, s32 quantiser) {
    const MP4DecFrame& frame = decoder.tCurFrame;
    const mpeg::HostPicture& picture = decoder.output;
    const s32 width = picture.width, height = picture.height;
    const Area y = {picture.y, width, width, height};
    const Area u = {picture.U(), width / 2, width / 2, height / 2}, v = {picture.V(), u.stride, u.width, u.height};
    const Mp4DecMbContext decoded = frame.At(column, row);
    SmoothMacroblock<16>(y, column, row, decoded.pu8MbY, frame.l32Stride, quantiser);
    SmoothMacroblock<8>(u, column, row, decoded.pu8MbU, frame.ChromaStride(), quantiser);
    SmoothMacroblock<8>(v, column, row, decoded.pu8MbV, frame.ChromaStride(), quantiser);
}

}  // namespace

void MP4DecOutputRow(const MP4DecHandle& decoder, s32 row) {
    decoder.tCurFrame.CopyOut(row, decoder.output);
    // The first row and the first column are left as they are, inner edges and all.
    if (row == 0) return;
    const MP4DecMbInfo* const infos = decoder.ptMbInfoOrigin + row * decoder.MbWidth();
    for (s32 column = 1; column < decoder.MbWidth(); ++column)
        if (infos[column].u8Quant > decoder.l32FilterQuantThr)
            MP4DecOutputMB(decoder, column, row, infos[column].u8Quant);
}

void MP4DecOutputPicture(const MP4DecHandle& decoder) {
    for (s32 row = 0; row < decoder.tRefFrame.l32MbHeight; ++row)
        decoder.tRefFrame.CopyOut(row, decoder.output);
}

}  // namespace orv::mpeg4dec
