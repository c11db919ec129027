// The frame of all forms of H265DecProcessSAOCUOrg: the block is copied with its neighbours and filtered from there.
#pragma once

#include <cstring>

#include "h265dec/include/kernels.h"

namespace orv::h265dec {
namespace {  // the including file may be compiled for another processor

constexpr ptrdiff_t kSaoCopyStride = 80;

// In whole vectors, from one sample before each line on.
inline void CopyWithNeighbours(u8* copy, const H265DecSaoBlock& block) {
    const auto copyLine = [&](s32 y, const u8* line) {
#pragma GCC unroll 5
        for (s32 x = -1; x < kSaoCopyStride - 1; x += 16)
            if (x <= block.width) std::memcpy(copy + y * kSaoCopyStride + x, line + x, 16);
    };
    copyLine(-1, block.above);
    for (s32 y = 0; y <= block.height; ++y)
        copyLine(y, block.samples + y * block.stride);
    for (s32 y = 0; block.left && y < block.height; ++y)
        copy[y * kSaoCopyStride - 1] = block.left[y];
}

template <h265::SaoBlockKernel* kRectangle>
void H265DecProcessSAOCUOrg(const h265::SaoOffsets& sao, const H265DecSaoBlock& original) {
    const H265DecSaoBlock block = original;
    alignas(16) u8 memory[(64 + 2) * kSaoCopyStride];
    u8* const copy = memory + kSaoCopyStride + 1;
    CopyWithNeighbours(copy, block);
    const auto filter = [&](s32 x, s32 y, s32 width, s32 height) {
        kRectangle(sao, copy + y * kSaoCopyStride + x, kSaoCopyStride, block.samples + y * block.stride + x,
                   block.stride, width, height);
    };
    const H265DecSaoBorders& has = block.borders;
    const bool sideways = sao.type != h265::kSaoVertical && sao.type != h265::kSaoBand;
    const bool upwards = sao.type != h265::kSaoHorizontal && sao.type != h265::kSaoBand;
    const s32 left = sideways && !has.left, right = block.width - (sideways && !has.right);
    const s32 top = upwards && !has.top, bottom = block.height - (upwards && !has.bottom);
    filter(left, top, right - left, bottom - top);

    // Two corner samples of a diagonal class depend on the area behind that corner alone.
    const auto corner = [&](s32 x, s32 y, bool available) {
        const bool filtered = x >= left && x < right && y >= top && y < bottom;
        if (available && !filtered) filter(x, y, 1, 1);
        if (!available) block.samples[y * block.stride + x] = copy[y * kSaoCopyStride + x];
    };
    if (sao.type == h265::kSaoFalling) {
        corner(0, 0, has.topLeft);
        corner(block.width - 1, block.height - 1, has.bottomRight);
    } else if (sao.type == h265::kSaoRising) {
        corner(block.width - 1, 0, has.topRight);
        corner(0, block.height - 1, has.bottomLeft);
    }
}

}  // namespace
}  // namespace orv::h265dec
