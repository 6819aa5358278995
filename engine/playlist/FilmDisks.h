// What the disks of the films say. One that doesn't answer, or has lost them, costs its time once and not for each
// film.
#pragma once
#include <future>
#include <set>
#include <string>
#include <vector>

#include "playlist/ItemList.h"

namespace nolvaret {

class PlaylistParts;

// With the locks free. No answer is waited for longer than a healthy disk needs.
class FilmDisks {
public:
    explicit FilmDisks(PlaylistParts& list) : list_(list) {}

    // That of the first film again and again. While it doesn't answer, that of those behind it too: each time of as
    // many more as are silent, up to one that answers.
    void AskDisks(const ItemList::Item& first);
    static void AskDisk(const ItemList::Item& item);

    static bool IsDiskLate(const ItemList::Item& item);    // a healthy one would have answered
    // It has given nothing for as long as it may on air: the film can't be opened, or would stop soon.
    bool GivesNothing(const ItemList::Item& item) const;
    bool PassSilentDisk(const ItemList::Item& item);    // then it counts as one that couldn't be opened

    // Before it is opened, so that its turn needs no other try if it is damaged.
    void StampFilm(const ItemList::Item& item);
    bool IsStillDamaged(const ItemList::Item& item);    // it couldn't be played, and is still the same
    // Those of films that couldn't be opened. One that has timed out has had its time.
    static void AddFailedFolders(const ItemList::Item& item, std::set<std::string>* folders);

private:
    PlaylistParts& list_;
};

// For a walk over items in their order. Where one film isn't there, as on an archive that is gone, one look tells that
// of many behind it too: a try of each would take a moment and a server.
class GoneFilms {
public:
    explicit GoneFilms(PlaylistParts& list) : list_(list) {}

    bool Pass(const ItemList::Item& item);    // true: it couldn't be opened just now

private:
    void Look(const ItemList::Item& first);

    PlaylistParts& list_;
    ItemList::Item before_;
    std::vector<ItemList::Item> gone_;
    std::future<void> look_{};    // the last one: their disk may not have answered yet
};

}    // namespace nolvaret
