/*
 * Turns a square of one colour component into quantised levels and then into the samples of the
 * reconstructed picture. CodeBlock calls TransformAndQuant first, and its result decides the rest:
 * with levels left, the inverse kernels rebuild the block on top of the prediction, and without
 * them the prediction itself is copied. Both directions take their kernels from H265EncDspTable
 * and share context.scratch.coefficients, so dequantising overwrites the forward coefficients.
 */
#include "h265enc/include/transform_units.h"

#include "h265enc/include/kernels.h"

namespace orv::h265enc {
namespace {

struct TransformPair {
    ForwardKernel* forward;
    h265::InverseTransformKernel* inverse;
};

// `transform` counts only for 4x4 blocks; the larger sizes return before it is looked at. Any
// log2Size other than 3, 4 or 5 is handled as 4x4.
TransformPair TransformsOf(s32 log2Size, Transform4x4 transform) {
    const H265EncKernelTable& kernels = H265EncDspTable;
    if (log2Size == 5) return {kernels.H265EncPartialButterfly32, kernels.H265EncPartialButterflyInverse32};
    if (log2Size == 4) return {kernels.H265EncPartialButterfly16, kernels.H265EncPartialButterflyInverse16};
    if (log2Size == 3) return {kernels.H265EncPartialButterfly8, kernels.H265EncPartialButterflyInverse8};
    if (transform == kDst) return {kernels.H265EncFastForwardDst, kernels.H265EncFastInverseDst};
    return {kernels.H265EncPartialButterfly4, kernels.H265EncPartialButterflyInverse4};
}

s32 Log2SizeOf(s32 component, const H265EncSquare& square) {
    // Chroma blocks have half the width of the luma square: log2Size 4 stays 16x16 for luma and
    // becomes 3, so 8x8, for chroma.
    return square.log2Size - (component != kLuma);
}

s32 H265EncGetQPforQuant(const H265EncContext& context, s32 component) {
    return component == kLuma ? context.qp : h265::kChromaQp[context.qp];
}

void InvTransformAndDeQuant(H265EncContext& context, s32 component, s32 log2Size, Transform4x4 transform,
                            const s16* levels, ConstPlane prediction, Plane picture) {
    s16* const coefficients = context.scratch.coefficients;
    H265EncDspTable.H265EncDeQuant(coefficients, levels, log2Size, H265EncGetQPforQuant(context, component));
    TransformsOf(log2Size, transform)
        .inverse(picture.samples, picture.stride, prediction.samples, prediction.stride, coefficients);
}

}  // namespace

bool TransformAndQuant(H265EncContext& context, s32 component, const H265EncSquare& square, ConstPlane prediction,
                       Transform4x4 transform, s16* levels) {
    const s32 log2Size = Log2SizeOf(component, square);
    s16* const coefficients = context.scratch.coefficients;
    TransformsOf(log2Size, transform)
        .forward(coefficients, context.ctu.source.At(component, square.x, square.y), prediction);
    return H265EncDspTable.H265EncQuant(
        levels, coefficients, log2Size,
        {H265EncGetQPforQuant(context, component), context.intraSlice, context.levelThreshold});
}

bool CodeBlock(H265EncContext& context, s32 component, const H265EncSquare& square, ConstPlane prediction,
               Transform4x4 transform) {
    const s32 log2Size = Log2SizeOf(component, square);
    const Plane picture = context.ctu.reconstruction.At(component, square.x, square.y);
    s16* const levels = context.ctu.record->Levels(component, square.partition);
    const bool coded = TransformAndQuant(context, component, square, prediction, transform, levels);
    // The levels may be read only when `coded` is true: Quant_sse2, for one, returns false without
    // writing them.
    if (coded)
        InvTransformAndDeQuant(context, component, log2Size, transform, levels, prediction, picture);
    else
        H265EncDspTable.H265EncSaveBuf(picture, prediction, 1 << log2Size);
    return coded;
}

}  // namespace orv::h265enc
