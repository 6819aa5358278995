// What FFmpeg asks of the network passes through here. Of an HLS stream it gets one stretch at a time (SegmentList.h).
#pragma once
#include <chrono>
#include <cstdint>
#include <map>
#include <optional>
#include <string>

#include "family/decoder/FFmpeg.h"
#include "family/decoder/Reading.h"
#include "family/decoder/SegmentList.h"
#include "family/decoder/StreamTables.h"

namespace nolvaret {

class SegmentInput {
public:
    explicit SegmentInput(Reading& reading);
    SegmentInput(const SegmentInput&) = delete;
    SegmentInput& operator=(const SegmentInput&) = delete;

    // For a target that isn't open yet, and has to be closed first. It ends FFmpeg's waits, and learns how far a live
    // stream has got.
    void Attach(AVFormatContext& feed);
    // What is known of the same stream, which was open before and has ended. `isLost`: else its next stretch begins.
    void GoOn(const SegmentInput& before, bool isLost);
    // Before FFmpeg reads it. False: it's something else, and is as it was.
    bool TakePlaylist(AVIOContext& bytes, const std::string& url);

    // A server may send each call elsewhere, where another film begins. So the next stretch is opened from here.
    const std::string& Address() const { return address_; }
    // On the steady clock, also of a stream without segments; nothing where FFmpeg makes its connection otherwise.
    std::optional<std::chrono::steady_clock::time_point> AnsweredAt() const { return answeredAt_; }
    // A playlist has said that nothing follows.
    bool HasEnded() const;
    // Its pictures have a playlist without new segments. The sound, which has its own, mustn't go on without them.
    bool HasStalled() const;

    // ---- Stretches, by their numbers ----
    bool HasPlaylists() const { return !playlists_.empty(); }    // else there are none
    int Stretch() const { return stretch_.value_or(0); }         // FFmpeg reads this one
    // From the next opening on, with the segments in which that time lies, 100 ns from the start.
    void GoTo(int stretch, int variant, int64_t time = 0);
    bool EndsHere() const;              // FFmpeg reads no more of it, as the next segment has other codecs
    std::optional<int> Next() const;    // behind it
    int StretchAt(int64_t time) const;
    int64_t StartOf(int stretch, int64_t time = 0) const;    // of the segment there
    bool HasFragments() const;                               // of MP4
    int64_t Length() const;                                  // of them all, 100 ns; 0: they are sent live

private:
    struct Playlist {
        SegmentList list;
        std::optional<int64_t> from{};    // the number of the segment with which FFmpeg begins
        bool isMoved = false;             // its server has sent the call elsewhere
        int64_t behind = -1;              // one that was left behind
        int readInVain = 0;               // in a row, without a new segment
        bool hasStalled = false;          // in the connection before
        bool isLeftBehind = false;        // another one has new segments since
    };

    static int Open(AVFormatContext* feed, AVIOContext** place, const char* url, int flags, AVDictionary** options);
    int OpenSegment(AVFormatContext* feed, AVIOContext** place, const char* url, int flags,
                    const AVDictionary* options);
    std::optional<std::string> Kept(const std::string& url) const;
    void AddOptions(AVDictionary** options) const;
    static int EndsWait(void* self);
    bool BeginsOther(AVIOContext** place, const std::string& url);
    std::string Take(const std::string& told, const std::string& url);
    int64_t BeginOf(SegmentList& list);

    int (*open_)(AVFormatContext*, AVIOContext**, const char*, int, AVDictionary**) = nullptr;
    Reading& reading_;
    // A server that says nothing for so long is asked anew, and one that fails as long.
    const std::chrono::milliseconds longestWait_;
    std::map<std::string, Playlist> playlists_;    // by their addresses, where there are several
    std::optional<int> stretch_;
    std::optional<int64_t> begin_;      // the number of the first segment, in a live playlist
    std::string address_, variants_;    // of the target's playlist; its text, if that only names others
    int variant_ = -1;                  // which of them is read; below 0: all
    std::string cookies_;
    std::optional<std::chrono::steady_clock::time_point> answeredAt_;
    bool hasOwnSound_ = false;
    std::map<AVIOContext**, StreamTables>
        tables_;    // of the stretch, by the places where FFmpeg keeps its connections
};

}    // namespace nolvaret
