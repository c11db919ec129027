// Reads the syntax elements of the macroblock layer in CAVLC slices.
#pragma once

#include "common/h264/macroblock_tables.h"
#include "h264dec/include/errors.h"
#include "h264dec/source/common/motion_prediction.h"

namespace orv::h264dec {

// The residual of the current macroblock, whose type, pattern and quantisers are known. Returns 0 or an error code.
u32 H264DecCavlcResidual(H264DecSliceContext& context, BitReader& reader);

class CavlcSyntax {
 public:
    static constexpr bool kCabac = false;

    explicit CavlcSyntax(H264DecSliceContext& context) : context_(context), reader_(context.tReader) {}

    // A run of skipped macroblocks is followed by a coded one that reads no run, unless the slice ends there.
    [[gnu::always_inline]] bool Skipped() {
        s32& run = context_.l32MbSkipRun;
        if (run < 0) {
            const u32 read = H264DecReadUe();
            runTooLong_ = read > static_cast<u32>(context_.tPic.l32CodedMbCount - context_.l32CurMbAddr);
            run = runTooLong_ ? 1 : static_cast<s32>(read);
        }
        return run-- > 0;
    }
    u32 MbType() { return H264DecReadUe(); }
    u32 SubMbType() { return H264DecReadUe(); }
    bool Transform8x8Flag() { return reader_.Flag() != 0; }
    s32 IntraMode() { return reader_.Flag() ? -1 : static_cast<s32>(reader_.Bits(3)); }
    u32 IntraChromaPredMode() { return H264DecReadUe(); }
    s32 CodedBlockPattern(bool intra) {
        const u32 code = H264DecReadUe();
        if (code > 47) return -1;
        return intra ? h264::kIntraCodedBlockPattern[code] : h264::kInterCodedBlockPattern[code];
    }
    s32 QpDelta() { return H264DecReadSe(); }
    u32 Residual() { return H264DecCavlcResidual(context_, reader_); }

    u32 RefIdx(s32 list, Partition) {
        return reader_.Te((list == 0 ? context_.tSlice.u8NumRefIdxL0Active : context_.tSlice.u8NumRefIdxL1Active) - 1u);
    }
    H264DecMv Mvd(s32 /*list*/, Partition) {
        const s32 x = H264DecReadSe(), y = H264DecReadSe();
        return {static_cast<s16>(x), static_cast<s16>(y)};
    }
    // No code depends on the motion around it.
    void BeginMotion() {}
    void NoRefIdx(s32 /*list*/, Partition) {}
    void NoMvd(s32 /*list*/, Partition) {}

    const u8* PcmSamples() {
        reader_.ByteAlign();
        if (reader_.BytesLeft() < kPcmBytes) return nullptr;
        const u8* const samples = reader_.BytePointer();
        reader_.SkipBytes(kPcmBytes);
        return samples;
    }

    u32 Finish(u32 error) {
        return !error && (runTooLong_ || reader_.Overrun()) ? kErrors["ERR_VID_H264DEC_INPUTBS_LEN_OUT_RANGE"] : error;
    }

 private:
    // Fetching for every code costs less than asking whether it is needed, which is hard to foresee.
    [[gnu::always_inline]] u32 H264DecReadUe() {
        reader_.Fetch();
        return reader_.Ue();
    }
    [[gnu::always_inline]] s32 H264DecReadSe() {
        reader_.Fetch();
        return reader_.Se();
    }

    H264DecSliceContext& context_;
    BitReader& reader_;
    bool runTooLong_ = false;  // mb_skip_run leaves the picture
};

}  // namespace orv::h264dec
