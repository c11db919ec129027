// The memory of decoded frames: how stores are made, taken and freed.
#include <algorithm>
#include <memory>

#include "common/base/copy_plane.h"
#include "h264dec/include/dpb.h"
#include "runtime/include/block_carver.h"
#include "runtime/include/video_manager.h"

namespace orv::h264dec {
namespace {

// Calls visit(member, elements, origin) for each part of a store's block.
template <class Visit>
void ForEachPart(const H264DecGeometry& geometry, bool validMap, Visit visit) {
    // One element per macroblock of 16x16 samples: 1920x1088 gives 8160.
    const s64 height = geometry.l32Height, mbs = geometry.l32Width * height / 256;
    const s64 luma = geometry.l32YStride * (height + 2 * kBorderRows);
    const s64 chroma = geometry.l32UVStride * (height / 2 + kBorderRows);
    // The distance from the start of a part to the first sample of the picture. The member
    // pointers point behind the border, so rows above and columns to the left are reached with
    // negative offsets.
    const s64 lumaOrigin = s64{kBorderRows} * geometry.l32YStride + kBorderColumns;
    const s64 chromaOrigin = s64{kBorderRows / 2} * geometry.l32UVStride + kBorderColumns / 2;
    visit(&H264DecFrameStore::pu8Y, luma, lumaOrigin);
    visit(&H264DecFrameStore::pu8U, chroma, chromaOrigin);
    visit(&H264DecFrameStore::pu8V, chroma, chromaOrigin);
    visit(&H264DecFrameStore::ptMotionArray, mbs, 0);
    visit(&H264DecFrameStore::ptMbInfo, mbs, 0);
    if (validMap) visit(&H264DecFrameStore::pu8ValidMap, luma / 8, lumaOrigin / 8);
}

// Lays out the parts in one block and returns its size. MakeStore runs it twice, first to measure
// and then to set the pointers, so both passes must get the same geometry and validMap.
s64 CarveStore(BlockCarver carver, const H264DecGeometry& geometry, bool validMap, H264DecFrameStore& store) {
    // T is deduced from the member pointer, so the counts are in elements of each part's own type.
    ForEachPart(geometry, validMap, [&]<class T>(T* H264DecFrameStore::*part, s64 count, s64 origin) {
        store.*part = carver.Part<T>(count, origin);
    });
    return carver.Bytes();
}

bool IsReference(const H264DecDPB& dpb, const H264DecFrameStore& store) {
    return std::any_of(dpb.tRefs.atFrame, dpb.tRefs.atFrame + dpb.tRefs.l32Count,
                       [&store](const H264DecRefFrame& frame) { return frame.ptStore == &store; });
}

bool MakeStore(const H264DecDPB& dpb, H264DecFrameStore& store) {
    // This pass is for the size only; the pointers it leaves in the store are replaced by the
    // second pass below.
    const s64 bytes = CarveStore(BlockCarver(), dpb.tGeometry, dpb.u8ValidMap, store);
    store.pu8Block = static_cast<u8*>(VideoManagerHeapMalloc(dpb.ptManager, bytes, BlockCarver::kAlignment));
    // pu8Block stays null on failure, so the slot still counts as unmade and can be tried again.
    if (!store.pu8Block) return false;
    store.tGeometry = dpb.tGeometry;
    CarveStore(BlockCarver(store.pu8Block, BlockCarver::kClear), dpb.tGeometry, dpb.u8ValidMap, store);
    return true;
}

void FreeStore(const H264DecDPB& dpb, H264DecFrameStore& store) {
    if (store.pu8Block) VideoManagerHeapFree(dpb.ptManager, store.pu8Block);
    // Resets every member, above all pu8Block: a stale pointer would make the slot look like a
    // usable store and be freed twice.
    std::construct_at(&store);
}

// An outdated store that still waits for output is kept and goes with a later call, once
// H264DecReleaseOutput has cleared u8Waiting.
void FreeOutdatedStores(H264DecDPB& dpb) {
    for (H264DecFrameStore& store : dpb.atStore)
        if (store.u8Outdated && !store.u8Waiting) FreeStore(dpb, store);
}

}  // namespace

void H264DecAllocDPB(H264DecDPB& dpb, VideoManager* manager, s32 width, s32 height, s32 references, bool validMap) {
    dpb.ptManager = manager;
    // The chroma stride is half the luma stride, borders included.
    dpb.tGeometry = {width, height, width + 2 * kBorderColumns, width / 2 + kBorderColumns};
    dpb.u8ValidMap = validMap;
    dpb.l32MaxStores = std::max(references, 1) + kSpareStores;
    dpb.tRefs.l32Count = 0;
    // Judged anew for every store, so one that waited through a change of size and back is no
    // longer outdated.
    for (H264DecFrameStore& store : dpb.atStore)
        store.u8Outdated = store.pu8Block && (store.tGeometry.l32Width != width || store.tGeometry.l32Height != height);
    FreeOutdatedStores(dpb);
}

// Frees stores even if they wait for output or are in flight, so the caller must be done with all
// of them.
void H264DecFreeDPB(H264DecDPB& dpb) {
    for (H264DecFrameStore& store : dpb.atStore)
        FreeStore(dpb, store);
}

// Copies whole parts, borders included, by stepping back from the picture's origin to the start of
// each part. The sizes come from `from` alone, so `to` must have the same geometry, and a valid
// map if `from` has one. Members not named here, such as the crop, stay as they are in `to`.
void H264DecCopyStore(const H264DecFrameStore& from, H264DecFrameStore& to) {
    ForEachPart(from.tGeometry, from.pu8ValidMap,
                [&](auto part, s64 count, s64 origin) { std::copy_n(from.*part - origin, count, to.*part - origin); });
    to.u32PicId = from.u32PicId;
    to.u8Borders = from.u8Borders;
    for (RowProgress& rows : to.atRows)
        rows.Finish();
}

// A field is seen as a picture of its own: the bottom one starts a row lower, and both step over
// every other row. At a width of 1920 the bottom field's motion starts at element 120 with a pitch
// of 240.
H264DecPlanes H264DecPlanesOf(const H264DecFrameStore& store, u8 structure) {
    const auto [width, height, yStride, uvStride] = store.tGeometry;
    const s32 bottom = structure == kBottomField, field = structure != kFrame;
    return {store.pu8Y + bottom * yStride,
            store.pu8U + bottom * uvStride,
            store.pu8V + bottom * uvStride,
            store.pu8ValidMap ? store.pu8ValidMap + bottom * yStride / 8 : nullptr,
            store.ptMotionArray + bottom * width / 16,
            yStride << field,
            uvStride << field,
            width / 16 << field};
}

H264DecFrameStore* H264DecFindFreeStore(H264DecDPB& dpb) {
    FreeOutdatedStores(dpb);
    // The first one serves again and again, while its memory is in the caches.
    s32 stores = 0;
    H264DecFrameStore* unmade = nullptr;
    for (H264DecFrameStore& store : dpb.atStore) {
        if (!store.pu8Block) {
            if (!unmade) unmade = &store;
            continue;
        }
        // A store is free only when no work is in flight on it, its picture has left for output
        // and no reference names it. Outdated stores still here are waiting, so none of the wrong
        // size is handed out.
        if (store.l32InFlight == 0 && !store.u8Waiting && !IsReference(dpb, store)) return &store;
        ++stores;
    }
    // All stores counted here are busy. Fewer of them than slots means that an empty slot was
    // found, so l32MaxStores must not exceed the length of atStore. The result is null at the
    // limit or when memory runs out.
    return stores < dpb.l32MaxStores && MakeStore(dpb, *unmade) ? unmade : nullptr;
}

// Fills the missing field of a frame with the one that came. u8Fields is left alone, so
// H264DecOutputOrder can still tell that a field was lost.
void H264DecRepeatField(H264DecFrameStore& store) {
    const s32 width = store.tGeometry.l32Width, height = store.tGeometry.l32Height / 2;
    const H264DecPlanes from = H264DecPlanesOf(store, store.u8Fields);
    // The XOR with kFrame turns one field into the other.
    const H264DecPlanes to = H264DecPlanesOf(store, store.u8Fields ^ kFrame);
    const auto repeat = [](const u8* source, u8* plane, ptrdiff_t stride, s32 columns, s32 lines, s32 border) {
        // Strides are those of a field, so this steps back over border rows of the same field
        // only.
        const ptrdiff_t corner = border * stride + border;
        CopyPlane(source - corner, stride, plane - corner, stride, columns + 2 * border, lines + 2 * border);
    };
    repeat(from.pu8Y, to.pu8Y, to.l32YStride, width, height, kLumaBorder);
    repeat(from.pu8U, to.pu8U, to.l32UVStride, width / 2, height / 2, kLumaBorder / 2);
    repeat(from.pu8V, to.pu8V, to.l32UVStride, width / 2, height / 2, kLumaBorder / 2);
    // height is that of one field here: 1088 rows give 544, and so 34 rows of macroblocks.
    for (ptrdiff_t row = 0; row < height / 16; ++row)
        std::copy_n(from.ptMotion + row * to.l32MotionPitch, width / 16, to.ptMotion + row * to.l32MotionPitch);
    ValidMapClear({to.pu8ValidMap, to.l32YStride / 8, width, height});
    for (RowProgress& rows : store.atRows)
        rows.Finish();
}

void H264DecClearValidMap(const H264DecFrameStore& store) {
    const auto [width, height, yStride, uvStride] = store.tGeometry;
    for (const u8 field : {kTopField, kBottomField}) {  // with the borders of both
        const H264DecPlanes planes = H264DecPlanesOf(store, field);
        ValidMapClear({planes.pu8ValidMap, planes.l32YStride / 8, width, height / 2});
    }
}

// Frees nothing itself: H264DecFindFreeStore takes the store again once it is also out of flight
// and no longer a reference.
void H264DecReleaseOutput(H264DecFrameStore& store) {
    store.u8Waiting = 0;
}

}  // namespace orv::h264dec
