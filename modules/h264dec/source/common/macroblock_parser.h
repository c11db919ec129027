// The macroblock layer, the same for both entropy codings: CavlcSyntax and CabacSyntax read its elements.
#pragma once

#include "common/h264/macroblock_tables.h"
#include "h264dec/include/errors.h"
#include "h264dec/source/common/intra_modes.h"
#include "h264dec/source/common/motion_prediction.h"
#include "h264dec/source/common/residual.h"

namespace orv::h264dec {

// Lists that a partition uses: bit 0 list 0, bit 1 list 1.
enum PartLists : u8 { kNoList = 0, kL0 = 1, kL1 = 2, kBi = 3 };

// Width by height of the parts into which an 8x8 quadrant is divided, in luma samples.
enum class SubShape : u8 { k8x8, k8x4, k4x8, k4x4 };
struct SubMbType {
    PartLists lists;  // kNoList: direct
    SubShape shape;
};
// Indexed by the coded sub_mb_type; ParseQuadrants takes the array length as the limit for valid
// values.
inline constexpr SubMbType kSubMbTypesP[4] = {
    {kL0, SubShape::k8x8}, {kL0, SubShape::k8x4}, {kL0, SubShape::k4x8}, {kL0, SubShape::k4x4}};
// Entry 0 is direct. Its shape reads 8x8 so that it does not count as a small partition; how
// finely it is really split comes from H264DecDirectMotion.
inline constexpr SubMbType kSubMbTypesB[13] = {{kNoList, SubShape::k8x8}, {kL0, SubShape::k8x8}, {kL1, SubShape::k8x8},
                                               {kBi, SubShape::k8x8},     {kL0, SubShape::k8x4}, {kL0, SubShape::k4x8},
                                               {kL1, SubShape::k8x4},     {kL1, SubShape::k4x8}, {kBi, SubShape::k8x4},
                                               {kBi, SubShape::k4x8},     {kL0, SubShape::k4x4}, {kL1, SubShape::k4x4},
                                               {kBi, SubShape::k4x4}};

// Lists of both partitions of B mb_types 4 to 21; even types are 16x8, odd ones 8x16.
inline constexpr PartLists kPartListsB[9][2] = {{kL0, kL0}, {kL1, kL1}, {kL0, kL1}, {kL1, kL0}, {kL0, kBi},
                                                {kL1, kBi}, {kBi, kL0}, {kBi, kL1}, {kBi, kBi}};

// Lives for one macroblock. The constructor binds references to the current batch record, its
// motion and its neighbour record, so H264DecSetNeighbourAvail must have pointed the context at
// them first. Elements are read strictly in bitstream order, which fixes the order of most calls
// below.
template <class Syntax>
class MacroblockParser {
 public:
    explicit MacroblockParser(H264DecSliceContext& context)
        : context_(context),
          mb_(*context.ptMBInfo),
          motion_(*context.ptMBInfo->ptMotion),
          record_(*context.ptCurMbNb),
          syntax_(context) {}

    [[gnu::always_inline]] u32 Parse() {
        ResetRecords();
        if (context_.tSlice.u8SliceType != kSliceI && syntax_.Skipped()) return syntax_.Finish(ParseSkip());
        return ParseCoded(context_);
    }

 private:
    enum : u32 { kIntraTypesP = 5, kIntraTypesB = 23, kPcmType = 25 };

    // With a parser of its own, so that the one of skipped macroblocks can stay in registers.
    [[gnu::noinline]] static u32 ParseCoded(H264DecSliceContext& context) {
        // This second parser refers to the same records that Parse has just reset, so they are not
        // reset again.
        MacroblockParser parser(context);
        return parser.syntax_.Finish(parser.ParseByType());
    }

