// Segments: up to eight groups of blocks, each with features of its own.
#pragma once

#include "svac2dec/include/quantiser.h"

namespace orv::svac2dec {

constexpr s32 kSegments = 8;
enum SegFeature : u8 { kSegQuantiser, kSegFilterLevel, kSegReference, kSegSkip, kSegFeatures };

struct SVAC2DecSegmentation {
    u8 u8Enabled;
    u8 u8UpdateMap;
    u8 u8Absolute;  // quantiser and filter level replace those of the picture, and are not added to them
    u8 u8TemporalUpdate;
    u8 au8TreeProbs[kSegments - 1];
    u8 au8PredictionProbs[3];
    s16 as16FeatureData[kSegments][kSegFeatures];
    u8 au8FeatureMask[kSegments];
};

inline bool SVACdecSegfeatureActive(const SVAC2DecSegmentation& segmentation, s32 segment, SegFeature feature) {
    return segmentation.u8Enabled && segmentation.au8FeatureMask[segment] >> feature & 1;
}

inline s32 SVAC2DecGetSegData(const SVAC2DecSegmentation& segmentation, s32 segment, SegFeature feature) {
    return segmentation.as16FeatureData[segment][feature];
}

constexpr s32 SVAC2DecSegFeatureDataMax(SegFeature feature) {
    constexpr s32 kMax[kSegFeatures] = {kMaxQIndex, 63, 3, 0};
    return kMax[feature];
}

constexpr bool SVAC2DecIsSegFeatureSigned(SegFeature feature) {
    return feature <= kSegFilterLevel;
}

// What the quantiser or filter level feature of a segment makes of the picture's value.
inline s32 SegmentValue(const SVAC2DecSegmentation& segmentation, s32 segment, SegFeature feature, s32 value) {
    if (!SVACdecSegfeatureActive(segmentation, segment, feature)) return value;
    const s32 data = SVAC2DecGetSegData(segmentation, segment, feature);
    return Clip3(0, SVAC2DecSegFeatureDataMax(feature), segmentation.u8Absolute ? data : value + data);
}

inline s32 SVAC2DecGetQIndex(const SVAC2DecSegmentation& segmentation, s32 segment, s32 qIndex) {
    return SegmentValue(segmentation, segment, kSegQuantiser, qIndex);
}

}  // namespace orv::svac2dec
