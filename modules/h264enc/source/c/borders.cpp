// The margins of a reference picture.
#include "common/picture/borders.h"

#include "common/base/copy_plane.h"
#include "h264enc/include/picture.h"

namespace orv::h264enc {

// Extends each plane in two steps, first the sides of the given lines, then the rows above or
// below, which only the bands holding the picture's first or last line can fill.
void PictureExtendBorder1(const PictureSetup& setup, s32 firstLine, s32 endLine) {
    const auto extend = [&](u8* plane, ptrdiff_t stride, s32 shrink) {
        const s32 width = 16 * setup.mbWidth / shrink, height = 16 * setup.mbHeight / shrink;
        const s32 first = firstLine / shrink, end = endLine / shrink;
        const s32 columns = kMarginColumns / shrink;
        const s32 rows = (setup.field ? kFieldMarginRows : kFrameMarginRows) / shrink;
        const auto repeat = [&](s32 line, s32 from) {
            // The source stride of 0 reads the same line for every row written.
            CopyPlane(plane + line * stride - columns, 0, plane + from * stride - columns, stride, width + 2 * columns,
                      rows);
        };
        // This has to come before the repeats: they copy the line with its side margins, which is
        // how the corners are filled.
        ExtendSides(plane + first * stride, stride, width, end - first, columns);
        if (first == 0) repeat(0, -rows);
        if (end == height) repeat(height - 1, height);
    };
    extend(setup.recon.y, setup.lumaStride, 1);
    extend(setup.recon.u, setup.chromaStride, 2);
    extend(setup.recon.v, setup.chromaStride, 2);
}

}  // namespace orv::h264enc
