// The output of one tile: a unit is built in a work buffer, then appended with a start code and emulation prevention.
#pragma once

#include "common/bits/bit_writer.h"
#include "h265enc/include/config.h"

namespace orv::h265enc {

enum NalUnitType : u32 { kNalTrailR = 1, kNalIdrWRadl = 19, kNalVps = 32, kNalSps = 33, kNalPps = 34 };

struct H265EncBitStream {
    u8* unit;
    s64 unitCapacity;
    u8* output;
    s64 outputCapacity;
    s64 outputBytes;
    bool full;  // a unit did not fit one of the buffers; nothing more is appended
};

void BitStreamInit(H265EncBitStream& stream, u8* output, s64 capacity);

// A writer that stands behind the header of a new unit.
BitWriter BitStreamBeginUnit(H265EncBitStream& stream, NalUnitType type);

// Appends the unit of this length, which may be more than was stored of it. With pad4 zeros follow up to a multiple of
// four bytes.
void H265EncBitStreamPostProcess(H265EncBitStream& stream, s64 bytes, bool pad4 = false);

// Each appends one parameter set.
void VidHeaderWrite(H265EncBitStream& stream);
void SeqHeaderWrite(H265EncBitStream& stream, const H265EncConfig& config);
void PicHeaderWrite(H265EncBitStream& stream, const H265EncConfig& config);

struct H265EncSliceHeader {
    bool intra;
    u32 pictureOrder;
    bool saoChroma;  // luma always has SAO when the stream has
    s32 address;
    s32 qp;
};

// Begins a slice's unit and returns the bytes behind which its data go.
s64 SliceHeaderWrite(H265EncBitStream& stream, const H265EncConfig& config, const H265EncSliceHeader& slice);

}  // namespace orv::h265enc
