/*
 * Copies the cropped part of a stored picture into the host's buffer as packed Y, U and V planes
 * in 4:2:0. H264DecVopOutput works out where each plane starts on both sides, then takes one of
 * three ways: deinterlacing, weaving two stacked fields line by line, or a plain copy. The output
 * rows have no padding, so the plane width is also their pitch.
 */
#include "common/base/copy_plane.h"
#include "h264dec/include/decoder.h"
#include "h264dec/include/kernels.h"

namespace orv::h264dec {
namespace {

// A plane of the stored picture and its place in the host's buffer.
struct OutputPlane {
    // Points at the first pixel inside the cropping, not at the start of the stored plane.
    const u8* source;
    s32 stride;
    u8* out;
    s32 width, height;
};

// Rows of the upper and of the lower half in turn
void WeavePlane(const OutputPlane& plane) {
    const s32 lower = plane.height / 2;
    // A pitch of two output rows lets each half fill every other row. At a height of 576, source
    // rows 0 to 287 go to rows 0, 2, up to 574, and rows 288 to 575 go to 1, 3, up to 575.
    const ptrdiff_t pitch = 2 * ptrdiff_t{plane.width};
    CopyPlane(plane.source, plane.stride, plane.out, pitch, plane.width, plane.height - lower);
    CopyPlane(plane.source + ptrdiff_t{lower} * plane.stride, plane.stride, plane.out + plane.width, pitch, plane.width,
              lower);
}

void DeinterlacePlane(const H264DecMTDecoder& decoder, DecDeinterlaceKernel* kernel, const OutputPlane& plane,
                      bool stacked) {
    // Stacked fields lie one below the other and are read line by line; otherwise the second field
    // starts one line down and both are read with a doubled stride.
    const ptrdiff_t secondField = stacked ? ptrdiff_t{plane.height / 2} * plane.stride : plane.stride;
    kernel({plane.source, plane.source + secondField, stacked ? plane.stride : 2 * plane.stride, plane.out,
            plane.out + plane.width, 2 * plane.width, plane.width, plane.height, decoder.pu8DeinterlaceWork,
            decoder.pu8DeinterlaceHistory});
}

// Deinterlacing is for the sizes of interlaced television.
bool IsTelevisionSize(s32 width, s32 height) {
    return ((width == 720 || width == 704 || width == 352) && (height == 576 || height == 480)) ||
           (width == 1920 && height == 1088);
}

}  // namespace

void H264DecVopOutput(H264DecMTDecoder& decoder, const H264DecFrameStore& store, bool deinterlace,
                      VidDecOutput& output) {
    const H264DecGeometry& geometry = store.tGeometry;
    const s32 width = store.l32CropWidth, height = store.l32CropHeight;
    const ptrdiff_t lumaOrigin = ptrdiff_t{store.l32CropTop} * geometry.l32YStride + store.l32CropLeft;
    // Chroma has half the resolution both ways: a crop of 8 lines and 16 columns skips 4 lines and
    // 8 columns there.
    const ptrdiff_t chromaOrigin = ptrdiff_t{store.l32CropTop / 2} * geometry.l32UVStride + store.l32CropLeft / 2;
    const ptrdiff_t lumaBytes = ptrdiff_t{width} * height;
    output.l32Width = width;
    output.l32Height = height;
    // For 720x576 luma takes 414720 bytes, U starts right behind it and V at 414720 * 5 / 4 =
    // 518400. The buffer must hold 622080 bytes in all.
    const OutputPlane planes[3] = {
        {store.pu8Y + lumaOrigin, geometry.l32YStride, output.pu8Picture, width, height},
        {store.pu8U + chromaOrigin, geometry.l32UVStride, output.pu8Picture + lumaBytes, width / 2, height / 2},
        {store.pu8V + chromaOrigin, geometry.l32UVStride, output.pu8Picture + lumaBytes * 5 / 4, width / 2,
         height / 2}};

    // When one of these conditions fails, the picture still comes out, woven or copied, without an
    // error.
    if (deinterlace && decoder.pfnDeinterlace && decoder.pu8DeinterlaceWork && !store.u8HalfHeight &&
        IsTelevisionSize(width, height)) {
        // The planes are processed one after another, as they share the work and history buffers.
        // The chosen kernel is for luma; chroma takes the median one whatever the choice.
        DeinterlacePlane(decoder, decoder.pfnDeinterlace, planes[0], store.u8StackedFields);
        for (s32 i = 1; i < 3; ++i)
            DeinterlacePlane(decoder, DecDeinterlaceTable[DEC_DEINTERLACE_MEDIAN], planes[i], store.u8StackedFields);
    } else if (store.u8StackedFields) {
        for (const OutputPlane& plane : planes)
            WeavePlane(plane);
    } else {
        H264DecDspTable.H264DecCopyPicture420(planes[0].source, planes[1].source, planes[2].source, geometry.l32YStride,
                                              planes[0].out, planes[1].out, planes[2].out, width, height);
    }
}

}  // namespace orv::h264dec
