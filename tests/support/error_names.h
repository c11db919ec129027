// Error codes by their names, which is how tests state what they expect.
#pragma once

#include <gtest/gtest.h>

#include <string>

#include "common/base/types.h"
#include "orvcodec/orvcodec.h"

namespace orv::test {

// The name that a module's AnalyzeErrorCode gives, less everything up to the end of `after`. Success has no name; a
// code that the module does not know fails the test.
template <class Analyze>
std::string ErrorName(Analyze analyze, u32 code, const std::string& after = "") {
    if (code == 0) return "";
    char buffer[200] = "";
    EXPECT_EQ(0u, analyze(code, s32{sizeof buffer}, buffer)) << "no name for " << code;
    const std::string name = buffer;
    const size_t found = name.find(after);
    return found == name.npos ? name : name.substr(found + after.size());
}

inline std::string EncoderErrorName(u32 code) {
    return ErrorName([](auto... all) { return VideoUnitEncoderAnalyzeErrorCode(nullptr, all...); }, code);
}

inline std::string DecoderErrorName(u32 code) {
    return ErrorName([](auto... all) { return VideoUnitDecoderAnalyzeErrorCode(nullptr, all...); }, code);
}

}  // namespace orv::test
