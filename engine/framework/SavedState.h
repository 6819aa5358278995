// What the documents of file objects and playlists have in common. Each adds what is its own:
//
//   ReadGuard hold(PropsLock());    // after in and out points were read: that takes other locks
//   SaveFileNode(document, Tree(), MakeRelativePathText(basePath, path));
//   SaveFormats(document, Formats());
//   then a file object's "loop", options and points; a playlist's items
#pragma once
#include <string_view>

#include "formats/FormatSlots.h"
#include "proptree/PropertyTree.h"

namespace nolvaret {

// The per-file parameters and information, "in" and "out" as they were given among them, and the path of the media.
void SaveFileNode(const XMLParse::XMLNodePtr& document, PropertyTree& tree, std::string_view path);

// What the client corrects in the source's format, and that format itself in the nodes "video" and "audio".
void SaveFormats(const XMLParse::XMLNodePtr& document, FormatSlots& formats);
// The source's formats from the nodes "video" and "audio"; what isn't there counts as not known.
void LoadInputFormats(const XMLParse::XMLNodePtr& document, FormatSlots& formats);

}    // namespace nolvaret
