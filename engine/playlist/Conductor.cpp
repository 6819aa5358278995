#include "playlist/Conductor.h"

#include <algorithm>
#include <chrono>
#include <utility>

#include "foundation/FrameRuntime.h"
#include "output/OutputFeeder.h"
#include "packer/IZPackerImpl.h"
#include "packer/TargetOptions.h"
#include "platform/system/CallToTheEnd.h"
#include "platform/system/WorkPool.h"
#include "playlist/NestedList.h"
#include "playlist/ObjectLimit.h"
#include "playlist/PlaylistParts.h"
#include "proptree/TypedAccess.h"

namespace nolvaret {

namespace {

constexpr std::chrono::milliseconds kInterval{100};
constexpr std::chrono::milliseconds kStepIsLate{100}, kEndIsLate{200};    // one may just be on its way
constexpr int kTries = 2;
constexpr int kShortestGap = 5;    // ms: a feed that keeps up gives its next picture sooner

// Whose facts this thread takes. While it waits it may repeat a picture, and a pause end with that.
thread_local const Conductor* conducting = nullptr;

bool CanGiveFrames(const Switcher& switcher, const ItemList::Item& playing) {
    const ePlayPhase phase = playing->Phase();
    return switcher.IsOnAir(playing) && (phase == ePP_Running || phase == ePP_Opening);
}

// A nested list tells its end behind the step in which it ends, and a handler may take its time there.
bool IsMovingInside(const ItemList::Item& playing) {
    const NestedList nested(playing);
    return nested && nested->locks.IsStepUnderWay();
}

// The list doesn't end with what is on air.
bool HasMore(PlaylistParts& list) {
    ListHold hold(list.locks, LockMode::Read, "HasMore");
    const ItemList::Item owner = hold ? WithoutCommand(list.items.Current()) : ItemList::Item();
    return owner && (owner->IsInBreak() || list.next.FindFollowing(owner) ||
                     list.next.HasBreaksForStart(owner->InnerObject().Get()));
}

// Where a start goes on: a nested list that was only stopped knows that itself, and may have been moved since.
bool LosesPlace(const ItemList::Item& lost) {
    const NestedList nested(lost);
    const bool isClosed = nested && nested->owner.Output().IsStopping();    // or just being closed
    return !nested || (isClosed && !nested->play.HasNeverPlayed());
}

}    // namespace

HRESULT Conductor::Tell(Fact fact, IUnknown* source, Step step) {
    if (list_.locks.IsInStep() || conducting == this) return step ? step() : GoOn(LosesPlace(list_.GetPlayingItem()));
    const std::shared_ptr<Shared> shared = shared_;
    const std::shared_ptr<Entry> entry = Put(fact, source, std::move(step));
    Hold hold(shared->lock);
    while (!entry->answer) {
        shared->answered.wait_for(hold, std::chrono::milliseconds(1));
        if (entry->answer) break;
        const bool isKept = !IsOwnThread() && list_.locks.IsKeptByClient();
        if (IsDeliveryAwaited() || isKept || list_.owner.Output().IsStopping())
            return entry->isConfirmed ? S_OK : E_ABORT;
    }
    return *entry->answer;
}

void Conductor::TellOnly(Fact fact, IUnknown* source, Step step) { Put(fact, source, std::move(step)); }

std::shared_ptr<Conductor::Entry> Conductor::Put(Fact fact, IUnknown* source, Step step) {
    const bool isPause = fact == Fact::PauseOver;    // over once, whatever plays by now
    const Stretch stretch(isPause ? nullptr : list_.GetPlayingOrBackground());
    auto isKnown = [&](const std::shared_ptr<Entry>& known) {
        return known && !isPause && known->fact == fact && known->stretch == stretch &&
               IsSameObject(known->source.Get(), source);
    };
    Hold hold(shared_->lock);
    if (isKnown(shared_->taken)) return shared_->taken;
    for (const std::shared_ptr<Entry>& known : shared_->facts)
        if (isKnown(known)) return known;
    auto entry = std::make_shared<Entry>(Entry{fact, ComPtr<IUnknown>(source), stretch, std::move(step)});
    if (!shared_->runs) QueueWork(list_.UnlessGone([this] { Run(); }));    // may throw: then nothing was told
    shared_->runs = true;
    shared_->facts.push_back(entry);
    return entry;
}

void Conductor::Run() {
    conducting = this;
    HRESULT answer = S_OK;
    while (const std::shared_ptr<Entry> entry = shared_->TakeNext(answer))
        answer = ComCall([&] { return Take(*entry); });
    conducting = nullptr;
}

HRESULT Conductor::Take(const Entry& entry) {
    const ItemList::Item current = list_.items.Current();
    auto isOver = [&] {    // not by a pause, which holds the picture that is repeated
        return entry.stretch.IsOver() || list_.items.Current() != current || !list_.IsPlaying() ||
               list_.owner.Output().IsStopping();
    };
    // Never inside a step: clients go on calling.
    const ItemList::Item lost = entry.fact == Fact::Silence && !isOver() ? list_.GetPlayingItem() : ItemList::Item();
    const bool losesPlace = lost && LosesPlace(lost);    // before it is opened
    const bool returns = lost && MayComeBack(lost) && list_.standBy.OpenAgain(lost, isOver);
    // A pause that comes just then holds the picture on air until the next one is there. It doesn't end by silence.
    const bool isAtEnd =
        entry.fact == Fact::End || (entry.fact == Fact::Silence && list_.owner.ListState() == eZS_Running);
    if ((isAtEnd || entry.fact == Fact::BreakDue) && !returns && !isOver()) list_.standBy.WaitForTurn(isOver, isAtEnd);
    if ((isAtEnd || entry.fact == Fact::ListEnd) && !returns) list_.standBy.WaitForMove(isOver);
    // The fade out of a nested list shows only what is on air there. What follows waits for its next turn.
    const bool leadsOn =
        entry.fact == Fact::BreakDue || ((entry.fact == Fact::End || entry.fact == Fact::ListEnd) && HasMore(list_));
    if (leadsOn && list_.IsPlaying() && NestedList::Rests(list_)) {
        NestedList::StandInFade(list_);
        if (!TryUntil([this] { return !NestedList::Rests(list_); }, isOver)) return E_ABORT;
    }
    if (!entry.stretch.IsOver()) return entry.step ? entry.step() : GoOn(losesPlace);
    // A sender that this has waited for is back where it was. The looks would find that only later.
    const ItemList::Item back = isAtEnd && list_.IsPlaying() ? list_.GetPlayingItem() : ItemList::Item();
    if (back && back->PlaysOtherObject() && back->Phase() == ePP_Running && !list_.switcher.IsOnAir(back))
        TellOnly(Fact::Silence, back->InnerObject().Get());
    return E_ABORT;
}

void Conductor::Confirm() {
    Hold hold(shared_->lock);
    if (shared_->taken) shared_->taken->isConfirmed = true;
}

void Conductor::Forget() {
    std::deque<std::shared_ptr<Entry>> lapsed;    // last references go with the lock free
    Hold hold(shared_->lock);
    std::swap(lapsed, shared_->facts);
    for (const std::shared_ptr<Entry>& entry : lapsed) entry->answer = E_ABORT;
    shared_->answered.notify_all();
}

// Also answers the fact that was taken before.
std::shared_ptr<Conductor::Entry> Conductor::Shared::TakeNext(HRESULT answer) {
    std::shared_ptr<Entry> before;
    Hold hold(lock);
    if ((before = std::exchange(taken, nullptr))) {
        before->answer = answer;
        answered.notify_all();
    }
    runs = !facts.empty();
    if (!runs) return nullptr;
    taken = facts.front();
    facts.pop_front();
    return taken;
}

// ---- What nobody tells ----

// One look after the other, however long each takes: they compare what they find.
void Conductor::Watch() {
    if (watches_.exchange(true)) return;
    WatchFrames(std::chrono::steady_clock::now() + kInterval);
}

// Until the next look. A frame that is missing at its time can't wait for that.
void Conductor::WatchFrames(std::chrono::steady_clock::time_point look) {
    CallToTheEnd([&] {    // or nobody would look any more
        using std::chrono::milliseconds;
        const milliseconds rest = std::chrono::ceil<milliseconds>(look - std::chrono::steady_clock::now());
        const ItemList::Item playing = list_.GetPlayingItem();
        const milliseconds left = playing ? list_.owner.Output().MissesFrameIn(playing->InnerObject().Get()) : rest;
        if (playing && left <= milliseconds(0) && MayBridge(playing)) Bridge(playing, true);
        if (rest <= milliseconds(0))
            list_.Later({}, [this] { LookAndWatch(); });
        else
            list_.Later(left > milliseconds(0) ? std::min(left, rest) : rest, [this, look] { WatchFrames(look); });
        return S_OK;
    });
}

// No step is under way that brings the next frame.
bool Conductor::MayBridge(const ItemList::Item& playing) {
    if (playing->IsCommand() || !list_.IsPlaying() || list_.WaitsForItsTurn() || IsMovingInside(playing)) return false;
    Hold hold(shared_->lock);
    return !shared_->runs;
}

void Conductor::LookAndWatch() {
    const auto look = [this] {
        if (list_.IsPlaying())
            Look();
        else if (ShowsBackground())
            LookAtBackground();
        list_.background.TryAgain();
        if (list_.IsPlaying()) list_.play.ReviewFirst(list_.WaitsForItsTurn());
        if (list_.IsPlaying() && list_.WaitsForItsTurn()) LookAtFeedOffAir();
        if (list_.IsPlaying()) list_.next.ReviewNext();
        if (list_.IsPlaying()) list_.lengths.FollowGrowth();
        if (list_.IsPlaying()) list_.breaks.Review();
        if (list_.IsPlaying()) list_.titles.Review();
        if (list_.IsPlaying() || list_.play.WillGoOn()) list_.starter.OpenNextAgain();
        return S_OK;
    };
    ComCall(look);    // memory that runs out costs this look, and not the next one
    watches_ = false;
    if (list_.IsPlaying() || list_.play.WillGoOn() || ShowsBackground() || list_.background.LacksBars()) Watch();
}

void Conductor::Look() {
    const ItemList::Item playing = list_.GetPlayingItem();
    const bool pausesOnCommand = playing && playing->IsCommand() && list_.owner.ListState() == eZS_Paused;
    bool isBusy = !playing || pausesOnCommand || !list_.IsPlaying() || list_.WaitsForItsTurn();
    {
        Hold hold(shared_->lock);
        isBusy |= shared_->runs;
    }
    if (!isBusy) {
        const Lull lull = LookForLull(playing);
        BridgeSilence(playing);
        if (lull.isQuiet) StartBreaksInSilence(playing);
        isBusy = IsMovingInside(playing);
        if (!isBusy && lull.Stands()) LeaveLostSource(playing, lull);
    }
    if (!isBusy) LeaveSkippedList(playing);
    if (isBusy || CanGiveFrames(list_.switcher, playing)) {
        stuck_ = {};
        return;
    }
    const Stretch stretch(playing);
    const auto now = Lull::Clock::now();
    if (stuck_.stretch != stretch) stuck_ = {stretch, now};
    if (now - stuck_.since >= (playing->Phase() == ePP_Ended ? kEndIsLate : kStepIsLate))
        TellOnly(Fact::Silence, playing->InnerObject().Get());
}

bool Conductor::ShowsBackground() { return list_.owner.ListState() == eZS_Stopped && list_.items.Background(); }

// Its last picture stands until its disk answers or its sender is back. If it is lost before that is there, bars stand
// in for it, or the film before the stop would stay on air.
void Conductor::LookAtBackground() {
    const ItemList::Item background = list_.items.Background();
    if (!background) return;
    LookForLull(background);
    BridgeSilence(background);
    const auto isShown = [&] { return ShowsBackground() && list_.items.Background() == background; };
    const auto isLost = [&, &output = list_.owner.Output()] {
        const bool stands = output.HasPictureOf(background->InnerObject().Get()) && !output.Transition().IsRunning();
        return !stands && list_.outlook.IsLostOffAir(background);
    };
    if (isLost()) {
        ApiHold api(list_.locks, "LookAtBackground");
        if (api && isShown() && isLost()) list_.background.PutInPlace();
    } else if (Outlook::IsRemote(background) && list_.starter.OpenBackgroundAgain(background)) {
        Reconnect(background, isShown);
    }
}

// This list plays something off air, whose sender may have hung up and been called again.
void Conductor::LookAtFeedOffAir() {
    const ItemList::Item feed = list_.GetPlayingItem();
    if (feed && Outlook::IsRemote(feed) && list_.outlook.ReadinessOf(feed) == Readiness::Ready)
        Reconnect(feed, [&] { return list_.IsPlaying() && list_.GetPlayingItem() == feed; });
}

// What was opened anew.
void Conductor::Reconnect(const ItemList::Item& item, const std::function<bool()>& isShown) {
    if (list_.switcher.IsOnAir(item)) return;
    ApiHold api(list_.locks, "Reconnect");
    if (api && isShown() && !list_.owner.Output().IsStopping() && !list_.switcher.IsOnAir(item))
        list_.switcher.Reconnect(item);
}

Lull Conductor::LookForLull(const ItemList::Item& playing) {
    const uint64_t pictures = list_.owner.Output().Pictures();
    const bool isQuiet = IsQuiet(playing);
    Hold hold(lullLock_);
    lull_.Look(Lull::Clock::now(), playing.Get(), pictures, isQuiet);
    return lull_;
}

bool Conductor::IsSilent() const { return LastLull().Stands(); }

Lull Conductor::LastLull() const {
    Hold hold(lullLock_);
    return lull_;
}

bool Conductor::IsQuiet(const ItemList::Item& shown) {
    const eZState state = list_.owner.ListState();    // behind an end a pause has its own pictures
    return (state == eZS_Running || state == eZS_Stopped || (state == eZS_Paused && !list_.play.StandsAtEnd())) &&
           list_.GetPlayingOrBackground() == shown && !list_.owner.Output().IsGivenFrame();
}

// What is on air may give nothing for a while: its disk hangs, its decoder is being replaced, a feed fills its buffer.
// The last picture goes out again until it does, unless the output repeats it by itself. A feed that is sent more
// slowly than it plays has such a gap behind each picture.
void Conductor::BridgeSilence(const ItemList::Item& playing) {
    if (const bool isSilent = IsSilent(); isSilent || Outlook::AwaitsPacket(playing)) Bridge(playing, isSilent);
}

void Conductor::Bridge(const ItemList::Item& playing, bool isSilent) {
    if (list_.owner.Output().GetInternalReceiver() > 0) return;    // the list around this one knows what was shown last
    if (GetNodeAttribute(list_.owner.Tree().GetStatisticsNode(), "active_frc", 0) == OutputFeeder::Steady) return;
    if (!QueryFor<IZContainer_I>(list_.owner.Identity())->IsClocked_I() || bridges_.exchange(true)) return;
    list_.Later({}, [this, playing, isSilent]() mutable {
        const ComPtr<IUnknown> source = playing->InnerObject();
        while (std::exchange(isSilent, false) || AwaitGap(playing))
            list_.owner.Output().BridgeWhile(
                source.Get(), [this, playing] { return IsQuiet(playing); },
                LimitOf(source.Get(), target_options::kReadFileWait));
        bridges_ = false;
    });
}

// False: the feed keeps up, or isn't on air any more.
bool Conductor::AwaitGap(const ItemList::Item& playing) {
    const auto end = std::chrono::steady_clock::now() + kInterval;
    for (int gap = 0; std::chrono::steady_clock::now() < end && !list_.owner.Output().IsStopping();
         SleepMillisecond()) {
        gap = IsQuiet(playing) && Outlook::AwaitsPacket(playing) ? gap + 1 : 0;
        if (gap > kShortestGap) return true;
    }
    return false;
}

// Behind news an item may have to be called again, and has no frame yet before which its breaks could come.
void Conductor::StartBreaksInSilence(const ItemList::Item& playing) {
    if (list_.owner.ListState() != eZS_Running || playing != list_.items.Current()) return;
    const FilmState film = playing->Film();
    if ((film.isInterrupted && !film.isAwaited) || !list_.breaks.FindDue(playing)) return;
    const ComPtr<IUnknown> source = playing->InnerObject();
    TellOnly(Fact::BreakDue, source.Get(), [this, source] {
        list_.breaks.StartDueBreaks(source.Get());
        return S_OK;
    });
}

// What a network or another object sends may stay away, and a disk may give nothing more. After the time that one of
// its reads has, the list goes on without it, if it has something else to play. Else a feed connects anew as long as it
// may, and a film waits for its disk. A feed that has a range ends on time, and so do news that a client ends. Of one
// that fell silent while something else interrupted it, its reader knows the time.
void Conductor::LeaveLostSource(const ItemList::Item& playing, const Lull& lull) {
    const int64_t stood = list_.owner.Output().CountStood();
    if (list_.owner.ListState() != eZS_Running) return;
    const bool isOver = playing->IsOverAfter(stood);
    if (!isOver && !list_.outlook.HasSubstitute(playing)) return;
    const ComPtr<IUnknown> source = playing->InnerObject();
    const ItemList::Item feed = NestedList::SourceOf(playing);
    const bool isFilm = !Outlook::IsRemote(playing);    // whose reader tells when it is lost
    const bool hasStood = lull.LostFor() >= LimitOf(feed->InnerObject().Get(), target_options::kReadUrlWait);
    if (!isOver && !isFilm && !hasStood && !Outlook::IsSilentTooLong(feed)) return;
    TellOnly(Fact::End, source.Get(), [this, playing, source, pictures = lull.pictures] {
        const bool isBack = list_.owner.Output().Pictures() != pictures || !IsQuiet(playing);
        if (isBack) return E_ABORT;
        if (playing->GoesOnBehindItsEnd(true)) return S_OK;    // what this interrupts comes first
        const HRESULT hr = list_.next.TakeEnd(source.Get(), false, Stretch(playing));
        if (list_.play.StandsAtEnd()) list_.play.HoldLastPicture(source.Get(), true);    // the source sends none
        return hr;
    });
}

// It plays to its end, but nobody waits for a start time inside it.
void Conductor::LeaveSkippedList(const ItemList::Item& playing) {
    const NestedList nested(playing);
    if (!nested || !playing->IsSkipped() || !nested.Waits() || list_.owner.ListState() != eZS_Running) return;
    TellOnly(Fact::End, playing->InnerObject().Get(),
             [this, playing] { return list_.next.TakeEnd(playing->InnerObject().Get(), false, Stretch(playing)); });
}

void Conductor::EndSilence() {
    if (list_.owner.ListState() != eZS_Running || ListLocks::IsInAnyStep()) return;
    const ItemList::Item playing = list_.GetPlayingItem();
    if (!playing || playing->IsCommand() || list_.switcher.IsOnAir(playing)) return;
    Tell(Fact::Silence, playing->InnerObject().Get());
}

// Brings back what is on air, or goes on without it. S_FALSE: frames come.
HRESULT Conductor::GoOn(bool losesPlace) {
    ApiHold api(list_.locks, "Conductor");
    const ItemList::Item playing = list_.GetPlayingItem();
    if (!api || !playing || !list_.IsPlaying() || list_.owner.Output().IsStopping() ||
        CanGiveFrames(list_.switcher, playing))
        return S_FALSE;
    if (playing->IsCommand()) return list_.play.SetPlayState_I(-1);
    const ComPtr<IUnknown> source = playing->InnerObject();
    if (BringBack(playing, losesPlace)) return S_OK;
    // A step has put it on air while it was still being opened.
    const ItemOpening::State opening = playing->Record()->opening.Get();
    if (opening.EndedInVain() && !list_.owner.Output().HasPictureOf(source.Get()))
        list_.failures.ReportOpenFailure(playing, opening.result);
    const bool runs = list_.owner.ListState() == eZS_Running;
    const HRESULT hr = runs ? list_.next.TakeEnd(source.Get(), false, Stretch(playing)) : S_OK;
    // Here nobody sends the pictures that a pause consists of.
    if (list_.owner.ListState() == eZS_Paused) list_.play.HoldLastPicture(source.Get(), false);
    return hr;
}

// Twice in a stretch: a close has two parts, and the first time may fall between them.
bool Conductor::MayComeBack(const ItemList::Item& playing) {
    if (Stretch(playing) != return_.stretch) return_.tries = 0;
    const Readiness readiness = list_.outlook.ReadinessOf(playing);
    return return_.tries < kTries && playing->Phase() != ePP_Ended && !list_.play.StandsAtEnd() &&
           readiness != Readiness::Nothing && readiness != Readiness::Missing && list_.starter.LeaveToOthers(playing);
}

// It has been opened before this step.
bool Conductor::BringBack(const ItemList::Item& playing, bool losesPlace) {
    if (!MayComeBack(playing) || list_.outlook.ReadinessOf(playing) != Readiness::Ready) return false;
    ++return_.tries;
    double position = ToSeconds(playing->Position());
    // A pause shows its picture again.
    if (list_.owner.ListState() == eZS_Running && list_.owner.Output().HasPictureOf(playing->InnerObject().Get()))
        position = Switcher::BehindLastPicture(playing, list_.owner.PlaybackRate()).value_or(position);
    list_.locks.HoldFrames();    // or some would go out before the position, and again behind it
    if (FAILED(playing->ItemFilePlayStart())) return false;
    if (losesPlace) playing->ReturnTo(position);
    return_.stretch = Stretch(playing);
    return SUCCEEDED(list_.switcher.Reconnect(playing));
}

}    // namespace nolvaret
