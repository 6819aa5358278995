// What a document brings to a list.
#pragma once
#include <vector>

#include "playlist/ItemCreation.h"
#include "playlist/ItemList.h"

namespace nolvaret {

class PlaylistParts;

// It is read first, and then put into the list: a document that isn't one changes nothing, and what is on air stays
// there while items are made.
class ListContent {
public:
    // `document`: this list's own, or the one in which it is an item.
    ListContent(PlaylistParts& list, const ItemLoading& document) : list_(list), loading_(document.whole) {}

    // Takes the items out of the document. One that can't be made is left out. E_INVALIDARG: the document is no list.
    // `onlyItems`: the list keeps its own background.
    HRESULT Read(const XMLParse::XMLNodePtr& document, const XMLParse::XMLNodePtr& params, bool onlyItems);
    bool HasItems() const { return !items_.empty(); }

    // Before that, unless they come to what is there: they take its place.
    HRESULT ReplaceList();
    // Inserts the items, one after the other. `index`: see ListEditor::PlaylistAdd; it and `last` then name the last
    // item that came in. Fails only when a lock is given up, or with E_ABORT when another content takes this
    // one's place meanwhile. S_FALSE: a start time can't be read, and doesn't count.
    HRESULT PutIntoList(int32_t* index = nullptr, ItemList::Item* last = nullptr);

private:
    void ReadBackground(const XMLParse::XMLNodePtr& element, const XMLParse::XMLNodePtr& params);

    PlaylistParts& list_;
    std::vector<ItemList::Item> items_;
    ItemList::Item background_;
    ItemLoading loading_;
    History::Moment replaced_ = 0;    // all entries of the list, by these
};

}    // namespace nolvaret
