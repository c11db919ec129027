// The angular intra predictions of a block of 16x16, in plain C++.
#include "h265enc/include/intra_forms.h"
#include "h265enc/include/kernel_forms.h"

namespace orv::h265enc {

void H265EncPredIntraAngs16_c(u8* blocks, const H265EncLumaReferences& references) {
    PredictSevenAngles(blocks, references, [](u8* dst, ptrdiff_t stride, const h265::IntraReferences& lines, s32 mode) {
        H265EncDspTable.IntraPredAng_NoTranspose(dst, stride, lines, 4, mode, true);
    });
}

}  // namespace orv::h265enc
