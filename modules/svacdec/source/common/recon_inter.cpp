// Inter macroblocks: their prediction from the references, and their residual.
#include <bit>
#include <cstring>

#include "common/base/copy_plane.h"
#include "svacdec/source/common/recon.h"

namespace orv::svacdec {
namespace {

// Chroma lines of the two fields lie a quarter of a line apart from where their luma lines are.
s32 ParityOffset(const SVACDecRefPicEntry& picture, const SVACDecRefPicEntry& ref) {
    // The result is in eighths of a chroma line, the unit a luma vector has once chroma is half as
    // high. Equal structures give 0, a difference of one gives 2 eighths.
    return 2 * (picture.l32PicStructure - ref.l32PicStructure);
}

// Works in place on the finished prediction, so it has to run before the residual is added.
void Weight(const SVACDecRefPicEntry& picture, const SVACDecWeight& weight, s32 size, u8* luma, u8* u, u8* v) {
    const auto apply = SVACDecDspTable.SVACDecWeightedPred;
    apply(luma, picture.l32YStride, size, size, weight.u8LumaWeight, weight.s8LumaOffset);
    for (u8* const plane : {u, v})
        apply(plane, picture.l32UVStride, size / 2, size / 2, weight.u8ChromaWeight, weight.s8ChromaOffset);
}

// Predicts the square that begins at 8x8 block `block`; false when its reference does not exist.
template <s32 kSize>
[[gnu::always_inline]] inline bool PredictBlock(SVACDecSliceContext& context, s32 block,
                                                const SVACDecListMotion& motion, const SVACDecRefPicList& list) {
    const SVACDecMBInfo& mb = *context.ptMBInfo;
    const u8 index = static_cast<u8>(motion.as8Ref[block]);  // kRefUnused lies beyond every list
    if (index >= list.l32Count) return false;
    const SVACDecRefPicEntry &picture = context.tCurPic, &ref = list.atEntry[index];
    const SVACDecKernelTable& kernels = SVACDecDspTable;
    const ptrdiff_t stride = picture.l32YStride, chromaStride = picture.l32UVStride;
    const s32 column = block % 2 * 8, row = block / 2 * 8, x = 16 * mb.u16MbX + column, y = 16 * mb.u8MbY + row;
    SVACDecMv mv = motion.atMv[block];

    // From these limits on a block sees nothing but border, so one further out would look the same.
    constexpr s32 kBefore = 18, kChromaBefore = 8;
    // The shift rounds down and the kernel takes the fraction from the vector: at x = 0 a vector
    // of -5 quarters starts at -2 with a fraction of 3. One of -100 would start at -25 and is held
    // at -18.
    const s32 fromX = Clip3(-kBefore, ref.l32Width + 1, x + (mv.x >> 2));
    const s32 fromY = Clip3(-kBefore, ref.l32Height + 1, y + (mv.y >> 2));
    u8* const luma = context.pu8MbY + row * stride + column;
    const auto predictLuma = kSize == 16 ? kernels.SVACDecMcLuma16x16 : kernels.SVACDecMcLuma8x8;
    // The reference is read with the current picture's stride, so both must be laid out alike.
    predictLuma(luma, stride, ref.pu8Y + fromY * stride + fromX, stride, mv);
    if (picture.tValidMap.bits) {
        ValidMapCopy(picture.tValidMap, ref.tValidMap, {x, y, kSize, kSize, fromX, fromY});
        context.u32UsedRefs |= 1u << index;
    }

    const s32 down = mv.y + ParityOffset(picture, ref);
    mv.y = static_cast<s16>(down);
    // Halving the luma column is enough because x is even: at x = 8 a vector of 13 gives luma
    // column 11 and chroma column 5, the same as 4 + (13 >> 3).
    const ptrdiff_t from = Clip3(-kChromaBefore, ref.l32Height / 2, y / 2 + (down >> 3)) * chromaStride + (fromX >> 1);
    const ptrdiff_t to = row / 2 * chromaStride + column / 2;
    u8 *const u = context.pu8MbU + to, *const v = context.pu8MbV + to;
    const auto predictChroma = kSize == 16 ? kernels.SVACDecMcChromaUV8x8 : kernels.SVACDecMcChromaUV4x4;
    predictChroma(u, v, chromaStride, ref.pu8U + from, ref.pu8V + from, chromaStride, mv);

    if (mb.u8WeightFlag) Weight(picture, context.tSliceState.atWeight[index], kSize, luma, u, v);
    return true;
}

template <s32 kSize>
[[gnu::always_inline]] inline bool PredictFromList0(SVACDecSliceContext& context, s32 block) {
    return PredictBlock<kSize>(context, block, context.ptMBInfo->tMotion.atList[0], context.atRefList[0]);
}

// Only for a block of a B macroblock that leaves list 0 unused: none takes both. List 0 stands in for an empty list 1.
[[gnu::cold]] bool PredictFromList1(SVACDecSliceContext& context, s32 block) {
    const auto& [list0, list1] = context.ptMBInfo->tMotion.atList;
    // A reference beyond the end of list 0 is not negative, so it gets no second try here. The
    // test also keeps P macroblocks, whose decoding fills list 0 only, from using motion of list
    // 1.
    return list0.as8Ref[block] < 0 &&
           PredictBlock<8>(context, block, list1, context.atRefList[context.atRefList[1].l32Count > 0]);
}

// The blocks from `first` on are left as holes.
void GiveUp(const SVACDecSliceContext& context, s32 first) {
    const SVACDecMBInfo& mb = *context.ptMBInfo;
    // The callers return right after this, so blocks before `first` keep their bare prediction
    // without residual.
    for (s32 block = first; block < 4; ++block)
        SVACDecCopyBlock(context, 16 * mb.u16MbX + block % 2 * 8, 16 * mb.u8MbY + block / 2 * 8, 8);
}

void AddResidual(const SVACDecSliceContext& context) {
    const SVACDecMBInfo& mb = *context.ptMBInfo;
    if (mb.u8Cbp == 0) return;
    const ptrdiff_t stride = context.tCurPic.l32YStride;
    s32* levels = mb.l32LumaCoeff;
    // Only coded blocks have levels, stored in ascending block order, so the lowest set bit goes
    // first. With pattern 1010, block 1 takes levels 0 to 63 and block 3 takes 64 to 127.
    for (u32 pattern = mb.u8Cbp & kCbpLuma; pattern != 0; pattern &= pattern - 1) {
        const s32 block = std::countr_zero(pattern);
        AddResidual8x8(levels, mb.u8Qp, false, context.pu8MbY + block / 2 * 8 * stride + block % 2 * 8, stride);
    }
    AddChromaResidual(context);
}

}  // namespace

void SVACDecReconInter16x16(SVACDecSliceContext& context) {
    if (!PredictFromList0<16>(context, 0)) return GiveUp(context, 0);
    AddResidual(context);
}

void SVACDecReconInter8x8(SVACDecSliceContext& context) {
    // Macroblocks of 16x8 and 8x16 come here too, since StoreTo gave each quarter the motion of
    // its partition.
    for (s32 block = 0; block < 4; ++block)
        if (!PredictFromList0<8>(context, block) && !PredictFromList1(context, block)) return GiveUp(context, block);
    AddResidual(context);
}

void SVACDecCopyBlock(const SVACDecSliceContext& context, s32 x, s32 y, s32 size) {
    // With a stride of 0 this one line serves every row, which limits the size to 16.
    static constexpr u8 kGrey[16] = {128, 128, 128, 128, 128, 128, 128, 128, 128, 128, 128, 128, 128, 128, 128, 128};
    const SVACDecRefPicEntry &picture = context.tCurPic, &ref = context.atRefList[0].atEntry[0];
    const auto copy = [&](const u8* from, u8* to, ptrdiff_t stride, s32 shift) {
        const ptrdiff_t at = (y >> shift) * stride + (x >> shift);
        const bool none = context.atRefList[0].l32Count == 0;
        CopyPlane(none ? kGrey : from + at, none ? 0 : stride, to + at, stride, size >> shift, size >> shift);
    };
    copy(ref.pu8Y, picture.pu8Y, picture.l32YStride, 0);
    copy(ref.pu8U, picture.pu8U, picture.l32UVStride, 1);
    copy(ref.pu8V, picture.pu8V, picture.l32UVStride, 1);
}

}  // namespace orv::svacdec
