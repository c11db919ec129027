/*
 * Prepares the coefficient counts around a macroblock and turns the levels of DC blocks into
 * coefficients. The DC functions undo the Hadamard transform, scale the sums and store each in
 * element 0 of its block, 16 coefficients apart.
 */
#include "h264dec/source/common/residual.h"

#include "h264dec/source/common/motion_prediction.h"

namespace orv::h264dec {

void FillNnzCache(H264DecSliceContext& context, u8 missing) {
    s8* const cells = context.as8NnzCache;
    std::memset(cells, 0, sizeof(context.as8NnzCache));
    u8 none[8];
    std::memset(none, missing, 8);
    const u8* const top = context.u8MbAvail & kNbTop ? context.ptTopMbNb->tBottom.au8EdgeNnz : none;
    const u8* const left = context.u8MbAvail & kNbLeft ? context.ptLeftMbNb->tRight.au8EdgeNnz : none;
    std::memcpy(cells + 4, top, 4);
    std::memcpy(cells + 1, top + 4, 2);
    std::memcpy(cells + 25, top + 6, 2);
    // The cache is a grid 8 cells wide: the left neighbour of a cell is at -1, the upper one at
    // -8. Luma starts at cell 12, so its left column is 11, 19, 27, 35; the chroma planes start at
    // 9 and 33.
    static constexpr u8 kLeftCells[8] = {11, 19, 27, 35, 8, 16, 32, 40};
    for (u32 i = 0; i < 8; ++i)
        cells[kLeftCells[i]] = left[i];
}

u32 PlaceLumaDC(const s16* levels, const LevelScaler& scaler, s16* coeff) {
    s32 t[16];
    for (s32 row = 0; row < 16; row += 4) {
        const s32 a = levels[row] + levels[row + 1], b = levels[row] - levels[row + 1];
        const s32 c = levels[row + 2] + levels[row + 3], d = levels[row + 2] - levels[row + 3];
        t[row] = a + c;
        t[row + 1] = a - c;
        t[row + 2] = b - d;
        t[row + 3] = b + d;
    }
    u32 coded = 0;
    const auto place = [&](s32 block, s32 sum) {
        const s16 value = scaler.Scale<6>(sum, 0);
        coeff[16 * block] = value;
        // Tested after scaling, so a sum that rounds to 0 leaves its bit clear.
        coded |= static_cast<u32>(value != 0) << block;
    };
    for (s32 column = 0; column < 4; ++column) {
        const s32 a = t[column] + t[column + 4], b = t[column] - t[column + 4];
        const s32 c = t[column + 8] + t[column + 12], d = t[column + 8] - t[column + 12];
        // Converts raster columns to block order: column 3 starts at block 5 and goes on to 7, 13
        // and 15.
        const s32 block = 4 * (column >> 1) + (column & 1);  // at the top of the column
        place(block, a + c);
        place(block + 2, a - c);
        place(block + 8, b - d);
        place(block + 10, b + d);
    }
    return coded;
}

void PlaceChromaDC(const s16* levels, const LevelScaler& scaler, s16* coeff) {
    const s32 a = levels[0] + levels[1], b = levels[0] - levels[1];
    const s32 c = levels[2] + levels[3], d = levels[2] - levels[3];
    const s32 sums[4] = {a + c, b + d, a - c, b - d};
    for (s32 block = 0; block < 4; ++block) {
        // Unlike LevelScaler::Scale this doesn't round: sum 3 with scale 170 gives 510 >> 5 = 15.
        // Unsigned arithmetic lets oversized products wrap.
        const u32 product = static_cast<u32>(sums[block]) * scaler.scale[0] << scaler.qpDiv6;
        coeff[16 * block] = static_cast<s16>(static_cast<s32>(product) >> 5);
    }
}

}  // namespace orv::h264dec
