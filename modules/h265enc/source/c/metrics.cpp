// How far a prediction or a reconstruction lies from its source.
#include <cstdlib>

#include "h265enc/include/kernel_forms.h"

namespace orv::h265enc {
namespace {

// Transforms kSize values in place, `step` apart, with butterflies over halving distances: 4, 2, 1
// for a size of 8. The order of the results does not matter here, since only their magnitudes are
// summed.
template <s32 kSize>
void Hadamard(s32* values, s32 step) {
    for (s32 span = kSize / 2; span > 0; span /= 2)
        for (s32 i = 0; i < kSize; ++i) {
            // An index with this bit set is the second of a pair, which was already handled with
            // its first.
            if (i & span) continue;
            const s32 a = values[i * step], b = values[(i + span) * step];
            values[i * step] = a + b;
            values[(i + span) * step] = a - b;
        }
}

template <s32 kSize>
u32 HadamardSum(const u8* a, ptrdiff_t strideA, const u8* b, ptrdiff_t strideB) {
    s32 block[kSize * kSize];
    for (s32 y = 0; y < kSize; ++y) {
        for (s32 x = 0; x < kSize; ++x)
            block[y * kSize + x] = a[y * strideA + x] - b[y * strideB + x];
        // Rows are transformed as soon as they are filled; the columns must wait until all rows
        // are done.
        Hadamard<kSize>(block + y * kSize, 1);
    }
    for (s32 x = 0; x < kSize; ++x)
        Hadamard<kSize>(block + x, kSize);
    u32 sum = 0;
    for (const s32 value : block)
        sum += static_cast<u32>(std::abs(value));
    return sum;
}

}  // namespace

u32 H265EncCalcHADs8x8_c(const u8* a, ptrdiff_t strideA, const u8* b, ptrdiff_t strideB) {
    // A uniform difference of 1 leaves a single value of 64, which becomes (64 + 2) >> 2 = 16.
    return (HadamardSum<8>(a, strideA, b, strideB) + 2) >> 2;
}

u32 H265EncCalcHADs4x4_c(const u8* a, ptrdiff_t strideA, const u8* b, ptrdiff_t strideB) {
    // Here a uniform difference of 1 gives 16, and (16 + 1) >> 1 = 8.
    return (HadamardSum<4>(a, strideA, b, strideB) + 1) >> 1;
}

u32 CalcSad_c(const u8* a, ptrdiff_t strideA, const u8* b, ptrdiff_t strideB, s32 width, s32 height) {
    s32 sum = 0;
    for (s32 y = 0; y < height; ++y, a += strideA, b += strideB)
        for (s32 x = 0; x < width; ++x)
            sum += std::abs(a[x] - b[x]);
    return static_cast<u32>(sum);
}

u32 H265EncGetSSE_c(const u8* a, ptrdiff_t strideA, const u8* b, ptrdiff_t strideB, s32 size) {
    // Even 64x64 samples that all differ by 255 add up to 266342400, which a signed 32-bit sum
    // holds.
    s32 sum = 0;
    for (s32 y = 0; y < size; ++y, a += strideA, b += strideB)
        for (s32 x = 0; x < size; ++x)
            sum += (a[x] - b[x]) * (a[x] - b[x]);
    return static_cast<u32>(sum);
}

}  // namespace orv::h265enc
