// The resizer's blending, splitting and joining of rows with SSE2.
#include "common/simd/vectors.h"
#include "imagelib/source/x86/resizer_rows.h"

namespace orv::resizer {
namespace {

using namespace simd;

constexpr s32 kBlock = 16;  // samples that a step makes

// Runs body(i) for whole blocks; the last block ends with the row, over samples that are already made.
template <class Body>
void ForEachBlock(s32 count, const Body& body) {
    s32 i = 0;
    for (; i + kBlock <= count; i += kBlock)
        body(i);
    // With count 40 the blocks start at 0, 16 and 24, so samples 24 to 31 are made twice with the
    // same result. A count below kBlock would give a negative start, which is why each kernel
    // hands short rows to kPortableRows first.
    if (i < count) body(count - kBlock);
}

}  // namespace

void BlendEighths_sse2(const u16* upper, const u16* lower, s32 weight, s32 rounding, s32 count, u8* samples) {
    if (count < kBlock) return kPortableRows.BlendEighths(upper, lower, weight, rounding, count, samples);
    const Vector lowerWeight = _mm_set1_epi16(static_cast<s16>(weight));
    const Vector upperWeight = _mm_set1_epi16(static_cast<s16>(8 - weight));
    const Vector half = _mm_set1_epi16(static_cast<s16>(rounding));
    const auto blend = [&](s32 i) {
        const Vector sum = _mm_add_epi16(_mm_mullo_epi16(Load16(upper + i), upperWeight),
                                         _mm_mullo_epi16(Load16(lower + i), lowerWeight));
        // The shift by 6 removes the 8 of the weights and another 8 carried by the inputs. Upper
        // 800, lower 1600, weight 2 and rounding 32 give 4800 + 3200 + 32 = 8032, hence 125. The
        // weighted sum plus rounding must stay below 65536.
        return _mm_srli_epi16(_mm_add_epi16(sum, half), 6);
    };
    ForEachBlock(count, [&](s32 i) { Store16(samples + i, _mm_packus_epi16(blend(i), blend(i + 8))); });
}

void BlendSixtyFourths_sse2(const u16* upper, const u16* lower, s32 weight, s32 rounding, s32 count, u8* samples) {
    if (count < kBlock) return kPortableRows.BlendSixtyFourths(upper, lower, weight, rounding, count, samples);
    // The low word weighs upper and the high word lower, matching the order in which above and
    // below are interleaved for the multiply-add. That multiplication is signed, so inputs must
    // not exceed 32767.
    const Vector weights = _mm_set1_epi32((weight << 16) | (64 - weight));
    const Vector half = _mm_set1_epi32(rounding);
    const auto blend = [&](s32 i) {
        const Vector above = Load16(upper + i), below = Load16(lower + i);
        const Vector left = _mm_madd_epi16(_mm_unpacklo_epi16(above, below), weights);
        const Vector right = _mm_madd_epi16(_mm_unpackhi_epi16(above, below), weights);
        // Unpacking and packing both keep to low and high halves, so the samples come out in their
        // original order.
        return _mm_packs_epi32(_mm_srli_epi32(_mm_add_epi32(left, half), 12),
                               _mm_srli_epi32(_mm_add_epi32(right, half), 12));
    };
    ForEachBlock(count, [&](s32 i) { Store16(samples + i, _mm_packus_epi16(blend(i), blend(i + 8))); });
}

void SplitPairs_sse2(const u8* pairs, s32 count, u8* first, u8* second) {
    if (count < kBlock) return kPortableRows.SplitPairs(pairs, count, first, second);
    const Vector low = _mm_set1_epi16(0xFF);
    ForEachBlock(count, [&](s32 i) {
        const Vector a = Load16(pairs + 2 * i), b = Load16(pairs + 2 * i + 16);
        // Without the mask the pair 10, 200 would be the word 51210, which the signed pack reads
        // as negative and turns into 0.
        Store16(first + i, _mm_packus_epi16(_mm_and_si128(a, low), _mm_and_si128(b, low)));
        Store16(second + i, _mm_packus_epi16(_mm_srli_epi16(a, 8), _mm_srli_epi16(b, 8)));
    });
}

void JoinPairs_sse2(const u8* first, const u8* second, s32 count, u8* pairs) {
    if (count < kBlock) return kPortableRows.JoinPairs(first, second, count, pairs);
    ForEachBlock(count, [&](s32 i) {
        const Vector a = Load16(first + i), b = Load16(second + i);
        // The low halves make pairs i to i + 7 and the high halves the next eight, 32 bytes in
        // all.
        Store16(pairs + 2 * i, _mm_unpacklo_epi8(a, b));
        Store16(pairs + 2 * i + 16, _mm_unpackhi_epi8(a, b));
    });
}

}  // namespace orv::resizer
