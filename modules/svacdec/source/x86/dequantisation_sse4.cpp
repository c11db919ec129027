// Dequantisation with the 32-bit products of SSE4.1.
#include <smmintrin.h>

#include "common/simd/vectors.h"
#include "svacdec/include/kernel_forms.h"
#include "svacdec/include/qp_tables.h"

namespace orv::svacdec {
namespace {

using simd::Vector;

// Scales a block's coefficients in place, four at a time. The quantiser's remainder picks a row of
// factors and its quotient the left shift, so each further kQpClasses steps double the result. The
// coefficients must be 16-byte aligned.
template <s32 kSize>
void Dequantise(s32* coeff, const s32 (&scales)[kQpClasses][16], s32 lumaQp, bool chroma) {
    const u32 qp = chroma ? kChromaQp[lumaQp] : lumaQp;
    const Vector shift = _mm_cvtsi32_si128(static_cast<s32>(qp / kQpClasses));
    for (s32 row = 0; row < 4; ++row) {
        const Vector scale = _mm_sll_epi32(simd::Load16(scales[qp % kQpClasses] + 4 * row), shift);
        for (s32 y = row; y < kSize; y += 4)
            for (s32 at = y * kSize; at < (y + 1) * kSize; at += 4)
                simd::Store16(coeff + at, _mm_mullo_epi32(scale, simd::LoadAligned16(coeff + at)));
    }
}

}  // namespace

void SVACDecDequant8x8_sse4(s32* coeff, s32 qp, bool chroma) {
    Dequantise<8>(coeff, kScale8x8, qp, chroma);
}

void SVACDecDequant4x4_sse4(s32* coeff, s32 qp, bool chroma) {
    Dequantise<4>(coeff, kScale4x4, qp, chroma);
}

}  // namespace orv::svacdec
