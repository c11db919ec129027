// SAO in a tile: from a copy of its deblocked samples back into the reconstruction, and its syntax.
#include "h265enc/include/encoder.h"
#include "h265enc/include/kernels.h"
#include "h265enc/include/lambda.h"

namespace orv::h265enc {
namespace {

using namespace h265;

// Decides, applies and writes SAO for the CTUs of a tile. H265EncCreateNonDBFilterInfo first marks
// the sides across which a CTU may look. CopyDeblockedTile then saves the deblocked samples, and
// SAOProcess measures and filters from that copy into the reconstruction, so filtered samples
// never feed back into the classes. The chosen parameters rest in encoder->sao by CTU address,
// where later CTUs find their neighbours' and EncodeSAO reads them when the syntax is written.
s32 Components(const H265EncContext& context) {
    return context.encoder->saoChroma ? 3 : 1;
}

// Whether SAO stops at the borders of tiles, which are also those of slices.
bool StopsAtTiles(const H265EncConfig& config) {
    // Crossing needs both permissions, since a border between tiles is also one between slices.
    return config.TileCount() > 1 && !(config.acrossTiles && config.acrossSlices);
}

void H265EncSetNDBFilterBlkBorderAvail(H265EncCTU& ctu, const H265EncTile& area, s32 log2CtuSize) {
    // Counts from the corner of the area, which is a tile or the whole picture. With area.column
    // 4, width 3 and CTUs of 64, x = 384 gives column 2, so the right side is closed.
    const s32 column = (ctu.x >> log2CtuSize) - area.column, row = (ctu.y >> log2CtuSize) - area.row;
    ctu.saoSides.left = column > 0;
    ctu.saoSides.right = column < area.width - 1;
    ctu.saoSides.top = row > 0;
    ctu.saoSides.bottom = row < area.height - 1;
}

// The samples next to a closed side stay as they are when the edge class looks that way.
void ProcessSAOBlock(const SaoOffsets& param, ConstPlane deblocked, Plane picture, s32 size, H265EncNDBFBlock open) {
    // The diagonal classes look both ways and are trimmed on both axes; a band offset needs no
    // neighbours and is never trimmed.
    const bool sideways = param.type != kSaoBand && param.type != kSaoVertical;
    const bool upwards = param.type != kSaoBand && param.type != kSaoHorizontal;
    // A closed side takes off one column or row. A horizontal class in a block of 64 with its left
    // side closed filters 63 columns from column 1.
    const s32 left = sideways && !open.left, right = size - (sideways && !open.right);
    const s32 top = upwards && !open.top, bottom = size - (upwards && !open.bottom);
    H265EncDspTable.H265EncSaoBlock(param, deblocked.At(left, top).samples, deblocked.stride,
                                    picture.At(left, top).samples, picture.stride, right - left, bottom - top);
}

s32 BlockSize(const H265EncContext& context, s32 component) {
    return context.config.CtuSize() >> (component != kLuma);
}

// Goes by context.ctu, which must already stand at the CTU in question.
ConstPlane Deblocked(const H265EncContext& context, s32 component) {
    return context.encoder->deblocked.planes.At(component, context.ctu.record->x, context.ctu.record->y);
}

H265EncSaoStats StatsOf(const H265EncContext& context, s32 component) {
    const ConstPlane deblocked = Deblocked(context, component), source = context.ctu.source.plane[component];
    const H265EncNDBFBlock open = context.ctu.record->saoSides;
    const s32 size = BlockSize(context, component);
    if (StopsAtTiles(context.config)) return H265EncDspTable.H265EncCalcSAOStatsBlock(deblocked, source, size, open);
    return H265EncDspTable.H265EncCalcSaoStatsCUOrg(deblocked, source, size, open, component != kLuma);
}

void RdoSAOUnitAll(H265EncContext& context) {
    const H265EncLambda& lambda = (context.intraSlice ? kLambdaI : kLambdaP)[context.qp];
    ForEachCTU(context, [&](const H265EncCTU& ctu) {
        // Without chroma only the first entry is filled, and RdoSAOUnit is told so by the count of
        // components.
        H265EncSaoStats stats[3];
        for (s32 c = 0; c < Components(context); ++c)
            stats[c] = StatsOf(context, c);
        // The flags let through only neighbours of the same slice and tile, which this pass has
        // already decided.
        H265EncSaoParam* const param = &context.encoder->sao[ctu.address];
        *param = RdoSAOUnit(stats, Components(context), lambda, ctu.left ? param - 1 : nullptr,
                            ctu.above ? param - context.config.ctuColumns : nullptr);
    });
}

void ProcessSAOUnitAll(H265EncContext& context) {
    // A merged CTU needs no lookup here, because RdoSAOUnit copied the neighbour's components into
    // its own entry.
    ForEachCTU(context, [&](const H265EncCTU& ctu) {
        for (s32 c = 0; c < Components(context); ++c)
            if (const H265EncSaoLcuParam& param = context.encoder->sao[ctu.address].component[c]; param.type != kSaoOff)
                ProcessSAOBlock(param, Deblocked(context, c), context.ctu.reconstruction.plane[c],
                                BlockSize(context, c), ctu.saoSides);
    });
}

void CodeSAOMerge(H265EncCabac& cabac, bool merge) {
    cabac.coder.Decision(cabac.states[kCtxSaoMergeFlag], merge);
}

void CodeSAOTypeIdx(H265EncCabac& cabac, s32 type) {
    // Off is a single 0; on is a 1 and then a bypass bin, 0 for bands and 1 for edges.
    cabac.coder.Decision(cabac.states[kCtxSaoTypeIdx], type != kSaoOff);
    if (type != kSaoOff) cabac.coder.Bypass(type != kSaoBand);
}

void CodeSAOMaxUvlc(H265EncCabac& cabac, s32 value) {
    // Truncated unary: 2 is written as 1, 1, 0, while kSaoMaxOffset is ones alone, as no greater
    // value can follow.
    for (s32 i = 0; i < kSaoMaxOffset && i <= value; ++i)
        cabac.coder.Bypass(i < value);
}

// Cr has the type and the edge class of Cb.
void EncodeSAOOffset(H265EncCabac& cabac, const H265EncSaoLcuParam& param, s32 component) {
    if (component != kCr) CodeSAOTypeIdx(cabac, param.type);
    // Cr can return here without any syntax because its type equals that of Cb.
    if (param.type == kSaoOff) return;
    // The four magnitudes come before any sign. Edge offsets get no signs at all: EstimateEdges
    // fixes them by class.
    for (const s32 offset : param.offset)
        CodeSAOMaxUvlc(cabac, std::abs(offset));
    if (param.type == kSaoBand) {
        // An offset of 0 has no sign bin.
        for (const s32 offset : param.offset)
            if (offset != 0) cabac.coder.Bypass(offset < 0);
        // Unlike the type, the first band is written for Cr too, so it may differ from that of Cb.
        cabac.coder.BypassBins(param.startBand, 5);
    } else if (component != kCr) {
        // Two bins hold the edge class, so edge types must stay within 0 to 3.
        cabac.coder.BypassBins(param.type, 2);
    }
}

}  // namespace

void H265EncCreateNonDBFilterInfo(H265EncContext& context) {
    const H265EncConfig& config = context.config;
    // When SAO may cross tiles the area is the whole picture, and only the picture's borders are
    // closed.
    const H265EncTile area = StopsAtTiles(config) ? context.tile : H265EncTile{0, 0, config.ctuColumns, config.ctuRows};
    ForEachAddress(context, [&](s32 address) {
        H265EncSetNDBFilterBlkBorderAvail(context.encoder->ctus[address], area, config.log2CtuSize);
    });
}

// Belongs after both passes of deblocking and before SAOProcess. Where tiles are open to each
// other, the neighbouring tiles must have made their copies as well before filtering looks across.
void CopyDeblockedTile(H265EncContext& context) {
    const H265EncHandle& encoder = *context.encoder;
    const s32 size = context.config.CtuSize(), x = context.tile.column * size, y = context.tile.row * size;
    CopyArea(encoder.deblocked.planes.At(x, y), encoder.reconstruction.planes.At(x, y), Components(context),
             context.tile.width * size, context.tile.height * size);
}

// Each decision may take over parameters from the CTU to the left or above, so RdoSAOUnitAll has
// to go in coding order.
void SAOProcess(H265EncContext& context) {
    RdoSAOUnitAll(context);
    ProcessSAOUnitAll(context);
}

void EncodeSAO(H265EncContext& context) {
    const H265EncCTU& ctu = *context.ctu.record;
    const H265EncSaoParam& param = context.encoder->sao[ctu.address];
    // A merge flag is written only if that neighbour is available, and the one for above only if
    // left was declined. Merging upwards with both available gives 0, 1; after a merge nothing
    // else follows.
    if (ctu.left) CodeSAOMerge(context.cabac, param.merge == SaoMerge::kLeft);
    if (ctu.above && param.merge != SaoMerge::kLeft) CodeSAOMerge(context.cabac, param.merge == SaoMerge::kUp);
    if (param.merge != SaoMerge::kNo) return;
    for (s32 c = 0; c < Components(context); ++c)
        EncodeSAOOffset(context.cabac, param.component[c], c);
}

}  // namespace orv::h265enc
