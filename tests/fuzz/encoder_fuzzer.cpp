// The libFuzzer target of all encoders' records. `scripts/fuzz encoders` runs it.
#include "hostile_recorder.h"

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t bytes) {
    orv::test::HostileRecorder({data, bytes}).Run();
    return 0;
}
