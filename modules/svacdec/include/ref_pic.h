// Pictures and reference lists as the macroblocks of a slice see them.
#pragma once

#include "common/picture/valid_map.h"
#include "runtime/include/row_progress.h"
#include "svacdec/include/macroblock.h"
#include "svacdec/include/slice_header.h"

namespace orv::svacdec {

struct SVACDecFrameStore;  // the picture buffer's; nothing here looks into it

constexpr s32 kLumaBorder = 32;  // samples on each side of a frame or field; half of it for chroma

// How far the two fields of a frame are final, in lines of a field.
struct SVACDecRowsDone {
    RowProgress l32TopRowsDone, l32BottomRowsDone;
};

// A frame or one of its fields.
struct SVACDecRefPicEntry {
    u8* pu8Y;
    u8* pu8U;
    u8* pu8V;
    s32 l32YStride;  // doubled for a field
    s32 l32UVStride;
    s32 l32Width;
    s32 l32Height;
    ValidMap tValidMap;
    SVACDecMotionInfo* ptMBInfo;  // macroblock (x, y) at [y * l32MBInfoStride + x]
    s32 l32MBInfoStride;
    s32 l32PicStructure;
    SVACDecRowsDone* ptRowsDone;
    SVACDecFrameStore* ptFrameStore;
    s64 s64SortKey;  // while a list is built
};

struct SVACDecRefPicList {
    static constexpr s32 kEntries = kMaxRefIndices;

    SVACDecRefPicEntry atEntry[kEntries];
    s32 l32Count;
};

}  // namespace orv::svacdec
