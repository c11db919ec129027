/*
 * Packs syntax elements bit by bit into H.264 units for decoder tests. A writer collects the
 * payload of one unit, header byte included, and Finish turns it into the bytes of the stream.
 * Slice headers follow choices made in the parameter sets, such as field widths, the order count
 * type and whether fields can occur, so both public functions need the same StreamParams. A
 * picture is one slice, plus another for a lower half that is coded on its own.
 */
#include "stream_writer.h"

namespace orv {
namespace {

using namespace h264dec;

class UnitWriter {
 public:
    explicit UnitWriter(u32 header) { Put(header, 8); }

    // Takes the low `bits` bits of value, highest first, and fills each byte from its top bit. On
    // a byte boundary, Put(5, 3) starts a new byte 0xA0.
    void Put(u32 value, s32 bits) {
        while (bits-- > 0) {
            if (free_ == 0) {
                payload_.push_back(0);
                free_ = 8;
            }
            payload_.back() |= static_cast<u8>((value >> bits & 1) << --free_);
        }
    }
    // Exp-Golomb code: value + 1 in binary, after as many zeros as it has bits behind its leading
    // one. For 3 that is 4 = 100, so 00100; 0 is a single 1.
    void Ue(u32 value) {
        s32 length = 0;
        while ((value + 1) >> (length + 1))
            ++length;
        Put(0, length);
        Put(value + 1, length + 1);
    }
    // Maps 0, 1, -1, 2, -2 to 0, 1, 2, 3, 4.
    void Se(s32 value) { Ue(value > 0 ? static_cast<u32>(2 * value - 1) : static_cast<u32>(-2 * value)); }
    // The rest of the last byte is zero already, so giving up its free bits is enough.
    void Align() { free_ = 0; }

    // The whole unit, with start code and emulation prevention
    Bytes Finish() {
        // The stop bit goes into payload_ itself, so Finish may be called only once per writer.
        Put(1, 1);
        Bytes unit = {0, 0, 0, 1};
        s32 zeros = 0;
        for (const u8 byte : payload_) {
            // Breaks up what would read as a start code: 00 00 01 becomes 00 00 03 01. The count
            // restarts after the inserted 3, so the next zero counts as the first.
            if (zeros == 2 && byte <= 3) {
                unit.push_back(3);
                zeros = 0;
            }
            unit.push_back(byte);
            zeros = byte == 0 ? zeros + 1 : 0;
        }
        return unit;
    }

