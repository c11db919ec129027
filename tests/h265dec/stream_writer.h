// Writes H.265 streams with the tools that the stock encoder never uses. The blocks are drawn at random and nothing is
// reconstructed: another decoder has to judge the pictures.
#pragma once

#include <random>
#include <vector>

#include "common/bits/bit_writer.h"
#include "support/stream_files.h"

namespace orv::test {

// CTBs are 16 wide; sides are multiples of 16.
struct H265Tools {
    s32 width = 80, height = 64;
    s32 cropRight = 0;  // in chroma samples
    s32 reorder = 0;
    s32 log2MinCb = 3, log2MinTb = 2;
    bool pcmUnfiltered = false;
    bool longTerm = false, listModification = false;
    s32 log2MergeLevel = 2;
    s32 firstTileWidth = 0, firstTileHeight = 0;  // in CTBs; not 0: two tile columns, or rows
    bool filterAcrossTiles = true;
    s32 segmentCtus = 1000;  // with dependent segments, every second one is
    bool dependentSegments = false;
    bool slicesDiffer = false;  // in their types and in filtering across them
    s32 craPoc = -1;            // this order count makes a CRA picture
};

class H265StreamWriter {
 public:
    explicit H265StreamWriter(const H265Tools& tools, u32 seed = 1) : tools_(tools), random_(seed) {}

    Bytes ParameterSets() const;

    // The slice segments of the next picture. Order count 0 makes an IDR picture; the others refer to the two pictures
    // written before them since a key picture, and with long-term references to the IDR picture too.
    std::vector<Bytes> Segments(s32 poc);

    // An access unit, with the parameter sets before an IDR picture.
    Bytes Picture(s32 poc);

 private:
    s32 WriteReferences(BitWriter& bits, s32 poc, bool withMsb) const;
    void WriteLists(BitWriter& bits, s32 lists, s32 references);

    H265Tools tools_;
    std::mt19937 random_;
    std::vector<s32> earlier_;  // order counts since the key picture
};

}  // namespace orv::test
