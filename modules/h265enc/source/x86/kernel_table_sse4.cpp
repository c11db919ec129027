// The entries of the kernel table that have an SSE4 form.
#include "common/h265/intra_prediction_simd.h"
#include "h265enc/include/intra_forms.h"
#include "h265enc/include/kernel_forms.h"

namespace orv::h265enc {
namespace {

// With the modes known, every row's offset and weights are constants.
[[gnu::flatten]] void H265PredIntraAngs16_ssse3(u8* blocks, const H265EncLumaReferences& references) {
    PredictSevenAngles(blocks, references, [](u8* dst, ptrdiff_t stride, const h265::IntraReferences& lines, s32 mode) {
        h265::AngularBlockSimd<4>(dst, stride, lines, 4, mode, true);
    });
}

}  // namespace

void H265EncInitSSE4Functions(H265EncKernelTable& table) {
    table.H265EncPredIntraAngs16 = H265PredIntraAngs16_ssse3;
}

}  // namespace orv::h265enc
