// The loop over the rows, slices and macroblocks of a band, the same for all four coders.
#include <algorithm>
#include <cstring>

#include "common/base/copy_plane.h"
#include "h264enc/include/errors.h"
#include "h264enc/include/headers.h"
#include "h264enc/include/instance.h"

namespace orv::h264enc {
namespace {

// Encodes the rows of one band as one or more slices. Each macroblock is set up from the source
// and its neighbours, given to the coder's decide, transformed, settled and then written, and
// every step works on what the earlier ones left in inst.mb. The record saved for it in mbInfo is
// what later macroblocks read as their left or upper neighbour, so it has to be complete before
// the next one starts. Bits and cost add up over a row and go to the rate control, which steps the
// QP of the next row.
constexpr s32 kFlatDeviation = 64, kFlatQp = 20;

// Copies a block of kSize x kSize into rows of 16 bytes; where the picture ends inside it, zeros follow.
template <s32 kSize>
void MemFrameCopy(u8* dst, const u8* plane, ptrdiff_t stride, s32 x, s32 y, s32 width, s32 height) {
    const u8* const src = plane + y * stride + x;
    if (x + kSize <= width && y + kSize <= height) [[likely]]
        return CopyPlane(src, stride, dst, 16, kSize, kSize);
    for (s32 row = 0; row < kSize; ++row)
        std::memset(dst + 16 * row, 0, kSize);
    CopyPlane(src, stride, dst, 16, std::min(kSize, width - x), std::min(kSize, height - y));
}

void LoadSource(H264EncInstance& inst) {
    const SourcePicture& source = inst.picture.source;
    const s32 x = inst.mb.x, y = inst.mb.y;
    MemFrameCopy<16>(inst.source, source.y, source.lumaStride, 16 * x, 16 * y, source.width, source.height);
    MemFrameCopy<8>(inst.sourceChroma, source.u, source.chromaStride, 8 * x, 8 * y, source.width / 2,
                    source.height / 2);
    // V lies 8 bytes to the right of U, so the two share rows of 16 bytes.
    MemFrameCopy<8>(inst.sourceChroma + 8, source.v, source.chromaStride, 8 * x, 8 * y, source.width / 2,
                    source.height / 2);
}

// Both are inlined by force: the compiler drops the call of a function that does nothing but prefetch.
[[gnu::always_inline]] inline void Prefetch(const u8* plane, ptrdiff_t offset) {
    // As a number: at the end of the host's picture the address may lie outside it.
    __builtin_prefetch(reinterpret_cast<const void*>(reinterpret_cast<uintptr_t>(plane) + offset));
}

// The host's picture is seldom in the cache, and 32 of its lines are read side by side, more than a processor follows
// by itself. Each macroblock asks for its share of those lines, two cache lines ahead.
[[gnu::always_inline]] inline void PrefetchSource(const SourcePicture& source, s32 x, s32 y) {
    constexpr s32 kAhead = 128;
    for (s32 line = 0; line < 4; ++line)
        Prefetch(source.y, (16 * y + 4 * (x % 4) + line) * source.lumaStride + 16 * x + kAhead);
    // Eight macroblocks span 64 bytes of chroma, so each asks for just one of the 8 lines.
    const ptrdiff_t chroma = (8 * y + x % 8) * source.chromaStride + 8 * x + kAhead;
    Prefetch(source.u, chroma);
    Prefetch(source.v, chroma);
}

// A neighbour counts only if it lies in the same slice, which follows from how many macroblocks of
// the slice come before this one.
void FindNeighbours(H264EncInstance& inst, s32 sliceStart) {
    H264EncMBContext& mb = inst.mb;
    const s32 width = inst.picture.mbWidth, before = mb.address - sliceStart;
    // With rows of 10 and a slice that starts at address 25, address 35 has 10 before it. Left
    // (34), top (25) and top right (26) are available, but the top left (24) belongs to an earlier
    // slice.
    mb.neighbourAvail = (mb.x > 0 && before >= 1 ? u32{kLeft} : 0) | (before >= width ? u32{kTop} : 0) |
                        (mb.x > 0 && before > width ? u32{kTopLeft} : 0) |
                        (mb.x < width - 1 && before >= width - 1 ? u32{kTopRight} : 0);
    mb.intraAvail = mb.neighbourAvail;
    // Constrained intra prediction takes inter neighbours out of intraAvail alone. neighbourAvail
    // must keep them, since the CABAC contexts are chosen by it.
    if (!inst.picture.tools.constrainedIntra) return;
    const std::pair<u32, s32> neighbours[] = {{kLeft, 1}, {kTop, width}, {kTopLeft, width + 1}, {kTopRight, width - 1}};
    for (const auto& [bit, distance] : neighbours)
        if (mb.intraAvail & bit && !IsIntra(mb.info[-distance].mbType)) mb.intraAvail &= ~bit;
}

void SaveCounts(const H264EncMBContext& mb, H264EncMBInfo& info) {
    info.codedBlocks = 0;
    if (mb.CodedBlockPattern() == 0) {
        std::memset(info.totalCoeffLuma, 0, sizeof(info.totalCoeffLuma));
        std::memset(info.totalCoeffChroma, 0, sizeof(info.totalCoeffChroma));
        return;
    }
    CopyPlane(mb.nzCache + kLumaInCache, kCacheStride, info.totalCoeffLuma, 4, 4, 4);
    for (s32 plane = 0; plane < 2; ++plane)
        CopyPlane(mb.nzCache + kChromaInCache[plane], kCacheStride, info.totalCoeffChroma + 4 * plane, 2, 2, 2);
    u32 coded = 0;
    if (mb.transform8x8) {
        // An 8x8 transform covers four 4x4 blocks, so all four are marked together. Bits are in
        // raster order: quadrant 2 holds blocks 8, 9, 12 and 13, which gives 0x3300.
        constexpr u32 kBlocksOfQuadrant[4] = {0x0033, 0x00CC, 0x3300, 0xCC00};
        for (s32 quadrant = 0; quadrant < 4; ++quadrant)
            if (mb.cbpLuma >> quadrant & 1) coded |= kBlocksOfQuadrant[quadrant];
    } else {
        for (s32 block = 0; block < 16; ++block)
            coded |= u32{info.totalCoeffLuma[block] != 0} << block;
    }
    info.codedBlocks = static_cast<u16>(coded);
}

void SaveIntraMBContext(const H264EncMBContext& mb, H264EncMBInfo& info) {
    info.intraChromaMode = mb.intraChromaMode;
    for (s32 i = 0; i < 4; ++i) {
        // Neighbours below and to the right need just the bottom row and the right column of the
        // 4x4 modes. Intra types without such modes count as DC.
        info.bottomModes[i] = IsIntraNxN(mb.mbType) ? mb.intraModes[12 + i] : s8{kDc};
        info.rightModes[i] = IsIntraNxN(mb.mbType) ? mb.intraModes[4 * i + 3] : s8{kDc};
    }
}

// The search has left the vectors in the record.
void SaveInterMBContext(H264EncMBInfo& info) {
    // Later intra macroblocks may read these fields from an inter neighbour, so they must not keep
    // values from an earlier use of the record.
    info.intraChromaMode = kChromaDc;
    std::fill_n(info.bottomModes, 4, kDc);
    std::fill_n(info.rightModes, 4, kDc);
}

void SaveRecord(const H264EncMBContext& mb, s32 codedQp) {
    H264EncMBInfo& info = *mb.info;
    info.mbType = mb.mbType;
    // The QP that a decoder will hold here, which differs from mb.qp when no delta is sent.
    info.qp = static_cast<u8>(codedQp);
    info.transform8x8 = mb.transform8x8;
    info.cbpWord = static_cast<u16>(mb.CodedBlockPattern() | mb.codedDc);
    // Cleared for every type, because neighbours read these for their contexts. CabacMbMvdCpn
    // fills them in later, when vectors are written.
    std::memset(info.mvd, 0, sizeof(info.mvd));
    SaveCounts(mb, info);
    if (IsIntra(mb.mbType))
        SaveIntraMBContext(mb, info);
    else
        SaveInterMBContext(info);
}

// The state of one pass over a band. What must survive from macroblock to macroblock but has no
// place in the instance is kept here.
class BandLoop {
 public:
    BandLoop(H264EncInstance& inst, BandCoder coder)
        : inst_(inst),
          mb_(inst.mb),
          picture_(inst.picture),
          coder_(coder),
          cabac_(inst.picture.tools.Has(kToolCabac)),
          rateBand_{inst.firstRow, 0} {}

