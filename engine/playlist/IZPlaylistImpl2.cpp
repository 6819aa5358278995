/*
 * Carries the clients' playlist calls to the parts of the list: changes go to the editor, times to
 * the position, and lookups are done here. Lookups find the item under a read hold and hand it out
 * after the hold has ended. Positions count from 0, and negative indexes name a role, such as the
 * current item.
 */
#include "playlist/IZPlaylistImpl2.h"

#include <nolvaret/BStr.h>

#include <cmath>

#include "playlist/ListOptions.h"
#include "playlist/PlaylistParts.h"

namespace nolvaret {
namespace {

using Item = ItemList::Item;

// Indexes below 0 that PlaylistGetByIndex takes instead of a place in the list: -3, for example,
// gives the current item.
enum Slot : int32_t { Playing = -1, Cued = -2, Current = -3, Next = -4 };

// Without a next item, Next gives the current one. Other values, so -1 but also -5, give what is
// on air.
Item FindSlot(PlaylistParts& list, int32_t index) {
    const Item current = list.items.Current(), next = list.items.Next();
    if (index == Cued) return list.breaks.GetCuedItem();
    if (index == Current) return current;
    if (index == Next) return next ? next : current;
    return list.play.FindOnAir();
}

}    // namespace

HRESULT IZPlaylistImpl2::PlaylistGetCount(int32_t* count, double* duration) {
    return ComCall([&] { return List().position.PlaylistGetCount(count, duration); });
}

HRESULT IZPlaylistImpl2::PlaylistGetByIndex(int32_t index, double* offset, BSTR* path, IZItem** item) {
    return ComCall([&] {
        Item found;
        bool isBreak = false, isOnAir = false;
        {
            // If the hold is given up, nothing is found and the caller gets Z_E_INDEX.
            ListHold hold(List().locks, LockMode::Read, "PlaylistGetByIndex");
            if (hold) found = index >= 0 ? List().items.At(index) : FindSlot(List(), index);
            // An item found by role that is neither current nor in the list has no offset there,
            // so -1 is reported for it.
            isBreak = index < 0 && found != List().items.Current() && List().items.IndexOf(found) < 0;
            // The cued item can be the one on air already; then its next film is meant, not the
            // present one.
            isOnAir = found && index == Cued && found == FindSlot(List(), Playing);
        }
        if (!found) return Z_E_INDEX;
        if (offset) *offset = isBreak ? -1 : ToSeconds(found->ListOffset());
        return found->HandOut(path, item, isOnAir ? FilmTarget::Next : FilmTarget::Present);
    });
}

HRESULT IZPlaylistImpl2::PlaylistAdd(IUnknown* object, const char16_t* path, const char16_t* params, int32_t* index,
                                     IZItem** item) {
    return ComCall([&] {
        Item added;
        HRESULT hr = List().editor.PlaylistAdd({object, path, params}, index, &added);
        // Detach passes the reference on to the caller, who has to release it. This runs after a
        // failure too, so `item` is written either way.
        if (item) *item = ComPtr<IZItem>(added).Detach();
        return hr;
    });
}

HRESULT IZPlaylistImpl2::PlaylistCommandAdd(const char16_t* command, const char16_t* param, IUnknown* target,
                                            int32_t* index, IZItem** item) {
    return ComCall([&] {
        Item added;
        HRESULT hr = List().editor.PlaylistCommandAdd(command, param, target, index, &added);
        if (item) *item = ComPtr<IZItem>(added).Detach();
        return hr;
    });
}

HRESULT IZPlaylistImpl2::PlaylistRemove(IZItem* item) {
    return ComCall([&] { return List().editor.PlaylistRemove(item); });
}

HRESULT IZPlaylistImpl2::PlaylistRemoveByIndex(int32_t index, int32_t extraCount) {
    return ComCall([&] { return List().editor.PlaylistRemoveByIndex(index, extraCount); });
}

HRESULT IZPlaylistImpl2::PlaylistReorder(int32_t index, int32_t move) {
    return ComCall([&] { return List().editor.PlaylistReorder(index, move); });
}

HRESULT IZPlaylistImpl2::PlaylistPosSet(int32_t index, double time, double preroll) {
    // Refused before the position sees it, as comparisons with NaN are false and can't bound it.
    if (std::isnan(time) || std::isnan(preroll)) return E_INVALIDARG;
    return ComCall([&] { return List().position.PlaylistPosSet(index, time); });
}

HRESULT IZPlaylistImpl2::PlaylistPosGet(int32_t* index, int32_t* nextIndex, double* fileTime, double* listTime) {
    return ComCall([&] { return List().position.PlaylistPosGet(index, nextIndex, fileTime, listTime); });
}

HRESULT IZPlaylistImpl2::PlaylistBackgroundSet(IUnknown* object, const char16_t* path, const char16_t* params,
                                               IZItem** item) {
    return ComCall([&] {
        // `item` is written only after success, with the background as the list now holds it.
        if (HRESULT hr = List().editor.PlaylistBackgroundSet({object, path, params}); FAILED(hr)) return hr;
        if (item) *item = ComPtr<IZItem>(List().items.Background()).Detach();
        return S_OK;
    });
}

HRESULT IZPlaylistImpl2::PlaylistBackgroundGet(BSTR* path, IZItem** item) {
    return ComCall([&] {
        // Both outputs are cleared first, so they are null when there is no background and the
        // answer is S_FALSE.
        if (path) *path = nullptr;
        if (item) *item = nullptr;
        const Item background = List().items.Background();
        return background ? background->HandOut(path, item) : S_FALSE;
    });
}

HRESULT IZPlaylistImpl2::PlaylistGetByOffset(double offset, int32_t* index, double* fileTime, BSTR* path,
                                             IZItem** item) {
    return ComCall([&] {
        if (index) *index = -1;
        if (fileTime) *fileTime = 0;
        if (std::isnan(offset)) return E_INVALIDARG;
        // Clients count from the list's in point: with that at 10 s, an offset of 5 s means 15 s
        // in the list.
        const int64_t time = ToRefTime(offset + ReadOption(List().owner.Tree(), list_options::kIn));
        // Comes before the search and outside its hold: offsets and durations up to that time must
        // be known for the comparison below.
        List().position.LearnLengthsTo(time);
        Item found;
        {
            ListHold hold(List().locks, LockMode::Read, "PlaylistGetByOffset");
            if (!hold) return Z_E_LOCK_GIVEN_UP;
            // The end is excluded: an entry at 10 s that lasts 5 s covers 10 s but not 15 s, which
            // belongs to the next. One without a length never matches. There is no early exit, so
            // the last match counts.
            for (const Item& entry : List().items.Items())
                if (time >= entry->ListOffset() && time < entry->ListOffset() + entry->ListDuration()) found = entry;
            if (!found) return E_INVALIDARG;
            if (index) *index = List().items.IndexOf(found);
            // Time within the entry: 12 s in the list gives 2 s for an entry that begins at 10 s.
            if (fileTime) *fileTime = ToSeconds(time - found->ListOffset());
        }
        return found->HandOut(path, item, FilmTarget::Own);    // whose time that is
    });
}

}    // namespace nolvaret
