// Makes the times of packets run on where those of a damaged or joined file jump.
#pragma once
#include <deque>
#include <optional>
#include <vector>

#include "family/decoder/FFmpeg.h"

namespace nolvaret {

// When a packet is decoded, 100 ns; some formats only tell when it is shown.
inline int64_t DecodeTime(const AVPacket& packet, AVRational base) {
    return FromStreamTime(packet.dts != AV_NOPTS_VALUE ? packet.dts : packet.pts, base);
}

// Of a packet that a feed has sent.
struct Arrival {
    bool isPicture = false;             // goes on at a whole frame, and its sound beside it
    int64_t cameAt = kNoTime;           // by our clock: if its sender sends no faster than it plays
    int64_t longestLag = kEndOfTime;    // behind the other streams by more, it has no clock in common with them
};

// On the reading thread. All times are the file's own.
class ClockRepair {
public:
    // Times that lie further apart, or further behind the end, are damaged or belong to another clock.
    static constexpr int64_t kLongestPause = 10 * kSecond;

    struct Source {
        std::vector<int> streams;                 // the number of each one's clock: programs may have their own
        bool mayJump = false;                     // a transport stream, whose clock restarts where it was cut
        bool isFeed = false;                      // its programs are to lie side by side, whatever their clocks say
        bool onlyMainJumps = false;               // the others follow it
        int64_t start = kNoTime, duration = 0;    // no packet can lie far outside, unless the duration is unknown
    };

    void Open(const Source& source);
    // More have come up. Those that are known keep their clocks, though a program may name another one for them.
    void SetStreams(const std::vector<int>& clocks);
    // A stream joins a feed that plays: it is sent with what the others have for its time, and as far behind them as
    // the one that it is like. Below 0: there is none.
    void Join(int stream, int like) {
        lines_[stream].joins = true;
        if (like < 0 || lines_[stream].last != kNoTime) return;
        lines_[stream].behind = lines_[like].behind;
        lines_[stream].joinedAt = lines_[like].joinedAt;
    }
    // The first sound of such a feed. It may be sent long after the pictures of its time, or by a new clock that these
    // are about to tell as well.
    void JoinFirst(int stream) { lines_[stream].joinedAt = lines_[stream].clock->latest; }
    void Restart(int64_t offset = 0);    // after a seek. It may be known by how much all times are too early
    // A stream's next packet lies in a part of the film that begins at the byte, and whose times are so much too early.
    void Place(int stream, int64_t offset, int64_t byte);
    // The packet that comes next has this time, though it tells another, and so has its whole clock.
    void SetTime(int64_t time, int64_t told);

    // Impossible times are taken away, those after a jump go on where the ones before it ended.
    void Correct(AVPacket& packet, int stream, int mainStream, AVRational base, bool fileGrows,
                 const Arrival& arrival = {});

    bool MayJump() const { return source_.mayJump; }
    // To the times of a stream's last packet.
    int64_t AddedTo(int stream) const { return lines_[stream].offset + lines_[stream].clock->aside; }
    // A jump was closed: seeks by the file's times would miss.
    bool HasJumped(int stream) const { return source_.mayJump && lines_[stream].offset != 0; }

private:
    struct Clock {                        // of all streams of a program
        int64_t jump = 0;                 // the offset that was found last
        int64_t jumpByte = -1;            // and where in the file
        std::optional<int64_t> told{};    // by Place
        int64_t latest = kNoTime;         // of those that may jump
        int64_t passedAt = kNoTime;       // the same when a stream went back a little and kept its offset
        int64_t aside = 0;                // the rest of the pictures' way to a whole frame, for all of them
    };
    struct Line {
        Clock* clock = nullptr;
        int64_t offset = 0;         // what is added to a stream's times
        int64_t since = kNoTime;    // from which time on; none: from the beginning
        int64_t last = kNoTime, duration = 0;
        int64_t ahead = kNoTime;       // of our clock, at most
        int64_t behind = 0;            // the latest of them, as its packets usually come
        bool joins = false;            // a stream that plays
        int64_t joinedAt = kNoTime;    // the latest of them then, of the first sound
        int64_t firstByte = -1;        // where in the file it begins
    };

    void RemoveImpossible(AVPacket& packet, AVRational base, bool fileGrows) const;
    void BeginBeside(const Line& first, int64_t time);
    void CloseJump(Line& line, int64_t time, int64_t byte, int64_t longestPause);
    void SetOffset(Line& line, int64_t offset, int64_t byte);

    Source source_;
    std::deque<Clock> clocks_;
    std::vector<Line> lines_;
};

}    // namespace nolvaret
