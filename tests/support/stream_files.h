// The sample streams of a format: those in tests/streams, and those below the directory that ORV_TEST_STREAMS names.
//
//     INSTANTIATE_TEST_SUITE_P(, JpegStreams, testing::ValuesIn(test::StreamFiles("jpeg")), test::StreamName);
#pragma once

#include <gtest/gtest.h>

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <iterator>
#include <string>
#include <vector>

#include "common/md5/md5.h"

namespace orv::test {

inline std::vector<u8> ReadFile(const std::filesystem::path& path) {
    std::ifstream file(path, std::ios::binary);
    EXPECT_TRUE(file) << path;
    return {std::istreambuf_iterator<char>(file), {}};
}

// Every file with picture sums beside it, in order; of files with equal names the one in tests/streams.
inline std::vector<std::filesystem::path> StreamFiles(const char* folder) {
    std::vector<std::filesystem::path> files;
    const char* more = std::getenv("ORV_TEST_STREAMS");
    for (const char* root : {ORV_STREAMS_DIR, more}) {
        std::error_code none;
        if (!root) continue;
        for (const auto& entry : std::filesystem::directory_iterator(std::filesystem::path(root) / folder, none))
            if (entry.path().extension() != ".md5" &&
                std::filesystem::exists(std::filesystem::path(entry.path()).replace_extension(".md5")) &&
                std::none_of(files.begin(), files.end(),
                             [&entry](const auto& file) { return file.filename() == entry.path().filename(); }))
                files.push_back(entry.path());
    }
    std::sort(files.begin(), files.end(), [](const auto& a, const auto& b) { return a.filename() < b.filename(); });
    return files;
}

// The MD5 sums of a stream's pictures, one a line in the file beside it.
inline std::vector<std::string> PictureSums(std::filesystem::path stream) {
    std::ifstream file(stream.replace_extension(".md5"));
    return {std::istream_iterator<std::string>(file), {}};
}

inline std::string SumOf(const std::vector<u8>& picture) {
    std::string text;
    for (const u8 byte : Md5::Of(picture.data(), picture.size())) {
        char digits[3];
        std::snprintf(digits, sizeof digits, "%02x", byte);
        text += digits;
    }
    return text;
}

inline std::string StreamName(const testing::TestParamInfo<std::filesystem::path>& info) {
    std::string name = info.param.stem().string() + "_" + std::to_string(info.index);
    std::replace_if(
        name.begin(), name.end(), [](char c) { return !std::isalnum(static_cast<u8>(c)); }, '_');
    return name;
}

}  // namespace orv::test
