// Writes H.264 streams of flat grey pictures: an I picture has a level of its own, a P or B picture copies a reference.
// So the level of each decoded picture tells which reference it used.
#pragma once

#include <vector>

#include "decoder_fixture.h"
#include "h264dec/include/slice_header.h"

namespace orv {

struct StreamParams {
    s32 widthInMbs = 2, heightInMbs = 4;
    u32 profile = 77;
    u32 references = 4;
    bool framesOnly = true;
    bool gapsInFrameNum = false;
    u32 pocType = 0;
    s32 nonRefOffset = 0, fieldOffset = 0;  // type 1
    std::vector<s32> refOffsets = {};
    u32 crop = 0;  // samples cut off on the right and at the bottom of frames
};

struct WrittenPicture {
    char type;         // I, P, B
    s32 level;         // I: grey level; else the index of the reference: in list 0 for P, in list 1 for B
    u32 frameNum = 0;  // 4 bits
    s32 poc = 0;       // type 0: pic_order_cnt_lsb, 6 bits; type 1: delta_pic_order_cnt[0]
    bool idr = false;
    bool reference = true;
    h264dec::H264DecPicStruct structure = h264dec::kFrame;
    u32 activeRefs = 2;
    std::vector<h264dec::H264DecListOp> listOps = {};  // without the one that ends them
    std::vector<h264dec::H264DecMarkingOp> markingOps = {};
    bool longTerm = false;    // IDR: long_term_reference_flag
    bool halfHeight = false;  // a private unit announces it, and only the upper half is coded
    bool skipped = false;     // P: one run of skipped macroblocks, which counts those of the lower half too
    s32 lowerLevel = -1;      // I: the lower half is a slice of this level
    bool lowerInter = false;  // I: the lower half is a P slice that copies the latest reference
};

Bytes WriteParamSets(const StreamParams& params);
Bytes WritePicture(const StreamParams& params, const WrittenPicture& picture);

}  // namespace orv
