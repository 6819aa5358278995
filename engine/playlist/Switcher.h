// Moves the playlist's output from one item to another.
#pragma once
#include <functional>
#include <optional>

#include "playlist/ItemList.h"

namespace nolvaret {

class PlaylistParts;

// Why the output moves, which decides on the transition.
enum class SwitchMode {
    Return = -1,     // from a break back into its item
    Position = 0,    // a client has chosen a time
    Onward = 1,      // everything else
    Stop = 2,        // to the background; the next start goes on with the item
};

// The only place that connects items. Inside a step.
class Switcher {
public:
    explicit Switcher(PlaylistParts& list) : list_(list) {}

    // Either may be empty, and each stands for its active form: its playing break, or the item that a command holds.
    // That form of `from` ends here; to keep it, name the form itself. When `to` has a playing break, `to` leaves the
    // air for it. The first frame of `to` waits for the end of the step. A failure leaves nothing connected.
    //
    // `to` has been started. Only an object that it shares with `from` couldn't be prepared: that is seeked to
    // `position` here, in seconds from the in point, or with 0 and below to its start.
    //
    // A transition that runs ends here, and the next one begins if one of the two items describes it. What leaves then
    // stays connected until that is over.
    //
    // S_FALSE: a handler of "switch" has switched to something else, which stays on air. Or `leadsElsewhere`, which is
    // asked once `from` has left, has said that another item comes first: the next switch, from the same one, is to
    // that.
    HRESULT SwitchWithTransition(const ItemList::Item& from, const ItemList::Item& to, SwitchMode mode,
                                 double position = 0, const std::function<bool()>& leadsElsewhere = {});
    // The playing item again, as it is, after somebody else has taken it off air.
    HRESULT Reconnect(const ItemList::Item& playing);
    bool IsOnAir(const ItemList::Item& item) const;     // its frames come to us, if there are any
    bool FadesOut(const ItemList::Item& item) const;    // which would end if it was started
    // What a stopped list still fades out goes to its new position when that is over, or at the next start. In seconds;
    // below 0: where it begins. False: it can go there now.
    bool SendBehindFade(const ItemList::Item& item, double position);
    // Where an item goes on that has been closed, in seconds. None: it has no pictures of a known rate.
    static std::optional<double> BehindLastPicture(const ItemList::Item& item, double playbackRate);
    // Takes an item that has left the list off air, if it is there.
    void Drop(const ItemList::Item& item);

private:
    bool BeginTransition(const ItemList::Item& leaving, const ItemList::Item& to, SwitchMode mode);
    void Disconnect(const ItemList::Item& item, bool quietly = false);    // quietly: a transition into it stays
    void PassFormats(const ItemList::Item& item);
    HRESULT Enter(const ItemList::Item& item);
    void FireSwitch(const ItemList::Item& item, std::string_view path, std::string_view param);

    PlaylistParts& list_;
    ItemList::Item passedOver_{};    // what had left the air for this makes room for another item
};

}    // namespace nolvaret
