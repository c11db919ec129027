/*
 * Turns the sizes of source and destination into 16.16 positions, and positions into the
 * neighbours and weights that the row kernels read. AlignCorners chooses start and step;
 * FillColumns sends the column positions of one strip through a ColumnWriter, while MixAt treats
 * one row position at a time. A table is complete once Finish has filled up its last group.
 */
#include "imagelib/source/c/resizer_scaler.h"

#include <algorithm>

namespace orv::resizer {

Axis SpreadOver(s32 intervals, s32 destination) {
    if (intervals < 1 || destination < 2) return {0, 0};
    return {0, (static_cast<u32>(intervals) << 16) / static_cast<u32>(destination - 1)};
}

Axis AlignCorners(s32 source, s32 destination) {
    const Axis axis = SpreadOver(source - 1, destination);
    // The mask tests whether the step is less than 1/32 above a whole number. From 1920 to 960 it
    // is 1919/959, about 2.001, so the positions start at 0.5 and step by 1918/959 = 2 exactly.
    if (axis.step == 0 || axis.step & 0xF800) return axis;
    return {0x8000, SpreadOver(source - 2, destination).step};
}

RowMix MixAt(u32 position, s32 rows, const Precision& precision) {
    const s32 upper = static_cast<s32>(position >> 16);
    // At or past the last row the weight is 0, so that no row below the plane is fetched.
    if (upper >= rows - 1) return {rows - 1, 0};
    return {upper, precision.Weight(position)};
}

const u8* PairedRow(const Plane& plane, s32 row, u8* memory) {
    const u8* samples = plane.Row(row);
    if (plane.width > 1) return samples;
    memory[0] = memory[1] = *samples;
    return memory;
}

ColumnWriter::ColumnWriter(ColumnTable& table, s32 sourceWidth, s32 one)
    : table_(table), sourceWidth_(sourceWidth), one_(one) {
    table.count = 0;
    table.hasWindows = sourceWidth >= kWindowBytes;
}

void ColumnWriter::Add(s32 left, s32 rightWeight) {
    if (sourceWidth_ < 2) {
        left = rightWeight = 0;
    } else if (left >= sourceWidth_ - 1) {  // both samples must lie in the row
        // In a row of 10 samples, left 9 becomes left 8 with the whole weight on the right: still
        // sample 9, without reading a tenth.
        left = sourceWidth_ - 2;
        rightWeight = one_;
    }
    const s32 column = table_.count++, group = column / kColumnGroup;
    table_.left[column] = static_cast<u16>(left);
    table_.weights[2 * column] = static_cast<u8>(one_ - rightWeight);
    table_.weights[2 * column + 1] = static_cast<u8>(rightWeight);
    // The first column of a group sets the window for the group, moved back where needed so that
    // its bytes end within the row.
    if (column % kColumnGroup == 0)
        table_.windows[group] = static_cast<u16>(std::clamp(left, 0, std::max(sourceWidth_ - kWindowBytes, 0)));
    const s32 place = left - table_.windows[group];
    // A single pair that reaches beyond its group's window clears the flag for the whole table.
    table_.hasWindows &= place + 1 < kWindowBytes;
    table_.places[2 * column] = static_cast<u8>(place);
    table_.places[2 * column + 1] = static_cast<u8>(place + 1);
}

// Repeats the last column until its group is full, so that the group has valid entries to its end,
// then puts back the true count.
void ColumnWriter::Finish() {
    const s32 count = table_.count, last = count - 1;
    while (table_.count % kColumnGroup)
        Add(table_.left[last], table_.weights[2 * last + 1]);
    table_.count = count;
}

void FillColumns(ColumnTable& table, const Axis& axis, s32 first, s32 count, s32 sourceWidth,
                 const Precision& precision) {
    ColumnWriter writer(table, sourceWidth, precision.one);
    for (s32 i = first; i < first + count; ++i)
        writer.Add(static_cast<s32>(axis[i] >> 16), precision.Weight(axis[i]));
    writer.Finish();
}

}  // namespace orv::resizer
