// Intra prediction on bytes: a vector holds a whole edge, or one row in its first lanes.
#include "common/h264/edge_filters_simd.h"
#include "svacdec/include/chroma_modes.h"
#include "svacdec/include/kernel_forms.h"

namespace orv::svacdec {
namespace {

using h264::AverageDown;
using simd::Vector;

// (before + 2 * sample + after + 2) >> 2 along an edge that begins at the corner and whose last sample repeats.
template <s32 kSize>
Vector Smoothed(const u8* edge, u8 corner) {
    // The edge runs to twice the block's size, so its last sample sits in lane 7 for 4x4 and in
    // lane 15 for 8x8.
    constexpr s32 kLast = 2 * kSize - 1;
    const Vector samples = simd::LoadRow<2 * kSize>(edge);
    const Vector before = _mm_or_si128(_mm_slli_si128(samples, 1), _mm_cvtsi32_si128(corner));
    // The shift by one leaves lane kLast empty; moving the last sample down to lane 0 and back up
    // isolates it to fill that lane. A last sample of 60 after 40 becomes (40 + 120 + 60 + 2) >> 2
    // = 55.
    const Vector after =
        _mm_or_si128(_mm_srli_si128(samples, 1), _mm_slli_si128(_mm_srli_si128(samples, kLast), kLast));
    return h264::WeightedAverage(samples, before, after);
}

// Row y is combine(lane y of the column in every lane).
template <s32 kSize, class Combine>
void FillFromColumn(u8* dst, ptrdiff_t stride, Vector column, Combine combine) {
    // Doubling the bytes puts a sample twice into each 16-bit lane, so one word shuffle spreads it
    // over eight bytes, and a shift by two brings up the next row's sample.
    Vector pairs = _mm_unpacklo_epi8(column, column);
    for (s32 y = 0; y < kSize; ++y, pairs = _mm_srli_si128(pairs, 2))
        simd::StoreRow<kSize>(dst + y * stride, combine(_mm_shufflelo_epi16(pairs, 0)));
}

template <s32 kSize>
void FillFromRow(u8* dst, ptrdiff_t stride, Vector row) {
    for (s32 y = 0; y < kSize; ++y)
        simd::StoreRow<kSize>(dst + y * stride, row);
}

// Each row begins one lane later than the one before.
template <s32 kSize>
void FillDiagonally(u8* dst, ptrdiff_t stride, Vector line) {
    // Uses 2 * kSize - 1 lanes of the line: the last row of an 8x8 block takes lanes 7 to 14.
    for (s32 y = 0; y < kSize; ++y, line = _mm_srli_si128(line, 1))
        simd::StoreRow<kSize>(dst + y * stride, line);
}

// The left edge upwards, the corner, the upper edge.
template <s32 kSize>
Vector AroundCorner(Vector left, Vector top, const SVACDecIntraNb<kSize>& around) {
    const s32 corner = (around.au8Left[0] + 2 * around.u8Corner + around.au8Top[0] + 2) >> 2;
    const Vector outwards = _mm_or_si128(_mm_slli_epi64(left, 8), _mm_cvtsi32_si128(corner));
    // Swapping the bytes in each word and then the order of the words reverses all eight bytes,
    // which gives left[6] to left[0] and the corner, followed by the upper edge.
    const Vector swapped = _mm_or_si128(_mm_slli_epi16(outwards, 8), _mm_srli_epi16(outwards, 8));
    const Vector line = _mm_unpacklo_epi64(_mm_shufflelo_epi16(swapped, _MM_SHUFFLE(0, 1, 2, 3)), top);
    // Puts the corner in lane kSize - 1: for 4x4 four lanes are dropped and the line begins with
    // left[2].
    return _mm_srli_si128(line, 8 - kSize);
}

template <s32 kSize>
void PredictLuma(u32 mode, u8* dst, ptrdiff_t stride, const SVACDecIntraNb<kSize>& around) {
    const auto top = [&] { return Smoothed<kSize>(around.au8Top, around.u8Corner); };
    const auto left = [&] { return Smoothed<kSize>(around.au8Left, around.u8Corner); };
    const auto unchanged = [](Vector row) { return row; };
    switch (mode) {
        case kLumaVertical:
            return FillFromRow<kSize>(dst, stride, simd::LoadRow<kSize>(around.au8Top));
        case kLumaHorizontal:
            return FillFromColumn<kSize>(dst, stride, simd::LoadRow<kSize>(around.au8Left), unchanged);
        case kLumaDc:
            // The smoothed upper edge is computed once, in the capture, and then averaged with
            // each row's left sample.
            return FillFromColumn<kSize>(dst, stride, left(), [row = top()](Vector v) { return AverageDown(row, v); });
        case kLumaDownLeft:
            // The sample at (x, y) is the average of lane x + y + 1 of both edges; in a 4x4 block
            // the last one reaches lane 7, the end of the edge.
            return FillDiagonally<kSize>(dst, stride, _mm_srli_si128(AverageDown(top(), left()), 1));
        case kLumaDownRight:
            // Filled from the bottom row upwards, because that row begins furthest down the left
            // edge, at lane 0. The top row ends up starting with the corner.
            return FillDiagonally<kSize>(dst + (kSize - 1) * stride, -stride, AroundCorner(left(), top(), around));
        case kLumaDcLeft:
            return FillFromColumn<kSize>(dst, stride, left(), unchanged);
        case kLumaDcTop:
            return FillFromRow<kSize>(dst, stride, top());
        case kLumaDc128:
            return FillFromRow<kSize>(dst, stride, simd::Bytes(128));
    }
}

}  // namespace

void SVACDecIntraPred4x4_sse2(u32 mode, u8* dst, ptrdiff_t stride, const SVACDecIntraNb4& around) {
    PredictLuma(mode, dst, stride, around);
}

void SVACDecIntraPred8x8_sse2(u32 mode, u8* dst, ptrdiff_t stride, const SVACDecIntraNb8& around) {
    PredictLuma(mode, dst, stride, around);
}

void SVACDecIntraPredChroma_sse2(u32 mode, u8* dst, ptrdiff_t stride, const SVACDecIntraNb8& around) {
    // Apart from the plane, chroma modes reuse the 8x8 luma prediction, with its smoothed edges.
    if (mode != kChromaPlane) return PredictLuma(LumaModeLike(mode), dst, stride, around);
    const ChromaPlane plane(around);
    const auto words = [](s32 value) { return _mm_set1_epi16(static_cast<s16>(value)); };
    const Vector steps = _mm_mullo_epi16(words(plane.across), _mm_setr_epi16(0, 1, 2, 3, 4, 5, 6, 7));
    Vector row = _mm_add_epi16(words(plane.origin), steps);
    // Sums stay in 16-bit lanes until the shift, and the unsigned pack then clips to 0..255. With
    // origin 3200 and across 64, column 2 of the first row is 3328 >> 5 = 104.
    for (s32 y = 0; y < 8; ++y, row = _mm_add_epi16(row, words(plane.down)))
        simd::Store8(dst + y * stride, _mm_packus_epi16(_mm_srai_epi16(row, 5), row));
}

}  // namespace orv::svacdec
