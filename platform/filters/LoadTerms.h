// What the builder of a graph tells the filters that load files in it, and what they tell of a file.
#pragma once
#include <chrono>
#include <stop_token>
#include <string>

#include "platform/filters/FilterInterfaces.h"

namespace nolvaret {

struct LoadTerms {
    std::string options;      // the item's attribute list, for its limits of waiting and buffering
    std::stop_token abort;    // a Load then ends at once with E_ABORT
    // The builder tries several filters on one URL. They share the time for opening it, which counts from here.
    std::chrono::steady_clock::time_point began = std::chrono::steady_clock::now();
};

}    // namespace nolvaret

// Of the manager. Any thread may call.
Z_INTERFACE(IZLoadTerms_I, "A3F1C6D0-52B7-4E19-8D4A-7C90E5B21F13")
struct IZLoadTerms_I : IUnknown {
    virtual void LoadTermsSet_I(const nolvaret::LoadTerms& terms) = 0;
    virtual nolvaret::LoadTerms LoadTermsGet_I() const = 0;    // until they are set: the defaults, beginning now
};

// Of a filter that has loaded a file. Any thread may call.
Z_INTERFACE(IZLoadedFile_I, "5D0E9B7A-3C14-4F62-9A8B-E1467F20C9D3")
struct IZLoadedFile_I : IUnknown {
    virtual std::string StartTimecodeGet_I() = 0;    // of its first picture, as "10:00:00:00"; empty without one
};
