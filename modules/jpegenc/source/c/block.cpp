// Loads, transforms and quantises a block, in plain C++.
#include <algorithm>
#include <cstdlib>

#include "common/transform/forward_dct.h"
#include "jpegenc/include/jpeg_block.h"

namespace orv::jpegenc {

void JpegQuantizer::Set(s32 position, s32 value) {
    // Coefficients have 11 bits. The scale keeps the reciprocals of small quantisers below 16 bits; that of 1 would
    // still have 17, which one more in the rounding makes up for.
    const s32 factor = value <= 16 ? 16 : 1;
    const s32 numerator = (1 << 20) / factor;
    values[position] = static_cast<u8>(value);
    scale[position] = static_cast<u16>(factor);
    round[position] = static_cast<u16>(factor * (value / 2) + (value == 1));
    reciprocal[position] = static_cast<u16>(std::min((numerator + value - 1) / value, 65535));
}

void JpegEncLoadBlock_c(s16* block, const u8* samples, ptrdiff_t stride) {
    for (s32 y = 0; y < 8; ++y, samples += stride)
        for (s32 x = 0; x < 8; ++x)
            *block++ = static_cast<s16>(samples[x] - 128);
}

u64 JpegEncQuantize(s16* block, const JpegQuantizer& quantizer) {
    u64 nonzero = 0;
    for (s32 i = 0; i < 64; ++i) {
        const s32 scaled = std::abs(block[i]) * quantizer.scale[i] + quantizer.round[i];
        const s32 level = static_cast<s32>(static_cast<u32>(scaled) * quantizer.reciprocal[i] >> 20);
        block[i] = static_cast<s16>(block[i] < 0 ? -level : level);
        nonzero |= u64{level != 0} << i;
    }
    return nonzero;
}

u64 JpegEncBlock_c(const u8* samples, ptrdiff_t stride, const JpegQuantizer& quantizer, s16* levels) {
    JpegEncLoadBlock_c(levels, samples, stride);
    DCT8x8_c(levels);
    return JpegEncQuantize(levels, quantizer);
}

}  // namespace orv::jpegenc
