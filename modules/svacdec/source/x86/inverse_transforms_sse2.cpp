// The inverse transforms with sums of products of 16-bit pairs. The rare block whose coefficients or transformed rows
// need more bits goes to the portable kernel. Limiting the residual is left to the packing.
#include "common/simd/vectors.h"
#include "svacdec/include/kernel_forms.h"

namespace orv::svacdec {
namespace {

using simd::Vector;

// Packs to 16 bits and remembers whether a value may have been cut off.
class Narrowing {
 public:
    // Saturating packing turns 40000 into 32767, and the running extremes keep that trace. One
    // check at the end therefore covers every call made through this object.
    Vector operator()(Vector low, Vector high) {
        const Vector words = _mm_packs_epi32(low, high);
        largest_ = _mm_max_epi16(largest_, words);
        smallest_ = _mm_min_epi16(smallest_, words);
        return words;
    }
    Vector operator()(const s32* eight) { return (*this)(simd::LoadAligned16(eight), simd::LoadAligned16(eight + 4)); }

    // Reaching a limit counts as cut off even when the value was exactly 32767 or -32768, because
    // the packed word can't tell the two cases apart. Such a block merely takes the slower path.
    bool Saturated() const {
        return _mm_movemask_epi8(_mm_or_si128(_mm_cmpeq_epi16(largest_, _mm_set1_epi16(INT16_MAX)),
                                              _mm_cmpeq_epi16(smallest_, _mm_set1_epi16(INT16_MIN))));
    }

