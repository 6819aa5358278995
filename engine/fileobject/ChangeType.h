// How another target comes into an object that plays: the parameter "change_type" of FileNameSet.
#pragma once
#include <nolvaret/Text.h>

#include "proptree/TypedAccess.h"
#include "proptree/XmlReader.h"

namespace nolvaret {

enum class ChangeType { Normal, Next, Break, Replace, NextNoCache };
inline constexpr std::string_view kChangeTypes[] = {"normal", "next", "break", "replace", "next_no_cache"};

inline ChangeType ReadChangeType(const XMLParse::XMLNodePtr& params) {
    return PropsGetEnum(params, "change_type", kChangeTypes, ChangeType::Normal);
}

inline ChangeType ReadChangeType(const char16_t* params) {
    const XMLParse::XMLNodePtr given = XMLParse::CreateNode("params");
    XMLParse::ParseAttributes(given, ToUtf8(params));
    return ReadChangeType(given);
}

// It plays when the present one has ended.
inline bool IsQueued(ChangeType type) { return type == ChangeType::Next || type == ChangeType::NextNoCache; }

}    // namespace nolvaret
