// The tree that divides a superblock into blocks.
#include <cstring>

#include "svac2dec/include/block_layer.h"

namespace orv::svac2dec {
namespace {

constexpr u8 kKeyPartitionProbs[kPartitionContexts][3] = {
    {158, 97, 94}, {93, 24, 99},  {85, 119, 44}, {62, 59, 67}, {149, 53, 53}, {94, 20, 48},  {83, 53, 24},
    {52, 18, 18},  {150, 40, 39}, {78, 12, 26},  {67, 33, 11}, {24, 7, 5},    {174, 35, 49}, {68, 11, 27},
    {57, 15, 9},   {12, 3, 3},    {160, 32, 45}, {65, 10, 23}, {54, 12, 8},   {11, 2, 2}};

// What a block leaves along its lower and its right side: bit n is set when that side is shorter than 2^n units.
constexpr u8 kAboveMark[kBlockSizes] = {31, 31, 30, 30, 30, 28, 28, 28, 24, 24, 24, 16, 16, 16, 0, 0};
constexpr u8 kLeftMark[kBlockSizes] = {31, 30, 31, 30, 28, 30, 28, 24, 28, 24, 16, 24, 16, 0, 16, 0};

u8* LeftMarks(SVAC2DecContext& context, s32 miRow) {
    return context.tBlock.au8LeftPartition + (miRow & (context.tSps.SbUnits() - 1));
}

// A node whose lower or right half lies outside the picture has to be divided there.
Partition SVAC2DecReadPartition(SVAC2DecContext& context, s32 miRow, s32 miCol, BlockSize size) {
    const s32 units = kMiWidth[size];
    // Blocks are aligned to their size, so a neighbour that is shorter than the node shows in every unit beside it.
    const bool above = context.tTables.pu8AbovePartition[miCol] & units;
    const bool left = *LeftMarks(context, miRow) & units;
    const s32 ctx = 4 * std::countr_zero(static_cast<u32>(units)) + 2 * left + above;
    const u8* probs = context.tPps.u8Inter ? context.tProbs.au8Partition[ctx] : kKeyPartitionProbs[ctx];

    SVAC2DecReader& reader = context.tBlock.tReader;
    const bool hasRows = miRow + units / 2 < context.l32MiRows, hasCols = miCol + units / 2 < context.l32MiCols;
    if (hasRows && hasCols) return static_cast<Partition>(SVAC2DecReadTree(reader, kPartitionTree, probs));
    if (hasCols) return SVAC2DecRead(reader, probs[1]) ? kPartitionSplit : kPartitionHorizontal;
    if (hasRows) return SVAC2DecRead(reader, probs[2]) ? kPartitionSplit : kPartitionVertical;
    return kPartitionSplit;
}

void SVAC2DecUpdatePartitionCtx(SVAC2DecContext& context, s32 miRow, s32 miCol, BlockSize part, BlockSize size) {
    FillShort(context.tTables.pu8AbovePartition + miCol, kAboveMark[part], kMiWidth[size]);
    FillShort(LeftMarks(context, miRow), kLeftMark[part], kMiWidth[size]);
}

}  // namespace

void SVAC2DecPartition(SVAC2DecContext& context, s32 miRow, s32 miCol, BlockSize size) {
    if (miRow >= context.l32MiRows || miCol >= context.l32MiCols) return;
    if (context.tPps.u8DeltaQ && size >= context.tPps.u8DeltaQSize) context.tDeltaQ.bPending = true;

    const Partition partition = SVAC2DecReadPartition(context, miRow, miCol, size);
    const auto part = static_cast<BlockSize>(size - static_cast<s32>(partition));
    const s32 half = kMiWidth[size] / 2;
    if (partition == kPartitionSplit && half > 0) {
        for (s32 i = 0; i < 4; ++i)
            SVAC2DecPartition(context, miRow + i / 2 * half, miCol + i % 2 * half, part);
        return;
    }
    SVAC2DecDecodeBlock(context, miRow, miCol, part);
    // The parts of an 8x8 node are the sub-blocks of a single block.
    if (half > 0 && partition == kPartitionHorizontal && miRow + half < context.l32MiRows)
        SVAC2DecDecodeBlock(context, miRow + half, miCol, part);
    if (half > 0 && partition == kPartitionVertical && miCol + half < context.l32MiCols)
        SVAC2DecDecodeBlock(context, miRow, miCol + half, part);
    SVAC2DecUpdatePartitionCtx(context, miRow, miCol, part, size);
}

}  // namespace orv::svac2dec
