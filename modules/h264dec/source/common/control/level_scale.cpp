// From the scaling lists to the factors that dequantise levels.
#include <algorithm>
#include <array>

#include "common/h264/macroblock_tables.h"
#include "common/h264/scaling_tables.h"
#include "h264dec/include/param_sets.h"

namespace orv::h264dec {
namespace {

template <size_t N>
constexpr std::array<u8, N> ToRaster(const u8 (&list)[N], const u8 (&scan)[N]) {
    std::array<u8, N> raster = {};
    for (size_t i = 0; i < N; ++i)
        raster[scan[i]] = list[i];
    return raster;
}

constexpr auto kIntra4x4 = ToRaster(h264::kDefaultScaling4x4[0], h264::kZigzag4x4);
constexpr auto kInter4x4 = ToRaster(h264::kDefaultScaling4x4[1], h264::kZigzag4x4);
constexpr auto kIntra8x8 = ToRaster(h264::kDefaultScaling8x8[0], h264::kZigzag8x8);
constexpr auto kInter8x8 = ToRaster(h264::kDefaultScaling8x8[1], h264::kZigzag8x8);

using Lists = std::array<const u8*, 8>;

constexpr Lists kDefaults = {kIntra4x4.data(), kIntra4x4.data(), kIntra4x4.data(), kInter4x4.data(),
                             kInter4x4.data(), kInter4x4.data(), kIntra8x8.data(), kInter8x8.data()};

Lists H264DecSelectScalingLists(const H264DecScalingLists& coded, const Lists& fallback) {
    Lists lists;
    for (size_t i = 0; i < lists.size(); ++i) {
        const bool firstOfKind = i == 0 || i == 3 || i >= 6;
        switch (coded.au8State[i]) {
            case kListCoded:
                lists[i] = i < 6 ? coded.au8List4x4[i] : coded.au8List8x8[i - 6];
                break;
            case kListDefault:
                lists[i] = kDefaults[i];
                break;
            default:
                lists[i] = firstOfKind ? fallback[i] : lists[i - 1];
                break;
        }
    }
    return lists;
}

}  // namespace

void H264DecInitLevelScale(const H264DecSPS& sps, const H264DecPPS& pps, H264DecLevelScale& scale) {
    static constexpr auto kFlat = [] {
        std::array<u8, 64> flat;
        flat.fill(16);
        return flat;
    }();
    Lists lists;
    lists.fill(kFlat.data());
    if (sps.tScaling.u8MatrixPresentFlag) lists = H264DecSelectScalingLists(sps.tScaling, kDefaults);
    if (pps.tScaling.u8MatrixPresentFlag)
        lists = H264DecSelectScalingLists(pps.tScaling, sps.tScaling.u8MatrixPresentFlag ? lists : kDefaults);

    constexpr s32 kOrder4x4[6] = {0, 3, 1, 2, 4, 5};
    for (s32 qp = 0; qp < 6; ++qp) {
        for (s32 y = 0; y < 4; ++y)
            for (s32 x = 0; x < 4; ++x)
                for (s32 i = 0; i < 6; ++i)
                    scale.au16LevelScale4x4[i][qp][4 * x + y] =
                        static_cast<u16>(lists[kOrder4x4[i]][4 * y + x] * h264::NormAdjust4x4(qp, x, y));
        for (s32 y = 0; y < 8; ++y)
            for (s32 x = 0; x < 8; ++x)
                for (s32 i = 0; i < 2; ++i)
                    scale.au16LevelScale8x8[i][qp][8 * x + y] =
                        static_cast<u16>(lists[6 + i][8 * y + x] * h264::NormAdjust8x8(qp, x, y));
    }
}

}  // namespace orv::h264dec
