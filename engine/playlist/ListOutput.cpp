#include "playlist/ListOutput.h"

#include <algorithm>

#include "fileobject/OwnFilm.h"
#include "packer/Passage.h"
#include "platform/system/WorkPool.h"
#include "playlist/NestedList.h"
#include "playlist/PlaylistParts.h"

namespace nolvaret {

using Item = ItemList::Item;

namespace {

bool IsRunningList(IUnknown* object) {
    eZState state = eZS_Closed;
    return QueryFor<IZPlaylist>(object) && SUCCEEDED(QueryFor<IZObject>(object)->ObjectStateGet(&state)) &&
           state > eZS_Stopped;
}

// The background doesn't wait for a handler that doesn't return from the step.
bool LetsFramesGo(PlaylistParts& list) {
    return !list.locks.HoldsFrames() || (!list.IsPlaying() && list.locks.IsKeptByClient());
}

}    // namespace

std::optional<int64_t> ListOutput::PlaceOf(IUnknown* source, int64_t frameTime) {
    ListHold hold(List().locks, LockMode::Read, "PlaceOf", [&] { return List().IsOffAir(source); });
    const Item current = hold ? WithoutCommand(List().items.Current()) : Item();
    if (!current) return std::nullopt;
    return current->ItemTimeWithBreaks(frameTime, false) + List().items.LoopTime();
}

void ListOutput::AwaitSwitch(IUnknown* source) {
    TryUntil([&] { return LetsFramesGo(List()); }, [&] { return List().IsOffAir(source); });
}

HRESULT ListOutput::FindEnd(IUnknown* source, bool runsOn, Z_TIME* time, ListEnd* end) {
    auto isOffAir = [&] { return List().IsOffAir(source); };
    if (!TryUntil([&] { return LetsFramesGo(List()); }, isOffAir))
        return PACKER_E_NOT_NOW;    // also the background, when the list starts in the same step
    if (!List().IsPlaying()) return S_OK;
    ListHold hold(List().locks, LockMode::Read, "ProcessFrame_I", isOffAir);
    if (!hold) return PACKER_E_NOT_NOW;
    *end = CheckEnd(source, runsOn, time);
    return S_OK;
}

ListOutput::ListEnd ListOutput::CheckEnd(IUnknown* source, bool runsOn, Z_TIME* time) {
    const Item owner = WithoutCommand(List().items.Current()), playing = ActiveForm(owner);
    if (!playing || !IsSameItem(playing->Identity(), source)) return ListEnd::None;
    if (List().titles.MustFollow(playing, *time)) return ListEnd::BreakFirst;
    // The item was interrupted before that break, and goes on only now.
    const bool begins = Passage::BeginsFrame(*time);    // else the rest of it follows, whatever has come up since
    if (begins && playing == owner && !owner->IsInterrupted() &&
        List().breaks.IsDueBefore(owner, Passage::WholeFrame(*time)))
        return ListEnd::BreakFirst;
    // What comes then is looked at anew: marks may have been moved.
    if ((runsOn || playing->NeedsItemTime() || !HasReceiver()) && List().WaitsForItsTurn()) {
        playing->MarkGap();
        return ListEnd::NotYet;
    }
    if (playing->IsTimedOnAir()) {
        const int64_t stood = HasPictureOf(source) ? TakeStood() : 0;
        if (playing->GetItemInOut(time, stood) && begins)
            return playing->IsLiveItem() ? ListEnd::Item : ListEnd::Stream;
    }
    const int64_t in = PlaybackRate() < 0 ? List().items.InPoint() : 0;
    if (!begins || (List().items.OutPoint() <= 0 && in <= 0) || TakesNoTime(owner, playing)) return ListEnd::None;
    const int64_t start = Passage::WholeFrame(*time).rtStartTime,
                  position = std::max(owner->ItemTimeWithBreaks(start, false), owner->ListOffset());
    if (position < in) return ListEnd::Item;    // backwards a pass ends there
    return List().items.IsBehindOut(position) ? ListEnd::List : ListEnd::None;
}

// What ends, and what is due, leads to a step of the conductor.
HRESULT ListOutput::OnEndOfFile(IUnknown* source, bool endList, bool isMediaEnd) {
    if (FadesOut(source)) return EndFade();
    const Item playing = List().GetPlayingItem();
    // Its sender has hung up, and is called again before the list's turn.
    if (playing && List().WaitsForItsTurn() && playing->NeedsItemTime() && !playing->IsLiveItem()) return S_OK;
    const auto fact = endList ? Conductor::Fact::ListEnd : Conductor::Fact::End;
    const ComPtr<IUnknown> ended(source);
    const bool isList = static_cast<bool>(QueryFor<IZPlaylist>(source));
    // The list finds a stream's end by its next frame, and looks at that again: the range may end later by now.
    const HRESULT later = playing && playing->IsTimedOnAir() ? E_ABORT : PACKER_E_NOT_NOW;
    if (!isList && !endList && !HoldAtEnd(source)) return later;
    const Stretch played(List().GetPlayingOrBackground());
    if (!isList && IsDeliveryRecalled()) return later;    // by a position, which may be counted in that
    const bool hasStopped = isList && !IsRunningList(source);
    auto step = [this, ended, endList, isMediaEnd, isList, hasStopped, played] {
        if (hasStopped && IsRunningList(ended.Get())) return E_ABORT;    // it has begun again since
        const HRESULT hr = GoOnInTransition(ended.Get(), isMediaEnd, List().next.TakeEnd(ended.Get(), endList, played));
        // No frame of a nested list comes any more that a pause could hold.
        if (isList && StandsAtEnd()) List().play.HoldLastPicture(ended.Get(), true);
        return hr;
    };
    if (!isList) return List().conductor.Tell(fact, source, step);
    List().conductor.TellOnly(fact, source, step);
    return S_OK;
}

// This list has no more pictures for the transition that leads away from it, but for what still fades out inside.
HRESULT ListOutput::EndFade() {
    FinishTransition();
    return List().IsPlaying() ? S_OK : PackerDeliverEOS_I(Identity(), 1, true);
}

// What had shown its last picture before a stop or an interruption tells its end without one: then a pause there holds
// that of the list. False: the pause is over, or ends otherwise.
bool ListOutput::HoldAtEnd(IUnknown* source) {
    bool stood = false;
    for (const uint64_t steps = StepsTaken(); StandsAtEnd() && !List().play.HasPictureAtEnd(); SleepMillisecond()) {
        stood = true;
        if (!MayDeliver(source) || IsDeliveryRecalled()) return false;
        if (!HoldLastPicture(source, true) || steps != StepsTaken()) return true;    // a step leads on
    }
    return !stood;
}

// A film does so since the fade began. A nested list can't before its last film has ended.
bool ListOutput::PlaysOnBehindEnd(IUnknown* source) {
    const auto list = QueryFor<IZPlaylist>(source) ? QueryFor<IZOwnFilm_I>(source) : nullptr;
    return list && list->FilmFadesOut_I() == S_OK;
}

void ListOutput::OnOutgoingEnd(IUnknown* source) {
    const std::shared_ptr<ObjectRecord> record = ObjectRecord::Find(QueryFor<IUnknown>(source).Get());
    if (record && record->cue.IsSent()) return;    // it goes on elsewhere
    List().conductor.Tell(Conductor::Fact::OutgoingEnd, source, [this, ended = ComPtr<IUnknown>(source)] {
        return List().next.HasBreaksForStart(ended.Get()) ? S_OK : List().next.PlaylistNext(ended.Get(), false);
    });
}

void ListOutput::StartDueBreaks(IUnknown* source) {
    if (List().titles.MustFollow()) {
        List().conductor.Tell(Conductor::Fact::News, source, [this] {
            List().titles.Follow();
            return S_OK;
        });
        return;
    }
    List().conductor.Tell(Conductor::Fact::BreakDue, source, [this, shown = ComPtr<IUnknown>(source)] {
        List().breaks.StartDueBreaks(shown.Get());
        return S_OK;
    });
}

void ListOutput::ResumeAfterPause_I() {
    const auto goOn = [this] {
        ApiHold api(List().locks, "ResumeAfterPause_I");    // or the next item's first frame might still find the pause
        if (!IsPauseOver()) return S_OK;
        FinishPause(List().play.PlayPendingNext() == PLAYLIST_E_END ? eZS_Stopped : eZS_Running);
        if (api) List().titles.FollowPause();
        return S_OK;
    };
    if (List().play.IsHeldUp())    // by a step that has begun just now
        List().conductor.TellOnly(Conductor::Fact::PauseOver, nullptr, goOn);
    else
        List().conductor.Tell(Conductor::Fact::PauseOver, nullptr, goOn);
}

bool ListOutput::IsBackgroundItem(IUnknown* source) { return IsCurrentItem(List().items.Background(), source); }

void ListOutput::OnStopOver() { List().play.GoOnAfterStop(); }

bool ListOutput::UpdateBreakState(IUnknown* source, const Z_TIME& time) {
    if (!NestedList::FadesOut(List())) return List().breaks.UpdateBreakState(source, time);
    const Item playing = List().GetPlayingItem();    // the film behind its news isn't for that fade
    if ((time.eFFlags & eZFF_Last) && playing && playing->IsInterrupted()) NestedList::StandInFade(List());
    return false;
}

void ListOutput::OnItemHeld(IUnknown* source, const Z_TIME& time) { List().breaks.StandOn(source, time); }

bool ListOutput::StandsAtEnd() { return List().play.StandsAtEnd(); }

bool ListOutput::StandsBefore(IUnknown* source) { return List().play.StandsBefore(source); }

bool ListOutput::IsPauseNeeded_I() {
    return List().play.IsNextOpening() || NestedList::IsHeldByOuter(List()) || List().play.IsHeldUp();
}

bool ListOutput::IsMutedInPause(IUnknown* source) {
    return PlaylistOutput::IsMutedInPause(source) || List().play.IsSilentBehind(source);
}

HRESULT ListOutput::ApplyPlaylistTimecode(IUnknown* source, Z_TIME* time, IZFFrame_I* frame) {
    return FadesOut(source) ? S_OK : List().timecode.ApplyPlaylistTimecode(source, time, frame);
}

void ListOutput::OnRepeated(IUnknown* source) {
    if (const auto film = QueryFor<IZOwnFilm_I>(source)) film->FilmStands_I();
}

// ---- This list fades out ----

HRESULT ListOutput::FadeOut() {
    return ComCall([&] {
        ApiHold api(List().locks, "FadeOut");
        const Item last =
            api && !List().IsPlaying() && List().play.WillRewind() ? WithoutCommand(List().items.Current()) : Item();
        if (!last || last->IsInterrupted() || last->Breaks().IsOver()) return S_FALSE;    // or a break was shown last
        const ComPtr<IUnknown> film = last->InnerObject();
        const bool playsOn = !last->IsPlaylistItem() && last->PlayOnBehindEnd();
        const HRESULT detached = playsOn ? last->DetachItemObject() : E_FAIL;
        const bool isFeed = detached == S_FALSE && last->NeedsItemTime();
        if (detached != S_OK && !isFeed) {
            last->ItemPackerReceiverSet(nullptr, true);
            if (!Transition().IsRunning()) return S_FALSE;
            List().Later({}, [this] { EndFade(); });
            return S_OK;
        }
        fading_ = film;
        PackerCurrentSourceSet_I(0, nullptr, film.Get(), last->Path().c_str());
        return film.As<IZPacker_I>()->PackerReceiverSet_I(Identity(), 0);
    });
}

// The transition is over, or the list on air again.
HRESULT ListOutput::PackerReceiverSet_I(IUnknown* receiver, uint32_t flags) {
    const HRESULT hr = PlaylistOutput::PackerReceiverSet_I(receiver, flags);
    if (!List().IsPlaying()) Transition().TransitionRelease();
    const ComPtr<IUnknown> film = fading_.Exchange(nullptr);
    if (!film) return hr;
    film.As<IZPacker_I>()->PackerReceiverSet_I(nullptr, 1);
    const std::shared_ptr<ObjectRecord> record = ObjectRecord::Find(film.Get());
    if (!record) QueueWork([film] { film.As<IZObject>()->ObjectClose(); });    // this may be one of its threads
    for (const ComPtr<IUnknown>& feed : record ? record->Items() : std::vector<ComPtr<IUnknown>>())
        if (const Item item = CCoZItem::Of(feed.Get()); IsSameObject(item->FindList().Get(), Identity()))
            List().closer.DeactivateLater(item);
    return hr;
}

}    // namespace nolvaret
