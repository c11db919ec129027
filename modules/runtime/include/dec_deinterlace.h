// Deinterlaces decoded planes at output: the top field's lines stay, the bottom field's are made anew.
//
// A decoder calls DecPostProcInitOnce at Open. At output the luma plane goes through the kernel of the chosen mode,
// each chroma plane through that of mode 0:
//
//     DecDeinterlaceTable[mode]({top, bottom, fieldStride, out, out + stride, 2 * stride, w, h, work, history});
#pragma once

#include "common/base/types.h"

namespace orv {

enum DecDeinterlaceMode {
    DecDeinterlaceMedian,
    DecDeinterlaceLineDouble,
    DecDeinterlaceMotionAdaptive,
    DecDeinterlaceMotionEdge,  // also follows slanted edges
    DEC_DEINTERLACE_MODES
};

struct DecFieldPlane {
    const u8 *top, *bottom;  // first line of each field
    ptrdiff_t stride;        // from line to line within a field
    u8 *outTop, *outBottom;  // first even and first odd line of the output; may be the fields themselves
    ptrdiff_t outStride;     // from even to even line
    s32 width, height;       // of the output
    u8* work;                // modes 2 and 3: DecDeinterlaceWorkBytes
    u8* history;             // mode 3: DecDeinterlaceHistoryBytes, zeros before the plane's first picture
};

constexpr s64 DecDeinterlaceWorkBytes(s64 width) {
    return width * 10;
}
constexpr s64 DecDeinterlaceHistoryBytes(s64 width, s64 height) {
    return width * height / 2;
}

using DecDeinterlaceKernel = void(const DecFieldPlane& plane);

extern DecDeinterlaceKernel* DecDeinterlaceTable[DEC_DEINTERLACE_MODES];

// Chooses the kernels for this processor, once for the process.
void DecPostProcInitOnce();

DecDeinterlaceKernel DecDeinterlaceMedian_c, DecDeinterlaceMedian_sse2;
DecDeinterlaceKernel DecDeinterlaceLineDouble_c;
DecDeinterlaceKernel DecDeinterlaceMotionAdaptive_c, DecDeinterlaceMotionAdaptive_sse2;
DecDeinterlaceKernel DecDeinterlaceMotionEdge_c, DecDeinterlaceMotionEdge_sse2, DecDeinterlaceMotionEdge_ssse3;

}  // namespace orv
