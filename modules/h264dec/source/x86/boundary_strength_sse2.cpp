// Boundary strengths of a whole macroblock side by side: vectors of 16 bytes like au8BsVer and au8BsHor, four segments
// for each of the four edges.
#include <cstring>

#include "common/simd/vectors.h"
#include "h264dec/include/kernel_forms.h"
#include "h264dec/source/common/edge_neighbours.h"

namespace orv::h264dec {
namespace {

using simd::Vector;

// The vectors of four blocks along an edge.
using MvLine = Vector;

template <s32 kOrder>
MvLine Pick(Vector a, Vector b) {
    return _mm_castps_si128(_mm_shuffle_ps(_mm_castsi128_ps(a), _mm_castsi128_ps(b), kOrder));
}

struct MvLines {
    MvLine line[5];  // behind each edge, the neighbour's first

    // Columns of blocks from left to right, or rows from top to bottom.
    template <bool kVertical>
    static MvLines Of(const H264DecMv* mvs, const H264DecMv* neighbour) {
        const auto quadrant = [](const H264DecMv* from, s32 q) { return simd::Load16(from + 4 * q); };
        const Vector q0 = quadrant(mvs, 0), q1 = quadrant(mvs, 1), q2 = quadrant(mvs, 2), q3 = quadrant(mvs, 3);
        constexpr s32 kEven = _MM_SHUFFLE(2, 0, 2, 0), kOdd = _MM_SHUFFLE(3, 1, 3, 1);
        if constexpr (kVertical)
            return {{Pick<kOdd>(quadrant(neighbour, 1), quadrant(neighbour, 3)), Pick<kEven>(q0, q2),
                     Pick<kOdd>(q0, q2), Pick<kEven>(q1, q3), Pick<kOdd>(q1, q3)}};
        else
            return {{_mm_unpackhi_epi64(quadrant(neighbour, 2), quadrant(neighbour, 3)), _mm_unpacklo_epi64(q0, q1),
                     _mm_unpackhi_epi64(q0, q1), _mm_unpacklo_epi64(q2, q3), _mm_unpackhi_epi64(q2, q3)}};
    }

