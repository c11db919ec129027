// A picture as the kernels see it: planes whose rows hold elements, whatever the layout and the order of the fields.
#pragma once

#include "imagelib/include/img_module.h"

namespace orv::resizer {

// An element is one sample, a pair of chroma samples, or the four bytes of two packed pixels.
struct Plane {
    u8* data;
    ptrdiff_t stride;
    s32 width, height;  // in elements and rows
    s32 elementBytes;
    ptrdiff_t secondField;  // bytes from the first field to the second, where one is stored after the other
    bool woven = false;     // such fields, seen as one picture whose rows alternate between them

    u8* Row(s32 row) const {
        return woven ? data + (row & 1) * secondField + (row >> 1) * stride : data + row * stride;
    }
};

// Packed layouts have one plane; NV12 and NV21 have two, the second with the chroma pairs.
struct Picture {
    s32 yuvType;
    s32 planeCount;
    Plane planes[3];
};

struct Rectangle {
    s32 left, top, width, height;  // luma samples, even
};

struct Margins {
    s32 top, bottom, left, right;
};

struct Colour {
    u8 y, u, v;
};

// How the fields of a picture are treated.
enum class Fields : u8 {
    Whole,      // not at all
    Alternate,  // one after the other; their rows lie in turn
    Stacked,    // one after the other; the second is stored behind the first
    Woven       // stored one behind the other, but worked on as one picture with rows in turn
};

// The planes of a rectangle within a picture of the given layout. Missing chroma pointers are found from the luma
// pointer and the full height. Of stacked fields the second begins half of the field rows after the first.
Picture MakePicture(s32 yuvType, const ImgPicture& memory, s32 fullHeight, const Rectangle& area, s32 fieldRows);

// A source field has half of the rows, or the only one; of a destination with an odd number the first has one more.
Picture SourceField(const Picture& picture, Fields fields, s32 field);
Picture DestinationField(const Picture& picture, Fields fields, s32 field);

// Paints the margins and returns what they enclose.
Picture PaintMargins(const Picture& picture, const Margins& margins, const Colour& colour);

}  // namespace orv::resizer
