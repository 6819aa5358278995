/*
 * Turns the command line into an Options object in one pass from left to right. An option that
 * needs a value takes the next argument, small parsers convert it, and words that aren't options
 * become items. Order matters for -p, -P and -b, which refer to the last item so far. A single
 * value given twice keeps the later one, and the first thing that isn't understood ends the
 * parsing with an exception.
 */
#include "Options.h"

#include <charconv>
#include <stdexcept>
#include <string_view>

// A raw string, so line breaks and quotes are printed as typed. The names must be kept in step
// with the comparisons in ParseOptions, which doesn't read this text.
const char kUsage[] =
    R"(zplay [options] ITEM...        plays the items one after another, in real time
  An ITEM is a media file, a picture, "colorbars-hd", a colour or a saved playlist.
  -p 'NAME=VALUE ...'          parameters of the item before it ("in=1 out=3")
  -P PATH=VALUE                sets a property of the item before it ("transition_in::time=1"; repeatable)
  -b SECONDS:ITEM              a break in the item before it; negative: from its end. -p and -P may follow
  -s PATH=VALUE                sets a property of the playlist before the start (repeatable)
  -f FORMAT                    output format by its eZVF_ name without the prefix (HD1080_50i)
  -a CHANNELS[/RATE]           output sound
  -t SECONDS | -n FRAMES       stops after that
  -o FILE.mkv                  writes what leaves the playlist, picture and sound uncompressed, for any player
  -i N:FILE.png                writes frame N as a picture; the first is 1
  -l                           prints a line for each frame
  -g PATH                      prints a property at the end (repeatable)
  --show                       shows the picture in a window and plays the sound
  --fast                       does not wait for the clock
  --save FILE.zpl              saves the playlist before it starts; as an ITEM, such a file adds what it holds
  --pull                       takes the frames itself instead of being called for each
  --relay                      a second playlist plays the output of the first, and its frames are the ones seen
)";

namespace {

// Makes the text and the enumerator from one name: FORMAT(PAL) becomes {"PAL", eZVF_PAL}. Pasting
// also allows names such as 2K_24p, which begin with a digit and are no identifiers by themselves.
#define FORMAT(name) {#name, eZVF_##name}
constexpr std::pair<std::string_view, eZVideoFormat> kFormats[] = {
    FORMAT(NTSC),         FORMAT(NTSC_2398),    FORMAT(NTSC_16x9),    FORMAT(PAL),          FORMAT(PAL_16x9),
    FORMAT(HD720_50p),    FORMAT(HD720_5994p),  FORMAT(HD720_60p),    FORMAT(HD1080_2398p), FORMAT(HD1080_24p),
    FORMAT(HD1080_25p),   FORMAT(HD1080_2997p), FORMAT(HD1080_30p),   FORMAT(HD1080_50i),   FORMAT(HD1080_5994i),
    FORMAT(HD1080_60i),   FORMAT(HD1080_50p),   FORMAT(HD1080_5994p), FORMAT(HD1080_60p),   FORMAT(2K_DCI_2398p),
    FORMAT(2K_DCI_24p),   FORMAT(2K_DCI_25p),   FORMAT(2K_DCI_50p),   FORMAT(2K_DCI_5994p), FORMAT(2K_DCI_60p),
    FORMAT(2K_2398p),     FORMAT(2K_24p),       FORMAT(2K_25p),       FORMAT(4K_UHD_50i),   FORMAT(4K_UHD_5994i),
    FORMAT(4K_UHD_60i),   FORMAT(4K_UHD_2398p), FORMAT(4K_UHD_24p),   FORMAT(4K_UHD_25p),   FORMAT(4K_UHD_2997p),
    FORMAT(4K_UHD_30p),   FORMAT(4K_DCI_2398p), FORMAT(4K_DCI_24p),   FORMAT(4K_DCI_25p),   FORMAT(4K_UHD_50p),
    FORMAT(4K_UHD_5994p), FORMAT(4K_UHD_60p),   FORMAT(4K_DCI_50p),   FORMAT(4K_DCI_5994p), FORMAT(4K_DCI_60p),
};
#undef FORMAT

// The comparison is exact, so "hd1080_50i" isn't found.
eZVideoFormat ParseFormat(std::string_view text) {
    for (auto& [name, format] : kFormats)
        if (name == text) return format;
    throw std::runtime_error("no such format: " + std::string(text));
}

// The whole text must be a number: "25" gives 25, while "", " 25" and "25x" throw, and so does a
// value too large for the type. For an integer type, "1.5" throws too.
template <class Number>
Number ParseNumber(std::string_view text) {
    Number number{};
    auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), number);
    // Written as a negation so that NaN, which from_chars can read into a double, is refused along
    // with negative numbers.
    if (error != std::errc() || end != text.data() + text.size() || !(number >= 0))
        throw std::runtime_error("not a number: '" + std::string(text) + "'");
    return number;
}

