// Keeps the edges of a macroblock for the intra prediction of its neighbours.
#include <cstring>

#include "h264dec/include/kernel_forms.h"

namespace orv::h264dec {

void H264DecSaveMBNeighbour_c(H264DecSliceContext& context, s32 /*nextMbType*/) {
    H264DecReconState& recon = context.tRecon;
    const auto save = [](const u8* mb, ptrdiff_t stride, s32 size, u8* top, u8* left, u8& corner) {
        corner = top[size - 1];  // of the macroblock above: above left of the next one
        std::memcpy(top, mb + (size - 1) * stride, static_cast<size_t>(size));
        for (s32 y = 0; y < size; ++y)
            left[y] = mb[y * stride + size - 1];
    };
    const s32 x = context.u16MbX;
    save(recon.pu8MbY, context.tPic.l32YStride, 16, recon.pu8TopY + 16 * x, recon.au8LeftY, recon.u8CornerY);
    save(recon.pu8MbU, context.tPic.l32UVStride, 8, recon.pu8TopU + 8 * x, recon.au8LeftU, recon.u8CornerU);
    save(recon.pu8MbV, context.tPic.l32UVStride, 8, recon.pu8TopV + 8 * x, recon.au8LeftV, recon.u8CornerV);
}

}  // namespace orv::h264dec
