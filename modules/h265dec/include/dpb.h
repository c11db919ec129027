// The decoded picture buffer. Only the calling thread uses it; workers see the frames that their picture holds.
#pragma once

#include <utility>

#include "h265dec/include/slice_header.h"
#include "runtime/include/row_progress.h"
#include "runtime/include/video_manager.h"

namespace orv::h265dec {

constexpr s32 kMaxFrames = 41;
constexpr s32 kLog2MotionBlock = 4;  // later pictures see one motion in 16x16 samples

enum class H265DecMark : u8 { kUnused, kShortTerm, kLongTerm };

// Pictures come out by sequence, counted from 1, then by order count.
using H265DecPlace = std::pair<s64, s64>;

struct H265DecDpbFrame {
    u8* Sample(s32 plane, s32 x, s32 y) const { return apu8Origin[plane] + y * Stride(plane) + x; }
    ptrdiff_t Stride(s32 plane) const { return plane == 0 ? lumaStride : lumaStride / 2; }
    h265::CollocatedMotion* MotionAt(s32 x, s32 y) const {
        return ptMotion + (y >> kLog2MotionBlock) * motionStride + (x >> kLog2MotionBlock);
    }
    H265DecPlace Place() const { return {sequence, poc}; }
    bool IsFree() const { return eMark == H265DecMark::kUnused && l32Holds == 0; }

    void* pvMemory;  // taken when the frame is first needed
    H265DecGeometry tGeometry;
    u8* apu8Origin[3];  // the first sample of each plane, inside its border
    h265::CollocatedMotion* ptMotion;
    ptrdiff_t lumaStride, motionStride;

    s64 poc;
    s64 sequence;
    s64 serial;  // in decoding order
    H265DecMark eMark;
    s32 l32Holds;  // one until it is delivered or dropped, and one for each picture in flight that refers to it
    H265DecWindow tWindow;
    s32 l32PictureType;
    u32 u32UserValue;
    bool wanted;  // by the host
    bool sound;   // neither it nor anything that it predicts from was damaged or lost; known when it is collected
    alignas(64) RowProgress tProgress;  // luma lines that are final, with their chroma, borders and motion
};

struct H265DecDpb {
    H265DecDpbFrame atFrame[kMaxFrames];
    H265DecGeometry tGeometry;  // of all references
    s64 sequence;
    s64 pictures;
    s64 prevPoc;
};

struct H265DecReference {
    H265DecDpbFrame* ptFrame;  // null: missing, and nothing could stand in
    s16 distance;
    bool longTerm;
    bool substitute;  // for a missing picture
    bool listed;      // a slice may predict from it
    u8 u8Id;          // the same for equal frames
};

// What a picture may predict from: short-term pictures before it, those after it, then long-term ones.
struct H265DecReferenceSet {
    s32 l32Before, l32After, l32Count;
    H265DecReference atEntry[kMaxReferences];
};

struct H265DecRefPicLists {
    h265::MotionSlice tMotion;
    H265DecReference atEntry[2][kMaxReferences];
};

// Gives up one hold. Without holds and marks the frame is free.
inline void H265DecMarkDpbFrameFree(H265DecDpbFrame& frame) {
    --frame.l32Holds;
}

// No earlier picture is a reference any more, and all of them come out before the next.
void H265DecBeginSequence(H265DecDpb& dpb, const H265DecGeometry& geometry);

// A free frame of the buffer's geometry for the picture with this order count, held once; 0 or an error code.
u32 H265DecGetRecDpbFrame(H265DecDpb& dpb, VideoManager* manager, s64 poc, H265DecDpbFrame*& frame);
void H265DecUninitDpbFrames(H265DecDpb& dpb, VideoManager* manager);

s64 H265DecDecodePOC(H265DecDpb& dpb, const H265DecNalUnit& unit, const H265DecSliceHeader& header,
                     const H265DecSPS& sps);

// Keeps the marks of the frames that the header names. Those of the result are held until the set is released.
H265DecReferenceSet H265DecMarkPicRefable(H265DecDpb& dpb, s64 poc, const H265DecSliceHeader& header,
                                          const H265DecSPS& sps);
void H265DecReleaseReferences(H265DecReferenceSet& set);

// Notes in the set which entries the lists hold.
u32 H265DecInitRefPicList(H265DecReferenceSet& set, const H265DecSliceHeader& header, H265DecRefPicLists& lists);

}  // namespace orv::h265dec