// Cuts at the first separator, so the second half may contain more of them: "a=b=c" gives "a" and
// "b=c". Either half may be empty.
std::pair<std::string, std::string> Split(const std::string& text, char at) {
    const size_t position = text.find(at);
    if (position == std::string::npos) throw std::runtime_error("no '" + std::string(1, at) + "' in '" + text + "'");
    return {text.substr(0, position), text.substr(position + 1)};
}

// "-2.5:a:b.mov" gives the time -2.5 and the path "a:b.mov". The minus is taken off first and put
// back afterwards, because ParseNumber refuses negative numbers.
Options::Item ParseBreak(const std::string& text) {
    const auto [time, path] = Split(text, ':');
    return {path, "", {}, time.starts_with('-') ? -ParseNumber<double>(time.substr(1)) : ParseNumber<double>(time)};
}

Z_AUD_PROPS ParseAudio(const std::string& text) {
    // A missing rate is filled in before the split, so "2" is read as "2/48000".
    const auto [channels, rate] = Split(text.find('/') == std::string::npos ? text + "/48000" : text, '/');
    return {ParseNumber<int32_t>(channels), ParseNumber<int32_t>(rate), 16, 0};
}

}    // namespace

Options ParseOptions(const std::vector<std::string>& arguments) {
    Options options;
    for (auto argument = arguments.begin(); argument != arguments.end(); ++argument) {
        const std::string& name = *argument;
        // Moves the loop's own iterator, so the value isn't read again as an option, whatever it
        // looks like: "-g -l" asks for a property named "-l". The reference called name stays on
        // the option, which is why the message can still name it.
        auto value = [&]() -> const std::string& {
            if (++argument == arguments.end()) throw std::runtime_error(name + " needs a value");
            return *argument;
        };
        const bool isForItem = name == "-p" || name == "-P" || name == "-b";
        // The branches for -p and -P call back(), which needs a list that isn't empty, and a break
        // needs an entry to belong to.
        if (isForItem && options.items.empty()) throw std::runtime_error(name + " stands behind an item");
        if (name == "-p") {
            options.items.back().params = value();
        } else if (name == "-P") {
            options.items.back().properties.push_back(Split(value(), '='));
        } else if (name == "-b") {
            // A break becomes an item of its own, so a -p or -P behind it reaches the break and
            // not the entry that it interrupts.
            options.items.push_back(ParseBreak(value()));
        } else if (name == "-s") {
            options.properties.push_back(Split(value(), '='));
        } else if (name == "-f") {
            options.video.eVideoFormat = ParseFormat(value());
        } else if (name == "-a") {
            options.audio = ParseAudio(value());
        } else if (name == "-t") {
            options.seconds = ParseNumber<double>(value());
        } else if (name == "-n") {
            options.frames = ParseNumber<int64_t>(value());
        } else if (name == "-o") {
            options.recording = value();
        } else if (name == "-i") {
            const auto [number, file] = Split(value(), ':');
            // A number given twice keeps the later file.
            options.pictures[ParseNumber<int64_t>(number)] = file;
        } else if (name == "-l") {
            options.listsFrames = true;
        } else if (name == "-g") {
            options.results.push_back(value());
        } else if (name == "--show") {
            options.shows = true;
        } else if (name == "--fast") {
            options.isFast = true;
        } else if (name == "--save") {
            options.document = value();
        } else if (name == "--pull") {
            options.pulls = true;
        } else if (name == "--relay") {
            // Must come after all known names. A lone "-" is too short for this test and counts as
            // an item.
            options.relays = true;
        } else if (name.size() > 1 && name[0] == '-') {
            throw std::runtime_error("no such option: " + name + "; without arguments, zplay lists them");
        } else {
            // The break time stays empty, which marks an entry of the playlist itself.
            options.items.push_back({name, ""});
        }
    }
    return options;
}
