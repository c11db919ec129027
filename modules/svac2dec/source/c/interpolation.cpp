// Prediction from between samples, at any step.
#include "common/base/copy_plane.h"
#include "svac2dec/include/kernel_forms.h"

namespace orv::svac2dec {
namespace {

// The unrounded sum for output `index` of a line whose samples lie `pitch` apart.
template <class Sample>
s32 SumAt(const Sample* line, ptrdiff_t pitch, const ConvolveAxis& axis, s32 index) {
    // Positions count in sixteenths of a sample. With phase 8 and step 20, output 3 lies at 68:
    // sample 4 and 4 sixteenths, and the remainder picks the taps.
    const s32 position = axis.phase + index * axis.step;
    const s16* const taps = (*axis.filter)[position & (kPhases - 1)];
    // The taps begin kTapsBefore samples ahead of the whole position, so the source must be
    // readable before and after the block itself.
    const Sample* const first = line + ((position >> 4) - kTapsBefore) * pitch;
    s32 sum = 0;
    for (s32 k = 0; k < kFilterTaps; ++k)
        sum += taps[k] * first[k * pitch];
    return sum;
}

// Rounds, clips and stores what `sumAt` gives for each place. The destination must not overlap the
// samples that `sumAt` reads.
template <bool kAverage, class Sum>
void WriteBlock(u8* __restrict dst, ptrdiff_t stride, s32 width, s32 height, s32 bits, Sum sumAt) {
    for (s32 y = 0; y < height; ++y, dst += stride) {
        for (s32 x = 0; x < width; ++x) {
            // The double shift gives half the divisor, and 0 when `bits` is 0: 64 for 7 bits,
            // nothing for samples that are already whole.
            const u8 value = ClipU8((sumAt(x, y) + (1 << bits >> 1)) >> bits);
            // The new value is clipped before it is averaged with the old one, and halves go up:
            // 10 and 13 give 12.
            dst[x] = kAverage ? static_cast<u8>((dst[x] + value + 1) >> 1) : value;
        }
    }
}

// Taps lie along the row, so samples are 1 apart and x is the index on the axis.
template <bool kAverage>
void SVAC2DecConvolveHoriz_c(const u8* src, ptrdiff_t srcStride, u8* dst, ptrdiff_t dstStride, ConvolveAxis axis,
                             s32 width, s32 height) {
    WriteBlock<kAverage>(dst, dstStride, width, height, kFilterBits,
                         [&](s32 x, s32 y) { return SumAt(src + y * srcStride, 1, axis, x); });
}

// Here the taps run down a column: the stride is the distance between samples and y the index.
template <bool kAverage>
void SVAC2DecConvolveVert_c(const u8* src, ptrdiff_t srcStride, u8* dst, ptrdiff_t dstStride, ConvolveAxis axis,
                            s32 width, s32 height) {
    WriteBlock<kAverage>(dst, dstStride, width, height, kFilterBits,
                         [&](s32 x, s32 y) { return SumAt(src + x, srcStride, axis, y); });
}

// Nothing is rounded or clipped between the passes. Strips of columns keep the sums off most of the stack.
template <bool kAverage>
void SVAC2DecConvolve_c(const u8* src, ptrdiff_t srcStride, u8* dst, ptrdiff_t dstStride, ConvolveAxis across,
                        ConvolveAxis down, s32 width, s32 height) {
    constexpr s32 kStrip = 16;
    // Has room for blocks of up to kMaxBlockSide rows with a vertical step of up to 32, two source
    // rows to each output row, and a phase below 16.
    s32 sums[(2 * kMaxBlockSide + kFilterTaps) * kStrip];
    // The whole position of the last output row, plus the taps it needs. For height 8, step 16 and
    // phase 8 that is 7 + kFilterTaps.
    const s32 rows = (((height - 1) * down.step + down.phase) >> 4) + kFilterTaps;
    for (s32 left = 0; left < width; left += kStrip) {
        const s32 columns = std::min(kStrip, width - left);
        // The first pass starts kTapsBefore rows above the block, so that row kTapsBefore of the
        // sums belongs to source row 0. The index is left + x, counted from the block's edge and
        // not the strip's, or the phase would start afresh in each strip.
        for (s32 y = 0; y < rows; ++y)
            for (s32 x = 0; x < columns; ++x)
                sums[y * kStrip + x] = SumAt(src + (y - kTapsBefore) * srcStride, 1, across, left + x);
        // Both passes have scaled the sums by the filter's gain, hence twice the shift.
        WriteBlock<kAverage>(dst + left, dstStride, columns, height, 2 * kFilterBits,
                             [&](s32 x, s32 y) { return SumAt(sums + kTapsBefore * kStrip + x, kStrip, down, y); });
    }
}

}  // namespace

// Both passes run whatever the phases are, so the source needs its margin on all four sides even
// at a whole position.
void SVAC2DecConvolve8_c(const u8* src, ptrdiff_t srcStride, u8* dst, ptrdiff_t dstStride, const ConvolveAxis& x,
                         const ConvolveAxis& y, s32 width, s32 height) {
    SVAC2DecConvolve_c<false>(src, srcStride, dst, dstStride, x, y, width, height);
}

void SVAC2DecConvolve8Horiz_c(const u8* src, ptrdiff_t srcStride, u8* dst, ptrdiff_t dstStride,
                              const ConvolveAxis& axis, s32 width, s32 height) {
    SVAC2DecConvolveHoriz_c<false>(src, srcStride, dst, dstStride, axis, width, height);
}

void SVAC2DecConvolve8Vert_c(const u8* src, ptrdiff_t srcStride, u8* dst, ptrdiff_t dstStride, const ConvolveAxis& axis,
                             s32 width, s32 height) {
    SVAC2DecConvolveVert_c<false>(src, srcStride, dst, dstStride, axis, width, height);
}

// The destination must already hold the first prediction, which is averaged with this one.
void SVAC2DecConvolve8Avg_c(const u8* src, ptrdiff_t srcStride, u8* dst, ptrdiff_t dstStride, const ConvolveAxis& x,
                            const ConvolveAxis& y, s32 width, s32 height) {
    SVAC2DecConvolve_c<true>(src, srcStride, dst, dstStride, x, y, width, height);
}

void SVAC2DecConvolve8AvgHoriz_c(const u8* src, ptrdiff_t srcStride, u8* dst, ptrdiff_t dstStride,
                                 const ConvolveAxis& axis, s32 width, s32 height) {
    SVAC2DecConvolveHoriz_c<true>(src, srcStride, dst, dstStride, axis, width, height);
}

void SVAC2DecConvolve8AvgVert_c(const u8* src, ptrdiff_t srcStride, u8* dst, ptrdiff_t dstStride,
                                const ConvolveAxis& axis, s32 width, s32 height) {
    SVAC2DecConvolveVert_c<true>(src, srcStride, dst, dstStride, axis, width, height);
}

// No filter and no shift: with 0 bits the sample passes through unchanged and only the averaging
// remains.
void SVAC2DecConvolveAvg_c(const u8* src, ptrdiff_t srcStride, u8* dst, ptrdiff_t dstStride, s32 width, s32 height) {
    WriteBlock<true>(dst, dstStride, width, height, 0, [&](s32 x, s32 y) { return src[y * srcStride + x]; });
}

void SVAC2DecConvolveCopy_c(const u8* src, ptrdiff_t srcStride, u8* dst, ptrdiff_t dstStride, s32 width, s32 height) {
    CopyPlane(src, srcStride, dst, dstStride, width, height);
}

}  // namespace orv::svac2dec
