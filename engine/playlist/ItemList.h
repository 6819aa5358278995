// The items of a playlist in their order, and which of them play.
#pragma once
#include <atomic>
#include <vector>

#include "playlist/CCoZItem.h"
#include "playlist/ListLocks.h"
#include "playlist/ListOptions.h"
#include "proptree/Option.h"

namespace nolvaret {

class Scheduler;

// The entries change inside a step, with the list lock held for writing; either lock lets a thread read them. The
// slots and the figures may be read without any, by a thread that only reports them; their setters take the list lock.
class ItemList {
public:
    using Item = ComPtr<CCoZItem>;

    ItemList(ListLocks& locks, Scheduler& scheduler) : locks_(locks), scheduler_(scheduler) {}
    void Bind(PropertyTree& options) {
        in_.Bind(options, list_options::kIn);
        out_.Bind(options, list_options::kOut);
    }

    // ---- Slots ----
    Item Current() const { return current_.Get(); }          // plays, or will play first
    Item Next() const { return next_.Get(); }                // prepared to follow it
    Item Background() const { return background_.Get(); }    // shown while the list is stopped
    void SetCurrent(Item item);
    void SetNext(Item item) { Replace(next_, std::move(item)); }
    void SetBackground(Item item) { Replace(background_, std::move(item)); }

    // ---- Entries ----
    int32_t Count() const { return static_cast<int32_t>(items_.size()); }
    Item At(int32_t index) const;                                                        // empty when there is none
    Item Before(int32_t index) const { return At(forward_ ? index - 1 : index + 1); }    // as the list plays
    int32_t IndexOf(const Item& item) const;                                             // -1 when it isn't there
    Item FindListItem(IUnknown* object) const;    // the item itself, or the one that plays the object
    const std::vector<Item>& Items() const { return items_; }
    Item LeaderOf(const Item& item) const;    // the last one up to it whose own start time counts

    // Where an index inserts: -1 is behind the last entry, and what is out of range becomes the nearest end.
    int32_t IndexToPosition(int32_t index) const;
    void Insert(int32_t position, Item item);
    void Remove(int32_t index);
    void Move(int32_t from, int32_t to);
    void Clear();    // the slots too

    // Which entry plays next from here: the first one behind this, as the list plays, that isn't to be skipped. What a
    // start time makes of that tells NextItem::FindFollowing. With `wrap` that may be the same one again, and each pass
    // begins at the list's in point. Empty: none.
    Item FindNextPlayable(const Item& start, bool wrap) const;
    // What plays when the list is sent there: the entry itself, unless it is to be skipped.
    Item FindPlayableFrom(const Item& start, bool wrap) const;
    Item LastOfPass() const;
    bool LiesAhead(const Item& item) const;    // of the current one, as the list plays
    // For a place in the list while handlers change that: this entry and those before it as the list plays, the nearest
    // first. Then what plays behind those of them that are left.
    std::vector<Item> EntriesUpTo(int32_t index) const;
    Item FindPlayableBehind(const std::vector<Item>& entries, bool wrap) const;
    void SetForward(bool forward);    // prepared items and breaks are cued again, at their other end

    // What a removal of several entries, one after the other, leaves to do.
    struct Removal {
        Item newCurrent, newNext;    // to be switched to, and to be prepared
        Item old;                    // has lost its slot and may be closed
        bool ended = false;          // nothing is left to play
    };
    // Removes an entry and finds its successor when it was the current or the next item.
    void ItemMapUpdate(int32_t index, bool loop, Removal* removal);

