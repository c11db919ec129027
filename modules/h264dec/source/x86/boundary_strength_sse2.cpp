// Boundary strengths of a whole macroblock side by side: vectors of 16 bytes like au8BsVer and au8BsHor, four segments
// for each of the four edges.
#include <cstring>

#include "common/simd/vectors.h"
#include "h264dec/include/kernel_forms.h"
#include "h264dec/source/common/edge_neighbours.h"

namespace orv::h264dec {
namespace {

using simd::Vector;

// The motion vectors of four blocks along an edge: of a column of blocks, or of a row.
using MvLine = Vector;

template <s32 kOrder>
MvLine Pick(Vector a, Vector b) {
    return _mm_castps_si128(_mm_shuffle_ps(_mm_castsi128_ps(a), _mm_castsi128_ps(b), kOrder));
}

inline Vector Quadrant(const H264DecMv* mvs, s32 quadrant) {
    return simd::Load16(mvs + 4 * quadrant);
}

// The last column or row of a macroblock.
template <bool kVertical>
MvLine LastLine(const H264DecMv* mvs) {
    if constexpr (kVertical)
        return Pick<_MM_SHUFFLE(3, 1, 3, 1)>(Quadrant(mvs, 1), Quadrant(mvs, 3));
    else
        return _mm_unpackhi_epi64(Quadrant(mvs, 2), Quadrant(mvs, 3));
}

class MvLimits {
 public:
    explicit MvLimits(const H264DecSliceContext& context)
        : limit_(_mm_set1_epi32(context.tPic.l32CurPicStruct == kFrame ? 0x00030003 : 0x00010003)),
          range_(_mm_add_epi16(limit_, limit_)) {}

    // Two words for each block, 0 where its vectors lie within the limits.
    Vector Excess(MvLine a, MvLine b) const {
        return _mm_subs_epu16(_mm_add_epi16(_mm_subs_epi16(a, b), limit_), range_);
    }

 private:
    Vector limit_, range_;
};

// Bytes that are 0xFF for each segment whose excess is 0, for four edges.
inline Vector Near(Vector excess0, Vector excess1, Vector excess2, Vector excess3) {
    const Vector zero = _mm_setzero_si128();
    return _mm_packs_epi16(_mm_cmpeq_epi16(_mm_packs_epi16(excess0, excess1), zero),
                           _mm_cmpeq_epi16(_mm_packs_epi16(excess2, excess3), zero));
}

// The inner edges; edge 0 comes out near.
template <bool kVertical>
Vector NearInside(const H264DecMv* mvs, const MvLimits& limits) {
    const Vector q0 = Quadrant(mvs, 0), q1 = Quadrant(mvs, 1), q2 = Quadrant(mvs, 2), q3 = Quadrant(mvs, 3);
    constexpr s32 kEven = _MM_SHUFFLE(2, 0, 2, 0), kOdd = _MM_SHUFFLE(3, 1, 3, 1);
    const MvLine line0 = kVertical ? Pick<kEven>(q0, q2) : _mm_unpacklo_epi64(q0, q1);
    const MvLine line1 = kVertical ? Pick<kOdd>(q0, q2) : _mm_unpackhi_epi64(q0, q1);
    const MvLine line2 = kVertical ? Pick<kEven>(q1, q3) : _mm_unpacklo_epi64(q2, q3);
    const MvLine line3 = kVertical ? Pick<kOdd>(q1, q3) : _mm_unpackhi_epi64(q2, q3);
    return Near(_mm_setzero_si128(), limits.Excess(line1, line0), limits.Excess(line2, line1),
                limits.Excess(line3, line2));
}

// The outer edge; the others come out near.
template <bool kVertical>
Vector NearOutside(const H264DecMv* mvs, const H264DecMv* neighbour, const MvLimits& limits) {
    const Vector q0 = Quadrant(mvs, 0);
    const MvLine first =
        kVertical ? Pick<_MM_SHUFFLE(2, 0, 2, 0)>(q0, Quadrant(mvs, 2)) : _mm_unpacklo_epi64(q0, Quadrant(mvs, 1));
    const Vector zero = _mm_setzero_si128();
    return Near(limits.Excess(first, LastLine<kVertical>(neighbour)), zero, zero, zero);
}

// Compares the pictures that quadrants on both sides of an edge refer to.
template <bool kB>
struct RefComparison {
    bool crossed = false;  // a pair uses the same pictures from exchanged lists

