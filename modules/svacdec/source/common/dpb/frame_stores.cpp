// The memory of frame stores, and who holds them.
#include <algorithm>

#include "common/base/copy_plane.h"
#include "common/picture/borders.h"
#include "runtime/include/block_carver.h"
#include "svacdec/include/dpb.h"

namespace orv::svacdec {
namespace {

// Runs twice for a new block: first on an empty carver just to learn the byte count, then on the
// real memory to set the pointers. One function does both, so the size and the layout cannot
// disagree. A plane added here needs no second change elsewhere.
s64 Carve(BlockCarver carver, const SVACDecDpb& dpb, SVACDecRefPicEntry& frame) {
    constexpr s32 kMarginRows = 2 * kLumaBorder;  // a border for each field
    const s32 stride = dpb.l32LastSpsWidth + 2 * kLumaBorder, rows = dpb.l32LastSpsHeight + 2 * kMarginRows;
    // Skips the upper margin and the left border to reach the first visible sample. Chroma has
    // half the stride and half the margin rows, hence the quarter.
    const s32 origin = kMarginRows * stride + kLumaBorder, chromaOrigin = kMarginRows * stride / 4 + kLumaBorder / 2;
    frame = {};
    frame.l32Width = dpb.l32LastSpsWidth;
    frame.l32Height = dpb.l32LastSpsHeight;
    frame.l32YStride = stride;
    frame.l32UVStride = stride / 2;
    frame.l32MBInfoStride = dpb.l32LastSpsWidth / 16;
    frame.l32PicStructure = kFrame;
    frame.pu8Y = carver.Part<u8>(stride * rows, origin);
    frame.pu8U = carver.Part<u8>(stride * rows / 4, chromaOrigin);
    frame.pu8V = carver.Part<u8>(stride * rows / 4, chromaOrigin);
    frame.ptMBInfo = carver.Part<SVACDecMotionInfo>(frame.l32MBInfoStride * (dpb.l32LastSpsHeight / 16));
    // The map has the layout of the luma plane at one bit per sample, so sizes and offsets are the
    // luma ones divided by 8. Without a map the pointer stays null, which SVACDecFillRefPicEntry
    // checks for.
    u8* const map = dpb.u8ValidMap ? carver.Part<u8>(stride * rows / 8, origin / 8) : nullptr;
    frame.tValidMap = {map, stride / 8, dpb.l32LastSpsWidth, dpb.l32LastSpsHeight};
    return carver.Bytes();
}

// The block is tested as well as the size, because Free leaves the old width and height in tFrame.
bool Fits(const SVACDecDpb& dpb, const SVACDecFrameStore& store) {
    return store.pu8Block && store.tFrame.l32Width == dpb.l32LastSpsWidth &&
           store.tFrame.l32Height == dpb.l32LastSpsHeight;
}

// Nulling the pointer makes a second call harmless and makes Fits fail, so the stale plane
// pointers in tFrame are not taken up again.
void Free(const SVACDecDpb& dpb, SVACDecFrameStore& store) {
    if (store.pu8Block) VideoManagerHeapFree(dpb.ptVideoManager, store.pu8Block);
    store.pu8Block = nullptr;
}

void Distrust(SVACDecFrameStore& store) {
    for (const u8 field : {kTopField, kBottomField})  // their borders reach further than the frame's
        ValidMapClear(SVACDecFillRefPicEntry(store, field).tValidMap);
    store.u8Sound = 0;
}

}  // namespace

// Each list counts as one user of a store however often it is added. The room in stores_ is not
// checked here, so callers must keep within it.
void SVACDecStoreList::Add(SVACDecFrameStore& store) {
    if (std::find(begin(), end(), &store) != end()) return;
    stores_[count_++] = &store;
    ++store.l32Users;
}

// The other stores keep their order. For a store that is not in the list, left equals count_ and
// its user count stays as it is.
void SVACDecStoreList::Remove(SVACDecFrameStore& store) {
    const auto left = static_cast<s32>(std::remove(stores_, stores_ + count_, &store) - stores_);
    store.l32Users -= count_ - left;
    count_ = left;
}

void SVACDecStoreList::Clear() {
    while (count_ > 0)
        --stores_[--count_]->l32Users;
}

void SVACDecInitDpb(SVACDecDpb& dpb, s32 width, s32 height) {
    // Must come before the loop below: dropping the references lowers the user counts, so that
    // stores held by nobody else can be freed at once. Stores still waiting for output keep their
    // old block until SVACDecInitFrameStore takes them again.
    if (dpb.l32LastSpsWidth != width || dpb.l32LastSpsHeight != height) SVACDecDropReferences(dpb);
    dpb.l32LastSpsWidth = width;
    dpb.l32LastSpsHeight = height;
    for (SVACDecFrameStore& store : dpb.atFrameStore)
        if (store.l32Users == 0 && !Fits(dpb, store)) Free(dpb, store);
}

// Frees held stores too, so pictures handed out must no longer be in use. Lists and user counts
// are left as they are.
void SVACDecReleaseDpb(SVACDecDpb& dpb) {
    for (SVACDecFrameStore& store : dpb.atFrameStore)
        Free(dpb, store);
}

// A store that already fits is preferred, as it saves an allocation. The result is null when all
// are held. The store is not yet marked as used: until the caller adds it to a list, another call
// can return the same one.
SVACDecFrameStore* SVACDecGetFreeFrameStore(SVACDecDpb& dpb) {
    SVACDecFrameStore* found = nullptr;
    for (SVACDecFrameStore& store : dpb.atFrameStore) {
        if (store.l32Users != 0) continue;
        if (Fits(dpb, store)) return &store;
        if (!found) found = &store;
    }
    return found;
}

// Nothing is cleared: every picture writes all its samples.
bool SVACDecInitFrameStore(SVACDecDpb& dpb, SVACDecFrameStore& store) {
    if (!Fits(dpb, store)) {
        Free(dpb, store);
        const s64 bytes = Carve(BlockCarver(), dpb, store.tFrame);
        store.pu8Block = static_cast<u8*>(VideoManagerHeapMalloc(dpb.ptVideoManager, bytes, BlockCarver::kAlignment));
        // The block pointer is null here, so the next attempt fails Fits and allocates again,
        // although tFrame already has the new size.
        if (!store.pu8Block) return false;
        Carve(BlockCarver(store.pu8Block), dpb, store.tFrame);
        // Carve empties the whole entry, so these links have to be set after it. Copies made by
        // SVACDecFillRefPicEntry carry them along.
        store.tFrame.ptRowsDone = &store.tRowsDone;
        store.tFrame.ptFrameStore = &store;
    }
    // From here on a reused block and a new one are treated alike: what the last picture left
    // behind is reset.
    store.u8Fields = store.u8RefFields = store.u8Failed = 0;
    store.l32Complete = store.u8Sound = 1;
    store.l32ValidCount = 0;
    store.tRowsDone.l32TopRowsDone.Restart();
    store.tRowsDone.l32BottomRowsDone.Restart();
    return true;
}

// A field is a view into the frame's memory, not a copy: twice the stride, half the height and,
// for the bottom field, a start one row down. With stride 800 and height 576, a field has stride
// 1600 and height 288. The width stays.
SVACDecRefPicEntry SVACDecFillRefPicEntry(const SVACDecFrameStore& store, u8 structure) {
    SVACDecRefPicEntry entry = store.tFrame;
    if (structure == kFrame) return entry;
    if (structure == kBottomField) {
        entry.pu8Y += entry.l32YStride;
        entry.pu8U += entry.l32UVStride;
        entry.pu8V += entry.l32UVStride;
        entry.ptMBInfo += entry.l32MBInfoStride;
        // Adding to a null pointer would make a missing map look like a present one.
        if (entry.tValidMap.bits) entry.tValidMap.bits += entry.tValidMap.stride;
    }
    entry.l32PicStructure = structure;
    entry.l32YStride *= 2;
    entry.l32UVStride *= 2;
    entry.l32MBInfoStride *= 2;
    entry.tValidMap.stride *= 2;
    entry.l32Height /= 2;
    entry.tValidMap.height = entry.l32Height;
    return entry;
}

void SVACDecExtendStoreBorders(SVACDecFrameStore& store, bool fields) {
    constexpr s32 kChromaBorder = kLumaBorder / 2;
    const SVACDecRefPicEntry& frame = store.tFrame;
    ExtendTopAndBottom(frame.pu8Y, frame.l32YStride, frame.l32Width, frame.l32Height, kLumaBorder, kLumaBorder, fields);
    for (u8* const plane : {frame.pu8U, frame.pu8V})
        ExtendTopAndBottom(plane, frame.l32UVStride, frame.l32Width / 2, frame.l32Height / 2, kChromaBorder,
                           kChromaBorder, fields);
    ValidMapExtendTopAndBottom(frame.tValidMap, fields);
    // Remembers whether the rows outside the picture were made for two fields or for one frame.
    store.u8FieldBorders = fields;
}

// Expects exactly one field in u8Fields; the exclusive or with kFrame then names the other one.
void SVACDecFillMissingField(SVACDecFrameStore& store) {
    const SVACDecRefPicEntry from = SVACDecFillRefPicEntry(store, store.u8Fields);
    const SVACDecRefPicEntry to = SVACDecFillRefPicEntry(store, store.u8Fields ^ kFrame);
    const auto copy = [&](const u8* source, u8* plane, ptrdiff_t stride, s32 shift) {
        const s32 border = kLumaBorder >> shift;
        // The side borders are copied along with the samples, since the extension afterwards deals
        // with the top and bottom only. Shift 1 halves width, height and border for chroma.
        CopyPlane(source - border, stride, plane - border, stride, (to.l32Width >> shift) + 2 * border,
                  to.l32Height >> shift);
    };
    copy(from.pu8Y, to.pu8Y, to.l32YStride, 0);
    copy(from.pu8U, to.pu8U, to.l32UVStride, 1);
    copy(from.pu8V, to.pu8V, to.l32UVStride, 1);
    SVACDecExtendStoreBorders(store, true);
    // Takes the trust from both fields, the decoded one included.
    Distrust(store);
    if (store.u8RefFields) store.u8RefFields = kFrame;  // or the lists of later fields would lack it
    // No slice will come to advance the missing field's progress, so both are finished here.
    store.tRowsDone.l32TopRowsDone.Finish();
    store.tRowsDone.l32BottomRowsDone.Finish();
}

void SVACDecDistrustReferences(SVACDecDpb& dpb) {
    for (SVACDecFrameStore* store : dpb.tReferences)
        Distrust(*store);
}

}  // namespace orv::svacdec
