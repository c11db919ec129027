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

enum class SubShape : u8 { k8x8, k8x4, k4x8, k4x4 };
struct SubMbType {
    PartLists lists;  // kNoList: direct
    SubShape shape;
};
inline constexpr SubMbType kSubMbTypesP[4] = {
    {kL0, SubShape::k8x8}, {kL0, SubShape::k8x4}, {kL0, SubShape::k4x8}, {kL0, SubShape::k4x4}};
inline constexpr SubMbType kSubMbTypesB[13] = {{kNoList, SubShape::k8x8}, {kL0, SubShape::k8x8}, {kL1, SubShape::k8x8},
                                               {kBi, SubShape::k8x8},     {kL0, SubShape::k8x4}, {kL0, SubShape::k4x8},
                                               {kL1, SubShape::k8x4},     {kL1, SubShape::k4x8}, {kBi, SubShape::k8x4},
                                               {kBi, SubShape::k4x8},     {kL0, SubShape::k4x4}, {kL1, SubShape::k4x4},
                                               {kBi, SubShape::k4x4}};

// Lists of both partitions of B mb_types 4 to 21; even types are 16x8, odd ones 8x16.
inline constexpr PartLists kPartListsB[9][2] = {{kL0, kL0}, {kL1, kL1}, {kL0, kL1}, {kL1, kL0}, {kL0, kBi},
                                                {kL1, kBi}, {kBi, kL0}, {kBi, kL1}, {kBi, kBi}};

template <class Syntax>
class MacroblockParser {
 public:
    explicit MacroblockParser(H264DecSliceContext& context)
        : context_(context),
          mb_(*context.ptMBInfo),
          motion_(*context.ptMBInfo->ptMotion),
          record_(*context.ptCurMbNb),
          syntax_(context) {}

    u32 Parse() { return syntax_.Finish(ParseMacroblock()); }

 private:
    enum : u32 { kIntraTypesP = 5, kIntraTypesB = 23, kPcmType = 25 };

    u32 ParseMacroblock() {
        ResetRecords();
        const u8 slice = context_.tSlice.u8SliceType;
        if (slice == kSliceI) {
            const u32 type = syntax_.MbType();
            return type <= kPcmType ? ParseIntra(type) : kErrors["ERR_VID_H264DEC_INTRA_MB_TYPE"];
        }
        if (syntax_.Skipped()) return ParseSkip();
        const u32 type = syntax_.MbType();
        const u32 intraTypes = slice == kSliceP ? kIntraTypesP : kIntraTypesB;
        if (type > intraTypes + kPcmType) return kErrors["ERR_VID_H264DEC_INTER_MB_TYPE"];
        if (type >= intraTypes) return ParseIntra(type - intraTypes);
        const u32 error = slice == kSliceP ? ParseMotionP(type) : ParseMotionB(type);
        return error ? error : ParseInterResidual();
    }

    // What holds for macroblocks that say nothing else.
    void ResetRecords() {
        mb_.u8Transform8x8Flag = 0;
        mb_.u8Split4x4 = 0;
        mb_.u16LumaCodedFlags = 0;
        mb_.u32ChromaCodedFlags = 0;
        mb_.u8Cbp = 0;
        SetQps(context_.u8CurQp, context_.u8CurQpCb, context_.u8CurQpCr);
        record_.u8CodedDCFlags = 0;
        static constexpr H264DecMbEdge kPlainEdge = {{}, {2, 2, 2, 2}, {}, 0};
        record_.tBottom = kPlainEdge;
        record_.tRight = kPlainEdge;
    }

    // ---- intra macroblocks ----

