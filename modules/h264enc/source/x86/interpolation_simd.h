// Vector forms of the half samples of luma and the eighth samples of chroma.
#pragma once

#include "common/h264/chroma_interpolation_simd.h"
#include "common/h264/luma_interpolation_simd.h"
#include "h264enc/source/x86/simd_tools.h"

namespace orv::h264enc {
namespace {

// Makes predictions between whole samples: half-sample luma blocks, whole planes of half samples
// for a search, and chroma at eighths of a sample. The six-tap planes take two steps that share
// HalfPlanes: the HV step fills h and v and leaves unrounded row sums, from which the CFinal step
// makes c without the source. The two-tap function fills all three planes in one pass by
// averaging. InstallInterpolation enters everything in the kernel table.
constexpr s32 kPlaneSize = HalfPlanes::kSize, kPlaneStride = HalfPlanes::kStride;

// The offsets are in quarter samples, so 2 stands for a half: <16, 2, 0> lies between horizontal
// neighbours, <16, 2, 2> in the centre of four samples.
template <s32 kSize, s32 kQuartersRight, s32 kQuartersDown>
[[gnu::flatten]] void Intp6TapHalfPel(const u8* src, ptrdiff_t srcStride, u8* dst, ptrdiff_t dstStride) {
    h264::InterpolateLumaSimd<kSize>(dst, dstStride, src, srcStride, kQuartersRight, kQuartersDown, kSize);
}

// Stores a row of a plane from three vectors of words.
template <class Unit>
[[gnu::always_inline]] inline void StorePlaneRow(u8* row, Unit unit) {
    // Three units of eight words make 24 bytes, all of them stored, so each row needs that much
    // room even where the plane is narrower.
    const Vector first = unit(0), second = unit(1), rest = unit(2);
    Store16(row, _mm_packus_epi16(first, second));
    Store8(row + 16, _mm_packus_epi16(rest, rest));
}

[[gnu::flatten]] void Intp6TapHalfPelALL18x18HV(const u8* src, ptrdiff_t stride, HalfPlanes& planes) {
    // The columns are filtered in two strips, 16 samples wide and then 8, which gives v the same
    // 24 bytes a row as StorePlaneRow.
    h264::HalfColumns<16>(src, stride, kPlaneSize,
                          [&](s32 y, Vector row) { Store16(planes.v + y * kPlaneStride, row); });
    h264::HalfColumns<8>(src + 16, stride, kPlaneSize,
                         [&](s32 y, Vector row) { Store8(planes.v + y * kPlaneStride + 16, row); });
    // Sums are needed from two rows above the plane to three below it, because the centre samples
    // filter them vertically with six taps. Row y is kept at index y + 2, so that -2 lands on 0.
    for (s32 y = -2; y < kPlaneSize + 3; ++y) {
        Vector sums[3];
        for (s32 unit = 0; unit < 3; ++unit)
            Store16(planes.rowSums[y + 2] + 8 * unit, sums[unit] = h264::RowSums(src + y * stride + 8 * unit));
        // The extra rows serve the centre plane alone; h takes just the rows inside the plane.
        if (y >= 0 && y < kPlaneSize)
            StorePlaneRow(planes.h + y * kPlaneStride, [&](s32 unit) { return h264::RoundHalf(sums[unit]); });
    }
}

// Must follow Intp6TapHalfPelALL18x18HV on the same planes. It filters the unrounded sums, since
// rounding between the two directions would change the result.
void Intp6TapHalfPelALL18x18CFinal(HalfPlanes& planes) {
    for (s32 y = 0; y < kPlaneSize; ++y) {
        StorePlaneRow(planes.c + y * kPlaneStride, [&](s32 unit) {
            // Because of the offset of 2, index y is source row y - 2, and the six rows from there
            // surround the half position below row y. The aligned loads need every row of rowSums
            // to start on a 16-byte boundary.
            return h264::CentreOfRowSums([&](s32 row) { return LoadAligned16(planes.rowSums[y + row] + 8 * unit); });
        });
    }
}

void Intp6TapHalfPelALL18x18(const u8* src, ptrdiff_t stride, HalfPlanes& planes) {
    Intp6TapHalfPelALL18x18HV(src, stride, planes);
    Intp6TapHalfPelALL18x18CFinal(planes);
}

void Intp2TapHalfPelALL18x18(const u8* src, ptrdiff_t stride, HalfPlanes& planes) {
    // Two overlapping strips of 16 samples, at 0 and 2, cover 18 columns.
    for (const s32 x : {0, 2}) {
        Vector above = Load16(src + x), halfAbove = _mm_avg_epu8(above, Load16(src + x + 1));
        Store16(planes.h + x, halfAbove);
        for (s32 y = 1; y < kPlaneSize; ++y) {
            const Vector row = Load16(src + y * stride + x), half = _mm_avg_epu8(row, Load16(src + y * stride + x + 1));
            Store16(planes.h + y * kPlaneStride + x, half);
            // A vertical mean needs the row below, so it is stored one row late, and v and c end
            // one row before h. The centre averages two means that were already rounded up:
            // samples 0, 1, 0, 0 give 1, not 0.
            Store16(planes.v + (y - 1) * kPlaneStride + x, _mm_avg_epu8(above, row));
            Store16(planes.c + (y - 1) * kPlaneStride + x, _mm_avg_epu8(halfAbove, half));
            above = row;
            halfAbove = half;
        }
    }
}

template <s32 kWidth, s32 kHeight>
void McUVEighthPix(const u8* src, ptrdiff_t srcStride, u8* dst, ptrdiff_t dstStride, s32 mvx, s32 mvy) {
    (kWidth == 8 ? h264::InterpolateChroma8Simd : h264::InterpolateChroma4Simd)(dst, dstStride, src, srcStride, mvx & 7,
                                                                                mvy & 7, kHeight);
}

// One way for all fractions: which of them are 0 cannot be foreseen.
void H264EncChromaUVMC8x8(const u8* u, const u8* v, ptrdiff_t srcStride, u8* dst, ptrdiff_t dstStride, s32 mvx,
                          s32 mvy) {
    // Just the eighths count here; u and v must already point at the whole sample to the left and
    // above. For -3 the fraction is 5, counted from sample -1.
    const s32 dx = mvx & 7, dy = mvy & 7;
    // The four weights add up to 64. For dx = 2 and dy = 4 they are 24 and 8 in the upper row and
    // again in the lower.
    const h264::PairWeights upper((8 - dx) * (8 - dy), dx * (8 - dy)), lower((8 - dx) * dy, dx * dy);
    const auto pairs = [](const u8* row) { return h264::WithNeighbours(Load8(row), Load8(row + 1)); };
    // Each row serves as the lower one and then as the upper one, so it is loaded once. Nine rows
    // of nine samples are read from either plane, even when a fraction is 0.
    auto rowU = pairs(u), rowV = pairs(v);
    for (s32 y = 0; y < 8; ++y, dst += dstStride) {
        const auto nextU = pairs(u += srcStride), nextV = pairs(v += srcStride);
        // The first eight bytes of a row are u and the last eight v.
        Store16(dst, _mm_packus_epi16(h264::RoundChroma(_mm_add_epi16(upper(rowU), lower(nextU))),
                                      h264::RoundChroma(_mm_add_epi16(upper(rowV), lower(nextV)))));
        rowU = nextU;
        rowV = nextV;
    }
}

void InstallInterpolation(H264EncKernelTable& table) {
    table.Intp6TapHalfPel16x16H = Intp6TapHalfPel<16, 2, 0>;
    table.Intp6TapHalfPel16x16V = Intp6TapHalfPel<16, 0, 2>;
    table.Intp6TapHalfPel16x16C = Intp6TapHalfPel<16, 2, 2>;
    table.Intp6TapHalfPel8x8H = Intp6TapHalfPel<8, 2, 0>;
    table.Intp6TapHalfPel8x8V = Intp6TapHalfPel<8, 0, 2>;
    table.Intp6TapHalfPel8x8C = Intp6TapHalfPel<8, 2, 2>;
    table.Intp6TapHalfPelALL18x18HV = Intp6TapHalfPelALL18x18HV;
    table.Intp6TapHalfPelALL18x18CFinal = Intp6TapHalfPelALL18x18CFinal;
    table.Intp6TapHalfPelALL18x18 = Intp6TapHalfPelALL18x18;
    table.Intp2TapHalfPelALL18x18 = Intp2TapHalfPelALL18x18;
    table.McUVEighthPix4x4 = McUVEighthPix<4, 4>;
    table.McUVEighthPix4x8 = McUVEighthPix<4, 8>;
    table.McUVEighthPix8x4 = McUVEighthPix<8, 4>;
    table.McUVEighthPix8x8 = McUVEighthPix<8, 8>;
    table.H264EncChromaUVMC8x8 = H264EncChromaUVMC8x8;
}

}  // namespace
}  // namespace orv::h264enc
