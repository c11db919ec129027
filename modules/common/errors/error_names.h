// A module's error codes and their names, held once: the code of a name is found at compile time.
#pragma once

#include <cstring>
#include <iterator>
#include <string_view>

#include "common/base/types.h"
#include "orvcodec/orvcodec.h"

namespace orv {

// Clang 14, which builds the fuzzers, stumbles over consteval calls in templates: it looks names up when it must.
#if defined(__clang__) && __clang_major__ < 15
#define ORV_CONSTEVAL constexpr
inline void NoSuchErrorName() {
    __builtin_trap();
}
#else
#define ORV_CONSTEVAL consteval
void NoSuchErrorName();  // never defined: naming an unknown error does not compile
#endif

// constexpr const char* kNames[] = {"ERR_VID_X_OPEN", "ERR_VID_X_SIZE"};
// constexpr ErrorNames kErrors(0xA3000001, kNames);
// return kErrors["ERR_VID_X_SIZE"];
class ErrorNames {
 public:
    template <size_t N>
    constexpr ErrorNames(u32 firstCode, const char* const (&names)[N]) : first_(firstCode), names_(names), count_(N) {}

    ORV_CONSTEVAL u32 operator[](std::string_view name) const {
        for (u32 i = 0; i < count_; ++i)
            if (name == names_[i]) return first_ + i;
        NoSuchErrorName();
        return 0;
    }

    // Writes the name of one of these codes; the answer that every AnalyzeErrorCode gives.
    u32 Analyze(u32 code, s32 length, char* buffer) const {
        if (code < first_ || code - first_ >= count_) return VID_ERR_CODE_UNKNOWN;
        const char* name = names_[code - first_];
        const size_t bytes = std::strlen(name) + 1;
        if (length < 0 || static_cast<size_t>(length) < bytes) return VID_ERR_BUFFER_SHORT;
        std::memcpy(buffer, name, bytes);
        return 0;
    }

 private:
    u32 first_;
    const char* const* names_;
    u32 count_;
};

}  // namespace orv
