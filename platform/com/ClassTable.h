// Where the classes of this process come from.
#pragma once
#include <initializer_list>

#include "platform/com/Object.h"

namespace nolvaret {

// Makes an object of one class, as IClassFactory::CreateInstance does.
using CreateFunction = HRESULT (*)(IUnknown* outer, const GUID& id, void** object);

struct ClassEntry {
    GUID classId;
    CreateFunction create;
};

// Adds classes to the table that CoCreateInstance asks first. An entry replaces an older one with its id.
void RegisterClasses(std::initializer_list<ClassEntry> classes);

// The table's entry for a class; null when it has none.
CreateFunction FindClass(const GUID& classId);

// Makes an object of a class that takes no arguments: the table's entry for `Class` is CreateObject<Class>.
template <class Class>
HRESULT CreateObject(IUnknown* outer, const GUID& id, void** object) {
    if (!object) return E_POINTER;
    *object = nullptr;
    if (outer && id != IID_IUnknown) return E_INVALIDARG;    // only the outer object may know the inner one
    return ComCall([&] {
        ComPtr<Class> made = MakeObject<Class>();
        if (!outer) return made->QueryInterface(id, object);
        *object = made.Detach()->Aggregate(outer);
        return S_OK;
    });
}

// Any class of this process or registered for this user; empty when it is missing, which is a normal answer for the
// optional ones.
template <class Interface>
ComPtr<Interface> CreateClass(const GUID& classId) {
    ComPtr<Interface> object;
    CoCreateInstance(classId, nullptr, 0, IdOf<Interface>(), object.PutVoid());
    return object;
}

}    // namespace nolvaret
