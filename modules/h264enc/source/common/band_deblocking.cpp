// From coded bands to a reference picture: deblocking and margins, side by side, with the result of one pass down the
// picture.
//
// What the filter does at the upper edge of a macroblock row dies out within the row's first nine lines. So a band
// filters its rows as if nothing lay above them, and only those lines of its first row come out wrong. That seam is
// filtered anew from the unfiltered samples by the later of the two bands that meet there.
#include <algorithm>

#include "h264enc/include/instance.h"

namespace orv::h264enc {
namespace {

constexpr s32 kMacroblockBytes = 384;

// The luma lines of a seam: those above it that its upper edge changes, and its own that the next row leaves alone.
constexpr s32 kLinesAboveSeam = 4, kSeamLines = 12;

// Calls visit(line, keptLine, samples) for the band's first row from this luma line on. The lines are kept in the work
// buffer, which is idle once the band's last slice has been written.
template <class Visit>
void VisitFirstRow(const H264EncInstance& inst, s32 fromLine, Visit visit) {
    const PictureSetup& picture = inst.picture;
    const H264EncPicture row = picture.MacroblockOf(picture.recon, 0, inst.firstRow);
    u8* kept = inst.writer.work;
    const auto plane = [&](u8* samples, ptrdiff_t stride, s32 blockSize) {
        const s32 width = blockSize * picture.mbWidth;
        for (s32 y = fromLine * blockSize / 16; y < blockSize; ++y)
            visit(samples + y * stride, kept + y * width, width);
        kept += blockSize * width;
    };
    plane(row.y, picture.lumaStride, 16);
    plane(row.u, picture.chromaStride, 8);
    plane(row.v, picture.chromaStride, 8);
}

void DeblockRows(const PictureSetup& picture, s32 firstRow, s32 endRow) {
    for (s32 row = firstRow; row < endRow; ++row)
        DeblockRow(picture, row);
}

void DeblockBand(const H264EncInstance& inst) {
    if (inst.firstRow == 0) return DeblockRow(inst.picture, inst.endRow - 1);
    VisitFirstRow(inst, 0, [](const u8* line, u8* kept, s32 samples) { std::copy_n(line, samples, kept); });
    PictureSetup alone = inst.picture;
    alone.recon = alone.MacroblockOf(alone.recon, 0, inst.firstRow);
    alone.mbInfo += inst.firstRow * alone.mbWidth;
    DeblockRows(alone, 0, inst.endRow - inst.firstRow);
}

// For each of the two bands at the seam above this one, when it has filtered itself.
void ArriveAtSeam(H264EncInstance& lower) {
    if (!lower.seamHalfReady.exchange(true, std::memory_order_acq_rel)) return;
    VisitFirstRow(lower, 0, [](u8* line, u8* kept, s32 samples) { std::swap_ranges(line, line + samples, kept); });
    DeblockRow(lower.picture, lower.firstRow);
    // The last lines were right before, and had what the second row's upper edge does to them.
    VisitFirstRow(lower, kSeamLines, [](u8* line, const u8* kept, s32 samples) { std::copy_n(kept, samples, line); });
    PictureExtendBorder1(lower.picture, 16 * lower.firstRow - kLinesAboveSeam, 16 * lower.firstRow + kSeamLines);
}

}  // namespace

// With a single row in a band, two seams would touch.
bool BandsCanFinishThemselves(const PictureSetup& picture, s32 bands, s32 workBytes) {
    return bands == 1 || (picture.mbHeight / bands >= 2 && kMacroblockBytes * picture.mbWidth <= workBytes);
}

void DeblockRow(const PictureSetup& picture, s32 row) {
    for (s32 x = 0; x < picture.mbWidth; ++x)
        H264EncDspTable.DeblockMB(picture, x, row);
}

void DeblockFrame(const PictureSetup& picture) {
    DeblockRows(picture, 0, picture.mbHeight);
}

void FinishBand(H264EncInstance& inst, H264EncInstance* below) {
    const bool deblocking = inst.picture.tools.Has(kToolDeblocking);
    if (deblocking) DeblockBand(inst);
    PictureExtendBorder1(inst.picture, 16 * inst.firstRow, 16 * inst.endRow);
    if (deblocking && inst.firstRow > 0) ArriveAtSeam(inst);
    if (deblocking && below) ArriveAtSeam(*below);
}

}  // namespace orv::h264enc
