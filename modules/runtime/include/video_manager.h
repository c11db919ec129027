// The memory of one instance: an arena that modules take their records from at Open, heap blocks for picture
// buffers that come and go, and one scratch block that modules use within a call.
//
// With bit 0 of the environment variable ORV_VideoManage_MODE set, every block lies between guard zones;
// damage and leaks are reported on standard output. Under the address sanitizer every block lies between poisoned gaps.
#pragma once

#include "common/base/types.h"

namespace orv {

class VideoManager;

constexpr s32 kScratchBytes = 0x18000;

// Conventional contents of the guard zones; the memory itself is never filled. What a free is given is not looked at.
enum VidMemFill : u32 { VID_MEM_FILL_ALLOC = 0xDC, VID_MEM_FILL_FREE = 0xDA, VID_MEM_FILL_SCRATCH = 0xDB };

struct VideoManagerConfig {
    s32 l32ArenaBytes;
};

// The arena bytes of the codec: another codec can later be opened in the same place.
struct VidMemRegion {
    size_t start;
    size_t size;
    size_t savedUsed;
};

s32 VideoManagerOpen(VideoManager** manager, const VideoManagerConfig* config);  // 0, or -1
s32 VideoManagerClose(VideoManager* manager);

// Arena blocks, filled with zeros; a free only ends the tracking. An allocation costs bytes + alignment. The alignment
// is a power of two up to 128. File and line name the caller in reports.
void* VideoManagerSlowMalloc(VideoManager* manager, s64 bytes, u32 alignment, u32 fill = VID_MEM_FILL_ALLOC,
                             const char* file = __builtin_FILE(), s32 line = __builtin_LINE());
s32 VideoManagerSlowFree(VideoManager* manager, void* block, u32 fill = VID_MEM_FILL_FREE,
                         const char* file = __builtin_FILE(), s32 line = __builtin_LINE());

// Heap blocks, with any contents. May be called from several threads.
void* VideoManagerHeapMalloc(VideoManager* manager, s64 bytes, u32 alignment, u32 fill = VID_MEM_FILL_ALLOC,
                             const char* file = __builtin_FILE(), s32 line = __builtin_LINE());
s32 VideoManagerHeapFree(VideoManager* manager, void* block, u32 fill = VID_MEM_FILL_FREE,
                         const char* file = __builtin_FILE(), s32 line = __builtin_LINE());

// The scratch block, the same one for every caller: nothing in it outlives the caller's own call.
u8* VideoManagerGetFastScratch(VideoManager* manager, s32 bytes);
s32 VideoManagerFreeFastScratch(VideoManager* manager, void* scratch, const char* file = __builtin_FILE(),
                                s32 line = __builtin_LINE());

s32 VideoManagerGetDmaHandle(VideoManager* manager);  // always 1

// GetTop before the first codec is opened, SetRegionSize after it, with the bytes it may ever use. Between
// EnterRegion and LeaveRegion allocations start again at the region's start and stop at its end; what lay there is
// cleared.
s32 VideoManagerGetTop(VideoManager* manager, VidMemRegion* region);
s32 VideoManagerSetRegionSize(VideoManager* manager, VidMemRegion* region, s32 bytes);
s32 VideoManagerEnterRegion(VideoManager* manager, VidMemRegion* region);
s32 VideoManagerLeaveRegion(VideoManager* manager, VidMemRegion* region);

void VideoManagerDumpUsage(VideoManager* manager);

}  // namespace orv
