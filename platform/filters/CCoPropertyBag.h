// Named values in memory: what an entry of the device list tells about itself.
#pragma once
#include <string>
#include <vector>

#include "platform/com/Object.h"
#include "platform/com/Variant.h"
#include "platform/filters/GraphInterfaces.h"
#include "platform/system/Lock.h"

inline constexpr uint16_t VT_I4 = 3, VT_R8 = 5;

namespace nolvaret {

// Any thread may call. The case of names counts. Texts and numbers are converted into each other.
class CCoPropertyBag final : public ComObject<CCoPropertyBag, IPropertyBag, IErrorLog> {
public:
    using Exposes = Interfaces<IPropertyBag, IErrorLog>;

    // What `value` held is not freed: its type only says what is wanted. E_INVALIDARG: no such name; E_FAIL: it isn't
    // of that type and can't be made one.
    HRESULT Read(const char16_t* name, VARIANT* value, IErrorLog* log) override;
    HRESULT Write(const char16_t* name, const VARIANT* value) override;    // a failure leaves the old value
    HRESULT AddError(const char16_t*, EXCEPINFO*) override { return S_OK; }

private:
    struct Entry {
        std::u16string name;
        Variant value;
    };
    std::vector<Entry>::iterator Find(const char16_t* name) REQUIRES(lock_);

    Lock lock_;
    std::vector<Entry> entries_ GUARDED_BY(lock_);    // the last one written is the last
};

}    // namespace nolvaret
