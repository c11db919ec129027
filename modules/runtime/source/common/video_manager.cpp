/*
 * Hands out memory in three ways: from an arena by moving an offset forward, from the system block
 * by block, and as one scratch block that all callers share. A region is a stretch of the arena
 * that can be used again: its start is taken, its size set after the allocations, and then it can
 * be entered and left repeatedly. When an environment variable asks for tracking, blocks lie
 * between guard zones and are listed in a table, so that giving them back reveals overwritten
 * zones and closing reveals leaks. The functions at the end check their arguments and pass the
 * work to the class.
 */
#include "runtime/include/video_manager.h"

#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <new>

#include "common/base/poison.h"
#include "runtime/include/os_utility.h"
#include "runtime/source/common/system_blocks.h"

namespace orv {
namespace {

// A multiple of 128, so that the block behind the front zone keeps the alignment of the raw memory
// for alignments up to 128.
constexpr s32 kGuardBytes = 1024;
constexpr s32 kTrackedBlocks = 128;
// Room for the guard zones of tracked blocks: half of it is kept for the codec's region.
constexpr s64 kTrackedArenaBytes = 2 * kGuardBytes * kTrackedBlocks;
// 131072 bytes, enough for the zones of 64 blocks; EndRegion adds them to the size asked for.
constexpr s64 kTrackedRegionBytes = kTrackedArenaBytes / 2;

// One live block as the caller sees it: data and size leave out the guard zones. The file name is
// kept as a pointer and printed later, so it must outlive the block.
struct VideoManagerTrackEntry {
    const u8* data;  // null: free
    s64 size;
    const char* file;
    s32 line;
    u8 fill;
};

// Under the address sanitizer the arena only keeps the accounts: each of its blocks lies apart, between gaps.
struct LooseBlock {
    u8* data;
    size_t offset;  // where it would lie in the arena
    LooseBlock* next;
};

// Shows up to four bytes from the damage on. At the end of the zone the rest are printed as 0:
// from position 1022, two real bytes and two zeros.
void PrintDamage(const u8* zone, s32 at, s32 firstOffset) {
    u32 bytes[4] = {};
    for (s32 i = 0; i < 4 && at + i < kGuardBytes; ++i)
        bytes[i] = zone[at + i];
    std::printf("                  [offset:%d] 0x%x 0x%x 0x%x 0x%x .... .... \r\n", firstOffset + at, bytes[0],
                bytes[1], bytes[2], bytes[3]);
}

// Reports the first damaged byte of the guard zone; where names the side, firstOffset its first byte's offset.
bool GuardDamaged(const VideoManagerTrackEntry& entry, const u8* zone, const char* where, s32 firstOffset) {
    for (s32 i = 0; i < kGuardBytes; ++i) {
        if (zone[i] == entry.fill) continue;
        std::printf("[$videomanager]:   memory overflow-%s at \r\n\t[%s] line:%d!\r\n", where, entry.file, entry.line);
        PrintDamage(zone, i, firstOffset);
        return true;
    }
    return false;
}

// Offsets in the report count from the block's first byte: damage at position 1020 of the zone is
// printed as -4.
bool VideoManagerCheckGuardBefore(const VideoManagerTrackEntry& entry) {
    return GuardDamaged(entry, entry.data - kGuardBytes, "before", -kGuardBytes);
}

// Here offset 0 is the first byte past the block's end.
bool VideoManagerCheckGuardAfter(const VideoManagerTrackEntry& entry) {
    return GuardDamaged(entry, entry.data + entry.size, "after", 0);
}

void PrintDamageFoundAt(const char* event, const char* file, s32 line) {
    std::printf("               %s at %s \t line:%d\r\n", event, file, line);
}

}  // namespace

// Between calls used_ <= limit_ <= capacity_ holds, and the free space is computed by subtraction
// that relies on it. The lock guards only the table; used_, limit_ and the loose list change
// without it, so arena and region calls must not run at the same time.
class VideoManager {
 public:
    static VideoManager* Create(s64 arenaBytes);
    static void Destroy(VideoManager* manager);

