// What the module exports: the classes of the table for this process through CoCreateInstance, ZPlaylist alone for
// others.
#include <nolvaret/Ids.h>
#include <nolvaret/Text.h>

#include "framework/ProcessProps.h"
#include "platform/com/ClassTable.h"
#include "platform/com/Registration.h"
#include "platform/system/Settings.h"

namespace nolvaret {
namespace {

constexpr char kClassName[] = "Brimlecore ZPlaylist Class";

// Hands out the playlist class without knowing how it is built: creation is passed on to
// CoCreateInstance, and locks go to the count that DllCanUnloadNow reads.
class PlaylistFactory final : public IClassFactory {
public:
    // Lives as long as the module, so its references are not counted.
    static PlaylistFactory& Get() {
        static PlaylistFactory factory;
        return factory;
    }
    // Answers to two interfaces only; for another id the caller's pointer is set to null along
    // with E_NOINTERFACE. No AddRef is needed on success, since nothing is counted.
    HRESULT QueryInterface(const GUID& id, void** object) override {
        if (!object) return E_POINTER;
        *object = id == IID_IUnknown || id == IID_IClassFactory ? this : nullptr;
        return *object ? S_OK : E_NOINTERFACE;
    }
    // Fixed numbers: Release never reports zero, and however often it is called, the static object
    // stays.
    uint32_t AddRef() override { return 2; }
    uint32_t Release() override { return 1; }

    HRESULT CreateInstance(IUnknown* outer, const GUID& id, void** object) override {
        return CoCreateInstance(CLSID_ZPlaylist, outer, 0, id, object);
    }
    // Each nonzero call needs a later one with zero, or the count stays above zero and the module
    // is not released.
    HRESULT LockServer(int32_t lock) override {
        if (lock)
            ModuleLock::Add();
        else
            ModuleLock::Remove();
        return S_OK;
    }
};

struct RegistryKey {
    std::string path;
    SettingsKey values;
};

// Registration and its removal both work through these, below kClassesRoot.
std::vector<RegistryKey> RegistryKeys() {
    const std::string classId = ToText(CLSID_ZPlaylist), classKey = "CLSID\\" + classId;
    const std::string name = ToUtf8(kProgId), plainName = ToUtf8(kProgIdNoVersion);
    // The names and the class id refer to each other: the plain name leads to the class through
    // its own CLSID key, and to the versioned name through CurVer.
    return {
        {name, {{"", kClassName}}},
        {name + "\\CLSID", {{"", classId}}},
        {plainName, {{"", kClassName}}},
        {plainName + "\\CLSID", {{"", classId}}},
        {plainName + "\\CurVer", {{"", name}}},
        {classKey, {{"", kClassName}}},
        {classKey + "\\ProgID", {{"", name}}},
        {classKey + "\\VersionIndependentProgID", {{"", plainName}}},
        {classKey + "\\InprocServer32", {{"", GetModulePath()}, {"ThreadingModel", "Free"}}},
        {classKey + "\\TypeLib", {{"", ToText(LIBID_NOLVARETLib)}}},
    };
}

}    // namespace
}    // namespace nolvaret

using namespace nolvaret;

// The result is null unless the class id matches and the factory has the interface asked for.
HRESULT DllGetClassObject(const GUID& classId, const GUID& id, void** object) {
    if (!object) return E_POINTER;
    *object = nullptr;
    return classId == CLSID_ZPlaylist ? PlaylistFactory::Get().QueryInterface(id, object) : CLASS_E_CLASSNOTAVAILABLE;
}

HRESULT DllCanUnloadNow() { return ModuleLock::Count() == 0 ? S_OK : S_FALSE; }

HRESULT DllRegisterServer() {
    return ComCall([] {
        Settings& settings = Settings::OfUser();
        // Replaced whole: an older registration may have held more.
        HRESULT hr = settings.Remove(kClassesRoot + ("CLSID\\" + ToText(CLSID_ZPlaylist)));
        // If the removal above failed, nothing is written. The first failed write skips the rest,
        // but keys already written stay.
        for (const RegistryKey& key : RegistryKeys())
            if (SUCCEEDED(hr)) hr = settings.Write(kClassesRoot + key.path, key.values);
        return hr;
    });
}

HRESULT DllUnregisterServer() {
    return ComCall([] {
        HRESULT hr = S_OK;
        // Walks the same list as registration, so a key added there is also removed here. The
        // first failure leaves the later keys in place and is what the caller gets.
        for (const RegistryKey& key : RegistryKeys())
            if (SUCCEEDED(hr)) hr = Settings::OfUser().Remove(kClassesRoot + key.path);
        return hr;
    });
}
