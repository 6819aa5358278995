// How the file object starts, pauses and stops, and what can be expected of it.
#include <algorithm>
#include <chrono>
#include <cmath>
#include <future>

#include "audio/ZExtAudioImpl.h"
#include "fileobject/FileTurn.h"
#include "fileobject/PlayRangeEnd.h"
#include "fileobject/WatchDog.h"
#include "foundation/CallAside.h"
#include "foundation/ValueText.h"
#include "framework/HeardEvent.h"
#include "output/OutputOptions.h"
#include "packer/ReaderHost.h"
#include "platform/system/WorkPool.h"
#include "proptree/OptionAccess.h"
#include "proptree/TypedAccess.h"

namespace nolvaret {

namespace {

using Clock = std::chrono::steady_clock;

constexpr Clock::time_point kNever;
constexpr std::chrono::seconds kLongestHandler{1};    // that a list waits for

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

FilmState CCoZFile::FilmState_I() {
    const Programme::FilmPlace film = programme_.FindFilm();
    const ShownStretch shown = stretch_.Get();
    return {.isInterrupted = film.interrupted > 0,
            .position = film.options ? std::max(film.position, GetNodeAttribute(film.options, "in", 0.0)) : 0,
            .isAwaited = shown.IsShown() && film.interrupted == 1,
            .endsAgain = shown.endsAgain,
            .hasNext = film.hasNext,
            .isChanging = coming_.Any(),
            .isTold = HasToldStart(),
            .shift = filmShift_};
}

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

HRESULT CCoZFile::FilmWaitsAt_I(double position) {
    const ComPtr<IZPacker_I> reader = readers_.Current();
    const bool isThere = reader && IsPlaying() && !IsOnAir() && !programme_.IsInterrupted() &&
                         stretch_.Get().reached == ShownStretch::Begins && position_ == ClampPosition(position);
    if (!isThere) return E_FAIL;
    // The film's last one has already left the buffer, and waits here.
    return reader->PackerIsBusy_I() || FileReaders::HasPicture(reader.Get()) ? S_OK : S_FALSE;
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
    if (std::isnan(seconds)) return E_INVALIDARG;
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
    tellsSince_ = Clock::now();
    ComCall([&] {
        FireFileEvent("start", {});
        return S_OK;
    });
    tellsSince_ = kNever;
}

bool CCoZFile::HasToldStart() {
    const Clock::time_point since = tellsSince_;
    const bool hangs = since != kNever && Clock::now() - since > kLongestHandler;
    return hangs || HeardEvent::IsHere(Identity(), "start", std::string_view());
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
    if (std::isnan(seconds)) return E_INVALIDARG;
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

}    // namespace nolvaret
