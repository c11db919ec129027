// The memory of an instance, as large as a module asked for. With tracking, every overrun and every leak is a failure.
#pragma once

#include <gtest/gtest.h>

#include <cstdlib>
#include <string>

#include "runtime/include/video_manager.h"

namespace orv::test {

class InstanceMemory {
 public:
    InstanceMemory(s32 bytes, bool tracked) {
        testing::internal::CaptureStdout();
        setenv("ORV_VideoManage_MODE", tracked ? "1" : "0", 1);
        const VideoManagerConfig config = {bytes};
        EXPECT_EQ(0, VideoManagerOpen(&manager_, &config));
    }
    ~InstanceMemory() {
        VideoManagerClose(manager_);
        EXPECT_EQ("", testing::internal::GetCapturedStdout());
    }
    InstanceMemory(const InstanceMemory&) = delete;
    InstanceMemory& operator=(const InstanceMemory&) = delete;

    operator VideoManager*() const { return manager_; }

 private:
    VideoManager* manager_ = nullptr;
};

}  // namespace orv::test
