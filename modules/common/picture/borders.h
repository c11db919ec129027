// The borders of reference pictures: samples outside a plane repeat the nearest one inside.
// `plane` is the first sample; a field is a plane of half the height with a doubled stride.
#pragma once

#include "common/base/types.h"

namespace orv {

// Gives `lines` lines `border` samples on both sides.
void ExtendSides(u8* line, ptrdiff_t stride, s32 width, s32 lines, s32 border);

// Repeats the first and the last line, with their `sideBorder` samples on both sides, into `border` lines above and
// below; with `fields`, each field's own lines into `border` lines of that field.
void ExtendTopAndBottom(u8* plane, ptrdiff_t stride, s32 width, s32 height, s32 sideBorder, s32 border, bool fields);

// All the border that follows from the finished lines from `first` to before `end`: their sides, and the lines above or
// below the plane where they include its first or last line.
void ExtendPlaneRows(u8* plane, ptrdiff_t stride, s32 width, s32 height, s32 border, s32 first, s32 end);

}  // namespace orv
