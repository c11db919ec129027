// SAO and ALF in plain form, outside the decoding path: they read a copy of the whole picture, which the caller brings,
// and give the samples of the forms that go row by row. A copy has the picture's size.
#pragma once

#include "svac2dec/include/loop_filters.h"

namespace orv::svac2dec {

// ---- Sample adaptive offset

// One copy is for the filter to read, the other to undo it with.
void SVAC2DecSaoSaveFrame(const SVAC2DecPicPlanes& picture, const SVAC2DecPicPlanes (&copies)[2]);
void SVAC2DecRestoreBufForSAO(const SVAC2DecPicPlanes& picture, const SVAC2DecPicPlanes& copy, s32 plane);

// `copy` holds the deblocked picture.
void SVAC2DecSaoFrameProcessLine(const SVAC2DecContext& context, const SVAC2DecPicPlanes& copy, s32 sbRow);
void SVAC2DecSaoFrameProcess(const SVAC2DecContext& context, const SVAC2DecPicPlanes& copy);

// ---- Adaptive loop filter

// Where the filter is off, the destination is not written.
struct AlfPicture {
    const SVAC2DecSPS& sps;
    const SVAC2DecALFParam (&params)[kPlanes];
    const SVAC2DecSuperblock* superblocks;  // in raster order
    const SVAC2DecPicPlanes &source, &destination;
};

void SVAC2DecAlfProcessOneLine(const AlfPicture& picture, s32 sbRow);
void SVAC2DecAlfProcess(const AlfPicture& picture);

void CopyFrameForAlf(const SVAC2DecPicPlanes& picture, const SVAC2DecPicPlanes& copy);
// Filters the context's picture in place, by way of `copy`.
void SVAC2DecAlfDecodeProcess(const SVAC2DecContext& context, const SVAC2DecPicPlanes& copy);

}  // namespace orv::svac2dec
