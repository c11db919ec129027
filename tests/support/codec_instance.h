// A codec opened through its operation table, in exactly the memory that it asked for.
//
//     test::CodecInstance decoder(JPEG_DEC, param);
//     ASSERT_EQ(0u, decoder.opened);
//     decoder.Process(input, output);
#pragma once

#include <gtest/gtest.h>

#include "runtime/include/codec_module.h"
#include "runtime/include/video_manager.h"

namespace orv::test {

template <class Ops>
class CodecInstance {
 public:
    template <class Param>
    CodecInstance(const VidCodecDesc<Ops>& codec, const Param& param) : operations(*codec.operations) {
        VideoManagerConfig config = {};
        EXPECT_EQ(0u, operations.GetMemSize(&param, &config.l32ArenaBytes));
        EXPECT_EQ(0, VideoManagerOpen(&manager_, &config));
        opened = operations.Open(&handle, &param, manager_);
    }
    ~CodecInstance() {
        EXPECT_EQ(opened == 0, operations.Close(handle) == 0);
        VideoManagerClose(manager_);
    }
    CodecInstance(const CodecInstance&) = delete;
    CodecInstance& operator=(const CodecInstance&) = delete;

    template <class Input, class Output>
    u32 Process(Input& input, Output& output) {
        return operations.Process(handle, &input, &output);
    }

    const Ops& operations;
    void* handle = nullptr;
    u32 opened;

 private:
    VideoManager* manager_ = nullptr;
};

}  // namespace orv::test
