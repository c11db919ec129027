// Sample adaptive offset: its parameters, and the statistics that they are chosen from.
#pragma once

#include "common/h265/sao_block.h"
#include "h265enc/include/planes.h"

namespace orv::h265enc {

struct H265EncContext;
struct H265EncLambda;

constexpr s32 kSaoTypes = h265::kSaoBand + 1;
constexpr u8 kSaoOff = kSaoTypes;
constexpr s32 kSaoBands = 32;
constexpr s32 kSaoMaxOffset = 7;

using H265EncSaoLcuParam = h265::SaoOffsets;
constexpr H265EncSaoLcuParam kNoSao = {kSaoOff, 0, {}};

enum class SaoMerge { kNo, kLeft, kUp };

struct H265EncSaoParam {  // of a CTU
    SaoMerge merge = SaoMerge::kNo;
    H265EncSaoLcuParam component[3] = {kNoSao, kNoSao, kNoSao};
};

struct H265EncSaoClass {
    s32 count;
    s32 sum;  // of source - deblocked
};

// Of one component of a CTU: four categories for each edge class, and the bands.
struct H265EncSaoStats {
    H265EncSaoClass edge[4][4];
    H265EncSaoClass band[kSaoBands];

    const H265EncSaoClass* Classes(const H265EncSaoLcuParam& param) const {
        return param.type == h265::kSaoBand ? band + param.startBand : edge[param.type];
    }
};

// The sides of a CTU across which SAO may look. Tiles are rectangles: a corner is open where both its sides are.
struct H265EncNDBFBlock {
    bool left, right, top, bottom;
};

// The parameters of a CTU from the statistics of 1 or 3 components; neighbours that it cannot merge with are null.
H265EncSaoParam RdoSAOUnit(const H265EncSaoStats* stats, s32 components, const H265EncLambda& lambda,
                           const H265EncSaoParam* left, const H265EncSaoParam* above);

// At Open: finds the open sides of the tile's CTUs.
void H265EncCreateNonDBFilterInfo(H265EncContext& context);

// Steps of a tile: keeps its deblocked samples; chooses the parameters and filters.
void CopyDeblockedTile(H265EncContext& context);
void SAOProcess(H265EncContext& context);

// The syntax of the current CTU.
void EncodeSAO(H265EncContext& context);

}  // namespace orv::h265enc
