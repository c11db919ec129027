#include <emmintrin.h>

#include "imagelib/include/img_crossfilter_kernels.h"
#include "imagelib/source/c/img_crossfilter_rows.h"

namespace orv {
namespace {

inline __m128i Load(const u8* p) {
    return _mm_loadu_si128(reinterpret_cast<const __m128i*>(p));
}

// 16 pixels; in place only the first sees a filtered neighbour on its left.
inline __m128i FilterGroup(__m128i above, __m128i group, __m128i below, u8 left, __m128i right) {
    const __m128i lefts = _mm_or_si128(_mm_slli_si128(group, 1), _mm_cvtsi32_si128(left));
    return _mm_avg_epu8(_mm_avg_epu8(_mm_avg_epu8(above, below), _mm_avg_epu8(lefts, right)), group);
}

// The end of a row, without touching what lies behind it.
struct PartialGroup {
    size_t bytes;

    __m128i operator()(const u8* p) const {
        u8 group[16] = {};
        std::memcpy(group, p, bytes);
        return Load(group);
    }
    void Store(u8* p, __m128i value) const {
        u8 group[16];
        _mm_storeu_si128(reinterpret_cast<__m128i*>(group), value);
        std::memcpy(p, group, bytes);
    }
};

}  // namespace

void ImgCrossFilterPlane_sse2(const u8* source, ptrdiff_t sourceStride, u8* out, ptrdiff_t outStride, s32 width,
                              s32 height) {
    FilterPlane(source, sourceStride, out, outStride, width, height, [=](const u8* in, u8* result) {
        s32 x = 1;
        for (; x + 16 <= width - 1; x += 16) {
            const u8* p = in + x;
            const __m128i filtered =
                FilterGroup(Load(p - sourceStride), Load(p), Load(p + sourceStride), p[-1], Load(p + 1));
            _mm_storeu_si128(reinterpret_cast<__m128i*>(result + x), filtered);
        }
        if (x >= width - 1) return;
        const PartialGroup load = {static_cast<size_t>(width - 1 - x)};
        const u8* p = in + x;
        load.Store(result + x,
                   FilterGroup(load(p - sourceStride), load(p), load(p + sourceStride), p[-1], load(p + 1)));
    });
}

}  // namespace orv
