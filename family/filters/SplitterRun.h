// The streams of a splitter from one start to the stop, each on a thread of its own: the packer downstream blocks sound
// that is far ahead while it waits for pictures, so they can't share one.
#pragma once
#include <atomic>
#include <condition_variable>
#include <list>
#include <memory>
#include <optional>
#include <vector>

#include "family/filters/SplitFile.h"
#include "family/filters/StreamDecoder.h"

namespace nolvaret {

// The threads co-own it, and through it their pins and filters. Any thread may call; no lock but `seekLock_` is held
// across a call downstream.
class SplitterRun : public std::enable_shared_from_this<SplitterRun> {
public:
    struct Output {
        ComPtr<OutputPin> pin;
        SplitStream stream;
        std::shared_ptr<StreamDecoder> decoder;    // for PCM, which leaves decoded
    };

    // The first output leads: it gives the time line, and where it is pictures the sound keeps near it.
    SplitterRun(std::shared_ptr<Demuxer> demuxer, std::vector<Output> outputs)
        : demuxer_(std::move(demuxer)), outputs_(std::move(outputs)) {}

    // Times are media times. Stop must follow, also after a failure.
    HRESULT Start(int64_t time);
    // Flushes, waits until all threads rest, and sends them on from there. A stop ends the wait.
    void Seek(int64_t time);
    bool IsOwnThread() const;    // which can't seek: it would wait for itself
    // Flushes and joins the threads, but never the calling one, nor one that stays in a client's call.
    void Stop();

private:
    // A stream's thread
    void Serve(const Output& output);
    std::optional<StreamPosition> WaitForSegment(uint64_t* served);
    void PlaySegment(const Output& output, const StreamPosition& position);
    HRESULT SendPictures(const Output& output, const StreamPosition& position);
    HRESULT SendSound(const Output& output, const StreamPosition& position);
    HRESULT Send(const Output& output, StreamPacket packet);
    void Rest(const Output& output);
    int64_t EndOfLastPicture(const StreamPosition& position) const;
    void SetPicturesAt(int64_t time);
    void WaitForPictures(int64_t time);

    void BeginSegment(int64_t time) REQUIRES(lock_);
    void SeekDemuxer(int64_t time) REQUIRES(lock_);
    void Interrupt() REQUIRES(lock_);
    void Flush(HRESULT (OutputPin::*step)());
    const SplitStream& Leader() const { return outputs_.front().stream; }

    const std::shared_ptr<Demuxer> demuxer_;
    const std::vector<Output> outputs_;
    std::atomic<bool> isInterrupted_{false};    // by a seek or the stop

    Lock seekLock_;    // one seek at a time; the stop doesn't take it. > lock_ > the demuxer's lock
    Lock lock_;
    std::condition_variable_any changed_;
    std::list<CSimpleThread<SplitterRun>> threads_ GUARDED_BY(lock_);
    bool isStopped_ GUARDED_BY(lock_) = false;
    uint64_t segment_ GUARDED_BY(lock_) = 0;    // counts them
    StreamPosition position_ GUARDED_BY(lock_);
    int busy_ GUARDED_BY(lock_) = 0;                 // threads inside a segment
    std::vector<int> selected_ GUARDED_BY(lock_);    // streams that the demuxer queues
    int64_t picturesAt_ GUARDED_BY(lock_) = 0;       // the latest picture that has gone to the decoder
};

}    // namespace nolvaret
