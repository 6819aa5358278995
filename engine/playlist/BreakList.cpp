/*
 * Keeps the breaks of an item sorted by key, a media time, and tells which are due as its frames
 * go by. A window runs from the cursor, where the search starts, to a reach; Find looks in it for
 * breaks not yet passed. UpdateBreakState and IsDueBefore move it with the frames, FindDueBreak
 * reads what is due, and Pass or Await moves the cursor behind that. Awaited breaks are tracked by
 * a flag instead. Add and SetTime leave ranges and play positions to a later ResortBreak. Helpers
 * that take no lock, such as Find, Insert and Recount, need it held by their caller.
 */
#include "playlist/BreakList.h"

#include <algorithm>
#include <cstdlib>
#include <iterator>
#include <limits>
#include <utility>

#include "foundation/FrameFlags.h"
#include "playlist/CCoZItem.h"

namespace nolvaret {
namespace {

// Breaks of one time get keys that lie 1 apart. Keys as close as this are of one time.
constexpr int64_t kSameTime = 1000;
constexpr int64_t kFirst = std::numeric_limits<int64_t>::min(), kLast = std::numeric_limits<int64_t>::max();
constexpr double kFarthest = 1e9;    // seconds: no sum of such times overflows

int64_t FarEnd(bool forward) { return forward ? kLast : kFirst; }

}    // namespace

// A reach at either end takes in everything that is left. An empty window that merely lies at an
// end, as MoveTo makes for a cursor of kFirst, doesn't count.
bool BreakList::Window::HasAll() const { return reach != cursor && (reach == kFirst || reach == kLast); }

BreakList::BreakList() = default;

BreakList::~BreakList() = default;

// ---- The entries ----

std::vector<BreakList::Entry> BreakList::Entries() const {
    Hold hold(lock_);
    return entries_;
}

int32_t BreakList::Count() const {
    Hold hold(lock_);
    return static_cast<int32_t>(entries_.size());
}

int64_t BreakList::Duration() const {
    Hold hold(lock_);
    return TimeOfAll();
}

std::optional<BreakList::Entry> BreakList::BreakAtIndex(int32_t index) const {
    Hold hold(lock_);
    // A negative index counts from the back and stops at the first entry: of three, -1 gives 2 and
    // -5 gives 0.
    const int64_t count = std::ssize(entries_), at = index < 0 ? std::max<int64_t>(count + index, 0) : index;
    return at < count ? std::optional(entries_[at]) : std::nullopt;
}

// Negative seconds count back from the end of the range, others on from its start, and the result
// is held within both. With a range of 0 to 60 s, -2 gives 58 s and 70 gives 60 s.
int64_t BreakList::KeyOf(double seconds) const {
    const int64_t time = ToRefTime(std::clamp(seconds, -kFarthest, kFarthest));
    return std::max(std::min((seconds < 0 ? range_.end : range_.start) + time, range_.end), range_.start);
}

// Puts the entry behind all that share its time, so that these keep the order in which they came
// and no two keys are equal. With 5000 and 5001 there, another for 5000 steps over both and gets
// 5002.
void BreakList::Insert(Entry entry) {
    const int64_t key = KeyOf(entry.seconds);
    auto at = std::ranges::lower_bound(entries_, key, {}, &Entry::key);
    for (entry.key = key; at != entries_.end() && at->key <= std::max(entry.key, key + kSameTime); ++at)
        entry.key = at->key + 1;
    entries_.insert(at, std::move(entry));
}

BreakList::Moment BreakList::Now() const {
    Hold hold(lock_);
    return {pass_, forward_, window_ ? std::optional(window_->cursor) : std::nullopt};
}

bool BreakList::Add(Item item, double seconds, const Moment& asked, bool isStopped) {
    Entry entry{.seconds = seconds, .isCommand = item->IsCommand(), .hasClockTime = item->HasClockTime()};
    entry.item = item;
    Hold hold(lock_);
    const int64_t key = KeyOf(seconds);
    // Forward a key from the cursor on is ahead, backwards one below it. If 12 s was asked for
    // with the cursor at 10 s, and that has come to 13 s by now, the break is late and awaited, so
    // it isn't lost. It is refused if that pass is over, or if it is late and isStopped is set.
    const bool wasAhead = asked.cursor && asked.isForward == forward_ && (key < *asked.cursor) != forward_;
    entry.isLate = wasAhead && window_ && (key < window_->cursor) == forward_;
    if (wasAhead && (asked.pass != pass_ || (entry.isLate && isStopped))) return false;
    entry.isAwaited = entry.isLate;
    Insert(std::move(entry));
    return true;
}

bool BreakList::SetTime(int32_t index, double seconds) {
    Hold hold(lock_);
    const int64_t count = std::ssize(entries_), at = index < 0 ? std::max<int64_t>(count + index, 0) : index;
    if (at >= count) return false;
    Entry entry = std::move(entries_[at]);
    entries_.erase(entries_.begin() + at);
    entry.seconds = seconds;
    entry.isAwaited = entry.isLate = false;
    const bool isBehind = window_ && (KeyOf(seconds) < window_->cursor) == forward_;
    entry.wasPassed &= isBehind || entry.item == playing_.item;    // else it was moved to play again
    Insert(std::move(entry));
    return true;
}

HRESULT BreakList::Remove(IUnknown* identity, std::vector<Item>* removed) {
    auto isIt = [identity](const Item& item) { return (item ? item->Identity() : nullptr) == identity; };
    Hold hold(lock_);
    if (entries_.empty()) return Z_E_EMPTY;
    if (isIt(playing_.item)) return Z_E_BUSY;
    const auto found = std::ranges::find_if(entries_, isIt, &Entry::item);
    if (found == entries_.end()) return Z_E_NO_ENTRY;
    // Handed to the caller, so that the last reference to an item isn't dropped here under the
    // lock.
    removed->push_back(std::move(found->item));
    entries_.erase(found);
    Recount();
    return S_OK;
}

HRESULT BreakList::RemoveRun(int32_t index, int32_t extraCount, std::vector<Item>* removed) {
    Hold hold(lock_);
    const int64_t count = std::ssize(entries_), at = index < 0 ? count + index : index;
    if (count == 0) return Z_E_EMPTY;
    if (std::abs(int64_t{index}) >= count) return Z_E_INDEX;
    // extraCount widens the run from the index, on when positive and back when negative, cut at
    // both ends of the list. Of five entries, index 3 takes 1 to 3 with -2, and 3 to 4 with 4.
    const int64_t last = std::min(at + std::max(extraCount, 0), count - 1);
    for (int64_t i = std::max<int64_t>(at + std::min(extraCount, 0), 0); i <= last; ++i)
        if (entries_[i].item != playing_.item) removed->push_back(std::exchange(entries_[i].item, nullptr));
    std::erase_if(entries_, [](const Entry& entry) { return !entry.item; });
    Recount();
    return S_OK;
}

std::vector<BreakList::Item> BreakList::RemoveAll(bool onlyPlaced) {
    std::vector<Item> removed;
    Hold hold(lock_);
    // Unlike Remove and RemoveRun this doesn't spare the break that plays; playing_ has a copy of
    // its entry.
    for (Entry& entry : entries_)
        if (!onlyPlaced || !entry.hasClockTime) removed.push_back(std::exchange(entry.item, nullptr));
    std::erase_if(entries_, [](const Entry& entry) { return !entry.item; });
    Recount();
    return removed;
}

void BreakList::ResortBreak(const Range& range, const std::vector<Entry>& lengths) {
    Hold hold(lock_);
    range_ = range;
    if (expected_ && range.out > range.in) expected_ = std::clamp(*expected_, range.in, range.out);    // it moves there
    std::optional<Window> before = window_;
    const int64_t shift = std::exchange(unsorted_, 0);
    // FollowShift has moved the window already but not the keys. To tell what was ahead before,
    // the old keys need the cursor without that shift.
    if (before) before->cursor -= shift;
    const auto isAhead = [forward = forward_](int64_t key, const Window& window) {
        return (key < window.cursor) != forward;
    };
    // Where the item stands behind its new end, it stands just before the breaks there: all that were to come.
    const int64_t end = forward_ ? range.out - 1 : range.in + kSameTime;
    auto isBehindEnd = [&range, forward = forward_](int64_t place) {
        return range.out > range.in && (forward ? place > range.out + kSameTime : place < range.in);
    };
    if (window_ && isBehindEnd(window_->cursor)) window_ = {end, window_->HasAll() ? window_->reach : end};
    if (isBehindEnd(playing_.key)) playing_.key = end;
    std::vector<Entry> moved;
    for (size_t i = 0; Entry & entry : entries_) {
        if (i < lengths.size() &&
            lengths[i].item == entry.item) {    // else a change has come between, and another call follows
            entry.duration = lengths[i].duration;
            entry.hasClockTime = lengths[i].hasClockTime;
            if (entry.clockTime != lengths[i].clockTime)
                entry.isAwaited = entry.isLate = false;    // it was due at the old one
            entry.clockTime = lengths[i].clockTime;
        }
        const int64_t key = KeyOf(entry.seconds);
        // Breaks that share a time have keys a little off it: 5003 for 5000 is no move and keeps
        // its place. Those that did move are inserted only after the loop, which compares the
        // entries with `lengths` place by place.
        const bool hasMoved = std::abs(entry.key - key) > kSameTime;
        // Its time has moved behind the item before it came: it comes late, unless its time moves ahead again.
        if ((hasMoved || shift != 0) && window_ && entry.isInRange && !entry.wasPassed &&
            (entry.isLate || isAhead(entry.key, *before)))
            entry.isAwaited = entry.isLate = !isAhead(key, *window_);
        if (hasMoved) moved.push_back(std::exchange(entry, {}));
        ++i;
    }
    std::erase_if(entries_, [](const Entry& entry) { return !entry.item; });
    for (Entry& entry : moved) Insert(std::move(entry));
    Recount();
}

int64_t BreakList::FollowShift(int64_t shift) {
    Hold hold(lock_);
    // `shift` is the whole shift so far, and only what is new since the last call counts: 300
    // after 200 moves by 100.
    const int64_t by = shift - std::exchange(shift_, shift);
    if (by == 0 || !window_) return by;
    movedInPass_ += by;
    const auto follow = [by](int64_t& time) { time += time == kFirst || time == kLast ? 0 : by; };
    follow(window_->cursor);
    follow(window_->reach);
    if (expected_) *expected_ += by;
    playing_.key += by;
    playing_.isLate |= static_cast<bool>(playing_.item);
    // Two counts, as they are used up separately: this one by Shifted for frames, the other by
    // ResortBreak for the keys.
    unseen_ += by;
    unsorted_ += by;
    return by;
}

void BreakList::FollowStood(int64_t stood) {
    Hold hold(lock_);
    if (expected_) *expected_ += stood;
}

// A frame that was on its way still has its old time.
Z_TIME BreakList::Shifted(Z_TIME time, bool forward) {
    Z_TIME moved = time;
    moved.rtStartTime += unseen_;
    moved.rtEndTime += unseen_;
    // The shift is added only to a frame that would seem a jump without it and fits with it. The
    // first other frame ends this, and later ones are taken as they are.
    if (unseen_ != 0 && IsElsewhere(time, forward) && !IsElsewhere(moved, forward)) return moved;
    unseen_ = 0;
    return time;
}

int64_t BreakList::TimeOfAll() const {
    int64_t time = 0;
    for (const Entry& entry : entries_) time += entry.Share();
    return time;
}

void BreakList::Recount() {
    int64_t before = 0;
    for (Entry& entry : entries_) {
        // Breaks at the out point may have keys a little above it, since those of one time are
        // counted up.
        entry.isInRange = !entry.hasClockTime && entry.key >= range_.in && entry.key <= range_.out + kSameTime;
        entry.isAwaited &= entry.isInRange || entry.hasClockTime;
        // Item time up to the break plus the shares of all before it: with breaks at 10 and 20 s
        // behind the in point, the first with a share of 30 s, this gives 10 and 50 s.
        entry.playPosition = before + entry.key - range_.in;
        before += entry.Share();
    }
}

// ---- Between the two scales ----

int64_t BreakList::TimeBefore(int64_t mediaTime, bool isFrame) const {
    Hold hold(lock_);
    // For a frame the breaks at the in point count as before it, for a plain time they don't: with
    // both the in point and the time at 0, the limit is 1000 for a frame and -1000 otherwise.
    const int64_t first = isFrame ? FirstOf(mediaTime) : mediaTime - kSameTime;
    const auto ahead = std::ranges::lower_bound(entries_, first, {}, &Entry::key);
    return ahead == entries_.end() ? TimeOfAll() : ahead->playPosition - (ahead->key - range_.in);
}

int64_t BreakList::PassedOver() const {
    Hold hold(lock_);
    if (!window_) return 0;
    int64_t time = movedInPass_;
    // Adds up what the cursor has left behind without it being marked as passed. Playing and
    // awaited breaks are left out, as their turn isn't over.
    for (const Entry& entry : entries_) {
        const bool isBehind = (entry.key < window_->cursor) == forward_;
        if (isBehind && !entry.wasPassed && !entry.isAwaited && entry.item != playing_.item) time += entry.Share();
    }
    return time;
}

BreakList::PlayPoint BreakList::MapPlayPosToBreak(int64_t playTime, bool forward) const {
    if (playTime <= 0) return {.isStart = forward || playTime < 0, .cursor = kFirst};
    Hold hold(lock_);
    // Walks the breaks in play order and takes off the share of each that lies wholly before
    // playTime. With one of 30 s at 10 s, a playTime of 25 s is 15 s into the break, and 50 s is
    // 20 s into the item.
    PlayPoint point{.inItem = playTime, .cursor = kFirst};
    const bool isKnown = range_.out > range_.in;    // else all keys are still 0
    const Entry* passed = nullptr;
    for (const Entry& entry : entries_) {
        if (!isKnown || entry.playPosition > playTime + kSameTime) break;
        if (!entry.isInRange) continue;
        const int64_t inBreak = std::max<int64_t>(playTime - entry.playPosition, 0);
        const bool playsLate = entry.item == playing_.item && playing_.isLate;    // the item has come further
        if (inBreak + kSameTime < entry.Share()) return PointInBreak(playsLate ? playing_ : entry, inBreak, forward);
        if (entry.isCommand && inBreak <= kSameTime) {    // it runs behind the frame there, as it does in play
            // Stops in front of the command: the cursor below becomes its key, so that forward it
            // is still to come.
            point.inItem = entry.key - range_.in;
            break;
        }
        point.inItem = std::max(point.inItem - entry.Share(), entry.key - range_.in);
        point.cursor = entry.key + 1;
        if (entry.Share() > 0) passed = &entry;
    }
    point.cursor = std::max(point.cursor, range_.in + point.inItem);
    if (!passed || !forward) return point;
    // Right behind a break: the frame in which that lies has been shown before it, and its chain comes first.
    const PlayPoint behind = PointInBreak(*passed, passed->Share(), forward);
    if (behind.isOver || behind.inItem <= point.inItem) return point;
    point.inItem = behind.inItem;
    point.cursor = behind.cursor;
    point.reach = passed->key + range_.frame - kSameTime;
    return point;
}

// A break follows the frame in which its key lies; only those at the in point come before any frame.
BreakList::PlayPoint BreakList::PointInBreak(const Entry& entry, int64_t inBreak, bool forward) const {
    // Finds where the item goes on after the break: at its start for one at the in point, else
    // forward one frame further. With a length of 100000000, a frame of 400000 and an offset of
    // 99600000 that is the end itself, so isOver is set, and inItem is held at 99800000.
    const int64_t offset = entry.key - range_.in, length = range_.out - range_.in;
    const bool isAtIn = offset < kSameTime;
    // Backwards that frame is the next one, and rounding mustn't lead to the one before it.
    const int64_t goesOn = isAtIn ? 0 : forward ? offset + range_.frame : offset + kSameTime;
    return {.item = entry.item,
            .inBreak = inBreak,
            .inItem = std::clamp<int64_t>(goesOn, 0, std::max<int64_t>(length - range_.frame / 2, 0)),
            .isOver = forward ? goesOn + kSameTime >= length : isAtIn,
            .cursor = forward ? entry.key + 1 : entry.key};
}

BreakList::PlayPoint BreakList::BehindPlaying(bool forward) const {
    Hold hold(lock_);
    if (!playing_.item) return {.isOver = true};
    // The in point may have moved since, and that break with it.
    const auto entry = std::ranges::find(entries_, playing_.item, &Entry::item);
    // A late break has its place in playing_.key, so only one that plays at its own time is looked
    // up again.
    const bool isAtIn = !playing_.isLate && entry != entries_.end() && entry->key - range_.in < kSameTime;
    return PointInBreak(isAtIn ? *entry : playing_, 0, forward);
}

// ---- Playing ----

void BreakList::Rewind() {
    Hold hold(lock_);
    // No key is below kFirst, so this clears wasPassed on all entries. Awaited ones stay so only
    // if they have a clock time.
    MarkPassed(kFirst, true);
    window_.reset();
    expected_.reset();
    unseen_ = unsorted_ = movedInPass_ = 0;
}

void BreakList::EndPass() {
    Rewind();
    MarkLeft();
    Hold hold(lock_);
    for (Entry& entry : entries_) entry.isAwaited = false;
}

void BreakList::MarkLeft() {
    Hold hold(lock_);
    // Add refuses a break that was ahead of the cursor in a pass with another number.
    ++pass_;
}

// A seek or a turn has led there. What the clock has made due still is.
void BreakList::MarkPassed(int64_t cursor, bool forward) {
    for (Entry& entry : entries_) {
        entry.wasPassed = (entry.key < cursor) == forward;
        entry.isAwaited &= entry.hasClockTime;
        entry.isLate = false;
    }
}

void BreakList::MoveTo(const PlayPoint& point, bool forward) {
    if (point.isStart) return Rewind();
    Hold hold(lock_);
    MarkPassed(point.cursor, forward);
    const auto playing = std::ranges::find(entries_, point.item, &Entry::item);
    if (playing != entries_.end()) playing->wasPassed = true;    // its own time may lie ahead of the item's place
    // When the item is over, the window opens to the far end, so all breaks still ahead are due.
    window_ = {point.cursor, point.isOver ? FarEnd(forward) : point.reach.value_or(point.cursor)};
    expected_ = range_.in + point.inItem;
    unseen_ = unsorted_ = 0;
    forward_ = forward;
}

BreakList::Window BreakList::StartWindow(bool forward) const {
    // A break comes behind the frame in which it lies: backwards before that, also before the first to be shown.
    // Those at the in point lie before its frame, which may be the only one.
    return forward ? Window{kFirst, range_.in + kSameTime} : Window{kLast, FirstOf(range_.out - range_.frame)};
}

BreakList::Window BreakList::ChainWindow(bool forward) const {
    const Window now = forward == forward_ ? CurrentWindow(forward) : Window{playing_.key, playing_.key};
    const int64_t near = range_.frame - kSameTime;    // a whole frame isn't, however many breaks share this one's time
    const int64_t first = range_.in + kSameTime;      // the item's first frame lies between the breaks there and others
    // Breaks less than a frame away follow directly. With a frame of 400000 and the playing one at
    // 1000000 this is 1399000, so one at 1300000 is chained, and one at 1400000 isn't unless the
    // window already goes further.
    int64_t reach = forward ? playing_.key + near : playing_.key - near;
    if ((playing_.key < first) != (reach < first)) reach = first;
    return forward ? Window{std::max(now.cursor, playing_.key + 1), std::max(now.reach, reach)}
                   : Window{std::min(now.cursor, playing_.key), std::min(now.reach, reach)};
}

// Forward the window includes its cursor but not its reach, backwards its reach but not its
// cursor. Entries out of range or already passed are skipped. The pointer goes into entries_, so
// it holds only under the lock and until the list changes.
const BreakList::Entry* BreakList::Find(Window window, bool forward, bool isNewPass, bool withCommands) const {
    const int64_t step = forward ? 1 : -1;
    isNewPass |= forward != forward_;    // a turn has all before it again
    int64_t at = std::ranges::lower_bound(entries_, window.cursor, {}, &Entry::key) - entries_.begin() - !forward;
    for (; at >= 0 && at < std::ssize(entries_); at += step) {
        const Entry& entry = entries_[at];
        if ((entry.key < window.reach) != forward) break;
        const bool isAhead = entry.isInRange && (isNewPass || !entry.wasPassed);
        if (isAhead && (withCommands || !entry.isCommand)) return &entry;
    }
    return nullptr;
}

// Elsewhere means more than three frame lengths from the expected place, by the longer of this
// frame and the range's: with 400000, more than 1200000 away. With nothing expected yet, the in
// point stands in, or backwards the out point.
bool BreakList::IsElsewhere(const Z_TIME& time, bool forward) const {
    const int64_t start = time.rtStartTime, length = time.rtEndTime - start;
    const int64_t expected = expected_.value_or(forward ? range_.in : range_.out);
    return std::abs(start - expected) > 3 * std::max(length, range_.frame);
}

// Frames lie beside the breaks by what both are rounded. The breaks at the in point come before the first frame.
int64_t BreakList::FirstOf(int64_t start) const { return std::max(start - kSameTime, range_.in + kSameTime); }

BreakList::Window BreakList::WindowAt(int64_t start) const {
    const int64_t cursor = FirstOf(start);
    return {cursor, cursor};
}

BreakList::Window BreakList::CurrentWindow(bool forward) const {
    if (!window_) return StartWindow(forward);
    return forward == forward_ || !expected_ ? *window_ : WindowAt(*expected_);    // turned round on that frame
}

bool BreakList::GoTo(const Z_TIME& time, bool forward) {
    // The start of a stretch alone is no jump; its place must be off too. A change of direction is
    // one as soon as there is a window.
    const bool hasJumped =
        (StartsStretch(time.eFFlags) && IsElsewhere(time, forward)) || (window_ && forward != forward_);
    window_ = hasJumped ? WindowAt(time.rtStartTime) : CurrentWindow(forward);
    if (hasJumped) MarkPassed(window_->cursor, forward);
    expected_ = time.rtStartTime;
    forward_ = forward;
    if (window_->HasAll()) window_->reach = window_->cursor;    // it has got more to show
    return hasJumped;
}

bool BreakList::StandOn(const Z_TIME& time, bool forward) {
    Hold hold(lock_);
    return GoTo(Shifted(time, forward), forward);
}

// Opens the window to the start of the next frame, so that breaks within this one are due behind
// it. Forward, a frame from 1000000 to 1400000 gives a reach of 1399000, and a key of 1200000 is
// due. Then the cursor stays in front of it for FindDueBreak; otherwise it moves on.
BreakList::Progress BreakList::UpdateBreakState(const Z_TIME& shown, bool forward, bool isLast) {
    Hold hold(lock_);
    const Z_TIME time = Shifted(shown, forward);
    const int64_t start = time.rtStartTime, length = time.rtEndTime - start;
    Progress progress{.hasJumped = GoTo(time, forward)};
    Window window = *window_;
    const bool isKnown = range_.out > range_.in;
    isLast |= forward ? isKnown && time.rtEndTime + length / 2 >= range_.out : start <= range_.in;
    // On the last frame the window stays empty; what is left is up to HasBreakAtEnd, which looks
    // to the far end.
    window.reach = isLast ? window.cursor : FirstOf(forward ? time.rtEndTime : start - length);
    progress.isDue = Find(window, forward) != nullptr;
    // Backwards those before the next frame stay ahead until that goes out: a client may still add one.
    if (!progress.isDue)
        window.cursor = forward ? std::max(window.cursor, window.reach) : std::min(window.cursor, FirstOf(start));
    window_ = window;
    progress.isDue |= !isLast && IsAnyAwaited();    // then that is dealt with at the item's end
    return progress;
}

void BreakList::MarkOver(bool forward) {
    Hold hold(lock_);
    const Window now = CurrentWindow(forward);
    if (window_ && forward != forward_) MarkPassed(now.cursor, forward);
    // Makes all breaks still ahead due, whatever frame they belong to.
    window_ = {now.cursor, FarEnd(forward)};
    forward_ = forward;
}

bool BreakList::IsOver() const {
    Hold hold(lock_);
    return window_ && window_->HasAll();
}

bool BreakList::HasBreakAtEnd(bool forward) {
    Hold hold(lock_);
    if (IsAnyAwaited() || Find({CurrentWindow(forward).cursor, FarEnd(forward)}, forward)) return true;
    // The pass ends under the same lock as the search, so Add can't take in a break for it in
    // between.
    ++pass_;
    return false;
}

bool BreakList::HasBreakAtStart(bool forward) const {
    Hold hold(lock_);
    return Find(StartWindow(forward), forward, true) != nullptr;
}

bool BreakList::IsBreakFirst(bool forward) const {
    Hold hold(lock_);
    return !window_ && Find(StartWindow(forward), forward);
}

bool BreakList::IsDueBefore(const Z_TIME& next, bool forward) {
    Hold hold(lock_);
    if (window_ && forward != forward_) return false;
    Window window = CurrentWindow(forward);
    const int64_t first = FirstOf(next.rtStartTime);
    // A stretch that starts close to the expected place joins on, so the breaks up to its first
    // frame are due before it. One elsewhere is a jump, for which GoTo marks those behind it as
    // passed.
    if (StartsStretch(next.eFFlags) && !IsElsewhere(next, forward))
        window.reach = forward ? std::max(window.reach, first) : std::min(window.reach, first);
    const bool isDue = Find(window, forward) != nullptr;
    if (isDue)
        window_ = window;
    else if (window_ && !forward)
        window_->cursor = std::min(window.cursor, first);
    return isDue;
}

void BreakList::GoOnBehindEnd() {
    Hold hold(lock_);
    // Takes back the open end, so that the breaks further on wait for their frames again.
    if (window_ && window_->HasAll()) window_->reach = window_->cursor;
}

void BreakList::ChainOn(bool forward) {
    Hold hold(lock_);
    window_ = ChainWindow(forward);
}

std::optional<BreakList::Entry> BreakList::FindDueBreak(bool forward) const {
    Hold hold(lock_);
    const Entry* due = Find(CurrentWindow(forward), forward);
    return due ? std::optional(*due) : std::nullopt;
}

void BreakList::Pass(const Entry& entry, bool forward) {
    Hold hold(lock_);
    const auto found = std::ranges::find(entries_, entry.item, &Entry::item);
    if (found != entries_.end()) {
        found->wasPassed = true;
        if (std::exchange(found->isAwaited, false)) return;    // the cursor has passed it
    }
    MoveBehind(entry, forward);
}

void BreakList::MoveBehind(const Entry& entry, bool forward) {
    // Forward the cursor must step over the key, backwards it is left out anyway: for 5000 it
    // becomes 5001 or 5000.
    window_ = {forward ? entry.key + 1 : entry.key, CurrentWindow(forward).reach};
    forward_ = forward;
}

std::optional<BreakList::Entry> BreakList::MakeDue(const Item& item) {
    Hold hold(lock_);
    const auto found = std::ranges::find(entries_, item, &Entry::item);
    if (found == entries_.end()) return std::nullopt;
    // Due whatever the window says; neither the cursor nor wasPassed changes.
    found->isAwaited = true;
    return *found;
}

void BreakList::Await(const Entry& entry, bool forward) {
    Hold hold(lock_);
    const Entry* due = Find(CurrentWindow(forward), forward);
    if (!due || due->item != entry.item) return;    // another thread has dealt with it
    Entry& awaited = entries_[due - entries_.data()];
    // Find skips it from now on while the direction stays the same, and Awaited still gives it, so
    // the item can go on meanwhile.
    awaited.wasPassed = awaited.isAwaited = awaited.isLate = true;
    MoveBehind(awaited, forward);
}

std::vector<BreakList::Entry> BreakList::Awaited() const {
    std::vector<Entry> awaited;
    Hold hold(lock_);
    std::ranges::copy_if(entries_, std::back_inserter(awaited), &Entry::isAwaited);
    return awaited;
}

BreakList::Item BreakList::FindNextBreak(bool forward, Search search) const {
    const std::vector<Entry> next = FindNextBreaks(forward, search);
    return next.empty() ? Item() : next.front().item;
}

std::vector<BreakList::Entry> BreakList::FindNextBreaks(bool forward, Search search) const {
    std::vector<Entry> found;
    Hold hold(lock_);
    // A new pass also has the breaks that were passed in this one. Otherwise the search goes on
    // from the playing break, or from the window if none plays. Ahead and FromStart look to the
    // far end, the others no further than the window. Commands are left out.
    const bool isNewPass = search == Search::FromStart || search == Search::AtStart;
    Window window = isNewPass ? StartWindow(forward) : playing_.item ? ChainWindow(forward) : CurrentWindow(forward);
    if (search == Search::Ahead || search == Search::FromStart) window.reach = FarEnd(forward);
    while (const Entry* next = Find(window, forward, isNewPass, false)) {
        found.push_back(*next);
        window.cursor = forward ? next->key + 1 : next->key;
    }
    return found;
}

BreakList::Item BreakList::GetPlayingBreak() const {
    Hold hold(lock_);
    return playing_.item;
}

int64_t BreakList::PlayingKey() const {
    Hold hold(lock_);
    return playing_.key;
}

bool BreakList::SetPlaying(Item item) {
    const bool isAsked = static_cast<bool>(item);
    Hold hold(lock_);
    const auto found = isAsked ? std::ranges::find(entries_, item, &Entry::item) : entries_.end();
    // No item is a valid request and gives true, one that isn't in the list gives false. Either
    // way no break counts as playing afterwards.
    if (found == entries_.end()) {
        playing_.item = nullptr;    // its entry still holds it
        return !isAsked;
    }
    playing_ = *found;
    playing_.isLate |= found->hasClockTime;
    if (!playing_.isLate) return true;
    playing_.key = expected_.value_or(range_.in);    // where the item is, but not behind what is still due there
    // Keeps this key on the near side of the next due break, or ChainWindow would start behind
    // that one and skip it. With both at 1000000, forward it becomes 999999.
    if (const Entry* next = Find(CurrentWindow(forward_), forward_))
        playing_.key = forward_ ? std::min(playing_.key, next->key - 1) : std::max(playing_.key, next->key + 1);
    return true;
}

}    // namespace nolvaret
