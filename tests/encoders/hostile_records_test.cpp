// What the fuzzer does, without its guidance: the sanitizers judge.
#include <gtest/gtest.h>

#include <random>

#include "fuzz/hostile_recorder.h"
#include "support/effort.h"
#include "support/stream_files.h"

namespace orv::test {
namespace {

TEST(HostileRecords, DoNoHarm) {
    for (const Path& file : OwnStreamFiles("findings/encoders"))
        HostileRecorder(ReadFile(file)).Run();
    std::mt19937 random(1);
    for (s32 i = 0; i < Tries(400); ++i) {
        // Large bytes stand for odd values, of which a record may have only a few to be accepted.
        Bytes input(400);
        std::ranges::generate(input, [&] { return static_cast<u8>(random() % (random() % 4 ? 192 : 256)); });
        HostileRecorder(input).Run();
    }
}

}  // namespace
}  // namespace orv::test
