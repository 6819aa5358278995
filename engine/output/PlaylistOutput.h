// The step that a playlist does for each frame of its items.
#pragma once
#include <atomic>
#include <chrono>
#include <deque>
#include <functional>
#include <optional>

#include "output/IZProxyImpl2.h"
#include "output/StoodTime.h"
#include "output/TimedStop.h"
#include "transitions/TransitionSlot.h"

namespace nolvaret {

// Each frame is worked on as a clone: one that can't go out yet comes again, and must still have its own time and
// sound.
class PlaylistOutput : public IZProxyImpl2 {
public:
    // ---- From the items, on their readers' threads ----
    HRESULT ReceiverPutFrame_I(const char16_t* channel, IUnknown* source, IZFFrame_I* frame) final;
    // With a channel the item ends; without one it was only disconnected. flags: its picture is still needed.
    HRESULT ReceiverPutEOS_I(const char16_t* channel, IUnknown* source, uint32_t flags) final;
    HRESULT ReceiverPutFlush_I(const char16_t* channel, IUnknown* source, uint32_t flags) final;
    HRESULT PackerClose_I() override;

    // The list has ended, which its receiver has yet to hear.
    void PassEndUp() {
        PackerOfferEOS_I([this] { return GetState() <= eZS_Stopped; });
    }

    // Shows the background for that long in frame time, then tells OnStopOver. 0: no timed stop.
    void TimedStopSet_I(double seconds) { timedStop_.Set(seconds); }
    double TimedStopGet_I() {
        if (IsClocked_I()) timedStop_.FollowClock();
        return timedStop_.Remaining();
    }
    bool HasTimedStop_I() { return timedStop_.IsSet(); }
    bool TimedStopEnd_I() { return timedStop_.End(); }    // false: its frames have ended it

    TransitionSlot& Transition() { return transition_; }
    // The source gives nothing more to the transition that leads away from it, which goes on with its last picture:
    // S_FALSE. Anything else: there is no such transition.
    HRESULT FreezeForTransition(IUnknown* source);
    // It is silent, and goes on with that picture until it gives more.
    void StandInTransition(IUnknown* source);

    uint64_t Pictures() const { return pictures_; }          // that the items have given so far
    bool IsGivenFrame() const { return framesHere_ > 0; }    // by an item: it is on its way through the list

    // A pause for which no source offers a picture: the calling thread repeats the last one until the pause is over.
    // waits: for a frame that is still being delivered; else its thread may do it.
    // False: there is none.
    bool HoldLastPicture(IUnknown* source, bool waits);
    // The same while the list waits for what follows the source. Steps that come meanwhile are for that.
    void RepeatWhile(IUnknown* source, const std::function<bool()>& waits) { Repeat(source, waits, {}); }
    // While the source gives no frames, whether the list runs or pauses. The next one that comes takes over. The time
    // of a pause begins with the source's first picture, or after `longest` without one.
    void BridgeWhile(IUnknown* source, const std::function<bool()>& waits, std::chrono::milliseconds longest) {
        Repeat(source, waits, longest);
    }
    // How long the last picture has stood by now, 100 ns; 0 while frames come. To be called now and then, since a pause
    // doesn't count.
    int64_t CountStood();
    // How soon the next frame of what is on air is missing. 0: it is, and the last picture is to be repeated.
    std::chrono::milliseconds MissesFrameIn(IUnknown* source);
    void ForgetLastPicture() { Keep({}); }        // nothing is on air: what comes next mustn't begin with it
    bool HasPictureOf(IUnknown* source) const;    // the last one that was on air

protected:
    PlaylistOutput();
    ~PlaylistOutput();

    void InitPlaylistOutput();    // from the object's constructor, instead of InitProxy

    int64_t TakeStood();    // see CountStood; it has been taken into account

    // ---- What the playlist decides. Called on the delivering thread ----

    virtual bool IsBackgroundItem(IUnknown* source) = 0;
    // Returns when no switch is under way, or the source leaves in it.
    virtual void AwaitSwitch(IUnknown* source) = 0;

