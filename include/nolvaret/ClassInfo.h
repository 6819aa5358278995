// How a list, an item or a file object is asked for its class.
#pragma once
#include <nolvaret/Com.h>

struct TYPEATTR {
    GUID guid;              // the class id
    uint64_t unused[10];    // 0
};
static_assert(sizeof(TYPEATTR) == 96);

// Only GetTypeAttr, GetDocumentation and ReleaseTypeAttr do something; the others keep their places and answer
// E_NOTIMPL.
struct ITypeInfo : IUnknown {
    virtual HRESULT GetTypeAttr(TYPEATTR** attributes) = 0;    // lent until ReleaseTypeAttr
    virtual HRESULT GetTypeComp(void** binder) = 0;
    virtual HRESULT GetFuncDesc(uint32_t index, void** function) = 0;
    virtual HRESULT GetVarDesc(uint32_t index, void** variable) = 0;
    virtual HRESULT GetNames(int32_t member, BSTR* names, uint32_t room, uint32_t* count) = 0;
    virtual HRESULT GetRefTypeOfImplType(uint32_t index, uint32_t* type) = 0;
    virtual HRESULT GetImplTypeFlags(uint32_t index, int32_t* flags) = 0;
    virtual HRESULT GetIDsOfNames(char16_t** names, uint32_t count, int32_t* members) = 0;
    virtual HRESULT Invoke(void* object, int32_t member, uint16_t flags, DISPPARAMS* arguments, VARIANT* result,
                           EXCEPINFO* exception, uint32_t* badArgument) = 0;
    // Member -1, the only one, is the class. There is no help: those three come back empty. Every pointer may be null.
    virtual HRESULT GetDocumentation(int32_t member, BSTR* name, BSTR* help, uint32_t* helpTopic, BSTR* helpFile) = 0;
    virtual HRESULT GetDllEntry(int32_t member, int32_t kind, BSTR* module, BSTR* name, uint16_t* number) = 0;
    virtual HRESULT GetRefTypeInfo(uint32_t type, ITypeInfo** info) = 0;
    virtual HRESULT AddressOfMember(int32_t member, int32_t kind, void** address) = 0;
    virtual HRESULT CreateInstance(IUnknown* outer, const GUID& id, void** object) = 0;
    virtual HRESULT GetMops(int32_t member, BSTR* text) = 0;
    virtual HRESULT GetContainingTypeLib(void** library, uint32_t* index) = 0;
    virtual void ReleaseTypeAttr(TYPEATTR* attributes) = 0;
    virtual void ReleaseFuncDesc(void* function) = 0;
    virtual void ReleaseVarDesc(void* variable) = 0;
};

struct IProvideClassInfo : IUnknown {
    virtual HRESULT GetClassInfo(ITypeInfo** info) = 0;
};

Z_INTERFACE(ITypeInfo, "00020401-0000-0000-C000-000000000046")
Z_INTERFACE(IProvideClassInfo, "B196B283-BAB4-101A-B69C-00AA00341D07")
