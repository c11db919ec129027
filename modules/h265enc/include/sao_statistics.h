// Which samples of a block count for which SAO class: the frame of the portable and the fast forms of the statistics.
#pragma once

#include "h265enc/include/sao.h"

namespace orv::h265enc {

// Adds a rectangle of up to 64 rows to the four categories of the edge class whose neighbours lie at plus and minus
// `neighbour`.
using EdgeStatsKernel = void(const u8* deblocked, ptrdiff_t stride, const u8* source, ptrdiff_t sourceStride, s32 width,
                             s32 height, ptrdiff_t neighbour, H265EncSaoClass* categories);
EdgeStatsKernel CalcSaoEdgeStats_c;

// Adds a rectangle of up to 64x64 to the 32 bands. It has no faster form.
void CalcSaoBandStats_c(const u8* deblocked, ptrdiff_t stride, const u8* source, ptrdiff_t sourceStride, s32 width,
                        s32 height, H265EncSaoClass* bands);

// Samples that are left out at open sides, and below the horizontal class always.
struct SaoMargins {
    s32 right, bottom;
};
constexpr SaoMargins kLumaMargins = {5, 4}, kChromaMargins = {3, 2};

template <EdgeStatsKernel kAddEdges>
H265EncSaoStats GatherStats(ConstPlane deblocked, ConstPlane source, s32 size, H265EncNDBFBlock open,
                            SaoMargins margins) {
    struct Range {
        s32 first, end;
    };
    H265EncSaoStats stats = {};
    const auto addEdges = [&](s32 type, Range x, Range y) {
        kAddEdges(deblocked.At(x.first, y.first).samples, deblocked.stride, source.At(x.first, y.first).samples,
                  source.stride, x.end - x.first, y.end - y.first, h265::SaoNeighbourStep(type, deblocked.stride),
                  stats.edge[type]);
    };
    const Range columns = {0, open.right ? size - margins.right : size};
    const Range rows = {0, open.bottom ? size - margins.bottom : size};
    const Range innerColumns = {!open.left, open.right ? columns.end : size - 1};
    const Range innerRows = {!open.top, open.bottom ? rows.end : size - 1};
    CalcSaoBandStats_c(deblocked.samples, deblocked.stride, source.samples, source.stride, columns.end, rows.end,
                       stats.band);
    addEdges(h265::kSaoHorizontal, innerColumns, {0, size - margins.bottom});
    addEdges(h265::kSaoVertical, columns, innerRows);
    addEdges(h265::kSaoFalling, innerColumns, innerRows);
    addEdges(h265::kSaoRising, innerColumns, innerRows);
    return stats;
}

}  // namespace orv::h265enc
