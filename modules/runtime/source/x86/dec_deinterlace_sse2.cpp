// The deinterlacers for decoded pictures with SSE2.
#include "runtime/source/x86/dec_deinterlace_vectors.h"

namespace orv {

// Unlike the portable form this keeps the bottom field's last line.
void DecDeinterlaceMedian_sse2(const DecFieldPlane& plane) {
    const LinePairs pairs{plane};
    MedianPairs(pairs, pairs.Count() - 1);
    pairs.KeepLastBottomLine();
    pairs.KeepTopField();
}

void DecDeinterlaceMotionAdaptive_sse2(const DecFieldPlane& plane) {
    DeinterlaceAdaptive<VectorLines, false>({plane});
}

void DecDeinterlaceMotionEdge_sse2(const DecFieldPlane& plane) {
    DeinterlaceAdaptive<VectorLines, true>({plane});
}

}  // namespace orv
