// Vector forms of the transforms.
#pragma once

#include "common/h264/inverse_transforms_simd.h"
#include "common/simd/transpose.h"
#include "h264enc/include/butterflies.h"
#include "h264enc/source/x86/simd_tools.h"

namespace orv::h264enc {
namespace {

inline Words Residual(Vector src, Vector pred) {
#ifdef __SSSE3__
    return AsWords(_mm_maddubs_epi16(_mm_unpacklo_epi8(src, pred), _mm_set1_epi16(static_cast<s16>(0xFF01))));
#else
    return AsWords(simd::LowWords(src)) - AsWords(simd::LowWords(pred));
#endif
}

// Two 4x4 blocks side by side: rows become columns.
[[gnu::always_inline]] inline void TransposePair(Words (&v)[4]) {
    const Vector a = _mm_unpacklo_epi16(AsVector(v[0]), AsVector(v[1])),
                 b = _mm_unpacklo_epi16(AsVector(v[2]), AsVector(v[3]));
    const Vector c = _mm_unpackhi_epi16(AsVector(v[0]), AsVector(v[1])),
                 d = _mm_unpackhi_epi16(AsVector(v[2]), AsVector(v[3]));
    const Vector left01 = _mm_unpacklo_epi32(a, b), left23 = _mm_unpackhi_epi32(a, b);
    const Vector right01 = _mm_unpacklo_epi32(c, d), right23 = _mm_unpackhi_epi32(c, d);
    v[0] = AsWords(_mm_unpacklo_epi64(left01, right01));
    v[1] = AsWords(_mm_unpackhi_epi64(left01, right01));
    v[2] = AsWords(_mm_unpacklo_epi64(left23, right23));
    v[3] = AsWords(_mm_unpackhi_epi64(left23, right23));
}

// One block, or two side by side.
template <s32 kWidth>
[[gnu::always_inline]] inline void SubDct4Rows(const u8* src, ptrdiff_t srcStride, const u8* pred, ptrdiff_t predStride,
                                               s16* out) {
    Words v[4];
    for (s32 y = 0; y < 4; ++y)
        v[y] = Residual(simd::LoadRow<kWidth>(src + y * srcStride), simd::LoadRow<kWidth>(pred + y * predStride));
    Forward4(v);
    TransposePair(v);
    Forward4(v);
    for (s32 u = 0; u < 4; u += 2) {
        Store16(out + 4 * u, _mm_unpacklo_epi64(AsVector(v[u]), AsVector(v[u + 1])));
        if (kWidth == 8) Store16(out + 16 + 4 * u, _mm_unpackhi_epi64(AsVector(v[u]), AsVector(v[u + 1])));
    }
}

void H264SubDCT4x4(const u8* src, ptrdiff_t srcStride, const u8* pred, ptrdiff_t predStride, s16* out) {
    SubDct4Rows<4>(src, srcStride, pred, predStride, out);
}

void H264SubDCT8x8(const u8* src, ptrdiff_t srcStride, const u8* pred, ptrdiff_t predStride, s16* out) {
    SubDct4Rows<8>(src, srcStride, pred, predStride, out);
    SubDct4Rows<8>(src + 4 * srcStride, srcStride, pred + 4 * predStride, predStride, out + 32);
}

void H264SubDCT16x16(const u8* src, ptrdiff_t srcStride, const u8* pred, ptrdiff_t predStride, s16* out) {
    for (s32 y = 0; y < 16; y += 8)
        for (s32 x = 0; x < 16; x += 8, out += 64)
            H264SubDCT8x8(src + y * srcStride + x, srcStride, pred + y * predStride + x, predStride, out);
}

void H264EncSUB8x8DCT8(const u8* src, ptrdiff_t srcStride, const u8* pred, ptrdiff_t predStride, s16* out) {
    Words v[8];
    Vector turned[8];
    for (s32 y = 0; y < 8; ++y)
        v[y] = Residual(Load8(src + y * srcStride), Load8(pred + y * predStride));
    Forward8(v);
    std::transform(v, v + 8, turned, AsVector);
    simd::Transpose8x8(turned);
    std::transform(turned, turned + 8, v, AsWords);
    Forward8(v);
    for (s32 u = 0; u < 8; ++u)
        Store16(out + 8 * u, AsVector(v[u]));
}

void H264AddiDCT8x8(const s16* coeff, u8* dst, ptrdiff_t stride) {
    h264::AddInverse4x4PairSimd(coeff, coeff + 16, dst, stride);
    h264::AddInverse4x4PairSimd(coeff + 32, coeff + 48, dst + 4 * stride, stride);
}

void H264AddiDCT16x16(const s16* coeff, u8* dst, ptrdiff_t stride) {
    for (s32 y = 0; y < 16; y += 8)
        for (s32 x = 0; x < 16; x += 8, coeff += 64)
            H264AddiDCT8x8(coeff, dst + y * stride + x, stride);
}

void H264AddDC8x8(const s16* coeff, u8* dst, ptrdiff_t stride) {
    const Vector twice = _mm_unpacklo_epi16(Load8(coeff), Load8(coeff));
    const Vector upper = _mm_unpacklo_epi32(twice, twice), lower = _mm_unpackhi_epi32(twice, twice);
    for (s32 y = 0; y < 8; ++y)
        h264::AddRow8(dst + y * stride, y < 4 ? upper : lower);
}

// In 32-bit lanes: before halving, the sums of a whole macroblock need 17 bits.
template <s32 kShift>
void Hadamard4x4(s16* values) {
    using Longs = s32 __attribute__((vector_size(16)));
    Longs v[4];
    for (s32 y = 0; y < 4; ++y)
        v[y] = reinterpret_cast<Longs>(_mm_unpacklo_epi16(_mm_setzero_si128(), Load8(values + 4 * y))) >> 16;
    for (s32 pass = 0; pass < 2; ++pass) {
        Hadamard4(v);
        __m128 rows[4];
        for (s32 y = 0; y < 4; ++y)
            rows[y] = reinterpret_cast<__m128>(v[y]);
        _MM_TRANSPOSE4_PS(rows[0], rows[1], rows[2], rows[3]);
        for (s32 y = 0; y < 4; ++y)
            v[y] = reinterpret_cast<Longs>(rows[y]);
    }
    for (s32 y = 0; y < 4; y += 2)
        Store16(values + 4 * y, _mm_packs_epi32(reinterpret_cast<Vector>(v[y] >> kShift),
                                                reinterpret_cast<Vector>(v[y + 1] >> kShift)));
}

// Two blocks of four words.
inline Vector Hadamard2x2Pair(Vector values) {
    const Words across = AsWords(_mm_shufflehi_epi16(_mm_shufflelo_epi16(values, 0xB1), 0xB1));
    const Words rows = across + AsWords(values) * Words{1, -1, 1, -1, 1, -1, 1, -1};
    return AsVector(AsWords(_mm_shuffle_epi32(AsVector(rows), 0xB1)) + rows * Words{1, 1, -1, -1, 1, 1, -1, -1});
}

void Hadamard2x2(s16* values) {
    Store8(values, Hadamard2x2Pair(Load8(values)));
}

void Hadamard2x2UV(const s16* blocks, s16* out) {
    const auto two = [&](s32 block) {
        return _mm_unpacklo_epi16(LoadAligned16(blocks + 16 * block), LoadAligned16(blocks + 16 * block + 16));
    };
    Store16(out, Hadamard2x2Pair(
                     _mm_unpacklo_epi64(_mm_unpacklo_epi32(two(0), two(2)), _mm_unpacklo_epi32(two(4), two(6)))));
}

void InstallTransforms(H264EncKernelTable& table) {
    table.H264SubDCT4x4 = H264SubDCT4x4;
    table.H264SubDCT8x8 = H264SubDCT8x8;
    table.H264SubDCT16x16 = H264SubDCT16x16;
    table.H264EncSUB8x8DCT8 = H264EncSUB8x8DCT8;
    table.H264AddiDCT4x4 = h264::AddInverse4x4Simd;
    table.H264AddiDCT8x8 = H264AddiDCT8x8;
    table.H264AddiDCT16x16 = H264AddiDCT16x16;
    table.H264EncAddiDCT8x8I8 = h264::AddInverse8x8Simd;
    table.H264AddDC8x8 = H264AddDC8x8;
    table.IHadamard4x4 = Hadamard4x4<1>;
    table.Hadamard4x4 = Hadamard4x4<0>;
    table.Hadamard2x2 = Hadamard2x2;
    table.Hadamard2x2UV = Hadamard2x2UV;
}

}  // namespace
}  // namespace orv::h264enc
