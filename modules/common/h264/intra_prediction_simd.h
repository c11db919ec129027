// Intra prediction of H.264 for files with SSE2 or later instructions; the counterpart of intra_prediction.h.
//
// The directional modes filter all neighbours at once, `Twos` with (a + b + 1) >> 1 and `Threes` with
// (a + 2b + c + 2) >> 2. Every line of the block is then a window into one row of such values.
#pragma once

#include <utility>

#include "common/h264/intra_modes.h"
#include "common/simd/vectors.h"

namespace orv::h264 {
namespace {

using simd::Vector;

inline Vector Twos(Vector a, Vector b) {
    return _mm_avg_epu8(a, b);
}

// The rounding up of the first average has to be undone, or it would add to that of the second.
// For a = 1, b = 2, c = 4 the average of a and c is 3, less 1 for the odd sum is 2, and with b the
// result is 2, as (1 + 4 + 4 + 2) >> 2. Without the correction it would be 3.
inline Vector Threes(Vector a, Vector b, Vector c) {
    const Vector odd = _mm_and_si128(_mm_xor_si128(a, c), _mm_set1_epi8(1));
    return _mm_avg_epu8(b, _mm_sub_epi8(_mm_avg_epu8(a, c), odd));
}

// Bytes from kFirst on of two vectors in a row.
template <s32 kFirst>
Vector Window(Vector low, Vector high) {
    // From 16 on nothing of `low` is left, and 16 - kFirst would no longer be a valid shift.
    if constexpr (kFirst >= 16)
        return _mm_srli_si128(high, kFirst - 16);
    else
        return _mm_or_si128(_mm_srli_si128(low, kFirst), _mm_slli_si128(high, 16 - kFirst));
}

// The cast keeps the bits, so 128 becomes the byte 0x80.
inline Vector Splat(s32 sample) {
    return _mm_set1_epi8(static_cast<s8>(sample));
}

// Stores kSize rows from above, asking `row` for each of them. The row number comes as an
// integral_constant, because byte shifts and shuffles need their counts at compile time; callers
// read it as decltype(y)::value.
template <s32 kSize, class Row>
void StoreBlock(u8* dst, ptrdiff_t stride, Row row) {
    const auto store = [&]<s32... kRows>(std::integer_sequence<s32, kRows...>) {
        (simd::StoreRow<kSize>(dst + kRows * stride, row(std::integral_constant<s32, kRows>{})), ...);
    };
    store(std::make_integer_sequence<s32, kSize>{});
}

template <s32 kSize>
void StoreFlat(u8* dst, ptrdiff_t stride, s32 sample) {
    StoreBlock<kSize>(dst, stride, [value = Splat(sample)](auto) { return value; });
}

// The first eight bytes in reverse order.
inline Vector Reverse8(Vector bytes) {
    // SSE2 cannot shuffle single bytes, so they are widened to words. 0x1B then reverses the four
    // words of each half, 0x4E swaps the halves, and packing leaves the result in both halves.
    const Vector words = simd::LowWords(bytes);
    const Vector halves = _mm_shufflehi_epi16(_mm_shufflelo_epi16(words, 0x1B), 0x1B);
    const Vector reversed = _mm_shuffle_epi32(halves, 0x4E);
    return _mm_packus_epi16(reversed, reversed);
}

// Each half of the vector gets its own sum, the second one in word 4.
inline s32 SumOfBytes(Vector bytes) {
    const Vector sums = _mm_sad_epu8(bytes, _mm_setzero_si128());
    return _mm_cvtsi128_si32(sums) + _mm_extract_epi16(sums, 4);
}

// Down left and vertical left. `top` holds 2 * kSize samples, then the last one again.
template <s32 kSize>
void PredictDownLeft(bool steep, u8* dst, ptrdiff_t stride, Vector top, Vector last) {
    // Byte i of `threes` is centred on sample i + 1. Line y of down left starts at byte y, so the
    // last line of an 8x8 block ends at byte 14, which needs the first byte of `last`.
    const Vector next = Window<1>(top, last), threes = Threes(top, next, Window<2>(top, last));
    if (!steep)
        return StoreBlock<kSize>(dst, stride, [&](auto y) { return _mm_srli_si128(threes, decltype(y)::value); });
    const Vector twos = Twos(top, next);
    // Even lines show averages of two and odd lines averages of three; both move on by one sample
    // every second line.
    StoreBlock<kSize>(dst, stride,
                      [&](auto y) { return _mm_srli_si128(y % 2 ? threes : twos, decltype(y)::value / 2); });
}

// Horizontal up. `left` holds the samples from above, the last one up to the end.
template <s32 kSize>
void PredictHorizontalUp(u8* dst, ptrdiff_t stride, Vector left, Vector last) {
    const Vector next = _mm_srli_si128(left, 1);
    const Vector row = _mm_unpacklo_epi8(Twos(left, next), Threes(left, next, _mm_srli_si128(left, 2)));
    StoreBlock<kSize>(dst, stride, [&](auto y) { return Window<2 * decltype(y)::value>(row, last); });
}

// Down right, vertical right and horizontal down. `edge` holds the left samples from below, the corner and what follows
// of the upper samples; `beyond` the samples behind that.
template <s32 kSize>
void PredictDownRight(s32 mode, u8* dst, ptrdiff_t stride, Vector edge, Vector beyond) {
    constexpr s32 kHalf = kSize / 2;
    const Vector next = Window<1>(edge, beyond);
    const Vector twos = Twos(edge, next), threes = Threes(edge, next, Window<2>(edge, beyond));
    if (mode == intra_block::kDownRight) {
        StoreBlock<kSize>(dst, stride, [&](auto y) { return _mm_srli_si128(threes, kSize - 1 - decltype(y)::value); });
    } else if (mode == intra_block::kVerticalRight) {
        // Lines two apart continue each other to the left, there with every second value.
        const Vector low = _mm_set1_epi16(0xFF), zero = _mm_setzero_si128();
        // Keeps the first `count` bytes. A count of 4 shifts by 32 bits, which is why the mask is
        // computed in 64.
        const auto first = [](Vector bytes, s32 count) {
            return _mm_and_si128(bytes, _mm_cvtsi32_si128(static_cast<s32>((u64{1} << 8 * count) - 1)));
        };
        const Vector evens = first(_mm_packus_epi16(_mm_and_si128(threes, low), zero), kHalf);
        const Vector odds = first(_mm_packus_epi16(_mm_srli_epi16(threes, 8), zero), kHalf - 1);
        const Vector even = _mm_or_si128(evens, _mm_slli_si128(_mm_srli_si128(twos, kSize), kHalf));
        const Vector odd = _mm_or_si128(odds, _mm_slli_si128(_mm_srli_si128(threes, kSize - 1), kHalf - 1));
        StoreBlock<kSize>(dst, stride, [&](auto y) {
            constexpr s32 kY = decltype(y)::value;
            return _mm_srli_si128(kY % 2 ? odd : even, (kY % 2 ? kHalf - 1 : kHalf) - kY / 2);
        });
    } else {
        // Lines start two bytes apart, the lowest at byte 0. The first 2 * kSize bytes alternate
        // twos and threes; behind them, along the upper row, come threes alone.
        const Vector mixed = _mm_unpacklo_epi8(twos, threes), rest = _mm_srli_si128(threes, kSize);
        // With kSize = 4 the alternating part fills just half the vector and `rest` goes into the
        // other half. With kSize = 8 it fills the whole, and Window fetches `rest` from the second
        // vector.
        const Vector row = kSize == 4 ? _mm_unpacklo_epi64(mixed, rest) : mixed;
        StoreBlock<kSize>(dst, stride, [&](auto y) { return Window<2 * (kSize - 1 - decltype(y)::value)>(row, rest); });
    }
}

// Fills up behind the first kCount bytes with the last of them.
template <s32 kCount>
Vector Prolong(Vector bytes) {
    // 0xFF in the bytes from kCount on, those to be replaced.
    const Vector behind = _mm_slli_si128(_mm_set1_epi8(-1), kCount);
    const Vector last = _mm_srli_si128(_mm_slli_si128(bytes, 16 - kCount), 15);  // alone in byte 0
    // Doubles the byte to a word, which the two shuffles then spread over the low half and over
    // the whole vector.
    const Vector pair = _mm_unpacklo_epi8(last, last);
    const Vector all = _mm_shuffle_epi32(_mm_shufflelo_epi16(pair, 0), 0);
    return _mm_or_si128(_mm_andnot_si128(behind, bytes), _mm_and_si128(behind, all));
}

// Gives the results of PredictIntra4x4. Neighbours are loaded inside the cases, so those that a
// mode does not use are not read; other modes write nothing.
inline void PredictIntra4x4Simd(s32 mode, u8* dst, ptrdiff_t stride, const u8* top, const u8* left, u8 corner) {
    const auto sum = [](const u8* samples) { return SumOfBytes(simd::Load4(samples)); };
    const auto leftRow = [&] { return Prolong<4>(simd::Load4(left)); };
    switch (mode) {
        case intra_block::kVertical:
            return StoreBlock<4>(dst, stride, [row = simd::Load4(top)](auto) { return row; });
        case intra_block::kHorizontal:
            return StoreBlock<4>(dst, stride, [&](auto y) { return Splat(left[y]); });
        case intra_block::kDc:
            return StoreFlat<4>(dst, stride, (sum(top) + sum(left) + 4) >> 3);
        case intra_block::kDownLeft:
        case intra_block::kVerticalLeft: {
            // The second argument can be the row itself: what it adds lands in bytes 14 and 15,
            // while the last line ends at byte 6.
            const Vector row = Prolong<8>(simd::Load8(top));
            return PredictDownLeft<4>(mode == intra_block::kVerticalLeft, dst, stride, row, row);
        }
        case intra_block::kDownRight:
        case intra_block::kVerticalRight:
        case intra_block::kHorizontalDown: {
            // Leaves left[3] to left[0] in bytes 0 to 3 and zeros elsewhere. The shift up drops
            // the second copy that Reverse8 makes, the shift down what lies before the four
            // samples.
            const Vector before = _mm_srli_si128(_mm_slli_si128(Reverse8(simd::Load4(left)), 8), 12);
            const Vector behind = _mm_or_si128(_mm_cvtsi32_si128(corner), _mm_slli_si128(simd::Load4(top), 1));
            // The corner comes to byte 4 and the upper samples to bytes 5 to 8, the last that the
            // modes reach, so zeros can follow.
            return PredictDownRight<4>(mode, dst, stride, _mm_or_si128(before, _mm_slli_si128(behind, 4)),
                                       _mm_setzero_si128());
        }
        case intra_block::kHorizontalUp:
            return PredictHorizontalUp<4>(dst, stride, leftRow(), _mm_setzero_si128());
        case intra_block::kDcLeft:
            return StoreFlat<4>(dst, stride, (sum(left) + 2) >> 2);
        case intra_block::kDcTop:
            return StoreFlat<4>(dst, stride, (sum(top) + 2) >> 2);
        case intra_block::kDc128:
            return StoreFlat<4>(dst, stride, 128);
        case intra_block::kDownLeftNoTopRight:
        case intra_block::kVerticalLeftNoTopRight: {
            // Loads just the four samples above the block and repeats the fourth in place of those
            // above right.
            const Vector row = Prolong<4>(simd::Load4(top));
            return PredictDownLeft<4>(mode == intra_block::kVerticalLeftNoTopRight, dst, stride, row, row);
        }
    }
}

// The neighbours of an 8x8 block after their filter.
class FilteredEdge {
 public:
    // Keeps the pointers and not the samples, so the neighbours must stay unchanged until the last
    // call. Top, Left and Corner filter anew whenever they are called.
    FilteredEdge(const u8* top, const u8* left, u8 corner, bool hasCorner, bool hasTopRight)
        : top_(top), left_(left), corner_(corner), hasCorner_(hasCorner), hasTopRight_(hasTopRight) {}

