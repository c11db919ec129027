#include "common/picture/borders.h"

#include <cstring>

namespace orv {
namespace {

void RepeatLine(u8* line, ptrdiff_t step, s32 bytes, s32 copies) {
    for (s32 i = 1; i <= copies; ++i)
        std::memcpy(line + i * step, line, static_cast<size_t>(bytes));
}

}  // namespace

void ExtendSides(u8* line, ptrdiff_t stride, s32 width, s32 lines, s32 border) {
    constexpr s32 kChunk = 16;  // a fill of constant size is one store, not a call
    for (; lines > 0; --lines, line += stride) {
        const u8 left = line[0], right = line[width - 1];
        s32 x = 0;
        for (; x + kChunk <= border; x += kChunk) {
            std::memset(line - border + x, left, kChunk);
            std::memset(line + width + x, right, kChunk);
        }
        if (x == border) continue;
        std::memset(line - border + x, left, static_cast<size_t>(border - x));
        std::memset(line + width + x, right, static_cast<size_t>(border - x));
    }
}

void ExtendTopAndBottom(u8* plane, ptrdiff_t stride, s32 width, s32 height, s32 sideBorder, s32 border, bool fields) {
    const s32 parts = fields ? 2 : 1;
    const ptrdiff_t step = parts * stride;
    for (s32 part = 0; part < parts; ++part) {
        u8* const first = plane + part * stride - sideBorder;
        RepeatLine(first, -step, width + 2 * sideBorder, border);
        RepeatLine(first + (height / parts - 1) * step, step, width + 2 * sideBorder, border);
    }
}

void ExtendPlaneRows(u8* plane, ptrdiff_t stride, s32 width, s32 height, s32 border, s32 first, s32 end) {
    if (first >= end) return;
    ExtendSides(plane + first * stride, stride, width, end - first, border);
    if (first == 0) RepeatLine(plane - border, -stride, width + 2 * border, border);
    if (end == height) RepeatLine(plane + (height - 1) * stride - border, stride, width + 2 * border, border);
}

}  // namespace orv
