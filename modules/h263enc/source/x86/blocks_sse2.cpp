// The SSE2 kernels between samples and events.
#include "common/mpegenc/ap922_blocks_simd.h"
#include "common/mpegenc/events_simd.h"
#include "h263enc/include/encoder.h"
#include "h263enc/include/kernels.h"

namespace orv::h263enc {

// Flattening inlines the calls, so the rows can stay in registers between subtraction and
// transform. On false the block is left unwritten, and the caller must not read it;
// CodeInterBlocks then skips the quantiser.
[[gnu::flatten]] bool H263SubDCT8x8Stride_sse2(s16* block, const Samples& cur, const u8* pred, ptrdiff_t predStride,
                                               s32 smallestCoded) {
    simd::Vector rows[8];
    if (!simd::Mp4EncSubDCT8x8Stride_sse2_intrinsic(rows, cur, pred, predStride, smallestCoded)) return false;
    simd::StoreBlock(block, rows);
    return true;
}

[[gnu::flatten]] void H263AddiDCT8x8Stride_sse2(s16* block, const Samples& rec, const u8* pred, ptrdiff_t predStride) {
    simd::Mp4EncAddiDCT8x8Stride_sse2_intrinsic(block, rec, pred, predStride);
}

// The DC coefficient has its own rule, passed in as IntraDcLevel; the inter quantiser has none.
bool H263QuantIntra_sse2(s16* levels, const s16* block, s32 qp) {
    simd::Vector rows[8];
    simd::LoadBlock(block, rows);
    return simd::Mp4EncQuantIntra_sse2<kLargestLevel>(levels, rows, qp, IntraDcLevel);
}

bool H263QuantInter_sse2(s16* levels, const s16* block, s32 qp) {
    simd::Vector rows[8];
    simd::LoadBlock(block, rows);
    return simd::Mp4EncQuantInter_sse2<kLargestLevel>(levels, rows, qp);
}

// The DC level is scaled by dcScaler instead of qp. The result must match what a decoder computes,
// or the error grows from picture to picture.
void H263DequantIntra_sse2(s16* block, const s16* levels, s32 qp, s32 dcScaler) {
    simd::Mp4DecH263DequantIntra_sse2(block, levels, qp, dcScaler);
}

void H263DequantInter_sse2(s16* block, const s16* levels, s32 qp) {
    simd::Mp4DecH263DequantInter_sse2(block, levels, qp);
}

// Vector code finds the levels to write, and the writer shared with the intra kernel does the
// rest; the flag tells it that no intra DC leads the block.
void H263CodeCoeffInter_sse2(BitWriter& writer, const s16* levels) {
    WriteBlockEvents(levels, simd::ScanMask(levels), false, writer);
}

void CodeCoeffIntra_sse2(BitWriter& writer, const s16* levels) {
    WriteBlockEvents(levels, simd::ScanMask(levels), true, writer);
}

}  // namespace orv::h263enc
