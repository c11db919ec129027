// Vector forms of intra prediction.
#pragma once

#include "common/h264/intra_prediction_simd.h"
#include "h264enc/source/x86/simd_tools.h"

namespace orv::h264enc {
namespace {

// Calls emit(y, row) with each of 16 samples repeated along a row.
template <class Emit>
[[gnu::always_inline]] inline void HorizontalRows(Vector left, Emit emit) {
    // Doubling the bytes and then the pairs gives four samples, each filling a 32-bit lane, which
    // the shuffles spread over a row. Row 6 comes from i = 1: the upper half of twice[0] holds
    // samples 4 to 7, and 0xAA picks lane 2.
    const Vector twice[2] = {_mm_unpacklo_epi8(left, left), _mm_unpackhi_epi8(left, left)};
    for (s32 i = 0; i < 4; ++i) {
        const Vector pairs = twice[i / 2],
                     fours = i % 2 ? _mm_unpackhi_epi16(pairs, pairs) : _mm_unpacklo_epi16(pairs, pairs);
        emit(4 * i, _mm_shuffle_epi32(fours, 0x00));
        emit(4 * i + 1, _mm_shuffle_epi32(fours, 0x55));
        emit(4 * i + 2, _mm_shuffle_epi32(fours, 0xAA));
        emit(4 * i + 3, _mm_shuffle_epi32(fours, 0xFF));
    }
}

template <s32 kSize>
void H264IntraPredictVert(u8* dst, ptrdiff_t stride, const u8* top) {
    h264::StoreBlock<kSize>(dst, stride, [row = simd::LoadRow<kSize>(top)](auto) { return row; });
}

template <s32 kSize>
void H264IntraPredictHorz(u8* dst, ptrdiff_t stride, const u8* left) {
    HorizontalRows(simd::LoadRow<kSize>(left), [&](s32 y, Vector row) {
        // HorizontalRows emits 16 rows whatever the size; for an 8x8 block the last eight must be
        // dropped, as they lie outside it.
        if (y < kSize) simd::StoreRow<kSize>(dst + y * stride, row);
    });
}

inline s32 MeanOfSides(Vector top, Vector left) {
    // Rounds the mean of 32 samples: 16 of value 10 and 16 of value 11 add up to 336, and (336 +
    // 16) >> 5 = 11.
    return (Total(simd::AddSad(_mm_sad_epu8(top, _mm_setzero_si128()), left, _mm_setzero_si128())) + 16) >> 5;
}

// Both sides enter the mean unconditionally, so both must be available.
void H264IntraPredict16x16DC(u8* dst, ptrdiff_t stride, const u8* top, const u8* left) {
    h264::StoreFlat<16>(dst, stride, MeanOfSides(Load16(top), Load16(left)));
}

// Builds three predictions and their costs in one pass. Index 0 of `pred` and `sads` is vertical,
// 1 horizontal and 2 the mean. `cur` has rows of 16 bytes and must be aligned to 16.
void H264IntraPredict16x16HVDC(const u8* cur, const u8* left, const u8* top, u8 (*pred)[256], s32* sads) {
    const Vector vertical = Load16(top), side = Load16(left), flat = simd::Bytes(MeanOfSides(vertical, side));
    Vector sums[3] = {};
    HorizontalRows(side, [&](s32 y, Vector horizontal) {
        const Vector rows[3] = {vertical, horizontal, flat};
        for (s32 mode = 0; mode < 3; ++mode) {
            Store16(pred[mode] + 16 * y, rows[mode]);
            sums[mode] = simd::AddSad(sums[mode], rows[mode], LoadAligned16(cur + 16 * y));
        }
    });
    for (s32 mode = 0; mode < 3; ++mode)
        sads[mode] = Total(sums[mode]);
}

#ifdef __SSSE3__

// The neighbours of a 4x4 block in one vector: the left column from below with its last sample twice, the corner, the
// row above with its last sample twice. Each predicted sample is one of the means of two or three of them.
constexpr s32 kCornerInEdge = 5;

// Where sample (x, y) of a directional mode comes from: the first of two samples, or 16 plus the middle one of three.
constexpr s32 SourceOfSample(IntraMode mode, s32 x, s32 y) {
    // In the edge, bytes 1 to 4 are the left column from below, 5 is the corner, and the row above
    // starts at 6. Moving right or up in the block thus raises the index.
    constexpr s32 kTwo = kCornerInEdge, kThree = 16 + kCornerInEdge;
    switch (mode) {
        case kDownLeft:
            return kThree + 2 + x + y;
        case kDownRight:
            return kThree + x - y;
        case kVerticalRight:
            // Samples low on the left depend on the left column alone. For x = 0, y = 2 the result
            // is kThree - 1, the mean of three around the topmost left sample, byte 4.
            return 2 * x - y < -1 ? kThree + 1 - y : (y % 2 ? kThree : kTwo) + x - y / 2;
        case kHorizontalDown:
            return 2 * y - x < -1 ? kThree + x - 1 : (x % 2 ? kThree : kTwo - 1) - y + x / 2;
        case kVerticalLeft:
            return (y % 2 ? kThree + 2 : kTwo + 1) + x + y / 2;
        default:
            // Past the end of the left column the prediction is its last sample. Source 0 yields
            // just that, as the mean of bytes 0 and 1, which are equal.
            return y + x / 2 >= 3 ? 0 : (x % 2 ? kThree : kTwo) - 2 - y - x / 2;
    }
}

// For each sample one table holds a byte index and the other -1, for which the byte shuffle writes
// 0. The two shuffled vectors can therefore be merged with OR.
struct DirectionalShuffles {
    alignas(16) s8 twos[kHorizontalUp + 1][16], threes[kHorizontalUp + 1][16];

