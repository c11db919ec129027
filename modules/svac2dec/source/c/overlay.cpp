// Lays a small picture over the delivered one.
#include "common/pixels/blend.h"
#include "svac2dec/include/kernel_forms.h"

namespace orv::svac2dec {

// Luma of 255 in the overlay is opaque, whatever its alpha, and so is the chroma that it lies on. Columns are drawn in
// fours.
void SVAC2DecAddLogo420Frame_c(const SVAC2DecOverlayPicture& picture, const SVAC2DecOverlay& overlay) {
    // An overlay that starts outside the picture loses the part that sticks out: a top of -6
    // becomes 0 and the crop grows by 6 lines.
    const s32 top = std::max(overlay.l32Top, 0), left = std::max(overlay.l32Left, 0);
    const s32 cropTop = overlay.l32CropTop + top - overlay.l32Top,
              cropLeft = overlay.l32CropLeft + left - overlay.l32Left;
    const s32 rows = std::min(overlay.l32Height - cropTop - overlay.l32CropBottom, overlay.l32DstHeight - top);
    // Rounded down to a multiple of four, so 30 columns become 28. A negative width stays negative
    // and is caught below.
    const s32 columns = std::min(overlay.l32Width - cropLeft - overlay.l32CropRight, overlay.l32DstWidth - left) & ~3;
    if (rows <= 0 || columns <= 0) return;

    const ptrdiff_t width = overlay.l32Width;
    // The overlay's planes lie one after the other without padding: luma, Cb, Cr. Its alpha has a
    // luma plane and then a single chroma plane, used for both Cb and Cr.
    const ptrdiff_t chromaBytes = width / 2 * (overlay.l32Height / 2);
    const u8 *const cb = overlay.pu8Samples + width * overlay.l32Height, *const cr = cb + chromaBytes;
    const u8* const chromaAlpha = overlay.pu8Alpha + width * overlay.l32Height;
    // Chroma is blended before luma is looked at, because the luma loop then writes opaque chroma
    // over the blended result.
    for (ptrdiff_t y = 0; y < rows / 2; ++y) {
        const ptrdiff_t to = (top / 2 + y) * picture.l32ChromaStride + left / 2;
        const ptrdiff_t from = (cropTop / 2 + y) * (width / 2) + cropLeft / 2;
        for (s32 x = 0; x < columns / 2; ++x) {
            const u8 alpha = chromaAlpha[from + x];
            picture.pu8Cb[to + x] = pixels::Blend(picture.pu8Cb[to + x], cb[from + x], alpha);
            picture.pu8Cr[to + x] = pixels::Blend(picture.pu8Cr[to + x], cr[from + x], alpha);
        }
    }
    for (s32 y = 0; y < rows; ++y) {
        u8* const line = picture.pu8Y + (top + y) * ptrdiff_t{picture.l32YStride} + left;
        const ptrdiff_t first = (cropTop + y) * width + cropLeft;
        for (s32 x = 0; x < columns; ++x) {
            const u8 sample = overlay.pu8Samples[first + x];
            line[x] = sample == 255 ? sample : pixels::Blend(line[x], sample, overlay.pu8Alpha[first + x]);
            const s32 row = (top + y) / 2, column = (left + x) / 2;
            // Halving the size drops an odd last row or column: in a picture 5 lines high, luma
            // row 4 maps to chroma row 2, but only rows 0 and 1 exist.
            if (sample != 255 || row >= overlay.l32DstHeight / 2 || column >= overlay.l32DstWidth / 2) continue;
            const ptrdiff_t from = (cropTop + y) / 2 * (width / 2) + (cropLeft + x) / 2;
            picture.pu8Cb[row * ptrdiff_t{picture.l32ChromaStride} + column] = cb[from];
            picture.pu8Cr[row * ptrdiff_t{picture.l32ChromaStride} + column] = cr[from];
        }
    }
}

}  // namespace orv::svac2dec