    u8* SlowMalloc(s64 bytes, u32 alignment, u8 fill, const char* file, s32 line);
    u8* HeapMalloc(s64 bytes, u32 alignment, u8 fill, const char* file, s32 line);
    s32 HeapFree(void* block, const char* file, s32 line);
    bool Untrack(const void* block, const char* file, s32 line);
    s32 CheckScratch(const void* scratch, const char* file, s32 line);
    bool HasLiveBlocks() const;
    void VideoManagerPrintUsage();

    bool Tracked() const { return table_ != nullptr; }
    u8* Scratch() { return scratch_ + (Tracked() ? kGuardBytes : 0); }

    void BeginRegion(VidMemRegion& region) { region.start = used_; }
    void EndRegion(VidMemRegion& region, size_t bytes);
    void EnterRegion(VidMemRegion& region);
    void LeaveRegion(VidMemRegion& region);

 private:
    u8* VideoManagerBumpAlloc(s64 bytes, u32 alignment);
    u8* TakeLooseBlock(size_t offset, s64 bytes, u32 alignment);
    void FreeLooseBlocks(size_t start, size_t end);
    u8* Guard(u8* raw, s64 bytes, u8 fill, const char* file, s32 line);
    s64 GuardedSize(s64 bytes) const { return Tracked() ? bytes + 2 * kGuardBytes : bytes; }