    // P and B slices number their inter types first and append the intra types. In a P slice type
    // 7 is thus intra type 2, and 30 (5 + 25, PCM) is the largest valid value; in a B slice that
    // is 48.
    u32 ParseByType() {
        const u8 slice = context_.tSlice.u8SliceType;
        const u32 type = syntax_.MbType();
        if (slice == kSliceI) return type <= kPcmType ? H264DecIntraMB(type) : kErrors["ERR_VID_H264DEC_INTRA_MB_TYPE"];
        const u32 intraTypes = slice == kSliceP ? kIntraTypesP : kIntraTypesB;
        if (type > intraTypes + kPcmType) return kErrors["ERR_VID_H264DEC_INTER_MB_TYPE"];
        // Intra macroblocks read their own residual, whereas the inter branches below only parse
        // motion and share ParseInterResidual.
        if (type >= intraTypes) return H264DecIntraMB(type - intraTypes);
        const u32 error = slice == kSliceP ? PInterMB(type) : H264DecBInterMB(type);
        return error ? error : ParseInterResidual();
    }

    // What holds for macroblocks that say nothing else.
    [[gnu::always_inline]] void ResetRecords() {
        mb_.u8Transform8x8Flag = 0;
        // Allows the 8x8 transform until ParseQuadrants or a direct macroblock finds partitions
        // that are too small for it.
        mb_.u8NoSubMbPartLess8x8 = 1;
        mb_.u8Split4x4 = 0;
        mb_.u16LumaCodedFlags = 0;
        mb_.u32ChromaCodedFlags = 0;
        mb_.u8Cbp = 0;
        // A macroblock without mb_qp_delta keeps the running QP; ParseResidual overwrites these
        // values when a delta changes it.
        SetQps(context_.u8CurQp, context_.u8CurQpCb, context_.u8CurQpCr);
        record_.u8CodedDCFlags = 0;
        // Mode 2 is DC, which mode prediction assumes for a neighbour that is not Intra 4x4 or
        // 8x8. The counts start at zero and stay so when no residual is parsed.
        static constexpr H264DecMbEdge kPlainEdge = {{}, {2, 2, 2, 2}, {}};
        record_.tBottom = kPlainEdge;
        record_.tRight = kPlainEdge;
    }

    // ---- intra macroblocks ----

    u32 H264DecIntraMB(u32 type) {
        // Marks both lists as unused, so that motion left in this record from earlier use is not
        // taken for that of this macroblock.
        StoreMotion<16>(context_, 0, 0, {0, 0}, H264DEC_REF_NOT_USED);
        StoreMotion<16>(context_, 1, 0, {0, 0}, H264DEC_REF_NOT_USED);
        if (type == kPcmType) return ParsePcm();
        // Must come before any mode is mapped, as ParseBlockModes and both mapping functions work
        // from this mask.
        mb_.u8NbAvail = IntraNeighbours(context_);
        H264DecIntraModes& modes = motion_.tIntra;
        if (type == 0) {
            // The flag is in the bitstream only when the slice permits the 8x8 transform; the
            // short circuit keeps it from being read otherwise.
            const bool whole = context_.tSlice.u8Transform8x8ModeFlag && syntax_.Transform8x8Flag();
            mb_.u8Transform8x8Flag = whole;
            SetType(whole ? kMbIntra8x8 : kMbIntra4x4);
            if (!ParseBlockModes()) return kErrors["ERR_VID_H264DEC_I_4x4MB_LUMA_INTRA_PRED_MODE"];
        } else {
            SetType(kMbIntra16x16);
            // Intra 16x16 types 1 to 24 pack the prediction mode and the coded block pattern. Type
            // 18 gives mode 17 & 3 = 1.
            modes.u8Intra16x16KernelMode = MapIntra16x16Mode(mb_.u8NbAvail, (type - 1) & 3);
            if (modes.u8Intra16x16KernelMode == kMissingSamples)
                return kErrors["ERR_VID_H264DEC_I_16x16MB_CHROMA_INTRA_PRED_MODE"];
        }
        const u32 chromaMode = syntax_.IntraChromaPredMode();
        if (chromaMode > 3) return kErrors["ERR_VID_H264DEC_P_FRAME_CHORMA_INTRA_PRED_MODE_EXCEED_PLANE_8"];
        // Reconstruction gets the mapped mode, while StoreRecord below keeps the coded one for the
        // neighbours.
        modes.u8ChromaKernelMode = H264DecMapIntraPredMode(mb_.u8NbAvail, chromaMode);
        if (modes.u8ChromaKernelMode == kMissingSamples)
            return kErrors["ERR_VID_H264DEC_I_16x16MB_CHROMA_INTRA_PRED_MODE"];

        if (type == 0) {
            const s32 pattern = syntax_.CodedBlockPattern(true);
            if (pattern < 0) return kErrors["ERR_VID_H264DEC_INTRA_MB_CBP"];
            mb_.u8Cbp = static_cast<u8>(pattern);
        } else {
            // Types above 12 have all luma blocks coded, and the chroma part cycles through 0, 1,
            // 2 every four types. Type 18 gives 15 | (17 / 4 % 3) << 4 = 0x1F.
            mb_.u8Cbp = static_cast<u8>((type > 12 ? 15 : 0) | (type - 1) / 4 % 3 << 4);
        }
        if (const u32 error = ParseResidual(type != 0, kErrors["ERR_VID_H264DEC_INTRA_DELTA_QP"])) return error;
        StoreRecord(static_cast<u8>(chromaMode));
        return 0;
    }

