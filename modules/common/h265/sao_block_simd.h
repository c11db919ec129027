// The form of sao_block.h for files with SSE2 or later instructions. It touches no byte that the portable one doesn't.
#pragma once

#include "common/h265/sao_block.h"
#include "common/simd/vectors.h"
#ifdef __SSSE3__
#include <tmmintrin.h>
#endif

namespace orv::h265 {
namespace {

// Five offsets, chosen by an index from 0 to 4 in each byte
class SaoLookup {
 public:
    SaoLookup(s8 a, s8 b, s8 c, s8 d, s8 e) : offsets_{a, b, c, d, e} {}

    simd::Vector operator()(simd::Vector index) const {
#ifdef __SSSE3__
        return _mm_shuffle_epi8(simd::LoadAligned16(offsets_), index);
#else
        simd::Vector chosen = {};
        for (s32 k = 0; k < 5; ++k)
            chosen =
                _mm_or_si128(chosen, _mm_and_si128(_mm_cmpeq_epi8(index, simd::Bytes(k)), simd::Bytes(offsets_[k])));
        return chosen;
#endif
    }

 private:
    alignas(16) s8 offsets_[16];
};

// In pieces of kWidth samples; the last of a row overlaps the one before. Samples are signed here, 128 less, so that
// they compare and saturate as bytes.
template <s32 kWidth>
void SaoPieces(const SaoOffsets& sao, const u8* src, ptrdiff_t srcStride, u8* __restrict dst, ptrdiff_t dstStride,
               s32 width, s32 height) {
    using simd::Bytes, simd::Vector;
    const auto load = [](const u8* at) { return _mm_xor_si128(simd::LoadRow<kWidth>(at), Bytes(0x80)); };
    const auto rows = [&](const SaoLookup& lookup, auto indexAt) {
        const auto piece = [&](s32 x) {
            const Vector sums = _mm_adds_epi8(load(src + x), lookup(indexAt(src + x)));
            simd::StoreRow<kWidth>(dst + x, _mm_xor_si128(sums, Bytes(0x80)));
        };
        for (s32 y = 0; y < height; ++y, src += srcStride, dst += dstStride) {
            for (s32 x = 0; x < width - kWidth; x += kWidth)
                piece(x);
            piece(width - kWidth);
        }
    };
    const s8* const offset = sao.offset;
    if (sao.type == kSaoBand) {
        rows({offset[0], offset[1], offset[2], offset[3], 0}, [first = Bytes(8 * sao.startBand)](const u8* at) {
            const Vector bands = _mm_srli_epi16(_mm_sub_epi8(simd::LoadRow<kWidth>(at), first), 3);
            return _mm_min_epu8(_mm_and_si128(bands, Bytes(31)), Bytes(4));
        });
    } else {
        const auto sign = [](Vector a, Vector b) { return _mm_sub_epi8(_mm_cmpgt_epi8(b, a), _mm_cmpgt_epi8(a, b)); };
        rows({offset[0], offset[1], 0, offset[2], offset[3]},
             [&, step = SaoNeighbourStep(sao.type, srcStride)](const u8* at) {
                 return _mm_add_epi8(_mm_add_epi8(sign(load(at), load(at - step)), Bytes(2)),
                                     sign(load(at), load(at + step)));
             });
    }
}

inline void SaoBlockSimd(const SaoOffsets& sao, const u8* src, ptrdiff_t srcStride, u8* dst, ptrdiff_t dstStride,
                         s32 width, s32 height) {
    SaoBlockKernel* const form = width >= 16  ? SaoPieces<16>
                                 : width >= 8 ? SaoPieces<8>
                                 : width >= 4 ? SaoPieces<4>
                                              : SaoBlock;
    form(sao, src, srcStride, dst, dstStride, width, height);
}

}  // namespace
}  // namespace orv::h265
