// An instance of the MPEG-2 decoder, and the steps of a Process call. The way of a picture:
//
//     module.cpp          a call of the host
//     headers.cpp         the headers up to the first slice
//     picture.cpp         chooses the frame and the references of the picture, gives finished lines to the host
//     slice.cpp           the macroblocks of a slice
//     blocks.cpp          their coefficients
//     reconstruction.cpp  their samples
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
    PictureView substitute;        // what takes the place of lost macroblocks
    PictureView marks;             // takes those of intra macroblocks while a refresh is awaited
};

// The field that has come of a frame.
struct FirstField {
    PictureHeader header;
    u32 userValue;
};

struct Mpeg2DecHandle {
    alignas(16) s16 blocks[12][64];
    Headers headers;

    SequenceFormat setUpFormat;
    FrameLayout layout;
    PictureView newer, older, auxiliary;  // two references, and the place of B pictures
    PictureViews views;
    s32 references;                        // how many of these two hold a whole picture of the stream
    bool inClosedGroup;                    // the B pictures before the latest I picture need only that one
    bool hasIPictures;                     // since the references were last forgotten
    s32 refreshesToCome;                   // before a stream without I pictures is shown
    std::optional<FirstField> firstField;  // while the second one is awaited
    s32 macroblocks;  // of the picture that is being decoded, up to here, have come or been replaced
    bool damaged;     // something of the frame is lost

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

// Decodes the picture whose headers have been taken. Answers VID_NO_PICTURE after the first field of a frame, and for
// a picture whose references have not come. A stream without I pictures is shown once it has been refreshed. What is
// lost of a frame is replaced, and the record of the output says so.
u32 Mpeg2DecDecodePicture(Mpeg2DecHandle& decoder, Units& units, u32 userValue, VidDecOutput& output);

void Mpeg2DecDecodeSlice(Mpeg2DecHandle& decoder, BitReader reader, u8 startCode);

// Tells that a slice begins in this line of the frame. The host gets those above while they are still in the cache.
void Mpeg2DecOutputPicture(Mpeg2DecHandle& decoder, s32 sliceLine);

}  // namespace orv::mpeg2dec
