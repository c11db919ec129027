// The pictures that the H.263, MPEG-2 and MPEG-4 encoders work on: the host's, and two frames with margins.
#pragma once

#include "common/base/types.h"

namespace orv::mpegenc {

constexpr s32 kMaxSize = 4080;                        // 255 macroblocks
constexpr s32 kMarginColumns = 32, kMarginRows = 16;  // of luma; chroma has half

// The sizes that follow from the host's width and height.
struct Geometry {
    s32 width, height;

    constexpr bool IsWithin(s32 mostWidth, s32 mostHeight) const {
        return width > 0 && width <= mostWidth && height > 0 && height <= mostHeight;
    }
    constexpr s32 MbColumns() const { return (width + 15) / 16; }
    constexpr s32 MbRows() const { return (height + 15) / 16; }
    constexpr s32 Macroblocks() const { return MbColumns() * MbRows(); }
    constexpr s32 CodedWidth() const { return 16 * MbColumns(); }
    constexpr s32 CodedHeight() const { return 16 * MbRows(); }
    constexpr s32 CodedPixels() const { return 256 * Macroblocks(); }
    constexpr bool IsPadded() const { return width % 16 != 0 || height % 16 != 0; }
    constexpr s32 FrameStride() const { return CodedWidth() + 2 * kMarginColumns; }
    constexpr s32 FrameLumaBytes() const { return FrameStride() * (CodedHeight() + 2 * kMarginRows); }
    constexpr s32 TwoFramesBytes() const { return 3 * FrameLumaBytes(); }
};

// Samples to be read, or written.
struct Samples {
    u8* first;
    ptrdiff_t stride;

    Samples At(s32 x, s32 y) const { return {first + y * stride + x, stride}; }
    Samples Quarter(s32 block) const { return At(8 * (block & 1), 8 * (block >> 1)); }
};

// A picture, or a macroblock in it.
struct Planes {
    Samples y, u, v;

    Planes Macroblock(s32 column, s32 row) const {
        return {y.At(16 * column, 16 * row), u.At(8 * column, 8 * row), v.At(8 * column, 8 * row)};
    }
    // Of a macroblock: four of luma, U, V.
    Samples Block(s32 block) const { return block < 4 ? y.Quarter(block) : block == 4 ? u : v; }
};

struct Frames {
    u8* block;  // of TwoFramesBytes
    Planes source;
    Planes reconstruction;  // of the picture being coded
    Planes reference;       // the reconstruction of the last picture that was delivered

    void LayOut(const Geometry& geometry);
    // The host's picture is coded where it lies. One that is no multiple of 16 is copied into the reconstruction and
    // filled up with `padding`, so the source of a block must not be read once the block is reconstructed.
    void TakeSource(u8* picture, const Geometry& geometry, u8 padding = 0);
    void Swap();
};

// A macroblock's place, and its samples in each of the pictures.
struct MacroblockPlace {
    s32 column, row;
    Planes source, reconstruction, reference;

    MacroblockPlace(const Frames& frames, s32 x, s32 y)
        : column(x),
          row(y),
          source(frames.source.Macroblock(x, y)),
          reconstruction(frames.reconstruction.Macroblock(x, y)),
          reference(frames.reference.Macroblock(x, y)) {}
};

// Fills a frame's margins from the edges of its coded size.
void MP4EncPictureExtendBorder(const Planes& frame, const Geometry& geometry);

}  // namespace orv::mpegenc
