#include "playlist/Switcher.h"

#include <nolvaret/Text.h>

#include <cmath>

#include "fileobject/OwnFilm.h"
#include "fileobject/PlayRangeEnd.h"
#include "foundation/FrameRuntime.h"
#include "playlist/ListOptions.h"
#include "playlist/NestedList.h"
#include "playlist/PlaylistParts.h"

namespace nolvaret {

using Item = ItemList::Item;

namespace {

constexpr double kStandsStill = 0.1;    // below this playback rate

// As the background an object repeats that an item plays once.
void RepeatShared(const Item& item, bool repeats) {
    ComPtr<IZContainer_I> list;
    item->ContainerGet_I(list.Put());
    if (!list && item->Record()->Items().size() > 1)
        PropsSetAny(item->InnerObject().Get(), "loop", repeats ? "true" : "false");
}

// A client has closed its film under the break, and that would begin anew.
void GoBehindLastPicture(CCoZItem& item, double playbackRate) {
    const NestedList nested(&item);
    if (item.IsInterrupted() || (nested && nested->play.HasNeverPlayed())) return;
    if (const std::optional<double> next = Switcher::BehindLastPicture(&item, playbackRate)) item.ItemFilePosSet(*next);
}

// What comes on air stands at its start, and a "switch" handler may move that. What lies behind it is passed over
// anyway.
class CuedFilm {
public:
    explicit CuedFilm(const Item& to) : film_(to && !to->IsCommand() ? ActiveForm(to) : Item()) {
        if (!film_ || film_->IsPlaylistItem() || film_->NeedsItemTime() || !film_->Record()->cue.IsAtStart())
            film_.Reset();
        else
            range_ = film_->Range();
    }
    bool BeginsEarlier(const Item& entering, double playbackRate) const {
        if (!film_ || film_ != entering) return false;
        const PlayRange::Values now = film_->Range();
        return playbackRate < 0 ? now.out > range_.out : now.in < range_.in;
    }

private:
    Item film_;
    PlayRange::Values range_{};
};

}    // namespace

std::optional<double> Switcher::BehindLastPicture(const Item& item, double playbackRate) {
    const double rate = NestedList::SourceOf(item)->Range().inputRate;
    if (rate <= 0) return std::nullopt;
    return ToSeconds(item->Position()) + std::copysign(1 / rate, playbackRate) + kMargin;
}

HRESULT Switcher::SwitchWithTransition(const Item& from, const Item& to, SwitchMode mode, double position,
                                       const std::function<bool()>& leadsElsewhere) {
    const History::Moment begin = list_.history.Note(History::Switched);
    const auto isOver = [&] { return list_.history.Has(History::Switched, begin); };    // a handler has switched again
    list_.locks.HoldFrames();
    list_.titles.Leave();
    if (isOver()) return S_FALSE;
    if (to && !to->IsCommand()) list_.starter.KeepStarted(ActiveForm(to));
    const CuedFilm cued(to);
    const Item leaving = ActiveForm(from);
    if (leaving) from->SetActive(nullptr);
    const std::string leavingPath = leaving ? ToUtf8(leaving->Path()) : "";    // a transition takes its news along
    TransitionSlot& slot = list_.owner.Output().Transition();
    const Item passedOver = std::exchange(passedOver_, nullptr);
    if (passedOver) list_.locks.ReleaseLater(passedOver->Identity());
    const bool mixes = BeginTransition(passedOver ? passedOver : leaving, to, mode);
    // A nested list has ended, and the one around it may fade out with this mix.
    const bool keepsMix = !to && slot.IsRunning() && list_.owner.ListState() == eZS_Stopped && list_.play.HasEnded() &&
                          list_.owner.Output().GetInternalReceiver() > 0;
    if (!mixes && !keepsMix) slot.TransitionRelease();
    if (leaving && !passedOver) {
        if (!mixes) Disconnect(leaving, keepsMix);
        RepeatShared(leaving, false);
        FireSwitch(leaving, leavingPath, "from");
        if (isOver()) return S_FALSE;
        if (leadsElsewhere && leadsElsewhere()) {
            passedOver_ = to;
            return S_FALSE;
        }
    }
    if (!to) {
        if (leaving) list_.owner.Output().PackerSourceAbort_I(leaving->InnerObject().Get());
        if (!keepsMix) list_.owner.Output().EndStretch();
        list_.owner.Output().ForgetLastPicture();
        return S_OK;
    }
    if (to->IsCommand()) return S_OK;

    const Item entering = ActiveForm(to);
    auto sharesWithLeaving = [&](const Item& item) {
        return leaving && IsSameItem(leaving->Identity(), item->Identity());
    };
    if (entering != to && sharesWithLeaving(to)) {    // and waits under its break for what follows that
        if (mixes) list_.owner.Output().FreezeForTransition(leaving->InnerObject().Get());
        const BreakList::PlayPoint behind = to->Breaks().BehindPlaying(list_.owner.PlaybackRate() > 0);
        list_.starter.Restart(to, ToSeconds(behind.inItem));
    } else if (entering != to && !FadesOut(to)) {
        Disconnect(to);
    }
    if (entering != leaving) {
        if (sharesWithLeaving(entering)) list_.starter.Restart(entering, position);
        PassFormats(entering);
    }
    FireSwitch(entering, ToUtf8(entering->Path()), "to");
    if (isOver()) return S_FALSE;
    if (cued.BeginsEarlier(entering, list_.owner.PlaybackRate()))
        entering->CueToStart(list_.Rate(), list_.items.TimeBeforeOut(entering));
    if (mode == SwitchMode::Return && entering->Phase() == ePP_Closed)
        GoBehindLastPicture(*entering.Get(), list_.owner.PlaybackRate());
    if (to->PlayPosition() == 0) to->StartTime().BeginFor(list_.scheduler.StartMoment(to.Get()));
    const HRESULT hr = Enter(entering);
    if (FAILED(hr))
        slot.TransitionRelease();
    else if (list_.owner.ListState() == eZS_Running)
        list_.scheduler.PassTo(to.Get());
    return hr;
}

// False: the switch is a cut.
bool Switcher::BeginTransition(const Item& leaving, const Item& to, SwitchMode mode) {
    PropertyTree& options = list_.owner.Tree();
    const bool standsStill = std::abs(list_.owner.PlaybackRate()) < kStandsStill;
    if (!to || to->IsCommand() ||
        (mode == SwitchMode::Position && (standsStill || !ReadOption(options, list_options::kSetPosTransition))))
        return false;
    const Item entering = ActiveForm(to), source = leaving ? leaving : to, background = list_.items.Background();
    // A handler of the switch to an item may send the list on before that item is connected.
    const bool isThere = IsOnAir(source) || list_.owner.Output().Transition().IsToBringIn(source->InnerObject().Get());
    if (IsSameItem(source->Identity(), entering->Identity()) || !isThere) return false;
    const bool fromBackground = source == background, toBackground = to == background;
    if ((fromBackground || toBackground) && !ReadOption(options, list_options::kBackgroundTransition)) return false;

    // What goes on later from where it is keeps its object: the background, an item under its break or before a stop.
    const bool goesOn = fromBackground || source == to || mode == SwitchMode::Stop;
    const std::shared_ptr<ObjectRecord> record = source->Record();
    TransitionSlot::Begin how{
        .keepOutgoing = goesOn || source->IsPlaylistItem(),
        .outgoingFirst = mode == SwitchMode::Return || toBackground || (leaving && entering != to)};
    const bool returns = goesOn && !fromBackground && source->Phase() != ePP_Ended;
    const ComPtr<IUnknown> object = source->InnerObject();
    const auto nested = source->IsPlaylistItem() ? object.As<IZOwnFilm_I>() : nullptr;
    if (returns)
        how.onFirstOutgoing = [record, nested](int64_t time, int64_t inFilm) {
            record->cue.LeaveAt(inFilm);
            if (nested) nested->FilmLeavesHere_I(time);
        };
    TransitionSlot& slot = list_.owner.Output().Transition();
    // The list stops at the start of an item, or without it: that would be seen only in its fade.
    if (toBackground && !slot.IsRunning() && !list_.owner.Output().HasPictureOf(object.Get())) return false;
    if (slot.TransitionBegin(*source.Get(), *entering.Get(), std::move(how)) != S_OK) return false;
    record->cue.MarkOffAir();
    if (list_.conductor.IsSilent()) list_.owner.Output().StandInTransition(object.Get());
    // It has been sent to where it goes on behind its break.
    if (source == to && mode == SwitchMode::Position) list_.owner.Output().FreezeForTransition(object.Get());
    auto goBack = [this, source, mode] {
        const bool isLeft = mode == SwitchMode::Stop && list_.next.GoOnBehindFade(false);
        if (!isLeft) source->GoBack();
    };
    if (returns) slot.AfterTransitionFrom(object.Get(), list_.UnlessGone(goBack));
    return true;
}

bool Switcher::IsOnAir(const Item& item) const {
    const ComPtr<IUnknown> receiver = item->ItemPackerReceiverGet();
    return receiver && IsSameObject(receiver.Get(), list_.owner.Identity()) &&
           list_.owner.Output().PackerIsCurrentSource_I(item->InnerObject().Get());
}

HRESULT Switcher::Reconnect(const Item& playing) {
    list_.locks.HoldFrames();
    playing->ItemPackerReceiverSet(nullptr);
    PassFormats(playing);
    return Enter(playing);
}

bool Switcher::FadesOut(const Item& item) const {
    return list_.owner.Output().Transition().TransitionHasItem(item->InnerObject().Get()) !=
           TransitionSlot::Outgoing::None;
}

bool Switcher::SendBehindFade(const Item& item, double position) {
    const bool isAtEnd = position < 0 && item->RateIn(list_.Rate()) < 0;    // which the list's out point may limit
    if (list_.IsPlaying() || isAtEnd || !FadesOut(item)) return false;
    return item->SendTo(position < 0 ? ToSeconds(item->Range().in) : position);
}

void Switcher::Drop(const Item& item) {
    const Item leaving = ActiveForm(item);
    item->SetActive(nullptr);
    if (!list_.owner.Output().PackerSourceAbort_I(leaving->InnerObject().Get())) return;
    list_.owner.Output().Transition().TransitionRelease();
    Disconnect(leaving);
    RepeatShared(leaving, false);
}

void Switcher::Disconnect(const Item& item, bool quietly) {
    const ComPtr<IUnknown> receiver = item->ItemPackerReceiverGet();
    if (receiver && !IsSameObject(receiver.Get(), list_.owner.Identity())) return;    // another list plays it by now
    item->ItemPackerReceiverSet(nullptr, quietly);
    item->Record()->cue.MarkOffAir();
}

void Switcher::PassFormats(const Item& item) {
    const Z_AV_PROPS wanted = list_.owner.Output().Formats().GetSlot(eZFT_Convert);
    item->FormatVideoSet(eZFT_Convert, &wanted.vidProps);
    item->FormatAudioSet(eZFT_Convert, &wanted.audProps);
}

HRESULT Switcher::Enter(const Item& item) {
    list_.play.Enter(item);
    list_.owner.Output().PackerCurrentSourceSet_I(0, nullptr, item->InnerObject().Get(), item->Path().c_str());
    item->GoBack();
    item->Record()->cue.MarkOnAir();
    item->Record()->lastOnAir.AssignQI(item->Identity());
    RepeatShared(item, true);
    // A start that finds nothing to play has no programme for those who play us by name.
    if (item != list_.items.Background()) {
        list_.owner.Output().ProgrammeSetOver_I(false);
        if (!list_.play.StandsBefore(item->Identity())) list_.play.PassOverTo(nullptr);
    }
    const int64_t position = item->Position();
    const HRESULT hr = item->ItemPackerReceiverSet(list_.owner.Identity());
    if (FAILED(hr)) return hr;
    list_.titles.Enter(item, position);    // its frames wait for the end of the step
    return S_OK;                           // also if a command had put it on air already
}

void Switcher::FireSwitch(const Item& item, std::string_view path, std::string_view param) {
    list_.owner.FireListEvent(path, "switch", param, item->Identity());
}

}    // namespace nolvaret
