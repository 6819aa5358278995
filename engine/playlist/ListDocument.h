// The items of a list and its background in a document.
#pragma once
#include "playlist/ItemList.h"

namespace nolvaret {

class PlaylistParts;

class ListDocument {
public:
    explicit ListDocument(PlaylistParts& list) : list_(list) {}

    void SavePlaylistItems(const XMLParse::XMLNodePtr& document, const XMLParse::XMLNodePtr& params);
    // Appends the items. One that can't be made is left out.
    void LoadItemsFromXml(const XMLParse::XMLNodePtr& document, const XMLParse::XMLNodePtr& params);

private:
    void LoadBackground(const XMLParse::XMLNodePtr& element, const XMLParse::XMLNodePtr& params);

    PlaylistParts& list_;
};

}    // namespace nolvaret