    u32 Run() {
        // Filtering runs one row behind the coding, since intra prediction of row y needs the
        // unfiltered pixels of row y - 1. The band's last row is therefore not filtered in this
        // loop.
        const bool filtersAsItGoes = picture_.tools.Has(kToolDeblocking) && picture_.bandsFinish && inst_.firstRow == 0;
        mb_.qp = rowQp_ = picture_.qp;
        StartSlice(inst_.firstRow * picture_.mbWidth);
        for (s32 y = inst_.firstRow; y < inst_.endRow; ++y) {
            if (coder_.steered) StepRowQp(y);
            if (const u32 error = CodeRow(y)) return error;
            if (filtersAsItGoes && y > 0) DeblockRow(picture_, y - 1);
        }
        // StepRowQp reports a row when the next one begins, so the cost of the last row has to be
        // handed over here.
        if (coder_.steered) RateControlAfterLastRow(*inst_.rateControl, inst_.endRow - 1, static_cast<s32>(rowCost_));
        return BitStreamSliceEnd_c();
    }

 private:
    void StartSlice(s32 address) {
        sliceStart_ = address;
        // The slice header carries this QP, so the first delta of the slice is measured from it.
        codedQp_ = mb_.qp;
        flatRun_ = inst_.skipRun = 0;
        ++inst_.slices;
        H264EncBitWriter& writer = inst_.writer;
        SliceHeaderWrite_c(writer, picture_, address, mb_.qp);
        if (!cabac_) return;
        // CABAC data starts on a byte boundary, and CabacEncodeInit takes over the buffer where
        // the header ends. Hence the order: header, alignment, contexts, coder.
        BitStreamAlign1_c(writer);
        CabacCtxInit(inst_.cabac, picture_.key, mb_.qp);
        CabacEncodeInit(inst_.cabac, writer);
    }

