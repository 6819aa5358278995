/*
 * Answers IProvideClassInfo with a small ITypeInfo that knows one class id and one name.
 * GetClassInfo asks the derived object for its CoClass and hands out a new TypeInfo holding a
 * copy, so the caller may keep the information after the object has gone. Questions about members,
 * other types or the library get E_NOTIMPL.
 */
#include "platform/com/ClassInfo.h"

#include "platform/com/Object.h"

namespace nolvaret {
namespace {

class TypeInfo final : public ComObject<TypeInfo, ITypeInfo> {
public:
    using Exposes = Interfaces<ITypeInfo>;
    explicit TypeInfo(const CoClass& described) : class_(described) {}

    HRESULT GetTypeAttr(TYPEATTR** attributes) override {
        if (!attributes) return E_POINTER;
        *attributes = new (std::nothrow) TYPEATTR{class_.id, {}};
        return *attributes ? S_OK : E_OUTOFMEMORY;
    }
    // The record comes from plain new in GetTypeAttr, so it has to come back here and not go to
    // CoTaskMemFree.
    void ReleaseTypeAttr(TYPEATTR* attributes) override { delete attributes; }

    HRESULT GetDocumentation(int32_t member, BSTR* name, BSTR* help, uint32_t* helpTopic, BSTR* helpFile) override {
        // Clears the outputs before the member is checked, so a refused call leaves no stale
        // pointers behind.
        for (BSTR* text : {name, help, helpFile})
            if (text) *text = nullptr;
        if (helpTopic) *helpTopic = 0;
        // -1 means the type itself; another id would name a member, and this type describes none.
        if (member != -1) return E_INVALIDARG;
        if (name) *name = SysAllocString(class_.name);
        // Not asking for the name is a success. A name that was asked for and is still null counts
        // as lack of memory.
        return !name || *name ? S_OK : E_OUTOFMEMORY;
    }

    HRESULT GetTypeComp(void**) override { return E_NOTIMPL; }
    HRESULT GetFuncDesc(uint32_t, void**) override { return E_NOTIMPL; }
    HRESULT GetVarDesc(uint32_t, void**) override { return E_NOTIMPL; }
    HRESULT GetNames(int32_t, BSTR*, uint32_t, uint32_t*) override { return E_NOTIMPL; }
    HRESULT GetRefTypeOfImplType(uint32_t, uint32_t*) override { return E_NOTIMPL; }
    HRESULT GetImplTypeFlags(uint32_t, int32_t*) override { return E_NOTIMPL; }
    HRESULT GetIDsOfNames(char16_t**, uint32_t, int32_t*) override { return E_NOTIMPL; }
    HRESULT Invoke(void*, int32_t, uint16_t, DISPPARAMS*, VARIANT*, EXCEPINFO*, uint32_t*) override {
        return E_NOTIMPL;
    }
    HRESULT GetDllEntry(int32_t, int32_t, BSTR*, BSTR*, uint16_t*) override { return E_NOTIMPL; }
    HRESULT GetRefTypeInfo(uint32_t, ITypeInfo**) override { return E_NOTIMPL; }
    HRESULT AddressOfMember(int32_t, int32_t, void**) override { return E_NOTIMPL; }
    HRESULT CreateInstance(IUnknown*, const GUID&, void**) override { return E_NOTIMPL; }
    HRESULT GetMops(int32_t, BSTR*) override { return E_NOTIMPL; }
    HRESULT GetContainingTypeLib(void**, uint32_t*) override { return E_NOTIMPL; }
    void ReleaseFuncDesc(void*) override {}
    void ReleaseVarDesc(void*) override {}

private:
    const CoClass class_;
};

}    // namespace

HRESULT IProvideClassInfoImpl::GetClassInfo(ITypeInfo** info) {
    if (!info) return E_POINTER;
    *info = nullptr;
    // Detach passes the maker's reference on to the caller, so no AddRef is needed.
    return ComCall([&] {
        *info = MakeObject<TypeInfo>(GetCoClass()).Detach();
        return S_OK;
    });
}

}    // namespace nolvaret
