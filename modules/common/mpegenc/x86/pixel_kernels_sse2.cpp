// Block differences and half-sample averages of the MPEG encoders with SSE2.
#include "common/mpeg/half_sample_simd.h"
#include "common/mpegenc/pixel_kernels.h"
#include "common/pixels/sad_simd.h"

namespace orv::mpegenc {
namespace {

// A block with one column or one row more than the vectors have.
template <s32 kWidth, s32 kHeight, mpeg::HalfSample kPosition>
void HalfSamplePlane(u8* dst, ptrdiff_t dstStride, const u8* src, ptrdiff_t srcStride, s32 rounding) {
    // The even part of the width: 16 for 17, 8 for 9. Even widths stay as they are.
    constexpr s32 kLanes = kWidth & ~1;
    // Whatever is not HALF_RIGHT is averaged downwards, so HALF_CENTRE must not be passed.
    const ptrdiff_t neighbour = kPosition == mpeg::HALF_RIGHT ? 1 : srcStride;
    const simd::Vector roundDown = simd::Bytes(rounding);
    const auto average = [&](s32 x) {
        const simd::Vector here = simd::LoadRow<kLanes>(src + x), next = simd::LoadRow<kLanes>(src + x + neighbour);
        simd::StoreRow<kLanes>(dst + x, simd::MeanOfRows(here, next, roundDown).mean);
    };
    for (s32 y = 0; y < kHeight; ++y, dst += dstStride, src += srcStride) {
        average(0);
        // An odd width takes a second, overlapping pass from column 1. Only its last column is
        // new, the others are written again with the same means, so dst must not overlap src.
        if (kWidth > kLanes) average(1);
    }
}

}  // namespace

u32 MP4SAD16x16_sse2(const u8* cur, ptrdiff_t curStride, const u8* ref, ptrdiff_t refStride) {
    return simd::Sad<16, 16>(cur, curStride, ref, refStride);
}

// OfferNeighbours pairs these sums with kSmallDiamond by index, so the order must stay left, up,
// right, down. The samples around the reference block are read too, which at a picture's edge
// takes the margins.
void MP4SAD16_4Point_sse2(const u8* cur, ptrdiff_t curStride, const u8* ref, ptrdiff_t refStride, s32* sad) {
    simd::SadAround<16, 16>(cur, curStride, ref, refStride, sad);
}

u32 MP4Deviation16x16_sse2(const u8* src, ptrdiff_t stride) {
    return simd::Deviation16x16(src, stride);
}

// 17 means from 18 samples a row. When src starts one sample left of a block, columns 0 to 15
// predict the half step left and 1 to 16 the one right, as HalfSamplePlanes::Of reads them.
void PixAvgH17x16_sse2(const u8* src, ptrdiff_t srcStride, u8* dst, ptrdiff_t dstStride, s32 rounding) {
    HalfSamplePlane<17, 16, mpeg::HALF_RIGHT>(dst, dstStride, src, srcStride, rounding);
}

// The same idea by rows: 18 are read, 17 written, and the prediction for the half step down begins
// at the second.
void PixAvgV16x17_sse2(const u8* src, ptrdiff_t srcStride, u8* dst, ptrdiff_t dstStride, s32 rounding) {
    HalfSamplePlane<16, 17, mpeg::HALF_DOWN>(dst, dstStride, src, srcStride, rounding);
}

void PixAvgH9x8_sse2(const u8* src, ptrdiff_t srcStride, u8* dst, ptrdiff_t dstStride, s32 rounding) {
    HalfSamplePlane<9, 8, mpeg::HALF_RIGHT>(dst, dstStride, src, srcStride, rounding);
}

void PixAvgV8x9_sse2(const u8* src, ptrdiff_t srcStride, u8* dst, ptrdiff_t dstStride, s32 rounding) {
    HalfSamplePlane<8, 9, mpeg::HALF_DOWN>(dst, dstStride, src, srcStride, rounding);
}

void PixAvgH8x8_sse2(const u8* src, ptrdiff_t srcStride, u8* dst, ptrdiff_t dstStride, s32 rounding) {
    simd::PixAvg<8, 8, mpeg::HALF_RIGHT>(dst, dstStride, src, srcStride, rounding);
}

void PixAvgV8x8_sse2(const u8* src, ptrdiff_t srcStride, u8* dst, ptrdiff_t dstStride, s32 rounding) {
    simd::PixAvg<8, 8, mpeg::HALF_DOWN>(dst, dstStride, src, srcStride, rounding);
}

// Reads nine columns and nine rows. PredictMacroblock expects this kernel last of its three, after
// right and down.
void PixAvgC8x8_sse2(const u8* src, ptrdiff_t srcStride, u8* dst, ptrdiff_t dstStride, s32 rounding) {
    simd::PixAvg<8, 8, mpeg::HALF_CENTRE>(dst, dstStride, src, srcStride, rounding);
}

}  // namespace orv::mpegenc
