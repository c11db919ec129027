// Blends a logo into a picture, as it is or scaled, in plain C++.
#include "common/pixels/blend.h"
#include "imagelib/include/img_logo_layer.h"

namespace orv {
namespace {

// Inlined with constant steps where these are 1, so that the compiler can handle many samples at once.
inline void Blend(u8* __restrict line, s32 step, const u8* __restrict logo, s32 logoStep, const u8* __restrict alpha,
                  s32 alphaStep, s32 count) {
    for (ptrdiff_t x = 0; x < count; ++x)
        line[x * step] = pixels::Blend(line[x * step], logo[x * logoStep], alpha[x * alphaStep]);
}

inline void Copy(u8* __restrict line, s32 step, const u8* __restrict logo, s32 logoStep, s32 count) {
    for (ptrdiff_t x = 0; x < count; ++x)
        line[x * step] = logo[x * logoStep];
}

// Weights are eighths in both directions, so the four products add up to 64 parts and the shift by
// 6 brings the sum back to a byte: four samples of 255 give 255 again. With rightWeight 2,
// lowerWeight 4, upper samples 100 and 200 and lower ones 0, the upper line gives 1000 and the
// result is 4000 >> 6 = 62.
inline u8 MixFour(const ImgLogoLinePair& lines, ptrdiff_t left, ptrdiff_t right, s32 rightWeight, s32 lowerWeight) {
    const auto mixed = [&](const u8* line) {
        return (8 - rightWeight) * line[left * lines.step] + rightWeight * line[right * lines.step];
    };
    return static_cast<u8>(((8 - lowerWeight) * mixed(lines.upper) + lowerWeight * mixed(lines.lower)) >> 6);
}

}  // namespace

void ImgLogoBlend_c(u8* line, s32 step, ImgLogoLine logo, ImgLogoLine alpha, s32 count) {
    const bool contiguous = step == 1 && logo.step == 1;
    // A null alpha means an opaque logo, which is copied over the line.
    if (!alpha.first && contiguous)
        Copy(line, 1, logo.first, 1, count);
    else if (!alpha.first)
        Copy(line, step, logo.first, logo.step, count);
    else if (contiguous && alpha.step == 1)
        Blend(line, 1, logo.first, 1, alpha.first, 1, count);
    else
        Blend(line, step, logo.first, logo.step, alpha.first, alpha.step, count);
}

void ImgLogoBlendScaled_c(u8* line, s32 step, ImgLogoLinePair logo, ImgLogoLinePair alpha, s32 count,
                          const ImgLogoScaling& scaling) {
    const bool opaque = !alpha.upper;
    s64 position = scaling.start;
    for (s32 x = 0; x < count; ++x, line += step, position += scaling.step) {
        // Positions have 16 fraction bits, of which the top three are the weight: 0x1C000, or
        // 1.75, gives left 1 and rightWeight 6. Past the last column both indices stop there, so
        // the weight no longer matters and nothing beyond the line is read.
        const s32 left = std::min(static_cast<s32>(position >> 16), scaling.lastColumn);
        const s32 right = std::min(left + 1, scaling.lastColumn);
        const s32 rightWeight = static_cast<s32>(position >> 13) & 7;
        const u8 kept = opaque ? 0 : MixFour(alpha, left, right, rightWeight, scaling.lowerWeight);
        // An alpha of 255 leaves the picture as it is, which saves mixing the logo. Opaque logos
        // have 0 here and are never skipped.
        if (kept == 255) continue;
        const u8 value = MixFour(logo, left, right, rightWeight, scaling.lowerWeight);
        *line = opaque ? value : pixels::Blend(*line, value, kept);
    }
}

}  // namespace orv