    u32 ParseIntra(u32 type) {
        StoreMotion<16>(context_, 0, 0, {0, 0}, H264DEC_REF_NOT_USED);
        StoreMotion<16>(context_, 1, 0, {0, 0}, H264DEC_REF_NOT_USED);
        if (type == kPcmType) return ParsePcm();
        mb_.u8NbAvail = IntraNeighbours(context_);
        H264DecIntraModes& modes = motion_.tIntra;
        if (type == 0) {
            const bool whole = context_.tSlice.u8Transform8x8ModeFlag && syntax_.Transform8x8Flag();
            mb_.u8Transform8x8Flag = whole;
            SetType(whole ? kMbIntra8x8 : kMbIntra4x4);
            if (!ParseBlockModes()) return kErrors["ERR_VID_H264DEC_I_4x4MB_LUMA_INTRA_PRED_MODE"];
        } else {
            SetType(kMbIntra16x16);
            modes.u8Intra16x16KernelMode = MapIntra16x16Mode(mb_.u8NbAvail, (type - 1) & 3);
            if (modes.u8Intra16x16KernelMode == kMissingSamples)
                return kErrors["ERR_VID_H264DEC_I_16x16MB_CHROMA_INTRA_PRED_MODE"];
        }
        const u32 chromaMode = syntax_.IntraChromaPredMode();
        if (chromaMode > 3) return kErrors["ERR_VID_H264DEC_P_FRAME_CHORMA_INTRA_PRED_MODE_EXCEED_PLANE_8"];
        modes.u8ChromaKernelMode = H264DecMapIntraPredMode(mb_.u8NbAvail, chromaMode);
        if (modes.u8ChromaKernelMode == kMissingSamples)
            return kErrors["ERR_VID_H264DEC_I_16x16MB_CHROMA_INTRA_PRED_MODE"];

        if (type == 0) {
            const s32 pattern = syntax_.CodedBlockPattern(true);
            if (pattern < 0) return kErrors["ERR_VID_H264DEC_INTRA_MB_CBP"];
            mb_.u8Cbp = static_cast<u8>(pattern);
        } else {
            mb_.u8Cbp = static_cast<u8>((type > 12 ? 15 : 0) | (type - 1) / 4 % 3 << 4);
        }
        if (const u32 error = ParseResidual(type != 0, kErrors["ERR_VID_H264DEC_INTRA_DELTA_QP"])) return error;
        StoreRecord(static_cast<u8>(chromaMode));
        return 0;
    }

    // Modes of Intra 4x4 and 8x8 blocks; false when one needs samples that are missing.
    bool ParseBlockModes() {
        s8 cache[40];
        const auto fill = [&](H264DecNeighbour which, const H264DecMbEdge& edge, s32 cell, s32 step) {
            for (s32 i = 0; i < 4; ++i)
                cache[cell + i * step] = mb_.u8NbAvail & which ? edge.as8IntraMode[i] : s8{-1};
        };
        fill(kNbTop, context_.ptTopMbNb->tBottom, 4, 1);
        fill(kNbLeft, context_.ptLeftMbNb->tRight, 11, 8);

        const bool whole = mb_.u8Transform8x8Flag;
        u8* const kernelModes = motion_.tIntra.au8IntraKernelMode;
        for (u32 b = 0; b < 16; b += whole ? 4 : 1) {
            s8* const cell = cache + H264DecCachePos[b];
            const s32 least = std::min(cell[-1], cell[-8]);
            const s32 predicted = least < 0 ? 2 : least;
            const s32 coded = syntax_.IntraMode();
            const s8 mode = static_cast<s8>(coded < 0 ? predicted : coded + (coded >= predicted));
            // An 8x8 block sees the neighbours of this 4x4 block of its quadrant.
            static constexpr u8 kSameNeighbours[4] = {0, 5, 8, 15};
            const u8 around = kBlockNeighbours[mb_.u8NbAvail][whole ? kSameNeighbours[b >> 2] : b];
            const u8 kernel = kBlockKernelMode[around][static_cast<u8>(mode)];
            if (kernel == kMissingSamples) return false;
            cell[0] = mode;
            kernelModes[b] = kernel;
            if (whole) {
                cell[1] = cell[8] = cell[9] = mode;
                std::memset(kernelModes + b, kernel, 4);
            }
        }
        std::memcpy(record_.tBottom.as8IntraMode, cache + 36, 4);
        for (s32 i = 0; i < 4; ++i)
            record_.tRight.as8IntraMode[i] = cache[15 + 8 * i];
        return true;
    }

    u32 ParsePcm() {
        const u8* samples = syntax_.PcmSamples();
        if (!samples) return kErrors["ERR_VID_H264DEC_INPUTBS_LEN_OUT_RANGE"];
        const auto copy = [&](u8* plane, s32 stride, s32 size) {
            u8* to = plane + size * context_.u16MbX + static_cast<ptrdiff_t>(size) * context_.u16MbY * stride;
            for (s32 line = 0; line < size; ++line, to += stride, samples += size)
                std::memcpy(to, samples, static_cast<size_t>(size));
        };
        copy(context_.tPic.pu8PicY, context_.tPic.l32YStride, 16);
        copy(context_.tPic.pu8PicU, context_.tPic.l32UVStride, 8);
        copy(context_.tPic.pu8PicV, context_.tPic.l32UVStride, 8);

        SetType(kMbIntraPcm);
        mb_.u8Cbp = 0x2F;
        // For deblocking; the next mb_qp_delta counts from u8CurQp as before.
        SetQps(0, ChromaQp(context_, 0, 0), ChromaQp(context_, 1, 0));
        context_.u8LastQpDelta = 0;
        record_.u8CodedDCFlags = 7;
        StoreRecord(0);
        std::memset(record_.tBottom.au8Nnz, 16, 8);
        std::memset(record_.tRight.au8Nnz, 16, 8);
        return 0;
    }

