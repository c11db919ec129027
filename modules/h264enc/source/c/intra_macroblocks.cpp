// Portable intra prediction of whole macroblocks: 16x16 luma and 8x8 chroma.
#include "common/h264/intra_prediction.h"
#include "h264enc/include/portable_kernels.h"

namespace orv::h264enc {

// Predicts a whole 16x16 luma block or one 8x8 chroma plane from the row above, the column to the
// left and the corner. Each function passes its case to the shared h264 predictors, and the caller
// picks the DC variant that matches the neighbours it has. H264IntraPredict16x16HVDC_c runs three
// of the luma modes in one call and measures each against the source.
void H264IntraPredict16x16Vert_c(u8* dst, ptrdiff_t stride, const u8* top) {
    h264::PredictVertical(dst, stride, 16, top);
}

void H264IntraPredict16x16Horz_c(u8* dst, ptrdiff_t stride, const u8* left) {
    h264::PredictHorizontal(dst, stride, 16, left);
}

void H264IntraPredict16x16DC_c(u8* dst, ptrdiff_t stride, const u8* top, const u8* left) {
    h264::PredictIntra16x16(h264::intra_16x16::kDc, dst, stride, top, left, 0);
}

// The left column is null here, so this mode must be one that reads the top row alone.
void H264IntraPredict16x16DCTop_c(u8* dst, ptrdiff_t stride, const u8* top) {
    h264::PredictIntra16x16(h264::intra_16x16::kDcTop, dst, stride, top, nullptr, 0);
}

void H264IntraPredict16x16DCLeft_c(u8* dst, ptrdiff_t stride, const u8* left) {
    h264::PredictIntra16x16(h264::intra_16x16::kDcLeft, dst, stride, nullptr, left, 0);
}

// With neither neighbour to average, the block takes the middle of the 8-bit range.
void H264IntraPredict16x16DC128_c(u8* dst, ptrdiff_t stride) {
    h264::FillBlock(dst, stride, 16, 16, 128);
}

void H264IntraPredict16x16Plane_c(u8* dst, ptrdiff_t stride, const u8* top, const u8* left, u8 corner) {
    h264::PredictPlane<16>(dst, stride, top, left, corner);
}

void H264IntraPredict8x8Vert_c(u8* dst, ptrdiff_t stride, const u8* top) {
    h264::PredictVertical(dst, stride, 8, top);
}

void H264IntraPredict8x8Horz_c(u8* dst, ptrdiff_t stride, const u8* left) {
    h264::PredictHorizontal(dst, stride, 8, left);
}

// Chroma DC is not one mean for the whole block as in luma: H.264 gives each 4x4 quarter its own,
// so the result may show four flat areas.
void H264IntraPredict8x8DC_c(u8* dst, ptrdiff_t stride, const u8* top, const u8* left) {
    h264::PredictIntraChroma(h264::intra_chroma::kDc, dst, stride, top, left, 0);
}

void H264IntraPredict8x8DCTop_c(u8* dst, ptrdiff_t stride, const u8* top) {
    h264::PredictIntraChroma(h264::intra_chroma::kDcTop, dst, stride, top, nullptr, 0);
}

void H264IntraPredict8x8DCLeft_c(u8* dst, ptrdiff_t stride, const u8* left) {
    h264::PredictIntraChroma(h264::intra_chroma::kDcLeft, dst, stride, nullptr, left, 0);
}

void H264IntraPredict8x8DC128_c(u8* dst, ptrdiff_t stride) {
    h264::FillBlock(dst, stride, 8, 8, 128);
}

// Needs the row above, the left column and the corner, all three; there is no fallback for a
// missing one.
void H264IntraPredict8x8Plane_c(u8* dst, ptrdiff_t stride, const u8* top, const u8* left, u8 corner) {
    h264::PredictPlane<8>(dst, stride, top, left, corner);
}

// Each prediction stays in pred under its mode number, so the caller can use the winner without
// predicting again. The loop relies on the three mode constants being 0, 1 and 2. Rows of cur are
// 16 apart.
void H264IntraPredict16x16HVDC_c(const u8* cur, const u8* left, const u8* top, u8 (*pred)[256], s32* sads) {
    H264IntraPredict16x16Vert_c(pred[kVertical16], 16, top);
    H264IntraPredict16x16Horz_c(pred[kHorizontal16], 16, left);
    H264IntraPredict16x16DC_c(pred[kDc16], 16, top, left);
    for (s32 mode = 0; mode < 3; ++mode)
        sads[mode] = SAD16x16_c(cur, 16, pred[mode], 16);
}

}  // namespace orv::h264enc
