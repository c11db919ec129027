// The intra predictors, sample by sample.
#include <algorithm>

#include "svacdec/include/chroma_modes.h"
#include "svacdec/include/kernel_forms.h"

namespace orv::svacdec {
namespace {

// The weights 1, 2, 1 add up to 4, and the 2 rounds to nearest: 10, 20, 31 gives 83 >> 2 = 20.
constexpr s32 Smooth(s32 before, s32 sample, s32 after) {
    return (before + 2 * sample + after + 2) >> 2;
}

// The result of `sample` is narrowed without clipping, so it has to lie within 0 to 255 already.
template <s32 kSize, class Sample>
void Fill(u8* dst, ptrdiff_t stride, Sample sample) {
    for (s32 y = 0; y < kSize; ++y, dst += stride)
        for (s32 x = 0; x < kSize; ++x)
            dst[x] = static_cast<u8>(sample(x, y));
}

template <s32 kSize>
void PredictLuma(u32 mode, u8* dst, ptrdiff_t stride, const SVACDecIntraNb<kSize>& around) {
    // Both edges begin at the corner, and their last samples repeat.
    const auto smoothed = [&](const u8* edge, s32 i) {
        // For a 4x4 block i runs from 0 to 7: i = 0 takes the corner as its predecessor, and i = 7
        // uses edge[7] twice.
        return Smooth(i > 0 ? edge[i - 1] : around.u8Corner, edge[i], edge[std::min(i + 1, 2 * kSize - 1)]);
    };
    const auto top = [&](s32 x) { return smoothed(around.au8Top, x); };
    const auto left = [&](s32 y) { return smoothed(around.au8Left, y); };
    switch (mode) {
        case kLumaVertical:
            return Fill<kSize>(dst, stride, [&](s32 x, s32) { return around.au8Top[x]; });
        case kLumaHorizontal:
            return Fill<kSize>(dst, stride, [&](s32, s32 y) { return around.au8Left[y]; });
        // This is no flat mean: each sample averages the smoothed neighbour above its column with
        // the one left of its row.
        case kLumaDc:
            return Fill<kSize>(dst, stride, [&](s32 x, s32 y) { return (top(x) + left(y)) >> 1; });
        case kLumaDownLeft:
            // The index reaches 2 * kSize - 1 in the last corner, 3 + 3 + 1 = 7 for a 4x4 block,
            // so both edges must be filled to twice the block size.
            return Fill<kSize>(dst, stride, [&](s32 x, s32 y) { return (top(x + y + 1) + left(x + y + 1)) >> 1; });
        case kLumaDownRight:
            return Fill<kSize>(dst, stride, [&](s32 x, s32 y) {
                if (x == y) return Smooth(around.au8Left[0], around.u8Corner, around.au8Top[0]);
                // Samples on one diagonal share a value. In a 4x4 block (3, 1) takes top(1) and
                // (1, 3) takes left(1); the main diagonal is centred on the corner.
                return x > y ? top(x - y - 1) : left(y - x - 1);
            });
        // Needs the left edge and the corner but nothing from above; the case below is its mirror
        // image.
        case kLumaDcLeft:
            return Fill<kSize>(dst, stride, [&](s32, s32 y) { return left(y); });
        case kLumaDcTop:
            return Fill<kSize>(dst, stride, [&](s32 x, s32) { return top(x); });
        case kLumaDc128:
            return Fill<kSize>(dst, stride, [](s32, s32) { return 128; });
    }
}

}  // namespace

// The block size is deduced from the type of `around`, here 4.
void SVACDecIntraPred4x4_c(u32 mode, u8* dst, ptrdiff_t stride, const SVACDecIntraNb4& around) {
    PredictLuma(mode, dst, stride, around);
}

void SVACDecIntraPred8x8_c(u32 mode, u8* dst, ptrdiff_t stride, const SVACDecIntraNb8& around) {
    PredictLuma(mode, dst, stride, around);
}

void SVACDecIntraPredChroma_c(u32 mode, u8* dst, ptrdiff_t stride, const SVACDecIntraNb8& around) {
    // Apart from the plane, chroma shares the luma predictors at size 8, once its mode number is
    // translated.
    if (mode != kChromaPlane) return PredictLuma(LumaModeLike(mode), dst, stride, around);
    const ChromaPlane plane(around);
    // The plane is kept in 32nds of a sample value, so 3200 stands for 100. A slope can run past 0
    // or 255 within the block, which makes the clipping necessary.
    Fill<8>(dst, stride, [&](s32 x, s32 y) { return ClipU8((plane.origin + plane.across * x + plane.down * y) >> 5); });
}

}  // namespace orv::svacdec
