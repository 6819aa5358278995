// A call that failed becomes the one line that the user sees.
#pragma once
#include <nolvaret/Results.h>

#include <cstdio>
#include <stdexcept>
#include <string>

// Four codes get words of their own; any other result is shown as eight hex digits, so E_FAIL
// becomes "error 0x80004005".
inline std::string Explain(HRESULT result) {
    switch (result) {
        case Z_E_NO_ENTRY:
            return "no such file";
        case E_ACCESSDENIED:
            return "not allowed";
        case E_INVALIDARG:
            return "not valid";
        case FILE_E_BAD_IMAGE:
            return "damaged, or nothing that can be played";
    }
    char code[32];
    std::snprintf(code, sizeof(code), "error 0x%08X", static_cast<unsigned>(result));
    return code;
}

// FAILED is true for negative values only, so success codes other than S_OK pass as well.
inline void Check(HRESULT result, const std::string& what) {
    if (FAILED(result)) throw std::runtime_error(what + ": " + Explain(result));
}
