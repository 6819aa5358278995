#include "playlist/ListRules.h"

#include "playlist/PlaylistParts.h"
#include "proptree/TypedAccess.h"

namespace nolvaret {

Halt::Halt(const ItemList::Item& item, const Undeclared<std::string>& option) {
    if (!item) return;
    endless = ReadOption(item->Tree(), option) == "true";
    seconds = endless ? 0 : item->Tree().Get(option.path, 0.0);
}

Halt HaltAtStart(const ItemList::Item& item, const Undeclared<std::string>& option) {
    const Halt halt(WithoutCommand(item), option);
    return halt ? halt : Halt(ActiveForm(item), option);
}

bool HasOwnWaitRule(const ItemList::Item& item) { return !item->Tree().Get(list_options::kWaitStart.path, "").empty(); }

WaitRule GetWaitRule(const ItemList::Item& item, PropertyTree& listOptions) {
    constexpr std::string_view kOption = list_options::kWaitStart.path;
    return PropsGetEnum(HasOwnWaitRule(item) ? item->Tree().FindPropsNode() : listOptions.FindPropsNode("object"),
                        kOption, {"pause-in", "pause-out", "stop", "skip"}, WaitRule::Play);
}

WaitRule ApplyTime(WaitRule rule, int64_t untilStart, bool isAutomatic) {
    if (untilStart <= 0 || (isAutomatic && untilStart < kMoment)) return WaitRule::Play;
    const bool showsOther = rule == WaitRule::Stop || rule == WaitRule::Skip;
    return showsOther && untilStart < kMoment ? WaitRule::PauseOut : rule;
}

ListRules::ListRules(PropertyTree& options)
    : onNext(
          PropsGetEnum(options.FindPropsNode(), list_options::kOnNext.path, {"pause_out", "pause_in", "stop"}, None)),
      isDynamic(ReadOption(options, list_options::kDynamic)) {}

}    // namespace nolvaret
