// Portable intra prediction of 4x4 and 8x8 luma blocks.
#include "common/h264/intra_prediction.h"
#include "h264enc/include/kernel_parts.h"
#include "h264enc/include/portable_kernels.h"

namespace orv::h264enc {
namespace {

// Predicts 4x4 and 8x8 luma blocks from their neighbours, either in one given mode or in the mode
// of a scheme that CheapestMode picks by SAD. A 4x4 block is read from a buffer with stride
// kNeighbourStride that holds its neighbours around it, and the same samples serve as the source
// for the SAD. An 8x8 block takes its neighbours from a Reference8x8, which
// IntraLumaPredict8x8Filter_c has to fill beforehand. The 8x8 search calls through the global
// tables, so it follows whatever kernels they hold, while the 4x4 search calls the portable code
// directly.
void Predict4x4(IntraMode mode, u8* dst, ptrdiff_t stride, const u8* block, bool topRight) {
    const u8* const top = block - kNeighbourStride;
    h264::PredictIntra4x4(ModeByTopRight(mode, topRight), dst, stride, top,
                          LeftColumn<4>(block, kNeighbourStride).data(), top[-1]);
}

template <u8 kMode>
void H264IntraPred4x4Mode_c(u8* dst, ptrdiff_t stride, const u8* block, bool topRight) {
    Predict4x4(IntraMode{kMode}, dst, stride, block, topRight);
}

template <u8 kScheme>
IntraChoice H264IntraPred4x4Scheme_c(const u8* block, bool topRight) {
    return CheapestMode(IntraScheme{kScheme}, [&](IntraMode mode) {
        u8 pred[16];
        Predict4x4(mode, pred, 4, block, topRight);
        return H264SAD4x4_c(block, kNeighbourStride, pred, 4);
    });
}

template <u8 kMode>
void H264IntraPred8x8Mode_c(const Reference8x8& ref, u8* dst, ptrdiff_t stride) {
    h264::IntraEdge<8> edge;
    *edge.corner() = ref.corner;
    // The edge is longer than the reference: top index 16 repeats sample 15, and left indices 8 to
    // 15 repeat sample 7.
    for (s32 i = 0; i <= 16; ++i)
        edge.top(i) = ref.top[std::min(i, 15)];
    for (s32 i = 0; i < 16; ++i)
        edge.left(i) = ref.left[std::min(i, 7)];
    h264::PredictFromEdge(kMode, dst, stride, edge);
}

template <u8 kScheme>
IntraChoice H264IntraPred8x8Scheme_c(const Reference8x8& ref, const u8* src, ptrdiff_t srcStride) {
    return CheapestMode(IntraScheme{kScheme}, [&](IntraMode mode) {
        u8 pred[64];
        H264EncIntra8x8PredTable.modes[mode](ref, pred, 8);
        return H264EncDspTable.SAD8x8(src, srcStride, pred, 8);
    });
}

// Each sample between its two neighbours; the last one stands in for its missing one.
void SmoothRow(u8 before, const u8* row, s32 available, u8* out, s32 count) {
    // Index -1 gives the sample before the row, and indices past the end repeat the last one. With
    // 8 available and 16 wanted, outputs 8 to 15 all equal row[7].
    const auto at = [&](s32 i) { return i < 0 ? before : row[std::min(i, available - 1)]; };
    for (s32 i = 0; i < count; ++i)
        out[i] = h264::Average3(at(i - 1), at(i), at(i + 1));
}

}  // namespace

void IntraLumaPredict8x8Filter_c(Reference8x8& ref, u32 neighbours, const u8* block, ptrdiff_t stride) {
    const u8* const top = block - stride;
    const auto left = LeftColumn<8>(block, stride);
    const u8 corner = top[-1];
    // Without a top left neighbour, each row's own first sample takes the corner's place. Without
    // a top right one, the right half of ref.top is filled from top[7], so all 16 entries are set
    // in either case.
    SmoothRow(neighbours & kTopLeft ? corner : top[0], top, neighbours & kTopRight ? 16 : 8, ref.top, 16);
    SmoothRow(neighbours & kTopLeft ? corner : left[0], left.data(), 8, ref.left, 8);
    ref.corner = h264::Average3(top[0], corner, left[0]);
}

constexpr Intra4x4PredTable kPortableIntra4x4 = {
    Instances<kIntraModes>([](auto mode) { return &H264IntraPred4x4Mode_c<mode.value>; }),
    Instances<kIntraSchemes>([](auto scheme) { return &H264IntraPred4x4Scheme_c<scheme.value>; })};
constexpr Intra8x8PredTable kPortableIntra8x8 = {
    Instances<kIntraModes>([](auto mode) { return &H264IntraPred8x8Mode_c<mode.value>; }),
    Instances<kIntraSchemes>([](auto scheme) { return &H264IntraPred8x8Scheme_c<scheme.value>; })};

// Constant initialisation puts the portable kernels in place before any dynamic initialiser runs,
// yet the table stays writable.
constinit Intra4x4PredTable H264EncIntra4x4PredTable = kPortableIntra4x4;
constinit Intra8x8PredTable H264EncIntra8x8PredTable = kPortableIntra8x8;

}  // namespace orv::h264enc
