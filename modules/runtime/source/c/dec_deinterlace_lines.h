// The arithmetic of the deinterlacing kernels, line by line. The faster forms take the loops over the lines from here,
// and the rest of a line that fills no register. All names are local to the including file, which may be compiled for
// another processor.
#pragma once

#include <algorithm>
#include <cstdlib>
#include <cstring>

#include "common/base/arithmetic.h"
#include "runtime/include/dec_deinterlace.h"

namespace orv {
namespace {

constexpr s32 kBlendOne = 16;  // weights of the blends run from 0 to this

inline s32 Average(s32 a, s32 b) {
    return (a + b + 1) >> 1;
}

inline void CopyLine(u8* out, const u8* line, s32 width) {
    if (out != line) std::memcpy(out, line, static_cast<size_t>(width));
}

// A plane as pairs of lines: pair k makes output lines 2k and 2k + 1.
struct LinePairs : DecFieldPlane {
    s32 Count() const { return height / 2; }
    const u8* Top(s32 k) const { return top + std::min(k, Count() - 1) * stride; }
    const u8* Bottom(s32 k) const { return bottom + std::min(k, Count() - 1) * stride; }
    u8* Out(s32 k) const { return outBottom + k * outStride; }

    // All lines of the top field, also the last one of an odd height.
    void KeepTopField() const {
        for (s32 k = 0; k < (height + 1) / 2; ++k)
            CopyLine(outTop + k * outStride, top + k * stride, width);
    }
    void KeepLastBottomLine() const {
        if (Count() > 0) CopyLine(Out(Count() - 1), Bottom(Count() - 1), width);
    }
};

// Each new line is the median of the lines around it and the old one, for the first pairs of the plane.
inline void MedianPairs(const LinePairs& plane, s32 pairs) {
    for (s32 k = 0; k < pairs; ++k) {
        const u8 *above = plane.Top(k), *below = plane.Top(k + 1), *old = plane.Bottom(k);
        u8* out = plane.Out(k);
#pragma GCC ivdep  // out may be old
        for (s32 x = 0; x < plane.width; ++x)
            out[x] = MedianOfThree(above[x], old[x], below[x]);
    }
}

// What the motion-adaptive kernels know of a field line.
struct LineAnalysis {
    u8* detail;      // 0 to 16: how much the line differs from its neighbours in the fields
    s8* difference;  // half the difference of the fields' levels
    s8* direction;   // -2 to 2: slant of an edge, in pixels a field line
    u8* comb;        // how far the fields seem to show different moments
};

// A line of a field between its neighbours.
struct FieldLine {
    const u8 *above, *line, *below;

