// What the frames of the items lead to in the list: ends, breaks, and what comes behind a pause.
#pragma once
#include "output/PlaylistOutput.h"
#include "playlist/ItemList.h"

namespace nolvaret {

class PlaylistParts;

// On the delivering thread, which never waits for a step: what follows is one of the conductor.
class ListOutput : public PlaylistOutput {
public:
    HRESULT PackerReceiverSet_I(IUnknown* receiver, uint32_t flags) override;

protected:
    virtual PlaylistParts& List() = 0;

    // This list fades out: see FilmFadesOut_I. It plays on with what the last film has behind its out point. That
    // leaves its item, so the list may begin anew meanwhile; then a feed, which stays, ends its fade.
    HRESULT FadeOut();

    void OnRepeated(IUnknown* source) override;

private:
    bool IsBackgroundItem(IUnknown* source) override;
    void AwaitSwitch(IUnknown* source) override;
    HRESULT FindEnd(IUnknown* source, bool runsOn, Z_TIME* time, ListEnd* end) override;
    HRESULT OnEndOfFile(IUnknown* source, bool endList, bool isMediaEnd) override;
    bool PlaysOnBehindEnd(IUnknown* source) override;
    void OnOutgoingEnd(IUnknown* source) override;
    void OnStopOver() override;
    bool UpdateBreakState(IUnknown* source, const Z_TIME& time) override;
    void OnItemHeld(IUnknown* source, const Z_TIME& time) override;
    void StartDueBreaks(IUnknown* source) override;
    bool StandsAtEnd() override;
    bool StandsBefore(IUnknown* source) override;
    bool IsPauseNeeded_I() override;
    bool IsMutedInPause(IUnknown* source) override;
    void ResumeAfterPause_I() override;
    HRESULT ApplyPlaylistTimecode(IUnknown* source, Z_TIME* time, IZFFrame_I* frame) override;
    std::optional<int64_t> PlaceOf(IUnknown* source, int64_t frameTime) override;

    ListEnd CheckEnd(IUnknown* source, bool runsOn, Z_TIME* time);
    bool HoldAtEnd(IUnknown* source);
    bool FadesOut(IUnknown* source) const { return source && fading_.Get() == QueryFor<IUnknown>(source); }
    HRESULT EndFade();

    CAutoObj<IUnknown> fading_;    // the last film's object, while it plays on in the transition out of this list
};

}    // namespace nolvaret
