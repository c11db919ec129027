// Dequantisation and inverse transforms. The sums are unsigned, so that absurd levels wrap around.
#include "svacdec/include/kernel_forms.h"
#include "svacdec/include/qp_tables.h"

namespace orv::svacdec {
namespace {

// The remainder of qp picks a row of scales and the quotient a shift, so kQpClasses steps of qp
// double the factor. An 8x8 block repeats its 4x4 pattern of scales: column 5 of row 6 uses entry
// 2 * 4 + 1 = 9.
template <s32 kSize>
void Dequantise(s32* coeff, const s32 (&scales)[kQpClasses][16], s32 qp, bool chroma) {
    // The mapping must come first, as both the class and the shift follow from the mapped qp.
    if (chroma) qp = kChromaQp[qp];
    const s32* const scale = scales[qp % kQpClasses];
    for (s32 y = 0; y < kSize; ++y, coeff += kSize)
        for (s32 x = 0; x < kSize; ++x)
            coeff[x] = static_cast<s32>(static_cast<u32>(coeff[x]) * (scale[y % 4 * 4 + x % 4] << qp / kQpClasses));
}

// One dimension: values `step` apart.
void Transform8(const s32* in, s32* out, s32 step) {
    // The input is copied before anything is written, which lets the column pass work in place.
    u32 x[8];
    for (s32 i = 0; i < 8; ++i)
        x[i] = static_cast<u32>(in[i * step]);
    const u32 odd[4] = {12 * x[1] + 10 * x[3] + 6 * x[5] + 3 * x[7], 10 * x[1] - 3 * x[3] - 12 * x[5] - 6 * x[7],
                        6 * x[1] - 12 * x[3] + 3 * x[5] + 10 * x[7], 3 * x[1] - 6 * x[3] + 10 * x[5] - 12 * x[7]};
    const u32 sum = 8 * (x[0] + x[4]), difference = 8 * (x[0] - x[4]);
    const u32 outer = 10 * x[2] + 4 * x[6], inner = 4 * x[2] - 10 * x[6];
    const u32 even[4] = {sum + outer, difference + inner, difference - inner, sum - outer};
    for (s32 i = 0; i < 4; ++i) {
        // Even terms are the same for outputs i and 7 - i, and odd ones change sign, so one pair
        // of sums serves both. The cast precedes the shift, to keep the sign of negative sums.
        out[i * step] = static_cast<s32>(even[i] + odd[i]) >> 3;
        out[(7 - i) * step] = static_cast<s32>(even[i] - odd[i]) >> 3;
    }
}

// Unlike the 8x8 form this one does not shift, so a pass multiplies a lone first value by 4, and
// two passes by 16.
void Transform4(const s32* in, s32* out, s32 step) {
    u32 x[4];
    for (s32 i = 0; i < 4; ++i)
        x[i] = static_cast<u32>(in[i * step]);
    const u32 even[2] = {4 * (x[0] + x[2]), 4 * (x[0] - x[2])}, odd[2] = {5 * x[1] + 2 * x[3], 2 * x[1] - 5 * x[3]};
    for (s32 i = 0; i < 2; ++i) {
        out[i * step] = static_cast<s32>(even[i] + odd[i]);
        out[(3 - i) * step] = static_cast<s32>(even[i] - odd[i]);
    }
}

// Rows, then columns; the results have kFraction bits below the point.
template <s32 kSize, s32 kFraction, auto kTransform>
void AddTransformed(const s32* coeff, u8* dst, ptrdiff_t stride) {
    // A local block takes the result of the rows, so `coeff` stays unchanged.
    s32 block[kSize * kSize];
    for (s32 y = 0; y < kSize; ++y)
        kTransform(coeff + y * kSize, block + y * kSize, 1);
    for (s32 x = 0; x < kSize; ++x)
        kTransform(block + x, block + x, kSize);
    // Clipping comes before the rounding term is added, so that addition cannot overflow. What
    // remains is a change of -256 to 256, enough to take a sample from one end of its range to the
    // other.
    constexpr s32 kLimit = 256 << kFraction, kHalf = 1 << (kFraction - 1);
    for (s32 y = 0; y < kSize; ++y, dst += stride)
        for (s32 x = 0; x < kSize; ++x)
            dst[x] = ClipU8(dst[x] + ((Clip3(-kLimit, kLimit - 1, block[y * kSize + x]) + kHalf) >> kFraction));
}

}  // namespace

void SVACDecDequant8x8_c(s32* coeff, s32 qp, bool chroma) {
    Dequantise<8>(coeff, kScale8x8, qp, chroma);
}

void SVACDecDequant4x4_c(s32* coeff, s32 qp, bool chroma) {
    Dequantise<4>(coeff, kScale4x4, qp, chroma);
}

// Here a lone first coefficient keeps its size through both passes: 1024 adds 1024 >> 8 = 4 to
// each sample.
void SVACDecAddiDCT8x8_c(const s32* coeff, u8* dst, ptrdiff_t stride) {
    AddTransformed<8, 8, Transform8>(coeff, dst, stride);
}

// The two extra fraction bits go with the gain of 16: a lone first coefficient of 64 becomes 4096,
// which adds 4 to each sample.
void SVACDecAddiDCT4x4_c(const s32* coeff, u8* dst, ptrdiff_t stride) {
    AddTransformed<4, 10, Transform4>(coeff, dst, stride);
}

}  // namespace orv::svacdec
