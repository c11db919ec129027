// Direct prediction of B macroblocks: from the neighbours (spatial) or from the co-located picture (temporal).
#include <cstdlib>

#include "h264dec/include/errors.h"
#include "h264dec/source/common/motion_prediction.h"

namespace orv::h264dec {
namespace {

struct BlockMotion {
    H264DecMv mv[2];
    s8 ref[2];

    bool operator==(const BlockMotion&) const = default;
};

template <s32 kBlocks>
void Store(H264DecSliceContext& context, u32 first, const BlockMotion& block) {
    StoreMotion<kBlocks>(context, 0, first, block.mv[0], block.ref[0]);
    StoreMotion<kBlocks>(context, 1, first, block.mv[1], block.ref[1]);
}

// What the co-located picture, list-1 entry 0, has at the current macroblock.
class Colocated {
 public:
    explicit Colocated(const H264DecSliceContext& context) {
        const H264DecRefPicEntry& entry = context.tRefList1.atEntry[0];
        const ptrdiff_t pitch = entry.u16MotionPitch;
        const s32 x = context.u16MbX, y = context.u16MbY;
        const H264DecMbMotion* const motion = entry.ptMotion + x;
        const bool frame = context.tPic.l32CurPicStruct == kFrame;
        ownBlocks_ = !context.tSlice.u8Direct8x8InferenceFlag;
        if (frame && entry.u8FieldCoded) {
            // Two rows of frame macroblocks lie in one row of the field that is nearer in time.
            const auto distance = [&](s32 poc) { return std::abs(s64{PocDistance(poc, context.tPic.l32CurPoc)}); };
            const bool top = distance(entry.l32TopPoc) < distance(entry.l32BottomPoc);
            record_[0] = record_[1] = motion + ((y & ~1) + !top) * pitch;
            corner_ = y & 1 ? kLowerHalf : kUpperHalf;
            relation = kFieldToFrame;
        } else if (!frame && !entry.u8FieldCoded) {
            // A row of field macroblocks covers two rows of the frame, whose records lie half a pitch apart.
            record_[0] = motion + y * pitch - (entry.u8RefStruct == kBottomField ? pitch / 2 : 0);
            record_[1] = record_[0] + pitch / 2;
            corner_ = kTwoRecords;
            relation = kFrameToField;
        } else {
            record_[0] = record_[1] = motion + y * pitch;
            corner_ = kCorners;
        }
    }

    // A block's co-located one: its own, or its quadrant's corner with direct_8x8_inference_flag.
    NeighbourMotion At(u32 block, u64& picture) const {
        const H264DecMbMotion& record = *record_[block >> 3];
        const u32 b = ownBlocks_ ? block : corner_[block >> 2];
        const s32 list = record.as8RefIdxL0[b] >= 0 ? 0 : 1;
        picture = record.RefPic(list)[b >> 2];
        return {record.RefIdx(list)[b], record.Mvs(list)[b]};
    }

    enum Relation { kSame, kFieldToFrame, kFrameToField } relation = kSame;

 private:
    static constexpr u8 kCorners[4] = {0, 5, 10, 15};
    static constexpr u8 kUpperHalf[4] = {0, 5, 2, 7};
    static constexpr u8 kLowerHalf[4] = {8, 13, 10, 15};
    static constexpr u8 kTwoRecords[4] = {0, 5, 8, 13};

