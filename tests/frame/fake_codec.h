// Codecs that do what a test tells them, record what they were given, and check that nobody touches their memory.
#pragma once

#include <vector>

#include "orvcodec/orvcodec.h"

namespace orv {

// What the next calls answer. One script serves all codecs of a thread.
struct FakeScript {
    uint32_t openAnswer = 0;
    uint32_t processAnswer = 0;
    bool writesInSpite = false;  // a picture, though the answer is an error
    uint32_t setParamAnswer = 0;
    uint32_t closeAnswer = 0;
    int32_t width = 0;  // of the decoded pictures; 0: the largest that the codec was opened for
    int32_t height = 0;
    int32_t imageType = VID_IMAGE_FRAME;
};

struct FakeRecord {
    uint32_t codecId = 0;  // of the codec that was called last
    int opened = 0, closed = 0;
    bool damaged = false;          // somebody wrote into a codec's memory
    std::vector<uint8_t> picture;  // what the encoder was given
    int32_t forceKey = 0;
    const uint8_t* decodedInto = nullptr;
};

FakeScript& Script();
FakeRecord& Record();

// The sample of the decoded pictures at that place; planes 0 to 2 are Y, U and V.
uint8_t FakeSample(int plane, int x, int y);

constexpr uint32_t kFakeCodecError = 0xA1800005;  // in the range of the H.264 encoder, whose place a fake takes

}  // namespace orv
