// How the parts of a playlist reach each other and the playlist itself.
#pragma once
#include <chrono>
#include <functional>

#include "output/PlaylistOutput.h"
#include "playlist/BreakPlayer.h"
#include "playlist/Conductor.h"
#include "playlist/FeedPorts.h"
#include "playlist/FilmDisks.h"
#include "playlist/FilmLengths.h"
#include "playlist/History.h"
#include "playlist/ItemCalls.h"
#include "playlist/ItemCloser.h"
#include "playlist/ItemList.h"
#include "playlist/ItemStarter.h"
#include "playlist/ListDocument.h"
#include "playlist/ListEditor.h"
#include "playlist/ListOptions.h"
#include "playlist/ListPosition.h"
#include "playlist/ListSpeed.h"
#include "playlist/NextItem.h"
#include "playlist/OpenFailures.h"
#include "playlist/OuterList.h"
#include "playlist/Outlook.h"
#include "playlist/OwnBackground.h"
#include "playlist/PlayControl.h"
#include "playlist/PlaylistTimecode.h"
#include "playlist/ScheduledStarts.h"
#include "playlist/StandBy.h"
#include "playlist/Switcher.h"
#include "playlist/Titles.h"

namespace nolvaret {

// What the parts need of the playlist object.
class ListOwner {
public:
    virtual IUnknown* Identity() = 0;
    virtual PropertyTree& Tree() = 0;
    virtual PlaylistOutput& Output() = 0;
    virtual double PlaybackRate() = 0;

    // As clients see it. No lock.
    virtual eZState ListState() = 0;
    virtual void SetListState(eZState state) = 0;

    virtual void ApplyScaleType() = 0;    // that the options say
    virtual void FireListEvent(std::string_view channel, std::string_view event, std::string_view param,
                               IUnknown* object) = 0;

protected:
    ~ListOwner() = default;
};

// Which item plays? ItemList::Current is the entry whose turn it is. From there inwards:
ItemList::Item WithoutCommand(const ItemList::Item& item);    // the item that a command stands for
ItemList::Item ActiveForm(const ItemList::Item& item);        // and the break that plays in that one
// PlaylistParts::GetPlayingItem is the active form of the current entry, BreakPlayer::GetCuedItem what comes behind it.

// A member of the playlist. Each part has one job and no COM in it, and may call all others.
class PlaylistParts {
public:
    PlaylistParts(ListOwner& owner, CRWSynchroLiteRW& listLock) : owner(owner), locks(listLock) {}

    ListOwner& owner;
    ListLocks locks;
    History history;
    OuterList outer{*this};
    ScheduledStarts scheduledStarts{*this};
    Scheduler scheduler{scheduledStarts};
    ItemList items{locks, scheduler};
    Titles titles{*this};
    Conductor conductor{*this};
    Switcher switcher{*this};
    Outlook outlook{*this};
    FilmDisks disks{*this};
    FilmLengths lengths{*this};
    FeedPorts ports{*this};
    StandBy standBy{*this};
    ItemStarter starter{*this};
    ItemCloser closer{*this};
    OpenFailures failures{*this};
    BreakPlayer breaks{*this};
    NextItem next{*this};
    PlayControl play{*this};
    ListPosition position{*this};
    ListSpeed speed{*this};
    ItemCalls calls{*this};
    ListEditor editor{*this};
    OwnBackground background{*this};
    PlaylistTimecode timecode{*this};
    ListDocument document{*this};

    void FireEvent(std::string_view event, std::string_view param = {}) {    // of the list as a whole
        owner.FireListEvent(document.Name(), event, param, owner.Identity());
    }

    // ---- What several parts ask ----
    bool IsPlaying() { return owner.ListState() > eZS_Stopped; }
    bool IsLoop();    // it begins again behind its last entry; one that ends at a time does so until then
    CCoZItem::ListRate Rate() {
        return [this] { return owner.PlaybackRate(); };
    }
    ItemList::Item GetPlayingItem() { return ActiveForm(items.Current()); }    // it plays now or will first
    ItemList::Item GetPlayingOrBackground();                                   // which shows while the list is stopped
    // Whether frames of this object belong to what is on air. It takes no lock.
    bool PlaylistContainsItem(IUnknown* source);
    bool WaitsForItsTurn();    // in the list around it, to which its frames go, or with that one in another
    // For a frame that waits for a step's end. Who closes what it comes from may hold a lock that the step needs.
    bool IsOffAir(IUnknown* source);
    // Whether a delivery from this source has no step to take any more: it isn't current, or the list closes.
    bool HasLeft(IUnknown* source);
    // Without a next item the current one gets ready to play again.
    void PrepareRepeat();
    // The same work, for any time: the playlist stays while it runs, and it does nothing once that has gone. It may
    // wait for ever, so it doesn't own the playlist: the last owner ends its waits.
    std::function<void()> UnlessGone(std::function<void()> work);
    // On another thread, unless the playlist has gone by then.
    void Later(std::chrono::milliseconds delay, std::function<void()> work);
};

// Whether the object is this item or plays for it; never for an empty one.
bool IsCurrentItem(const ItemList::Item& item, IUnknown* object);
// The film stands while this plays in its place: news, or a break by the clock.
bool TakesNoTime(const ItemList::Item& owner, const ItemList::Item& playing);
// The entry itself, or all that play a nested list.
std::vector<ItemList::Item> EntriesOf(const ItemList& items, IUnknown* object);

}    // namespace nolvaret
