// Opens a file or stream and reads it on a thread of its own, ahead of the decoders.
#pragma once
#include <nolvaret/Results.h>

#include <atomic>
#include <chrono>
#include <condition_variable>
#include <deque>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "family/decoder/ArrivalClock.h"
#include "family/decoder/ClockRepair.h"
#include "family/decoder/FeedInput.h"
#include "family/decoder/FileInput.h"
#include "family/decoder/FilmFragments.h"
#include "family/decoder/FilmList.h"
#include "family/decoder/FilmParts.h"
#include "family/decoder/LateStreams.h"
#include "family/decoder/LossFilter.h"
#include "family/decoder/MxfPackages.h"
#include "family/decoder/PacketSource.h"
#include "family/decoder/PacketTape.h"
#include "family/decoder/ReaderOptions.h"
#include "family/decoder/RtpInput.h"
#include "family/decoder/SegmentInput.h"
#include "family/decoder/SenderPace.h"
#include "packer/ReaderHost.h"
#include "platform/system/Lock.h"

namespace nolvaret {

// Decoders need some sound before the wanted one until they are in tune.
inline constexpr int64_t kSoundLead = 200 * kMillisecond;

// Two threads use it: one that reads (Connect, Run) and one that decodes (Select, Seek, Read). Any thread may call the
// rest. All times are the file's own, in 100 ns.
class Demuxer final : public PacketSource {
public:
    // Without `waitsForGrowth` a growing file ends where it ends now.
    Demuxer(std::string target, std::shared_ptr<ReaderOptions> options, bool waitsForGrowth);

    // Before the first connection: a film ends as one that can't be read on where another program overwrites its file.
    // Without this it goes on with whatever lies there then.
    void EndWhereOverwritten() { endsWhereOverwritten_ = true; }

    // Before that too: a live stream that has stopped there, and has nothing new, can't be opened.
    void BeginBehind(const LiveEdge::Known& known) { edge_.GoOnFrom(known); }

    // ---- The reading thread ----
    // `awaitsSender`: one that refuses the connection is asked again until the time for opening is over.
    HRESULT Connect(bool awaitsSender = false);
    // Between Connect and Run: a stream keeps all its packets for Rewind, until they overflow its buffer.
    void KeepBeginning();
    // The same: what a disk doesn't give in time is left out, and those who read go on. It joins in once it has caught
    // up with them.
    void LeaveOutLateData() { leavesOutLate_ = true; }
    // Reads until Stop. Needs a connection.
    void Run();

    // ---- The decoding thread, once connected ----
    // Another one after each stream that comes up later. The streams keep their indexes.
    std::shared_ptr<const MediaInfo> Info() const override;
    // What this brought is being played, so the feed may change its streams again.
    void MarkPlayed(const std::shared_ptr<const MediaInfo>& info);
    // Which streams are wanted: their indexes, first the main one, which makes the time line.
    void Select(const std::vector<int>& streamIndexes);

    // Goes to where decoding has to begin for the picture that is shown at the time and the sound from it on, but at
    // least `lead` before. What was read ahead is dropped. A film that tells no times begins with its next key frame
    // from `byte` on.
    void Seek(int64_t time, int64_t lead, int64_t byte = 0);
    // A stream goes back to its first key frame; without a kept beginning, on to its next one.
    enum class Beginning { Keep, Release };
    void Rewind(Beginning then);
    // Opens the target anew, which is how a stream goes on after its end. `isLost`: its sender has fallen silent.
    HRESULT Reconnect(bool isLost = false);
    // The opening, for those who go on without it: it is under way then, and may be begun again once it has failed.
    void BeginToConnect();
    // What came of it. S_FALSE: it takes longer.
    HRESULT AwaitConnection(std::chrono::milliseconds maxWait);

    // The next packet of a stream. It waits for one, but not when all that was read is later than `until`, nor for
    // pictures while a live feed sends only its sound, nor for what isn't selected any more.
    // Nothing, once, from the main stream: a recording that is still being written ends before the time of the seek.
    // Each stream may be read by a thread of its own, while no other thread seeks or reconnects.
    ReadStatus Read(int streamIndex, MediaPacket* packet, int64_t until = kNoTime) override;
    bool IsSilent(int streamIndex) override;
    // Up to when a stream is shown or heard by what was read of it since the last seek; no time without any.
    int64_t EndOf(int streamIndex) const;
    // How far a film that may be joined was read in a row from its start; no time for others.
    int64_t ReadTo() const { return readTo_; }
    // When the next packet of a stream is decoded; no time while none is there.
    int64_t NextTime(int streamIndex) const;
    // A packet of that stream which is there already and is due before the time.
    bool TakeDue(int streamIndex, int64_t before, MediaPacket* packet);
    // Returns once so much was read ahead, or no more comes; of a stream also when it has been silent for so long.
    ReadStatus WaitForBuffer(int64_t duration);

