// The parts of the macroblock layer. Each works on the context's current records and returns 0 or an error code.
#pragma once

#include "svacdec/include/slice_context.h"

namespace orv::svacdec {

constexpr u32 kIntraMbTypes = 65;  // Intra 4x4, then Intra 8x8 with each coded block pattern

// Prediction modes and coded block pattern; `type` counts from the first intra type of the slice.
u32 SVACDecDecodeIntraMB(SVACDecSliceContext& context, u32 type);

// References and vectors of the inter types of P and B slices.
constexpr u32 kPInterMbTypes = 4, kBInterMbTypes = 23;
void SVACDecDecodePMB(SVACDecSliceContext& context, u32 type);
u32 SVACDecDecodeBMB(SVACDecSliceContext& context, u32 type);

// The motion of skipped macroblocks, and in B slices of direct ones.
void SVACDecDeriveSkip(SVACDecSliceContext& context);
void SVACDecDeriveDirect(SVACDecSliceContext& context);

// The levels of the blocks that the coded block pattern names.
u32 SVACDecDecodeIntraResidual(SVACDecSliceContext& context);
u32 SVACDecDecodeInterResidual(SVACDecSliceContext& context);
u32 SVACDecDecodeChromaResidual(SVACDecSliceContext& context);

}  // namespace orv::svacdec
