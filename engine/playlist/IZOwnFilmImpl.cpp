/*
 * Lets a list pass for a single film towards whatever plays it. Its phase comes from the list's
 * own state, while requests to leave, return or go back are handed to the item inside, and so
 * reach down through nested lists.
 */
#include "playlist/IZOwnFilmImpl.h"

#include "playlist/PlaylistParts.h"

namespace nolvaret {

using Item = ItemList::Item;

HRESULT IZOwnFilmImpl::PlayPhaseGet_I(ePlayPhase* phase, uint64_t* stretch) {
    const eZState state = List().owner.ListState();
    if (stretch) *stretch = 0;
    // The order of the tests matters: states above stopped run, closed and below are closed, and
    // only what lies between is asked whether it has ended.
    if (phase)
        *phase = state > eZS_Stopped      ? ePP_Running
                 : state <= eZS_Closed    ? ePP_Closed
                 : List().play.HasEnded() ? ePP_Ended
                                          : ePP_Stopped;
    return S_OK;
}

// Its items tell the rest themselves.
FilmState IZOwnFilmImpl::FilmState_I() {
    // A list that isn't playing has no owner item here, so it never counts as interrupted.
    const Item owner = List().IsPlaying() ? WithoutCommand(List().items.Current()) : Item(),
               playing = ActiveForm(owner);
    return {.isInterrupted = playing && TakesNoTime(owner, playing), .shift = List().items.Shift()};
}

void IZOwnFilmImpl::FilmReturns_I() {
    if (const Item current = WithoutCommand(List().items.Current())) current->ReturnToEnd();
}

void IZOwnFilmImpl::FilmLeft_I(int32_t isOver) {
    if (const Item current = WithoutCommand(List().items.Current())) current->MarkLeft(isOver);
}

HRESULT IZOwnFilmImpl::FilmLeavesHere_I(int64_t time) {
    const Item playing = List().GetPlayingItem();
    // The list settles its own position first. The film inside then gets the position of its item,
    // not `time`, which is the list's.
    List().position.LeaveAt(time, FilmState_I().isInterrupted);
    const auto film = playing ? playing->InnerObject().As<IZOwnFilm_I>() : nullptr;
    return film ? film->FilmLeavesHere_I(playing->Position()) : S_FALSE;
}

HRESULT IZOwnFilmImpl::FilmGoBack_I(double) {
    const Item playing = List().GetPlayingItem();
    const auto film = playing ? playing->InnerObject().As<IZOwnFilm_I>() : nullptr;
    // Always passes -1 down, whatever position was asked for. The seek is counted only on S_OK,
    // not on S_FALSE.
    const HRESULT hr = film ? film->FilmGoBack_I(-1) : S_FALSE;
    if (hr == S_OK) ++playing->Record()->seeks;
    return hr;
}

// Also behind the breaks at its end, see NestedList::HasBreakAtEnd.
HRESULT IZOwnFilmImpl::FilmNext_I(bool) {
    return ComCall([&] { return List().play.GoOnBehindEnd() ? S_OK : S_FALSE; });
}

}    // namespace nolvaret
