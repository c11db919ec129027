// The decoded picture buffer: frame stores, which of them are references, and when their pictures are delivered.
//
// Only the calling thread works on these records. A store is free when nobody needs it any more:
//   - it is no reference (no H264DecRefFrame leads to it),
//   - no picture in flight decodes into it or predicts from it (l32InFlight),
//   - its picture has been delivered or passed over (u8Waiting).
// Stores are made as they are needed. When the picture size changes, those with undelivered pictures stay as they are
// until these are delivered.
#pragma once

#include "h264dec/include/slice_header.h"
#include "runtime/include/row_progress.h"

namespace orv::h264dec {

constexpr s32 kOutputDelay = 2;          // complete pictures held back so that later ones can overtake them
constexpr s32 kMaxWaitingPictures = 12;  // for a call that delivers them
constexpr s32 kMaxOwedAnswers = 16;      // to calls that did not wait for the workers
constexpr s32 kMaxRefFrames = 16;
// Beside the references: the pictures that the host has not got, the one that is being prepared, and a copy. What
// pictures in flight hold comes free by waiting for them.
constexpr s32 kSpareStores = kOutputDelay + kMaxWaitingPictures + kMaxOwedAnswers + 2;
constexpr s32 kMaxFrameStores = kMaxRefFrames + kSpareStores;
constexpr s32 kBorderColumns = kLumaBorder;   // on either side of a luma plane; half of it for chroma
constexpr s32 kBorderRows = 2 * kLumaBorder;  // above and below: a border for each field

struct H264DecGeometry {
    s32 l32Width;  // of the frames, multiples of 16
    s32 l32Height;
    s32 l32YStride;
    s32 l32UVStride;
};

// Which picture the samples around a stored frame continue.
enum H264DecBorders : u8 {
    kFrameBorders,
    kFieldBorders,  // each field's lines on its own
    kHalfBorders    // the upper half, which is all that was decoded; its border lies in the lower half
};

constexpr u8 H264DEC_PIC_COMPLETE = kTopField | kBottomField;  // of u8Fields

struct H264DecFrameStore {
    u8* pu8Block;
    H264DecGeometry tGeometry;
    u8 u8Outdated;  // made for an earlier sequence: serves for nothing but its delivery

    u8* pu8Y;  // first samples of the frame
    u8* pu8U;
    u8* pu8V;
    u8* pu8ValidMap;  // a bit for each luma sample and its borders, or null
    H264DecMbMotion* ptMotionArray;
    VidMbInfo* ptMbInfo;
    u8 u8Described;  // the input of this frame asked for ptMbInfo; else that is left from an older one

    // Lines done, by field and in lines of the field: the one thing that workers write and read here
    RowProgress atRows[2];

    u32 u32PicId;     // of its frame, as in H264DecRefPicEntry
    s32 l32InFlight;  // pictures in flight that decode into the store or predict from it
    u8 u8Waiting;
    u8 u8Unwanted;  // is released when its turn comes
    u8 u8Fields;    // fields that were handed over, a mask like H264DecPicStruct
    H264DecBorders u8Borders;
    u8 u8PictureType;    // VID_PICTURE_ of its first slice
    u8 u8HalfHeight;     // only the upper half was in the stream
    u8 u8StackedFields;  // coded as a frame that holds one field above the other
    s64 s64OutputKey;    // the smallest is delivered first

    // What is delivered
    s32 l32CropLeft, l32CropTop, l32CropWidth, l32CropHeight;
    s64 s64ValidPixels;
    u32 u32UserValue;
};

// A frame of which a field or both are marked as used for reference. Masks are like H264DecPicStruct.
struct H264DecRefFrame {
    H264DecFrameStore* ptStore;  // null: a frame that the stream leaves out on purpose
    u8 u8ShortTerm;
    u8 u8LongTerm;
    u8 u8FieldCoded;
    s32 l32FrameNum;
    s32 l32FrameNumWrap;  // for the picture being prepared
    s32 l32LongTermFrameIdx;
    s32 l32TopPoc;
    s32 l32BottomPoc;
};

struct H264DecRefFrames {
    H264DecRefFrame atFrame[kMaxRefFrames];
    s32 l32Count;
};

struct H264DecDPB {
    u32 u32LastPicId;
    H264DecFrameStore atStore[kMaxFrameStores];  // those without a block do not exist
    H264DecRefFrames tRefs;
    H264DecFrameStore* ptSecondField;  // holds a first field whose second one may follow

