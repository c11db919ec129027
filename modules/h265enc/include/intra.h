// Intra prediction from the picture's reconstruction, and the intra candidates of a CU.
#pragma once

#include "h265enc/include/encoder.h"
#include "h265enc/include/kernels.h"

namespace orv::h265enc {

void H265EncInitRefLuma(H265EncLumaReferences& references, const H265EncContext& context, const H265EncSquare& block);
void H265EncIntraPredLuma(Plane dst, const H265EncLumaReferences& references, s32 mode, s32 log2Size);

// One mode of a luma block, or of both planes of its chroma, in the context's trial buffers.
ConstPlane PredictIntraLuma(H265EncContext& context, const H265EncSquare& block, s32 mode);
H265EncBlockBuf H265EncIntraPredChroma(H265EncContext& context, const H265EncSquare& block, s32 mode);

// The chroma modes that can be named beside that of the luma.
std::array<u8, 4> H265EncGetAllowedChromaDir(s32 lumaMode);

// Chooses the modes of one or four PUs; tells whether the result was cheaper than `best` and has replaced it. Four PUs
// leave their rough reconstruction in the picture either way.
bool IntraPredict(H265EncContext& context, H265EncCU& best, PartSize partSize);

// Puts the rough reconstruction of an intra CU's luma into the picture.
void RoughIntraRecon(H265EncContext& context, const H265EncCU& cu);

}  // namespace orv::h265enc
