#include "imagelib/include/img_banner_layer.h"

namespace orv {
namespace {
constexpr s32 kBlock = 16;  // bytes that the compiler handles at once
}

void ImgBannerFill_c(u8* line, s32 bytes, const u8 (&pattern)[4]) {
    u8 block[kBlock];
    for (s32 i = 0; i < kBlock; ++i)
        block[i] = pattern[i % 4];
    s32 x = 0;
    for (; x + kBlock <= bytes; x += kBlock)
        for (s32 i = 0; i < kBlock; ++i)
            line[x + i] = block[i];
    for (; x < bytes; ++x)
        line[x] = pattern[x % 4];
}

void ImgBannerBlend_c(u8* line, s32 bytes, const u8 (&pattern)[4], u8 alpha) {
    u16 added[kBlock];
    for (s32 i = 0; i < kBlock; ++i)
        added[i] = static_cast<u16>(pattern[i % 4] * alpha);
    const u16 kept = 255 - alpha;
    s32 x = 0;
    for (; x + kBlock <= bytes; x += kBlock)
        for (s32 i = 0; i < kBlock; ++i)
            line[x + i] = static_cast<u8>(static_cast<u16>(line[x + i] * kept + added[i]) >> 8);
    for (; x < bytes; ++x)
        line[x] = static_cast<u8>((line[x] * kept + added[x % 4]) >> 8);
}

}  // namespace orv