    constexpr DirectionalShuffles() : twos(), threes() {
        // Relies on the directional modes being numbered without gaps from kDownLeft to
        // kHorizontalUp. The entries before them stay zero and are not used by Predict.
        for (u8 mode = kDownLeft; mode <= kHorizontalUp; ++mode) {
            for (s32 i = 0; i < 16; ++i) {
                const s32 source = SourceOfSample(IntraMode{mode}, i % 4, i / 4);
                twos[mode][i] = static_cast<s8>(source < 16 ? source : -1);
                threes[mode][i] = static_cast<s8>(source < 16 ? -1 : source - 16);
            }
        }
    }
};
constexpr DirectionalShuffles kDirectional;

// Predicts a 4x4 block with any mode, its four rows in one vector.
class BlockPredictor {
 public:
    BlockPredictor(const u8* block, bool topRight) {
        // Each row's sample at -1 is the last of four bytes; the corner follows in the row above.
        const Vector left =
            _mm_shuffle_epi8(simd::LoadRows<4>(block - 4, kNeighbourStride),
                             _mm_setr_epi8(15, 15, 11, 7, 3, -1, -1, -1, -1, -1, -1, -1, -1, -1, -1, -1));
        // Without the samples above and to the right, the fourth sample of the row above is
        // repeated in their place. Sixteen bytes are loaded in either case.
        const Vector above =
            _mm_shuffle_epi8(Load16(block - kNeighbourStride - 1),
                             topRight ? _mm_setr_epi8(-1, -1, -1, -1, -1, 0, 1, 2, 3, 4, 5, 6, 7, 8, 8, 8)
                                      : _mm_setr_epi8(-1, -1, -1, -1, -1, 0, 1, 2, 3, 4, 4, 4, 4, 4, 4, 4));
        edge_ = _mm_or_si128(left, above);
        // The shifts bring zeros in at the ends, which spoils twos_ at 15 and threes_ at 0 and 15.
        // SourceOfSample refers to none of these.
        const Vector next = _mm_srli_si128(edge_, 1);
        twos_ = h264::Twos(edge_, next);
        threes_ = h264::Threes(_mm_slli_si128(edge_, 1), edge_, next);
    }

    [[gnu::always_inline]] Vector Predict(IntraMode mode) const {
        const auto pick = [&](Vector order) { return _mm_shuffle_epi8(edge_, order); };
        const auto mean = [&](s32 firstFour, s32 secondFour) {
            // Adds eight edge bytes, the -1 entries counting as 0. Multiplying by 1 << 12 with
            // rounding is (sum + 4) >> 3, and the zero shuffle copies the result to all 16 bytes.
            const Vector sum = _mm_sad_epu8(pick(_mm_setr_epi32(firstFour, secondFour, -1, -1)), _mm_setzero_si128());
            return _mm_shuffle_epi8(_mm_mulhrs_epi16(sum, _mm_set1_epi16(1 << 12)), _mm_setzero_si128());
        };
        constexpr s32 kLeftBytes = 0x04030201, kTopBytes = 0x09080706;
        if (mode == kVertical) return pick(_mm_set1_epi32(kTopBytes));
        if (mode == kHorizontal) return pick(_mm_setr_epi32(0x04040404, 0x03030303, 0x02020202, 0x01010101));
        if (mode == kDc128) return simd::Bytes(128);
        // With one side missing, the other is counted twice: a top row adding up to 10 gives (20 +
        // 4) >> 3 = 3, the same as (10 + 2) >> 2.
        if (mode == kDc || mode > kHorizontalUp)
            return mean(mode == kDcTop ? kTopBytes : kLeftBytes, mode == kDcLeft ? kLeftBytes : kTopBytes);
        const Vector threes = _mm_shuffle_epi8(threes_, LoadAligned16(kDirectional.threes[mode]));
        // kDownLeft and kDownRight consist of means of three alone, so they skip the second
        // shuffle. This depends on both coming before the other directional modes.
        return mode <= kDownRight
                   ? threes
                   : _mm_or_si128(threes, _mm_shuffle_epi8(twos_, LoadAligned16(kDirectional.twos[mode])));
    }

