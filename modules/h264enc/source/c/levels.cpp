// Portable scans, counts, costs and run-level forms of quantised blocks.
#include <cstring>

#include "h264enc/include/kernel_parts.h"
#include "h264enc/include/portable_kernels.h"

namespace orv::h264enc {
namespace {

// Puts quantised coefficients into scan order, then counts, prices or converts them to run-level
// form for coding. The scans come first, since the cost and run-level functions depend on the
// order of the values. Scan needs separate input and output arrays, because it would otherwise
// read places it has already overwritten. Scanned 4x4 blocks follow each other at 16 values
// apiece.
template <size_t kCount>
void Scan(s16* out, const s16* in, const std::array<u8, kCount>& order, s32 blocks) {
    for (; blocks > 0; --blocks, out += kCount, in += kCount)
        for (size_t i = 0; i < kCount; ++i)
            out[i] = in[order[i]];
}

s32 CountLevels(const s16* values, s32 count) {
    return static_cast<s32>(std::count_if(values, values + count, [](s16 value) { return value != 0; }));
}

// Walks from the highest frequency down, so levels[0] is the last nonzero value. Zeros met before
// it are not counted; later ones go to the run of the level found last. For 5, 0, 0, -1, 0 the
// levels are -1, 5, the runs 2, 0 and totalZeros is 2.
void ToRunLevels(H264EncResidualBlock& block, const s16* scanned, s32 count) {
    u8 total = 0, zeros = 0;
    for (s32 i = count - 1; i >= 0; --i) {
        if (scanned[i]) {
            block.levels[total] = scanned[i];
            block.runs[total++] = 0;
        } else if (total) {
            ++block.runs[total - 1];
            ++zeros;
        }
    }
    block.totalCoeff = total;
    block.totalZeros = zeros;
    block.maxNumCoeff = static_cast<u8>(count);
    FindTrailingOnes(block);
}

}  // namespace

// For 2x2 values, raster order is already the scan order.
void ScanZigzag2x2_c(s16* out, const s16* in) {
    std::memcpy(out, in, 4 * sizeof(s16));
}

void ScanZigzag4x4_c(s16* out, const s16* in) {
    Scan(out, in, kZigzagDc, 1);
}

void ScanZigzag4x4Field_c(s16* out, const s16* in) {
    Scan(out, in, kFieldDc, 1);
}

void ScanZigzag8x8_c(s16* out, const s16* in) {
    Scan(out, in, kZigzag4, 4);
}

void ScanZigzag8x8Field_c(s16* out, const s16* in) {
    Scan(out, in, kField4, 4);
}

void ScanZigzag8x8DCT8_c(s16* out, const s16* in) {
    Scan(out, in, kZigzag8, 1);
}

void ScanZigzag8x8FieldDCT8_c(s16* out, const s16* in) {
    Scan(out, in, kField8, 1);
}

s32 ArrayNonZeroCount4_c(const s16* values) {
    return CountLevels(values, 4);
}

s32 ArrayNonZeroCount16_c(const s16* values) {
    return CountLevels(values, 16);
}

// Each 1 or -1 is priced by the zeros just before it: 0, 0, 1, 0, -1 costs kRunCost[2] +
// kRunCost[1]. A larger level ends the count at once, and trailing zeros are free.
s32 H264CoeffCost_c(const s16* scanned, s32 count) {
    s32 cost = 0, run = 0;
    for (s32 i = 0; i < count; ++i) {
        if (scanned[i] == 0) {
            ++run;
        } else if (scanned[i] == 1 || scanned[i] == -1) {
            cost += kRunCost[run];
            run = 0;
        } else {
            return kCostOfLargeLevel;
        }
    }
    return cost;
}

s32 GetResidualCoeffMulti_c(const s16* scanned, s32 start, u8* counts) {
    s32 cost = 0;
    for (s32 block = 0; block < 4; ++block, scanned += 16) {
        // The count covers all 16 values even when start is 1, whereas the cost leaves out those
        // before start.
        counts[kAreaInCache[block]] = static_cast<u8>(ArrayNonZeroCount16_c(scanned));
        cost += H264CoeffCost_c(scanned + start, 16 - start);
    }
    return std::min(cost, kCostOfLargeLevel);
}

// A start of 1 drops the DC value and makes maxNumCoeff 15.
void GetResidualCoeff16_c(H264EncResidualBlock& block, const s16* scanned, s32 start) {
    ToRunLevels(block, scanned + start, 16 - start);
}

void GetResidualCoeffUV_c(H264EncResidualBlock& block, const s16* scanned) {
    ToRunLevels(block, scanned, 4);
}

}  // namespace orv::h264enc
