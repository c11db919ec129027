/*
 * Gives fixed block sizes of the shared pixel templates plain functions of their own, for
 * comparing blocks and for averaging neighbouring samples to half-sample positions. Each function
 * only forwards to one template and keeps no state. The averaging functions take the source first
 * while the template takes the destination first, so the two pairs of arguments change places on
 * the way; the rounding is passed on as it came.
 */
#include "common/mpegenc/pixel_kernels.h"

#include "common/mpeg/half_sample.h"
#include "common/pixels/sad.h"

namespace orv::mpegenc {

u32 MP4SAD16x16_c(const u8* cur, ptrdiff_t curStride, const u8* ref, ptrdiff_t refStride) {
    return pixels::Sad<16, 16>(cur, curStride, ref, refStride);
}

void MP4SAD16_4Point_c(const u8* cur, ptrdiff_t curStride, const u8* ref, ptrdiff_t refStride, s32* sad) {
    pixels::SadAround<16, 16>(cur, curStride, ref, refStride, sad);
}

u32 MP4Deviation16x16_c(const u8* src, ptrdiff_t stride) {
    return pixels::Deviation16x16(src, stride);
}

// Seventeen columns hold two blocks 16 wide, one starting a column after the other, so one call
// serves both. Each row of dst needs room for 17 bytes.
void PixAvgH17x16_c(const u8* src, ptrdiff_t srcStride, u8* dst, ptrdiff_t dstStride, s32 rounding) {
    mpeg::PixAvg<17, 16, mpeg::HALF_RIGHT>(dst, dstStride, src, srcStride, rounding);
}

void PixAvgV16x17_c(const u8* src, ptrdiff_t srcStride, u8* dst, ptrdiff_t dstStride, s32 rounding) {
    mpeg::PixAvg<16, 17, mpeg::HALF_DOWN>(dst, dstStride, src, srcStride, rounding);
}

void PixAvgH9x8_c(const u8* src, ptrdiff_t srcStride, u8* dst, ptrdiff_t dstStride, s32 rounding) {
    mpeg::PixAvg<9, 8, mpeg::HALF_RIGHT>(dst, dstStride, src, srcStride, rounding);
}

void PixAvgV8x9_c(const u8* src, ptrdiff_t srcStride, u8* dst, ptrdiff_t dstStride, s32 rounding) {
    mpeg::PixAvg<8, 9, mpeg::HALF_DOWN>(dst, dstStride, src, srcStride, rounding);
}

void PixAvgH8x8_c(const u8* src, ptrdiff_t srcStride, u8* dst, ptrdiff_t dstStride, s32 rounding) {
    mpeg::PixAvg<8, 8, mpeg::HALF_RIGHT>(dst, dstStride, src, srcStride, rounding);
}

void PixAvgV8x8_c(const u8* src, ptrdiff_t srcStride, u8* dst, ptrdiff_t dstStride, s32 rounding) {
    mpeg::PixAvg<8, 8, mpeg::HALF_DOWN>(dst, dstStride, src, srcStride, rounding);
}

void PixAvgC8x8_c(const u8* src, ptrdiff_t srcStride, u8* dst, ptrdiff_t dstStride, s32 rounding) {
    mpeg::PixAvg<8, 8, mpeg::HALF_CENTRE>(dst, dstStride, src, srcStride, rounding);
}

}  // namespace orv::mpegenc
