// The deblocking filter for pictures outside a codec, with SSE2.
#include <algorithm>

#include "common/base/copy_plane.h"
#include "common/simd/vectors.h"
#include "imagelib/include/img_deblock_kernels.h"

namespace orv {
namespace {

using namespace simd;

constexpr s32 kFlatMin = 48;  // of the 72 differences between neighbours in a segment
constexpr s32 kBigDifference = 100;
constexpr s32 kNearMin = 4;  // of the 8 lines

// An edge is filtered in segments of 8 lines, two at a time: the pixels of one lie in the lower half of a register,
// those of the other in the upper half. Each half decides for itself.
//
// x[0] to x[9] are the pixels across the edge, which lies between x[4] and x[5].
using Lines = Vector[10];

inline Vector Average(Vector a, Vector b) {
    return _mm_avg_epu8(a, b);
}
inline Vector NotAbove(Vector a, Vector limit) {
    return _mm_cmpeq_epi8(_mm_subs_epu8(a, limit), _mm_setzero_si128());
}

// Halves whose bytes add up to at least this.
inline Vector SumAtLeast(Vector bytes, s32 least) {
    const Vector sums = _mm_sad_epu8(bytes, _mm_setzero_si128());
    return _mm_shuffle_epi32(_mm_cmpgt_epi32(sums, _mm_set1_epi32(least - 1)), _MM_SHUFFLE(2, 2, 0, 0));
}

// Halves with few steps between neighbours, none of them big.
inline Vector CalmHalves(const Lines& x) {
    Vector flat = _mm_setzero_si128(), big = _mm_setzero_si128();
    for (s32 i = 0; i < 9; ++i) {
        const Vector step = Difference(x[i], x[i + 1]);
        flat = _mm_sub_epi8(flat, NotAbove(step, Bytes(1)));
        big = _mm_or_si128(big, _mm_subs_epu8(step, Bytes(kBigDifference)));
    }
    return _mm_andnot_si128(SumAtLeast(big, 1), SumAtLeast(flat, kFlatMin));
}

// Halves whose ends differ by less than twice the strength in half of the lines.
inline Vector LevelHalves(const Lines& x, Vector strength) {
    const Vector half = Average(Difference(x[1], x[8]), _mm_setzero_si128());
    return SumAtLeast(_mm_and_si128(_mm_cmpgt_epi8(strength, half), Bytes(1)), kNearMin);
}

// Replaces the eight inner pixels by means over nine, with the weights 1 1 2 2 4 2 2 1 1 built from averages.
inline void Smooth(Lines& x, Vector strength, Vector where) {
    const Vector x1 = x[1], x2 = x[2], x3 = x[3], x4 = x[4], x5 = x[5], x6 = x[6], x7 = x[7], x8 = x[8];
    const Vector x0 = Choose(NotAbove(Difference(x[0], x1), strength), x[0], x1);
    const Vector x9 = Choose(NotAbove(Difference(x[9], x8), strength), x[9], x8);
    const auto avg = Average;
    const Vector smooth[] = {
        avg(avg(avg(avg(x5, x4), x3), x1), avg(avg(x2, x0), x0)),
        avg(avg(avg(x1, x3), avg(avg(x5, x6), x4)), avg(x2, x0)),
        avg(avg(avg(avg(x7, x6), x2), avg(x0, x1)), avg(avg(x5, x4), x3)),
        avg(avg(avg(avg(x0, x1), avg(x8, x7)), avg(x2, x3)), avg(avg(x5, x6), x4)),
        avg(avg(avg(avg(x8, x9), avg(x1, x2)), avg(x7, x6)), avg(avg(x3, x4), x5)),
        avg(avg(avg(avg(x2, x3), x9), x6), avg(avg(x8, x7), avg(x4, x5))),
        avg(avg(avg(x6, x8), x9), avg(avg(avg(x3, x4), x5), x7)),
        avg(avg(avg(avg(x4, x5), x9), x9), avg(x8, avg(x7, x6))),
    };
    for (s32 i = 0; i < 8; ++i)
        x[i + 1] = Choose(where, smooth[i], x[i + 1]);
}

// Moves the two pixels at the edge towards each other, by what the step there exceeds those beside it.
inline void Soften(Lines& x, Vector strength, Vector where) {
    const Vector middle = Bytes(128), ones = Bytes(255);
    const auto halfStep = [=](Vector from, Vector to) { return Average(to, _mm_xor_si128(from, ones)); };
    const auto steps = [=](Vector near, Vector far) { return Average(Average(Average(middle, near), far), near); };
    const auto size = [=](Vector step) { return Difference(step, middle); };
    const Vector edge = halfStep(x[4], x[5]);
    const Vector centre = steps(edge, halfStep(x[6], x[3]));
    const Vector left = steps(halfStep(x[2], x[3]), halfStep(x[4], x[1]));
    const Vector right = steps(halfStep(x[6], x[7]), halfStep(x[8], x[5]));

    const Vector excess = _mm_subs_epu8(size(centre), _mm_min_epu8(size(left), size(right)));
    const Vector halfExcess = _mm_and_si128(_mm_srli_epi16(excess, 1), Bytes(127));
    Vector change = _mm_add_epi8(excess, Average(halfExcess, _mm_setzero_si128()));

    // No further than to the middle between the two, and only where both measures see a step of the same direction.
    const Vector halfway = _mm_subs_epi8(_mm_sub_epi8(middle, edge), Bytes(1));
    const Vector rises = _mm_cmpgt_epi8(_mm_setzero_si128(), halfway);
    const Vector falls = _mm_cmpgt_epi8(centre, _mm_setzero_si128());
    change = _mm_min_epu8(change, _mm_xor_si128(halfway, rises));
    change = _mm_and_si128(change, _mm_xor_si128(rises, falls));
    change = _mm_and_si128(change, NotAbove(size(centre), _mm_and_si128(_mm_srli_epi16(strength, 1), Bytes(127))));
    change = _mm_and_si128(change, where);

    const Vector down = _mm_and_si128(falls, change), up = _mm_andnot_si128(falls, change);
    x[4] = _mm_add_epi8(_mm_sub_epi8(x[4], down), up);
    x[5] = _mm_sub_epi8(_mm_add_epi8(x[5], down), up);
}

// False when all pixels stay.
inline bool ImgDeblockEdgeFilter_sse2(Lines& x, Vector strength) {
    const Vector calm = CalmHalves(x), smooth = _mm_and_si128(calm, LevelHalves(x, strength));
    const bool allCalm = _mm_movemask_epi8(calm) == 0xFFFF, anySmooth = _mm_movemask_epi8(smooth) != 0;
    if (!allCalm) Soften(x, strength, _mm_xor_si128(calm, Bytes(255)));
    if (anySmooth) Smooth(x, strength, smooth);
    return !allCalm || anySmooth;
}

// Two segments of edges: the first pixel behind the edge in the first line of each.
struct Segments {
    u8 *first, *second;
    ptrdiff_t stride;
};

void FilterHorizontalEdges(const Segments& edge, Vector strength) {
    Lines x;
    for (s32 i = 0; i < 10; ++i) {
        const ptrdiff_t row = (i - 5) * edge.stride;
        x[i] = _mm_unpacklo_epi64(Load8(edge.first + row), Load8(edge.second + row));
    }
    if (!ImgDeblockEdgeFilter_sse2(x, strength)) return;
    for (s32 i = 1; i < 9; ++i) {
        const ptrdiff_t row = (i - 5) * edge.stride;
        Store8(edge.first + row, x[i]);
        StoreHigh8(edge.second + row, x[i]);
    }
}

// One step of a transposition: interleaves the first half of the registers with the second.
template <s32 kCount>
inline void Interleave(Vector (&r)[kCount]) {
    Vector t[kCount];
    for (s32 i = 0; i < kCount / 2; ++i) {
        t[2 * i] = _mm_unpacklo_epi8(r[i], r[i + kCount / 2]);
        t[2 * i + 1] = _mm_unpackhi_epi8(r[i], r[i + kCount / 2]);
    }
    std::copy_n(t, kCount, r);
}

// Two blocks, whose columns lie in the halves of the registers, become 16 rows, two in a register.
inline void ImgDeblockTranspose8x8_sse2(Vector (&r)[8]) {
    for (s32 step = 0; step < 3; ++step)
        Interleave(r);
}

void FilterVerticalEdges(const Segments& edge, Vector strength) {
    constexpr s32 kBefore = 8;  // pixels of a row in front of the edge
    Vector r[16];
    for (s32 i = 0; i < 8; ++i) {
        const ptrdiff_t row = i * edge.stride - kBefore;
        r[i] = Load16(edge.first + row);
        r[i + 8] = Load16(edge.second + row);
    }
    for (s32 step = 0; step < 4; ++step)
        Interleave(r);
    Lines x;
    std::copy_n(r + kBefore - 5, 10, x);
    if (!ImgDeblockEdgeFilter_sse2(x, strength)) return;
    Vector rows[8];
    std::copy_n(x + 1, 8, rows);
    ImgDeblockTranspose8x8_sse2(rows);
    for (s32 i = 0; i < 8; ++i) {
        u8* row = (i < 4 ? edge.first : edge.second) + 2 * (i & 3) * edge.stride - 4;
        Store8(row, rows[i]);
        StoreHigh8(row + edge.stride, rows[i]);
    }
}

// The four edges of a macroblock.
inline void ImgDeblockLuma_sse2(u8* y, ptrdiff_t stride, Vector strength) {
    u8* const lower = y + 8 * stride;
    FilterHorizontalEdges({y, y + 8, stride}, strength);
    FilterHorizontalEdges({lower, lower + 8, stride}, strength);
    FilterVerticalEdges({y, lower, stride}, strength);
    FilterVerticalEdges({y + 8, lower + 8, stride}, strength);
}

}  // namespace

// Filters each macroblock's own edges but for those in the first row and column of macroblocks.
void ImgDeblockPicture_sse2(const ImgDeblockPlanes& planes, const ImgDeblockParam& param) {
    const s32 width = param.l32SrcWidth, height = param.l32SrcHeight;
    const ptrdiff_t luma = param.l32DstYStride, chroma = param.l32DstChromaStride;
    CopyPlane(planes.pu8SrcY, param.l32SrcYStride, planes.pu8DstY, luma, width, height);
    CopyPlane(planes.pu8SrcU, param.l32SrcChromaStride, planes.pu8DstU, chroma, width / 2, height / 2);
    CopyPlane(planes.pu8SrcV, param.l32SrcChromaStride, planes.pu8DstV, chroma, width / 2, height / 2);
    const Vector strength = Bytes(planes.l32Strength);
    for (s32 row = 1; row < height / 16; ++row)
        for (s32 column = 1; column < width / 16; ++column) {
            ImgDeblockLuma_sse2(planes.pu8DstY + 16 * (row * luma + column), luma, strength);
            const ptrdiff_t block = 8 * (row * chroma + column);
            const Segments both = {planes.pu8DstU + block, planes.pu8DstV + block, chroma};
            FilterHorizontalEdges(both, strength);
            FilterVerticalEdges(both, strength);
        }
}

}  // namespace orv
