// Portable forward, inverse and Hadamard transforms.
#include "common/h264/inverse_transforms.h"
#include "h264enc/include/butterflies.h"
#include "h264enc/include/portable_kernels.h"

namespace orv::h264enc {
namespace {

// Takes the difference of source and prediction through the forward transforms, and adds inverse
// transforms back onto a prediction. The 4x4 and 8x8 forward transforms share one scheme:
// subtract, run a butterfly over columns and rows, then store by columns. Larger areas are split
// into quarters again and again, and the coefficients of each quarter are stored together, so the
// inverse functions must walk the same layout. The Hadamard functions transform DC values in
// place, apart from Hadamard2x2UV_c, which first collects them.
template <s32 kSize>
void Transpose(s32 (&block)[kSize][kSize]) {
    for (s32 y = 0; y < kSize; ++y)
        for (s32 x = 0; x < y; ++x)
            std::swap(block[y][x], block[x][y]);
}

// Transforms the columns of a block in row order, then its rows; the result is in row order too.
template <s32 kSize, class Butterfly>
void Transform(s32 (&block)[kSize][kSize], Butterfly butterfly) {
    for (s32 pass = 0; pass < 2; ++pass) {
        // The first transpose turns columns into lines for the butterfly. The second turns them
        // back, so that pass handles the rows and the block ends up in its original orientation.
        Transpose(block);
        for (auto& line : block)
            butterfly(line);
    }
}

template <s32 kSize>
void PixelSub_c(const u8* src, ptrdiff_t srcStride, const u8* pred, ptrdiff_t predStride, s32 (&out)[kSize][kSize]) {
    for (s32 y = 0; y < kSize; ++y)
        for (s32 x = 0; x < kSize; ++x)
            out[y][x] = src[y * srcStride + x] - pred[y * predStride + x];
}

template <s32 kSize>
void StoreByColumns(const s32 (&block)[kSize][kSize], s16* out) {
    // The output is the transpose of the block: in a 4x4 block, row 2 of column 1 goes to out[4 *
    // 1 + 2], which is out[6]. Code that reads coefficients by position has to expect this.
    for (s32 u = 0; u < kSize; ++u)
        for (s32 v = 0; v < kSize; ++v)
            out[kSize * u + v] = static_cast<s16>(block[v][u]);
}

// Overwrites residual as its working space.
void H264DCT4x4_c(s32 (&residual)[4][4], s16* out) {
    Transform(residual, [](auto& line) { Forward4(line); });
    StoreByColumns(residual, out);
}

// Where quarter i of an area begins.
ptrdiff_t QuarterOffset(s32 i, s32 quarterSize, ptrdiff_t stride) {
    // Quarters count in raster order: i = 3 with size 8 and stride 32 gives 8 * (32 + 1) = 264,
    // which is row 8, column 8.
    return quarterSize * (i / 2 * stride + i % 2);
}

// Rows and columns get the same butterfly, so transposed input gives transposed output and values
// stored by columns stay that way. The shift comes after both passes, on 32-bit sums, so no
// precision is lost between them.
void HadamardAndShift(s16* values, s32 shift) {
    s32 block[4][4];
    for (s32 i = 0; i < 16; ++i)
        block[i / 4][i % 4] = values[i];
    Transform(block, [](auto& line) { Hadamard4(line); });
    for (s32 i = 0; i < 16; ++i)
        values[i] = static_cast<s16>(block[i / 4][i % 4] >> shift);
}

void H264AddDC4x4_c(s16 dc, u8* dst, ptrdiff_t stride) {
    for (s32 y = 0; y < 4; ++y, dst += stride)
        for (s32 x = 0; x < 4; ++x)
            dst[x] = h264::AddResidual(dst[x], dc);
}

}  // namespace

void H264SubDCT4x4_c(const u8* src, ptrdiff_t srcStride, const u8* pred, ptrdiff_t predStride, s16* out) {
    s32 residual[4][4];
    PixelSub_c(src, srcStride, pred, predStride, residual);
    H264DCT4x4_c(residual, out);
}

void H264SubDCT8x8_c(const u8* src, ptrdiff_t srcStride, const u8* pred, ptrdiff_t predStride, s16* out) {
    for (s32 i = 0; i < 4; ++i)
        H264SubDCT4x4_c(src + QuarterOffset(i, 4, srcStride), srcStride, pred + QuarterOffset(i, 4, predStride),
                        predStride, out + 16 * i);
}

// Each 8x8 quarter fills 64 values, so the 4x4 blocks are not in raster order across the
// macroblock. The one at x = 8, y = 4 is quarter 2 within quarter 1 and starts at 64 + 32 = 96.
void H264SubDCT16x16_c(const u8* src, ptrdiff_t srcStride, const u8* pred, ptrdiff_t predStride, s16* out) {
    for (s32 i = 0; i < 4; ++i)
        H264SubDCT8x8_c(src + QuarterOffset(i, 8, srcStride), srcStride, pred + QuarterOffset(i, 8, predStride),
                        predStride, out + 64 * i);
}

void H264EncSUB8x8DCT8_c(const u8* src, ptrdiff_t srcStride, const u8* pred, ptrdiff_t predStride, s16* out) {
    s32 residual[8][8];
    PixelSub_c(src, srcStride, pred, predStride, residual);
    Transform(residual, [](auto& line) { Forward8(line); });
    StoreByColumns(residual, out);
}

void H264AddiDCT4x4_c(const s16* coeff, u8* dst, ptrdiff_t stride) {
    h264::AddInverse4x4(coeff, dst, stride);
}

void H264AddiDCT8x8_c(const s16* coeff, u8* dst, ptrdiff_t stride) {
    for (s32 i = 0; i < 4; ++i)
        H264AddiDCT4x4_c(coeff + 16 * i, dst + QuarterOffset(i, 4, stride), stride);
}

// Reads the layout H264SubDCT16x16_c writes, 64 coefficients per 8x8 quarter.
void H264AddiDCT16x16_c(const s16* coeff, u8* dst, ptrdiff_t stride) {
    for (s32 i = 0; i < 4; ++i)
        H264AddiDCT8x8_c(coeff + 64 * i, dst + QuarterOffset(i, 8, stride), stride);
}

void H264EncAddiDCT8x8I8_c(const s16* coeff, u8* dst, ptrdiff_t stride) {
    h264::AddInverse8x8(coeff, dst, stride);
}

// Here coeff holds just four DC values side by side, one for each 4x4 quarter, not whole blocks 16
// apart.
void H264AddDC8x8_c(const s16* coeff, u8* dst, ptrdiff_t stride) {
    for (s32 i = 0; i < 4; ++i)
        H264AddDC4x4_c(coeff[i], dst + QuarterOffset(i, 4, stride), stride);
}

void IHadamard4x4_c(s16* values) {
    // Halves the sums, which Hadamard4x4_c does not; an odd negative sum goes down, so -3 becomes
    // -2.
    HadamardAndShift(values, 1);
}

void Hadamard4x4_c(s16* values) {
    HadamardAndShift(values, 0);
}

void Hadamard2x2_c(s16* values) {
    // All sums are taken before the first store, since the result replaces the input. For example,
    // 1, 2, 3, 4 becomes 10, -2, -4, 0.
    const s32 upperSum = values[0] + values[1], upperDifference = values[0] - values[1];
    const s32 lowerSum = values[2] + values[3], lowerDifference = values[2] - values[3];
    values[0] = static_cast<s16>(upperSum + lowerSum);
    values[1] = static_cast<s16>(upperDifference + lowerDifference);
    values[2] = static_cast<s16>(upperSum - lowerSum);
    values[3] = static_cast<s16>(upperDifference - lowerDifference);
}

void Hadamard2x2UV_c(const s16* blocks, s16* out) {
    // Picks the first coefficient of eight consecutive 4x4 blocks and leaves the blocks as they
    // are. The first four and the last four are then transformed apart, as two separate planes.
    for (s32 i = 0; i < 8; ++i)
        out[i] = blocks[16 * i];
    Hadamard2x2_c(out);
    Hadamard2x2_c(out + 4);
}

}  // namespace orv::h264enc
