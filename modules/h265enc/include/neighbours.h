// What lies next to a block of the context's CTU: whether it may be predicted from, and its entry in the map.
#pragma once

#include "h265enc/include/encoder.h"

namespace orv::h265enc {

class Neighbours {
 public:
    // Of the CTU itself, the partitions below `coded` in z-order are there. Those to the left and above always are.
    Neighbours(const H265EncContext& context, const H265EncPuDesc& block, s32 coded = 0)
        : window_(context.ctu),
          ctu_(*context.ctu.record),
          ctuSize_(context.config.CtuSize()),
          block_(block),
          coded_(coded) {}

    bool H265EncIsLeftAvail() const { return block_.x > 0 || ctu_.left; }
    bool H265EncIsAboveAvail() const { return block_.y > 0 || ctu_.above; }
    bool H265EncIsAboveLeftAvail() const {
        if (block_.y > 0) return H265EncIsLeftAvail();
        return block_.x > 0 ? ctu_.above : ctu_.aboveLeft;
    }
    bool H265EncIsAboveRightAvail() const {
        const s32 x = block_.x + block_.width;
        if (block_.y == 0) return x < ctuSize_ ? ctu_.above : ctu_.aboveRight;
        return x < ctuSize_ && IsCoded(x, block_.y - 1);
    }
    bool H265EncIsBelowLeftAvail() const {
        const s32 y = block_.y + block_.height;
        return y < ctuSize_ && (block_.x == 0 ? ctu_.left : IsCoded(block_.x - 1, y));
    }

    // Null where there is none. Rows and columns count samples within the block.
    const H265EncPartition* H265EncGetPULeft(s32 row = 0) const { return H265EncIsLeftAvail() ? At(-1, row) : nullptr; }
    const H265EncPartition* H265EncGetPUAbove(s32 column = 0) const {
        return H265EncIsAboveAvail() ? At(column, -1) : nullptr;
    }
    const H265EncPartition* H265EncGetPUAboveLeft() const { return H265EncIsAboveLeftAvail() ? At(-1, -1) : nullptr; }
    const H265EncPartition* H265EncGetPUAboveRight() const {
        return H265EncIsAboveRightAvail() ? At(block_.width, -1) : nullptr;
    }
    const H265EncPartition* H265EncGetPUBelowLeft() const {
        return H265EncIsBelowLeftAvail() ? At(-1, block_.height) : nullptr;
    }

 private:
    bool IsCoded(s32 x, s32 y) const {
        return kRasterToZscan[static_cast<u32>((y >> 2) * kPartitionsPerRow + (x >> 2))] < coded_;
    }
    const H265EncPartition* At(s32 x, s32 y) const { return &window_.PartitionAt(block_.x + x, block_.y + y); }

    const H265EncCtuWindow& window_;
    const H265EncCTU& ctu_;
    const s32 ctuSize_;
    const H265EncPuDesc block_;
    const s32 coded_;
};

}  // namespace orv::h265enc
