// The forward transforms and the quantiser.
#include <cstdlib>

#include "common/h265/transform_matrices.h"
#include "h265enc/include/kernel_forms.h"
#include "h265enc/include/quantiser.h"

namespace orv::h265enc {
namespace {

// The sums of one row: the odd frequencies come from the differences of mirrored values, the even ones are the
// transform of half the size of their sums. Frequency k goes to out[k * step].
template <s32 kSize>
void DctSums(const s32* values, s32* out, s32 step) {
    // The recursion ends with a single value, which carries the lowest frequency.
    if constexpr (kSize == 1) {
        out[0] = h265::kDctMatrix[0][0] * values[0];
    } else {
        constexpr s32 kHalf = kSize / 2;
        s32 even[kHalf], odd[kHalf];
        for (s32 j = 0; j < kHalf; ++j) {
            even[j] = values[j] + values[kSize - 1 - j];
            odd[j] = values[j] - values[kSize - 1 - j];
        }
        for (s32 k = 1; k < kSize; k += 2) {
            s32 sum = 0;
            // The matrix is that of 32 points, and smaller transforms use every (32 / kSize)-th
            // row: for a size of 8, frequency 1 is row 4. The first half of the row suffices
            // because the second mirrors it with the opposite sign.
            for (s32 j = 0; j < kHalf; ++j)
                sum += h265::kDctMatrix[k * 32 / kSize][j] * odd[j];
            out[k * step] = sum;
        }
        // Doubling the step puts the half-size results at the even places: its frequency 1 lands
        // at out[2], between the odd ones written above.
        DctSums<kHalf>(even, out, 2 * step);
    }
}

void DstSums(const s32* values, s32* out, s32 step) {
    for (s32 k = 0; k < 4; ++k) {
        out[k * step] = 0;
        // The rows of this matrix have no mirror symmetry to exploit, so each sum takes all four
        // products.
        for (s32 j = 0; j < 4; ++j)
            out[k * step] += h265::kDstMatrix[k][j] * values[j];
    }
}

// Row i of the input becomes column i of the output.
template <s32 kSize, auto kSums>
void Pass(s16* out, const s16* in, s32 shift) {
    for (s32 i = 0; i < kSize; ++i) {
        s32 values[kSize], sums[kSize];
        for (s32 j = 0; j < kSize; ++j)
            values[j] = in[i * kSize + j];
        kSums(values, sums, 1);
        // Adding half of the divisor rounds to nearest. Writing along columns transposes the
        // block, so that the second pass works on the other direction and its own transposition
        // restores the orientation.
        for (s32 k = 0; k < kSize; ++k)
            out[k * kSize + i] = static_cast<s16>((sums[k] + (1 << (shift - 1))) >> shift);
    }
}

// The first shift keeps the intermediate values within 16 bits: for 4x4, a residual of 255
// throughout gives 255 * 4 * 64 = 65280, and a shift by 1 leaves 32640. For 32x32 the sum is eight
// times as large and the shift is 4, with the same result.
template <s32 kSize, auto kSums = DctSums<kSize>>
void Transform(s16* coefficients, ConstPlane source, ConstPlane prediction) {
    s16 residual[kSize * kSize], between[kSize * kSize];
    // Going through the table lets a faster residual kernel serve these portable transforms as
    // well.
    H265EncDspTable.H265EncGetResi(residual, source, prediction, kSize);
    Pass<kSize, kSums>(between, residual, FirstPassShift(kSize));
    Pass<kSize, kSums>(coefficients, between, SecondPassShift(kSize));
}

}  // namespace

void H265EncGetResi_c(s16* residual, ConstPlane source, ConstPlane prediction, s32 size) {
    // The residual is packed without gaps, whatever the strides of the two planes; differences lie
    // within -255 to 255.
    for (s32 y = 0; y < size; ++y)
        for (s32 x = 0; x < size; ++x)
            residual[y * size + x] = static_cast<s16>(*source.At(x, y).samples - *prediction.At(x, y).samples);
}

void FastForwardDst_c(s16* coefficients, ConstPlane source, ConstPlane prediction) {
    Transform<4, DstSums>(coefficients, source, prediction);
}

void PartialButterfly4_c(s16* coefficients, ConstPlane source, ConstPlane prediction) {
    Transform<4>(coefficients, source, prediction);
}

void PartialButterfly8_c(s16* coefficients, ConstPlane source, ConstPlane prediction) {
    Transform<8>(coefficients, source, prediction);
}

void PartialButterfly16_c(s16* coefficients, ConstPlane source, ConstPlane prediction) {
    Transform<16>(coefficients, source, prediction);
}

void PartialButterfly32_c(s16* coefficients, ConstPlane source, ConstPlane prediction) {
    Transform<32>(coefficients, source, prediction);
}

// Returns the sum of the magnitudes that remain, so 0 means an empty block. The levels are written
// in either case.
u32 Quant(s16* levels, const s16* coefficients, s32 log2Size, const H265EncQuantiser& quantiser) {
    const QuantiserStep step(quantiser, log2Size);
    s32 sum = 0;
    for (s32 i = 0; i < 1 << 2 * log2Size; ++i) {
        // At qp 28 a 4x4 block has scale 16384 and shift 23, a step of 512. A coefficient of 400
        // becomes level 1 with the intra offset of 171 << 14, but 0 with the inter offset of 85 <<
        // 14.
        const s32 rounded = (std::abs(coefficients[i]) * step.scale + step.offset) >> step.shift;
        const s32 magnitude = rounded > quantiser.threshold ? rounded : 0;
        // Magnitudes are quantised without their sign, which returns here; shifting negative
        // values directly would round them differently from positive ones.
        levels[i] = static_cast<s16>(coefficients[i] < 0 ? -magnitude : magnitude);
        sum += magnitude;
    }
    return static_cast<u32>(sum);
}

bool Quant_c(s16* levels, const s16* coefficients, s32 log2Size, const H265EncQuantiser& quantiser) {
    return Quant(levels, coefficients, log2Size, quantiser) != 0;
}

}  // namespace orv::h265enc
