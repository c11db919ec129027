// The way of a block from samples to levels and back, with SSE2.
#include <bit>

#include "common/base/copy_plane.h"
#include "common/mpegenc/events_simd.h"
#include "common/mpegenc/residual_simd.h"
#include "common/transform/q15_idct_sse2.h"
#include "mpeg2enc/include/kernels.h"

namespace orv::mpeg2enc {
namespace {

using namespace simd;

// Four outputs of a row from u on. The inputs are pairs of sums and pairs of differences in turn.
Vector RowOutputs(Vector outer, Vector inner, s32 u) {
    // Interleaves two neighbouring factors of four successive outputs, so that one multiply-add
    // covers a pair of inputs for each output. Even outputs meet sums and odd ones differences,
    // which is why u must be even.
    const auto factors = [f = kForwardFactors + u](s32 k) {
        return _mm_setr_epi16(f[0][k], f[0][k + 1], f[1][k], f[1][k + 1], f[2][k], f[2][k + 1], f[3][k], f[3][k + 1]);
    };
    return Q15Round<kForwardRowShift>(
        _mm_add_epi32(_mm_madd_epi16(outer, factors(0)), _mm_madd_epi16(inner, factors(2))));
}

// Uses the symmetry of the cosine transform: sample k is added to and subtracted from sample 7 -
// k. Four sums then serve the even outputs and four differences the odd ones, which halves the
// multiplications.
Vector TransformRow(Vector row) {
    const Vector mirrored = _mm_shufflelo_epi16(_mm_shuffle_epi32(row, 0xEE), 0x1B);
    const Vector both = _mm_unpacklo_epi32(_mm_add_epi16(row, mirrored), _mm_sub_epi16(row, mirrored));
    const Vector outer = _mm_shuffle_epi32(both, 0x44), inner = _mm_shuffle_epi32(both, 0xEE);
    return _mm_packs_epi32(RowOutputs(outer, inner, 0), RowOutputs(outer, inner, 4));
}

// Halves are rounded away from zero.
Vector Quarter(Vector values) {
    // The arithmetic shift by 15 adds -1 to negative values only. So 6 becomes 8 >> 2 = 2, and -6
    // becomes -5 >> 2 = -2.
    return _mm_srai_epi16(_mm_add_epi16(_mm_add_epi16(values, _mm_set1_epi16(2)), _mm_srai_epi16(values, 15)), 2);
}

// Transforms rows in mirrored pairs and folds them at once, so the column step needs only four
// inputs for each output. Dividing by four takes away scale left by the row step.
void Mpeg2EncFDCT8x8_sse2(Vector (&rows)[8]) {
    Vector parts[2][4];
#pragma GCC unroll 4
    for (s32 k = 0; k < 4; ++k) {
        const Vector upper = TransformRow(rows[k]), lower = TransformRow(rows[7 - k]);
        parts[0][k] = Quarter(_mm_add_epi16(upper, lower));
        parts[1][k] = Quarter(_mm_sub_epi16(upper, lower));
    }
    const auto pair = [](Vector a, Vector b) { return Q15RowPair{_mm_unpacklo_epi16(a, b), _mm_unpackhi_epi16(a, b)}; };
    static_assert(kForwardColumnShift == kQ15ColumnShift);  // so the inverse transform's column step serves
#pragma GCC unroll 8
    for (s32 v = 0; v < 8; ++v) {
        // Even output rows come from the sums of mirrored rows, odd ones from the differences.
        const Vector(&part)[4] = parts[v & 1];
        rows[v] = Q15ColumnPart<true>(pair(part[0], part[1]), pair(part[2], part[3]), kForwardFactors[v]);
    }
}

// Divides 15-bit numbers by the intra weights exactly: a reciprocal of 16 bits, then a shift in form of a factor.
struct WeightDivisors {
    u16 halves[64], reciprocals[64], shifts[64];
};
constexpr WeightDivisors kDivisors = [] {
    WeightDivisors divisors = {};
    for (s32 i = 0; i < 64; ++i) {
        // For a weight of 16, bits is 4, the reciprocal 32768 and the shift factor 8192. The two
        // high-half multiplications then divide by 2 and by 8, together by 16. Weights of 1 and 2
        // would not work, as their shift factors of 2^17 and 2^16 do not fit into 16 bits.
        const u32 weight = mpeg::kMpeg2IntraMatrix[i], bits = static_cast<u32>(std::bit_width(weight - 1));
        divisors.halves[i] = static_cast<u16>(weight / 2);
        divisors.reciprocals[i] = static_cast<u16>(((1u << (15 + bits)) + weight - 1) / weight);
        divisors.shifts[i] = static_cast<u16>(1u << (17 - bits));
    }
    return divisors;
}();

void Mpeg2EncQuantIntra_sse2(Vector (&rows)[8], s16* levels, s32 qp) {
    // The DC has a fixed step, independent of qp and the weights. It is taken out before the loop
    // and put back after it, over whatever the loop left in its place.
    const s32 dc = DivideRounded(TakeDc(rows), kDcStep);
    const Vector rounding = _mm_set1_epi16(static_cast<s16>(IntraRounding(qp)));
    const Vector reciprocal = _mm_set1_epi16(static_cast<s16>(Mp4EncQuantRecipTable[qp]));
    for (s32 y = 0; y < 8; ++y) {
        // Works out 16 times the magnitude over the weight, rounded to nearest: 100 with a weight
        // of 16 gives 1608 / 16 = 100. The shift by 4 leaves 12 bits for the magnitude.
        Vector value = _mm_add_epi16(_mm_slli_epi16(Magnitudes(rows[y]), 4), Load16(kDivisors.halves + 8 * y));
        value = _mm_mulhi_epu16(value, Load16(kDivisors.reciprocals + 8 * y));
        value = _mm_mulhi_epu16(value, Load16(kDivisors.shifts + 8 * y));
        // Only here is the division by the quantiser made. The signs come from the old contents of
        // rows[y], which must not be overwritten earlier.
        rows[y] = WithSigns(_mm_mulhi_epu16(_mm_add_epi16(value, rounding), reciprocal), rows[y]);
    }
    rows[0] = _mm_insert_epi16(rows[0], static_cast<s16>(dc), 0);
    StoreBlock(levels, rows);
}

}  // namespace

[[gnu::flatten]] void Mpeg2EncCodeIntraBlock_sse2(const Samples& src, s16* levels, s32 qp, const Samples& rec) {
    Vector rows[8];
    // A stride of 0 uses the same grey row for all eight lines, so intra blocks pass through the
    // same steps as a difference from a prediction.
    SubtractRows(rows, src.first, src.stride, kGreyRow, 0);
    Mpeg2EncFDCT8x8_sse2(rows);
    Mpeg2EncQuantIntra_sse2(rows, levels, qp);
    alignas(16) s16 block[64];
    // Rebuilds the block from the levels and not from the exact coefficients, so that the
    // reference carries the same quantisation loss a decoder will see.
    Mp4DecIQuantIntra8x8_sse2(block, levels, mpeg::kMpeg2IntraMatrix.data(), 2 * qp, kDcStep);
    Q15Inverse(block, rows);
    AddRows(rec.first, rec.stride, kGreyRow, 0, rows);
}

[[gnu::flatten]] bool Mpeg2EncCodeInterBlock_sse2(const Samples& src, const Samples& pred, s16* levels, s32 qp,
                                                  const Samples& rec) {
    Vector rows[8];
    SubtractRows(rows, src.first, src.stride, pred.first, pred.stride);
    // A block that differs little from its prediction is dropped before the costly transform. Its
    // levels are then not written, so the caller must go by the return value, which becomes the
    // block's bit in the pattern.
    if (Energy(rows) > FaintEnergy(2 * qp)) {
        Mpeg2EncFDCT8x8_sse2(rows);
        if (QuantiseRows(levels, rows, qp, 0)) {
            alignas(16) s16 block[64];
            Mp4DecIQuantNonIntra8x8_sse2(block, levels, mpeg::kMpeg2InterMatrix.data(), 2 * qp);
            Q15Inverse(block, rows);
            AddRows(rec.first, rec.stride, pred.first, pred.stride, rows);
            return true;
        }
    }
    // Reached by faint blocks and by those whose levels all came out as zero. With no residual to
    // add, the reconstruction is the prediction itself, and it must still be written for later
    // pictures to refer to.
    CopyPlane(pred.first, pred.stride, rec.first, rec.stride, 8, 8);
    return false;
}

u64 Mpeg2EncScanMask_sse2(const s16* levels) {
    return simd::ScanMask(levels);
}

}  // namespace orv::mpeg2enc
