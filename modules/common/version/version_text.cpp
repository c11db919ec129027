/*
 * Refuses bad arguments with the caller's own error codes, then formats the name and the build
 * stamp into the buffer.
 */
#include "common/version/version_text.h"

#include <cstdio>

namespace orv {

u32 WriteVersionText(const char* name, char* buffer, s32 length, s32* textLength, const VersionErrors& errors) {
    if (!buffer) return errors.buffer;
    if (!textLength) return errors.textLength;
    // A length of exactly 100 passes.
    if (length < kVersionBufferMin) return errors.tooShort;
    *textLength = std::snprintf(buffer, static_cast<size_t>(length),
                                "%s, Compile time: " ORV_BUILD_DATE " " ORV_BUILD_TIME ".\n", name);
    return 0;
}

}  // namespace orv
