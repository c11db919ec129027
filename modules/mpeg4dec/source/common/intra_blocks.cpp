// The blocks of an intra macroblock, with the prediction of their DC and of their first row or column.
#include <cstdlib>

#include "common/mpeg/dequantise.h"
#include "common/scans/alternate.h"
#include "common/scans/zigzag.h"
#include "mpeg4dec/include/decoder.h"
#include "mpeg4dec/source/common/coefficients.h"

namespace orv::mpeg4dec {
namespace {

constexpr auto kDcSizeLumaLookup = mpeg::SplitLookupOf<12, 6, 1>(mpeg::kDcSizeLumaCodes);
constexpr auto kDcSizeChromaLookup = mpeg::SplitLookupOf<12, 6, 1>(mpeg::kDcSizeChromaCodes);

// Stands in for a macroblock that is not intra, or lies outside the picture or the packet: flat grey.
constexpr MP4DecBlockPred kGrey = {{}, {}, 1024};
// A DC of 1024 is 128 times the scaler 8, the middle of the sample range; the edges are zero.
constexpr MP4DecMbPred kUnavailable = {{kGrey, kGrey, kGrey, kGrey, kGrey, kGrey}};

struct Neighbour {
    const MP4DecBlockPred* blocks;
    s32 quantiser;
};

// The values are indices into the array of neighbours that ReadLevels builds, so both must keep
// the same order.
enum Side : u8 { kCurrent, kLeft, kAbove, kAboveLeft };
struct Candidate {
    Side macroblock;
    u8 block;
};

// For each block, the ones to its left, above left and above.
constexpr Candidate kCandidates[6][3] = {
    {{kLeft, 1}, {kAboveLeft, 3}, {kAbove, 2}}, {{kCurrent, 0}, {kAbove, 2}, {kAbove, 3}},
    {{kLeft, 3}, {kLeft, 1}, {kCurrent, 0}},    {{kCurrent, 2}, {kCurrent, 0}, {kCurrent, 1}},
    {{kLeft, 4}, {kAboveLeft, 4}, {kAbove, 4}}, {{kLeft, 5}, {kAboveLeft, 5}, {kAbove, 5}}};

// The rows take turns in two halves of the store: row 5 writes over row 3 while row 4 is still
// there to predict from.
MP4DecBlockPred* PredictorsAt(const MP4DecHandle& decoder, s32 column, s32 row) {
    return decoder.intraPredictors[(row & 1) * decoder.MbWidth() + column].atBlockPred;
}

Neighbour NeighbourOf(const MP4DecHandle& decoder, const MP4DecMacroblock& mb, s32 left, s32 up) {
    const s32 number = mb.number - up * decoder.MbWidth() - left;
    // The first test keeps column 0 from taking the end of the previous row as its left neighbour.
    // The second shuts out other packets and also everything above the picture, where the number
    // is negative: with 45 columns, macroblock 3 has -42 above it.
    if (mb.column >= left && number >= decoder.vop.packetStart) {
        const MP4DecMbInfo& info = decoder.ptMbInfoOrigin[number];
        // The type must be checked first, since the predictors are filled in only for intra
        // macroblocks and may otherwise be left from an older row.
        if (mpeg::IsIntra(info.s8MbType)) return {PredictorsAt(decoder, mb.column - left, mb.row - up), info.u8Quant};
    }
    // Carries the current quantiser, so PredictAc takes the zero edges as they are.
    return {kUnavailable.atBlockPred, mb.ptMbInfo->u8Quant};
}

struct Prediction {
    const MP4DecBlockPred& from;
    s32 quantiser;
    bool vertical;
};

// From the side towards which the DC values change least.
Prediction ChoosePrediction(const Neighbour (&neighbours)[4], s32 block) {
    const auto& [left, corner, above] = kCandidates[block];
    const auto of = [&](Candidate c) -> const MP4DecBlockPred& { return neighbours[c.macroblock].blocks[c.block]; };
    // With 1000 to the left, 1000 in the corner and 1200 above, the values change by 0 downwards
    // and by 200 across, so the block is predicted from above. A tie goes to the left.
    const bool vertical = std::abs(of(left).dc - of(corner).dc) < std::abs(of(corner).dc - of(above).dc);
    const Candidate chosen = vertical ? above : left;
    return {of(chosen), neighbours[chosen.macroblock].quantiser, vertical};
}

// Prediction from above leaves less in the first row, from the left less in the first column, and
// the scan follows that. The alternate vertical scan of the VOP overrides both.
const u8* ScanOf(const MP4DecVop& vop, const MP4DecMacroblock& mb, const Prediction& prediction) {
    if (vop.l32AltVertScan) return kAlternateVertical8x8;
    if (!mb.l32AcPred) return kZigzag8x8;
    return prediction.vertical ? kAlternateHorizontal8x8 : kAlternateVertical8x8;
}

s32 MP4DecReadDcSizeLuma(BitReader& reader) {
    return mpeg::ReadCode<12>(reader, kDcSizeLumaLookup);
}

s32 MP4DecReadDcSizeChroma(BitReader& reader) {
    return mpeg::ReadCode<12>(reader, kDcSizeChromaLookup);
}

// A size of 0 has no further bits and leaves the difference as the caller set it. Sizes above 8
// are followed by a marker bit.
bool ReadDc(BitReader& reader, s32 block, s32& difference) {
    constexpr s32 kMostWithoutMarker = 8;
    const s32 size = block < 4 ? MP4DecReadDcSizeLuma(reader) : MP4DecReadDcSizeChroma(reader);
    if (size > 0) difference = mpeg::ReadDcDifference(reader, static_cast<u32>(size));
    if (size > kMostWithoutMarker) reader.Flag();
    return size != mpeg::kNoSuchCode;
}

// A level of a neighbour in steps of our own quantiser; the division is by a reciprocal of 16 bits.
s32 Rescale(s32 level, s32 from, s32 to) {
    // Rounds to the nearest: level 3 from quantiser 10 to 8 is (30 + 4) / 8 = 4. The + 1 makes up
    // for the truncated reciprocal; without it 3 / 3 would come out as 65535 >> 16 = 0. The
    // product needs 64 bits, and the sign is put back afterwards so that both signs round alike.
    const s32 magnitude = static_cast<s32>(s64{std::abs(level) * from + to / 2} * (65536 / to + 1) >> 16);
    return level < 0 ? -magnitude : magnitude;
}

void PredictAc(s16* levels, const Prediction& prediction, s32 quantiser) {
    const s16* edge = prediction.vertical ? prediction.from.firstRow : prediction.from.firstColumn;
    const s32 step = prediction.vertical ? 1 : 8;
    // Starts at 1 because the DC has a prediction of its own, which does not depend on l32AcPred.
    for (s32 i = 1; i < 8; ++i) {
        const s32 predicted =
            prediction.quantiser == quantiser ? edge[i] : Rescale(edge[i], prediction.quantiser, quantiser);
        levels[i * step] = static_cast<s16>(levels[i * step] + predicted);
    }
}

void KeepEdges(const s16* levels, MP4DecBlockPred& kept) {
    std::memcpy(kept.firstRow, levels, sizeof(kept.firstRow));
    for (s32 i = 0; i < 8; ++i)
        kept.firstColumn[i] = levels[8 * i];
}

s32 DcScaler(s32 block, s32 quantiser) {
    return block < 4 ? mpeg::LumaDcScaler(quantiser) : mpeg::ChromaDcScaler(quantiser);
}

// Reads and predicts the six blocks in order. Each must be finished before the next, since blocks
// 1 to 3 predict from earlier blocks of the same macroblock through own, which is also the entry
// kCurrent.
[[gnu::always_inline]] inline bool ReadLevels(BitReader& reader, MP4DecHandle& decoder, const MP4DecMacroblock& mb) {
    const s32 quantiser = mb.ptMbInfo->u8Quant;
    MP4DecBlockPred* const own = PredictorsAt(decoder, mb.column, mb.row);
    const Neighbour neighbours[4] = {{own, quantiser},
                                     NeighbourOf(decoder, mb, 1, 0),
                                     NeighbourOf(decoder, mb, 0, 1),
                                     NeighbourOf(decoder, mb, 1, 1)};
    for (s32 block = 0; block < 6; ++block) {
        s16* const levels = decoder.as16Coef[block];
        mpeg::ClearBlock(levels);
        const Prediction prediction = ChoosePrediction(neighbours, block);
        s32 dc = 0;
        if (mb.separateDc && !ReadDc(reader, block, dc)) return false;
        // With a separate DC the coefficients start at position 1; otherwise the first code may be
        // the DC, which then arrives in levels[0]. A block without coefficients stays cleared but
        // is still predicted below.
        if (mpeg::IsCoded(mb.u32Cbp, block) &&
            !MP4DecReadIntraCoeffs(reader, levels, ScanOf(decoder.vop, mb, prediction), mb.separateDc))
            return false;
        const s32 scaler = DcScaler(block, quantiser);
        // One of the two terms from the stream is 0. The prediction is rounded to our own scaler:
        // 1024 with a scaler of 10 gives 1029 / 10 = 102, and a difference of 3 makes the level
        // 105.
        dc += levels[0] + (prediction.from.dc + scaler / 2) / scaler;
        levels[0] = static_cast<s16>(dc);
        // Kept multiplied by the scaler, here 1050, because a neighbour may divide by a different
        // one.
        own[block].dc = mpeg::SaturateCoefficient(dc * scaler);
        if (mb.l32AcPred) PredictAc(levels, prediction, quantiser);
        // Must follow PredictAc, since later blocks predict from the complete levels and not from
        // the differences in the stream.
        KeepEdges(levels, own[block]);
    }
    return true;
}

// A pass of its own after ReadLevels, so a macroblock with a wrong code writes no samples. The
// blocks are stored and not added, as intra blocks have no prediction in the picture.
void Reconstruct(MP4DecHandle& decoder, const MP4DecMacroblock& mb) {
    const Mp4DecKernelTable& kernels = Mp4DecDspTable;
    const s32 quantiser = mb.ptMbInfo->u8Quant;
    const mpeg::BlockPlaces places(mb.place, decoder.tCurFrame.l32Stride, mb.s16DctType);
    for (s32 block = 0; block < 6; ++block) {
        s16* const values = decoder.as16Coef[block];
        const s32 scaler = DcScaler(block, quantiser);
        if (decoder.vol.s16QuantType)
            kernels.Mp4DecIQuantIntra8x8(values, values, decoder.vol.as16IntraMatrix.data(), 2 * quantiser, scaler);
        else
            kernels.Mp4DecH263DequantIntra(values, values, quantiser, scaler);
        kernels.Mp4DecIDCT8x8(values);
        kernels.Mp4DecPutBlock8x8(places.samples[block], values, places.Stride(block));
    }
}

}  // namespace

[[gnu::flatten]] bool MP4DecDecodeIntraBlocks(MP4DecHandle& decoder, const MP4DecMacroblock& mb) {
    BitReader reader = decoder.tBitReader;
    const bool good = ReadLevels(reader, decoder, mb);
    // Written back even after a failure, so the decoder's reader stands where reading stopped.
    decoder.tBitReader = reader;
    if (good) Reconstruct(decoder, mb);
    return good;
}

}  // namespace orv::mpeg4dec