    u32 BitStreamSliceEnd_c() {
        return cabac_ ? AppendUnit(inst_.writer, inst_.cabac.coder.Finish()) : BitStreamPicEnd_c();
    }

    u32 BitStreamPicEnd_c() {
        if (inst_.skipRun > 0) TerminatePSlice_c();
        return EndUnit(inst_.writer);
    }

    // A CAVLC slice may end with skipped macroblocks.
    void TerminatePSlice_c() { inst_.writer.bits.Ue(static_cast<u32>(inst_.skipRun)); }

    s64 SliceBits() const { return cabac_ ? inst_.cabac.coder.Position() : inst_.writer.bits.Position(); }

    s64 BitStreamLength_c() const { return SliceBits() / 8; }

    // Without flat runs, a step that no macroblock has sent is forgotten.
    void StepRowQp(s32 y) {
        RateControl& rc = *inst_.rateControl;
        const s32 step = RateControlBeforeRow(rc, rateBand_, y, static_cast<s32>(rowBits_), static_cast<s32>(rowCost_));
        // With flat runs the last QP sent may be kFlatQp, which would pull the whole row down.
        // With a row QP of 30 and a step of 2 the next row gets 32, not 22.
        const s32 from = picture_.fineFlatRuns ? rowQp_ : codedQp_;
        mb_.qp = rowQp_ = Clip3(rc.minQp, rc.maxQp, from + (picture_.rowSteps ? step : 0));
        rowBits_ = rowCost_ = 0;
    }

    // Lowers the QP for the first macroblock of each flat run only: three flat ones in a row count
    // 1, 2, 3, and just the first gets kFlatQp. A run goes on across the end of a row, but not
    // into a new slice.
    void FollowFlatRuns() {
        const bool flat =
            mb_.y < picture_.mbHeight - 1 && H264EncDspTable.Deviation16x16(inst_.source, 16) < kFlatDeviation;
        flatRun_ = flat ? flatRun_ + 1 : 0;
        mb_.qp = flatRun_ == 1 ? kFlatQp : rowQp_;
    }