 private:
    Vector edge_, twos_, threes_;
};

#else

// Copies the left column but keeps a pointer to the row above, so that row must stay unchanged for
// as long as Predict is called. A missing top right is expressed through the mode passed on.
class BlockPredictor {
 public:
    BlockPredictor(const u8* block, bool topRight)
        : top_(block - kNeighbourStride), left_(LeftColumn<4>(block, kNeighbourStride)), topRight_(topRight) {}

    [[gnu::always_inline]] Vector Predict(IntraMode mode) const {
        u8 pred[16];
        h264::PredictIntra4x4Simd(ModeByTopRight(mode, topRight_), pred, 4, top_, left_.data(), top_[-1]);
        return simd::LoadRows<4>(pred, 4);
    }

 private:
    const u8* top_;
    std::array<u8, 4> left_;
    bool topRight_;
};

#endif

template <u8 kMode>
void H264IntraPred4x4Mode(u8* dst, ptrdiff_t stride, const u8* block, bool topRight) {
    const Vector rows = BlockPredictor(block, topRight).Predict(IntraMode{kMode});
    // The byte shift needs a constant count, hence the row number is taken from the type of y.
    h264::StoreBlock<4>(dst, stride, [&](auto y) { return _mm_srli_si128(rows, 4 * decltype(y)::value); });
}

template <u8 kScheme>
[[gnu::flatten]] IntraChoice H264IntraPred4x4Scheme(const u8* block, bool topRight) {
    // The neighbours are gathered once and serve every mode that the scheme tries; each is judged
    // by its SAD against the source block, which lies in the same buffer as its neighbours.
    const BlockPredictor predictor(block, topRight);
    const Vector source = simd::LoadRows<4>(block, kNeighbourStride);
    return CheapestMode(IntraScheme{kScheme},
                        [&](IntraMode mode) { return Total(_mm_sad_epu8(predictor.Predict(mode), source)); });
}

void IntraLumaPredict8x8Filter(Reference8x8& ref, u32 neighbours, const u8* block, ptrdiff_t stride) {
    const auto left = LeftColumn<8>(block, stride);
    const h264::FilteredEdge edge(block - stride, left.data(), block[-stride - 1], neighbours & kTopLeft,
                                  neighbours & kTopRight);
    Store16(ref.top, edge.Top());
    Store8(ref.left, edge.Left());
    ref.corner = static_cast<u8>(edge.Corner());
}

// Expects a reference already prepared by IntraLumaPredict8x8Filter and does no filtering itself.
// The local Edge merely gives the stored samples the interface that the shared predictor reads.
template <u8 kMode>
void H264IntraPred8x8Mode(const Reference8x8& ref, u8* dst, ptrdiff_t stride) {
    struct Edge {
        const Reference8x8& ref;
        Vector Top() const { return Load16(ref.top); }
        Vector Left() const { return Load8(ref.left); }
        s32 Corner() const { return ref.corner; }
    };
    h264::PredictFromFilteredEdge(kMode, dst, stride, Edge{ref});
}

void InstallIntraPrediction(H264EncKernelTable& table) {
    table.H264IntraPredict8x8Vert = H264IntraPredictVert<8>;
    table.H264IntraPredict8x8Horz = H264IntraPredictHorz<8>;
    table.H264IntraPredict16x16Vert = H264IntraPredictVert<16>;
    table.H264IntraPredict16x16Horz = H264IntraPredictHorz<16>;
    table.H264IntraPredict16x16DC = H264IntraPredict16x16DC;
    table.H264IntraPredict16x16Plane = h264::PredictPlaneSimd<16>;
    table.H264IntraPredict16x16HVDC = H264IntraPredict16x16HVDC;
    table.IntraLumaPredict8x8Filter = IntraLumaPredict8x8Filter;
}

void InstallIntraModes(H264EncKernels& kernels) {
    // Instances makes one function for each mode number, so the position in the table must equal
    // the mode; the schemes below follow the same rule.
    kernels.intra4x4.modes = Instances<kIntraModes>([](auto mode) { return &H264IntraPred4x4Mode<mode.value>; });
    kernels.intra4x4.schemes =
        Instances<kIntraSchemes>([](auto scheme) { return &H264IntraPred4x4Scheme<scheme.value>; });
    kernels.intra8x8.modes = Instances<kIntraModes>([](auto mode) { return &H264IntraPred8x8Mode<mode.value>; });
}

}  // namespace
}  // namespace orv::h264enc
