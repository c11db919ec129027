/*
 * Pairs the caller's scratch memory with the portable kernels, without asking the processor.
 */
#include "imagelib/include/img_scale_plane.h"
#include "imagelib/source/common/img_resizer/resizer_kernels.h"

namespace orv::resizer {

Tools SelectTools(u8* scratch) {
    return {&kPortableRows, scratch, false};
}

}  // namespace orv::resizer