    u32 CodeRow(s32 y) {
        s32 qpSum = 0;
        for (s32 x = 0; x < picture_.mbWidth; ++x) {
            SetUpMacroblock(x, y);
            coder_.decide(inst_);
            TransInterEncodeMB16x16(inst_);
            SettleMacroblock();
            WriteMacroblock();
            qpSum += mb_.qp;
            if (SliceIsFull()) {
                if (const u32 error = BitStreamSliceEnd_c()) return error;
                // The slice just closed was the last one allowed, and macroblocks are still left.
                if (inst_.slices == picture_.sliceLimit) return kErrors["ERR_VID_H264ENC_MAX_SLICE_NUM"];
                StartSlice(mb_.address + 1);
            }
        }
        RateControlAfterMB(*inst_.rateControl, qpSum);
        return 0;
    }

    void SetUpMacroblock(s32 x, s32 y) {
        mb_.x = x;
        mb_.y = y;
        mb_.address = y * picture_.mbWidth + x;
        mb_.info = picture_.mbInfo + mb_.address;
        inst_.recon = picture_.MacroblockOf(picture_.recon, x, y);
        PrefetchSource(picture_.source, x, y);
        LoadSource(inst_);
        CopyPlane(inst_.recon.y - 1, picture_.lumaStride, inst_.leftLuma, 1, 1, 16);
        FindNeighbours(inst_, sliceStart_);
        if (picture_.fineFlatRuns && coder_.steered) FollowFlatRuns();
        // Comes after FollowFlatRuns, which may change the QP.
        mb_.lambda = H264EncLambdaTable[mb_.qp];
        mb_.transform8x8 = false;
    }

    // What follows from the residual: whether the macroblock is skipped, and which QP a decoder gives it.
    void SettleMacroblock() {
        // A skipped macroblock sends neither vector nor residual, so both must be what a decoder
        // assumes by itself.
        if (mb_.mbType == kP16x16 && mb_.CodedBlockPattern() == 0 && mb_.info->mv[0] == mb_.skipVector)
            mb_.mbType = kPSkip;
        if (mb_.cbpLuma == 0 && mb_.mbType != kI8x8) mb_.transform8x8 = false;
        mb_.qpDelta = 0;
        if (mb_.SendsQpDelta()) {
            constexpr s32 kQps = kMaxQp + 1;  // differences wrap into -26 to 25
            // From QP 0 to 51: (51 + 52 + 26) % 52 - 26 = -1, which a decoder wraps back to 51.
            mb_.qpDelta = (mb_.qp - codedQp_ + kQps + kQps / 2) % kQps - kQps / 2;
            codedQp_ = mb_.qp;
        }
        SaveRecord(mb_, codedQp_);
    }

    void WriteMacroblock() {
        const bool skipped = mb_.mbType == kPSkip;
        // Says that the slice did not end with the macroblock before. The last one gets Finish
        // instead.
        if (cabac_ && mb_.address != sliceStart_) inst_.cabac.coder.Continue();
        const s64 before = SliceBits();
        if (cabac_ && !picture_.key) CabacMbSkip(inst_, skipped);
        if (skipped) {
            // In CAVLC nothing is written yet; the next coded macroblock or the end of the slice
            // sends the run.
            ++inst_.skipRun;
            return;
        }
        if (cabac_)
            CabacWriteOneMB_c(inst_);
        else
            BsWriteCavlc_c(inst_);
        rowBits_ += SliceBits() - before;
        rowCost_ += mb_.cost;
    }

    bool SliceIsFull() const {
        // A cut after the band's last macroblock would open an empty slice.
        if (mb_.mbType == kPSkip || mb_.address + 1 == inst_.endRow * picture_.mbWidth) return false;
        // Tested once the macroblock is written, so a slice can exceed sliceBytes by part of its
        // last macroblock.
        return BitStreamLength_c() > picture_.sliceBytes ||
               (coder_.steered && mb_.address + 1 - sliceStart_ >= picture_.mbsPerSlice);
    }

    H264EncInstance& inst_;
    H264EncMBContext& mb_;
    const PictureSetup& picture_;
    const BandCoder coder_;
    const bool cabac_;

    RateControlBand rateBand_;
    s64 rowBits_ = 0, rowCost_ = 0;
    s32 rowQp_ = 0;
    s32 codedQp_ = 0;  // the last that a decoder has heard of
    s32 flatRun_ = 0;
    s32 sliceStart_ = 0;
};

}  // namespace

u32 EncodeBand(H264EncInstance& inst, BandCoder coder) {
    return BandLoop(inst, coder).Run();
}

}  // namespace orv::h264enc
