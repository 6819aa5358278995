// What an HLS playlist says.
#pragma once
#include <cstdint>
#include <optional>
#include <string>
#include <vector>

namespace nolvaret {

struct SegmentList {
    // `from`: where that came from, as its lines may only tell the rest of theirs. `begin`: the number of a segment
    // before which all are left out.
    SegmentList(const std::string& told, std::string from, int64_t begin = 0);

    // As FFmpeg names it, apart from what says the same. `offset`: where a part of a file begins.
    static std::string NameOf(const std::string& url, const char* offset);

    static constexpr int64_t kTicks = 90000;    // a second
    struct Segment {
        std::string name;
        int64_t start, duration;        // in ticks, in its playlist
        int clock;                      // how often times have begun anew before it
        std::optional<int64_t> size;    // in bytes, if it's a part of a file
        std::string header;             // the name of what its fragments of MP4 lack; "" for others
        bool LiesAt(int64_t time) const { return time >= start && time < start + duration; }
    };
    std::string address;
    std::string text;    // for FFmpeg
    std::vector<Segment> segments;
    std::optional<int64_t> first;    // number of the first segment
    bool isLive = true;              // nothing says that it has ended
    bool beginsAnew = false;         // some of its times do
    bool namesSound = false;         // in playlists of its own
};

}    // namespace nolvaret
