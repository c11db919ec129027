// The frames: their memory, and how references are found and released.
#include "runtime/include/block_carver.h"
#include "svac2dec/include/dpb.h"
#include "svac2dec/include/errors.h"

namespace orv::svac2dec {
namespace {

// Manages the picture buffers: gets a free one for each picture, finds references by picture
// number and releases them. A frame is free once it is neither in use as a reference nor held, for
// example as the previous picture. GetFreeFrameTmp takes a frame before decoding, and
// SVAC2SwapFrameBuffers later drops the references that the picture releases. Carve lays out
// planes and motion data, and runs twice, first to measure and then to set the pointers, so both
// passes agree on the layout.
s64 Carve(BlockCarver carver, const SVAC2DecSPS& sps, SVAC2DecDpbFrame& frame) {
    constexpr s32 kArea = SVAC2DecPicPlanes::kAreaSide;
    SVAC2DecPicPlanes& planes = frame.tPlanes;
    planes.l32Width = sps.l32Width;
    planes.l32Height = sps.l32Height;
    for (s32 plane = 0; plane < kPlanes; ++plane) {
        // If the area side were 64, a width of 100 would be aligned to 128 and give a luma stride
        // of 192.
        planes.aStride[plane] = (AlignUp(sps.l32Width, kArea) + kArea) >> PlaneShift(plane);
        planes.apu8Plane[plane] =
            carver.Part<u8>(s64{planes.aStride[plane]} * (AlignUp(sps.l32Height, kArea) >> PlaneShift(plane)));
    }
    frame.ptMotion = carver.Part<BlockMotion>(s64{sps.MiCols()} * sps.MiRows());
    return carver.Bytes();
}

// Every picture writes all its samples, so new memory needs no filling.
bool SVAC2DecInitDpbFrames(SVAC2DecDpbFrame& frame, VideoManager* manager, const SVAC2DecSPS& sps) {
    // When the allocation fails, the size is already stored but pu8Memory stays null, so a later
    // request for this frame tries to allocate again.
    frame.pu8Memory =
        static_cast<u8*>(VideoManagerHeapMalloc(manager, Carve(BlockCarver(), sps, frame), BlockCarver::kAlignment));
    Carve(BlockCarver(frame.pu8Memory), sps, frame);
    return frame.pu8Memory != nullptr;
}

void FreeMemory(SVAC2DecDpbFrame& frame, VideoManager* manager) {
    if (frame.pu8Memory) VideoManagerHeapFree(manager, frame.pu8Memory);
    // Cleared so that a second call does nothing and FindFree sees a frame without memory.
    frame.pu8Memory = nullptr;
}

// A free frame, one that has memory where possible. Free frames of an earlier size lose theirs on the way.
SVAC2DecDpbFrame* FindFree(SVAC2DecDpb& dpb, VideoManager* manager, const SVAC2DecSPS& sps) {
    SVAC2DecDpbFrame* found = nullptr;
    for (SVAC2DecDpbFrame& frame : dpb.atFrame) {
        if (frame.u8InUse || frame.l32Holds > 0) continue;
        if (frame.tPlanes.l32Width != sps.l32Width || frame.tPlanes.l32Height != sps.l32Height)
            FreeMemory(frame, manager);
        // Frames of another size have lost their memory just above, so memory found here has the
        // right size. Without any such frame the first free one is taken.
        if (!found || (frame.pu8Memory && !found->pu8Memory)) found = &frame;
    }
    return found;
}

// The newest frame in use at this distance in picture numbers
SVAC2DecDpbFrame* SVAC2DecGetRefBufferIdxTmp(SVAC2DecDpb& dpb, s32 pictureNumber, s32 distance) {
    // Subtracts as unsigned, because picture numbers may wrap around and signed overflow is
    // undefined.
    const s32 number = static_cast<s32>(static_cast<u32>(pictureNumber) - static_cast<u32>(distance));
    SVAC2DecDpbFrame* found = nullptr;
    for (SVAC2DecDpbFrame& frame : dpb.atFrame)
        if (frame.u8InUse && frame.l32PictureNumber == number &&
            (!found || frame.s64DecodeCount > found->s64DecodeCount))
            found = &frame;
    return found;
}

// False at the first distance that leads to no frame.
bool UnmarkReleased(SVAC2DecDpb& dpb, const SVAC2DecDpbFrame& current, const SVAC2DecRefSet& set) {
    for (s32 i = 0; i < set.l32Count + set.l32ExtraCount; ++i) {
        // Of the first l32Count entries, those with their mask bit set are released; the extra
        // ones are released regardless. With a count of 3, one extra and mask 0b010, these are
        // entries 1 and 3.
        if (i < set.l32Count && !(set.u8RefreshMask >> i & 1)) continue;
        SVAC2DecDpbFrame* const frame = SVAC2DecGetRefBufferIdxTmp(dpb, current.l32PictureNumber, set.as8Distance[i]);
        if (!frame) return false;
        frame->u8Marked = 0;
    }
    return true;
}

}  // namespace

u32 GetFreeFrameTmp(SVAC2DecDpb& dpb, VideoManager* manager, const SVAC2DecSPS& sps, const SVAC2DecPPS& pps,
                    SVAC2DecDpbFrame*& frame) {
    // Comes before the count below, so that the references an intra picture no longer needs do not
    // use up the limit.
    if (!pps.u8Inter) SVAC2DecForgetReferences(dpb);
    const auto inUse = std::count_if(std::begin(dpb.atFrame), std::end(dpb.atFrame),
                                     [](const SVAC2DecDpbFrame& other) { return other.u8InUse; });
    frame = inUse < kMaxFramesInUse ? FindFree(dpb, manager, sps) : nullptr;
    if (!frame) return kErrors["ERR_VID_SVAC2DEC_GET_REC_FAIL"];
    if (!frame->pu8Memory && !SVAC2DecInitDpbFrames(*frame, manager, sps))
        return kErrors["ERR_VID_SVAC2DEC_SLOW_MEM_DPB_BUF"];
    // Marked from the start, so that the next swap keeps the frame unless a reference set releases
    // it.
    frame->u8InUse = frame->u8Marked = 1;
    frame->u8Inter = pps.u8Inter;
    frame->l32PictureNumber = pps.l32PictureNumber;
    frame->s64DecodeCount = dpb.s64DecodeCount;
    // A reused frame still has the progress of its former picture, and predictions wait on these
    // counters, so they start again before the frame is decoded.
    frame->l32DecodedLcuNum.Restart();
    frame->l32DecodedLcuRows.Restart();
    return 0;
}

SVAC2DecDpbFrame* SVAC2DecGetRefBufferIdx(SVAC2DecDpb& dpb, s32 pictureNumber, s32 distance) {
    SVAC2DecDpbFrame* const frame = SVAC2DecGetRefBufferIdxTmp(dpb, pictureNumber, distance);
    // One that was decoded longer ago has its number from an earlier round of the counter.
    return frame && dpb.s64DecodeCount - frame->s64DecodeCount <= std::abs(distance) ? frame : nullptr;
}

void SVAC2SwapFrameBuffers(SVAC2DecDpb& dpb, SVAC2DecDpbFrame& current, const SVAC2DecRefSet& set) {
    SVAC2DecSetPrevious(dpb, &current);
    // If a reference cannot be found, the swap is given up and each frame keeps its u8InUse.
    if (!UnmarkReleased(dpb, current, set)) return;
    for (SVAC2DecDpbFrame& frame : dpb.atFrame)
        frame.u8InUse = frame.u8Marked;
}

void SVAC2DecSetPrevious(SVAC2DecDpb& dpb, SVAC2DecDpbFrame* frame) {
    // The hold keeps the previous picture from being reused even when it is no longer a reference.
    // Passing the same frame again leaves its count unchanged.
    if (dpb.ptPrevious) --dpb.ptPrevious->l32Holds;
    dpb.ptPrevious = frame;
    if (frame) ++frame->l32Holds;
}

void SVAC2DecForgetReferences(SVAC2DecDpb& dpb) {
    SVAC2DecSetPrevious(dpb, nullptr);
    // Holds are left alone, so pictures still queued for output are not overwritten.
    for (SVAC2DecDpbFrame& frame : dpb.atFrame)
        frame.u8InUse = frame.u8Marked = 0;
}

// Frees memory whatever the holds and marks say, so no thread may still be decoding into a frame
// or reading one.
void SVAC2DecUninitDpbFrames(SVAC2DecDpb& dpb, VideoManager* manager) {
    for (SVAC2DecDpbFrame& frame : dpb.atFrame)
        FreeMemory(frame, manager);
}

}  // namespace orv::svac2dec
