// The memory of frames. Each has a heap block of its own, so that pictures of an old size can wait for their turn while
// those of a new one are decoded, and no more frames exist than the stream has needed at once.
#include "h265dec/include/dpb.h"
#include "h265dec/include/errors.h"
#include "runtime/include/block_carver.h"

namespace orv::h265dec {
namespace {

s64 Carve(BlockCarver carver, H265DecDpbFrame& frame) {
    constexpr s32 kLeft = 128;     // at least any border, and keeps the lines of all planes aligned
    constexpr s32 kOverread = 32;  // kernels load whole vectors
    const H265DecGeometry& geometry = frame.tGeometry;
    const s32 border = geometry.Border();
    // An odd number of cache lines, so that the lines of a block spread over the cache.
    frame.lumaStride = AlignUp(geometry.AlignedWidth() + 2 * border + kOverread, 64) | 64;
    for (s32 plane = 0; plane < 3; ++plane) {
        const s32 shift = plane > 0;
        const s64 stride = frame.Stride(plane), origin = stride * (border >> shift) + kLeft;
        const s64 below = stride * ((geometry.picHeight + border) >> shift);
        frame.apu8Origin[plane] = carver.Part<u8>(origin + below + kOverread, origin);
    }
    frame.motionStride = geometry.AlignedWidth() >> kLog2MotionBlock;
    frame.ptMotion =
        carver.Part<h265::CollocatedMotion>(s64{frame.motionStride} * (geometry.AlignedHeight() >> kLog2MotionBlock));
    return carver.Bytes();
}

void FreeMemory(H265DecDpbFrame& frame, VideoManager* manager) {
    if (frame.pvMemory) VideoManagerHeapFree(manager, frame.pvMemory);
    frame.pvMemory = nullptr;
}

// Gives a frame without memory its planes and its motion.
u32 H265DecInitDpbFrames(H265DecDpbFrame& frame, const H265DecGeometry& geometry, VideoManager* manager) {
    frame.tGeometry = geometry;
    frame.pvMemory = VideoManagerHeapMalloc(manager, Carve(BlockCarver(), frame), BlockCarver::kAlignment);
    if (!frame.pvMemory) return kErrors["ERR_VID_H265DEC_SLOW_MEM_DPB_BUF"];
    Carve(BlockCarver(frame.pvMemory), frame);
    return 0;
}

void InitDPBFrame(H265DecDpb& dpb, H265DecDpbFrame& frame, s64 poc) {
    frame.l32Holds = 1;
    frame.poc = poc;
    frame.sequence = dpb.sequence;
    frame.serial = ++dpb.pictures;
    frame.tProgress.Restart();
}

}  // namespace

u32 H265DecGetRecDpbFrame(H265DecDpb& dpb, VideoManager* manager, s64 poc, H265DecDpbFrame*& found) {
    H265DecDpbFrame* best = nullptr;
    for (H265DecDpbFrame& frame : dpb.atFrame) {
        if (!frame.IsFree()) continue;
        if (frame.tGeometry != dpb.tGeometry) FreeMemory(frame, manager);
        if (!best || (frame.pvMemory && !best->pvMemory)) best = &frame;
    }
    if (!best) return kErrors["ERR_VID_H265DEC_GET_REC_FAIL"];
    if (!best->pvMemory) {
        if (const u32 error = H265DecInitDpbFrames(*best, dpb.tGeometry, manager)) return error;
    }
    InitDPBFrame(dpb, *best, poc);
    found = best;
    return 0;
}

void H265DecUninitDpbFrames(H265DecDpb& dpb, VideoManager* manager) {
    for (H265DecDpbFrame& frame : dpb.atFrame)
        FreeMemory(frame, manager);
}

}  // namespace orv::h265dec
