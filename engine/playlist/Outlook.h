// What the list can play now, what may still come, and what is gone for this turn.
#pragma once
#include <vector>

#include "playlist/Awaited.h"
#include "playlist/ItemList.h"

namespace nolvaret {

class PlaylistParts;

// What lies between an item and its first picture. From Closed on it is to be opened first.
enum class Readiness {
    Nothing,    // a command, or a nested list without entries
    Ready,      // it only has to be started
    Closed,     // a film, a still or a nested list: it opens at its turn, however long that takes
    Failed,     // the same, but it couldn't be opened ahead of its turn, and is passed over there
    Missing,    // a network or another object sends it, and it is closed, is being opened or has lost its signal
};
inline bool IsClosed(Readiness readiness) { return readiness == Readiness::Closed || readiness == Readiness::Failed; }
// As far as is known: what is missing now may come back until then.
inline bool HasTurn(Readiness readiness) { return readiness != Readiness::Nothing && readiness != Readiness::Failed; }

// It only looks. Any thread may ask; a nested list counts as what it stands on.
class Outlook {
public:
    explicit Outlook(PlaylistParts& list) : list_(list) {}

    // ---- One item ----
    Readiness ReadinessOf(const ItemList::Item& item) const;
    bool CanPlay(const ItemList::Item& item) const;      // in place of another one
    bool MayFollow(const ItemList::Item& item) const;    // it can play, and hasn't failed to open for its next turn
    Awaited About(const ItemList::Item& item) const;
    bool MayStillCome(const ItemList::Item& item, Wanted wanted, Awaited::Clock::time_point turn) const;
    static bool IsOpening(const ItemList::Item& item);    // it isn't open yet
    bool IsHung(const ItemList::Item& item) const;        // in its opening
    bool IsOpen(const ItemList::Item& item) const;
    // Off air it has lost its disk or its sender, and would show one last picture until that answers.
    bool IsLostOffAir(const ItemList::Item& background) const;

    // ---- What others send ----
    static bool IsRemote(const ItemList::Item& item);     // it comes from a network or another object
    static bool IsFilling(const ItemList::Item& item);    // it has just been opened, and has no picture yet
    static bool HasFrame(const ItemList::Item& item);
    static int64_t SilenceOf(const ItemList::Item& item);    // 100 ns: see IZRelay_I
    static bool IsSilent(const ItemList::Item& item);
    static std::chrono::milliseconds LongestSilence(const ItemList::Item& item);    // that it may have on air
    // Its sender has said nothing for longer than that.
    static bool IsSilentTooLong(const ItemList::Item& feed);
    // A feed on air has given all its pictures, and its reader waits for the next one.
    static bool AwaitsPacket(const ItemList::Item& feed);
    // What plays another list looks itself whether that sends again, or another one of its name does.
    static bool LooksForSender(const ItemList::Item& item);
    static bool MayBeBack(const ItemList::Item& item);    // under its name
    // Where a feed goes on behind its break, or when the list around this one comes back.
    bool WaitsOffAir(const ItemList::Item& item) const;

    // ---- What follows ----
    // What the list comes to behind this item. Out of its turn a command leads it elsewhere before its start time, too.
    ItemList::Item FindNext(const ItemList::Item& item, bool inTurn = true) const;
    // The item, or what a command leads to. A command again: nothing else is in the list.
    ItemList::Item BehindCommands(ItemList::Item item) const;
    // From this item on, up to one that can play, if there is any.
    std::vector<ItemList::Item> FindCandidates(const ItemList::Item& first, Readiness* ofLast = nullptr) const;
    ItemList::Item FindStandIn(const ItemList::Item& item) const;    // the item, or the first behind it that can play
    bool CanPlayFrom(const ItemList::Item& first) const;             // that one, or what follows it
    // What may follow the current item: the entry behind it, and while that can't be opened those that stand in.
    std::vector<ItemList::Item> FindComing() const;
    // The feeds behind the next item whose turn is near.
    std::vector<ItemList::Item> FindSoon() const;
    // The breaks that come before its first picture. atItsTime: the owner's start time has come, and so have its breaks
    // that have the same.
    std::vector<BreakList::Entry> FindFirstBreaks(const ItemList::Item& owner, bool atItsTime = false) const;
    bool MustOpen(const ItemList::Item& item) const;    // or a step to it would, with the same for commands
    bool MustOpenNext() const;
    bool MustOpenFirstBreak(const ItemList::Item& owner, bool atItsTime = false) const;    // it is a film
    bool HasOpenFirst() const;                                                             // see StandBy::OpenFirst

    // Something else can play in place of an item that a network or another object sends, or whose disk gives nothing
    // more.
    bool HasSubstitute(const ItemList::Item& playing) const;
    bool HasOther(const ItemList::Item& playing) const;    // item, which can play when this one is left
    // From `next` on nothing can play, and yet the list isn't over: it loops, and what others send may come back.
    bool AwaitsSender(const ItemList::Item& next) const;

    int32_t CountItems() const;
    bool PreparesNext() const;    // else an item is opened at its turn
    bool IsAtRest() const;        // a nested list keeps its slots while it is closed, until its next turn

private:
    bool CanPlay(const ItemList::Item& item, Readiness readiness) const;
    static bool IsLost(const ItemList::Item& playing);

    PlaylistParts& list_;
};

}    // namespace nolvaret
