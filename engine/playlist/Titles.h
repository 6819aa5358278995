// Has the titles of what is on air come and go with it. CgItems.h tells what an item can ask for.
#pragma once
#include <atomic>
#include <chrono>
#include <memory>
#include <vector>

#include "platform/system/Lock.h"
#include "playlist/CgItems.h"
#include "playlist/ItemList.h"

namespace nolvaret {

class PlaylistParts;

// Without a character generator among the list's plug-ins it does nothing.
class Titles {
public:
    explicit Titles(PlaylistParts& list) : list_(list) {}

    // ---- Inside a step ----

    // Before the first frame of the item or break from this position, in 100 ns of its media. Takes the titles of the
    // item before off, and shows none while the list is stopped.
    void Enter(const ItemList::Item& item, int64_t position);
    void Leave();

    // ---- Outside a step ----

    // From time to time: another item follows by now, this one ends at another time, or there is another generator.
    void Review();
    // News cover what is on air as a break does. Before the first frame of them, and of what goes on behind them.
    bool MustFollowNews() const;
    void FollowNews();

private:
    // What a generator knows of one item or break. It may come to that late, and when the list has gone.
    struct Told {
        void Tell(ICgEngine& engine, CgScene scene, std::chrono::steady_clock::time_point since);

        std::atomic<bool> hasBegun{false}, isOver{false};
        std::atomic<bool> isOutdated{false};    // it wasn't told the latest: that came too late
        std::vector<CgTold> titles{};           // only for Tell
    };
    struct Basis {    // what the times and the announcements come from
        const ICgEngine* engine = nullptr;
        XMLParse::XMLNodePtr announced{};    // the titles of the item that follows
        int64_t in = 0, out = 0;
        double rate = 1;

        bool operator==(const Basis&) const = default;
    };

    void CgItemsUpdate(bool isEntering, int64_t position);
    Basis FindBasis(const ItemList::Item& item, const ComPtr<ICgEngine>& engine) const;
    ItemList::Item Upcoming() const;

    PlaylistParts& list_;
    ItemList::Item shown_;
    int64_t entered_ = 0;                                 // the position then
    std::atomic<bool> isOn_{false}, isCovered_{false};    // isOn_: the item has titles
    Lock lock_;
    Basis basis_ GUARDED_BY(lock_);
    std::shared_ptr<Told> told_ GUARDED_BY(lock_) = std::make_shared<Told>();
};

}    // namespace nolvaret
