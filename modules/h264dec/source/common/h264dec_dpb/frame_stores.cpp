/*
 * Manages the picture stores of the decoder: their memory, their choice for decoding and their
 * order of output. Each store has one block, carved into planes, motion data, macroblock data and
 * an optional valid map, with the plane pointers set behind the borders. A store is free when it
 * has memory, is not outdated, has no picture in flight, is not waiting for output and is not in
 * the reference list. H264DecChooseOutput picks a waiting picture by the smallest output key but
 * leaves it marked as waiting, so its caller must release it.
 */
#include <algorithm>
#include <iterator>
#include <memory>

#include "h264dec/include/dpb.h"
#include "runtime/include/block_carver.h"
#include "runtime/include/video_manager.h"

namespace orv::h264dec {
namespace {

// Calls visit(member, elements, origin) for each part of a store's block.
template <class Visit>
void ForEachPart(const H264DecGeometry& geometry, bool validMap, Visit visit) {
    // One entry per macroblock of 16x16 pixels: 1920 * 1088 / 256 = 8160.
    const s64 height = geometry.l32Height, mbs = geometry.l32Width * height / 256;
    const s64 luma = geometry.l32YStride * (height + 2 * kBorderRows);
    // Chroma has half the border of luma on every side, so the rows above and below add up to
    // kBorderRows.
    const s64 chroma = geometry.l32UVStride * (height / 2 + kBorderRows);
    const s64 lumaOrigin = s64{kBorderRows} * geometry.l32YStride + kBorderColumns;
    const s64 chromaOrigin = s64{kBorderRows / 2} * geometry.l32UVStride + kBorderColumns / 2;
    visit(&H264DecFrameStore::pu8Y, luma, lumaOrigin);
    visit(&H264DecFrameStore::pu8U, chroma, chromaOrigin);
    visit(&H264DecFrameStore::pu8V, chroma, chromaOrigin);
    visit(&H264DecFrameStore::ptMotion, mbs, 0);
    visit(&H264DecFrameStore::ptMbInfo, mbs, 0);
    // The map comes last, so the places of the other parts do not depend on whether there is one.
    // Its rows take an eighth of the luma stride.
    if (validMap) visit(&H264DecFrameStore::pu8ValidMap, luma / 8, lumaOrigin / 8);
}

// Serves twice in MakeStore: with a carver that has no block it yields the size needed, with the
// block it sets the pointers.
s64 CarveStore(BlockCarver carver, const H264DecGeometry& geometry, bool validMap, H264DecFrameStore& store) {
    ForEachPart(geometry, validMap, [&]<class T>(T* H264DecFrameStore::*part, s64 count, s64 origin) {
        store.*part = carver.Part<T>(count, origin);
    });
    return carver.Bytes();
}

bool IsReference(const H264DecDPB& dpb, const H264DecFrameStore& store) {
    return std::any_of(dpb.tRefs.atFrame, dpb.tRefs.atFrame + dpb.tRefs.l32Count,
                       [&store](const H264DecRefFrame& frame) { return frame.ptStore == &store; });
}

// No picture in flight needs the store, so another one could be decoded into it.
bool IsIdle(const H264DecFrameStore& store) {
    return store.pu8Block && !store.u8Outdated && store.l32InFlight == 0;
}

template <class Wanted>
H264DecFrameStore* OldestStore(H264DecDPB& dpb, Wanted wanted) {
    H264DecFrameStore* oldest = nullptr;
    // Of stores with equal keys the first in the array wins.
    for (H264DecFrameStore& store : dpb.atStore)
        if (wanted(store) && (!oldest || store.s64OutputKey < oldest->s64OutputKey)) oldest = &store;
    return oldest;
}

// Makes an empty store, in the memory that it has when that is large enough.
bool MakeStore(H264DecFrameStore& store, VideoManager* manager, const H264DecGeometry& geometry, bool validMap) {
    // Measuring already overwrites the part pointers. The block and its size are not parts and can
    // still be read below.
    const s64 bytes = CarveStore(BlockCarver(), geometry, validMap, store);
    if (store.s64Bytes < bytes) H264DecFreeStore(store, manager);
    u8* block = store.pu8Block;
    // The true size of a reused block is kept, not the smaller one needed now. A block made for
    // 1920x1088 can thus serve 720x576 and later 1920x1088 again without a new allocation.
    const s64 capacity = block ? store.s64Bytes : bytes;
    if (!block) block = static_cast<u8*>(VideoManagerHeapMalloc(manager, bytes, BlockCarver::kAlignment));
    // Resets u8Cleared along with the rest, so a reused block is cleared again before its next
    // picture. If the allocation failed, the store is left empty and IsIdle keeps it out of use.
    std::construct_at(&store);
    if (!block) return false;
    store.pu8Block = block;
    store.s64Bytes = capacity;
    store.tGeometry = geometry;
    CarveStore(BlockCarver(block), geometry, validMap, store);
    return true;
}

}  // namespace

void H264DecFreeStore(H264DecFrameStore& store, VideoManager* manager) {
    if (store.pu8Block) VideoManagerHeapFree(manager, store.pu8Block);
    std::construct_at(&store);
}

// Stores are rebuilt or freed without a look at l32InFlight, so no picture may be in flight here.
// Reference list and open first field are dropped, as they point into the old stores.
bool H264DecAllocDPB(H264DecDPB& dpb, VideoManager* manager, s32 width, s32 height, s32 count, bool validMap) {
    const H264DecGeometry geometry = {width, height, width + 2 * kBorderColumns, width / 2 + kBorderColumns};
    dpb.tRefs.l32Count = 0;
    dpb.ptSecondField = nullptr;
    for (H264DecFrameStore& store : dpb.atStore) {
        if (store.u8Waiting) {
            // The picture keeps its old size and memory until it is handed out. It does not use up
            // count, and IsIdle keeps new pictures out of it.
            store.u8Outdated = 1;
        } else if (count > 0) {
            if (!MakeStore(store, manager, geometry, validMap)) {
                // This frees every store, including those with pictures that still wait for
                // output.
                H264DecFreeDPB(dpb, manager);
                return false;
            }
            --count;
        } else {
            H264DecFreeStore(store, manager);
        }
    }
    return true;
}

void H264DecFreeDPB(H264DecDPB& dpb, VideoManager* manager) {
    for (H264DecFrameStore& store : dpb.atStore)
        H264DecFreeStore(store, manager);
    dpb.tRefs.l32Count = 0;
    dpb.ptSecondField = nullptr;
}

void H264DecCopyStore(const H264DecFrameStore& from, H264DecFrameStore& to) {
    // The pointers stand behind the borders; going back by the origin copies each part from its
    // start. Both stores must have the same geometry, and the target needs a valid map if the
    // source has one.
    ForEachPart(from.tGeometry, from.pu8ValidMap,
                [&](auto part, s64 count, s64 origin) { std::copy_n(from.*part - origin, count, to.*part - origin); });
    to.u8Borders = from.u8Borders;
    for (RowProgress& rows : to.atRows)
        rows.Finish();
}

H264DecPlanes H264DecPlanesOf(const H264DecFrameStore& store, u8 structure) {
    const auto [width, height, yStride, uvStride] = store.tGeometry;
    // A field starts at its first line and skips every other one through doubled strides. At a
    // width of 1920 the bottom field's motion data starts at entry 120 and advances by 240 per
    // row.
    const s32 bottom = structure == kBottomField, field = structure != kFrame;
    return {store.pu8Y + bottom * yStride,
            store.pu8U + bottom * uvStride,
            store.pu8V + bottom * uvStride,
            store.pu8ValidMap ? store.pu8ValidMap + bottom * yStride / 8 : nullptr,
            store.ptMotion + bottom * width / 16,
            yStride << field,
            uvStride << field,
            width / 16 << field};
}

// Nothing here marks the store as taken, so the same one is returned until the caller changes its
// state. Null means that none is free.
H264DecFrameStore* H264DecFindFreeStore(H264DecDPB& dpb) {
    // The first one serves again and again, while its memory is in the caches; others may never be touched.
    for (H264DecFrameStore& store : dpb.atStore) {
        if (!IsIdle(store) || store.u8Waiting || IsReference(dpb, store)) continue;
        // Clearing is put off until a store is first used, and done once for each time it is made.
        if (!store.u8Cleared)
            CarveStore(BlockCarver(store.pu8Block, BlockCarver::kClear), store.tGeometry, store.pu8ValidMap, store);
        store.u8Cleared = 1;
        return &store;
    }
    return nullptr;
}

// Takes the oldest idle store even if its picture still waits for output, and prefers one that is
// not a reference. Failing that, the oldest idle reference is given up; null means that all usable
// stores are in flight.
H264DecFrameStore* H264DecReclaimStore(H264DecDPB& dpb) {
    H264DecFrameStore* store = OldestStore(
        dpb, [&dpb](const H264DecFrameStore& candidate) { return IsIdle(candidate) && !IsReference(dpb, candidate); });
    if (!store) store = OldestStore(dpb, IsIdle);
    if (store) H264DecDropReference(dpb.tRefs, *store);
    return store;
}

// The remaining references move up and keep their order. A store that is not in the list changes
// nothing.
void H264DecDropReference(H264DecRefFrames& refs, const H264DecFrameStore& store) {
    H264DecRefFrame* const end =
        std::remove_if(refs.atFrame, refs.atFrame + refs.l32Count,
                       [&store](const H264DecRefFrame& frame) { return frame.ptStore == &store; });
    refs.l32Count = static_cast<s32>(end - refs.atFrame);
}

void H264DecCloseFirstField(H264DecDPB& dpb) {
    if (!dpb.ptSecondField) return;
    // Marks the rows of the field that did not arrive as finished. With u8Fields at 1, field 0 is
    // there and atRows[1] is finished.
    for (s32 field = 0; field < 2; ++field)
        if (!(dpb.ptSecondField->u8Fields & 1 << field)) dpb.ptSecondField->atRows[field].Finish();
    dpb.ptSecondField = nullptr;
}

H264DecFrameStore* H264DecChooseOutput(H264DecDPB& dpb, s32 delay, s32& waiting) {
    const auto complete = [&dpb](const H264DecFrameStore& store) {
        return store.u8Waiting && store.l32Decoding == 0 && &store != dpb.ptSecondField;
    };
    // Ahead of the first key picture, pictures are released unseen and the rest counted anew. With
    // a delay of 2 and three complete pictures, dropping one leaves 2, so the call returns null.
    for (;;) {
        waiting = static_cast<s32>(std::count_if(std::begin(dpb.atStore), std::end(dpb.atStore), complete));
        if (waiting <= delay) return nullptr;
        H264DecFrameStore* next = OldestStore(dpb, complete);
        dpb.u8KeyPictureSeen |= next->u8KeyPicture;
        if (dpb.u8KeyPictureSeen) return next;
        H264DecReleaseOutput(*next);
    }
}

void H264DecReleaseOutput(H264DecFrameStore& store) {
    store.u8Waiting = 0;
}

}  // namespace orv::h264dec
