/*
 * Calls one method of a sink by its number, passing the caller's arguments without copying them; a
 * result is freed and not returned.
 */
#include "platform/com/Variant.h"

namespace nolvaret {

HRESULT InvokeMethod(IDispatch* sink, int32_t method, std::span<Variant> arguments) {
    constexpr uint32_t kUserLocale = 0x400;
    constexpr uint16_t kMethod = 1;
    DISPPARAMS parameters{arguments.data(), nullptr, static_cast<uint32_t>(arguments.size()), 0};
    Variant result;
    return sink->Invoke(method, GUID{}, kUserLocale, kMethod, &parameters, &result, nullptr, nullptr);
}

}    // namespace nolvaret
