// The coding quadtree and its coding units, up to their prediction units and transform trees.
#include "common/base/copy_plane.h"
#include "h265dec/source/common/ctu.h"

namespace orv::h265dec {
namespace {

// How many of the left and upper neighbours meet a condition.
template <class Condition>
s32 CountNeighbours(const H265DecContext& context, Place part, Condition condition) {
    const Neighbour left = H265DecGetPULeft(context, part), above = H265DecGetPUAbove(context, part);
    // The single & evaluates both sides, so PartAt must yield a readable part even for a neighbour
    // that is not available; its answer is then masked out. The result is 0, 1 or 2.
    return (left.available & condition(PartAt(context, left))) + (above.available & condition(PartAt(context, above)));
}

s32 H265DecGetCtxSplitFlag(const H265DecContext& context, Place first, s32 depth) {
    // A neighbour counts when it was split further than this square. At depth 1, with depth 2 on
    // the left and depth 1 above, the second of the three contexts is used.
    return kCtxSplitCuFlag +
           CountNeighbours(context, first, [depth](const H265DecPart& part) { return part.depth > depth; });
}

s32 H265DecGetCtxSkipFlag(const H265DecContext& context, Place first) {
    return kCtxCuSkipFlag + CountNeighbours(context, first, [](const H265DecPart& part) { return part.skipped; });
}

// A square that reaches beyond the picture is split without a flag.
bool h265SplitCodingUnitFlagDecode(H265DecContext& context, s32 x, s32 y, s32 depth) {
    const H265DecGeometry& geometry = context.tSps.geometry;
    const s32 log2Size = geometry.log2CtbSize - depth, size = 1 << log2Size;
    // This test comes first: the smallest size is never split and has no flag.
    if (log2Size == context.tSps.log2MinCbSize) return false;
    // With a width of 1912, a 32x32 square at x = 1888 ends at 1920 and is split, and so is the
    // 16x16 one at 1904. The 8x8 one at 1904 ends at 1912 and fits.
    if (x + size > geometry.picWidth || y + size > geometry.picHeight) return true;
    return GetCabacBin(context, H265DecGetCtxSplitFlag(context, {x, y}, depth));
}

bool H265SkipFlagDecode(H265DecContext& context) {
    return context.tHeader.sliceType != kSliceI &&
           GetCabacBin(context, H265DecGetCtxSkipFlag(context, {context.cu.x, context.cu.y}));
}

// True for intra.
bool H265DecDecodePredMode(H265DecContext& context) {
    return context.tHeader.sliceType == kSliceI || GetCabacBin(context, kCtxPredModeFlag);
}

PartMode H265PartModeDecode(H265DecContext& context) {
    const H265DecCodingUnit& cu = context.cu;
    const bool smallest = cu.log2Size == context.tSps.log2MinCbSize;
    // Intra units above the smallest size have no bin here, so the left operand must settle them
    // before one is read. For the others a first bin of 1 means undivided.
    if ((cu.intra && !smallest) || GetCabacBin(context, kCtxPartMode)) return kPart2Nx2N;
    if (cu.intra) return kPartNxN;
    const bool rows = GetCabacBin(context, kCtxPartMode + 1);
    const PartMode halves = rows ? kPart2NxN : kPartNx2N;
    if (smallest) {
        const bool mayBeQuarters = !rows && cu.log2Size > 3;  // there are no inter units of 4x4
        // A third bin exists only for the smallest units above 8x8 whose second bin was 0. There 1
        // keeps the two halves and 0 means quarters.
        return mayBeQuarters && !GetCabacBin(context, kCtxPartMode + 2) ? kPartNxN : halves;
    }
    // Without asymmetric partitions the halves are final and no bin is read. With them, a bin of 1
    // keeps equal halves.
    if (!context.tSps.ampEnabled || GetCabacBin(context, kCtxPartMode + 3)) return halves;
    // The bypass bin is added to the enumerator, so the two unequal forms of each direction must
    // stay neighbours in PartMode. The bins 0, 1, 0, 1 give the one right after kPart2NxnU.
    return static_cast<PartMode>((rows ? kPart2NxnU : kPartnLx2N) + GetCabacBypass(context));
}

// Outside the CTU the last CU's QP stands in, in both of these.
s32 H265DecGetQpMinCuLeft(const H265DecContext& context, Place part) {
    return H265DecIsZeroCol(context, part) ? context.qp
                                           : context.tTables.ps8Qp[BlockIndex(context, part.x - 1, part.y)];
}

s32 H265DecGetQpMinCuAbove(const H265DecContext& context, Place part) {
    return H265DecIsZeroRow(context, part) ? context.qp
                                           : context.tTables.ps8Qp[BlockIndex(context, part.x, part.y - 1)];
}

// The QP predicted for the quantisation group that starts here.
s32 H265DecGetRefQP(const H265DecContext& context, Place part) {
    // The average rounds up: 30 and 33 give 32.
    return (H265DecGetQpMinCuLeft(context, part) + H265DecGetQpMinCuAbove(context, part) + 1) >> 1;
}

void StoreIntraPart(H265DecContext& context, const Block& block, s32 mode) {
    // The depth is stored with the mode because later units compare it when they choose the
    // context of their split flag.
    H265DecPart part;
    part.intraMode = static_cast<u8>(mode);
    part.depth = static_cast<u8>(context.cu.depth);
    H265DecSetSubPart(context, block, part);
}

// The three most probable modes. A neighbour in the CTU above counts as DC.
std::array<s32, 3> GetIntraDirLumaPredictor(const H265DecContext& context, Place part) {
    const Neighbour left = H265DecGetPULeft(context, part), above = H265DecGetPUAbove(context, part);
    // Above, only the CTU row is tested: inside the CTU the part above has been decoded before
    // this one, so it can be read without asking for availability.
    return MostProbableModes(left.available ? PartAt(context, left).intraMode : s32{kIntraDc},
                             H265DecIsZeroRow(context, part) ? s32{kIntraDc} : PartAt(context, above).intraMode);
}

// The mode that is `index`-th among those that are not probable.
s32 RemainingMode(s32 index, const std::array<s32, 3>& probable) {
    const auto [a, b, c] = probable;
    const s32 lowest = std::min({a, b, c}), highest = std::max({a, b, c});
    const s32 middle = a + b + c - lowest - highest;
    // The ascending order is essential, since each step may lift the index onto the next probable
    // mode. Index 0 with probable modes 0, 1 and 26 goes to 1, then to 2, and stays there. In
    // descending order it would end at 1, which is itself probable.
    for (const s32 mode : {lowest, middle, highest})
        index += index >= mode;
    return index;
}

void DecodePUIntraDirModeLuma(H265DecContext& context) {
    H265DecCodingUnit& cu = context.cu;
    const bool quarters = cu.partMode == kPartNxN;
    const s32 count = quarters ? 4 : 1, size = 1 << (cu.log2Size - quarters);
    bool isProbable[4];
    // The stream holds the flags of all parts before the first mode, so they need a loop of their
    // own.
    for (s32 i = 0; i < count; ++i)
        isProbable[i] = GetCabacBin(context, kCtxPrevIntraLumaPredFlag);
    for (s32 i = 0; i < count; ++i) {
        const Block block = {cu.x + (i & 1) * size, cu.y + (i >> 1) * size, size, size};
        const std::array<s32, 3> probable = GetIntraDirLumaPredictor(context, {block.x, block.y});
        const s32 mode = isProbable[i] ? probable[GetBypassUnary(context, 0, 2)]
                                       : RemainingMode(GetCabacBypassBits(context, 5), probable);
        // Filling up to the end gives an undivided unit the same mode in all entries; with
        // quarters, later rounds overwrite the rest.
        std::fill(cu.lumaModes + i, std::end(cu.lumaModes), static_cast<u8>(mode));
        // Must happen before the next round, as a quarter takes its probable modes from the
        // quarters to its left and above.
        StoreIntraPart(context, block, mode);
    }
}

void DecodePUIntraDirModeChroma(H265DecContext& context) {
    constexpr u8 kModes[4] = {kIntraPlanar, kIntraVertical, kIntraHorizontal, kIntraDc}, kInPlaceOfLumaMode = 34;
    H265DecCodingUnit& cu = context.cu;
    // Needs the luma modes to be decoded already. A bin of 0 keeps the mode of the first luma
    // part.
    cu.chromaMode = cu.lumaModes[0];
    if (!GetCabacBin(context, kCtxIntraChromaPredMode)) return;
    const u8 mode = kModes[GetCabacBypassBits(context, 2)];
    // A listed mode equal to the luma mode would only repeat what the first bin can already say,
    // so that choice stands for mode 34 instead.
    cu.chromaMode = mode == cu.lumaModes[0] ? kInPlaceOfLumaMode : mode;
}

bool DecodePcmFlag(H265DecContext& context) {
    const H265DecSPS& sps = context.tSps;
    // The flag is read last, and only if all conditions hold, because otherwise it is not in the
    // stream.
    return sps.pcmEnabled && context.cu.partMode == kPart2Nx2N && context.cu.log2Size >= sps.log2MinPcmCbSize &&
           context.cu.log2Size <= sps.log2MaxPcmCbSize && GetCabacTerminate(context);
}

// The samples stand between two arithmetic codes.
void H265DecIPCMRec(H265DecContext& context) {
    const H265DecCodingUnit& cu = context.cu;
    // Raw bits are read from here on: for an 8x8 unit 64 luma samples, then 16 for each chroma
    // plane.
    BitReader reader = BehindArithmeticCode(context.tCabac);
    for (s32 plane = 0; plane < 3; ++plane) {
        const s32 shift = plane > 0, size = 1 << (cu.log2Size - shift);
        const s32 bits = plane == 0 ? context.tSps.pcmBitDepthLuma : context.tSps.pcmBitDepthChroma;
        for (s32 y = 0; y < size; ++y) {
            u8* const line = context.ptPicture->Sample(plane, cu.x >> shift, (cu.y >> shift) + y);
            // Shorter samples are moved to the top of the byte: 31 in 5 bits becomes 248.
            for (s32 x = 0; x < size; ++x)
                line[x] = static_cast<u8>(reader.Bits(bits) << (8 - bits));
        }
    }
    context.damaged |= reader.Overrun();
    // Arithmetic decoding resumes right behind the samples, so the reader must have consumed all
    // three planes by now.
    InitCabacDecoder(context.tCabac, reader);
}

void StoreKind(H265DecContext& context, H265DecBlockKind kind) {
    const H265DecCodingUnit& cu = context.cu;
    // CopyUnfilteredBlocks relies on this table, so its answers are only meaningful when
    // keepsKinds is set.
    if (context.keepsKinds) H265DecSetSubPartS8(context, context.tTables.pu8Kind, cu.x, cu.y, cu.log2Size, kind);
}

void DecodeIntraUnit(H265DecContext& context) {
    const s32 size = 1 << context.cu.log2Size;
    const Block block = {context.cu.x, context.cu.y, size, size};
    H265DecCompressMotion(context, block, {});
    if (DecodePcmFlag(context)) {
        StoreKind(context, context.tSps.pcmLoopFilterDisabled ? kBlockUnfiltered : kBlockIntra);
        // PCM units have no mode of their own, but later neighbours look one up here. Their edges
        // are also marked here, because the transform tree is not run for them.
        StoreIntraPart(context, block, kIntraDc);
        SetEdgefilterTU(context, block.x, block.y, size, H265DecDeblockEdgeMaps::kIntra);
        return H265DecIPCMRec(context);
    }
    StoreKind(context, kBlockIntra);
    DecodePUIntraDirModeLuma(context);
    DecodePUIntraDirModeChroma(context);
    DecodeTranformTree(context);
}

// A whole CU that is merged and not skipped has a residual for sure.
void H265DecDecodeInterTexture(H265DecContext& context, bool merged) {
    // For a merged, undivided unit the flag is not in the stream, so the left operand must come
    // first. When the flag is 0, no transform tree follows.
    if ((merged && context.cu.partMode == kPart2Nx2N) || GetCabacBin(context, kCtxRqtRootCbf))
        DecodeTranformTree(context);
}

void H265DecReconInter(H265DecContext& context) {
    StoreKind(context, kBlockInter);
    // Prediction writes the picture and the residual is added to it there, so this must come
    // before the texture.
    const bool merged = H265DecDecodePUWise(context);
    if (!context.cu.skipped) H265DecDecodeInterTexture(context, merged);
}

// Makes a square of the CTU the current CU.
void H265DecCopySubCU(H265DecContext& context, s32 x, s32 y, s32 depth) {
    H265DecCodingUnit& cu = context.cu;
    cu.x = x;
    cu.y = y;
    cu.log2Size = context.tSps.geometry.log2CtbSize - depth;
    cu.depth = depth;
}

// Without QP deltas the whole CTU has got the slice's QP already.
void H265DecFinishDecodeCU(H265DecContext& context) {
    const H265DecCodingUnit& cu = context.cu;
    // Stored after the unit is decoded, since a delta in its transform tree may still change
    // context.qp. Later groups predict their QP from this table.
    if (context.tPps.cuQpDeltaEnabled)
        H265DecSetSubPartS8(context, context.tTables.ps8Qp, cu.x, cu.y, cu.log2Size, context.qp);
}

void DecodeCodingUnit(H265DecContext& context, s32 x, s32 y, s32 depth) {
    // The position has to be set first, as the context of the skip flag depends on it. Likewise
    // `intra` must be known before the partition mode is read.
    H265DecCopySubCU(context, x, y, depth);
    H265DecCodingUnit& cu = context.cu;
    cu.skipped = H265SkipFlagDecode(context);
    cu.intra = !cu.skipped && H265DecDecodePredMode(context);
    cu.partMode = cu.skipped ? kPart2Nx2N : H265PartModeDecode(context);
    if (cu.intra)
        DecodeIntraUnit(context);
    else
        H265DecReconInter(context);
    H265DecFinishDecodeCU(context);
}

}  // namespace

void H265DecDecodeCU(H265DecContext& context, s32 x, s32 y, s32 depth) {
    const H265DecGeometry& geometry = context.tSps.geometry;
    const s32 size = geometry.CtbSize() >> depth, groupDepth = context.tPps.diffCuQpDeltaDepth;
    const bool split = h265SplitCodingUnitFlagDecode(context, x, y, depth);
    // A group starts at the group depth, or earlier with a unit that is larger than a group. With
    // 64x64 CTUs and a group depth of 1, an undivided CTU is one group, while four 16x16 units in
    // a 32x32 square share one prediction.
    if (depth == groupDepth || (depth < groupDepth && !split)) {
        context.H265DecQuantGroupFlag = context.tPps.cuQpDeltaEnabled;
        // context.qp still holds the QP of the last unit of the previous group, which the
        // prediction may fall back on, so this must run before any unit of the new group.
        context.qp = H265DecGetRefQP(context, {x, y});
    }
    if (!split) return DecodeCodingUnit(context, x, y, depth);
    for (s32 i = 0; i < 4; ++i) {
        const s32 left = x + (i & 1) * size / 2, top = y + (i >> 1) * size / 2;
        // Squares that start outside the picture have nothing in the stream and are passed over.
        // Those that only cross its border are entered and split further.
        if (left < geometry.picWidth && top < geometry.picHeight) H265DecDecodeCU(context, left, top, depth + 1);
    }
}

void CopyUnfilteredBlocks(H265DecContext& context, s32 plane, const Block& area, u8* saved, PcmCopy direction) {
    const s32 shift = plane > 0, size = 8 >> shift;
    const ptrdiff_t stride = context.ptPicture->Stride(plane);
    // The area is given in luma samples for every plane. `saved` moves on for blocks that are not
    // copied too, so saving and restoring find the same places if they get the same plane and
    // area. A 64x64 area thus needs 4096 bytes for luma and 1024 for a chroma plane.
    for (s32 y = area.y; y < area.y + area.height; y += 8)
        for (s32 x = area.x; x < area.x + area.width; x += 8, saved += size * size) {
            if (context.tTables.pu8Kind[BlockIndex(context, x, y)] != kBlockUnfiltered) continue;
            u8* const samples = context.ptPicture->Sample(plane, x >> shift, y >> shift);
            if (direction == PcmCopy::kSave)
                CopyPlane(samples, stride, saved, size, size, size);
            else
                CopyPlane(saved, size, samples, stride, size, size);
        }
}

}  // namespace orv::h265dec
