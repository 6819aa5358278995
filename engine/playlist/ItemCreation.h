// From what a client names to an item that can play it.
#pragma once
#include <chrono>
#include <map>
#include <memory>
#include <set>
#include <utility>
#include <vector>

#include "playlist/CCoZItem.h"

namespace nolvaret {

// What a client gives for a new item. Texts may be null.
struct ItemOrder {
    IUnknown* object = nullptr;    // plays it; or, with the parameter "copy", is only the pattern
    const char16_t* path = nullptr;
    const char16_t* params = nullptr;
    bool isMedia = false;    // the path is known not to name a saved list
    std::chrono::steady_clock::time_point since =
        std::chrono::steady_clock::now();    // its time to open counts from here
};

// How the item's object starts out.
enum class Opening {
    Closed,    // until it is needed
    Open,      // so that a file that can't be played isn't taken into the list
    Playing,
};

// The usage record of an add.
void ReportAdded(std::string_view action, const ItemOrder& order);

// The object itself that the client gives; empty when the item plays a copy, or one of its own.
ComPtr<IZObject> ObjectToShare(const ItemOrder& order, Opening opening);

// `container`: the list, or the item of a break, unless the item stands for itself. A failure leaves nothing behind.
HRESULT CreateItemObject(const ItemOrder& order, Opening opening, IUnknown* container, ComPtr<CCoZItem>* item);
// That container closes: calls on other threads that wait for a sender, or for a film that opens slowly, give E_ABORT.
void EndLateOpenings(IUnknown* container);

// Of a document: an entry of a list.
bool IsItemElement(const XMLParse::XMLNodePtr& element);

// The items of one document that have the same "ref_id" play one object.
struct SharedObject {
    ComPtr<IZObject> object;
    std::string kind, media;
};
// Parameters of a list's documents: it is saved, or loaded, to be an item, which has the list's own options too.
constexpr std::string_view kAsItem = "as_item";
constexpr std::string_view kListPath = "list_path";    // where the document was that the list came from
struct ItemLoading {
    using Commands = std::vector<std::pair<ComPtr<CCoZItem>, int32_t>>;    // with the number of their target
    using Items = std::map<int32_t, ComPtr<CCoZItem>>;                     // the first that plays each object
    using Objects = std::map<int32_t, SharedObject>;
    // Of all the document's lists. Their commands find items in each other.
    struct Whole {
        Items items;
        Commands commands;
        std::set<std::string> texts{};    // of the files from which the lists around take their items
        // None in a document that was put together from several: there each list and each item's breaks have their own.
        std::shared_ptr<Objects> objects;
    };

    explicit ItemLoading(const XMLParse::XMLNodePtr& document);
    // Of a list in that document, or of an item's breaks.
    explicit ItemLoading(std::shared_ptr<Whole> around);

    void FindTargets();    // of the commands, when all items are there; keeps those that have none among them

    std::shared_ptr<Whole> whole;
    std::shared_ptr<Objects> objects;
    Items items;
    Commands commands;
    bool hasUnknownTime = false;    // a start time can't be read, and doesn't count
};

// The item of an XML element; `kind` is "command", or see CreateInnerObject. Empty when it can't be made.
ComPtr<CCoZItem> LoadItemObject(const XMLParse::XMLNodePtr& element, std::string_view kind,
                                const XMLParse::XMLNodePtr& params, IUnknown* container, ItemLoading* loading);

// Of this process: what `object` can play by this name, or else a list that has it.
ComPtr<IUnknown> FindSender(IUnknown* object, std::string_view name);

// Another object that plays the same, and closed. E_NOTIMPL: there is no second one, as of a live source.
HRESULT CopyInnerObject(const ComPtr<IUnknown>& object, ComPtr<IZObject>* copy);

// The object that plays the items of an XML element of this name: "file", "playlist" or "live". E_FAIL for others.
HRESULT CreateInnerObject(std::string_view kind, ComPtr<IZObject>* object);

}    // namespace nolvaret
