// Vector forms of the quantisers and dequantisers.
#pragma once

#include "h264enc/source/x86/simd_tools.h"

namespace orv::h264enc {
namespace {

inline Vector WithSigns(Vector magnitudes, Vector of) {
#ifdef __SSSE3__
    return _mm_sign_epi16(magnitudes, of);
#else
    const Vector negative = _mm_srai_epi16(of, 15);
    return _mm_sub_epi16(_mm_xor_si128(magnitudes, negative), negative);
#endif
}

inline Vector LevelMagnitudes(Vector coeff, Vector scale, s32 rounding, s32 shift) {
    const Vector magnitudes = Magnitudes(coeff);
    const Vector low = _mm_mullo_epi16(magnitudes, scale), high = _mm_mulhi_epu16(magnitudes, scale);
    const auto round = [&](Vector products) {
        return _mm_srl_epi32(_mm_add_epi32(products, _mm_set1_epi32(rounding)), _mm_cvtsi32_si128(shift));
    };
    return _mm_packs_epi32(round(_mm_unpacklo_epi16(low, high)), round(_mm_unpackhi_epi16(low, high)));
}

// Most blocks lie within the dead zone, which a comparison finds out.
template <s32 kTotal, s32 kCount>
bool Quantise(s16* coeff, const Quantiser<kCount>& quantiser) {
    Vector beyond = _mm_setzero_si128();
    for (s32 i = 0; i < kTotal; i += 8)
        beyond = _mm_or_si128(beyond, _mm_cmpgt_epi16(Magnitudes(LoadAligned16(coeff + i)),
                                                      LoadAligned16(quantiser.deadZone + i % kCount)));
    if (_mm_movemask_epi8(beyond) == 0) {
        for (s32 i = 0; i < kTotal; i += 8)
            Store16(coeff + i, beyond);
        return true;
    }
    const s32 rounding = quantiser.rounding, shift = quantiser.shift;
    for (s32 i = 0; i < kTotal; i += 8) {
        const Vector values = LoadAligned16(coeff + i);
        Store16(
            coeff + i,
            WithSigns(LevelMagnitudes(values, LoadAligned16(quantiser.scale + i % kCount), rounding, shift), values));
    }
    return false;
}

bool H264DCQuant2x2(s16* coeff, const Quantiser4x4& quantiser) {
    const Vector values = Load8(coeff);
    const Vector levels =
        LevelMagnitudes(values, _mm_set1_epi16(quantiser.scale[0]), quantiser.dcRounding, quantiser.shift + 1);
    Store8(coeff, WithSigns(_mm_min_epi16(levels, _mm_set1_epi16(kMaxDcLevel)), values));
    return AllZero(levels);
}

template <s32 kTotal>
void Dequantise4x4(const s16* levels, s16* out, const Quantiser4x4& quantiser) {
    const Vector steps[2] = {LoadAligned16(quantiser.step), LoadAligned16(quantiser.step + 8)};
    for (s32 i = 0; i < kTotal / 8; ++i)
        Store16(out + 8 * i, _mm_mullo_epi16(LoadAligned16(levels + 8 * i), steps[i % 2]));
}

void H264Dequant8x8I8(const s16* levels, s16* out, const Quantiser8x8& quantiser) {
    const auto round = [](Vector products) { return _mm_srai_epi32(_mm_add_epi32(products, _mm_set1_epi32(2)), 2); };
    for (s32 i = 0; i < 64; i += 8) {
        const Vector values = LoadAligned16(levels + i), steps = LoadAligned16(quantiser.step + i);
        const Vector low = _mm_mullo_epi16(values, steps), high = _mm_mulhi_epi16(values, steps);
        Store16(out + i, _mm_packs_epi32(round(_mm_unpacklo_epi16(low, high)), round(_mm_unpackhi_epi16(low, high))));
    }
}

void InstallQuantisers(H264EncKernelTable& table) {
    table.H264Quant4x4 = Quantise<16, 16>;
    table.H264Quant8x8 = Quantise<64, 16>;
    table.H264Quant8x8I8 = Quantise<64, 64>;
    table.H264DCQuant2x2 = H264DCQuant2x2;
    table.H264Dequant4x4 = Dequantise4x4<16>;
    table.H264Dequant8x8 = Dequantise4x4<64>;
    table.H264Dequant8x8I8 = H264Dequant8x8I8;
}

}  // namespace
}  // namespace orv::h264enc
