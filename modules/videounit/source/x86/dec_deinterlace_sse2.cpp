#include "videounit/source/c/dec_deinterlace_lines.h"

namespace orv {

// Unlike the portable form this keeps the bottom field's last line.
void DecDeinterlaceMedian_sse2(const DecFieldPlane& plane) {
    const LinePairs pairs{plane};
    MedianPairs(pairs, pairs.Count() - 1);
    pairs.KeepLastBottomLine();
    pairs.KeepTopField();
}

void DecDeinterlaceMotionAdaptive_sse2(const DecFieldPlane& plane) {
    DeinterlaceAdaptive<PlainLines<16>, false>({plane});
}

void DecDeinterlaceMotionEdge_sse2(const DecFieldPlane& plane) {
    DeinterlaceAdaptive<PlainLines<16>, true>({plane});
}

}  // namespace orv
