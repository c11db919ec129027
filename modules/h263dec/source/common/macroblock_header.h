// The header of a coded macroblock: type, pattern, quantiser and vector.
#pragma once

#include "h263dec/include/decoder.h"

namespace orv::h263dec {
namespace {

// Annex T: what the codes 10 and 11 add to the quantiser.
constexpr s32 ModifiedQuantStep(s32 quant, bool second) {
    if (quant == 1) return second ? 1 : 2;
    const s32 step = quant <= 10 ? 1 : quant <= 20 ? 2 : 3;
    if (!second) return -step;
    return quant == 31 ? -5 : std::min(step, 31 - quant);
}

inline void ReadDquant(H263DecHandle& decoder) {
    BitReader& reader = decoder.reader;
    s32 quant = decoder.quant;
    if (!decoder.header.modifiedQuantisation)
        quant += mpeg::kDquant[reader.Bits(2)];
    else if (reader.Flag())
        quant += ModifiedQuantStep(quant, reader.Flag());
    else
        quant = static_cast<s32>(reader.Bits(5));
    decoder.quant = Clip3(1, 31, quant);
}

// What follows MCBPC in both kinds of picture, up to the vector.
inline u32 H263DecDecodeCBPY(H263DecHandle& decoder, s32 mcbpc, const Macroblock& mb, u32& cbp) {
    const s32 type = mcbpc >> 2;
    const s32 cbpy = mpeg::MP4DecReadCbpy(decoder.reader, mpeg::IsIntra(type));
    if (cbpy == mpeg::kNoSuchCode) return kErrors["ERR_VID_H263DEC_MB_HEADER_CBPY_CODE"];
    cbp = static_cast<u32>(cbpy << 2 | (mcbpc & 3));
    if (mpeg::ChangesQuantiser(type)) ReadDquant(decoder);
    *mb.info = {{}, static_cast<s8>(type)};
    return 0;
}

inline MotionVector H263DecPredictMV(const Macroblock& mb, s32 columns) {
    const MotionVector left = mb.column > 0 ? mb.info[-1].vector : MotionVector{};
    if (mb.firstRowOfGob) return left;
    const MotionVector right = mb.column + 1 < columns ? mb.info[1 - columns].vector : MotionVector{};
    return mpeg::Median(left, mb.info[-columns].vector, right);
}

// Adds the difference to a predicted component.
inline bool H263DecDecodeMVD(BitReader& reader, s16& component) {
    constexpr u32 kRangeBits = 6;
    s32 difference;
    // The largest magnitude exists only with a negative sign.
    if (!mpeg::ReadVectorDifference(reader, 0, difference) || difference == 32) return false;
    component = static_cast<s16>(mpeg::WrapComponent(component + difference, kRangeBits));
    return true;
}

// The whole samples of a prediction lie inside the picture; the last half sample may come from its border.
inline bool PointsInside(s32 macroblock, s32 component, s32 macroblocks) {
    const s32 start = 16 * macroblock + (component >> 1);
    return start >= 0 && start <= 16 * (macroblocks - 1);
}

inline u32 H263DecDecodeIntraMBHeader(H263DecHandle& decoder, const Macroblock& mb, u32& cbp) {
    const s32 mcbpc = mpeg::MP4DecReadMcbpcIntra(decoder.reader);
    if (mcbpc == mpeg::kNoSuchCode) return kErrors["ERR_VID_H263DEC_MB_HEADER_MCBPC_INTRA_CODE"];
    return H263DecDecodeCBPY(decoder, mcbpc, mb, cbp);
}

inline u32 H263DecDecodeInterMBHeader(H263DecHandle& decoder, const Macroblock& mb, u32& cbp) {
    const s32 mcbpc = mpeg::MP4DecReadMcbpcInter(decoder.reader), type = mcbpc >> 2;
    if (mcbpc == mpeg::kNoSuchCode) return kErrors["ERR_VID_H263DEC_MB_HEADER_MCBPC_INTER_CODE"];
    if (type == mpeg::MB_INTER4V || type == mpeg::MB_INTER4V_Q)
        return kErrors["ERR_VID_H263DEC_MB_HEADER_UNSUPPORT_INTER4V"];
    if (const u32 error = H263DecDecodeCBPY(decoder, mcbpc, mb, cbp)) return error;
    if (mpeg::IsIntra(type)) return 0;

    const H263DecFrame& frame = decoder.current;
    MotionVector vector = H263DecPredictMV(mb, frame.l32MbWidth);
    if (!H263DecDecodeMVD(decoder.reader, vector.x) || !H263DecDecodeMVD(decoder.reader, vector.y))
        return kErrors["ERR_VID_H263DEC_MB_HEADER_MVD_CODE"];
    if (!PointsInside(mb.column, vector.x, frame.l32MbWidth)) return kErrors["ERR_VID_H263DEC_MB_HEADER_MVX_OUT_RANGE"];
    if (!PointsInside(mb.row, vector.y, frame.l32MbHeight)) return kErrors["ERR_VID_H263DEC_MB_HEADER_MVY_OUT_RANGE"];
    mb.info->vector = vector;
    return 0;
}

}  // namespace
}  // namespace orv::h263dec
