// The motion-adaptive kernels on 16 pixels at a time, with the instructions that the including file is compiled for.
#pragma once

#ifdef __SSSE3__
#include <tmmintrin.h>
#endif

#include "common/simd/vectors.h"
#include "runtime/source/c/dec_deinterlace_lines.h"

namespace orv {
namespace {

using namespace simd;

// Analyses pairs of field lines and interpolates the missing lines from the result. The analysis
// fills the detail, difference and comb arrays; for the edge-following form a second step raises
// comb by the change against a history and picks a direction for each pixel. Interpolation then
// reads these arrays for its own line and for neighbouring ones, so they must be filled first.
// VectorLines offers the steps to DeinterlaceAdaptive and leaves the end of each line to the
// portable functions. The unnamed namespace gives each including file its own copy, so that builds
// for different instruction sets don't mix.
constexpr s32 kGroup = 16;  // pixels in a register

inline Vector Average(Vector a, Vector b) {
    return _mm_avg_epu8(a, b);
}
// Rounds up: 1 stays 1 and 255 becomes 128.
inline Vector Halve(Vector a) {
    return _mm_avg_epu8(a, _mm_setzero_si128());
}
inline bool All(Vector mask) {
    return _mm_movemask_epi8(mask) == 0xFFFF;
}
// The size where the sign mask is 0, its negative where it is set; applied twice it gives the size back.
inline Vector ApplySign(Vector size, Vector sign) {
    // With the sign set, a size of 2 becomes 253 and then, less 255, the byte 254, which is -2.
    return _mm_sub_epi8(_mm_xor_si128(size, sign), sign);
}

// The pixels kShift to the right of a group; those beyond the line are its last or first one.
template <s32 kShift>
inline Vector LoadBeside(const void* start, s32 x, s32 width) {
    const u8* line = static_cast<const u8*>(start);
    // A plain load will do unless the shifted group leaves the line. The group at x itself must
    // lie within the line, as the code below loads it whole.
    if (x + kShift >= 0 && x + kShift + kGroup <= width) return Load16(line + x + kShift);
    const Vector group = Load16(line + x);
    if constexpr (kShift < 0) {
        // With a shift of -2 the result is pixel 0 three times, then pixels 1 to 13.
        return _mm_or_si128(_mm_slli_si128(group, -kShift), _mm_srli_si128(Bytes(line[0]), kGroup + kShift));
    } else {
        // Two pixels are fetched, enough for a shift of 2; a shift of 1 pushes the second out of
        // the register. In a line of 17, both are pixel 16.
        const s32 next = line[std::min(x + kGroup, width - 1)] | line[std::min(x + kGroup + 1, width - 1)] << 8;
        return _mm_or_si128(_mm_srli_si128(group, kShift), _mm_slli_si128(_mm_cvtsi32_si128(next), kGroup - kShift));
    }
}

inline void AnalyseGroup(const FieldLine& top, const FieldLine& bottom, s32 x, const LineAnalysis& out) {
    const Vector a = Load16(top.line + x), aBelow = Load16(top.below + x);
    const Vector aAround = Average(Load16(top.above + x), aBelow);
    const Vector b = Load16(bottom.line + x), bAround = Average(Load16(bottom.above + x), Load16(bottom.below + x));
    const Vector aDetail = Difference(a, aAround), bDetail = Difference(b, bAround);
    // Every step rounds up: details of 20 and 30 give 25, 13, 7 and at last 4.
    const Vector detail = Halve(Halve(Halve(Average(aDetail, bDetail))));
    // The line counts a quarter and its surroundings half, so a flat 100 has a level of 75.
    const Vector aLevel = Average(Halve(a), aAround), bLevel = Average(Halve(b), bAround);
    // Only what exceeds the detail within the fields counts as comb. With b at 120, both top lines
    // at 60 and a detail of 10, 50 remains, stored as 25.
    const Vector comb = _mm_subs_epu8(Difference(b, Average(a, aBelow)), _mm_max_epu8(aDetail, bDetail));
    Store16(out.detail + x, _mm_min_epu8(detail, Bytes(kBlendOne)));
    // (a + 255 - b + 1) >> 1 is 128 more than half the difference.
    const Vector difference = Average(aLevel, _mm_xor_si128(bLevel, Bytes(255)));
    // Flipping the top bit makes this a signed byte: 135 becomes 7 and 118 becomes -10.
    Store16(out.difference + x, _mm_xor_si128(difference, Bytes(128)));
    Store16(out.comb + x, Halve(comb));
}

inline void AnalyseChangeInGroup(const FieldLine& top, s32 x, s32 width, u8* history, u8* comb) {
    const Vector level = Average(Average(Load16(top.line + x), LoadBeside<1>(top.line, x, width)),
                                 Average(Load16(top.below + x), LoadBeside<1>(top.below, x, width)));
    // The comb must already hold the result of AnalyseGroup, and the history is read here before
    // the next line replaces it.
    Store16(comb + x, _mm_max_epu8(Load16(comb + x), Difference(Load16(history + x), level)));
    Store16(history + x, level);
}

// The costs carry a number in their three lower bits that decides between equal ones and tells the slant: half of it,
// negative when it is odd.
inline void AnalyseDirectionsOfGroup(const FieldLine& top, s32 x, s32 width, s8* direction) {
    const Vector line = Load16(top.line + x);
    const auto cost = [=](Vector above, Vector below, s32 number) {
        // Differences within the same step of 8 count as equal and the lower number wins: 15
        // vertically costs 8, 9 to the right costs 10, so vertical is taken.
        return _mm_or_si128(_mm_and_si128(Difference(line, Average(above, below)), Bytes(~7)), Bytes(number));
    };
    const Vector vertical = cost(Load16(top.above + x), Load16(top.below + x), 0);
    const Vector right = cost(LoadBeside<1>(top.above, x, width), LoadBeside<-1>(top.below, x, width), 2);
    const Vector left = cost(LoadBeside<-1>(top.above, x, width), LoadBeside<1>(top.below, x, width), 3);
    Vector best = _mm_min_epu8(vertical, _mm_min_epu8(left, right));
    // The wider slants are tried only if some pixel of the group prefers a narrow one, so a
    // pixel's direction can depend on the rest of its group.
    if (All(_mm_cmpeq_epi8(best, vertical))) return Store16(direction + x, _mm_setzero_si128());
    best = _mm_min_epu8(best, cost(LoadBeside<2>(top.above, x, width), LoadBeside<-2>(top.below, x, width), 4));
    best = _mm_min_epu8(best, cost(LoadBeside<-2>(top.above, x, width), LoadBeside<2>(top.below, x, width), 5));
#ifdef __SSSE3__
    const Vector slants = _mm_setr_epi8(0, 0, 1, -1, 2, -2, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0);
    Store16(direction + x, _mm_shuffle_epi8(slants, _mm_and_si128(best, Bytes(7))));
#else
    const Vector odd = _mm_cmpeq_epi8(_mm_and_si128(best, Bytes(1)), Bytes(1));
    // The shift works on words and lets a bit of the neighbouring byte in, which the mask removes.
    // Number 5 gives size 2 and is odd, hence -2.
    Store16(direction + x, ApplySign(_mm_and_si128(_mm_srli_epi16(best, 1), Bytes(3)), odd));
#endif
}

inline Vector SlantOfGroup(const LineContext& context, s32 x, s32 width) {
    const auto sum = [=](const s8* line) {
        const Vector middle = Load16(line + x);
        return _mm_add_epi8(_mm_add_epi8(middle, middle),
                            _mm_add_epi8(LoadBeside<-1>(line, x, width), LoadBeside<1>(line, x, width)));
    };
    // The weights of the six directions add up to 8, so the sum stays within -16 and 16.
    const Vector eighths = _mm_add_epi8(sum(context.line.direction), sum(context.next.direction));
    const Vector sign = _mm_cmpgt_epi8(_mm_setzero_si128(), eighths);
    // Shifting the size instead of the signed value rounds towards zero: -12 gives -1, not -2.
    const Vector size = _mm_and_si128(_mm_srli_epi16(ApplySign(eighths, sign), 3), Bytes(3));
    Vector slant = ApplySign(size, sign);
    // The first and the last pixel of the line are always interpolated vertically.
    if (x == 0) slant = _mm_andnot_si128(_mm_cvtsi32_si128(255), slant);
    if (x + kGroup == width) slant = _mm_andnot_si128(_mm_slli_si128(_mm_cvtsi32_si128(255), kGroup - 1), slant);
    return slant;
}

// Between the lines above and below, along the slant of each pixel.
inline Vector InterpolateAlong(Vector slant, const u8* above, const u8* below, s32 x, s32 width) {
    const Vector vertical = Average(Load16(above + x), Load16(below + x));
    if (All(_mm_cmpeq_epi8(slant, _mm_setzero_si128()))) return vertical;
    const auto where = [=](s32 value, Vector up, Vector down, Vector other) {
        return Choose(_mm_cmpeq_epi8(slant, Bytes(value)), Average(up, down), other);
    };
    // The offsets must mirror those in AnalyseDirectionsOfGroup: a slant of 1 takes the pixel to
    // the right above and to the left below.
    Vector result = where(1, LoadBeside<1>(above, x, width), LoadBeside<-1>(below, x, width), vertical);
    result = where(-1, LoadBeside<-1>(above, x, width), LoadBeside<1>(below, x, width), result);
    result = where(2, LoadBeside<2>(above, x, width), LoadBeside<-2>(below, x, width), result);
    return where(-2, LoadBeside<-2>(above, x, width), LoadBeside<2>(below, x, width), result);
}

// (a * weight + b * (16 - weight)) >> 4
inline Vector Blend(Vector a, Vector b, Vector weight) {
#ifdef __SSSE3__
    const Vector rest = _mm_sub_epi8(Bytes(kBlendOne), weight);
    // The weight must lie between 0 and 16, since this instruction reads its second operand as
    // signed. The sums reach at most 255 * 16 = 4080. For 100 and 60 with weight 4, 1120 >> 4
    // gives 70.
    const Vector low = _mm_maddubs_epi16(_mm_unpacklo_epi8(a, b), _mm_unpacklo_epi8(weight, rest));
    const Vector high = _mm_maddubs_epi16(_mm_unpackhi_epi8(a, b), _mm_unpackhi_epi8(weight, rest));
    return _mm_packus_epi16(_mm_srli_epi16(low, 4), _mm_srli_epi16(high, 4));
#else
    const auto blend = [](Vector from, Vector to, Vector by) {
        // The difference may be negative, but the sum is not, so the logical shift is right.
        return _mm_srli_epi16(_mm_add_epi16(_mm_slli_epi16(from, 4), _mm_mullo_epi16(_mm_sub_epi16(to, from), by)), 4);
    };
    return _mm_packus_epi16(blend(LowWords(b), LowWords(a), LowWords(weight)),
                            blend(HighWords(b), HighWords(a), HighWords(weight)));
#endif
}

template <bool kEdges>
void InterpolateGroup(const u8* above, const u8* below, const u8* old, const LineContext& context, s32 x, s32 width,
                      u8* out) {
    const LineAnalysis& line = context.line;
    const Vector slant = kEdges ? SlantOfGroup(context, x, width) : _mm_setzero_si128();
    const Vector spatial = InterpolateAlong(slant, above, below, x, width), oldPixels = Load16(old + x);
    // Signed saturation around 128 keeps the sum within a byte.
    const Vector mean = _mm_xor_si128(Average(oldPixels, spatial), Bytes(128));
    // A mean of 250 with a difference of 20 stops at 255 instead of wrapping.
    const Vector corrected = _mm_xor_si128(_mm_adds_epi8(mean, Load16(line.difference + x)), Bytes(128));
    // Full detail keeps the old pixel; none takes the corrected mean.
    const Vector temporal = Blend(oldPixels, corrected, Load16(line.detail + x));
    const Vector around = Average(Average(LoadBeside<-1>(line.comb, x, width), LoadBeside<1>(line.comb, x, width)),
                                  Average(Load16(context.combAbove + x), Load16(context.next.comb + x)));
    const Vector moved = _mm_min_epu8(Average(Load16(line.comb + x), around), Bytes(kBlendOne));
    // Comb at its cap gives the purely spatial value, and no comb the temporal one.
    Store16(out + x, Blend(spatial, temporal, moved));
}

// Whole registers first, then the rest of the line.
struct VectorLines {
    template <class Group>
    static s32 ForEachGroup(s32 width, Group group) {
        s32 x = 0;
        for (; x + kGroup <= width; x += kGroup)
            group(x);
        // The first column that is not done: 32 for a width of 40, 0 for one below 16.
        return x;
    }
    static void Analyse(const FieldLine& top, const FieldLine& bottom, s32 width, const LineAnalysis& out) {
        const s32 rest = ForEachGroup(width, [&](s32 x) { AnalyseGroup(top, bottom, x, out); });
        AnalyseLine(top, bottom, rest, width, out);
    }
    static void AnalyseEdges(const FieldLine& top, s32 width, u8* history, const LineAnalysis& out) {
        // Runs after Analyse, because the change is merged into the comb values that it stored.
        const s32 rest = ForEachGroup(width, [&](s32 x) {
            AnalyseChangeInGroup(top, x, width, history, out.comb);
            AnalyseDirectionsOfGroup(top, x, width, out.direction);
        });
        AnalyseChange(top, rest, width, history, out.comb);
        AnalyseDirections(top, rest, width, kGroup, out.direction);
    }
    template <bool kEdges>
    static void Interpolate(const u8* above, const u8* below, const u8* old, const LineContext& context, s32 width,
                            u8* out) {
        const s32 rest =
            ForEachGroup(width, [&](s32 x) { InterpolateGroup<kEdges>(above, below, old, context, x, width, out); });
        InterpolateLine<kEdges>(above, below, old, context, rest, width, out);
    }
};

}  // namespace
}  // namespace orv
