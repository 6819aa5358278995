// The step that a playlist does for each frame of its items.
#pragma once
#include "foundation/AutoObj.h"
#include "output/IZProxyImpl2.h"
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

    // Passes an end of stream to the playlist's own receiver, if it has one, even when `source` is no longer the
    // current one.
    HRESULT PutEOSQuiet(IUnknown* source, uint32_t flags);

    // Shows the background for that long in frame time, then plays on with the event "start". 0: no timed stop.
    void TimedStopSet_I(double seconds) { timedStop_.Set(seconds); }
    double TimedStopGet_I() { return timedStop_.Remaining(); }

    TransitionSlot& Transition() { return transition_; }

protected:
    PlaylistOutput();
    ~PlaylistOutput();

    void InitPlaylistOutput();    // from the object's constructor, instead of InitProxy

    // ---- What the playlist decides. Called on the delivering thread ----

    virtual bool IsBackgroundItem(IUnknown* source) = 0;

    // Whether the frame lies behind the end of the current item or of the list. The frame of a live item gets a time on
    // its item's timeline here. It waits for a switch to be complete, unless its source leaves: OUTPUT_E_OFF_AIR.
    enum class ListEnd { None, Item, List };
    virtual HRESULT FindEnd(IUnknown* source, Z_TIME* time, ListEnd* end) = 0;
    virtual HRESULT OnEndOfFile(const char16_t* channel, IUnknown* source, bool endList) = 0;
    virtual HRESULT PlaylistNext(IUnknown* source, bool endList) = 0;
    // Goes on to the next item when the pause stood at the end of one. PLAYLIST_E_END: the list is over, and its
    // listeners and its receiver know.
    virtual HRESULT PlayPendingNext() = 0;
    // Whether breaks are due behind a frame that has gone out, and their start. No lock but the frame lock is held.
    virtual bool UpdateBreakState(IUnknown* source, const Z_TIME& time) = 0;
    virtual void StartDueBreaks(IUnknown* source) = 0;

    HRESULT ApplyPlaylistTimecode(IUnknown* source, Z_TIME* time, IZFFrame_I* frame) override = 0;

private:
    struct Options;

    HRESULT ProcessFrame_I(const char16_t* channel, IUnknown* source, IZFFrame_I* frame) final;
    HRESULT MixTransition(IUnknown* source, ComPtr<IZFFrame_I>* frame);
    HRESULT FreezeForTransition(IUnknown* source);
    HRESULT EndItem(const char16_t* channel, IUnknown* source, bool isMediaEnd);
    HRESULT EndOutgoing(IUnknown* source);
    HRESULT PutOut(const char16_t* channel, IUnknown* source, IZFFrame_I* frame);
    void OnFrameRepeated(IZFFrame_I* frame) final;
    eZState ResumeAfterPause_I() final;

    std::unique_ptr<Options> options_;
    CAutoObj<IZFFrame_I> lastFrame_;    // that a transition may go on with
    TimedStop timedStop_;
    TransitionSlot transition_;
};

}    // namespace nolvaret
