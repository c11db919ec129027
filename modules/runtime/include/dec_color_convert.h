// Only tests reach this file.
// Conversions of decoded pictures between planar 4:2:0 and packed layouts, between frame and field order, and the
// repair of combing, with the kernels that DecPostProcInitOnce chooses. Widths and heights are even; pictures of other
// sizes stay untouched.
#pragma once

#include "common/picture/copy_picture.h"

namespace orv {

enum DecPackedType {
    DEC_PACKED_UYVY = 2,
    DEC_PACKED_BGR24 = 4  // blue, green, red
};

// A planar picture is contiguous: the luma lines, then U and V with half of the stride. The packed one has as many
// pixels in a line. From planar the packed picture becomes bottom-up, to planar it is read top-down.
void DecColorConvertFromI420(u8* packed, const u8* picture, s32 width, s32 height, s32 stride, s32 type);
void DecColorConvertToI420(u8* picture, const u8* packed, s32 width, s32 height, s32 stride, s32 type);

void DecCombRepair(u8* picture, s32 width, s32 height, s32 stride);

// Between a frame and its two fields stored one after the other.
void DecFieldsToFrame(const u8* fields, s32 fieldsStride, u8* frame, s32 frameStride, s32 width, s32 height);
void DecFrameToFields(const u8* frame, u8* fields, s32 width, s32 height);

// The planes of a picture; Pixel is u8 or const u8.
template <class Pixel>
struct DecPlanes {
    // Of a contiguous picture.
    DecPlanes(Pixel* picture, s32 width, s32 height, s32 stride)
        : y(picture),
          u(y + ptrdiff_t{stride} * height),
          v(u + ptrdiff_t{stride / 2} * (height / 2)),
          lumaStride(stride),
          chromaStride(stride / 2),
          width(width),
          height(height) {}

    Pixel *y, *u, *v;
    ptrdiff_t lumaStride, chromaStride;
    s32 width, height;
};

// Kernels; the stride of the packed picture may be negative. The forms that make BGR round differently, and those
// of the comb repair decide differently.
using DecToPackedKernel = void(const Picture420& picture, u8* packed, ptrdiff_t packedStride);
using DecFromPackedKernel = void(const u8* packed, ptrdiff_t packedStride, const DecPlanes<u8>& picture);
using DecCombRepairKernel = void(u8* plane, ptrdiff_t stride, s32 width, s32 height);

struct DecColorConvKernels {
    DecToPackedKernel *DecI420ToBGR24, *DecI420ToUYVY;
    DecFromPackedKernel *DecBGR24ToI420, *DecUYVYToI420;
    DecCombRepairKernel* DecCombRepair8;  // a plane, 8 samples at a time
};
extern DecColorConvKernels DecColorConvTable;

// Goes back to the portable kernels; no picture may be converted meanwhile.
void DecPostProcInitCOnly();

DecToPackedKernel DecI420ToBGR24_c, DecI420ToBGR24_sse2, DecI420ToUYVY_c, DecI420ToUYVY_sse2;
DecFromPackedKernel DecBGR24ToI420_c, DecBGR24ToI420_sse2, DecUYVYToI420_c, DecUYVYToI420_sse2;
DecCombRepairKernel DecCombRepair8_c, DecCombRepair8_sse2;

// Layouts that no type stands for. The Field forms are for interlaced pictures.
extern DecToPackedKernel *const DecI420ToBGR32, *const DecI420ToYUYV;
extern DecToPackedKernel *const DecI420ToYUYVField, *const DecI420ToUYVYField;
extern DecFromPackedKernel *const DecBGR32ToI420, *const DecYUYVToI420;

}  // namespace orv
