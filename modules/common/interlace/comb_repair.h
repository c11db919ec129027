// Finds combing in interleaved lines, 8 pixels at a time. What counts as combed is the caller's rule.
#pragma once

#include <algorithm>
#include <cstdlib>

#include "common/base/types.h"

namespace orv {
namespace {  // the including file may be compiled for another processor

// Sums of absolute differences between a piece of a line and its surroundings.
struct CombSums {
    s32 toAbove, toBelow;  // lines of the other field
    s32 aboveToBelow;
    s32 toNext;  // line of its own field
};

inline s32 SumDifferences(const u8* a, const u8* b, s32 count) {
    s32 sum = 0;
    for (s32 i = 0; i < count; ++i)
        sum += std::abs(a[i] - b[i]);
    return sum;
}

// The lines of each field differ among themselves by clearly less than from those of the other field.
inline bool ClearlyCombed(const CombSums& sums) {
    constexpr s32 kMargin = 16;
    return std::min(sums.toNext, sums.aboveToBelow) < std::min(sums.toAbove, sums.toBelow) &&
           (sums.toNext + sums.aboveToBelow) >> 1 < ((sums.toAbove + sums.toBelow) >> 1) - kMargin;
}

// Looks at so many lines of a plane, 1, 3, 5 and on, and replaces combed pieces by the mean of the lines around. Sum
// is SumDifferences or a faster form of it; the last piece of a line may be shorter than 8.
template <class Sum, class Rule>
void RepairCombing(u8* plane, ptrdiff_t stride, s32 width, s32 lines, Sum sum, Rule combed) {
    for (s32 k = 0; k < lines; ++k)
        for (s32 x = 0; x < width; x += 8) {
            u8* line = plane + (2 * k + 1) * stride + x;
            const u8 *above = line - stride, *below = line + stride, *next = below + stride;
            const s32 count = std::min(width - x, 8);
            const CombSums sums = {sum(line, above, count), sum(line, below, count), sum(above, below, count),
                                   sum(line, next, count)};
            if (!combed(sums)) continue;
            for (s32 i = 0; i < count; ++i)
                line[i] = static_cast<u8>((above[i] + below[i] + 1) >> 1);
        }
}

}  // namespace
}  // namespace orv
