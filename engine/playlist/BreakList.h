// The breaks of one item in their order, and how far the item has come among them.
#pragma once
#include <nolvaret/ComPtr.h>
#include <nolvaret/Records.h>

#include <algorithm>
#include <cstdint>
#include <optional>
#include <vector>

#include "platform/system/Lock.h"

namespace nolvaret {

class CCoZItem;

// A member of the item. Any thread may call. No break is called or released under its lock.
//
// Times are in 100 ns, on two scales. Media time is that of the item's object: a break's key is one. Play time counts
// from the in point, with the breaks before it.
//
// A cursor divides the breaks into those behind and those ahead, in either direction of play, so that each plays once
// a pass. Frames move it; the breaks that it is about to pass are due.
class BreakList {
public:
    using Item = ComPtr<CCoZItem>;

    BreakList();
    ~BreakList();

    // ---- The entries ----

    struct Entry {
        Item item{};
        double seconds = 0;    // as the client gave them: from the range's start, or when negative back from its end
        int64_t key = 0;       // unique
        int64_t duration = 0;
        bool isCommand = false;
        bool hasClockTime = false;    // then the schedule plays it, and it takes no play time
        int64_t clockTime = 0;        // that time; else 0
        bool isInRange = true;        // between the in and the out point; only those come due
        bool wasPassed = false;       // in this pass, by play or a seek, and not because its own time has moved
        // Its turn has come, and it isn't open yet, or a new range has moved it back, or another break plays then.
        bool isAwaited = false;
        bool isLate = false;    // that was so: it plays where the item is by then
        int64_t playPosition = 0;

        int64_t Share() const { return isInRange && !hasClockTime ? duration : 0; }    // of the item's play time
    };
    std::vector<Entry> Entries() const;
    int32_t Count() const;
    int64_t Duration() const;    // of all of them
    // A negative index counts from the end, and gives the first one when it reaches before that.
    std::optional<Entry> BreakAtIndex(int32_t index) const;

    // How far a pass has come.
    struct Moment {
        uint64_t pass;
        bool isForward;
        std::optional<int64_t> cursor;    // none: before its first frame
    };
    Moment Now() const;
    // Behind those of the same time. `asked`: when it was asked for: one that has come up since, while it was being
    // opened, is due at once. False: it comes too late, because that pass is over, or because the list `isStopped` and
    // would bring it with another start.
    bool Add(Item item, double seconds, const Moment& asked = {}, bool isStopped = false);
    bool SetTime(int32_t index, double seconds);
    // The codes of IZBreaks. The playing break stays.
    HRESULT Remove(IUnknown* identity, std::vector<Item>* removed);
    HRESULT RemoveRun(int32_t index, int32_t extraCount, std::vector<Item>* removed);
    // Also the playing one, which plays to its end. onlyPlaced: not those with a time of day.
    std::vector<Item> RemoveAll(bool onlyPlaced);

    struct Range {
        int64_t in = 0, out = 0;       // what the item plays
        int64_t start = 0, end = 0;    // from where the breaks' times count
        int64_t frame = 0;             // the duration of one
    };
    // After a change of the item's range or of its breaks. `lengths`: of Entries(), with `duration`, `hasClockTime` and
    // `clockTime` as they are now.
    void ResortBreak(const Range& range, const std::vector<Entry>& lengths);
    // The item's pictures have moved so far in its time (see FilmState): that is no seek. Returns how far since the
    // last call.
    int64_t FollowShift(int64_t shift);
    // The item's last picture has stood for so long, in its time: the breaks there come with its next frame.
    void FollowStood(int64_t stood);

    // ---- Between the two scales ----

    // What the breaks before this media time add to it. isFrame: those at the in point have played too.
    int64_t TimeBefore(int64_t mediaTime, bool isFrame) const;

    // What has come behind the item's place in this pass, and so takes no time there: breaks, and what moves the
    // pictures of a nested list.
    int64_t PassedOver() const;

    // A play time, resolved: in the item itself, or in one of its breaks.
    struct PlayPoint {
        bool isStart = false;    // of a pass
        Item item{};             // the break there, if any
        int64_t inBreak = 0;     // from the break's in point
        int64_t inItem = 0;      // from the item's in point; in a break, where the item goes on behind it
        bool isOver = false;     // no frame of the item follows that break
        int64_t cursor = 0;
        std::optional<int64_t> reach{};    // up to there breaks are due before the item goes on
    };
    // Below 0: the start.
    PlayPoint MapPlayPosToBreak(int64_t playTime, bool forward) const;
    // Where the item goes on behind the playing break, in this direction.
    PlayPoint BehindPlaying(bool forward) const;

    // ---- Playing ----

    void Rewind();      // a pass begins: the breaks at that end of the range are due
    void EndPass();     // another item plays now
    void MarkLeft();    // the list has gone on: what is still being opened for this pass comes too late
    void MoveTo(const PlayPoint& point, bool forward);

