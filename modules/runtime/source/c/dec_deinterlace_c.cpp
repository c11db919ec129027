// The deinterlacers for decoded pictures, in plain C++.
#include "runtime/source/c/dec_deinterlace_lines.h"

namespace orv {

// Each kernel makes the lines between those of the top field and then copies that field unchanged.
void DecDeinterlaceMedian_c(const DecFieldPlane& plane) {
    const LinePairs pairs{plane};
    MedianPairs(pairs, pairs.Count());
    pairs.KeepTopField();
}

void DecDeinterlaceLineDouble_c(const DecFieldPlane& plane) {
    const LinePairs pairs{plane};
    for (s32 k = 0; k < pairs.Count(); ++k)
        CopyLine(pairs.Out(k), pairs.Top(k), pairs.width);
    pairs.KeepTopField();
}

// The work buffer must hold ten lines of the width: two sets of three measures and four comb
// lines.
void DecDeinterlaceMotionAdaptive_c(const DecFieldPlane& plane) {
    DeinterlaceAdaptive<PlainLines<1>, false>({plane});
}

void DecDeinterlaceMotionEdge_c(const DecFieldPlane& plane) {
    DeinterlaceAdaptive<PlainLines<1>, true>({plane});
}

}  // namespace orv
