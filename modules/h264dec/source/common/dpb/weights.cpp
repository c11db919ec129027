// The prediction weights of a slice, and the factors that scale its temporal direct vectors.
#include <algorithm>
#include <cstdlib>

#include "h264dec/include/dpb.h"

namespace orv::h264dec {
namespace {

s32 EntryPoc(const H264DecRefPicEntry& entry) {
    return entry.u8RefStruct == kFrame      ? EarlierPoc(entry.l32TopPoc, entry.l32BottomPoc)
           : entry.u8RefStruct == kTopField ? entry.l32TopPoc
                                            : entry.l32BottomPoc;
}

s32 DistScaleFactor(s32 poc, s32 poc0, s32 poc1) {
    const s32 td = Clip3(-128, 127, PocDistance(poc1, poc0));
    if (td == 0) return kSamePoc;
    const s32 tb = Clip3(-128, 127, PocDistance(poc, poc0));
    const s32 tx = (16384 + std::abs(td / 2)) / td;
    return Clip3(-1024, 1023, (tb * tx + 32) >> 6);
}

s32 ImplicitWeight(s32 poc, const H264DecRefPicEntry& entry0, const H264DecRefPicEntry& entry1) {
    constexpr s32 kEven = 32;
    if (entry0.u8LongTerm || entry1.u8LongTerm) return kEven;
    const s32 factor = DistScaleFactor(poc, EntryPoc(entry0), EntryPoc(entry1));
    const s32 weight = factor >> 2;
    return factor == kSamePoc || weight < -64 || weight > 128 ? kEven : weight;
}

}  // namespace

void H264DecInitDistScaleFactors(H264DecSliceContext& context) {
    const s32 poc1 = EntryPoc(context.tRefList1.atEntry[0]);
    for (s32 i = 0; i < context.tRefList0.l32RefCount; ++i)
        context.al32DistScaleFactor[i] =
            DistScaleFactor(context.tPic.l32CurPoc, EntryPoc(context.tRefList0.atEntry[i]), poc1);
}

void H264DecInitWeightTables(u8 weightedBipredIdc, H264DecSliceContext& context) {
    H264DecWeights& weights = context.tWeights;
    const bool implicit = weightedBipredIdc == 2;
    if (implicit) {
        weights.u8LumaLog2WD = weights.u8ChromaLog2WD = 5;
        for (s32 list = 0; list < 2; ++list) {
            std::fill_n(&weights.Weights(list)[0][0], sizeof weights.as16WeightL0 / sizeof(s16), s16{32});
            std::fill_n(&weights.Offsets(list)[0][0], sizeof weights.as16OffsetL0 / sizeof(s16), s16{0});
        }
    }
    for (s32 i = 0; i < context.tRefList0.l32RefCount; ++i) {
        for (s32 j = 0; j < context.tRefList1.l32RefCount; ++j) {
            const s32 weight1 = implicit ? ImplicitWeight(context.tPic.l32CurPoc, context.tRefList0.atEntry[i],
                                                          context.tRefList1.atEntry[j])
                                         : 0;
            for (s32 plane = 0; plane < 3; ++plane) {
                weights.as16BiWeightL0[i][j][plane] =
                    implicit ? static_cast<s16>(64 - weight1) : weights.as16WeightL0[i][plane];
                weights.as16BiWeightL1[i][j][plane] =
                    implicit ? static_cast<s16>(weight1) : weights.as16WeightL1[j][plane];
            }
        }
    }
}

}  // namespace orv::h264dec
