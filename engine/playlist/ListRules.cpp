/*
 * Turns options into plain values: the halts between two items, and what happens when an item is
 * reached before its start time. The property trees are read anew at each call and nothing is
 * kept, so a changed option counts from the next call on.
 */
#include "playlist/ListRules.h"

#include "playlist/PlaylistParts.h"
#include "proptree/TypedAccess.h"

namespace nolvaret {

Halt::Halt(const ItemList::Item& item, const Undeclared<std::string>& option) {
    if (!item) return;
    endless = ReadOption(item->Tree(), option) == "true";
    seconds = endless ? 0 : item->Tree().Get(option.path, 0.0);
}

Halts::Halts(const ItemList::Item& left, const ItemList::Item& next, PropertyTree& listOptions)
    : pauseOut(left, item_options::kPauseOut) {
    // A break at the very start of an item comes on air in its place.
    const auto atStart = [&](const Undeclared<std::string>& option) {
        // The item's own option goes first; what plays in its place is asked only if that gives no
        // halt.
        const Halt halt(WithoutCommand(next), option);
        return halt ? halt : Halt(ActiveForm(next), option);
    };
    enum OnNext { None = -1, PauseOut, PauseIn, Stop };
    const OnNext onNext =
        PropsGetEnum(listOptions.FindPropsNode(), list_options::kOnNext.path, {"pause_out", "pause_in", "stop"}, None);
    const Halt behind(left, item_options::kStopOut);
    stop = atStart(item_options::kStopIn);
    stop.endless |= behind.endless || onNext == Stop;
    // Both sides make one stop: 2 s behind the left item and 3 s before the next add up to 5 s,
    // but one endless side leaves 0 seconds.
    stop.seconds = stop.endless ? 0 : stop.seconds + behind.seconds;
    pauseIn = atStart(item_options::kPauseIn);
    if (!pauseOut) pauseOut.endless = onNext == PauseOut;
    if (!pauseIn) pauseIn.endless = onNext == PauseIn;
}

bool HasOwnWaitRule(const ItemList::Item& item) { return !item->Tree().Get(list_options::kWaitStart.path, "").empty(); }

WaitRule GetWaitRule(const ItemList::Item& item, PropertyTree& listOptions) {
    constexpr std::string_view kOption = list_options::kWaitStart.path;
    return PropsGetEnum(HasOwnWaitRule(item) ? item->Tree().FindPropsNode() : listOptions.FindPropsNode("object"),
                        kOption, {"pause-in", "pause-out", "stop", "skip"}, WaitRule::Play);
}

WaitRule ApplyTime(WaitRule rule, int64_t untilStart, bool isAutomatic) {
    // Closer than kMoment, an automatic item plays at once; another one under Stop or Skip gets
    // PauseOut.
    if (untilStart <= 0 || (isAutomatic && untilStart < kMoment)) return WaitRule::Play;
    return ShowsOther(rule) && untilStart < kMoment ? WaitRule::PauseOut : rule;
}

}    // namespace nolvaret
