// How the file object plays its target: start, pause and stop, position and rate, and the end of the file.
#include <nolvaret/BStr.h>

#include <algorithm>
#include <chrono>
#include <cmath>
#include <future>
#include <limits>

#include "audio/ZExtAudioImpl.h"
#include "fileobject/FileTurn.h"
#include "fileobject/PlayRangeEnd.h"
#include "fileobject/PlayerSetup.h"
#include "fileobject/TrueDuration.h"
#include "fileobject/WatchDog.h"
#include "formats/FrameDuration.h"
#include "formats/VideoFormats.h"
#include "foundation/CallAside.h"
#include "foundation/FrameFlags.h"
#include "foundation/FrameRuntime.h"
#include "foundation/Paths.h"
#include "foundation/PlaybackRate.h"
#include "foundation/TextTools.h"
#include "foundation/ValueText.h"
#include "framework/HeardEvent.h"
#include "framework/UsageRecords.h"
#include "output/OutputOptions.h"
#include "packer/Passage.h"
#include "packer/ReaderHost.h"
#include "packer/TargetOptions.h"
#include "platform/system/WorkPool.h"
#include "proptree/OptionAccess.h"

namespace nolvaret {

using XMLParse::XMLNodePtr;

namespace {

constexpr double kSlowest = 0.01;                      // a lower rate is a pause
constexpr double kNormal = 1.01;                       // a higher one leaves out pictures, and others stand longer
constexpr std::chrono::seconds kLongestHandler{1};     // that a list waits for
constexpr int64_t kDurationAge = 30 * kMillisecond;    // of a file that still grows

}    // namespace

bool CCoZFile::FiresAtOnce() { return ReadOption(Tree(), output_options::kEventSync, "object"); }

void CCoZFile::FireFileEvent(std::string_view event, std::string_view param) {
    FireEvent(TargetName(), event, param, Identity(), FiresAtOnce());
}

// ---- What can be expected of it ----

ePlayPhase CCoZFile::Phase() {
    const eZState state = GetState();
    const ComPtr<IZPacker_I> reader = readers_.Current();
    // For the next one, which may have no picture yet; or a client still has its frame.
    const bool isReplaced = state > eZS_Stopped && coming_.Any();
    const bool makesRoom = !reader && (closingReaders_ > 0 || isReplaced || readers_.Incoming());
    if (!reader || state < eZS_Stopped)
        return readers_.IsOpening() || makesRoom ? ePP_Opening : state == eZS_Closed ? ePP_Closed : ePP_Failed;
    if (state == eZS_Stopped) return HasLostReader(reader) ? ePP_Opening : ePP_Stopped;
    if (stretch_.Get().HasEnded()) return ePP_Ended;
    // The watch-dog opens another one, or a stream connects anew.
    if (WatchDog::IsBroken(reader)) return ePP_Opening;
    if (!IsStreamTarget()) return ePP_Running;
    const auto player = FilmPlayer();
    const bool isSeen = IsOnAir() && (!player || player->FilmIsSeen_I());
    return WatchDog::IsLost(reader, isSeen) ? ePP_Opening : ePP_Running;
}

// While nothing plays. Its server has died, or what is left of a feed is old: a start opens another one.
bool CCoZFile::HasLostReader(const ComPtr<IZPacker_I>& reader) {
    return WatchDog::IsBroken(reader) || (IsStreamTarget() && !IsOnAir() && WatchDog::IsLost(reader, false));
}

bool CCoZFile::CanStand(IUnknown* source) { return WatchDog::IsWhole(source); }

HRESULT CCoZFile::PlayPhaseGet_I(ePlayPhase* phase, uint64_t* stretch) {
    if (stretch) *stretch = stretch_.Number();
    if (phase) *phase = Phase();
    return S_OK;
}

int64_t CCoZFile::SilenceGet_I() {
    const ComPtr<IZPacker_I> reader = readers_.Current();
    if (const auto relay = reader.As<IZRelay_I>()) return relay->SilenceGet_I();
    if (IsStreamTarget() && Phase() == ePP_Ended && !WatchDog::IsSending(reader)) return kEndOfTime;
    const auto hosted = reader.As<IZHosted_I>();
    return hosted ? hosted->SilenceGet_I() : 0;
}

FilmSupply CCoZFile::FilmSupply_I() {
    if (stretch_.Get().isLost || readers_.IsUnread()) return FilmSupply::Lost;
    const ComPtr<IZPacker_I> reader = readers_.Current();
    if (!reader || IsStreamTarget()) return readers_.HasJustBegun() ? FilmSupply::Begins : FilmSupply::Comes;
    const auto film = reader.As<IZSignal_I>();
    const StreamSignal signal = film ? film->SignalGet_I() : StreamSignal::Whole;
    return signal == StreamSignal::Lost    ? FilmSupply::Lost
           : signal == StreamSignal::Whole ? FilmSupply::Whole
                                           : FilmSupply::Comes;
}

bool CCoZFile::HasLostSender_I() {
    const auto relay = readers_.Current().As<IZRelay_I>();
    return relay && relay->HasLostSender_I();
}

bool CCoZFile::StandsInPause() {
    eZState state = eZS_Closed;
    for (ComPtr<IUnknown> player(Identity()); player && state != eZS_Paused;) {
        if (const auto list = player.As<IZFilmPlayer_I>())
            state = list->FilmIsHeld_I() ? eZS_Paused : eZS_Running;
        else if (const auto asked = player.As<IZObject>())
            asked->ObjectStateGet(&state);
        ComPtr<IUnknown> outer;
        if (const auto packer = player.As<IZPacker_I>()) packer->PackerReceiverGet_I(nullptr, outer.Put());
        player = std::move(outer);
    }
    return state == eZS_Paused;
}

// ---- Start, pause, stop ----

HRESULT CCoZFile::FilePlayStart() { return FilePlayPause(-1); }

HRESULT CCoZFile::FilePlayPause(double seconds) {
    return ComCall([&] {
        pausedByRate_ = false;
        if (ChangePlaying(seconds)) {
            if (IsTimedByList()) GoOnBehindOldEnd();    // with its item's next pass
            return S_FALSE;
        }
        HRESULT hr = StartPlaying(seconds);
        if (hr == S_OK) TellStart();
        return hr;
    });
}

void CCoZFile::TellStart() {
    std::list<Telling> telling{{std::this_thread::get_id()}};
    const auto entry = telling.begin();
    {
        Hold hold(playLock_);
        tellings_.splice(tellings_.end(), telling);
    }
    ComCall([&] {
        FireFileEvent("start", {});
        return S_OK;
    });
    Hold hold(playLock_);
    tellings_.erase(entry);
}

bool CCoZFile::FilmIsTold_I() {
    const auto now = std::chrono::steady_clock::now();
    Hold hold(playLock_);
    return std::ranges::any_of(tellings_, [now](const Telling& telling) {
        return telling.thread == std::this_thread::get_id() || now - telling.since > kLongestHandler;
    });
}

void CCoZFile::SetPlaying(double seconds) {
    SetRunState_I(seconds, seconds < 0 ? eRS_Running : eRS_Paused);
    IZObjectImpl::SetState(seconds < 0 ? eZS_Running : eZS_Paused);
}

// False when nothing plays that could go on, stand or step.
bool CCoZFile::ChangePlaying(double seconds) {
    Hold hold(playLock_);
    if (!IsPlaying()) return false;
    SetPlaying(seconds);
    return true;
}

HRESULT CCoZFile::StartPlaying(double seconds) {
    if (GetState() < eZS_Stopped)
        if (HRESULT hr = ObjectStart(nullptr); FAILED(hr)) return hr;
    // The last target didn't open or was closed by force, or it has lost its reader since.
    const ComPtr<IZPacker_I> present = readers_.Current();
    if (HRESULT hr = present && !HasLostReader(present) ? S_OK : OpenPresent(); FAILED(hr)) return hr;
    Turn turn(*this, "FilePlayStart_I");
    if (!turn) return Z_E_LOCK_GIVEN_UP;
    if (GetState() < eZS_Stopped) return E_ABORT;    // closed again meanwhile
    if (ChangePlaying(seconds)) return S_FALSE;
    ComPtr<IZPacker_I> reader = readers_.Current();
    if (!reader) return E_UNEXPECTED;
    if (stretch_.Get().HasEnded()) RewindReader(reader.Get());    // it would have nothing more to give
    stretch_.Begin();
    if (auto file = reader.As<IZFile>()) file->FilePlayStart();
    SetNextRequest(NextRequest::Restart);
    PackerOpen_I(nullptr);
    {
        Hold hold(playLock_);
        SetPlaying(seconds);
    }
    ExternalAudio().Start();    // first, so that every frame has its channels
    HRESULT hr = ConnectReader(reader);
    if (FAILED(hr))
        StopPlaying();
    else
        PrepareAhead();
    return FAILED(hr) ? hr : S_OK;
}

HRESULT CCoZFile::ConnectReader(const ComPtr<IZPacker_I>& reader) {
    return ComCall([&] {    // the caller has to undo what it has begun
        PackerCurrentSourceSet_I(0, Identity(), reader.Get(), ToUtf16(TargetName()).c_str());
        return reader->PackerReceiverSet_I(Identity(), 0);
    });
}

HRESULT CCoZFile::FilePlayStop(double seconds) {
    return ComCall([&] {
        if (GetState() < eZS_Stopped) readers_.EndOpenings();    // what is queued opens all the same
        const bool hasPlayed = HaltPlaying();                    // at once
        StopInTurn();
        TellStop(seconds, hasPlayed);
        return S_OK;
    });
}

// Its handler may stop or close the object once more.
void CCoZFile::TellStop(double seconds, bool hasPlayed) {
    if (hasPlayed || !HeardEvent::IsHere(Identity(), "stop", seconds)) FireFileEvent("stop", FormatFixed(seconds, 3));
}

// Tells "stop" at a close, and then the plug-ins if they leave. A list closes its items in a step, for which others
// wait: there a thread of the pool tells it, and the close goes on without a handler that hangs.
void CCoZFile::SayGoodbye(bool hasPlayed, bool pluginsLeave) {
    const bool isHeard = Plugins().Count() > 0 || Events().HasListeners();
    const bool isToldHere = !hasPlayed && HeardEvent::IsHere(Identity(), "stop", 0.0);
    if (!StepScope::IsHere() || !isHeard || isToldHere) {
        TellStop(0, hasPlayed);
        if (pluginsLeave) PluginsRemove(nullptr);
        return;
    }
    const auto end = std::make_shared<std::promise<void>>();
    // Behind a handler that hangs this may begin only when they have left.
    const auto tell = [this, self = ComPtr<IUnknown>(Identity()), end, plugins = Plugins().Copy()] {
        IZObjectImpl::FireEvent(TargetName(), "stop", FormatFixed(0, 3), Identity(), FiresAtOnce(), plugins.get());
        end->set_value();
    };
    const bool isTold = CallAside(tell, kLongestHandler);
    if (!pluginsLeave) return;
    if (isTold) {
        PluginsRemove(nullptr);
        return;
    }
    QueueWork([told = end->get_future().share(), plugins = Plugins().TakeAll()] {
        told.wait();
        plugins->Remove(nullptr);
    });
}

void CCoZFile::StopInTurn() {
    if (Turn turn(*this, "FilePlayStop"); turn)
        StopPlaying();
    else
        DeferEnding(kStop);
}

// Disconnects the reader. Delivering threads that wait for a lock or for the end of a pause give up.
bool CCoZFile::HaltPlaying() {
    pausedByRate_ = false;
    bool hasPlayed = false;
    {
        Hold hold(playLock_);
        hasPlayed = IsPlaying();
        if (GetState() > eZS_Closed) IZObjectImpl::SetState(eZS_Stopped);
        SetRunState_I(0, eRS_Running);
    }
    if (ComPtr<IZPacker_I> reader = readers_.Current()) Disconnect(reader.Get(), 1);
    return hasPlayed;
}

// What waits in the buffer was never shown: the reader gives it once more.
void CCoZFile::Disconnect(IZPacker_I* reader, uint32_t flags) {
    reader->PackerReceiverSet_I(nullptr, flags);
    CDeqActive* const buffer = FrameBuffer();
    const std::optional<int64_t> next = buffer ? buffer->Clear(false) : std::nullopt;
    if (auto file = next ? QueryFor<IZFile>(reader) : nullptr) file->FilePosSet(ToSeconds(*next) + kMargin, 0);
}

// In a turn.
void CCoZFile::StopPlaying() {
    HaltPlaying();
    Draining waits(*this, Draining::All);
    PackerClose_I();
    StopOutputThread();
    ExternalAudio().Stop();
}

void CCoZFile::SetState(eZState state) {
    Hold hold(playLock_);
    if (GetRunState_I() == eRS_Running) ChangeState(eZS_Paused, state);
}

HRESULT CCoZFile::FileStateGet(eZState* state, double* remaining) {
    if (state) *state = GetState();
    if (remaining) *remaining = GetPauseRemaining();
    return S_OK;
}

// ---- Position ----

HRESULT CCoZFile::FilePosGet(double* position) {
    if (position) *position = position_;
    return S_OK;
}

HRESULT CCoZFile::FilePosSet(double position, double preroll) {
    if (std::isnan(position)) return E_INVALIDARG;
    awaitsTurn_ = false;
    return ComCall([&] {
        ForgetSteps_I();
        if (position < 0 && FastRewind()) return S_OK;
        // An object that doesn't play may just be opening the reader that this is for.
        std::optional<ReadGuard> hold;
        if (!IsPlaying()) hold.emplace(ObjectLock());
        for (;;) {
            const double target = ClampPosition(position);
            if (IsBehindLastShown(position)) return S_FALSE;
            stretch_.Begin();
            ComPtr<IZPacker_I> reader = readers_.Current();
            ComPtr<IZFile> file = reader.As<IZFile>();
            if (!file) {
                pendingIn_ = position < 0 ? -1 : target;
                if (target >= 0) position_ = target;    // a rate or an option may come before the first frame
                return S_FALSE;
            }
            HRESULT hr = file->FilePosSet(PlaceForReader(target), preroll);
            if (readers_.Current() != reader) continue;    // it has just given way to another one
            if (SUCCEEDED(hr) && target >= 0) position_ = target;
            return hr;
        }
    });
}

// For a reader: of the pictures that play, the one there or the nearest. Below 0 stays the beginning.
double CCoZFile::PlaceForReader(double position) {
    return position < 0 ? position : PresentRange().Nearest(position, InputRate());
}

// Of a film that was interrupted there, and now only ends: a position would lead to that picture once more.
bool CCoZFile::IsBehindLastShown(double position) {
    return stretch_.Get().onlyEnds && rate_ > 0 && position > position_ + FrameLength() / 2 && !StandsInPause();
}

FilmRange CCoZFile::PresentRange() {
    return FilmRange::Of(options_->in.Get(), options_->out.Get(), IsStillWritten() ? 0 : options_->duration.Get());
}

double CCoZFile::ClampPosition(double position) {
    const FilmRange range = PresentRange();
    if (rate_ <= 0 && position < 0) return range.HasOut() ? range.out : kFromEnd;
    return std::min(std::max({position, range.in, 0.0}), range.Latest());
}

// Where play begins there may stand a reader already. False: there is none, or it isn't ready.
bool CCoZFile::FastRewind() {
    if (!TakeFastRewind()) return false;
    Turn turn(*this, "FastRewind");
    if (!turn || !IsPlaying() || !readers_.OtherIsAtStart(TargetPath())) return false;
    return SUCCEEDED(GoToNextPass());
}

HRESULT CCoZFile::FileInOutSet_I(double in, double out) {
    {
        LockGuard hold(PropsLock(), "FileInOutSet");
        options_->in.Set(in);
        options_->out.Set(out);
        // They would win at the next opening.
        Tree().GetPropsNode("file")->RemoveAttributes({"tc_in", "tc_out", "in_text", "out_text"});
    }
    readers_.StartHasMoved();
    if (HasNewEnd()) stretch_.HasMore();
    SetNextRequest(NextRequest::Restart);    // what is prepared begins or ends elsewhere now
    if (IsTimedByList()) {
        if (IsPlaying()) GoOnBehindOldEnd();
        return S_OK;
    }
    const double position = position_;
    const FilmRange range = PresentRange();
    const bool isBefore = position < range.in, isOutside = isBefore || position > range.Latest();
    const bool isOver = range.IsBehind(position, rate_);
    // What runs has left its range and ends with its next frame: a jump would show an old picture first.
    const bool runsOut = isOver && IsPlaying() && !StandsInPause();
    const bool hasEnded = stretch_.Get().HasEnded();
    if (runsOut && hasEnded) return S_OK;
    // A closed film begins at its in point, wherever it was left.
    const bool rests = !readers_.Current() && !readers_.IsOpening() && pendingIn_ < 0;
    if (rests) {
        position_ = ClampPosition(position);
        return S_OK;
    }
    if (isOutside && !runsOut && fade_ == Fade::None) {    // that is seen; the list sends it back into its range
        const double nearest = isBefore ? range.in : range.out, inside = isBefore ? kMargin : -kMargin;
        HRESULT hr = FilePosSet(nearest + (isOver ? inside : 0), 0);
        if (hasEnded && isOver) stretch_.Set(&ShownStretch::endsAgain, true);
        return FAILED(hr) ? hr : S_OK;
    }
    if (IsPlaying()) GoOnBehindOldEnd();
    return S_OK;
}

// The range ends later now, or not at all.
void CCoZFile::GoOnBehindOldEnd() {
    if (const ShownStretch shown = stretch_.Get(); shown.HasEnded()) {
        if (shown.reached == ShownStretch::MediaEnded || !(IsTimedByList() || HasNewEnd())) return;
        stretch_.Begin();    // it rests at the old out point
        if (ContinueFromLastFrame()) return;
    }
    if (auto reader = readers_.Current().As<IZFile>()) reader->FilePlayStart();
}

HRESULT CCoZFile::FilmFadesOut_I() {
    return ComCall([&] {
        programme_.FadesOut();
        fade_ = Fade::InRange;
        if (!IsPlaying() || stretch_.Get().reached == ShownStretch::MediaEnded) return S_FALSE;
        if (ReadOption(Tree(), output_options::kLoop)) return S_OK;    // it repeats its range
        fade_ = Fade::BehindRange;
        if (HasNewEnd()) stretch_.HasMore();
        GoOnBehindOldEnd();
        return S_OK;
    });
}

HRESULT CCoZFile::FilmLeavesHere_I(int64_t) {
    programme_.FadesOut();
    leftAt_ = position_.load();
    return S_OK;
}

HRESULT CCoZFile::FilmGoBack_I(double position) {
    return ComCall([&] {
        Turn turn(*this, "FilmGoBack");    // what just takes over would go on where the fade has come
        const double left = leftAt_.exchange(-1);
        if (position < 0 && left < 0) return S_FALSE;
        if (position < 0) position = left + kMargin;
        if (programme_.Present().fadesOut) return IsStreamTarget() ? S_FALSE : GoBackTo(position);
        const std::optional<WaitingTarget> next = programme_.Next();
        if (!next || !next->interruptedAt) return S_FALSE;
        programme_.SetPlace(*next, position);
        const ComPtr<IZFile> reader = readers_.Other().As<IZFile>();
        if (reader) reader->FilePosSet(position, 0);
        // Inside a nested list it hasn't waited for the end of the fade.
        const bool hasBegun = std::abs(position_ - BeginningOf(Tree().GetPropsNode("file"))) > kMargin;
        return hasBegun && !IsStreamTarget() ? FilePosSet(-1, 0) : S_OK;
    });
}

// If its range ends before that by now, the next frame tells so without being shown: a position would lead to the last
// picture.
HRESULT CCoZFile::GoBackTo(double position) {
    const bool isOver = PresentRange().IsBehind(position, rate_);
    const ComPtr<IZFile> reader = isOver ? readers_.Current().As<IZFile>() : nullptr;
    if (!reader) return FilePosSet(position, 0);
    stretch_.Begin();
    position_ = position;
    return reader->FilePosSet(position, 0);
}

HRESULT CCoZFile::PackerReceiverSet_I(IUnknown* receiver, uint32_t flags) {
    if (receiver) {    // first: the frame that waits for it goes out at once
        fade_ = Fade::None;
        awaitsTurn_ = false;
        ProgrammeSetOver_I(false);
    }
    const HRESULT hr = FileOutput::PackerReceiverSet_I(receiver, flags);
    if (receiver) {
        ProgrammeSetOver_I(false);    // again: an opening may have just ended
        programme_.TakeLost();
    }
    fade_ = Fade::None;
    return hr;
}

// The fade is that of one target: its last picture stands there, and what comes behind it waits.
bool CCoZFile::WaitsForFade() {
    if (fade_ == Fade::None) return false;
    const bool isOver = stretch_.Get().IsShown() && programme_.HasNext();
    if (programme_.Present().fadesOut && !isOver) return false;
    PackerDeliverEOS_I(nullptr, 1);    // without a channel: it ends nothing that is on air again by now
    return true;
}

double CCoZFile::TimecodeRate() {
    const double rate = InputRate();
    const bool isSound = rate <= 0 && Formats().GetAudio(eZFT_Input).nChannels > 0;
    return isSound ? kRateWithoutPictures : rate;
}

// The opening turns them into seconds.
HRESULT CCoZFile::KeepInOutTC(const Z_TIMECODE* in, const Z_TIMECODE* out) {
    if (readers_.Current()) return FILE_E_WRONG_STATE;    // no opening would read them
    LockGuard hold(PropsLock(), "FileInOutSetTC");
    const XMLNodePtr file = Tree().GetPropsNode("file");
    for (auto [name, point] : {std::pair("tc_in", in), std::pair("tc_out", out)})
        if (point) SetNodeAttribute(file, name, FormatPoint(*point));
    return S_OK;
}

HRESULT CCoZFile::FileInOutGet(double* in, double* out, double* duration) {
    return ComCall([&] {
        {
            ReadGuard hold(PropsLock());    // or only one of two new points might be seen
            if (in) *in = options_->in.Get();
            if (out) *out = options_->out.Get();
        }
        if (!duration) return S_OK;
        *duration = options_->duration.Get();
        const ComPtr<IZFile> reader = readers_.Current().As<IZFile>();
        if (!reader || durationAge_.GetTime() <= kDurationAge) return S_OK;
        durationAge_.SetTime(0);
        std::string answer;
        const bool grows = PropsGetAny(reader.Get(), "info::play_while_rec", &answer) == S_OK && ParseBoolText(answer);
        if (grows) options_->stillRecorded.Set(true);    // its opening may have been too short to see that
        if (!options_->stillRecorded.Get()) return S_OK;
        programme_.SetWhole(!grows);
        double now = 0;
        if (SUCCEEDED(reader->FileInOutGet(nullptr, nullptr, &now)) && now > 0) options_->duration.Set(*duration = now);
        if (FrameGrabber* grabber = grabber_.Made()) grabber->TargetGrew();
        return S_FALSE;
    });
}

// Its reader doesn't know the client's "start_timecode". The frame may be on air in another object, so that one stays.
ComPtr<IZFrame> CCoZFile::WithGivenTimecode(const ComPtr<IZFrame>& frame) {
    Z_TIME time{};
    frame->FrameTimeGet(&time);
    const Z_TIMECODE given = TimeToTimecode(ToSeconds(time.rtStartTime));
    ComPtr<IZFFrame_I> own;
    if (Tree().Get("file::start_timecode", "").empty() || !IsValidTimecode(given) ||
        FAILED(CloneFrame(frame.As<IZFFrame_I>().Get(), own.Put(), eZFC_Reference)))
        return frame;
    time.tcFrame = given;
    own->FrameTimeSet(&time);
    return own.As<IZFrame>();
}

HRESULT CCoZFile::FileFrameGet(double position, double preroll, IZFrame** frame) {
    if (!frame) return E_POINTER;
    *frame = nullptr;
    return ComCall([&] {
        if (Tree().Get("file::info::network", false)) return FILE_E_NETWORK;
        const Z_VID_PROPS video = Formats().GetVideo(eZFT_Input);
        if (GetState() > eZS_Closed && !IsVideoPropsDefined(&video) && Tree().Get("file::info::video_tracks", 0) < 1)
            return FILE_E_NO_VIDEO;
        ComPtr<IZFrame> grabbed;
        const HRESULT hr = grabber_.Get(Tree()).GetFrame(TargetPath(), position, preroll, grabbed.Put());
        *frame = (grabbed ? WithGivenTimecode(grabbed) : grabbed).Detach();
        return hr;
    });
}

// ---- Rate ----

HRESULT CCoZFile::FileRateGet(double* rate) {
    if (!rate) return E_POINTER;
    *rate = rate_;
    return S_OK;
}

HRESULT CCoZFile::FileRateSet(double rate) {
    if (!IsPlaybackRate(rate)) return E_INVALIDARG;
    return ComCall([&] {
        const bool resume = pausedByRate_;
        if (std::abs(rate_ - rate) < 0.001 && !resume) return S_FALSE;
        if (std::abs(rate) < kSlowest) {
            if (GetState() != eZS_Paused) FilePlayPause(0);    // which would be a step
            pausedByRate_ = true;
            return S_OK;
        }
        // News that have only shown the picture at their end.
        const double shown = std::abs(BeginningOf(Tree().GetPropsNode("file")) - position_);
        const bool hasJustBegun = programme_.IsInterrupted() && shown < 1.5 * FrameLength();
        const bool waits = programme_.IsInterrupted() && stretch_.Get().reached == ShownStretch::Begins;
        const bool turned = std::signbit(rate_.load()) != std::signbit(rate);
        const std::optional<double> stepped =
            turned ? TurnSteps_I(position_, std::copysign(FrameLength(), rate_)) : std::nullopt;
        const double before = rate_.exchange(rate);
        const uint64_t turn = turned ? stretch_.Begin({.isTurning = true}) : 0;
        PassRate();
        stretch_.HasTurned(turn);
        if (turned && rate < 0) ReportAnalyticsEvent("reverse", FindFileExtension(TargetPath()), "Feature");
        if (turned) PackerDeliveriesAbort_I();    // a frame that waits for its turn is one of the old direction
        const std::optional<double> ahead = turned ? FindRangeAhead() : std::nullopt;
        if (turned && (waits || (rate > 0 && hasJustBegun)))
            FilePosSet(-1, 0);
        else if (ahead || stepped)
            FilePosSet(ahead ? *ahead : *stepped, 0);
        else if (std::abs(before) > kNormal && StandsInPause())
            ShowLastFrameAnew();
        else if (turned)
            ContinueFromLastFrame();
        WriteOption(Tree(), player_options::kPlaybackRate, rate, "object");
        PrepareNextAnew();
        if (resume) FilePlayStart();
        return S_OK;
    });
}

// Where the range begins in this direction, if the film stands before that: its marks have moved, and it would have
// ended there the other way.
std::optional<double> CCoZFile::FindRangeAhead() {
    if (IsTimedByList() || fade_ != Fade::None) return std::nullopt;
    const FilmRange range = PresentRange();
    const bool isAhead = range.IsBehind(position_ + std::copysign(kMargin, rate_), -rate_);
    return isAhead ? std::optional(range.Beginning(rate_)) : std::nullopt;
}

// To the reader that plays; of two changes at once the later one holds.
void CCoZFile::PassRate() {
    ComPtr<IZFile> reader = readers_.Current().As<IZFile>();
    if (!reader) return;
    for (double given = 0; given != rate_;) {
        given = rate_;
        reader->FileRateSet(given);
    }
}

// With a buffer the reader is ahead of what is shown, or has heard of an end: it goes on beside the last frame, and in
// a pause with that frame. False: there is none.
bool CCoZFile::ContinueFromLastFrame() {
    int32_t room = 0;
    if (CDeqActive* buffer = FrameBuffer()) buffer->GetCount(&room);
    if (room <= 0) return false;
    return StandsInPause() ? ShowLastFrameAnew() : GoBesideLastFrame();
}

double CCoZFile::FrameLength() { return FrameDurationFromRate(InputRate(), 400000) / kSecond; }

bool CCoZFile::GoBesideLastFrame() {
    ComPtr<IZFile> reader = readers_.Current().As<IZFile>();
    if (!reader) return false;
    double place = position_ + std::copysign(FrameLength(), rate_) + kMargin;
    if (place < 0) {    // that was the first picture, and below 0 is where play begins
        stretch_.Set(&ShownStretch::onlyEnds, true);
        place = 0;
    }
    reader->FilePosSet(place, 0);
    return true;
}

// As a single picture: behind the pause it would stand for those that high speed left out.
bool CCoZFile::ShowLastFrameAnew() {
    ComPtr<IZFile> reader = readers_.Current().As<IZFile>();
    if (reader) reader->FilePosSet(PlaceForReader(position_ + kMargin), 0);
    return static_cast<bool>(reader);
}

// In another direction what is prepared begins at its other end.
void CCoZFile::PrepareNextAnew() {
    if (!readers_.Other() && !readers_.Incoming() && !programme_.IsInterrupted()) return;
    Turn turn(*this, "FileRateSet");
    if (!turn) return;
    const std::optional<WaitingTarget> next = programme_.Next();
    CueWaiting(readers_.Incoming(), {});
    for (const WaitingTarget& target : programme_.Interrupted()) CueWaiting(readers_.Kept(target.file), target);
    const FileReaders::Target target{next ? next->path : TargetPath(), next ? next->file : Tree().GetPropsNode("file")};
    if (readers_.OtherIsAtStart(target.path))
        readers_.Open(readers_.CurrentIndex() + 1, {.isAhead = true}, &target);
    else if (programme_.IsInterrupted())
        CueWaiting(readers_.Other(), next);
}

// What was interrupted goes on from there, or begins where it does in the present direction.
void CCoZFile::CueWaiting(const ComPtr<IZPacker_I>& reader, const std::optional<WaitingTarget>& target) {
    const auto file = reader.As<IZFile>();
    if (!file) return;
    file->FileRateSet(rate_);
    if (target && target->interruptedAt->position < 0) GetNextItemInOut(reader.Get(), 0, -1, rate_, target->file);
}

// ---- From the output, on the delivering thread ----

// In the range as it is now. Takes no lock: an out point must not be missed because another file is being opened.
CCoZFile::OutPoint CCoZFile::PlaceInRange(const Z_TIME& time, double rate) {
    const double start = ToSeconds(time.rtStartTime), stop = ToSeconds(time.rtEndTime);
    const bool hasRange = fade_ != Fade::BehindRange && !IsTimedByList();
    const FilmRange range = hasRange ? PresentRange() : FilmRange();
    const double in = range.in;
    double out = range.out;
    if (options_->isNetwork.Get()) {    // it only runs forwards, and its reader knows no end
        rate = std::abs(rate);
        if (hasRange && out <= in && programme_.IsInterrupted()) out = std::max(options_->duration.Get(), in + kMargin);
    }
    const bool hasOut = out > in;
    if (hasOut && EndForPictures(in, out) > out) {
        // By such a range a client ends news: they show nothing more, unless they repeat it.
        if (programme_.IsInterrupted() && !ReadOption(Tree(), output_options::kLoop)) return OutPoint::Beyond;
        out = EndForPictures(in, out);
    }

    // A stretch that begins in the frame of the in point shows it, or a range within one frame would show none.
    const bool isBelow = rate < 0 && in > start + kMargin && !(StartsStretch(time.eFFlags) && in < stop - kMargin);
    const bool isLastOfMedia = time.eFFlags & eZFF_Last;
    const bool onlyEnds = stretch_.Get().onlyEnds;
    if (isLastOfMedia &&
        (rate < 0 || !hasOut || onlyEnds || EqualNoCase(Tree().Get("file::out_point.mode", ""), "eof")))
        return isBelow || IsPauseRepeat(time.eFFlags) ? OutPoint::Beyond : OutPoint::Last;
    if (rate > 0 && hasOut)
        return start + kMargin >= out ? OutPoint::Beyond : stop + kMargin >= out ? OutPoint::Last : OutPoint::Inside;
    if (rate < 0) return isBelow ? OutPoint::Beyond : in > start - kMargin ? OutPoint::Last : OutPoint::Inside;
    return OutPoint::Inside;
}

// An end that is just being told needs no other.
bool CCoZFile::NewsAreOver_I(int64_t stood) {
    if (!programme_.IsInterrupted() || ending_ > 0 || stretch_.Get().reached == ShownStretch::Begins) return false;
    const bool isFeed = options_->isNetwork.Get();    // it only runs forwards; a film stands still for its disk
    const double next = position_ + (isFeed ? ToSeconds(stood) + FrameLength() : std::copysign(FrameLength(), rate_));
    Z_TIME time{};
    time.rtStartTime = ToRefTime(next);
    time.rtEndTime = ToRefTime(next + FrameLength());
    return PlaceInRange(time, rate_) == OutPoint::Beyond;
}

bool CCoZFile::IsRelay() { return static_cast<bool>(readers_.Current().As<IZRelay_I>()); }

// Another object's frames are marked as the last where our "duration" ends: that object has more.
void CCoZFile::GoOnBehindDuration(Z_TIME* time) {
    if ((fade_ == Fade::BehindRange || hasSuccessor_) && (time->eFFlags & eZFF_Last) && IsRelay())
        time->eFFlags &= ~(eZFF_Last | eZFF_Pause);
}

bool CCoZFile::HasNewEnd() {
    if (IsTimedByList()) return false;
    RangeEnd end;
    {
        Hold hold(rangeEndLock_);
        end = rangeEnd_;
    }
    GoOnBehindDuration(&end.time);
    return PlaceInRange(end.time, rate_) < end.place;
}

CCoZFile::OutPoint CCoZFile::OutPointCheck(Z_TIME* time, double rate, bool* cameAsLast) {
    frameProgress_ = true;
    // The film has turned round while its last frame was on the way here: more follows that now.
    const bool isReverse = time->eFFlags & eZFF_Reverse;
    if (isReverse != (rate < 0) && !IsStreamTarget()) time->eFFlags &= ~eZFF_Last;
    GoOnBehindDuration(time);
    const double start = ToSeconds(time->rtStartTime);
    const bool isOvertaken = Passage::AnyIsOvertaken();
    if (isOvertaken && !StandsInPause()) return OutPoint::HeldBack;
    const Z_TIME frame = Passage::WholeFrame(*time);
    if (WaitsForFade() || handOver_.HoldsBack(ToSeconds(frame.rtStartTime), ToSeconds(frame.rtEndTime), rate < 0))
        return OutPoint::HeldBack;
    if ((time->eFFlags & eZFF_Last) && cameAsLast) *cameAsLast = !IsRelay();
    OutPoint result = PlaceInRange(frame, rate);
    if (result == OutPoint::Beyond && !Passage::BeginsFrame(*time)) result = OutPoint::Last;    // the rest of it
    const bool onlyEnds = stretch_.Get().onlyEnds;
    if (result == OutPoint::Last && !Passage::EndsFrame(*time) && !onlyEnds) result = OutPoint::Inside;
    if (result != OutPoint::Inside) {
        Hold hold(rangeEndLock_);
        rangeEnd_ = {frame, result};
    }

    if (result != OutPoint::Inside)
        time->eFFlags |= eZFF_Last;
    else
        stretch_.GoesOn();    // also behind its end, as a stream that has come back
    // After a seek the position is where that leads, also while a frame from before it is on its way.
    double before = position_;
    if (result != OutPoint::Beyond && !isOvertaken && !IsDeliveryRecalled())
        position_.compare_exchange_strong(before, start);
    if (result == OutPoint::Last) stretch_.Reaches(ShownStretch::LastGoesOut);
    return result == OutPoint::Last && onlyEnds ? OutPoint::Beyond : result;
}

void CCoZFile::OnHeldBefore(int64_t distance) {
    double before = position_;
    if (!IsDeliveryRecalled()) position_.compare_exchange_strong(before, before - ToSeconds(distance));
}

// Its delivery lasts as long as it is shown. What interrupts the film meanwhile has found it before its end.
void CCoZFile::OnLastFrameOut() {
    stretch_.LastIsOut();
    programme_.LastIsOut(stretch_.Arrived());
}

// The other slot belongs to what waits.
bool CCoZFile::PrepareNext(bool anew) {
    using Present = FileReaders::Present;
    return programme_.HasNext() || coming_.Any() || readers_.PrepareNext(anew ? Present::IsReplaced : Present::Rewinds);
}

// Of the last picture, for a client's new target. Nothing waits for that where the film begins again: it can come
// there.
std::chrono::milliseconds CCoZFile::LongestStand(bool loops) {
    const auto player = FilmPlayer();
    if (loops || (player && player->FilmRepeats_I(Identity()) == S_OK)) return {};
    const std::chrono::milliseconds longest(ReadOption(Tree(), target_options::kReadFileWait, "file"));
    const bool hasOthers = GetInternalReceiver() > 0 || programme_.HasNext();
    return hasOthers ? std::min(longest, usualOpening.load()) : longest;
}

HRESULT CCoZFile::OnEndOfFile(const char16_t* channel, IUnknown* source, int32_t direction, bool cameAsLast) {
    if (direction == 0) return E_INVALIDARG;
    if (!PackerIsCurrentSource_I(source)) return S_FALSE;
    stretch_.Reaches(ShownStretch::LastShown);
    if (WaitsForFade()) return PACKER_E_NOT_NOW;
    watchDog_.Get(*this).TellSignal(QueryFor<IZPacker_I>(source), true);
    AtEnd here(*this);
    if (direction > 0 && LeavesLostFilm()) direction = -1;
    const ComPtr<IZFile> reader = QueryFor<IZFile>(source);
    if (double now = 0; reader && SUCCEEDED(reader->FileInOutGet(nullptr, nullptr, &now)))
        KeepTrueDuration(Tree(), TargetPath(), now);
    TellPluginsOfEnd(source, direction);    // one that fails doesn't hold up what comes next
    Delay().Notify(source, direction);

    // What a client is just opening follows, if it comes soon: then this isn't the end. It has that time once: the film
    // behind what ends here may be at its own end.
    const auto limit = std::chrono::steady_clock::now() + LongestStand(direction > 0);
    auto isOver = [&] { return std::chrono::steady_clock::now() >= limit; };
    bool stands = false;
    while (coming_.AreAwaited() && IsPlaying() && MayDeliver(source) && !isOver()) {
        stands = stretch_.Reaches(ShownStretch::LastStands);
        SleepMillisecond();
    }
    if (stands) stretch_.TakesBack();
    if (stands && isOver()) coming_.AreLate();
    if (!PackerIsCurrentSource_I(source)) return S_FALSE;
    const std::optional<WaitingTarget> next = programme_.Next();
    // A film's own "loop" waits with it: what interrupts it repeats only if it was given one too.
    const bool repeats = direction > 0 && next && next->interruptedAt && next->settings->GetAttribute("loop", nullptr);
    if (next ? !next->interruptedAt : Repeats())
        if (const auto player = FilmPlayer(); player && player->FilmEnds_I(Identity(), !next) == S_OK)
            return EndPlaying(channel, source, cameAsLast);
    if (next && !repeats) {
        const std::string_view how = next->interruptedAt ? "break" : "next";
        FireFileEvent("EOF", how);
        const HRESULT hr = SwitchToNext_Int(source);
        if (hr == S_FALSE) return hr;
        if (SUCCEEDED(hr)) {
            FireFileEvent("start", how);
            return S_OK;
        }
    }
    if (direction < 0 || !readers_.Current()) return EndPlaying(channel, source, cameAsLast);

    FireFileEvent("EOF", "loop");
    const HRESULT hr = repeats || IsStreamTarget() ? E_NOTIMPL : SwitchToNext_Int(source);
    if (hr == S_FALSE) return hr;
    // A stream can't be opened twice, and a file may have gone or open slowly: then the same reader begins again.
    if (FAILED(hr)) RewindReader(source);
    if (IsStreamTarget()) {
        SetStreamTime(position_);
        if (!programme_.IsInterrupted()) TellFilmBegins(true);
    }
    FireFileEvent("start", "loop");
    return S_OK;
}

// An end that finds no receiver waits for the item's next turn, and holds up nothing until then.
bool CCoZFile::PackerIsBusy_I() {
    const bool tellsEnd = ending_ > 0 && endsHere_ != this && !PackerWaitsForReceiver_I();
    return tellsEnd || FileOutput::PackerIsBusy_I();
}

HRESULT CCoZFile::EndPlaying(const char16_t* channel, IUnknown* source, bool cameAsLast) {
    const bool feedsOwner = GetInternalReceiver() != 0;
    // First: who hears of the end may ask at once.
    if (IsDeliveryRecalled() || !stretch_.Reaches(cameAsLast ? ShownStretch::MediaEnded : ShownStretch::Ended))
        return E_ABORT;    // a position has come, or is just coming
    HRESULT hr = OnReceiverEOS(channel, source, feedsOwner && cameAsLast);
    // A position has come instead, or the receiver will hear of it again.
    if (hr == E_ABORT || hr == PACKER_E_NOT_NOW) stretch_.TakesBack();
    if (hr == E_ABORT) return hr;
    const bool follows = programme_.HasNext() || Repeats();
    const bool goesOn = follows || !PackerIsCurrentSource_I(source);    // with what was queued
    if (hr != PLAYLIST_S_IN_TRANSITION && !goesOn && ReadOption(Tree(), player_options::kEofStop)) {
        if (Turn turn(*this, "eof_stop", source); turn) StopPlaying();
        if (!feedsOwner) RewindReader(source);
    }
    FireFileEvent("EOF", "stop");
    const bool isInNextPass = IsTimedByList() && !cameAsLast && stretch_.Arrived() != stretch_.Number();
    return isInNextPass ? S_FALSE : hr;    // which begins with the frame that came behind the range
}

// A stream only goes on, and a film that is lost ends.
bool CCoZFile::Repeats() {
    return ReadOption(Tree(), output_options::kLoop) && !IsStreamTarget() && FilmSupply_I() != FilmSupply::Lost;
}

// On air, in a list that has something else to play.
bool CCoZFile::CanBeLeft() {
    const auto player = FilmPlayer();
    return player && player->FilmCanBeLeft_I(Identity()) == S_OK;
}

// With nothing else to play it stands, and repeats as soon as its disk answers.
bool CCoZFile::LeavesLostFilm() {
    if (!stretch_.Get().isLost) return false;
    const bool canBeLeft = CanBeLeft();
    if (!canBeLeft) stretch_.Set(&ShownStretch::isLost, false);
    return canBeLeft;
}

void CCoZFile::RewindReader(IUnknown* reader) {
    position_ = GetNextItemInOut(reader, Tree().Get("file::in_preroll", 0.0), -1, rate_, Tree().GetPropsNode("file"));
}

}    // namespace nolvaret
