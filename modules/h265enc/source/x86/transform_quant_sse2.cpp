// The forward transforms work on eight rows at a time: transposed, each of them is one lane of every vector.
#include <array>

#include "common/h265/transform_matrices.h"
#include "common/h265/word_products.h"
#include "common/pixels/sad_simd.h"
#include "common/simd/transpose.h"
#include "h265enc/include/kernel_forms.h"
#include "h265enc/include/quantiser.h"
#include "h265enc/source/x86/lanes.h"

namespace orv::h265enc {
namespace {

using namespace simd;
using h265::Wide;

// Two neighbouring entries of a matrix row, four times over.
struct alignas(16) Factors {
    s16 words[8];
};

template <s32 kSize, class Entry>
constexpr auto MakeFactors(Entry entry) {
    // Entry [k][j] holds columns 2j and 2j + 1 of row k, repeated so that one multiply-add serves
    // every lane.
    std::array<std::array<Factors, kSize / 2>, kSize> factors{};
    for (u32 k = 0; k < kSize; ++k)
        for (u32 i = 0; i < 4 * kSize; ++i)
            factors[k][i / 8].words[i % 8] = entry(k, i / 8 * 2 + i % 2);
    return factors;
}

template <s32 kSize>
constexpr auto kDctFactors = MakeFactors<kSize>([](u32 k, u32 j) { return h265::kDctMatrix[k * 32 / kSize][j]; });
constexpr auto kDstFactors = MakeFactors<4>([](u32 k, u32 j) { return h265::kDstMatrix[k][j]; });

// The first kTerms columns of the matrix times the values, for every kStep-th frequency from kStep - 1 on.
template <s32 kSize, s32 kTerms, s32 kStep, s32 kShift>
[[gnu::always_inline]] inline void Multiply(const Vector* values, s16* out, ptrdiff_t stride) {
    // The values are interleaved once, and the pairs serve all frequencies.
    Wide pairs[kTerms / 2];
    for (s32 j = 0; j < kTerms / 2; ++j)
        pairs[j] = Wide::Pairs(values[2 * j], values[2 * j + 1]);
    // A step of 1 starts at frequency 0 and takes them all; a step of 2 starts at 1 and takes the
    // odd ones.
    for (u32 k = kStep - 1; k < kSize; k += kStep) {
        Wide sum;
        for (u32 j = 0; j < kTerms / 2; ++j)
            sum = sum + pairs[j].Times(LoadAligned16(&kDctFactors<kSize>[k][j]));
        Store16(out + k * stride, sum.Rounded(kShift));
    }
}

// Each level of butterflies halves the products, and needs one more spare bit in the values.
template <s32 kSize, s32 kLevels, s32 kShift>
[[gnu::always_inline]] inline void TransformLanes(const Vector* values, s16* out, ptrdiff_t stride) {
    // The recursion ends when the levels are used up or two values remain. An 8-point transform
    // with four levels stops at size 2 with two of them unused.
    if constexpr (kLevels == 0 || kSize == 2) {
        Multiply<kSize, kSize, 1, kShift>(values, out, stride);
    } else {
        Vector even[kSize / 2], odd[kSize / 2];
        for (s32 j = 0; j < kSize / 2; ++j) {
            // Even rows of the DCT matrix are symmetric and odd rows antisymmetric, so the sums
            // are enough for the even frequencies and the differences for the odd ones.
            even[j] = _mm_add_epi16(values[j], values[kSize - 1 - j]);
            odd[j] = _mm_sub_epi16(values[j], values[kSize - 1 - j]);
        }
        Multiply<kSize, kSize / 2, 2, kShift>(odd, out, stride);
        // The even frequencies form a transform of half the size. Doubling the stride puts them
        // into rows 0, 2, 4 and so on, between the odd ones just stored.
        TransformLanes<kSize / 2, kLevels - 1, kShift>(even, out, 2 * stride);
    }
}

template <s32 kSize, class Load>
[[gnu::always_inline]] inline void LoadTransposed(Vector (&columns)[kSize], Load load) {
    // Afterwards columns[x] holds column x of eight consecutive rows, one row to a lane.
    for (s32 x = 0; x < kSize; x += 8) {
        Vector block[8];
        for (s32 y = 0; y < 8; ++y)
            block[y] = load(x, y);
        Transpose8x8(block);
        for (s32 i = 0; i < 8; ++i)
            columns[x + i] = block[i];
    }
}

// Of 8 or 4 samples of a row.
template <s32 kWidth>
[[gnu::always_inline]] inline Vector Residuals(ConstPlane source, ConstPlane prediction, s32 x, s32 y) {
    return _mm_sub_epi16(LowWords(LoadRow<kWidth>(source.At(x, y).samples)),
                         LowWords(LoadRow<kWidth>(prediction.At(x, y).samples)));
}

template <s32 kSize>
void PartialButterfly_1D(s16* out, ConstPlane source, ConstPlane prediction) {
    // Residuals lie within 255 of zero, and each level at most doubles them: 255 * 16 = 4,080
    // still fits a word.
    constexpr s32 kAllLevels = 4;
    for (s32 top = 0; top < kSize; top += 8) {
        Vector columns[kSize];
        LoadTransposed(columns, [&](s32 x, s32 y) { return Residuals<8>(source, prediction, x, top + y); });
        // Frequency k goes to row k of the output and the source row to its column, so the result
        // is transposed. The second pass turns it back, which is why both can work along rows.
        TransformLanes<kSize, kAllLevels, FirstPassShift(kSize)>(columns, out + top, kSize);
    }
}

// Only residuals of 64 and more leave no room for two levels of butterflies.
template <s32 kSize>
void PartialButterfly_2D(s16* out, const s16* in) {
    // Two levels add up to four values, so each has to lie within -8,192..8,191.
    constexpr s32 kLevels = 2, kLimit = 0x8000 >> kLevels;
    for (s32 top = 0; top < kSize; top += 8) {
        Vector columns[kSize], bits = _mm_setzero_si128();
        LoadTransposed(columns, [&](s32 x, s32 y) {
            const Vector row = Load16(in + (top + y) * kSize + x);
            // The bias moves the allowed range to 0..16,383. Any value outside it sets one of the
            // top two bits, and OR keeps that bit for the check after loading.
            bits = _mm_or_si128(bits, _mm_add_epi16(row, _mm_set1_epi16(kLimit)));
            return row;
        });
        // The shift clears the sign bit so that a signed comparison works: -8,193 becomes 0xFFFF
        // with the bias, then 0x7FFF, which is above 8,191. The form without butterflies gives the
        // same coefficients with more products.
        if (AnyWordAbove(_mm_srli_epi16(bits, 1), kLimit - 1)) [[unlikely]]
            TransformLanes<kSize, 0, SecondPassShift(kSize)>(columns, out + top, kSize);
        else
            TransformLanes<kSize, kLevels, SecondPassShift(kSize)>(columns, out + top, kSize);
    }
}

template <s32 kSize>
void Transform(s16* coefficients, ConstPlane source, ConstPlane prediction) {
    alignas(16) s16 between[kSize * kSize];
    PartialButterfly_1D<kSize>(between, source, prediction);
    PartialButterfly_2D<kSize>(coefficients, between);
}

// Two rows of four in each vector.
template <s32 kShift, class Matrix>
void Pass4x4(Vector& upper, Vector& lower, const Matrix& factors) {
    // Brings columns 0 and 1 of all four rows into `upper`, columns 2 and 3 into `lower`, as the
    // factor pairs need them.
    SeparateDoublewords(upper, lower);
    Vector sums[4];
    for (u32 k = 0; k < 4; ++k)
        sums[k] = _mm_add_epi32(_mm_madd_epi16(upper, LoadAligned16(&factors[k][0])),
                                _mm_madd_epi16(lower, LoadAligned16(&factors[k][1])));
    // Each sum has one frequency for four rows, so packing them transposes the block. The second
    // call of this pass restores the order.
    upper = Wide{sums[0], sums[1]}.Rounded(kShift);
    lower = Wide{sums[2], sums[3]}.Rounded(kShift);
}

template <class Matrix>
void Transform4x4(s16* coefficients, ConstPlane source, ConstPlane prediction, const Matrix& factors) {
    const Vector a = LoadRows<4>(source.samples, source.stride), b = LoadRows<4>(prediction.samples, prediction.stride);
    Vector upper = _mm_sub_epi16(LowWords(a), LowWords(b)), lower = _mm_sub_epi16(HighWords(a), HighWords(b));
    Pass4x4<FirstPassShift(4)>(upper, lower, factors);
    Pass4x4<SecondPassShift(4)>(upper, lower, factors);
    Store16(coefficients, upper);
    Store16(coefficients + 8, lower);
}

// The quantiser's sum in two halves of 16 bits, of which the lower gives only its carry.
class LevelMagnitudes {
 public:
    // The shift must be at least 16, because only the upper half of the sum is kept. The offset's
    // upper half is stored one too large, and Of takes the one back where the lower half does not
    // carry.
    explicit LevelMagnitudes(const QuantiserStep& step)
        : scale_(_mm_set1_epi16(static_cast<s16>(step.scale))),
          highOffset_(_mm_set1_epi16(static_cast<s16>((step.offset >> 16) + 1))),
          lastWithoutCarry_(_mm_set1_epi16(static_cast<s16>(~step.offset))),
          shift_(_mm_cvtsi32_si128(step.shift - 16)) {}

