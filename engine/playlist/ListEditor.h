// Changes the list, also while it plays.
#pragma once
#include <atomic>
#include <functional>

#include "playlist/History.h"
#include "playlist/ItemCreation.h"
#include "playlist/ItemList.h"

namespace nolvaret {

class PlaylistParts;

// Each change is one step. Objects are made, opened and closed before it or after it.
class ListEditor {
public:
    explicit ListEditor(PlaylistParts& list) : list_(list) {}

    // index: where to insert, see ItemList::IndexToPosition, and where it came to stand. May be null. A saved list adds
    // all its items; the last one is handed out. `replaces`: what was there goes as soon as the new items are made.
    HRESULT PlaylistAdd(const ItemOrder& order, int32_t* index, ItemList::Item* item, bool replaces = false);
    // As in IZFile. What is to interrupt a film or to follow at the end leaves the list's own items alone, also when it
    // comes just as the list has ended. Else it takes the place of them all.
    HRESULT FileNameSet(const ItemOrder& order);
    HRESULT PlaylistCommandAdd(const char16_t* command, const char16_t* param, IUnknown* target, int32_t* index,
                               ItemList::Item* item);
    // `replaced`: from ReplaceAll. E_ABORT: another client has replaced everything since.
    HRESULT PlaylistAdd_I(const ItemList::Item& item, int32_t* index, History::Moment replaced = 0);

    HRESULT PlaylistRemove(IZItem* item);
    HRESULT PlaylistRemoveByIndex(int32_t index, int32_t extraCount);
    static constexpr int32_t kMany = 500;    // entries come or go in one step, since frames may wait for it
    // So many of these items take the place of all entries, in one step: nobody finds the list empty. It ends with one
    // "EOL". The others are to be added then.
    HRESULT ReplaceAll(const std::vector<ItemList::Item>& items, History::Moment* replaced);
    // Before that, for each of those that are there: prepares what plays first and next.
    HRESULT SettleReplacing(const ItemList::Item& item, int32_t* index);
    // Before ReplaceAll, in several steps: what can't come on air until then.
    void RemoveDistant();
    HRESULT PlaylistReorder(int32_t index, int32_t move);

    // Shown while the list is stopped; no path takes it away.
    HRESULT PlaylistBackgroundSet(const ItemOrder& order);
    HRESULT SetBackground(const ItemList::Item& item, const std::string& path);

    // keepItems: the same list is to be started again.
    void PlaylistClose(bool keepItems, bool pluginsLeave);

private:
    HRESULT QueueBehind(const ItemOrder& order);
    struct Removed;
    struct Inserted;
    HRESULT InsertItem(const ItemList::Item& item, Inserted* inserted);
    void InsertEntry(const ItemList::Item& item, Inserted* inserted);
    void TakeSlot(const ItemList::Item& item, Inserted* inserted);
    HRESULT SettleItem(const ItemList::Item& item, const Inserted& inserted);
    void PrepareFirst(const ItemList::Item& item);
    void BeginWith(const ItemList::Item& item);
    struct Range {    // of entries; none when the last lies before the first
        int32_t first, last;
    };
    Range FindRange(int32_t index, int32_t extraCount) const;
    void OpenBehind(const std::function<Range()>& findRemoved);
    void RemoveRange(const Range& range, std::string_view eventParam, bool isReplaced = false);
    void Remove(int32_t index, Removed* removed);
    void TellRemoved(Removed* removed, std::string_view eventParam);
    void EndWithout(Removed* removed);    // nothing is left to play
    void PlayWithout(Removed* removed, const ItemList::Item& wasCurrent);
    void CloseRemoved(const Removed& removed);
    void UpdateCountStatistic();

    PlaylistParts& list_;
    std::atomic<int32_t> queued_{0};    // the number of the last entry that QueueBehind has added
};

}    // namespace nolvaret
