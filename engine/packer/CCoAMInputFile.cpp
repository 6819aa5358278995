/*
 * Buffers one channel's sound between a writing and a reading thread. AudioWrite puts chunks into
 * the ring and waits on changed_ for room; ReadBlock waits on the same condition for sound, takes
 * it out and wakes the writer. Waiting frees the lock, so both look at the state again afterwards
 * and compare flushes_ with the count they began with. stretch_ ties a Break among the chunks to a
 * Break among the frames. Conversion follows the read, outside the lock, on members of the reading
 * thread.
 */
#include "packer/CCoAMInputFile.h"

#include <nolvaret/Enums.h>

#include <algorithm>
#include <cmath>

#include "formats/AudioProps.h"
#include "foundation/FrameFlags.h"
#include "foundation/RefTime.h"

namespace nolvaret {
namespace {

constexpr int64_t kWriteStep = 10 * kMillisecond;    // there must be room for this much
constexpr int64_t kSourceJump = 2 * kSecond;         // without a break
constexpr int64_t kNetworkGap = 50 * kMillisecond;
constexpr int64_t kResamplerMargin = 64;    // samples
constexpr int64_t kReadTolerance = 10 * kMillisecond, kLiveReadTolerance = 50 * kMillisecond;

}    // namespace

Z_AUD_PROPS CCoAMInputFile::Format() const {
    Hold hold(lock_);
    return ring_.Format();
}

bool CCoAMInputFile::Allocate(const Z_AUD_PROPS& format) {
    int64_t block = AudioBlockAlign(&format);
    if (!ring_.Allocate(static_cast<size_t>(format.nSamplesPerSec * kLengthMs / 1000 * block))) return false;
    ring_.SetFormat(format);
    sourceEnd_.reset();
    changed_.notify_all();
    return true;
}

HRESULT CCoAMInputFile::SetFormat(const Z_AUD_PROPS& format, bool isBreak) {
    if (!AudioPropsIsValid(&format)) return E_INVALIDARG;
    Hold hold(lock_);
    if (ring_.GetCapacity() > 0 && AudioPropsMatch(&ring_.Format(), &format)) return S_FALSE;
    if (!ring_.IsEmpty() && !isBreak) return PACKER_E_FORMAT;
    return Allocate(format) ? S_OK : E_OUTOFMEMORY;
}

HRESULT CCoAMInputFile::AudioWrite(const Chunk& chunk) {
    bool isBreak = StartsStretch(chunk.flags), isLive = chunk.flags & eZFF_Live;
    if (HRESULT hr = SetFormat(chunk.format, isBreak); FAILED(hr)) return hr;
    const auto* data = static_cast<const uint8_t*>(chunk.data);
    size_t left = chunk.bytes - chunk.bytes % static_cast<size_t>(AudioBlockAlign(&chunk.format));
    int64_t time = chunk.time;

    Hold hold(lock_);
    if (flushing_) return S_FALSE;
    uint64_t flushes = flushes_;
    if (isBreak) {
        ring_.Reset(false);
        stretch_ = ended_ ? Stretch::NewAfterEnd : Stretch::New;
        ended_ = false;
    } else if (sourceEnd_ && std::abs(time - chunk.shift - *sourceEnd_) > kSourceJump) {
        // The source's own time has moved by over two seconds without a Break, say from an end at
        // 10 s to 13 s. If a Break frame is waiting, the old sound is useless to it and goes.
        // Otherwise the new sound joins directly on to what is held.
        if (breakWaits_)
            ring_.Reset(false);
        else
            time = ring_.GetEndTime();    // the pictures haven't jumped yet
    }
    sourceEnd_ = chunk.time - chunk.shift + AudioPropsBytesToTime(&chunk.format, static_cast<int64_t>(left));
    while (left > 0) {
        if (ended_) return PACKER_E_ENDED;
        const Z_AUD_PROPS& format = ring_.Format();
        int64_t lead = ring_.IsEmpty() ? 0 : std::max<int64_t>(time - ring_.GetEndTime(), 0);
        // Only an empty ring or a network gap above 50 ms gives the chunk a place by its time. All
        // else is appended, so small errors in the source's times make no holes.
        bool atTime = ring_.IsEmpty() || ((chunk.flags & eZFF_Net) && lead > kNetworkGap);
        if (!atTime) lead = 0;
        std::optional<int64_t> writeTime = atTime ? std::optional(time) : std::nullopt;

        auto leadBytes = static_cast<size_t>(AudioPropsTimeToBytes(&format, lead));
        bool drops = isLive || leadBytes > ring_.GetCapacity() / 2;    // what lies far behind isn't worth a wait
        size_t room = drops ? ring_.GetCapacity() : ring_.GetFreeBytesAt(writeTime);
        size_t step = std::min(left, static_cast<size_t>(AudioPropsTimeToBytes(&format, kWriteStep)));
        if (room >= step) {
            size_t part = std::min(left, room);
            ring_.WriteAt(writeTime, data, part);
            data += part;
            left -= part;
            time += AudioPropsBytesToTime(&format, static_cast<int64_t>(part));
            changed_.notify_all();
            continue;
        }
        if (atTime && ring_.AdvanceTo(time)) changed_.notify_all();
        changed_.wait(hold);
        if (flushes != flushes_) return E_ABORT;
    }
    return S_OK;
}

// No value: go on at the sample where the last read stopped. As a time that position would be rounded, and drift by a
// sample for each frame.
std::optional<int64_t> CCoAMInputFile::ReadStart(const Z_TIME& span) const {
    int64_t tolerance = span.eFFlags & eZFF_Live ? kLiveReadTolerance : kReadTolerance;
    // With the ring starting at 1.000 s, a frame at 1.006 s reads on, while one at 1.020 s skips
    // to its own time unless it is live. A frame earlier than the ring also reads on.
    bool atSpan = StartsStretch(span.eFFlags) || span.rtStartTime - ring_.GetStartTime() > tolerance;
    return atSpan ? std::optional(span.rtStartTime) : std::nullopt;
}

// The ring tolerates a few samples of jitter, but a stretch has to begin exactly.
void CCoAMInputFile::DropBefore(int64_t time) {
    const size_t held = ring_.GetBytesFrom(std::nullopt), wanted = ring_.GetBytesFrom(time + 1);    // times round down
    if (held <= wanted) return;
    // block_ is only scratch space here, so ReadBlock must call this before it fills block_.
    block_.resize(held - wanted);
    ring_.ReadAt(std::nullopt, block_.data(), block_.size());
    ring_.SkipBytes(block_.size());
}

HRESULT CCoAMInputFile::AudioReadAt(const Request& request, Sound* sound) {
    Z_AUD_PROPS format;
    if (HRESULT hr = ReadBlock(request, &format); FAILED(hr)) return hr;
    bool asWanted = format.nSamplesPerSec == request.format.nSamplesPerSec &&
                    format.nBitsPerSample == request.format.nBitsPerSample;
    *sound = {format.nChannels, asWanted ? block_.data() : Convert(format, request)};
    return S_OK;
}

const uint8_t* CCoAMInputFile::Convert(const Z_AUD_PROPS& from, const Request& request) {
    Z_AUD_PROPS to = request.format;
    to.nChannels = from.nChannels;
    if (!AudioPropsMatch(&convertedFormat_, &to)) {
        convertedFormat_ = to;
        converter_.SetTarget(to);
        // The resampler holds back a few samples, and two rates never give the same count for each frame.
        const int64_t margin = from.nSamplesPerSec != to.nSamplesPerSec ? kResamplerMargin : 0;
        // The silence in front is a reserve. If 480 samples are wanted and the resampler first
        // yields 470, 64 + 470 are there, 480 go out and 54 stay for the next frame.
        converted_.assign(static_cast<size_t>(AudioPropsSamplesToBytes(&to, margin)), 0);
    }
    size_t bytes = block_.size();
    if (auto* sound = static_cast<const uint8_t*>(converter_.AudioConvertFrame(&from, block_.data(), &bytes)))
        converted_.insert(converted_.end(), sound, sound + bytes);

    const int64_t wanted = AudioPropsSamplesToBytes(&to, static_cast<int64_t>(request.samples));
    const auto end = converted_.begin() + std::min<int64_t>(wanted, std::ssize(converted_));
    block_.assign(converted_.begin(), end);
    block_.resize(static_cast<size_t>(wanted));    // silence for what is missing
    converted_.erase(converted_.begin(), end);
    return block_.data();
}

size_t SampleCount::Next(const Z_TIME& span, int32_t rate) {
    // At 11025 Hz a frame of 10 ms lasts 110.25 samples. Four in a row get 111, 110, 110 and 110,
    // together the 441 of 40 ms.
    double length = static_cast<double>(span.rtEndTime - span.rtStartTime) + rest;
    // Rounding first keeps a tiny error in rest from lifting a whole number to the next one. A
    // span that runs backwards gives 0.
    double samples = std::max(std::ceil(std::round(length) * rate / kSecond), 0.0);
    rest = length - samples * kSecond / rate;
    return static_cast<size_t>(samples);
}

HRESULT CCoAMInputFile::ReadBlock(const Request& request, Z_AUD_PROPS* format) {
    const Z_TIME& span = request.span;
    bool isBreak = StartsStretch(span.eFFlags), isLive = span.eFFlags & eZFF_Live;

    Hold hold(lock_);
    uint64_t flushes = flushes_;
    // If the writer's Break came first, stretch_ is no longer Running and the ring already holds
    // the new sound, which must stay.
    if (isBreak && !isLive && stretch_ == Stretch::Running) {    // nothing of the old stretch gets into the new one
        ring_.Reset(false);
        changed_.notify_all();
    }
    bool late = false;
    size_t heldBefore = 0;
    auto until = std::chrono::steady_clock::now() + ToDuration(request.maxWait);
    for (;;) {
        if (!isBreak && !isLive && stretch_ == Stretch::New) return PACKER_E_NEW_STRETCH;
        std::optional<int64_t> start = ReadStart(span);
        // Read afresh each round, as the writer may have changed the format during the wait. The
        // block is 0 until there is one.
        int32_t block = AudioBlockAlign(&ring_.Format()), rate = ring_.Format().nSamplesPerSec;
        // A copy, because a round may be repeated: count_ moves on only when the frame gets its
        // sound.
        SampleCount count = count_;
        size_t samples = rate == request.format.nSamplesPerSec ? request.samples : count.Next(span, rate);
        size_t bytes = samples * static_cast<size_t>(block), held = ring_.GetBytesFrom(start);
        if (late && held < bytes && request.fill && block > 0) {
            // The silence goes in at the frame's time, and the round then succeeds below as if the
            // sound had come.
            ring_.WriteAt(span.rtStartTime, nullptr, 2 * bytes);
            start = ReadStart(span);
            held = bytes;
        }
        if (block > 0 && (held >= bytes || ended_)) {
            if (isBreak) DropBefore(span.rtStartTime);
            block_.resize(bytes);
            ring_.ReadAt(start, block_.data(), bytes);
            ring_.SkipBytes(std::min(bytes, held));
            // NewAfterEnd survives frames without a Break, so that a Break frame that comes later
            // doesn't empty the ring.
            if (isBreak || stretch_ == Stretch::New) stretch_ = Stretch::Running;
            count_ = count;
            *format = ring_.Format();
            changed_.notify_all();
            return S_OK;
        }
        if (flushes != flushes_ || flushing_ || request.aborted()) return E_ABORT;
        if (late) return Z_E_TIMEOUT;
        // Sound before the frame is dropped while waiting. Otherwise a full ring could keep the
        // writer waiting for room and the reader for sound.
        if (start && !ring_.IsEmpty() && ring_.SkipTo(std::min(*start, ring_.GetEndTime()))) changed_.notify_all();
        // A new stretch must be there in time; a running one may come bit by bit.
        if (!isBreak && held > heldBefore) until = std::chrono::steady_clock::now() + ToDuration(request.maxWait);
        heldBefore = held;
        breakWaits_ = isBreak;
        late = changed_.wait_until(hold, until) == std::cv_status::timeout;
        breakWaits_ = false;
    }
}

void CCoAMInputFile::Flush(bool begin) {
    Hold hold(lock_);
    ring_.Reset(false);
    sourceEnd_.reset();
    flushing_ = begin;
    // Only the begin counts, so a waiting thread that wakes after the whole flush still notices
    // it.
    if (begin) ++flushes_;
    ended_ = false;
    changed_.notify_all();
}

void CCoAMInputFile::EndOfStream() {
    Hold hold(lock_);
    flushing_ = false;
    ended_ = true;
    changed_.notify_all();
}

void CCoAMInputFile::Wake() {
    // Taking the lock keeps the call from falling between a reader's question to aborted() and its
    // wait, where it would be lost.
    Hold hold(lock_);
    changed_.notify_all();
}

}    // namespace nolvaret
