// The inverse transforms on eight lines at once, for files with SSE2 or later instructions. They equal the portable
// ones while all values fit 16 bits. Beyond that, rounded products and the sums of the 8-point DCT saturate, and the
// loose differences of the ADSTs wrap.
#pragma once

#include "common/simd/transpose.h"
#include "svac2dec/include/kernels.h"
#include "svac2dec/include/transform_networks.h"
#ifdef __SSSE3__
#include <tmmintrin.h>
#endif

namespace orv::svac2dec {
namespace {

using namespace simd;

// The arithmetic for blocks of this side; those of 4 fill the lower half of a vector.
template <s32 kSide, bool kSaturate = false>
struct VectorLanes {
    using Value = Vector;
    // Products need 32 bits, so the eight lanes are split: `low` has lanes 0 to 3 and `high` has 4
    // to 7.
    struct Sum {
        Vector low, high;
        Sum operator+(const Sum& other) const {
            return {_mm_add_epi32(low, other.low), _mm_add_epi32(high, other.high)};
        }
        Sum operator-(const Sum& other) const {
            return {_mm_sub_epi32(low, other.low), _mm_sub_epi32(high, other.high)};
        }
    };

    static Value Add(Value a, Value b) { return kSaturate ? _mm_adds_epi16(a, b) : _mm_add_epi16(a, b); }
    static Value Sub(Value a, Value b) { return kSaturate ? _mm_subs_epi16(a, b) : _mm_sub_epi16(a, b); }
    // Wraps even when kSaturate is set.
    static Value LooseSub(Value a, Value b) { return _mm_sub_epi16(a, b); }

    [[gnu::always_inline]] static Sum Dot(Value a, Value b, s32 k, s32 l) {
        // Puts k in the low word and l in the high word, matching a and b after interleaving, so
        // that _mm_madd_epi16 yields a * k + b * l. The cast to u16 keeps a negative k out of the
        // upper half: k = -1 and l = 2 give 0x0002FFFF.
        const Vector factors = _mm_set1_epi32(static_cast<s32>(static_cast<u32>(l) << 16 | static_cast<u16>(k)));
        return {_mm_madd_epi16(_mm_unpacklo_epi16(a, b), factors), _mm_madd_epi16(_mm_unpackhi_epi16(a, b), factors)};
    }

    [[gnu::always_inline]] static Value Round(const Sum& sum) {
        const Vector half = _mm_set1_epi32(1 << (kTransformBits - 1));
        const Vector low = _mm_srai_epi32(_mm_add_epi32(sum.low, half), kTransformBits);
        // For side 4 the upper lanes hold nothing of the block, so the low half is simply
        // repeated.
        return _mm_packs_epi32(low, kSide == 4 ? low : _mm_srai_epi32(_mm_add_epi32(sum.high, half), kTransformBits));
    }

