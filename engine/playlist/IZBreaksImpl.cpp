/*
 * Adds, removes, times, saves and loads the breaks of one item, the owner. A new break is made
 * and, where allowed, opened before it enters the break list, so that slow work is done before the
 * list changes. Changes by clients end in BreakChanged on the owner; removals get there through
 * FinishRemoval, which also marks the items as out of the list. ResortBreak then carries lengths
 * and clock times from the items into the list, and the resulting offsets and indexes back to the
 * items.
 */
#include "playlist/IZBreaksImpl.h"

#include <nolvaret/Text.h>

#include <algorithm>
#include <cmath>

#include "formats/FrameDuration.h"
#include "foundation/FrameRuntime.h"
#include "foundation/ValueText.h"
#include "framework/UsageRecords.h"
#include "playlist/ItemCreation.h"
#include "playlist/ListLocks.h"
#include "playlist/ListOptions.h"
#include "playlist/NestedList.h"
#include "playlist/PlaylistParts.h"
#include "playlist/Rings.h"
#include "proptree/TypedAccess.h"

namespace nolvaret {

using Item = BreakList::Item;
using XMLParse::XMLNodePtr;

namespace {

constexpr int64_t kUsualFrame = 333667;

// They lie at a place in its media, and a command has none.
bool TakesBreaks(CCoZItem& item) { return !item.IsBreak() && !item.IsCommand(); }

// An option of the item's list.
bool ChecksAtAdd(CCoZItem& owner) {
    // True unless the option can be read and says no: without a list, with a failed read or with
    // an empty value, the check is on.
    ComPtr<IZContainer_I> list;
    std::string value;
    owner.ContainerGet_I(list.Put());
    const std::string name = "object::" + std::string(list_options::kCheckAtAdd.path);
    return !list || FAILED(PropsGetAny(list.Get(), name, &value)) || value.empty() || ParseBoolText(value);
}

// It may be due at once, and its item plays on meanwhile. What can't be opened is told at its turn.
void OpenForTurn(const Item& made) {
    // A plain item is started only while closed. A nested list is opened only outside the steps of
    // a list, and its first item only once OpenList has succeeded.
    const NestedList nested(made);
    if (!nested && made->Phase() == ePP_Closed) made->ItemFilePlayStart();    // a copy
    if (nested && !nested.IsOpen() && !ListLocks::IsInAnyStep() && SUCCEEDED(made->OpenList()))
        nested->standBy.OpenFirst();
}

}    // namespace

// ---- For clients ----

HRESULT IZBreaksImpl::BreaksGetCount(int32_t* count, double* duration) {
    if (count) *count = breaks_.Count();
    if (duration) *duration = ToSeconds(breaks_.Duration());
    return S_OK;
}

HRESULT IZBreaksImpl::BreaksGetByIndex(int32_t index, double* time, BSTR* pathOrCommand, IZItem** item) {
    return ComCall([&] {
        // The time handed out is the one the break was given, in seconds, not the play position
        // that ResortBreak works out.
        const std::optional<BreakList::Entry> entry = breaks_.BreakAtIndex(index);
        if (!entry) return Z_E_INDEX;
        if (time) *time = entry->seconds;
        return entry->item->HandOut(pathOrCommand, item);
    });
}

HRESULT IZBreaksImpl::BreaksAdd(double time, IUnknown* object, const char16_t* path, const char16_t* params,
                                IZItem** item) {
    if (std::isnan(time) || !TakesBreaks(Owner())) return E_INVALIDARG;
    return ComCall([&] {
        const ItemOrder order{object, path, params};
        // Noted before the object is made, which may take long: Add gets this moment, to compare
        // it with what has happened since.
        const BreakList::Moment asked = breaks_.Now();
        ReportAdded("addbreak", order);
        // With the check off, a path that contains "://" is made closed and stays so here; a plain
        // file path is still opened.
        const bool opensFeeds = ChecksAtAdd(Owner());    // which may take long
        const bool isFeed = ToUtf8(path).find("://") != std::string::npos;
        const Opening opening = isFeed && !opensFeeds ? Opening::Closed : Opening::Open;
        // Comes before the item is made, so that an object which would end up inside itself is
        // refused early. As a named local it lasts until the call returns, past the Add below.
        const Addition addition(ObjectToShare(order, opening), Owner().Identity());
        if (addition.ClosesRing()) return E_INVALIDARG;
        Item made;
        if (HRESULT hr = CreateItemObject(order, opening, Owner().Identity(), &made); FAILED(hr)) return hr;
        if (opening == Opening::Open && (opensFeeds || !Outlook::IsRemote(made))) OpenForTurn(made);
        made->UpdateRange(PlayRange::Scope::NewItem);
        made->Record()->cue.MarkMoved();    // the list may play backwards
        // When the list refuses the break, the item is already made and perhaps open, so it goes
        // the way of a removed one before the call answers E_ABORT.
        if (!breaks_.Add(made, time, asked, Owner().IsStopped())) {
            FinishRemoval(S_OK, {made});
            return E_ABORT;
        }
        // A nested list gets its range only after its lengths are learnt, here without a limit,
        // and before BreakChanged is told of the new break.
        if (const NestedList nested{made}) {
            nested->position.LearnLengthsTo(INT64_MAX);    // it is closed now, which would end that
            made->UpdateRange();
        }
        Owner().BreakChanged();
        Owner().BreakUnneeded_I(made->Identity(), false);
        return made->HandOut(nullptr, item);
    });
}

HRESULT IZBreaksImpl::BreaksCommandAdd(double time, const char16_t* command, const char16_t* param, IUnknown* target,
                                       IZItem** item) {
    if (!command || !*command || std::isnan(time) || !TakesBreaks(Owner())) return E_INVALIDARG;
    return ComCall([&] {
        ReportAnalyticsEvent("breakaddcmd", ToUtf8(command), "Feature");
        // The command is set before the item enters the list, so one that ItemCommandSet refuses
        // leaves the breaks as they were.
        const Item made = MakeObject<CCoZItem>(nullptr, Owner().Identity());
        if (HRESULT hr = made->ItemCommandSet(command, param, target); FAILED(hr)) return hr;
        breaks_.Add(made, time);
        Owner().BreakChanged();
        return made->HandOut(nullptr, item);
    });
}

HRESULT IZBreaksImpl::BreaksRemove(IZItem* item) {
    return ComCall([&] {
        // Remove fills this vector before FinishRemoval runs: it is passed by reference, so the
        // order in which the arguments are evaluated doesn't matter.
        std::vector<Item> removed;
        return FinishRemoval(breaks_.Remove(QueryFor<IUnknown>(item).Get(), &removed), removed);
    });
}

HRESULT IZBreaksImpl::BreaksRemoveByIndex(int32_t index, int32_t extraCount) {
    return ComCall([&] {
        std::vector<Item> removed;
        return FinishRemoval(breaks_.RemoveRun(index, extraCount, &removed), removed);
    });
}

// A failure goes straight back and the owner hears nothing. Otherwise each removed item keeps its
// offset but gets index -1, and the owner is told that it is unneeded. Other success codes become
// S_OK.
HRESULT IZBreaksImpl::FinishRemoval(HRESULT result, const std::vector<Item>& removed) {
    if (FAILED(result)) return result;
    Owner().BreakChanged();
    for (const Item& item : removed) {
        item->SetOffsetAndIndex(item->ListOffset(), -1);
        Owner().BreakUnneeded_I(item->Identity(), true);
    }
    return S_OK;
}

HRESULT IZBreaksImpl::BreaksTimeSet(int32_t index, double time) {
    // NaN compares false with every number, so it would have no place in an order by time.
    if (std::isnan(time)) return E_INVALIDARG;
    return ComCall([&] {
        if (!breaks_.SetTime(index, time)) return Z_E_INDEX;
        Owner().BreakChanged();
        return S_OK;
    });
}

// ---- For the item ----

void IZBreaksImpl::Breaks_Close(bool full, bool pluginsLeave) {
    // The pass ends before the items close. Each break closes its own breaks first, then itself:
    // for good if `full`, else it only rests.
    breaks_.EndPass();
    for (const BreakList::Entry& entry : breaks_.Entries()) {
        entry.item->Breaks_Close(full, pluginsLeave);
        full ? entry.item->CloseItem(true) : entry.item->RestItem(pluginsLeave);
    }
}

// Works on a copy of the entries: the items are asked for length and clock time first, then the
// list sorts with these values. Entries are read again afterwards, as order and positions may have
// changed.
void IZBreaksImpl::ResortBreak(const PlayRange::Values& range) {
    std::vector<BreakList::Entry> entries = breaks_.Entries();
    for (BreakList::Entry& entry : entries) {
        entry.duration = entry.item->GetItemPlayDuration();
        entry.hasClockTime = entry.item->HasClockTime();
        entry.clockTime = entry.hasClockTime ? entry.item->StartTime().Get().time : 0;
    }
    // Decides what break times count from. With a range of 10 s to 30 s in a film of 60 s,
    // relative breaks get the bounds 10 s and 30 s, others 0 and 60 s.
    const bool isRelative = ReadOption(Owner().Tree(), item_options::kRelativeBreaks);
    breaks_.ResortBreak({.in = range.in,
                         .out = range.out,
                         .start = isRelative ? range.in : 0,
                         .end = isRelative ? range.out : range.length,
                         .frame = FpsToFrameDuration(range.inputRate, kUsualFrame)},
                        entries);
    for (int32_t index = 0; const BreakList::Entry& entry : breaks_.Entries()) {
        entry.item->SetOffsetAndIndex(entry.playPosition, index++);
        entry.item->StartTime().Follow(entry.playPosition, {});
    }
}

// ---- XML ----

HRESULT IZBreaksImpl::SaveBreaksToXml(const XMLNodePtr& element, const XMLNodePtr& params, HRESULT* copied) {
    // Drops the result of an earlier save, which would otherwise double the breaks. An item
    // without breaks gets no such child.
    element->RemoveNodes({"breaks"});
    for (const BreakList::Entry& entry : breaks_.Entries()) {
        XMLNodePtr saved;
        const HRESULT hr = entry.item->SaveToXml(XMLParse::GetNode(element, "breaks", true), params, copied, &saved);
        // Some results end the whole save; after any other failure just this break is left out.
        if (CCoZItem::EndsSaving(hr)) return hr;
        if (FAILED(hr)) continue;
        std::string clockTime;
        // A break with a clock time is saved with "break_time", copied from the item's own
        // "start_time". If that is absent, its position in seconds is written instead.
        if (entry.hasClockTime && saved->GetAttribute("start_time", &clockTime))
            SetNodeAttribute(saved, "break_time", clockTime);
        else
            SetNodeAttribute(saved, "break_pos", entry.seconds);
    }
    return S_OK;
}

bool IZBreaksImpl::LoadBreaksFromXml(const XMLNodePtr& breaks, const XMLNodePtr& params, int32_t ownNumber,
                                     ItemLoading& document) {
    // The old breaks go even if nothing can be loaded in their place.
    FinishRemoval(S_OK, breaks_.RemoveAll(false));
    if (Owner().IsBreak()) return true;    // they would count, but never play
    ItemLoading loading(document.whole);
    std::vector<Item> loaded;
    for (const XMLNodePtr& element : breaks->GetChildren()) {
        const Item item = LoadItemObject(element, element->GetName(), params, Owner().Identity(), &loading);
        if (!item) continue;
        bool hasPosition = false;
        // With break_pos="12.5" the break lies at 12.5 s and its start time is switched off. With
        // only "break_time", that must load as a specified time, or the break is skipped and the
        // result is false. With neither, it lies at 0, unless the item brought a specified start
        // time of its own.
        const double time = GetNodeAttribute(element, "break_pos", 0.0, &hasPosition);
        // A time that was written by hand as that of an item counts too.
        if (hasPosition || item->StartTime().Get().type != eZST_Specified) item->StartTime().Set(eZST_Off);
        if (!hasPosition && XMLParse::NodeAttributeExists(element, "break_time") &&
            (!item->StartTime().Load(element, "break_time") || item->StartTime().Get().type != eZST_Specified)) {
            loading.hasUnknownTime = true;
            continue;
        }
        breaks_.Add(item, std::isnan(time) ? 0 : time);
        loaded.push_back(item);
    }
    // Must come before FindTargets, so that a command among the breaks can find the owner by its
    // number. 0 means that it has none.
    if (ownNumber) loading.items[ownNumber] = ComPtr<CCoZItem>(&Owner());    // for their commands
    loading.FindTargets();
    document.commands.insert(document.commands.end(), loading.commands.begin(), loading.commands.end());
    // Told once for all the loaded breaks, and before the owner hears of each as needed.
    Owner().BreakChanged();
    for (const Item& item : loaded) Owner().BreakUnneeded_I(item->Identity(), false);
    return !loading.hasUnknownTime;
}

}    // namespace nolvaret
