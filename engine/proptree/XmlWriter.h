// Property nodes as texts that the reader takes (XmlReader.h).
#pragma once
#include <string>
#include <string_view>

#include "proptree/Node.h"

namespace nolvaret::XMLParse {

enum class Layout {
    Plain,             // every child on a line of its own
    RichText,          // texts and the markup between them ("b", "font", ...) stay on one line
    AttributeLines,    // as RichText, and every attribute but the first on a line of its own
};

// The node with everything below it, a TAB for each level. A negative indent gives a single line. In names, codes
// stand for the characters that the reader would stop at (XmlNames.h).
std::string SaveToString(const XMLNodePtr& node, int indent = 0, Layout layout = Layout::Plain);

// "<", ">" and "&" as entities; with `quotes` also apostrophes and quotation marks.
std::string EscapeText(std::string_view text, bool quotes = false);

struct SaveOptions {
    bool withValue = false;       // the node's value first, as "_node_value"
    std::string_view prefix{};    // before each name
    Names exclude{};              // in any case
    Names include{};              // only these, in this order; then `exclude` doesn't count
};
// The node's attributes alone, each behind a blank: " a='1' b='two words'".
std::string SaveToStream(const XMLNodePtr& node, const SaveOptions& options = {});

struct XMLFileOptions {
    bool unicode = false;         // UTF-16 without a mark, else UTF-8; marked if some bytes aren't
    std::string_view header{};    // written before the text
    Layout layout = Layout::Plain;
};
// The file changes only when all of it could be written. `text` gets what SaveToString gives.
HRESULT SaveXMLToFile(const XMLNodePtr& node, const std::string& path, const XMLFileOptions& options = {},
                      std::string* text = nullptr);

}    // namespace nolvaret::XMLParse
