#include "proptree/NameList.h"

#include <algorithm>
#include <functional>

#include "foundation/TextTools.h"

namespace nolvaret {

size_t HashName(std::string_view name) {
    char folded[64];
    if (name.size() > sizeof folded) return std::hash<std::string>()(FoldCase(name));
    std::transform(name.begin(), name.end(), folded, [](char c) { return FoldCase(c); });
    return std::hash<std::string_view>()({folded, name.size()});
}

int Names::Find(std::string_view name) const {
    auto at = std::find_if(begin(), end(), [&](std::string_view each) { return EqualNoCase(each, name); });
    return at == end() ? -1 : static_cast<int>(at - begin());
}

bool Names::Has(std::string_view exactly) const { return std::find(begin(), end(), exactly) != end(); }

}    // namespace nolvaret
