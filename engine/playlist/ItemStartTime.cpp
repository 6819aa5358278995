#include "playlist/ItemStartTime.h"

#include <string>

#include "foundation/DateTime.h"
#include "foundation/TextTools.h"

namespace nolvaret {
namespace {

constexpr std::string_view kAttribute = "start_time", kAuto = "auto";

}    // namespace

void ItemStartTime::Set(eZStartType type, const Z_DATETIME* time) {
    if (type == eZST_Specified) specified_ = time ? DateTimeToFileTime(*time) : Get().time;
    type_ = type;
}

void ItemStartTime::Save(const XMLParse::XMLNodePtr& element) const {
    const Value value = Get();
    if (value.type == eZST_Specified)
        element->SetAttributeT(kAttribute, FormatSystemTime(FileTimeToDateTime(value.time)));
    else if (value.type == eZST_Auto)
        element->SetAttributeT(kAttribute, kAuto);
    else
        element->RemoveAttribute(kAttribute);
}

void ItemStartTime::Load(const XMLParse::XMLNodePtr& element) {
    const std::string text = GetNodeAttribute(element, kAttribute, "");
    if (text.empty()) return Set(eZST_Off);    // not every midnight
    if (EqualNoCase(text, kAuto)) return Set(eZST_Auto);
    const Z_DATETIME time = ParseDateTimeText(text);
    Set(eZST_Specified, &time);
}

}    // namespace nolvaret
