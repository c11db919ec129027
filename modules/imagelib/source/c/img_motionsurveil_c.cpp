// Detects and counts moving blocks, in plain C++.
#include <cstdlib>
#include <cstring>

#include "imagelib/include/img_motionsurveil_kernels.h"

namespace orv {
namespace {

constexpr s32 kMarkDelay = 3;  // lines that the marks lie below the votes, which overwrite them

// Marks the pixels of a line that changed now or in the previous picture. Going on in the same direction is no change.
void MarkLine(const u8* current, u8* reference, s32 width, s16 threshold, s8* lastChange, u8* marks) {
#pragma GCC ivdep
    for (s32 x = 0; x < width; ++x) {
        const s16 difference = static_cast<s16>(current[x] - reference[x]);
        const s8 change = difference > threshold ? 1 : difference < -threshold ? -1 : 0;
        marks[x] = (change | lastChange[x]) != 0;
        lastChange[x] = change == lastChange[x] ? s8{0} : change;
        reference[x] = current[x];
    }
}

// A pixel keeps its mark when seven of the twelve around it are marked: single ones are noise. At the edges of the
// picture, where these are not all there, the marks stand.
void VoteLine(const u8* marks, s32 width, u8* sums, u8* votes) {
    constexpr s32 kBefore = 1, kBehind = 2, kMajority = 7;
    const u8 *above = marks - width, *below = marks + width;
    for (s32 x = 0; x < width; ++x)
        sums[x] = static_cast<u8>(above[x] + marks[x] + below[x]);
    std::memcpy(votes, marks, static_cast<size_t>(width));
    for (s32 x = kBefore; x < width - kBehind - 1; ++x)
        votes[x] = static_cast<u8>(sums[x - 1] + sums[x] + sums[x + 1] + sums[x + 2]) >= kMajority;
}

s32 CountVotes(const u8* votes, s32 width, const ImgMotionArea& area) {
    s32 count = 0;
    for (s32 y = area.s16Top; y < area.s16Top + area.s16Height; ++y)
        for (s32 x = area.s16Left; x < area.s16Left + area.s16Width; ++x)
            count += votes[ptrdiff_t{y} * width + x];
    return count;
}

}  // namespace

bool ImgMotionSurveilDetect_c(const ImgMotionPlane& plane, const ImgMotionRule& rule, const ImgMotionWork& work) {
    const ptrdiff_t width = plane.width;
    const auto marks = [&](s32 y) { return work.marks + (y + kMarkDelay) * width; };
    for (s32 y = 0; y < plane.height; ++y) {
        const ptrdiff_t at = plane.LineOffset(y);
        MarkLine(plane.current + at, plane.reference + at, plane.width, static_cast<s16>(rule.pixelThreshold),
                 work.lastChange + y * width, marks(y));
    }
    for (s32 y = 0; y < plane.height; ++y) {
        u8* votes = work.marks + y * width;
        if (y == 0 || y == plane.height - 1)
            std::memcpy(votes, marks(y), static_cast<size_t>(width));
        else
            VoteLine(marks(y), plane.width, work.sums, votes);
    }
    for (s32 i = 0; i < rule.areaCount; ++i)
        if (CountVotes(work.marks, plane.width, rule.areas[i]) > rule.areaThreshold) return true;
    return false;
}

void ImgMotionSurveilBlockCount_c(const ImgMotionPlane& plane, u8 threshold, u8* counts) {
    for (s32 top = 0; top + 8 <= plane.height; top += 8)
        for (s32 left = 0; left + 8 <= plane.width; left += 8) {
            s32 count = 0;
            for (s32 i = 0; i < 64; ++i) {
                const ptrdiff_t at = plane.LineOffset(top + i / 8) + left + i % 8;
                count += std::abs(plane.current[at] - plane.reference[at]) > threshold;
                plane.reference[at] = plane.current[at];
            }
            *counts++ = static_cast<u8>(count);
        }
}

// Lines in the order of the buffer, the leftmost pixel in the highest bit.
void ImgMotionSurveilChangeMask_c(const ImgMotionPlane& plane, u8 threshold, u8* masks) {
    for (s32 y = 0; y < plane.height; ++y)
        for (s32 left = 0; left + 8 <= plane.width; left += 8) {
            u32 mask = 0;
            for (s32 i = 0; i < 8; ++i) {
                const ptrdiff_t at = ptrdiff_t{y} * plane.width + left + i;
                mask = mask << 1 | (std::abs(plane.current[at] - plane.reference[at]) > threshold);
                plane.reference[at] = plane.current[at];
            }
            *masks++ = static_cast<u8>(mask);
        }
}

}  // namespace orv
