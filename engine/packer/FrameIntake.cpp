/*
 * Turns the frames of several source channels into one stream for the outlet or, if one is set,
 * the courier. PutFrame updates the formats, then passes a frame on or joins it: the master
 * channel sets the timeline in Retime, writes its own sound, reads the joined sound from channels_
 * and takes a second eye from stereo_, while other channels only store their sound and pictures.
 * lock_ guards formats, roles and timeline and is given up before a frame goes out. Ends and
 * flushes keep the same split: those of the master reach the receiver, those of another joined
 * channel stay inside.
 */
#include "packer/FrameIntake.h"

#include <cstdlib>

#include "formats/AudioProps.h"
#include "formats/FrameDuration.h"
#include "formats/VideoFormats.h"
#include "foundation/FrameFlags.h"
#include "foundation/FrameRuntime.h"
#include "foundation/RefTime.h"

namespace nolvaret {
namespace {

constexpr Undeclared<bool> kSoundLeads{"network.audio_master", false};
constexpr Undeclared<int32_t> kMaxNetworkGap{"network.max_video_gap", 80};    // ms

constexpr int64_t kJump = 2 * kSecond;             // of the source's times
constexpr int64_t kShortest = 2 * kMillisecond;    // a picture that ends earlier has no duration
constexpr int64_t kLongest = 1500 * kMillisecond;
constexpr int64_t kUnknownDuration = 333'667;
constexpr int64_t kSoundLeadsGap = 80 * kMillisecond;

}    // namespace

// What came in with a frame, read once. Later steps replace frame with a clone or a joined picture
// and change time and props, whereas audio and video keep pointing at what the original gave.
struct FrameIntake::Frame {
    Frame(IZFFrame_I* frame, uint64_t eyeFlushes) : frame(frame), eyeFlushes(eyeFlushes) {
        result = frame->FrameAllGet_I(&time, &props, &audioSize, &audio, &videoSize, &video);
        sourceTime = time.rtStartTime;
    }
    bool IsBreak() const { return StartsStretch(time.eFFlags); }
    bool IsLive() const { return time.eFFlags & eZFF_Live; }
    bool IsNetwork() const { return time.eFFlags & eZFF_Net; }

