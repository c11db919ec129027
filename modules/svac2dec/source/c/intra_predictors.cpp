// The predictors of intra blocks.
#include <numeric>

#include "svac2dec/include/intra_angles.h"
#include "svac2dec/include/kernel_forms.h"

namespace orv::svac2dec {
namespace {

// The value is cut to a byte without clipping, so `sampleAt` has to return 0 to 255. The edges it
// reads must not overlap the destination.
template <class Sample>
void Predict(u8* __restrict dst, ptrdiff_t stride, s32 side, Sample sampleAt) {
    for (s32 y = 0; y < side; ++y, dst += stride)
        for (s32 x = 0; x < side; ++x)
            dst[x] = static_cast<u8>(sampleAt(x, y));
}

// The mean of the edges that are there; an absent edge is not read.
template <s32 kSide, bool kHaveLeft, bool kHaveAbove>
void svac2_dc_predictor(u8* dst, ptrdiff_t stride, const u8* above, const u8* left) {
    constexpr s32 kCount = kSide * (kHaveAbove + kHaveLeft);
    const s32 sum = (kHaveAbove ? std::accumulate(above, above + kSide, 0) : 0) +
                    (kHaveLeft ? std::accumulate(left, left + kSide, 0) : 0);
    s32 mean = kGrey;
    // Without edges the block is plain grey, and the division by a count of 0 is never compiled. A
    // 4x4 block with both edges has 8 samples: a sum of 804 gives (804 + 4) / 8 = 101.
    if constexpr (kCount > 0) mean = (sum + kCount / 2) / kCount;
    Predict(dst, stride, kSide, [=](s32, s32) { return mean; });
}

// Filled at compile time with one function for each side and pair of edges, to be looked up by
// left, above, then size.
constexpr DcPredictors SVAC2DecDcPredTable = SVAC2DecInitIntraPredictorsInternal(
    []<s32 kSide, bool kHaveLeft, bool kHaveAbove> { return svac2_dc_predictor<kSide, kHaveLeft, kHaveAbove>; });

// One edge of the block, continued through the corner, at -1, into the other edge; its last sample repeats.
struct Edge {
    // Index 0 and up read `own`; -2 reads other[0], -3 reads other[1], and so on away from the
    // corner.
    const u8 *own, *other;
    u8 corner;
    s32 last;

    s32 operator[](s32 i) const {
        if (i >= 0) return own[std::min(i, last)];
        return i == -1 ? corner : other[-i - 2];
    }

    // A smoothed sample `fraction` thirty-seconds from index i towards i + direction
    s32 Between(s32 i, s32 direction, s32 fraction) const {
        const Edge& at = *this;
        // The four weights add up to 128, so the result stays within a byte. Samples 10, 20, 30,
        // 40 at fraction 16 give (1120 + 2080 + 64) >> 7 = 25; fraction 0 still smooths, with
        // weights 1, 2, 1.
        const s32 near = (32 - fraction) * at[i - direction] + (64 - fraction) * at[i];
        const s32 far = (32 + fraction) * at[i + direction] + fraction * at[i + 2 * direction];
        return (near + far + 64) >> 7;
    }
};

}  // namespace

void SVAC2DecPredIntraVertAdi_c(u8* dst, ptrdiff_t stride, s32 side, const u8* above, const u8*) {
    Predict(dst, stride, side, [=](s32 x, s32) { return above[x]; });
}

void SVAC2DecPredIntraHorAdi_c(u8* dst, ptrdiff_t stride, s32 side, const u8*, const u8* left) {
    Predict(dst, stride, side, [=](s32, s32 y) { return left[y]; });
}

void SVAC2DecIntraPredDC_c(u8* dst, ptrdiff_t stride, s32 txSize, const u8* above, const u8* left, bool haveAbove,
                           bool haveLeft) {
    SVAC2DecDcPredTable.of[haveLeft][haveAbove][txSize](dst, stride, above, left);
}

// Carries the change along the top edge over to each row. With left 120, above 130 and corner 100
// the sample is 150; steep edges can leave the byte range, hence the clip.
void SVAC2DecPredIntraTmAdi_c(u8* dst, ptrdiff_t stride, s32 side, const u8* above, const u8* left) {
    Predict(dst, stride, side, [=](s32 x, s32 y) { return ClipU8(left[y] + above[x] - above[-1]); });
}

// The plane is fitted once from the edges and then evaluated in thirty-seconds of a sample level.
// It can run past the byte range away from the edges, so it is clipped.
void SVAC2DecPredIntraPlaneAdi_c(u8* dst, ptrdiff_t stride, s32 side, const u8* above, const u8* left) {
    const IntraPlane plane = FitIntraPlane(side, above, left);
    Predict(dst, stride, side,
            [=](s32 x, s32 y) { return ClipU8((plane.base + plane.across * x + plane.down * y) >> 5); });
}

void SVAC2DecPredIntraAngAdi_c(u8* dst, ptrdiff_t stride, s32 mode, s32 side, const u8* above, const u8* left) {
    // Both edges must hold 2 * side samples, and above[-1] is the corner they share.
    const Edge top = {above, left, above[-1], 2 * side - 1}, flank = {left, above, above[-1], 2 * side - 1};
    const IntraSlope dx = SVAC2DecIntraAngleDx[mode], dy = SVAC2DecIntraAngleDy[mode];
    Predict(dst, stride, side, [&](s32 x, s32 y) {
        // Modes below the vertical one look up and to the right, along the top edge alone. A
        // position past the end is held at the last sample.
        if (mode < kModeVertical) return top.Between(std::min(x + dx.Whole(y + 1), top.last), 1, dx.Fraction(y + 1));
        if (mode > kModeHorizontal)
            return flank.Between(std::min(y + dy.Whole(x + 1), flank.last), 1, dy.Fraction(x + 1));
        // In between, the direction may meet either edge. It is the left one if the row is at or
        // past dy.Whole(x + 1); otherwise the top one, no further than the corner, from where the
        // smoothing reaches into the left edge.
        if (y >= dy.Whole(x + 1)) return flank.Between(y - dy.Whole(x + 1), -1, dy.Fraction(x + 1));
        return top.Between(std::max(x - dx.Whole(y + 1), -1), -1, dx.Fraction(y + 1));
    });
}

}  // namespace orv::svac2dec
