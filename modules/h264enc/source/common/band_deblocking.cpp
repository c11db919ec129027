// Deblocking of bands side by side, with the result of one pass down the picture.
//
// What the filter does at the upper edge of a macroblock row dies out before the row ends. So a band filters its rows
// as if nothing lay above them, and only its first row comes out wrong. When all bands have ended that seam is filtered
// anew from the unfiltered samples, with the second row, whose upper edge reaches into it.
#include <algorithm>

#include "h264enc/include/instance.h"

namespace orv::h264enc {
namespace {

constexpr s32 kSeamRows = 2, kMacroblockBytes = 384;

// Calls visit(line, keptLine, samples) for the lines of the seam from this row of it on. They are kept in the work
// buffer, which is idle once the band's last slice has been written.
template <class Visit>
void VisitSeam(const H264EncInstance& inst, s32 fromRow, Visit visit) {
    const PictureSetup& picture = inst.picture;
    const H264EncPicture seam = picture.MacroblockOf(picture.recon, 0, inst.firstRow);
    u8* kept = inst.writer.work;
    const auto plane = [&](u8* samples, ptrdiff_t stride, s32 blockSize) {
        const s32 width = blockSize * picture.mbWidth;
        for (s32 y = blockSize * fromRow; y < blockSize * kSeamRows; ++y)
            visit(samples + y * stride, kept + y * width, width);
        kept += blockSize * kSeamRows * width;
    };
    plane(seam.y, picture.lumaStride, 16);
    plane(seam.u, picture.chromaStride, 8);
    plane(seam.v, picture.chromaStride, 8);
}

// Otherwise all the band's rows wait until the other bands have ended.
bool CanFilterAhead(const H264EncInstance& inst) {
    return inst.endRow - inst.firstRow > kSeamRows &&
           kSeamRows * kMacroblockBytes * inst.picture.mbWidth <= inst.writer.workBytes;
}

void DeblockRows(const PictureSetup& picture, s32 firstRow, s32 endRow) {
    for (s32 row = firstRow; row < endRow; ++row)
        DeblockRow(picture, row);
}

}  // namespace

void DeblockRow(const PictureSetup& picture, s32 row) {
    for (s32 x = 0; x < picture.mbWidth; ++x)
        H264EncDspTable.DeblockMB(picture, x, row);
}

void DeblockBand(const H264EncInstance& inst) {
    if (inst.firstRow == 0) return DeblockRow(inst.picture, inst.endRow - 1);
    if (!CanFilterAhead(inst)) return;
    VisitSeam(inst, 0, [](const u8* line, u8* kept, s32 samples) { std::copy_n(line, samples, kept); });
    PictureSetup alone = inst.picture;
    alone.recon = alone.MacroblockOf(alone.recon, 0, inst.firstRow);
    alone.mbInfo += inst.firstRow * alone.mbWidth;
    DeblockRows(alone, 0, inst.endRow - inst.firstRow);
}

void DeblockSeam(const H264EncInstance& inst) {
    if (inst.firstRow == 0) return;
    if (!CanFilterAhead(inst)) return DeblockRows(inst.picture, inst.firstRow, inst.endRow);
    VisitSeam(inst, 0, [](u8* line, u8* kept, s32 samples) { std::swap_ranges(line, line + samples, kept); });
    DeblockRows(inst.picture, inst.firstRow, inst.firstRow + kSeamRows);
    // The second row was right before, and had what the third row's upper edge does to it.
    VisitSeam(inst, 1, [](u8* line, const u8* kept, s32 samples) { std::copy_n(kept, samples, line); });
}

}  // namespace orv::h264enc
