// Only tests reach this file.
// Conversions between 4:2:0 and the packed layouts, and the repair of combs, with SSE2.
#include "common/interlace/comb_repair.h"
#include "common/simd/vectors.h"
#include "runtime/source/c/dec_color_convert_bgr.h"

namespace orv {
namespace {

using namespace simd;

// Converts pictures between planar 4:2:0 and packed BGR24 or UYVY, and repairs combing in one
// plane. Each conversion runs whole groups of 8 or 16 columns down the picture, then moves the
// plane pointers with FromColumn and leaves the remaining columns to a portable routine. That
// order matters for BGR24 output, where a group also writes one byte into the columns that are
// left. The comb repair only supplies RepairCombing with a way to sum differences and a test on
// those sums.
constexpr BgrFactors kFactors = kCoarseBgrFactors;

Vector Times(Vector words, s32 factor) {
    return _mm_mullo_epi16(words, _mm_set1_epi16(static_cast<s16>(factor)));
}

Vector Centred(Vector bytes, s16 centre) {
    return _mm_sub_epi16(_mm_unpacklo_epi8(bytes, _mm_setzero_si128()), _mm_set1_epi16(centre));
}

// Converts 8 pixels and writes one byte behind them. A sum that saturates would be clipped anyway.
void ConvertEight(const u8* y, const u8* u, const u8* v, u8* out) {
    // Each chroma sample is doubled before it is widened, u0 u0 u1 u1 and so on, because it serves
    // two neighbouring pixels.
    const auto chroma = [](const u8* p) { return Centred(_mm_unpacklo_epi8(Load4(p), Load4(p)), 128); };
    const Vector light = Times(Centred(Load8(y), 16), kFactors.luma), cb = chroma(u), cr = chroma(v);
    const auto colour = [&](Vector difference) {
        // The shift keeps the sign, so a negative sum stays negative and the pack clips it to 0.
        const Vector words = _mm_srai_epi16(_mm_adds_epi16(light, difference), kFactors.shift);
        return _mm_packus_epi16(words, words);
    };
    const Vector green = colour(_mm_add_epi16(Times(cb, -kFactors.greenU), Times(cr, -kFactors.greenV)));
    const Vector blueGreen = _mm_unpacklo_epi8(colour(Times(cb, kFactors.blueU)), green);
    const Vector red = _mm_unpacklo_epi8(colour(Times(cr, kFactors.redV)), _mm_setzero_si128());
    // Each register holds four pixels as blue, green, red, 0. Storing 4 bytes and stepping by 3
    // lets the next pixel cover the zero; the last zero lands on byte 24, behind the group.
    for (Vector pixels : {_mm_unpacklo_epi16(blueGreen, red), _mm_unpackhi_epi16(blueGreen, red)})
        for (s32 i = 0; i < 4; ++i, out += 3, pixels = _mm_srli_si128(pixels, 4))
            Store4(out, pixels);
}

Vector EvenBytes(Vector left, Vector right) {
    // Without the mask the pack would see both bytes of a word and saturate.
    const Vector low = _mm_set1_epi16(0xFF);
    return _mm_packus_epi16(_mm_and_si128(left, low), _mm_and_si128(right, low));
}

Vector OddBytes(Vector left, Vector right) {
    return _mm_packus_epi16(_mm_srli_epi16(left, 8), _mm_srli_epi16(right, 8));
}

// Of 8 pixels, in words.
struct Colours {
    Vector blue, green, red;
};

Colours LoadEightPixels(const u8* bgr) {
    // Gives b0 b1 g0 g1 r0 r1 and two unwanted bytes; two more rounds of interleaving gather eight
    // of each colour. The load of pixel 7 covers bytes 21 to 24, one more than the group has.
    const auto two = [bgr](s32 pixel) { return _mm_unpacklo_epi8(Load4(bgr + 3 * pixel), Load4(bgr + 3 * pixel + 3)); };
    const Vector left = _mm_unpacklo_epi16(two(0), two(2)), right = _mm_unpacklo_epi16(two(4), two(6));
    const Vector blueGreen = _mm_unpacklo_epi32(left, right);
    return {LowWords(blueGreen), HighWords(blueGreen), LowWords(_mm_unpackhi_epi32(left, right))};
}

Vector Luma(const Colours& c) {
    // White gives 255 * 220 = 56100, which fits an unsigned word but not a signed one, so the
    // shift below must be the logical one. It yields 219, and 235 with the 16 added.
    const Vector sum = _mm_add_epi16(_mm_add_epi16(Times(c.blue, 25), Times(c.green, 129)), Times(c.red, 66));
    const Vector words = _mm_add_epi16(_mm_srli_epi16(sum, 8), _mm_set1_epi16(16));
    return _mm_packus_epi16(words, words);
}

// Four samples from the sums of two lines.
Vector Chroma(const Colours& sums, s16 blue, s16 green, s16 red) {
    // Multiplies and adds neighbouring words into 32 bits, which turns the sums of two lines into
    // sums of 2x2 pixels.
    const auto pairs = [](Vector words, s16 factor) { return _mm_madd_epi16(words, _mm_set1_epi16(factor)); };
    const Vector sum =
        _mm_add_epi32(_mm_add_epi32(pairs(sums.blue, blue), pairs(sums.green, green)), pairs(sums.red, red));
    // The shift by 10 divides by 4 pixels and by 256. The callers' factors add up to 0, so grey
    // gives 128; full blue gives 112 * 1020 >> 10 = 111, thus 239 in the U plane.
    const Vector words =
        _mm_packs_epi32(_mm_add_epi32(_mm_srai_epi32(sum, 10), _mm_set1_epi32(128)), _mm_setzero_si128());
    return _mm_packus_epi16(words, words);
}

// The rest of a picture, which fills no register.
template <class Planes>
Planes FromColumn(Planes planes, s32 column) {
    // This is a copy, so the caller's planes stay as they are. The column must be even for the
    // chroma pointers to match it.
    planes.y += column;
    planes.u += column / 2;
    planes.v += column / 2;
    planes.width -= column;
    return planes;
}

}  // namespace

void DecI420ToBGR24_sse2(const Picture420& picture, u8* packed, ptrdiff_t packedStride) {
    // A width of 16 gives 8 here and 17 gives 16, so at least one pixel is always left for the
    // portable routine.
    const s32 fast = (picture.width - 1) & ~7;  // the rest overwrites the byte behind
    for (s32 row = 0; row < picture.height; ++row) {
        const u8* const y = picture.y + row * picture.lumaStride;
        const ptrdiff_t chroma = row / 2 * picture.chromaStride;
        for (s32 x = 0; x < fast; x += 8)
            ConvertEight(y + x, picture.u + chroma + x / 2, picture.v + chroma + x / 2,
                         packed + row * packedStride + 3 * x);
    }
    ConvertToBgr<kFactors>(FromColumn(picture, fast), packed + 3 * fast, packedStride);
}

void DecI420ToUYVY_sse2(const Picture420& picture, u8* packed, ptrdiff_t packedStride) {
    const s32 fast = picture.width & ~15;
    for (s32 row = 0; row < picture.height; ++row) {
        const ptrdiff_t chroma = row / 2 * picture.chromaStride;
        const u8 *y = picture.y + row * picture.lumaStride, *u = picture.u + chroma, *v = picture.v + chroma;
        u8* const out = packed + row * packedStride;
        for (s32 x = 0; x < fast; x += 16) {
            // Interleaving U with V, and then these pairs with luma, gives the order U0 Y0 V0 Y1.
            const Vector pairs = _mm_unpacklo_epi8(Load8(u + x / 2), Load8(v + x / 2)), luma = Load16(y + x);
            Store16(out + 2 * x, _mm_unpacklo_epi8(pairs, luma));
            Store16(out + 2 * x + 16, _mm_unpackhi_epi8(pairs, luma));
        }
    }
    DecI420ToUYVY_c(FromColumn(picture, fast), packed + 2 * fast, packedStride);
}

void DecUYVYToI420_sse2(const u8* packed, ptrdiff_t packedStride, const DecPlanes<u8>& picture) {
    const s32 fast = picture.width & ~15;
    // Lines are taken in twos and the second is not checked against the height, which must
    // therefore be even.
    for (s32 row = 0; row < picture.height; row += 2)
        for (s32 x = 0; x < fast; x += 16) {
            const auto splitLine = [&](s32 line) {
                const u8* const in = packed + line * packedStride + 2 * x;
                const Vector left = Load16(in), right = Load16(in + 16);
                Store16(picture.y + line * picture.lumaStride + x, OddBytes(left, right));
                return EvenBytes(left, right);
            };
            // Chroma is the mean of two lines, rounded up: 100 and 101 give 101. The luma of both
            // lines is stored on the way.
            const Vector pairs = _mm_avg_epu8(splitLine(row), splitLine(row + 1));
            const ptrdiff_t chroma = row / 2 * picture.chromaStride + x / 2;
            Store8(picture.u + chroma, EvenBytes(pairs, pairs));
            Store8(picture.v + chroma, OddBytes(pairs, pairs));
        }
    DecUYVYToI420_c(packed + 2 * fast, packedStride, FromColumn(picture, fast));
}

void DecBGR24ToI420_sse2(const u8* packed, ptrdiff_t packedStride, const DecPlanes<u8>& picture) {
    const s32 fast = (picture.width - 1) & ~7;  // a byte behind them is read
    for (s32 row = 0; row < picture.height; row += 2)
        for (s32 x = 0; x < fast; x += 8) {
            const auto convertLine = [&](s32 line) {
                const Colours colours = LoadEightPixels(packed + line * packedStride + 3 * x);
                Store8(picture.y + line * picture.lumaStride + x, Luma(colours));
                return colours;
            };
            const Colours upper = convertLine(row), lower = convertLine(row + 1);
            const Colours sums = {_mm_add_epi16(upper.blue, lower.blue), _mm_add_epi16(upper.green, lower.green),
                                  _mm_add_epi16(upper.red, lower.red)};
            const ptrdiff_t chroma = row / 2 * picture.chromaStride + x / 2;
            Store4(picture.u + chroma, Chroma(sums, 112, -74, -38));
            Store4(picture.v + chroma, Chroma(sums, -18, -94, 112));
        }
    DecBGR24ToI420_c(packed + 3 * fast, packedStride, FromColumn(picture, fast));
}

void DecCombRepair8_sse2(u8* plane, ptrdiff_t stride, s32 width, s32 height) {
    const auto sum = [](const u8* a, const u8* b, s32 count) {
        // From 8 upwards exactly 8 bytes are compared, whatever the count says.
        if (count < 8) return SumDifferences(a, b, count);
        return _mm_cvtsi128_si32(_mm_sad_epu8(Load8(a), Load8(b)));
    };
    RepairCombing(plane, stride, width, height / 2 - 2, sum, [](const CombSums& sums) {
        return std::min(sums.toAbove, sums.toBelow) >= sums.aboveToBelow &&
               (sums.toAbove + sums.toBelow) >> 1 >= (sums.aboveToBelow + sums.toNext) >> 1;
    });
}

}  // namespace orv