    // What new stores are like
    VideoManager* ptManager;
    H264DecGeometry tGeometry;
    u8 u8ValidMap;
    s32 l32MaxStores;
};

// A frame, or one field of it with doubled strides
struct H264DecPlanes {
    u8* pu8Y;
    u8* pu8U;
    u8* pu8V;
    u8* pu8ValidMap;
    H264DecMbMotion* ptMotion;
    s32 l32YStride;
    s32 l32UVStride;
    s32 l32MotionPitch;
};
H264DecPlanes H264DecPlanesOf(const H264DecFrameStore& store, u8 structure);

// Empties the buffer and sets it up for a sequence; undelivered pictures stay. No picture may be in flight.
void H264DecAllocDPB(H264DecDPB& dpb, VideoManager* manager, s32 width, s32 height, s32 references, bool validMap);
void H264DecFreeDPB(H264DecDPB& dpb);

// A free store, if need be a new one; null when there are too many or memory runs out.
H264DecFrameStore* H264DecFindFreeStore(H264DecDPB& dpb);

// Puts a copy of a finished first field in the place of a second one that did not come.
void H264DecRepeatField(H264DecFrameStore& store);

// Nothing of it counts as sound any more.
void H264DecClearValidMap(const H264DecFrameStore& store);

void H264DecReleaseOutput(H264DecFrameStore& store);

// Gives a finished picture other borders; a half picture is made whole first.
void H264DecExtendBorderRow(H264DecFrameStore& store, H264DecBorders borders);
void H264DecCopyStore(const H264DecFrameStore& from, H264DecFrameStore& to);

// ---- Picture order count ----

struct H264DecPocState {
    u32 u32PrevPicOrderCntMsb;
    s32 l32PrevPicOrderCntLsb;
    s64 s64PrevFrameNumOffset;
    s32 l32PrevFrameNum;
    // Output keys follow the counts, but neither wrap nor start again.
    s32 l32PrevPicOrderCnt;
    s64 s64PrevKey;
    s64 s64LastKey;  // the largest so far
};

struct H264DecPoc {
    s32 l32Top;  // a field has one of the two
    s32 l32Bottom;
    s32 l32PicOrderCnt;
    s64 s64OutputKey;
};

// Of the next picture in decoding order; `secondField`: it completes the frame of the previous one.
H264DecPoc H264DecDecodePOC(const H264DecSPS& sps, const H264DecSliceState& slice, bool secondField,
                            H264DecPocState& state);

// Behind a picture with marking operation 5, which counts as the first one of a new sequence.
void H264DecRestartPOC(const H264DecSliceState& slice, H264DecPoc& poc, H264DecPocState& state);

// ---- References ----

// Derives FrameNumWrap for a picture with this frame_num.
void H264DecUpdateFrameNumWrap(H264DecRefFrames& refs, s32 frameNum, s32 maxFrameNum);

// How many reference frames lack between `previous`, the latest one, and a picture with this frame_num.
s32 H264DecMissingFrames(const H264DecSPS& sps, s32 previous, s32 frameNum);

// Adds them in a stream with gaps_in_frame_num, which left them out.
void H264DecFillFrameNumGap(H264DecRefFrames& refs, const H264DecSPS& sps, s32 missing, s32 frameNum);

// Marks a reference picture that was just prepared, and those that it dismisses. FrameNumWrap must be up to date.
// False: a picture that was to become a long-term reference is not there.
bool H264DecRefPicMarking(H264DecRefFrames& refs, const H264DecSPS& sps, const H264DecSliceState& slice,
                          const H264DecPoc& poc, H264DecFrameStore* store);

// Builds the lists of a slice from the references as its picture found them.
u32 H264DecInitRefPicLists(const H264DecRefFrames& refs, const H264DecSPS& sps, const H264DecSliceState& slice, s32 poc,
                           H264DecRefPicList& list0, H264DecRefPicList& list1);

// Distance factors of temporal direct prediction, and the weights of B slices.
void H264DecInitDistScaleFactors(H264DecSliceContext& context);
void H264DecInitWeightTables(u8 weightedBipredIdc, H264DecSliceContext& context);

}  // namespace orv::h264dec
