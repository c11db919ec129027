// The decoders that the tests of this folder ask the same questions. A new decoder adds a row.
#pragma once

#include <ostream>

#include "support/decoder_host.h"

namespace orv::test {

struct DecoderRow {
    const char* folder;  // of its sample streams
    const char* ending;
    bool stopsAtErrors = false;       // what depends on a failed picture is not delivered
    bool portableTransforms = false;  // its portable kernels give other samples than the working ones
    const char* stockFormat =
        nullptr;  // no stock transform equals its own: the stock decoder's pictures judge, no sums

    const StreamFormat& Format() const { return *FindFormat(ending); }
    std::vector<s32> WorkerCounts() const { return Format().decodesInParallel ? std::vector{0, 2, 7} : std::vector{0}; }
};

inline constexpr DecoderRow kDecoderRows[] = {
    {.folder = "jpeg", .ending = ".jpg", .portableTransforms = true},
    {.folder = "h264", .ending = ".264", .stopsAtErrors = true},
    {.folder = "h265", .ending = ".265", .stopsAtErrors = true},
    {.folder = "mpeg4", .ending = ".m4v", .portableTransforms = true},
    {.folder = "h263", .ending = ".263", .portableTransforms = true},
    {.folder = "mpeg2", .ending = ".m2v", .stockFormat = "mpegvideo"},
    {.folder = "svac", .ending = ".svac"},
    {.folder = "svac2", .ending = ".svac2"},
};

// Sample streams that do not simply give their sums.
enum class Outcome {
    kExact,
    kRefused,       // no picture, and this error first
    kSomePictures,  // what comes out is among the sums, in their order, and every other picture is an error
    kRepeated,      // a picture that is not coded comes out once more, where the sums have nothing
    kOtherSamples,  // as many pictures as sums; the decoder's own tests look at them
};

struct SpecialStream {
    const char* name;
    Outcome outcome;
    const char* error = nullptr;  // the first, or the only one
};

inline constexpr SpecialStream kSpecialStreams[] = {
    {"04-422.jpg", Outcome::kOtherSamples},
    {"08-422-three-scans.jpg", Outcome::kOtherSamples},
    {"padding-before-restart.jpg", Outcome::kOtherSamples},
    {"real-interlaced_crop.264", Outcome::kRefused, "VID_H264DEC_MBAFF_NOT_SUPPORT"},
    {"open-gop.265", Outcome::kSomePictures},  // leading pictures are refused, in the next one too
    {"real-elst_ends_betn_b_and_i.265", Outcome::kSomePictures},
    {"tiles-slices-720p.265", Outcome::kSomePictures},  // the file ends after one slice of its last picture
    {"refused-bypass.265", Outcome::kRefused,
     "ERR_VID_H265DEC_PPS_SLICE_CHROMA_QP_OFFSET_TO_TRANSQUANT_BYPASS_ENABLE_FLAG_UNEQUAL_0"},
    {"refused-scaling-lists.265", Outcome::kRefused, "ERR_VID_H265DEC_SPS_SCALING_LIST_ENABLE_FLAG_UNEQUAL_0"},
    {"08-rate-control.m4v", Outcome::kOtherSamples},  // its pictures at quantiser 31 pass the post-filter
    {"real-demo.m4v", Outcome::kRepeated},
    {"field-pictures.m2v", Outcome::kExact, "ERR_VID_MPEG2DEC_INVALID_MACADDRESS_INCREMENT"},  // its last one is cut
    {"22-osd-text.svac2", Outcome::kOtherSamples},
};

struct StreamCase {
    const DecoderRow* row;
    Path file;

    std::vector<Bytes> Units() const { return CutStream(row->Format(), ReadFile(file)); }
    // How many planes of luma's size a picture fills when its chroma is fuller than 4:2:0, else 0.
    size_t FullerPlanes() const {
        const std::string name = file.stem();
        return name.ends_with("chroma-422") ? 2 : name.ends_with("chroma-444") ? 3 : 0;
    }
    SpecialStream Special() const {
        for (const SpecialStream& special : kSpecialStreams)
            if (file.filename() == special.name) return special;
        return {"", Outcome::kExact};
    }
};

// The streams of all rows that one of the functions in stream_files.h lists.
inline std::vector<StreamCase> StreamCases(std::vector<Path> (*list)(const Path& folder)) {
    std::vector<StreamCase> cases;
    for (const DecoderRow& row : kDecoderRows)
        for (const Path& file : list(row.folder))
            cases.push_back({&row, file});
    return cases;
}

// These name the test cases: --gtest_filter='*/h264_*' chooses a decoder.
inline void PrintTo(const StreamCase& stream, std::ostream* out) {
    *out << stream.row->folder << '_' << CaseName(stream.file.stem());
}
inline void PrintTo(const DecoderRow& row, std::ostream* out) {
    *out << row.folder << "_decoder";
}

}  // namespace orv::test
