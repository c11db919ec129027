// Builds NAL units in a work buffer and appends them to a band's output, whose end it knows.
#pragma once

#include "common/bits/bit_writer.h"
#include "common/nal/nal_records.h"

namespace orv::h264enc {

enum NalUnitType : u32 { kNalSlice = 1, kNalIdrSlice = 5, kNalSei = 6, kNalSps = 7, kNalPps = 8 };

struct H264EncBitWriter {
    BitWriter bits;  // the unit under construction
    u8* work;
    s32 workBytes;
    bool packets;  // units have no start codes; their sizes go into the picture's table
    bool fill;     // units end with zeros up to a multiple of 4 bytes

    u8* output;
    s32 capacity;
    s32 bytes;
    s32 units;
    s32 unitBytes[kPacketTableEntries];  // packets only
};

void BitStreamInit_c(H264EncBitWriter& writer, u8* output, s32 capacity);

// Writes the header byte; every unit is marked as a reference.
void BeginUnit(H264EncBitWriter& writer, NalUnitType type);

// cabac_alignment_one_bit
void BitStreamAlign1_c(H264EncBitWriter& writer);

// Appends the first bytes of the work buffer as a unit. Returns 0 or an error code.
u32 AppendUnit(H264EncBitWriter& writer, s64 bytes);

// Ends the unit with its trailing bits and appends it.
u32 EndUnit(H264EncBitWriter& writer);

}  // namespace orv::h264enc
