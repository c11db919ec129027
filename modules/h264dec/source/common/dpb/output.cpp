// Writes the cropped picture of a frame store to the host.
#include "h264dec/include/decoder.h"
#include "h264dec/include/kernels.h"

namespace orv::h264dec {

void H264DecVopOutput(H264DecMTDecoder& decoder, const H264DecFrameStore& store, const VidDecInput& input,
                      VidDecOutput& output) {
    const ptrdiff_t lumaStride = store.tGeometry.l32YStride, chromaStride = store.tGeometry.l32UVStride;
    const s32 width = store.l32CropWidth, height = store.l32CropHeight;
    const ptrdiff_t luma = store.l32CropTop * lumaStride + store.l32CropLeft;
    // Chroma has half the rows and columns, so the crop is halved: 8 rows and 4 columns of luma
    // become 4 rows and 2 columns here.
    const ptrdiff_t chroma = store.l32CropTop / 2 * chromaStride + store.l32CropLeft / 2;
    // The sizes are those of the cropped luma. With stacked fields the lower one starts halfway
    // down, at row 540 of 1080; otherwise the row is 0. A half-height picture is not taken as
    // interlaced, whatever its size.
    const DecOutputPicture picture = {.tPlanes = {store.pu8Y + luma, store.pu8U + chroma, store.pu8V + chroma,
                                                  lumaStride, chromaStride, width, height},
                                      .l32LowerFieldRow = store.u8StackedFields ? height / 2 : 0,
                                      .bInterlaced = !store.u8HalfHeight && DecIsInterlacedSize(width, height)};
    DecOutputWrite(decoder.tOutput, picture, H264DecDspTable.H264DecCopyPicture420, input, output);
}

}  // namespace orv::h264dec
