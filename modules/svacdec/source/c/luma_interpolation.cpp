// Luma prediction at quarter-sample positions. Nothing is rounded before the end.
#include <array>
#include <utility>

#include "svacdec/include/kernel_forms.h"

namespace orv::svacdec {
namespace {

// The filter of each fraction over the samples -2 to 3, and the bits that it gains.
constexpr s32 kTaps[4][6] = {
    {0, 0, 1, 0, 0, 0}, {-1, -2, 96, 42, -7, 0}, {0, -1, 5, 5, -1, 0}, {0, -7, 42, 96, -2, -1}};
constexpr s32 kGainBits[4] = {0, 7, 3, 7};

template <s32 kFraction, class Sample>
s32 Filter(const Sample* at, ptrdiff_t step) {
    s32 sum = 0;
    for (s32 i = 0; i < 6; ++i)
        if (kTaps[kFraction][i] != 0) sum += kTaps[kFraction][i] * at[(i - 2) * step];
    return sum;
}

template <s32 kSize, s32 kDx, s32 kDy>
void SVACDecMcLumaPos(u8* __restrict dst, ptrdiff_t dstStride, const u8* src, ptrdiff_t srcStride) {
    // A quarter in both directions lies halfway between the centre and the nearest whole sample.
    constexpr bool kDiagonal = kDx % 2 && kDy % 2;
    constexpr s32 kAcross = kDiagonal ? 2 : kDx, kDown = kDiagonal ? 2 : kDy;
    constexpr s32 kBits = kGainBits[kAcross] + kGainBits[kDown] + kDiagonal;
    constexpr s32 kAbove = kDy ? 2 : 0, kBelow = kDy ? 3 : 0;
    s32 sums[(kAbove + kSize + kBelow) * kSize];
    for (s32 y = -kAbove; y < kSize + kBelow; ++y)
        for (s32 x = 0; x < kSize; ++x)
            sums[(kAbove + y) * kSize + x] = Filter<kAcross>(src + y * srcStride + x, 1);
    for (s32 y = 0; y < kSize; ++y, dst += dstStride, src += srcStride) {
        for (s32 x = 0; x < kSize; ++x) {
            s32 sum = Filter<kDown>(sums + (kAbove + y) * kSize + x, kSize);
            if (kDiagonal) sum += 64 * src[kDy / 2 * srcStride + x + kDx / 2];
            dst[x] = ClipU8((sum + (1 << kBits >> 1)) >> kBits);
        }
    }
}

// By 4 * vertical fraction + horizontal fraction
template <s32 kSize, s32... kIndex>
constexpr auto AllPositions(std::integer_sequence<s32, kIndex...>) {
    return std::array{SVACDecMcLumaPos<kSize, kIndex % 4, kIndex / 4>...};
}

template <s32 kSize>
constexpr auto kPositions = AllPositions<kSize>(std::make_integer_sequence<s32, 16>());

}  // namespace

void SVACDecMcLuma8x8_c(u8* dst, ptrdiff_t dstStride, const u8* src, ptrdiff_t srcStride, SVACDecMv mv) {
    kPositions<8>[(mv.y & 3) * 4 + (mv.x & 3)](dst, dstStride, src, srcStride);
}

void SVACDecMcLuma16x16_c(u8* dst, ptrdiff_t dstStride, const u8* src, ptrdiff_t srcStride, SVACDecMv mv) {
    kPositions<16>[(mv.y & 3) * 4 + (mv.x & 3)](dst, dstStride, src, srcStride);
}

}  // namespace orv::svacdec
