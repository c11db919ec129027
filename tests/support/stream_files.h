// The sample streams of a format: those in tests/streams, and those below the directories that ORV_TEST_STREAMS names,
// with colons between them.
#pragma once

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <iterator>
#include <map>
#include <sstream>
#include <stdexcept>
#include <string>
#include <vector>

#include "common/md5/md5.h"

namespace orv::test {

using Bytes = std::vector<u8>;
using Path = std::filesystem::path;

inline Bytes ReadFile(const Path& path) {
    std::ifstream file(path, std::ios::binary);
    if (!file) throw std::runtime_error("cannot read " + path.string());
    Bytes bytes(static_cast<size_t>(std::filesystem::file_size(path)));
    file.read(reinterpret_cast<char*>(bytes.data()), static_cast<std::streamsize>(bytes.size()));
    return bytes;
}

// The streams in a folder of each root, by name; of files with equal names the first.
inline std::vector<Path> StreamFilesBelow(const std::string& roots, const Path& folder) {
    std::map<Path, Path> byName;
    std::istringstream list(roots);
    for (std::string root; std::getline(list, root, ':');) {
        std::error_code none;
        for (const auto& entry : std::filesystem::directory_iterator(root / folder, none))
            if (entry.path().extension() != ".md5") byName.emplace(entry.path().filename(), entry.path());
    }
    std::vector<Path> files;
    for (const auto& [name, file] : byName)
        files.push_back(file);
    return files;
}

inline std::vector<Path> OwnStreamFiles(const Path& folder) {
    return StreamFilesBelow(ORV_STREAMS_DIR, folder);
}

inline std::vector<Path> StreamFiles(const Path& folder) {
    const char* more = std::getenv("ORV_TEST_STREAMS");
    return StreamFilesBelow(ORV_STREAMS_DIR + (more ? ":" + std::string(more) : ""), folder);
}

// The MD5 sums of a stream's pictures, one a line in the file beside it.
inline std::vector<std::string> PictureSums(Path stream) {
    std::ifstream file(stream.replace_extension(".md5"));
    return {std::istream_iterator<std::string>(file), {}};
}

inline std::string SumOf(const Bytes& picture) {
    std::string text;
    for (const u8 byte : Md5::Of(picture.data(), picture.size())) {
        char digits[3];
        std::snprintf(digits, sizeof digits, "%02x", byte);
        text += digits;
    }
    return text;
}

// Text as the name of a test case.
inline std::string CaseName(std::string text) {
    std::replace_if(
        text.begin(), text.end(), [](char c) { return !std::isalnum(static_cast<u8>(c)); }, '_');
    return text;
}

}  // namespace orv::test
