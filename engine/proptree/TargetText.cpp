#include "proptree/TargetText.h"

#include "foundation/TextTools.h"

namespace nolvaret {

bool SplitAndMatchKey(std::string_view text, std::string_view expected, std::string* scheme, std::string* rest) {
    size_t colon = text.find(':');
    if (colon == text.npos || text.substr(colon, 3) != "://") return false;
    std::string found = FoldCase(text.substr(0, colon));
    if (rest) *rest = text.substr(colon + 3);
    bool matches = expected.empty() || EqualNoCase(found, expected);
    if (scheme) *scheme = std::move(found);
    return matches;
}

}    // namespace nolvaret
