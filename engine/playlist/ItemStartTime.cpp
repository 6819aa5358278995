#include "playlist/ItemStartTime.h"

#include <string>

#include "foundation/DateTime.h"
#include "foundation/TextTools.h"

namespace nolvaret {
namespace {

constexpr std::string_view kAttribute = "start_time", kAuto = "auto";

}    // namespace

ItemStartTime::Value ItemStartTime::Get() const {
    Hold hold(lock_);
    return value_;
}

void ItemStartTime::Set(eZStartType type, const Z_DATETIME* time) {
    Hold hold(lock_);
    value_.type = type;
    if (type == eZST_Specified && time) value_.time = DateTimeToFileTime(*time);
}

ItemStartTime::Value ItemStartTime::Follow(int64_t time, bool isAfterSpecified) {
    Hold hold(lock_);
    const Value before = value_;
    if (value_.type != eZST_Specified) value_.time = time;
    if (value_.type == eZST_Auto && !isAfterSpecified) value_.type = eZST_Off;
    return before;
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
