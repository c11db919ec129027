// The transform tree of a coding unit: each block is predicted, if intra, and gets its residual as soon as it is read.
#include "common/h265/scans.h"
#include "h265dec/source/common/ctu.h"

namespace orv::h265dec {
namespace {

struct Node {
    s32 x, y, log2Size, depth;
    u32 chromaCoded;  // bit 0 Cb, bit 1 Cr
};

void DecodeCUQPDeltaAbs(H265DecContext& context) {
    constexpr s32 kPrefixBins = 5;
    s32 delta = 0;
    while (delta < kPrefixBins && GetCabacBin(context, kCtxCuQpDeltaAbs + (delta > 0)))
        ++delta;
    if (delta == kPrefixBins) delta += static_cast<s32>(CabacReader(context.tCabac).BypassExpGolomb(0));
    if (delta != 0 && GetCabacBypass(context)) delta = -delta;
    context.H265DecQuantGroupFlag = false;
    if (delta < -26 || delta > 25)
        context.damaged = true;
    else
        context.qp = (context.qp + delta + 52) % 52;
}

s32 H265DecGetQPforQuantChroma(s32 qp, s32 offset) {
    return kChromaQp[Clip3(0, 57, qp + offset)];
}

s32 ScanFor(const H265DecCodingUnit& cu, s32 plane, s32 log2Size, s32 mode) {
    if (!cu.intra || log2Size > (plane == 0 ? 3 : 2)) return kScanDiagonal;
    if (std::abs(mode - kIntraHorizontal) <= 4) return kScanVertical;
    return std::abs(mode - kIntraVertical) <= 4 ? kScanHorizontal : kScanDiagonal;
}

// Reads and adds the residual of a block, given in the samples of its plane.
void H265DecIDequantTrans(H265DecContext& context, s32 plane, s32 x, s32 y, s32 log2Size, s32 intraMode) {
    const s32 qp =
        plane == 0 ? context.qp : H265DecGetQPforQuantChroma(context.qp, context.tHeader.chromaQpOffset[plane - 1]);
    const Residual residual =
        DecodeResidualCoeffNxN(context, plane, log2Size, ScanFor(context.cu, plane, log2Size, intraMode), qp);
    const H265DecKernelTable& table = H265DecDspTable;
    ResidualKernel* const bySize[] = {residual.transformSkipped        ? table.H265DecITransformSkip4
                                      : context.cu.intra && plane == 0 ? table.H265DecFastInverseDst
                                                                       : table.H265DecPartialButterflyInverse4,
                                      table.H265DecPartialButterflyInverse8, table.H265DecPartialButterflyInverse16,
                                      table.H265DecPartialButterflyInverse32};
    s16* const coefficients = context.H265DecDequantScratch;
    bySize[log2Size - 2](context.ptPicture->Sample(plane, x, y), context.ptPicture->Stride(plane), coefficients,
                         residual.extent);
    if (log2Size == 2)
        std::fill_n(coefficients, 16, s16{0});
    else
        std::fill_n(coefficients, residual.extent << log2Size, s16{0});
}

void H265DecRecChromaBlk(H265DecContext& context, const Node& node) {
    const H265DecCodingUnit& cu = context.cu;
    if (cu.intra) H265DecIntraPredChroma(context, node.x, node.y, node.log2Size, cu.chromaMode);
    for (s32 plane = 1; plane < 3; ++plane)
        if (node.chromaCoded & plane)
            H265DecIDequantTrans(context, plane, node.x >> 1, node.y >> 1, node.log2Size - 1, cu.chromaMode);
}

void H265DecRecLumaBlk(H265DecContext& context, const Node& node) {
    const H265DecCodingUnit& cu = context.cu;
    const bool implied = !cu.intra && node.depth == 0 && node.chromaCoded == 0;
    const bool coded = implied || GetCabacBin(context, kCtxCbfLuma + (node.depth == 0));
    if (context.H265DecQuantGroupFlag && (coded || node.chromaCoded)) DecodeCUQPDeltaAbs(context);
    s32 mode = 0;
    if (cu.intra) {
        const s32 log2Half = cu.log2Size - 1;
        mode = cu.lumaModes[(node.x >> log2Half & 1) + 2 * (node.y >> log2Half & 1)];
        H265DecIntraPredLuma(context, node.x, node.y, node.log2Size, mode);
    }
    if (cu.intra || coded)
        SetEdgefilterTU(context, node.x, node.y, 1 << node.log2Size,
                        cu.intra ? H265DecDeblockEdgeMaps::kIntra : H265DecDeblockEdgeMaps::kWeak);
    if (coded) H265DecIDequantTrans(context, 0, node.x, node.y, node.log2Size, mode);
}

bool DecodeSplit(H265DecContext& context, const Node& node) {
    const H265DecSPS& sps = context.tSps;
    const H265DecCodingUnit& cu = context.cu;
    const bool partitioned = cu.partMode != kPart2Nx2N;
    const s32 maxDepth = cu.intra ? sps.maxTrDepthIntra + partitioned : sps.maxTrDepthInter;
    if (node.log2Size > sps.log2MaxTbSize) return true;
    if (node.depth == 0 && partitioned && (cu.intra || maxDepth == 0)) return true;
    return node.log2Size > sps.log2MinTbSize && node.depth < maxDepth &&
           GetCabacBin(context, kCtxSplitTransformFlag + 5 - node.log2Size);
}

// A node of at least 8x8, which comes with its parent's chroma flags.
void DecodeTransformUnit(H265DecContext& context, Node node) {
    const bool split = DecodeSplit(context, node);
    for (const u32 bit : {1u, 2u})
        if ((node.chromaCoded & bit) && !GetCabacBin(context, kCtxCbfChroma + node.depth)) node.chromaCoded ^= bit;
    const s32 half = 1 << (node.log2Size - 1);
    if (!split) H265DecRecLumaBlk(context, node);
    for (s32 i = 0; split && i < 4; ++i) {
        const Node child = {node.x + (i & 1) * half, node.y + (i >> 1) * half, node.log2Size - 1, node.depth + 1,
                            node.chromaCoded};
        if (child.log2Size == 2)
            H265DecRecLumaBlk(context, child);
        else
            DecodeTransformUnit(context, child);
    }
    // Four luma blocks of 4x4 share their chroma blocks.
    if (!split || node.log2Size == 3) H265DecRecChromaBlk(context, node);
}

}  // namespace

void DecodeTranformTree(H265DecContext& context) {
    DecodeTransformUnit(context, {context.cu.x, context.cu.y, context.cu.log2Size, 0, 3});
}

}  // namespace orv::h265dec