    // ---- Times ----
    // Gives every item from this one on (null: all) its offset, index and start time, and keeps the scheduler in step.
    // Only that item's range is read anew. `jumped`: the offset of the current item may have changed, so its next frame
    // is marked as a discontinuity.
    void ListChanged(const Item& from, bool jumped);
    void SetPlaying(bool plays);    // what is on air counts until it ends, also when it is to be skipped
    void EndCurrent();
    void EndPass();                                   // the next start begins another one
    int64_t Duration() const { return duration_; }    // of one pass, in 100 ns
    // How long it takes to play that part of a pass, with the items' own rates and without what its commands skip.
    int64_t TimeOnAir(int64_t begin, int64_t length, int32_t firstIndex = 0) const;
    // When that part must begin for the first item in it that starts at a time of its own, and whether it begins with
    // that one. When it ends by the last such item. kNoTime: there is none.
    int64_t StartTime(int64_t begin, int64_t end, bool* beginsTimed) const;
    int64_t EndTime(int64_t begin, int64_t end) const;
    bool KnowsTo(int64_t time) const;          // what lies there: the lengths of all films before it
    bool IsCounted(const Item& item) const;    // with the length that it has now
    int64_t InPoint() const { return ToRefTime(in_.Get()); }
    double OutPoint() const;    // seconds from the list's beginning, also of one that counts back from its end; 0: none
    // How much of its play time lies before the list's out point: all of it, unless that falls into the item.
    int64_t TimeBeforeOut(const Item& item) const;
    bool IsBehindOut(int64_t time) const;    // of this pass: no picture that begins there plays
    // It is neither to be skipped nor a film outside the list's marks. The commands there count all the same.
    bool IsToPlay(const Item& item) const;
    bool PassesOver(IUnknown* nested, bool isCommand) const;    // a list in it, or a command inside that
    // By how much the current item's pictures have moved in the list's time so far, as what lies in front of them has
    // come, gone or got another length.
    int64_t Shift() const { return shift_; }
    bool TakeJump() { return jumped_.exchange(false); }
    void MarkJump() { jumped_ = true; }

    // ---- Passes: 0 in the first one. Counted only for a list that ends at a time ----
    int32_t LoopCount() const { return loopCount_; }
    void SetLoopCount(int32_t count) { loopCount_ = count; }
    int64_t PassLength() const { return duration_ - (InPoint() < duration_ ? InPoint() : 0); }
    int64_t LoopTime() const { return loopCount_ * PassLength(); }

private:
    void Replace(CAutoObj<CCoZItem>& slot, Item item);
    Item FindPlayable(int32_t index, bool wrap) const;    // from this index on
    int32_t FirstOfPass() const;
    void ReleaseLater(const Item& item) {
        if (item) locks_.ReleaseLater(item->Identity());
    }
    void MarkRemoved(const Item& item);
    int64_t DurationAt(int32_t index) const;
    int64_t TimeOnAirAt(int32_t index) const;
    int64_t PartOnAir(int32_t index, int64_t offset, int64_t end, int64_t* begin) const;
    void PassEntry(int32_t index, int64_t* time, int64_t* waits, int64_t* begin) const;
    int64_t FindListStart();
    int32_t LeaderBefore(int32_t index) const;
    bool HasLength(int32_t index) const;
    bool IsTimeKnown(int32_t index) const;
    bool Counts(const Item& item) const;
    void RecountSkipped(const Item& item);
    void UpdateTimesFrom(int32_t first, const Item& changed, bool hasNewLeaders);
    bool HasComeTo(int32_t index) const;
    void CountPassed();
    void Reschedule(const Item& item, bool led);
    void CountShift();

    static constexpr int32_t kNone = INT32_MAX;

    ListLocks& locks_;
    Scheduler& scheduler_;
    Bound<double> in_, out_;
    std::vector<Item> items_;
    std::vector<EntryTimes*> times_;    // of the same items, so that a walk over the list needn't touch them
    int32_t firstSpecified_ = kNone;    // the first entry that has a start time or holds one: see EntryTimes::AsLeader
    CAutoObj<CCoZItem> current_, next_, background_;
    std::atomic<bool> forward_{true}, plays_{false}, isOver_{false};
    // The entry to which a pass has come, or that in the place of one that was removed. The list may also wait there or
    // have been stopped. None: the next start begins another pass.
    std::atomic<const CCoZItem*> kept_{nullptr};
    std::atomic<int64_t> duration_{0};
    std::atomic<bool> jumped_{false};
    std::atomic<int64_t> shift_{0};
    int64_t origin_ = 0;    // where the current item's media begins in the list's time
    std::atomic<int32_t> loopCount_{0};
};

}    // namespace nolvaret
