// What a transition is to look and sound like: the node "transition_in" or "transition_out" of an item.
#pragma once
#include <cstdint>
#include <optional>
#include <string>

#include "proptree/Node.h"

namespace nolvaret {

// How far a transition is at one frame. Each runs from 0 to 1.
struct TransitionPositions {
    struct Fade {
        double atStart, atEnd;    // of the frame
    };
    double video;
    Fade fadeOut, fadeIn;
};

// The node is read anew for every frame, so a client may change it while the transition runs. Any thread may call.
class TransitionDescription {
public:
    // Of the two items' properties, the first that asks for a transition; empty when neither does.
    static std::optional<TransitionDescription> TransitionChooseDescription(const XMLParse::XMLNodePtr& outgoing,
                                                                            const XMLParse::XMLNodePtr& incoming,
                                                                            bool outgoingFirst);

    std::string Type() const;    // see TransitionType.h

    // For a frame whose times count from the transition's first frame. Empty: the transition is over.
    std::optional<TransitionPositions> PositionsAt(int64_t start, int64_t end) const;

private:
    explicit TransitionDescription(XMLParse::XMLNodePtr node) : node_(std::move(node)) {}

    XMLParse::XMLNodePtr node_;
};

}    // namespace nolvaret
