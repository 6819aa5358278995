#include "playlist/ListRules.h"

#include "proptree/TypedAccess.h"

namespace nolvaret {

Halt::Halt(const ItemList::Item& item, std::string_view option) {
    if (!item) return;
    endless = item->Tree().Get(option, "") == "true";
    seconds = endless ? 0 : item->Tree().Get(option, 0.0);
}

WaitRule GetWaitRule(const ItemList::Item& item, PropertyTree& listOptions) {
    constexpr std::string_view kOption = "schedule_waitstart";
    if (!item->StartTime().Get().IsScheduled()) return WaitRule::Play;
    const bool hasOwn = !item->Tree().Get(kOption, "").empty();
    return PropsGetEnum(hasOwn ? item->Tree().FindPropsNode() : listOptions.FindPropsNode("object"), kOption,
                        {"pause-in", "pause-out", "stop", "skip"}, WaitRule::Play);
}

ListRules::ListRules(PropertyTree& options)
    : onNext(PropsGetEnum(options.FindPropsNode(), "playlist.on_next", {"pause_out", "pause_in", "stop"}, None)),
      isDynamic(options.Get("dynamic", false)),
      loops(options.Get("loop", false)),
      out(options.Get("out", 0.0)) {}

}    // namespace nolvaret
