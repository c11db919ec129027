// What the deblocked samples of a rectangle lack of their source, by SAO class.
#include "h265enc/include/sao_statistics.h"
#include "h265enc/include/kernel_forms.h"

namespace orv::h265enc {
namespace {

s32 Sign(s32 value) {
    return (value > 0) - (value < 0);
}

}  // namespace

void CalcSaoEdgeStats_c(const u8* deblocked, ptrdiff_t stride, const u8* source, ptrdiff_t sourceStride, s32 width,
                        s32 height, ptrdiff_t neighbour, H265EncSaoClass* categories) {
    H265EncSaoClass shapes[5] = {};  // from a local minimum to a local maximum; the middle one is no category
    for (s32 y = 0; y < height; ++y, deblocked += stride, source += sourceStride)
        for (s32 x = 0; x < width; ++x) {
            const s32 sample = deblocked[x];
            H265EncSaoClass& shape =
                shapes[2 + Sign(sample - deblocked[x - neighbour]) + Sign(sample - deblocked[x + neighbour])];
            ++shape.count;
            shape.sum += source[x] - sample;
        }
    for (s32 i = 0; i < 4; ++i) {
        categories[i].count += shapes[i + i / 2].count;
        categories[i].sum += shapes[i + i / 2].sum;
    }
}

// Neighbouring samples mostly share their band: four tallies keep the additions from waiting for each other. A tally
// holds the sum above the 12 bits of the count.
void CalcSaoBandStats_c(const u8* deblocked, ptrdiff_t stride, const u8* source, ptrdiff_t sourceStride, s32 width,
                        s32 height, H265EncSaoClass* bands) {
    constexpr s32 kCountRange = 1 << 12;
    s32 tallies[4][kSaoBands] = {};
    for (s32 y = 0; y < height; ++y, deblocked += stride, source += sourceStride) {
        s32 x = 0;
        const auto add = [&](s32 i) {
            tallies[i][deblocked[x + i] / 8] += (source[x + i] - deblocked[x + i]) * kCountRange + 1;
        };
        for (; x + 4 <= width; x += 4)
            for (s32 i = 0; i < 4; ++i)
                add(i);
        for (s32 i = 0; x + i < width; ++i)
            add(i);
    }
    for (const auto& tally : tallies)
        for (s32 band = 0; band < kSaoBands; ++band) {
            bands[band].count += tally[band] & (kCountRange - 1);
            bands[band].sum += tally[band] >> 12;
        }
}

H265EncSaoStats H265EncCalcSAOStatsBlock_c(ConstPlane deblocked, ConstPlane source, s32 size, H265EncNDBFBlock open) {
    return GatherStats<CalcSaoEdgeStats_c>(deblocked, source, size, open, {});
}

H265EncSaoStats H265EncCalcSaoStatsCUOrg_c(ConstPlane deblocked, ConstPlane source, s32 size, H265EncNDBFBlock open,
                                           bool chroma) {
    return GatherStats<CalcSaoEdgeStats_c>(deblocked, source, size, open, chroma ? kChromaMargins : kLumaMargins);
}

}  // namespace orv::h265enc
