// The cross filter with SSE2.
#include "common/simd/vectors.h"
#include "imagelib/include/img_crossfilter_kernels.h"
#include "imagelib/source/c/img_crossfilter_rows.h"

namespace orv {
namespace {

using namespace simd;

// 16 pixels; in place only the first sees a filtered neighbour on its left.
inline Vector FilterGroup(Vector above, Vector group, Vector below, u8 left, Vector right) {
    // The byte shift puts pixel i - 1 into lane i, and left fills the emptied lane 0.
    const Vector lefts = _mm_or_si128(_mm_slli_si128(group, 1), _mm_cvtsi32_si128(left));
    // The centre weighs a half and each neighbour an eighth, and every average rounds up.
    // Neighbours 10, 20, 30, 40 around 50 give 15 and 35, then 25, then 38.
    return _mm_avg_epu8(_mm_avg_epu8(_mm_avg_epu8(above, below), _mm_avg_epu8(lefts, right)), group);
}

// The end of a row, without touching what lies behind it.
struct PartialGroup {
    size_t bytes;

    Vector operator()(const u8* p) const {
        u8 group[16] = {};
        // The lanes past bytes stay zero; Store drops them, so they never reach the picture.
        std::memcpy(group, p, bytes);
        return Load16(group);
    }
    void Store(u8* p, Vector value) const {
        u8 group[16];
        Store16(group, value);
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
            const Vector filtered =
                FilterGroup(Load16(p - sourceStride), Load16(p), Load16(p + sourceStride), p[-1], Load16(p + 1));
            Store16(result + x, filtered);
        }
        // The first and last pixels of a row are not written here. With width 20 the loop covers 1
        // to 16 and leaves 17 and 18; with width 18 nothing is left.
        if (x >= width - 1) return;
        const PartialGroup load = {static_cast<size_t>(width - 1 - x)};
        const u8* p = in + x;
        load.Store(result + x,
                   FilterGroup(load(p - sourceStride), load(p), load(p + sourceStride), p[-1], load(p + 1)));
    });
}

}  // namespace orv
