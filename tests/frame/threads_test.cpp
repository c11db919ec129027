/*
 * Runs three threads that each open, use and close their own encoders and decoders, to show that
 * instances do not disturb each other. The threads only count wrong answers; the main thread joins
 * them all and then checks the counts.
 */
#include <gtest/gtest.h>

#include <thread>
#include <vector>

#include "fake_codec.h"
#include "orvcodec/orvcodec.h"

namespace orv {
namespace {

// Encodes and decodes pictures of one size with a fresh pair of instances a round; the number of wrong answers.
int RunInstances(int32_t width, int32_t height) {
    int wrong = 0;
    // A 4:2:0 picture takes one and a half bytes a pixel: 64x48 gives 4608. The cast comes first
    // so that the product is worked out in size_t.
    std::vector<uint8_t> picture(static_cast<size_t>(width) * height * 3 / 2, 50);
    std::vector<uint8_t> decoded(picture.size());
    for (int round = 0; round < 20; ++round) {
        VidEncParam enc = {};
        enc.tCodec.u32CodecId = VID_CODEC_H264;
        enc.tCodec.l32Width = width;
        enc.tCodec.l32Height = height;
        enc.tInput = enc.tPicture = {VID_YUV_420, VID_IMAGE_FRAME, width, height, width, width / 2};
        VidDecParam dec = {};
        dec.tCodec.u32CodecId = VID_CODEC_H264;
        dec.tCodec.l32MaxWidth = width;
        dec.tCodec.l32MaxHeight = height;
        dec.tOutput = enc.tInput;
        VideoUnitEncoder* encoder = nullptr;
        VideoUnitDecoder* decoder = nullptr;
        wrong += VideoUnitEncoderOpen(&encoder, &enc) != 0;
        wrong += VideoUnitDecoderOpen(&decoder, &dec) != 0;
        // The encoder's output and the decoder's input share these four bytes.
        uint8_t stream[4] = {0, 0, 1, 0x65};
        const VidEncInput picIn = {picture.data(), 0, 0};
        VidEncOutput streamOut = {stream, 0, 0};
        VidDecInput streamIn = {};
        streamIn.pu8Stream = stream;
        streamIn.l32Length = sizeof(stream);
        VidDecOutput picOut = {};
        picOut.pu8Picture = decoded.data();
        for (int i = 0; i < 5; ++i) {
            wrong += VideoUnitEncoderProcess(encoder, &picIn, &streamOut) != 0;
            wrong += VideoUnitDecoderProcess(decoder, &streamIn, &picOut) != 0;
            // The last byte of a 4:2:0 picture lies in its third plane, so this also shows that
            // the decoder filled the buffer to its end.
            wrong += picOut.l32Width != width || decoded.back() != FakeSample(2, 0, 0);
        }
        wrong += VideoUnitEncoderClose(encoder) != 0;
        wrong += VideoUnitDecoderClose(decoder) != 0;
    }
    return wrong + Record().damaged;
}

TEST(Frame, InstancesWorkInSeveralThreadsAtOnce) {
    // Each thread writes only its own element, and the elements are read after the joins, so no
    // lock is needed. The widths are 64, 80 and 96; i is captured by value because the loop goes
    // on changing it.
    int wrong[3] = {};
    std::vector<std::thread> threads;
    for (int i = 0; i < 3; ++i)
        threads.emplace_back([&wrong, i] { wrong[i] = RunInstances(64 + 16 * i, 48); });
    for (std::thread& thread : threads)
        thread.join();
    for (const int count : wrong)
        EXPECT_EQ(0, count);
}

}  // namespace
}  // namespace orv
