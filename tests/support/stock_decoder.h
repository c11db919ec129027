// The stock transcoder as a judge of streams, and how near two pictures are.
#pragma once

#include <unistd.h>

#include <cmath>
#include <span>

#include "support/stream_files.h"

namespace orv::test {

struct StockResult {
    Bytes pictures;          // planar, one behind the other
    std::string complaints;  // empty for a good stream
};

// The options tell at least the format, such as "-f h264".
inline StockResult StockDecode(const Bytes& stream, const std::string& options) {
    const std::string base = std::filesystem::temp_directory_path() / ("orv-stock-" + std::to_string(getpid()));
    const std::string input = base + ".in", output = base + ".yuv", log = base + ".log";
    std::ofstream(input, std::ios::binary)
        .write(reinterpret_cast<const char*>(stream.data()), static_cast<std::streamsize>(stream.size()));
    std::ofstream{output};
    const std::string command = "ffmpeg -nostdin -y -v error -threads 1 " + options + " -i '" + input +
                                "' -autoscale 0 -fps_mode passthrough -f rawvideo '" + output + "' 2>'" + log + "'";
    const int status = std::system(command.c_str());
    const Bytes said = ReadFile(log);
    StockResult result = {ReadFile(output), std::string(said.begin(), said.end())};
    if (status != 0) result.complaints += "exit status " + std::to_string(status);
    for (const std::string& file : {input, output, log})
        std::filesystem::remove(file);
    return result;
}

// In decibels; 100 for equal samples.
inline double Psnr(std::span<const u8> a, std::span<const u8> b) {
    s64 sum = 0;
    for (size_t i = 0; i < a.size(); ++i)
        sum += (a[i] - b[i]) * (a[i] - b[i]);
    return sum ? 10 * std::log10(255.0 * 255 * static_cast<double>(a.size()) / static_cast<double>(sum)) : 100;
}

}  // namespace orv::test
