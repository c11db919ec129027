// Gathers the statistics for sample adaptive offsets with SSSE3.
#include <tmmintrin.h>

#include "h265enc/include/kernel_forms.h"
#include "h265enc/include/sao_statistics.h"
#include "h265enc/source/x86/lanes.h"

namespace orv::h265enc {
namespace {

using namespace simd;

Vector LoadSigned(const u8* samples) {
    // SSE2 compares bytes only as signed numbers. Flipping the top bit maps 0..255 to -128..127
    // and keeps their order.
    return _mm_xor_si128(Load16(samples), Bytes(-128));
}

Vector SignOfDifference(Vector a, Vector b) {
    // A true comparison is -1, so the result is 1 where a is larger, -1 where b is larger and 0
    // where they are equal.
    return _mm_sub_epi8(_mm_cmpgt_epi8(b, a), _mm_cmpgt_epi8(a, b));
}

// A strip of 16 columns without its first `done` ones. Up to 64 rows fit the bytes of the counts and the words of the
// sums.
void AddStrip(const u8* deblocked, ptrdiff_t stride, const u8* source, ptrdiff_t sourceStride, s32 done, s32 height,
              ptrdiff_t neighbour, H265EncSaoClass* categories) {
    // The sum of both signs: -2 is a sample below both neighbours, 2 one above both. A shape of 0
    // belongs to no category.
    constexpr s32 kShapes[4] = {-2, -1, 1, 2};
    const Vector columns = _mm_setr_epi8(0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14, 15);
    // Columns below `done` get shape 0 through this mask and so are not counted twice.
    const Vector counted = _mm_cmpgt_epi8(columns, Bytes(done - 1));
    Vector counts[4] = {}, sums[4] = {};
    for (s32 y = 0; y < height; ++y, deblocked += stride, source += sourceStride) {
        const Vector centre = LoadSigned(deblocked), have = Load16(deblocked), want = Load16(source);
        const Vector shape = _mm_and_si128(_mm_add_epi8(SignOfDifference(centre, LoadSigned(deblocked - neighbour)),
                                                        SignOfDifference(centre, LoadSigned(deblocked + neighbour))),
                                           counted);
        for (s32 i = 0; i < 4; ++i) {
            const Vector minusOne = _mm_cmpeq_epi8(shape, Bytes(kShapes[i]));
            counts[i] = _mm_sub_epi8(counts[i], minusOne);
            // The mask is -1 where the shape matches, so this adds source minus deblocked for two
            // columns: 100 against a source of 103 gives -100 + 103 = 3. At most 510 a row, 64
            // rows reach 32,640 and stay within a signed word.
            sums[i] = _mm_add_epi16(
                sums[i], _mm_sub_epi16(_mm_maddubs_epi16(have, minusOne), _mm_maddubs_epi16(want, minusOne)));
        }
    }
    for (s32 i = 0; i < 4; ++i) {
        categories[i].count += SumOfDoublewords(_mm_sad_epu8(counts[i], _mm_setzero_si128()));
        categories[i].sum += SumOfDoublewords(_mm_madd_epi16(sums[i], _mm_set1_epi16(1)));
    }
}

// The last strip overlaps the one before it, so that nothing is read beyond the source, which may be the host's own.
void CalcSaoEdgeStats_x86(const u8* deblocked, ptrdiff_t stride, const u8* source, ptrdiff_t sourceStride, s32 width,
                          s32 height, ptrdiff_t neighbour, H265EncSaoClass* categories) {
    // A narrower block has no room for a full vector, not even an overlapping one.
    if (width < 16)
        return CalcSaoEdgeStats_c(deblocked, stride, source, sourceStride, width, height, neighbour, categories);
    for (s32 x = 0; x < width; x += 16) {
        // For a width of 36 the last strip starts at 20 instead of 32, and its first 12 columns
        // are already done.
        const s32 start = x + 16 <= width ? x : width - 16;
        AddStrip(deblocked + start, stride, source + start, sourceStride, x - start, height, neighbour, categories);
    }
}

}  // namespace

H265EncSaoStats CalcSAOStatsBlock_x86(ConstPlane deblocked, ConstPlane source, s32 size, H265EncNDBFBlock open) {
    return GatherStats<CalcSaoEdgeStats_x86>(deblocked, source, size, open, {});
}

H265EncSaoStats CalcSaoStatsCUOrg_x86(ConstPlane deblocked, ConstPlane source, s32 size, H265EncNDBFBlock open,
                                      bool chroma) {
    return GatherStats<CalcSaoEdgeStats_x86>(deblocked, source, size, open, chroma ? kChromaMargins : kLumaMargins);
}

}  // namespace orv::h265enc
