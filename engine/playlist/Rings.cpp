/*
 * Tells whether a list would come to hold itself, or play itself by name, through a new entry or
 * target. HoldsObject searches downwards from an object and IsInside climbs from a container.
 * RelaysObject adds the step from a target's name to the list behind it and calls HoldsObject
 * again; the set of names they pass along ends that recursion. An Addition enters itself in a
 * table shared by all threads when it is made, so ClosesRing can also count the entries that
 * others are still about to make.
 */
#include "playlist/Rings.h"

#include <nolvaret/BStr.h>

#include "exchange/ExchangeOptions.h"
#include "exchange/SenderList.h"
#include "foundation/FrameRuntime.h"
#include "foundation/TextTools.h"
#include "playlist/CCoZItem.h"
#include "proptree/OptionAccess.h"
#include "proptree/XmlReader.h"
#include "readers/OpenTargets.h"

namespace nolvaret {
namespace {

using XMLParse::XMLNodePtr;

// Senders are found by the object's own prefix.
std::string PrefixOf(IUnknown* object) {
    std::string prefix;
    PropsGetAny(object, exchange_options::kPrefix.path, &prefix);
    return prefix;
}

// The prefix that parameters give a target.
std::string PrefixIn(const char16_t* params, const std::string& otherwise) {
    const XMLNodePtr given = XMLParse::CreateNode("param");
    XMLParse::ParseAttributes(given, ToUtf8(params));
    return GetNodeAttribute(given, exchange_options::kPrefix.path, otherwise);
}

// Whether a target with that prefix plays, by its name, the part or a list that holds it. Without `followed` only the
// part itself counts.
bool RelaysObject(std::string_view target, const std::string& prefix, IUnknown* part, ListNames* followed) {
    std::string name;
    if (!IsObjectUrl(target, &name)) return false;
    // A name seen before ends the search here, so two lists that play each other by name don't
    // recurse for ever.
    if (followed && !followed->insert(FoldCase(name)).second) return false;
    PropertyTree options;
    WriteOption(options, exchange_options::kPrefix, prefix);
    const SenderList senders(options, nullptr);
    if (const ComPtr<IUnknown> sender = senders.FindHere(name))
        return IsSameItem(sender.Get(), part) || (followed && HoldsObject(sender.Get(), part, followed));
    BStr own;    // which the list gets when it starts, if no other program has it
    const ComPtr<IZPlaylist> list = QueryFor<IZPlaylist>(part);
    return list && SUCCEEDED(list.As<IZObject>()->ObjectNameGet(own.Put())) && SenderList::MayMean(name, own.Utf8()) &&
           senders.SendersGet(name, nullptr) == Z_E_NO_ENTRY;
}

// What a file object plays, and the prefix: a parameter of that, which the object takes over when it opens it.
std::pair<std::string, std::string> TargetOf(IUnknown* object) {
    const ComPtr<IZFile> file = QueryFor<IZFile>(object);
    BStr target;
    if (!file || FAILED(file->FileNameGet(target.Put()))) return {};
    std::string prefix;
    PropsGetAny(object, std::string("file::").append(exchange_options::kPrefix.path), &prefix);
    return {target.Utf8(), prefix.empty() ? PrefixOf(object) : prefix};
}

// Whether an item's object, or the container of that item, would play itself with that target.
bool ClosesRing(IUnknown* object, std::string_view target, const std::string& prefix, IUnknown* container) {
    // One set for each search: the first has already put the target's name into its own, and with
    // a shared one the second would end at once with false.
    ListNames fromContainer, fromObject;
    return RelaysObject(target, prefix, container, &fromContainer) || RelaysObject(target, prefix, object, &fromObject);
}

}    // namespace

bool HoldsObject(IUnknown* object, IUnknown* part, ListNames* followed) {
    if (!object || !part) return false;
    if (IsSameObject(object, part)) return true;
    ComPtr<IZItem> inside;
    if (const ComPtr<IZBreaks> breaks = QueryFor<IZBreaks>(object)) {
        // The first index that fails ends the loop, so no count is needed that could change
        // meanwhile.
        for (int32_t i = 0; SUCCEEDED(breaks->BreaksGetByIndex(i, nullptr, nullptr, inside.Put())); ++i)
            if (HoldsObject(inside.Get(), part, followed)) return true;
        const ComPtr<CCoZItem> item = CCoZItem::Of(object);
        // The part may be in either of the item's two objects, so both are searched.
        return item && (HoldsObject(item->InnerObject().Get(), part, followed) ||
                        HoldsObject(item->OriginalObject().Get(), part, followed));
    }
    const ComPtr<IZPlaylist> list = QueryFor<IZPlaylist>(object);
    if (!list) {
        const auto [target, prefix] = TargetOf(object);
        // Without `followed` a file object holds nothing, whatever its target names.
        return followed && RelaysObject(target, prefix, part, followed);
    }
    for (int32_t i = 0; SUCCEEDED(list->PlaylistGetByIndex(i, nullptr, nullptr, inside.Put())); ++i)
        if (HoldsObject(inside.Get(), part, followed)) return true;
    return list->PlaylistBackgroundGet(nullptr, inside.Put()) == S_OK && HoldsObject(inside.Get(), part, followed);
}

bool IsInside(IUnknown* container, IUnknown* object) {
    ComPtr<IZContainer_I> above = QueryFor<IZContainer_I>(container), outer;
    auto isThat = [&] {
        return above.As<IZItem>() ? IsSameObject(above.Get(), object) : IsSameItem(above.Get(), object);
    };
    // Ends at the object or at the outermost container. In the second case `above` is empty, which
    // makes the result false.
    for (; above && !isThat(); above = std::move(outer)) above->ContainerGet_I(outer.Put());
    return static_cast<bool>(above);
}

bool ClosesRing(IUnknown* object, IUnknown* container) {
    const auto [target, prefix] = TargetOf(object);
    return ClosesRing(object, target, prefix, container);
}

bool WouldCloseRing(IUnknown* object, const char16_t* target, const char16_t* params, IUnknown* container) {
    // Parameters without a prefix leave the object's own one in force.
    return ClosesRing(object, ToUtf8(target), PrefixIn(params, PrefixOf(object)), container);
}

bool IsNameOf(IUnknown* list, const char16_t* target, const char16_t* params) {
    return RelaysObject(ToUtf8(target), PrefixIn(params, {}), list, nullptr);
}

struct Addition::Table {
    Lock lock;
    // Bare pointers: each stays valid because the destructor takes it out under this lock.
    std::vector<const Addition*> additions GUARDED_BY(lock);    // the earliest first
};

Addition::Table& Addition::All() {
    static Table& table = *new Table;    // lists may outlive main
    return table;
}

Addition::Addition(const ComPtr<IUnknown>& object, IUnknown* container) : edge_{object, container} {
    Hold hold(All().lock);
    if (object) All().additions.push_back(this);
}

Addition::~Addition() {
    Hold hold(All().lock);
    std::erase(All().additions, this);
}

// Gives copies, whose references keep the objects alive, so that the lists are searched without
// the table's lock.
std::vector<Addition::Edge> Addition::Earlier() const {
    std::vector<Edge> earlier;
    Hold hold(All().lock);
    for (const Addition* each : All().additions) {
        // Later additions don't count, so of two that cross only the later one is refused.
        if (each == this) break;
        earlier.push_back(each->edge_);
    }
    return earlier;
}

// Follows what the object holds now and what earlier additions will put into that. Say one thread
// is adding B to A, and then another asks to add A to B. `held` starts with A, which is the
// container of the earlier edge, so B joins it. B is this addition's own container: true.
bool Addition::ClosesRing() const {
    const auto& [object, container] = edge_;
    if (!object) return false;
    if (IsSameItem(object.Get(), container.Get()) || IsInside(container.Get(), object.Get())) return true;
    std::vector<Edge> earlier = Earlier();    // first: one that is over by then is found in its list
    std::vector<ComPtr<IUnknown>> held{object};
    for (size_t i = 0; i < held.size(); ++i) {
        // A copy, since push_back below may move the vector's elements.
        const ComPtr<IUnknown> holder = held[i];
        if (HoldsObject(holder.Get(), container.Get())) return true;
        // An edge that has been followed is dropped, so each adds its object once at most and the
        // loop ends even if the edges form a circle.
        std::erase_if(earlier, [&](const Edge& edge) {
            const bool comesHere = HoldsObject(holder.Get(), edge.container.Get());
            if (comesHere) held.push_back(edge.object);
            return comesHere;
        });
    }
    return false;
}

}    // namespace nolvaret
