// The inverse transform, in plain C++.
#include "jpegdec/include/jpeg_idct.h"

namespace orv::jpegdec {
namespace {

// Takes away 15 fraction bits, rounding to nearest: the factor 23170 stands for about 0.7071.
s16 Round(s32 value) {
    return static_cast<s16>((value + 16384) >> 15);
}

// One pass over eight values, step apart. Stored values have 16 bits, products 32.
void Idct8(s16* x, s32 step) {
    const s32 x0 = x[0], x1 = x[step], x2 = x[2 * step], x3 = x[3 * step];
    const s32 x4 = x[4 * step], x5 = x[5 * step], x6 = x[6 * step], x7 = x[7 * step];
    const s16 e0 = Round((x0 + x4) * 16384), e1 = Round((x0 - x4) * 16384);
    const s16 e2 = Round(x2 * 21407 + x6 * 8867), e3 = Round(x2 * 8867 - x6 * 21407);
    const s16 b1 = Round(x1 * 22725 + x7 * 4520), b7 = Round(x1 * 4520 - x7 * 22725);
    const s16 b3 = Round(x3 * 19266 + x5 * 12873), b5 = Round(x5 * 19266 - x3 * 12873);
    // Sums are cut to 16 bits here, as the values stored between the passes are.
    const s16 t1 = static_cast<s16>(b1 - b3), t2 = static_cast<s16>(b7 - b5);
    const s32 odd[4] = {b1 + b3, Round((t1 + t2) * 23170), Round((t1 - t2) * 23170), b5 + b7};
    const s32 even[4] = {e0 + e2, e1 + e3, e1 - e3, e0 - e2};
    // Outputs k and 7 - k share their even and odd parts and differ only in the sign of the odd
    // one.
    for (s32 k = 0; k < 4; ++k) {
        x[k * step] = static_cast<s16>(even[k] + odd[k]);
        x[(7 - k) * step] = static_cast<s16>(even[k] - odd[k]);
    }
}

}  // namespace

void JpegDecIdct_c(s16* block, s32, u8* dst, ptrdiff_t stride) {
    // Four extra fraction bits keep precision through both passes. A lone first coefficient of 80
    // becomes 1280, then 640 after the rows and 320 after the columns; 2 * 320 + 31 = 671, shifted
    // by 6, is 10, and the sample is 138.
    for (s32 i = 0; i < 64; ++i)
        block[i] = static_cast<s16>(block[i] * 16);
    for (s32 row = 0; row < 8; ++row)
        Idct8(block + 8 * row, 1);
    for (s32 column = 0; column < 8; ++column)
        Idct8(block + column, 8);
    for (s32 y = 0; y < 8; ++y, dst += stride)
        for (s32 x = 0; x < 8; ++x) {
            const s16 rounded = static_cast<s16>(2 * block[8 * y + x] + 31);
            // The clip limits the shifted difference to -256..255.
            dst[x] = JpegDecClampSample(Clip3(-16384, 16383, s32{rounded}) >> 6);
        }
}

}  // namespace orv::jpegdec
