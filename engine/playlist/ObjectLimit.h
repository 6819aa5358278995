// How long the target of an object may keep its list waiting.
#pragma once
#include <chrono>
#include <string>

#include "foundation/FrameRuntime.h"
#include "foundation/ValueText.h"
#include "packer/TargetOptions.h"

namespace nolvaret {

// One of the options below "file::" that hold milliseconds, as the object has it.
inline std::chrono::milliseconds LimitOf(IUnknown* object, const Option<int32_t>& option) {
    std::string limit;
    PropsGetAny(object, std::string("file::").append(option.path), &limit);
    return std::chrono::milliseconds(ParseIntOrBool(limit, option.declared));
}

}    // namespace nolvaret
