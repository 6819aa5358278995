/*
 * Settles which object counts as playing and whether a source still belongs to it, for the parts
 * that put out frames or take deliveries. An entry is followed inwards, from a command to its item
 * and on to the break in that, and the sources are compared with the result. Delayed work is tied
 * to the playlist's life through a link.
 */
#include "playlist/PlaylistParts.h"

#include "fileobject/OwnFilm.h"
#include "foundation/FrameRuntime.h"
#include "platform/com/Weak.h"
#include "platform/system/WorkPool.h"
#include "playlist/ListOptions.h"

namespace nolvaret {

using Item = ItemList::Item;

Item WithoutCommand(const Item& item) { return item && item->IsCommand() ? item->GetActiveItem() : item; }

Item ActiveForm(const Item& item) {
    // A command may have no active item yet, so held can be empty even for a valid entry.
    Item held = WithoutCommand(item), active = held ? held->GetActiveItem() : Item();
    return active ? active : held;
}

bool IsCurrentItem(const Item& item, IUnknown* object) {
    if (!item) return false;
    // While a break plays, the film around it doesn't match, but a command still matches by its
    // own object.
    return IsSameItem(ActiveForm(item)->Identity(), object) ||
           (item->IsCommand() && IsSameItem(item->Identity(), object));
}

bool TakesNoTime(const Item& owner, const Item& playing) {
    return playing->IsInterrupted() || (playing != owner && playing->HasClockTime());
}

std::vector<Item> EntriesOf(const ItemList& items, IUnknown* object) {
    const Item first = items.FindListItem(object);
    if (!first) return {};
    std::vector<Item> entries{first};
    if (QueryFor<IZItem>(object)) return entries;
    // With a nested list at entries 1 and 3, the first match is 1 and the scan from 2 adds 3.
    for (int32_t index = items.IndexOf(first) + 1; index < items.Count(); ++index)
        if (IsSameItem(items.At(index)->Identity(), object)) entries.push_back(items.At(index));
    return entries;
}

Item PlaylistParts::GetPlayingOrBackground() {
    return owner.ListState() == eZS_Stopped ? items.Background() : GetPlayingItem();
}

bool PlaylistParts::IsLoop() {
    // With an out point of 60 s, a list time of 450,000,000 (45 s) still loops, and 600,000,000
    // doesn't.
    return ReadOption(owner.Tree(), list_options::kLoop) || items.OutPoint() > ToSeconds(timecode.ListTime());
}

bool PlaylistParts::PlaylistContainsItem(IUnknown* source) {
    return IsCurrentItem(IsPlaying() ? items.Current() : items.Background(), source);
}

bool PlaylistParts::IsOffAir(IUnknown* source) {
    PlaylistOutput& output = owner.Output();
    return output.IsStopping() || !PlaylistContainsItem(source) || IsDeliveryClosedOn();
}

bool PlaylistParts::WaitsForItsTurn() {
    PlaylistOutput& output = owner.Output();
    if (output.GetInternalReceiver() <= 0) return false;
    ComPtr<IUnknown> receiver;
    output.PackerReceiverGet_I(nullptr, receiver.Put());
    const auto outer = receiver.As<IZFilmPlayer_I>();
    // A receiver that is counted but can't be fetched means waiting; one that is no film player
    // doesn't.
    return !receiver || (outer && !outer->FilmIsSeen_I());
}

bool PlaylistParts::HasLeft(IUnknown* source) {
    // A closed list that plays inside an item still has its slots.
    return owner.ListState() <= eZS_Closed || owner.Output().IsStopping() || !IsCurrentItem(items.Current(), source);
}

void PlaylistParts::PrepareRepeat() {
    const Item current = items.Current();
    if (current && !items.Next() && ReadOption(owner.Tree(), list_options::kFastRewind, "object"))
        PropsSetAny(current->InnerObject().Get(), "_fast_rewind_", "true");
}

std::function<void()> PlaylistParts::UnlessGone(std::function<void()> work) {
    ComPtr<IZLink_I> link = QueryFor<IZLink_I>(owner.Identity());
    return [link, work = std::move(work)] {
        // The borrow lasts until work returns, so what work refers to in the list stays valid.
        if (const Borrowed list(link.Get()); list) work();
    };
}

void PlaylistParts::Later(std::chrono::milliseconds delay, std::function<void()> work) {
    QueueWorkAfter(delay, UnlessGone(std::move(work)));
}

}    // namespace nolvaret
