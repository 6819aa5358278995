/*
 * Answers a fixed set of names about the running process and the loaded module, through a table of
 * functions that run at each question.
 */
#include "framework/ProcessProps.h"

#include <dlfcn.h>
#include <unistd.h>

#include <filesystem>
#include <system_error>

#include "foundation/TextTools.h"

namespace nolvaret {
namespace {

std::string GetProcessPath() {
    std::error_code failed;
    // On failure the path is empty, so the property exists with an empty text.
    return std::filesystem::read_symlink("/proc/self/exe", failed).native();
}

// The time when this source file was compiled, which may be older than the module.
std::string GetBuildDate() { return __DATE__ " " __TIME__; }
std::string GetVersion() { return NOLVARET_VERSION; }

struct {
    std::string_view name;
    std::string (*get)();
} constexpr kProperties[] = {
    {"_process_name_", GetProcessPath}, {"_process_pid_", [] { return std::to_string(getpid()); }},
    {"dll-version", GetVersion},        {"dll-file-version", GetVersion},
    {"dll-path", GetModulePath},        {"dll-date", GetBuildDate},
};

}    // namespace

std::optional<std::string> GetProcessProperty(std::string_view name) {
    for (auto& property : kProperties)
        if (EqualNoCase(property.name, name)) return property.get();
    return std::nullopt;
}

std::string GetModulePath() {
    Dl_info info{};
    // Looks up this function's own address, which finds the shared library when the code lives in
    // one, and not the program.
    if (!dladdr(reinterpret_cast<const void*>(&GetModulePath), &info) || !info.dli_fname) return {};
    std::error_code failed;    // a program names itself as it was started
    std::string path = std::filesystem::canonical(info.dli_fname, failed).native();
    return failed ? info.dli_fname : path;
}

}    // namespace nolvaret
