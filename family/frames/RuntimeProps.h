// The process-wide properties, which clients write as "runtime::name".
#pragma once
#include <nolvaret/Frames.h>

#include <map>
#include <string>

#include "foundation/TextTools.h"
#include "platform/system/Lock.h"

namespace nolvaret {

// One list of names and texts, without nodes or descriptions. S_FALSE: there is no such name.
class RuntimeProps : public IZFProps {
public:
    HRESULT PropsSet(const char16_t* name, const char16_t* value) override;
    HRESULT PropsGet(const char16_t* name, BSTR* value) override;
    HRESULT PropsGetCount(const char16_t* node, int32_t* count) override;
    HRESULT PropsGetByIndex(const char16_t* node, int32_t index, BSTR* name, BSTR* value, int32_t* isNode) override;
    HRESULT PropsRemove(const char16_t* name) override;
    HRESULT PropsInfoGet(const char16_t* name, eZInfoType type, BSTR* info) override;
    HRESULT PropsOptionGetCount(const char16_t* name, int32_t* count) override;
    HRESULT PropsOptionGetByIndex(const char16_t* name, int32_t index, BSTR* value, BSTR* help) override;
    HRESULT PropsOptionSetByIndex(const char16_t* name, int32_t index) override;
    HRESULT PropsOptionGet(const char16_t* name, int32_t* index, BSTR* value, BSTR* help) override;

private:
    Lock lock_;
    std::map<std::string, std::u16string, LessNoCase> texts_ GUARDED_BY(lock_);
};

}    // namespace nolvaret
