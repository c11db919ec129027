// The units of a stream, and the reader of their fixed-length fields.
#pragma once

#include "common/bits/bit_reader.h"
#include "common/nal/nal_records.h"

namespace orv::svac2dec {

enum SVAC2DecNaluType : u8 {
    kUnitFirstSlice = 1,  // up to kUnitLastSlice: the data of one tile
    kUnitLastSlice = 4,
    kUnitSurveillance = 5,
    kUnitSecurity = 6,
    kUnitSequenceHeader = 7,
    kUnitPictureHeader = 8,
    kUnitSecurityAlso = 9,
    kUnitAuthentication = 10,
    kUnitEndOfStream = 15
};

struct SVAC2DecNaluHeader {
    u8 u8Byte;

    s32 Type() const { return u8Byte >> 2 & 15; }
    bool IsSlice() const { return Type() >= kUnitFirstSlice && Type() <= kUnitLastSlice; }
};

inline SVAC2DecNaluHeader HeaderOf(const VidNalRecord& unit) {
    return {unit.pu8Unit[0]};
}

// The records of an access unit, as VidUnpackInput writes them.
struct SVAC2DecNaluChain {
    const u8* pu8Records;
    s32 l32Bytes;

    VidNalWalk Walk() const { return {pu8Records, l32Bytes}; }
};

using SVAC2DecBitstream = BitReader;

// Over what follows the header byte, to the unit's last byte: not every unit has a stop bit.
inline SVAC2DecBitstream SVAC2DecBitstreamInit(const VidNalRecord& unit) {
    return {unit.pu8Unit + 1, unit.l32Bytes - 1};
}

// Reads a field of 1 to 32 bits into a variable that can hold it.
template <class Field>
void SVAC2DecBitstreamGetBits(SVAC2DecBitstream& bits, u32 count, Field& field) {
    field = static_cast<Field>(bits.Bits(count));
}

// Always passes over at least one bit.
inline void SVAC2DecBitstreamByteAlign(SVAC2DecBitstream& bits) {
    bits.Flag();
    bits.ByteAlign();
}

// The signed Exp-Golomb code; of it the low byte counts.
inline s8 SVAC2DecReadUvlc(SVAC2DecBitstream& bits) {
    return static_cast<s8>(bits.Se());
}

// A magnitude, then its sign.
inline s32 SVAC2DecRbSvlc(SVAC2DecBitstream& bits, u32 count) {
    const s32 magnitude = static_cast<s32>(bits.Bits(count));
    return bits.Flag() ? -magnitude : magnitude;
}

}  // namespace orv::svac2dec
