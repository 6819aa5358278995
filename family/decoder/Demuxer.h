// Opens a file or stream and reads it on a thread of its own, ahead of the decoders.
#pragma once
#include <nolvaret/Results.h>

#include <atomic>
#include <chrono>
#include <memory>
#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "family/decoder/MediaFigures.h"
#include "family/decoder/OpenMedia.h"
#include "packer/ReaderHost.h"

namespace nolvaret {

// Decoders need some sound before the wanted one until they are in tune.
inline constexpr int64_t kSoundLead = 200 * kMillisecond;

// Two threads use it: one that reads (Connect, Run) and one that decodes (Select, Seek, Read). Any thread may call the
// rest. All times are the file's own, in 100 ns.
class Demuxer final : public PacketSource {
public:
    using Beginning = SeekTo::Beginning;

    // Without `waitsForGrowth` a growing file ends where it ends now.
    Demuxer(std::string target, std::shared_ptr<ReaderOptions> options, bool waitsForGrowth)
        : reading_(std::move(target), std::move(options), waitsForGrowth) {}

    // Before the first connection: a film ends as one that can't be read on where another program overwrites its file.
    // Without this it goes on with whatever lies there then.
    void EndWhereOverwritten() { reading_.endsWhereOverwritten = true; }

    // Before that too: a live stream that has stopped there, and has nothing new, can't be opened.
    void BeginBehind(const LiveEdge::Known& known) { reading_.edge.GoOnFrom(known); }

    // ---- The reading thread ----
    // `awaitsSender`: one that refuses the connection is asked again until the time for opening is over.
    HRESULT Connect(bool awaitsSender = false);
    // Between Connect and Run: a stream keeps all its packets for Rewind, until they overflow its buffer.
    void KeepBeginning() { media_->KeepBeginning(); }
    // The same: what a disk doesn't give in time is left out, and those who read go on. It joins in once it has caught
    // up with them.
    void LeaveOutLateData() { reading_.leavesOutLate = true; }
    // Reads until Stop. Needs a connection.
    void Run();

    // ---- The decoding thread, once connected ----
    // Another one after each stream that comes up later. The streams keep their indexes.
    std::shared_ptr<const MediaInfo> Info() const override { return reading_.Info(); }
    // What this brought is being played, so the feed may change its streams again.
    void MarkPlayed(const std::shared_ptr<const MediaInfo>& info);
    // Which streams are wanted: their indexes, first the main one, which makes the time line.
    void Select(const std::vector<int>& streamIndexes);

    // Goes to where decoding has to begin for the picture that is shown at the time and the sound from it on, but at
    // least `lead` before. What was read ahead is dropped. A film that tells no times begins with its next key frame
    // from `byte` on.
    void Seek(int64_t time, int64_t lead, int64_t byte = 0);
    // A stream goes back to its first key frame; without a kept beginning, on to its next one.
    void Rewind(Beginning then) { RequestSeek({.time = kNoTime, .lead = 0, .rewind = then}); }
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
    int64_t ReadTo() const { return reading_.readTo; }
    // When the next packet of a stream is decoded; no time while none is there.
    int64_t NextTime(int streamIndex) const;
    // A packet of that stream which is there already and is due before the time.
    bool TakeDue(int streamIndex, int64_t before, MediaPacket* packet);
    // Returns once so much was read ahead, or no more comes; of a stream also when it has been silent for so long.
    ReadStatus WaitForBuffer(int64_t duration);

    // ---- Any thread ----
    void Stop();                       // ends all waits for good
    void Interrupt(bool interrupt);    // Read answers Interrupted from now on, or no longer
    bool IsInterrupted() const override { return interrupt_ || reading_.time.IsStopped(); }
    bool IsOverdue() const override { return End() == PacketQueues::End::Overdue; }
    // Demuxers of companion files, which are stopped and interrupted along with this one.
    void AddCompanion(const std::shared_ptr<Demuxer>& companion);
    void RemoveCompanion(const std::shared_ptr<Demuxer>& companion);

    const std::string& Target() const { return reading_.target; }
    bool IsNetwork() const override;
    FileInput* File() const { return file_; }    // null for a stream
    // Of a film whose server has told its size, and that tells no length: that is known when all has come, and about
    // before that. 100 ns, or 0
    int64_t ArrivedLength() const { return reading_.arrivedLength; }
    bool WasBroken() const { return End() > PacketQueues::End::Whole; }    // the stream didn't end by itself
    bool IsCutOff() const { return File() && WasBroken(); }                // a file that can't be read on
    StreamSignal Signal() const;
    bool IsDiskSilent() const;    // of a film, also while that is being opened
    bool HasJustBegun() const;    // the sender of a stream: what it sends may still have to be recognized
    // A playlist that grows by segments, each of which comes at once.
    bool BringsSegments() const { return Info()->bringsSegments; }
    MediaFigures Figures() const;

private:
    HRESULT Call();
    void RequestSeek(const SeekTo& to);
    void Order() REQUIRES(reading_.lock);
    bool IsFull() REQUIRES(reading_.lock);
    bool IsLate(int64_t until) REQUIRES(reading_.lock);
    MediaPacket GiveOut(int streamIndex) REQUIRES(reading_.lock);
    PacketQueues::End End() const;
    StreamSignal SignalOf(const PacketQueues& queues) const REQUIRES(reading_.lock);

    mutable Reading reading_;
    std::unique_ptr<OpenMedia> media_;    // the reading thread's
    std::atomic<FileInput*> file_{nullptr};
    std::atomic<bool> interrupt_{false};

    Lock companionsLock_;
    std::vector<std::shared_ptr<Demuxer>> companions_ GUARDED_BY(companionsLock_);

    // What the reading thread is to do
    std::optional<SeekTo> seek_ GUARDED_BY(reading_.lock);
    bool reconnect_ GUARDED_BY(reading_.lock) = false, isLost_ GUARDED_BY(reading_.lock) = false;
    HRESULT connected_ GUARDED_BY(reading_.lock) = S_OK;

    int64_t soughtTo_ GUARDED_BY(reading_.lock) = kNoTime;     // no time once the file's end was told for it
    int64_t leftOutTo_ GUARDED_BY(reading_.lock) = kNoTime;    // up to there data came too late, or didn't yet
};

}    // namespace nolvaret
