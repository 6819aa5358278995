// Has the titles of what is on air come and go with it. CgItems.h tells what an item can ask for.
#pragma once
#include <atomic>
#include <chrono>
#include <memory>
#include <optional>
#include <string>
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
    // The list pauses, or runs on.
    void FollowPause();

    // ---- Outside a step ----

    // From time to time: another item follows by now or has other titles, this one stands or ends at another time, or
    // there is another generator.
    void Review();
    // Before a frame of what is on air. News cover that as a break does, or have ended; or it has gone on by itself,
    // with another film or its next pass.
    bool MustFollow(const ItemList::Item& playing, const Z_TIME& frame);
    bool MustFollow() const;    // the same frame
    void Follow();

private:
    // What a generator knows of one item or break. It may come to that late, and when the list has gone.
    struct Told {
        using Clock = std::chrono::steady_clock;
        struct Count {    // from this moment on, in seconds of the item
            double position = 0, rate = 0;
            Clock::time_point since{};
        };

        void Tell(ICgEngine& engine, CgScene scene, Clock::time_point since);
        double CountedTo();    // by the clock

        std::atomic<bool> hasBegun{false}, isOver{false};
        std::atomic<bool> isOutdated{false};    // it wasn't told the latest: that came too late
        std::vector<CgTold> titles{};           // only for Tell
        Lock lock;
        Count count GUARDED_BY(lock);
    };
    struct Basis {    // what the times and the announcements come from
        const ICgEngine* engine = nullptr;
        XMLParse::XMLNodePtr announced{};    // the titles of the item that follows
        std::string announcedText{};         // the same as they read now
        int64_t in = 0, out = 0;
        bool repeats = false;
        double rate = 1;

        bool operator==(const Basis&) const = default;
    };

    // left: for a jump, the position before it. stands: the film does, though the list runs.
    void CgItemsUpdate(bool isEntering, int64_t position, std::optional<int64_t> left = {}, bool stands = false);
    double ToldRate();
    bool IsClocked() const;
    bool IsInTime(const ItemList::Item& playing);
    Basis FindBasis(const ItemList::Item& item, const ComPtr<ICgEngine>& engine, bool stands) const;
    ItemList::Item Upcoming() const;

    PlaylistParts& list_;
    ItemList::Item shown_;
    int64_t entered_ = 0;                                 // the position then
    std::atomic<bool> isOn_{false}, isCovered_{false};    // isOn_: the item has titles
    std::atomic<int64_t> place_{0};                       // of the last frame that followed
    std::atomic<int64_t> jumpsTo_{kNoTime};               // one has come that doesn't, without a step
    std::atomic<int64_t> seen_{0};                        // the film's position at the last review
    Lock lock_;
    Basis basis_ GUARDED_BY(lock_);
    std::shared_ptr<Told> told_ GUARDED_BY(lock_) = std::make_shared<Told>();
};

}    // namespace nolvaret