    // Modes of Intra 4x4 and 8x8 blocks; false when one needs samples that are missing.
    bool ParseBlockModes() {
        // Rows of eight cells: the macroblock's blocks fill columns 4 to 7 of rows 1 to 4, with
        // the neighbours' modes in row 0 and column 3. So cell[-1] is the block to the left and
        // cell[-8] the one above.
        s8 cache[40];
        H264DecGetIntraNeighbourModes(context_, cache);
        const bool whole = mb_.u8Transform8x8Flag;
        u8* const kernelModes = motion_.tIntra.au8IntraKernelMode;
        for (u32 b = 0; b < 16; b += whole ? 4 : 1) {
            s8* const cell = cache + H264DecCachePos[b];
            const s32 least = std::min(cell[-1], cell[-8]);
            // The smaller neighbouring mode is the prediction. A missing neighbour is -1 and
            // therefore always the minimum, which turns the prediction into DC (2).
            const s32 predicted = least < 0 ? 2 : least;
            const s32 coded = syntax_.IntraMode();
            // A negative value means the predicted mode itself. Otherwise the coded value skips
            // over the prediction: with 3 predicted, coded 2 stays 2 and coded 3 becomes 4, so
            // eight values cover the other eight modes.
            const s8 mode = static_cast<s8>(coded < 0 ? predicted : coded + (coded >= predicted));
            // An 8x8 block sees the neighbours of this 4x4 block of its quadrant.
            static constexpr u8 kSameNeighbours[4] = {0, 5, 8, 15};
            // Block 5 stands for the upper right quadrant because it is the one that touches the
            // macroblock above and to the right; block 15 has no upper right samples, just like
            // the last quadrant.
            const u8 around = kBlockNeighbours[mb_.u8NbAvail][whole ? kSameNeighbours[b >> 2] : b];
            const u8 kernel = kBlockKernelMode[around][static_cast<u8>(mode)];
            if (kernel == kMissingSamples) return false;
            // Prediction of later blocks needs the coded mode, not the kernel's variant of it, so
            // the two are stored apart.
            cell[0] = mode;
            kernelModes[b] = kernel;
            if (whole) {
                // Fills the whole quadrant, since later blocks and the edges saved below look up
                // single 4x4 cells.
                cell[1] = cell[8] = cell[9] = mode;
                std::memset(kernelModes + b, kernel, 4);
            }
        }
        // Cells 36 to 39 are the bottom row of blocks; 15, 23, 31 and 39 in the loop below are the
        // right column.
        std::memcpy(record_.tBottom.au8IntraPredMode, cache + 36, 4);
        for (s32 i = 0; i < 4; ++i)
            record_.tRight.au8IntraPredMode[i] = static_cast<u8>(cache[15 + 8 * i]);
        return true;
    }

