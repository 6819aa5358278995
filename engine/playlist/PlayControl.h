// Start, pause and stop of the list as a whole.
#pragma once
#include "playlist/ItemStarter.h"

namespace nolvaret {

class PlaylistParts;

class PlayControl {
public:
    explicit PlayControl(PlaylistParts& list) : list_(list) {}

    // Below 0 the list runs, else it pauses: so many seconds, or with 0 until it is started.
    HRESULT SetPlayState_I(double pauseSeconds);
    // The background comes on air, with a time only for so long.
    void Stop(double seconds);
    // On the last picture of an item. The list moves on when the pause is over.
    void PauseAtEnd(double pauseSeconds);
    // Moves the list on if it pauses at such an end, or on a command. PLAYLIST_E_END: it is over, and everybody knows.
    HRESULT PlayPendingNext();
    void ForgetPendingNext() { pendingNext_ = false; }
    // Somebody has chosen where the list goes on.
    void PlaceChosen() { pendingNext_ = rewinds_ = false; }

    // S_FALSE: a command at the start of the list has stopped it again, or somebody who heard of the start.
    HRESULT PlaylistStart();
    HRESULT PlaylistStop();
    // Tells whoever plays this list, and the client, that it is over; then it goes back to its start.
    void ListEnded(IUnknown* source);

    // The background, running; empty when there is none, or when it can't be started. That isn't an error to the list.
    ItemList::Item StartBackground(HRESULT* result);

private:
    HRESULT ChangePlaying(double pauseSeconds);
    void SetRunState(double pauseSeconds);
    void RewindAfterEnd();
    HRESULT PutFirstOnAir(const ItemList::Item& item);

    PlaylistParts& list_;
    std::atomic<bool> pendingNext_{false};
    std::atomic<bool> rewinds_{false};    // the list has ended and isn't back at its start yet
    std::atomic<bool> resumes_{false};    // nobody has said otherwise since
};

}    // namespace nolvaret
