// orvconvert: decodes, encodes and converts video files with orvcodec.
#include <unistd.h>

#include <chrono>
#include <cstdio>
#include <exception>
#include <filesystem>

#include "options.h"
#include "sinks.h"
#include "sources.h"

namespace {

// One line on a terminal, a few times a second.
class Progress {
 public:
    void Show(long pictures, bool last) {
        if (!isatty(STDERR_FILENO)) return;
        const auto now = Clock::now();
        if (!last && now - shown_ < std::chrono::milliseconds(200)) return;
        shown_ = now;
        const double seconds = std::chrono::duration<double>(now - start_).count();
        std::fprintf(stderr, "\r%ld pictures, %.1f a second%s", pictures, pictures / seconds, last ? "\n" : "");
    }

 private:
    using Clock = std::chrono::steady_clock;
    Clock::time_point start_ = Clock::now();
    Clock::time_point shown_ = start_;
};

void Convert(const Options& options) {
    const std::unique_ptr<PictureSource> source = OpenSource(options);
    const double rate = options.rate > 0 ? options.rate : source->Rate() > 0 ? source->Rate() : 25;
    const std::unique_ptr<PictureSink> sink = OpenSink(options, rate);
    const bool still = !options.sums && !options.null && Ending(options.output) == ".jpg";
    const long skipped = still ? options.picture - 1 : 0;
    const long wanted = still ? 1 : options.frames;

    Progress progress;
    long seen = 0, written = 0;
    while (wanted == 0 || written < wanted) {
        const std::optional<Picture> picture = source->Next();
        if (!picture) break;
        if (++seen <= skipped) continue;
        sink->Put(*picture);
        progress.Show(++written, false);
    }
    // Neither what could be read of a damaged file nor one picture of many must take its place.
    std::error_code none;
    if (std::filesystem::equivalent(options.input, options.output, none)) {
        if (still && written > 0 && (seen > 1 || source->Next()))
            Fail("the file holds more pictures, which would be lost: name another OUTPUT");
        source->Finish();
    }
    if (written > 0) sink->Finish();
    progress.Show(written, true);
    source->Finish();
    if (written == 0)
        Fail(seen ? "the input has only " + std::to_string(seen) + " pictures" : "no pictures in the input");
}

}  // namespace

int main(int count, char** arguments) {
    try {
        const Options options = ParseOptions(count, arguments);
        if (options.help)
            std::fputs(kUsage, stdout);
        else
            Convert(options);
        return 0;
    } catch (const std::exception& error) {
        std::fflush(stdout);
        std::fprintf(stderr, "orvconvert: %s\n", error.what());
        return 1;
    }
}
