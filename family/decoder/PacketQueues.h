// What was read of each stream and isn't decoded yet.
#pragma once
#include <deque>
#include <memory>
#include <optional>
#include <utility>
#include <vector>

#include "family/decoder/LossFilter.h"
#include "family/decoder/PacketSource.h"
#include "family/decoder/ReaderOptions.h"
#include "family/decoder/SenderPace.h"

namespace nolvaret {

inline constexpr int64_t kLongestLag = 5 * kSecond;    // of a feed's sound that always comes later: its pictures wait

// A plain value: whoever shares it holds a lock. Times are the file's own, in 100 ns; `now` is on the steady clock.
class PacketQueues {
public:
    explicit PacketQueues(std::shared_ptr<ReaderOptions> options) : options_(std::move(options)) {}

    // ---- Streams ----
    // Of another connection: nothing is left of the one before.
    void Open(std::shared_ptr<const MediaInfo> info, const SenderPace& pace);
    // The streams or programmes of a feed have changed. Those that it had keep their indexes.
    void SetInfo(std::shared_ptr<const MediaInfo> info);
    const std::shared_ptr<const MediaInfo>& Info() const { return info_; }
    bool IsFeed() const { return info_ && !info_->canSeek; }
    bool IsVideo(int streamIndex) const { return TypeOf(streamIndex) == AVMEDIA_TYPE_VIDEO; }
    int Main() const { return main_; }    // the stream that makes the time line; below 0: none is chosen
    bool IsWanted(int streamIndex) const { return streams_[streamIndex].isWanted; }
    bool WantsSound() const;
    void Want(int streamIndex) { streams_[streamIndex].isWanted = true; }
    // First the main one. False: that wasn't read so far, and has to begin at its next key frame.
    bool Select(const std::vector<int>& streamIndexes);

    // ---- Packets ----
    // Only `packet` and `added` are told. `tables`: of a transport stream that is sent live.
    void Put(MediaPacket packet, int streamIndex, const StreamTables* tables, int64_t now);
    const MediaPacket* Next(int streamIndex) const;    // null: none is there
    MediaPacket Take(int streamIndex);
    bool TakeBackLast(int streamIndex);    // of what was put in
    void Clear();
    bool IsDropping() const { return isDropping_; }    // a feed that can't wait has no room

    // How reading on ended. A feed may send something else, for which it has to be opened anew; or it has said nothing
    // for long while its decoders waited.
    enum class End { Ahead, Whole, Changed, Broken, Overdue };
    void SetEnd(End end);
    End GetEnd() const { return end_; }

    // ---- How much is there ----
    int64_t Length() const;    // ahead of the decoders
    int64_t LengthOf(AVMediaType type) const;
    // A reader that was full sleeps until there is room for more than one packet.
    bool IsFull(int64_t now);
    bool WasFull() const { return isFull_; }
    // Up to when a stream is shown or heard, also while it isn't wanted; no time without any.
    int64_t ShownTo(int streamIndex) const { return streams_[streamIndex].shownTo; }
    int64_t Newest() const { return main_ < 0 ? kNoTime : streams_[main_].newest; }    // when that is decoded
    SenderPace& Pace() { return pace_; }
    const SenderPace& Pace() const { return pace_; }

    struct Rates {
        double video = 0, audio = 0, data = 0;
    };
    Rates AverageRates() const;    // bytes per second

    // ---- Those who wait ----
    // For who asks for a stream's next packet, as long as that may come before the time. None: it has to wait.
    std::optional<ReadStatus> Answer(int streamIndex, int64_t until) const;
    void Await(int streamIndex, int64_t until);
    void EndWait(int streamIndex) { streams_[streamIndex].isStarving = false; }
    void FillTo(int64_t length) { fillsTo_ = length; }
    void Search(bool isOn) { isSearching_ = isOn; }    // nothing is given out until the start is found
    bool IsSearching() const { return isSearching_; }
    bool IsStarving() const;
    bool IsAwaited() const;    // somebody needs the next packets now
    // What this brought is being played, so a feed may change its streams again.
    void SetPlayed(std::shared_ptr<const MediaInfo> info) { played_ = std::move(info); }
    bool IsPlayed() const { return played_ == info_; }

private:
    struct Stream {
        std::deque<MediaPacket> packets;
        int64_t newest = kNoTime, end = kNoTime;    // when its packets are decoded
        int64_t shownTo = kNoTime;
        int64_t lag = 0;                  // how far behind the main stream its last packet came
        int64_t soundBefore = kNoTime;    // the newest sound when its last packet came, else the first
        bool isSlow = false;              // that came long after the one before
        LossFilter losses;
        bool isWanted = false;
        bool isStarving = false;    // a thread waits for its next packet,
        int64_t until = kNoTime;    // as long as that may come before this time

        int64_t Length() const;
        void MarkTorn(int64_t from);    // the picture that begins at that byte, and those behind it up to a key frame
    };

    AVMediaType TypeOf(int streamIndex) const { return info_->streams[streamIndex].codec->codec_type; }
    bool IsKept(int streamIndex) const;
    bool IsPassed(int streamIndex, int64_t until) const;
    bool LacksPictures(int streamIndex) const;
    bool IsOverfull() const;
    void BeginAtKey(Stream& stream);
    void DropUnneeded();
    bool Drops(const AVPacket& packet, int streamIndex);
    void Count(const AVPacket& packet, int streamIndex, int64_t time);
    void DropFirst(Stream& stream);

    const std::shared_ptr<ReaderOptions> options_;
    std::shared_ptr<const MediaInfo> info_, played_;
    std::deque<Stream> streams_;
    int main_ = -1;
    int64_t newestSound_ = kNoTime;    // of all selected streams
    int64_t bytes_ = 0;
    bool isFull_ = false, isDropping_ = false;    // up to the next key frame
    End end_ = End::Ahead;
    bool isSearching_ = false;
    int64_t fillsTo_ = 0;    // a thread waits for so much
    SenderPace pace_;
    Rates read_;              // bytes, all that came
    int64_t readTime_ = 0;    // of the main stream
};

}    // namespace nolvaret
