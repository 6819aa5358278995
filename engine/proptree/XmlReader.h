// Texts into property nodes: XML, and lists of attributes as in a='1' b="two words" c=3.
//
// The reader takes what people write by hand: no markup is refused, a missing end is that of the element around it or
// of the text, an end tag that fits nothing is passed over. Only a text without any element is an error, or one nested
// too deep.
#pragma once
#include <nolvaret/Enums.h>

#include <string>
#include <string_view>
#include <vector>

#include "proptree/Node.h"

namespace nolvaret::XMLParse {

// The first element of the text becomes the node: its name, attributes and children. On failure the node stays as it
// was.
HRESULT ParseText(const XMLNodePtr& node, std::string_view xml);

// A saved document. Without the end of its outermost element it is a copy that was cut off, and an error. If it needn't
// end, only half a tag is one. An element behind that end is an error too: it would be lost. Any other element without
// an end keeps no elements, unless it is a title's: they follow it, as those of a list do.
HRESULT ParseDocument(const XMLNodePtr& node, std::string_view xml, bool mustEnd = true);

// The same from a file, in any encoding that DecodeTextBytes knows.
HRESULT LoadXMLFromFile(const XMLNodePtr& node, const std::string& path);

struct AttributeListOptions {
    eZUpdateType update = eZUT_Update;
    bool bareNames = false;    // a name without "=" is set to an empty text, not passed over
    bool paths = false;        // names are paths, whose nodes are made
};

// Whether a text is such a list, and not one value: it has a "=" outside of quotes.
bool IsAttributeList(std::string_view text);

// True when it set anything. `names` gets the names in the text that have a value.
bool ParseAttributes(const XMLNodePtr& node, std::string_view list, const AttributeListOptions& options = {},
                     std::vector<std::string>* names = nullptr);

}    // namespace nolvaret::XMLParse