    ComPtr<IZFFrame_I> frame;
    const uint64_t eyeFlushes;    // StereoPair::Flushes at its arrival
    HRESULT result;
    Z_TIME time{};    // of the source, then ours
    int64_t sourceTime;
    Z_AV_PROPS props{};
    int32_t audioSize = 0, videoSize = 0;
    uint8_t *audio = nullptr, *video = nullptr;
};

int64_t FrameIntake::SoundDuration(const Frame& frame) {
    const Z_AUD_PROPS& format = frame.props.audProps;
    // 1920 bytes of 16-bit stereo at 48 kHz, 192000 bytes a second, last 100000 units or 10 ms.
    // Without a usable format the result is 0, and Retime then reports that a frame of sound alone
    // has no duration.
    int64_t bytesPerSecond = static_cast<int64_t>(AudioBlockAlign(&format)) * format.nSamplesPerSec;
    return bytesPerSecond > 0 ? frame.audioSize * kSecond / bytesPerSecond : 0;
}

void FrameIntake::Init(PropertyTree& options, bool singleInput) {
    soundLeads_.Bind(options, kSoundLeads);
    maxNetworkGapMs_.Bind(options, kMaxNetworkGap);
    Hold hold(lock_);
    singleInput_ = singleInput;
}

void FrameIntake::SetJoinsSingle(bool joins) {
    Hold hold(lock_);
    joinsSingle_ = joins;
}

void FrameIntake::SetCourier(std::shared_ptr<FrameCourier> courier) {
    Hold hold(lock_);
    // The old courier leaves in the parameter, which is destroyed after hold, so it isn't torn
    // down under the lock.
    std::swap(courier_, courier);
}

std::shared_ptr<FrameCourier> FrameIntake::Courier() {
    Hold hold(lock_);
    return courier_;
}

// ---- Formats ----

Z_AV_PROPS FrameIntake::Format() {
    Hold hold(lock_);
    return *format_;
}

HRESULT FrameIntake::SetFormat(std::u16string_view channel, const Z_AV_PROPS& props) {
    Hold hold(lock_);
    return UpdateFormat(channel, props, false);
}

// Called with lock_ held. S_FALSE means that the channel needs no joining and its frame goes out
// as it is, S_OK that the channels are kept apart; a failure refuses the frame.
HRESULT FrameIntake::UpdateFormat(std::u16string_view channel, const Z_AV_PROPS& props, bool isBreak) {
    bool hasVideo = IsVideoPropsDefined(&props.vidProps), hasAudio = AudioPropsIsValid(&props.audProps);
    if (singleInput_ || (hasVideo && hasAudio)) {
        format_.Edit() = props;
        if (!secondEye_.empty()) stereo_.Close();
        firstEye_.clear();
        secondEye_.clear();
        master_.clear();
        if (channels_.GetCount() > 0) channels_.Clear();
        return S_FALSE;
    }
    // The first channel with pictures is the first eye, the next one the second; a third is
    // refused.
    if (hasVideo && !firstEye_.empty() && firstEye_ != channel) {
        if (secondEye_.empty()) secondEye_ = channel;
        if (secondEye_ != channel) return E_UNEXPECTED;
    } else if (hasVideo) {
        // Pictures take the timeline over from a sound channel that was master until now.
        if (firstEye_.empty()) firstEye_ = master_ = channel;
        Z_AV_PROPS& format = format_.Edit();
        format.vidProps = props.vidProps;
        format.ancData = props.ancData;
        format.bLocked = props.bLocked;
    }
    if (!hasAudio) return S_OK;
    HRESULT hr = channels_.GetOrAdd(channel)->SetFormat(props.audProps, isBreak);
    if (FAILED(hr)) return PACKER_E_FORMAT;
    if (master_.empty()) master_ = channel;
    if (hr == S_OK) format_.Edit().audProps = channels_.JoinedFormat();
    return S_OK;
}

void FrameIntake::Reset() {
    // Outlives the lock below, so the picture is released with it free.
    ComPtr<IZFFrame_I> last;
    {
        Hold hold(lock_);
        format_.Clear();
        firstEye_.clear();
        secondEye_.clear();
        master_.clear();
        masterEnded_ = false;
        nextStart_ = offset_ = shift_ = 0;
        std::swap(last, lastPicture_);
    }
    stereo_.Close();
    channels_.Clear();
    SetCourier(nullptr);
}

bool FrameIntake::IsJoining() {
    // One sound channel is joined only beside separate pictures, and if SetJoinsSingle asked for
    // it; alone it passes through. Needs lock_ held.
    int count = singleInput_ ? 0 : channels_.GetCount();
    return count > 1 || (count == 1 && joinsSingle_ && !firstEye_.empty());
}

FrameIntake::Role FrameIntake::RoleOf(std::u16string_view channel) {
    Hold hold(lock_);
    return channel == master_                             ? Role::Master
           : !secondEye_.empty() && channel == secondEye_ ? Role::SecondEye
                                                          : Role::Sound;
}

// ---- Frames ----

HRESULT FrameIntake::PutFrame(std::u16string_view channel, IUnknown* sender, IUnknown* self, IZFFrame_I* object) {
    Frame frame(object, stereo_.Flushes());
    if (FAILED(frame.result)) return frame.result;
    bool hasMedia = frame.audio || frame.video;
    HRESULT format;
    {
        Hold hold(lock_);
        if (hasMedia && outlet_->Stopped()) return PACKER_E_STOPPED;    // late frames of a source that is closing
        format = UpdateFormat(channel, frame.props, frame.IsBreak());
    }
    if (FAILED(format) || !hasMedia) return FAILED(format) ? format : S_OK;
    if (format == S_FALSE) return SendFrame(sender, self, object);
    {
        Hold hold(lock_);
        if (!IsJoining()) {
            if (channel == master_)
                nextStart_ = frame.time.rtEndTime;    // where the timeline begins if sound joins later
            frame.props = *format_;
            // Unlocked first, since the call out may block and SendFrame takes lock_ itself.
            hold.unlock();
            object->FrameAVPropsSet(&frame.props);
            return SendFrame(sender, self, object);
        }
    }
    if (frame.IsNetwork() && soundLeads_.Get()) return PutNetworkSound(channel, sender, self, frame);
    Role role = RoleOf(channel);
    if (role == Role::Master) return PutMaster(channel, sender, self, frame);

    int64_t time = frame.time.rtStartTime;
    if (!frame.IsBreak() && !frame.IsLive()) {
        Hold hold(lock_);
        // Follows the master's last move: if its frame at 5.000 s became 5.040 s, sound at 5.010 s
        // is stored at 5.050 s. A Break or live frame keeps its own time, as Retime does with the
        // master's.
        time += shift_;
    }
    HRESULT hr = frame.audio ? WriteSound(channel, frame, time) : S_OK;
    if (role != Role::SecondEye || !frame.video) return hr;
    HRESULT joined = stereo_.Offer(object, frame.IsBreak(), frame.eyeFlushes);
    return joined == S_OK ? hr : joined;
}

HRESULT FrameIntake::WriteSound(std::u16string_view channel, const Frame& frame, int64_t time) {
    if (!AudioPropsIsValid(&frame.props.audProps)) return PACKER_E_FORMAT;
    // UpdateFormat has added the channel. If a close has removed it since, it must not be added again: the next
    // source's pictures would wait for its sound.
    CAMMultiInputFile::Channel input = channels_.Find(channel);
    if (!input) return S_FALSE;
    // The shift lets the channel get back to the source's own time, where it looks for jumps.
    return input->AudioWrite({frame.props.audProps, frame.audio, static_cast<size_t>(frame.audioSize), time,
                              time - frame.sourceTime, frame.time.eFFlags});
}

// Retimes a master frame to follow the previous one without a gap. False when no duration is left for it.
// `soundStart`: where its own sound begins, which is earlier than the frame when an overlong picture was cut.
bool FrameIntake::Retime(Frame& frame, int64_t networkGap, int64_t* soundStart) {
    Z_TIME& time = frame.time;
    int64_t own = frame.sourceTime;
    Hold hold(lock_);
    // A network frame that misses nextStart_ by networkGap or more takes neither branch and keeps
    // its own time, so the gap stays in the stream.
    if (frame.IsBreak() || frame.IsLive()) {
        offset_ = 0;
    } else if (!frame.IsNetwork() || std::abs(own - nextStart_) < networkGap) {
        // With nextStart_ at 10 s, a frame at 3 s is 7 s off: offset_ becomes 7 s and the frame
        // starts at 10 s. The one at 3.04 s then fits at 10.04 s. Smaller differences leave
        // offset_ alone and only stretch or shorten the frame.
        if (!frame.IsNetwork() && std::abs(own + offset_ - nextStart_) > kJump) offset_ = nextStart_ - own;
        time.rtStartTime = nextStart_;
        time.rtEndTime += offset_;
    }
    int64_t& start = time.rtStartTime;
    if (!frame.video)
        time.rtEndTime = start + SoundDuration(frame);
    else if (time.rtEndTime < start + kShortest)
        time.rtEndTime = start + FpsToFrameDuration(frame.props.vidProps.dblRate, kUnknownDuration);
    nextStart_ = time.rtEndTime;
    // Stored before the cut below, which moves only the picture's start and mustn't shift the
    // other channels' sound.
    shift_ = start - own;
    *soundStart = start;
    if (time.rtEndTime <= start) return false;
    // A picture from 10 s to 13 s is cut to start at 11.5 s, while soundStart stays at 10 s.
    start = std::max(start, time.rtEndTime - kLongest);
    return true;
}

HRESULT FrameIntake::PutMaster(std::u16string_view channel, IUnknown* sender, IUnknown* self, Frame& frame) {
    // Taken before the first wait: a flush at a later point makes this frame stale, and the
    // comparison below drops it.
    uint64_t flushes = outlet_->Flushes();
    int64_t soundStart;
    bool hasDuration = Retime(frame, maxNetworkGapMs_.Get() * kMillisecond, &soundStart);
    // The master's own sound goes through a ring too, and must be there before JoinSound reads.
    if (frame.audio) WriteSound(channel, frame, soundStart);    // without it the picture still goes on
    if (!hasDuration || outlet_->IsFlushed(flushes)) return S_FALSE;
    // Without its joined sound the frame is left out rather than sent silent.
    if (JoinSound(frame, flushes, frame.props.bLocked) != S_OK) return S_FALSE;

    bool isStereo;
    ComPtr<IZFFrame_I> last = frame.frame;    // the one before goes with the lock free
    {
        Hold hold(lock_);
        isStereo = !secondEye_.empty() && frame.video;
        if (soundLeads_.Get()) std::swap(last, lastPicture_);
    }
    if (isStereo) {
        ComPtr<IZFFrame_I> other;
        // If Take succeeds without a second picture, or the two can't be joined, the frame goes
        // out with the first eye alone.
        if (stereo_.Take(frame.eyeFlushes, &other) != S_OK) return S_FALSE;
        if (ComPtr<IZFFrame_I> joined = other ? JoinSideBySide(frame.frame.Get(), other.Get()) : nullptr) {
            frame.frame = joined;
            Z_AV_PROPS props;
            joined->FrameAVPropsGet(&props);
            frame.props.vidProps = props.vidProps;
        }
    }
    return Deliver(sender, self, frame);
}

// With "network.audio_master": pictures are only kept, and each block of sound goes out with the latest one.
HRESULT FrameIntake::PutNetworkSound(std::u16string_view channel, IUnknown* sender, IUnknown* self, Frame& frame) {
    ComPtr<IZFFrame_I> last;
    if (!frame.audio) {
        last = frame.frame;
        Hold hold(lock_);
        std::swap(last, lastPicture_);
        return S_OK;
    }
    uint64_t flushes = outlet_->Flushes();
    int64_t soundStart;
    bool hasDuration = Retime(frame, kSoundLeadsGap, &soundStart);
    WriteSound(channel, frame, soundStart);
    if (!hasDuration || outlet_->IsFlushed(flushes)) return S_FALSE;
    if (!frame.video) {
        Hold hold(lock_);
        last = lastPicture_;
    }
    // Only its picture: captions and cues go out once.
    ComPtr<IZFFrame_I> picture;
    if (last && SUCCEEDED(CloneFrame(last.Get(), picture.Put(), eZFC_VideoRef))) {
        Z_AV_PROPS props;
        picture->FrameAVPropsGet(&props);
        frame.frame = picture;
        frame.props.vidProps = props.vidProps;
    }
    return JoinSound(frame, flushes, false) == S_OK ? Deliver(sender, self, frame) : S_FALSE;
}

HRESULT FrameIntake::JoinSound(Frame& frame, uint64_t flushes, bool fill) {
    // Live is tested first: a live network frame waits 10 ms, not 3 s.
    int64_t maxWait = (frame.IsLive() ? 10 : frame.IsNetwork() || Courier() ? 3000 : 100) * kMillisecond;
    // Held until the clone has been given sound.data, so that no other join runs between the
    // reading and the use of it.
    Hold hold(joinLock_);
    CAMMultiInputFile::Sound sound;
    HRESULT hr = channels_.AudioJoin(
        {frame.time, maxWait, fill, [this, flushes] { return outlet_->IsFlushed(flushes); }}, &sound);
    if (hr != S_OK) return hr;
    // The sender may offer its frame again: that keeps its own time and sound.
    ComPtr<IZFFrame_I> clone;
    hr = CloneFrame(frame.frame.Get(), clone.Put(), eZFC_VideoRef | eZFC_Data | eZFC_Objects);
    if (FAILED(hr)) return hr;
    frame.frame = clone;
    frame.props.audProps = sound.format;
    return clone->FrameAudioSet_I(static_cast<int32_t>(sound.bytes), sound.data);
}

HRESULT FrameIntake::Deliver(IUnknown* sender, IUnknown* self, Frame& frame) {
    frame.frame->FrameAVPropsSet(&frame.props);
    frame.frame->FrameTimeSet(&frame.time);
    return SendFrame(sender, self, frame.frame.Get());
}

HRESULT FrameIntake::SendFrame(IUnknown* sender, IUnknown* self, IZFFrame_I* frame) {
    // The copy keeps the courier alive through the call, even if Reset removes it meanwhile.
    const std::shared_ptr<FrameCourier> courier = Courier();
    return courier ? courier->PutFrame(*outlet_, self, frame) : outlet_->PutFrame(sender, self, frame);
}

// ---- Ends and flushes ----

HRESULT FrameIntake::SendEnd(IUnknown* sender, IUnknown* self, uint32_t flags) {
    const std::shared_ptr<FrameCourier> courier = Courier();
    return courier ? courier->PutEnd(*outlet_, self) : outlet_->PutEOS(sender, self, flags);
}

HRESULT FrameIntake::PutEOS(std::u16string_view channel, IUnknown* sender, IUnknown* self, uint32_t flags) {
    if (outlet_->Stopped()) return PACKER_E_STOPPED;
    {
        Hold hold(lock_);
        if (channel.empty() || !IsJoining()) {
            hold.unlock();
            return SendEnd(sender, self, flags);
        }
        // The channel runs dry without ending the stream: reads for later master frames get what
        // is left and don't wait for more.
        if (channel != master_) {
            if (channel == secondEye_) stereo_.EndSecond();
            if (CAMMultiInputFile::Channel input = channels_.Find(channel)) input->EndOfStream();
            return S_FALSE;
        }
        // The end goes out once; the begin of a flush or a Reset makes way for another.
        if (std::exchange(masterEnded_, true)) return S_OK;
    }
    stereo_.EndFirst();
    SendEnd(sender, self, flags);
    return S_OK;
}

HRESULT FrameIntake::PutFlush(std::u16string_view channel, IUnknown* self, uint32_t flags) {
    bool isJoining, isMaster;
    {
        Hold hold(lock_);
        isJoining = IsJoining();
        isMaster = !isJoining || channel.empty() || channel == master_;
        if (isMaster && flags) masterEnded_ = false;
    }
    if (isJoining) {
        if (channel.empty())
            channels_.FlushAll(flags);
        else if (CAMMultiInputFile::Channel input = channels_.Find(channel))
            input->Flush(flags);
        // The flush of another channel empties only its own ring; the receiver isn't flushed.
        if (!isMaster) return S_OK;
    }
    if (const std::shared_ptr<FrameCourier> courier = Courier()) courier->OnFlush(flags != 0);
    flags ? outlet_->BeginFlush() : outlet_->EndFlush();
    if (isJoining) {
        // Only after BeginFlush: a waiting join asks the outlet again when woken, and any earlier
        // it would see no flush and go back to waiting.
        channels_.WakeAll();
        stereo_.Flush();
    }
    return outlet_->PutFlush(self, flags);
}

}    // namespace nolvaret
