// The picture of "fade('FILE')". Its disk may not answer for a long time, so it is read on the pool, before the fade.
#pragma once
#include <nolvaret/ComPtr.h>

#include <array>
#include <atomic>
#include <chrono>
#include <memory>
#include <optional>
#include <string>
#include <string_view>

#include "foundation/FrameInterfaces.h"
#include "platform/system/Lock.h"
#include "proptree/Node.h"

namespace nolvaret {

// Any thread may call, and none waits.
class ThroughPicture {
public:
    // Begins to read what the "type" of a transition names. Null: that is no file.
    static std::shared_ptr<ThroughPicture> Read(std::string_view type);
    // What a transition of that type can fade through: a colour, or the file that was read last and that somebody still
    // keeps. Null: nothing.
    static std::shared_ptr<ThroughPicture> Find(std::string_view type);

    // It is being read, and was asked for a moment ago: worth a wait outside any step, or the fade goes without it.
    bool IsAwaited() const;
    ComPtr<IZFFrame_I> Frame() const;    // null: it isn't there yet, or there is none

    // Of this process. Tests allow for a slow machine.
    static inline std::atomic<std::chrono::milliseconds> longestWait{std::chrono::milliseconds(500)};

private:
    using Clock = std::chrono::steady_clock;
    bool IsRead() const;
    void Take(ComPtr<IZFFrame_I> frame);

    mutable Lock lock_;
    ComPtr<IZFFrame_I> frame_ GUARDED_BY(lock_);    // while it is read, what the file held before
    std::optional<Clock::time_point> readsSince_ GUARDED_BY(lock_) = Clock::now();    // none: it is done
};

// Those of an item's two transitions. It keeps them while it is open, and reads them anew each time.
class ThroughPictures {
public:
    void Read(const XMLParse::XMLNodePtr& item);
    void Update(const XMLParse::XMLNodePtr& item);    // its properties have changed
    void Forget();
    bool AreAwaited() const;

private:
    struct Side {
        std::string type;
        std::shared_ptr<ThroughPicture> picture;
    };

    mutable Lock lock_;
    std::optional<std::array<Side, 2>> sides_ GUARDED_BY(lock_);    // while the item is open
};

}    // namespace nolvaret
