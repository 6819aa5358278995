// What a client or a list can have a player object do by name.
#pragma once
#include <optional>
#include <string_view>

#include "platform/com/Object.h"

namespace nolvaret {

// Each command is a call of the object's own interfaces. `param` is a plain value, or a list such as "time=2.5".
// `receiver`: for "start" of an object that plays no files. An unknown command does nothing.
HRESULT ExecuteObjectCommand(IUnknown* object, std::string_view command, std::string_view param, IUnknown* receiver);
// The parameter that a plain value stands for; empty: none, or an unknown command.
std::string_view PlainParameterOf(std::string_view command);

// A time in the item of this index, or below 0 in the list: seconds.
struct ListPlace {
    int32_t index = -1;
    double time = 0;
};
// Where such a command would take the list now, if it leads to another item. `time`: where it lies in the list.
std::optional<ListPlace> FindListPlace(IUnknown* list, std::string_view command, std::string_view param, double time);

}    // namespace nolvaret
