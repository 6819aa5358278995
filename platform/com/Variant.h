// Texts and objects as the arguments of a sink's method.
#pragma once
#include <nolvaret/BStr.h>
#include <nolvaret/ComPtr.h>

#include <span>

namespace nolvaret {

// Owns what it holds.
class Variant : public VARIANT {
public:
    Variant() : VARIANT{} {}
    explicit Variant(BStr text) : VARIANT{} {
        vt = VT_BSTR;
        bstrVal = text.Detach();
    }
    explicit Variant(ComPtr<IUnknown> object) : VARIANT{} {
        vt = VT_UNKNOWN;
        punkVal = object.Detach();
    }
    Variant(Variant&& other) noexcept : VARIANT(std::exchange(static_cast<VARIANT&>(other), VARIANT{})) {}
    ~Variant() {
        if (vt == VT_BSTR) SysFreeString(bstrVal);
        if ((vt == VT_UNKNOWN || vt == VT_DISPATCH) && punkVal) punkVal->Release();
    }
    Variant& operator=(Variant other) noexcept {
        std::swap(static_cast<VARIANT&>(*this), static_cast<VARIANT&>(other));
        return *this;
    }
};
static_assert(sizeof(Variant) == sizeof(VARIANT));    // an array of them is one of VARIANTs

// Calls a method of a client's sink. The arguments stand in reverse, the last one first.
HRESULT InvokeMethod(IDispatch* sink, int32_t method, std::span<Variant> arguments);

}    // namespace nolvaret