    // 16 samples; those beyond the block are the last one again if there are none above right.
    Vector Top() const {
        const Vector row = hasTopRight_ ? simd::Load16(top_) : Prolong<8>(simd::Load8(top_));
        const Vector last = _mm_srli_si128(row, 15);
        // The first sample has the corner before it, or itself without one; the last has itself
        // behind it.
        return Threes(Before(row, top_[0]), row, Window<1>(row, last));
    }
    // 8 samples.
    Vector Left() const {
        // The prolonged byte 8 serves as the neighbour behind sample 7. After the filter, bytes 8
        // to 15 hold the unfiltered last sample, so whoever needs more than eight samples has to
        // prolong the result again.
        const Vector row = Prolong<8>(simd::Load8(left_));
        return Threes(Before(row, left_[0]), row, Window<1>(row, _mm_srli_si128(row, 15)));
    }
    // Uses the unfiltered neighbours and does not look at hasCorner_; the modes that ask for it
    // require a corner.
    s32 Corner() const { return (top_[0] + 2 * corner_ + left_[0] + 2) >> 2; }

 private:
    // Shifts the row up by one, so that each byte holds the sample before its own. Byte 0 gets the
    // corner, or `first` where there is none.
    Vector Before(Vector row, u8 first) const {
        return _mm_or_si128(_mm_slli_si128(row, 1), _mm_cvtsi32_si128(hasCorner_ ? corner_ : first));
    }

