// A filter that frames pass through, made when an option first asks for it.
#pragma once
#include <nolvaret/ComPtr.h>
#include <nolvaret/Interfaces.h>

#include <string_view>

#include "platform/system/Lock.h"

namespace nolvaret {

class FilterObject {
public:
    FilterObject(const GUID& classId, const char* option) : classId_(classId), option_(option) {}

    // Makes the filter, which loads its library: before the first frame asks for it.
    void Load();
    // The filter with this setting; empty without a setting or without such a class.
    ComPtr<IZPlugin> Get(std::string_view setting);

private:
    const GUID classId_;
    const char* const option_;
    Lock lock_;
    ComPtr<IZPlugin> filter_ GUARDED_BY(lock_);
};

}    // namespace nolvaret
