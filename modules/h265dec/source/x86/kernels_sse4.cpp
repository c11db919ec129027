// Sample adaptive offset that looks its offsets up with a byte shuffle.
#include "common/h265/sao_block_simd.h"
#include "h265dec/include/sao_in_place.h"

namespace orv::h265dec {

void H265DecInitSSE4Functions(H265DecKernelTable& table) {
    table.H265DecProcessSAOCUOrg = H265DecProcessSAOCUOrg<h265::SaoBlockSimd>;
    table.H265DecProcessSAOBlock = h265::SaoBlockSimd;
}

}  // namespace orv::h265dec
