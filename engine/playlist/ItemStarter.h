// Opens items before they go on air, and closes those that nobody needs any more.
#pragma once
#include <utility>

#include "playlist/ItemList.h"

namespace nolvaret {

class PlaylistParts;

// An item that runs off air. Nobody closes it as unneeded while this is held: until it has its place in the list.
class StartedItem {
public:
    StartedItem() = default;
    explicit StartedItem(const ItemList::Item& item);    // empty when whoever closes it waits for this thread
    StartedItem(StartedItem&& other) noexcept : item_(std::move(other.item_)) {}
    StartedItem& operator=(StartedItem&& other) noexcept {
        std::swap(item_, other.item_);
        return *this;
    }
    ~StartedItem() {
        if (item_) item_->Use().End();
    }

    const ItemList::Item& Get() const { return item_; }
    explicit operator bool() const { return static_cast<bool>(item_); }

private:
    ItemList::Item item_;
};

// Whoever calls may hold the list lock, but need not. Opening may take seconds.
class ItemStarter {
public:
    explicit ItemStarter(PlaylistParts& list) : list_(list) {}

    enum class From {
        Start,       // of play: in reverse the end
        Position,    // seconds of play time
        WhereItIs,
    };
    // Starts the item, or else the next one that can be started. Empty when none can. Clients are told of each item
    // that is passed over because it can't be opened.
    StartedItem StartItem_I(ItemList::Item item, From from, double position = 0, bool wraps = true);

    // Prepare what the list holds as its current and next item. When that can't be started, the item that can takes its
    // place in the list.
    void InitCur(const ItemList::Item& item);
    void InitNext(const ItemList::Item& item);
    void InitNextLater(const ItemList::Item& item);    // on another thread

    // The option "playlist.init_next" above 1 keeps every item open.
    bool KeepsItemsOpen();

    // Closes the item, unless it is the current or the next one. True when it did. hasLeft: it isn't in the list any
    // more, and isn't kept open for that.
    bool PlaylistItemDeactivate(const ItemList::Item& item, bool hasLeft = false);
    void DeactivateLater(const ItemList::Item& first, const ItemList::Item& second = nullptr);    // on another thread
    // In any case. Waits for the threads that deliver its frames.
    HRESULT CloseItem(const ItemList::Item& item, bool full = false);

private:
    void TellFailure(const ItemList::Item& item, HRESULT why);
    HRESULT TryStart(const ItemList::Item& item, From from, double position);

    PlaylistParts& list_;
};

}    // namespace nolvaret
