// The sum of transformed differences of 8x8 blocks with SSSE3.
#include <tmmintrin.h>

#include "h265enc/include/kernel_forms.h"
#include "h265enc/source/x86/lanes.h"

namespace orv::h265enc {
namespace {

using namespace simd;

// The first horizontal stage: four sums of neighbouring samples, then their four differences.
Vector FirstStage(const u8* row) {
    const Vector signs = _mm_setr_epi8(1, 1, 1, 1, 1, 1, 1, 1, 1, -1, 1, -1, 1, -1, 1, -1);
    double samples;
    std::memcpy(&samples, row, sizeof(samples));
    return _mm_maddubs_epi16(_mm_castpd_si128(_mm_set1_pd(samples)), signs);
}

}  // namespace

// After five stages magnitudes are at most 8,160: eight of them fit a lane. The sixth is left out as in the 4x4 form.
u32 CalcHADs8x8_x86(const u8* a, ptrdiff_t strideA, const u8* b, ptrdiff_t strideB) {
    Vector rows[8];
    for (s32 y = 0; y < 8; ++y)
        rows[y] = _mm_sub_epi16(FirstStage(a + y * strideA), FirstStage(b + y * strideB));
    for (s32 span = 1; span < 8; span *= 2)
        for (s32 y = 0; y < 8; ++y)
            if (!(y & span)) Butterfly(rows[y], rows[y + span]);
    Vector larger = _mm_setzero_si128();
    for (s32 y = 0; y < 8; y += 2) {
        SeparateDoublewords(rows[y], rows[y + 1]);
        Butterfly(rows[y], rows[y + 1]);
        larger = _mm_add_epi16(larger, LargerOfPairs(_mm_abs_epi16(rows[y])));
        larger = _mm_add_epi16(larger, LargerOfPairs(_mm_abs_epi16(rows[y + 1])));
    }
    return static_cast<u32>(SumOfDoublewords(EvenWords(larger)) + 1) >> 1;
}

}  // namespace orv::h265enc
