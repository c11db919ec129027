// Codes and reconstructs the macroblocks of a picture, one slice a row.
#include "mpeg2enc/include/encoder.h"
#include "mpeg2enc/include/kernels.h"

namespace orv::mpeg2enc {
namespace {

// Needs no reference picture. The pattern in the record is not set here and keeps its former
// value.
void CodeIntra(Mpeg2EncMBInfo& mb, const MacroblockPlace& place, s32 qp) {
    mb.intra = true;
    mb.vector = kNoMotion;
    for (s32 i = 0; i < 6; ++i)
        Mpeg2EncDspTable.CodeIntraBlock(place.source.Block(i), mb.levels[i], qp, place.reconstruction.Block(i));
}

void CodeInter(Mpeg2EncHandle& encoder, const MacroblockPlace& place, const Match& match, s32 qp) {
    const Mpeg2EncKernels& dsp = Mpeg2EncDspTable;
    const Planes prediction =
        PredictMacroblock(match.prediction, place.reference, WholeOf(match.vector),
                          {dsp.Mpeg2EncPixAvgH, dsp.Mpeg2EncPixAvgV, dsp.Mpeg2EncPixAvgC}, encoder.chromaPredictions);
    Mpeg2EncMBInfo& mb = encoder.mb;
    mb.intra = false;
    mb.vector = match.vector;
    // Each block shifts the pattern left and adds its own bit, so block 0 ends up in bit 5 and
    // block 5 in bit 0. If only these two have levels, the pattern is 33.
    mb.pattern = 0;
#pragma GCC unroll 6
    for (s32 i = 0; i < 6; ++i)
        mb.pattern = 2 * mb.pattern + dsp.CodeInterBlock(place.source.Block(i), prediction.Block(i), mb.levels[i], qp,
                                                         place.reconstruction.Block(i));
}

// Intra must win by more than 100: against an inter cost of 900, a deviation of 790 is enough and
// 800 is not. At a cost of 100 or less it cannot win, so the deviation is not computed.
bool IsIntraCheaper(const Samples& cur, s32 interCost) {
    constexpr s32 kPenalty = 100;
    return interCost > kPenalty &&
           static_cast<s32>(Mpeg2EncDspTable.MP4Deviation16x16(cur.first, cur.stride)) + kPenalty < interCost;
}

// code(place, qp) fills the macroblock's record.
template <class Code>
void CodeSlices(Mpeg2EncHandle& encoder, Code code) {
    const s32 columns = encoder.geometry.MbColumns();
    for (s32 row = 0; row < encoder.geometry.MbRows(); ++row) {
        // The quantiser is fixed for a whole row, as it is written once, in the slice header.
        const s32 qp = Mpeg2EncRcRowQp(encoder.rc);
        Mpeg2EncWriteSliceHeader(encoder.writer, encoder.geometry, row, qp);
        // A fresh context for each row, so that nothing is carried over from the slice before.
        SliceContext slice;
        for (s32 column = 0; column < columns; ++column) {
            code(MacroblockPlace(encoder.frames, column, row), qp);
            // MPEG-2 does not allow the first and last macroblock of a slice to be skipped; the
            // last argument marks these two.
            Mpeg2EncWriteMacroblock(encoder.writer, slice, encoder.mb, encoder.key,
                                    column == 0 || column == columns - 1);
        }
        // Must follow the row's last macroblock: the bits counted here steer the quantiser of the
        // next row.
        Mpeg2EncRcRowEnd(encoder.rc, encoder.writer.Position());
    }
}

}  // namespace

void Mpeg2EncCodeIFrame(Mpeg2EncHandle& encoder) {
    encoder.refreshCountdown = kRefreshDistance;
    CodeSlices(encoder, [&](const MacroblockPlace& place, s32 qp) { CodeIntra(encoder.mb, place, qp); });
}

void Mpeg2EncCodePFrame(Mpeg2EncHandle& encoder) {
    CodeSlices(encoder, [&](const MacroblockPlace& place, s32 qp) {
        // Forces an intra macroblock at regular distances, counted on across rows and pictures.
        // The test comes before the decrement, so a distance of 3 would let three macroblocks pass
        // and refresh the fourth.
        if (encoder.refreshCountdown-- == 0) {
            encoder.refreshCountdown = kRefreshDistance;
            return CodeIntra(encoder.mb, place, qp);
        }
        const Match match = SearchMacroblock(encoder, place);
        if (IsIntraCheaper(place.source.y, match.cost)) return CodeIntra(encoder.mb, place, qp);
        CodeInter(encoder, place, match, qp);
    });
}

}  // namespace orv::mpeg2enc
