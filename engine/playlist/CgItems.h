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

#include <optional>
#include <string>
#include <vector>

#include "proptree/Node.h"

namespace nolvaret {

// What the generator was told of a title, in seconds of the item. It is told again only what has changed.
struct CgTold {
    int32_t kind = 0;    // CgKind; below 0: the content of an element that belongs to a block
    std::string name{};
    double in = 0, show = 0, ramp = 0;    // in < 0: it doesn't come any more
    double rate = 1;
    XMLParse::XMLNodePtr content{};
    std::string announced{};    // the content of another item, which may be corrected meanwhile
    std::string values{};       // of a composition
    bool hides = true;          // with its item

    bool HasContentOf(const CgTold& other) const { return content == other.content && announced == other.announced; }
    bool operator==(const CgTold&) const = default;
};

// An item at the moment when playback enters or leaves it, or when something has changed meanwhile.
struct CgScene {
    XMLParse::XMLNodePtr titles, nextTitles;    // the nodes "cg" of the item and of the one that follows; may be empty
    bool isEntering = true;
    double position = 0, duration = 0;    // seconds from the in point; no duration: it isn't known
    bool repeats = false;                 // then that is the duration of a pass
    std::optional<double> entered{};      // where playback has entered, if that was before
    std::optional<double> counted{};      // where what was told before stands by now, if not at the position
    double rate = 1;
    std::string basePath;    // pictures lie relative to this file
    bool sendsFileTime = true;
    bool isPast = false;    // it was over before it could be told: only what stays on behind its end counts
};

// A generator counts by the clock, but a film may stand or begin anew. What is off by too much is told again.
bool IsCgInTime(double position, double counted, double rate);

// Entering fills the elements and times them, leaving takes them off. It calls the engine on this thread. `told`: of
// this item, since it was entered; it is brought up to date. S_FALSE: the item has no titles.
HRESULT CgApplyItemProps(ICgEngine& engine, const CgScene& scene, std::vector<CgTold>* told);

struct CgContent {
    std::string type, value;
};
// "img::path" for the name of a file, else "text"; the attribute "cg-type" overrides the type.
CgContent DetectCgItemType(const XMLParse::XMLNodePtr& node, const std::string& basePath);

}    // namespace nolvaret
