// The times of an HLS stream's transport streams run on where its playlists say that they begin anew. FFmpeg reads all
// segments as one film: it compares their times, and looks for positions by them.
#pragma once
#include <cstdint>
#include <map>
#include <optional>
#include <string>
#include <vector>

#include "family/decoder/FFmpeg.h"
#include "family/decoder/SegmentList.h"

namespace nolvaret {

inline constexpr size_t kMostPlaylists = 100;    // a server may send each request to another address

// On the reading thread. Times are in ticks of 1/90000 s, and go round as in the segments.
class SegmentTimes {
public:
    void Read(SegmentList read);
    bool BeginAnew() const { return beginAnew_; }
    bool MayBeginAnew() const { return mayBeginAnew_; }              // a live playlist may tell it just before
    bool HasOwnSound() const { return hasOwnSound_; }                // it has a playlist of its own
    bool HasFragments() const;                                       // of MP4
    bool NamesHeader(const std::string& name) const;                 // of such
    std::optional<int64_t> SizeOf(const std::string& name) const;    // of a segment that is a part of a file
    int ClockAt(int64_t time) const;          // 100 ns: another number than before where another clock's times begin
    void Seek(int64_t time);                  // 100 ns: where the next segment lies that is read
    void GoOn(const SegmentTimes& before);    // of the same stream, which is opened anew

    // FFmpeg is about to give up a playlist, as it names no new segment. It would go on with the sound or the pictures
    // alone, also once there are both again.
    bool HasStalled() const;

    // A segment's connection is read through another one then. `size`: its bytes, if it's only a part of a file.
    // `place`: where its playlist keeps the connection.
    void Open(AVIOContext** place, const std::string& name, int64_t size);
    // Gives back the connection itself.
    static AVIOContext* Close(AVIOContext* connection);

private:
    using Segment = SegmentList::Segment;
    struct Playlist {
        int64_t first = 0;    // number of the first segment
        std::vector<Segment> segments;
        std::optional<int64_t> origin;    // its time 0 in the stream
        bool hasPictures = false;
        int readInVain = 0;           // in a row, without a new segment
        bool hasStalled = false;      // in the connection before
        bool isLeftBehind = false;    // another one has new segments since
    };
    struct Line {
        Playlist* playlist = nullptr;
        int64_t number = 0;            // of the segment that was opened last
        std::optional<int64_t> end;    // of its pictures
    };
    struct Clock {
        int64_t offset = 0;    // is added to its times
        bool isSet = false, isFromPicture = false;
        bool isExact = false;    // it goes on where the pictures before it end. A playlist only tells that about
    };
    class Reader;

    int64_t OffsetOf(Playlist& playlist, const Segment& segment, int64_t told, bool isPicture,
                     const std::optional<int64_t>& end);

    std::map<std::string, Playlist> playlists_;    // by their addresses
    std::map<AVIOContext**, Line> lines_;
    std::map<int, Clock> clocks_;           // the same for all playlists, as sound may have one of its own
    int64_t origin_ = 0, latest_ = 0;       // the stream's first time; in the playlists, where the last segment lay
    int clock_ = 0;                         // whose times were added last
    std::optional<int64_t> clockBegins_;    // and when; none: there are no segments with such times
    bool beginAnew_ = false, mayBeginAnew_ = false, hasOwnSound_ = false;
};

}    // namespace nolvaret
