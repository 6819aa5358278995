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

    // Inserts the items of a document that was given as a target. PLAYLIST_E_NOTHING_IN_IT: it has none.
    HRESULT AddItemsOf(const std::string& target, const std::string& text, int32_t* index, ItemList::Item* last);
    // The children of `schedule` replace the list's tasks. No document is saved with them. S_FALSE:
    // a time can't be read, and that task is left out.
    HRESULT SchedulerLoadTask(const XMLParse::XMLNodePtr& schedule, const XMLParse::XMLNodePtr& params);

private:
    PlaylistParts& list_;
};

}    // namespace nolvaret
