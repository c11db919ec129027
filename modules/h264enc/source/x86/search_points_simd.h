// Vector forms of the search steps: one pass over the rows serves all points.
#pragma once

#include "h264enc/source/x86/simd_tools.h"

namespace orv::h264enc {
namespace {

// row(y, i) gives row y of the block at point i.
template <s32 kPoints, class Row>
[[gnu::always_inline]] inline void SadsOfPoints(const u8* cur, Vector (&sums)[4], Row row) {
#pragma GCC unroll 2  // more, and the compiler keeps every partial sum on the stack
    for (s32 y = 0; y < 16; ++y) {
        const Vector source = LoadAligned16(cur + 16 * y);
        for (s32 i = 0; i < kPoints; ++i)
            sums[i] = simd::AddSad(sums[i], row(y, i), source);
    }
}

inline Vector RowOf(Block block, s32 y) {
    return Load16(block.samples + y * block.stride);
}

void SAD16_4Point(const u8* cur, const u8* ref, ptrdiff_t stride, s32* sads) {
    simd::SadAround<16, 16>(cur, 16, ref, stride, sads);
}

void SAD16_3Point(const u8* cur, const u8* const* refs, ptrdiff_t stride, s32* sads) {
    Vector sums[4] = {};
    SadsOfPoints<3>(cur, sums, [&](s32 y, s32 i) { return RowOf({refs[i], stride}, y); });
    for (s32 i = 0; i < 3; ++i)
        sads[i] = Total(sums[i]);
}

// The lengths of the differences 4 below, at and 4 above the centre's, in the three lowest 32-bit lanes. The exponent
// of a float is the logarithm.
inline Vector BitsAround(s32 difference) {
    const Vector doubled = _mm_add_epi32(_mm_set1_epi32(2 * difference), _mm_setr_epi32(-8, 0, 8, 0));
    const Vector sign = _mm_srai_epi32(doubled, 31);
    const Vector odd = _mm_or_si128(_mm_sub_epi32(_mm_xor_si128(doubled, sign), sign), _mm_set1_epi32(1));
    const Vector exponent = _mm_srli_epi32(_mm_castps_si128(_mm_cvtepi32_ps(odd)), 23);
    return _mm_sub_epi32(_mm_add_epi32(exponent, exponent), _mm_set1_epi32(2 * 127 - 1));
}

void H264SquareSAD8Point(const u8* cur, const u8* win, ptrdiff_t stride, u16* costs, MotionVector predictor,
                         MotionVector centre, s32 lambda) {
    Vector sums[8] = {};
#pragma GCC unroll 1
    for (s32 y = 0; y < 16; ++y, win += stride) {
        const Vector source = LoadAligned16(cur + 16 * y);
        for (s32 i = 0; i < 8; ++i) {
            const s32 place = i + (i >= 4);  // in the square of nine
            sums[i] = simd::AddSad(sums[i], Load16(win + place / 3 * stride + place % 3), source);
        }
    }
    const auto four = [&](s32 i) {
        return _mm_or_si128(_mm_or_si128(sums[i], _mm_slli_epi64(sums[i + 1], 16)),
                            _mm_or_si128(_mm_slli_epi64(sums[i + 2], 32), _mm_slli_epi64(sums[i + 3], 48)));
    };
    const Vector first = four(0), second = four(4);
    const Vector sads = _mm_add_epi16(_mm_unpacklo_epi64(first, second), _mm_unpackhi_epi64(first, second));

    const Vector x = BitsAround(centre.x() - predictor.x()), y = BitsAround(centre.y() - predictor.y());
    const Vector bits = _mm_packs_epi32(
        _mm_add_epi32(_mm_shuffle_epi32(x, _MM_SHUFFLE(0, 2, 1, 0)), _mm_shuffle_epi32(y, _MM_SHUFFLE(1, 0, 0, 0))),
        _mm_add_epi32(_mm_shuffle_epi32(x, _MM_SHUFFLE(2, 1, 0, 2)), _mm_shuffle_epi32(y, _MM_SHUFFLE(2, 2, 2, 1))));
    Store16(costs, _mm_adds_epu16(sads, _mm_mullo_epi16(bits, _mm_set1_epi16(static_cast<s16>(lambda)))));
}

void H264HalfSAD4Point(const u8* cur, const u8* above, const u8* left, ptrdiff_t stride, s32* sads) {
    const u8* const points[4] = {left + 1, above + stride, left, above};
    Vector sums[4] = {};
    SadsOfPoints<4>(cur, sums, [&](s32 y, s32 i) { return RowOf({points[i], stride}, y); });
    simd::StoreSadTotals(sads, sums);
}

void H264QuarterSAD4Point(const u8* cur, Block base, Block above, Block left, s32* sads) {
    const Block others[4] = {
        {left.samples + 1, left.stride}, left, {above.samples + above.stride, above.stride}, above};
    Vector sums[4] = {};
    SadsOfPoints<4>(cur, sums, [&](s32 y, s32 i) { return _mm_avg_epu8(RowOf(others[i], y), RowOf(base, y)); });
    simd::StoreSadTotals(sads, sums);
}

s32 H264PixelAverageSAD16x16(const u8* cur, Block a, Block b) {
    Vector sums[4] = {};
    SadsOfPoints<1>(cur, sums, [&](s32 y, s32) { return _mm_avg_epu8(RowOf(a, y), RowOf(b, y)); });
    return Total(sums[0]);
}

s32 PixAvgSad16x16(const u8* cur, Block a, Block b, u8* dst) {
    Vector sums[4] = {};
    SadsOfPoints<1>(cur, sums, [&](s32 y, s32) {
        const Vector average = _mm_avg_epu8(RowOf(a, y), RowOf(b, y));
        Store16(dst + 16 * y, average);
        return average;
    });
    return Total(sums[0]);
}

void InstallSearchPoints(H264EncKernelTable& table) {
    table.SAD16_4Point = SAD16_4Point;
    table.SAD16_3Point = SAD16_3Point;
    table.H264SquareSAD8Point = H264SquareSAD8Point;
    table.H264HalfSAD4Point = H264HalfSAD4Point;
    table.H264QuarterSAD4Point = H264QuarterSAD4Point;
    table.H264PixelAverageSAD16x16 = H264PixelAverageSAD16x16;
    table.PixAvgSad16x16 = PixAvgSad16x16;
}

}  // namespace
}  // namespace orv::h264enc