    s32 Detail(s32 x) const { return std::abs(line[x] - Average(above[x], below[x])); }
    s32 Level(s32 x) const { return Average(Average(line[x], 0), Average(above[x], below[x])); }
};

// Every function below works on the pixels from x up to the width.
inline void AnalyseLine(const FieldLine& top, const FieldLine& bottom, s32 x, s32 width, const LineAnalysis& out) {
    for (; x < width; ++x) {
        const s32 topDetail = top.Detail(x), bottomDetail = bottom.Detail(x);
        const s32 comb = std::abs(bottom.line[x] - Average(top.line[x], top.below[x]));
        out.detail[x] = static_cast<u8>(std::min(kBlendOne, (topDetail + bottomDetail + 15) >> 4));
        out.difference[x] = static_cast<s8>((top.Level(x) - bottom.Level(x)) >> 1);
        out.comb[x] = static_cast<u8>(Average(std::max(0, comb - std::max(topDetail, bottomDetail)), 0));
    }
}

// A change of the top field since the previous picture counts as combing.
inline void AnalyseChange(const FieldLine& top, s32 x, s32 width, u8* history, u8* comb) {
    for (; x < width; ++x) {
        const s32 right = std::min(x + 1, width - 1);
        const s32 level = Average(Average(top.line[x], top.line[right]), Average(top.below[x], top.below[right]));
        comb[x] = static_cast<u8>(std::max<s32>(comb[x], std::abs(history[x] - level)));
        history[x] = static_cast<u8>(level);
    }
}

// The slant at which the lines above and below agree best with the line. Looks beyond the vertical only where a pixel
// of the group asks for it: groups are single pixels in the portable kernel, 16 pixels in the others.
inline void AnalyseDirections(const FieldLine& top, s32 x, s32 width, s32 group, s8* direction) {
    const auto cost = [&](s32 at, s32 slant) {
        const s32 right = Clip3(0, width - 1, at + slant), left = Clip3(0, width - 1, at - slant);
        return std::abs(top.line[at] - Average(top.above[right], top.below[left])) & ~7;
    };
    for (; x < width; x += group) {
        const s32 end = std::min(x + group, width);
        bool vertical = true;
        for (s32 i = x; i < end; ++i)
            vertical &= cost(i, 0) <= std::min(cost(i, 1), cost(i, -1));
        for (s32 i = x; i < end; ++i) {
            s32 best = 0;
            for (const s32 slant : {1, -1, 2, -2})
                if (!vertical && cost(i, slant) < cost(i, best)) best = slant;
            direction[i] = static_cast<s8>(best);
        }
    }
}

// What the interpolation of one line reads beside the lines themselves: analyses of the line and of the next, and the
// comb measures of the lines around.
struct LineContext {
    LineAnalysis line, next;
    const u8* combAbove;
};

inline s32 Slant(const LineContext& context, s32 x, s32 width) {
    if (x == 0 || x == width - 1) return 0;
    const auto sum = [x](const s8* direction) { return direction[x - 1] + 2 * direction[x] + direction[x + 1]; };
    return (sum(context.line.direction) + sum(context.next.direction)) / 8;
}

// A new line between two of the top field, from these, from the bottom field's own line, and from what is known of
// motion. Without edges the directions are not read.
template <bool kEdges>
void InterpolateLine(const u8* above, const u8* below, const u8* old, const LineContext& context, s32 x, s32 width,
                     u8* out) {
    const LineAnalysis& line = context.line;
    for (; x < width; ++x) {
        const s32 slant = kEdges ? Slant(context, x, width) : 0;
        const s32 left = std::max(x - 1, 0), right = std::min(x + 1, width - 1);
        const s32 spatial = Average(above[Clip3(0, width - 1, x + slant)], below[Clip3(0, width - 1, x - slant)]);
        const s32 corrected = ClipU8(line.difference[x] + Average(old[x], spatial));
        const s32 temporal = (old[x] * line.detail[x] + corrected * (kBlendOne - line.detail[x])) >> 4;
        const s32 around =
            Average(Average(line.comb[left], line.comb[right]), Average(context.combAbove[x], context.next.comb[x]));
        const s32 moved = std::min(kBlendOne, Average(line.comb[x], around));
        out[x] = static_cast<u8>((spatial * moved + temporal * (kBlendOne - moved)) >> 4);
    }
}

// The loop of the motion-adaptive kernels. Lines offers the functions above for whole lines; with kEdges it follows
// slanted edges and compares with the previous picture.
template <class Lines, bool kEdges>
void DeinterlaceAdaptive(const LinePairs& plane) {
    const ptrdiff_t width = plane.width;
    const auto analysis = [&, width](s32 k) {
        u8* rows = plane.work + 3 * (k & 1) * width;
        return LineAnalysis{rows, reinterpret_cast<s8*>(rows + width), reinterpret_cast<s8*>(rows + 2 * width),
                            plane.work + (6 + (k & 3)) * width};
    };
    // The first line is not analysed: it counts as moving.
    std::memset(analysis(0).detail, 0, static_cast<size_t>(3 * width));
    std::memset(analysis(0).comb, kBlendOne, static_cast<size_t>(width));
    std::memset(analysis(-1).comb, kBlendOne, static_cast<size_t>(width));
    for (s32 k = 0; k < plane.Count() - 1; ++k) {
        const FieldLine top = {plane.Top(k), plane.Top(k + 1), plane.Top(k + 2)};
        const FieldLine bottom = {plane.Bottom(k), plane.Bottom(k + 1), plane.Bottom(k + 2)};
        const LineAnalysis next = analysis(k + 1);
        Lines::Analyse(top, bottom, plane.width, next);
        if (kEdges) Lines::AnalyseEdges(top, plane.width, plane.history + k * width, next);
        Lines::template Interpolate<kEdges>(plane.Top(k), plane.Top(k + 1), plane.Bottom(k),
                                            {analysis(k), next, analysis(k - 1).comb}, plane.width, plane.Out(k));
    }
    plane.KeepTopField();
    plane.KeepLastBottomLine();
}

template <s32 kGroup>
struct PlainLines {
    static void Analyse(const FieldLine& top, const FieldLine& bottom, s32 width, const LineAnalysis& out) {
        AnalyseLine(top, bottom, 0, width, out);
    }
    static void AnalyseEdges(const FieldLine& top, s32 width, u8* history, const LineAnalysis& out) {
        AnalyseChange(top, 0, width, history, out.comb);
        AnalyseDirections(top, 0, width, kGroup, out.direction);
    }
    template <bool kEdges>
    static void Interpolate(const u8* above, const u8* below, const u8* old, const LineContext& context, s32 width,
                            u8* out) {
        InterpolateLine<kEdges>(above, below, old, context, 0, width, out);
    }
};

}  // namespace
}  // namespace orv
