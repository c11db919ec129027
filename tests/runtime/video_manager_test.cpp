#include "runtime/include/video_manager.h"

#include <gtest/gtest.h>

#include <cstdlib>
#include <cstring>

#include "runtime/include/block_carver.h"
#include "runtime/include/memory_plan.h"

namespace orv {
namespace {

VideoManager* Open(s32 bytes, const char* mode = "0") {
    setenv("ORV_VideoManage_MODE", mode, 1);
    const VideoManagerConfig config = {bytes};
    VideoManager* manager = nullptr;
    EXPECT_EQ(0, VideoManagerOpen(&manager, &config));
    return manager;
}

TEST(VideoManager, ArenaHandsOutItsBytesOnceAndRefusesMore) {
    VideoManager* manager = Open(232);
    EXPECT_EQ(nullptr, VideoManagerSlowMalloc(manager, 217, 16));
    auto* first = static_cast<u8*>(VideoManagerSlowMalloc(manager, 100, 16));
    ASSERT_NE(nullptr, first);
    for (int i = 0; i < 100; ++i)
        ASSERT_EQ(0, first[i]);
    EXPECT_EQ(0, VideoManagerSlowFree(manager, first));
    EXPECT_NE(nullptr, VideoManagerSlowMalloc(manager, 100, 16));  // 232 bytes hold exactly two such blocks
    for (const s64 bytes : {s64{1}, s64{0}, s64{-5}, s64{INT32_MAX}, s64{1} << 40})
        EXPECT_EQ(nullptr, VideoManagerSlowMalloc(manager, bytes, 8)) << bytes;
    EXPECT_EQ(0, VideoManagerClose(manager));
    EXPECT_EQ(-1, VideoManagerClose(nullptr));
}

TEST(VideoManager, ScratchIsOneBlockOfItsSize) {
    VideoManager* manager = Open(16);
    u8* scratch = VideoManagerGetFastScratch(manager, kScratchBytes);
    std::memset(scratch, 1, kScratchBytes);
    EXPECT_EQ(scratch, VideoManagerGetFastScratch(manager, 1));
    EXPECT_EQ(nullptr, VideoManagerGetFastScratch(manager, kScratchBytes + 1));
    VideoManagerClose(manager);
}

TEST(VideoManager, RegionIsUsedAgainAndKeepsItsEnd) {
    for (const char* mode : {"0", "1"}) {
        VideoManager* manager = Open(10000, mode);
        VidMemRegion region;
        VideoManagerGetTop(manager, &region);
        auto* first = static_cast<u8*>(VideoManagerSlowMalloc(manager, 1000, 8));
        first[999] = 1;
        VideoManagerSetRegionSize(manager, &region, 4000);  // the codec answered more than it took
        void* behind = VideoManagerSlowMalloc(manager, 1000, 8);
        VideoManagerSlowFree(manager, first);

        VideoManagerEnterRegion(manager, &region);
        void* again = VideoManagerSlowMalloc(manager, 3900, 8);
        EXPECT_EQ(0, static_cast<u8*>(again)[999]);
        EXPECT_EQ(nullptr, VideoManagerSlowMalloc(manager, 200000, 8));
        VideoManagerLeaveRegion(manager, &region);

        EXPECT_EQ(nullptr, VideoManagerSlowMalloc(manager, 300000, 8));
        void* last = VideoManagerSlowMalloc(manager, 1000, 8);
        if (!kAddressSanitizer) {  // which keeps all blocks apart
            EXPECT_EQ(first, again);
            EXPECT_LE(static_cast<u8*>(again) + 3900, behind);
            EXPECT_GT(last, behind);
        }
        for (void* block : {again, behind, last})
            EXPECT_EQ(0, VideoManagerSlowFree(manager, block));
        VideoManagerClose(manager);
    }
}

TEST(VideoManager, TrackedModeReportsDamageAndLeaks) {
    VideoManager* manager = Open(10000, "1");
    auto* heap = static_cast<u8*>(VideoManagerHeapMalloc(manager, 100, 16));
    VideoManagerSlowMalloc(manager, 50, 8, VID_MEM_FILL_ALLOC, "leaker", 7);
    testing::internal::CaptureStdout();
    heap[100] = 0;
    EXPECT_EQ(0, VideoManagerHeapFree(manager, heap, VID_MEM_FILL_FREE, "freer", 9));
    EXPECT_EQ(-1, VideoManagerSlowFree(manager, heap + 1));
    EXPECT_EQ(-1, VideoManagerFreeFastScratch(manager, heap));
    VideoManagerDumpUsage(manager);
    const std::string report = testing::internal::GetCapturedStdout();
    testing::internal::CaptureStdout();
    VideoManagerClose(manager);
    EXPECT_TRUE(report.ends_with(testing::internal::GetCapturedStdout()));
    for (const char* line :
         {"memory overflow-after at", "[offset:0] 0x0 0xdc", "               free at freer \t line:9\r\n",
          "trying to free invalid memory:0x", "trying to free invalid fast scrach memory:0x",
          " 50 bytes, alloc at leaker \tline:7", "===== $leaking: 1 , $total 50 bytes, $overflow:0 ====="})
        EXPECT_NE(std::string::npos, report.find(line)) << line << "\n" << report;
}

TEST(VideoManagerDeathTest, TheAddressSanitizerSeesOverruns) {
    if (!kAddressSanitizer) GTEST_SKIP();
    VideoManager* manager = Open(1 << 20);
    volatile u8* arena = static_cast<u8*>(VideoManagerSlowMalloc(manager, 1001, 16));
    VideoManagerSlowMalloc(manager, 500000, 16);
    void* heap = VideoManagerHeapMalloc(manager, 3 << 20, 16);
    BlockCarver carver(heap, BlockCarver::kClear);
    volatile u8* plane = carver.Part<u8>(2000 * 100);
    carver.Part<u8>(2000 * 100);
    arena[1000] = 1;
    plane[2000 * 100 - 1] = 1;
    for (volatile u8* outside : {arena - 1, arena + 1001, arena + 100000, plane - 1, plane + 2000 * 102})
        EXPECT_DEATH(*outside = 1, "AddressSanitizer");
    VideoManagerHeapFree(manager, heap);
    VideoManagerClose(manager);
}

TEST(MemoryPlan, CountsTakesAndReleasesTheSameBlocks) {
    u8* bytes = nullptr;
    u32* words = nullptr;
    const auto list = [&](MemoryPlan& plan) {
        plan.Block(&bytes, 100);
        plan.Block(&words, 50, 64);
    };
    MemoryPlan counting = MemoryPlan::Counting();
    list(counting);
    EXPECT_EQ(nullptr, bytes);
    for (const s64 missing : {0, 1}) {
        VideoManager* manager = Open(static_cast<s32>(counting.Bytes() - missing), "0");
        MemoryPlan taking = MemoryPlan::Taking(manager);
        list(taking);
        EXPECT_EQ(missing != 0, taking.Failed());
        MemoryPlan releasing = MemoryPlan::Releasing(manager);
        list(releasing);
        EXPECT_EQ(nullptr, bytes);
        VideoManagerClose(manager);
    }
}

}  // namespace
}  // namespace orv