    // The two segments of a quadrant: 0xFF where the pictures differ.
    u32 Differ(const H264DecMbMotion& p, s32 pQuadrant, const H264DecMbMotion& q, s32 qQuadrant) {
        const u64 p0 = p.au64RefPicL0[pQuadrant], q0 = q.au64RefPicL0[qQuadrant];
        if constexpr (!kB) return p0 != q0 ? 0xFFFF : 0;
        const u64 p1 = p.au64RefPicL1[pQuadrant], q1 = q.au64RefPicL1[qQuadrant];
        crossed |= ((p0 ^ q1) | (p1 ^ q0)) == 0;
        return ((p0 ^ q0) | (p1 ^ q1)) != 0 ? 0xFFFF : 0;
    }
};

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

// Strengths of an inter macroblock in one direction. `neighbour` is null when the outer edge is not filtered. False
// when only the general rules can tell.
template <bool kVertical, bool kB>
bool DirectionStrengths(const H264DecSliceContext& context, const H264DecMbNbInfo* neighbour, ptrdiff_t motionOffset,
                        u8* strengths) {
    constexpr s32 kAcross = kVertical ? 1 : 2, kAlong = 3 - kAcross;  // quadrants beside the first one
    const H264DecMBInfo& mb = *context.ptMBInfo;
    const H264DecMbMotion& motion = *mb.ptMotion;
    const MvLimits limits(context);
    const bool beside = neighbour && !IsIntra(neighbour->s8MbType);
    RefComparison<kB> refs;
    Vector near = _mm_set1_epi8(-1), behind = _mm_setzero_si128(), coded = behind;
    u32 differ0 = 0, differ2 = 0;

    if (beside) {
        const H264DecMbMotion& other = mb.ptMotion[motionOffset];
        differ0 = refs.Differ(other, kAcross, motion, 0) | refs.Differ(other, 3, motion, kAlong) << 16;
        near = NearOutside<kVertical>(motion.atMvL0, other.atMvL0, limits);
        if constexpr (kB) near = _mm_and_si128(near, NearOutside<kVertical>(motion.atMvL1, other.atMvL1, limits));
        coded = _mm_cvtsi32_si128(static_cast<s32>(CodedEdgeBlocks(*neighbour, kVertical)));
    }
    if (mb.s8MbType > kMb16x16Bi) {
        differ2 = refs.Differ(motion, 0, motion, kAcross) | refs.Differ(motion, kAlong, motion, 3) << 16;
        near = _mm_and_si128(near, NearInside<kVertical>(motion.atMvL0, limits));
        if constexpr (kB) near = _mm_and_si128(near, NearInside<kVertical>(motion.atMvL1, limits));
    }
    if (refs.crossed) return false;
    if (mb.u16LumaCodedFlags) {
        behind = CodedBlocks<kVertical>(mb.u16LumaCodedFlags);
        coded = _mm_or_si128(_mm_or_si128(behind, coded), _mm_slli_si128(behind, 4));
    }

    const Vector differ = _mm_set_epi32(0, static_cast<s32>(differ2), 0, static_cast<s32>(differ0));
    const Vector moved = _mm_add_epi8(_mm_andnot_si128(differ, near), _mm_set1_epi8(1));
    const Vector two = _mm_andnot_si128(_mm_cmpeq_epi8(coded, _mm_setzero_si128()), _mm_set1_epi8(2));
    const Vector edges = mb.u8Transform8x8Flag ? _mm_setr_epi32(-1, 0, -1, 0) : _mm_set1_epi8(-1);
    simd::Store16(strengths, _mm_and_si128(_mm_max_epu8(two, moved), edges));
    if (!beside) {
        const bool strong = kVertical || context.tPic.l32CurPicStruct == kFrame;
        std::memset(strengths, !neighbour ? 0 : strong ? 4 : 3, 4);
    }
    return true;
}

// The most frequent case: a macroblock without coefficients that moves as a whole, behind inter macroblocks of its own
// slice. Only the outer edges can have strengths. False for all other cases.
template <bool kB>
[[gnu::always_inline]] inline bool StillStrengths(const H264DecSliceContext& context) {
    constexpr u32 kBoth = kNbLeft | kNbTop;
    H264DecMBInfo& mb = *context.ptMBInfo;
    const EdgeNeighbours neighbours(context.ptLeftMbNb, context.ptTopMbNb);
    if ((mb.s8MbType > kMb16x16Bi) | mb.u16LumaCodedFlags | (~context.u8MbAvail & kBoth) |
        IsIntra(neighbours.left->s8MbType | neighbours.top->s8MbType))
        return false;
    const H264DecMbMotion& motion = *mb.ptMotion;
    const H264DecMbMotion& left = mb.ptMotion[-1];
    const H264DecMbMotion& top = mb.ptMotion[-context.tPic.l32MotionStorePitch];
    const MvLimits limits(context);
    RefComparison<kB> refs;
    const u32 differLeft = refs.Differ(left, 1, motion, 0) | refs.Differ(left, 3, motion, 0) << 16;
    const u32 differTop = refs.Differ(top, 2, motion, 0) | refs.Differ(top, 3, motion, 0) << 16;
    if (refs.crossed) return false;
    const auto near = [&](const H264DecMv* mvs, const H264DecMv* leftMvs, const H264DecMv* topMvs) {
        const MvLine all = simd::Load16(mvs);
        const Vector zero = _mm_setzero_si128();
        return Near(limits.Excess(all, LastLine<true>(leftMvs)), limits.Excess(all, LastLine<false>(topMvs)), zero,
                    zero);
    };
    Vector alike = near(motion.atMvL0, left.atMvL0, top.atMvL0);
    if constexpr (kB) alike = _mm_and_si128(alike, near(motion.atMvL1, left.atMvL1, top.atMvL1));

    const auto pair = [](u32 first, u32 second) {
        return _mm_unpacklo_epi32(_mm_cvtsi32_si128(static_cast<s32>(first)),
                                  _mm_cvtsi32_si128(static_cast<s32>(second)));
    };
    const Vector coded = pair(CodedEdgeBlocks(*neighbours.left, true), CodedEdgeBlocks(*neighbours.top, false));
    const Vector moved = _mm_add_epi8(_mm_andnot_si128(pair(differLeft, differTop), alike), _mm_set1_epi8(1));
    const Vector two = _mm_andnot_si128(_mm_cmpeq_epi8(coded, _mm_setzero_si128()), _mm_set1_epi8(2));
    const Vector strengths = _mm_max_epu8(two, moved);
    simd::Store16(mb.au8BsVer, _mm_and_si128(strengths, _mm_setr_epi32(-1, 0, 0, 0)));
    simd::Store16(mb.au8BsHor, _mm_srli_si128(_mm_slli_si128(strengths, 8), 12));
    if ((_mm_movemask_epi8(_mm_cmpeq_epi8(strengths, _mm_setzero_si128())) & 0xFF) != 0xFF)
        AverageEdgeQps(mb, neighbours);
    return true;
}

template <bool kB>
bool InterStrengths(const H264DecSliceContext& context, const EdgeNeighbours& neighbours) {
    H264DecMBInfo& mb = *context.ptMBInfo;
    return DirectionStrengths<true, kB>(context, neighbours.left, -1, mb.au8BsVer) &&
           DirectionStrengths<false, kB>(context, neighbours.top, -context.tPic.l32MotionStorePitch, mb.au8BsHor);
}

void IntraStrengths(const H264DecSliceContext& context, const EdgeNeighbours& neighbours) {
    H264DecMBInfo& mb = *context.ptMBInfo;
    const Vector inner = mb.u8Transform8x8Flag ? _mm_setr_epi32(0, 0, 0x03030303, 0)
                                               : _mm_setr_epi32(0, 0x03030303, 0x03030303, 0x03030303);
    const s32 top = context.tPic.l32CurPicStruct == kFrame ? 0x04040404 : 0x03030303;
    simd::Store16(mb.au8BsVer, _mm_or_si128(inner, _mm_cvtsi32_si128(neighbours.left ? 0x04040404 : 0)));
    simd::Store16(mb.au8BsHor, _mm_or_si128(inner, _mm_cvtsi32_si128(neighbours.top ? top : 0)));
}

[[gnu::noinline]] void AnyStrengthsP(H264DecSliceContext& context) {
    const EdgeNeighbours neighbours(context);
    AverageEdgeQps(*context.ptMBInfo, neighbours);
    if (IsIntra(context.ptMBInfo->s8MbType)) return IntraStrengths(context, neighbours);
    // A neighbour in another slice may use both lists.
    const u16 slice = context.ptCurMbNb->u16SliceNum;
    const auto elsewhere = [&](const H264DecMbNbInfo* neighbour) {
        return neighbour && neighbour->u16SliceNum != slice;
    };
    if (!elsewhere(neighbours.left) && !elsewhere(neighbours.top))
        InterStrengths<false>(context, neighbours);
    else if (!InterStrengths<true>(context, neighbours))
        H264DecGetStrength_c(context);
}

[[gnu::noinline]] void AnyStrengthsB(H264DecSliceContext& context) {
    const EdgeNeighbours neighbours(context);
    AverageEdgeQps(*context.ptMBInfo, neighbours);
    if (IsIntra(context.ptMBInfo->s8MbType)) return IntraStrengths(context, neighbours);
    // Inside a quadrant both lists may name one picture, which only the general rules look at.
    if (context.ptMBInfo->u8Split4x4 || !InterStrengths<true>(context, neighbours)) H264DecGetStrength_c(context);
}

}  // namespace

void H264DecGetStrengthP_sse2(H264DecSliceContext& context) {
    if (!StillStrengths<false>(context)) AnyStrengthsP(context);
}

void H264DecGetStrengthB_sse2(H264DecSliceContext& context) {
    if (!StillStrengths<true>(context)) AnyStrengthsB(context);
}

}  // namespace orv::h264dec
