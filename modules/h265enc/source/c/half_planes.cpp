// The half-sample planes: whole rows are blocks as wide as their stride.
#include "h265enc/include/kernel_forms.h"

namespace orv::h265enc {

using namespace h265;

void H265EncFrameFilterYHor_c(s16* dst, const u8* src, ptrdiff_t stride, s32 rows) {
    // The stride doubles as the width, so the borders are filtered too. At the ends of a row the
    // taps reach into the adjoining rows, so samples before the first row and after the last must
    // be readable.
    FilterToIntermediate<kLumaTaps>(dst, stride, src, stride, static_cast<s32>(stride), rows, kHalfSample);
}

void H265EncFrameFilterYMC_c(u8* dst, const u8* src, ptrdiff_t stride, s32 rows) {
    FilterSamples<kLumaTaps>(dst, stride, src, stride, static_cast<s32>(stride), rows, kHalfSample, true);
}

void H265EncFrameFilterYVer_c(u8* dst, const s16* src, ptrdiff_t stride, s32 rows) {
    // The vertical taps need intermediate rows above and below those written, so the horizontal
    // pass must have covered them beforehand.
    FilterIntermediate<kLumaTaps>(dst, stride, src, stride, static_cast<s32>(stride), rows, kHalfSample);
}

void H265EncFrameFilterCopyVer_c(u8* dst, const s16* src, ptrdiff_t stride, s32 rows) {
    RoundIntermediate(dst, stride, src, stride, static_cast<s32>(stride), rows);
}

}  // namespace orv::h265enc
