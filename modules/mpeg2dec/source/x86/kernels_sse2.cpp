// The SSE2 kernels.
#include "common/mpeg/block_store_simd.h"
#include "common/mpeg/half_sample_simd.h"
#include "common/transform/q15_idct_sse2.h"
#include "mpeg2dec/include/kernels.h"

namespace orv::mpeg2dec {
namespace {

using enum mpeg::HalfSample;

// Each instantiation is a plain function with no branches of its own on width, position or
// averaging, so its address can stand in the kernel table. The interpolator takes the position
// before the averaging flag, the other way round from this template.
template <s32 kWidth, bool kAverage, mpeg::HalfSample kPosition>
void Mpeg2DecFormComponentPrediction_sse2(u8* dst, ptrdiff_t dstStride, const u8* src, ptrdiff_t srcStride,
                                          s32 height) {
    simd::Interpolate<kWidth, kPosition, kAverage>(dst, dstStride, src, srcStride, height, 0);
}

// Filled by place, so the order of the four positions must match the members of PredictionKernels.
template <s32 kWidth, bool kAverage>
constexpr PredictionKernels kPredictions = {Mpeg2DecFormComponentPrediction_sse2<kWidth, kAverage, WHOLE_SAMPLE>,
                                            Mpeg2DecFormComponentPrediction_sse2<kWidth, kAverage, HALF_RIGHT>,
                                            Mpeg2DecFormComponentPrediction_sse2<kWidth, kAverage, HALF_DOWN>,
                                            Mpeg2DecFormComponentPrediction_sse2<kWidth, kAverage, HALF_CENTRE>};

// With `add`, dst holds the prediction and is also the target. Without it, the rows are moved up
// by kIntraZero, with saturation, and replace what dst held.
void Mpeg2DecAddBlock_sse2(u8* dst, const s16* block, ptrdiff_t stride, bool add) {
    simd::Vector rows[8];
    simd::LoadBlock(block, rows);
    if (add) return simd::AddRows(dst, stride, dst, stride, rows);
    for (simd::Vector& row : rows)
        row = _mm_adds_epi16(row, _mm_set1_epi16(kIntraZero));
    simd::PutRows(dst, stride, rows);
}

// `places` gathers raster positions (8 * row + column). Row 5, column 2 is 42 and has the bit of
// 32; row 3, column 7 is 31 and lacks it, so the lower rows can be taken as empty.
void Mpeg2DecIdct8x8_sse2(s16* block, u32 places) {
    constexpr u32 kLowerRows = 32;  // set in the raster positions of rows 4 to 7
    simd::Vector rows[8];
    // The last coefficient goes along because MPEG-2's mismatch control may change it even in a
    // block of DC alone.
    if (places == 0)
        Q15InverseOfDc(block[0], block[63], rows);
    else if (places & kLowerRows)
        Q15Inverse<true>(block, rows);
    else
        Q15Inverse<false>(block, rows);
    for (s32 y = 0; y < 8; ++y)
        simd::Store16(block + 8 * y, rows[y]);
}

}  // namespace

// The outer index is averaging, off before on; the inner one is the width, 16 before 8.
void Mpeg2DecInitSSE2Functions(Mpeg2DecKernelTable& table) {
    table = {.Mpeg2DecFormComponentPrediction = {{kPredictions<16, false>, kPredictions<8, false>},
                                                 {kPredictions<16, true>, kPredictions<8, true>}},
             .Mpeg2DecAddBlock = Mpeg2DecAddBlock_sse2,
             .Mpeg2DecIdct8x8 = Mpeg2DecIdct8x8_sse2};
}

}  // namespace orv::mpeg2dec
