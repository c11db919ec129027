#include "common/transform/ap922_sse2.h"
#include "jpegenc/include/jpeg_block.h"

namespace orv::jpegenc {
namespace {

__m128i QuantizeRow(__m128i row, const JpegQuantizer& quantizer, s32 first) {
    const auto load = [first](const u16* values) { return *reinterpret_cast<const __m128i*>(values + first); };
    const __m128i sign = _mm_srai_epi16(row, 15);
    const __m128i value = _mm_sub_epi16(_mm_xor_si128(row, sign), sign);
    const __m128i scaled = _mm_add_epi16(_mm_mullo_epi16(value, load(quantizer.scale)), load(quantizer.round));
    const __m128i level = _mm_srli_epi16(_mm_mulhi_epu16(scaled, load(quantizer.reciprocal)), 4);
    return _mm_sub_epi16(_mm_xor_si128(level, sign), sign);
}

}  // namespace

u64 JpegEncBlock_sse2(const u8* samples, ptrdiff_t stride, const JpegQuantizer& quantizer, s16* levels) {
    const __m128i zero = _mm_setzero_si128();
    __m128i rows[8];
    for (s32 y = 0; y < 8; ++y) {
        const __m128i row = _mm_loadl_epi64(reinterpret_cast<const __m128i*>(samples + y * stride));
        rows[y] = _mm_sub_epi16(_mm_unpacklo_epi8(row, zero), _mm_set1_epi16(128));
    }
    Ap922Forward(rows);
    u64 zeros = 0;
    for (s32 y = 0; y < 8; y += 2) {
        auto* out = reinterpret_cast<__m128i*>(levels + 8 * y);
        out[0] = QuantizeRow(rows[y], quantizer, 8 * y);
        out[1] = QuantizeRow(rows[y + 1], quantizer, 8 * y + 8);
        const __m128i empty = _mm_cmpeq_epi8(_mm_packs_epi16(out[0], out[1]), zero);
        zeros |= static_cast<u64>(static_cast<u32>(_mm_movemask_epi8(empty))) << (8 * y);
    }
    return ~zeros;
}

}  // namespace orv::jpegenc
