// The sound of one source channel, between the thread that writes it and the one that delivers frames.
#pragma once
#include <nolvaret/Results.h>

#include <condition_variable>
#include <functional>
#include <optional>
#include <string>
#include <vector>

#include "audio/AudioFrameConverter.h"
#include "audio/CRingBufferEx.h"
#include "platform/system/Lock.h"

namespace nolvaret {

// Frames seldom last a whole number of samples: each takes what begins in it, and the next one that much less.
struct SampleCount {
    double rest = 0;    // 100 ns, never above 0

    size_t Next(const Z_TIME& span, int32_t rate);
};

// Holds up to three seconds, each sample at its time. One thread writes and one reads; any may flush and end it.
class CCoAMInputFile {
public:
    explicit CCoAMInputFile(std::u16string_view id) : id_(id) {}

    const std::u16string& Id() const { return id_; }
    Z_AUD_PROPS Format() const;    // no channels: there was no sound yet

    // Empties the ring for another format: S_FALSE when it is the same, PACKER_E_FORMAT while sound is held, unless the
    // sound that follows begins a stretch.
    HRESULT SetFormat(const Z_AUD_PROPS& format, bool isBreak);

    struct Chunk {
        Z_AUD_PROPS format;
        const void* data;
        size_t bytes;
        int64_t time;      // where it belongs when nothing is held
        int64_t shift;     // how far that is from the source's own time
        uint32_t flags;    // of its frame
    };
    // Waits while the ring is full; the sound of live frames drops the oldest instead. S_FALSE and E_ABORT: flushed;
    // PACKER_E_ENDED: the channel has ended and this begins no stretch; PACKER_E_FORMAT: see SetFormat.
    HRESULT AudioWrite(const Chunk& chunk);

    struct Request {
        const Z_TIME& span;               // of the frame
        const Z_AUD_PROPS& format;        // the wanted rate and width
        size_t samples;                   // at that rate
        int64_t maxWait;                  // for the whole read
        bool fill;                        // silence when nothing comes in time
        std::function<bool()> aborted;    // asked at each Wake
    };
    struct Sound {
        int channels = 0;
        const uint8_t* data = nullptr;    // interleaved; valid until the next read
    };
    // Takes the sound of a frame out of the ring. PACKER_E_NEW_STRETCH: the channel waits for a Break frame;
    // Z_E_TIMEOUT; E_ABORT.
    HRESULT AudioReadAt(const Request& request, Sound* sound);

    void Flush(bool begin);    // empty; writes are refused from the begin to the end of a flush
    void EndOfStream();        // reads get what is left, without waiting
    void Wake();               // makes a waiting read call Request::aborted again

private:
    static constexpr int64_t kLengthMs = 3000;

    bool Allocate(const Z_AUD_PROPS& format) REQUIRES(lock_);
    std::optional<int64_t> ReadStart(const Z_TIME& span) const REQUIRES(lock_);
    void DropBefore(int64_t time) REQUIRES(lock_);
    HRESULT ReadBlock(const Request& request, Z_AUD_PROPS* format);
    const uint8_t* Convert(const Z_AUD_PROPS& from, const Request& request);

    const std::u16string id_;
    mutable Lock lock_;
    std::condition_variable_any changed_;
    CRingBufferEx ring_ GUARDED_BY(lock_);
    bool flushing_ GUARDED_BY(lock_) = false;
    uint64_t flushes_ GUARDED_BY(lock_) = 0;
    bool ended_ GUARDED_BY(lock_) = false;
    std::optional<int64_t> sourceEnd_ GUARDED_BY(lock_);    // of the last chunk, in the source's own time
    bool breakWaits_ GUARDED_BY(lock_) = false;             // a Break frame waits for its sound
    // A stretch has begun that no frame has taken yet. After the end of the one before it, frames may go on into it.
    enum class Stretch { Running, New, NewAfterEnd } stretch_ GUARDED_BY(lock_) = Stretch::Running;

    // Of the reading thread alone
    std::vector<uint8_t> block_;
    SampleCount count_;                // at the ring's rate, when it isn't the wanted one
    AudioFrameConverter converter_;    // to the wanted rate and width
    Z_AUD_PROPS convertedFormat_{};
    std::vector<uint8_t> converted_;    // what the next frames will take
};

}    // namespace nolvaret