    const u8 *top_, *left_;
    u8 corner_;
    bool hasCorner_, hasTopRight_;
};

// The edge is a FilteredEdge or answers like one.
template <class Edge>
[[gnu::always_inline]] inline void PredictFromFilteredEdge(s32 mode, u8* dst, ptrdiff_t stride, const Edge& edge) {
    // Adds up the low eight bytes alone; the rows of the edge hold further samples in their upper
    // half, which must not count.
    const auto sum = [](Vector row) { return _mm_cvtsi128_si32(_mm_sad_epu8(row, _mm_setzero_si128())); };
    switch (mode) {
        case intra_block::kVertical:
            return StoreBlock<8>(dst, stride, [row = edge.Top()](auto) { return row; });
        case intra_block::kHorizontal: {
            const Vector row = edge.Left(), pairs = _mm_unpacklo_epi8(row, row);
            const Vector upper = _mm_unpacklo_epi16(pairs, pairs), lower = _mm_unpackhi_epi16(pairs, pairs);
            return StoreBlock<8>(dst, stride, [&](auto y) {
                constexpr s32 kY = decltype(y)::value;
                return _mm_shuffle_epi32(kY < 4 ? upper : lower, 0x55 * (kY % 4));
            });
        }
        case intra_block::kDc:
            return StoreFlat<8>(dst, stride, (sum(edge.Top()) + sum(edge.Left()) + 8) >> 4);
        case intra_block::kDownLeft:
        case intra_block::kVerticalLeft:
        case intra_block::kDownLeftNoTopRight:
        case intra_block::kVerticalLeftNoTopRight: {
            // The modes without top right need no case of their own, as Top has already prolonged
            // the row if it was built without those samples.
            const Vector row = edge.Top();
            const Vector last = _mm_srli_si128(row, 15);
            return PredictDownLeft<8>(
                mode == intra_block::kVerticalLeft || mode == intra_block::kVerticalLeftNoTopRight, dst, stride, row,
                _mm_unpacklo_epi8(last, last));
        }
        case intra_block::kDownRight:
        case intra_block::kVerticalRight:
        case intra_block::kHorizontalDown: {
            const Vector upper = edge.Top();
            const Vector behind = _mm_or_si128(_mm_slli_si128(upper, 1), _mm_cvtsi32_si128(edge.Corner()));
            return PredictDownRight<8>(mode, dst, stride, _mm_unpacklo_epi64(Reverse8(edge.Left()), behind),
                                       _mm_srli_si128(behind, 8));
        }
        case intra_block::kHorizontalUp: {
            // Prolonged again because Left leaves the unfiltered last sample behind the eight,
            // while this mode runs out in the filtered one.
            const Vector row = Prolong<8>(edge.Left());
            return PredictHorizontalUp<8>(dst, stride, row, _mm_shuffle_epi32(row, 0xFF));
        }
        case intra_block::kDcLeft:
            return StoreFlat<8>(dst, stride, (sum(edge.Left()) + 4) >> 3);
        case intra_block::kDcTop:
            return StoreFlat<8>(dst, stride, (sum(edge.Top()) + 4) >> 3);
        case intra_block::kDc128:
            return StoreFlat<8>(dst, stride, 128);
    }
}

// Filters just the sides that the mode asks the edge for, and gives the results of
// PredictIntra8x8.
inline void PredictIntra8x8Simd(s32 mode, u8* dst, ptrdiff_t stride, const u8* top, const u8* left, u8 corner,
                                bool hasCorner, bool hasTopRight) {
    PredictFromFilteredEdge(mode, dst, stride, FilteredEdge(top, left, corner, hasCorner, hasTopRight));
}

// sum of i * (row[half - 1 + i] - row[half - 1 - i]) for i from 1 to half; the sample before the row is the corner.
template <s32 kSize>
s32 Gradient(const u8* row, u8 corner) {
    constexpr s32 kHalf = kSize / 2;
    // For kSize = 8 the upper half must be zero, since `rising` also weighs the words behind the
    // last four samples.
    const Vector samples = simd::LoadRow<kSize>(row);
    const Vector before = _mm_or_si128(_mm_slli_si128(samples, 1), _mm_cvtsi32_si128(corner));
    // `far` holds the samples from kHalf on. `near` begins with the corner, which has the greatest
    // distance and so the greatest weight.
    const Vector far = simd::LowWords(_mm_srli_si128(samples, kHalf)), near = simd::LowWords(before);
    const Vector rising = _mm_setr_epi16(1, 2, 3, 4, 5, 6, 7, 8);
    // With kSize = 8 words 4 to 7 of `near` hold samples of the far half, which the zeros take
    // out.
    const Vector falling =
        kSize == 16 ? _mm_setr_epi16(8, 7, 6, 5, 4, 3, 2, 1) : _mm_setr_epi16(4, 3, 2, 1, 0, 0, 0, 0);
    Vector sum = _mm_sub_epi32(_mm_madd_epi16(far, rising), _mm_madd_epi16(near, falling));
    // The multiplication has already added the products in pairs, so four partial sums are left;
    // this line and the next fold them into one.
    sum = _mm_add_epi32(sum, _mm_shuffle_epi32(sum, 0x4E));
    return _mm_cvtsi128_si32(sum) + _mm_cvtsi128_si32(_mm_shuffle_epi32(sum, 0x55));
}

template <s32 kSize>
void PredictPlaneSimd(u8* dst, ptrdiff_t stride, const u8* top, const u8* left, u8 corner) {
    const s32 h = Gradient<kSize>(top, corner), v = Gradient<kSize>(left, corner);
    // The same formulas as in PredictPlane; the two must stay alike for the results to agree.
    const s32 b = kSize == 16 ? (5 * h + 32) >> 6 : (17 * h + 16) >> 5;
    const s32 c = kSize == 16 ? (5 * v + 32) >> 6 : (17 * v + 16) >> 5;
    const s32 start = 16 * (top[kSize - 1] + left[kSize - 1]) + 16 - (kSize / 2 - 1) * (b + c);
    const auto repeat = [](s32 value) { return _mm_set1_epi16(static_cast<s16>(value)); };
    const Vector columns = _mm_setr_epi16(0, 1, 2, 3, 4, 5, 6, 7);
    // 16 bits are enough: b and c reach at most 717 in magnitude for 16x16 and 1355 for 8x8, which
    // keeps the values of the plane within 20000 of zero.
    Vector low = _mm_add_epi16(repeat(start), _mm_mullo_epi16(columns, repeat(b)));
    // Columns 8 to 15, which 16x16 blocks need.
    Vector high = _mm_add_epi16(low, repeat(8 * b));
    for (s32 y = 0; y < kSize; ++y, dst += stride) {
        // Packing with unsigned saturation clips to 0..255, as ClipU8 does in PredictPlane.
        simd::StoreRow<kSize>(dst, _mm_packus_epi16(_mm_srai_epi16(low, 5), _mm_srai_epi16(high, 5)));
        // Going down one line adds c to every column, which saves a multiplication per line.
        low = _mm_add_epi16(low, repeat(c));
        high = _mm_add_epi16(high, repeat(c));
    }
}

// Gives the results of PredictIntra16x16. The sides are loaded inside the cases, so DC from the
// left does not touch `top`, nor DC from above `left`.
inline void PredictIntra16x16Simd(s32 mode, u8* dst, ptrdiff_t stride, const u8* top, const u8* left, u8 corner) {
    const auto sum = [](const u8* samples) { return SumOfBytes(simd::Load16(samples)); };
    switch (mode) {
        case intra_16x16::kVertical:
            return StoreBlock<16>(dst, stride, [row = simd::Load16(top)](auto) { return row; });
        case intra_16x16::kHorizontal:
            return StoreBlock<16>(dst, stride, [&](auto y) { return Splat(left[y]); });
        case intra_16x16::kDc:
            return StoreFlat<16>(dst, stride, (sum(top) + sum(left) + 16) >> 5);
        case intra_16x16::kPlane:
            return PredictPlaneSimd<16>(dst, stride, top, left, corner);
        case intra_16x16::kDcLeft:
            return StoreFlat<16>(dst, stride, (sum(left) + 8) >> 4);
        case intra_16x16::kDcTop:
            return StoreFlat<16>(dst, stride, (sum(top) + 8) >> 4);
        case intra_16x16::kDc128:
            return StoreFlat<16>(dst, stride, 128);
    }
}

inline void PredictIntraChromaSimd(s32 mode, u8* dst, ptrdiff_t stride, const u8* top, const u8* left, u8 corner) {
    const auto sum = [](const u8* samples) { return SumOfBytes(simd::Load4(samples)); };
    // Upper half and lower half, each with a left and a right value.
    const auto quarters = [&](s32 a, s32 b, s32 c, s32 d) {
        // Interleaving 32-bit lanes puts four bytes of the left value before four of the right
        // one, which makes a line of eight.
        const Vector upper = _mm_unpacklo_epi32(Splat(a), Splat(b)), lower = _mm_unpacklo_epi32(Splat(c), Splat(d));
        StoreBlock<8>(dst, stride, [&](auto y) { return y < 4 ? upper : lower; });
    };
    switch (mode) {
        case intra_chroma::kDc: {
            const s32 top0 = sum(top), top1 = sum(top + 4), left0 = sum(left), left1 = sum(left + 4);
            // Upper right uses the samples above alone and lower left those beside it alone; the
            // other two average both sides.
            return quarters((top0 + left0 + 4) >> 3, (top1 + 2) >> 2, (left1 + 2) >> 2, (top1 + left1 + 4) >> 3);
        }
        case intra_chroma::kHorizontal:
            return StoreBlock<8>(dst, stride, [&](auto y) { return Splat(left[y]); });
        case intra_chroma::kVertical:
            return StoreBlock<8>(dst, stride, [row = simd::Load8(top)](auto) { return row; });
        case intra_chroma::kPlane:
            return PredictPlaneSimd<8>(dst, stride, top, left, corner);
        case intra_chroma::kDcLeft: {
            const s32 upper = (sum(left) + 2) >> 2, lower = (sum(left + 4) + 2) >> 2;
            // From the left samples alone the values differ between the halves above and below;
            // from the upper samples alone, in the next case, between left and right.
            return quarters(upper, upper, lower, lower);
        }
        case intra_chroma::kDcTop: {
            const s32 first = (sum(top) + 2) >> 2, second = (sum(top + 4) + 2) >> 2;
            return quarters(first, second, first, second);
        }
        case intra_chroma::kDc128:
            return StoreFlat<8>(dst, stride, 128);
    }
}

}  // namespace
}  // namespace orv::h264
