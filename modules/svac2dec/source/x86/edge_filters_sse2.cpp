// The deblocking filters on 8 or 16 lines at once: one vector for each row of samples along the edge.
#include "common/simd/transpose.h"
#include "svac2dec/include/kernel_forms.h"

namespace orv::svac2dec {
namespace {

using namespace simd;
using Limits = SVAC2DecLoopFilterThresh;

// The four rows on each side of the edge, from p3 to q3
using Rows = Vector[8];
// Counted from the edge, row i is kP0 - i on one side and kQ0 + i on the other.
enum { kP3, kP2, kP1, kP0, kQ0, kQ1, kQ2, kQ3 };

// The values are used as row counts when rows are written back, so they cannot be renumbered
// freely.
enum Reach { kUntouched = 0, kShort = 2, kLong = 3 };  // how many rows on each side were changed

inline Vector AtMost(Vector value, Vector limit) {
    // SSE2 has no unsigned comparison of bytes. The saturating difference is 0 exactly where the
    // value does not exceed the limit.
    return _mm_cmpeq_epi8(_mm_subs_epu8(value, limit), Vector{});
}

// The larger of the two sides' differences between their rows i and j, counted from the edge
inline Vector Spread(const Rows& v, s32 i, s32 j) {
    return _mm_max_epu8(Difference(v[kP0 - i], v[kP0 - j]), Difference(v[kQ0 + i], v[kQ0 + j]));
}

template <s32 kLines>
bool Any(Vector mask) {
    // With 8 lines the upper lanes hold leftovers of loading, which must not count.
    return _mm_movemask_epi8(mask) & ((1 << kLines) - 1);
}

// Signed bytes shifted right: as unsigned ones, with the shifted offset taken away again
template <s32 kBits>
Vector ShiftSigned(Vector value) {
    // The shift works on words, so the mask removes the bits that come in from the neighbouring
    // byte. For -8 and 3 bits: the offset makes it 120, the shift 15, and taking 16 away leaves
    // -1.
    const Vector shifted =
        _mm_and_si128(_mm_srli_epi16(_mm_xor_si128(value, Bytes(0x80)), kBits), Bytes(0xFF >> kBits));
    return _mm_sub_epi8(shifted, Bytes(0x80 >> kBits));
}

// Changes p1 to q1 in place. The samples are offset by 128 to use signed saturating arithmetic,
// and the step is zero on lines outside the mask, which therefore stay as they are.
[[gnu::always_inline]] inline void Filter4(Rows& v, Vector mask, Vector lowVariance) {
    const Vector flip = Bytes(0x80);
    const Vector p1 = _mm_xor_si128(v[kP1], flip), p0 = _mm_xor_si128(v[kP0], flip);
    const Vector q0 = _mm_xor_si128(v[kQ0], flip), q1 = _mm_xor_si128(v[kQ1], flip);
    // The outer difference takes part only where the variance is high.
    Vector step = _mm_andnot_si128(lowVariance, _mm_subs_epi8(p1, q1));
    // Adding three times with saturation equals clamping the whole sum, since the additions all go
    // in the same direction.
    for (s32 i = 0; i < 3; ++i)
        step = _mm_adds_epi8(step, _mm_subs_epi8(q0, p0));
    step = _mm_and_si128(step, mask);
    // The two roundings differ, so that a step of 4 moves q0 by (4 + 4) >> 3 = 1 and p0 by (4 + 3)
    // >> 3 = 0, instead of moving both.
    const Vector down = ShiftSigned<3>(_mm_adds_epi8(step, Bytes(4))),
                 up = ShiftSigned<3>(_mm_adds_epi8(step, Bytes(3)));
    // The outer rows move by half as much, rounded up, and only where the variance is low. The
    // plain addition cannot overflow, as `down` lies between -16 and 15.
    const Vector outer = _mm_and_si128(lowVariance, ShiftSigned<1>(_mm_add_epi8(down, Bytes(1))));
    v[kP1] = _mm_xor_si128(_mm_adds_epi8(p1, outer), flip);
    v[kP0] = _mm_xor_si128(_mm_adds_epi8(p0, up), flip);
    v[kQ0] = _mm_xor_si128(_mm_subs_epi8(q0, down), flip);
    v[kQ1] = _mm_xor_si128(_mm_subs_epi8(q1, outer), flip);
}

// Each of p2 to q2 becomes the mean of the seven rows around it and itself; p3 and q3 repeat outwards.
[[gnu::always_inline]] inline void SmoothWords(const Rows& w, Rows& out) {
    // The window is a running sum that starts with the rounding term 4. For p2 it holds three
    // times p3, then p2, p1, p0 and q0; with p2 added once more that makes eight parts.
    Vector window = _mm_set1_epi16(4);
    for (s32 i = kP2 - 3; i <= kP2 + 3; ++i)
        window = _mm_add_epi16(window, w[std::max<s32>(i, kP3)]);
    for (s32 i = kP2; i <= kQ2; ++i) {
        out[i] = _mm_srli_epi16(_mm_add_epi16(window, w[i]), 3);
        // Slides by one row: the next one enters below and the oldest leaves above, with the
        // indices held within p3 to q3.
        window = _mm_add_epi16(window, _mm_sub_epi16(w[std::min<s32>(i + 4, kQ3)], w[std::max<s32>(i - 3, kP3)]));
    }
}

inline void WideWords(const Rows& w, Rows& out) {
    // Each line of weights adds up to 32, which matches the shift by 5 and its rounding term 16.
    // The last three lines mirror the first three.
    constexpr s16 kWeights[6][4] = {{12, 16, 4, 0}, {12, 14, 6, 0}, {9, 9, 8, 6},
                                    {6, 8, 9, 9},   {0, 6, 14, 12}, {0, 4, 16, 12}};
    const Vector sources[4] = {w[kP2], w[kP0], w[kQ0], w[kQ2]};
    for (s32 i = kP2; i <= kQ2; ++i) {
        Vector sum = _mm_set1_epi16(16);
        for (s32 k = 0; k < 4; ++k)
            sum = _mm_add_epi16(sum, _mm_mullo_epi16(sources[k], _mm_set1_epi16(kWeights[i - kP2][k])));
        out[i] = _mm_srli_epi16(sum, 5);
    }
}

// Where the mask is set, p2 to q2 get what a filter on words makes of the old rows.
template <s32 kLines, void (*kFilter)(const Rows&, Rows&)>
[[gnu::always_inline]] inline void ReplaceWhere(Vector mask, const Rows& old, Rows& v) {
    // The words come from the old rows, while lines outside the mask keep what is in `v`, possibly
    // changed by an earlier filter.
    Rows words, low, high;
    for (s32 i = kP3; i <= kQ3; ++i)
        words[i] = LowWords(old[i]);
    kFilter(words, low);
    if constexpr (kLines > 8) {
        for (s32 i = kP3; i <= kQ3; ++i)
            words[i] = HighWords(old[i]);
        kFilter(words, high);
    }
    // With 8 lines the upper half was not computed, so the lower one fills both.
    for (s32 i = kP2; i <= kQ2; ++i)
        v[i] = Choose(mask, _mm_packus_epi16(low[i], kLines > 8 ? high[i] : low[i]), v[i]);
}

// kTaps is 4, 8 or 16; `flatOutside` tells the wide filter where the rows beyond these are flat too.
template <s32 kTaps, s32 kLines>
[[gnu::always_inline]] inline Reach FilterRows(Rows& v, const Limits& first, const Limits& second,
                                               Vector flatOutside = {}) {
    // With 16 lines the first limits govern the lower eight lines and the second the upper eight.
    // With 8 lines the second ones are ignored.
    const auto limit = [](const u8* a, const u8* b) {
        return kLines > 8 ? _mm_unpacklo_epi64(Load8(a), Load8(b)) : LoadAligned16(a);
    };
    const Vector inner = Spread(v, 1, 0), across = Difference(v[kP0], v[kQ0]);
    // The lowest bit of each byte is cleared first, or the shift of words would carry it into the
    // byte below.
    const Vector halfOuter = _mm_srli_epi16(_mm_and_si128(Difference(v[kP1], v[kQ1]), Bytes(0xFE)), 1);
    // A line is filtered if neighbouring rows on both sides differ by no more than the inner
    // limit, and twice the step across the edge plus half the outer difference stays within the
    // edge limit. A step of 10 and an outer difference of 7 give 20 + 3 = 23.
    const Vector mask = _mm_and_si128(
        AtMost(_mm_max_epu8(inner, _mm_max_epu8(Spread(v, 2, 1), Spread(v, 3, 2))),
               limit(first.u8InnerLimit, second.u8InnerLimit)),
        AtMost(_mm_adds_epu8(_mm_adds_epu8(across, across), halfOuter), limit(first.u8EdgeLimit, second.u8EdgeLimit)));
    if (!Any<kLines>(mask)) return kUntouched;

    // The longer filters and their flatness test need the unfiltered rows, and Filter4 overwrites
    // `v`.
    const Rows old = {v[0], v[1], v[2], v[3], v[4], v[5], v[6], v[7]};
    Filter4(v, mask, AtMost(inner, limit(first.u8HevThresh, second.u8HevThresh)));
    if constexpr (kTaps == 4) return kShort;
    // Flat means that p3 to p1 differ from p0, and q1 to q3 from q0, by at most 1.
    const Vector flat =
        _mm_and_si128(mask, AtMost(_mm_max_epu8(inner, _mm_max_epu8(Spread(old, 2, 0), Spread(old, 3, 0))), Bytes(1)));
    if (!Any<kLines>(flat)) return kShort;
    ReplaceWhere<kLines, SmoothWords>(flat, old, v);
    // This has to follow the smoothing, as it replaces its result on the lines that are flat
    // further out too.
    if constexpr (kTaps == 16) ReplaceWhere<kLines, WideWords>(_mm_and_si128(flat, flatOutside), old, v);
    return kLong;
}

// Whether p7 to p4 and q4 to q7 are as flat as the wide filter needs
inline Vector FlatOutside(const Vector* beforeP3, const Rows& v, const Vector* behindQ3) {
    // The largest difference decides, so the order of the four rows on a side does not matter.
    Vector spread = {};
    for (s32 i = 0; i < 4; ++i)
        spread = _mm_max_epu8(spread, _mm_max_epu8(Difference(beforeP3[i], v[kP0]), Difference(behindQ3[i], v[kQ0])));
    return AtMost(spread, Bytes(1));
}

template <s32 kLines>
[[gnu::always_inline]] inline void LoadRows(const u8* first, ptrdiff_t pitch, Rows& v) {
    for (s32 i = 0; i < 8; ++i)
        v[i] = LoadRow<kLines>(first + i * pitch);
}

template <s32 kTaps, s32 kLines>
[[gnu::always_inline]] inline void SVAC2DecLPFHorizontalDual_sse2(u8* s, ptrdiff_t pitch, const Limits& first,
                                                                  const Limits& second) {
    Rows v, above, below;
    LoadRows<kLines>(s - 4 * pitch, pitch, v);
    // The outer rows are loaded only for the wide filter. The first four of `above` are p7 to p4,
    // and the last four of `below` are q4 to q7.
    if constexpr (kTaps == 16) {
        LoadRows<kLines>(s - 8 * pitch, pitch, above);
        LoadRows<kLines>(s, pitch, below);
    }
    const Reach reach =
        FilterRows<kTaps, kLines>(v, first, second, kTaps == 16 ? FlatOutside(above, v, below + 4) : Vector{});
    // `s` is the row of q0. Rows are written outwards from the edge, and just as many as were
    // changed.
    for (s32 i = 0; i < kLong; ++i) {
        if (i >= reach) break;
        StoreRow<kLines>(s - (i + 1) * pitch, v[kP0 - i]);
        StoreRow<kLines>(s + i * pitch, v[kQ0 + i]);
    }
}

template <s32 kLines>
[[gnu::always_inline]] inline void LoadColumns(const u8* first, ptrdiff_t pitch, Rows& v) {
    if constexpr (kLines == 16) {
        TransposeIn({first, first + 8 * pitch}, pitch, v);
    } else {
        // Each vector of the transposed block holds two rows. Even rows keep the next one in their
        // upper half, which the 8-line filters ignore.
        Vector pairs[4];
        TransposeBytes8x8(first, pitch, pairs);
        for (s32 i = 0; i < 8; ++i)
            v[i] = i % 2 ? _mm_srli_si128(pairs[i / 2], 8) : pairs[i / 2];
    }
}

template <s32 kLines>
[[gnu::always_inline]] inline void StoreColumns(const Rows& v, u8* first, ptrdiff_t pitch) {
    if constexpr (kLines == 16) {
        TransposeOut(v, {first, first + 8 * pitch}, pitch);
    } else {
        // The rows are read as memory with the size of a vector as pitch, so the lower eight bytes
        // of each take part.
        Vector pairs[4];
        TransposeBytes8x8(reinterpret_cast<const u8*>(v), sizeof(Vector), pairs);
        for (s32 i = 0; i < 4; ++i) {
            Store8(first + 2 * i * pitch, pairs[i]);
            StoreHigh8(first + (2 * i + 1) * pitch, pairs[i]);
        }
    }
}

template <s32 kTaps, s32 kLines>
[[gnu::always_inline]] inline void SVAC2DecLPFVerticalDual_sse2(u8* s, ptrdiff_t pitch, const Limits& first,
                                                                const Limits& second) {
    Rows v, left, right;
    LoadColumns<kLines>(s - 4, pitch, v);
    if constexpr (kTaps == 16) {
        LoadColumns<kLines>(s - 8, pitch, left);
        LoadColumns<kLines>(s, pitch, right);
    }
    // A transposed line is written whole, from p3 to q3, so one changed line is enough to store
    // the block.
    if (FilterRows<kTaps, kLines>(v, first, second, kTaps == 16 ? FlatOutside(left, v, right + 4) : Vector{}) !=
        kUntouched)
        StoreColumns<kLines>(v, s - 4, pitch);
}

template <s32 kTaps, s32 kLines = 8>
void SVAC2DecLPFHorizontal_sse2(u8* s, ptrdiff_t pitch, const Limits& limits) {
    SVAC2DecLPFHorizontalDual_sse2<kTaps, kLines>(s, pitch, limits, limits);
}

template <s32 kTaps, s32 kLines = 8>
void SVAC2DecLPFVertical_sse2(u8* s, ptrdiff_t pitch, const Limits& limits) {
    SVAC2DecLPFVerticalDual_sse2<kTaps, kLines>(s, pitch, limits, limits);
}

// One segment is 8 lines; other counts take the form for 16.
void SVAC2DecLPFHorizontal16_sse2(u8* s, ptrdiff_t pitch, const Limits& limits, s32 segments) {
    (segments == 1 ? SVAC2DecLPFHorizontal_sse2<16, 8> : SVAC2DecLPFHorizontal_sse2<16, 16>)(s, pitch, limits);
}

}  // namespace

void InstallEdgeFiltersSse2(SVAC2DecKernelTable& table) {
    table.SVAC2DecLPFHorizontal4 = SVAC2DecLPFHorizontal_sse2<4>;
    table.SVAC2DecLPFHorizontal8 = SVAC2DecLPFHorizontal_sse2<8>;
    table.SVAC2DecLPFHorizontal16 = SVAC2DecLPFHorizontal16_sse2;
    table.SVAC2DecLPFHorizontal4Dual = SVAC2DecLPFHorizontalDual_sse2<4, 16>;
    table.SVAC2DecLPFHorizontal8Dual = SVAC2DecLPFHorizontalDual_sse2<8, 16>;
    table.SVAC2DecLPFVertical4 = SVAC2DecLPFVertical_sse2<4>;
    table.SVAC2DecLPFVertical8 = SVAC2DecLPFVertical_sse2<8>;
    table.SVAC2DecLPFVertical16 = SVAC2DecLPFVertical_sse2<16>;
    table.SVAC2DecLPFVertical4Dual = SVAC2DecLPFVerticalDual_sse2<4, 16>;
    table.SVAC2DecLPFVertical8Dual = SVAC2DecLPFVerticalDual_sse2<8, 16>;
    // Unlike the other dual forms this one takes a single set of limits, which then holds for all
    // 16 lines.
    table.SVAC2DecLPFVertical16Dual = SVAC2DecLPFVertical_sse2<16, 16>;
}

}  // namespace orv::svac2dec
