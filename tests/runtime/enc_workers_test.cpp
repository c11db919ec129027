#include "runtime/include/enc_workers.h"

#include <gtest/gtest.h>

#include <latch>

namespace orv {
namespace {

TEST(EncWorkers, RunsEveryShareOnceAndSideBySide) {
    for (const s32 shares : {1, 3, 8}) {
        EncWorkers workers;
        ASSERT_TRUE(workers.Open(shares, nullptr, false));
        s32 runs[EncWorkers::kMaxShares] = {};
        for (s32 round = 1; round <= 60; ++round) {
            if (round == 30) OSSleep(5);  // workers that stayed awake give up
            std::latch together(shares);
            workers.Run([&](s32 share) {
                together.arrive_and_wait();
                ++runs[share];
            });
            for (s32 share = 0; share < EncWorkers::kMaxShares; ++share)
                ASSERT_EQ(runs[share], share < shares ? round : 0);
        }
        workers.Close();
    }
}

}  // namespace
}  // namespace orv