    // ---- Any thread ----
    void Stop();                       // ends all waits for good
    void Interrupt(bool interrupt);    // Read answers Interrupted from now on, or no longer
    bool IsInterrupted() const override { return interrupt_ || stop_; }
    bool IsOverdue() const override { return isOverdue_; }
    // Demuxers of companion files, which are stopped and interrupted along with this one.
    void AddCompanion(const std::shared_ptr<Demuxer>& companion);
    void RemoveCompanion(const std::shared_ptr<Demuxer>& companion);

    const std::string& Target() const { return target_; }
    bool IsNetwork() const override { return isNetwork_; }
    bool IsUnstoppable() const { return isDatagram_; }    // its sender can't be made to wait
    FileInput* File() { return file_ ? file_.get() : nullptr; }
    int64_t Buffered() const { return buffered_; }    // 100 ns of packets ahead of the decoder
    int64_t Buffered(AVMediaType type) const;
    // The server of a film has told its size, and the film not its length: that is known when all has come.
    bool IsArriving() const { return isArriving_; }
    int64_t ArrivedLength() const { return arrivedLength_; }                // 100 ns; before that about, or 0
    bool WasBroken() const { return wasBroken_; }                           // the stream didn't end by itself
    bool IsCutOff() const { return wasBroken_ && !isNetwork_ && file_; }    // a file that can't be read on
    StreamSignal Signal() const;
    bool IsDiskSilent() const;    // of a film, also while that is being opened
    bool HasJustBegun() const;    // the sender of a stream: what it sends may still have to be recognized
    // A playlist that grows by segments, each of which comes at once.
    bool BringsSegments() const { return isLiveSegments_; }
    // How far it has got, and whether nothing new comes any more.
    LiveEdge::Known Newest() const { return edge_.Newest(); }
    bool HasStopped() const { return !playsPast_ && edge_.HasStopped(); }

    struct Rates {
        double video = 0, audio = 0, data = 0;
    };
    Rates AverageRates() const;    // bytes per second

private:
    struct Queue {
        std::deque<MediaPacket> packets;
        int64_t newest = kNoTime, end = kNoTime;    // when its packets are decoded
        int64_t shownTo = kNoTime;                  // or heard, also while it isn't wanted
        int64_t lag = 0;                            // how far behind the main stream its last packet came
        int64_t soundBefore = kNoTime;              // the newest sound when its last packet came, else the first
        bool isSlow = false;                        // that came long after the one before
        int64_t gaps = 0;                           // of all packets
        LossFilter losses;
        bool isWanted = false;
        bool isStarving = false;    // a thread waits for its next packet,
        int64_t until = kNoTime;    // as long as that may come before this time

        void MarkTorn(int64_t from);    // the picture that begins at that byte, and those behind it up to a key frame

        int64_t Length() const {
            return packets.empty() ? 0 : newest - packets.front().time - (gaps - packets.front().gap);
        }
    };
    struct SeekTo {
        int64_t time, lead;
        std::optional<Beginning> rewind = {};
        int64_t byte = 0;
    };
    // How far a stream was read, so that a new connection goes on there. Times are the stream's own.
    struct Progress {
        // When packets are decoded: the last that came, and up to when they had come before
        int64_t read = kNoTime, known = kNoTime;
        int64_t before = kNoTime;    // of the one before the last
        int64_t readAt = -1;         // the byte at which the last one began
        int64_t at = -1;             // the same of what comes again
        bool lacksOrder = false;     // its packets don't tell when they are shown
    };
    // Part of a film in which nothing was found. A disk may have given wrong data for a moment, or it is damage.
    struct Hole {
        int64_t from = -1, to = -1;    // bytes
        int64_t metAt = 0;             // ms
    };
    // Of the disk, while the films of a list were read.
    struct ListError {
        int64_t at = kNoTime;       // how far the main stream was read, in its own time
        int64_t since = 0;          // ms
        int tries = 0;              // that could open the list
        bool hasLeftOut = false;    // what lay there first
    };
    enum class Search { Found, TooLate, Ended, Cancelled };

