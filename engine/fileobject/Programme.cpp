/*
 * Keeps the order of targets around the one that plays, under one lock, and hands out copies so
 * that callers work on them without it. In `waiting_` the interrupted targets stand in front, the
 * latest first, and what is queued stands behind them; `interruptedAt` alone tells the two kinds
 * apart. A target is recognised by the pointer to its node "file", not by its path, so a copy
 * still finds its original later. If that has gone in the meantime, the setters do nothing.
 */
#include "fileobject/Programme.h"

#include <algorithm>
#include <utility>

#include "fileobject/FilmOptions.h"
#include "fileobject/SavedPaths.h"
#include "proptree/Merge.h"

namespace nolvaret {
namespace {

bool WaitsForTurn(const WaitingTarget& target) { return !target.interruptedAt; }

std::string NameOf(const std::string& path, const std::string& given) {
    // The comparisons come first, so the path is worked out only for a name that differs from it.
    return given != path && !given.empty() && WholePath(given) == path ? given : path;
}

auto Has(const WaitingTarget& target) {
    return [file = target.file](const LostTarget& lost) { return lost.target.file == file; };
}

}    // namespace

std::string PlayedTarget::Name() const { return NameOf(path, given); }
std::string WaitingTarget::Name() const { return NameOf(path, given); }

PlayedTarget Programme::Present() const {
    Hold hold(lock_);
    return present_;
}

void Programme::SetWhole(bool isWhole) {
    Hold hold(lock_);
    present_.isWhole = isWhole;
}

void Programme::ShowStub(std::shared_ptr<StubPicture> stub) {
    Hold hold(lock_);
    // After the swap the parameter holds the old stub and outlives `hold`, so that reference is
    // let go outside the lock.
    present_.stub.swap(stub);
}

std::string Programme::Name(FilmTarget which) const {
    Hold hold(lock_);
    if (which == FilmTarget::Next && !waiting_.empty()) return waiting_.front().Name();
    const std::optional<WaitingTarget> own = which == FilmTarget::Own ? FindOwn() : std::nullopt;
    return own ? own->Name() : present_.Name();
}

std::optional<WaitingTarget> Programme::Next() const {
    Hold hold(lock_);
    return waiting_.empty() ? std::nullopt : std::optional(waiting_.front());
}

std::optional<WaitingTarget> Programme::Own() const {
    Hold hold(lock_);
    return FindOwn();
}

// The own film stands just before the first queued target. With A and B interrupted and C queued,
// that is index 2, and the film is B. If nothing is queued it is the last one; if the first one is
// queued, or the list is empty, nothing is interrupted.
std::optional<WaitingTarget> Programme::FindOwn() const {
    const auto queued = std::ranges::find_if(waiting_, WaitsForTurn);
    return queued == waiting_.begin() ? std::nullopt : std::optional(*std::prev(queued));
}

bool Programme::IsInterrupted() const {
    Hold hold(lock_);
    return !waiting_.empty() && !WaitsForTurn(waiting_.front());
}

Programme::FilmPlace Programme::FindFilm() const {
    Hold hold(lock_);
    FilmPlace place{.interrupted = std::ranges::find_if(waiting_, WaitsForTurn) - waiting_.begin(),
                    .hasNext = !waiting_.empty()};
    if (place.interrupted == 0) return place;
    // A count of 2 means index 1. Everything before the first queued target has `interruptedAt`,
    // so the next line may read it.
    const WaitingTarget& film = waiting_[static_cast<size_t>(place.interrupted) - 1];
    place.position = film.interruptedAt->position;
    place.options = film.file;
    return place;
}

bool Programme::HasNext() const {
    Hold hold(lock_);
    return !waiting_.empty();
}

bool Programme::IsNext(const std::optional<WaitingTarget>& target) const {
    Hold hold(lock_);
    return waiting_.empty() ? !target : target && target->file == waiting_.front().file;
}

std::optional<WaitingTarget> Programme::Open(const std::shared_ptr<TargetOpening>& fresh,
                                             const std::shared_ptr<TargetOpening>& failed) {
    Hold hold(lock_);
    if (waiting_.empty()) return std::nullopt;
    std::shared_ptr<TargetOpening>& last = waiting_.front().opening;
    // With `failed`, only the caller whose failed opening is still the last one replaces it, so
    // two callers can't both renew it. Otherwise a finished opening gives way, unless it ended
    // with Z_E_TIMEOUT. The caller can tell by the returned opening whether its own was taken.
    if (failed ? last == failed : !last || (last->isDone && last->result != Z_E_TIMEOUT)) last = fresh;
    return waiting_.front();
}

void Programme::ForgetOpening() {
    Hold hold(lock_);
    // One that is under way stays, or a second would begin beside it.
    if (!waiting_.empty() && waiting_.front().opening && waiting_.front().opening->isDone)
        waiting_.front().opening.reset();
}

std::vector<WaitingTarget> Programme::Interrupted() const {
    Hold hold(lock_);
    return {waiting_.begin(), std::ranges::find_if(waiting_, WaitsForTurn)};
}

// `present` needs its `interruptedAt`: without it, it would count as queued, and FindOwn would
// stop before it.
void Programme::Interrupt(WaitingTarget present) {
    Hold hold(lock_);
    if (!waiting_.empty()) waiting_.front().opening.reset();    // its turn has gone for now
    waiting_.insert(waiting_.begin(), std::move(present));
}

void Programme::ReplaceEnded(WaitingTarget present) {
    Hold hold(lock_);
    // It goes in only to be dropped at once, since DropFirst hands its settings on to the target
    // behind it.
    waiting_.insert(waiting_.begin(), std::move(present));
    DropFirst();
}

void Programme::Queue(WaitingTarget target) {
    Hold hold(lock_);
    if (!waiting_.empty() && WaitsForTurn(waiting_.back())) waiting_.pop_back();
    waiting_.push_back(std::move(target));
}

void Programme::SetPlace(const WaitingTarget& target, double position) {
    Hold hold(lock_);
    // Only for an interrupted target, as a queued one has no place to write to. The overload below
    // sets the whole place instead.
    if (WaitingTarget* const waits = Find(target)) waits->interruptedAt->position = position;
}

void Programme::SetPlace(const WaitingTarget& target, const WaitingTarget::Place& place) {
    Hold hold(lock_);
    if (WaitingTarget* const waits = Find(target)) waits->interruptedAt = place;
}

// The pointer holds only under the lock and until the list changes.
WaitingTarget* Programme::Find(const WaitingTarget& target) {
    const auto found = std::ranges::find(waiting_, target.file, &WaitingTarget::file);
    return found != waiting_.end() ? &*found : nullptr;
}

void Programme::SetStub(const WaitingTarget& target, std::shared_ptr<StubPicture> stub) {
    Hold hold(lock_);
    if (WaitingTarget* const waits = Find(target)) waits->stub = std::move(stub);
}

void Programme::MarkRenewed(const WaitingTarget& target) {
    Hold hold(lock_);
    if (WaitingTarget* const waits = Find(target)) waits->isRenewed = true;
}

void Programme::LastIsOut(uint64_t stretch) {
    Hold hold(lock_);
    for (WaitingTarget& target : waiting_) {
        ShownStretch* const shown = target.interruptedAt ? &target.interruptedAt->shown : nullptr;
        // Other states stay as they are, so a stretch whose last picture wasn't on its way isn't
        // marked as shown.
        if (shown && shown->number == stretch && shown->reached == ShownStretch::LastGoesOut)
            shown->reached = ShownStretch::LastShown;
    }
}

void Programme::Take(const WaitingTarget& target) {
    Hold hold(lock_);
    // The number goes up even for the same path, and `isWhole` starts as false again, since it was
    // said of the target before.
    present_ = {.path = target.path, .given = target.given, .number = present_.number + 1, .stub = target.stub};
    if (!waiting_.empty() && waiting_.front().file == target.file) waiting_.erase(waiting_.begin());
    std::erase_if(lost_, Has(target));
}

void Programme::LeaveOut(const WaitingTarget& target) {
    Hold hold(lock_);
    // If something else has come to the front since, nothing is dropped.
    if (!waiting_.empty() && waiting_.front().file == target.file) DropFirst();
}

void Programme::EndInterruptions() {
    // With A and B interrupted and C queued, A goes and B stays, because C behind it waits for its
    // turn.
    Hold hold(lock_);
    while (waiting_.size() > 1 && !WaitsForTurn(waiting_[1])) DropFirst();
}

// Each has kept only what its own interruption has changed: the one behind it brings back the rest.
void Programme::DropFirst() {
    // A queued target was never interrupted and has nothing to bring back, so it takes over no
    // settings. The list must not be empty here.
    if (waiting_.size() > 1 && !WaitsForTurn(waiting_[1])) {
        // A new node, because copies given out earlier share the old one. The older values go in
        // first and win: x=1 behind and x=2, y=3 in front give x=1, y=3.
        const XMLParse::XMLNodePtr settings = XMLParse::CreateNode("file");
        XMLParse::MergeNodes(waiting_[1].settings, settings, false, eZUT_Update);
        XMLParse::MergeAttributes(waiting_[0].settings, settings, eZUT_AddNew, kOfTheObject);
        waiting_[1].settings = settings;
    }
    waiting_.erase(waiting_.begin());
}

std::optional<WaitingTarget> Programme::TakeQueued() {
    Hold hold(lock_);
    // Queued targets stand at the end, so a look at the last one is enough.
    if (waiting_.empty() || !WaitsForTurn(waiting_.back())) return std::nullopt;
    std::optional<WaitingTarget> queued = std::move(waiting_.back());
    queued->opening.reset();
    waiting_.pop_back();
    return queued;
}

// The present target stays, and so does its number, from which Take counts on.
void Programme::Clear() {
    Hold hold(lock_);
    waiting_.clear();
    lost_.clear();
}

void Programme::Lose(LostTarget lost) {
    Hold hold(lock_);
    lost_.push_back(std::move(lost));
}

std::vector<LostTarget> Programme::Lost() const {
    Hold hold(lock_);
    return lost_;
}

std::optional<LostTarget> Programme::FindLost(const WaitingTarget& target) const {
    Hold hold(lock_);
    const auto lost = std::ranges::find_if(lost_, Has(target));
    return lost == lost_.end() ? std::nullopt : std::optional(*lost);
}

void Programme::KeepTried(const WaitingTarget& target, const std::optional<FileStamp>& file) {
    Hold hold(lock_);
    if (const auto lost = std::ranges::find_if(lost_, Has(target)); lost != lost_.end()) lost->tried = file;
}

std::vector<LostTarget> Programme::TakeLost() {
    Hold hold(lock_);
    // Read and emptied under one lock, so a target lost in between can't vanish untold.
    return std::exchange(lost_, {});
}

std::optional<WaitingTarget> Programme::OwnOrLost() const {
    Hold hold(lock_);
    // A lost film goes first, since what was queued behind it may be standing in for it and would
    // pass for the own film.
    const auto film = std::ranges::find(lost_, true, &LostTarget::isFilm);
    return film != lost_.end() ? film->target : FindOwn();
}

}    // namespace nolvaret
