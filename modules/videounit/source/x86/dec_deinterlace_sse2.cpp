/*
 * Deinterlaces with SSE2, sixteen pixels at a time. DeinterlaceAdaptive gets VectorLines as its
 * set of line steps: Analyse and AnalyseEdges fill the arrays of a LineAnalysis, and Interpolate
 * mixes old and neighbouring pixels by the weights found there. Each step handles the whole
 * registers of a line itself and leaves the remaining pixels to the matching function for single
 * pixels. Interpolation also reads the analysis of the next line, so that has to be complete
 * first.
 */
#include <emmintrin.h>

#include "videounit/source/c/dec_deinterlace_lines.h"

namespace orv {
namespace {

constexpr s32 kGroup = 16;  // pixels in a register

inline __m128i Load(const void* p) {
    return _mm_loadu_si128(static_cast<const __m128i*>(p));
}
inline void Store(void* p, __m128i value) {
    _mm_storeu_si128(static_cast<__m128i*>(p), value);
}
// The cast keeps the low eight bits, so 255 gives bytes of all ones and ~7 gives 0xF8.
inline __m128i Bytes(s32 value) {
    return _mm_set1_epi8(static_cast<char>(value));
}
// Rounds up: 3 and 4 give 4.
inline __m128i Average(__m128i a, __m128i b) {
    return _mm_avg_epu8(a, b);
}
// Rounds up as well, so 1 stays 1 however often it is halved.
inline __m128i Halve(__m128i a) {
    return _mm_avg_epu8(a, _mm_setzero_si128());
}
// One of the two saturated subtractions is 0 in each byte, so the OR is the absolute difference: 5
// and 9 give 0 | 4.
inline __m128i Difference(__m128i a, __m128i b) {
    return _mm_or_si128(_mm_subs_epu8(a, b), _mm_subs_epu8(b, a));
}
// Each byte of the mask must be all ones or all zeros, as the comparisons give it; other values
// would mix the bits of both sides.
inline __m128i Choose(__m128i mask, __m128i yes, __m128i no) {
    return _mm_or_si128(_mm_and_si128(mask, yes), _mm_andnot_si128(mask, no));
}
inline bool All(__m128i mask) {
    return _mm_movemask_epi8(mask) == 0xFFFF;
}
// The size where the sign mask is 0, its negative where it is set; applied twice it gives the size back.
inline __m128i ApplySign(__m128i size, __m128i sign) {
    return _mm_sub_epi8(_mm_xor_si128(size, sign), sign);
}

// The pixels kShift to the right of a group; those beyond the line are its last or first one.
template <s32 kShift>
inline __m128i LoadBeside(const void* start, s32 x, s32 width) {
    const u8* line = static_cast<const u8*>(start);
    // Inside the line an unaligned load is enough. As x is a multiple of 16, a negative shift
    // fails this test only at x = 0, and a positive one only near the right end.
    if (x + kShift >= 0 && x + kShift + kGroup <= width) return Load(line + x + kShift);
    const __m128i group = Load(line + x);
    if constexpr (kShift < 0) {
        // With a shift of -2 the result is p0 p0 p0 p1 up to p13: the group moves up two bytes and
        // copies of the first pixel fill the gap.
        return _mm_or_si128(_mm_slli_si128(group, -kShift), _mm_srli_si128(Bytes(line[0]), kGroup + kShift));
    } else {
        // Up to two pixels after the group, each held at the last one of the line. With width 17
        // and x = 0 both are pixel 16. For a shift of 1 the second falls out of the register
        // below.
        const s32 next = line[std::min(x + kGroup, width - 1)] | line[std::min(x + kGroup + 1, width - 1)] << 8;
        return _mm_or_si128(_mm_srli_si128(group, kShift), _mm_slli_si128(_mm_cvtsi32_si128(next), kGroup - kShift));
    }
}

// Detail is how far the pixels stand out from the lines around them, divided by 8 with rounding up
// and capped as a blending weight. Comb is what the bottom line differs from the mean of the two
// top lines beyond the larger detail, so that plain texture doesn't count as movement.
void AnalyseGroup(const FieldLine& top, const FieldLine& bottom, s32 x, const LineAnalysis& out) {
    const __m128i a = Load(top.line + x), aBelow = Load(top.below + x), aAround = Average(Load(top.above + x), aBelow);
    const __m128i b = Load(bottom.line + x), bAround = Average(Load(bottom.above + x), Load(bottom.below + x));
    const __m128i aDetail = Difference(a, aAround), bDetail = Difference(b, bAround);
    const __m128i detail = Halve(Halve(Halve(Average(aDetail, bDetail))));
    const __m128i aLevel = Average(Halve(a), aAround), bLevel = Average(Halve(b), bAround);
    const __m128i comb = _mm_subs_epu8(Difference(b, Average(a, aBelow)), _mm_max_epu8(aDetail, bDetail));
    Store(out.detail + x, _mm_min_epu8(detail, Bytes(kBlendOne)));
    // (a + 255 - b + 1) >> 1 is 128 more than half the difference.
    const __m128i difference = Average(aLevel, _mm_xor_si128(bLevel, Bytes(255)));
    // Flipping the top bit takes the 128 away and leaves a signed byte. Levels 100 and 90 give
    // (100 + 165 + 1) >> 1 = 133, stored as 5; the other way round it is 123, stored as -5.
    Store(out.difference + x, _mm_xor_si128(difference, Bytes(128)));
    Store(out.comb + x, Halve(comb));
}

// Raises the comb value where the mean of four neighbouring pixels has changed against the
// history. Analyse must have stored comb before, and the difference has to be taken before the new
// level replaces the old one.
void AnalyseChangeInGroup(const FieldLine& top, s32 x, s32 width, u8* history, u8* comb) {
    const __m128i level = Average(Average(Load(top.line + x), LoadBeside<1>(top.line, x, width)),
                                  Average(Load(top.below + x), LoadBeside<1>(top.below, x, width)));
    Store(comb + x, _mm_max_epu8(Load(comb + x), Difference(Load(history + x), level)));
    Store(history + x, level);
}

// The costs carry a number in their three lower bits that decides between equal ones and tells the slant: half of it,
// negative when it is odd.
void AnalyseDirectionsOfGroup(const FieldLine& top, s32 x, s32 width, s8* direction) {
    const __m128i line = Load(top.line + x);
    const auto cost = [=](__m128i above, __m128i below, s32 number) {
        // A difference of 21 with number 3 becomes 16 | 3 = 19. Differences are thus compared in
        // steps of 8, and the lower number wins within a step.
        return _mm_or_si128(_mm_and_si128(Difference(line, Average(above, below)), Bytes(~7)), Bytes(number));
    };
    const __m128i vertical = cost(Load(top.above + x), Load(top.below + x), 0);
    const __m128i right = cost(LoadBeside<1>(top.above, x, width), LoadBeside<-1>(top.below, x, width), 2);
    const __m128i left = cost(LoadBeside<-1>(top.above, x, width), LoadBeside<1>(top.below, x, width), 3);
    __m128i best = _mm_min_epu8(vertical, _mm_min_epu8(left, right));
    // The slants of two pixels are tried only if some pixel of the group prefers a slant of one,
    // so the result for a pixel can depend on its whole group.
    if (All(_mm_cmpeq_epi8(best, vertical))) return Store(direction + x, _mm_setzero_si128());
    best = _mm_min_epu8(best, cost(LoadBeside<2>(top.above, x, width), LoadBeside<-2>(top.below, x, width), 4));
    best = _mm_min_epu8(best, cost(LoadBeside<-2>(top.above, x, width), LoadBeside<2>(top.below, x, width), 5));
    const __m128i odd = _mm_cmpeq_epi8(_mm_and_si128(best, Bytes(1)), Bytes(1));
    // The shift works on 16-bit units, and the mask removes the bit that comes in from the
    // neighbouring byte. Number 5 gives size 2 and is odd, hence -2.
    Store(direction + x, ApplySign(_mm_and_si128(_mm_srli_epi16(best, 1), Bytes(3)), odd));
}

// Smooths the directions with weights 1, 2, 1 along this line and the next, eight in total.
// Directions from -2 to 2 keep the sum between -16 and 16, well within a signed byte.
inline __m128i SlantOfGroup(const LineContext& context, s32 x, s32 width) {
    const auto sum = [=](const s8* line) {
        const __m128i middle = Load(line + x);
        return _mm_add_epi8(_mm_add_epi8(middle, middle),
                            _mm_add_epi8(LoadBeside<-1>(line, x, width), LoadBeside<1>(line, x, width)));
    };
    const __m128i eighths = _mm_add_epi8(sum(context.line.direction), sum(context.next.direction));
    const __m128i sign = _mm_cmpgt_epi8(_mm_setzero_si128(), eighths);
    // Dividing the size and not the signed value rounds towards zero: -15 becomes -1, and only a
    // full 16 gives 2.
    const __m128i size = _mm_and_si128(_mm_srli_epi16(ApplySign(eighths, sign), 3), Bytes(3));
    __m128i slant = ApplySign(size, sign);
    // The first and the last pixel of a line have no neighbour on one side, so they are
    // interpolated vertically.
    if (x == 0) slant = _mm_andnot_si128(_mm_cvtsi32_si128(255), slant);
    if (x + kGroup == width) slant = _mm_andnot_si128(_mm_slli_si128(_mm_cvtsi32_si128(255), kGroup - 1), slant);
    return slant;
}

// Between the lines above and below, along the slant of each pixel.
inline __m128i InterpolateAlong(__m128i slant, const u8* above, const u8* below, s32 x, s32 width) {
    const __m128i vertical = Average(Load(above + x), Load(below + x));
    if (All(_mm_cmpeq_epi8(slant, _mm_setzero_si128()))) return vertical;
    // A pixel has one slant, so at most one of the four replacements applies to it and their order
    // doesn't matter.
    const auto where = [=](s32 value, __m128i up, __m128i down, __m128i other) {
        return Choose(_mm_cmpeq_epi8(slant, Bytes(value)), Average(up, down), other);
    };
    __m128i result = where(1, LoadBeside<1>(above, x, width), LoadBeside<-1>(below, x, width), vertical);
    result = where(-1, LoadBeside<-1>(above, x, width), LoadBeside<1>(below, x, width), result);
    result = where(2, LoadBeside<2>(above, x, width), LoadBeside<-2>(below, x, width), result);
    return where(-2, LoadBeside<-2>(above, x, width), LoadBeside<2>(below, x, width), result);
}

// (a * weight + b * (16 - weight)) >> 4
inline __m128i Blend(__m128i a, __m128i b, __m128i weight) {
    const __m128i zero = _mm_setzero_si128();
    const auto blend = [](__m128i from, __m128i to, __m128i by) {
        // Sixteen bits are enough, as 255 * 16 is 4080. With a = 100, b = 20 and weight 4 this is
        // (320 + 80 * 4) >> 4 = 40.
        return _mm_srli_epi16(_mm_add_epi16(_mm_slli_epi16(from, 4), _mm_mullo_epi16(_mm_sub_epi16(to, from), by)), 4);
    };
    return _mm_packus_epi16(
        blend(_mm_unpacklo_epi8(b, zero), _mm_unpacklo_epi8(a, zero), _mm_unpacklo_epi8(weight, zero)),
        blend(_mm_unpackhi_epi8(b, zero), _mm_unpackhi_epi8(a, zero), _mm_unpackhi_epi8(weight, zero)));
}

template <bool kEdges>
void InterpolateGroup(const u8* above, const u8* below, const u8* old, const LineContext& context, s32 x, s32 width,
                      u8* out) {
    const LineAnalysis& line = context.line;
    const __m128i slant = kEdges ? SlantOfGroup(context, x, width) : _mm_setzero_si128();
    const __m128i spatial = InterpolateAlong(slant, above, below, x, width), oldPixels = Load(old + x);
    // Signed saturation around 128 keeps the sum within a byte.
    const __m128i mean = _mm_xor_si128(Average(oldPixels, spatial), Bytes(128));
    // A mean of 250 with a difference of 20 is 122 + 20, held at 127, which turns back into 255
    // instead of wrapping round.
    const __m128i corrected = _mm_xor_si128(_mm_adds_epi8(mean, Load(line.difference + x)), Bytes(128));
    // More detail keeps more of the old pixel; without detail the corrected mean is used.
    const __m128i temporal = Blend(oldPixels, corrected, Load(line.detail + x));
    const __m128i around = Average(Average(LoadBeside<-1>(line.comb, x, width), LoadBeside<1>(line.comb, x, width)),
                                   Average(Load(context.combAbove + x), Load(context.next.comb + x)));
    const __m128i moved = _mm_min_epu8(Average(Load(line.comb + x), around), Bytes(kBlendOne));
    // At weight 16 the pixel comes wholly from the lines above and below, at 0 wholly from the
    // temporal value.
    Store(out + x, Blend(spatial, temporal, moved));
}

// Whole registers first, then the rest of the line.
struct VectorLines {
    // Returns the first pixel that no group covers: 32 for a width of 40, and 0 for a width below
    // 16, where the whole line is left to the caller.
    template <class Group>
    static s32 ForEachGroup(s32 width, Group group) {
        s32 x = 0;
        for (; x + kGroup <= width; x += kGroup)
            group(x);
        return x;
    }
    static void Analyse(const FieldLine& top, const FieldLine& bottom, s32 width, const LineAnalysis& out) {
        const s32 rest = ForEachGroup(width, [&](s32 x) { AnalyseGroup(top, bottom, x, out); });
        AnalyseLine(top, bottom, rest, width, out);
    }
    static void AnalyseEdges(const FieldLine& top, s32 width, u8* history, const LineAnalysis& out) {
        const s32 rest = ForEachGroup(width, [&](s32 x) {
            // Adds to the comb values that Analyse has left in out, so Analyse has to run first
            // for the line.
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

// Unlike the portable form this keeps the bottom field's last line.
void DecDeinterlaceMedian_sse2(const DecFieldPlane& plane) {
    const LinePairs pairs{plane};
    MedianPairs(pairs, pairs.Count() - 1);
    pairs.KeepLastBottomLine();
    pairs.KeepTopField();
}

void DecDeinterlaceMotionAdaptive_sse2(const DecFieldPlane& plane) {
    DeinterlaceAdaptive<VectorLines, false>({plane});
}

void DecDeinterlaceMotionEdge_sse2(const DecFieldPlane& plane) {
    DeinterlaceAdaptive<VectorLines, true>({plane});
}

}  // namespace orv
