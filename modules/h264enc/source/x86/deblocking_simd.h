// Vector forms of the boundary strengths and of the deblocking of a macroblock.
#pragma once

#include "common/h264/macroblock_filter_simd.h"
#include "h264enc/source/x86/simd_tools.h"

namespace orv::h264enc {
namespace {

// Strength 2 for each segment whose bit is set; `first` and `second` name the bits of the 16 segments.
inline Vector CodedStrengths(u32 bits, Vector first, Vector second) {
    const Vector all = _mm_set1_epi16(static_cast<s16>(bits));
    const auto set = [&](Vector bit) { return _mm_cmpeq_epi16(_mm_and_si128(all, bit), bit); };
    return _mm_and_si128(_mm_packs_epi16(set(first), set(second)), simd::Bytes(2));
}

// Strength 1 where vectors differ. The four pairs lie across the halves of the outer edge, then of the middle one.
inline Vector MotionStrengths(Vector before, Vector behind, bool field) {
    const Vector excess =
        _mm_subs_epu16(Magnitudes(_mm_sub_epi16(before, behind)), _mm_set1_epi32(field ? 0x00010003 : 0x00030003));
    const Vector alike = _mm_cmpeq_epi32(excess, _mm_setzero_si128());
    const Vector segments = _mm_andnot_si128(_mm_packs_epi32(alike, alike), simd::Bytes(1));
    return _mm_unpacklo_epi32(segments, _mm_setzero_si128());
}

// What the types of the two macroblocks decide, whatever their levels and vectors.
inline Vector WithTypes(Vector inter, const H264EncMBInfo& mb, const H264EncMBInfo* neighbour, s32 outerIntraStrength) {
    const bool intra = IsIntra(mb.mbType);
    const s32 outer = intra || (neighbour && IsIntra(neighbour->mbType)) ? outerIntraStrength * 0x01010101 : 0;
    const Vector strengths = _mm_max_epu8(_mm_max_epu8(inter, simd::Bytes(intra ? 3 : 0)), _mm_cvtsi32_si128(outer));
    const s32 odd = mb.transform8x8 ? 0 : -1;
    return _mm_and_si128(strengths, _mm_setr_epi32(neighbour ? -1 : 0, odd, -1, odd));
}

bool GetStrengthInter(const H264EncMBInfo& mb, const H264EncMBInfo* left, const H264EncMBInfo* top, bool field,
                      EdgeStrengths& strengths) {
    const H264EncMBInfo &beside = left ? *left : mb, &above = top ? *top : mb;
    const u32 coded = mb.codedBlocks;
    const Vector vectors = Load16(mb.mv), byColumns = _mm_shuffle_epi32(vectors, _MM_SHUFFLE(3, 1, 2, 0));
    const Vector before = _mm_unpacklo_epi64(_mm_shuffle_epi32(Load16(beside.mv), _MM_SHUFFLE(0, 0, 3, 1)), byColumns);
    const Vector over = _mm_unpacklo_epi64(Load8(above.mv + 2), vectors);

    const Vector columns = _mm_setr_epi16(0x1, 0x10, 0x100, 0x1000, 0x2, 0x20, 0x200, 0x2000);
    const Vector rows = _mm_setr_epi16(0x1, 0x2, 0x4, 0x8, 0x10, 0x20, 0x40, 0x80);
    Vector vertical = CodedStrengths(coded | (coded << 1 & 0xEEEE) | (beside.codedBlocks >> 3 & 0x1111), columns,
                                     _mm_slli_epi16(columns, 2));
    Vector horizontal = CodedStrengths(coded | coded << 4 | above.codedBlocks >> 12, rows, _mm_slli_epi16(rows, 8));
    vertical = WithTypes(_mm_max_epu8(vertical, MotionStrengths(before, byColumns, field)), mb, left, 4);
    horizontal = WithTypes(_mm_max_epu8(horizontal, MotionStrengths(over, vectors, field)), mb, top, field ? 3 : 4);
    Store16(strengths.vertical, vertical);
    Store16(strengths.horizontal, horizontal);
    return !AllZero(_mm_or_si128(vertical, horizontal));
}

void DeblockMB(const PictureSetup& picture, s32 x, s32 y) {
    WithEdges(picture, x, y, [&](const H264EncPicture& mb, const h264::MacroblockEdges& edges) {
        h264::FilterMacroblockLumaSimd(mb.y, picture.lumaStride, edges);
        h264::FilterMacroblockChromaSimd(mb.u, mb.v, picture.chromaStride, edges);
    });
}

void InstallDeblocking(H264EncKernelTable& table) {
    table.GetStrengthInter = GetStrengthInter;
    table.DeblockMB = DeblockMB;
}

}  // namespace
}  // namespace orv::h264enc
