// Only tests reach this file.
// Aids for looking into a stream or a picture while debugging. No operation calls them.
#pragma once

#include "common/picture/valid_map.h"
#include "h264dec/include/decoder.h"

namespace orv::h264dec {

// The cropped size of the input's first picture. The decoder takes in the parameter sets, but decodes nothing.
u32 H264DecProbeSize(H264DecMTDecoder& decoder, const u8* input, s32 bytes, s32& width, s32& height);

// Whether a unit of type 30 stands behind a start code of four bytes.
bool H264DecHasUnitType30(const u8* input, s32 bytes);

// Appends the map to a file as a planar 4:2:0 picture, in which valid samples are white and the others black.
void H264ReconPixelValidMap_Save(const ValidMap& map, const char* fileName);

}  // namespace orv::h264dec
