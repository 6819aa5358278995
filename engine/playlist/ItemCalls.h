// What clients ask of an item, where that is the list's to do.
#pragma once
#include "playlist/ItemList.h"

namespace nolvaret {

class PlaylistParts;

// Steps of their own. `item`: an entry, or the nested list that one plays, which has been asked the same.
class ItemCalls {
public:
    explicit ItemCalls(PlaylistParts& list) : list_(list) {}

    // The list goes there, and those around it come along.
    HRESULT SendTo(IUnknown* item, double position, double preroll);
    HRESULT Play(IUnknown* item, bool byClock);
    // News for the item on air, while the list goes on from it: they come with the film that follows. S_FALSE: the item
    // takes them itself.
    HRESULT GiveNews(IUnknown* item, const char16_t* path, const char16_t* params);

    HRESULT FollowChange(IUnknown* item);    // its length, its start time, or what it plays
    HRESULT FollowSkip(IUnknown* item);      // it is to be skipped, or isn't any more

private:
    HRESULT PlayHere(IUnknown* item, bool byClock);

    PlaylistParts& list_;
};

}    // namespace nolvaret
