// The half-sample planes, row after row: the passes that read samples.
#include "common/h265/interpolation_simd.h"
#include "h265enc/include/kernel_forms.h"

namespace orv::h265enc {

using namespace h265;

void H265EncFrameFilterYHor_sse3(s16* dst, const u8* src, ptrdiff_t stride, s32 rows) {
    const ByteFilter<kLumaTaps> filter(kHalfSample);
#pragma GCC unroll 2
    // The first of the eight taps lies three samples to the left. Rows are run through without a
    // break, so at a row's ends the filter takes in samples of the adjoining rows.
    for (ptrdiff_t i = 0; i < rows * stride; i += 8)
        Store16(dst + i, LessOffset(filter.Horizontal(src + i - 3)));
}

void H265EncFrameFilterYMC_sse3(u8* dst, const u8* src, ptrdiff_t stride, s32 rows) {
    const ByteFilter<kLumaTaps> filter(kHalfSample);
    const auto samples = [&](const Vector* pairs) {
        // Multiplying by 512 with rounding is (x + 32) >> 6: a sum of 100 gives 2.
        return _mm_mulhrs_epi16(filter.Vertical(pairs), _mm_set1_epi16(0x8000 >> 6));
    };
    for (ptrdiff_t i = 0; i < rows * stride; i += 16) {
        Vector left[4], right[4];
        for (s32 k = 0; k < 4; ++k) {
            // Rows -3 to 4 are taken in pairs, k = 0 giving -3 and -2, and interleaved for the
            // byte filter.
            const Vector upper = Load16(src + i + (2 * k - 3) * stride), lower = Load16(src + i + (2 * k - 2) * stride);
            left[k] = _mm_unpacklo_epi8(upper, lower);
            right[k] = _mm_unpackhi_epi8(upper, lower);
        }
        Store16(dst + i, _mm_packus_epi16(samples(left), samples(right)));
    }
}

}  // namespace orv::h265enc
