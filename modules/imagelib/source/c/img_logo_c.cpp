#include "imagelib/include/img_logo_layer.h"

namespace orv {
namespace {

// Alpha 255 keeps the background exactly; 0 leaves 255/256 of the logo.
inline u8 Mix(u8 background, u8 logo, u8 alpha) {
    const u8 mixed = static_cast<u8>(static_cast<u16>(background * alpha + logo * (255 - alpha)) >> 8);
    return alpha == 255 ? background : mixed;
}

// Inlined with constant steps where these are 1, so that the compiler can handle many samples at once.
inline void Blend(u8* __restrict line, s32 step, const u8* __restrict logo, s32 logoStep, const u8* __restrict alpha,
                  s32 alphaStep, s32 count) {
    for (ptrdiff_t x = 0; x < count; ++x)
        line[x * step] = Mix(line[x * step], logo[x * logoStep], alpha[x * alphaStep]);
}

inline void Copy(u8* __restrict line, s32 step, const u8* __restrict logo, s32 logoStep, s32 count) {
    for (ptrdiff_t x = 0; x < count; ++x)
        line[x * step] = logo[x * logoStep];
}

class Bilinear {
 public:
    Bilinear(ImgLogoLine line, ptrdiff_t toLower, s32 lowerWeight)
        : upper_(line.pu8First), lower_(upper_ + toLower), step_(line.l32Step), lowerWeight_(lowerWeight) {}

    u8 At(ptrdiff_t left, ptrdiff_t right, s32 rightWeight) const {
        const auto mixed = [&](const u8* line) {
            return (8 - rightWeight) * line[left * step_] + rightWeight * line[right * step_];
        };
        return static_cast<u8>(((8 - lowerWeight_) * mixed(upper_) + lowerWeight_ * mixed(lower_)) >> 6);
    }

 private:
    const u8 *upper_, *lower_;
    s32 step_;
    s32 lowerWeight_;
};

}  // namespace

void ImgLogoBlend_c(u8* line, s32 step, ImgLogoLine logo, ImgLogoLine alpha, s32 count) {
    const bool contiguous = step == 1 && logo.l32Step == 1;
    if (!alpha.pu8First && contiguous)
        Copy(line, 1, logo.pu8First, 1, count);
    else if (!alpha.pu8First)
        Copy(line, step, logo.pu8First, logo.l32Step, count);
    else if (contiguous && alpha.l32Step == 1)
        Blend(line, 1, logo.pu8First, 1, alpha.pu8First, 1, count);
    else
        Blend(line, step, logo.pu8First, logo.l32Step, alpha.pu8First, alpha.l32Step, count);
}

void ImgLogoBlendScaled_c(u8* line, s32 step, ImgLogoLine logo, ImgLogoLine alpha, s32 count,
                          const ImgLogoScaling& scaling) {
    const Bilinear logoAt(logo, scaling.logoToLower, scaling.l32LowerWeight);
    const Bilinear alphaAt(alpha, scaling.alphaToLower, scaling.l32LowerWeight);
    s64 position = scaling.start;
    for (s32 x = 0; x < count; ++x, line += step, position += scaling.step) {
        const s32 left = std::min(static_cast<s32>(position >> 16), scaling.l32LastColumn);
        const s32 right = std::min(left + 1, scaling.l32LastColumn);
        const s32 rightWeight = static_cast<s32>(position >> 13) & 7;
        const u8 background = alpha.pu8First ? alphaAt.At(left, right, rightWeight) : 0;
        if (background == 255) continue;
        const u8 value = logoAt.At(left, right, rightWeight);
        *line = alpha.pu8First ? Mix(*line, value, background) : value;
    }
}

}  // namespace orv
