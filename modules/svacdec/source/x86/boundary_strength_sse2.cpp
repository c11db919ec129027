// Boundary strengths with one 16-bit lane for each side of an 8x8 block: first the left sides of blocks 0 to 3, then
// their upper sides.
#include "common/simd/vectors.h"
#include "svacdec/include/edge_quantisers.h"
#include "svacdec/include/kernel_forms.h"

namespace orv::svacdec {
namespace {

using simd::Vector;

// Not 0 in the 32-bit lanes whose vectors differ by a whole sample or more.
Vector FarApart(Vector a, Vector b) {
    return _mm_srli_epi16(_mm_subs_epi16(_mm_max_epi16(a, b), _mm_min_epi16(a, b)), 2);
}

u32 References(const SVACDecListMotion& motion) {
    u32 four;
    std::memcpy(&four, motion.as8Ref, sizeof four);
    return four;
}

// All ones where the blocks on both sides move alike.
Vector SameMotion(const SVACDecListMotion& own, const SVACDecListMotion& left, const SVACDecListMotion& top) {
    const Vector mv = simd::Load16(own.atMv);
    const Vector leftMv = _mm_or_si128(_mm_srli_epi64(simd::Load16(left.atMv), 32), _mm_slli_epi64(mv, 32));
    const Vector topMv = _mm_unpacklo_epi64(simd::Load8(top.atMv + 2), mv);
    const u32 ref = References(own);
    const u32 leftRef = (References(left) >> 8 & 0x00FF00FF) | (ref << 8 & 0xFF00FF00);
    const u32 topRef = References(top) >> 16 | ref << 16;
    const Vector otherRef = _mm_unpacklo_epi32(_mm_cvtsi32_si128(static_cast<s32>(ref ^ leftRef)),
                                               _mm_cvtsi32_si128(static_cast<s32>(ref ^ topRef)));
    const Vector otherMv = _mm_packs_epi32(FarApart(mv, leftMv), FarApart(mv, topMv));
    return _mm_cmpeq_epi16(_mm_or_si128(simd::LowWords(otherRef), otherMv), _mm_setzero_si128());
}

// All ones in the lanes whose bit is set.
Vector Lanes(u32 bits) {
    const Vector each = _mm_setr_epi16(1, 2, 4, 8, 16, 32, 64, 128);
    return _mm_cmpeq_epi16(_mm_and_si128(_mm_set1_epi16(static_cast<s16>(bits)), each), each);
}

}  // namespace

void SVACDecGetStrength_sse2(SVACDecSliceContext& context) {
    constexpr u32 kLeftEdge = 0b0000'0101, kTopEdge = 0b0011'0000;  // the lanes on the macroblock's outline
    const SVACDecMbNbInfo &own = *context.ptCurMbNb, &left = *context.ptLeftMbNb, &top = *context.ptTopMbNb;
    const bool intra = IsIntra(own.u8MbType);
    const u32 cbp = intra ? kCbpLuma : own.u8Cbp & kCbpLuma;
    // For each block: it has a residual, or the one to its left, or above it, has.
    const u32 codedLeft = cbp | (left.u8Cbp >> 1 & 0b0101) | (cbp << 1 & 0b1010);
    const u32 codedTop = cbp | (top.u8Cbp >> 2 & 0b0011) | (cbp << 2 & 0b1100);
    const u32 strong = (intra | IsIntra(left.u8MbType)) * kLeftEdge | (intra | IsIntra(top.u8MbType)) * kTopEdge;
    const u32 missing = !(context.u8NbAvail & kNbLeft) * kLeftEdge | !(context.u8NbAvail & kNbTop) * kTopEdge;

    // Both bytes of a lane hold the strength: a side has two parts.
    const Vector same = SameMotion(own.tMotion.atList[0], left.tMotion.atList[0], top.tMotion.atList[0]);
    Vector sides = _mm_andnot_si128(same, simd::Bytes(kMotionEdge));
    sides = _mm_max_epu8(sides, _mm_and_si128(Lanes(codedLeft | codedTop << 4), simd::Bytes(kResidualEdge)));
    sides = _mm_or_si128(sides, _mm_and_si128(Lanes(strong), simd::Bytes(kStrongEdge)));
    sides = _mm_shufflelo_epi16(_mm_andnot_si128(Lanes(missing), sides), _MM_SHUFFLE(3, 1, 2, 0));

    const Vector between = _mm_set1_epi32(own.u8MbType == kMbIntra4x4 ? 0x01010101 * kResidualEdge : 0);
    simd::Store16(context.ptMBInfo->u8BsVer, _mm_unpacklo_epi32(sides, between));
    simd::Store16(context.ptMBInfo->u8BsHor, _mm_unpackhi_epi32(sides, between));
    SetEdgeQuantisers(context);
}

}  // namespace orv::svacdec
