#include "family/filters/SplitterRun.h"

#include <algorithm>
#include <utility>

#include "family/decoder/SpanReader.h"
#include "family/filters/SoundDecoder.h"

namespace nolvaret {
namespace {

// Sound is read no further ahead of the pictures, or the demuxer would queue all pictures in between.
constexpr int64_t kSoundAhead = kSecond;
// A decoder has given out the sound that lies this far before its newest packet, unless that was broken.
constexpr int64_t kDecoderDelay = kSecond / 2;

thread_local const SplitterRun* servedRun = nullptr;

int64_t FrameDuration(const SplitStream& pictures) {
    return std::min(kSecond, RoundToInt64(kSecond / pictures.description.video.dblRate));
}

}    // namespace

// ---- Start, seek and stop ----

HRESULT SplitterRun::Start(int64_t time) {
    Hold hold(lock_);
    if (isStopped_) return S_OK;
    BeginSegment(time);
    for (const Output& output : outputs_) {
        const char* name = output.stream.description.IsPictures() ? "splitter video" : "splitter audio";
        const auto body = [run = shared_from_this(), &output](ThreadControl&) { run->Serve(output); };
        if (HRESULT hr = threads_.emplace_back().Start(name, body); FAILED(hr)) return hr;
    }
    return S_OK;
}

bool SplitterRun::IsOwnThread() const { return servedRun == this; }

void SplitterRun::Seek(int64_t time) {
    Hold seeking(seekLock_);
    Hold hold(lock_);
    if (isStopped_) return;
    Interrupt();
    hold.unlock();
    Flush(&OutputPin::DeliverBeginFlush);
    hold.lock();
    while (busy_ > 0 && !isStopped_) changed_.wait(hold);
    hold.unlock();
    Flush(&OutputPin::DeliverEndFlush);
    hold.lock();
    if (!isStopped_) BeginSegment(time);
}

void SplitterRun::Stop() {
    std::list<CSimpleThread<SplitterRun>> threads;
    {
        Hold hold(lock_);
        isStopped_ = true;
        Interrupt();
        threads.swap(threads_);
    }
    for (const Output& output : outputs_)
        if (output.decoder) output.decoder->Stop();
    Flush(&OutputPin::DeliverBeginFlush);
    for (WorkerThread& thread : threads) thread.Stop(kReadingEnds);
    Flush(&OutputPin::DeliverEndFlush);
}

void SplitterRun::Interrupt() {
    isInterrupted_ = true;
    demuxer_->Interrupt(true);
    changed_.notify_all();
}

void SplitterRun::Flush(HRESULT (OutputPin::*step)()) {
    for (const Output& output : outputs_) (output.pin.Get()->*step)();    // one that fails has nothing to flush
}

void SplitterRun::BeginSegment(int64_t time) {
    const SplitStream& leader = Leader();
    const bool hasPictures = leader.description.IsPictures();
    FileInput* file = demuxer_->File();
    if (file) file->LookAnew();
    if (leader.duration > 0 && !(file && file->Grows())) time = std::min(time, leader.duration - kEarly - 1);
    time = std::max<int64_t>(time, 0);
    // The picture that contains the time needs its sound from its own start on.
    const int64_t from = hasPictures ? time - std::max(FrameDuration(leader) + kSoundBlock, kSoundLead)
                                     : (time + kEarly) / kSoundBlock * kSoundBlock;
    position_ = {time, std::max<int64_t>(from, 0), leader.origin};
    picturesAt_ = hasPictures ? time : kEndOfTime;

    SeekDemuxer(time);
    demuxer_->Interrupt(false);
    isInterrupted_ = false;
    ++segment_;
    changed_.notify_all();
}

void SplitterRun::SeekDemuxer(int64_t time) {
    selected_.clear();
    for (const Output& output : outputs_) selected_.push_back(output.stream.description.streamIndex);
    demuxer_->Select(selected_);
    if (demuxer_->IsNetwork())
        demuxer_->Rewind(Demuxer::Beginning::Release);
    else
        demuxer_->Seek(Leader().origin + (Leader().description.info->isStill ? 0 : time), 0);
}

// ---- A stream's thread ----

void SplitterRun::Serve(const Output& output) {
    servedRun = this;
    for (uint64_t served = 0; const std::optional<StreamPosition> position = WaitForSegment(&served);) {
        PlaySegment(output, *position);
        Rest(output);
    }
    servedRun = nullptr;
}

std::optional<StreamPosition> SplitterRun::WaitForSegment(uint64_t* served) {
    Hold hold(lock_);
    while (!isStopped_ && (isInterrupted_ || segment_ == *served)) changed_.wait(hold);
    if (isStopped_) return std::nullopt;
    *served = segment_;
    ++busy_;
    return position_;
}

void SplitterRun::PlaySegment(const Output& output, const StreamPosition& position) {
    const HRESULT hr = ComCall([&] {
        output.pin->DeliverNewSegment({position.start, kEndOfTime});
        if (output.decoder) output.decoder->NewSegment();
        const HRESULT sent =
            output.stream.description.IsPictures() ? SendPictures(output, position) : SendSound(output, position);
        return sent == S_OK && output.decoder ? output.decoder->Drain() : sent;
    });
    if (&output == &outputs_.front()) SetPicturesAt(kEndOfTime);
    if (IsCutShort(hr) || isInterrupted_) return;
    output.pin->DeliverEndOfStream();
}

// Packets that no thread takes any more would pile up in the demuxer.
void SplitterRun::Rest(const Output& output) {
    Hold hold(lock_);
    if (!isInterrupted_ && &output != &outputs_.front()) {
        std::erase(selected_, output.stream.description.streamIndex);
        demuxer_->Select(selected_);
    }
    --busy_;
    changed_.notify_all();
}

HRESULT SplitterRun::Send(const Output& output, StreamPacket packet) {
    if (isInterrupted_) return S_FALSE;
    if (output.decoder) return output.decoder->Put(packet);
    const AVRational timeBase = output.stream.description.Stream().timeBase;
    return output.pin->Deliver(MakeObject<PacketSample>(std::move(packet), timeBase).Get());
}

// Both give S_OK at the end of the stream.
HRESULT SplitterRun::SendPictures(const Output& output, const StreamPosition& position) {
    const StreamDescription& stream = output.stream.description;
    const bool isLeader = &output == &outputs_.front();
    int64_t decoded = kNoTime;    // goes on by the rate where the file's times stand still
    while (!isInterrupted_) {
        MediaPacket packet;
        const ReadStatus status = demuxer_->Read(stream.streamIndex, &packet);
        if (status == ReadStatus::End) return Send(output, {{}, position, EndOfLastPicture(position)});
        if (status == ReadStatus::Interrupted) break;
        if (status == ReadStatus::Nothing) return E_OUTOFMEMORY;    // a second stream, too far from the first
        decoded = std::max(decoded + FrameDuration(output.stream), packet.time);
        const int64_t shown = FromStreamTime(packet.packet->pts, stream.Stream().timeBase);
        if (isLeader) SetPicturesAt(std::max(decoded, shown) - position.origin);
        if (HRESULT hr = Send(output, {std::move(packet), position}); hr != S_OK) return hr;
    }
    return S_FALSE;
}

HRESULT SplitterRun::SendSound(const Output& output, const StreamPosition& position) {
    int64_t time = position.soundFrom;    // of the newest packet, or up to which none has come
    for (WaitForPictures(time); !isInterrupted_; WaitForPictures(time)) {
        StreamPacket packet{{}, position};
        const int64_t until = position.origin + time + kSoundBlock;
        const ReadStatus status = demuxer_->Read(output.stream.description.streamIndex, &packet.media, until);
        if (status == ReadStatus::End) return S_OK;
        if (status == ReadStatus::Interrupted) break;
        if (status == ReadStatus::Nothing) {
            time += kSoundBlock;
            packet.reached = time;
        } else {
            // Step by step: one wrong time must not turn minutes into silence.
            time = std::clamp(packet.media.time - position.origin, time, time + kSoundAhead);
            packet.reached = time - kDecoderDelay;
        }
        if (HRESULT hr = Send(output, std::move(packet)); hr != S_OK) return hr;
    }
    return S_FALSE;
}

// The last picture stays while sound goes on, and a single one for the length of the file. All has been read by now.
int64_t SplitterRun::EndOfLastPicture(const StreamPosition& position) const {
    int64_t end = Leader().description.info->isStill ? Leader().duration : 0;
    for (const Output& output : outputs_) {
        const StreamDescription& stream = output.stream.description;
        const int64_t own = stream.IsPictures() ? kNoTime : demuxer_->EndOf(stream.streamIndex);
        if (own != kNoTime) end = std::max(end, own - position.origin);
    }
    return end;
}

void SplitterRun::SetPicturesAt(int64_t time) {
    Hold hold(lock_);
    picturesAt_ = std::max(picturesAt_, time);
    changed_.notify_all();
}

void SplitterRun::WaitForPictures(int64_t time) {
    Hold hold(lock_);
    while (!isInterrupted_ && time - kSoundAhead > picturesAt_) changed_.wait(hold);
}

}    // namespace nolvaret
