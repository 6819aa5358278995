// What a pause asks all that the frame which it holds has passed.
#pragma once
#include <utility>

namespace nolvaret {

// On the stack of the delivering thread, around the call that hands the frame on.
class Passage {
public:
    static bool AnyHasNewLook() {
        return Any([](Passage& passed) { return passed.HasNewLook(); });
    }
    static void TellShown() {
        Any([](Passage& passed) {
            passed.OnShown();
            return false;
        });
    }
    static bool AllHaveNext() {
        return !Any([](Passage& passed) { return !passed.HasNext(); });
    }

    Passage(const Passage&) = delete;
    Passage& operator=(const Passage&) = delete;

protected:
    Passage() : before_(std::exchange(latest, this)) {}
    ~Passage() { latest = before_; }

    // Options have changed: offered again, the frame would look different.
    virtual bool HasNewLook() { return false; }
    // The frame has been shown, and is refused only so that it comes again with its new look.
    virtual void OnShown() {}
    // The frame that follows is there, or none follows.
    virtual bool HasNext() { return true; }

private:
    template <class Asks>
    static bool Any(Asks asks) {
        Passage* passed = latest;
        while (passed && !asks(*passed)) passed = passed->before_;
        return passed != nullptr;
    }

    static inline thread_local Passage* latest = nullptr;
    Passage* const before_;
};

}    // namespace nolvaret
