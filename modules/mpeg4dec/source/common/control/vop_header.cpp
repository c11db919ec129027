// The headers of a VOP and of its video packets.
#include <bit>

#include "mpeg4dec/include/decoder.h"

namespace orv::mpeg4dec {
namespace {

constexpr u32 kDamaged = kErrors["ERR_VID_MPEG4DEC_BITSTREAM"];

// By intra_dc_vlc_thr.
constexpr s32 kIntraDcThresholds[8] = {32, 13, 15, 17, 19, 21, 23, 1};

// A field whose width the stream has chosen, and may have chosen as 0.
s32 ReadField(BitReader& reader, u32 bits) {
    return bits ? static_cast<s32>(reader.Bits(bits)) : 0;
}

bool ReadQuantiser(BitReader& reader, const MP4DecVol& vol, s32& quantiser) {
    quantiser = ReadField(reader, vol.l32QuantPrecision);
    return quantiser >= 1 && quantiser <= 31;
}

// modulo_time_base: a 1 for every second that has passed.
s64 ReadSeconds(BitReader& reader) {
    s64 seconds = 0;
    while (reader.Flag())
        ++seconds;
    return seconds;
}

u32 ParseCodedVop(BitReader& reader, const MP4DecVol& vol, MP4DecVop& vop) {
    // Some encoders mean this threshold, like a missing marker bit, to say that every macroblock starts from vop_quant.
    constexpr u32 kThresholdWithoutCarry = 4;
    if (vop.s16VopType == VOP_P) vop.l32RoundingType = static_cast<s32>(reader.Flag());
    const u32 threshold = reader.Bits(3);
    vop.l32IntraDcThr = kIntraDcThresholds[threshold];
    if (threshold == kThresholdWithoutCarry) vop.s16KeepQuant = false;
    if (vol.s16Interlaced) {
        reader.Flag();  // top_field_first
        vop.l32AltVertScan = reader.Flag();
    }
    if (!ReadQuantiser(reader, vol, vop.l32VopQuant)) return kDamaged;
    vop.l32RunningQuant = vop.l32VopQuant;
    vop.l32FcodeForward = vop.s16VopType == VOP_P ? reader.Bits(3) : 1;
    return vop.l32FcodeForward ? 0 : kDamaged;
}

// Repeats most of the VOP's header.
void ParseHeaderExtension(BitReader& reader, const MP4DecVol& vol, MP4DecVop& vop, u32& fcode) {
    ReadSeconds(reader);
    reader.Bits(1 + vol.l32TimeIncBits + 1);  // between markers
    const u32 type = reader.Bits(2);
    vop.l32IntraDcThr = kIntraDcThresholds[reader.Bits(3)];
    if (type != VOP_I && vop.s16VopType == VOP_P) fcode = reader.Bits(3);
}

}  // namespace

u32 MP4DecParseVopHeader(MP4DecHandle& decoder) {
    constexpr s64 kMostSeconds = 128;
    BitReader& reader = decoder.tBitReader;
    decoder.vop = {};
    MP4DecVop& vop = decoder.vop;
    vop.s16VopType = static_cast<VopType>(reader.Bits(2));
    if (vop.s16VopType == VOP_B || vop.s16VopType == VOP_S) return kErrors["ERR_VID_MPEG4DEC_UNSUPPORT_BFRAME"];
    if (ReadSeconds(reader) > kMostSeconds) return kErrors["ERR_VID_MPEG4DEC_TIMEBASE"];
    vop.s16KeepQuant = reader.Flag();             // a marker bit
    reader.Bits(decoder.vol.l32TimeIncBits + 1);  // vop_time_increment, marker
    if (!reader.Flag())
        vop.s16VopType = VOP_NOT_CODED;
    else if (const u32 error = ParseCodedVop(reader, decoder.vol, vop))
        return error;
    return reader.Overrun() ? kDamaged : 0;
}

u32 MP4DecParseVideoPacketHeader(MP4DecHandle& decoder, u32 markerBits, u32& fcode) {
    BitReader& reader = decoder.tBitReader;
    MP4DecVop& vop = decoder.vop;
    reader.Flag();  // the stuffing is at least one bit
    reader.ByteAlign();
    reader.Bits(markerBits);
    vop.packetStart = ReadField(reader, static_cast<u32>(std::bit_width(static_cast<u32>(decoder.MbCount() - 1))));
    if (vop.packetStart >= decoder.MbCount() || !ReadQuantiser(reader, decoder.vol, vop.l32RunningQuant))
        return kDamaged;
    if (reader.Flag()) ParseHeaderExtension(reader, decoder.vol, vop, fcode);
    return fcode ? 0 : kDamaged;
}

}  // namespace orv::mpeg4dec
