// What every object answers about its process and this module.
#pragma once
#include <optional>
#include <string>
#include <string_view>

namespace nolvaret {

// "_process_name_", "_process_pid_", "dll-version", "dll-file-version", "dll-path" and "dll-date"; nothing for another
// name.
std::optional<std::string> GetProcessProperty(std::string_view name);

// The file that this code was loaded from.
std::string GetModulePath();

}    // namespace nolvaret