    // Writes the samples straight into the picture while parsing, ahead of the reconstruction of
    // the batch.
    u32 ParsePcm() {
        const u8* samples = syntax_.PcmSamples();
        if (!samples) return kErrors["ERR_VID_H264DEC_INPUTBS_LEN_OUT_RANGE"];
        // Captures samples by reference and advances it, so the three calls consume 256, 64 and 64
        // consecutive bytes. Their order has to stay Y, U, V.
        const auto copy = [&](u8* plane, s32 stride, s32 size) {
            u8* to = plane + size * context_.u16MbX + static_cast<ptrdiff_t>(size) * context_.u16MbY * stride;
            for (s32 line = 0; line < size; ++line, to += stride, samples += size)
                std::memcpy(to, samples, static_cast<size_t>(size));
        };
        copy(context_.tPic.pu8PicY, context_.tPic.l32YStride, 16);
        copy(context_.tPic.pu8PicU, context_.tPic.l32UVStride, 8);
        copy(context_.tPic.pu8PicV, context_.tPic.l32UVStride, 8);

        H264DecSetPcmMBInfo();
        return 0;
    }

    void H264DecSetPcmMBInfo() {
        SetType(kMbIntraPcm);
        // All four luma quadrants (15) and chroma value 2, so that neighbours see everything as
        // coded.
        mb_.u8Cbp = 0x2F;
        // For deblocking; the next mb_qp_delta counts from u8CurQp as before.
        SetQps(0, ChromaQp(context_, 0, 0), ChromaQp(context_, 1, 0));
        context_.s8MbQpDelta = 0;
        record_.u8CodedDCFlags = 7;
        StoreRecord(0);
        // PCM blocks count as having 16 coefficients each, which matters to neighbours that derive
        // their contexts from these counts. The eight entries are four of luma and two of each
        // chroma plane.
        std::memset(record_.tBottom.au8EdgeNnz, 16, 8);
        std::memset(record_.tRight.au8EdgeNnz, 16, 8);
    }

    // ---- inter macroblocks ----

    [[gnu::always_inline]] u32 ParseSkip() {
        // A skipped P macroblock takes its predicted vector with reference 0 of list 0; one in a B
        // slice gets direct motion for all its quadrants.
        if (context_.tSlice.u8SliceType == kSliceP) {
            SetType(kMb16x16L0);
            StoreMotion<16>(context_, 0, 0, H264DecPSkipMotion(context_), 0);
            StoreMotion<16>(context_, 1, 0, {0, 0}, H264DEC_REF_NOT_USED);
        } else if (const u32 error = H264DecDirectMotion(context_, mb_.u8Split4x4)) {
            return error;
        }
        // Comes after SetType, which writes both records: in a P slice reconstruction still sees
        // kMb16x16L0 in mb_, while neighbours see a skipped macroblock.
        record_.s8MbType = kMbSkip;
        context_.s8MbQpDelta = 0;
        StoreRecord(0);
        return 0;
    }

    // Types 3 and 4 both split into quadrants, but type 4 carries no reference indices and uses 0
    // throughout.
    u32 PInterMB(u32 type) {
        switch (type) {
            case 0:
                return ParseWhole(kL0);
            case 1:
                return ParseHalves<PartShape::k16x8>(kL0, kL0);
            case 2:
                return ParseHalves<PartShape::k8x16>(kL0, kL0);
            default:
                return ParseQuadrants(kSubMbTypesP, type == 3);
        }
    }

