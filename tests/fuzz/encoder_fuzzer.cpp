// The libFuzzer target of all encoders' records. `scripts/fuzz encoders` runs it.
#include "hostile_recorder.h"
#include "large_blocks.h"

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t bytes) {
    RunWithoutLeak([=] { orv::test::HostileRecorder({data, bytes}).Run(); });
    return 0;
}
