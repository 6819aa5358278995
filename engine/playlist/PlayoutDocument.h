// Documents of the playout format, with the root "vellplayout":
//
//   <files>
//     <file path='film.mp4'><breaks><break time='600' sublist='ads'/></breaks></file>
//     <item>CUE-IN 2</item>
//     <item>END-LIST</item>
//     <item>ads</item> <file path='spot.mp4'/> <item>END-LIST</item>
//   </files>
#pragma once
#include "proptree/Node.h"

namespace nolvaret {

// Such a document as a new one in the list's own form (ListDocument.h). Any other is given back as it is.
XMLParse::XMLNodePtr LoadPlayoutDocument(const XMLParse::XMLNodePtr& document);

}    // namespace nolvaret
