// The edge-following deinterlacer with SSSE3.
#include "runtime/source/x86/dec_deinterlace_vectors.h"

namespace orv {

void DecDeinterlaceMotionEdge_ssse3(const DecFieldPlane& plane) {
    DeinterlaceAdaptive<VectorLines, true>({plane});
}

}  // namespace orv
