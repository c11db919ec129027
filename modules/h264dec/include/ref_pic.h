// The reference lists as the macroblocks of a slice see them. The front end builds them for every slice.
#pragma once

#include "h264dec/include/macroblock.h"

namespace orv::h264dec {

struct H264DecFrameStore;  // the front end's; nothing here looks into it

constexpr s32 kLumaBorder = 32;  // readable samples on each side of a reference picture; half of it for chroma

enum H264DecPicStruct : u8 { kTopField = 1, kBottomField = 2, kFrame = 3 };

// Picture order counts wrap in a sequence that runs for months, so only their distances mean something.
constexpr s32 PocDistance(s32 to, s32 from) {
    return static_cast<s32>(static_cast<u32>(to) - static_cast<u32>(from));
}
constexpr s32 EarlierPoc(s32 a, s32 b) {
    return PocDistance(a, b) <= 0 ? a : b;
}

struct H264DecRefPicEntry {
    // First samples of the frame or of its field. pu8RefY is null in an empty entry.
    // Around each plane lies its border, in lines of this picture.
    u8* pu8RefY;
    u8* pu8RefU;
    u8* pu8RefV;
    s32 l32RefYStride;  // bytes from line to line of this picture: doubled for a field
    s32 l32RefUVStride;
    u8* pu8RefValidMap;  // bit of the first luma sample; null without a map
    // The picture's motion records, those of a field for a field entry: macroblock (x, y) at [y * u16MotionPitch + x].
    // A frame that was decoded as two fields keeps their rows interleaved, the top field's first.
    const H264DecMbMotion* ptMotion;
    H264DecFrameStore* ptFrameStore;
    // Names the picture in H264DecMbMotion: even for a frame and its top field, one more for its bottom field, 0 in an
    // empty entry. An address would not do: which store a later picture takes depends on the number of workers.
    u32 u32PicId;
    s32 l32TopPoc;  // of the fields of the stored frame
    s32 l32BottomPoc;
    s32 l32PicNum;        // FrameNumWrap of a frame; PicNum of a field
    u16 u16MotionPitch;   // records: the width in macroblocks, doubled for a field
    u8 u8RefStruct;       // H264DecPicStruct of this entry
    u8 u8FieldCoded : 1;  // the stored picture was decoded as fields
    u8 u8LongTerm : 1;
};
static_assert(sizeof(void*) == 8 || sizeof(H264DecRefPicEntry) <= 52);

struct H264DecRefPicList {
    static constexpr s32 kEntries = 32;

    H264DecRefPicEntry atEntry[kEntries];  // cleared from l32RefCount on
    s32 l32RefCount;                       // reference indices of the slice lie below it; entries below may be empty
};

}  // namespace orv::h264dec
