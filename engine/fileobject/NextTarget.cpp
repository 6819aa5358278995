// What plays behind the present target: it opens ahead of its turn, and what can't be opened is passed over.
#include <algorithm>
#include <chrono>

#include "exchange/SenderEnd.h"
#include "fileobject/FileTurn.h"
#include "fileobject/PlayRangeEnd.h"
#include "fileobject/WatchDog.h"
#include "packer/TargetOptions.h"
#include "platform/system/WorkPool.h"
#include "proptree/OptionAccess.h"
#include "proptree/TypedAccess.h"
#include "readers/OpenTargets.h"
#include "readers/ServerLaunch.h"

namespace nolvaret {

using XMLParse::XMLNodePtr;

namespace {

using Clock = std::chrono::steady_clock;
using Present = FileReaders::Present;

constexpr ptrdiff_t kMostOpen = 4;                      // of what was interrupted, besides the object's own film
constexpr std::chrono::seconds kLongestFill{3};         // of a stream's buffer, before its first picture
constexpr std::chrono::milliseconds kCallAgain{500};    // a sender that hasn't answered

std::chrono::milliseconds LongestStandBefore(const std::optional<WaitingTarget>& target) {
    using namespace target_options;
    return std::chrono::milliseconds(target ? ReadOption(target->file, kReadFileWait) : kReadFileWait.declared);
}

}    // namespace

// In a turn. What waits behind the present target already stays open. `isQueued`: it begins at its start, unless a
// client has queued another one since.
void CCoZFile::PutBehind(WaitingTarget present, bool isQueued) {
    const std::optional<WaitingTarget> next = programme_.Next();
    if (!isQueued || programme_.IsInterrupted()) {
        if (next) readers_.KeepOther(next->file);
        programme_.Interrupt(std::move(present));
    } else if (!next) {
        present.interruptedAt.reset();
        programme_.Queue(std::move(present));
    }
}

// In a turn. Of what was interrupted the last few stay open, and the object's own film: their disk or sender may not
// answer later.
void CCoZFile::CloseUnneeded() {
    const std::vector<WaitingTarget> waiting = programme_.Interrupted();
    Readers left = readers_.TakeKept([&](const FileReaders::OpenReader& kept) {
        const auto target = std::ranges::find(waiting, kept.options, &WaitingTarget::file);
        if (target == waiting.end()) return false;
        const bool isNeeded = target - waiting.begin() < kMostOpen || target + 1 == waiting.end();
        if (!isNeeded) KeepPlace(*target, kept.reader);
        return isNeeded;
    });
    if (!left.empty()) CloseLater(std::move(left));
}

// What is closed opens anew, behind the last picture that it has shown.
void CCoZFile::KeepPlace(const WaitingTarget& target, const ComPtr<IZPacker_I>& reader) {
    double position = -1;
    if (!target.interruptedAt->shown.IsShown()) ReadNextPosition(reader.Get(), &position);
    if (position >= 0) programme_.SetPlace(target, position);
}

// Opens it, unless that is under way.
std::optional<WaitingTarget> CCoZFile::OpenNext(const std::shared_ptr<TargetOpening>& failed) {
    const auto fresh = std::make_shared<TargetOpening>();
    fresh->hasHung = failed && failed->result == Z_E_TIMEOUT;
    std::optional<WaitingTarget> next = programme_.Open(fresh, failed);
    if (next && next->opening == fresh)
        QueueWork([this, self = ComPtr<IUnknown>(Identity()), fresh, target = *next]() mutable {
            fresh->result = ComCall([&] {
                ReadStubOf(target);
                programme_.SetStub(target, target.stub);
                return OpenWaiting(target);
            });
            fresh->isDone = true;
            const bool hasFailed = FAILED(fresh->result) && fresh->result != E_ABORT;
            if (hasFailed && IsRemoteTarget(target.path)) CallAgainLater(fresh);
        });
    return next;
}

void CCoZFile::PrepareAhead() {
    if (const std::optional<WaitingTarget> next = programme_.Next(); next && !next->opensLate) OpenNext();
}

// What others send may be there again before its turn.
void CCoZFile::CallAgainLater(const std::shared_ptr<TargetOpening>& failed) {
    QueueWorkAfter(kCallAgain, [self = WeakPtr(this), failed] {
        ComCall([&] {
            const ComPtr<CCoZFile> file = self.Lock();
            if (file && file->IsPlaying()) file->OpenNext(failed);
            return S_OK;
        });
    });
}

// What waits has lost its server, or its sender has hung up.
void CCoZFile::OpenAgainLater(const ComPtr<IZPacker_I>& lost) {
    QueueWork([this, self = ComPtr<IUnknown>(Identity()), lost] {
        Turn turn(*this, "OpenAgain");
        if (!turn || !IsPlaying() || readers_.Other() != lost) return;
        if (!WatchDog::IsBroken(lost)) CloseOtherLater();    // else the opening asks it where it goes on
        PrepareAhead();
    });
}

HRESULT CCoZFile::OpenWaiting(const WaitingTarget& target) {
    const int32_t index = readers_.CurrentIndex() + 1;
    if (const auto next = programme_.Next(); !next || next->file != target.file) return E_ABORT;    // interrupted again
    const auto place = target.interruptedAt;
    const FileReaders::How how{.present = !place                   ? Present::GoesOnAtStart
                                          : place->shown.IsShown() ? Present::Rewinds    // ends with its last frame
                                                                   : Present::GoesOn,
                               .position = place ? place->position : -1,    // also if its server has died
                               .least = eZS_Paused,
                               .isAhead = true};
    const FileReaders::Target waiting{target.path, target.file};
    const HRESULT hr = readers_.Open(index, how, &waiting);
    return hr == Z_E_TIMEOUT && index <= readers_.CurrentIndex() ? E_ABORT : hr;    // that slot plays by now
}

// `ended`: the reader that is at its end, and whose thread this is. Else a step of its list wants `only` this target,
// or what news interrupt that can't be opened. S_FALSE: something else has changed what plays.
HRESULT CCoZFile::SwitchToNext_Int(IUnknown* ended, XMLNodePtr only) {
    auto isOver = [&] { return !IsPlaying() || (ended ? !MayDeliver(ended) : MustNotWait()); };
    for (;;) {
        const std::optional<WaitingTarget> next = OpenNext();
        const auto limit = Clock::now() + LongestStandBefore(next);
        auto isLate = [&] {
            const TargetOpening& opening = *next->opening;
            if (!ended) return Clock::now() > opening.begin + usualOpening.load();    // a healthy disk needs no longer
            // A list has something else to show by then.
            return GetInternalReceiver() > 0 && (opening.hasHung || Clock::now() > limit);
        };
        while (next && !next->opening->isDone && !isOver() && !isLate()) SleepMillisecond();
        Turn turn = ended ? Turn(*this, "SwitchToNext_Int", ended) : Turn(*this, "SwitchToNext_Int");
        if (!turn || isOver()) return S_FALSE;
        if (only && !(next && next->file == only)) return S_FALSE;
        if (!programme_.IsNext(next)) continue;
        if (!next)    // a short film may be over before its next pass is open
            return readers_.OtherIsAtStart(TargetPath()) ? GoToNextPass() : E_NOTIMPL;
        const HRESULT opened = next->opening->Result();
        if (opened == E_ABORT) continue;
        if (SUCCEEDED(opened)) return GoToNext(*programme_.Next());
        const bool isNews = programme_.Interrupted().size() > 1;
        if ((ended || isNews) && LeaveOut(*next)) {
            if (only) only = programme_.Next()->file;
            continue;
        }
        if (!ended) programme_.ForgetOpening();    // the client may try again
        return opened;
    }
}

// In a turn, while it plays.
HRESULT CCoZFile::GoToNext(const WaitingTarget& next) {
    const double position = next.interruptedAt ? next.interruptedAt->position : -1;
    const bool leavesFeed = IsRemoteTarget(TargetPath());
    const HRESULT changed = ChangeReader(position >= 0 ? position : BeginningOf(next.file), &next);
    if (const auto player = next.interruptedAt ? nullptr : FilmPlayer()) player->FilmChanged_I(Identity());
    if (leavesFeed) CloseOtherLater();    // it would keep its port from others
    PrepareAhead();
    return changed;
}

// In a turn. It can't be opened, and the present target is over. True: what it interrupts comes in its place. The
// object's own film stays that, for its next turn. One that others send has no reader until its list has called it
// again.
bool CCoZFile::LeaveOut(const WaitingTarget& target) {
    CloseOtherLater();
    const std::optional<WaitingTarget> own = programme_.Own();
    if (!own || own->file != target.file) {
        programme_.LeaveOut(target);
        return own.has_value();
    }
    if (IsRemoteTarget(target.path)) readers_.NextIndex();
    MakePresent(target);
    ApplyTarget(target);
    return false;
}

// The present target couldn't be opened: the one that it interrupts opens in its place, or in a list the queued one.
// False: nothing waits.
bool CCoZFile::LeaveOutPresent(HRESULT why) {
    Turn turn(*this, "LeaveOutPresent");
    const std::optional<WaitingTarget> next = programme_.Next();
    if (!turn || IsPlaying() || !next || !(next->interruptedAt || FeedsList())) return false;
    WaitingTarget lost = PresentTarget(next->settings);
    lost.interruptedAt.reset();
    programme_.Lose({.target = std::move(lost), .why = why, .isFilm = !next->interruptedAt});
    pendingIn_ = next->interruptedAt ? next->interruptedAt->position : -1;
    MakePresent(*next);
    ApplyTarget(*next);
    return true;
}

// In a turn, without a reader. A list closes its film before that was on air: the next opening tries them first.
void CCoZFile::TakeLostBack() {
    const std::vector<LostTarget> back = programme_.TakeLost();
    if (GetInternalReceiver() <= 0) return;
    for (auto lost = back.rbegin(); lost != back.rend(); ++lost) {
        PutBehind(PresentTarget(lost->target.settings), lost->isFilm);
        MakePresent(lost->target);
        ApplyTarget(lost->target);
    }
}

void CCoZFile::FilmPrepare_I(const std::function<bool()>& isWanted) {
    ComCall([&] {
        if (Turn turn(*this, "FilmPrepare"); turn && IsPlaying() && programme_.Own())
            programme_.EndInterruptions();
        else
            return S_FALSE;
        programme_.ForgetOpening();    // it may have failed
        const std::optional<WaitingTarget> film = OpenNext();
        AwaitWhile([&] { return film && !film->opening->isDone && isWanted(); });
        const bool fills = film && IsRemoteTarget(film->path);
        AwaitWhile([&] { return fills && !FileReaders::HasPicture(readers_.Other().Get()) && isWanted(); },
                   kLongestFill);
        return S_OK;
    });
}

// Ends early when it must not go on.
void CCoZFile::AwaitWhile(const std::function<bool()>& lasts, std::chrono::milliseconds longest) {
    const auto begin = Clock::now();
    while (lasts() && IsPlaying() && !MustNotWait() && Clock::now() - begin < longest) SleepMillisecond();
}

void CCoZFile::NextPrepare_I(const std::function<bool()>& isWanted) {
    ComCall([&] {
        const std::optional<WaitingTarget> next = OpenNext();
        AwaitWhile([&] { return next && !next->opening->isDone && isWanted(); }, LongestStandBefore(next));
        return S_OK;
    });
}

HRESULT CCoZFile::FilmNext_I(bool isLost) {
    return ComCall([&] {
        const bool hasEnded = Phase() == ePP_Ended;
        const std::string left = TargetName();
        const std::optional<WaitingTarget> next = programme_.Next();
        if (!(hasEnded || isLost) || !(next || Repeats())) return S_FALSE;
        const HRESULT hr = SwitchToNext_Int(nullptr, next ? next->file : nullptr);
        if (next && hr != S_OK) return hr;
        if (hr != S_OK) FilePosSet(-1, 0);    // the next pass isn't open yet
        const std::string_view how = !next ? "loop" : next->interruptedAt ? "break" : "next";
        if (next && !hasEnded) FireEvent(left, "EOF", how, Identity(), FiresAtOnce());
        FireFileEvent("start", how);
        return S_OK;
    });
}

HRESULT CCoZFile::FilmResume_I(int32_t isCalledOff) {
    return ComCall([&] {
        std::string left;
        if (const HRESULT hr = ResumeFilm(isCalledOff, &left); hr != S_OK || left.empty()) return hr;
        FireEvent(left, "EOF", "break", Identity(), FiresAtOnce());
        FireFileEvent("start", "break");
        return S_OK;
    });
}

// `left`: what it takes over from, if the object plays.
HRESULT CCoZFile::ResumeFilm(bool isCalledOff, std::string* left) {
    std::optional<WaitingTarget> film;
    {
        Turn turn(*this, "ResumeFilm");
        if (!turn) return Z_E_LOCK_GIVEN_UP;
        if (isCalledOff) programme_.TakeLost();
        film = programme_.Own();
        if (film && isCalledOff && film->interruptedAt->position < 0) {    // then it has begun
            programme_.EndInterruptions();
            programme_.SetPlace(*film, BeginningOf(film->file));
            film = programme_.Own();
        }
        const bool isOnAir = IsPlaying() && IsOnAir();    // else it begins with what interrupts it before its turn
        if (!film || (film->interruptedAt->position < 0 && (departure_.Get().isOver || !isOnAir))) return S_FALSE;
        if (IsPlaying() && !readers_.Waiting(film->file)) {    // no step waits for that here
            if (isOnAir)
                return film->opening && FAILED(film->opening->Result()) ? film->opening->Result() : Z_E_TIMEOUT;
            StopPlaying();    // the next start opens it
            CloseOtherLater();
        }
        if (!IsPlaying()) {
            if (const ComPtr<IZPacker_I> left = readers_.TakeCurrent()) CloseReader(left.Get());
            EndInterruption();
            ShowStubOf(*film);
            return S_OK;
        }
        programme_.EndInterruptions();
        *left = TargetName();
    }
    return SwitchToNext_Int(nullptr, film->file);
}

// Without a reader: the next opening finds the film as its target.
void CCoZFile::EndInterruption() {
    const std::optional<WaitingTarget> own = programme_.Own();
    if (!own || own->interruptedAt->position < 0) return;
    programme_.EndInterruptions();
    const WaitingTarget film = *programme_.Own();
    MakePresent(film);
    ApplyTarget(film);
}

void CCoZFile::NewsEnd_I() {
    departure_.Leaves();
    // In a step of its list, which doesn't wait for their disk.
    if (coming_.OpensNews()) CloseLater({readers_.TakeOpening(FileReaders::kIncoming)});
}

void CCoZFile::FilmLeft_I(int32_t isOver) {
    if (isOver) {
        departure_.SetOver(true);
        // News that came before the film's first picture belong to the turn that is over.
        if (const auto film = programme_.Own(); film && film->interruptedAt->position < 0)
            programme_.SetPlace(*film, BeginningOf(film->file));
    }
    NewsEnd_I();
    EndSender(*this);
}

void CCoZFile::FilmReturns_I() {
    departure_.SetOver(false);
    const std::optional<WaitingTarget> film = programme_.Own();
    if (!film) return;
    programme_.SetPlace(*film,
                        {.position = RangeOf(film->file).Last(rate_), .shown = {.reached = ShownStretch::Ended}});
}

HRESULT CCoZFile::NewsFirst_I(double position) {
    return ComCall([&] {
        Turn turn(*this, "NewsFirst");    // what takes over has found the film at its end, or finds it before its start
        departure_.SetOver(true);
        const std::optional<WaitingTarget> film = turn ? programme_.Own() : std::nullopt;
        if (!film || !(film->interruptedAt->shown.HasEnded() || film->interruptedAt->position < 0)) return S_FALSE;
        programme_.SetPlace(*film, {.position = position});
        if (const ComPtr<IZPacker_I> reader = readers_.Waiting(film->file))
            GetNextItemInOut(reader.Get(), 0, position, rate_, film->file);
        return S_OK;
    });
}

}    // namespace nolvaret
