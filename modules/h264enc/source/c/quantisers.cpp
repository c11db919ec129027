// Portable quantisers and dequantisers.
#include <algorithm>
#include <cstdlib>

#include "common/base/arithmetic.h"
#include "h264enc/include/portable_kernels.h"

namespace orv::h264enc {
namespace {

// Turns transform coefficients into levels in place, and levels back into coefficients. Quantise
// works on magnitudes and puts the sign back afterwards, so opposite inputs give opposite levels.
// The quantisers return true when every level came out zero, which they learn by gathering the
// bits of all levels in one variable. DC values have their own pair of paths, which use just the
// first scale or step, as they all come from the same position of their blocks.
template <s32 kCount>
bool Quantise(s16* coeff, const Quantiser<kCount>& quantiser) {
    s32 any = 0;
    for (s32 i = 0; i < kCount; ++i) {
        const s32 level = (std::abs(coeff[i]) * quantiser.scale[i] + quantiser.rounding) >> quantiser.shift;
        coeff[i] = static_cast<s16>(coeff[i] < 0 ? -level : level);
        any |= level;
    }
    return any == 0;
}

template <s32 kCount>
bool QuantiseDc(s16* dc, const Quantiser4x4& quantiser) {
    s32 any = 0;
    for (s32 i = 0; i < kCount; ++i) {
        // DC uses its own rounding and one more bit of shift. The limit is applied to the
        // magnitude, before the sign, so it holds for both signs alike.
        const s32 level = std::min(
            (std::abs(dc[i]) * quantiser.scale[0] + quantiser.dcRounding) >> (quantiser.shift + 1), kMaxDcLevel);
        dc[i] = static_cast<s16>(dc[i] < 0 ? -level : level);
        any |= level;
    }
    return any == 0;
}

}  // namespace

bool H264Quant4x4_c(s16* coeff, const Quantiser4x4& quantiser) {
    return Quantise(coeff, quantiser);
}

bool H264Quant8x8_c(s16* coeff, const Quantiser4x4& quantiser) {
    bool allZero = true;
    // The compound assignment still runs the call after a nonzero block; a short-circuiting &&
    // would leave later blocks unquantised.
    for (s32 block = 0; block < 4; ++block)
        allZero &= Quantise(coeff + 16 * block, quantiser);
    return allZero;
}

bool H264Quant8x8I8_c(s16* coeff, const Quantiser8x8& quantiser) {
    return Quantise(coeff, quantiser);
}

bool H264DCQuant2x2_c(s16* coeff, const Quantiser4x4& quantiser) {
    return QuantiseDc<4>(coeff, quantiser);
}

bool H264DCQuant4x4_c(s16* coeff, const Quantiser4x4& quantiser) {
    return QuantiseDc<16>(coeff, quantiser);
}

// Works value by value, so out may be the same array as levels.
void H264Dequant4x4_c(const s16* levels, s16* out, const Quantiser4x4& quantiser) {
    for (s32 i = 0; i < 16; ++i)
        out[i] = static_cast<s16>(levels[i] * quantiser.step[i]);
}

void H264Dequant8x8_c(const s16* levels, s16* out, const Quantiser4x4& quantiser) {
    for (s32 block = 0; block < 4; ++block)
        H264Dequant4x4_c(levels + 16 * block, out + 16 * block, quantiser);
}

void H264Dequant8x8I8_c(const s16* levels, s16* out, const Quantiser8x8& quantiser) {
    // Rounds to nearest while dropping two bits: level 3 with step 21 gives 63, and 65 >> 2 is 16.
    for (s32 i = 0; i < 64; ++i)
        out[i] = ClipS16((levels[i] * quantiser.step[i] + 2) >> 2);
}

void H264DCDequant2x2_c(const s16* levels, s16* out, const Quantiser4x4& quantiser) {
    // Halves without rounding, towards minus infinity: a product of 39 becomes 19, and -39 becomes
    // -20.
    for (s32 i = 0; i < 4; ++i)
        out[i] = static_cast<s16>((levels[i] * quantiser.step[0]) >> 1);
}

void H264DCDequant4x4_c(const s16* levels, s16* out, const Quantiser4x4& quantiser) {
    for (s32 i = 0; i < 16; ++i)
        out[i] = static_cast<s16>((levels[i] * quantiser.step[0] + 2) >> 2);
}

}  // namespace orv::h264enc
