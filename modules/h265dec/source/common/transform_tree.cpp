// The transform tree of a coding unit: each block is predicted, if intra, and gets its residual as soon as it is read.
#include "common/h265/scans.h"
#include "h265dec/source/common/ctu.h"

namespace orv::h265dec {
namespace {

// Walks the transform tree of a coding unit depth first, and rebuilds each block in the picture
// while its flags and levels are being read. DecodeTranformTree sets the smallest block size and
// starts at the whole unit; DecodeTransformUnit recurses, with luma before chroma in each node.
// Intra and inter blocks meet in ReadAndAddResidual, which has the levels read into
// H265DecDequantScratch, transformed, added to the picture and cleared again. The order is fixed
// twice over: by the bitstream, and by intra prediction, which uses the samples of blocks finished
// before.
constexpr u32 kCbCoded = 1, kCrCoded = 2;  // also the numbers of their planes

// The place and size are in luma samples, for chroma too. chromaCoded holds the parent's flags
// until DecodeTransformUnit has read the node's own.
struct Node {
    s32 x, y, log2Size, depth;
    u32 chromaCoded;
};

void DecodeCUQPDeltaAbs(H265DecContext& context) {
    constexpr s32 kPrefixBins = 5, kQps = 52;
    s32 delta = 0;
    // The first bin has a model of its own, and the other four share the second.
    while (delta < kPrefixBins && GetCabacBin(context, kCtxCuQpDeltaAbs + (delta > 0)))
        ++delta;
    // Five ones mean that the rest follows as an Exp-Golomb code: a magnitude of 7 is five ones
    // and a rest of 2.
    if (delta == kPrefixBins) delta += static_cast<s32>(CabacReader(context.tCabac).BypassExpGolomb(0));
    if (delta != 0) delta = GetCabacBypassSign(context, delta);
    // Cleared even for a delta of zero, so that later blocks don't read another one until the flag
    // is set again.
    context.H265DecQuantGroupFlag = false;
    // Deltas run from -26 to 25. The qp wraps around within 0 to 51: 50 with a delta of 5 gives
    // 107 % 52 = 3. Adding kQps first keeps the dividend from being negative, as 2 with a delta of
    // -5 gives 49.
    if (delta < -kQps / 2 || delta >= kQps / 2)
        context.damaged = true;
    else
        context.qp = (context.qp + delta + kQps) % kQps;
}

// The clip keeps the table index in range: a qp of 51 with an offset of 12 gives 63 and reads
// entry 57.
s32 H265DecGetQPforQuantChroma(s32 qp, s32 offset) {
    return kChromaQp[Clip3(0, 57, qp + offset)];
}

// In the samples of its plane.
struct TransformBlock {
    s32 plane, x, y, log2Size;
};

// In place of the mode, for all blocks but the luma blocks of intra CUs.
constexpr s32 H265DecIntraModeNone = 0xFFFF;

// These two transform the levels just read, which the reader has scaled, add the residual, and clear the levels.
void H265DecIDequantTrans(H265DecContext& context, u8* dst, ptrdiff_t stride, s32 log2Size, s32 extent, s32 intraMode) {
    const H265DecKernelTable& table = H265DecDspTable;
    s16* const coefficients = context.H265DecDequantScratch;
    // The sine transform is for intra luma blocks of 4x4. Chroma and inter blocks arrive with
    // H265DecIntraModeNone and get the cosine transform.
    if (log2Size == 2) {
        (intraMode == H265DecIntraModeNone ? table.H265DecPartialButterflyInverse4 : table.H265DecFastInverseDst)(
            dst, stride, coefficients, extent);
        std::fill_n(coefficients, 16, s16{0});
        return;
    }
    ResidualKernel* const kernel = log2Size == 3   ? table.H265DecPartialButterflyInverse8
                                   : log2Size == 4 ? table.H265DecPartialButterflyInverse16
                                                   : table.H265DecPartialButterflyInverse32;
    kernel(dst, stride, coefficients, extent);
    // Rows from `extent` on have no levels, so an extent of 8 in a 32x32 block clears 256 words of
    // 1024. The reader stores just the levels that are not zero and relies on finding zeros
    // everywhere else.
    std::fill_n(coefficients, extent << log2Size, s16{0});
}

// Takes no size, since the flag for it is read for 4x4 blocks alone.
void H265DecIDequantTransSkip(H265DecContext& context, u8* dst, ptrdiff_t stride) {
    H265DecDspTable.H265DecITransformSkip4(dst, stride, context.H265DecDequantScratch, 4);
    std::fill_n(context.H265DecDequantScratch, 16, s16{0});
}

[[gnu::always_inline]] inline void ReadAndAddResidual(H265DecContext& context, const TransformBlock& block,
                                                      s32 scanIndex, s32 intraMode) {
    const auto [plane, x, y, log2Size] = block;
    // The reader scales the levels as it stores them, so the qp has to be final here, with any
    // delta already added.
    const s32 qp =
        plane == 0 ? context.qp : H265DecGetQPforQuantChroma(context.qp, context.tHeader.chromaQpOffset[plane - 1]);
    const Residual residual = DecodeResidualCoeffNxN(context, plane, log2Size, scanIndex, qp);
    u8* const dst = context.ptPicture->Sample(plane, x, y);
    const ptrdiff_t stride = context.ptPicture->Stride(plane);
    if (residual.transformSkipped)
        H265DecIDequantTransSkip(context, dst, stride);
    else
        H265DecIDequantTrans(context, dst, stride, log2Size, residual.extent, intraMode);
}

void H265DecInterInvtransformNxN(H265DecContext& context, const TransformBlock& block) {
    ReadAndAddResidual(context, block, kScanDiagonal, H265DecIntraModeNone);
}

// Small blocks are scanned across the direction of their prediction.
s32 IntraScan(const TransformBlock& block, s32 mode) {
    // Luma blocks up to 8x8 and chroma blocks of 4x4, in samples of their own plane, go on to the
    // test of the mode.
    if (block.log2Size > (block.plane == 0 ? 3 : 2)) return kScanDiagonal;
    // With the standard's mode numbers, 10 for horizontal and 26 for vertical, modes 6 to 14 get
    // the vertical scan and 22 to 30 the horizontal one.
    if (std::abs(mode - kIntraHorizontal) <= 4) return kScanVertical;
    return std::abs(mode - kIntraVertical) <= 4 ? kScanHorizontal : kScanDiagonal;
}

void H265DecIntraInvtransformNxN(H265DecContext& context, const TransformBlock& block, s32 mode) {
    ReadAndAddResidual(context, block, IntraScan(block, mode), block.plane == 0 ? mode : H265DecIntraModeNone);
}

void H265DecIntraRecLumaBlk(H265DecContext& context, const Node& node, bool coded) {
    const s32 log2Half = context.cu.log2Size - 1;
    // Picks the mode by the quarter of the CU that the node lies in. In an 8x8 CU at x = 8, a node
    // at x = 12 gives 12 >> 2 & 1 = 1. Nodes of an undivided CU do the same, so all four entries
    // have to be filled.
    const s32 mode = context.cu.lumaModes[(node.x >> log2Half & 1) + 2 * (node.y >> log2Half & 1)];
    // Runs without a residual too, and before it, because the residual is added to the predicted
    // samples in the picture.
    H265DecIntraPredLuma(context, node.x, node.y, node.log2Size, mode);
    SetEdgefilterTU(context, node.x, node.y, 1 << node.log2Size, H265DecDeblockEdgeMaps::kIntra);
    if (coded) H265DecIntraInvtransformNxN(context, {0, node.x, node.y, node.log2Size}, mode);
}

TransformBlock ChromaBlock(const Node& node, s32 plane) {
    return {plane, node.x >> 1, node.y >> 1, node.log2Size - 1};
}

void H265DecIntraRecChromaBlk(H265DecContext& context, const Node& node) {
    H265DecIntraPredChroma(context, node.x, node.y, node.log2Size, context.cu.chromaMode);
    // The plane number doubles as its bit in chromaCoded: 1 for Cb, 2 for Cr.
    for (s32 plane = 1; plane < 3; ++plane)
        if (node.chromaCoded & plane)
            H265DecIntraInvtransformNxN(context, ChromaBlock(node, plane), context.cu.chromaMode);
}

void DecodeChromaBlocks(H265DecContext& context, const Node& node) {
    // Intra chroma has to be predicted even if neither plane has levels.
    if (context.cu.intra) return H265DecIntraRecChromaBlk(context, node);
    for (s32 plane = 1; plane < 3; ++plane)
        if (node.chromaCoded & plane) H265DecInterInvtransformNxN(context, ChromaBlock(node, plane));
}

void DecodeLumaBlock(H265DecContext& context, const Node& node) {
    // An inter CU that gets here has some residual. If its undivided root has no chroma levels,
    // they must be luma, and no flag is sent.
    const bool implied = !context.cu.intra && node.depth == 0 && node.chromaCoded == 0;
    const bool coded = implied || GetCabacBin(context, kCtxCbfLuma + (node.depth == 0));
    // Chroma levels alone also bring a delta. It stands before the levels of the first block, as
    // they are scaled with the new qp.
    if (context.H265DecQuantGroupFlag && (coded || node.chromaCoded)) DecodeCUQPDeltaAbs(context);
    if (context.cu.intra) return H265DecIntraRecLumaBlk(context, node, coded);
    if (!coded) return;
    SetEdgefilterTU(context, node.x, node.y, 1 << node.log2Size, H265DecDeblockEdgeMaps::kWeak);
    H265DecInterInvtransformNxN(context, {0, node.x, node.y, node.log2Size});
}

// Four intra units have a block each; so have inter units where the SPS allows no other split.
bool SplitsWithoutFlag(const H265DecSPS& sps, const H265DecCodingUnit& cu) {
    return cu.partMode != kPart2Nx2N && (cu.intra || sps.maxTrDepthInter == 0);
}

s32 H265DecGetQuadtreeTULog2MinSizeInCU(const H265DecSPS& sps, const H265DecCodingUnit& cu) {
    // A split without a flag is one level on top of what the SPS allows: an intra CU of 8x8 in
    // four parts with a depth of 0 still gets down to 3 - 1 = 2, blocks of 4x4.
    const s32 depth = (cu.intra ? sps.maxTrDepthIntra : sps.maxTrDepthInter) + SplitsWithoutFlag(sps, cu);
    return Clip3(sps.log2MinTbSize, sps.log2MaxTbSize, cu.log2Size - depth);
}

bool DecodeSplit(H265DecContext& context, const Node& node) {
    // Comes before the implied splits, so the smallest size wins over them.
    if (node.log2Size == context.cu.log2MinTuSize) return false;
    if (node.log2Size > context.tSps.log2MaxTbSize) return true;
    if (node.depth == 0 && SplitsWithoutFlag(context.tSps, context.cu)) return true;
    // The model depends on the size: 0 for 32x32, 1 for 16x16 and 2 for 8x8.
    return GetCabacBin(context, kCtxSplitTransformFlag + 5 - node.log2Size);
}

// A node of at least 8x8, which comes with its parent's chroma flags.
void DecodeTransformUnit(H265DecContext& context, Node node) {
    const bool split = DecodeSplit(context, node);
    // A flag is read only where the parent's was set, so a cleared bit spares the whole subtree
    // from reading it. The root is given both bits.
    for (const u32 bit : {kCbCoded, kCrCoded})
        if ((node.chromaCoded & bit) && !GetCabacBin(context, kCtxCbfChroma + node.depth)) node.chromaCoded ^= bit;
    const s32 half = 1 << (node.log2Size - 1);
    if (!split) DecodeLumaBlock(context, node);
    for (s32 i = 0; split && i < 4; ++i) {
        const Node child = {node.x + (i & 1) * half, node.y + (i >> 1) * half, node.log2Size - 1, node.depth + 1,
                            node.chromaCoded};
        // Blocks of 4x4 have neither a split flag nor chroma flags. They keep the parent's bits,
        // which still decide whether a qp delta is read.
        if (child.log2Size == 2)
            DecodeLumaBlock(context, child);
        else
            DecodeTransformUnit(context, child);
    }
    // Four luma blocks of 4x4 share their chroma blocks.
    if (!split || node.log2Size == 3) DecodeChromaBlocks(context, node);
}

}  // namespace

void DecodeTranformTree(H265DecContext& context) {
    // DecodeSplit compares with this, so it has to be set before the walk begins.
    context.cu.log2MinTuSize = H265DecGetQuadtreeTULog2MinSizeInCU(context.tSps, context.cu);
    DecodeTransformUnit(context, {context.cu.x, context.cu.y, context.cu.log2Size, 0, kCbCoded | kCrCoded});
}

}  // namespace orv::h265dec
