// How another target comes into an object that plays: the parameter "change_type" of FileNameSet.
#pragma once
#include "proptree/TypedAccess.h"

namespace nolvaret {

enum class ChangeType { Normal, Next, Break, Replace, NextNoCache };
inline constexpr std::string_view kChangeTypes[] = {"normal", "next", "break", "replace", "next_no_cache"};

inline ChangeType ReadChangeType(const XMLParse::XMLNodePtr& params) {
    return PropsGetEnum(params, "change_type", kChangeTypes, ChangeType::Normal);
}

// It plays when the present one has ended.
inline bool IsQueued(ChangeType type) { return type == ChangeType::Next || type == ChangeType::NextNoCache; }

}    // namespace nolvaret
