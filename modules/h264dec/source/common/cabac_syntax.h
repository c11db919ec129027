// What MacroblockParser reads CABAC slices with: gives each syntax element the neighbours that its contexts depend on.
#pragma once

#include <cstdlib>
#include <cstring>

#include "h264dec/include/errors.h"
#include "h264dec/source/common/cabac_elements.h"
#include "h264dec/source/common/motion_prediction.h"

namespace orv::h264dec {

// The residual of the current macroblock, whose type, pattern and quantisers are known.
void H264DecCabacResidual(H264DecSliceContext& context);

class CabacSyntax {
 public:
    static constexpr bool kCabac = true;

    explicit CabacSyntax(H264DecSliceContext& context)
        : context_(context),
          around_(context),
          columns_(context.ptCurMbNb->tBottom.tMotion),
          rows_(context.ptCurMbNb->tRight.tMotion) {}

    [[gnu::always_inline]] bool Skipped() {
        return H264DecCabacMbSkipFlag(context_.tCabac, around_, context_.tSlice.u8SliceType);
    }
    u32 MbType() { return H264DecCabacMbType(context_.tCabac, around_, context_.tSlice.u8SliceType); }
    u32 SubMbType() {
        return context_.tSlice.u8SliceType == kSliceP ? H264DecCabacSubMbTypeP(context_.tCabac)
                                                      : H264DecCabacSubMbTypeB(context_.tCabac);
    }
    bool Transform8x8Flag() { return H264DecCabacTransform8x8Flag(context_.tCabac, around_); }
    s32 IntraMode() { return ReadIntraPredMode(context_.tCabac); }
    u32 IntraChromaPredMode() { return H264DecCabacIntraChromaPredMode(context_.tCabac, around_); }
    s32 CodedBlockPattern(bool /*intra*/) {
        const u32 luma = ReadCbpLuma(context_.tCabac, around_);
        return static_cast<s32>(luma | H264DecCabacCbpChroma(context_.tCabac, around_) << 4);
    }
    s32 QpDelta() { return ReadQpDelta(context_.tCabac, context_.s8MbQpDelta); }
    u32 Residual() {
        H264DecCabacResidual(context_);
        return 0;
    }

    // Motion. The edges of the current record start as those of its neighbours, and each partition in turn writes over
    // its columns and rows: so they always tell what lies above and left of the next one, and are right in the end.
    // Partitions that read nothing for a list must tell so too.
    void BeginMotion() {
        columns_ = around_.top.tBottom.tMotion;
        rows_ = around_.left.tRight.tMotion;
    }
    u32 RefIdx(s32 list, Partition part) {
        const u32 ref = H264DecCabacRefIdx(context_.tCabac, rows_.au8RefAboveZero[list][part.y / 2],
                                           columns_.au8RefAboveZero[list][part.x / 2]);
        NoteRef(list, part, ref > 0);
        return ref;
    }
    void NoRefIdx(s32 list, Partition part) { NoteRef(list, part, false); }
    [[gnu::always_inline]] H264DecMv Mvd(s32 list, Partition part) {
        const H264DecMvdMagnitude left = rows_.atMvd[list][part.y], top = columns_.atMvd[list][part.x];
        const s32 x = H264DecCabacMvd(context_.tCabac, 0, left.x + top.x);
        const s32 y = H264DecCabacMvd(context_.tCabac, 1, left.y + top.y);
        const auto magnitude = [](s32 value) { return static_cast<u8>(std::min(std::abs(value), kMvdLimit)); };
        NoteMvd(list, part, {magnitude(x), magnitude(y)});
        return {static_cast<s16>(x), static_cast<s16>(y)};
    }
    void NoMvd(s32 list, Partition part) { NoteMvd(list, part, {0, 0}); }

    // The samples of I_PCM, null when there are too few.
    const u8* PcmSamples() {
        H264DecCabacEngine& engine = context_.tCabac;
        const ptrdiff_t left = CabacBytesLeft(engine);
        if (left < kPcmBytes) return nullptr;
        const u8* const samples = engine.pu8End - left;
        H264DecCabacDecodeInit(engine, samples + kPcmBytes, engine.pu8End);
        return samples;
    }

    u32 Finish(u32 error) {
        return !error && CabacOverrun(context_.tCabac) ? kErrors["ERR_VID_H264DEC_INPUTBS_LEN_OUT_RANGE"] : error;
    }

 private:
    // Sets the first and the last of 1 or 2 halves.
    void NoteRef(s32 list, Partition part, bool aboveZero) {
        u8 *const columns = columns_.au8RefAboveZero[list], *const rows = rows_.au8RefAboveZero[list];
        columns[part.x / 2] = columns[(part.x + part.width - 1) / 2] = aboveZero;
        rows[part.y / 2] = rows[(part.y + part.height - 1) / 2] = aboveZero;
    }

    void NoteMvd(s32 list, Partition part, H264DecMvdMagnitude magnitude) {
        const auto fill = [both = std::bit_cast<u16>(magnitude)](H264DecMvdMagnitude* first, s32 count) {
            for (s32 i = 0; i < count; ++i)
                std::memcpy(first + i, &both, sizeof(both));
        };
        fill(columns_.atMvd[list] + part.x, part.width);
        fill(rows_.atMvd[list] + part.y, part.height);
    }

    H264DecSliceContext& context_;
    const CabacNeighbours around_;
    H264DecMotionEdge &columns_, &rows_;
};

}  // namespace orv::h264dec
