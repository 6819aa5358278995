/*
 * Answers questions about what an item plays and passes requests on to it. Most methods ask the
 * current inner object for an interface and give a neutral answer if it has none, so they work for
 * files, lists, live sources and commands alike. DetachItemObject is the one that exchanges the
 * object, and the last methods climb through the containers around the item instead.
 */
#include "playlist/ItemFilm.h"

#include <nolvaret/BStr.h>

#include <utility>

#include "fileobject/FileSuccessor.h"
#include "packer/PackerInterfaces.h"
#include "playlist/NestedList.h"
#include "playlist/PlaylistParts.h"
#include "readers/OpenTargets.h"

namespace nolvaret {

bool ItemFilm::IsLiveItem() const { return static_cast<bool>(object_.Get().As<IZDevice>()); }

bool ItemFilm::IsPlaylistItem() const { return static_cast<bool>(object_.Get().As<IZPlaylist>()); }

bool ItemFilm::IsEmptyPlaylistItem() const {
    int32_t count = 0;
    const auto list = object_.Get().As<IZPlaylist>();
    if (!list || FAILED(list->PlaylistGetCount(&count, nullptr))) return false;
    ComPtr<IZItem> entry;
    // Goes from the last entry down to index 0, so a list of three asks for 2, 1 and 0. A list
    // without entries is empty at once; an entry that can't be had makes the answer no.
    while (--count >= 0)
        if (FAILED(list->PlaylistGetByIndex(count, nullptr, nullptr, entry.Put())) ||
            !CCoZItem::Of(entry.Get())->IsSkipped())
            return false;
    return true;
}

bool ItemFilm::PlaysOtherObject() { return IsObjectUrl(ToUtf8(Path())); }

ePlayPhase ItemFilm::Phase() const {
    const ComPtr<IUnknown> inner = object_.Get();
    ePlayPhase phase = ePP_Closed;
    eZState state = eZS_Closed;
    // The object's own phase goes first. Without one the state has to do, and anything above
    // closed, even stopped, counts as running.
    if (const auto player = inner.As<IZPlayPhase_I>())
        player->PlayPhaseGet_I(&phase, nullptr);
    else if (const auto object = inner.As<IZObject>(); object && SUCCEEDED(object->ObjectStateGet(&state)))
        phase = state > eZS_Closed ? ePP_Running : ePP_Closed;
    return phase;
}

FilmState ItemFilm::Film() const {
    const auto film = object_.Get().As<IZOwnFilm_I>();
    return film ? film->FilmState_I() : FilmState();
}

HRESULT ItemFilm::WaitsAt(double position) const {
    const auto film = object_.Get().As<IZOwnFilm_I>();
    return film ? film->FilmWaitsAt_I(position) : E_NOTIMPL;
}

FilmSupply ItemFilm::Supply() const {
    const auto film = object_.Get().As<IZOwnFilm_I>();
    // Without a film of its own nothing is known to hold it up, so it counts as coming.
    return film ? film->FilmSupply_I() : FilmSupply::Comes;
}

std::optional<double> ItemFilm::InterruptedAt() {
    // A nested list is left out, so the answer is about the item's own film.
    const FilmState film = IsPlaylistItem() ? FilmState() : Film();
    return film.isInterrupted ? std::optional(film.position) : std::nullopt;
}

bool ItemFilm::HasWaitingTarget() const {
    // For a nested list what counts is whether more follows behind its end, and for others whether
    // the film has a next one.
    const NestedList nested(object_.Get().As<IZContainerItem_I>());
    return nested ? nested->play.HasMoreBehindEnd() : Film().hasNext;
}

std::map<std::string, HRESULT> ItemFilm::Lacks() const {
    const auto film = object_.Get().As<IZOwnFilm_I>();
    return film ? film->FilmLacks_I() : std::map<std::string, HRESULT>();
}

void ItemFilm::PrepareFilm(const std::function<bool()>& isWanted) {
    if (const auto film = object_.Get().As<IZOwnFilm_I>()) film->FilmPrepare_I(isWanted);
}

void ItemFilm::PrepareWaitingTarget(const std::function<bool()>& isWanted) {
    if (const auto film = object_.Get().As<IZOwnFilm_I>()) film->NextPrepare_I(isWanted);
}

void ItemFilm::ReturnToEnd() {
    if (const auto film = object_.Get().As<IZOwnFilm_I>()) film->FilmReturns_I();
}

std::u16string ItemFilm::Path() {
    BStr path;
    // Objects without a file, such as live sources, give their name instead.
    if (const ComPtr<IZFile> file = InnerFile())
        file->FileNameGet(path.Put());
    else
        AskInner(object_.Get(), &IZObject::ObjectNameGet, path.Put());
    return std::u16string(path.View());
}

std::string ItemFilm::FilmPath() {
    const auto film = object_.Get().As<IZOwnFilm_I>();
    return film ? film->FilmName_I(FilmTarget::Own) : ToUtf8(Path());
}

HRESULT ItemFilm::ItemPackerReceiverSet(IUnknown* receiver, bool quietly) {
    ComPtr<IZPacker_I> packer = object_.Get().As<IZPacker_I>();
    return packer ? packer->PackerReceiverSet_I(receiver, quietly) : E_NOINTERFACE;
}

ComPtr<IUnknown> ItemFilm::ItemPackerReceiverGet() const {
    ComPtr<IUnknown> receiver;
    if (ComPtr<IZPacker_I> packer = object_.Get().As<IZPacker_I>())
        packer->PackerReceiverGet_I(nullptr, receiver.Put());
    return receiver;
}

bool ItemFilm::PlayOnBehindEnd() {
    const auto film = object_.Get().As<IZOwnFilm_I>();
    // Another success code than S_OK doesn't count as a fade.
    return film && film->FilmFadesOut_I() == S_OK;
}

// Puts a fresh successor in the place of the object, so that the old one can fade out. S_FALSE
// means that the item keeps its object, and a failure to create the successor does so too, since
// the exchange comes last.
HRESULT ItemFilm::DetachItemObject() {
    if (IsCommand()) return E_FAIL;
    if (IsPlaylistItem()) return E_NOTIMPL;
    // A feed may come back before the fade is over, and its port can't be had twice.
    if (NeedsItemTime() && !HasWaitingTarget()) return S_FALSE;
    const auto old = object_.Get().As<IZFileSuccessor_I>();    // a live source has none
    // An object that other items play as well, or that belongs to the client, mustn't be exchanged
    // under them.
    if (!old || Record()->Items().size() > 1 || ReadOption(Tree(), item_options::kExternalObject)) return S_FALSE;
    ComPtr<IZObject> fresh;
    if (HRESULT hr = old->SuccessorCreate_I(fresh.Put()); FAILED(hr)) return hr;
    if (auto file = ReplaceInner(fresh.Get()).As<IZFile>()) file->FileInOutSet(0, 0);
    return S_OK;
}

bool ItemFilm::TakePort(std::string_view target) {
    const ComPtr<IZContainer_I> list = container_.Get();
    return list && list->PortNeeded_I(Identity(), target);
}

bool ItemFilm::IsStopped() const {
    eZState state = eZS_Running;
    // Climbs from the nearest container outwards until one is found stopped. Lists that are items
    // themselves are passed over, and only those that stand alone are asked. Without a container
    // the start value remains, and the item doesn't count as stopped.
    for (ComPtr<IZContainer_I> above = container_.Get(), outer; above && state > eZS_Stopped;
         above = std::move(outer)) {
        if (const auto list = above.As<IZPlaylist>(); list && !above.As<IZItem>())
            list.As<IZObject>()->ObjectStateGet(&state);
        above->ContainerGet_I(outer.Put());
    }
    return state <= eZS_Stopped;
}

ComPtr<IUnknown> ItemFilm::FindList() const {
    ComPtr<IZContainer_I> above = container_.Get(), outer;
    // Passes containers that are items, as with an item in a break, and stops at the first that
    // isn't one. The result is empty if there is none.
    for (; above && above.As<IZItem>(); above = std::move(outer)) above->ContainerGet_I(outer.Put());
    return above.As<IUnknown>();
}

}    // namespace nolvaret
