// The libFuzzer target of all decoders; ORV_FUZZ_FORMAT names one by its file ending. scripts/fuzz runs it.
#include "hostile_host.h"
#include "large_blocks.h"

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t bytes) {
    static const char* const ending = std::getenv("ORV_FUZZ_FORMAT");
    static const StreamFormat* const format = ending ? FindFormat(ending) : nullptr;
    if (!format) std::abort();
    RunWithoutLeak([=] { orv::test::RunHostileHost(*format, {data, bytes}); });
    return 0;
}
