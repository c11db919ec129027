// Copying and scaling of planes.
#include <algorithm>
#include <cstring>

#include "imagelib/include/img_scale_plane.h"
#include "imagelib/source/common/img_resizer/resizer_kernels.h"

namespace orv::resizer {
namespace {

// Positions in a source row or column, 16.16 fixed point.
struct Axis {
    u32 start, step;
    u32 operator[](s32 index) const { return start + static_cast<u32>(index) * step; }
};

// The first and last samples of both sides meet. Steps close to a whole number start between two samples instead, so
// that every output sample weighs two of them alike. A side of one sample has nothing to step over.
Axis AlignCorners(s32 source, s32 destination) {
    if (source < 2 || destination < 2) return {0, 0};
    const u32 intervals = static_cast<u32>(destination - 1);
    const u32 step = (static_cast<u32>(source - 1) << 16) / intervals;
    if (step & 0xF800) return {0, step};
    return {0x8000, (static_cast<u32>(source - 2) << 16) / intervals};
}

u32 Eighths(u32 position, bool rounded) {
    return ((position & 0xFFFF) + (rounded ? 0x1000 : 0)) >> 13;
}

// Two neighbouring samples are read for every column, also where the last one has all the weight.
void FillColumns(ColumnTable& columns, const Axis& axis, s32 first, s32 count, s32 sourceWidth, bool rounded) {
    columns.count = count;
    for (s32 i = 0; i < count; ++i) {
        const u32 position = axis[first + i];
        s32 left = static_cast<s32>(position >> 16);
        u32 right = Eighths(position, rounded);
        if (left >= sourceWidth - 1) {
            left = std::max(sourceWidth - 2, 0);
            right = 8;
        }
        columns.left[i] = static_cast<u16>(left);
        columns.weights[2 * i] = static_cast<u8>(8 - right);
        columns.weights[2 * i + 1] = static_cast<u8>(right);
    }
}

// The column sums of the two source rows that were asked for last: neighbouring output rows share them.
class SummedRows {
 public:
    SummedRows(const RowKernels& rows, const ColumnTable& columns, const Plane& source)
        : rows_(rows), columns_(columns), source_(source) {}

    const u16* Get(s32 row) {
        if (row == have_[0]) return sums_[0];
        if (row == have_[1]) return sums_[1];
        const s32 older = have_[0] < have_[1] ? 0 : 1;
        const u8* samples = source_.Row(row);
        const u8 single[2] = {samples[0], samples[0]};
        rows_.ScaleRow(columns_, source_.width > 1 ? samples : single, sums_[older]);
        have_[older] = row;
        return sums_[older];
    }

 private:
    const RowKernels& rows_;
    const ColumnTable& columns_;
    const Plane& source_;
    s32 have_[2] = {-1, -1};
    u16 sums_[2][kStripColumns];
};

void ScalePlane(const Tools& tools, const Plane& source, const Plane& destination) {
    static_assert(sizeof(ColumnTable) <= kScratchBytes);
    auto& columns = *reinterpret_cast<ColumnTable*>(tools.scratch);
    const Axis across = AlignCorners(source.width, destination.width);
    const Axis down = AlignCorners(source.height, destination.height);
    for (s32 first = 0; first < destination.width; first += kStripColumns) {
        const s32 count = std::min(kStripColumns, destination.width - first);
        FillColumns(columns, across, first, count, source.width, tools.roundsWeights);
        SummedRows sums(*tools.rows, columns, source);
        for (s32 row = 0; row < destination.height; ++row) {
            const s32 upper = static_cast<s32>(down[row] >> 16);
            const u32 weight = upper < source.height - 1 ? Eighths(down[row], tools.roundsWeights) : 0;
            const u16* upperSums = sums.Get(upper);
            const u16* lowerSums = weight ? sums.Get(upper + 1) : upperSums;
            tools.rows->BlendRows(upperSums, lowerSums, static_cast<s32>(weight), count, destination.Row(row) + first);
        }
    }
}

s32 NearestIndex(u32 position) {
    return static_cast<s32>((position >> 16) + ((position >> 15) & 1));
}

void ScalePlaneNearest(const Plane& source, const Plane& destination) {
    const Axis across = AlignCorners(source.width, destination.width);
    const Axis down = AlignCorners(source.height, destination.height);
    for (s32 row = 0; row < destination.height; ++row) {
        const u8* from = source.Row(NearestIndex(down[row]));
        u8* to = destination.Row(row);
        for (s32 column = 0; column < destination.width; ++column)
            to[column] = from[NearestIndex(across[column])];
    }
}

}  // namespace

// A plane of twice or half the height has its rows repeated, or loses every second one.
void CopyPlanes(const Tools&, const Picture& source, const Picture& destination) {
    for (s32 i = 0; i < destination.planeCount; ++i) {
        const Plane &from = source.planes[i], &to = destination.planes[i];
        for (s32 row = 0; row < to.height; ++row) {
            const s32 sourceRow = to.height > from.height ? row / 2 : to.height < from.height ? row * 2 : row;
            std::memcpy(to.Row(row), from.Row(std::min(sourceRow, from.height - 1)), static_cast<size_t>(to.width));
        }
    }
}

void ScalePlanes(const Tools& tools, const Picture& source, const Picture& destination) {
    for (s32 i = 0; i < destination.planeCount; ++i)
        ScalePlane(tools, source.planes[i], destination.planes[i]);
}

void ScalePlanesNearest(const Tools&, const Picture& source, const Picture& destination) {
    for (s32 i = 0; i < destination.planeCount; ++i)
        ScalePlaneNearest(source.planes[i], destination.planes[i]);
}

}  // namespace orv::resizer

namespace orv {

void ImgScalePlaneBilinear(u8* scratch, const ImgConstPlane& source, const ImgMutablePlane& destination) {
    resizer::Tools tools = resizer::SelectTools(scratch);
    tools.roundsWeights = false;
    resizer::ScalePlane(tools, {const_cast<u8*>(source.pu8Data), source.stride, source.l32Width, source.l32Height, 0},
                        {destination.pu8Data, destination.stride, destination.l32Width, destination.l32Height, 0});
}

}  // namespace orv
