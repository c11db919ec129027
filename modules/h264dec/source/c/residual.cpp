// Portable inverse transforms.
#include "common/h264/inverse_transforms.h"
#include "h264dec/include/kernel_forms.h"

namespace orv::h264dec {

// Turns coefficients into residuals and adds them to the prediction that already stands in dst.
// The luma DC transform is the exception: it touches no samples but transforms and scales 16
// values in place.
void H264DecAddiDCT8x8_c(const s16* coeff, u8* dst, ptrdiff_t stride) {
    h264::AddInverse8x8(coeff, dst, stride);
}

void H264DecAddiDCT4x4_c(const s16* coeff, u8* dst, ptrdiff_t stride) {
    h264::AddInverse4x4(coeff, dst, stride);
}

// Four blocks of 16 coefficients each, in the order top left, top right, bottom left, bottom
// right.
void H264DecAddiDCT4x4Quad_c(const s16* coeff, u8* dst, ptrdiff_t stride) {
    h264::AddInverse4x4(coeff, dst, stride);
    h264::AddInverse4x4(coeff + 16, dst + 4, stride);
    h264::AddInverse4x4(coeff + 32, dst + 4 * stride, stride);
    h264::AddInverse4x4(coeff + 48, dst + 4 * stride + 4, stride);
}

void H264DecLumaDCIHadamard4x4_c(s16* dc, s32 scale, s32 qpDiv6) {
    const auto butterfly = [](s16* v, s32 step) {
        // All four inputs are read before the first is overwritten, as the pass works in place.
        const s32 a = v[0], b = v[step], c = v[2 * step], d = v[3 * step];
        v[0] = static_cast<s16>(a + b + c + d);
        v[step] = static_cast<s16>(a + b - c - d);
        v[2 * step] = static_cast<s16>(a - b - c + d);
        v[3 * step] = static_cast<s16>(a - b + c - d);
    };
    for (s32 row = 0; row < 4; ++row)
        butterfly(dc + 4 * row, 1);
    for (s32 column = 0; column < 4; ++column)
        butterfly(dc + column, 4);
    for (s32 i = 0; i < 16; ++i) {
        const s32 value = dc[i] * scale;
        // Below 6 the scaling is a rounded right shift: a value of 102 with qpDiv6 4 gives (102 +
        // 2) >> 2 = 26. From 6 on, that shift count would reach zero or less, so the value is
        // multiplied by a power of two.
        dc[i] =
            static_cast<s16>(qpDiv6 < 6 ? (value + (1 << (5 - qpDiv6))) >> (6 - qpDiv6) : value * (1 << (qpDiv6 - 6)));
    }
}

}  // namespace orv::h264dec
