#include "options.h"

#include <charconv>
#include <cstring>
#include <functional>
#include <map>
#include <set>

#include "files.h"
#include "formats.h"

const char kUsage[] =
    "orvconvert [options] INPUT [OUTPUT]\n"
    "\n"
    "Decodes, encodes or converts video: elementary streams, no containers such as .mp4. Pictures\n"
    "that are encoded or scaled have even sizes. The file endings say what each side is:\n"
    "  .y4m .yuv         raw pictures, planar 4:2:0\n"
    "  .jpg              JPEG, as input also Motion-JPEG; as output the first picture, or that of --picture\n"
    "  .264 .265         H.264, H.265\n"
    "  .m4v .263         MPEG-4 Part 2, H.263\n"
    "  .m2v              MPEG-2; both sides are multiples of 16\n"
    "  .svac .svac2      SVAC, SVAC2 (input only)\n"
    "\n"
    "  --size WxH        scale to this size; .yuv input: the size of its pictures\n"
    "  --rate N          pictures a second\n"
    "  --bitrate N       constant rate, kbit a second\n"
    "  --qp N            fixed quantiser\n"
    "  --key-interval N  distance of key pictures (50)\n"
    "  --tools N         the encoder's tool flags, for example 0x8000; see orvcodec.h\n"
    "  --quality N       of JPEG pictures, 1 to 100 (90)\n"
    "  --frames N        stop after N pictures\n"
    "  --picture N       the picture that a .jpg output holds (1)\n"
    "  --threads N       workers of a decoder, bands or tiles of an encoder\n"
    "  --max-size WxH    largest compressed picture accepted (1920x1088)\n"
    "  --sums            print an MD5 sum for each decoded picture; needs no OUTPUT\n"
    "  --null            decode and throw the pictures away, to measure speed\n"
    "  --help\n";

namespace {

template <class Number>
Number ParseNumber(const std::string& option, const std::string& text, Number low, Number high) {
    Number value{};
    const char* end = text.data() + text.size();
    auto result = std::from_chars(text.data(), end, value);
    if constexpr (std::is_integral_v<Number>)
        if (text.starts_with("0x")) result = std::from_chars(text.data() + 2, end, value, 16);
    if (result.ec != std::errc() || result.ptr != end || value < low || value > high)
        Fail(option + " does not take '" + text + "'");
    return value;
}

Size ParseSize(const std::string& option, const std::string& text) {
    const size_t x = text.find('x');
    if (x == std::string::npos) Fail(option + " takes a size such as 640x480");
    return {ParseNumber(option, text.substr(0, x), 2, 32767), ParseNumber(option, text.substr(x + 1), 2, 32767)};
}

// An option that cannot take effect with these files is refused.
void CheckEffect(const Options& options, const std::set<std::string>& given) {
    const std::string ending = Ending(options.output);
    const StreamFormat* from = FindFormat(Ending(options.input));
    const StreamFormat* to = FindFormat(ending);
    const EncoderLimits encoder = to ? to->encoder : EncoderLimits{};
    const bool video = encoder.maxQp > 0, still = ending == ".jpg";
    const std::pair<const char*, bool> effects[] = {
        {"--max-size", from != nullptr},
        {"--rate", video || ending == ".y4m"},
        {"--bitrate", video && !options.qp},
        {"--qp", video},
        {"--key-interval", video},
        {"--tools", encoder.tools},
        {"--quality", still},
        {"--picture", still},
        {"--frames", !still},
        {"--threads", encoder.threads || (from && from->decodesInParallel)},
    };
    for (const auto& [option, takesEffect] : effects)
        if (!takesEffect && given.contains(option)) Fail(std::string(option) + " has no effect here");
    if ((from || to) && (options.size.width | options.size.height) & 1)
        Fail("--size takes an even width and height here");
    if (video && options.qp > encoder.maxQp) Fail(ending + " files take --qp up to " + std::to_string(encoder.maxQp));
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
        {"--key-interval", number(options.keyInterval, 1, 65535)},
        {"--tools", number(options.tools, 0, 0xFFFFFF)},
        {"--quality", number(options.quality, 1, 100)},
        {"--frames", number(options.frames, 1L, 1000000000L)},
        {"--picture", number(options.picture, 1L, 1000000000L)},
        {"--threads", number(options.threads, 1, 8)},
    };

    std::set<std::string> given;
    for (int i = 1; i < count; ++i) {
        const std::string argument = arguments[i];
        if (const auto found = switches.find(argument); found != switches.end()) {
            *found->second = true;
        } else if (const auto setting = settings.find(argument); setting != settings.end()) {
            if (++i == count) Fail(argument + " needs a value");
            setting->second(argument, arguments[i]);
            given.insert(argument);
        } else if (argument.starts_with("-")) {
            Fail("unknown option " + argument + "; see --help");
        } else if (options.input.empty()) {
            options.input = argument;
        } else if (options.output.empty()) {
            options.output = argument;
        } else {
            Fail("too many files; see --help");
        }
    }
    if (options.help) return options;
    if (options.input.empty()) Fail("which file? See --help");
    if (!options.output.empty() + options.sums + options.null != 1) Fail("name either an OUTPUT, or --sums, or --null");
    CheckEffect(options, given);
    return options;
}
