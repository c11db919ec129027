// Chooses the SAO parameters of a CTU by the squared error that they save and the bits that they cost.
#include <algorithm>
#include <cstdlib>

#include "h265enc/include/lambda.h"
#include "h265enc/include/sao.h"

namespace orv::h265enc {
namespace {

using namespace h265;

// How the squared error changes; negative is better.
s32 Distortion(const H265EncSaoClass& samples, s32 offset) {
    // Adding the offset o to n samples whose differences from the source add up to s changes the
    // squared error by n * o * o - 2 * o * s. With n = 10, s = 20 and o = 2 that is 40 - 80 = -40.
    return samples.count * offset * offset - 2 * offset * samples.sum;
}

s32 Distortion(const H265EncSaoStats& stats, const H265EncSaoLcuParam& param) {
    if (param.type == kSaoOff) return 0;
    s32 sum = 0;
    for (s32 i = 0; i < 4; ++i)
        sum += Distortion(stats.Classes(param)[i], param.offset[i]);
    return sum;
}

struct Estimate {
    s8 offset;
    double cost;
};

// Tries the offsets from the mean error, kept within the limits, down to 0.
Estimate EstimateOffset(const H265EncSaoClass& samples, s32 lowest, s32 highest, s32 extraBits, double lambda) {
    // Offset 0 changes no sample and costs one bin, so its cost is lambda.
    Estimate best = {0, lambda};
    // Leaves before the division by the count.
    if (samples.count == 0) return best;
    const s32 sign = samples.sum < 0 ? -1 : 1;
    // Rounds to the nearest, halves away from 0: a sum of -25 over 10 samples gives 60 / 20 = 3,
    // thus -3.
    const s32 mean = sign * ((2 * std::abs(samples.sum) + samples.count) / (2 * samples.count));
    // The limits enclose 0, so clipping keeps the sign or gives 0. A mean on the forbidden side
    // becomes 0 and the loop does not run.
    for (s32 offset = Clip3(lowest, highest, mean); offset != 0; offset -= sign) {
        // Matches CodeSAOMaxUvlc, where the greatest offset has no closing 0. Offset 2 takes 3
        // bits, or 4 with the sign of a band.
        const s32 bits = std::min(std::abs(offset) + 1, kSaoMaxOffset) + extraBits;
        const double cost = Distortion(samples, offset) + lambda * bits;
        if (cost < best.cost) best = {static_cast<s8>(offset), cost};
    }
    return best;
}

// Valleys are raised and peaks are lowered, never the other way.
H265EncSaoLcuParam EstimateEdges(const H265EncSaoStats& stats, u8 type, double lambda) {
    H265EncSaoLcuParam param = {type, 0, {}};
    for (s32 i = 0; i < 4; ++i) {
        const bool valley = i < 2;
        // Keeping the sign fixed by class is what lets EncodeSAOOffset leave it out.
        const s32 lowest = valley ? 0 : -kSaoMaxOffset, highest = valley ? kSaoMaxOffset : 0;
        param.offset[i] = EstimateOffset(stats.edge[type][i], lowest, highest, 0, lambda).offset;
    }
    return param;
}

H265EncSaoLcuParam EstimateBands(const H265EncSaoStats& stats, double lambda) {
    constexpr s32 kSignBits = 1;
    // Each band finds its offset alone; the choice is then which four neighbouring bands cost
    // least together.
    Estimate bands[kSaoBands];
    for (s32 i = 0; i < kSaoBands; ++i)
        bands[i] = EstimateOffset(stats.band[i], -kSaoMaxOffset, kSaoMaxOffset, kSignBits, lambda);
    const auto cost = [&](s32 i) { return bands[i].cost + bands[i + 1].cost + bands[i + 2].cost + bands[i + 3].cost; };
    H265EncSaoLcuParam param = {kSaoBand, 0, {}};
    // Band 0 is the starting choice, and a tie keeps the lower first band.
    for (u8 first = 1; first + 4 <= kSaoBands; ++first)
        if (cost(first) < cost(param.startBand)) param.startBand = first;
    for (s32 i = 0; i < 4; ++i)
        param.offset[i] = bands[param.startBand + i].offset;
    return param;
}

// Luma, or Cb and Cr, which have one type.
struct ComponentGroup {
    // The components from first up to, but not including, end.
    s32 first, end;
    double lambda;
    const s32* typeBits;

    s32 DistortionWith(const H265EncSaoStats* stats, const H265EncSaoParam& param) const {
        s32 sum = 0;
        for (s32 c = first; c < end; ++c)
            sum += Distortion(stats[c], param.component[c]);
        return sum;
    }
};

void SAOComponentParamDist(const H265EncSaoStats* stats, const ComponentGroup& group, H265EncSaoParam& best) {
    // The cost of leaving SAO off: no change in error, and one bit.
    double bestCost = group.lambda;
    // Starts from best so that the chroma pass carries the luma parameters along.
    H265EncSaoParam trial = best;
    for (u8 type = 0; type < kSaoTypes; ++type) {
        // Gives the whole group one type, as the syntax of Cr demands, but each component its own
        // offsets and bands.
        for (s32 c = group.first; c < group.end; ++c)
            trial.component[c] =
                type == kSaoBand ? EstimateBands(stats[c], group.lambda) : EstimateEdges(stats[c], type, group.lambda);
        const double cost = group.DistortionWith(stats, trial) + group.lambda * group.typeBits[type];
        if (cost >= bestCost) continue;
        bestCost = cost;
        best = trial;
    }
}

}  // namespace

H265EncSaoParam RdoSAOUnit(const H265EncSaoStats* stats, s32 components, const H265EncLambda& lambda,
                           const H265EncSaoParam* left, const H265EncSaoParam* above) {
    static constexpr s32 kLumaBits[kSaoTypes] = {10, 9, 9, 8, 15}, kChromaBits[kSaoTypes] = {16, 14, 12, 12, 20};
    const ComponentGroup luma = {kLuma, kCb, lambda.luma, kLumaBits};
    // With one component this group is empty and adds no distortion below.
    const ComponentGroup chroma = {kCb, components, lambda.chroma, kChromaBits};
    H265EncSaoParam best;
    SAOComponentParamDist(stats, luma, best);
    if (components > 1) SAOComponentParamDist(stats, chroma, best);

    // Luma and chroma have different lambdas, so each error is divided by its own before they are
    // added up as bits.
    const auto costInBits = [&](const H265EncSaoParam& param, s32 bits) {
        return luma.DistortionWith(stats, param) / luma.lambda + chroma.DistortionWith(stats, param) / chroma.lambda +
               bits;
    };
    double bestCost = costInBits(best, 2);
    const auto tryMerge = [&](const H265EncSaoParam* neighbour, SaoMerge merge, s32 bits) {
        // A missing neighbour gets the current best cost and is turned away before it is
        // dereferenced. A tie also keeps what was chosen before.
        const double cost = neighbour ? costInBits(*neighbour, bits) : bestCost;
        if (cost >= bestCost) return;
        bestCost = cost;
        best = *neighbour;
        // The copy brings along the neighbour's own merge mode, which must be replaced.
        best.merge = merge;
    };
    tryMerge(left, SaoMerge::kLeft, 2);
    tryMerge(above, SaoMerge::kUp, 1);
    return best;
}

}  // namespace orv::h265enc
