// Portable costs of the points of one search step.
#include <algorithm>

#include "common/pixels/sad.h"
#include "h264enc/include/portable_kernels.h"

namespace orv::h264enc {

// Measures the candidates around a motion search position against a 16x16 source block whose rows
// are 16 apart. The functions differ in where the candidates come from: whole samples, half-sample
// planes, or averages of two blocks. Results are written in a fixed order that callers must know,
// and it is not the same in each function.
void SAD16_4Point_c(const u8* cur, const u8* ref, ptrdiff_t stride, s32* sads) {
    pixels::SadAround<16, 16>(cur, 16, ref, stride, sads);
}

void SAD16_3Point_c(const u8* cur, const u8* const* refs, ptrdiff_t stride, s32* sads) {
    for (s32 i = 0; i < 3; ++i)
        sads[i] = SAD16x16_c(cur, 16, refs[i], stride);
}

void H264SquareSAD8Point_c(const u8* cur, const u8* win, ptrdiff_t stride, u16* costs, MotionVector predictor,
                           MotionVector centre, s32 lambda) {
    // Vectors count quarter samples, so neighbouring points are 4 apart and win is the upper left
    // point. If centre - predictor is (2, -1), x runs through -2, 2, 6 and y through -5, -1, 3.
    const MotionVector first = centre - predictor - MotionVector{4, 4};
    for (s32 y = 0; y < 3; ++y) {
        for (s32 x = 0; x < 3; ++x) {
            // The centre takes no slot, so costs[3] is the left point and costs[4] the right one.
            if (x == 1 && y == 1) continue;
            const s32 bits = DifferenceBits(first.x() + 4 * x) + DifferenceBits(first.y() + 4 * y);
            *costs++ =
                static_cast<u16>(std::min(SAD16x16_c(cur, 16, win + y * stride + x, stride) + lambda * bits, 65535));
        }
    }
}

void H264HalfSAD4Point_c(const u8* cur, const u8* above, const u8* left, ptrdiff_t stride, s32* sads) {
    // The order is right, below, left, above. The right and lower points are the next sample and
    // the next row of the same planes.
    for (const u8* point : {left + 1, above + stride, left, above})
        *sads++ = SAD16x16_c(cur, 16, point, stride);
}

void H264QuarterSAD4Point_c(const u8* cur, Block base, Block above, Block left, s32* sads) {
    const Block right = {left.samples + 1, left.stride}, below = {above.samples + above.stride, above.stride};
    // Here left comes before below, unlike in H264HalfSAD4Point_c.
    for (const Block& other : {right, left, below, above})
        *sads++ = H264PixelAverageSAD16x16_c(cur, base, other);
}

// The average stays in dst for the caller, in rows of 16.
s32 PixAvgSad16x16_c(const u8* cur, Block a, Block b, u8* dst) {
    PixAvg16x16_c(a.samples, a.stride, b.samples, b.stride, dst, 16);
    return SAD16x16_c(cur, 16, dst, 16);
}

s32 H264PixelAverageSAD16x16_c(const u8* cur, Block a, Block b) {
    u8 average[256];
    return PixAvgSad16x16_c(cur, a, b, average);
}

}  // namespace orv::h264enc
