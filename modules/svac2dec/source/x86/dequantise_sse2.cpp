// Dequantisation
#include "common/simd/vectors.h"
#include "svac2dec/include/kernel_forms.h"

namespace orv::svac2dec {
namespace {

using namespace simd;

template <s32 kSide>
void SVAC2DecDeQuant_sse2(s16* coefs, const s16* dcAndAc, s32 shift) {
    const Vector ac = _mm_set1_epi16(dcAndAc[1]), bits = _mm_cvtsi32_si128(shift);
    // Only the very first lane takes the DC step; the loop goes on with the AC step after one
    // vector.
    Vector steps = _mm_insert_epi16(ac, dcAndAc[0], 0);
    for (s32 i = 0; i < kSide * kSide; i += 8, steps = ac) {
        const Vector levels = LoadAligned16(coefs + i), sign = _mm_srai_epi16(levels, 15);
        // Shifting magnitudes rounds towards zero: level -3 with step 5 and shift 1 gives -7,
        // where shifting -15 would give -8.
        const Vector magnitudes = _mm_sub_epi16(_mm_xor_si128(levels, sign), sign);
        const Vector low = _mm_mullo_epi16(magnitudes, steps), high = _mm_mulhi_epi16(magnitudes, steps);
        // The halves of the products are joined to 32 bits for the shift, and packing saturates
        // what exceeds 16 bits.
        const Vector products = _mm_packs_epi32(_mm_sra_epi32(_mm_unpacklo_epi16(low, high), bits),
                                                _mm_sra_epi32(_mm_unpackhi_epi16(low, high), bits));
        Store16(coefs + i, _mm_sub_epi16(_mm_xor_si128(products, sign), sign));
    }
}

}  // namespace

void InstallDequantisersSse2(SVAC2DecKernelTable& table) {
    table.SVAC2DecDeQuant32x32 = SVAC2DecDeQuant_sse2<32>;
    table.SVAC2DecDeQuant16x16 = SVAC2DecDeQuant_sse2<16>;
    table.SVAC2DecDeQuant8x8 = SVAC2DecDeQuant_sse2<8>;
    table.SVAC2DecDeQuant4x4 = SVAC2DecDeQuant_sse2<4>;
}

}  // namespace orv::svac2dec