 private:
    Bytes payload_;
    s32 free_ = 0;  // bits of the last byte
};

void Append(Bytes& to, const Bytes& from) {
    to.insert(to.end(), from.begin(), from.end());
}

void WriteHeader(UnitWriter& out, const StreamParams& params, const WrittenPicture& picture, s32 firstMb) {
    const bool field = picture.structure != kFrame;
    out.Ue(static_cast<u32>(firstMb));
    out.Ue(picture.type == 'P' ? 5 : picture.type == 'B' ? 6 : 7);
    out.Ue(0);
    out.Put(picture.frameNum, 4);
    if (!params.framesOnly) {
        out.Put(field, 1);
        if (field) out.Put(picture.structure == kBottomField, 1);
    }
    if (picture.idr) out.Ue(0);
    // Six bits, because Ue(2) in the parameter set stands for 2 + 4. A negative count wraps: -2 is
    // written as 62.
    if (params.pocType == 0) out.Put(static_cast<u32>(picture.poc), 6);
    if (params.pocType == 1) out.Se(picture.poc);
    if (picture.type == 'B') out.Put(1, 1);  // spatial direct prediction
    if (picture.type != 'I') {
        // Overrides the default of one reference from the picture parameter set, so activeRefs
        // must be at least 1.
        out.Put(1, 1);
        out.Ue(picture.activeRefs - 1);
        if (picture.type == 'B') out.Ue(picture.activeRefs - 1);
        if (picture.type == 'B') out.Put(0, 1);  // B: the operations change list 1
        out.Put(!picture.listOps.empty(), 1);
        for (const H264DecListOp& op : picture.listOps) {
            out.Ue(op.u32ModificationOfPicNumsIdc);
            out.Ue(op.u32Value);
        }
        if (!picture.listOps.empty()) out.Ue(3);
    }
    if (picture.reference && picture.idr) {
        // Two flags in one write; the upper one, no_output_of_prior_pics_flag, stays 0.
        out.Put(picture.longTerm, 2);
    } else if (picture.reference) {
        out.Put(!picture.markingOps.empty(), 1);
        for (const H264DecMarkingOp& op : picture.markingOps) {
            out.Ue(op.u32Operation);
            if (op.u32Operation == 1 || op.u32Operation == 3) out.Ue(op.u32DifferenceOfPicNumsMinus1);
            if (op.u32Operation == 2) out.Ue(op.u32LongTermPicNum);
            if (op.u32Operation == 3 || op.u32Operation == 6) out.Ue(op.u32LongTermFrameIdx);
            if (op.u32Operation == 4) out.Ue(op.u32MaxLongTermFrameIdxPlus1);
        }
        if (!picture.markingOps.empty()) out.Ue(0);
    }
    out.Se(0);  // slice_qp_delta
}

// An I_PCM macroblock sets the level; Intra 16x16 macroblocks without residual take it over.
void WriteIntraMacroblocks(UnitWriter& out, s32 width, s32 count, s32 level) {
    out.Ue(25);
    out.Align();
    for (s32 i = 0; i < 384; ++i)
        out.Put(static_cast<u32>(i < 256 ? level : 128), 8);
    // An I_PCM macroblock counts as 16 coefficients for its neighbours. So macroblock 1 (to its
    // right) and macroblock `width` (below it) need the code for "none" from the table for many
    // coefficients, 000011, while the others see only zeros and need a single 1.
    for (s32 i = 1; i < count; ++i) {
        out.Ue(3);  // DC prediction
        out.Ue(0);
        out.Se(0);
        // No coefficients, beside the many of the I_PCM macroblock or elsewhere
        if (i == 1 || i == width)
            out.Put(3, 6);
        else
            out.Put(1, 1);
    }
}

// Macroblocks of one 16x16 block that does not move
void WriteInterMacroblocks(UnitWriter& out, s32 count, const WrittenPicture& picture) {
    for (s32 i = 0; i < count; ++i) {
        out.Ue(0);                            // mb_skip_run
        out.Ue(picture.type == 'P' ? 0 : 2);  // P_L0_16x16, B_L1_16x16
        // With two references the index is one inverted bit, so index 0 is written as 1. With one
        // reference it is absent.
        if (picture.activeRefs == 2) out.Put(picture.level == 0, 1);
        if (picture.activeRefs > 2) out.Ue(static_cast<u32>(picture.level));
        out.Se(0);
        out.Se(0);
        out.Ue(0);  // no residual
    }
}

}  // namespace

Bytes WriteParamSets(const StreamParams& params) {
    UnitWriter sps(0x67);
    sps.Put(params.profile, 8);
    sps.Put(40, 16);
    sps.Ue(0);
    sps.Ue(0);  // frame_num has 4 bits
    sps.Ue(params.pocType);
    if (params.pocType == 0) sps.Ue(2);
    if (params.pocType == 1) {
        sps.Put(0, 1);
        sps.Se(params.nonRefOffset);
        sps.Se(params.fieldOffset);
        sps.Ue(static_cast<u32>(params.refOffsets.size()));
        for (const s32 offset : params.refOffsets)
            sps.Se(offset);
    }
    sps.Ue(params.references);
    sps.Put(params.gapsInFrameNum, 1);
    sps.Ue(static_cast<u32>(params.widthInMbs - 1));
    // When fields are allowed, the height counts pairs of macroblock rows: 4 rows give 2 - 1 = 1.
    sps.Ue(static_cast<u32>(params.heightInMbs / (params.framesOnly ? 1 : 2) - 1));
    sps.Put(params.framesOnly, 1);
    if (!params.framesOnly) sps.Put(0, 1);
    sps.Put(1, 1);  // direct_8x8_inference_flag
    sps.Put(params.crop != 0, 1);
    if (params.crop != 0)
        for (const u32 pairs : {0u, params.crop / 2, 0u, params.crop / 2})
            sps.Ue(pairs);
    sps.Put(0, 1);  // no VUI

    UnitWriter pps(0x68);
    pps.Ue(0);
    pps.Ue(0);
    pps.Put(0, 2);  // CAVLC
    pps.Ue(0);
    pps.Ue(0);
    pps.Ue(0);
    pps.Put(0, 3);  // no weights
    pps.Se(0);
    pps.Se(0);
    pps.Se(0);
    pps.Put(0, 3);

    Bytes sets = sps.Finish();
    Append(sets, pps.Finish());
    return sets;
}

Bytes WritePicture(const StreamParams& params, const WrittenPicture& picture) {
    // A reference IDR slice gets 0x65, any other reference slice 0x61 and a non-reference slice
    // without IDR 0x01.
    const u32 header = (picture.reference ? 0x60u : 0u) | (picture.idr ? 5u : 1u);
    const s32 all = params.widthInMbs * params.heightInMbs;
    const bool half =
        picture.halfHeight || picture.structure != kFrame || picture.lowerLevel >= 0 || picture.lowerInter;
    const s32 count = half ? all / 2 : all;
    Bytes units = picture.halfHeight ? UnitWriter(26).Finish() : Bytes();
    UnitWriter slice(header);
    WriteHeader(slice, params, picture, 0);
    if (picture.type == 'I')
        WriteIntraMacroblocks(slice, params.widthInMbs, count, picture.level);
    else if (picture.skipped)
        slice.Ue(static_cast<u32>(all));
    else
        WriteInterMacroblocks(slice, count, picture);
    Append(units, slice.Finish());
    if (picture.lowerLevel >= 0) {
        UnitWriter lower(header);
        WriteHeader(lower, params, picture, count);
        WriteIntraMacroblocks(lower, params.widthInMbs, count, picture.lowerLevel);
        Append(units, lower.Finish());
    }
    if (picture.lowerInter) {
        // The copy keeps the frame number and the marking, so both slices belong to one picture.
        // With a single reference no index is written per macroblock.
        WrittenPicture repeat = picture;
        repeat.type = 'P';
        repeat.level = 0;
        repeat.activeRefs = 1;
        UnitWriter lower(header);
        WriteHeader(lower, params, repeat, count);
        WriteInterMacroblocks(lower, count, repeat);
        Append(units, lower.Finish());
    }
    return units;
}

}  // namespace orv
