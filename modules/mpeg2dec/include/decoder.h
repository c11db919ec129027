// An instance of the MPEG-2 decoder, and the steps of a Process call.
#pragma once

#include <array>
#include <optional>

#include "common/mpeg/open_size.h"
#include "mpeg2dec/include/errors.h"
#include "mpeg2dec/include/headers.h"
#include "runtime/include/video_manager.h"

namespace orv::mpeg2dec {

// A frame or one of its fields. The planes have no borders.
struct PictureView {
    std::array<u8*, 3> planes;
    ptrdiff_t stride;  // of luma
    s32 height;
};

// What follows from a SequenceFormat.
struct FrameLayout {
    s32 width, height;
    s32 chromaShiftX, chromaShiftY;
    s32 blocksPerMacroblock;
};

// Where the picture that is being decoded is written, and what it is predicted from.
struct PictureViews {
    PictureView current;           // the frame or the field
    PictureView currentFields[2];  // in a frame picture
    PictureView frames[2];         // forward, backward
    PictureView fields[2][2];      // the same by parity
};

struct Mpeg2DecHandle {
    alignas(16) s16 blocks[12][64];
    Headers headers;

    SequenceFormat setUpFormat;
    FrameLayout layout;
    PictureView newer, older, auxiliary;  // two references, and the place of B pictures
    PictureViews views;
    std::optional<PictureHeader> firstField;  // of a frame whose second is awaited

    u8* output;          // null: the picture that is being decoded does not go to the host
    s32 linesOut;        // how many the host has
    bool slicesInOrder;  // otherwise it gets them all at the end

    u8* frameStore;
    s32 maxWidth, maxHeight;
    mpeg::HostRoom hostRoom;
    VideoManager* manager;
};

// Three 4:2:0 frames, each with whole macroblocks in both fields.
constexpr s64 FrameStoreBytes(s32 maxWidth, s32 maxHeight) {
    return maxWidth * AlignUp<s64>(maxHeight, 32) * 9 / 2;
}

// Decodes the picture whose headers have been taken. Answers VID_NO_PICTURE after the first field of a frame.
// Damage in the slices is no error: the macroblocks that it costs stay as they were.
u32 Mpeg2DecDecodePicture(Mpeg2DecHandle& decoder, Units& units, u8* output);

// False when the slice has ended with the last macroblock of the picture.
bool Mpeg2DecDecodeSlice(Mpeg2DecHandle& decoder, BitReader reader, u8 startCode);

// Tells that a slice begins in this line of the frame. The host gets those above while they are still in the cache.
void Mpeg2DecOutputPicture(Mpeg2DecHandle& decoder, s32 sliceLine);

}  // namespace orv::mpeg2dec
