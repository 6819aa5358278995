// What an HLS playlist says. FFmpeg takes all segments of one for a single film, though another encoder, header or
// clock may begin at each of them. So it gets one stretch of them after the other.
#pragma once
#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "foundation/RefTime.h"

namespace nolvaret {

struct SegmentList {
    explicit SegmentList(const std::string& told);

    struct Segment {
        std::string before;         // the lines that hold for it already
        std::string lines;          // and its own
        int64_t start, duration;    // 100 ns, in its playlist
        int stretch;                // its number
    };

    // As if there were no more than one stretch, from that segment on.
    std::string TextOf(int stretch, int64_t from) const;
    int64_t End() const { return first + std::ssize(segments); }    // the number behind the last segment
    bool Has(int64_t number) const { return number >= first && number < End(); }
    std::optional<int64_t> BeginOf(int stretch) const;    // the number of its first segment
    int64_t NumberAt(int stretch, int64_t time) const;    // and of the one at that time, if it has any
    // Counts the stretches as the one that was read before. `beginsAnew`: its encoder does.
    void GoOnFrom(const SegmentList& before, bool beginsAnew);
    void CutAt(const std::string& url);    // a stretch begins with that segment, though nothing says so

    std::string head;    // lines that hold for all
    std::vector<Segment> segments;
    int64_t first = 0;                                    // number of the first segment
    bool tellsNumbers = false, tellsStretches = false;    // else the first one has number 0
    bool isLive = true;                                   // nothing says that it has ended
    bool namesSound = false;                              // in playlists of its own
};

// A list of variants with only one of them, and its sound. Any other list stays as it is.
std::string KeepVariant(const std::string& list, int number);

}    // namespace nolvaret
