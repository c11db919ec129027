// The version text that every module reports, with the date of the build.
#pragma once

#include "common/base/types.h"

namespace orv {

constexpr s32 kVersionBufferMin = 100;

// What a module answers when the buffer, the place for the length, or the buffer's length is no good.
struct VersionErrors {
    u32 buffer;
    u32 textLength;
    u32 tooShort;
};

// Writes "<name>, Compile time: Sep 14 2021 05:55:12.\n" and its length without the terminating zero.
u32 WriteVersionText(const char* name, char* buffer, s32 length, s32* textLength, const VersionErrors& errors);

}  // namespace orv