    const H264DecMbMotion* record_[2];  // of the upper and of the lower quadrants
    const u8* corner_;
    bool ownBlocks_;
};

// The smaller index, unless one of them is negative.
s32 MinPositive(s32 a, s32 b) {
    return static_cast<s32>(std::min(static_cast<u32>(a), static_cast<u32>(b)));
}

bool AlmostStill(H264DecMv mv) {
    return static_cast<u32>(mv.x + 1) <= 2 && static_cast<u32>(mv.y + 1) <= 2;
}

// A bit for each block whose co-located one stands still; quadrants count as a whole with direct_8x8_inference_flag.
u32 StillBlocks(const H264DecSliceContext& context) {
    const Colocated colocated(context);
    const bool quadrants = context.tSlice.u8Direct8x8InferenceFlag;
    u32 still = 0;
    for (u32 b = 0; b < 16; b += quadrants ? 4 : 1) {
        u64 picture;
        const NeighbourMotion other = colocated.At(b, picture);
        if (other.ref == 0 && AlmostStill(other.mv)) still |= (quadrants ? 15u : 1u) << b;
    }
    return still;
}

// Motion of one list from the neighbours; the reference is negative when they do not use the list.
NeighbourMotion SpatialMotion(const H264DecSliceContext& context, s32 list) {
    const MbNeighbourMotion n(context, list);
    const s32 ref = MinPositive(MinPositive(n.a.ref, n.b.ref), n.c.ref);
    if (ref < 0) return {H264DEC_REF_NOT_USED, {0, 0}};
    return {ref, MedianPrediction(n.a, n.b, n.c, ref)};
}

// Where the co-located block stands still, a block that refers to the first picture does so too.
H264DecMv Stopped(const NeighbourMotion& motion) {
    return motion.ref == 0 ? H264DecMv{0, 0} : motion.mv;
}

u32 SpatialDirect(H264DecSliceContext& context, u8& split) {
    constexpr u32 kAllBlocks = 0xFFFF;
    NeighbourMotion first = SpatialMotion(context, 0), second = SpatialMotion(context, 1);
    // The host's description of the macroblock tells of still blocks even where they change no vector.
    const bool described = context.tPic.ptMbInfoOut != nullptr;
    u32 still = 0;
    if (first.ref < 0 && second.ref < 0) {
        first.ref = second.ref = 0;
    } else if (first.ref == 0 || second.ref == 0) {
        const H264DecRefPicEntry& entry = context.tRefList1.atEntry[0];
        if (!entry.pu8RefY) return kErrors["ERR_VID_H264DEC_SKIPMBDIRECT_ERROR"];
        const bool moves = Stopped(first) != first.mv || Stopped(second) != second.mv;
        if ((moves || described) && !entry.u8LongTerm) still = StillBlocks(context);
    }
    StoreMotion<16>(context, 0, 0, still == kAllBlocks ? Stopped(first) : first.mv, first.ref);
    StoreMotion<16>(context, 1, 0, still == kAllBlocks ? Stopped(second) : second.mv, second.ref);
    H264DecMBInfo& mb = *context.ptMBInfo;
    mb.s8MbType = second.ref < 0 ? kMb16x16L0 : first.ref < 0 ? kMb16x16L1 : kMb16x16Bi;
    if (still == 0 || (still == kAllBlocks && !described)) return 0;

    mb.s8MbType = kMbDirect;
    for (u32 b = 0; b < 16; ++b) {
        if (!(still >> b & 1)) continue;
        StoreMotion<1>(context, 0, b, Stopped(first), first.ref);
        StoreMotion<1>(context, 1, b, Stopped(second), second.ref);
    }
    for (u32 quadrant = 0; quadrant < 4; ++quadrant) {
        const u32 blocks = still >> 4 * quadrant & 15;
        if (blocks != 0 && blocks != 15) split |= static_cast<u8>(1 << quadrant);
    }
    return 0;
}

// The list-0 index of the picture that a co-located block refers to: the frame that holds its field, or the field of
// its frame that has the current parity. -1 when the list lacks it.
s32 FindReference(const H264DecSliceContext& context, u64 picture, Colocated::Relation relation) {
    for (s32 i = 0; i < context.tRefList0.l32RefCount; ++i) {
        const H264DecRefPicEntry& entry = context.tRefList0.atEntry[i];
        if (relation == Colocated::kFrameToField) {
            if (entry.u8RefStruct == context.tPic.l32CurPicStruct && entry.u32PicId / 2 == picture / 2) return i;
        } else if (relation == Colocated::kFieldToFrame ? entry.u32PicId / 2 == picture / 2
                                                        : entry.u32PicId == picture) {
            return i;
        }
    }
    return -1;
}

u32 TemporalDirect(H264DecSliceContext& context, u8& split, u32 direct) {
    if (!context.tRefList1.atEntry[0].pu8RefY) return kErrors["ERR_VID_H264DEC_SKIPMBDIRECT_ERROR"];
    const Colocated colocated(context);
    const bool quadrants = context.tSlice.u8Direct8x8InferenceFlag;
    BlockMotion blocks[16];
    for (u32 b = 0; b < 16; b += quadrants ? 4 : 1) {
        BlockMotion& block = blocks[b] = {};
        u64 picture;
        const NeighbourMotion other = colocated.At(b, picture);
        if (other.ref >= 0 && direct >> (b >> 2) & 1) {
            const s32 ref = FindReference(context, picture, colocated.relation);
            if (ref < 0) {
                context.u8DirectRefMissing = 1;
            } else {
                H264DecMv mv = other.mv;
                if (colocated.relation == Colocated::kFieldToFrame) mv.y = static_cast<s16>(mv.y * 2);
                if (colocated.relation == Colocated::kFrameToField) mv.y = static_cast<s16>(mv.y / 2);
                block.ref[0] = static_cast<s8>(ref);
                block.mv[0] = mv;
                const s32 scale = context.al32DistScaleFactor[ref];
                if (scale != kSamePoc && !context.tRefList0.atEntry[ref].u8LongTerm) {
                    block.mv[0] = {static_cast<s16>((scale * mv.x + 128) >> 8),
                                   static_cast<s16>((scale * mv.y + 128) >> 8)};
                    block.mv[1] = {static_cast<s16>(block.mv[0].x - mv.x), static_cast<s16>(block.mv[0].y - mv.y)};
                }
            }
        }
        if (quadrants)
            Store<4>(context, b, block);
        else
            Store<1>(context, b, block);
    }
    context.ptMBInfo->s8MbType = kMbDirect;
    for (u32 b = 0; b < 16 && !quadrants; ++b)
        if (!(blocks[b] == blocks[b & ~3u])) split |= static_cast<u8>(1 << (b >> 2));
    return 0;
}

}  // namespace

u32 H264DecDirectMotion(H264DecSliceContext& context, u8& split, u32 direct) {
    return context.tSlice.u8DirectSpatialMvPredFlag ? SpatialDirect(context, split)
                                                    : TemporalDirect(context, split, direct);
}

}  // namespace orv::h264dec
