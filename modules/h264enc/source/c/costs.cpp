// Portable measures of how well a prediction fits.
#include <algorithm>
#include <cstdlib>

#include "common/base/arithmetic.h"
#include "common/h264/motion_compensation.h"
#include "common/pixels/sad.h"
#include "h264enc/include/portable_kernels.h"

namespace orv::h264enc {
namespace {

// The Walsh-Hadamard transform of a square block, not scaled; the DC coefficient comes first.
template <s32 kSize>
void Hadamard(s32 (&values)[kSize * kSize]) {
    // Each pass combines entries whose indices differ in one bit: for 4x4, distances 1 and 2
    // transform the rows, 4 and 8 the columns. That needs a power of two as size. The coefficients
    // are not sorted by frequency, which does not matter to a sum of magnitudes; entry 0 only ever
    // takes sums, so it ends as the total of all values.
    for (s32 distance = 1; distance < kSize * kSize; distance *= 2) {
        for (s32 group = 0; group < kSize * kSize; group += 2 * distance) {
            for (s32 i = group; i < group + distance; ++i) {
                const s32 a = values[i], b = values[i + distance];
                values[i] = a + b;
                values[i + distance] = a - b;
            }
        }
    }
}

template <s32 kCount>
s32 SumOfMagnitudes(const s32 (&values)[kCount]) {
    s32 sum = 0;
    for (const s32 value : values)
        sum += std::abs(value);
    return sum;
}

// The magnitudes include that of dc, so whoever wants the rest alone has to subtract it. The sign
// of dc is kept for a second transform.
struct TransformedBlock {
    s32 magnitudes, dc;
};

// The difference of the blocks at (x, y).
template <s32 kSize>
TransformedBlock TransformDifference(Block cur, Block ref, s32 x, s32 y) {
    s32 values[kSize * kSize];
    for (s32 row = 0; row < kSize; ++row)
        for (s32 column = 0; column < kSize; ++column)
            values[kSize * row + column] =
                cur.samples[(y + row) * cur.stride + x + column] - ref.samples[(y + row) * ref.stride + x + column];
    Hadamard<kSize>(values);
    return {SumOfMagnitudes(values), values[0]};
}

s32 GetMedian_c(s32 a, s32 b, s32 c) {
    return MedianOfThree(a, b, c);
}

}  // namespace

s32 H264SAD4x4_c(const u8* cur, ptrdiff_t curStride, const u8* ref, ptrdiff_t refStride) {
    return static_cast<s32>(pixels::Sad<4, 4>(cur, curStride, ref, refStride));
}

s32 SAD8x8_c(const u8* cur, ptrdiff_t curStride, const u8* ref, ptrdiff_t refStride) {
    return static_cast<s32>(pixels::Sad<8, 8>(cur, curStride, ref, refStride));
}

s32 SAD16x16_c(const u8* cur, ptrdiff_t curStride, const u8* ref, ptrdiff_t refStride) {
    return static_cast<s32>(pixels::Sad<16, 16>(cur, curStride, ref, refStride));
}

s32 H264SAD16x16Interleave_c(const u8* cur, ptrdiff_t curStride, const u8* ref, ptrdiff_t refStride) {
    // Doubled strides visit rows 0, 2, up to 14, and the factor 2 brings the result back to the
    // scale of a SAD over all 16 rows.
    return 2 * static_cast<s32>(pixels::Sad<16, 8>(cur, 2 * curStride, ref, 2 * refStride));
}

s32 H264SADUV8x8_c(const u8* u, const u8* v, ptrdiff_t stride, const u8* pair, ptrdiff_t pairStride) {
    return SAD8x8_c(u, stride, pair, pairStride) + SAD8x8_c(v, stride, pair + 8, pairStride);
}

s32 PixelSatd_c(const u8* cur, ptrdiff_t curStride, const u8* ref, ptrdiff_t refStride, s32 width, s32 height) {
    s32 sum = 0;
    // The area is covered in whole 4x4 blocks, so both sizes must be multiples of 4: a width of 6
    // would read 8 columns.
    for (s32 y = 0; y < height; y += 4)
        for (s32 x = 0; x < width; x += 4)
            sum += TransformDifference<4>({cur, curStride}, {ref, refStride}, x, y).magnitudes;
    // Nothing is lost here: the 16 coefficients of a block are all odd or all even, so their
    // magnitudes add up to an even number. Halving each block by itself would give the same
    // result.
    return sum / 2;
}

s32 PixelSatd_4x4_c(const u8* cur, ptrdiff_t curStride, const u8* ref, ptrdiff_t refStride) {
    return PixelSatd_c(cur, curStride, ref, refStride, 4, 4);
}

s32 PixelSatd_8x8_c(const u8* cur, ptrdiff_t curStride, const u8* ref, ptrdiff_t refStride) {
    return PixelSatd_c(cur, curStride, ref, refStride, 8, 8);
}

s32 PixelSatd_16x16_c(const u8* cur, ptrdiff_t curStride, const u8* ref, ptrdiff_t refStride) {
    return PixelSatd_c(cur, curStride, ref, refStride, 16, 16);
}

s32 PixelSatd16x16DC_c(const u8* cur, ptrdiff_t curStride, const u8* ref, ptrdiff_t refStride) {
    s32 sum = 0, dc[16];
    for (s32 i = 0; i < 16; ++i) {
        // Blocks go in raster order, block 6 being at (8, 4), so that the DC coefficients form a
        // 4x4 square for the second transform.
        const TransformedBlock block = TransformDifference<4>({cur, curStride}, {ref, refStride}, i % 4 * 4, i / 4 * 4);
        // The DC coefficient leaves the sum, since it is counted again below in its transformed
        // form.
        sum += block.magnitudes - std::abs(block.dc);
        // Scales the 16-fold sum down before another transform enlarges it. With a constant
        // difference of 1 each DC is 16 and becomes 4, the second transform makes one coefficient
        // of 64, and the cost is 32, where PixelSatd_16x16_c gives 128. A negative DC is rounded
        // down, not towards 0.
        dc[i] = block.dc >> 2;
    }
    Hadamard<4>(dc);
    return (sum + SumOfMagnitudes(dc)) / 2;
}

s32 H264EncSa8d_8x8_c(const u8* cur, ptrdiff_t curStride, const u8* ref, ptrdiff_t refStride) {
    // Left unscaled so that the 16x16 cost is rounded once, on the sum of its four blocks. It
    // can't be compared directly with PixelSatd_8x8_c: a constant difference of 1 gives 64 here
    // and 32 there.
    return TransformDifference<8>({cur, curStride}, {ref, refStride}, 0, 0).magnitudes;
}

s32 H264EncSa8d_16x16_c(const u8* cur, ptrdiff_t curStride, const u8* ref, ptrdiff_t refStride) {
    s32 sum = 0;
    for (s32 y = 0; y < 16; y += 8)
        for (s32 x = 0; x < 16; x += 8)
            sum += H264EncSa8d_8x8_c(cur + y * curStride + x, curStride, ref + y * refStride + x, refStride);
    // Rounds to the nearest quarter of the sum, a half going up: a sum of 6 gives 2.
    return (sum + 2) >> 2;
}

s32 Deviation16x16_c(const u8* src, ptrdiff_t stride) {
    return static_cast<s32>(pixels::Deviation16x16(src, stride));
}

void PixAvg8x8_c(const u8* a, ptrdiff_t strideA, const u8* b, ptrdiff_t strideB, u8* dst, ptrdiff_t dstStride) {
    h264::AverageBlocks(a, strideA, b, strideB, dst, dstStride, 8, 8);
}

void PixAvg16x16_c(const u8* a, ptrdiff_t strideA, const u8* b, ptrdiff_t strideB, u8* dst, ptrdiff_t dstStride) {
    h264::AverageBlocks(a, strideA, b, strideB, dst, dstStride, 16, 16);
}

MotionVector H264EncGetMedian_c(MotionVector a, MotionVector b, MotionVector c) {
    // Each component has its own median, so the result may be none of the three vectors: (0, 4),
    // (4, 0) and (8, 8) give (4, 4).
    return {GetMedian_c(a.x(), b.x(), c.x()), GetMedian_c(a.y(), b.y(), c.y())};
}

}  // namespace orv::h264enc