    static int IsCancelled(void* self);
    static int EndsWait(void* self);    // for FFmpeg's own waits
    void SetDeadline(double milliseconds);
    void Step();
    void NoteAnswer();
    double ReadLimit() const;    // ms
    AVDictionary* MakeOptions() const;
    HRESULT ResultOfOpening(int error) const;    // of FFmpeg
    HRESULT TryToConnect(const char* firstSegment = nullptr);
    void HangUp();
    // What we know better than FFmpeg has found out.
    struct Better {
        const AVInputFormat* format = nullptr;
        std::string text;    // read in place of the file
    };
    HRESULT OpenInput(MediaFilePtr* opened, const char* firstSegment, const Better* better = nullptr);

    // Reading
    int ReadFrame(AVPacket* packet, int* streamIndex, bool mayWait);
    bool IsHangUp(int error) const;
    Arrival ArrivalOf(const AVStream& stream);
    bool HasOtherStreams() const;
    bool HasOtherSegments() const;
    bool LacksPlaylist() const;
    void RestBeforeAsking();
    bool WillJoinIn(const MediaProgram& program, int streamIndex) const REQUIRES(lock_);
    bool LacksRest() const;
    bool IsOverwritten() const { return file_ && file_->IsOverwritten(); }
    bool Resume();
    bool BeginAgain();
    bool AwaitFragments();
    bool ReadIndexAgain();
    bool GoOnBehindLost();
    void TakeBackLast();
    bool ReadListAgain();
    bool LeaveOutRestOfFilm(size_t more);
    bool ClosesGap(const AVPacket& packet);
    bool GoOnWith(const ShorterList& list);
    int64_t PlayedTo() const;
    int64_t ResumeByte() const;
    bool CameBefore(const AVPacket& packet, int streamIndex);
    bool IsBehindHole(int64_t time, int64_t byte) const;
    bool ReadHoleAgain(int64_t upTo);
    void ReadInfoAgain(int lateStream);
    void AwaitPlayed();
    void NoteArrival(int64_t byte) REQUIRES(lock_);
    void Take(PacketPtr packet, int streamIndex) REQUIRES(lock_);
    bool Drops(const AVPacket& packet, int streamIndex) REQUIRES(lock_);
    void LeaveOutVariants();
    void End(bool isSilent = false);
    bool IsLive() const REQUIRES(lock_);

    // Positions
    void RequestSeek(const SeekTo& to);
    void FindStart(const SeekTo& to);
    bool Jump(int64_t time, bool toStart, int64_t byte = 0);
    bool JumpToStart();
    bool JumpTo(const MediaStream& stream, int64_t time);
    bool JumpToPackage(int64_t time);
    bool JumpIntoPart(int64_t time);
    bool JumpToKnownKey(int64_t time, int64_t most);
    bool JumpToByte(int64_t time);
    void NoteKey(const AVPacket& packet, const MediaStream& main);
    Search ReadToKey(int64_t time, bool takeAny);
    void Found();

    MediaPacket GiveOut(Queue& queue) REQUIRES(lock_);
    bool LacksPictures(const Queue& queue) const REQUIRES(lock_);
    int64_t LengthAhead() const REQUIRES(lock_);
    bool IsVideo(size_t streamIndex) const REQUIRES(lock_);
    bool IsKept(size_t streamIndex) const REQUIRES(lock_);
    void BeginAtKey(Queue& queue) REQUIRES(lock_);
    void DropUnneeded() REQUIRES(lock_);
    void Clear() REQUIRES(lock_);
    bool IsFull() REQUIRES(lock_);
    bool IsLate(int64_t until) REQUIRES(lock_);
    bool IsPassed(const Queue& queue, int64_t until) const REQUIRES(lock_);
    bool IsAwaited() const;
    void Command() REQUIRES(lock_);

    const std::string target_;
    const std::shared_ptr<ReaderOptions> options_;
    const bool waitsForGrowth_;
    bool endsWhereOverwritten_ = false;
    const bool playsPast_;    // all that a live playlist still names is wanted
    LiveEdge edge_;
    bool isFirstCall_ = true;

