// Property nodes as texts that the reader takes (XmlReader.h).
#pragma once
#include <string>
#include <string_view>

#include "proptree/Node.h"

namespace nolvaret::XMLParse {

// The node with everything below it: one element a line, a TAB for each level. A negative indent gives a single line.
std::string SaveToString(const XMLNodePtr& node, int indent = 0);

struct SaveOptions {
    bool withValue = false;       // the node's value first, as "_node_value"
    std::string_view prefix{};    // before each name
    Names exclude{};              // in any case
    Names include{};              // only these, in this order; then `exclude` doesn't count
};
// The node's attributes alone, each behind a blank: " a='1' b='two words'".
std::string SaveToStream(const XMLNodePtr& node, const SaveOptions& options = {});

struct XMLFileOptions {
    bool unicode = false;         // UTF-16 without a mark, else UTF-8
    std::string_view header{};    // written before the text
};
// The file changes only when all of it could be written. `text` gets what SaveToString gives.
HRESULT SaveXMLToFile(const XMLNodePtr& node, const std::string& path, const XMLFileOptions& options = {},
                      std::string* text = nullptr);

}    // namespace nolvaret::XMLParse
