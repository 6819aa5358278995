#include "family/decoder/SegmentList.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <filesystem>
#include <sstream>
#include <string_view>
#include <utility>

namespace nolvaret {
namespace {

constexpr int64_t kLongest = int64_t{1} << 40;    // bytes
constexpr double kRounding = 0.05;                // seconds: of all lengths in a playlist together

// Of a line such as `#EXT-X-MAP:URI="header.mp4",BYTERANGE="700@0"`.
std::string ValueOf(const std::string& name, const std::string& line) {
    const size_t at = line.find(name + "=\"");
    if (at == line.npos) return "";
    const size_t from = at + name.size() + 2;
    return line.substr(from, line.find('"', from) - from);
}

std::string Resolve(const std::string& address, const std::string& line) {
    const size_t host = address.find("://"), name = address.find_first_not_of('/', address.find(':') + 1);
    if (line.find("://") != line.npos) return line;
    if (line.starts_with('/'))
        return address.substr(0, host == address.npos ? address.find(':') + 1 : address.find('/', name)) + line;
    return address.substr(0, address.rfind('/', address.find('?')) + 1) + line;
}

// The length that is told at that place.
void Lengthen(std::string* text, size_t at, double seconds) {
    const size_t from = at + std::string_view("#EXTINF:").size(), end = text->find_first_of(",\n", from);
    const double length = std::atof(text->c_str() + from) + seconds;
    if (length > 0) text->replace(from, end - from, std::to_string(length));
}

// "SIZE@OFFSET", or only the size of what follows the part before.
struct Range {
    explicit Range(const std::string& text, int64_t before = 0) : size(std::atoll(text.c_str())), offset(before) {
        if (const size_t at = text.find('@'); at != text.npos) offset = std::atoll(text.c_str() + at + 1);
    }
    int64_t size, offset;
};

}    // namespace

std::string SegmentList::NameOf(const std::string& url, const char* offset) {
    const std::string name = std::filesystem::path(url).lexically_normal();
    return offset ? name + "@" + offset : name;
}

SegmentList::SegmentList(const std::string& told, std::string from, int64_t begin) : address(std::move(from)) {
    std::optional<int64_t> duration;
    std::optional<Range> range;
    int64_t start = 0, end = 0;
    int clock = 0;
    int64_t toLeaveOut = 0;
    std::string header;
    const auto nameOf = [&](const std::string& line, const std::optional<Range>& part) {
        return NameOf(Resolve(address, line), part ? std::to_string(part->offset).c_str() : nullptr);
    };
    std::istringstream lines(told);
    for (std::string line; std::getline(lines, line); text += line + "\n") {
        if (line.ends_with('\r')) line.pop_back();
        const std::string value = line.substr(std::min(line.size(), line.find(':') + 1));
        if (line.starts_with("#EXT-X-MEDIA-SEQUENCE:")) {
            toLeaveOut = std::max<int64_t>(0, begin - std::atoll(value.c_str()));
            first = std::atoll(value.c_str()) + toLeaveOut;
            line = "#EXT-X-MEDIA-SEQUENCE:" + std::to_string(*first);
        }
        if (line.starts_with("#EXT-X-DISCONTINUITY-SEQUENCE:")) clock = std::atoi(value.c_str());
        if (line == "#EXT-X-DISCONTINUITY") ++clock;
        beginsAnew |= clock > 0;
        if (line.starts_with("#EXT-X-ENDLIST")) isLive = false;
        if (line.starts_with("#EXT-X-MEDIA:") && line.find("TYPE=AUDIO") != line.npos)
            namesSound |= !ValueOf("URI", value).empty();
        if (line.starts_with("#EXT-X-MAP:")) {
            const std::string part = ValueOf("BYTERANGE", value);
            header = nameOf(ValueOf("URI", value), part.empty() ? std::nullopt : std::optional<Range>(part));
        }
        if (line.starts_with("#EXT-X-BYTERANGE:")) {
            range.emplace(value, end);
            // FFmpeg would read no more, but such segments become longer.
            if (!header.empty())
                line = "#EXT-X-BYTERANGE:" + std::to_string(kLongest) + "@" + std::to_string(range->offset);
        }
        if (line.starts_with("#EXTINF:")) duration = std::llround(std::atof(value.c_str()) * double(kTicks));
        if (line.empty() || line[0] == '#' || !duration) continue;
        if (toLeaveOut > 0) {    // FFmpeg takes a name without a length for none
            --toLeaveOut;
            const size_t length = text.rfind("#EXTINF:");
            text.erase(length, text.find('\n', length) + 1 - length);
            line = "#";
            duration.reset();
            continue;
        }
        segments.push_back(
            {nameOf(line, range), start, *duration, clock, range ? std::optional(range->size) : std::nullopt, header});
        start += *std::exchange(duration, std::nullopt);
        end = range ? range->offset + range->size : 0;
        range.reset();
    }
    // By these lengths FFmpeg tells when a segment begins, and leaves out what is decoded before: its key frame, if
    // that was rounded up.
    if (isLive || segments.size() < 2) return;
    Lengthen(&text, text.rfind("#EXTINF:"), kRounding);
    Lengthen(&text, text.find("#EXTINF:"), -kRounding);
}

}    // namespace nolvaret
