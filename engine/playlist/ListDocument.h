// The items of a list and its background in a document.
#pragma once
#include <string>

#include "platform/system/Lock.h"
#include "playlist/ItemCreation.h"
#include "playlist/ItemList.h"

namespace nolvaret {

class ListContent;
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

    std::string Path() const;    // of the document that was loaded last; empty: none
    std::string Name() const;    // the same, or a usual one: under which events of the list as a whole are fired

    // All of the list, also as the element of an item that plays it. `basePath`: of the document. S_OK, or the first
    // failure of an export.
    HRESULT Save(const XMLParse::XMLNodePtr& document, const std::string& basePath, const XMLParse::XMLNodePtr& params);
    HRESULT Load(const XMLParse::XMLNodePtr& document, const std::string& basePath, const XMLParse::XMLNodePtr& params,
                 const ItemLoading& whole);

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
    void SetPath(const std::string& path);
    HRESULT BeginLoad(const XMLParse::XMLNodePtr& document, const std::string& basePath, bool isItem,
                      ListContent* replacing);
    HRESULT LoadSettings(const XMLParse::XMLNodePtr& document, const std::string& basePath, bool isItem);

    PlaylistParts& list_;
    mutable Lock lock_;
    std::string path_ GUARDED_BY(lock_);
};

}    // namespace nolvaret
