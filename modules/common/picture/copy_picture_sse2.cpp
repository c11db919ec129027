// Copies a 4:2:0 picture with SSE2.
#include "common/base/copy_plane.h"
#include "common/picture/copy_picture.h"
#include "common/simd/vectors.h"

namespace orv {
namespace {

// The output is not read again, so it does not need to displace anything in the caches.
void StreamPlane(const u8* src, ptrdiff_t srcStride, u8* dst, s32 width, s32 height) {
    if (width % 16 != 0 || reinterpret_cast<uintptr_t>(dst) % 16 != 0)
        return CopyPlane(src, srcStride, dst, width, width, height);
    for (s32 y = 0; y < height; ++y, src += srcStride, dst += width) {
#pragma GCC unroll 4
        for (s32 x = 0; x < width; x += 16)
            _mm_stream_si128(reinterpret_cast<simd::Vector*>(dst + x), simd::Load16(src + x));
    }
}

}  // namespace

void CopyPicture420_sse2(const Picture420& picture, u8* out) {
    const s32 width = picture.width, height = picture.height;
    const ptrdiff_t lumaBytes = ptrdiff_t{width} * height;
    StreamPlane(picture.y, picture.lumaStride, out, width, height);
    StreamPlane(picture.u, picture.chromaStride, out + lumaBytes, width / 2, height / 2);
    StreamPlane(picture.v, picture.chromaStride, out + lumaBytes + lumaBytes / 4, width / 2, height / 2);
    _mm_sfence();
}

}  // namespace orv
