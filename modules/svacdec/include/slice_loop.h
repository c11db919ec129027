// Decodes the macroblocks of a picture:  SVACDecResetPictureState; one of the loops for each slice, after its header
// and reader stand in the context; SVACDecFinishPicture.
#pragma once

#include "svacdec/include/slice_context.h"

namespace orv::svacdec {

void SVACDecResetPictureState(SVACDecSliceContext& context);

// For pictures without and with regions of interest. After an error the macroblocks before it stand.
u32 SVACDecDecodeSlice(SVACDecSliceContext& context);
u32 SVACDecDecodeSliceRoi(SVACDecSliceContext& context);

// Fills the macroblocks that no slice brought, makes the borders and publishes all rows.
void SVACDecFinishPicture(SVACDecSliceContext& context);

// Makes (l32MbX, l32MbY) the macroblock to be parsed: finds its neighbours and gives it the next record of the batch.
void SVACDecPrepareMacroblock(SVACDecSliceContext& context);

}  // namespace orv::svacdec
