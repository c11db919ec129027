#include "runtime/include/frame_ring.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <vector>

#include "runtime/include/row_progress.h"

namespace orv {
namespace {

constexpr s32 kRows = 40;

struct Frame {
    u32 rows[kRows];
    RowProgress progress;
};

// A picture whose rows are made from rows of the two pictures before it, a little below their own place.
struct Picture {
    Frame* frame = nullptr;
    const Frame* references[2] = {};
    bool fails = false;

    void Decode() {
        for (s32 y = 0; y < (fails ? kRows / 2 : kRows); ++y) {
            u32 sum = static_cast<u32>(y);
            for (const Frame* reference : references) {
                if (!reference) continue;
                const s32 line = std::min(y + 3, kRows - 1);
                reference->progress.WaitFor(line + 1);
                sum = sum * 31 + reference->rows[line];
            }
            frame->rows[y] = sum;
            frame->progress.Publish(y + 1);
        }
        frame->progress.Finish();
    }
};

// Decodes 300 pictures with n workers, or in this thread for n = 0, and returns a row of each.
std::vector<u32> DecodeAll(s32 workers) {
    std::vector<Frame> frames(10);
    Picture pictures[kMaxRingMembers];
    Picture* members[kMaxRingMembers];
    for (s32 i = 0; i < kMaxRingMembers; ++i)
        members[i] = &pictures[i];
    FrameRing<Picture> ring = {};
    EXPECT_TRUE(workers == 0 || ring.Open([](Picture& picture) { picture.Decode(); }, members, workers + 1));
    std::vector<u32> results;
    const auto takeBack = [&](const Picture& picture) { results.push_back(picture.frame->rows[kRows / 2 - 1]); };
    for (size_t i = 0; i < 300; ++i) {
        if (workers > 0 && ring.Full()) takeBack(*ring.Collect());
        Picture& picture = workers > 0 ? ring.Next() : pictures[0];
        picture.frame = &frames[i % frames.size()];
        picture.frame->progress.Restart();
        for (size_t k = 0; k < 2; ++k)
            picture.references[k] = i > k ? &frames[(i - k - 1) % frames.size()] : nullptr;
        picture.fails = i % 50 == 49;
        if (workers > 0) {
            ring.Start();
        } else {
            picture.Decode();
            takeBack(picture);
        }
    }
    ring.Drain(takeBack);
    ring.Close();
    return results;
}

TEST(FrameRing, AnyNumberOfWorkersGivesTheSamePictures) {
    const std::vector<u32> expected = DecodeAll(0);
    ASSERT_EQ(300u, expected.size());
    for (const s32 workers : {1, 2, 4, 7})
        EXPECT_EQ(expected, DecodeAll(workers)) << workers;
}

TEST(FrameRing, CloseWaitsForPicturesInFlight) {
    Frame frame = {};
    Picture picture, other;
    picture.frame = &frame;
    Picture* members[] = {&picture, &other};
    FrameRing<Picture> ring = {};
    ASSERT_TRUE(ring.Open([](Picture& picture) { picture.Decode(); }, members, 2));
    ring.Start();
    ring.Close();
    EXPECT_EQ(kRows - 1u, frame.rows[kRows - 1]);
    EXPECT_EQ(nullptr, ring.Collect());
}

}  // namespace
}  // namespace orv
