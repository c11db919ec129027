// The parts of every bilinear scaler: positions, weights, and source rows whose columns are already scaled.
#pragma once

#include "imagelib/source/common/img_resizer/resizer_kernels.h"

namespace orv::resizer {

// Positions in a source row or column, 16.16 fixed point.
struct Axis {
    u32 start, step;
    u32 operator[](s32 index) const { return start + static_cast<u32>(index) * step; }
};

// The first and last samples of both sides meet. Steps close to a whole number start between two samples instead, so
// that every output sample weighs two of them alike.
Axis AlignCorners(s32 source, s32 destination);

// The output samples lie evenly over so many intervals of the source, one on either end. With none on one side every
// output sample comes from the first.
Axis SpreadOver(s32 intervals, s32 destination);

// How exactly samples are weighed.
struct Precision {
    s32 one;  // 8 or 64
    bool roundsWeights;
    bool roundsResult;

    s32 Weight(u32 position) const {
        return static_cast<s32>(((position & 0xFFFF) * static_cast<u32>(one) + (roundsWeights ? 0x8000 : 0)) >> 16);
    }
};

// Two neighbouring rows, the lower with the weight; weight 0 needs no lower row.
struct RowMix {
    s32 upper, weight;
};
RowMix MixAt(u32 position, s32 rows, const Precision& precision);

// A row for ScaleRow, which reads two neighbours for each column: a single sample is doubled in the given memory.
const u8* PairedRow(const Plane& plane, s32 row, u8* memory);

// Fills a table column by column. Columns past the end of the source repeat its last sample.
class ColumnWriter {
 public:
    ColumnWriter(ColumnTable& table, s32 sourceWidth, s32 one);
    void Add(s32 left, s32 rightWeight);
    void Finish();

 private:
    ColumnTable& table_;
    s32 sourceWidth_, one_;
};
void FillColumns(ColumnTable& table, const Axis& axis, s32 first, s32 count, s32 sourceWidth,
                 const Precision& precision);

// Scaled rows of one or two components. The column sums of the two source rows that were used last are kept:
// neighbouring output rows share them. Fetch(row, sums) makes the sums of a source row, one array a component.
template <s32 kComponents>
class ScaledRows {
 public:
    using Sums = u16[kComponents][kStripColumns];

    template <class Fetch>
    void Write(const RowKernels& rows, const RowMix& mix, const Precision& precision, s32 count, const Fetch& fetch,
               u8* const (&samples)[kComponents]) {
        const Sums& upper = Get(mix.upper, fetch);
        const Sums& lower = mix.weight ? Get(mix.upper + 1, fetch) : upper;
        const auto blend = precision.one == 8 ? rows.BlendEighths : rows.BlendSixtyFourths;
        const s32 rounding = precision.roundsResult ? precision.one * precision.one / 2 : 0;
        for (s32 i = 0; i < kComponents; ++i)
            blend(upper[i], lower[i], mix.weight, rounding, count, samples[i]);
    }

 private:
    template <class Fetch>
    const Sums& Get(s32 row, const Fetch& fetch) {
        for (const s32 i : {0, 1})
            if (have_[i] == row) return sums_[i];
        const s32 older = have_[0] < have_[1] ? 0 : 1;
        fetch(row, sums_[older]);
        have_[older] = row;
        return sums_[older];
    }

    s32 have_[2] = {-1, -1};
    Sums sums_[2];
};

}  // namespace orv::resizer
