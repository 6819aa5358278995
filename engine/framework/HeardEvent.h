// Which events the calling thread is telling clients: what a handler calls may tell the same one again.
#pragma once
#include <string_view>
#include <utility>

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
        const HeardEvent* heard = innermost;
        while (heard && !(heard->event_ == event && heard->param_ == param && IsSameObject(heard->object_, object)))
            heard = heard->outer_;
        return heard != nullptr;
    }

private:
    inline static thread_local const HeardEvent* innermost = nullptr;

    IUnknown* const object_;
    const std::string_view event_, param_;
    const HeardEvent* const outer_;
};

}    // namespace nolvaret
