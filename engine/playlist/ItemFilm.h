// What plays in an item: the object inside it, and the film of that.
#pragma once
#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <string>

#include "fileobject/OwnFilm.h"
#include "fileobject/PlayPhase.h"
#include "playlist/ContainerLink.h"
#include "playlist/ItemObject.h"
#include "playlist/ListOptions.h"
#include "readers/PlayRange.h"
#include "transitions/TransitionItem.h"

namespace nolvaret {

// Any thread may call.
class ItemFilm : public PlayRangeOwner, public TransitionItem {
public:
    virtual IUnknown* Identity() = 0;    // of the item
    PropertyTree& Tree() override = 0;
    ComPtr<IUnknown> InnerObject() override { return object_.Get(); }
    ComPtr<IUnknown> OriginalObject() const { return object_.Original(); }    // while a copy plays; else empty
    // Shared with all items of the same object, and another one after ReplaceInner.
    std::shared_ptr<ObjectRecord> Record() const { return object_.Record(); }

    // ---- What it is ----
    bool IsCommand() const { return !object_.Get(); }
    bool IsLiveItem() const;    // a live source of the family
    bool IsPlaylistItem() const;
    bool IsEmptyPlaylistItem() const;    // a nested list without entries, or only with skipped ones, can't be played
    bool NeedsItemTime() const { return (range_.Get().isLive && !IsInterrupted()) || IsLiveItem(); }
    bool PlaysOtherObject();    // by its name
    // What others send may stay away. Then the item's range goes on while the last picture stands.
    bool IsTimedOnAir() { return IsLiveItem() || ((range_.Get().isLive || PlaysOtherObject()) && !IsInterrupted()); }
    std::u16string Path();
    std::string FilmPath();    // also while news interrupt it
    ePlayPhase Phase() const;
    PlayRange::Values Range() const { return range_.Get(); }

    // ---- Another target may play in place of its film, or of one in its list ----
    // The range, the breaks and the place in the list stay the film's; to a client IZFile speaks of what plays.
    FilmState Film() const;
    FilmSupply Supply() const;
    HRESULT WaitsAt(double position) const;    // see FilmWaitsAt_I
    bool IsInterrupted() const { return Film().isInterrupted; }
    std::optional<double> InterruptedAt() override;    // the position of the film
    std::map<std::string, HRESULT> Lacks() const;      // the companion files that can't be read, and why
    bool HasWaitingTarget() const;    // in its object, behind what plays: interrupted or queued. Also in a nested list
    void PrepareFilm(const std::function<bool()>& isWanted);             // before a position ends what interrupts it
    void PrepareWaitingTarget(const std::function<bool()>& isWanted);    // before GoesOnBehindItsEnd
    void ReturnToEnd();    // the list has come back to it since: see FilmReturns_I

    // ---- What holds the item ----
    bool IsBreak() const { return static_cast<bool>(container_.Get().As<IZItem>()); }    // it lies in another item
    bool IsStopped() const;                                                              // its list, or one around that
    ComPtr<IUnknown> FindList() const;                                                   // also of a break
    bool TakePort(std::string_view target);                                              // see PortNeeded_I

    // ---- Where its frames go ----
    HRESULT ItemPackerReceiverSet(IUnknown* receiver, bool quietly = false);    // quietly: not telling the old one
    ComPtr<IUnknown> ItemPackerReceiverGet() const;    // the list that the object plays for, which may be another one
    // The item plays this object from now on. The old one is handed out as it is, running and connected; other items
    // may still play it. Inside a step of the list.
    ComPtr<IUnknown> ReplaceInner(IUnknown* object) { return object_.Replace(QueryFor<IUnknown>(object)); }
    HRESULT DetachItemObject() override;    // E_NOTIMPL for a nested list
    bool PlayOnBehindEnd() override;

protected:
    ComPtr<IZFile> InnerFile() const { return object_.Get().As<IZFile>(); }
    ComPtr<IZFile> PositionedFile() const { return range_.Get().isLive && !IsInterrupted() ? nullptr : InnerFile(); }
    // The same, while it is the film that plays.
    ComPtr<IZFile> OwnFile() const { return range_.Get().isLive || IsInterrupted() ? nullptr : InnerFile(); }

    friend ItemObject;
    ContainerLink container_;
    ItemObject object_{*this, container_};
    PlayRange range_{*this};
};

}    // namespace nolvaret
