#include <gtest/gtest.h>

#include <algorithm>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <iterator>
#include <map>

#include "decoder_fixture.h"
#include "h264dec/include/errors.h"

namespace orv {
namespace {

namespace fs = std::filesystem;

// The streams of the project, and what the folder named by ORV_TEST_STREAMS adds to them; beside each lie the sums of
// its pictures.
std::vector<fs::path> Streams() {
    std::map<fs::path, fs::path> byName;
    std::vector<fs::path> folders = {fs::path(ORV_SOURCE_DIR) / "tests/streams/h264"};
    if (const char* more = std::getenv("ORV_TEST_STREAMS")) folders.push_back(fs::path(more) / "h264");
    for (const fs::path& folder : folders) {
        if (!fs::is_directory(folder)) continue;
        for (const auto& entry : fs::directory_iterator(folder))
            if (entry.path().extension() == ".264") byName.emplace(entry.path().filename(), entry.path());
    }
    std::vector<fs::path> streams;
    for (const auto& [name, path] : byName)
        streams.push_back(path);
    return streams;
}

Bytes ReadFile(const fs::path& path) {
    std::ifstream file(path, std::ios::binary);
    return Bytes(std::istreambuf_iterator<char>(file), {});
}

std::vector<std::string> ReadSums(fs::path path) {
    std::ifstream file(path.replace_extension(".md5"));
    return {std::istream_iterator<std::string>(file), {}};
}

class H264Streams : public testing::TestWithParam<fs::path> {};

TEST_P(H264Streams, EveryPictureIsExact) {
    const std::vector<std::string> sums = ReadSums(GetParam());
    const std::vector<Bytes> units = SplitAccessUnits(ReadFile(GetParam()));
    ASSERT_FALSE(sums.empty());
    H264Decoder decoder({.threads = 2});
    if (GetParam().stem() == "real-interlaced_crop") {
        EXPECT_EQ(h264dec::kErrors["VID_H264DEC_MBAFF_NOT_SUPPORT"], decoder.Decode(units[0]));
        return;
    }
    for (const Bytes& unit : units)
        ASSERT_LE(decoder.Decode(unit), VID_NO_PICTURE) << decoder.pictures.size();
    decoder.Flush();
    ASSERT_EQ(sums.size(), decoder.pictures.size());
    for (size_t i = 0; i < sums.size(); ++i)
        ASSERT_EQ(sums[i], PictureSum(decoder.pictures[i])) << "picture " << i;
}

std::string Name(const testing::TestParamInfo<fs::path>& info) {
    std::string name = info.param.stem().string();
    std::replace_if(
        name.begin(), name.end(), [](unsigned char c) { return !std::isalnum(c); }, '_');
    return name;
}

INSTANTIATE_TEST_SUITE_P(All, H264Streams, testing::ValuesIn(Streams()), Name);

}  // namespace
}  // namespace orv
