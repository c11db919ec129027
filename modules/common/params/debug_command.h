// Reads settings such as "addnoise=3" from the command text of a Debug operation.
#pragma once

#include <cstdlib>
#include <cstring>

#include "common/base/types.h"

namespace orv {

// Whether the command holds the key, which ends in "="; the value changes only when a number follows.
inline bool FindDebugSetting(const char* command, const char* key, s32& value) {
    const char* found = std::strstr(command, key);
    if (!found) return false;
    const char* text = found + std::strlen(key);
    char* end = nullptr;
    const long long number = std::strtoll(text, &end, 10);
    if (end != text) value = static_cast<s32>(Clip3<long long>(INT32_MIN, INT32_MAX, number));
    return true;
}

}  // namespace orv
