// IProvideClassInfo: an object tells its class.
#pragma once
#include <nolvaret/ClassInfo.h>

namespace nolvaret {

struct CoClass {
    GUID id;
    const char16_t* name;    // a literal
};

class IProvideClassInfoImpl : public IProvideClassInfo {
public:
    HRESULT GetClassInfo(ITypeInfo** info) override;

protected:
    virtual CoClass GetCoClass() = 0;
};

}    // namespace nolvaret