    // The reading thread's
    std::unique_ptr<FileInput> file_;    // these before what reads from them
    std::unique_ptr<RtpInput> rtp_;
    std::unique_ptr<FeedInput> feed_;
    std::unique_ptr<SegmentInput> segments_;
    MediaFilePtr input_;
    PacketTape tape_;
    LateStreams lateStreams_;
    bool mergesStreams_ = false;    // see GoesOnInOtherStreams
    std::vector<Progress> progress_;
    int64_t lastTime_ = kNoTime, lastByte_ = -1;    // how far a film was read: when its last packet is decoded, its end
    Hole hole_;
    ListError listError_;
    int64_t calledAt_ = 0;                    // ms
    std::optional<ArrivalClock> arrivals_;    // of a camera that tells no times
    ClockRepair clock_;
    std::vector<FilmPart> parts_;        // of a local film that was joined
    int64_t jumpedTo_ = kNoTime;         // no time: to the start
    std::optional<int64_t> startsAt_;    // the next key frame gets this time, whatever it says
    // Of a raw film, and one that may be joined: when key frames are shown and where they lie, as far as it was read in
    // a row from its start. One for each second.
    std::map<int64_t, int64_t> keyBytes_;
    std::optional<FilmFragments> fragments_;    // of a film that may be recorded in them
    std::optional<MxfPackages> packages_;       // of an MXF film, as long as it may lack its index
    bool isInRow_ = true, hasJoint_ = false;
    int readingMain_ = -1;                             // its copy of main_
    std::atomic<int64_t> deadline_{0}, askedAt_{0};    // ms: of the read that is under way
    std::atomic<int64_t> steppedAt_{0};                // ms: when it last went on, other than by an error
    std::atomic<bool> isReading_{false};               // and doesn't wait for room or a command
    std::atomic<bool> leavesOutLate_{false};

    std::atomic<bool> stop_{false}, interrupt_{false}, hasCommand_{false}, isOverdue_{false};
    std::atomic<bool> isNetwork_{false}, isDatagram_{false}, isLiveSegments_{false}, wasBroken_{false};
    std::atomic<int64_t> begunAt_{0};    // ms: when its sender has answered first; 0: it hasn't
    bool endsByHangUp_ = false;          // its web server has told no length
    bool repeatsSegments_ = false;       // FFmpeg gives some again when it has read a live DASH list anew
    std::atomic<bool> isArriving_{false};
    std::atomic<int64_t> buffered_{0}, readTo_{kNoTime}, arrivedLength_{0};
    std::atomic<StreamSignal> signal_{StreamSignal::Good};

    Lock companionsLock_;
    std::vector<std::shared_ptr<Demuxer>> companions_ GUARDED_BY(companionsLock_);

    mutable Lock lock_;
    std::condition_variable_any arrived_;    // packets, an end, an answer: for the decoding thread
    std::condition_variable_any wanted_;     // room or a command: for the reading thread
    std::shared_ptr<const MediaInfo> info_ GUARDED_BY(lock_), played_ GUARDED_BY(lock_);
    std::deque<Queue> queues_ GUARDED_BY(lock_);
    int main_ GUARDED_BY(lock_) = -1;                    // index of the stream that makes the time line
    int64_t newestSound_ GUARDED_BY(lock_) = kNoTime;    // of all selected streams
    int64_t leftOutTo_ GUARDED_BY(lock_) = kNoTime;      // up to there data came too late, or didn't yet
    int64_t bytes_ GUARDED_BY(lock_) = 0;
    bool isFull_ GUARDED_BY(lock_) = false;
    int64_t fillsTo_ GUARDED_BY(lock_) = 0;         // a thread waits for so much in the buffer
    bool isSearching_ GUARDED_BY(lock_) = false;    // nothing is given out until the start is found
    bool ended_ GUARDED_BY(lock_) = false;
    bool isDropping_ GUARDED_BY(lock_) = false;    // up to the next key frame
    SenderPace pace_ GUARDED_BY(lock_);
    std::optional<SeekTo> seek_ GUARDED_BY(lock_);
    int64_t soughtTo_ GUARDED_BY(lock_) = kNoTime;    // by the last one; no time once the file's end was told for it
    bool reconnect_ GUARDED_BY(lock_) = false;
    HRESULT connected_ GUARDED_BY(lock_) = S_OK;
    Rates read_ GUARDED_BY(lock_){};            // bytes, all that came
    int64_t readTime_ GUARDED_BY(lock_) = 0;    // 100 ns of the main stream
};

}    // namespace nolvaret