    u32 H264DecBInterMB(u32 type) {
        if (type == 0) {
            SetType(kMbDirect);
            // Without 8x8 inference direct vectors may differ for each 4x4 block, which rules out
            // the 8x8 transform.
            mb_.u8NoSubMbPartLess8x8 = context_.tSlice.u8Direct8x8InferenceFlag;
            return H264DecDirectMotion(context_, mb_.u8Split4x4);
        }
        // Types 1, 2 and 3 have the very values of kL0, kL1 and kBi.
        if (type <= 3) return ParseWhole(static_cast<PartLists>(type));
        if (type == 22) return ParseQuadrants(kSubMbTypesB, true);
        // Two types share each row. Type 13 gives row 9 / 2 = 4, so the first partition uses list
        // 0 and the second both, and being odd it is 8x16.
        const PartLists* lists = kPartListsB[(type - 4) / 2];
        return type & 1 ? ParseHalves<PartShape::k8x16>(lists[0], lists[1])
                        : ParseHalves<PartShape::k16x8>(lists[0], lists[1]);
    }

    // The partition's index in a list, which may need no bits. False when the list has no such entry.
    [[gnu::always_inline]] bool ReadRef(s32 list, Partition part, PartLists lists, s8& ref) {
        // The active count decides whether an index is coded at all; with a single entry it is
        // inferred as 0.
        const u32 active = list == 0 ? context_.tSlice.u8NumRefIdxL0Active : context_.tSlice.u8NumRefIdxL1Active;
        if (!(lists >> list & 1)) {
            ref = H264DEC_REF_NOT_USED;
            syntax_.NoRefIdx(list, part);
            return true;
        }
        ref = 0;
        if (active <= 1) return true;
        const u32 value = syntax_.RefIdx(list, part);
        ref = static_cast<s8>(value);
        // Compares the value as read, not the narrowed ref: 256 would become 0 in an s8 and pass.
        return value < static_cast<u32>((list == 0 ? context_.tRefList0 : context_.tRefList1).l32RefCount);
    }

    // The partition's vector in a list: its difference from what predict() gives, or (0, 0) without a reference.
    template <class Predict>
    [[gnu::always_inline]] H264DecMv ReadMv(s32 list, Partition part, s8 ref, Predict predict) {
        if (ref < 0) {
            syntax_.NoMvd(list, part);
            return {0, 0};
        }
        // The prediction is computed only when a reference exists, which lets callers leave their
        // cache unfilled for an unused list. The sums are narrowed to 16 bits, so 32767 + 1 wraps
        // to -32768.
        const H264DecMv predicted = predict(), difference = syntax_.Mvd(list, part);
        return {static_cast<s16>(predicted.x + difference.x), static_cast<s16>(predicted.y + difference.y)};
    }

    [[gnu::always_inline]] u32 ParseWhole(PartLists lists) {
        // Partitions are given as x, y, width and height in 4x4 blocks.
        constexpr Partition kWhole = {0, 0, 4, 4};
        // Relies on the 16x16 types of H264DecMbType having the same values as PartLists.
        SetType(static_cast<H264DecMbType>(lists));
        syntax_.BeginMotion();
        s8 ref[2];
        // The indices of both lists precede the first vector in the bitstream, so they cannot be
        // read in the loop below.
        if (!ReadRef(0, kWhole, lists, ref[0]) || !ReadRef(1, kWhole, lists, ref[1]))
            return kErrors["ERR_VID_H264DEC_MAX_REF_NUM"];
#pragma GCC unroll 2
        for (s32 list = 0; list < 2; ++list) {
            const auto predict = [&] { return H264DecNeighbourMvPred(context_, ref[list], list); };
            // Runs for an unused list too, which stores a zero vector and the unused mark over
            // older motion.
            StoreMotion<16>(context_, list, 0, ReadMv(list, kWhole, ref[list], predict), ref[list]);
        }
        return 0;
    }

