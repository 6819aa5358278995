// The targets that clients are just giving a file object, which plays on until they can take over.
#pragma once
#include <chrono>
#include <optional>

#include "platform/system/Lock.h"

namespace nolvaret {

// They open one after the other. Any thread may call.
class ComingTargets {
public:
    void Add(bool isNews) {
        Hold hold(lock_);
        ++(isNews ? news_ : films_);
        areLate_ = false;
    }
    void Remove(bool isNews) {
        Hold hold(lock_);
        --(isNews ? news_ : films_);
    }
    bool Any() const {
        Hold hold(lock_);
        return news_ + films_ > 0;
    }
    bool AnyFilm() const {
        Hold hold(lock_);
        return films_ > 0;
    }
    // What plays has ended, and its last picture stands for them: but not for as long again behind the next end.
    bool AreAwaited() const {
        Hold hold(lock_);
        return news_ + films_ > 0 && !areLate_;
    }
    void MarkLate() {
        Hold hold(lock_);
        areLate_ = true;
    }
    bool AreLate() const {
        Hold hold(lock_);
        return areLate_;
    }

    // ---- The one that opens, until it has a picture. What opens slowly makes room for what another client sends ----
    enum class Room { None, ForNews, ForFilm };
    void Opens(bool isNews) {
        Hold hold(lock_);
        opening_ = Opening{.isNews = isNews};
    }
    bool OpensNews() const {
        Hold hold(lock_);
        return opening_ && opening_->isNews;
    }
    bool MakeRoom(Room room, std::chrono::milliseconds usual) {    // true: from now on
        Hold hold(lock_);
        if (!opening_ || opening_->room != Room::None || Clock::now() - opening_->since < usual) return false;
        opening_->room = room;
        return true;
    }
    bool MakesRoom() const {
        Hold hold(lock_);
        return opening_ && opening_->room != Room::None;
    }
    Room HasOpened() {
        Hold hold(lock_);
        const Room room = opening_ ? opening_->room : Room::None;
        opening_.reset();
        return room;
    }

private:
    using Clock = std::chrono::steady_clock;
    struct Opening {
        bool isNews = false;
        Clock::time_point since = Clock::now();
        Room room = Room::None;
    };

    mutable Lock lock_;
    int news_ GUARDED_BY(lock_) = 0, films_ GUARDED_BY(lock_) = 0;
    bool areLate_ GUARDED_BY(lock_) = false;
    std::optional<Opening> opening_ GUARDED_BY(lock_);
};

}    // namespace nolvaret
