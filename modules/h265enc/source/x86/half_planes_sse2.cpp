// The half-sample planes, row after row. The filter of half a sample is symmetric, so mirrored rows are added first.
#include "common/h265/interpolation_simd.h"
#include "h265enc/include/kernel_forms.h"

namespace orv::h265enc {

using namespace h265;

// Reads from three rows above each output row to four rows below it, so those rows must exist
// around the plane.
void H265EncFrameFilterYVer_sse2(u8* dst, const s16* src, ptrdiff_t stride, s32 rows) {
    constexpr const s8* kTaps = kLumaFilter[kHalfSample];
    const auto eight = [=](const s16* in) {
        const auto mirrored = [=](s32 k) {
            // k = 0 adds rows -3 and 4, k = 3 adds rows 0 and 1; four factors then serve eight
            // taps.
            return _mm_add_epi16(Load16(in + (k - 3) * stride), Load16(in + (4 - k) * stride));
        };
        const Wide outer = Wide::Pairs(mirrored(0), mirrored(1)).Times(FactorPair(kTaps[0], kTaps[1]));
        const Wide inner = Wide::Pairs(mirrored(2), mirrored(3)).Times(FactorPair(kTaps[2], kTaps[3]));
        return IntermediateToSamples((outer + inner).Shifted(6));
    };
    // The plane is one run of rows * stride samples, and that product must be a multiple of 16 for
    // the last store to end with it.
    for (ptrdiff_t i = 0; i < rows * stride; i += 16)
        Store16(dst + i, _mm_packus_epi16(eight(src + i), eight(src + i + 8)));
}

// Needs no neighbouring rows: the intermediate values are only rounded back to samples.
void H265EncFrameFilterCopyVer_sse2(u8* dst, const s16* src, ptrdiff_t stride, s32 rows) {
    const auto eight = [](const s16* in) { return IntermediateToSamples(Load16(in)); };
    for (ptrdiff_t i = 0; i < rows * stride; i += 16)
        Store16(dst + i, _mm_packus_epi16(eight(src + i), eight(src + i + 8)));
}

}  // namespace orv::h265enc
