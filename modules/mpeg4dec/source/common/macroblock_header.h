// The header of a coded macroblock: type, pattern, quantiser and vectors. Every step returns false for a wrong code.
#pragma once

#include "mpeg4dec/include/decoder.h"

namespace orv::mpeg4dec {
namespace {

// The median of the vectors to the left, above and above right of a luma block. One that lies outside the picture or
// the packet counts as zero, but if only one is left, that one is taken.
[[gnu::always_inline]] inline MotionVector MP4DecPredictMv(const MP4DecHandle& decoder, const MP4DecMacroblock& mb,
                                                           s32 block) {
    const MP4DecMbInfo* const info = mb.ptMbInfo;
    const MotionVector* const own = info->al32Mv;
    // All three neighbours of the last block lie in this macroblock and are already read, so
    // nothing can be missing.
    if (block == 3) return mpeg::Median(own[2], own[0], own[1]);

    // Counts macroblocks since the packet began. With a width of 22 and a packet from 30,
    // macroblock 51 has inPacket 21: the one above, 29, belongs to an earlier packet, but the one
    // above right, 30, can be used.
    const s32 width = decoder.MbWidth(), inPacket = mb.number - decoder.vop.packetStart;
    const bool hasLeft = block == 1 || (mb.column > 0 && inPacket >= 1);
    // Blocks 0 and 2 look at the right-hand blocks 1 and 3 of the macroblock to the left, hence
    // block + 1.
    const MotionVector left = block == 1 ? own[0] : hasLeft ? info[-1].al32Mv[block + 1] : MotionVector{};
    if (block == 2) return mpeg::Median(left, own[0], own[1]);

    const bool hasAbove = inPacket >= width, hasRight = mb.column + 1 < width && inPacket >= width - 1;
    // The lower blocks of the row above touch this one: 2 above block 0, 3 above block 1.
    const MotionVector above = hasAbove ? info[-width].al32Mv[block + 2] : MotionVector{};
    const MotionVector right = hasRight ? info[1 - width].al32Mv[2] : MotionVector{};
    // With no neighbour at all the median of three zeros gives zero.
    if (hasLeft + hasAbove + hasRight == 1) return hasLeft ? left : hasAbove ? above : right;
    return mpeg::Median(left, above, right);
}

[[gnu::always_inline]] inline bool MP4DecReadMvd(BitReader& reader, u32 fcode, MotionVector predicted,
                                                 MotionVector& vector) {
    s32 x, y;
    if (!mpeg::ReadVectorDifference(reader, fcode - 1, x) || !mpeg::ReadVectorDifference(reader, fcode - 1, y))
        return false;
    // The sum wraps instead of being clamped. With fcode 1 the range has 6 bits, so 30 + 5 = 35
    // becomes -29. The vector is written only after both differences were read, so a failure
    // leaves it as it was.
    const u32 rangeBits = 5 + fcode;
    vector = mpeg::VectorOf(mpeg::WrapComponent(predicted.x + x, rangeBits),
                            mpeg::WrapComponent(predicted.y + y, rangeBits));
    return true;
}

// Each field has a vector; their vertical components are coded in lines of the field.
inline bool ReadFieldVectors(BitReader& reader, u32 fcode, MotionVector predicted, MP4DecMacroblock& mb,
                             MotionVector& al32FieldMvAvg) {
    // Both reference flags precede the two vectors in the stream.
    for (s32& reference : mb.s8FieldRef)
        reference = static_cast<s32>(reader.Flag());
    for (MotionVector& vector : mb.fieldVectors) {
        if (!MP4DecReadMvd(reader, fcode, mpeg::VectorOf(predicted.x, predicted.y / 2), vector)) return false;
        // Doubled to lines of the frame, the unit of the other vectors; PredictField halves it
        // again.
        vector.y = static_cast<s16>(mpeg::WrapComponent(2 * vector.y, 5 + fcode));
    }
    const auto [top, bottom] = mb.fieldVectors;
    // The mean of both fields serves only to predict later vectors, while the picture is built
    // from fieldVectors.
    al32FieldMvAvg = mpeg::VectorOf(mpeg::ChromaComponent(top.x + bottom.x), mpeg::ChromaComponent(top.y + bottom.y));
    return true;
}

inline void SetVectors(MP4DecMbInfo& info, MotionVector vector) {
    std::fill_n(info.al32Mv, 4, vector);
}

inline bool ReadVectors(MP4DecHandle& decoder, u32 fcode, MP4DecMacroblock& mb) {
    BitReader& reader = decoder.tBitReader;
    MP4DecMbInfo& info = *mb.ptMbInfo;
    // The same mb serves one macroblock after another, so the flag of the last one must be
    // cleared.
    mb.u8FieldPred = false;
    if (info.s8MbType == mpeg::MB_INTER4V) {
#pragma GCC unroll 4
        // Each vector has to be stored before the next is read, because blocks 1 to 3 are
        // predicted from those before them.
        for (s32 block = 0; block < 4; ++block)
            if (!MP4DecReadMvd(reader, fcode, MP4DecPredictMv(decoder, mb, block), info.al32Mv[block])) return false;
        return true;
    }
    mb.u8FieldPred = decoder.vol.s16Interlaced && reader.Flag();
    const MotionVector predicted = MP4DecPredictMv(decoder, mb, 0);
    MotionVector vector = {};
    const bool good = mb.u8FieldPred ? ReadFieldVectors(reader, fcode, predicted, mb, vector)
                                     : MP4DecReadMvd(reader, fcode, predicted, vector);
    // Also done after a failed read, when the vector is still zero, so no vectors of an earlier
    // picture remain.
    SetVectors(info, vector);
    return good;
}

// What follows MCBPC in both kinds of VOP, up to the vectors.
[[gnu::always_inline]] inline bool ParseModes(MP4DecHandle& decoder, s32 mcbpc, s32 quantiser, MP4DecMacroblock& mb) {
    BitReader& reader = decoder.tBitReader;
    const s32 type = mcbpc >> 2;
    if (mcbpc == mpeg::kNoSuchCode || type == mpeg::MB_INTER4V_Q) return false;
    const bool intra = mpeg::IsIntra(type);
    mb.l32AcPred = intra && reader.Flag();
    const s32 cbpy = mpeg::MP4DecReadCbpy(reader, intra);
    if (cbpy == mpeg::kNoSuchCode) return false;
    // Luma takes the upper four bits, chroma the lower two: cbpy 1010 and chroma 01 give 101001.
    mb.u32Cbp = static_cast<u32>(cbpy << 2 | (mcbpc & 3));
    // Must come before the quantiser changes below, as the threshold applies to the value before
    // the change.
    mb.separateDc = quantiser < decoder.vop.l32IntraDcThr;
    if (mpeg::ChangesQuantiser(type)) quantiser = Clip3(1, 31, quantiser + mpeg::kDquant[reader.Bits(2)]);
    mb.s16DctType = decoder.vol.s16Interlaced && (intra || mb.u32Cbp) && reader.Flag();
    // Kept for the next macroblock, which may start from it.
    decoder.vop.l32RunningQuant = quantiser;
    mb.ptMbInfo->s8MbType = static_cast<s8>(type);
    mb.ptMbInfo->u8Quant = static_cast<u8>(quantiser);
    return true;
}

inline bool MP4DecParseIntraMbHeader(MP4DecHandle& decoder, MP4DecMacroblock& mb) {
    return ParseModes(decoder, mpeg::MP4DecReadMcbpcIntra(decoder.tBitReader), decoder.vop.l32RunningQuant, mb);
}

inline bool MP4DecParseInterMbHeader(MP4DecHandle& decoder, u32 fcode, MP4DecMacroblock& mb) {
    const MP4DecVop& vop = decoder.vop;
    // Without s16KeepQuant a change of quantiser lasts for one macroblock only.
    const s32 quantiser = vop.s16KeepQuant ? vop.l32RunningQuant : vop.l32VopQuant;
    if (!ParseModes(decoder, mpeg::MP4DecReadMcbpcInter(decoder.tBitReader), quantiser, mb)) return false;
    if (!mpeg::IsIntra(mb.ptMbInfo->s8MbType)) return ReadVectors(decoder, fcode, mb);
    // Neighbours read these vectors without looking at the type, so an intra macroblock must hold
    // zeros.
    SetVectors(*mb.ptMbInfo, {});
    return true;
}

}  // namespace
}  // namespace orv::mpeg4dec
