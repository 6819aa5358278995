// IZFConfig: options that a host sets for its own process, in place of those in the user's settings.
#pragma once
#include <nolvaret/Frames.h>

#include <map>
#include <string>

#include "platform/system/Lock.h"

namespace nolvaret {

// In memory. Any thread may call; the letter case of a key doesn't count, as in the settings.
class RuntimeConfig : public IZFConfig {
public:
    HRESULT LoadSettings(const char16_t* key, BSTR* list) override;
    HRESULT SaveSettings(const char16_t* key, const char16_t* list) override;

private:
    Lock lock_;
    std::map<std::string, std::string> lists_ GUARDED_BY(lock_);
};

}    // namespace nolvaret
