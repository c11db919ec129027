// The portable way of a block from samples to levels and back.
#include "common/base/copy_plane.h"
#include "common/mpeg/dequantise.h"
#include "common/mpegenc/residual.h"
#include "common/transform/chen_wang.h"
#include "common/transform/forward_dct.h"
#include "mpeg4enc/include/kernels.h"

namespace orv::mpeg4enc {
namespace {

// Takes a block from samples to quantised levels and on to the reconstruction that a decoder would
// also arrive at. The prediction is subtracted, the difference transformed and quantised, and the
// levels then go back through dequantiser and inverse transform onto the same prediction. Intra
// blocks quantise their DC apart with its own scaler, and inter blocks use a dead zone for all
// coefficients.
bool MP4QuantIntra8x8_c(const s16* src, s16* dst, s32 dcScaler, s32 qp) {
    dst[0] = static_cast<s16>(DivideRounded(src[0], dcScaler));
    return Quantise(dst, src, 1, qp, 0, kAnyLevel);
}

bool MP4QuantNonIntra8x8_c(const s16* src, s16* dst, s32 qp) {
    return Quantise(dst, src, 0, qp, InterDeadZone(qp), kAnyLevel);
}

}  // namespace

u32 MP4Transform_c(const Samples& src, const Samples& pred, s16* levels, s32 qp, s32 dcScaler, const Samples& rec) {
    const bool intra = dcScaler > 0;
    // A row of zeros with stride 0 stands in for the prediction of an intra block, so both kinds
    // share the subtraction and the reconstruction.
    const u8* prediction = intra ? kZeroRow : pred.first;
    const ptrdiff_t stride = intra ? 0 : pred.stride;
    s16 block[64];
    Subtract8x8(block, src.first, src.stride, prediction, stride);
    DCT8x8_c(block);
    const bool coded =
        intra ? MP4QuantIntra8x8_c(block, levels, dcScaler, qp) : MP4QuantNonIntra8x8_c(block, levels, qp);
    // An intra block is rebuilt even when coded is false, because its DC is sent regardless.
    if (intra) {
        mpeg::Mp4DecH263DequantIntra_c(block, levels, qp, dcScaler);
    } else if (coded) {
        mpeg::Mp4DecH263DequantInter_c(block, levels, qp);
    } else {
        // Without levels the residual is zero, so the prediction itself is the reconstruction and
        // the inverse transform is spared.
        CopyPlane(prediction, stride, rec.first, rec.stride, 8, 8);
        return 0;
    }
    IDCT8x8_c(block);
    Reconstruct8x8(block, rec.first, rec.stride, prediction, stride);
    return coded;
}

u32 Mp4TransformMulti_c(const Samples& src, const Samples* pred, s16 (*levels)[64], s32 qp, s32 dcScaler,
                        const Samples& rec) {
    return TransformLumaBlocks<MP4Transform_c>(src, pred, levels, qp, dcScaler, rec);
}

}  // namespace orv::mpeg4enc