    template <PartShape kShape>
    u32 ParseHalves(PartLists lists0, PartLists lists1) {
        constexpr bool kWide = kShape == PartShape::k16x8;
        static constexpr Partition kFirst = kWide ? Partition{0, 0, 4, 2} : Partition{0, 0, 2, 4};
        static constexpr Partition kSecond = kWide ? Partition{0, 2, 4, 2} : Partition{2, 0, 2, 4};
        // The second 16x8 partition starts at cell 28, with 20 right above it; the second 8x16 one
        // starts at cell 14, with 13 to its left.
        constexpr u32 kBetween = kWide ? 20 : 13;  // cell of the first partition beside the second one
        SetType(kWide ? kMb16x8 : kMb8x16);
        syntax_.BeginMotion();
        s8 ref[2][2];
        for (s32 list = 0; list < 2; ++list)
            if (!ReadRef(list, kFirst, lists0, ref[list][0]) || !ReadRef(list, kSecond, lists1, ref[list][1]))
                return kErrors["ERR_VID_H264DEC_MAX_REF_NUM"];

        for (s32 list = 0; list < 2; ++list) {
            H264DecMotionCache cache;
            // Only the cells that the two predictions look at are set, not the whole area of each
            // partition.
            cache.as8RefIdx[H264DecCachePos[0]] = cache.as8RefIdx[kBetween] = ref[list][0];
            cache.as8RefIdx[H264DecCachePos[kSecond.FirstBlock()]] = ref[list][1];
            // When neither partition uses the list, both references are negative and no prediction
            // reads the cache, so filling it is spared.
            if ((lists0 | lists1) >> list & 1) H264DecFillMotionCache(context_, cache, list);
            H264DecMv mv[2];
            mv[0] = ReadMv(list, kFirst, ref[list][0], [&] { return H264DecPredictMv(cache, kFirst, kShape); });
            // Has to be in the cache before the second vector is read, because that one may be
            // predicted from it.
            cache.atMv[kBetween] = mv[0];
            mv[1] = ReadMv(list, kSecond, ref[list][1], [&] { return H264DecPredictMv(cache, kSecond, kShape); });
            for (u32 quadrant = 0; quadrant < 4; ++quadrant) {
                // Quadrant 2, at the lower left, belongs to the second partition of 16x8 but to
                // the first of 8x16.
                const u32 part = kWide ? quadrant / 2 : quadrant % 2;
                StoreMotion<4>(context_, list, 4 * quadrant, mv[part], ref[list][part]);
            }
        }
        return 0;
    }

    static constexpr Partition Quadrant(s32 q) {
        return {2 * (q % 2), 2 * (q / 2), 2, 2};
    }

    template <size_t kTypes>
    u32 ParseQuadrants(const SubMbType (&types)[kTypes], bool readRefs) {
        // Reads the four sub types, then all references, then all vectors, list by list within the
        // last two.
        syntax_.BeginMotion();
        SubMbType sub[4];
        u32 direct = 0, small = 0;
        for (u32 q = 0; q < 4; ++q) {
            const u32 type = syntax_.SubMbType();
            if (type >= kTypes) return kErrors["ERR_VID_H264DEC_INTER_SUB_PART_MODE"];
            sub[q] = types[type];
            // Bit q of both masks stands for quadrant q. P types never use kNoList, so direct
            // stays 0 in P slices.
            direct |= static_cast<u32>(sub[q].lists == kNoList) << q;
            small |= static_cast<u32>(sub[q].shape != SubShape::k8x8) << q;
        }
        // Must run before H264DecSubMbMotion, which takes the motion of direct quadrants from the
        // record as context for the others.
        if (direct) {
            u8 split = 0;
            if (const u32 error = H264DecDirectMotion(context_, split, direct)) return error;
            mb_.u8Split4x4 = static_cast<u8>(split & direct);
        }
        mb_.u8Split4x4 |= static_cast<u8>(small);
        // The 8x8 transform needs each quadrant to move as a whole, which direct quadrants
        // guarantee only with 8x8 inference.
        mb_.u8NoSubMbPartLess8x8 = !small && (!direct || context_.tSlice.u8Direct8x8InferenceFlag);
        SetType(kMb8x8);

        const s32 listCount = context_.tSlice.u8SliceType == kSliceB ? 2 : 1;
        s8 ref[2][4];
        // These zeros are the final references when readRefs is false.
        std::memset(ref, 0, sizeof(ref));
        for (s32 list = 0; list < listCount && readRefs; ++list)
            for (s32 q = 0; q < 4; ++q)
                if (!ReadRef(list, Quadrant(q), sub[q].lists, ref[list][q]))
                    return kErrors["ERR_VID_H264DEC_MAX_REF_NUM"];
        for (s32 list = 0; list < listCount; ++list)
            H264DecSubMbMotion(list, sub, ref[list]);
        // P slices parse list 0 only, so list 1 must be marked as unused here.
        if (listCount == 1) StoreMotion<16>(context_, 1, 0, {0, 0}, H264DEC_REF_NOT_USED);
        return 0;
    }

