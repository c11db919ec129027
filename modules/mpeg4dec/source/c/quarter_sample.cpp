// Quarter-sample prediction. Its filter of eight taps mirrors the block at its edges and reads nothing beyond them.
// The loops have fixed lengths and 16-bit sums, so that the compiler vectorises them.
#include <cstring>

#include "mpeg4dec/include/kernel_forms.h"

namespace orv::mpeg4dec {
namespace {

constexpr s32 kTapsBefore = 3, kTaps = 8;

// Of a line of kSize + 1 samples.
template <s32 kSize>
constexpr s32 Mirrored(s32 i) {
    return i < 0 ? -1 - i : i > kSize ? 2 * kSize + 1 - i : i;
}

// tap(k)[x] is the k-th of the samples under the filter for output x; the position lies between taps 3 and 4.
template <s32 kSize, s32 kQuarters, class Tap>
void FilterRow(u8* __restrict dst, Tap tap, s32 rounding) {
    const s16 halfRounder = static_cast<s16>(16 - rounding), meanRounder = static_cast<s16>(1 - rounding);
#pragma GCC unroll 1
    for (s32 x = 0; x < kSize; ++x) {
        const auto pair = [&](s32 k) { return tap(3 - k)[x] + tap(4 + k)[x]; };
        const s16 sum = static_cast<s16>(20 * pair(0) - 6 * pair(1) + 3 * pair(2) - pair(3) + halfRounder);
        const s16 half = Clip3<s16>(0, 255, static_cast<s16>(sum >> 5));
        const u16 mean = static_cast<u16>(half + tap(kQuarters == 1 ? 3 : 4)[x] + meanRounder);
        dst[x] = static_cast<u8>(kQuarters == 2 ? half : mean >> 1);
    }
}

}  // namespace

template <s32 kSize, s32 kQuarters>
void Mp4DecQpelH_c(u8* dst, ptrdiff_t dstStride, const u8* src, ptrdiff_t srcStride, s32 rows, s32 rounding) {
    u8 lines[kSize + 1][kSize + kTaps];
    for (s32 y = 0; y < rows; ++y, src += srcStride) {
        u8* const line = lines[y] + kTapsBefore;
        std::memcpy(line, src, kSize + 1);
        for (s32 i = 1; i <= kTapsBefore; ++i) {
            line[-i] = src[Mirrored<kSize>(-i)];
            line[kSize + i] = src[Mirrored<kSize>(kSize + i)];
        }
    }
    for (s32 y = 0; y < rows; ++y) {
        const auto tap = [&](s32 k) { return lines[y] + k; };
        FilterRow<kSize, kQuarters>(dst + y * dstStride, tap, rounding);
    }
}

template <s32 kSize, s32 kQuarters>
void Mp4DecQpelV_c(u8* dst, ptrdiff_t dstStride, const u8* src, ptrdiff_t srcStride, s32, s32 rounding) {
    u8 lines[kSize + kTaps - 1][kSize];
    for (s32 y = 0; y < kSize + kTaps - 1; ++y)
        std::memcpy(lines[y], src + Mirrored<kSize>(y - kTapsBefore) * srcStride, kSize);
    for (s32 y = 0; y < kSize; ++y) {
        const auto tap = [&](s32 k) { return lines[y + k]; };
        FilterRow<kSize, kQuarters>(dst + y * dstStride, tap, rounding);
    }
}

template QpelKernel Mp4DecQpelH_c<8, 1>;
template QpelKernel Mp4DecQpelH_c<8, 2>;
template QpelKernel Mp4DecQpelH_c<8, 3>;
template QpelKernel Mp4DecQpelH_c<16, 1>;
template QpelKernel Mp4DecQpelH_c<16, 2>;
template QpelKernel Mp4DecQpelH_c<16, 3>;
template QpelKernel Mp4DecQpelV_c<8, 1>;
template QpelKernel Mp4DecQpelV_c<8, 2>;
template QpelKernel Mp4DecQpelV_c<8, 3>;
template QpelKernel Mp4DecQpelV_c<16, 1>;
template QpelKernel Mp4DecQpelV_c<16, 2>;
template QpelKernel Mp4DecQpelV_c<16, 3>;

}  // namespace orv::mpeg4dec
