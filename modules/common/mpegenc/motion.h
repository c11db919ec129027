// The pieces from which the encoders build their motion searches. Vectors count half samples unless named whole.
#pragma once

#include <array>
#include <bit>
#include <cstdlib>

#include "common/mpeg/half_sample.h"
#include "common/mpeg/motion_vector.h"
#include "common/mpeg/mpeg4_codes.h"
#include "common/mpegenc/frames.h"
#include "common/mpegenc/pixel_kernels.h"

namespace orv::mpeg {

constexpr bool operator==(MotionVector a, MotionVector b) {
    return std::bit_cast<u32>(a) == std::bit_cast<u32>(b);
}
constexpr MotionVector operator+(MotionVector a, MotionVector b) {
    return VectorOf(a.x + b.x, a.y + b.y);
}

}  // namespace orv::mpeg

namespace orv::mpegenc {

using mpeg::MotionVector;

constexpr MotionVector kNoMotion = {0, 0};
constexpr MotionVector WholeOf(MotionVector v) {
    return mpeg::VectorOf(v.x / 2, v.y / 2);
}

// Left, up, right, down: the order of the sums of MP4SAD16_4Point.
inline constexpr MotionVector kSmallDiamond[4] = {{-1, 0}, {0, -1}, {1, 0}, {0, 1}};
inline constexpr MotionVector kLargeDiamond[8] = {{0, -2}, {1, -1}, {2, 0}, {1, 1}, {0, 2}, {-1, 1}, {-2, 0}, {-1, -1}};

// The whole code of a vector difference in H.263 and MPEG-4 with fcode 1, by its low six bits.
inline constexpr auto kVectorDifferenceCodes = [] {
    std::array<mpeg::VlcCode, 64> codes = {mpeg::kMvdCodes[0]};
    for (s32 i = 1; i < 64; ++i) {
        const mpeg::VlcCode code = mpeg::kMvdCodes[i < 32 ? i : 64 - i];
        codes[i] = {static_cast<u16>(2 * code.bits + (i >= 32)), static_cast<u8>(code.length + 1)};
    }
    return codes;
}();

// What a bit of a vector weighs against the sum of differences, by quantiser.
inline constexpr u8 kMacroblockLambda[32] = {0,  0,  1,  1,  1,  2,  3,  4,  5,  5,  6,  7,  7,  8,  8,  9,
                                             10, 10, 11, 11, 12, 13, 13, 14, 14, 15, 16, 16, 17, 17, 18, 19};

class VectorCosts {
 public:
    void SetLambda(s32 lambda) {
        for (size_t i = 0; i < costs_.size(); ++i)
            costs_[i] = static_cast<u8>(kVectorDifferenceCodes[i].length * lambda);
    }
    s32 Of(MotionVector v, MotionVector predictor) const {
        return costs_[(v.x - predictor.x) & 63] + costs_[(v.y - predictor.y) & 63];
    }

 private:
    std::array<u8, 64> costs_;
};

// A macroblock is coded intra when its deviation and this cost less than its best prediction.
constexpr s32 kIntraPenalty = 500;

// The best prediction of a block so far. Of equal costs the first wins.
struct Match {
    MotionVector vector;
    s32 cost;
    Samples prediction;
};

// Keeps the cheapest of the whole-sample positions from kLow to kHigh that a search offers.
template <s32 kLow, s32 kHigh>
class BestPosition {
 public:
    BestPosition(const VectorCosts& costs, MotionVector predictor, MotionVector start, u32 sad)
        : costs_(costs), predictor_(predictor), position_(start), cost_(Cost(start, sad)) {}

    static bool InRange(MotionVector whole) {
        constexpr u32 kSpan = kHigh - kLow;
        return static_cast<u32>(whole.x - kLow) <= kSpan && static_cast<u32>(whole.y - kLow) <= kSpan;
    }

    // Whether the position, which is in range, is the new best.
    bool Offer(MotionVector whole, u32 sad) {
        const s32 cost = Cost(whole, sad);
        const bool better = cost < cost_;
        cost_ = better ? cost : cost_;
        position_ = better ? whole : position_;
        return better;
    }

    // Offers the small diamond around the best. Answers the place of the winner in it, or -1.
    s32 OfferNeighbours(const s32 (&sads)[4]) {
        const MotionVector centre = position_;
        s32 winner = -1;
        for (s32 i = 0; i < 4; ++i) {
            const MotionVector whole = centre + kSmallDiamond[i];
            if (InRange(whole) && Offer(whole, static_cast<u32>(sads[i]))) winner = i;
        }
        return winner;
    }

    MotionVector Position() const { return position_; }
    Match Result(const Samples& reference) const {
        return {position_ + position_, cost_, reference.At(position_.x, position_.y)};
    }

 private:
    s32 Cost(MotionVector whole, u32 sad) const { return static_cast<s32>(sad) + costs_.Of(whole + whole, predictor_); }

    const VectorCosts& costs_;
    MotionVector predictor_, position_;
    s32 cost_;
};

// Half a sample to the left, to the right, up and down.
inline constexpr MotionVector kHalfSteps[4] = {{-1, 0}, {1, 0}, {0, -1}, {0, 1}};

// The samples between those of a square block and of its neighbours: one column more, and one row more.
template <s32 kSize>
struct HalfSamplePlanes {
    static constexpr ptrdiff_t kHorizontalStride = 2 * kSize, kVerticalStride = kSize;

    alignas(16) u8 horizontal[kSize * kHorizontalStride];
    alignas(16) u8 vertical[(kSize + 1) * kVerticalStride];

    // The prediction at one of kHalfSteps.
    Samples Of(s32 step) {
        return step < 2 ? Samples{horizontal + step, kHorizontalStride}
                        : Samples{vertical + (step - 2) * kVerticalStride, kVerticalStride};
    }

    // Moves a match at a whole position to the cheapest of the half steps, if one is cheaper.
    void Refine(Match& match, const s32 (&sads)[4], const VectorCosts& costs, MotionVector predictor) {
        const MotionVector centre = match.vector;
        for (s32 step = 0; step < 4; ++step) {
            const MotionVector vector = centre + kHalfSteps[step];
            const s32 cost = sads[step] + costs.Of(vector, predictor);
            if (cost < match.cost) match = {vector, cost, Of(step)};
        }
    }
};

// Completes a prediction of luma with that of chroma, which is made in `blocks` by the kernel of its position (right,
// down, centre) unless it can be read where it lies.
inline Planes PredictMacroblock(const Samples& luma, const Planes& reference, MotionVector chroma,
                                const std::array<AverageKernel*, 3>& kernels, u8 (&blocks)[2][64]) {
    const Samples u = reference.u.At(chroma.x >> 1, chroma.y >> 1), v = reference.v.At(chroma.x >> 1, chroma.y >> 1);
    const mpeg::HalfSample position = mpeg::HalfSampleOf(chroma.x, chroma.y);
    if (position == mpeg::WHOLE_SAMPLE) return {luma, u, v};
    AverageKernel* const average = kernels[position - mpeg::HALF_RIGHT];
    average(u.first, u.stride, blocks[0], 8, 0);
    average(v.first, v.stride, blocks[1], 8, 0);
    return {luma, {blocks[0], 8}, {blocks[1], 8}};
}

}  // namespace orv::mpegenc
