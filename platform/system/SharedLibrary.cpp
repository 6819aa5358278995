/*
 * Opens a library by its versioned file name, such as libz.so.1, and notes in one flag whether it
 * and each symbol looked for were found.
 */
#include "platform/system/SharedLibrary.h"

#include <dlfcn.h>

#include <string>

namespace nolvaret {

SharedLibrary::SharedLibrary(const char* name, int majorVersion)
    : handle_(dlopen((name + (".so." + std::to_string(majorVersion))).c_str(), RTLD_LAZY | RTLD_LOCAL)),
      isComplete_(handle_ != nullptr) {}

void* SharedLibrary::FindSymbol(const char* name) {
    void* symbol = handle_ ? dlsym(handle_, name) : nullptr;
    if (!symbol) isComplete_ = false;
    return symbol;
}

}    // namespace nolvaret
