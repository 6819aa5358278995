/*
 * Answers the film that plays in a list: whether it counts, what follows its end, and whether the
 * list is seen or paused. Most calls first match the source with the item on air, and do nothing
 * or answer S_FALSE if another one plays.
 */
#include "playlist/IZFilmPlayerImpl.h"

#include "platform/system/WorkPool.h"
#include "playlist/PlaylistParts.h"

namespace nolvaret {

using Item = ItemList::Item;

// Empty: another one plays.
static Item OnAir(PlaylistParts& list, IUnknown* source) {
    Item playing = list.GetPlayingItem();
    return IsCurrentItem(playing, source) ? playing : nullptr;
}

HRESULT IZFilmPlayerImpl::FilmBegins_I(IUnknown* source, int32_t isAnew) {
    const Item playing = OnAir(List(), source);
    if (!playing) return S_FALSE;
    playing->FilmBegins(isAnew);
    // Only a fresh start clears the pending next item and puts the list back to the beginning of
    // this one.
    if (isAnew) {
        List().play.ForgetPendingNext();    // a step has led there
        List().position.ComeBackTo(playing, 0);
    }
    return S_OK;
}

void IZFilmPlayerImpl::FilmOpened_I(IUnknown* source) {
    PlaylistParts& list = List();
    // Its handler may use the item, which is in a turn here.
    if (const Item playing = OnAir(List(), source))
        QueueWork(list.UnlessGone([&list, playing] { list.failures.ReportLack(playing, true); }));
}

HRESULT IZFilmPlayerImpl::FilmEnds_I(IUnknown* source, int32_t repeats) {
    const Item playing = OnAir(List(), source);
    if (!playing) return S_FALSE;
    // S_OK means that a break waits at the end the film runs towards, which depends on the sign of
    // the rate. Only without one are the breaks rewound for a repeat.
    if (playing->Breaks().HasBreakAtEnd(List().owner.PlaybackRate() > 0)) return S_OK;
    if (repeats) playing->Breaks().Rewind();
    return S_FALSE;
}

HRESULT IZFilmPlayerImpl::FilmRepeats_I(IUnknown* source) {
    ListHold hold(List().locks, LockMode::Read, "FilmRepeats_I", [&] { return List().IsOffAir(source); });
    const Item current = hold ? List().items.Current() : Item();
    // True when the item would follow itself. If the hold is given up because the source is off
    // air, there is no current item to compare.
    return IsCurrentItem(current, source) && List().next.FindFollowing(current) == current ? S_OK : S_FALSE;
}

HRESULT IZFilmPlayerImpl::FilmCanBeLeft_I(IUnknown* source) {
    const Item playing = OnAir(List(), source);
    if (!playing) return S_FALSE;
    // Another item in this list is enough. Otherwise a list that doesn't loop asks the one around
    // it, and so on outwards; a looping list answers S_FALSE, as it doesn't end with the film.
    if (List().outlook.HasOther(playing)) return S_OK;
    ComPtr<IUnknown> outer;
    if (!List().IsLoop())
        List().owner.Output().PackerReceiverGet_I(nullptr, outer.Put());    // this list ends with the film
    const auto player = outer.As<IZFilmPlayer_I>();
    return player ? player->FilmCanBeLeft_I(List().owner.Identity()) : S_FALSE;
}

// Behind a break the item isn't on air yet.
void IZFilmPlayerImpl::FilmLoops_I(IUnknown* source) {
    Item looping = WithoutCommand(List().items.Current());
    if (!IsSameItem(looping ? looping->Identity() : nullptr, source)) looping = OnAir(List(), source);
    if (looping) List().owner.FireListEvent(ToUtf8(looping->Path()), "start", "loop", source);
}

HRESULT IZFilmPlayerImpl::FilmChanged_I(IUnknown* source) {
    const Item playing = OnAir(List(), source);
    if (!playing) return S_FALSE;
    List().breaks.RemoveWithFilm(playing);
    return S_OK;
}

bool IZFilmPlayerImpl::FilmIsSeen_I() { return !List().WaitsForItsTurn(); }

bool IZFilmPlayerImpl::FilmIsHeld_I() { return List().owner.ListState() == eZS_Paused; }

}    // namespace nolvaret
