// The items of a list and its background in a document.
#pragma once
#include <string>

#include "playlist/ItemCreation.h"
#include "playlist/ItemList.h"

namespace nolvaret {

class PlaylistParts;

// The document that a target is: an XML text, or a file of one, which has the extension ".zpl" or ".z-list" or begins
// like a list.
struct PlaylistText {
    std::string text;
    std::string path;    // whole; empty when the target is the text
};

// S_FALSE: the target names media. Z_E_TIMEOUT: its disk hasn't answered for as long as a film has to open; for one
// that isn't opened now, which needn't wait, that is a second.
HRESULT ReadPlaylistText(const ItemOrder& order, Opening opening, PlaylistText* found);

// Counts the objects of a whole document from 1, so that the same list gives the same one.
void NumberObjects(const XMLParse::XMLNodePtr& document);

class ListDocument {
public:
    explicit ListDocument(PlaylistParts& list) : list_(list) {}

    // `copied`: see CCoZItem::SaveToXml.
    HRESULT SavePlaylistItems(const XMLParse::XMLNodePtr& document, const XMLParse::XMLNodePtr& params,
                              HRESULT* copied);

    // Inserts the items of a document that was given as a target. PLAYLIST_E_NOTHING_IN_IT: it has none. `replaces`:
    // see ListEditor::PlaylistAdd.
    HRESULT AddItemsOf(const PlaylistText& list, int32_t* index, ItemList::Item* last, bool replaces);
    // The children of `schedule` replace the list's tasks, or come to them. No document is saved with them. S_FALSE:
    // a time can't be read, and that task is left out.
    HRESULT SchedulerLoadTask(const XMLParse::XMLNodePtr& schedule, const XMLParse::XMLNodePtr& params, bool onlyAdds);

private:
    PlaylistParts& list_;
};

}    // namespace nolvaret
