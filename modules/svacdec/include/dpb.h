// The decoded picture buffer: frame stores, references and the order of output. Only the calling thread uses it;
// workers get entries that point into the stores.
#pragma once

#include "runtime/include/frame_ring.h"
#include "runtime/include/video_manager.h"
#include "svacdec/include/ref_pic.h"

namespace orv::svacdec {

constexpr s32 kOutputDelay = 1;                   // pictures that stay back
constexpr s32 kMaxWaitingPictures = 20;           // for a call that delivers them
constexpr s32 kMaxOwedAnswers = kMaxRingMembers;  // to calls that did not wait for the workers

// With no picture in flight one is always free. Only those that have been needed have memory.
constexpr s32 kMaxFrameStores = kMaxWaitingPictures + kMaxOwedAnswers + kMaxRefFrames + 1;

// The counts have 64 bits: 32 would run over within days of a stream without key pictures.
struct SVACDecOrderCount {
    s32 l32FrameNum;
    s64 s64FrameNumOffset;
    s64 s64Poc;
    s64 s64IdrBase;
    s64 s64OrderKey;  // the sum of both: it rises across key pictures too
};

constexpr u32 kOutStacked = 1;  // one field stands above the other

struct SVACDecFrameStore {
    u8* pu8Block;  // taken from the heap when the store is first needed
    SVACDecRefPicEntry tFrame;
    SVACDecRowsDone tRowsDone;

    SVACDecOrderCount tOrder;
    s16 s16Structure;   // SVACDecPicStructure of the frame or of its first field
    u8 u8Idr;           // of the same
    u8 u8Fields;        // bits of the same for what was handed over
    u8 u8RefFields;     // and for what is used for reference
    u8 u8FieldBorders;  // the lines above and below repeat those of each field
    u8 u8Failed;
    u8 u8Wanted;      // by the host
    s32 l32Complete;  // 0: another picture came in place of its second field
    u32 u32OutFlags;
    s32 l32PicType;
    u32 u32UserValue;
    s32 l32ValidCount;
    u8 u8Sound;    // as a reference: neither it nor what it was predicted from has holes or damage
    s32 l32Users;  // pictures in flight that write or read it, and the lists and the answer that hold it
};

// Stores in the order in which they came. It counts as a user of each.
class SVACDecStoreList {
 public:
    SVACDecFrameStore* const* begin() const { return stores_; }
    SVACDecFrameStore* const* end() const { return stores_ + count_; }
    s32 Count() const { return count_; }

    void Add(SVACDecFrameStore& store);  // unless it is there
    void Remove(SVACDecFrameStore& store);
    void Clear();

 private:
    SVACDecFrameStore* stores_[kMaxFrameStores];
    s32 count_;
};

// Starts as all zeros.
struct SVACDecDpb {
    VideoManager* ptVideoManager;
    u8 u8ValidMap;
    s32 l32LastSpsWidth;  // of the references and of new pictures
    s32 l32LastSpsHeight;
    SVACDecFrameStore atFrameStore[kMaxFrameStores];
    SVACDecOrderCount tOrder;           // of the latest picture
    u8 u8AfterReference;                // it is one, so the next frame has the next number
    SVACDecFrameStore* ptPendingField;  // waits for its second field; a user as well
    SVACDecStoreList tReferences;
    SVACDecStoreList tDelayed;  // decoded, but a later picture may still go before them
    SVACDecStoreList tReady;    // in the order of output
};

// Pictures of another size lose the references; those that wait for output stay.
void SVACDecInitDpb(SVACDecDpb& dpb, s32 width, s32 height);
void SVACDecReleaseDpb(SVACDecDpb& dpb);  // frees all memory

// A store without users, or null; and its preparation for a frame, which fails when there is no memory.
SVACDecFrameStore* SVACDecGetFreeFrameStore(SVACDecDpb& dpb);
bool SVACDecInitFrameStore(SVACDecDpb& dpb, SVACDecFrameStore& store);

// The frame or one of its fields.
SVACDecRefPicEntry SVACDecFillRefPicEntry(const SVACDecFrameStore& store, u8 structure);

// These write into stores: no picture may be in flight. The first makes the borders above and below anew; the second
// fills the missing field of a frame with the lines of the other one, which may have been predicted from it; the third
// tells that references are not those that the stream means any more.
void SVACDecExtendStoreBorders(SVACDecFrameStore& store, bool fields);
void SVACDecFillMissingField(SVACDecFrameStore& store);
void SVACDecDistrustReferences(SVACDecDpb& dpb);

// In this order for each picture, after it has its store.
bool SVACDecFollowsLoss(const SVACDecDpb& dpb, const SVACDecFirstSliceInfo& slice);
void SVACDecComputeOrderCount(const SVACDecFirstSliceInfo& slice, SVACDecOrderCount& order);
void SVACDecInitRefLists(const SVACDecDpb& dpb, const SVACDecSliceState& slice, SVACDecRefPicList (&lists)[2]);
void SVACDecMarkSlidingWindow(SVACDecDpb& dpb, const SVACDecFirstSliceInfo& slice, SVACDecFrameStore& current);
void SVACDecDropReferences(SVACDecDpb& dpb);

// Lines pictures up for output, lowest order first, until `delay` are left. Those that the host is not to get go when
// it is their turn.
void SVACDecOrderOutput(SVACDecDpb& dpb, s32 delay);

// Take the next picture, or give null; for the second none stays back. It is held until it is released.
SVACDecFrameStore* SVACDecGetOutputPicture(SVACDecDpb& dpb);
SVACDecFrameStore* SVACDecGetFlushPicture(SVACDecDpb& dpb);
void SVACDecReleaseOutputPicture(SVACDecFrameStore& store);

}  // namespace orv::svacdec
