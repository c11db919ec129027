// Runs every test in the plain and in the tracked mode of the memory manager, which must have nothing to report.
#pragma once

#include <gtest/gtest.h>

#include <cstdlib>
#include <string>

#include "fake_codec.h"
#include "orvcodec/orvcodec.h"

namespace orv {

inline std::string EncoderErrorName(uint32_t code) {
    char name[100] = "";
    VideoUnitEncoderAnalyzeErrorCode(nullptr, code, sizeof(name), name);
    return name;
}

inline std::string DecoderErrorName(uint32_t code) {
    char name[100] = "";
    VideoUnitDecoderAnalyzeErrorCode(nullptr, code, sizeof(name), name);
    return name;
}

class FrameTest : public testing::TestWithParam<const char*> {
 protected:
    void SetUp() override {
        setenv("ORV_VideoManage_MODE", GetParam(), 1);
        Script() = {};
        Record() = {};
        testing::internal::CaptureStdout();
    }

    void TearDown() override {
        EXPECT_EQ("", testing::internal::GetCapturedStdout());
        EXPECT_EQ(Record().opened, Record().closed);
        EXPECT_FALSE(Record().damaged);
    }
};

}  // namespace orv
