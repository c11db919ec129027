// Sums of absolute, squared and transformed differences with SSE2.
#include "common/pixels/sad_simd.h"
#include "h265enc/include/kernel_forms.h"
#include "h265enc/source/x86/lanes.h"

namespace orv::h265enc {
namespace {

using namespace simd;

// Adds the differences of a strip of 16, 8 or 4 columns.
template <s32 kWidth>
Vector CalcSADs(Vector sums, const u8* a, ptrdiff_t strideA, const u8* b, ptrdiff_t strideB, s32 height) {
    // Goes four rows at a time, so the height must be a multiple of 4. The inner step fills a
    // whole vector each time: one row of 16, two rows of 8 or four rows of 4.
    for (s32 y = 0; y < height; y += 4, a += 4 * strideA, b += 4 * strideB)
        for (s32 row = 0; row < 4; row += 16 / kWidth)
            sums = AddSad(sums, LoadRows<kWidth>(a + row * strideA, strideA),
                          LoadRows<kWidth>(b + row * strideB, strideB));
    return sums;
}

[[gnu::noinline]] u32 SadOfStrips(const u8* a, ptrdiff_t strideA, const u8* b, ptrdiff_t strideB, s32 width,
                                  s32 height) {
    Vector sums = _mm_setzero_si128();
    for (; width >= 16; width -= 16, a += 16, b += 16)
        sums = CalcSADs<16>(sums, a, strideA, b, strideB, height);
    if (width & 8) sums = CalcSADs<8>(sums, a, strideA, b, strideB, height);
    // The strip of 8 does not advance the pointers, so its width is added here. A width of 28 is
    // split into 16, then 8 at offset 0 and 4 at offset 8 of the rest. Widths must be multiples of
    // 4, as smaller remainders are not summed.
    if (width & 4) sums = CalcSADs<4>(sums, a + (width & 8), strideA, b + (width & 8), strideB, height);
    return SadTotal(sums);
}

template <s32 kSize>
u32 SquaredError(const u8* a, ptrdiff_t strideA, const u8* b, ptrdiff_t strideB) {
    constexpr s32 kWidth = kSize < 16 ? kSize : 16, kRows = 16 / kWidth;
    Vector sums = _mm_setzero_si128();
#pragma GCC unroll 4
    for (s32 y = 0; y < kSize; y += kRows, a += kRows * strideA, b += kRows * strideB)
        for (s32 x = 0; x < kSize; x += kWidth) {
            const Vector error = Difference(LoadRows<kWidth>(a + x, strideA), LoadRows<kWidth>(b + x, strideB));
            const Vector low = LowWords(error), high = HighWords(error);
            // Each doubleword gathers two squares. Even 64x64 samples that all differ by 255 total
            // 4,096 * 65,025 = 266,342,400, which fits 32 bits.
            sums = _mm_add_epi32(sums, _mm_add_epi32(_mm_madd_epi16(low, low), _mm_madd_epi16(high, high)));
        }
    return static_cast<u32>(SumOfDoublewords(sums));
}

}  // namespace

u32 CalcSad_x86(const u8* a, ptrdiff_t strideA, const u8* b, ptrdiff_t strideB, s32 width, s32 height) {
    if (width == 16 && height == 16) return Sad<16, 16>(a, strideA, b, strideB);
    return SadOfStrips(a, strideA, b, strideB, width, height);
}

u32 GetSSE_sse2(const u8* a, ptrdiff_t strideA, const u8* b, ptrdiff_t strideB, s32 size) {
    switch (size) {
        case 4:
            return SquaredError<4>(a, strideA, b, strideB);
        case 8:
            return SquaredError<8>(a, strideA, b, strideB);
        case 16:
            return SquaredError<16>(a, strideA, b, strideB);
        case 32:
            return SquaredError<32>(a, strideA, b, strideB);
        default:
            return SquaredError<64>(a, strideA, b, strideB);
    }
}

// The last stage of both Hadamard forms is not computed: |a + b| + |a - b| is twice the larger of |a| and |b|.
u32 CalcHADs4x4_sse(const u8* a, ptrdiff_t strideA, const u8* b, ptrdiff_t strideB) {
    const Vector first = LoadRows<4>(a, strideA), second = LoadRows<4>(b, strideB);
    Vector upper = _mm_sub_epi16(LowWords(first), LowWords(second));
    Vector lower = _mm_sub_epi16(HighWords(first), HighWords(second));
    // Rows 0 and 1 lie in one vector, 2 and 3 in the other. This step and the next Butterfly
    // complete the vertical transform; the third, after the columns are regrouped, is the first
    // horizontal stage.
    Butterfly(upper, lower);
    Vector even = _mm_unpacklo_epi64(upper, lower), odd = _mm_unpackhi_epi64(upper, lower);
    Butterfly(even, odd);
    SeparateDoublewords(even, odd);
    Butterfly(even, odd);
    const Vector larger = _mm_add_epi16(LargerOfPairs(Magnitudes(even)), LargerOfPairs(Magnitudes(odd)));
    // The odd words still hold leftovers of LargerOfPairs and are masked off. Taking the larger
    // instead of the sum of two magnitudes halves the result: sixteen differences of 1 give 8, not
    // 16.
    return static_cast<u32>(SumOfDoublewords(EvenWords(larger)));
}

}  // namespace orv::h265enc
