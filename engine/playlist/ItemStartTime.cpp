/*
 * Turns a client's or a saved start time into the item's state and back into an attribute. Load
 * hands what it parsed to Set; Save and OnClock read through Get, which picks the client's time or
 * the list's by type.
 */
#include "playlist/ItemStartTime.h"

#include <string>

#include "foundation/DateTime.h"
#include "foundation/TextTools.h"

namespace nolvaret {
namespace {

constexpr std::string_view kAttribute = "start_time", kAuto = "auto";

}    // namespace

bool ItemStartTime::Set(eZStartType type, const Z_DATETIME* time, std::optional<bool> isSecond) {
    if (type == eZST_Specified) {
        if (time && !IsDateTime(*time)) return false;
        if (time) {
            specified_ = DateTimeToFileTime(*time);
            isByZone_ = isSecond.has_value();
            if (isSecond) isSecond_ = *isSecond;
        } else if (specified_ == kNoTime) {
            // type_ still has its old value here, so this takes the list's time as the clock shows
            // it.
            specified_ = OnClock(0);
        }
        // A zone given earlier outlasts a null time.
        if (!isByZone_) isSecond_ = ComesAgain(specified_);
    }
    type_ = type;
    return true;
}

int64_t ItemStartTime::OnClock(int64_t afterStart) const {
    const Value start = Get();
    if (start.type == eZST_Specified && afterStart == 0) return start.time;    // as it was given
    const int64_t time = start.time + afterStart;
    const Leader leader = start.type == eZST_Specified ? AsLeader() : ItsLeader();
    // With the leader at 20:00, this start at 21:30 and afterStart of 10 minutes, 1 h 40 min are
    // passed.
    return leader.time == kNoTime ? time : ClockTimeAfter(leader.time, time - leader.time, leader.isSecond);
}

void ItemStartTime::Save(const XMLParse::XMLNodePtr& element) const {
    const Value value = Get();
    // An isSecond of false still writes a zone; only an empty one omits it.
    if (value.type == eZST_Specified)
        element->SetAttributeT(kAttribute, FormatSystemTime(FileTimeToDateTime(value.time)) +
                                               (value.isSecond ? FormatZone(value.time, *value.isSecond) : ""));
    else if (value.type == eZST_Auto)
        element->SetAttributeT(kAttribute, kAuto);
    else
        element->RemoveAttribute(kAttribute);
}

bool ItemStartTime::Load(const XMLParse::XMLNodePtr& element, std::string_view attribute) {
    const std::string text = GetNodeAttribute(element, attribute, "");
    if (EqualNoCase(text, kAuto)) return Set(eZST_Auto);
    std::optional<bool> isSecond;
    const std::optional<Z_DATETIME> time = ParseDateTimeText(text, &isSecond);
    Set(time ? eZST_Specified : eZST_Off, time ? &*time : nullptr, isSecond);
    // An absent attribute reads as empty: off, but no failure.
    return time || text.empty();
}

}    // namespace nolvaret