    // Vectors of one list, quadrant by quadrant. Direct quadrants have theirs in the motion record.
    void H264DecSubMbMotion(s32 list, const SubMbType (&sub)[4], const s8 (&ref)[4]) {
        H264DecMotionCache cache;
        H264DecFillMotionCache(context_, cache, list);
        for (s32 q = 0; q < 4; ++q) {
            const u32 first = 4 * static_cast<u32>(q);
            // Stores the reference for all four blocks with zero vectors as placeholders, which
            // ParseSubPartitions replaces. Direct quadrants are left as they are.
            if (sub[q].lists != kNoList) StoreMotion<4>(context_, list, first, {0, 0}, ref[q]);
            for (u32 b = first; b < first + 4; ++b) {
                // Brings the quadrant into the cache, direct ones included, so that following
                // quadrants can be predicted from it.
                cache.as8RefIdx[H264DecCachePos[b]] = motion_.RefIdx(list)[b];
                cache.atMv[H264DecCachePos[b]] = motion_.Mvs(list)[b];
            }
            // Covers direct quadrants as well as those that do not use this list, since ReadRef
            // marks both as unused.
            if (ref[q] < 0)
                syntax_.NoMvd(list, Quadrant(q));
            else if (sub[q].shape == SubShape::k8x8)
                ParseSubPartitions<2, 2>(list, Quadrant(q), ref[q], cache);
            else if (sub[q].shape == SubShape::k8x4)
                ParseSubPartitions<2, 1>(list, Quadrant(q), ref[q], cache);
            else if (sub[q].shape == SubShape::k4x8)
                ParseSubPartitions<1, 2>(list, Quadrant(q), ref[q], cache);
            else
                ParseSubPartitions<1, 1>(list, Quadrant(q), ref[q], cache);
        }
    }

    template <s32 kWidth, s32 kHeight>
    void ParseSubPartitions(s32 list, Partition quadrant, s8 ref, H264DecMotionCache& cache) {
        for (s32 y = quadrant.y; y < quadrant.y + 2; y += kHeight) {
            for (s32 x = quadrant.x; x < quadrant.x + 2; x += kWidth) {
                const Partition part = {x, y, kWidth, kHeight};
                const H264DecMv mv =
                    ReadMv(list, part, ref, [&] { return H264DecPredictMv(cache, part, PartShape::kOther); });
                const s32 block = part.FirstBlock();
                // Each vector goes to the record and the cache before the next is predicted.
                // Blocks of a quadrant run 0, 1 over 2, 3, hence 2 * i, while cache rows are eight
                // cells apart.
                for (s32 i = 0; i < kHeight; ++i)
                    for (s32 j = 0; j < kWidth; ++j)
                        motion_.Mvs(list)[block + 2 * i + j] = cache.atMv[H264DecCachePos[block] + 8 * i + j] = mv;
                // These vectors are written without StoreMotion, so the maximum is kept here.
                // ReconstructBatch derives from it how many reference lines to wait for.
                context_.l32MaxMvY = std::max<s32>(context_.l32MaxMvY, mv.y);
            }
        }
    }

