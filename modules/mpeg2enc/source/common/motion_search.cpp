// Finds the vector of a macroblock by walking downhill from no motion.
#include "mpeg2enc/include/encoder.h"
#include "mpeg2enc/include/kernels.h"

namespace orv::mpeg2enc {
namespace {

constexpr s32 kMostSteps = 8;

// Eight samples back and seven ahead, and never out of the picture.
struct Bounds {
    s32 left, right, top, bottom;

    Bounds(const Geometry& geometry, const MacroblockPlace& place)
        : left(place.column == 0 ? 0 : -16),
          right(place.column == geometry.MbColumns() - 1 ? 0 : 14),
          top(place.row == 0 ? 0 : -16),
          bottom(place.row == geometry.MbRows() - 1 ? 0 : 14) {}

    bool Hold(MotionVector v) const { return v.x >= left && v.x <= right && v.y >= top && v.y <= bottom; }
};

// The first step tries four entries, all around. The others try three from the last winner's `next` on: to the left of
// their way, ahead and to the right.
struct SearchStep {
    s32 direction;  // in kSmallDiamond
    s32 next;
};
constexpr SearchStep Mpeg2EncSearchPattern[6] = {{0, 3}, {1, 0}, {2, 1}, {3, 2}, {0, 3}, {1, 0}};

void WalkDiamond(const MacroblockPlace& place, const Bounds& bounds, Match& best) {
    const Samples cur = place.source.y;
    s32 first = 0, count = 4;
    for (s32 step = 0; step < kMostSteps && best.cost > 0; ++step) {
        const Match centre = best;
        s32 sads[4], winner = -1;
        Mpeg2EncDspTable.MP4SAD16_4Point(cur.first, cur.stride, centre.prediction.first, centre.prediction.stride,
                                         sads);
        for (s32 i = first; i < first + count; ++i) {
            const s32 direction = Mpeg2EncSearchPattern[i].direction;
            const MotionVector move = kSmallDiamond[direction], vector = centre.vector + move + move;
            if (sads[direction] >= best.cost || !bounds.Hold(vector)) continue;
            best = {vector, sads[direction], centre.prediction.At(move.x, move.y)};
            winner = i;
        }
        if (winner < 0) return;
        first = Mpeg2EncSearchPattern[winner].next;
        count = 3;
    }
}

void RefineToHalfSamples(HalfSamplePlanes<16>& planes, const Samples& cur, const Bounds& bounds, Match& best) {
    const Mpeg2EncKernels& dsp = Mpeg2EncDspTable;
    const Match centre = best;
    const ptrdiff_t stride = centre.prediction.stride;
    dsp.PixAvgH17x16(centre.prediction.first - 1, stride, planes.horizontal, planes.kHorizontalStride, 0);
    dsp.PixAvgV16x17(centre.prediction.first - stride, stride, planes.vertical, planes.kVerticalStride, 0);
    for (s32 step = 0; step < 4; ++step) {
        const MotionVector vector = centre.vector + kHalfSteps[step];
        const Samples prediction = planes.Of(step);
        const s32 sad = static_cast<s32>(dsp.Mpeg2EncSAD16(cur.first, cur.stride, prediction.first, prediction.stride));
        if (sad < best.cost && bounds.Hold(vector)) best = {vector, sad, prediction};
    }
}

}  // namespace

Match SearchMacroblock(Mpeg2EncHandle& encoder, const MacroblockPlace& place) {
    const Samples cur = place.source.y, ref = place.reference.y;
    const s32 sad = static_cast<s32>(Mpeg2EncDspTable.Mpeg2EncSAD16(cur.first, cur.stride, ref.first, ref.stride));
    Match best = {kNoMotion, std::max(sad - 16 * encoder.rc.qp, 0), ref};  // no motion is the cheapest to tell
    const Bounds bounds(encoder.geometry, place);
    WalkDiamond(place, bounds, best);
    if (encoder.halfSamples && best.cost > 0) RefineToHalfSamples(encoder.planes, cur, bounds, best);
    return best;
}

}  // namespace orv::mpeg2enc
