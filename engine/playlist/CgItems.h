// An item's titles: the node "cg" of its properties, turned into calls of a character generator.
//
//   <cg>
//     <logo cg-time-in='5' cg-time-ramp='0.5'>logo.png</logo>    an element by itself
//     <Lower:Title>Hello</Lower:Title>                           one of the block "Lower", which is shown as a whole
//     <name cg-composition='Credits'>Ann</name>                  a value of a composition
//     <next><title cg-item='ComingUp'/></next>                   with the content of "title" in the item that follows
//   </cg>
#pragma once
#include <nolvaret/CharacterGenerator.h>

#include <string>

#include "proptree/Node.h"

namespace nolvaret {

// An item at the moment when playback enters or leaves it.
struct CgScene {
    XMLParse::XMLNodePtr titles, nextTitles;    // the nodes "cg" of the item and of the one that follows; may be empty
    bool isEntering = true;
    double position = 0, duration = 0;    // seconds from the in point
    std::string basePath;                 // pictures lie relative to this file
    bool sendsFileTime = true;
};

// Entering fills the elements and times them, leaving takes them off. It keeps no state and calls the engine on this
// thread. S_FALSE: the item has no titles.
HRESULT CgApplyItemProps(ICgEngine& engine, const CgScene& scene);

struct CgContent {
    std::string type, value;
};
// "img::path" for the name of a file, else "text"; the attribute "cg-type" overrides the type.
CgContent DetectCgItemType(const XMLParse::XMLNodePtr& node, const std::string& basePath);

}    // namespace nolvaret
