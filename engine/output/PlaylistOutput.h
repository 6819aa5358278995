// The step that a playlist does for each frame of its items.
#pragma once
#include "foundation/RWSynchro.h"
#include "output/IZProxyImpl2.h"

namespace nolvaret {

class TransitionSlot;

class PlaylistOutput : public IZProxyImpl2 {
public:
    // ---- From the items, on their readers' threads ----
    HRESULT ReceiverPutFrame_I(const char16_t* channel, IUnknown* source, IZFFrame_I* frame) final;
    // With a channel the item ends; without one it was only disconnected. flags: its picture is still needed.
    HRESULT ReceiverPutEOS_I(const char16_t* channel, IUnknown* source, uint32_t flags) final;
    HRESULT ReceiverPutFlush_I(const char16_t* channel, IUnknown* source, uint32_t flags) final;

    // An end of stream for the playlist's receiver that doesn't count as the end of the list.
    HRESULT PutEOSQuiet(IUnknown* source, uint32_t flags);

    // Shows the background for so long, in frame time, then plays on. 0: no more.
    void TimedStopSet_I(double seconds);

protected:
    PlaylistOutput();
    ~PlaylistOutput();

    void InitPlaylistOutput();    // from the object's constructor, instead of InitProxy

    // ---- What the playlist decides. Called on the delivering thread ----

    // An item with its transition slot, which lives as long as the item.
    struct SlotItem {
        ComPtr<IUnknown> item;
        TransitionSlot* slot = nullptr;
        explicit operator bool() const { return slot != nullptr; }
    };
    // What plays now: the current item or the break in it; the background while the list is stopped, if asked for.
    virtual SlotItem GetPlayingItem(bool useBackground) = 0;
    virtual SlotItem GetBackgroundItem() = 0;
    virtual bool IsBackgroundItem(IUnknown* source) = 0;

    // The list lock is only tried, for as long as the source is on air. No lock is needed for that question.
    virtual CRWSynchroLiteRW& ListLock() = 0;
    virtual bool PlaylistContainsItem(IUnknown* source) = 0;

    // Whether the frame lies behind the end of the current item or of the list. The list lock is held for reading. Live
    // items have no time line of their own: theirs is put on the frame.
    enum class ListEnd { None, Item, List };
    virtual ListEnd CheckEnd(IUnknown* source, Z_TIME* time) = 0;
    virtual HRESULT OnEndOfFile(const char16_t* channel, IUnknown* source, bool endList) = 0;
    virtual HRESULT PlaylistNext(IUnknown* source, bool endList) = 0;
    // Plays on after a stop, as a client's start does.
    virtual void PlayAfterStop() = 0;
    // Goes on to the next item when the pause stood at the end of one. PLAYLIST_E_END: the list is over, and that has
    // been told.
    virtual HRESULT PlayPendingNext() = 0;
    // Breaks that begin with this frame. No lock is held.
    virtual HRESULT StartDueBreaks(IUnknown* /*source*/, const Z_TIME& /*time*/) { return S_OK; }

    HRESULT ApplyPlaylistTimecode(IUnknown* source, Z_TIME* time, IZFFrame_I* frame) override = 0;

private:
    HRESULT ProcessFrame_I(const char16_t* channel, IUnknown* source, IZFFrame_I* frame);
    eZState ResumeAfterPause_I() final;
    void CountTimedStop(const Z_TIME& time);
};

}    // namespace nolvaret
