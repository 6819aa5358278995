/*
 * Makes one entry of a playlist out of an inner object, which may be a film, a live source, a
 * nested list or nothing but a command. Client calls either go to the inner object or, where they
 * would change what is on air, up to the containing list, which then drives the item through its
 * ItemFile... methods. Changes travel the other way: the range is worked out anew first, then the
 * container is told, and a nested item passes that on outwards. Items that play the same object
 * share one ObjectRecord, so a change made through one of them reaches its sharers too.
 */
#include "playlist/CCoZItem.h"

#include <nolvaret/BStr.h>

#include <algorithm>
#include <cmath>
#include <utility>

#include "fileobject/ChangeType.h"
#include "fileobject/FileCreation.h"
#include "fileobject/FilmTimecodes.h"
#include "fileobject/ObjectCommands.h"
#include "fileobject/PlayRangeEnd.h"
#include "foundation/DateTime.h"
#include "foundation/FrameRuntime.h"
#include "foundation/PlaybackRate.h"
#include "foundation/TextTools.h"
#include "foundation/Timecode.h"
#include "foundation/ValueText.h"
#include "output/OutputOptions.h"
#include "platform/system/WorkPool.h"
#include "playlist/ItemCreation.h"
#include "playlist/ListLocks.h"
#include "playlist/ListOptions.h"
#include "playlist/PlaylistParts.h"
#include "playlist/Rings.h"
#include "proptree/XmlReader.h"

