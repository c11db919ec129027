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

// Kernels; the stride of the packed picture may be negative. Their forms round and decide differently.
using DecToPackedKernel = void(const Picture420& picture, u8* packed, ptrdiff_t packedStride);
using DecFromPackedKernel = void(const u8* packed, ptrdiff_t packedStride, u8* picture, s32 width, s32 height,
                                 s32 stride);
using DecCombRepairKernel = void(u8* plane, ptrdiff_t stride, s32 width, s32 height);

struct DecColorConvKernels {
    DecToPackedKernel *DecI420ToBGR24, *DecI420ToUYVY;
    DecFromPackedKernel *DecBGR24ToI420, *DecUYVYToI420;
    DecCombRepairKernel* DecCombRepair8;  // a plane, 8 samples at a time
};
extern DecColorConvKernels DecColorConvTable;

// Goes back to the portable kernels; no picture may be converted meanwhile.
void DecPostProcInitCOnly();

DecToPackedKernel DecI420ToBGR24_c, DecI420ToBGR24_sse2;
DecCombRepairKernel DecCombRepairPlane_c, DecCombRepairPlane_sse2;

// Layouts that no type stands for. The Field forms are for interlaced pictures.
extern DecToPackedKernel *const DecI420ToBGR32, *const DecI420ToYUYV, *const DecI420ToYUYVField,
                                                                          *const DecI420ToUYVYField;
extern DecFromPackedKernel *const DecBGR32ToI420, *const DecYUYVToI420;

}  // namespace orv
