// Which events the calling thread is telling clients: what a handler calls may tell the same one again.
#pragma once
#include <string_view>
#include <utility>

#include "foundation/ValueText.h"
#include "platform/com/Object.h"

namespace nolvaret {

// In its scope clients are told it on this thread. It keeps neither the object nor the texts.
class HeardEvent {
public:
    HeardEvent(IUnknown* object, std::string_view event, std::string_view param)
        : object_(object), event_(event), param_(param), outer_(std::exchange(innermost, this)) {}
    ~HeardEvent() { innermost = outer_; }
    HeardEvent(const HeardEvent&) = delete;
    HeardEvent& operator=(const HeardEvent&) = delete;

    // The call under way comes from a handler of that event.
    static bool IsHere(IUnknown* object, std::string_view event, std::string_view param) {
        return IsHeard(object, event, [param](std::string_view heard) { return heard == param; });
    }
    // The same for a time in seconds. The command of that name is announced with the client's own text.
    static bool IsHere(IUnknown* object, std::string_view event, double seconds) {
        return IsHeard(object, event, [seconds](std::string_view heard) {
            return FormatFixed(ParseDouble(heard), 3) == FormatFixed(seconds, 3);
        });
    }

private:
    template <class Test>
    static bool IsHeard(IUnknown* object, std::string_view event, Test isParam) {
        const HeardEvent* heard = innermost;
        while (heard && !(heard->event_ == event && isParam(heard->param_) && IsSameObject(heard->object_, object)))
            heard = heard->outer_;
        return heard != nullptr;
    }

    inline static thread_local const HeardEvent* innermost = nullptr;

    IUnknown* const object_;
    const std::string_view event_, param_;
    const HeardEvent* const outer_;
};

}    // namespace nolvaret