    // Whether the frame lies behind the end of the current item or of the list. The frame of a live item gets a time on
    // its item's timeline here. It waits for a switch to be complete, unless its source leaves: PACKER_E_NOT_NOW.
    // BreakFirst: a break plays before that frame, or news take titles off. NotYet: its time begins with the turn of
    // this list in another one. Stream: as Item, and its object sees to what follows. runsOn: the source can't wait,
    // see RunsOn.
    enum class ListEnd { None, Item, Stream, List, BreakFirst, NotYet };
    virtual HRESULT FindEnd(IUnknown* source, bool runsOn, Z_TIME* time, ListEnd* end) = 0;
    // The source has ended, or with it the list. isMediaEnd: see GoOnInTransition.
    virtual HRESULT OnEndOfFile(IUnknown* source, bool endList, bool isMediaEnd) = 0;
    // What fades out has ended, and goes on with what it has behind that.
    virtual bool PlaysOnBehindEnd(IUnknown* source) = 0;
    // What plays on in a transition to the background has ended.
    virtual void OnOutgoingEnd(IUnknown* source) = 0;
    // The list pauses behind the last picture of the item on air.
    virtual bool StandsAtEnd() = 0;
    // The list pauses at the start of this source, and its last picture before that stands.
    virtual bool StandsBefore(IUnknown* /*source*/) { return false; }
    virtual bool IsClocked_I() = 0;                                                        // see IZContainer_I
    virtual void HeardTracksKeep_I(const void* leaving, ComPtr<IZFFrame_I>* frame) = 0;    // the same
    virtual void OnStopOver() = 0;
    // Whether breaks are due behind a frame that has gone out. Only the frame lock is held.
    virtual bool UpdateBreakState(IUnknown* source, const Z_TIME& time) = 0;
    // A pause holds a frame, also one of an outer list.
    virtual void OnItemHeld(IUnknown* /*source*/, const Z_TIME& /*time*/) {}
    // Their start, without a lock: the list repeats that frame while they open. With BreakFirst also what news change.
    virtual void StartDueBreaks(IUnknown* source) = 0;

    bool IsMutedInPause(IUnknown* source) override;    // by the option
    void OnHeld(IZFFrame_I* frame) override;
    HRESULT ApplyPlaylistTimecode(IUnknown* source, Z_TIME* time, IZFFrame_I* frame) override = 0;

    // After a step that an end has led to: a source that a transition needs still goes on, or stands on its last
    // picture when it has no more. PLAYLIST_S_IN_TRANSITION: it has been detached from its item, and is to play on past
    // its out point. Else returns the step's result.
    HRESULT GoOnInTransition(IUnknown* source, bool isMediaEnd, HRESULT result);
    // A transition whose incoming side has no more frames goes on to its end, or until this list leaves the air.
    void FinishTransition();

private:
    struct Options;
    struct Passed;
    struct Parts;

    HRESULT ProcessFrame_I(const char16_t* channel, IUnknown* source, IZFFrame_I* frame) final;
    HRESULT TakeFrame(const char16_t* channel, IUnknown* source, IZFFrame_I* frame,
                      std::deque<ComPtr<IZFFrame_I>>* rest);
    HRESULT ShowFrame(const char16_t* channel, IUnknown* source, const ComPtr<IZFFrame_I>& current);
    bool FadeInAtEnd(IUnknown* source);
    void PutInPause(IUnknown* source, IZFFrame_I* frame);
    ComPtr<IZFFrame_I> PrepareForMix(const ComPtr<IZFFrame_I>& frame, IUnknown* leaving = nullptr);
    HRESULT TakeLastPicture(ComPtr<IZFFrame_I>* frame);
    HRESULT MixTransition(IUnknown* source, ComPtr<IZFFrame_I>* frame, std::deque<ComPtr<IZFFrame_I>>* rest);
    HRESULT EndItem(IUnknown* source, bool isMediaEnd);
    HRESULT EndOutgoing(IUnknown* source);
    HRESULT PutOut(const char16_t* channel, IUnknown* source, IZFFrame_I* frame);
    // That a transition or a pause may go on with.
    struct LastPicture {
        ComPtr<IZFFrame_I> frame;
        const void* source = nullptr;    // its identity, only to compare
        std::u16string channel;          // what it shows
    };
    LastPicture Last() const {
        Hold hold(lastLock_);
        return last_;
    }
    ComPtr<IZFFrame_I> LastFrame() const {
        Hold hold(lastLock_);
        return last_.frame;
    }
    void Keep(LastPicture picture) {    // the one before goes with the lock free
        Hold hold(lastLock_);
        std::swap(last_, picture);
    }
    void KeepPicture(const char16_t* channel, IUnknown* source, const ComPtr<IZFFrame_I>& frame);
    HRESULT RepeatLastPicture(const char16_t* channel, IUnknown* source);
    void Repeat(IUnknown* source, const std::function<bool()>& waits, std::optional<std::chrono::milliseconds> bridges);

    std::unique_ptr<Options> options_;
    mutable Lock lastLock_;
    LastPicture last_ GUARDED_BY(lastLock_);
    StoodTime stood_;
    TimedStop timedStop_;
    std::atomic<uint64_t> pictures_{0};
    std::atomic<int> framesHere_{0};
    TransitionSlot transition_;
};

}    // namespace nolvaret