 private:
    Vector largest_ = _mm_setzero_si128(), smallest_ = _mm_setzero_si128();
};

// a * first + b * second of every pair
inline Vector Products(Vector pairs, s16 a, s16 b) {
    return _mm_madd_epi16(pairs, _mm_setr_epi16(a, b, a, b, a, b, a, b));
}

// Pair kPair of the row in every lane, times each lane's own two factors.
template <s32 kPair>
Vector PairTimes(Vector row, Vector factors) {
    // The product with 0x55 repeats the pair number in all four 2-bit fields of the shuffle: pair
    // 2 gives 0xAA, which copies 32-bit element 2 into every lane.
    return _mm_madd_epi16(_mm_shuffle_epi32(row, kPair * 0x55), factors);
}

// Brings the even and the odd values of each four together: 0, 2, 1, 3.
inline Vector PairUp(Vector row) {
    return _mm_shufflehi_epi16(_mm_shufflelo_epi16(row, _MM_SHUFFLE(3, 1, 2, 0)), _MM_SHUFFLE(3, 1, 2, 0));
}

// PairUp leaves the pairs (x0, x2), (x1, x3), (x4, x6), (x5, x7), so each multiply-add takes two
// inputs of the same parity. Lane i of `even` and `odd` belongs to output i; their sum gives
// outputs 0 to 3 and their difference the mirrored outputs 7 to 4.
inline Vector TransformRow8(Vector row, Narrowing& narrow) {
    row = PairUp(row);
    const Vector even = _mm_add_epi32(PairTimes<0>(row, _mm_setr_epi16(8, 10, 8, 4, 8, -4, 8, -10)),
                                      PairTimes<2>(row, _mm_setr_epi16(8, 4, -8, -10, -8, 10, 8, -4)));
    const Vector odd = _mm_add_epi32(PairTimes<1>(row, _mm_setr_epi16(12, 10, 10, -3, 6, -12, 3, -6)),
                                     PairTimes<3>(row, _mm_setr_epi16(6, 3, -12, -6, 3, 10, 10, -12)));
    // Lane 0 of the difference is output 7, so the lanes are reversed to get outputs 4 to 7 in
    // order.
    const Vector right = _mm_shuffle_epi32(_mm_sub_epi32(even, odd), _MM_SHUFFLE(0, 1, 2, 3));
    return narrow(_mm_srai_epi32(_mm_add_epi32(even, odd), 3), _mm_srai_epi32(right, 3));
}

// The residuals of the four columns that `pair` takes from two rows.
template <class Pair>
[[gnu::always_inline]] inline void TransformColumns8(const Vector (&x)[8], Pair pair, Vector (&residuals)[8]) {
    // Three bits take out the factor of 8, as in the row pass, and eight more the scale of the
    // coefficients. A lone first coefficient of 256 leaves the row pass as 256 in every column;
    // here 256 * 8 + 1024 = 3072, and 3072 >> 11 gives a residual of 1.
    constexpr s32 kShift = 3 + 8;
    const Vector x04 = pair(x[0], x[4]), x26 = pair(x[2], x[6]), x13 = pair(x[1], x[3]), x57 = pair(x[5], x[7]);
    const Vector half = _mm_set1_epi32(1 << (kShift - 1));
    // The rounding goes into the even part, which enters both the sum and the difference in
    // finish, so each of the two mirrored rows gets it exactly once.
    const Vector sum = _mm_add_epi32(Products(x04, 8, 8), half), difference = _mm_add_epi32(Products(x04, 8, -8), half);
    const Vector outer = Products(x26, 10, 4), inner = Products(x26, 4, -10);
    const auto finish = [&](s32 row, Vector even, Vector odd13, Vector odd57) {
        const Vector odd = _mm_add_epi32(odd13, odd57);
        residuals[row] = _mm_srai_epi32(_mm_add_epi32(even, odd), kShift);
        residuals[7 - row] = _mm_srai_epi32(_mm_sub_epi32(even, odd), kShift);
    };
    finish(0, _mm_add_epi32(sum, outer), Products(x13, 12, 10), Products(x57, 6, 3));
    finish(1, _mm_add_epi32(difference, inner), Products(x13, 10, -3), Products(x57, -12, -6));
    finish(2, _mm_sub_epi32(difference, inner), Products(x13, 6, -12), Products(x57, 3, 10));
    finish(3, _mm_sub_epi32(sum, outer), Products(x13, 3, -6), Products(x57, 10, -12));
}

// Two rows of four share one vector after PairUp: pairs 0 and 1 belong to the first, pairs 2 and 3
// to the second, hence kFirstPair is 0 or 2. The sums keep their full scale, as the column pass
// does all the shifting.
template <s32 kFirstPair>
Vector TransformRow4(Vector pairs) {
    return _mm_add_epi32(PairTimes<kFirstPair>(pairs, _mm_setr_epi16(4, 4, 4, -4, 4, -4, 4, 4)),
                         PairTimes<kFirstPair + 1>(pairs, _mm_setr_epi16(5, 2, 2, -5, -2, 5, -5, -2)));
}

}  // namespace

void SVACDecAddiDCT8x8_sse2(const s32* coeff, u8* dst, ptrdiff_t stride) {
    Narrowing narrow;
    Vector rows[8], left[8], right[8];
    for (s32 y = 0; y < 8; ++y)
        rows[y] = TransformRow8(narrow(coeff + 8 * y), narrow);
    // This has to come before the first write to dst, since the portable kernel starts over from
    // coeff and adds to the untouched prediction.
    if (narrow.Saturated()) return SVACDecAddiDCT8x8_c(coeff, dst, stride);

    TransformColumns8(
        rows, [](Vector a, Vector b) { return _mm_unpacklo_epi16(a, b); }, left);
    TransformColumns8(
        rows, [](Vector a, Vector b) { return _mm_unpackhi_epi16(a, b); }, right);
    for (s32 y = 0; y < 8; ++y, dst += stride) {
        // The factors of a column add up to at most 61, so a residual stays below 61 * 32768 /
        // 2048 + 1 = 977. Neither the packing nor the sum with a sample can overflow, and the
        // unsigned packing then limits to 0..255.
        const Vector sum = _mm_add_epi16(simd::LowWords(simd::Load8(dst)), _mm_packs_epi32(left[y], right[y]));
        simd::Store8(dst, _mm_packus_epi16(sum, sum));
    }
}

void SVACDecAddiDCT4x4_sse2(const s32* coeff, u8* dst, ptrdiff_t stride) {
    constexpr s32 kShift = 10;
    Narrowing narrow;
    // Eight coefficients are two rows here, so each load covers half the block.
    const Vector upper = PairUp(narrow(coeff)), lower = PairUp(narrow(coeff + 8));
    const Vector rows01 = narrow(TransformRow4<0>(upper), TransformRow4<2>(upper));
    const Vector rows23 = narrow(TransformRow4<0>(lower), TransformRow4<2>(lower));
    if (narrow.Saturated()) return SVACDecAddiDCT4x4_c(coeff, dst, stride);

    const Vector x02 = _mm_unpacklo_epi16(rows01, rows23), x13 = _mm_unpackhi_epi16(rows01, rows23);
    // Finishes two mirrored rows at once: even + odd goes to `first`, even - odd to `second`. With
    // a lone first coefficient of 64 the row pass gives 256, and (256 * 4 + 512) >> 10 adds 1 to
    // every sample.
    const auto finish = [&](u8* first, u8* second, Vector even, Vector odd) {
        even = _mm_add_epi32(even, _mm_set1_epi32(1 << (kShift - 1)));
        const Vector residuals = _mm_packs_epi32(_mm_srai_epi32(_mm_add_epi32(even, odd), kShift),
                                                 _mm_srai_epi32(_mm_sub_epi32(even, odd), kShift));
        const Vector predicted = simd::LowWords(_mm_unpacklo_epi32(simd::Load4(first), simd::Load4(second)));
        const Vector samples = _mm_packus_epi16(_mm_add_epi16(predicted, residuals), predicted);
        simd::Store4(first, samples);
        // The second row sits in bytes 4 to 7 and has to move down to where Store4 takes its
        // bytes.
        simd::Store4(second, _mm_srli_epi64(samples, 32));
    };
    finish(dst, dst + 3 * stride, Products(x02, 4, 4), Products(x13, 5, 2));
    finish(dst + stride, dst + 2 * stride, Products(x02, 4, -4), Products(x13, 2, -5));
}

}  // namespace orv::svacdec
