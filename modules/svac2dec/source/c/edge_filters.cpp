// The deblocking filters, line by line.
#include <cstdlib>

#include "svac2dec/include/kernel_forms.h"

namespace orv::svac2dec {
namespace {

// The samples across an edge: P(0) and Q(0) touch it.
struct Line {
    // The sample just past the edge, Q(0). The step leads from one sample to the next across the
    // edge: 1 for a vertical edge, the pitch for a horizontal one.
    u8* first;
    ptrdiff_t step;

    // Counts backwards from the edge: with a step of 1, P(0) is first[-1] and P(3) is first[-4].
    u8& P(s32 i) const { return first[(-1 - i) * step]; }
    u8& Q(s32 i) const { return first[i * step]; }
    // The larger of the two sides' differences between two of their samples
    s32 Spread(s32 i, s32 j) const { return std::max(std::abs(P(i) - P(j)), std::abs(Q(i) - Q(j))); }

    // Each side is held against its own sample at the edge, P(0) or Q(0), and may differ from it
    // by 1 at most. The height of the step between the two sides plays no part.
    bool IsFlat(s32 from, s32 to) const {
        for (s32 i = from; i <= to; ++i)
            if (Spread(i, 0) > 1) return false;
        return true;
    }
};

// A line is left alone where neighbouring samples on one side differ by more than the inner limit,
// or the step across is too high, since that is taken for picture content. With P(1), P(0), Q(0),
// Q(1) of 58, 60, 70, 72 the second sum is 10 * 2 + 14 / 2 = 27, which passes if the edge limit is
// 27 or more.
bool IsFiltered(const Line& line, const SVAC2DecLoopFilterThresh& limits) {
    return std::max({line.Spread(3, 2), line.Spread(2, 1), line.Spread(1, 0)}) <= limits.u8InnerLimit[0] &&
           std::abs(line.P(0) - line.Q(0)) * 2 + std::abs(line.P(1) - line.Q(1)) / 2 <= limits.u8EdgeLimit[0];
}

// Changes one or two samples on each side. For 60 60 | 70 70 without high variance the step is 30,
// down and up are both 4, and the outer samples move by 2: 62 64 | 66 68.
void SVAC2DecFilter4(const Line& line, s32 hevThreshold) {
    const auto clamp = [](s32 value) { return Clip3(-128, 127, value); };
    const bool highVariance = line.Spread(1, 0) > hevThreshold;
    // The outer difference counts only in a line of high variance, where the outer samples
    // themselves then stay as they are.
    const s32 step = clamp((highVariance ? clamp(line.P(1) - line.Q(1)) : 0) + 3 * (line.Q(0) - line.P(0)));
    // The different rounding keeps the two sides from both moving on a tie: a step of 4 gives down
    // 1 and up 0.
    const s32 down = clamp(step + 4) >> 3, up = clamp(step + 3) >> 3;
    line.Q(0) = ClipU8(line.Q(0) - down);
    line.P(0) = ClipU8(line.P(0) + up);
    if (highVariance) return;
    line.Q(1) = ClipU8(line.Q(1) - ((down + 1) >> 1));
    line.P(1) = ClipU8(line.P(1) + ((down + 1) >> 1));
}

void SVAC2DecFilter8(const Line& line, s32 hevThreshold) {
    // Needs P(3) to Q(3) nearly level on each side; otherwise the line falls back to the narrow
    // filter with the same threshold.
    if (!line.IsFlat(1, 3)) return SVAC2DecFilter4(line, hevThreshold);
    // All eight are read before the first write, because each result is made from unfiltered
    // samples.
    const s32 p3 = line.P(3), p2 = line.P(2), p1 = line.P(1), p0 = line.P(0);
    const s32 q0 = line.Q(0), q1 = line.Q(1), q2 = line.Q(2), q3 = line.Q(3);
    // The weights of each result add up to 8, with P(3) and Q(3) standing in for samples further
    // out. A weighted mean of bytes stays within a byte, so no clipping is needed.
    line.P(2) = static_cast<u8>((3 * p3 + 2 * p2 + p1 + p0 + q0 + 4) >> 3);
    line.P(1) = static_cast<u8>((2 * p3 + p2 + 2 * p1 + p0 + q0 + q1 + 4) >> 3);
    line.P(0) = static_cast<u8>((p3 + p2 + p1 + 2 * p0 + q0 + q1 + q2 + 4) >> 3);
    line.Q(0) = static_cast<u8>((p2 + p1 + p0 + 2 * q0 + q1 + q2 + q3 + 4) >> 3);
    line.Q(1) = static_cast<u8>((p1 + p0 + q0 + 2 * q1 + q2 + 2 * q3 + 4) >> 3);
    line.Q(2) = static_cast<u8>((p0 + q0 + q1 + 2 * q2 + 3 * q3 + 4) >> 3);
}

// Looks at eight samples on each side and changes three.
void FilterWide(const Line& line, s32 hevThreshold) {
    // The strictest test comes first; a line that fails it is still tried by the two narrower
    // filters in turn.
    if (!line.IsFlat(1, 7)) return SVAC2DecFilter8(line, hevThreshold);
    // P(1) and Q(1) are replaced without being read. The weights add up to 8, 16 or 32 to match
    // the shifts, and 60s against 70s become 61 62 64 | 66 68 69.
    const s32 p2 = line.P(2), p0 = line.P(0), q0 = line.Q(0), q2 = line.Q(2);
    line.P(2) = static_cast<u8>((3 * p2 + 4 * p0 + q0 + 4) >> 3);
    line.P(1) = static_cast<u8>((6 * p2 + 7 * p0 + 3 * q0 + 8) >> 4);
    line.P(0) = static_cast<u8>((9 * p2 + 9 * p0 + 8 * q0 + 6 * q2 + 16) >> 5);
    line.Q(0) = static_cast<u8>((6 * p2 + 8 * p0 + 9 * q0 + 9 * q2 + 16) >> 5);
    line.Q(1) = static_cast<u8>((3 * p0 + 7 * q0 + 6 * q2 + 8) >> 4);
    line.Q(2) = static_cast<u8>((p0 + 4 * q0 + 3 * q2 + 4) >> 3);
}

// Decides and filters line by line, so neighbouring lines of one edge may be treated differently.
// `across` steps over the edge, `along` goes on to the next line.
template <void (*kFilter)(const Line&, s32)>
void FilterLines(u8* s, ptrdiff_t across, ptrdiff_t along, s32 lines, const SVAC2DecLoopFilterThresh& limits) {
    for (s32 i = 0; i < lines; ++i) {
        const Line line = {s + i * along, across};
        if (IsFiltered(line, limits)) kFilter(line, limits.u8HevThresh[0]);
    }
}

void SVAC2DecMBLPFVerticalEdgeWidth(u8* s, ptrdiff_t pitch, const SVAC2DecLoopFilterThresh& limits, s32 rows) {
    FilterLines<FilterWide>(s, 1, pitch, rows, limits);
}

}  // namespace

// For a horizontal edge the lines run down the columns, so the pitch is the step across. `s` is
// the first sample below the edge.
void SVAC2DecLPFHorizontal4_c(u8* s, ptrdiff_t pitch, const SVAC2DecLoopFilterThresh& limits) {
    FilterLines<SVAC2DecFilter4>(s, pitch, 1, 8, limits);
}

// Sixteen columns, of which each half has its own limits.
void SVAC2DecLPFHorizontal4Dual_c(u8* s, ptrdiff_t pitch, const SVAC2DecLoopFilterThresh& first,
                                  const SVAC2DecLoopFilterThresh& second) {
    SVAC2DecLPFHorizontal4_c(s, pitch, first);
    SVAC2DecLPFHorizontal4_c(s + 8, pitch, second);
}

void SVAC2DecLPFHorizontal8_c(u8* s, ptrdiff_t pitch, const SVAC2DecLoopFilterThresh& limits) {
    FilterLines<SVAC2DecFilter8>(s, pitch, 1, 8, limits);
}

void SVAC2DecLPFHorizontal8Dual_c(u8* s, ptrdiff_t pitch, const SVAC2DecLoopFilterThresh& first,
                                  const SVAC2DecLoopFilterThresh& second) {
    SVAC2DecLPFHorizontal8_c(s, pitch, first);
    SVAC2DecLPFHorizontal8_c(s + 8, pitch, second);
}

void SVAC2DecLPFVertical4_c(u8* s, ptrdiff_t pitch, const SVAC2DecLoopFilterThresh& limits) {
    FilterLines<SVAC2DecFilter4>(s, 1, pitch, 8, limits);
}

// The second limits belong to the eight rows further down.
void SVAC2DecLPFVertical4Dual_c(u8* s, ptrdiff_t pitch, const SVAC2DecLoopFilterThresh& first,
                                const SVAC2DecLoopFilterThresh& second) {
    SVAC2DecLPFVertical4_c(s, pitch, first);
    SVAC2DecLPFVertical4_c(s + 8 * pitch, pitch, second);
}

void SVAC2DecLPFVertical8_c(u8* s, ptrdiff_t pitch, const SVAC2DecLoopFilterThresh& limits) {
    FilterLines<SVAC2DecFilter8>(s, 1, pitch, 8, limits);
}

void SVAC2DecLPFVertical8Dual_c(u8* s, ptrdiff_t pitch, const SVAC2DecLoopFilterThresh& first,
                                const SVAC2DecLoopFilterThresh& second) {
    SVAC2DecLPFVertical8_c(s, pitch, first);
    SVAC2DecLPFVertical8_c(s + 8 * pitch, pitch, second);
}

// The length is given in units of eight columns: 2 segments filter 16 columns, all with the same
// limits.
void SVAC2DecLPFHorizontal16_c(u8* s, ptrdiff_t pitch, const SVAC2DecLoopFilterThresh& limits, s32 segments) {
    FilterLines<FilterWide>(s, pitch, 1, 8 * segments, limits);
}

void SVAC2DecLPFVertical16_c(u8* s, ptrdiff_t pitch, const SVAC2DecLoopFilterThresh& limits) {
    SVAC2DecMBLPFVerticalEdgeWidth(s, pitch, limits, 8);
}

// Unlike the narrower dual forms, this takes one set of limits for its 16 rows.
void SVAC2DecLPFVertical16Dual_c(u8* s, ptrdiff_t pitch, const SVAC2DecLoopFilterThresh& limits) {
    SVAC2DecMBLPFVerticalEdgeWidth(s, pitch, limits, 16);
}

}  // namespace orv::svac2dec
