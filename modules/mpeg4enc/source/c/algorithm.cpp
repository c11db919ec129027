// The portable kernels of search, prediction and events.
#include "common/mpegenc/events.h"
#include "common/pixels/sad.h"
#include "mpeg4enc/include/encoder.h"
#include "mpeg4enc/include/kernels.h"

namespace orv::mpeg4enc {

// Gives the portable forms of the encoder's kernels for writing events, comparing blocks and
// making half samples. Most are thin: they fix the size or the intra flag and hand over to shared
// templates, or call a one-plane kernel for U and then for V. The half-sample kernels belong
// together, since one fills the two planes around a macroblock and another compares the macroblock
// with both.
void MP4EncBsWriteIntraBlockResidual_c(const s16* levels, BitWriter& writer) {
    WriteBlockEvents(levels, ScanMask(levels), true, writer);
}

void MP4EncBsWriteInterBlockResidual_c(const s16* levels, BitWriter& writer) {
    WriteBlockEvents(levels, ScanMask(levels), false, writer);
}

u32 MP4SAD8x8_c(const u8* cur, ptrdiff_t curStride, const u8* ref, ptrdiff_t refStride) {
    return pixels::Sad<8, 8>(cur, curStride, ref, refStride);
}

void MP4SAD8_4Point_c(const u8* cur, ptrdiff_t curStride, const u8* ref, ptrdiff_t refStride, s32* sad) {
    pixels::SadAround<8, 8>(cur, curStride, ref, refStride, sad);
}

void PixAvgV8x8UV_c(const u8* srcU, const u8* srcV, u8* dstU, u8* dstV, ptrdiff_t srcStride, ptrdiff_t dstStride,
                    s32 rounding) {
    PixAvgV8x8_c(srcU, srcStride, dstU, dstStride, rounding);
    PixAvgV8x8_c(srcV, srcStride, dstV, dstStride, rounding);
}

void PixAvgH8x8UV_c(const u8* srcU, const u8* srcV, u8* dstU, u8* dstV, ptrdiff_t srcStride, ptrdiff_t dstStride,
                    s32 rounding) {
    PixAvgH8x8_c(srcU, srcStride, dstU, dstStride, rounding);
    PixAvgH8x8_c(srcV, srcStride, dstV, dstStride, rounding);
}

// Reads the table instead of calling portable forms, so it profits from faster sums where those
// are selected. The table must be filled before the first call.
u32 MP4EncSAD16x16Intra_c(const u8* cur, ptrdiff_t curStride, const u8* ref, ptrdiff_t refStride, s32* deviation) {
    *deviation = static_cast<s32>(Mp4EncDspTable.MP4Deviation16x16(cur, curStride));
    return Mp4EncDspTable.MP4SAD16x16(cur, curStride, ref, refStride);
}

void MP4EncPixAvgHV_c(const u8* ref, ptrdiff_t refStride, u8* hPlane, ptrdiff_t hStride, u8* vPlane, ptrdiff_t vStride,
                      s32 rounding) {
    // Starting one column to the left gives 17 columns, where column 0 lies left of the first
    // sample and column 1 right of it. The vertical plane does the same with 17 rows, so ref needs
    // a margin of one sample on each side.
    PixAvgH17x16_c(ref - 1, refStride, hPlane, hStride, rounding);
    PixAvgV16x17_c(ref - refStride, refStride, vPlane, vStride, rounding);
}

void MP4HalfSAD4Point_c(const u8* cur, ptrdiff_t curStride, const u8* vPlane, ptrdiff_t vStride, const u8* hPlane,
                        ptrdiff_t hStride, s32* sad) {
    for (s32 i = 0; i < 2; ++i) {
        // Both positions of a direction share a plane: i = 0 takes left or up, and i = 1 takes
        // right or down by starting one column or one row further on.
        sad[i] = static_cast<s32>(MP4SAD16x16_c(cur, curStride, hPlane + i, hStride));
        sad[2 + i] = static_cast<s32>(MP4SAD16x16_c(cur, curStride, vPlane + i * vStride, vStride));
    }
}

}  // namespace orv::mpeg4enc
