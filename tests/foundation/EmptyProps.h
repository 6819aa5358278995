// A start for test objects that need only some of the calls for properties.
#pragma once
#include <nolvaret/Frames.h>

namespace nolvaret {

// Each call answers E_NOTIMPL and leaves its output arguments as they were, so a caller has to
// check the result before it reads or frees them. A derived object overrides the calls it needs,
// as Store in FrameRuntimeTest.cpp does. Those it leaves alone then fail plainly instead of
// pretending to have worked.
class EmptyProps : public IZFProps {
public:
    HRESULT PropsSet(const char16_t*, const char16_t*) override { return E_NOTIMPL; }
    HRESULT PropsGet(const char16_t*, BSTR*) override { return E_NOTIMPL; }
    HRESULT PropsGetCount(const char16_t*, int32_t*) override { return E_NOTIMPL; }
    HRESULT PropsGetByIndex(const char16_t*, int32_t, BSTR*, BSTR*, int32_t*) override { return E_NOTIMPL; }
    HRESULT PropsRemove(const char16_t*) override { return E_NOTIMPL; }
    HRESULT PropsInfoGet(const char16_t*, eZInfoType, BSTR*) override { return E_NOTIMPL; }
    HRESULT PropsOptionGetCount(const char16_t*, int32_t*) override { return E_NOTIMPL; }
    HRESULT PropsOptionGetByIndex(const char16_t*, int32_t, BSTR*, BSTR*) override { return E_NOTIMPL; }
    HRESULT PropsOptionSetByIndex(const char16_t*, int32_t) override { return E_NOTIMPL; }
    HRESULT PropsOptionGet(const char16_t*, int32_t*, BSTR*, BSTR*) override { return E_NOTIMPL; }
};

}    // namespace nolvaret