    u8* arena_ = nullptr;
    LooseBlock* loose_ = nullptr;
    u8* scratch_ = nullptr;
    size_t capacity_ = 0;
    size_t used_ = 0;
    size_t limit_ = 0;  // the capacity, or the end of the region that is entered
    VideoManagerTrackEntry* table_ = nullptr;
    OSCritiSecHandle tableLock_ = nullptr;  // worker threads take and give back heap blocks
};

VideoManager* VideoManager::Create(s64 arenaBytes) {
    // The object is built in place in a zeroed block, which is why Destroy gives it back with
    // VideoManagerAlignedFree and not with delete.
    void* record = VideoManagerAlignedMalloc(sizeof(VideoManager), 16, BlockUse::kRecords);
    if (!record) return nullptr;
    auto* manager = new (record) VideoManager;
    const char* mode = std::getenv("ORV_VideoManage_MODE");
    // Bit 0 of the number switches tracking on: 1 and 3 do, 2 and text without a leading number do
    // not.
    const bool tracked = mode && (std::atoi(mode) & 1);
    if (tracked) {
        manager->table_ = reinterpret_cast<VideoManagerTrackEntry*>(
            VideoManagerAlignedMalloc(sizeof(VideoManagerTrackEntry) * kTrackedBlocks, 16, BlockUse::kRecords));
        manager->tableLock_ = OSCreateCritiSec();
        // The arena grows by the room for guard zones, so that tracking does not use up what the
        // caller asked for.
        arenaBytes += kTrackedArenaBytes;
    }
    manager->capacity_ = manager->limit_ = static_cast<size_t>(arenaBytes);
    // Under the address sanitizer this asks for 0 bytes but still gets an address, since the block
    // has a header in front; the null check below therefore works in both cases.
    manager->arena_ = VideoManagerAlignedMalloc(kAddressSanitizer ? 0 : arenaBytes, 16, BlockUse::kRecords);
    manager->scratch_ = VideoManagerAlignedMalloc(manager->GuardedSize(kScratchBytes), 128, BlockUse::kPictures);
    if (!manager->arena_ || !manager->scratch_ || (tracked && (!manager->table_ || !manager->tableLock_))) {
        Destroy(manager);
        return nullptr;
    }
    if (tracked) {
        // The scratch zones are filled once, here, and not at each use, so damage stays in them
        // and is reported again by each later check.
        std::memset(manager->scratch_, VID_MEM_FILL_SCRATCH, kGuardBytes);
        std::memset(manager->Scratch() + kScratchBytes, VID_MEM_FILL_SCRATCH, kGuardBytes);
    }
    return manager;
}

void VideoManager::Destroy(VideoManager* manager) {
    // The loose list and the other pointers live in the manager's own record, so that record is
    // freed last.
    manager->FreeLooseBlocks(0, manager->capacity_);
    VideoManagerAlignedFree(manager->arena_);
    VideoManagerAlignedFree(manager->scratch_);
    VideoManagerAlignedFree(manager->table_);
    OSCloseCritiSec(manager->tableLock_);
    VideoManagerAlignedFree(manager);
}

u8* VideoManager::VideoManagerBumpAlloc(s64 bytes, u32 alignment) {
    // The whole alignment is reserved on top of the size, because the padding depends on the
    // address: 100 bytes aligned to 16 take 116. A request that does not fit leaves used_ as it
    // was.
    if (static_cast<u64>(bytes) + alignment > limit_ - used_) return nullptr;
    const size_t offset = used_;
    used_ += static_cast<size_t>(bytes) + alignment;
    // The offset has moved already, so space runs out at the same point as in a real arena.
    if (kAddressSanitizer) return TakeLooseBlock(offset, bytes, alignment);
    return reinterpret_cast<u8*>(AlignUp<uintptr_t>(reinterpret_cast<uintptr_t>(arena_ + offset), alignment));
}

u8* VideoManager::TakeLooseBlock(size_t offset, s64 bytes, u32 alignment) {
    auto* block = new (std::nothrow) LooseBlock{nullptr, offset, loose_};
    if (!block) return nullptr;
    // Linked before its memory is requested: if that fails, the entry stays with null data, and
    // FreeLooseBlocks removes it later.
    loose_ = block;
    block->data = VideoManagerAlignedMalloc(bytes, alignment, BlockUse::kRecords);
    return block->data;
}

void VideoManager::FreeLooseBlocks(size_t start, size_t end) {
    // Walking by the address of the link allows removal without a pointer to the previous entry.
    // The range excludes its end, so a block that starts exactly there belongs to what follows and
    // stays.
    for (LooseBlock** link = &loose_; *link;) {
        LooseBlock* const block = *link;
        if (block->offset < start || block->offset >= end) {
            link = &block->next;
            continue;
        }
        *link = block->next;
        VideoManagerAlignedFree(block->data);
        delete block;
    }
}

// Fills the guard zones of a block and records it; a full table leaves it unrecorded.
u8* VideoManager::Guard(u8* raw, s64 bytes, u8 fill, const char* file, s32 line) {
    // Null from either allocator passes through here, so neither caller checks for it.
    if (!raw || !Tracked()) return raw;
    u8* data = raw + kGuardBytes;
    std::memset(raw, fill, kGuardBytes);
    std::memset(data + bytes, fill, kGuardBytes);
    const OSLockGuard lock(tableLock_);
    for (s32 i = 0; i < kTrackedBlocks; ++i) {
        if (table_[i].data) continue;
        table_[i] = {data, bytes, file, line, fill};
        break;
    }
    return data;
}

u8* VideoManager::SlowMalloc(s64 bytes, u32 alignment, u8 fill, const char* file, s32 line) {
    // The allocator gets the size with both zones, the record only the caller's. A tracked block
    // of 100 bytes takes 2148 plus the alignment from the arena.
    return Guard(VideoManagerBumpAlloc(GuardedSize(bytes), alignment), bytes, fill, file, line);
}

u8* VideoManager::HeapMalloc(s64 bytes, u32 alignment, u8 fill, const char* file, s32 line) {
    return Guard(VideoManagerAlignedMalloc(GuardedSize(bytes), alignment, BlockUse::kPictures), bytes, fill, file,
                 line);
}

s32 VideoManager::HeapFree(void* block, const char* file, s32 line) {
    if (!Tracked()) {
        VideoManagerAlignedFree(block);
        return 0;
    }
    if (!Untrack(block, file, line)) return -1;
    // Steps back over the front zone to the address the allocator returned. Untrack has to come
    // first, because it reads the zones that are freed here.
    VideoManagerAlignedFree(static_cast<u8*>(block) - kGuardBytes);
    return 0;
}

// Ends the life of a tracked block and checks its guard zones; false for a block that is not live.
bool VideoManager::Untrack(const void* block, const char* file, s32 line) {
    const OSLockGuard lock(tableLock_);
    for (s32 i = 0; i < kTrackedBlocks; ++i) {
        VideoManagerTrackEntry& entry = table_[i];
        // Null would match a free entry; the exported functions turn it away before it gets here.
        if (entry.data != block) continue;
        if (VideoManagerCheckGuardBefore(entry)) PrintDamageFoundAt("free", file, line);
        if (VideoManagerCheckGuardAfter(entry)) PrintDamageFoundAt("free", file, line);
        // Damage is only printed: the entry becomes free and the call succeeds all the same.
        entry.data = nullptr;
        return true;
    }
    std::printf("[$videomanager]:trying to free invalid memory:0x%zx\r\n", reinterpret_cast<size_t>(block));
    std::printf("                free at %s \t line:%d\r\n", file, line);
    return false;
}

s32 VideoManager::CheckScratch(const void* scratch, const char* file, s32 line) {
    if (!Tracked()) return 0;
    if (scratch != Scratch()) {
        std::printf("[$videomanager]:trying to free invalid fast scrach memory:0x%zx\r\n",
                    reinterpret_cast<size_t>(scratch));
        std::printf("                free at %s \t line:%d\r\n", file, line);
        return -1;
    }
    // A temporary entry lets the block checks serve for the scratch memory too. It carries the
    // place of this call, so the report names where the scratch was given back.
    const VideoManagerTrackEntry entry = {Scratch(), kScratchBytes, file, line, VID_MEM_FILL_SCRATCH};
    if (VideoManagerCheckGuardBefore(entry)) PrintDamageFoundAt("scratch-overflow detected", file, line);
    if (VideoManagerCheckGuardAfter(entry)) PrintDamageFoundAt("scratch-overflow detected", file, line);
    return 0;
}

// Without tracking this is false whatever is still allocated, so closing then prints no list.
bool VideoManager::HasLiveBlocks() const {
    for (s32 i = 0; Tracked() && i < kTrackedBlocks; ++i)
        if (table_[i].data) return true;
    return false;
}

// Reads the table without testing for it, so callers must make sure that tracking is on. A block
// damaged on both sides adds 2 to the overflow count.
void VideoManager::VideoManagerPrintUsage() {
    s32 blocks = 0, overflows = 0;
    s64 bytes = 0;
    std::printf("\r\n============= $videomanager: memory usage list =============\r\n");
    for (s32 i = 0; i < kTrackedBlocks; ++i) {
        const VideoManagerTrackEntry& entry = table_[i];
        if (!entry.data) continue;
        std::printf(" %8d bytes, alloc at %s \tline:%d\r\n", static_cast<s32>(entry.size), entry.file, entry.line);
        overflows += VideoManagerCheckGuardBefore(entry);
        overflows += VideoManagerCheckGuardAfter(entry);
        ++blocks;
        bytes += entry.size;
    }
    std::printf("===== $leaking: %d , $total %d bytes, $overflow:%d =====\r\n\r\n", blocks, static_cast<s32>(bytes),
                overflows);
}

void VideoManager::EndRegion(VidMemRegion& region, size_t bytes) {
    const size_t end = region.start + bytes + (Tracked() ? static_cast<size_t>(kTrackedRegionBytes) : 0);
    // Never moves used_ back. With start 1000, 5000 bytes and capacity 10000, used_ 3000 becomes
    // 6000 and the size 5000; used_ 7000 stays and the size is 6000. With capacity 4000 the region
    // ends there and gets only 3000.
    if (end > used_) used_ = end < capacity_ ? end : capacity_;
    region.size = used_ - region.start;
}

// Blocks handed out from the region before become invalid, and new ones start as zeros again.
// Tracked ones must be given back first, since clearing also wipes their guard zones.
void VideoManager::EnterRegion(VidMemRegion& region) {
    if (kAddressSanitizer)
        FreeLooseBlocks(region.start, region.start + region.size);
    else
        std::memset(arena_ + region.start, 0, region.size);
    region.savedUsed = used_;
    used_ = region.start;
    limit_ = region.start + region.size;
}

// The limit returns to the whole arena, not to an outer region's end, so regions are not meant to
// be entered inside one another.
void VideoManager::LeaveRegion(VidMemRegion& region) {
    used_ = region.savedUsed;
    limit_ = capacity_;
}

// Writes the caller's pointer only on success.
s32 VideoManagerOpen(VideoManager** manager, const VideoManagerConfig* config) {
    if (!manager || !config || config->l32ArenaBytes < 0) return -1;
    VideoManager* created = VideoManager::Create(config->l32ArenaBytes);
    if (!created) return -1;
    *manager = created;
    return 0;
}

s32 VideoManagerClose(VideoManager* manager) {
    if (!manager) return -1;
    // The list must be printed before Destroy frees the table. Destroy does not free heap blocks,
    // so they have to be given back before closing.
    if (manager->HasLiveBlocks()) manager->VideoManagerPrintUsage();
    VideoManager::Destroy(manager);
    return 0;
}

void* VideoManagerSlowMalloc(VideoManager* manager, s64 bytes, u32 alignment, u32 fill, const char* file, s32 line) {
    if (!manager || bytes <= 0 || bytes > INT32_MAX) return nullptr;
    return manager->SlowMalloc(bytes, alignment, static_cast<u8>(fill), file, line);
}

// Without tracking nothing happens here: arena space comes back only when its region is entered
// again or the manager is closed.
s32 VideoManagerSlowFree(VideoManager* manager, void* block, u32, const char* file, s32 line) {
    if (!manager || !block) return -1;
    return !manager->Tracked() || manager->Untrack(block, file, line) ? 0 : -1;
}

void* VideoManagerHeapMalloc(VideoManager* manager, s64 bytes, u32 alignment, u32 fill, const char* file, s32 line) {
    if (!manager || bytes <= 0 || bytes > INT32_MAX) return nullptr;
    return manager->HeapMalloc(bytes, alignment, static_cast<u8>(fill), file, line);
}

s32 VideoManagerHeapFree(VideoManager* manager, void* block, u32, const char* file, s32 line) {
    if (!manager || !block) return -1;
    return manager->HeapFree(block, file, line);
}

// Every caller gets the same memory and nothing marks it as taken, so two uses must not overlap.
u8* VideoManagerGetFastScratch(VideoManager* manager, s32 bytes) {
    return manager && bytes <= kScratchBytes ? manager->Scratch() : nullptr;
}

s32 VideoManagerFreeFastScratch(VideoManager* manager, void* scratch, const char* file, s32 line) {
    return manager ? manager->CheckScratch(scratch, file, line) : -1;
}

s32 VideoManagerGetDmaHandle(VideoManager*) {
    return 1;
}

s32 VideoManagerGetTop(VideoManager* manager, VidMemRegion* region) {
    if (!manager || !region) return -1;
    manager->BeginRegion(*region);
    return 0;
}

// Call it after VideoManagerGetTop and the region's allocations. It returns 0 even if the arena's
// end cuts the region short; region->size tells what it got.
s32 VideoManagerSetRegionSize(VideoManager* manager, VidMemRegion* region, s32 bytes) {
    if (!manager || !region || bytes < 0) return -1;
    manager->EndRegion(*region, static_cast<size_t>(bytes));
    return 0;
}

s32 VideoManagerEnterRegion(VideoManager* manager, VidMemRegion* region) {
    if (!manager || !region) return -1;
    manager->EnterRegion(*region);
    return 0;
}

// Must follow VideoManagerEnterRegion with the same region, which holds the saved offset.
s32 VideoManagerLeaveRegion(VideoManager* manager, VidMemRegion* region) {
    if (!manager || !region) return -1;
    manager->LeaveRegion(*region);
    return 0;
}

void VideoManagerDumpUsage(VideoManager* manager) {
    if (manager && manager->Tracked()) manager->VideoManagerPrintUsage();
}

}  // namespace orv
