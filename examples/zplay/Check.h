// A call that failed becomes the one line that the user sees.
#pragma once
#include <nolvaret/Results.h>

#include <cstdio>
#include <stdexcept>
#include <string>

inline void Check(HRESULT result, const std::string& what) {
    if (!FAILED(result)) return;
    char code[16];
    std::snprintf(code, sizeof(code), "0x%08X", static_cast<unsigned>(result));
    throw std::runtime_error(what + (result == Z_E_NO_ENTRY ? ": no such file" : " failed: " + std::string(code)));
}