    Vector Of(Vector magnitudes) const {
        // The lower halves carry exactly when the product's is above 0xFFFF minus the offset's.
        // With an offset of 0xC000 the limit is 0x3FFF: a product of 0x5000 leaves an excess, and
        // 0x5000 + 0xC000 does pass 0xFFFF.
        const Vector excess = _mm_subs_epu16(_mm_mullo_epi16(magnitudes, scale_), lastWithoutCarry_);
        const Vector noCarry = _mm_cmpeq_epi16(excess, _mm_setzero_si128());
        const Vector high = _mm_add_epi16(_mm_mulhi_epu16(magnitudes, scale_), highOffset_);
        return _mm_srl_epi16(_mm_add_epi16(high, noCarry), shift_);
    }

 private:
    Vector scale_, highOffset_, lastWithoutCarry_, shift_;
};

}  // namespace

void GetResi_sse2(s16* residual, ConstPlane source, ConstPlane prediction, s32 size) {
    for (s32 y = 0; y < size; ++y, residual += size) {
        // For size 4 the loop below does not run, since not even one group of eight fits. The rows
        // are stored without gaps, `size` words apart.
        if (size == 4) Store8(residual, Residuals<4>(source, prediction, 0, y));
        for (s32 x = 0; x + 8 <= size; x += 8)
            Store16(residual + x, Residuals<8>(source, prediction, x, y));
    }
}

void FastForwardDst_sse2(s16* coefficients, ConstPlane source, ConstPlane prediction) {
    Transform4x4(coefficients, source, prediction, kDstFactors);
}

void PartialButterfly4_sse2(s16* coefficients, ConstPlane source, ConstPlane prediction) {
    Transform4x4(coefficients, source, prediction, kDctFactors<4>);
}

void PartialButterfly8_sse2(s16* coefficients, ConstPlane source, ConstPlane prediction) {
    Transform<8>(coefficients, source, prediction);
}

void PartialButterfly16_sse2(s16* coefficients, ConstPlane source, ConstPlane prediction) {
    Transform<16>(coefficients, source, prediction);
}

void PartialButterfly32_sse2(s16* coefficients, ConstPlane source, ConstPlane prediction) {
    Transform<32>(coefficients, source, prediction);
}

// Most blocks have no level at all, which their largest coefficients tell.
bool Quant_sse2(s16* levels, const s16* coefficients, s32 log2Size, const H265EncQuantiser& quantiser) {
    const s32 count = 1 << 2 * log2Size;
    const LevelMagnitudes magnitudes(QuantiserStep(quantiser, log2Size));
    Vector highest = _mm_setzero_si128(), lowest = highest;
    // The smallest block has 16 coefficients, exactly one round of this loop.
    for (s32 i = 0; i < count; i += 16) {
        const Vector first = Load16(coefficients + i), second = Load16(coefficients + i + 8);
        highest = _mm_max_epi16(highest, _mm_max_epi16(first, second));
        lowest = _mm_min_epi16(lowest, _mm_min_epi16(first, second));
    }
    // A larger magnitude never gives a smaller level, so the extremes of each lane stand for the
    // whole block. On this return `levels` keeps its old contents.
    if (!AnyWordAbove(magnitudes.Of(_mm_max_epi16(highest, Magnitudes(lowest))), quantiser.threshold)) return false;

    const Vector threshold = _mm_set1_epi16(static_cast<s16>(quantiser.threshold));
    for (s32 i = 0; i < count; i += 8) {
        const Vector values = Load16(coefficients + i), negative = _mm_srai_epi16(values, 15);
        const Vector rounded = magnitudes.Of(Magnitudes(values));
        // Levels that do not exceed the threshold become zero one by one, even in a block that is
        // coded.
        const Vector kept = _mm_and_si128(rounded, _mm_cmpgt_epi16(rounded, threshold));
        // Restores the sign: with a mask of -1, a level of 3 becomes -4 by the XOR and -3 by the
        // subtraction. A mask of 0 changes nothing.
        Store16(levels + i, _mm_sub_epi16(_mm_xor_si128(kept, negative), negative));
    }
    return true;
}

}  // namespace orv::h265enc
