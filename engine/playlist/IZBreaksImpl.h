// An item's breaks: what plays in its middle. None can be put in yet, so every item's list is empty.
#pragma once
#include <nolvaret/Interfaces.h>

namespace nolvaret {

class IZBreaksImpl : public IZBreaks {
public:
    HRESULT BreaksGetCount(int32_t* count, double* duration) override {
        if (count) *count = 0;
        if (duration) *duration = 0;
        return S_OK;
    }
    HRESULT BreaksGetByIndex(int32_t, double*, BSTR*, IZItem**) override { return Z_E_INDEX; }
    HRESULT BreaksAdd(double, IUnknown*, const char16_t*, const char16_t*, IZItem**) override { return E_NOTIMPL; }
    HRESULT BreaksCommandAdd(double, const char16_t*, const char16_t*, IUnknown*, IZItem**) override {
        return E_NOTIMPL;
    }
    HRESULT BreaksRemove(IZItem*) override { return Z_E_EMPTY; }
    HRESULT BreaksRemoveByIndex(int32_t, int32_t) override { return Z_E_EMPTY; }
    HRESULT BreaksTimeSet(int32_t, double) override { return Z_E_INDEX; }
};

}    // namespace nolvaret
