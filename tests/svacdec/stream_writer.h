// Writes small SVAC streams whose pictures are flat: I pictures are grey, and P pictures add to their reference.
#pragma once

#include <functional>
#include <vector>

#include "common/bits/bit_writer.h"
#include "svacdec/include/slice_header.h"

namespace orv::svacdec {

using Bytes = std::vector<u8>;
using Syntax = std::function<void(BitWriter&)>;

Bytes operator+(Bytes first, const Bytes& second);

// The bits with a stop bit; and a unit of them with its start code.
Bytes Payload(const Syntax& syntax);
Bytes Unit(u32 header, const Syntax& syntax);

struct Sequence {
    u32 columns = 4;  // macroblocks of a frame
    u32 rows = 4;
    bool fields = false;
    u32 profile = 34;
    u32 qp = 30;
    std::vector<std::pair<u32, u32>> regions = {};  // first and last macroblock; P pictures skip the background
};

struct Slice {
    u32 type = kSliceP;
    u32 frameNum = 0;
    bool idr = false;
    bool reference = true;
    bool encrypted = false;
    u8 structure = kFrame;
    u32 firstMb = 0;
    u32 mbs = 0;       // 0: to the end of the picture
    s32 brighter = 1;  // than the reference, in a P slice
    Syntax data = {};  // in place of the flat macroblocks
};

Bytes Sps(const Sequence& sequence);
Bytes Pps(const Sequence& sequence);
Bytes SliceUnit(const Sequence& sequence, const Slice& slice);
Bytes KeyPicture(const Sequence& sequence);  // with its parameter sets

// An Intra 8x8 macroblock of an I slice, all predicted as DC, with the coded block pattern of this code number.
constexpr u32 kEmptyPattern = 4;
void WriteDcMacroblock(BitWriter& writer, u32 pattern = kEmptyPattern);

}  // namespace orv::svacdec