    // ---- inter macroblocks ----

    u32 ParseSkip() {
        if (context_.tSlice.u8SliceType == kSliceP) {
            SetType(kMb16x16L0);
            StoreMotion<16>(context_, 0, 0, H264DecPSkipMotion(context_), 0);
            StoreMotion<16>(context_, 1, 0, {0, 0}, H264DEC_REF_NOT_USED);
        } else if (const u32 error = H264DecDirectMotion(context_, mb_.u8Split4x4)) {
            return error;
        }
        record_.s8MbType = kMbSkip;
        context_.u8LastQpDelta = 0;
        StoreRecord(0);
        return 0;
    }

    u32 ParseMotionP(u32 type) {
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

    u32 ParseMotionB(u32 type) {
        if (type == 0) {
            SetType(kMbDirect);
            syntax_.BeginMotion();
            smallParts_ = !context_.tSlice.u8Direct8x8InferenceFlag;
            return H264DecDirectMotion(context_, mb_.u8Split4x4);
        }
        if (type <= 3) return ParseWhole(static_cast<PartLists>(type));
        if (type == 22) return ParseQuadrants(kSubMbTypesB, true);
        const PartLists* lists = kPartListsB[(type - 4) / 2];
        return type & 1 ? ParseHalves<PartShape::k8x16>(lists[0], lists[1])
                        : ParseHalves<PartShape::k16x8>(lists[0], lists[1]);
    }

    // ref_idx of the partition that starts in a quadrant and covers `quadrants`.
    u32 ReadRef(s32 list, u32 quadrant, u32 quadrants, s8& ref) {
        const u32 active = list == 0 ? context_.tSlice.u8NumRefIdxL0Active : context_.tSlice.u8NumRefIdxL1Active;
        ref = 0;
        if (active <= 1) return 0;
        const u32 value = syntax_.RefIdx(list, quadrant);
        const H264DecRefPicList& entries = list == 0 ? context_.tRefList0 : context_.tRefList1;
        if (value >= static_cast<u32>(entries.l32RefCount)) return kErrors["ERR_VID_H264DEC_MAX_REF_NUM"];
        ref = static_cast<s8>(value);
        syntax_.SetRef(list, quadrants, value > 0);
        return 0;
    }

    // Reads the difference of a partition; its size is in 4x4 blocks.
    H264DecMv ReadMv(H264DecMv predicted, s32 list, u32 block, s32 width, s32 height) {
        const H264DecMv difference = syntax_.Mvd(list, block, width, height);
        return {static_cast<s16>(predicted.x + difference.x), static_cast<s16>(predicted.y + difference.y)};
    }

    u32 ParseWhole(PartLists lists) {
        SetType(static_cast<H264DecMbType>(lists));
        syntax_.BeginMotion();
        s8 ref[2] = {H264DEC_REF_NOT_USED, H264DEC_REF_NOT_USED};
        for (s32 list = 0; list < 2; ++list)
            if (lists >> list & 1)
                if (const u32 error = ReadRef(list, 0, 15, ref[list])) return error;
        for (s32 list = 0; list < 2; ++list) {
            H264DecMv mv = {0, 0};
            if (lists >> list & 1) mv = ReadMv(H264DecNeighbourMvPred(context_, ref[list], list), list, 0, 4, 4);
            StoreMotion<16>(context_, list, 0, mv, ref[list]);
        }
        return 0;
    }

    template <PartShape kShape>
    u32 ParseHalves(PartLists lists0, PartLists lists1) {
        constexpr bool kWide = kShape == PartShape::k16x8;
        constexpr s32 kWidth = kWide ? 4 : 2, kHeight = kWide ? 2 : 4;
        constexpr u32 kSecond = kWide ? 8 : 4;  // first block of the second partition
        constexpr u32 kQuadrants[2] = {kWide ? 3u : 5u, kWide ? 12u : 10u};
        constexpr u32 kBetween = kWide ? 20 : 13;  // cell of the first partition beside the second one
        SetType(kWide ? kMb16x8 : kMb8x16);
        syntax_.BeginMotion();
        const PartLists lists[2] = {lists0, lists1};
        s8 ref[2][2] = {{H264DEC_REF_NOT_USED, H264DEC_REF_NOT_USED}, {H264DEC_REF_NOT_USED, H264DEC_REF_NOT_USED}};
        for (s32 list = 0; list < 2; ++list)
            for (s32 part = 0; part < 2; ++part)
                if (lists[part] >> list & 1)
                    if (const u32 error = ReadRef(list, part * kSecond / 4, kQuadrants[part], ref[list][part]))
                        return error;

        for (s32 list = 0; list < 2; ++list) {
            H264DecMv mv[2] = {};
            if ((lists0 | lists1) >> list & 1) {
                H264DecMotionCache cache;
                cache.as8RefIdx[H264DecCachePos[0]] = cache.as8RefIdx[kBetween] = ref[list][0];
                cache.as8RefIdx[H264DecCachePos[kSecond]] = ref[list][1];
                cache.as8RefIdx[24] = H264DEC_REF_UNAVAILABLE;
                H264DecFillMotionCache(context_, cache, list);
                if (lists0 >> list & 1)
                    mv[0] = ReadMv(H264DecPredictMv(cache, 0, kWidth, kShape), list, 0, kWidth, kHeight);
                cache.atMv[kBetween] = mv[0];
                if (lists1 >> list & 1)
                    mv[1] = ReadMv(H264DecPredictMv(cache, kSecond, kWidth, kShape), list, kSecond, kWidth, kHeight);
            }
            for (u32 quadrant = 0; quadrant < 4; ++quadrant) {
                const s32 part = kQuadrants[1] >> quadrant & 1;
                StoreMotion<4>(context_, list, 4 * quadrant, mv[part], ref[list][part]);
            }
        }
        return 0;
    }

    template <size_t kTypes>
    u32 ParseQuadrants(const SubMbType (&types)[kTypes], bool readRefs) {
        syntax_.BeginMotion();
        SubMbType sub[4];
        u32 direct = 0, small = 0;
        for (u32 q = 0; q < 4; ++q) {
            const u32 type = syntax_.SubMbType();
            if (type >= kTypes) return kErrors["ERR_VID_H264DEC_INTER_SUB_PART_MODE"];
            sub[q] = types[type];
            direct |= static_cast<u32>(sub[q].lists == kNoList) << q;
            small |= static_cast<u32>(sub[q].shape != SubShape::k8x8) << q;
        }
        if (direct) {
            u8 split = 0;
            if (const u32 error = H264DecDirectMotion(context_, split, direct)) return error;
            mb_.u8Split4x4 = static_cast<u8>(split & direct);
        }
        mb_.u8Split4x4 |= static_cast<u8>(small);
        smallParts_ = small || (direct && !context_.tSlice.u8Direct8x8InferenceFlag);
        SetType(kMb8x8);

        const s32 listCount = context_.tSlice.u8SliceType == kSliceB ? 2 : 1;
        s8 ref[2][4];
        std::memset(ref, H264DEC_REF_NOT_USED, sizeof(ref));
        for (s32 list = 0; list < listCount; ++list)
            for (u32 q = 0; q < 4; ++q)
                if (sub[q].lists >> list & 1) {
                    ref[list][q] = 0;
                    if (!readRefs) continue;
                    if (const u32 error = ReadRef(list, q, 1u << q, ref[list][q])) return error;
                }
        for (s32 list = 0; list < listCount; ++list)
            ParseSubMotion(list, sub, ref[list]);
        if (listCount == 1) StoreMotion<16>(context_, 1, 0, {0, 0}, H264DEC_REF_NOT_USED);
        return 0;
    }

    // Vectors of one list, quadrant by quadrant. Direct quadrants have theirs in the motion record.
    void ParseSubMotion(s32 list, const SubMbType (&sub)[4], const s8 (&ref)[4]) {
        H264DecMotionCache cache;
        H264DecFillMotionCache(context_, cache, list);
        cache.as8RefIdx[24] = H264DEC_REF_UNAVAILABLE;
        for (u32 q = 0; q < 4; ++q) {
            const u32 first = 4 * q;
            if (sub[q].lists != kNoList) StoreMotion<4>(context_, list, first, {0, 0}, ref[q]);
            for (u32 b = first; b < first + 4; ++b) {
                cache.as8RefIdx[H264DecCachePos[b]] = motion_.RefIdx(list)[b];
                cache.atMv[H264DecCachePos[b]] = motion_.Mvs(list)[b];
            }
            if (!(sub[q].lists >> list & 1)) continue;
            const SubShape shape = sub[q].shape;
            const u32 width = shape == SubShape::k8x8 || shape == SubShape::k8x4 ? 2 : 1;
            const u32 height = shape == SubShape::k8x8 || shape == SubShape::k4x8 ? 2 : 1;
            for (u32 y = 0; y < 2; y += height) {
                for (u32 x = 0; x < 2; x += width) {
                    const u32 block = first + 2 * y + x;
                    const H264DecMv predicted =
                        H264DecPredictMv(cache, static_cast<s32>(block), static_cast<s32>(width), PartShape::kOther);
                    const H264DecMv mv =
                        ReadMv(predicted, list, block, static_cast<s32>(width), static_cast<s32>(height));
                    for (u32 i = 0; i < height; ++i)
                        for (u32 j = 0; j < width; ++j) {
                            StoreMotion<1>(context_, list, block + 2 * i + j, mv, ref[q]);
                            cache.atMv[H264DecCachePos[block] + 8 * i + j] = mv;
                        }
                }
            }
        }
    }

    u32 ParseInterResidual() {
        const s32 pattern = syntax_.CodedBlockPattern(false);
        if (pattern < 0) return kErrors["ERR_VID_H264DEC_INTER_MB_CBP"];
        mb_.u8Cbp = static_cast<u8>(pattern);
        if (pattern & 15 && context_.tSlice.u8Transform8x8ModeFlag && !smallParts_)
            mb_.u8Transform8x8Flag = syntax_.Transform8x8Flag();
        const u32 qpError =
            Syntax::kCabac ? kErrors["ERR_VID_H264DEC_INTRA_DELTA_QP"] : kErrors["ERR_VID_H264DEC_INTER_DELTA_QP"];
        if (const u32 error = ParseResidual(false, qpError)) return error;
        StoreRecord(0);
        syntax_.EndMotion();
        return 0;
    }

    // ---- common parts ----

    void SetType(H264DecMbType type) { mb_.s8MbType = record_.s8MbType = type; }

    void SetQps(u8 luma, u8 cb, u8 cr) {
        mb_.u8QpY = record_.u8QpY = luma;
        mb_.u8QpCb = record_.u8QpCb = cb;
        mb_.u8QpCr = record_.u8QpCr = cr;
    }

    // mb_qp_delta and the coefficients; without a coded block only Intra 16x16 has them.
    u32 ParseResidual(bool always, u32 qpError) {
        if (!always && mb_.u8Cbp == 0) {
            context_.u8LastQpDelta = 0;
            return 0;
        }
        const s32 delta = syntax_.QpDelta();
        if (delta < -26 || delta > 25) return qpError;
        context_.u8LastQpDelta = delta != 0;
        if (delta != 0) {
            SetCurrentQp(context_, (context_.u8CurQp + delta + 52) % 52);
            SetQps(context_.u8CurQp, context_.u8CurQpCb, context_.u8CurQpCr);
        }
        FillNnzCache(context_, Syntax::kCabac ? IsIntra(mb_.s8MbType) : kNnzUnavailable);
        if (const u32 error = syntax_.Residual()) return error;
        StoreEdgeCounts();
        return 0;
    }

    // What neighbours need to know besides what ResetRecords and the parsing left there.
    void StoreRecord(u8 chromaMode) {
        record_.u8Cbp = mb_.u8Cbp;
        record_.u8Transform8x8Flag = mb_.u8Transform8x8Flag;
        record_.u8IntraChromaPredMode = chromaMode;
    }

    void StoreEdgeCounts() {
        const u8* const cells = context_.au8NnzCache;
        static constexpr u8 kBottom[8] = {36, 37, 38, 39, 17, 18, 41, 42};
        static constexpr u8 kRight[8] = {15, 23, 31, 39, 10, 18, 34, 42};
        for (s32 i = 0; i < 8; ++i) {
            record_.tBottom.au8Nnz[i] = cells[kBottom[i]];
            record_.tRight.au8Nnz[i] = cells[kRight[i]];
        }
    }

    H264DecSliceContext& context_;
    H264DecMBInfo& mb_;
    H264DecMbMotion& motion_;
    H264DecMbNbInfo& record_;
    Syntax syntax_;
    bool smallParts_ = false;  // partitions below 8x8: no 8x8 transform
};

}  // namespace orv::h264dec