    [[gnu::always_inline]] static Value Scale(Value a, s32 k) {
#ifdef __SSSE3__
        // _mm_mulhrs_epi16 gives (a * 2k + 2^14) >> 15, which is (a * k + 2^13) >> 14 and so
        // matches Round when kTransformBits is 14. 2k must fit a signed word, so k has to stay
        // below 16384. For a = 100 and k = 11585 both ways give 71.
        return _mm_mulhrs_epi16(a, _mm_set1_epi16(static_cast<s16>(2 * k)));
#else
        return Round(Dot(a, Value{}, k, 0));
#endif
    }
};

// Transforms the lanes of kSide vectors, of which the first kUsed are given.
template <s32 kSide, s32 kUsed>
[[gnu::always_inline]] inline void TransformLanes(const Vector* __restrict in, Vector* __restrict out,
                                                  bool adst = false) {
    // The ADST is not told kUsed, so its callers must fill all kSide vectors. Saturating sums are
    // chosen for the 8-point DCT alone.
    if (adst)
        Networks<VectorLanes<kSide>>::template SVAC2DecIADst<kSide>(in, out);
    else
        Networks<VectorLanes<kSide, kSide == 8>>::template SVAC2DecIDdct<kSide, kUsed>(in, out);
}

// Rounds kSide vectors and adds each to eight samples of a row.
template <s32 kSide>
[[gnu::always_inline]] inline void AddColumns(const Vector* residual, u8* dst, ptrdiff_t stride) {
    const auto sum = [&](s32 y) {
        // The saturating addition keeps a residual near 32767 from wrapping to a negative value
        // when the rounding term is added.
        const Vector rounded = _mm_srai_epi16(_mm_adds_epi16(residual[y], _mm_set1_epi16(1 << (FinalShift(kSide) - 1))),
                                              FinalShift(kSide));
        return _mm_add_epi16(rounded, LowWords(Load8(dst + y * stride)));
    };
    for (s32 y = 0; y < kSide; y += 2) {
        // Packs two rows into one vector and clips them to bytes, the first row in the lower half.
        const Vector samples = _mm_packus_epi16(sum(y), sum(y + 1));
        Store8(dst + y * stride, samples);
        StoreHigh8(dst + (y + 1) * stride, samples);
    }
}

// Eight vectors that lie `step` apart, as columns
[[gnu::always_inline]] inline void TransposeTile(const Vector* rows, s32 step, Vector* columns) {
    // The copy leaves `rows` untouched, as Transpose8x8 works in place.
    Vector tile[8];
    for (s32 i = 0; i < 8; ++i)
        tile[i] = rows[i * step];
    Transpose8x8(tile);
    for (s32 i = 0; i < 8; ++i)
        columns[i] = tile[i];
}

// ---- 4x4 and 8x8

inline void Transpose4x4(Vector (&m)[4]) {
    // All four rows are read here before any is overwritten. The results m[0] and m[2] keep a
    // second column in their upper halves, which does no harm because 4-point lanes use the lower
    // half.
    const Vector upper = _mm_unpacklo_epi16(m[0], m[1]), lower = _mm_unpacklo_epi16(m[2], m[3]);
    m[0] = _mm_unpacklo_epi32(upper, lower);
    m[2] = _mm_unpackhi_epi32(upper, lower);
    m[1] = _mm_srli_si128(m[0], 8);
    m[3] = _mm_srli_si128(m[2], 8);
}

[[gnu::always_inline]] inline void SVAC2DecIHt4x416Add_sse2(const s16* coefs, u8* dst, ptrdiff_t stride,
                                                            SVAC2DecTxType type) {
    Vector a[4] = {Load8(coefs), Load8(coefs + 4), Load8(coefs + 8), Load8(coefs + 12)}, b[4];
    // The networks combine vectors and treat lanes as separate lines. After this step a[i] holds
    // coefficient i of every row, so the first pass runs along the rows; the transposition after
    // it turns the second pass to the columns.
    Transpose4x4(a);
    TransformLanes<4, 4>(a, b, type & SVAC2_TX_DCT_ADST);
    Transpose4x4(b);
    TransformLanes<4, 4>(b, a, type & SVAC2_TX_ADST_DCT);
    for (s32 y = 0; y < 4; y += 2, dst += 2 * stride) {
        // Two rows share a vector from here on, so one shift, one addition and one packing serve
        // both.
        const Vector rounded =
            _mm_srai_epi16(_mm_add_epi16(_mm_unpacklo_epi64(a[y], a[y + 1]), _mm_set1_epi16(8)), FinalShift(4));
        const Vector sums = _mm_add_epi16(rounded, LowWords(_mm_unpacklo_epi32(Load4(dst), Load4(dst + stride))));
        const Vector samples = _mm_packus_epi16(sums, sums);
        Store4(dst, samples);
        Store4(dst + stride, _mm_srli_si128(samples, 4));
    }
}

template <s32 kUsed>
[[gnu::always_inline]] inline void SVAC2DecIHt8x864Add_sse2(const s16* coefs, u8* dst, ptrdiff_t stride,
                                                            SVAC2DecTxType type) {
    Vector a[8], b[8];
    // Reading through a Vector pointer requires coefs to be aligned to 16 bytes.
    TransposeTile(reinterpret_cast<const Vector*>(coefs), 1, a);
    TransformLanes<8, kUsed>(a, b, type & SVAC2_TX_DCT_ADST);
    Transpose8x8(b);
    // kUsed limits both passes. With 4, coefficients must be confined to the first four rows and
    // columns, since the row pass ignores later columns and this one ignores later rows.
    TransformLanes<8, kUsed>(b, a, type & SVAC2_TX_ADST_DCT);
    AddColumns<8>(a, dst, stride);
}

inline void SVAC2DecIDct4x416Add_sse2(const s16* coefs, u8* dst, ptrdiff_t stride) {
    SVAC2DecIHt4x416Add_sse2(coefs, dst, stride, SVAC2_TX_DCT_DCT);
}

inline void SVAC2DecIDct8x864Add_sse2(const s16* coefs, u8* dst, ptrdiff_t stride) {
    SVAC2DecIHt8x864Add_sse2<8>(coefs, dst, stride, SVAC2_TX_DCT_DCT);
}

inline void SVAC2DecIDct8x812Add_sse2(const s16* coefs, u8* dst, ptrdiff_t stride) {
    SVAC2DecIHt8x864Add_sse2<4>(coefs, dst, stride, SVAC2_TX_DCT_DCT);
}

// ---- 16x16 and 32x32, in tiles of 8x8; most of these are empty

using Pass = void(const Vector* in, Vector* out);

// Gives each combination of side and used inputs an address, so that the passes can be picked at
// run time.
template <s32 kSide, s32 kUsed>
void DctPass(const Vector* __restrict in, Vector* __restrict out) {
    TransformLanes<kSide, kUsed>(in, out);
}

inline void SVAC2DecIADdst16x8col_sse2(const Vector* __restrict in, Vector* __restrict out) {
    TransformLanes<16, 16>(in, out, true);
}

// A pass, and the number of tiles that it reads
struct TiledPass {
    Pass* run;
    s32 tiles;
};

template <s32 kSide>
TiledPass DctOfTiles(s32 tiles) {
    // Entry tiles - 1 reads 8 * tiles vectors: for side 32, three tiles select DctPass<32, 24>.
    // For side 16 just the first two entries apply, so `tiles` must lie between 1 and kSide / 8.
    static constexpr Pass* kPasses[] = {DctPass<kSide, 8>, DctPass<kSide, 16>, DctPass<kSide, kSide * 3 / 4>,
                                        DctPass<kSide, kSide>};
    return {kPasses[tiles - 1], tiles};
}

// The number of tiles up to the last one with coefficients, in a group of eight rows
template <s32 kSide>
s32 TilesInUse(const s16* coefs, s32 group) {
    // Eight rows of kSide words fill kSide vectors, which makes that the distance between groups.
    const Vector* const rows = reinterpret_cast<const Vector*>(coefs) + group * kSide;
    // Searches from the right, so empty tiles before the last used one are counted too. In side
    // 32, a lone coefficient at row 9, column 17 makes group 1 return 3.
    for (s32 tile = kSide / 8; tile > 0; --tile) {
        Vector any = rows[tile - 1];
        for (s32 y = 1; y < 8; ++y)
            any = _mm_or_si128(any, rows[y * kSide / 8 + tile - 1]);
        if (_mm_movemask_epi8(_mm_cmpeq_epi8(any, Vector{})) != 0xFFFF) return tile;
    }
    return 0;
}

// `rowPassOf` gives the pass for each group of eight rows that the column pass reads.
template <s32 kSide, class RowPass>
void TransformTiles(const s16* coefs, u8* dst, ptrdiff_t stride, RowPass rowPassOf, TiledPass columnPass) {
    // between[group][x] holds column x of the eight rows in a group once the row pass has run.
    // Groups from columnPass.tiles on are left unset, so the column pass must not read beyond its
    // stated tiles.
    Vector between[kSide / 8][kSide], in[kSide], out[kSide];
    for (s32 group = 0; group < columnPass.tiles; ++group) {
        const TiledPass rowPass = rowPassOf(group);
        // Gathers coefficients by column: in[8 * tile + i] receives column 8 * tile + i of these
        // eight rows. Vectors past the pass's tiles are not filled.
        for (s32 tile = 0; tile < rowPass.tiles; ++tile)
            TransposeTile(reinterpret_cast<const Vector*>(coefs) + group * kSide + tile, kSide / 8, in + 8 * tile);
        rowPass.run(in, between[group]);
    }
    for (s32 x = 0; x < kSide; x += 8) {
        // Turns each group back into rows, for eight columns at a time, so that `in` lists the
        // rows from top to bottom.
        for (s32 group = 0; group < columnPass.tiles; ++group)
            TransposeTile(between[group] + x, 1, in + 8 * group);
        columnPass.run(in, out);
        AddColumns<kSide>(out, dst + x, stride);
    }
}

// Coefficients beyond the first kGroups groups of rows are not read.
template <s32 kSide, s32 kGroups>
void SVAC2DecIDctAdd_sse2(const s16* coefs, u8* dst, ptrdiff_t stride) {
    // `groups` starts at 1, so a block of zeros still selects a valid column pass.
    s32 tiles[kGroups], groups = 1;
    for (s32 group = 0; group < kGroups; ++group) {
        tiles[group] = TilesInUse<kSide>(coefs, group);
        if (tiles[group] > 0) groups = group + 1;
    }
    // An empty group ahead of the last used one must still be run, because the column pass reads
    // its output. It gets the one-tile pass, as DctOfTiles cannot take 0. With coefficients in
    // groups 0 and 2, group 1 is transformed as one tile of zeros.
    const auto rowPassOf = [&](s32 group) { return DctOfTiles<kSide>(tiles[group] > 0 ? tiles[group] : 1); };
    TransformTiles<kSide>(coefs, dst, stride, rowPassOf, DctOfTiles<kSide>(groups));
}

// Skips the search for used tiles and reads four inputs in each pass, so the coefficients must lie
// in the first four rows and columns.
inline void SVAC2DecIDct16x1610Add_sse2(const s16* coefs, u8* dst, ptrdiff_t stride) {
    constexpr TiledPass kCorner = {DctPass<16, 4>, 1};
    TransformTiles<16>(
        coefs, dst, stride, [=](s32) { return kCorner; }, kCorner);
}

inline void SVAC2DecIHt16x16256Add_sse2(const s16* coefs, u8* dst, ptrdiff_t stride, SVAC2DecTxType type) {
    // Both choices cover the full two tiles, without looking for empty ones. The row and column
    // directions are tested separately, so they may differ.
    const auto passOf = [](bool adst) { return adst ? TiledPass{SVAC2DecIADdst16x8col_sse2, 2} : DctOfTiles<16>(2); };
    TransformTiles<16>(
        coefs, dst, stride, [&](s32) { return passOf(type & SVAC2_TX_DCT_ADST); }, passOf(type & SVAC2_TX_ADST_DCT));
}

// ---- The first coefficient alone

template <s32 kSide>
void SVAC2DecIDctDcAdd_sse2(const s16* coefs, u8* dst, ptrdiff_t stride) {
    constexpr s32 kWidth = kSide < 16 ? kSide : 16;
    const s32 residual = DcResidual(coefs[0], kSide);
    // At least one of the two is zero, because ClipU8 turns the negative one into 0. Adding and
    // then subtracting with saturation therefore clips correctly without widening to words: a
    // residual of -20 takes a sample of 5 to 0, and 300 takes it to 255.
    const Vector up = Bytes(ClipU8(residual)), down = Bytes(ClipU8(-residual));
    for (s32 y = 0; y < kSide; ++y, dst += stride)
        for (s32 x = 0; x < kSide; x += kWidth)
            StoreRow<kWidth>(dst + x, _mm_subs_epu8(_mm_adds_epu8(LoadRow<kWidth>(dst + x), up), down));
}

inline void InstallTransforms(SVAC2DecKernelTable& table) {
    table.SVAC2DecIDct32x321024Add = SVAC2DecIDctAdd_sse2<32, 4>;
    // Reads the first eight rows alone, though all four tiles across them are searched.
    table.SVAC2DecIDct32x3234Add = SVAC2DecIDctAdd_sse2<32, 1>;
    table.SVAC2DecIDct32x321Add = SVAC2DecIDctDcAdd_sse2<32>;
    table.SVAC2DecIHt16x16256Add = SVAC2DecIHt16x16256Add_sse2;
    table.SVAC2DecIDct16x16256Add = SVAC2DecIDctAdd_sse2<16, 2>;
    table.SVAC2DecIDct16x1610Add = SVAC2DecIDct16x1610Add_sse2;
    table.SVAC2DecIDct16x161Add = SVAC2DecIDctDcAdd_sse2<16>;
    table.SVAC2DecIHt8x864Add = SVAC2DecIHt8x864Add_sse2<8>;
    table.SVAC2DecIDct8x864Add = SVAC2DecIDct8x864Add_sse2;
    table.SVAC2DecIDct8x812Add = SVAC2DecIDct8x812Add_sse2;
    table.SVAC2DecIDct8x81Add = SVAC2DecIDctDcAdd_sse2<8>;
    table.SVAC2DecIHt4x416Add = SVAC2DecIHt4x416Add_sse2;
    table.SVAC2DecIDct4x416Add = SVAC2DecIDct4x416Add_sse2;
    table.SVAC2DecIDct4x41Add = SVAC2DecIDctDcAdd_sse2<4>;
}

}  // namespace
}  // namespace orv::svac2dec
