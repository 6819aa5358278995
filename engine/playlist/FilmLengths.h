// How long the films are, which the list may only learn from the files.
#pragma once
#include <chrono>
#include <mutex>
#include <vector>

#include "playlist/ItemList.h"

namespace nolvaret {

class PlaylistParts;

// The offsets and start times of what follows depend on it.
class FilmLengths {
public:
    explicit FilmLengths(PlaylistParts& list) : list_(list) {}

    // A document need not tell how long its films are. Opens the first such item from this index on that begins before
    // that time, or such breaks in it, and closes them again; the index goes on behind it. False: there is none.
    // `waits`: also for what another thread is opening.
    bool LearnLength(int32_t* index, int64_t before, bool waits);
    void LearnOne(const ItemList::Item& entry, bool waits);    // and of its breaks
    void LearnLengths(int32_t index = 0);                      // of all, one after the other on the pool
    void LearnAll(bool waits);                                 // now, beside each other
    // Of a nested list that has just been added, on the pool: one such list after the other.
    void LearnLater(const ItemList::Item& nested, std::chrono::milliseconds delay = {});
    void TakeNewDuration(const ItemList::Item& item);
    void FollowGrowth();    // of recordings that play while they are still written: what follows them begins later
    void CountAsMissing(const ItemList::Item& item, bool isMissing = true);    // or a break

private:
    std::vector<ItemList::Item> FindUnknown(const ItemList::Item& owner, bool waits) const;
    void Learn(const ItemList::Item& owner, const ItemList::Item& item, bool waits);

    PlaylistParts& list_;
    std::mutex added_;    // held while those of an added list are learned
};

}    // namespace nolvaret
