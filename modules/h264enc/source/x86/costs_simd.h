// Vector forms of the block costs.
#pragma once

#include "h264enc/include/butterflies.h"
#include "h264enc/source/x86/simd_tools.h"

namespace orv::h264enc {
namespace {

// Measures how far a block lies from a reference, by plain or Hadamard-transformed differences,
// and also averages blocks and takes the median of vectors. The transformed costs share one path:
// FirstButterfly turns bytes into words of differences, the columns are transformed next, and
// LargerOfPairs stands in for the last butterfly, so what is gathered is half the sum of
// magnitudes. EvenWords then widens the totals for the final sum. InstallCosts enters the
// functions in the kernel table.
template <s32 kSize>
s32 Sad(const u8* cur, ptrdiff_t curStride, const u8* ref, ptrdiff_t refStride) {
    return static_cast<s32>(simd::Sad<kSize, kSize>(cur, curStride, ref, refStride));
}

// A row of u and the same row of v fill one vector, to match `pair`, whose rows hold eight samples
// of u followed by eight of v.
s32 H264SADUV8x8(const u8* u, const u8* v, ptrdiff_t stride, const u8* pair, ptrdiff_t pairStride) {
    Vector sums = _mm_setzero_si128();
    for (s32 y = 0; y < 8; ++y)
        sums = simd::AddSad(sums, _mm_unpacklo_epi64(Load8(u + y * stride), Load8(v + y * stride)),
                            Load16(pair + y * pairStride));
    return Total(sums);
}

// The first butterfly along a row of 16 differences: sums and differences of neighbours.
[[gnu::always_inline]] inline void FirstButterfly(Vector cur, Vector ref, Words& sums, Words& differences) {
#ifdef __SSSE3__
    // maddubs takes its first operand as unsigned and its second as signed: the weights are 1 and
    // 1, then 1 and -1 with the even sample positive. No result exceeds 510 in magnitude, so its
    // saturation never acts.
    const Vector plus = _mm_set1_epi16(0x0101), minus = _mm_set1_epi16(static_cast<s16>(0xFF01));
    sums = AsWords(_mm_maddubs_epi16(cur, plus)) - AsWords(_mm_maddubs_epi16(ref, plus));
    differences = AsWords(_mm_maddubs_epi16(cur, minus)) - AsWords(_mm_maddubs_epi16(ref, minus));
#else
    // Without maddubs the bytes are split by hand: the even sample is the low byte of each word,
    // the odd one the high byte.
    const Words even = (AsWords(cur) & 0xFF) - (AsWords(ref) & 0xFF);
    const Words odd = AsWords(_mm_srli_epi16(cur, 8)) - AsWords(_mm_srli_epi16(ref, 8));
    sums = even + odd;
    differences = even - odd;
#endif
}

// The last butterfly is never made: |a + b| + |a - b| is twice the larger magnitude. That of each pair of neighbours
// comes out in the even words; the odd ones mean nothing.
inline Vector LargerOfPairs(Vector words) {
    // The shift moves the odd word of each 32-bit lane onto the even one. For 3 and -7 the larger
    // magnitude is 7, and |3 - 7| + |3 + 7| = 14 is twice that.
    const Vector magnitudes = Magnitudes(words);
    return _mm_max_epi16(magnitudes, _mm_srli_epi32(magnitudes, 16));
}

// Clears the odd words, so that each even one reads as an unsigned 32-bit number and totals above
// 32,767 keep their value.
inline Vector EvenWords(Vector words) {
    return _mm_and_si128(words, _mm_set1_epi32(0xFFFF));
}

// Adds the SATD of four rows of 16 samples to the even words, at most 16,320 to each.
template <class LoadCur, class LoadRef>
[[gnu::always_inline]] inline Vector AddSatdOfRows(Vector total, LoadCur cur, LoadRef ref) {
    Words sums[4], differences[4];
    for (s32 y = 0; y < 4; ++y)
        FirstButterfly(cur(y), ref(y), sums[y], differences[y]);
    Hadamard4(sums);
    Hadamard4(differences);
    for (s32 y = 0; y < 4; ++y)
        total = _mm_add_epi16(total,
                              _mm_add_epi16(LargerOfPairs(AsVector(sums[y])), LargerOfPairs(AsVector(differences[y]))));
    return total;
}

s32 PixelSatd_16x16(const u8* cur, ptrdiff_t curStride, const u8* ref, ptrdiff_t refStride) {
    Vector total = _mm_setzero_si128();
#pragma GCC unroll 1
    // Four calls add at most 4 * 16,320 = 65,280 to a word, which just fits without a sign. More
    // rows would need widening in between.
    for (s32 rows = 0; rows < 4; ++rows, cur += 4 * curStride, ref += 4 * refStride)
        total = AddSatdOfRows(
            total, [&](s32 y) { return Load16(cur + y * curStride); },
            [&](s32 y) { return Load16(ref + y * refStride); });
    return SumOf32(EvenWords(total));
}

s32 PixelSatd_8x8(const u8* cur, ptrdiff_t curStride, const u8* ref, ptrdiff_t refStride) {
    // Puts row y in the low half and row y + 4 in the high half, so that one pass over four rows
    // covers all four 4x4 blocks.
    const auto halves = [](const u8* block, ptrdiff_t stride) {
        return [=](s32 y) { return simd::LoadRows<8>(block + y * stride, 4 * stride); };
    };
    return SumOf32(EvenWords(AddSatdOfRows(_mm_setzero_si128(), halves(cur, curStride), halves(ref, refStride))));
}

s32 PixelSatd_4x4(const u8* cur, ptrdiff_t curStride, const u8* ref, ptrdiff_t refStride) {
    Words sums, differences;
    FirstButterfly(simd::LoadRows<4>(cur, curStride), simd::LoadRows<4>(ref, refStride), sums, differences);
    // Each row is two words of either vector.
    const Words upper = AsWords(_mm_unpacklo_epi32(AsVector(sums), AsVector(differences)));
    // `upper` holds rows 0 and 1, `lower` rows 2 and 3, each row as its two sums followed by its
    // two differences.
    const Words lower = AsWords(_mm_unpackhi_epi32(AsVector(sums), AsVector(differences)));
    // Rows two apart are combined first. Then `first` holds rows 0 + 2 and 0 - 2, `second` rows 1
    // + 3 and 1 - 3, and their sum and difference complete the columns.
    const Vector plus = AsVector(upper + lower), minus = AsVector(upper - lower);
    const Words first = AsWords(_mm_unpacklo_epi64(plus, minus)), second = AsWords(_mm_unpackhi_epi64(plus, minus));
    // With a difference of 1 everywhere, the words grow from 2 to 4 to 8 in a single pair, and the
    // result is 8, half of the lone coefficient 16.
    return SumOf32(
        EvenWords(_mm_add_epi16(LargerOfPairs(AsVector(first + second)), LargerOfPairs(AsVector(first - second)))));
}

s32 PixelSatd(const u8* cur, ptrdiff_t curStride, const u8* ref, ptrdiff_t refStride, s32 width, s32 height) {
    s32 sum = 0;
    // Width and height must be multiples of 4, or the last blocks reach beyond them.
    for (s32 y = 0; y < height; y += 4)
        for (s32 x = 0; x < width; x += 4)
            sum += PixelSatd_4x4(cur + y * curStride + x, curStride, ref + y * refStride + x, refStride);
    return sum;
}

// Finishes the 8x8 transform of eight rows after their first butterfly; returns half the magnitudes in 32-bit lanes.
[[gnu::always_inline]] inline Vector FinishSa8d(Words (&rows)[2][4]) {
    // rows[0] is the upper four rows and rows[1] the lower four. Each is transformed alone; their
    // sums and differences below make the columns eight long.
    Hadamard4(rows[0]);
    Hadamard4(rows[1]);
    Vector total = _mm_setzero_si128();
    for (s32 y = 0; y < 4; ++y) {
        for (const Words row : {rows[0][y] + rows[1][y], rows[0][y] - rows[1][y]}) {
            // The second butterfly along the row, with weights 1 and 1, then 1 and -1. After
            // packing, neighbouring words are the inputs of the third, which LargerOfPairs
            // replaces.
            const Vector sums = _mm_madd_epi16(AsVector(row), _mm_set1_epi16(1));
            const Vector differences = _mm_madd_epi16(AsVector(row), _mm_set1_epi32(static_cast<s32>(0xFFFF0001)));
            total = _mm_add_epi16(total, LargerOfPairs(_mm_packs_epi32(sums, differences)));  // at most 8,160 each
        }
    }
    // Eight additions of at most 8,160 come to 65,280, so the words must be read as unsigned.
    return EvenWords(total);
}

s32 H264EncSa8d_16x16(const u8* cur, ptrdiff_t curStride, const u8* ref, ptrdiff_t refStride) {
    Vector total = _mm_setzero_si128();
    for (s32 half = 0; half < 2; ++half) {
        Words sums[2][4], differences[2][4];
        for (s32 y = 0; y < 8; ++y, cur += curStride, ref += refStride)
            FirstButterfly(Load16(cur), Load16(ref), sums[y / 4][y % 4], differences[y / 4][y % 4]);
        total = _mm_add_epi32(total, _mm_add_epi32(FinishSa8d(sums), FinishSa8d(differences)));
    }
    // Halves the total once more, rounding once for the whole macroblock. A difference of 1
    // everywhere gives 32 for each 8x8 block, 128 together and 64 here.
    return (SumOf32(total) + 1) >> 1;
}

s32 Deviation16x16(const u8* src, ptrdiff_t stride) {
    return static_cast<s32>(simd::Deviation16x16(src, stride));
}

template <s32 kSize>
void PixAvg(const u8* a, ptrdiff_t strideA, const u8* b, ptrdiff_t strideB, u8* dst, ptrdiff_t dstStride) {
    // The average rounds up: 1 and 2 give 2.
    for (s32 y = 0; y < kSize; ++y, a += strideA, b += strideB, dst += dstStride)
        simd::StoreRow<kSize>(dst, _mm_avg_epu8(simd::LoadRow<kSize>(a), simd::LoadRow<kSize>(b)));
}

MotionVector H264EncGetMedian(MotionVector a, MotionVector b, MotionVector c) {
    const Vector x = Load4(&a), y = Load4(&b);
    // Works on both components at once, as signed words. For 1, 5 and 3: min(1, 5) = 1, min(max(1,
    // 5), 3) = 3, and the larger of these is the median, 3.
    return std::bit_cast<MotionVector>(
        _mm_cvtsi128_si32(_mm_max_epi16(_mm_min_epi16(x, y), _mm_min_epi16(_mm_max_epi16(x, y), Load4(&c)))));
}

void InstallCosts(H264EncKernelTable& table) {
    table.H264SAD4x4 = Sad<4>;
    table.SAD8x8 = Sad<8>;
    table.SAD16x16 = Sad<16>;
    table.PixelSatd_4x4 = PixelSatd_4x4;
    table.PixelSatd_8x8 = PixelSatd_8x8;
    table.PixelSatd_16x16 = PixelSatd_16x16;
    table.H264EncSa8d_16x16 = H264EncSa8d_16x16;
    table.PixelSatd = PixelSatd;
    table.H264SADUV8x8 = H264SADUV8x8;
    table.Deviation16x16 = Deviation16x16;
    table.PixAvg8x8 = PixAvg<8>;
    table.PixAvg16x16 = PixAvg<16>;
    table.H264EncGetMedian = H264EncGetMedian;
}

}  // namespace
}  // namespace orv::h264enc
