// Codes a tile: its slices, the QP of its rows, and the order of decision, filters and syntax.
#include <algorithm>
#include <cmath>

#include "h265enc/include/errors.h"
#include "h265enc/include/lambda.h"
#include "h265enc/include/stages.h"

namespace orv::h265enc {
namespace {

// Codes one tile by running a list of steps over a shared context. Without SAO, CodeSlices decides
// and writes each CTU in turn and deblocking follows; with SAO, DecideTile only decides, the
// filters run, and WriteTile writes the syntax at the end. EnterCTU points the context at a CTU
// before any work on it. The context also carries the QP with its rates, the address where the
// slice began, the CABAC coder, and an error result that stops the loops of CodeSlices.
H265EncRates RatesAt(s32 qp) {
    const double lambda = kLambdaP[qp].luma;
    const auto of = [&](s32 bits) { return static_cast<u32>(lambda * bits); };
    // The rates are bits times lambda, cut to whole numbers. The motion factor is the root of
    // lambda with 16 fractional bits: a lambda of 4 gives 131072.
    return {.split = of(1),
            .merge = {of(2), of(5), of(6), of(7), of(7)},
            .mvp = {of(3), of(4)},
            .mvFactor = static_cast<u32>(std::sqrt(lambda) * 65536)};
}

// Changes to the QP go through here, so that it stays within the limits and the rates always match
// it.
void SetQp(H265EncContext& context, s32 qp) {
    const H265EncRateCtrl& rateControl = context.encoder->rateControl;
    context.qp = Clip3(rateControl.minQp, rateControl.maxQp, qp);
    context.rates = RatesAt(context.qp);
}

s32 FirstAddress(const H265EncContext& context) {
    return context.tile.row * context.config.ctuColumns + context.tile.column;
}

// The lower right CTU. With 10 columns in the picture and a tile of 3x2 at column 4, row 2, the
// first address is 24 and the last 24 + 10 + 2 = 36.
s32 LastAddress(const H265EncContext& context) {
    return FirstAddress(context) + (context.tile.height - 1) * context.config.ctuColumns + context.tile.width - 1;
}

// Needs the QP to be set already, as the header and the initial CABAC states depend on it.
void BeginSlice(H265EncContext& context, s32 address) {
    const H265EncHandle& encoder = *context.encoder;
    const H265EncSliceHeader header = {context.intraSlice,
                                       static_cast<u32>(encoder.counter.SinceKey(context.intraSlice)),
                                       encoder.saoChroma, address, context.qp};
    const s64 headerBytes = SliceHeaderWrite(context.stream, context.config, header);
    H265EncCabacCtxInit(context.cabac, context.intraSlice, context.qp);
    H265EncCabacEncodeInit(context.cabac, context.stream, headerBytes);
    // From here on, CTUs with lower addresses count as unavailable neighbours.
    context.sliceAddress = address;
    // Prediction of the QP starts again from that of the slice header.
    context.predictedQp = context.qp;
}

void BitStreamSliceEnd(H265EncContext& context) {
    H265EncBitStreamPostProcess(context.stream, context.cabac.coder.Finish());
    ++context.slices;
    // A full stream shows up only as this result, which the loops of CodeRow and CodeSlices check.
    if (context.stream.full) context.result = kErrors["ERR_VID_H265ENC_MAX_FRAME_LEN"];
}

// Behind every CTU.
void CabacEncodeTerminatingBit(H265EncContext& context, bool endOfSlice) {
    if (endOfSlice)
        BitStreamSliceEnd(context);
    else
        context.cabac.coder.Continue();
}

// Of the slice so far, in bytes and with its start code.
s64 BitStreamLength(const H265EncContext& context) {
    // Position counts bits; the part of a byte is dropped.
    return 4 + context.cabac.coder.Position() / 8;
}

// Empties the CTU and links it with its neighbours. Within a tile the order of coding is that of the addresses.
void InitIntraCU(H265EncContext& context) {
    H265EncCTU& ctu = *context.ctu.record;
    // Counted within the tile, so that neighbours across its sides are not taken.
    const s32 column = (ctu.x >> context.config.log2CtuSize) - context.tile.column;
    const s32 above = ctu.address - context.config.ctuColumns;
    ctu.left = column > 0 && ctu.address - 1 >= context.sliceAddress;
    // In the first row of a tile this address lies before the slice and fails by itself. With 10
    // columns, a slice begun at 23 and CTU 32 inside a wide tile, above (22) is out but above
    // right (23) is in.
    ctu.above = above >= context.sliceAddress;
    ctu.aboveLeft = column > 0 && above - 1 >= context.sliceAddress;
    ctu.aboveRight = column < context.tile.width - 1 && above + 1 >= context.sliceAddress;
    // The cost and distortion are left alone, as InitInterCU still reads them.
    ctu.cuCount = 0;
}

// The same, and the thresholds of the inter decision: from the four neighbours, and from this CTU in the picture
// before; 0 at three sides of the tile.
void InitInterCU(H265EncContext& context) {
    InitIntraCU(context);
    const H265EncCTU* ctu = context.ctu.record;
    const s32 column = (ctu->x >> context.config.log2CtuSize) - context.tile.column;
    const s32 row = (ctu->y >> context.config.log2CtuSize) - context.tile.row;
    context.skipThreshold = context.quarterThreshold = 0;
    // Without this, ctu[-1], above[-1] or above[1] would reach out of the tile. The start of the
    // slice plays no part here.
    if (row == 0 || column == 0 || column == context.tile.width - 1) return;

    const H265EncCTU* above = ctu - context.config.ctuColumns;
    // The record's own cost is still that of the earlier picture, so this has to run before the
    // CTU is decided anew.
    context.skipThreshold = std::min({ctu[-1].cost, ctu->cost, above[-1].cost, above->cost, above[1].cost});
    const auto distortions = {ctu[-1].distortion, ctu->distortion, above[-1].distortion, above->distortion,
                              above[1].distortion};
    const auto [lowest, highest] = std::minmax(distortions);
    u32 sum = 0;
    for (const u32 distortion : distortions)
        sum += distortion;
    // Distortions 10, 20, 30, 40 and 100 give (200 - 10 - 100) / 3 = 30, so one outlier at either
    // end has no weight.
    context.quarterThreshold = (sum - lowest - highest) / 3;  // the mean of the middle three
}

using DecideCTU = void (*)(H265EncContext& context);

// Prediction picks the CUs first; RecurIntraPUQT then builds their final reconstruction and levels
// from that choice.
void DecideIntraCTU(H265EncContext& context) {
    InitIntraCU(context);
    context.encoder->functions.PredictIntraCUFunc(context);
    RecurIntraPUQT(context);
}

void DecideInterCTU(H265EncContext& context) {
    InitInterCU(context);
    context.encoder->functions.PredictInterCUFunc(context);
    RecurInterPUQT(context);
}

// Ends the slice when it is full or the tile is done, and begins the next.
void AfterCTU(H265EncContext& context, s32 next) {
    const bool last = context.ctu.record->address == LastAddress(context);
    // Tested after a CTU is written, so a slice can exceed the limit by the last one.
    // Context.slices counts finished slices: with 3 allowed and 2 finished, the third runs on to
    // the end of the tile whatever its size.
    const bool full =
        BitStreamLength(context) > context.config.maxSliceBytes && context.slices + 1 < context.config.MaxTileSlices();
    CabacEncodeTerminatingBit(context, last || full);
    // Ending the slice may just have failed, and then no new header is written.
    if (full && !last && !context.result) BeginSlice(context, next);
}

struct RowTotals {
    s32 bits;
    u32 cost;
};

RowTotals CodeRow(H265EncContext& context, s32 row, DecideCTU decide) {
    const s32 first = row * context.config.ctuColumns + context.tile.column, end = first + context.tile.width;
    RowTotals totals = {};
    for (s32 address = first; address < end && !context.result; ++address) {
        // The window has to move before the decision and the syntax, which both work on
        // context.ctu.
        EnterCTU(context, address);
        decide(context);
        const s64 before = BitStreamLength(context);
        CabacWriteCTU(context);
        // Must come before AfterCTU, which may begin a slice and so reset the length. Slice
        // headers and terminating bins are therefore not in the sum.
        totals.bits += static_cast<s32>(8 * (BitStreamLength(context) - before));
        totals.cost += context.ctu.record->cost;
        // The next CTU of the tile: after the end of a row it is the first one a picture row
        // further on.
        AfterCTU(context, address + 1 < end ? address + 1 : first + context.config.ctuColumns);
    }
    return totals;
}

// Decides and writes CTU after CTU, so that the QP and the ends of slices can follow the bits.
template <DecideCTU kDecide>
void CodeSlices(H265EncContext& context) {
    H265EncRateCtrl& rateControl = context.encoder->rateControl;
    const H265EncTile& tile = context.tile;
    // The QP is needed first because BeginSlice writes it into the header.
    SetQp(context, rateControl.pictureQp);
    BeginSlice(context, FirstAddress(context));
    RateControlBand band = {.firstRow = tile.row, .expectedBits = 0};
    RowTotals before = {};
    for (s32 row = tile.row; row < tile.row + tile.height && !context.result; ++row) {
        // The first row has nothing behind it to compare with the expectation.
        if (row > tile.row && rateControl.mode != RateMode::kAverage)
            AdaptLevelThreshold(context, before.bits, band.expectedBits);
        // Rate control returns a step from the current QP, not a QP; SetQp clips the result.
        SetQp(context,
              context.qp + RateControlBeforeRow(rateControl, band, row, before.bits, static_cast<s32>(before.cost)));
        before = CodeRow(context, row, kDecide);
        // Reports the sum of the QPs over the row, one for each CTU.
        RateControlAfterMB(rateControl, context.qp * tile.width);
    }
}

// With SAO the syntax of a CTU depends on the filtered tile: one slice at one QP, written last.
template <DecideCTU kDecide>
void DecideTile(H265EncContext& context) {
    H265EncRateCtrl& rateControl = context.encoder->rateControl;
    SetQp(context, rateControl.pictureQp);
    // Sets the slice address that the neighbour flags need while deciding. The same open slice
    // gets its CTUs in WriteTile.
    BeginSlice(context, FirstAddress(context));
    ForEachCTU(context, [&](const H265EncCTU&) { kDecide(context); });
    RateControlAfterMB(rateControl, context.qp * context.tile.width * context.tile.height);
}

// The QP is the slice's everywhere, so no partition changes while neighbouring tiles read them.
void WriteTile(H265EncContext& context) {
    ForEachCTU(context, [&](const H265EncCTU& ctu) {
        // The SAO syntax leads its CTU, and the terminating bin comes last.
        EncodeSAO(context);
        CabacWriteCTU(context);
        // Just one slice is open, so only the last CTU ends it.
        CabacEncodeTerminatingBit(context, ctu.address == LastAddress(context));
    });
}

template <EdgeDirection kDirection>
void DeblockTile(H265EncContext& context) {
    if (!context.config.deblocking) return;
    // One direction covers the whole tile before the next step, since horizontal edges are
    // filtered on samples whose vertical edges are done.
    ForEachCTU(context, [&](const H265EncCTU&) { H265EncDeblockCU<kDirection>(context); });
}

constexpr H265EncTileStep kVerticalEdges = DeblockTile<EdgeDirection::kVertical>;
constexpr H265EncTileStep kHorizontalEdges = DeblockTile<EdgeDirection::kHorizontal>;

// The steps are listed in the order in which they must run.
constexpr H265EncTileStep EncodeISliceNormal[] = {CodeSlices<DecideIntraCTU>, kVerticalEdges, kHorizontalEdges};
constexpr H265EncTileStep EncodePSliceNormal[] = {CodeSlices<DecideInterCTU>, kVerticalEdges, kHorizontalEdges};
// The copy has to follow both deblocking passes, and the syntax has to wait for the SAO
// parameters.
constexpr H265EncTileStep EncodeISliceSAO[] = {DecideTile<DecideIntraCTU>, kVerticalEdges, kHorizontalEdges,
                                               CopyDeblockedTile,          SAOProcess,     WriteTile};
constexpr H265EncTileStep EncodePSliceSAO[] = {DecideTile<DecideInterCTU>, kVerticalEdges, kHorizontalEdges,
                                               CopyDeblockedTile,          SAOProcess,     WriteTile};

}  // namespace

H265EncCUFuncTable ChooseCUFunctions(const H265EncConfig& config) {
    H265EncCUFuncTable table = {PredictInterCU, PredictIntraCU, EncodeISliceNormal, EncodePSliceNormal};
    // Other CTU sizes keep the general functions even with only16x16.
    if (config.only16x16 && config.CtuSize() == 32) table.PredictInterCUFunc = PredictInterCU1;
    if (config.only16x16 && config.CtuSize() == 64) {
        table.PredictInterCUFunc = PredictInterCU2;
        table.PredictIntraCUFunc = PredictIntraCU16x16;
    }
    if (config.sao) {
        // SAO replaces the whole list of steps, not just one of them.
        table.EncodeISliceFunc = EncodeISliceSAO;
        table.EncodePSliceFunc = EncodePSliceSAO;
    }
    return table;
}

void AdaptLevelThreshold(H265EncContext& context, s64 bits, s64 target) {
    const LowRate lowRate = context.encoder->lowRate;
    if (lowRate != LowRate::kWhenOverTarget)
        context.levelThreshold = lowRate == LowRate::kAlways;
    else if (context.levelThreshold)
        context.levelThreshold = bits >= target;  // stays until the target is met
    else
        context.levelThreshold = (bits - target) * 20 > target;  // begins 5 % above it
}

void EnterCTU(H265EncContext& context, s32 address) {
    const H265EncHandle& encoder = *context.encoder;
    H265EncCtuWindow& ctu = context.ctu;
    ctu.record = &encoder.ctus[address];
    const s32 x = ctu.record->x, y = ctu.record->y;
    ctu.source = encoder.source.At(x, y);
    ctu.reconstruction = encoder.reconstruction.planes.At(x, y);
    ctu.reference = encoder.reference.planes.At(x, y);
    // The map has one entry for each 4x4 luma block, hence the quarter of the width and of the
    // coordinates.
    ctu.partitions = PlaneOf<H265EncPartition>{encoder.partitions, context.config.codedWidth / 4}.At(x / 4, y / 4);

    const ConstPlane luma = ctu.reference.plane[kLuma];
    // The half-sample planes have the same layout as the reference memory, so one offset and
    // stride serve them all.
    const ptrdiff_t offset = luma.samples - encoder.reference.memory;
    // The first index is a vertical half step and the second a horizontal one; without either it
    // is the reference itself.
    ctu.halfPel[0][0] = luma;
    ctu.halfPel[0][1] = {encoder.halfPel.horizontal + offset, luma.stride};
    ctu.halfPel[1][0] = {encoder.halfPel.vertical + offset, luma.stride};
    ctu.halfPel[1][1] = {encoder.halfPel.diagonal + offset, luma.stride};
    ctu.intermediate = {encoder.halfPel.intermediate + offset, luma.stride};
}

}  // namespace orv::h265enc
