// The entries of the kernel table that have an SSE2 form.
#include "common/mpeg/block_store_simd.h"
#include "common/mpeg/dequantise_simd.h"
#include "common/mpeg/half_sample_simd.h"
#include "common/transform/ap922.h"
#include "h263dec/include/kernels.h"

namespace orv::h263dec {

// Puts SSE2 kernels into the table through which the decoder's reconstruction calls its
// prediction, transform and store functions. It assigns only the entries named here and leaves any
// other as it was, so a caller must have given those a value by other means. The whole-sample
// copies come from the same template as the half-sample averages, and both share one signature.
void H263DecInitSSE2Functions(H263DecKernelTable& table) {
    using enum mpeg::HalfSample;
    table.H263DecDequantIntra = simd::Mp4DecH263DequantIntra_sse2;
    table.H263DecPutBlock8x8 = simd::Mp4DecPutBlock8x8_sse2;
    table.H263DecMemCopy8x8 = simd::PixAvg<8, 8, WHOLE_SAMPLE>;
    table.H263DecPixAvgC16x16 = simd::PixAvg<16, 16, HALF_CENTRE>;
    table.H263DecPixAvgH16x16 = simd::PixAvg<16, 16, HALF_RIGHT>;
    table.H263DecPixAvgV16x16 = simd::PixAvg<16, 16, HALF_DOWN>;
    table.H263DecMemCopy16x16MC = simd::PixAvg<16, 16, WHOLE_SAMPLE>;
    table.H263DecPixAvgC8x8 = simd::PixAvg<8, 8, HALF_CENTRE>;
    table.H263DecPixAvgH8x8 = simd::PixAvg<8, 8, HALF_RIGHT>;
    table.H263DecPixAvgV8x8 = simd::PixAvg<8, 8, HALF_DOWN>;
    table.H263DecDequantInter = simd::Mp4DecH263DequantInter_sse2;
    table.H263DecIDCT8x8 = InverseDctAp922_sse2;
    table.H263DecAddBlock8x8 = simd::Mp4DecAddBlock8x8_sse2;
}

}  // namespace orv::h263dec
