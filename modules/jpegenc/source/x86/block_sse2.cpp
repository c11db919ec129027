// Loads, transforms and quantises a block with SSE2.
#include "common/transform/ap922_sse2.h"
#include "jpegenc/include/jpeg_block.h"

namespace orv::jpegenc {
namespace {

using simd::LoadAligned16;
using simd::Vector;

void JpegEncLoadBlock_sse2(Vector (&rows)[8], const u8* samples, ptrdiff_t stride) {
    for (s32 y = 0; y < 8; ++y)
        rows[y] = _mm_sub_epi16(simd::LowWords(simd::Load8(samples + y * stride)), _mm_set1_epi16(128));
}

Vector QuantizeRow(Vector row, const JpegQuantizer& quantizer, s32 first) {
    // All ones for a negative word, else 0. It gives the magnitude here and puts the sign back at
    // the end, so -5 and 5 get levels of equal size.
    const Vector sign = _mm_srai_epi16(row, 15);
    const Vector value = _mm_sub_epi16(_mm_xor_si128(row, sign), sign);
    // Only 16 bits are kept, so scale and round must leave this sum below 65536.
    const Vector scaled = _mm_add_epi16(_mm_mullo_epi16(value, LoadAligned16(quantizer.scale + first)),
                                        LoadAligned16(quantizer.round + first));
    // The high half and the shift divide by 2^20 together: 1600 with a reciprocal of 6554 gives
    // 10.
    const Vector level = _mm_srli_epi16(_mm_mulhi_epu16(scaled, LoadAligned16(quantizer.reciprocal + first)), 4);
    return _mm_sub_epi16(_mm_xor_si128(level, sign), sign);
}

}  // namespace

u64 JpegEncBlock_sse2(const u8* samples, ptrdiff_t stride, const JpegQuantizer& quantizer, s16* levels) {
    Vector rows[8];
    JpegEncLoadBlock_sse2(rows, samples, stride);
    Ap922Forward(rows);
    u64 zeros = 0;
    for (s32 y = 0; y < 8; y += 2) {
        const Vector upper = QuantizeRow(rows[y], quantizer, 8 * y);
        const Vector lower = QuantizeRow(rows[y + 1], quantizer, 8 * y + 8);
        simd::Store16(levels + 8 * y, upper);
        simd::Store16(levels + 8 * y + 8, lower);
        // Packing saturates, so a level of 256 becomes 127 and does not pass for 0.
        const Vector empty = _mm_cmpeq_epi8(_mm_packs_epi16(upper, lower), _mm_setzero_si128());
        zeros |= static_cast<u64>(static_cast<u32>(_mm_movemask_epi8(empty))) << (8 * y);
    }
    // Bit 8 * row + column is set where the level is not 0.
    return ~zeros;
}

}  // namespace orv::jpegenc
