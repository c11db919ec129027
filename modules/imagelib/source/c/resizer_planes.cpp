// Pictures whose luma is a plane of its own.
#include <algorithm>
#include <cstring>
#include <new>

#include "imagelib/include/img_scale_plane.h"
#include "imagelib/source/c/resizer_scaler.h"

namespace orv::resizer {
namespace {

constexpr Precision PlanePrecision(const Tools& tools) {
    return {8, tools.roundsWeights, true};
}

void CopyRow(const Plane& plane, u8* to, const u8* from) {
    std::memcpy(to, from, static_cast<size_t>(plane.width) * static_cast<size_t>(plane.elementBytes));
}

void CopyPlane(const Plane& source, const Plane& destination) {
    for (s32 row = 0; row < destination.height; ++row)
        CopyRow(destination, destination.Row(row), source.Row(row));
}

struct PlaneMemory {
    ColumnTable columns;
    ScaledRows<1> rows;
};
static_assert(sizeof(PlaneMemory) <= kScratchBytes);

void ScalePlane(const Tools& tools, const Plane& source, const Plane& destination) {
    const Precision precision = PlanePrecision(tools);
    const Axis across = AlignCorners(source.width, destination.width);
    const Axis down = AlignCorners(source.height, destination.height);
    for (s32 first = 0; first < destination.width; first += kStripColumns) {
        const s32 count = std::min(kStripColumns, destination.width - first);
        auto& memory = *new (tools.scratch) PlaneMemory;
        FillColumns(memory.columns, across, first, count, source.width, precision);
        const auto fetch = [&](s32 row, u16(&sums)[1][kStripColumns]) {
            const u8* samples = source.Row(row);
            const u8 single[2] = {samples[0], samples[0]};
            tools.rows->ScaleRow(memory.columns, source.width > 1 ? samples : single, sums[0]);
        };
        for (s32 row = 0; row < destination.height; ++row)
            memory.rows.Write(*tools.rows, MixAt(down[row], source.height, precision), precision, count, fetch,
                              {destination.Row(row) + first});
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

// The order of the samples in the pairs of NV12 and NV21.
void SplitChroma(const Tools& tools, s32 yuvType, const u8* pairs, s32 count, u8* u, u8* v) {
    const bool vFirst = yuvType == VID_YUV_NV21;
    tools.rows->SplitPairs(pairs, count, vFirst ? v : u, vFirst ? u : v);
}

void JoinChroma(const Tools& tools, s32 yuvType, const u8* u, const u8* v, s32 count, u8* pairs) {
    const bool vFirst = yuvType == VID_YUV_NV21;
    tools.rows->JoinPairs(vFirst ? v : u, vFirst ? u : v, count, pairs);
}

}  // namespace

// A plane of twice or half the height has its rows repeated, or loses every second one.
void CopyPlanes(const Tools&, const Picture& source, const Picture& destination) {
    for (s32 i = 0; i < destination.planeCount; ++i) {
        const Plane &from = source.planes[i], &to = destination.planes[i];
        for (s32 row = 0; row < to.height; ++row) {
            const s32 sourceRow = to.height > from.height ? row / 2 : to.height < from.height ? row * 2 : row;
            CopyRow(to, to.Row(row), from.Row(std::min(sourceRow, from.height - 1)));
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

void ConvertPairs(const Tools& tools, const Picture& source, const Picture& destination) {
    static_assert(kMaxWidth <= kScratchBytes);
    CopyPlane(source.planes[0], destination.planes[0]);
    const Plane &from = source.planes[1], &to = destination.planes[1];
    for (s32 row = 0; row < to.height; ++row) {
        u8 *u = tools.scratch, *v = tools.scratch + kMaxWidth / 2;
        if (destination.planeCount == 3) {
            u = to.Row(row);
            v = destination.planes[2].Row(row);
        }
        if (source.planeCount == 3) {
            u = from.Row(row);
            v = source.planes[2].Row(row);
        } else {
            SplitChroma(tools, source.yuvType, from.Row(row), from.width, u, v);
        }
        if (destination.planeCount == 2) JoinChroma(tools, destination.yuvType, u, v, to.width, to.Row(row));
    }
}

void ScaleNv12(const Tools& tools, const Picture& source, const Picture& destination) {
    ScalePlane(tools, source.planes[0], destination.planes[0]);

    struct Memory {
        ColumnTable columns;
        ScaledRows<2> rows;
        u8 source[2][kMaxWidth / 2];
        u8 scaled[2][kStripColumns];
    };
    static_assert(sizeof(Memory) <= kScratchBytes);
    const Plane &from = source.planes[1], &to = destination.planes[1];
    const Precision precision = PlanePrecision(tools);
    const Axis across = AlignCorners(from.width, to.width);
    const Axis down = AlignCorners(from.height, to.height);
    for (s32 first = 0; first < to.width; first += kStripColumns) {
        const s32 count = std::min(kStripColumns, to.width - first);
        auto& memory = *new (tools.scratch) Memory;
        FillColumns(memory.columns, across, first, count, from.width, precision);
        const auto fetch = [&](s32 row, u16(&sums)[2][kStripColumns]) {
            SplitChroma(tools, source.yuvType, from.Row(row), from.width, memory.source[0], memory.source[1]);
            for (s32 i = 0; i < 2; ++i)
                tools.rows->ScaleRow(memory.columns, memory.source[i], sums[i]);
        };
        for (s32 row = 0; row < to.height; ++row) {
            memory.rows.Write(*tools.rows, MixAt(down[row], from.height, precision), precision, count, fetch,
                              {memory.scaled[0], memory.scaled[1]});
            JoinChroma(tools, destination.yuvType, memory.scaled[0], memory.scaled[1], count, to.Row(row) + 2 * first);
        }
    }
}

}  // namespace orv::resizer

namespace orv {

void ImgScalePlaneBilinear(u8* scratch, const ImgConstPlane& source, const ImgMutablePlane& destination) {
    resizer::Tools tools = resizer::SelectTools(scratch);
    tools.roundsWeights = false;
    const resizer::Plane from = {
        const_cast<u8*>(source.pu8Data), source.stride, source.l32Width, source.l32Height, 1, 0};
    const resizer::Plane to = {
        destination.pu8Data, destination.stride, destination.l32Width, destination.l32Height, 1, 0};
    resizer::ScalePlane(tools, from, to);
}

}  // namespace orv
