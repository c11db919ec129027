// Portable half samples of luma and eighth samples of chroma.
#include "common/h264/motion_compensation.h"
#include "h264enc/include/portable_kernels.h"

namespace orv::h264enc {
namespace {

// Builds half-sample luma by six-tap filters or two-tap averages, and chroma at eighth-sample
// positions. The fixed-size functions write to a caller's buffer, while the 18x18 ones fill the
// planes of a HalfPlanes. Its centre plane can be made in one go by HalfCentre, or in two steps
// that share rowSums: Intp6TapHalfPelALL18x18HV_c stores the row sums and
// Intp6TapHalfPelALL18x18CFinal_c finishes from them. The second step is therefore valid only
// after the first has run on the same planes.
constexpr s32 kSize = HalfPlanes::kSize, kStride = HalfPlanes::kStride;

// Keeps the horizontal sums unrounded, because rounding before the vertical pass would change the
// centre samples. Five extra rows are needed, two above the block and three below, so rowSums[y +
// 2] belongs to row y. The weights 1, -5, 20, 20, -5, 1 keep a sum within -2550 to 10710, which
// fits s16. They add up to 32, hence the shift by 5.
void Intp6TapHalfPel18x18HCTemp_c(const u8* src, ptrdiff_t stride, HalfPlanes& planes) {
    for (s32 y = 0; y < kSize + 5; ++y)
        for (s32 x = 0; x < kSize; ++x)
            planes.rowSums[y][x] = static_cast<s16>(h264::SixTap(src + (y - 2) * stride + x, 1));
    for (s32 y = 0; y < kSize; ++y)
        for (s32 x = 0; x < kSize; ++x)
            planes.h[y * kStride + x] = ClipU8((planes.rowSums[y + 2][x] + 16) >> 5);
}

void Intp6TapHalfPel18x18H_c(const u8* src, ptrdiff_t stride, HalfPlanes& planes) {
    h264::HalfHorizontal<kSize>(planes.h, kStride, src, stride, kSize);
}

void Intp6TapHalfPel18x18V_c(const u8* src, ptrdiff_t stride, HalfPlanes& planes) {
    h264::HalfVertical<kSize>(planes.v, kStride, src, stride, kSize);
}

void Intp6TapHalfPel18x18C_c(const u8* src, ptrdiff_t stride, HalfPlanes& planes) {
    h264::HalfCentre<kSize>(planes.c, kStride, src, stride, kSize);
}

// One column fewer than kSize, since each output needs the sample to its right; the source is read
// over kSize columns.
void Intp2TapHalfPel17x18H_c(const u8* src, ptrdiff_t stride, HalfPlanes& planes) {
    h264::AverageBlocks(src, stride, src + 1, stride, planes.h, kStride, kSize - 1, kSize);
}

}  // namespace

void Intp6TapHalfPel16x16H_c(const u8* src, ptrdiff_t srcStride, u8* dst, ptrdiff_t dstStride) {
    h264::HalfHorizontal<16>(dst, dstStride, src, srcStride, 16);
}

void Intp6TapHalfPel16x16V_c(const u8* src, ptrdiff_t srcStride, u8* dst, ptrdiff_t dstStride) {
    h264::HalfVertical<16>(dst, dstStride, src, srcStride, 16);
}

void Intp6TapHalfPel16x16C_c(const u8* src, ptrdiff_t srcStride, u8* dst, ptrdiff_t dstStride) {
    h264::HalfCentre<16>(dst, dstStride, src, srcStride, 16);
}

void Intp6TapHalfPel8x8H_c(const u8* src, ptrdiff_t srcStride, u8* dst, ptrdiff_t dstStride) {
    h264::HalfHorizontal<8>(dst, dstStride, src, srcStride, 8);
}

void Intp6TapHalfPel8x8V_c(const u8* src, ptrdiff_t srcStride, u8* dst, ptrdiff_t dstStride) {
    h264::HalfVertical<8>(dst, dstStride, src, srcStride, 8);
}

void Intp6TapHalfPel8x8C_c(const u8* src, ptrdiff_t srcStride, u8* dst, ptrdiff_t dstStride) {
    h264::HalfCentre<8>(dst, dstStride, src, srcStride, 8);
}

// The one stride serves the source and all three outputs, so h, v and c must be laid out with the
// source's stride.
void Intp6TapHalfPelALL16x16_c(const u8* src, u8* h, u8* v, u8* c, ptrdiff_t stride) {
    Intp6TapHalfPel16x16H_c(src, stride, h, stride);
    Intp6TapHalfPel16x16V_c(src, stride, v, stride);
    Intp6TapHalfPel16x16C_c(src, stride, c, stride);
}

void Intp6TapHalfPelALL18x18HV_c(const u8* src, ptrdiff_t stride, HalfPlanes& planes) {
    Intp6TapHalfPel18x18V_c(src, stride, planes);
    Intp6TapHalfPel18x18HCTemp_c(src, stride, planes);
}

void Intp6TapHalfPelALL18x18CFinal_c(HalfPlanes& planes) {
    for (s32 y = 0; y < kSize; ++y) {
        for (s32 x = 0; x < kSize; ++x) {
            // Row 0 of these sums lies two rows above the output row, as rowSums starts there.
            // Both passes together scale by 32 * 32 = 1024, which the shift by 10 removes: a flat
            // area of 100 has row sums of 3200, then 102400, and (102400 + 512) >> 10 is 100
            // again.
            const auto sum = [&](s32 row) { return planes.rowSums[y + row][x]; };
            planes.c[y * kStride + x] =
                ClipU8((sum(0) + sum(5) - 5 * (sum(1) + sum(4)) + 20 * (sum(2) + sum(3)) + 512) >> 10);
        }
    }
}

void Intp6TapHalfPelALL18x18_c(const u8* src, ptrdiff_t stride, HalfPlanes& planes) {
    Intp6TapHalfPel18x18H_c(src, stride, planes);
    Intp6TapHalfPel18x18V_c(src, stride, planes);
    Intp6TapHalfPel18x18C_c(src, stride, planes);
}

void Intp2TapHalfPelALL18x18_c(const u8* src, ptrdiff_t stride, HalfPlanes& planes) {
    Intp2TapHalfPel17x18H_c(src, stride, planes);
    h264::AverageBlocks(src, stride, src + stride, stride, planes.v, kStride, kSize, kSize - 1);
    // Averages vertical pairs of the h plane, so h must be filled first. Its kSize rows yield
    // kSize - 1 rows here.
    h264::AverageBlocks(planes.h, kStride, planes.h + kStride, kStride, planes.c, kStride, kSize - 1, kSize - 1);
}

// Only the fraction of the vector is used, so src must already include the whole-sample part. The
// mask suits negative vectors if that part is rounded down: -3 is -1 whole sample and 5 eighths.
void McUVEighthPix4x4_c(const u8* src, ptrdiff_t srcStride, u8* dst, ptrdiff_t dstStride, s32 mvx, s32 mvy) {
    h264::InterpolateChroma<4>(dst, dstStride, src, srcStride, mvx & 7, mvy & 7, 4);
}

void McUVEighthPix4x8_c(const u8* src, ptrdiff_t srcStride, u8* dst, ptrdiff_t dstStride, s32 mvx, s32 mvy) {
    h264::InterpolateChroma<4>(dst, dstStride, src, srcStride, mvx & 7, mvy & 7, 8);
}

void McUVEighthPix8x4_c(const u8* src, ptrdiff_t srcStride, u8* dst, ptrdiff_t dstStride, s32 mvx, s32 mvy) {
    h264::InterpolateChroma<8>(dst, dstStride, src, srcStride, mvx & 7, mvy & 7, 4);
}

void McUVEighthPix8x8_c(const u8* src, ptrdiff_t srcStride, u8* dst, ptrdiff_t dstStride, s32 mvx, s32 mvy) {
    h264::InterpolateChroma<8>(dst, dstStride, src, srcStride, mvx & 7, mvy & 7, 8);
}

// The v block goes right beside the u block, so dst needs rows of 16 samples.
void H264EncChromaUVMC8x8_c(const u8* u, const u8* v, ptrdiff_t srcStride, u8* dst, ptrdiff_t dstStride, s32 mvx,
                            s32 mvy) {
    McUVEighthPix8x8_c(u, srcStride, dst, dstStride, mvx, mvy);
    McUVEighthPix8x8_c(v, srcStride, dst + 8, dstStride, mvx, mvy);
}

}  // namespace orv::h264enc
