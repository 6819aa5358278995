#include "output/PlaylistOutput.h"

#include <chrono>
#include <thread>
#include <utility>

#include "exchange/Relay.h"
#include "formats/AudioProps.h"
#include "formats/FrameDuration.h"
#include "formats/FrameProps.h"
#include "formats/VideoFormats.h"
#include "foundation/DataTag.h"
#include "foundation/FrameAttachments.h"
#include "foundation/FrameFlags.h"
#include "foundation/FrameRuntime.h"
#include "foundation/SourceTime.h"
#include "output/BoundPictureOptions.h"
#include "output/ConverterPicture.h"
#include "output/CropOnce.h"
#include "output/FrameTimes.h"
#include "output/OutputOptions.h"
#include "packer/Passage.h"
#include "packer/ReceiverAnswer.h"
#include "platform/system/ComCall.h"
#include "video/FrameContent.h"
#include "video/FrameHalves.h"

namespace nolvaret {
namespace {

using namespace frame_times;
using Outgoing = TransitionSlot::Outgoing;

constexpr int kMostWithoutMemory = 50;                      // frames
constexpr int64_t kShortestSilence = 200 * kMillisecond;    // the buffer makes up for less

struct Counted {
    Counted(std::atomic<int>& count, int by) : count(count), by(by) { count += by; }
    ~Counted() { count -= by; }
    std::atomic<int>& count;
    const int by;
};

constexpr uint32_t kStillTone = 'I' | 'M' << 8 | 'G' << 16 | 'T' << 24;

}    // namespace

struct PlaylistOutput::Options {
    explicit Options(PropertyTree& tree) : picture(tree) {
        muteInPause.Bind(tree, output_options::kMuteInPause, "object");
    }
    Bound<bool> muteInPause;
    BoundPictureOptions picture;
    int framesWithoutMemory = 0;    // in a row; under the frame lock
};

struct PlaylistOutput::Passed final : Passage {
    Passed(PlaylistOutput& list, IUnknown* source, const Z_TIME& time, bool isCropped)
        : list(list), source(source), time(time), isCropped(isCropped) {}
    bool HasNewLook() override { return isCropped && list.options_->picture.HaveChanged(); }
    void OnHeld() override {
        if (list.GetState() > eZS_Stopped) list.OnItemHeld(source, time);
    }
    PlaylistOutput& list;
    IUnknown* const source;
    const Z_TIME time;
    const bool isCropped;    // before it was mixed
};

// A transition shows the frame in parts.
struct PlaylistOutput::Parts final : Passage {
    explicit Parts(const std::deque<ComPtr<IZFFrame_I>>& rest) : rest(rest) {}
    RestOfFrame GetRestOfFrame() override {
        if (rest.empty()) return {};
        const Z_TIME next = FrameTimeGet(rest.front().Get()), last = FrameTimeGet(rest.back().Get());
        if (next.eFFlags & eZFF_Reverse) return {.before = next.rtEndTime - last.rtStartTime};
        return {.behind = last.rtEndTime - next.rtStartTime};
    }
    const std::deque<ComPtr<IZFFrame_I>>& rest;    // behind the one that is on its way
};

PlaylistOutput::PlaylistOutput() : IZProxyImpl2(CActiveAVConverter::Player::Playlist) {}

PlaylistOutput::~PlaylistOutput() = default;

void PlaylistOutput::InitPlaylistOutput() {
    InitProxy();
    options_ = std::make_unique<Options>(Tree());
}

HRESULT PlaylistOutput::PackerClose_I() {
    HRESULT hr = IZProxyImpl2::PackerClose_I();
    transition_.TransitionRelease();
    ForgetLastPicture();
    return hr;
}

// ---- What comes from the items ----

HRESULT PlaylistOutput::ReceiverPutFrame_I(const char16_t* channel, IUnknown* source, IZFFrame_I* frame) {
    return ComCall([&] {
        ComPtr<IZFFrame_I> local, own;
        if (FAILED(MakeLocalFrameObject(frame, local.Put()))) return E_INVALIDARG;
        if (HRESULT hr = CloneFrame(local.Get(), own.Put(), eZFC_Reference); FAILED(hr)) return hr;
        if (QueryFor<IZPlaylist>(source)) own->FrameDataSet(kSourceTimeTag, 0, nullptr);    // of a film inside
        return FilterFrame(channel, source, own.Get());
    });
}

HRESULT PlaylistOutput::ReceiverPutEOS_I(const char16_t* channel, IUnknown* source, uint32_t flags) {
    return ComCall([&] {
        if (flags && FreezeForTransition(source) == S_FALSE) return PACKER_E_NOT_NOW;
        if (!channel) {
            // What happens to the outgoing side of a transition doesn't interrupt the item on air.
            if (source ? transition_.TransitionHasItem(source) != Outgoing::None : transition_.TransitionLoseSide())
                return S_OK;
            OnDisconnected();
            if (IsBackgroundItem(source)) return S_OK;
            SetRunState_I(0, eRS_WaitBreak);
            return OnReceiverEOS(nullptr, source, 0);
        }
        return PackerIsCurrentSource_I(source) ? EndItem(source, flags != 0) : EndOutgoing(source);
    });
}

HRESULT PlaylistOutput::EndItem(IUnknown* source, bool isMediaEnd) {
    // An end that a stop has overtaken comes again with the next start.
    if (!WaitShown()) return PACKER_E_NOT_NOW;
    TellPluginsOfEnd(source, 0);
    const HRESULT hr = OnEndOfFile(source, false, isMediaEnd);
    return (hr == Z_E_INDEX || hr == E_ABORT) && GetState() == eZS_Stopped ? PACKER_E_NOT_NOW : hr;
}

HRESULT PlaylistOutput::GoOnInTransition(IUnknown* source, bool isMediaEnd, HRESULT result) {
    const Outgoing outgoing = transition_.TransitionHasItem(source);
    if (outgoing == Outgoing::None) return result;
    if (isMediaEnd || outgoing == Outgoing::Ends) FreezeForTransition(source);
    return outgoing == Outgoing::PlaysOn ? PLAYLIST_S_IN_TRANSITION : result;
}

void PlaylistOutput::FinishTransition() {
    DeliveryLock::Guard hold(frameLock_, [this] { return IsStopping() || !HasReceiver(); });
    ComPtr<IZFFrame_I> frame;
    while (hold && HasReceiver() && transition_.TransitionMixRepeated(&frame) == S_OK) {
        Z_TIME time{};
        frame->FrameTimeGet(&time);
        time.eFFlags |= eZFF_Net;    // it mustn't wait for the list's next turn
        frame->FrameTimeSet(&time);
        if (FAILED(PutOut(Last().channel.c_str(), nullptr, frame.Get()))) return;
    }
}

// An object that was left has come to an out point.
HRESULT PlaylistOutput::EndOutgoing(IUnknown* source) {
    const Outgoing outgoing = transition_.TransitionHasItem(source);
    if (outgoing == Outgoing::None) return PACKER_E_NOT_NOW;
    if (outgoing == Outgoing::PlaysOn) return PLAYLIST_S_IN_TRANSITION;    // this end was already in flight
    const bool playsOn = PlaysOnBehindEnd(source);
    if (!playsOn) FreezeForTransition(source);
    // It reports its end again when it is back on air.
    if (GetState() != eZS_Stopped) return playsOn ? PLAYLIST_S_IN_TRANSITION : PACKER_E_NOT_NOW;
    OnOutgoingEnd(source);
    return S_OK;
}

HRESULT PlaylistOutput::ReceiverPutFlush_I(const char16_t* channel, IUnknown* source, uint32_t flags) {
    return ComCall([&] { return OnReceiverFlush(channel, source, flags); });
}

HRESULT PlaylistOutput::FreezeForTransition(IUnknown* source) {
    return transition_.TransitionPutLastFrame(source, PrepareForMix(LastFrame()).Get());
}

void PlaylistOutput::StandInTransition(IUnknown* source) {
    transition_.TransitionStall(source, PrepareForMix(LastFrame()).Get());
}

// ---- The step ----

HRESULT PlaylistOutput::ProcessFrame_I(const char16_t* channel, IUnknown* source, IZFFrame_I* frame) {
    const Counted here(framesHere_, 1);
    return ComCall([&] {
        std::deque<ComPtr<IZFFrame_I>> rest;
        const Parts passed(rest);
        HRESULT hr = TakeFrame(channel, source, frame, &rest);
        while (SUCCEEDED(hr) && !rest.empty() && PackerIsCurrentSource_I(source)) {
            const ComPtr<IZFFrame_I> next = std::move(rest.front());
            rest.pop_front();
            hr = TakeFrame(channel, source, next.Get(), &rest);
        }
        return hr;
    });
}

// rest: what is to be taken next, if the frame has to be mixed in parts.
HRESULT PlaylistOutput::TakeFrame(const char16_t* channel, IUnknown* source, IZFFrame_I* frame,
                                  std::deque<ComPtr<IZFFrame_I>>* rest) {
    ComPtr<IZFFrame_I> current(frame);
    if (HRESULT hr = TakeLastPicture(&current); FAILED(hr)) return hr;
    if (transition_.IsRunning() && PackerIsCurrentSource_I(source) && StandsAtEnd()) {
        DeliveryLock::Guard hold(frameLock_, [&] { return !MayDeliver(source); });
        if (hold && !FadeInAtEnd(source)) return S_FALSE;
    }
    const HRESULT mixed = MixTransition(source, &current, rest);
    if (mixed == S_FALSE) return S_OK;
    if (mixed == E_ABORT || mixed == PACKER_E_NOT_NOW) return mixed;
    if (mixed == TRANSITION_E_NONE) current->FrameDataSet(kStillTone, 0, nullptr);
    const HRESULT hr = ShowFrame(channel, source, current);
    // A picture that a pause shows may also be recalled to come anew, as when the speed changes.
    const bool wasShown = UnderstandAnswer(hr, false) != ReceiverAnswer::NotTaken;
    if (mixed == S_OK && (!wasShown || IsDeliveryRecalled()))
        transition_.TransitionTakeBack(source, current.Get(), wasShown);
    return hr;
}

HRESULT PlaylistOutput::ShowFrame(const char16_t* channel, IUnknown* source, const ComPtr<IZFFrame_I>& current) {
    FrameContent content;
    if (HRESULT hr = content.Read(current.Get()); FAILED(hr)) return hr;

    auto closed = [this] { return GetState() == eZS_Closed; };
    DeliveryLock::Guard hold(frameLock_, [&] { return closed() || !MayDeliver(source); });
    if (closed()) return S_FALSE;
    if (!hold || !PackerIsCurrentSource_I(source)) return PACKER_E_NOT_NOW;

    const bool runsOn = RunsOn(*current, content.time.eFFlags);
    // An item with a speed of its own has converted its film's times. Breaks and marks lie in the film.
    const auto inFilm = runsOn ? std::nullopt : SourceTimeOf(current.Get());
    Z_TIME place = inFilm.value_or(content.time);
    place.eFFlags = content.time.eFFlags;
    ListEnd end = ListEnd::None;
    if (HRESULT hr = FindEnd(source, runsOn, &place, &end); FAILED(hr)) return hr;
    if (!inFilm) content.time = place;
    if (end == ListEnd::BreakFirst) {
        hold.Release();
        StartDueBreaks(source);
        return PACKER_E_NOT_NOW;
    }
    if (end == ListEnd::NotYet) {
        KeepPicture(channel, source, current);
        SetLastFrame_I(current.Get());
        const HRESULT hr = runsOn ? S_FALSE : PackerReceiverWait_I(false, source, nullptr, nullptr, nullptr);
        stood_.Restart();
        if (hr == S_OK) return PACKER_E_NOT_NOW;                             // it comes again, and gets its time
        if (content.time.eFFlags & eZFF_Net) return PACKER_E_NO_RECEIVER;    // the item keeps the stream's time
        return hr == S_FALSE ? EXCHANGE_S_OFF_AIR : hr;                      // and another list's reader its own
    }
    if (end == ListEnd::Stream) return PLAYLIST_E_BEHIND_RANGE;
    if (end != ListEnd::None) {
        if (StandsAtEnd()) {    // a live source runs on in a pause at its end
            if (!LastFrame()) KeepPicture(channel, source, current);
            return RepeatLastPicture(channel, source);
        }
        if (!WaitShown()) return E_ABORT;
        hold.Release();    // the list repeats its last picture while the next item opens
        OnEndOfFile(source, end == ListEnd::List, false);
        // A transition begins with this frame, if one leads away from the source or from this list. Else a live one has
        // newer frames by its next turn.
        return runsOn && transition_.TransitionHasItem(source) == Outgoing::None ? S_OK : PACKER_E_NOT_NOW;
    }
    if (StandsBefore(source) && LastFrame()) {
        const HRESULT hr = RepeatLastPicture(channel, source);
        return runsOn ? hr : PACKER_E_NOT_NOW;    // a film's first picture is shown behind the pause
    }
    KeepPicture(channel, source, current);
    ++pictures_;
    current->FrameTimeSet(&content.time);
    current->FrameAVPropsSet(&content.props);
    HRESULT hr = S_OK;
    {
        const Passed passed(*this, source, place, IsCropped(current.Get(), Identity()));
        hr = PutOut(channel, source, current.Get());
    }
    if (SUCCEEDED(hr)) stood_.Restart();
    const bool isBackground = SUCCEEDED(hr) && IsBackgroundItem(source);
    if (isBackground && IsClocked_I()) timedStop_.FollowClock();
    if (isBackground && timedStop_.Count(content.time, RateOf(content.time))) {
        WaitShown();
        hold.Release();
        if (timedStop_.IsOver()) OnStopOver();    // else a client has stopped the list anew
        return hr;
    }
    // The frame may still be with the pacing thread, where a switch or a command's position would take it away.
    const bool isPlaying = SUCCEEDED(hr) && GetState() > eZS_Stopped;
    if (isPlaying && Passage::EndsFrame(place) && UpdateBreakState(source, Passage::WholeFrame(place)) && WaitShown()) {
        hold.Release();
        StartDueBreaks(source);
    }
    return hr;
}

// A pause behind an item holds its last picture whole, so a transition into that runs on over it first. False: the list
// has gone on meanwhile.
bool PlaylistOutput::FadeInAtEnd(IUnknown* source) {
    if (!HasPictureOf(source)) return true;
    Z_TIME time = FrameTimeGet(LastFrame().Get());
    time.eFFlags = (time.eFFlags | eZFF_Pause) & ~(eZFF_Live | eZFF_Last);
    while (GetRunState_I() == eRS_Paused) {
        ComPtr<IZFFrame_I> frame;
        const HRESULT hr = transition_.TransitionMixRepeated(&frame);
        if (FAILED(hr) || !frame) return true;
        frame->FrameTimeSet(&time);
        RemoveCaptionsAndCues(frame.Get());
        KeepPicture(Last().channel.c_str(), source, frame);
        if (hr != S_OK) return true;
        PutInPause(source, frame.Get());
        CountPause(time.rtEndTime - time.rtStartTime);
        if (!MayDeliver(source) || IsDeliveryRecalled()) return false;
    }
    return true;
}

// One more picture in a pause: a step is for the one that comes next.
void PlaylistOutput::PutInPause(IUnknown* source, IZFFrame_I* frame) {
    const struct Passing {
        std::thread::id& thread;
        ~Passing() { thread = {}; }
    } passing{passesPause_ = std::this_thread::get_id()};
    PutOut(Last().channel.c_str(), source, frame);
}

// A feed has sent no picture yet: the one that is on air stands under its sound.
HRESULT PlaylistOutput::TakeLastPicture(ComPtr<IZFFrame_I>* frame) {
    if (!HasMark(frame->Get(), kAwaitsPictureTag)) return S_OK;
    const ComPtr<IZFFrame_I> last = LastFrame();
    FrameContent sound, picture;
    if (!last || FAILED(picture.Read(last.Get())) || picture.videoBytes <= 0) return S_OK;
    if (HRESULT hr = sound.Read(frame->Get()); FAILED(hr)) return hr;
    ComPtr<IZFFrame_I> own;
    if (HRESULT hr = CloneFrame(last.Get(), own.Put(), eZFC_VideoRef); FAILED(hr)) return hr;
    if (IsCropped(last.Get(), Identity())) MarkCropped(own.Get(), Identity());
    sound.props.vidProps = picture.props.vidProps;
    own->FrameAVPropsSet(&sound.props);
    own->FrameAudioSet_I(sound.audioBytes, sound.audio);
    own->FrameTimeSet(&sound.time);
    SetMark(own.Get(), kNewsTag, HasMark(frame->Get(), kNewsTag));
    *frame = std::move(own);
    return S_OK;
}

// A side of a transition as the list shows and plays it alone: cropped, and fitted as the list says, if it does.
ComPtr<IZFFrame_I> PlaylistOutput::PrepareForMix(const ComPtr<IZFFrame_I>& frame, IUnknown* leaving) {
    ComPtr<IZFFrame_I> prepared = CropOnce(frame, options_->picture.Get().crop, Identity());
    HeardTracksKeep_I(leaving, &prepared);
    const eZScaleType ofList = Formats().GetVideo(eZFT_Override).eScaleType;
    if (!prepared || ofList == eZST_Default) return prepared;
    Z_AV_PROPS props = FrameAVPropsGet(prepared.Get());
    ComPtr<IZFFrame_I> own;
    if (props.vidProps.eScaleType == ofList || FAILED(CloneFrame(prepared.Get(), own.Put(), eZFC_Reference)))
        return prepared;
    props.vidProps.eScaleType = ofList;
    own->FrameAVPropsSet(&props);
    return own;
}

// S_FALSE: the frame was taken, it belongs to the item that is being left. TRANSITION_E_NONE: none runs.
HRESULT PlaylistOutput::MixTransition(IUnknown* source, ComPtr<IZFFrame_I>* frame,
                                      std::deque<ComPtr<IZFFrame_I>>* rest) {
    if (!transition_.IsRunning()) return TRANSITION_E_NONE;
    AwaitSwitch(source);    // its step may still end this transition, or lead it elsewhere
    if (IsStopping()) transition_.TransitionRelease();    // a step has begun it after the close
    const PictureOptions picture = options_->picture.Get();
    const bool leaves = transition_.TransitionHasItem(source) != Outgoing::None;
    *frame = PrepareForMix(*frame, leaves ? source : nullptr);
    const auto giveAway = [&] {    // what waits to be mixed isn't on its way through the list
        const Counted gone(framesHere_, -1);
        return transition_.TransitionMixVideo(source, frame->Get());
    };
    const HRESULT hr = giveAway();
    if (hr != TRANSITION_E_OTHER_SOURCE) return SUCCEEDED(hr) ? S_FALSE : hr;
    // The outgoing object gives its next frame when the time of its last one is over, and isn't late before that. What
    // is left of that one's sound is known then, too.
    {
        DeliveryLock::Guard last(frameLock_, [&] { return GetState() == eZS_Closed || !MayDeliver(source); });
        if (last && !transition_.HasBegun()) FinishBeforeMix();
    }
    Z_AV_PROPS input{};
    const Z_AUD_PROPS wanted = Formats().GetAudio(eZFT_Convert);
    MixOutput output{{}, {.channels = wanted.nChannels, .sampleRate = wanted.nSamplesPerSec}};
    output.isClocked = IsClocked_I();
    output.lastFrame = PrepareForMix(LastFrame());
    output.madeUp = MadeUpSound();
    output.scalingQuality = picture.scalingQuality;
    // What the list around this one repeats has no sound.
    output.isSilent = StandsInSilence() || (FeedsList() && CountStood() > 0);
    AudioChannelsPerTrackGet(&output.sound.channelsPerTrack);
    if (TreatsChannelsAlike()) output.sound.mostChannels = wanted.nChannels;
    (*frame)->FrameAVPropsGet(&input);
    Formats().ResolveOutputFormat(PackerIsCurrentSource_I(source) ? &input : nullptr, &output.props,
                                  ToCorrect(frame->Get(), Identity()));
    Z_VID_PROPS& mix = output.props.vidProps;
    mix.eScaleType = Formats().GetVideo(eZFT_Convert).eScaleType;    // not the incoming item's
    if (picture.rotate && Formats().HasOutputSize()) TurnFormat(&mix);
    if (const std::vector<int64_t> ends = transition_.FindParts(source, frame->Get(), &output); !ends.empty()) {
        if (HRESULT hr = CutFrame(frame->Get(), ends, output.props.vidProps.dblRate, rest); FAILED(hr)) return hr;
        for (const ComPtr<IZFFrame_I>& part : *rest) SideDataSet(part.Get(), kPartOfFrame, 1);
        *frame = std::move(rest->front());
        rest->pop_front();
    }
    const ComPtr<IZFFrame_I> prepared = *frame;
    const HRESULT mixed = transition_.TransitionMixAudio(source, frame, output);
    CopyHeardMark(prepared.Get(), frame->Get());    // sound alone has got a frame with a picture
    return mixed;
}

HRESULT PlaylistOutput::PutOut(const char16_t* channel, IUnknown* source, IZFFrame_I* frame) {
    // An item may show news, or be a list itself: the list around this one tells what that shows.
    if (GetInternalReceiver() > 0 && channel && *channel) PackerSourceRename_I(channel);
    HRESULT hr = PutThroughTracks(channel, source, frame);
    // One frame is lost at a time, unless none gets through any more.
    int& failed = options_->framesWithoutMemory;
    failed = hr == E_OUTOFMEMORY ? failed + 1 : 0;
    if (failed == kMostWithoutMemory) {
        if (ComPtr<IZFile> play = QueryFor<IZFile>(Identity())) play->FilePlayStop(0);
        FireOwnEvent("stop", "error-OutOfMemory");
    }
    // A flush, as from a stop, has dropped the frame. The item would take OUTPUT_E_HANDLED for its own end.
    return hr == OUTPUT_E_HANDLED ? PACKER_E_NOT_NOW : hr;
}

bool PlaylistOutput::HasPictureOf(IUnknown* source) const {
    const ComPtr<IUnknown> identity = QueryFor<IUnknown>(source);
    Hold hold(lastLock_);
    return last_.frame && last_.source == identity.Get();
}

int64_t PlaylistOutput::CountStood() {
    const int64_t stood = stood_.Count(GetState() == eZS_Running && IsClocked_I());
    return stood < kShortestSilence ? 0 : stood;
}

// A frame goes out until its time is over, and what a film has next is there by then. Where frames are converted, the
// last one may still be on its way. What others send goes out at once, and the next comes a frame's length later.
std::chrono::milliseconds PlaylistOutput::MissesFrameIn(IUnknown* source) {
    const std::chrono::milliseconds patience = RunningTransition::longestStall;
    const bool isClocked = GetState() == eZS_Running && IsClocked_I();
    const int64_t stood = stood_.Count(isClocked);
    const ComPtr<IZFFrame_I> last = LastFrame();
    if (!isClocked || IsGivenFrame() || GetRunState_I() != eRS_Running || !last || !HasPictureOf(source))
        return patience;
    const int64_t length = FpsToFrameDuration(FrameAVPropsGet(last.Get()).vidProps.dblRate, kFallbackDuration);
    const ComPtr<IZRelay_I> relay = QueryFor<IZRelay_I>(source);
    const int64_t silence = relay ? relay->SilenceGet_I() : 0;    // 0: there is more than that
    Z_TIME time{};
    last->FrameTimeGet(&time);
    const int64_t overdue = IsConverting() || (time.eFFlags & eZFF_Live) ? stood - length : stood;
    const int64_t late = silence > 0 ? std::min(overdue, silence - length) : overdue;
    const auto left = std::chrono::ceil<std::chrono::milliseconds>(patience - ToDuration(late));
    return std::max(left, std::chrono::milliseconds(0));
}

int64_t PlaylistOutput::TakeStood() {
    const int64_t stood = CountStood();
    if (stood > 0) stood_.Restart();
    return stood;
}

void PlaylistOutput::KeepPicture(const char16_t* channel, IUnknown* source, const ComPtr<IZFFrame_I>& frame) {
    Keep({frame, QueryFor<IUnknown>(source).Get(), channel ? channel : u""});
}

HRESULT PlaylistOutput::RepeatLastPicture(const char16_t* channel, IUnknown* source) {
    EndWaitForBreak();    // the source may have flushed behind this picture
    const ComPtr<IZFFrame_I> last = LastFrame();
    ComPtr<IZFFrame_I> own;
    if (!last || FAILED(CloneFrame(last.Get(), own.Put(), eZFC_Reference))) return S_OK;
    Z_TIME time{};
    own->FrameTimeGet(&time);
    time.eFFlags = WithoutBreak(time.eFFlags);    // it did when it came
    own->FrameTimeSet(&time);
    PutOut(channel, source, own.Get());
    return S_OK;
}

bool PlaylistOutput::HoldLastPicture(IUnknown* source, bool waits) {
    if (!LastFrame()) return false;
    auto isOver = [&] { return GetState() != eZS_Paused || !MayDeliver(source); };
    DeliveryLock::Guard hold(frameLock_, [&] { return !waits || isOver(); });
    if (hold && !isOver() && transition_.IsRunning() && StandsAtEnd()) {
        EndWaitForBreak();    // as behind a flush
        FadeInAtEnd(source);
    }
    if (hold && !isOver()) RepeatLastPicture(Last().channel.c_str(), source);
    return true;
}

void PlaylistOutput::Repeat(IUnknown* source, const std::function<bool()>& waits,
                            std::optional<std::chrono::milliseconds> bridges) {
    const auto begin = std::chrono::steady_clock::now();
    auto isOver = [&] { return !waits() || !MayDeliver(source); };
    DeliveryLock::Guard hold(frameLock_, isOver);
    const ComPtr<IZFFrame_I> last = LastFrame();
    FrameContent content;
    if (!hold || !last || isOver() || FAILED(content.Read(last.Get()))) return;
    const eZInterlace field = GetState() == eZS_Paused ? eZI_DeinterlaceF1 : eZI_DeinterlaceF2;    // that it stands on
    const ComPtr<IZFFrame_I> still = MakeStill(last, content.props.vidProps, field);
    Z_TIME& time = content.time;
    time.eFFlags = (time.eFFlags | eZFF_Pause) & ~(eZFF_Live | eZFF_Last);
    // A picture may have stood for a second, as at high speed. What comes next mustn't wait for that once more.
    const int64_t length = FpsToFrameDuration(content.props.vidProps.dblRate, DurationOrFallback(time));
    time.rtEndTime = time.rtStartTime + length;
    while (!isOver()) {
        ComPtr<IZFFrame_I> own;
        if (FAILED(CloneFrame(still.Get(), own.Put(), eZFC_Reference))) return;
        own->FrameTimeSet(&time);
        own->FrameAVPropsSet(&content.props);
        if (content.audioBytes > 0) {    // would hum
            const int64_t silence = AudioPropsTimeToBytes(&content.props.audProps, length);
            own->FrameAudioSet_I(static_cast<int32_t>(silence), nullptr);
        }
        RemoveCaptionsAndCues(own.Get());
        SetMark(own.Get(), kStandsInTag);
        PutInPause(source, own.Get());
        if (!bridges || HasPictureOf(source) || std::chrono::steady_clock::now() - begin >= *bridges)
            CountPause(length);
        SleepMillisecond();
    }
}

bool PlaylistOutput::IsMutedInPause(IUnknown* /*source*/) { return options_->muteInPause.Get(); }

void PlaylistOutput::OnHeld(IZFFrame_I* frame) {
    Z_TIME held{}, last{};
    const ComPtr<IZFFrame_I> kept = LastFrame();
    frame->FrameTimeGet(&held);
    if (kept) kept->FrameTimeGet(&last);
    if (held.rtStartTime == last.rtStartTime) return;
    LastPicture shown = Last();
    shown.frame = ComPtr<IZFFrame_I>(frame);
    Keep(std::move(shown));
}

}    // namespace nolvaret
