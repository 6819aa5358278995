// The items of a list and its background in a document.
#pragma once
#include <optional>

#include "playlist/ItemList.h"

namespace nolvaret {

class PlaylistParts;

// The document that a target is, if it names no media: an XML text, or a file of one. A file needs the extension ".zpl"
// or ".z-list", or to begin like a list.
std::optional<std::string> ReadPlaylistText(const std::string& target);

class ListDocument {
public:
    explicit ListDocument(PlaylistParts& list) : list_(list) {}

    HRESULT SavePlaylistItems(const XMLParse::XMLNodePtr& document, const XMLParse::XMLNodePtr& params);

    // Inserts the items, one after the other; an item that can't be made is left out. `index`: see
    // ListEditor::PlaylistAdd; it and `last` then name the last item that came in. Fails only when a lock is given up.
    HRESULT LoadItemsFromXml(const XMLParse::XMLNodePtr& document, const XMLParse::XMLNodePtr& params,
                             int32_t* index = nullptr, ItemList::Item* last = nullptr);
    // The same for a document that was given as a target.
    HRESULT AddItemsOf(const std::string& target, const std::string& text, int32_t* index, ItemList::Item* last);
    // The children of `schedule` replace the list's tasks. No document is saved with them.
    void SchedulerLoadTask(const XMLParse::XMLNodePtr& schedule, const XMLParse::XMLNodePtr& params);

private:
    void LoadBackground(const XMLParse::XMLNodePtr& element, const XMLParse::XMLNodePtr& params);

    PlaylistParts& list_;
};

}    // namespace nolvaret
