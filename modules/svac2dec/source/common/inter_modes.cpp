// The modes, vectors and interpolation filter of inter blocks.
#include "svac2dec/include/block_layer.h"

namespace orv::svac2dec {
namespace {

// Which components of a difference are coded
enum MvJoint : s32 { kJointBoth, kJointColumn, kJointRow, kJointNone };

// In eighths. Classes 0 and 1 span two samples each, every later one twice as many as the one before.
s32 SVAC2DecGetMVMag(s32 mvClass, s32 offset) {
    // Class 1 starts at 16 eighths, class 2 at 32 and class 3 at 64, that is at 2, 4 and 8
    // samples.
    return (mvClass == 0 ? 0 : 8 << mvClass) + offset;
}

// The parts are read in the order of the stream: sign, class, whole samples, quarters, eighth.
// Class 2 with both bits set gives 3 samples; with one quarter and eighth 0 the offset is 24 + 2 =
// 26, and the magnitude 32 + 26 + 1 = 59 eighths.
s32 SVAC2ReadMVComponent(SVAC2DecReader& reader, const MvComponentProbs& probs, bool highPrecision) {
    const bool negative = ReadDigit(reader, probs.u8Sign);
    const s32 mvClass = SVAC2DecReadTree(reader, kMvClassTree, probs.au8Classes);
    s32 samples = mvClass == 0 ? ReadDigit(reader, probs.u8Class0) : 0;
    // A class c above 0 has c bits for the whole samples, lowest first.
    for (s32 i = 0; i < mvClass; ++i)
        samples |= ReadDigit(reader, probs.au8Bits[i]) << i;
    const s32 quarters =
        SVAC2DecReadTree(reader, kMvFractionTree, mvClass == 0 ? probs.au8Class0Fraction[samples] : probs.au8Fraction);
    // Without high precision the 1 here and the 1 added below make the magnitude even, so the
    // vector stays on quarters.
    const s32 eighth = highPrecision ? ReadDigit(reader, mvClass == 0 ? probs.u8Class0Hp : probs.u8Hp) : 1;
    // The added 1 makes the smallest magnitude 1; a component of zero is expressed by the joint
    // instead.
    const s32 magnitude = SVAC2DecGetMVMag(mvClass, 8 * samples + 2 * quarters + eighth) + 1;
    return negative ? -magnitude : magnitude;
}

MotionVector AddDifference(SVAC2DecContext& context, MotionVector base, const s8* jointTree) {
    SVAC2DecReader& reader = context.tBlock.tReader;
    const MvProbs& probs = context.tProbs.tMv;
    const s32 joint = SVAC2DecReadTree(reader, jointTree, probs.au8Joints);
    // The picture's flag is not enough: the base vector also decides whether the eighth is in the
    // stream.
    const bool highPrecision = context.tPps.u8HighPrecisionMv && SVAC2DecUseMVHP(base);
    s32 row = base.row, column = base.column;
    // The row is read before the column, an order the stream dictates.
    if (joint == kJointBoth || joint == kJointRow)
        row += SVAC2ReadMVComponent(reader, probs.atComponent[0], highPrecision);
    if (joint == kJointBoth || joint == kJointColumn)
        column += SVAC2ReadMVComponent(reader, probs.atComponent[1], highPrecision);
    constexpr s32 kLimit = (1 << 14) - 1;
    // The sums are made in 32 bits and checked before they are narrowed. Valid components run from
    // -16383 to 16382.
    const auto isValid = [](s32 component) { return component >= -kLimit && component < kLimit; };
    if (isValid(row) && isValid(column)) return {static_cast<s16>(row), static_cast<s16>(column)};
    // Decoding goes on with a zero vector, and the flag records that the block is damaged.
    context.tBlock.bCorrupted = true;
    return {};
}

// A block with a single vector has no code for a difference of zero: it would be NEAREST.
MotionVector SVAC2DecReadMV(SVAC2DecContext& context, MotionVector base) {
    // Leaves are negated joints: the first branch gives kJointBoth, the second leads to entry 2
    // with column or row. kJointNone has no leaf.
    static constexpr s8 kSingleJointTree[] = {0, 2, -1, -2};
    return AddDifference(context, base, kSingleJointTree);
}

// One of several vectors of a block
MotionVector SVAC2DecReadMV2(SVAC2DecContext& context, MotionVector base) {
    return AddDifference(context, base, kMvJointTree);
}

u8 SVAC2ReadInterMode(SVAC2DecContext& context, s32 ctx) {
    return static_cast<u8>(kModeNearest +
                           SVAC2DecReadTree(context.tBlock.tReader, kInterModeTree, context.tProbs.au8InterMode[ctx]));
}

// The vector of a block or sub-block for its first or second reference
MotionVector ReadVector(SVAC2DecContext& context, s32 mode, s32 subBlock, s32 refIndex) {
    // Returns before the search for candidates, as nothing is read for this mode.
    if (mode == kModeZero) return {};
    const SVAC2DecModeInfo& info = *context.tBlock.ptInfo;
    // A sub-block with a new vector starts from the candidates of the whole block, not from those
    // of the sub-block.
    const MvCandidates candidates = subBlock == kWholeBlock || mode == kModeNew
                                        ? SVAC2DecFindBestRefMvs(context, info.Ref(refIndex), mode == kModeNear)
                                        : SVAC2DecAppendSub8x8MvsForIdx(context, subBlock, refIndex);
    if (mode != kModeNew) return mode == kModeNear ? candidates.near : candidates.nearest;
    // Sub-blocks and compound blocks use the tree that includes a zero difference.
    const bool single = subBlock == kWholeBlock && !info.IsCompound();
    return single ? SVAC2DecReadMV(context, candidates.nearest) : SVAC2DecReadMV2(context, candidates.nearest);
}

void ReadWholeBlock(SVAC2DecContext& context) {
    SVAC2DecModeInfo& info = *context.tBlock.ptInfo;
    info.u8Mode = SVAC2ReadInterMode(context, SVAC2DecInterModeContext(context));
    for (s32 i = 0; i < info.RefCount(); ++i)
        info.tMotion.atMv[i] = ReadVector(context, info.u8Mode, kWholeBlock, i);
}

void ReadSubBlocks(SVAC2DecContext& context) {
    SVAC2DecModeInfo& info = *context.tBlock.ptInfo;
    const s32 ctx = SVAC2DecInterModeContext(context);
    for (s32 subBlock = 0; subBlock < 4; ++subBlock) {
        // A sub-block that shares its vector with an earlier one reads nothing and copies that
        // entry, which is already filled because the loop goes upwards.
        const s32 coded = info.CodedSubBlock(subBlock);
        if (coded == subBlock) info.u8Mode = SVAC2ReadInterMode(context, ctx);
        for (s32 i = 0; i < info.RefCount(); ++i)
            info.atSubMv[subBlock][i] =
                coded == subBlock ? ReadVector(context, info.u8Mode, subBlock, i) : info.atSubMv[coded][i];
    }
    // The last sub-block stands for the whole block wherever one vector per reference is wanted.
    std::copy_n(info.atSubMv[3], 2, info.tMotion.atMv);
}

// Whether any plane is predicted from between samples. Vectors that the block does not use are zero.
bool SVAC2DecIsInterPNeeded(const SVAC2DecContext& context) {
    const SVAC2DecModeInfo& info = *context.tBlock.ptInfo;
    s32 bits = 0;
    for (s32 i = 0; i < info.RefCount(); ++i) {
        // Scaling makes steps between samples likely even with whole vectors, so the filter is
        // needed whatever the vector.
        if (SVAC2DecIsScaled(context.atRef[info.Ref(i) - 1].tScale)) return true;
        bits |= info.tMotion.atMv[i].row | info.tMotion.atMv[i].column;
        for (const auto& mvs : info.atSubMv)
            bits |= mvs[i].row | mvs[i].column;
    }
    // A component of 16 eighths is two luma samples and one chroma sample, so no plane
    // interpolates. One of 8 is whole in luma but half a sample in chroma, and the filter has to
    // be read.
    return bits & (kPhases - 1);
}

s32 SVAC2DecGetPredContextSwitchableInterp(const SVAC2DecBlockContext& block) {
    constexpr s32 kUnknown = 4;
    const auto filterOf = [](const SVAC2DecModeInfo* info) {
        return info && info->IsInter() ? info->u8InterpFilter : kUnknown;
    };
    // Neighbours that agree give their filter, and a single known one decides alone. If they
    // differ, or both are absent or intra, the context is 4.
    const s32 above = filterOf(block.ptAbove), left = filterOf(block.ptLeft);
    if (left == kUnknown) return above;
    return above == kUnknown || above == left ? left : kUnknown;
}

u8 SVAC2DecReadSwitchableInterpFilter(SVAC2DecContext& context) {
    // Nothing is in the stream in this case, so reading a symbol here would put the reader out of
    // step.
    if (!SVAC2DecIsInterPNeeded(context)) return 0;
    const u8* probs = context.tProbs.au8InterpFilter[SVAC2DecGetPredContextSwitchableInterp(context.tBlock)];
    return static_cast<u8>(SVAC2DecReadTree(context.tBlock.tReader, kInterpFilterTree, probs));
}

}  // namespace

void SVAC2DecReadInterBlockModeInfo(SVAC2DecContext& context) {
    SVAC2DecModeInfo& info = *context.tBlock.ptInfo;
    const SVAC2DecPPS& pps = context.tPps;
    // The references come first, because they decide how many vectors are read and where the
    // candidates come from.
    SVAC2DecReadRefFrames(context);
    if (SVACdecSegfeatureActive(pps.tSegmentation, info.u8SegmentId, kSegSkip))
        info.u8Mode = kModeZero;
    else if (info.HasSubBlocks())
        ReadSubBlocks(context);
    else
        ReadWholeBlock(context);
    // Has to follow the vectors, as SVAC2DecIsInterPNeeded looks at them to tell whether a filter
    // is coded.
    info.u8InterpFilter =
        pps.u8InterpFilter == kSwitchableFilter ? SVAC2DecReadSwitchableInterpFilter(context) : pps.u8InterpFilter;
}

}  // namespace orv::svac2dec
