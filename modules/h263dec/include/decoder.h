// An instance of the H.263 decoder, and the steps of a Process call. Steps that can fail return 0 or an error.
// The way of a picture:
//
//     module.cpp          a call of the host
//     picture_header.cpp  the header
//     picture_layer.cpp   rows and macroblocks, which begin with macroblock_header.h; the host gets finished rows
//     coefficients.cpp    the blocks of a macroblock
//     reconstruction.cpp  its samples
#pragma once

#include "common/bits/bit_reader.h"
#include "common/mpeg/decoded_frame.h"
#include "common/mpeg/motion_vector.h"
#include "common/mpeg/open_size.h"
#include "h263dec/include/errors.h"
#include "runtime/include/video_manager.h"

namespace orv::h263dec {

using H263DecBitReader = BitReader;
using H263DecFrame = mpeg::DecodedFrame;
using mpeg::MotionVector;

struct PictureSize {
    s32 width, height;
    bool operator==(const PictureSize&) const = default;
};

// 800x600 is coded in whole macroblocks, and delivered without the last lines.
constexpr PictureSize kSvga = {800, 600}, kCodedSvga = {800, 608};

// What a picture header with PLUSPTYPE may leave out, to keep it from an earlier one.
struct LastingOptions {
    u32 sourceFormat;
    u32 modes;               // the bits of OPPTYPE behind the format
    PictureSize customSize;  // 0 by 0 until it is read
};

enum PictureType : u32 { PICTURE_I, PICTURE_P };

struct PictureHeader {
    u32 type;  // a PictureType, or a reserved number
    PictureSize size;
    s32 rounding;
    bool modifiedQuantisation;  // Annex T
};

struct H263DecMbInfo {
    MotionVector vector;
    s8 type;  // set before any sample is written: MB_NOT_CODED vouches that both frames are equal here
};

// The macroblock that is being decoded.
struct Macroblock {
    s32 column, row;
    mpeg::MacroblockPlace place;
    H263DecMbInfo* info;
    bool firstRowOfGob;  // of one with a header: the vectors above do not count
};

struct H263DecHandle {
    alignas(16) s16 coefficients[6][64];
    H263DecBitReader reader;
    LastingOptions options;
    PictureHeader header;
    s32 quant;

    // The reference keeps its size until a picture of another one needs it.
    H263DecFrame current, reference;
    PictureSize referenceSize;
    u8* frameBlocks[2];
    H263DecMbInfo* mbInfo;  // in raster order
    PictureSize mbInfoSize;

    PictureSize openSize;
    mpeg::HostRoom hostRoom;
    VideoManager* manager;
};

constexpr u32 kStartCodeBits = 17;

// Moves bit by bit to the next start code, but not far; false when there is none.
bool SeekStartCode(BitReader& reader);

// Leaves the reader on the first macroblock.
u32 H263DecDecodePictureHeader(H263DecHandle& decoder);

// Into the current frame and, row by row, into the host's picture.
u32 H263DecDecodeIFrame(H263DecHandle& decoder, const mpeg::HostPicture& picture);
u32 H263DecDecodePFrame(H263DecHandle& decoder, const mpeg::HostPicture& picture);

}  // namespace orv::h263dec