    u32 ParseInterResidual() {
        const s32 pattern = syntax_.CodedBlockPattern(false);
        if (pattern < 0) return kErrors["ERR_VID_H264DEC_INTER_MB_CBP"];
        mb_.u8Cbp = static_cast<u8>(pattern);
        // The flag is coded only if there are luma coefficients and no partition is smaller than
        // 8x8; otherwise it stays 0 from ResetRecords.
        if (pattern & 15 && context_.tSlice.u8Transform8x8ModeFlag && mb_.u8NoSubMbPartLess8x8)
            mb_.u8Transform8x8Flag = syntax_.Transform8x8Flag();
        const u32 qpError =
            Syntax::kCabac ? kErrors["ERR_VID_H264DEC_INTRA_DELTA_QP"] : kErrors["ERR_VID_H264DEC_INTER_DELTA_QP"];
        if (const u32 error = ParseResidual(false, qpError)) return error;
        StoreRecord(0);
        return 0;
    }

    // ---- common parts ----

    void SetType(H264DecMbType type) {
        // Reconstruction reads mb_, later macroblocks read record_, so both must agree; ParseSkip
        // is the deliberate exception.
        mb_.s8MbType = record_.s8MbType = type;
    }

    void SetQps(u8 luma, u8 cb, u8 cr) {
        mb_.u8QpY = record_.u8QpY = luma;
        mb_.u8QpCb = record_.u8QpCb = cb;
        mb_.u8QpCr = record_.u8QpCr = cr;
    }

    // mb_qp_delta and the coefficients; without a coded block only Intra 16x16 has them.
    u32 ParseResidual(bool always, u32 qpError) {
        // The edge counts remain zero from ResetRecords in this case.
        if (!always && mb_.u8Cbp == 0) {
            context_.s8MbQpDelta = 0;
            return 0;
        }
        const s32 delta = syntax_.QpDelta();
        if (delta < -26 || delta > 25) return qpError;
        context_.s8MbQpDelta = static_cast<s8>(delta);
        if (delta != 0) {
            // QP wraps within 0 to 51: 50 with delta 5 gives 107 % 52 = 3, and 2 with delta -5
            // gives 49. Adding 52 keeps the dividend positive.
            SetCurrentQp(context_, (context_.u8CurQp + delta + 52) % 52);
            SetQps(context_.u8CurQp, context_.u8CurQpCb, context_.u8CurQpCr);
        }
        // Needed before the coefficients, whose contexts depend on neighbouring counts. In CABAC a
        // missing neighbour counts as coded for intra macroblocks and as empty for inter ones.
        FillNnzCache(context_, Syntax::kCabac ? IsIntra(mb_.s8MbType) : kNnzUnavailable);
        if (const u32 error = syntax_.Residual()) return error;
        StoreEdgeCounts();
        return 0;
    }

    // What neighbours need to know besides what ResetRecords and the parsing left there.
    void StoreRecord(u8 chromaMode) {
        // Called last, once the pattern and the transform flag are final.
        record_.u8Cbp = mb_.u8Cbp;
        record_.u8Transform8x8Flag = mb_.u8Transform8x8Flag;
        record_.u8IntraChromaPredMode = chromaMode;
    }

    void StoreEdgeCounts() {
        const s8* const cells = context_.as8NnzCache;
        // Four luma cells, then two from each chroma plane. Corner cells 39, 18 and 42 belong to
        // both edges and so appear in both tables.
        static constexpr u8 kBottom[8] = {36, 37, 38, 39, 17, 18, 41, 42};
        static constexpr u8 kRight[8] = {15, 23, 31, 39, 10, 18, 34, 42};
        for (s32 i = 0; i < 8; ++i) {
            record_.tBottom.au8EdgeNnz[i] = cells[kBottom[i]];
            record_.tRight.au8EdgeNnz[i] = cells[kRight[i]];
        }
    }

    H264DecSliceContext& context_;
    // Entry of the batch, which reconstruction reads after further macroblocks have been parsed.
    H264DecMBInfo& mb_;
    H264DecMbMotion& motion_;
    // Entry of the neighbour ring, which is reused about a row later, so it holds only what
    // adjacent macroblocks need.
    H264DecMbNbInfo& record_;
    Syntax syntax_;
};

}  // namespace orv::h264dec
