// From a prediction to levels and reconstruction, for both entropy codings. Scattered levels of magnitude 1 are not
// worth their bits and are dropped.
#include <cstring>

#include "common/base/copy_plane.h"
#include "h264enc/include/instance.h"
#include "h264enc/include/kernel_parts.h"
#include "h264enc/include/portable_kernels.h"

namespace orv::h264enc {
namespace {

// The least costs at which levels are kept.
constexpr s32 kQuadrantWorthCoding = 5, kLumaWorthCoding = 6, kChromaWorthCoding = 4;

// The raster position of each block in decoding order.
constexpr u8 kRasterOfBlock[16] = {0, 1, 4, 5, 2, 3, 6, 7, 8, 9, 12, 13, 10, 11, 14, 15};

// Quadrant 3 at a stride of 16 begins at 8 * (16 + 1) = 136, row 8 and column 8.
ptrdiff_t QuadrantOffset(s32 quadrant, ptrdiff_t stride) {
    return 8 * (quadrant / 2 * stride + quadrant % 2);
}

// Points at the count of the quadrant's first block; the other three lie one to the right, one row
// down and both, as HasLevels reads them.
u8* QuadrantCounts(H264EncMBContext& mb, s32 quadrant) {
    return mb.nzCache + kLumaBlockInCache[4 * quadrant];
}

void SetCounts(u8* counts, u8 value) {
    for (const s32 offset : kAreaInCache)
        counts[offset] = value;
}

bool HasLevels(const u8* counts) {
    return counts[0] | counts[1] | counts[kCacheStride] | counts[kCacheStride + 1];
}

// Scans four 4x4 blocks, counts their levels and returns their cost.
s32 ScanArea(const PictureSetup& picture, const s16* levels, s32 start, s16* scanned, u8* counts) {
    (picture.field ? H264EncDspTable.ScanZigzag8x8Field : H264EncDspTable.ScanZigzag8x8)(scanned, levels);
    return H264EncDspTable.GetResidualCoeffMulti(scanned, start, counts);
}

// The same for one 8x8 block. CAVLC deals it out to four blocks; for CABAC each of the four counts stands for all.
s32 Scan8x8Block(const PictureSetup& picture, const s16* levels, s16* scanned, u8* counts) {
    ScanKernel* const scan = picture.field ? H264EncDspTable.ScanZigzag8x8FieldDCT8 : H264EncDspTable.ScanZigzag8x8DCT8;
    // The levels stay in one run of 64, so the count of a single group of 16 says nothing about
    // one 4x4 block. All four become 1 if any level is there, otherwise 0.
    if (picture.tools.Has(kToolCabac)) {
        scan(scanned, levels);
        const s32 cost = H264EncDspTable.GetResidualCoeffMulti(scanned, 0, counts);
        SetCounts(counts, HasLevels(counts));
        return cost;
    }
    alignas(16) s16 whole[64];
    scan(whole, levels);
    // Deals the levels out in turn: whole[5] goes to block 1, position 1, which is scanned[17].
    // The counts taken afterwards are those of the four interleaved blocks.
    for (s32 i = 0; i < 64; ++i)
        scanned[i % 4 * 16 + i / 4] = whole[i];
    return H264EncDspTable.GetResidualCoeffMulti(scanned, 0, counts);
}

s32 ScanQuadrant(H264EncInstance& inst, s32 quadrant, const s16* levels, s32 start) {
    H264EncMBContext& mb = inst.mb;
    u8* const counts = QuadrantCounts(mb, quadrant);
    return mb.transform8x8 ? Scan8x8Block(inst.picture, levels, mb.lumaLevels[quadrant], counts)
                           : ScanArea(inst.picture, levels, start, mb.lumaLevels[quadrant], counts);
}

// The decision has already quantised and reconstructed.
void EncodeMB16x16LumaI4x4(H264EncInstance& inst) {
    H264EncMBContext& mb = inst.mb;
    for (s32 quadrant = 0; quadrant < 4; ++quadrant) {
        // The cost is ignored on purpose of order: the reconstruction already contains these
        // levels, and later blocks were predicted from it, so none may be dropped now.
        ScanQuadrant(inst, quadrant, inst.intraLevels[quadrant], 0);
        mb.cbpLuma |= u32{HasLevels(QuadrantCounts(mb, quadrant))} << quadrant;
    }
    NeighbourBuffer& work = mb.transform8x8 ? inst.intra8x8 : inst.intra4x4;
    CopyPlane(work.Macroblock(), kNeighbourStride, inst.recon.y, inst.picture.lumaStride, 16, 16);
}

// Codes the DC coefficients of the sixteen blocks and leaves what a decoder gets back, in raster order.
void EncodeLumaDc(H264EncInstance& inst, const s16* coeff, s16 (&dc)[16], const Quantiser4x4& quantiser) {
    const H264EncKernelTable& dsp = H264EncDspTable;
    // The coefficients come in decoding order with 16 to a block, while the transform wants raster
    // order: the DC of block 4, coeff[64], goes to dc[2].
    for (s32 block = 0; block < 16; ++block)
        dc[kRasterOfBlock[block]] = coeff[16 * block];
    dsp.IHadamard4x4(dc);
    // The quantiser returns true when nothing is left. The levels must be scanned out before the
    // next two steps, which overwrite dc in place with what the decoder will see.
    if (!H264DCQuant4x4_c(dc, quantiser)) inst.mb.codedDc |= kCodedLumaDc;
    (inst.picture.field ? dsp.ScanZigzag4x4Field : dsp.ScanZigzag4x4)(inst.mb.lumaDcLevels, dc);
    dsp.Hadamard4x4(dc);
    H264DCDequant4x4_c(dc, dc, quantiser);
}

// Adds four blocks to the prediction: their DC coefficients, and their AC levels if there are any.
void ReconstructWithDc(s16* levels, bool hasAc, const s16* dc, const Quantiser4x4& quantiser, u8* dst,
                       ptrdiff_t stride) {
    if (!hasAc) return H264EncDspTable.H264AddDC8x8(dc, dst, stride);
    // The DC values are already dequantised, so they are put in after this step; otherwise it
    // would scale them a second time.
    H264EncDspTable.H264Dequant8x8(levels, levels, quantiser);
    for (s32 block = 0; block < 4; ++block)
        levels[16 * block] = dc[block];
    H264EncDspTable.H264AddiDCT8x8(levels, dst, stride);
}

void EncodeIntra16x16Luma(H264EncInstance& inst) {
    H264EncMBContext& mb = inst.mb;
    const Quantiser4x4& quantiser = kQuantTables.blocks4x4[mb.qp][true];
    const ptrdiff_t stride = inst.picture.lumaStride;
    alignas(16) s16 coeff[256], dc[16];
    H264EncDspTable.H264SubDCT16x16(inst.source, 16, mb.lumaPred.samples, mb.lumaPred.stride, coeff);
    // Reads the DC coefficients first, because the quadrants are quantised in place below.
    EncodeLumaDc(inst, coeff, dc, quantiser);
    for (s32 quadrant = 0; quadrant < 4; ++quadrant) {
        s16* const levels = coeff + 64 * quadrant;
        // The DC coefficients have their own path, so they must not make a quadrant count as
        // having AC levels. Scanning starts at 1 for the same reason.
        const bool hasAc = !H264EncDspTable.H264Quant8x8(levels, kQuantTables.acOnly[mb.qp][true]);
        if (hasAc) {
            ScanQuadrant(inst, quadrant, levels, 1);
            mb.cbpLuma = 0b1111;  // the type sends all quadrants or none
        }
        const s16* const first = dc + kRasterOfBlock[4 * quadrant];
        // Picks a 2x2 group out of the raster: quadrant 3 begins at position 10 and takes 10, 11,
        // 14 and 15.
        const s16 ownDc[4] = {first[0], first[1], first[4], first[5]};
        ReconstructWithDc(levels, hasAc, ownDc, quantiser, inst.recon.y + QuadrantOffset(quadrant, stride), stride);
    }
}

// Leaves the levels of an inter quadrant and returns their cost.
s32 QuantiseInterQuadrant(H264EncInstance& inst, s32 quadrant, s16* levels) {
    const H264EncKernelTable& dsp = H264EncDspTable;
    const H264EncMBContext& mb = inst.mb;
    ForwardKernel* const transform = mb.transform8x8 ? dsp.H264EncSUB8x8DCT8 : dsp.H264SubDCT8x8;
    transform(inst.source + QuadrantOffset(quadrant, 16), 16,
              mb.lumaPred.samples + QuadrantOffset(quadrant, mb.lumaPred.stride), mb.lumaPred.stride, levels);
    const bool allZero = mb.transform8x8 ? dsp.H264Quant8x8I8(levels, kQuantTables.blocks8x8[mb.qp][false])
                                         : dsp.H264Quant8x8(levels, kQuantTables.blocks4x4[mb.qp][false]);
    // An empty quadrant is not scanned; its counts are still 0 from the start of the macroblock,
    // and its cost of 0 keeps it from being coded.
    return allZero ? 0 : ScanQuadrant(inst, quadrant, levels, 0);
}

void ReconstructInterQuadrant(H264EncInstance& inst, s32 quadrant, s16* levels) {
    const H264EncKernelTable& dsp = H264EncDspTable;
    const ptrdiff_t stride = inst.picture.lumaStride;
    // The destination already holds the prediction, to which the inverse transform adds the
    // residual.
    u8* const dst = inst.recon.y + QuadrantOffset(quadrant, stride);
    if (inst.mb.transform8x8) {
        dsp.H264Dequant8x8I8(levels, levels, kQuantTables.blocks8x8[inst.mb.qp][false]);
        dsp.H264EncAddiDCT8x8I8(levels, dst, stride);
    } else {
        dsp.H264Dequant8x8(levels, levels, kQuantTables.blocks4x4[inst.mb.qp][false]);
        dsp.H264AddiDCT8x8(levels, dst, stride);
    }
}

void EncodeInterLuma(H264EncInstance& inst) {
    alignas(16) s16 levels[4][64];
    // Two passes, since the total must be known before a quadrant is kept. Costs of 5, 0, 0, 0
    // total 5 and drop everything; 5, 2, 0, 0 total 7 and keep the first quadrant; 4, 4, 4, 4
    // total 16, yet no quadrant reaches 5, so none is kept.
    s32 costs[4], total = 0;
    for (s32 quadrant = 0; quadrant < 4; ++quadrant) {
        costs[quadrant] = QuantiseInterQuadrant(inst, quadrant, levels[quadrant]);
        total += costs[quadrant];
    }
    for (s32 quadrant = 0; quadrant < 4; ++quadrant) {
        if (total >= kLumaWorthCoding && costs[quadrant] >= kQuadrantWorthCoding) {
            inst.mb.cbpLuma |= 1u << quadrant;
            ReconstructInterQuadrant(inst, quadrant, levels[quadrant]);
        } else {
            // The scan may have counted levels that are now dropped. The samples need no work, as
            // the prediction is already in place.
            SetCounts(QuadrantCounts(inst.mb, quadrant), 0);
        }
    }
}

void EncodeMB16x16Luma(H264EncInstance& inst) {
    // Comes first because the kernels add to the destination, and a quadrant without levels simply
    // keeps these samples.
    CopyPlane(inst.mb.lumaPred.samples, inst.mb.lumaPred.stride, inst.recon.y, inst.picture.lumaStride, 16, 16);
    if (inst.mb.mbType == kI16x16)
        EncodeIntra16x16Luma(inst);
    else
        EncodeInterLuma(inst);
}

// From the coefficients of a plane and its transformed DC coefficients.
void EncodeChromaPlane(H264EncInstance& inst, s32 plane, s16* levels, s16* dc) {
    const H264EncKernelTable& dsp = H264EncDspTable;
    H264EncMBContext& mb = inst.mb;
    const s32 qp = h264::kChromaQp[mb.qp];
    const Quantiser4x4& quantiser = kQuantTables.blocks4x4[qp][IsIntra(mb.mbType)];
    u8* const dst = plane ? inst.recon.v : inst.recon.u;
    CopyPlane(mb.chromaPred + 8 * plane, 16, dst, inst.picture.chromaStride, 8, 8);

    u8* const counts = mb.nzCache + kChromaInCache[plane];
    const bool hasDc = !dsp.H264DCQuant2x2(dc, quantiser);
    // The scan runs only if quantising left something. Levels that cost less than 4 are treated as
    // absent, and their counts are cleared below.
    const bool hasAc = !dsp.H264Quant8x8(levels, kQuantTables.acOnly[qp][IsIntra(mb.mbType)]) &&
                       ScanArea(inst.picture, levels, 1, mb.chromaLevels[plane], counts) >= kChromaWorthCoding;
    if (!hasAc) SetCounts(counts, 0);
    if (!hasAc && !hasDc) return;

    if (hasDc) mb.codedDc |= kCodedCbDc << plane;
    // The value covers both planes: 1 for DC alone, 2 once AC is present. The maximum keeps a 2
    // from the first plane when the second has only DC.
    mb.cbpChroma = std::max(mb.cbpChroma, hasAc ? 2u : 1u);
    // The levels are taken out before dc is transformed and dequantised in place for the
    // reconstruction.
    dsp.ScanZigzag2x2(mb.chromaDcLevels[plane], dc);
    dsp.Hadamard2x2(dc);
    H264DCDequant2x2_c(dc, dc, quantiser);
    ReconstructWithDc(levels, hasAc, dc, quantiser, dst, inst.picture.chromaStride);
}

void EncodeMB8x8Chroma(H264EncInstance& inst) {
    alignas(16) s16 coeff[2 * 64], dc[2 * 4];
    for (s32 plane = 0; plane < 2; ++plane)
        H264EncDspTable.H264SubDCT8x8(inst.sourceChroma + 8 * plane, 16, inst.mb.chromaPred + 8 * plane, 16,
                                      coeff + 64 * plane);
    // Collects the DC coefficients of both planes at once, four for each, so both must be
    // transformed before and neither may be quantised yet.
    H264EncDspTable.Hadamard2x2UV(coeff, dc);
    for (s32 plane = 0; plane < 2; ++plane)
        EncodeChromaPlane(inst, plane, coeff + 64 * plane, dc + 4 * plane);
}

}  // namespace

void TransInterEncodeMB16x16(H264EncInstance& inst) {
    H264EncMBContext& mb = inst.mb;
    // The steps below merely set bits or raise these values, so leftovers of the previous
    // macroblock would survive without this.
    mb.cbpLuma = mb.cbpChroma = mb.codedDc = 0;
    // Clears the border along with the macroblock's own counts, so neighbours' counts have to be
    // loaded after this function. Blocks that are not scanned rely on these zeros.
    std::memset(mb.nzCache, 0, sizeof(mb.nzCache));
    if (IsIntraNxN(mb.mbType))
        EncodeMB16x16LumaI4x4(inst);
    else
        EncodeMB16x16Luma(inst);
    EncodeMB8x8Chroma(inst);
}

}  // namespace orv::h264enc