    struct Progress {
        bool isDue = false;        // one is, or is awaited
        bool hasJumped = false;    // a seek on the inner object that didn't go through the item
    };
    // A pause holds this frame of the item. True: see hasJumped.
    bool StandOn(const Z_TIME& time, bool forward);
    // A frame of the item has gone out. Behind its last one nothing is due until MarkOver.
    Progress UpdateBreakState(const Z_TIME& shown, bool forward, bool isLast);
    void MarkOver(bool forward);    // the item has shown its last frame: all breaks that are left are due
    void GoOnBehindEnd();           // it has got more to show
    bool IsOver() const;
    bool HasBreakAtEnd(bool forward);    // asked before that; if none is left, the pass is over
    bool HasBreakAtStart(bool forward) const;
    bool IsBreakFirst(bool forward) const;    // it plays before the item's first frame, and hasn't yet
    // One comes before this frame of the item, and hasn't yet: that first one, or one whose turn came with the news.
    bool IsDueBefore(const Z_TIME& next, bool forward);

    // The playing break has ended: those less than a frame behind it are due.
    void ChainOn(bool forward);
    std::optional<Entry> FindDueBreak(bool forward) const;
    void Pass(const Entry& entry, bool forward);

    std::optional<Entry> MakeDue(const Item& item);    // its time of day has come; none: it isn't here

    // One that is due isn't open yet. It keeps its turn while the item and its other breaks go on, until Pass.
    void Await(const Entry& entry, bool forward);
    std::vector<Entry> Awaited() const;

    // The next break that isn't a command. Chained: only one that would follow the playing break at once, or is due.
    // AtStart: that comes before the item's first frame.
    enum class Search { Ahead, Chained, FromStart, AtStart };
    Item FindNextBreak(bool forward, Search search) const;
    std::vector<Entry> FindNextBreaks(bool forward, Search search) const;    // that one and all behind it

    Item GetPlayingBreak() const;
    int64_t PlayingKey() const;
    bool SetPlaying(Item item);    // false: it has been removed, and none plays

private:
    int64_t KeyOf(double seconds) const REQUIRES(lock_);
    void Insert(Entry entry) REQUIRES(lock_);
    void MarkPassed(int64_t cursor, bool forward) REQUIRES(lock_);
    int64_t TimeOfAll() const REQUIRES(lock_);
    void Recount() REQUIRES(lock_);
    PlayPoint PointInBreak(const Entry& entry, int64_t inBreak, bool forward) const REQUIRES(lock_);

    // Forwards the breaks from `cursor` up to `reach` are due, backwards those below `cursor` down to `reach`.
    struct Window {
        int64_t cursor, reach;

        bool HasAll() const;    // that are left: the item has shown its last frame
    };
    Window StartWindow(bool forward) const REQUIRES(lock_);
    Window CurrentWindow(bool forward) const REQUIRES(lock_);
    int64_t FirstOf(int64_t start) const REQUIRES(lock_);    // the breaks of the frame that begins there: from here on
    Window WindowAt(int64_t start) const REQUIRES(lock_);    // on that frame
    bool GoTo(const Z_TIME& time, bool forward) REQUIRES(lock_);
    Z_TIME Shifted(Z_TIME time, bool forward) REQUIRES(lock_);
    Window ChainWindow(bool forward) const REQUIRES(lock_);
    void MoveBehind(const Entry& entry, bool forward) REQUIRES(lock_);
    bool IsElsewhere(const Z_TIME& time, bool forward) const REQUIRES(lock_);    // not where the item was
    const Entry* Find(Window window, bool forward, bool isNewPass = false, bool withCommands = true) const
        REQUIRES(lock_);
    bool IsAnyAwaited() const REQUIRES(lock_) { return std::ranges::any_of(entries_, &Entry::isAwaited); }

    mutable Lock lock_;
    std::vector<Entry> entries_ GUARDED_BY(lock_);    // by key
    Range range_ GUARDED_BY(lock_);

    std::optional<Window> window_ GUARDED_BY(lock_);       // none: at the start of a pass
    std::optional<int64_t> expected_ GUARDED_BY(lock_);    // about where the next frame lies
    bool forward_ GUARDED_BY(lock_) = true;                // as of the last frame or position
    int64_t shift_ GUARDED_BY(lock_) = 0;                  // that was followed
    int64_t movedInPass_ GUARDED_BY(lock_) = 0;            // of that since the pass began
    int64_t unseen_ GUARDED_BY(lock_) = 0;                 // what the frames that come don't show yet
    int64_t unsorted_ GUARDED_BY(lock_) = 0;               // since the last ResortBreak
    uint64_t pass_ GUARDED_BY(lock_) = 0;
    Entry playing_ GUARDED_BY(lock_);    // as it was when it began; one that is late has the item's place for its own
};

}    // namespace nolvaret
