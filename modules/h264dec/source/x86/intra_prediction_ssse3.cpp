// Intra prediction with SSSE3.
#include "common/h264/intra_prediction_simd.h"
#include "h264dec/include/kernel_forms.h"

namespace orv::h264dec {

// Passes intra prediction of luma and chroma blocks to the shared vector code, which writes the
// block at dst from the row above, the column to the left and the corner between them.
void H264DecIntraPred4x4_ssse3(s32 mode, u8* dst, ptrdiff_t stride, const u8* top, const u8* left, u8 corner) {
    h264::PredictIntra4x4Simd(mode, dst, stride, top, left, corner);
}

void H264DecIntraPred8x8_ssse3(s32 mode, u8* dst, ptrdiff_t stride, const u8* top, const u8* left, u8 corner,
                               s32 flags) {
    // Only this size needs the flags, because H.264 smooths the neighbours of 8x8 blocks first,
    // and that filter depends on which of them exist.
    h264::PredictIntra8x8Simd(mode, dst, stride, top, left, corner, (flags & kNbTopLeft) != 0,
                              (flags & kNbTopRight) != 0);
}

void H264DecIntraPred16x16_ssse3(s32 mode, u8* dst, ptrdiff_t stride, const u8* top, const u8* left, u8 corner) {
    h264::PredictIntra16x16Simd(mode, dst, stride, top, left, corner);
}

void H264DecIntraPredChroma_ssse3(s32 mode, u8* dst, ptrdiff_t stride, const u8* top, const u8* left, u8 corner) {
    h264::PredictIntraChromaSimd(mode, dst, stride, top, left, corner);
}

}  // namespace orv::h264dec
