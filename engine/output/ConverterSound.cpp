#include "output/ConverterSound.h"

#include <algorithm>
#include <cmath>
#include <span>
#include <utility>

#include "audio/Splice.h"
#include "formats/AudioProps.h"
#include "formats/FrameDuration.h"
#include "foundation/FrameFlags.h"
#include "output/FrameTimes.h"
#include "proptree/TypedAccess.h"

namespace nolvaret {
namespace {

constexpr int32_t kLeastBytes = 4;    // fewer count as no sound
constexpr int64_t kMaxGap = 10 * kMillisecond;
constexpr int64_t kMaxKept = 2 * kMillisecond;    // no more is held for a change of the sample rate
constexpr int32_t kFiller = 5;                    // ms, as long as a splice takes
constexpr const char *kLengthStatistic = "audio.buffer_msec", *kShortStatistic = "audio.not_enougth";

bool HasSound(const FrameContent& frame) {
    return AudioPropsIsValid(&frame.props.audProps) && frame.audio && frame.audioBytes >= kLeastBytes;
}

// In a muted pause.
bool IsSilentRepeat(const FrameContent& frame) {
    return IsPauseRepeat(frame.time.eFFlags) &&
           std::all_of(frame.audio, frame.audio + frame.audioBytes, [](uint8_t byte) { return byte == 0; });
}

// Whether frames of this rate last a whole number of samples.
bool IsWhole(const Z_AUD_PROPS& format, double frameRate) {
    const double samples = FrameDurationFromRate(frameRate, 0) * format.nSamplesPerSec / kSecond;
    return std::abs(samples - std::round(samples)) < 1e-6;
}

// Of an output frame: times are rounded, and would drift over the hours.
double LengthOf(const Z_TIME& time, double frameRate) {
    const double own = static_cast<double>(frame_times::DurationOrFallback(time));
    const double steady = FrameDurationFromRate(frameRate, 0);
    return std::abs(own - steady) < kMillisecond ? steady : own;
}

}    // namespace

void ConverterSound::Reset() {
    Hold hold(lock_);
    buffer_.Reset(false);
}

void ConverterSound::EndBeforeMix() {
    Hold hold(lock_);
    last_.isLast = true;
}

void ConverterSound::BeginNext() {
    Hold hold(lock_);
    wasLive_ = false;
    heard_ = {};
}

int32_t ConverterSound::NextSamples(const Z_AUD_PROPS& format, double duration) {
    Hold hold(lock_);
    return feeder_.Next(format, duration);
}

void ConverterSound::CountSamples(const Z_AUD_PROPS& format, double duration) {
    Hold hold(lock_);
    SetFormat(format);    // a picture that follows without sound gets silence in this one
    feeder_.Count(format, duration);
}

// Seen from the queue's end: an earlier frame may still take its own sound.
void ConverterSound::LeaveOut(const Z_TIME& time) {
    Hold hold(lock_);
    const auto fromEnd = [&](int64_t place) REQUIRES(lock_) {
        return static_cast<int32_t>(
            AudioPropsTimeToSamples(&buffer_.Format(), std::max<int64_t>(last_.end - place, 0)));
    };
    const int32_t held = buffer_.GetLengthSamples();
    CutSound(buffer_, std::max(held - fromEnd(time.rtStartTime), 0), held - fromEnd(time.rtEndTime));
}

void ConverterSound::PutBack() {
    Hold hold(lock_);
    feeder_.PutBack();
    heard_ = before_;
}

int64_t ConverterSound::MadeUp() {
    Hold hold(lock_);
    return madeUp_;
}

bool ConverterSound::StandsInSilence() {
    Hold hold(lock_);
    return heard_.Stands();
}

void ConverterSound::JoinSilence(uint32_t flags, bool isFeed, bool standsIn, const Z_AUD_PROPS& format,
                                 IZFFrame_I* frame) {
    Hold hold(lock_);
    int32_t bytes = 0;
    uint8_t* block = nullptr;
    frame->FrameAudioGetBytes(&bytes, &block);
    const auto isHeard = [](uint8_t byte) { return byte != 0; };
    const std::span content(block, block ? bytes : 0);
    const bool hasSound = AudioPropsIsValid(&format) && content.size() >= kLeastBytes;
    HeardSource::Kind kind = HeardSource::None;
    if (standsIn)
        kind = HeardSource::StandsIn;
    else if (IsPauseRepeat(flags) && std::ranges::none_of(content, isHeard))
        kind = HeardSource::Muted;
    else if (hasSound)
        kind = isFeed ? HeardSource::Feed : flags & eZFF_Last ? HeardSource::FilmEnd : HeardSource::Film;
    before_ = heard_;
    const HeardSource::Step step = heard_.Take(kind);
    if (hasSound && kind == heard_.last) heard_.sound = {{content.begin(), content.end()}, format};
    if (!hasSound || step == HeardSource::GoesOn) return;

    // The rest of what is heard, or of the silence, may come with this frame.
    const auto samplesTo = [&](auto place) {
        return static_cast<int32_t>(AudioPropsBytesToSamples(&format, place - content.begin()));
    };
    ZAudioBuffer2 sound;
    sound.PutInterleaved(&format, block, bytes, true, false);
    if (step == HeardSource::FadesOut) {
        const auto& [samples, own] = heard_.sound;
        ZAudioBuffer2 before;
        before.PutInterleaved(&own, samples.data(), static_cast<int64_t>(samples.size()), true, false);
        SoundEnd end;
        end.Note(before, before.GetLengthSamples());
        const int32_t heard = samplesTo(std::find_if(content.rbegin(), content.rend(), isHeard).base());
        end.FadeOut(sound, heard > SoundEnd::FadeSamples(format) ? heard : 0);
    } else {
        // Twice: a change of the sample rate is heard a little before the sound that it brings.
        const int32_t begin = samplesTo(std::ranges::find_if(content, isHeard));
        for (int i = 0; i < 2; ++i) FadeInSound(sound, begin);
    }
    std::vector<uint8_t> joined(bytes);
    sound.ReadSamples(&format, joined.data(), samplesTo(content.end()));
    frame->FrameAudioSet_I(bytes, joined.data());
}

void ConverterSound::Begin(const SoundSeam& seam) {
    if (seam.bringsRest && madeUp_ < 0) buffer_.Remove(-1);
}

// Sets the width too while sound is buffered, so that output frames declare exactly the wanted format.
void ConverterSound::SetFormat(const Z_AUD_PROPS& wanted) {
    buffer_.SetFormat(&wanted);
    buffer_.SetFloatWidth(wanted.nBitsPerSample);
}

void ConverterSound::WriteLengthStatistic(const Statistics& statistics) {
    SetNodeAttribute(statistics, kLengthStatistic, buffer_.GetDurationExact() / kMillisecond);
}

void ConverterSound::Put(const FrameContent& input, const Z_AV_PROPS& output, double speed, int64_t end,
                         const Statistics& statistics, const SoundSeam& seam) {
    Hold hold(lock_);
    Begin(seam);
    PutSound(input, seam, output, speed, end, statistics);
}

bool ConverterSound::DropsRest(const FrameContent& input, const SoundSeam& seam) {
    Hold hold(lock_);
    const uint32_t flags = input.time.eFFlags;
    const bool begins = StartsStretch(flags) && !GoesOnLive(flags) && !seam.splices;
    return begins || (!HasSound(input) && buffer_.GetLengthSamples() > 0);
}

void ConverterSound::PutSound(const FrameContent& input, const SoundSeam& seam, const Z_AV_PROPS& output, double speed,
                              int64_t end, const Statistics& statistics) {
    const Z_AUD_PROPS& wanted = output.audProps;
    const uint32_t flags = input.time.eFFlags;
    const bool goesOnLive = GoesOnLive(flags);
    wasLive_ = flags & eZFF_Live;
    if (wanted.nChannels < 0 || !HasSound(input)) {
        if (StartsStretch(flags) && !seam.splices) buffer_.Reset(false);    // what is left is another item's
        if (AudioPropsIsValid(&wanted) || wanted.nChannels < 0)
            SetFormat(wanted);
        else
            buffer_.Reset(false);
        last_.place = Input::BehindSilence;
        SetNodeAttribute(statistics, kLengthStatistic, 0.0);
        return;
    }
    SetFormat(wanted);
    LimitDelay(input.props, output, speed, statistics);
    const bool begins = LeavesTimeline(flags) && (seam.splices || !goesOnLive);
    if (begins) {
        if (!seam.splices)
            buffer_.EndStream();
        else if (!ending_.samples.empty())
            PutFiller();
        else if (seam.bringsRest)
            buffer_.DropStream();
        // The repeat before may still wait to be sent, and its sound with it.
        buffer_.SetBreakMark(!IsPauseRepeat(flags));
        join_ = {.goesOn = seam.splices || IsPauseRepeat(flags), .isSpliced = seam.splices};
    }
    const Z_AUD_PROPS source = frame_times::AtSpeed(input.props.audProps, speed);
    const int32_t held = buffer_.GetLengthSamples();
    buffer_.PutInterleaved(&source, input.audio, input.audioBytes, false, true, input.sides);
    madeUp_ = 0;    // what has been put in may be on its way
    DropSound(buffer_, held, held + static_cast<int32_t>(std::lround(seam.heard / speed)));
    const double frameRate = output.vidProps.dblRate;
    const bool hasNewRate = frameRate != last_.frameRate || source.nSamplesPerSec != last_.sourceRate;
    // At a live Break the output frames are counted anew, while the sound goes on.
    const bool isMoved = flags & eZFF_Live ? LeavesTimeline(flags) : hasNewRate;
    Input::Place place = last_.place;
    if (begins)
        place = IsSilentRepeat(input) ? Input::BehindSilence : Input::Follows;
    else if (place != Input::BehindSilence)
        place = seam.heard == 0 && (isMoved || place == Input::Moved) ? Input::Moved : Input::Follows;
    last_ = {
        .sourceRate = source.nSamplesPerSec,
        .frameRate = frameRate,
        .speed = speed,
        .end = end,
        .lead = begins || hasNewRate ? FindLead(source, input.props.vidProps.dblRate, frameRate) : last_.lead,
        .isLast = (flags & eZFF_Last) != 0,
        .place = place,
    };
    WriteLengthStatistic(statistics);
}

// What a change of the sample rate holds back, and the few samples by which frames of two kinds are rounded
// differently.
int32_t ConverterSound::FindLead(const Z_AUD_PROPS& source, double inputRate, double outputRate) const {
    const Z_AUD_PROPS& own = buffer_.Format();
    const int32_t delay = buffer_.Delay();
    if (delay == 0) return IsWhole(own, inputRate) && IsWhole(own, outputRate) ? 0 : 1;
    return delay + 2 + own.nSamplesPerSec / source.nSamplesPerSec;
}

// At another speed a picture is shown up to half a frame before or behind its time, and more or less sound is held back
// than before, and at another rate of the output. The frame's own time tells where its sound has to be. So it does
// where a stream has sound again.
void ConverterSound::Align(int64_t start) {
    if (buffer_.GetFirstMark() >= 0) return;
    const int32_t held = buffer_.GetLengthSamples(), rate = buffer_.Format().nSamplesPerSec;
    if (last_.place == Input::Follows || held == 0) return;
    const bool wasSilent = std::exchange(last_.place, Input::Follows) == Input::BehindSilence;
    const double wanted = static_cast<double>(last_.end - start) * rate / kSecond;
    const int32_t late = held + buffer_.Delay() - static_cast<int32_t>(std::lround(wanted));
    if (late > last_.lead)
        CutSound(buffer_, 0, std::min(late - last_.lead, held));
    else if (wasSilent)
        DelaySound(buffer_, buffer_.Delay() - late);
    else if (late < 0)
        StretchSound(buffer_, 0, -late);
}

// Drops a backlog that the output frames did not take: it would delay the sound against the picture for good.
void ConverterSound::LimitDelay(const Z_AV_PROPS& input, const Z_AV_PROPS& output, double speed,
                                const Statistics& statistics) {
    const double from = static_cast<double>(FpsToFrameDuration(input.vidProps.dblRate, 0)) / speed,
                 to = static_cast<double>(FpsToFrameDuration(output.vidProps.dblRate, 0));
    // While one frame waits to be sent, the inputs of the next one come.
    const auto longest = static_cast<int64_t>(std::max(3 * from, 2 * to + from));
    const int64_t limit = AudioPropsTimeToSamples(&buffer_.Format(), longest) + 32;
    const int32_t beforeBreak = std::max(buffer_.GetFirstMark(), 0);    // the Break frame drops these anyway
    if (buffer_.GetLengthSamples() - beforeBreak <= limit) return;
    buffer_.Remove(-1);
    IncrementNodeAttribute(statistics, "audio.overflow");
}

HRESULT ConverterSound::Take(const Z_TIME& time, IZFFrame_I* frame, Z_AV_PROPS* props, const Statistics& statistics) {
    Hold hold(lock_);
    return TakeSound(time, LengthOf(time, props->vidProps.dblRate), frame, props, statistics);
}

HRESULT ConverterSound::Stand(const Z_TIME& time, IZFFrame_I* frame, Z_AV_PROPS* props, const Statistics& statistics) {
    Hold hold(lock_);
    const Z_AUD_PROPS& format = props->audProps = buffer_.Format();
    const int32_t samples = feeder_.Count(format, LengthOf(time, props->vidProps.dblRate));
    if (samples > 0) IncrementNodeAttribute(statistics, kShortStatistic);
    ending_ = {};
    return frame->FrameAudioSet_I(static_cast<int32_t>(AudioPropsSamplesToBytes(&format, samples)), nullptr);
}

HRESULT ConverterSound::TakeSound(const Z_TIME& time, double duration, IZFFrame_I* frame, Z_AV_PROPS* props,
                                  const Statistics& statistics) {
    if (!LeavesTimeline(time.eFFlags)) Align(time.rtStartTime);
    // Only where its end is needed: a transition goes on with the stream.
    if (last_.isLast && buffer_.GetLengthSamples() < feeder_.Next(buffer_.Format(), duration)) buffer_.EndStream();
    // In steps the repeats of the next picture may have put theirs in already: it isn't this frame's.
    const bool isFollowed = StartsStretch(time.eFFlags) && buffer_.PassFirstMark();
    const int32_t mark = buffer_.GetFirstMark();
    const bool isBreak = LeavesTimeline(time.eFFlags) && !isFollowed,
               playsAhead = mark >= 0 && !isBreak && join_.goesOn;
    const bool goesOn = mark >= 0 && isBreak && (std::exchange(join_.goesOn, false) || IsPauseRepeat(time.eFFlags));
    // What a transition finds in the queue is the sound just before its own.
    const bool keepsRest =
        join_.isSpliced && !IsPauseRepeat(time.eFFlags) && join_.ahead == 0 && buffer_.GetDuration(mark) <= kMaxKept;
    if (goesOn && !keepsRest) SpliceSound(buffer_, std::exchange(join_.ahead, 0), mark);
    const int32_t lead = !goesOn ? last_.lead : keepsRest ? mark : 0;
    AudioShare share = feeder_.Plan(buffer_, duration, isBreak, lead);
    // An item's last frame may last longer than its sound, and a change of the sample rate begins to hold sound back.
    const bool isShort = !playsAhead && share.missing > 0 && share.samples > 0;
    const bool isRounding = last_.isLast && !share.notEnough;    // the film's own samples stay as they are
    const int32_t from = isBreak ? std::max(mark, 0) : 0, wanted = isShort && !isRounding ? share.missing : 0;
    const bool isStretched = !last_.isLast && StretchSound(buffer_, from, wanted);
    if (isStretched || ExtendSound(buffer_, from, wanted)) share.samples += std::exchange(share.missing, 0);
    madeUp_ = isStretched || wanted == 0 ? 0 : std::llround(buffer_.GetDuration(wanted) * last_.speed);
    props->audProps = buffer_.Format();
    uint8_t* block = nullptr;
    if (HRESULT hr = frame->FrameAudioSet_I(static_cast<int32_t>(share.bytes), nullptr); FAILED(hr)) return hr;
    if (HRESULT hr = frame->FrameAudioGetBytes(nullptr, &block); FAILED(hr)) return hr;
    AudioFeeder::Take(buffer_, share, block);
    // More is left as long as other frames still show the last picture.
    const int32_t left = buffer_.GetLengthSamples();
    const int64_t lasts = left > 0 ? buffer_.GetDuration(left) : 0;
    if (left > 0 && (last_.isLast ? lasts <= duration / 2 : lasts > kMaxKept && !IsPauseRepeat(time.eFFlags)))
        madeUp_ = -FindUnheard(left);
    ending_ = {};
    if (!AudioPropsIsValid(&props->audProps)) return S_OK;
    if (isShort && !isStretched && block) ending_ = {{block, block + share.bytes}, props->audProps};
    if (playsAhead)
        PlayAhead(share, block);
    else if (share.notEnough)
        IncrementNodeAttribute(statistics, kShortStatistic);
    WriteLengthStatistic(statistics);
    return S_OK;
}

// With so many samples left. What a change of the film's own sample rate holds back doesn't count: the mix makes the
// same change, and holds back as much.
int64_t ConverterSound::FindUnheard(int32_t left) const {
    const Z_AUD_PROPS& own = buffer_.Format();
    const bool changesOnlySpeed = frame_times::AtSpeed(own, last_.speed).nSamplesPerSec == last_.sourceRate;
    const double samples = left + (changesOnlySpeed ? buffer_.Waiting() : 0);
    return std::llround(samples * last_.speed * kSecond / own.nSamplesPerSec);
}

// The last frame before a pause or a transition ends with the sound of the first one in it.
void ConverterSound::PlayAhead(const AudioShare& share, uint8_t* block) {
    const int64_t heard = AudioPropsSamplesToBytes(&buffer_.Format(), share.lead + share.samples);
    join_.ahead = std::min(share.missing, buffer_.GetLengthSamples());
    if (block && join_.ahead > 0) buffer_.ReadSamples(nullptr, block + heard, join_.ahead);
}

// An item that ended between two output frames goes on in a transition: its sound is faded in from the made-up one,
// which goes on for that while.
void ConverterSound::PutFiller() {
    buffer_.EndStream();
    if (buffer_.GetLengthSamples() == 0 && AudioPropsIsValid(&ending_.format)) {
        const auto& [samples, format] = ending_;
        buffer_.PutInterleaved(&format, samples.data(), static_cast<int64_t>(samples.size()), false, true);
        buffer_.EndStream();    // where the list has no sample rate of its own, it may have changed
        const int32_t heard = buffer_.GetLengthSamples();
        ExtendSound(buffer_, 0, kFiller * buffer_.Format().nSamplesPerSec / 1000);
        buffer_.Remove(heard);
    }
    ending_ = {};
}

void ConverterSound::Convert(const FrameContent& input, const SoundSeam& seam, bool isSteady, IZFFrame_I* frame,
                             Z_AV_PROPS* output, const Statistics& statistics) {
    Hold hold(lock_);
    Begin(seam);
    madeUp_ = 0;
    if (!seam.splices) ending_ = {};
    // A picture without sound gets silence in the format of the sound before it, as it does where pictures are
    // converted.
    if (isSteady && output->audProps.nChannels == 0 && buffer_.IsReady()) output->audProps = buffer_.Format();
    const Z_AUD_PROPS wanted = output->audProps;
    const double length = LengthOf(input.time, output->vidProps.dblRate);
    if (AudioPropsIsValid(&wanted) && input.audioBytes > 0) {
        passThroughClock_.Reset();
        const Z_AUD_PROPS& own = input.props.audProps;
        const int64_t samples = AudioPropsBytesToSamples(&own, input.audioBytes);
        if (!seam.splices && AudioPropsMatch(&wanted, &own)) {
            if (StartsStretch(input.time.eFFlags) && !isSteady) buffer_.Reset(false);
            const bool hasRest = buffer_.GetLengthSamples() > 0 || buffer_.Delay() > 0;
            if (!isSteady && !hasRest) return;
            const bool fits = !hasRest && IsWhole(own, output->vidProps.dblRate);
            if (fits && feeder_.Next(wanted, length) == samples) {
                SetFormat(wanted);
                feeder_.Count(wanted, length);
                return;
            }
        }
        // A transition begins and ends with more sound.
        const bool hasLength = isSteady || seam.splices || seam.heard > 0;
        PutSound(input, seam, *output, 1, input.time.rtStartTime + std::llround(length), statistics);
        const double lasts = static_cast<double>(samples) * kSecond / std::max(own.nSamplesPerSec, 1);
        TakeSound(input.time, hasLength ? length : lasts, frame, output, statistics);
        return;
    }
    if (!AudioPropsIsValid(&wanted) && wanted.nChannels >= 0) {
        passThroughClock_.Reset();
        output->audProps = input.props.audProps;
        return;
    }
    int64_t silence = 0;
    if (wanted.nChannels < 0)
        passThroughClock_.Reset();
    else if (isSteady)
        silence = AudioPropsSamplesToBytes(&wanted, feeder_.Count(wanted, length));
    else
        silence = passThroughClock_.BytesForFrame(&wanted, input.time, nullptr, kMaxGap);
    frame->FrameAudioSet_I(static_cast<int32_t>(silence), nullptr);
    buffer_.Reset(false);
    output->ancData = {};
    XMLParse::RemoveNodeAttribute(statistics, kLengthStatistic);
}

}    // namespace nolvaret