    // 0xFF for each segment whose vectors lie within the limits.
    Vector Near(s32 verticalLimit) const {
        const Vector limit = _mm_set1_epi32(3 | (verticalLimit - 1) << 16), range = _mm_add_epi16(limit, limit);
        const auto excess = [&](s32 edge) {
            const Vector distance = _mm_subs_epi16(line[edge + 1], line[edge]);
            return _mm_subs_epu16(_mm_add_epi16(distance, limit), range);
        };
        const Vector zero = _mm_setzero_si128();
        return _mm_packs_epi16(_mm_cmpeq_epi16(_mm_packs_epi16(excess(0), excess(1)), zero),
                               _mm_cmpeq_epi16(_mm_packs_epi16(excess(2), excess(3)), zero));
    }
};

// Compares the pictures of the quadrants on both sides of edges 0 and 2; elsewhere they are the same.
struct RefRelation {
    Vector differ;  // 0xFF for each segment
    bool crossed;   // a pair uses the same pictures from exchanged lists
};

template <bool kVertical, bool kB>
RefRelation CompareRefs(const H264DecMbMotion& current, const H264DecMbMotion& neighbour) {
    bool crossed = false;
    const auto differ = [&](const H264DecMbMotion& p, s32 pQuadrant, s32 qQuadrant) -> u32 {
        const u64 p0 = p.au64RefPicL0[4 * pQuadrant], q0 = current.au64RefPicL0[4 * qQuadrant];
        if constexpr (!kB) return p0 != q0 ? 0xFFFF : 0;
        const u64 p1 = p.au64RefPicL1[4 * pQuadrant], q1 = current.au64RefPicL1[4 * qQuadrant];
        crossed |= ((p0 ^ q1) | (p1 ^ q0)) == 0;
        return ((p0 ^ q0) | (p1 ^ q1)) != 0 ? 0xFFFF : 0;
    };
    constexpr s32 kAcross = kVertical ? 1 : 2, kAlong = 3 - kAcross;
    const u32 outer = differ(neighbour, kAcross, 0) | differ(neighbour, 3, kAlong) << 16;
    const u32 inner = differ(current, 0, kAcross) | differ(current, kAlong, 3) << 16;
    return {_mm_set_epi32(0, static_cast<s32>(inner), 0, static_cast<s32>(outer)), crossed};
}

// 0xFF for each coded block, in the order of the strengths.
template <bool kVertical>
Vector CodedBlocks(u32 flags) {
    const u32 low = flags & 0xFF, high = flags >> 8;
    if constexpr (kVertical) {
        const Vector bits = _mm_setr_epi8(1, 4, 1, 4, 2, 8, 2, 8, 16, 64, 16, 64, 32, -128, 32, -128);
        const Vector spread = _mm_set1_epi32(static_cast<s32>(low * 0x0101 | high * 0x01010000));
        return _mm_cmpeq_epi8(_mm_and_si128(spread, bits), bits);
    } else {
        const Vector bits = _mm_setr_epi8(1, 2, 16, 32, 4, 8, 64, -128, 1, 2, 16, 32, 4, 8, 64, -128);
        const s32 upper = static_cast<s32>(low * 0x01010101), lower = static_cast<s32>(high * 0x01010101);
        return _mm_cmpeq_epi8(_mm_and_si128(_mm_set_epi32(lower, lower, upper, upper), bits), bits);
    }
}

// Strengths of an inter macroblock in one direction, its outer edge as if beside an inter macroblock of the same slice.
// False when a pair of blocks uses pictures from exchanged lists.
template <bool kVertical, bool kB>
bool InterStrengths(const H264DecSliceContext& context, u32 codedOutside, const H264DecMbMotion& neighbour,
                    u8* strengths) {
    const H264DecMBInfo& mb = *context.ptMBInfo;
    const H264DecMbMotion& current = *mb.ptMotion;
    const s32 verticalLimit = context.tPic.u8PicStructure == kFrame ? 4 : 2;
    const RefRelation refs = CompareRefs<kVertical, kB>(current, neighbour);
    if (kB && refs.crossed) return false;

    Vector near = MvLines::Of<kVertical>(current.atMvL0, neighbour.atMvL0).Near(verticalLimit);
    if constexpr (kB)
        near = _mm_and_si128(near, MvLines::Of<kVertical>(current.atMvL1, neighbour.atMvL1).Near(verticalLimit));
    const Vector moved = _mm_add_epi8(_mm_andnot_si128(refs.differ, near), _mm_set1_epi8(1));

    const Vector outside = _mm_cvtsi32_si128(static_cast<s32>(codedOutside)), zero = _mm_setzero_si128();
    const Vector behind = CodedBlocks<kVertical>(mb.u16LumaCodedFlags);
    const Vector before = _mm_or_si128(_mm_slli_si128(behind, 4), outside);
    const Vector coded = _mm_andnot_si128(_mm_cmpeq_epi8(_mm_or_si128(behind, before), zero), _mm_set1_epi8(2));
    const Vector edges = mb.u8Transform8x8Flag ? _mm_setr_epi32(-1, 0, -1, 0) : _mm_set1_epi8(-1);
    simd::Store16(strengths, _mm_and_si128(_mm_max_epu8(coded, moved), edges));
    return true;
}

// False when the neighbours need the general rules.
template <bool kVertical, bool kB>
bool DirectionStrengths(const H264DecSliceContext& context, const H264DecMbNbInfo* neighbour, ptrdiff_t motionOffset,
                        u8* strengths) {
    const H264DecMBInfo& mb = *context.ptMBInfo;
    const bool interNeighbour = neighbour && !IsIntra(neighbour->s8MbType);
    if (interNeighbour && neighbour->u16SliceNum != context.ptCurMbNb->u16SliceNum) return false;
    const H264DecMbMotion& motion = interNeighbour ? mb.ptMotion[motionOffset] : *mb.ptMotion;
    const u32 coded = interNeighbour ? CodedEdgeBlocks(*neighbour, kVertical ? 1 : 2, 3) : 0;
    if (!InterStrengths<kVertical, kB>(context, coded, motion, strengths)) return false;
    if (!interNeighbour) {
        const bool strong = kVertical || context.tPic.u8PicStructure == kFrame;
        std::memset(strengths, !neighbour ? 0 : strong ? 4 : 3, 4);
    }
    return true;
}

void IntraStrengths(const H264DecSliceContext& context, const EdgeNeighbours& neighbours) {
    H264DecMBInfo& mb = *context.ptMBInfo;
    const Vector inner = mb.u8Transform8x8Flag ? _mm_setr_epi32(0, 0, 0x03030303, 0)
                                               : _mm_setr_epi32(0, 0x03030303, 0x03030303, 0x03030303);
    const s32 top = context.tPic.u8PicStructure == kFrame ? 0x04040404 : 0x03030303;
    simd::Store16(mb.au8BsVer, _mm_or_si128(inner, _mm_cvtsi32_si128(neighbours.left ? 0x04040404 : 0)));
    simd::Store16(mb.au8BsHor, _mm_or_si128(inner, _mm_cvtsi32_si128(neighbours.top ? top : 0)));
}

template <bool kB>
void GetStrength(H264DecSliceContext& context) {
    H264DecMBInfo& mb = *context.ptMBInfo;
    const EdgeNeighbours neighbours(context);
    AverageEdgeQps(mb, neighbours);
    if (IsIntra(mb.s8MbType)) return IntraStrengths(context, neighbours);
    // Inside a quadrant both lists may name one picture, which only the general rules look at.
    if ((kB && mb.u8Split4x4) || !DirectionStrengths<true, kB>(context, neighbours.left, -1, mb.au8BsVer) ||
        !DirectionStrengths<false, kB>(context, neighbours.top, -context.tPic.l32MotionPitch, mb.au8BsHor))
        H264DecGetStrength_c(context);
}

}  // namespace

void H264DecGetStrengthP_sse2(H264DecSliceContext& context) {
    GetStrength<false>(context);
}

void H264DecGetStrengthB_sse2(H264DecSliceContext& context) {
    GetStrength<true>(context);
}

}  // namespace orv::h264dec
