// Tells the address sanitizer about memory that nobody may touch. In other builds nothing happens.
#pragma once

#include "common/base/types.h"

#if defined(__SANITIZE_ADDRESS__)
#define ORV_ADDRESS_SANITIZER 1
#elif defined(__has_feature)
#if __has_feature(address_sanitizer)
#define ORV_ADDRESS_SANITIZER 1
#endif
#endif

#ifdef ORV_ADDRESS_SANITIZER
#include <sanitizer/asan_interface.h>
#endif

namespace orv {

#ifdef ORV_ADDRESS_SANITIZER
constexpr bool kAddressSanitizer = true;
inline void Poison(const void* memory, s64 bytes) {
    __asan_poison_memory_region(memory, static_cast<size_t>(bytes));
}
inline void Unpoison(const void* memory, s64 bytes) {
    __asan_unpoison_memory_region(memory, static_cast<size_t>(bytes));
}
#else
constexpr bool kAddressSanitizer = false;
inline void Poison(const void*, s64) {}
inline void Unpoison(const void*, s64) {}
#endif

}  // namespace orv
