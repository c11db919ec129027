#include "options.h"

#include <charconv>
#include <cstring>
#include <functional>
#include <map>
#include <stdexcept>

const char kUsage[] =
    "orvconvert [options] INPUT [OUTPUT]\n"
    "\n"
    "Decodes, encodes or converts video. The file endings say what each side is:\n"
    "  .y4m .yuv   raw pictures, planar 4:2:0\n"
    "  .jpg        JPEG; of a moving source the first picture, or the one that --picture names\n"
    "  .264        H.264 (input only)\n"
    "\n"
    "  --size WxH      scale to this size; .yuv input: the size of its pictures\n"
    "  --rate N        pictures a second\n"
    "  --bitrate N     kbit a second\n"
    "  --qp N          fixed quantiser\n"
    "  --quality N     of JPEG pictures, 1 to 100 (90)\n"
    "  --frames N      stop after N pictures\n"
    "  --picture N     the picture that a .jpg output holds (1)\n"
    "  --threads N     worker threads\n"
    "  --max-size WxH  largest compressed picture accepted (1920x1088)\n"
    "  --sums          print an MD5 sum for each decoded picture; needs no OUTPUT\n"
    "  --null          decode and throw the pictures away, to measure speed\n"
    "  --help\n";

namespace {

template <class Number>
Number ParseNumber(const std::string& option, const std::string& text, Number low, Number high) {
    Number value{};
    const char* end = text.data() + text.size();
    const auto result = std::from_chars(text.data(), end, value);
    if (result.ec != std::errc() || result.ptr != end || value < low || value > high)
        throw std::runtime_error(option + " does not take '" + text + "'");
    return value;
}

Size ParseSize(const std::string& option, const std::string& text) {
    const size_t x = text.find('x');
    if (x == std::string::npos) throw std::runtime_error(option + " takes a size such as 640x480");
    return {ParseNumber(option, text.substr(0, x), 2, 32767), ParseNumber(option, text.substr(x + 1), 2, 32767)};
}

}  // namespace

Options ParseOptions(int count, char** arguments) {
    Options options;
    const std::map<std::string, bool*> switches = {
        {"--sums", &options.sums}, {"--null", &options.null}, {"--help", &options.help}, {"-h", &options.help}};
    using Setter = std::function<void(const std::string& option, const std::string& text)>;
    const auto number = [](auto& target, auto low, auto high) -> Setter {
        return [&target, low, high](const std::string& option, const std::string& text) {
            target = ParseNumber<std::remove_reference_t<decltype(target)>>(option, text, low, high);
        };
    };
    const auto size = [](Size& target) -> Setter {
        return [&target](const std::string& option, const std::string& text) { target = ParseSize(option, text); };
    };
    const std::map<std::string, Setter> settings = {
        {"--size", size(options.size)},
        {"--max-size", size(options.maxSize)},
        {"--rate", number(options.rate, 0.1, 1000.0)},
        {"--bitrate", number(options.bitRate, 1, 1000000)},
        {"--qp", number(options.qp, 1, 51)},
        {"--quality", number(options.quality, 1, 100)},
        {"--frames", number(options.frames, 1L, 1000000000L)},
        {"--picture", number(options.picture, 1L, 1000000000L)},
        {"--threads", number(options.threads, 1, 8)},
    };

    for (int i = 1; i < count; ++i) {
        const std::string argument = arguments[i];
        if (const auto found = switches.find(argument); found != switches.end()) {
            *found->second = true;
        } else if (const auto setting = settings.find(argument); setting != settings.end()) {
            if (++i == count) throw std::runtime_error(argument + " needs a value");
            setting->second(argument, arguments[i]);
        } else if (argument.starts_with("-")) {
            throw std::runtime_error("unknown option " + argument + "; see --help");
        } else if (options.input.empty()) {
            options.input = argument;
        } else if (options.output.empty()) {
            options.output = argument;
        } else {
            throw std::runtime_error("too many files; see --help");
        }
    }
    if (options.help) return options;
    if (options.input.empty()) throw std::runtime_error("which file? See --help");
    if (options.output.empty() && !options.sums && !options.null)
        throw std::runtime_error("name an OUTPUT, or use --sums or --null");
    return options;
}
