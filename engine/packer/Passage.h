// What the output asks all that a frame has passed on its way, mostly while a pause holds it.
#pragma once
#include <nolvaret/Frames.h>

#include <cstdint>
#include <utility>

namespace nolvaret {

// On the stack of the delivering thread, around the call that hands the frame on.
class Passage {
public:
    static bool AnyHasNewLook() {
        return Any([](Passage& passed) { return passed.HasNewLook(); });
    }
    static bool AnyAwaitsLook() {
        return Any([](Passage& passed) { return passed.AwaitsLook(); });
    }
    static void TellShown() {
        Any([](Passage& passed) {
            passed.OnShown();
            return false;
        });
    }
    static void TellHeld() {
        Any([](Passage& passed) {
            passed.OnHeld();
            return false;
        });
    }
    static void TellHeldBefore(int64_t distance, int64_t length) {
        Any([&](Passage& passed) {
            passed.OnHeldBefore(distance, length);
            return false;
        });
    }
    static void TellStep() {
        Any([](Passage& passed) {
            passed.OnStep();
            return false;
        });
    }
    // Behind that earlier frame. False: this one doesn't follow any more.
    static bool TellFollows() {
        if (Any([](Passage& passed) { return !passed.MayFollow(); })) return false;
        Any([](Passage& passed) {
            passed.OnFollows();
            return false;
        });
        return true;
    }
    static bool AllHaveNext() {
        return !Any([](Passage& passed) { return !passed.HasNext(); });
    }
    static bool AnyIsOvertaken() {
        return Any([](Passage& passed) { return passed.IsOvertaken(); });
    }
    // A filter or a transition shows a frame as several pictures, of which this one is on its way. Marks and breaks
    // never part them.
    static Z_TIME WholeFrame(Z_TIME picture) {
        Any([&](Passage& passed) {
            const RestOfFrame rest = passed.GetRestOfFrame();
            picture.rtStartTime -= rest.before;
            picture.rtEndTime += rest.behind;
            return false;
        });
        return picture;
    }
    static bool BeginsFrame(const Z_TIME& picture) {
        const Z_TIME frame = WholeFrame(picture);
        return picture.eFFlags & eZFF_Reverse ? frame.rtEndTime == picture.rtEndTime
                                              : frame.rtStartTime == picture.rtStartTime;
    }
    static bool EndsFrame(const Z_TIME& picture) {
        if (Any([](Passage& passed) { return passed.ComesAgain(); })) return false;
        const Z_TIME frame = WholeFrame(picture);
        return picture.eFFlags & eZFF_Reverse ? frame.rtStartTime == picture.rtStartTime
                                              : frame.rtEndTime == picture.rtEndTime;
    }
    static double HighSpeed() {
        double speed = 0;
        Any([&](Passage& passed) { return (speed = passed.ReadAtHighSpeed()) != 0; });
        return speed;
    }

    Passage(const Passage&) = delete;
    Passage& operator=(const Passage&) = delete;

protected:
    Passage() : before_(std::exchange(latest, this)) {}
    ~Passage() { latest = before_; }

    // Options or gains have changed: offered again, the frame would look or sound different.
    virtual bool HasNewLook() { return false; }
    // It stands for others, and a pause is to show another picture in its place: HasNewLook tells when that is there.
    virtual bool AwaitsLook() { return false; }
    // The frame has been shown, and is refused only so that it comes again with its new look.
    virtual void OnShown() {}
    // A pause holds the frame, and shows it until it is over.
    virtual void OnHeld() {}
    // A step leaves it, for the next picture of the film.
    virtual void OnStep() {}
    // A pause holds a frame that began so much earlier in the film, and its length, 100 ns: this one hasn't been shown.
    virtual void OnHeldBefore(int64_t, int64_t) {}
    // False: the film has turned round at the earlier frame, or that one comes again.
    virtual bool MayFollow() { return true; }
    virtual void OnFollows() {}    // now comes this one
    // The frame that follows is there, or none follows.
    virtual bool HasNext() { return true; }
    // The film has been sent elsewhere since: only a pause shows the frame, while the picture from there is sought.
    virtual bool IsOvertaken() { return false; }
    // What of a frame's time lies beside the picture that is on its way, 100 ns.
    struct RestOfFrame {
        int64_t before = 0, behind = 0;
    };
    virtual RestOfFrame GetRestOfFrame() { return {}; }
    // The same picture goes out once more behind this, as at a slow speed.
    virtual bool ComesAgain() { return false; }
    // The playback rate for which the frame was read, if it stands for those that are left out at that rate; else 0.
    virtual double ReadAtHighSpeed() { return 0; }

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