namespace nolvaret {
namespace {

// After a position into a break at its end a film stands on its last picture, which lies before that, and after a fade
// into the break behind its range. True: it has got more to show.
bool GoesOnBehindPosition(CCoZItem& item, bool isOtherTarget, int64_t out) {
    // Behind a changed range it tests and seeks in one: with an old end of 10 s and a new one of
    // 12 s the film is put just behind 10 s and the answer is true. With a new end of 10 s or less
    // nothing moves and the answer is false.
    if (isOtherTarget) return item.IsInterrupted() || !item.HasWaitingTarget();    // else that follows by itself
    item.UpdateRange();
    return item.Range().out > out && SUCCEEDED(item.ItemFilePosSet(ToSeconds(out) + kMargin));
}

// A film that had ended may go on behind the change: then that end leads nowhere any more.
HRESULT ChangeFilm(CCoZItem& item, auto&& change, bool isOtherTarget = false) {
    // These three are read before change() runs, because it alters the very phase and range they
    // describe.
    const bool isOver = item.IsInBreak() && item.Breaks().IsOver();
    const bool hadEnded = item.Phase() == ePP_Ended && !item.IsBehindRange();    // else it has only faded out there
    const int64_t out = item.Range().out;
    const HRESULT hr = change();
    if (FAILED(hr)) return hr;
    // A film that had ended goes on if the change has taken it out of that phase. One that hadn't
    // matters only if its breaks at the end are over, and just then GoesOnBehindPosition may be
    // asked, since it seeks as well.
    if (hadEnded ? item.Phase() == ePP_Ended : !isOver || !GoesOnBehindPosition(item, isOtherTarget, out)) return hr;
    ++item.Record()->seeks;
    if (!item.IsInterrupted()) item.Breaks().GoOnBehindEnd();
    return hr;
}

// A step holds up all clients' calls, so a film has no longer than a healthy disk needs. What opens later is on air by
// then, and plays as soon as it is there. S_FALSE: it isn't yet.
HRESULT OpenInStep(const ComPtr<CCoZItem>& item, const std::function<HRESULT()>& start) {
    const std::shared_ptr<ObjectRecord> record = item->Record();
    // An opening that another thread has begun counts from its own beginning. If the limit were
    // 500 ms and 300 had passed, this step would wait 200 ms more; if the limit is over already,
    // it doesn't wait.
    const ItemOpening::State before = record->opening.Get();
    const auto since = before.isUnderWay ? before.began : ItemOpening::Clock::now();
    // On the heap and shared, because the work may outlive this call when the wait below runs out.
    const auto result = std::make_shared<HRESULT>(S_FALSE);
    const std::shared_future<void> opening = StartWork([item, record, start, result] {
        // Whoever began the opening also ends it; a second start that joins in must not report the
        // end of the first.
        const bool isFirst = record->opening.Begin();
        *result = start();
        if (isFirst) record->opening.End(*result);
    });
    // The result may be read only once the future is ready, as the worker writes it until then.
    if (opening.wait_until(since + usualOpening.load()) == std::future_status::ready) return *result;
    // The rest of the wait moves to a pool thread, so that the step can go on. Breaks and length
    // are brought up to date there whatever the start returned.
    QueueWork([item, opening] {
        opening.wait();
        item->BreakChanged();    // its length is known only now
        item->ShareLength();
    });
    return S_FALSE;
}

// An item is replaced by its inner object, anything else stands for itself. An item that has no
// inner object gives null.
ComPtr<IUnknown> PlayerOf(IUnknown* object) {
    ComPtr<IUnknown> inner(object);
    if (const auto item = QueryFor<IZItem>(object)) item->ItemInnerGet(inner.Put());
    return inner;
}

}    // namespace

// Two items are the same if they play the same object, even as separate entries. Both sides are
// asked for IUnknown, because COM promises one pointer per object for that interface alone. Where
// one side is null, only null equals it.
bool IsSameItem(IUnknown* a, IUnknown* b) {
    return a && b ? PlayerOf(a).As<IUnknown>() == PlayerOf(b).As<IUnknown>() : a == b;
}

ComPtr<IZObject> ResolveInnerObject(IUnknown* object) { return PlayerOf(object).As<IZObject>(); }

CCoZItem::CCoZItem(IUnknown* inner, IUnknown* container) {
    InitProps(kItemProps);
    container_.Set(container);
    Begin(inner);
    InitAttributes();
    // Last, since the range is worked out from the inner object and the properties that the steps
    // above put in place.
    UpdateRange(PlayRange::Scope::WithPosition);
}

// Empty attributes, so that a client that lists the properties finds the options.
void CCoZItem::InitAttributes() {
    XMLParse::XMLNodePtr props = Tree().GetPropsNode();
    for (const char* name :
         {"transition_in::type", "transition_in::time", "transition_out::type", "transition_out::time"})
        SetNodeAttribute(props, name, "", true);
    DeclareHalts();
    props->SetAttributeT(list_options::kWaitStart.path, "");
    for (const char* name : {"file", "device", "object", "audio"}) Tree().GetPropsNode(name);
}

// These four come first in the item's properties.
void CCoZItem::DeclareHalts() {
    // Inserted at places 0 to 3, which puts them in front of the transition attributes, although
    // InitAttributes writes those before it calls this.
    int position = 0;
    for (const auto& halt :
         {item_options::kStopIn, item_options::kStopOut, item_options::kPauseIn, item_options::kPauseOut})
        Tree().GetPropsNode()->SetAttributeT(halt.path, "", false, position++);
}

// An item that is opened after its close would play on without a receiver, kept alive by its own threads.
void CCoZItem::FinalRelease() {
    // Object and list state are fetched before Leave(), which gives up the item's share in them.
    const ComPtr<IZObject> object = InnerObject().As<IZObject>();
    const bool hasLeft = object_.IsUnboundList();    // others may play it by now
    bool isOurs = false;
    auto leave = [&] {
        // Read before Leave(), so that running out of memory here repeats the whole step with the
        // item not yet gone. An external object belongs to the client and isn't closed.
        const bool isExternal = ReadOption(Tree(), item_options::kExternalObject);
        isOurs = object_.Leave() && object && !hasLeft && !isExternal;
        return S_OK;
    };
    // Can be repeated without harm: the state is asked again, and a closed object is left alone.
    // The queued work holds its own reference to the object, as this item is gone by then.
    auto close = [&] {
        eZState state = eZS_Closed;
        object->ObjectStateGet(&state);
        if (state > eZS_Closed) QueueWork([object] { object->ObjectClose(); });    // we may be on such a thread
        return S_OK;
    };
    // Nobody could take an exception here, and what stays open would go on.
    while (ComCall(leave) == E_OUTOFMEMORY) SleepMillisecond();
    while (isOurs && ComCall(close) == E_OUTOFMEMORY) SleepMillisecond();
}

// S_FALSE means that the copy came too late and was dropped, with the item unchanged. An external
// object can't be replaced by a copy.
HRESULT CCoZItem::PlayCopy(bool goesOn, const std::function<bool()>& isNeeded) {
    if (ReadOption(Tree(), item_options::kExternalObject)) return E_NOTIMPL;
    ComPtr<IZObject> copy;
    if (HRESULT hr = CopyInnerObject(InnerObject(), &copy); FAILED(hr)) return hr;
    // Asked only now, because making the copy takes time in which the list may have moved on.
    if (!isNeeded()) return S_FALSE;
    // Taken before the swap, as the copy starts with no position of its own. The original must be
    // kept before ReplaceInner as well: CloseInner puts it back through TakeOriginalBack.
    const int64_t position = Position();
    object_.KeepOriginal();
    ReplaceInner(copy.Get());
    return goesOn ? ItemFilePosSet(ToSeconds(position)) : S_OK;
}

// ---- What it is ----

HRESULT CCoZItem::HandOut(BSTR* pathOrCommand, IZItem** item, FilmTarget target) {
    // For another target than the present one, a film that can tell its names by target is asked;
    // otherwise the command or the file name is given. Both out parameters are optional, and the
    // caller owns what it gets.
    const auto film = target != FilmTarget::Present ? InnerObject().As<IZOwnFilm_I>() : nullptr;
    if (pathOrCommand && film)
        *pathOrCommand = BStr(film->FilmName_I(target)).Detach();
    else if (pathOrCommand)
        IsCommand() ? ItemCommandGet(pathOrCommand, nullptr, nullptr) : FileNameGet(pathOrCommand);
    if (item) *item = ComPtr<IZItem>(this).Detach();
    return S_OK;
}

// The cast relies on IZItem being implemented by this class alone. What isn't an item gives null,
// which the loop in LeadsHere uses as its end.
ComPtr<CCoZItem> CCoZItem::Of(IUnknown* identity) {
    return ComPtr<CCoZItem>(static_cast<CCoZItem*>(QueryFor<IZItem>(identity).Get()));
}

HRESULT CCoZItem::ItemTypeGet(eZItemType* type) {
    if (!type) return E_POINTER;
    *type = IsCommand() ? eZPIT_Command : IsLiveItem() ? eZPIT_Live : IsPlaylistItem() ? eZPIT_Playlist : eZPIT_File;
    return S_OK;
}

HRESULT CCoZItem::ItemInnerGet(IUnknown** object) {
    if (!object) return E_POINTER;
    *object = InnerObject().Detach();
    return *object ? S_OK : E_NOINTERFACE;
}

// ---- Container ----

HRESULT CCoZItem::NotifyContainer_I() {
    ComPtr<IZContainer_I> list = container_.Get();
    return list ? list->ItemChanged_I(Identity()) : E_NOINTERFACE;
}

// Sharers play the same object, so a new range concerns them too. Each one updates its own range
// before its list hears of it, because the list reads the new length from the item.
void CCoZItem::RangeChanged() {
    const std::shared_ptr<ObjectRecord> record = Record();
    record->cue.MarkMoved();
    for (const ComPtr<IUnknown>& sharer : record->Items()) {
        const ComPtr<CCoZItem> item = Of(sharer.Get());
        item->UpdateRange();
        item->NotifyContainer_I();
    }
}

// The list is told only if the play time really differs, which spares it a recalculation when an
// opening confirms the length it had.
void CCoZItem::FollowLength() {
    const int64_t known = GetItemPlayDuration();
    UpdateRange();
    if (GetItemPlayDuration() != known) NotifyContainer_I();
}

// Once one sharer has opened the object, the others can learn the length from it. Those that know
// theirs are left alone.
void CCoZItem::ShareLength() {
    for (const ComPtr<IUnknown>& sharer : Record()->Items()) {
        const ComPtr<CCoZItem> item = Of(sharer.Get());
        if (item->LacksLength()) item->FollowLength();
    }
}

// Also from a list that plays as a break: it doesn't know the break's item, whose length follows.
HRESULT CCoZItem::ItemChanged_I(IUnknown* changed) {
    // The break's range comes first, because the play time of this item, updated below, includes
    // its breaks. Null stands for no particular break.
    if (changed)
        for (const BreakList::Entry& entry : Breaks().Entries())
            if (!entry.isCommand && IsSameItem(entry.item->Identity(), changed)) entry.item->UpdateRange();
    UpdateRange();
    return container_.Get() ? NotifyContainer_I() : S_OK;
}

// Of a break: a place in the play time of this item.
HRESULT CCoZItem::ItemPosSet_I(IUnknown* item, double position, double preroll) {
    const ComPtr<IZContainer_I> list = container_.Get();
    const ComPtr<CCoZItem> sought = Of(item);    // a list that plays as one has chosen its place itself
    if (!list || !sought || sought->HasClockTime()) return PLAYLIST_E_NOT_ALONE;
    // For a break that lies 12 s into this item, position 3 asks the list for 15 s of this item. A
    // break with a time of day has no such fixed place and was refused above.
    return list->ItemPosSet_I(Identity(), ToSeconds(sought->ListOffset()) + position, preroll);
}

HRESULT CCoZItem::ContainerGet_I(IZContainer_I** outer) {
    *outer = container_.Get().Detach();
    return S_OK;
}

bool CCoZItem::IsClocked_I() {
    const ComPtr<IZContainer_I> list = container_.Get();
    // An item without a list counts as clocked.
    return !list || list->IsClocked_I();
}

void CCoZItem::HeardTracksKeep_I(const void* leaving, ComPtr<IZFFrame_I>* frame) {
    if (ComPtr<IZContainer_I> list = container_.Get()) list->HeardTracksKeep_I(leaving, frame);
}

HRESULT CCoZItem::BreakUnneeded_I(IUnknown* item, int32_t hasLeft) {
    if (ComPtr<IZContainer_I> list = container_.Get()) return list->BreakUnneeded_I(item, hasLeft);
    const ComPtr<CCoZItem> unneeded = Of(item);
    // Without a list the item decides itself: S_FALSE leaves the object open because another item
    // shares it. The caller must pass an item.
    return unneeded->Record()->Items().size() > 1 ? S_FALSE : unneeded->CloseItem();
}

bool CCoZItem::PortNeeded_I(IUnknown*, std::string_view target) { return TakePort(target); }

// ---- Range and position ----

// Of a command for its own list.
void CCoZItem::UpdateGoal() {
    const ItemCommand::Values command = command_.Get();
    const bool skips = EqualNoCase(command.name, "skip"), seeks = EqualNoCase(command.name, "seek_list");
    std::optional<ListPlace> goal;
    // Only a move within its own list has a goal to show here. A target given by name excludes it,
    // since that name may belong to another list.
    if ((skips || seeks) && (!command.target || LeadsHere(command.target.Get())) && !command.targetName)
        goal = FindListPlace(nullptr, command.name, command.param, 0);
    times_->isGoalAhead = skips;
    // 2.5 s becomes 2500. The upper bound of 1e9 ms keeps the value within 32 bits, and a place
    // before the start becomes 0. Without a goal it is 0 as well, so 0 alone doesn't tell the two
    // apart.
    times_->goalMs = goal ? static_cast<int32_t>(std::clamp(goal->time * 1000, 0.0, 1e9)) : 0;
}

HRESULT CCoZItem::ItemPosGet(double* listOffset, int32_t* index) {
    if (listOffset) *listOffset = ToSeconds(times_->offset);
    if (index) *index = times_->index;
    return S_OK;
}

HRESULT CCoZItem::ItemStartTimeSet(const Z_DATETIME* start, eZStartType type) {
    return ComCall([&] {
        if (!times_->start.Set(type, start)) return E_INVALIDARG;
        return container_.Get() ? NotifyContainer_I() : S_OK;
    });
}

HRESULT CCoZItem::ItemTimesGet(Z_DATETIME* start, Z_DATETIME* stop, eZStartType* type) {
    return ComCall([&] {
        if (start) *start = FileTimeToDateTime(times_->StartOnClock());
        const bool hasLeader = times_->start.ItsLeader().time != kNoTime;    // else these are places in the list
        // With a leader, breaks that were passed over don't count: 60 s on air with 10 s passed
        // over gives a length of 50 s, without a leader it stays 60 s.
        const int64_t length = TimeOnAir() - (hasLeader ? Breaks().PassedOver() : 0);
        if (stop) *stop = FileTimeToDateTime(times_->EndOnClock(length));
        if (type) *type = times_->start.Get().type;
        return S_OK;
    });
}

HRESULT CCoZItem::ItemPlayTimeGet(double* seconds) {
    if (!seconds) return E_POINTER;
    return ComCall([&] {
        *seconds = ToSeconds(GetItemPlayDuration());
        return S_OK;
    });
}

// A command answers with the item it stands for at present, or with itself; any other item answers
// with its playing break.
ComPtr<CCoZItem> CCoZItem::GetActiveItem() {
    if (!IsCommand()) return Breaks().GetPlayingBreak();
    ComPtr<CCoZItem> other = standsFor_.Get();
    return other ? other : ComPtr<CCoZItem>(this);
}

bool CCoZItem::SetActive(ComPtr<CCoZItem> item) {
    if (IsCommand()) {
        const ComPtr<CCoZItem> held = standsFor_.Exchange(item);
        // When a command stops standing for an item, that item must let go of its active break
        // too, so the reset is handed on. Replacing it by another item doesn't do that.
        if (held && !item) held->SetActive(nullptr);
        return true;
    }
    if (!Breaks().SetPlaying(item)) return false;
    if (item) ItemTimeWithBreaks(item->Position(), true);
    return true;
}

// ---- Playing it ----

HRESULT CCoZItem::ItemFilePlayStart(bool queued) {
    ComPtr<IUnknown> inner = InnerObject();
    if (!inner) return E_NOINTERFACE;
    // Before the start, so that the object is bound to this item by the time it begins to play.
    object_.Bind();
    ComPtr<IZFile> file = inner.As<IZFile>();
    // Its target may have got its name, or that list its items, since the item was added.
    if (file && ClosesRing(inner.Get(), container_.Get().Get())) return E_INVALIDARG;
    if (file && queued) {
        // The work holds the item until the start has run. S_OK says only that it is queued; its
        // outcome isn't reported.
        QueueWork([self = ComPtr(this), file] { file->FilePlayStart(); });
        return S_OK;
    }
    HRESULT hr = S_OK;
    if (file) {
        auto start = [file] { return file->FilePlayStart(); };
        const ePlayPhase phase = Phase();
        // Waiting with a limit is for films that still have to open while a list is in a step. A
        // film that is open, a live source and a nested list are started directly. S_FALSE from
        // OpenInStep counts as success below, and its follow-up updates the breaks once the film
        // is there.
        const bool isClosed = phase == ePP_Closed || phase == ePP_Failed || phase == ePP_Opening;
        const bool isFilm = !IsPlaylistItem() && !IsLiveItem();
        hr = isFilm && isClosed && ListLocks::IsInAnyStep() ? OpenInStep(this, start) : start();
    } else if (auto object = inner.As<IZObject>()) {
        // An object that isn't a file can't be started from here: it must be open already.
        eZState state = eZS_Closed;
        object->ObjectStateGet(&state);
        if (state <= eZS_Closed) return VFW_E_WRONG_STATE;
    }
    // Also when it ran already: the pool may have opened it just now, and not have placed its breaks yet.
    if (SUCCEEDED(hr)) UpdateRange();
    return hr;
}

HRESULT CCoZItem::OpenList() {
    object_.Bind();
    const ComPtr<IUnknown> inner = InnerObject();
    if (ClosesRing(inner.Get(), container_.Get().Get())) return E_INVALIDARG;
    // A list in any other phase is left as it is; this opens it and doesn't start play.
    const HRESULT hr = Phase() == ePP_Closed ? ObjectStart(nullptr) : S_OK;
    if (SUCCEEDED(hr)) UpdateRange();
    return hr;
}

// An index below 0 means that the item has no place in a list any more, so its binding is given up
// too.
HRESULT CCoZItem::CloseItem(bool full) { return CloseInner(full, times_->index < 0, true); }

// Goes through the reasons to leave the object open, and returns S_FALSE for each: it belongs to a
// client, or it plays elsewhere, or another item takes it over. Only then is it closed, or merely
// put to rest if its plugins may stay.
HRESULT CCoZItem::CloseInner(bool full, bool hasLeft, bool pluginsLeave) {
    throughPictures_.Forget();
    if (ReadOption(Tree(), item_options::kExternalObject)) {
        // Released at most, not closed.
        if (full || hasLeft) ReplaceInner(nullptr);
        return S_FALSE;
    }

    ComPtr<IUnknown> inner = InnerObject();
    if (object_.IsUnboundList() && container_.Get()) return S_FALSE;    // it plays in another one
    const ComPtr<IUnknown> receiver = ItemPackerReceiverGet();
    // The object goes out through a receiver that neither is this item's list nor holds it, and
    // another item shares it: closing it would cut that one off.
    const bool isOnAirElsewhere =
        receiver && Record()->Items().size() > 1 && !IsInside(container_.Get().Get(), receiver.Get());
    // Not sought while the object is on air elsewhere, as it stays where it is then.
    const ComPtr<CCoZItem> heir = isOnAirElsewhere ? nullptr : object_.FindHeir();
    if (heir) heir->TakeBack();
    if (isOnAirElsewhere || heir) {
        if (hasLeft) object_.Unbind();
        return S_FALSE;
    }
    std::string feedsItem;
    // Only a nested list that no other list contains may lose its entries, and only if its setting
    // could be read, because that value is written back after the close.
    const bool clearList = full && IsPlaylistItem() && !object_.IsInOtherList() &&
                           PropsGetAny(inner.Get(), output_options::kInternalReceiver.path, &feedsItem) == S_OK;
    if (clearList)
        PropsSetAny(inner.Get(), output_options::kInternalReceiver.path, "0");    // or it would keep its entries
    HRESULT hr = E_NOINTERFACE;
    // From the gentlest to the plainest way: a film rests and keeps its plugins, an object closes,
    // a bare packer is closed as such. E_NOINTERFACE remains if it is none of them.
    if (auto film = pluginsLeave ? nullptr : inner.As<IZOwnFilm_I>())
        hr = film->FilmRest_I();
    else if (auto object = inner.As<IZObject>())
        hr = object->ObjectClose();
    else if (auto packer = inner.As<IZPacker_I>())
        hr = packer->PackerClose_I();
    Record()->cue.MarkStale();
    // A film forgets it with its reader.
    if (Record()->cue.IsSeeked() && !IsPlaylistItem() && !IsTimedOnAir())
        if (const ComPtr<IZFile> film = PositionedFile()) film->FilePosSet(ToSeconds(Position()), 0);
    if (clearList) PropsSetAny(inner.Get(), output_options::kInternalReceiver.path, feedsItem);
    // After the close, because what had to be closed is the copy that PlayCopy put in, not the
    // original.
    object_.TakeOriginalBack();
    if (hasLeft) object_.Unbind();
    return hr;
}

HRESULT CCoZItem::RestItem(bool pluginsLeave) {
    // A background has no index either, though it is still in use, so it must not be taken for a
    // removed item.
    const bool isRemoved = times_->index < 0 && !IsBackground();    // while it was in use: nothing else closes it
    if (!IsLiveItem()) return CloseInner(false, false, pluginsLeave || isRemoved);
    throughPictures_.Forget();
    // A live source is stopped but stays open, hence S_FALSE.
    if (const ComPtr<IZFile> live = InnerFile()) live->FilePlayStop(0);
    return S_FALSE;
}

// ---- IZFile, for clients ----

HRESULT CCoZItem::FileNameSet(const char16_t* path, const char16_t* params) {
    return ComCall([&] {
        if (ComPtr<IZFile> file = InnerFile()) {
            const ComPtr<IZContainer_I> list = container_.Get();
            if (WouldCloseRing(file.Get(), path, params, list.Get())) return E_INVALIDARG;
            // News that come in as a break are offered to the list first. S_FALSE means that it
            // doesn't take them, and the film gets the change itself; any other result is final.
            if (list && ReadChangeType(params) == ChangeType::Break)
                if (const HRESULT hr = list->NewsSet_I(Identity(), path, params); hr != S_FALSE) return hr;
            auto change = [&] { return ChangeFilm(*this, [&] { return file->FileNameSet(path, params); }, true); };
            // A busy port can belong to another item of ours. Each round tries to free it and
            // repeats the change, until it succeeds, fails otherwise or TakePort has nothing to
            // give.
            HRESULT hr = change();
            while (hr == Z_E_BUSY && TakePort(ToUtf8(path))) hr = change();
            if (FAILED(hr)) return hr;
            // What was noted about opening the former file says nothing about the new one.
            Record()->opening.Forget();
            // News don't move the film: it stands behind a break, or at its last picture on air.
            if (!IsInterrupted()) UpdateRange(PlayRange::Scope::WithPosition);
            RangeChanged();
            return S_OK;
        }
        // Without an inner file the name and the parameters are just stored in the item.
        if (HRESULT hr = ObjectNameSet(path); FAILED(hr)) return hr;
        XMLParse::ParseAttributes(Tree().GetPropsNode(), ToUtf8(params));
        return S_OK;
    });
}

HRESULT CCoZItem::FileNameGet(BSTR* path) {
    ComPtr<IZFile> file = InnerFile();
    return file ? file->FileNameGet(path) : ObjectNameGet(path);
}

HRESULT CCoZItem::FilePlayStart() {
    const ComPtr<IZContainer_I> list = container_.Get();
    // In a list the start is the list's business, since it has to switch to the item; the list
    // comes back through ItemFilePlayStart.
    return list ? list->ItemPlay_I(Identity(), false) : ItemFilePlayStart();
}

HRESULT CCoZItem::FilePlayPause(double seconds) {
    return container_.Get() ? PLAYLIST_E_NOT_ALONE : AskInner(InnerObject(), &IZFile::FilePlayPause, seconds);
}

HRESULT CCoZItem::FilePlayStop(double seconds) {
    return container_.Get() ? PLAYLIST_E_NOT_ALONE : AskInner(InnerObject(), &IZFile::FilePlayStop, seconds);
}

HRESULT CCoZItem::FileStateGet(eZState* state, double* remaining) {
    ComPtr<IZFile> file = InnerFile();
    return file ? file->FileStateGet(state, remaining) : ObjectStateGet(state);
}

HRESULT CCoZItem::FilePosSet(double position, double preroll) {
    if (std::isnan(position) || std::isnan(preroll)) return E_INVALIDARG;
    // While news play, a position means a place in them, not in the film underneath.
    if (PlaysNews()) return AskInner(InnerObject(), &IZFile::FilePosSet, position, preroll);
    const ComPtr<IZContainer_I> list = container_.Get();
    if (!list) return ItemFilePosSet(position);
    // The list reckons in the item's play time with its breaks, so the film position is converted
    // first.
    return list->ItemPosSet_I(Identity(), ToSeconds(GetBreakPosition(ToRefTime(position))), preroll);
}

HRESULT CCoZItem::FilePosGet(double* position) {
    if (!position) return E_POINTER;
    if (InterruptedAt()) return AskInner(InnerObject(), &IZFile::FilePosGet, position);
    *position = ToSeconds(Position());
    return S_OK;
}

HRESULT CCoZItem::FileInOutSet(double in, double out) {
    if (std::isnan(in) || std::isnan(out)) return E_INVALIDARG;
    auto set = [&] {
        // A live item has no file that could keep marks, so it is treated as if it had none and
        // its marks go into the options.
        const ComPtr<IZFile> file = IsLiveItem() ? nullptr : InnerFile();
        if (file)
            if (HRESULT hr = ChangeFilm(*this, [&] { return file->FileInOutSet(in, out); }); FAILED(hr)) return hr;
        // With marks 5 and 20, a live item stores 5 and 20. A film that is timed on air has passed
        // them to its file above, and stores 0 and 0 here.
        if (!file || IsTimedOnAir()) {    // where they stand for a stream too, they would win
            WriteOption(Tree(), list_options::kIn, file ? 0 : in);
            WriteOption(Tree(), list_options::kOut, file ? 0 : out);
        }
        return S_OK;
    };
    return MoveMarks(std::ref(set));    // a copy would take memory
}

HRESULT CCoZItem::FileInOutGet(double* in, double* out, double* duration) {
    if (ComPtr<IZFile> file = IsTimedOnAir() ? nullptr : InnerFile()) return file->FileInOutGet(in, out, duration);
    return ComCall([&] {
        const LiveItemTime::Range range = LiveRange();
        if (in) *in = range.in;
        if (out) *out = range.out;
        if (duration) *duration = range.duration;
        return S_OK;
    });
}

HRESULT CCoZItem::FileRateSet(double rate) {
    // These have no speed of their own to set. The item takes the new rate before the list hears
    // of it.
    if (IsCommand() || NeedsItemTime()) return PLAYLIST_E_NOT_ALONE;
    if (!IsPlaybackRate(rate)) return E_INVALIDARG;
    SetOwnRate(rate);
    if (ComPtr<IZContainer_I> list = container_.Get()) list->ItemRateChanged_I(Identity(), rate);
    return S_OK;
}

HRESULT CCoZItem::FileRateGet(double* rate) {
    if (rate) *rate = Rate();
    return S_OK;
}

HRESULT CCoZItem::FileFrameGet(double position, double preroll, IZFrame** frame) {
    if (std::isnan(position) || std::isnan(preroll)) return E_INVALIDARG;
    // An object without file functions has just its current picture, so position and preroll have
    // no effect on it.
    ComPtr<IZFile> file = InnerFile();
    return file ? file->FileFrameGet(position, preroll, frame)
                : AskInner(InnerObject(), &IZObject::ObjectFrameGet, frame, u"pixel_format=ARGB32");
}

// As any other position it takes the list to this item.
HRESULT CCoZItem::FilePosSetTC(const Z_TIMECODE* position) {
    const auto film = PositionedFile().As<IZFilmTimecodes_I>();
    // Without a list, a film that knows timecodes or a valid value there is nothing to convert
    // here, and the inner object answers, also with the error. News take the position themselves.
    if (!film || !container_.Get() || PlaysNews() || !position || !IsValidTimecode(*position))
        return AskInner(InnerObject(), &IZFile::FilePosSetTC, position);
    return ComCall([&] {
        double seconds = 0;
        HRESULT hr = film->FrameFind_I(position, &seconds);
        // One more try after opening. The range is updated in between, because the list gets the
        // position through it.
        if (hr == FILE_E_WRONG_STATE) {    // only an open film knows it
            if (hr = ObjectStart(nullptr); FAILED(hr)) return hr;
            UpdateRange();
            hr = film->FrameFind_I(position, &seconds);
        }
        return FAILED(hr) ? hr : FilePosSet(seconds + kMargin, 0);
    });
}

// Of the item's own position: the inner object may be some frames ahead.
HRESULT CCoZItem::FilePosGetTC(Z_TIMECODE* position) {
    const auto film = InterruptedAt() ? nullptr : InnerObject().As<IZFilmTimecodes_I>();
    return film && position ? film->TimecodeGet_I(ToSeconds(Position()), position)
                            : AskInner(InnerObject(), &IZFile::FilePosGetTC, position);
}

HRESULT CCoZItem::FileInOutSetTC(const Z_TIMECODE* in, const Z_TIMECODE* out) {
    auto set = [&] {
        // Through ChangeFilm like FileInOutSet, so that a film that had ended can go on when its
        // end moves back.
        return ChangeFilm(*this, [&] { return AskInner(InnerObject(), &IZFile::FileInOutSetTC, in, out); });
    };
    return MoveMarks(std::ref(set));
}

HRESULT CCoZItem::FileInOutGetTC(Z_TIMECODE* in, Z_TIMECODE* out, int32_t* outSpecified) {
    return AskInner(InnerObject(), &IZFile::FileInOutGetTC, in, out, outSpecified);
}

HRESULT CCoZItem::FileFrameGetByTC(const Z_TIMECODE* position, IZFrame** frame) {
    return AskInner(InnerObject(), &IZFile::FileFrameGetByTC, position, frame);
}

// ---- Commands ----

HRESULT CCoZItem::ItemCommandSet(const char16_t* command, const char16_t* param, IUnknown* target) {
    if (!IsCommand()) return PLAYLIST_E_NOT_COMMAND;
    return ComCall([&] {
        // Set keeps a reference to the target, and LinkTarget loosens it if the way leads back.
        // Two commands that aim at each other would otherwise keep each other alive for good.
        command_.Set(ToUtf8(command), ToUtf8(param), target);
        // Now: another thread may have closed the ring meanwhile.
        if (LeadsHere(target)) command_.LinkTarget(target);
        RangeChanged();
        return S_OK;
    });
}

void CCoZItem::SetCommandTarget(IUnknown* target) {
    command_.SetTarget(target);
    if (LeadsHere(target)) command_.LinkTarget(target);
}

// It holds this item, or is a command whose targets lead back here. A link holds nothing: there the way ends.
bool CCoZItem::LeadsHere(IUnknown* target) const {
    bool leadsHere = target && IsInside(container_.Get().Get(), target);
    // Follows kept targets from command to command. If A aims at B and B is now given A, the way
    // from A leads to B, which is this item: true.
    for (ComPtr<CCoZItem> next = Of(target); next && !leadsHere;) {
        leadsHere = next.Get() == this;
        next = Of(next->command_.KeptTarget().Get());
    }
    return leadsHere;
}

ItemCommand::Values CCoZItem::Command() const {
    ItemCommand::Values command = command_.Get();
    // A name is looked up at each call, so a sender that is added later is found too. If none is
    // found, targetName stays set, by which ItemCommandExecute knows the difference from a command
    // without a target.
    if (!command.target && command.targetName) command.target = FindSender(FindList().Get(), *command.targetName);
    return command;
}

HRESULT CCoZItem::ItemCommandGet(BSTR* command, BSTR* param, IUnknown** target) {
    if (!IsCommand()) return PLAYLIST_E_NOT_COMMAND;
    return ComCall([&] {
        ItemCommand::Values values = Command();
        if (command) *command = BStr(values.name).Detach();
        if (param) *param = BStr(values.param).Detach();
        if (target) *target = values.target.Detach();
        return S_OK;
    });
}

HRESULT CCoZItem::ItemCommandExecute(IUnknown* source) {
    return ComCall([&] {
        const ItemCommand::Values command = Command();
        if (!IsCommand() || command.name.empty()) return PLAYLIST_E_NOT_COMMAND;
        // With this option the target isn't who receives the command but what it is about.
        const bool targetIsParam = Tree().Get("target", targetDefault_.load());
        ComPtr<IZObject> receiver = targetIsParam ? nullptr : command.target.As<IZObject>();
        if (!receiver && !targetIsParam && command.targetName) return Z_E_NO_ENTRY;    // it isn't meant for the list
        // A target that receives the command gets the source as its object. If the target is the
        // parameter, it is passed on itself, and the source receives the command, or the list if
        // the source can't. Without either, the object is null.
        IUnknown* object = receiver ? source : targetIsParam ? command.target.Get() : nullptr;
        if (!receiver) receiver = QueryFor<IZObject>(source);
        if (!receiver) receiver = container_.Get().As<IZObject>();
        if (!receiver) return E_NOINTERFACE;
        return receiver->ObjectCommandExecute(BStr(command.name), BStr(command.param), object, nullptr);
    });
}

// ---- IZObject ----

// Its list may be about to close it as unneeded, as when it has only learned its length.
HRESULT CCoZItem::ObjectStart(IUnknown* peer) {
    // One record for both calls: Begin and End must meet on the same one even if the inner object
    // is exchanged meanwhile. End follows only where Begin has counted a use.
    const std::shared_ptr<ObjectRecord> record = Record();
    const bool isInUse = record->use.Begin(true);
    const HRESULT hr = AskInner(InnerObject(), &IZObject::ObjectStart, peer);
    if (isInUse) record->use.End();
    if (SUCCEEDED(hr)) ShareLength();
    return hr;
}

HRESULT CCoZItem::ObjectClose() {
    Breaks_Close(false, true);
    return AskInner(InnerObject(), &IZObject::ObjectClose);
}

HRESULT CCoZItem::ObjectCommandExecute(const char16_t* command, const char16_t* param, IUnknown* paramObject,
                                       BSTR* result) {
    // As its FilePlayStop. A nested list halts by itself.
    const bool stops = EqualNoCase(TrimText(ToUtf8(command)), "stop");
    if (stops && container_.Get() && !IsPlaylistItem()) return PLAYLIST_E_NOT_ALONE;
    return AskInner(InnerObject(), &IZObject::ObjectCommandExecute, command, param, paramObject, result);
}

// ---- IZProps ----

// Titles are elements, yet a client sets them like options: all of them as "cg", or one as "cg::name". True: it is
// done.
bool CCoZItem::SetTitles(const std::string& path, const std::string& value) {
    constexpr std::string_view kTitles = "cg", kOne = "cg::";
    if (IsCommand()) return false;    // its properties are parameters
    if (EqualNoCase(path, kTitles)) {
        // Parsed into a node of its own and outside the lock: text that is broken or has another
        // root leaves the titles as they were, and is then stored like any property.
        const XMLParse::XMLNodePtr titles = XMLParse::CreateNode(kTitles);
        if (FAILED(XMLParse::ParseText(titles, value)) || !EqualNoCase(titles->GetName(), kTitles)) return false;
        LockGuard hold(PropsLock(), "SetTitles");
        Tree().GetPropsNode(kTitles)->TakeContent(*titles);
        return true;
    }
    const bool isOne = path.size() > kOne.size() && EqualNoCase(path.substr(0, kOne.size()), kOne);
    // "cg::logo" names one title. "cg::logo::size" has a second separator behind the prefix, so it
    // is an attribute of a title and needs no help here.
    if (!isOne || path.find("::", kOne.size()) != path.npos) return false;
    LockGuard hold(PropsLock(), "SetTitles");
    Tree().GetPropsNode(path);    // takes the text, which would else be an attribute
    // Only the element has been made; false lets PropsSet write the text into it.
    return false;
}

HRESULT CCoZItem::PropsSet(const char16_t* name, const char16_t* value) {
    // S_FALSE says that the titles have been set and the usual way is to be skipped. It still
    // counts as success, so the change is followed up, and the client gets S_OK.
    HRESULT hr = ComCall([&] { return SetTitles(ToUtf8(name), ToUtf8(value)) ? S_FALSE : S_OK; });
    if (hr == S_OK) hr = IZPropsImpl::PropsSet(name, value);
    if (SUCCEEDED(hr)) ComCall([&] { return PropsChanged(ToUtf8(name)); });
    return FAILED(hr) ? hr : S_OK;
}

HRESULT CCoZItem::PropsGet(const char16_t* name, BSTR* value) {
    // The parameters of a command can have a plain value that differs from what is stored, and
    // that comes first. A null pointer is left to the base class to judge.
    if (!value || !IsCommand()) return IZPropsImpl::PropsGet(name, value);
    return ComCall([&] {
        const std::optional<std::string> plain = command_.PlainValueOf(ToUtf8(name));
        if (!plain) return IZPropsImpl::PropsGet(name, value);
        *value = BStr(*plain).Detach();
        return S_OK;
    });
}

HRESULT CCoZItem::PropsRemove(const char16_t* name) {
    const HRESULT hr = IZPropsImpl::PropsRemove(name);
    if (hr == S_OK) ComCall([&] { return PropsChanged(ToUtf8(name)); });
    return hr;
}

HRESULT CCoZItem::PropsChanged(std::string_view path) {
    // When the whole set is written or removed, the name tells nothing about what changed, so
    // every branch that fits this kind of item runs.
    const bool isAll = path.empty() || EqualNoCase(path, "_all_props_");
    auto isOneOf = [&](const auto&... options) { return isAll || (NamesOption(path, options) || ...); };
    if (IsCommand()) {
        command_.PropsChanged();
        // These two parameters may set the goal of a command, and with it what the list shows.
        if (isAll || FindNameIndex({"time", "pos"}, path) >= 0) RangeChanged();
    } else if (isOneOf(item_options::kLiveDuration, list_options::kIn, list_options::kOut) ||
               NamesOption(path, output_options::kConvertInItem, "object") ||
               FindNameIndex({"file::in", "file::out", "file::duration", "file::tc_in", "file::tc_out"}, path) >= 0) {
        RangeChanged();
    }
    if (!IsCommand() && isOneOf(item_options::kRelativeBreaks)) BreakChanged();
    if (isAll || StartsWithNoCase(path, "transition_")) {
        // Paths are completed first, because the pictures are loaded from the same nodes right
        // after.
        CompletePicturePaths();
        throughPictures_.Update(Tree().GetPropsNode());
    }
    const ComPtr<IZContainer_I> list = container_.Get();
    return list && isOneOf(item_options::kSkip) ? list->ItemSkipped_I(Identity()) : S_OK;
}

}    // namespace nolvaret
