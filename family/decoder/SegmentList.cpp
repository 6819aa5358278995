/*
 * Cuts the text of an HLS playlist into segments, numbers the stretches that can be read as one
 * film, and writes such a stretch as a playlist of its own. The constructor keeps with each
 * segment the lines that hold for it, so that TextOf can begin at any of them. GoOnFrom and CutAt
 * change the numbers of stretches afterwards, so they have to run before BeginOf, NumberAt and
 * TextOf are asked about those numbers. KeepVariant works apart from this, on the text of a list
 * that names other playlists.
 */
#include "family/decoder/SegmentList.h"

#include <algorithm>
#include <cstdlib>
#include <sstream>
#include <string_view>
#include <utility>

namespace nolvaret {
namespace {

constexpr double kRounding = 0.05;    // seconds: of all lengths in a playlist together

bool Begins(const std::string& line, std::string_view tag) { return line.starts_with(tag); }

// Of a line such as `#EXT-X-MAP:URI="header.mp4",BYTERANGE="700@0"`.
std::string ValueOf(std::string_view name, const std::string& line) {
    const size_t at = line.find(std::string(name) + "=\"");
    // A missing name gives the same as an empty value, so sound without a URI doesn't count as
    // having its own playlist.
    if (at == line.npos) return "";
    const size_t from = at + name.size() + 2;
    return line.substr(from, line.find('"', from) - from);
}

// The length that is told at that place.
void Lengthen(std::string* text, size_t at, double seconds) {
    const size_t from = at + std::string_view("#EXTINF:").size(), end = text->find_first_of(",\n", from);
    // atof stops at the comma, so a title behind the length stays. A sum that isn't above 0
    // changes nothing: 0.03 less 0.05 leaves 0.03.
    const double length = std::atof(text->c_str() + from) + seconds;
    if (length > 0) text->replace(from, end - from, std::to_string(length));
}

std::string TakeLine(std::istringstream& lines) {
    std::string line;
    std::getline(lines, line);
    // getline leaves the CR of a CRLF line end, which would become part of an address.
    if (line.ends_with('\r')) line.pop_back();
    return line;
}

}    // namespace

SegmentList::SegmentList(const std::string& told) {
    std::istringstream lines(told);
    std::string key, map, header, before, own;    // `header`: the map with the key that it has itself
    // A `duration` below 0 means that no #EXTINF came since the last segment. An address is passed
    // over then, as in a list of variants.
    int64_t start = 0, duration = -1, byte = 0;
    double longest = 1;    // seconds
    int stretch = 0;
    bool isOther = false;
    while (lines) {
        std::string line = TakeLine(lines);
        const std::string value = line.substr(std::min(line.size(), line.find(':') + 1));
        if (Begins(line, "#EXT-X-MEDIA-SEQUENCE:")) {
            first = std::atoll(value.c_str());
            tellsNumbers = true;
        } else if (Begins(line, "#EXT-X-DISCONTINUITY-SEQUENCE:")) {
            // This tag has to be tested before #EXT-X-DISCONTINUITY, with which it begins too;
            // else it would count as a break.
            stretch = std::atoi(value.c_str());
            tellsStretches = true;
        } else if (Begins(line, "#EXT-X-DISCONTINUITY")) {
            isOther = true;
        } else if (Begins(line, "#EXT-X-ENDLIST")) {
            isLive = false;
        } else if (Begins(line, "#EXT-X-KEY:")) {
            own += key = line + "\n";
        } else if (Begins(line, "#EXT-X-MAP:")) {
            // Another map begins a stretch, except where the playlist has told the number of its
            // stretches: there its own breaks count.
            isOther |= !map.empty() && line != map && !tellsStretches;
            map = line;
            header = key + line + "\n";
            own += line + "\n";
        } else if (Begins(line, "#EXT-X-BYTERANGE:")) {
            // It may follow the part before, which isn't always told.
            const size_t at = value.find('@');
            if (at != value.npos) byte = std::atoll(value.c_str() + at + 1);
            // Written with its offset, since TextOf may leave out the part before: `1000@500` and
            // then `200` become `1000@500` and `200@1500`.
            own += "#EXT-X-BYTERANGE:" + std::to_string(std::atoll(value.c_str())) + "@" + std::to_string(byte) + "\n";
            byte += std::atoll(value.c_str());
        } else if (Begins(line, "#EXTINF:")) {
            duration = std::max<int64_t>(0, ToRefTime(std::atof(value.c_str())));
            own += line + "\n";
        } else if (Begins(line, "#EXT-X-MEDIA:")) {
            namesSound |= line.find("TYPE=AUDIO") != line.npos && !ValueOf("URI", line).empty();
        } else if (!line.empty() && line[0] != '#' && duration >= 0) {
            if (own.find("#EXT-X-BYTERANGE:") == own.npos) byte = 0;
            // Counted at the address and not at the tag, so several breaks before one segment make
            // one stretch more.
            stretch += std::exchange(isOther, false);
            segments.push_back({before, std::exchange(own, {}) + line + "\n", start, duration, stretch});
            // This is for the next segment. A key or map that comes in between is among its own
            // lines.
            before = header + key;
            start += std::exchange(duration, -1);
        } else if (Begins(line, "#EXTM3U") || Begins(line, "#EXT-X-TARGETDURATION:") ||
                   Begins(line, "#EXT-X-PLAYLIST-TYPE:") || Begins(line, "#EXT-X-START:")) {
            head += line + "\n";
            if (Begins(line, "#EXT-X-TARGETDURATION:")) longest = std::max(longest, std::atof(value.c_str()));
        }
    }
    if (start > 0) return;
    for (Segment& segment : segments) {    // their lengths aren't told
        Lengthen(&segment.lines, segment.lines.find("#EXTINF:"), longest);
        // With a target of 6 seconds and three lengths of 0, they begin at 0, 6 and 12 seconds.
        segment.start = std::exchange(start, start + ToRefTime(longest));
        segment.duration = ToRefTime(longest);
    }
}

std::optional<int64_t> SegmentList::BeginOf(int stretch) const {
    const auto begin = std::ranges::find(segments, stretch, &Segment::stretch);
    return begin == segments.end() ? std::nullopt : std::optional(first + (begin - segments.begin()));
}

int64_t SegmentList::NumberAt(int stretch, int64_t time) const {
    std::optional<int64_t> number;
    // The first segment of the stretch is taken even if it begins after that time. With starts at
    // 0, 6 and 12 seconds, a time of 7 gives the second.
    for (size_t i = 0; i < segments.size(); ++i)
        if (segments[i].stretch == stretch && (!number || segments[i].start <= time)) number = first + int64_t(i);
    return number.value_or(0);
}

// A live one leaves out old segments, and may count from there.
void SegmentList::GoOnFrom(const SegmentList& before, bool beginsAnew) {
    // Both lists must have a segment here.
    const int last = before.segments.back().stretch, own = segments[0].stretch;
    int later = beginsAnew ? last + 1 - own : std::max(0, last - own);
    const auto laterAt = [&](int64_t number) {
        const bool isKnown = !beginsAnew && Has(number) && before.Has(number);
        return isKnown ? before.segments[number - before.first].stretch - segments[number - first].stretch : later;
    };
    // Segments older than all of the list before take the difference found at its first one, if
    // this list has that too.
    later = laterAt(before.first);
    for (size_t i = 0; i < segments.size(); ++i) {
        // A number in both lists gives the difference, and those behind keep the last one. If 10
        // to 12 were in stretches 0, 0, 1 and now 11 to 13 are in 0, 1, 1, the difference is 0,
        // and 13 stays in 1.
        later = laterAt(first + int64_t(i));
        segments[i].stretch += later;
    }
}

void SegmentList::CutAt(const std::string& url) {
    const auto nameOf = [](const std::string& address) { return address.substr(address.rfind('/') + 1); };
    bool isBehind = false;
    for (Segment& segment : segments) {
        // The address is the last line. The search begins before its line end, which it would find
        // otherwise.
        const size_t line = segment.lines.rfind('\n', segment.lines.size() - 2) + 1;
        isBehind |= nameOf(segment.lines.substr(line, segment.lines.size() - 1 - line)) == nameOf(url);
        segment.stretch += isBehind;
    }
}

std::string SegmentList::TextOf(int stretch, int64_t from) const {
    std::string text;
    bool isFollowed = false;
    for (size_t i = 0; i < segments.size(); ++i) {
        const Segment& segment = segments[i];
        const int64_t number = first + int64_t(i);
        // A later stretch closes this one with #EXT-X-ENDLIST, also in a live playlist, so that
        // FFmpeg comes to an end there.
        isFollowed |= segment.stretch > stretch;
        if (segment.stretch != stretch || number < from) continue;
        if (text.empty()) text = "#EXT-X-MEDIA-SEQUENCE:" + std::to_string(number) + "\n" + segment.before;
        text += segment.lines;
    }
    if (text.empty()) text = "#EXT-X-MEDIA-SEQUENCE:" + std::to_string(End()) + "\n";
    // By these lengths FFmpeg tells when a segment begins, and leaves out what is decoded before: its key frame, if
    // that was rounded up.
    const size_t one = text.find("#EXTINF:"), last = text.rfind("#EXTINF:");
    if (!isLive && one != last) {
        // The last goes first, as a change at `one` would move the place of `last`. Lengths of 6,
        // 6 and 4 become 5.95, 6 and 4.05: the second begins a little earlier, and the sum stays.
        Lengthen(&text, last, kRounding);
        Lengthen(&text, one, -kRounding);
    }
    return head + text + (isFollowed || !isLive ? "#EXT-X-ENDLIST\n" : "");
}

std::string KeepVariant(const std::string& list, int number) {
    constexpr std::string_view kVariant = "#EXT-X-STREAM-INF:";
    std::string kept, chosen;
    int count = -1;
    std::istringstream lines(list);
    while (lines) {
        const std::string line = TakeLine(lines);
        if (Begins(line, kVariant) && ++count == number) chosen = line;
    }
    // Also when `number` is below 0 or there are fewer variants, as `count` never meets it then.
    if (chosen.empty()) return list;
    count = -1;
    for (std::istringstream again(list); again;) {
        const std::string line = TakeLine(again);
        count += Begins(line, kVariant);
        // Under another variant its tag and its address go, while other tags stay wherever they
        // are.
        const bool isOther = count != number && (Begins(line, kVariant) || !Begins(line, "#"));
        const bool isUnused =
            Begins(line, "#EXT-X-MEDIA:") && chosen.find("\"" + ValueOf("GROUP-ID", line) + "\"") == chosen.npos;
        if (!isOther && !isUnused) kept += line + "\n";
    }
    return kept;
}

}    // namespace nolvaret
