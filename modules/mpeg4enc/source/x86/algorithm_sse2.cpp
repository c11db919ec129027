// The SSE2 kernels of search, prediction and events.
#include "common/mpegenc/events_simd.h"
#include "common/pixels/sad_simd.h"
#include "mpeg4enc/include/encoder.h"
#include "mpeg4enc/include/kernels.h"

namespace orv::mpeg4enc {

void MP4EncBsWriteIntraBlockResidual_sse2(const s16* levels, BitWriter& writer) {
    WriteBlockEvents(levels, simd::ScanMask(levels), true, writer);
}

void MP4EncBsWriteInterBlockResidual_sse2(const s16* levels, BitWriter& writer) {
    WriteBlockEvents(levels, simd::ScanMask(levels), false, writer);
}

u32 MP4SAD8x8_sse2(const u8* cur, ptrdiff_t curStride, const u8* ref, ptrdiff_t refStride) {
    return simd::Sad<8, 8>(cur, curStride, ref, refStride);
}

void MP4SAD8_4Point_sse2(const u8* cur, ptrdiff_t curStride, const u8* ref, ptrdiff_t refStride, s32* sad) {
    simd::SadAround<8, 8>(cur, curStride, ref, refStride, sad);
}

void PixAvgV8x8UV_sse2(const u8* srcU, const u8* srcV, u8* dstU, u8* dstV, ptrdiff_t srcStride, ptrdiff_t dstStride,
                       s32 rounding) {
    PixAvgV8x8_sse2(srcU, srcStride, dstU, dstStride, rounding);
    PixAvgV8x8_sse2(srcV, srcStride, dstV, dstStride, rounding);
}

void PixAvgH8x8UV_sse2(const u8* srcU, const u8* srcV, u8* dstU, u8* dstV, ptrdiff_t srcStride, ptrdiff_t dstStride,
                       s32 rounding) {
    PixAvgH8x8_sse2(srcU, srcStride, dstU, dstStride, rounding);
    PixAvgH8x8_sse2(srcV, srcStride, dstV, dstStride, rounding);
}

void MP4EncPixAvgHV_sse2(const u8* ref, ptrdiff_t refStride, u8* hPlane, ptrdiff_t hStride, u8* vPlane,
                         ptrdiff_t vStride, s32 rounding) {
    PixAvgH17x16_sse2(ref - 1, refStride, hPlane, hStride, rounding);
    PixAvgV16x17_sse2(ref - refStride, refStride, vPlane, vStride, rounding);
}

void MP4HalfSAD4Point_sse2(const u8* cur, ptrdiff_t curStride, const u8* vPlane, ptrdiff_t vStride, const u8* hPlane,
                           ptrdiff_t hStride, s32* sad) {
    using namespace simd;
    Vector sums[4] = {};
#pragma GCC unroll 2
    for (s32 y = 0; y < 16; ++y, cur += curStride, hPlane += hStride, vPlane += vStride) {
        const Vector row = Load16(cur);
        sums[0] = AddSad(sums[0], Load16(hPlane), row);
        sums[1] = AddSad(sums[1], Load16(hPlane + 1), row);
        sums[2] = AddSad(sums[2], Load16(vPlane), row);
        sums[3] = AddSad(sums[3], Load16(vPlane + vStride), row);
    }
    StoreSadTotals(sad, sums);
}

}  // namespace orv::mpeg4enc
