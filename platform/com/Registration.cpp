/*
 * Turns a class id into a call of a module's class factory. The user's settings name the module,
 * dlopen loads it, and its DllGetClassObject hands out the factory that makes the object.
 * CreateRegistered asks Find, which answers from a list shared by the whole process while the
 * version of the settings is the same, and otherwise runs Load and replaces the entry. Failures
 * are kept in the list just like successes. The list's lock is not held while a module loads or
 * its factory runs.
 */
#include "platform/com/Registration.h"

#include <dlfcn.h>
#include <link.h>
#include <nolvaret/ComPtr.h>

#include <algorithm>
#include <cstdio>
#include <mutex>
#include <shared_mutex>
#include <vector>

#include "platform/system/ComCall.h"
#include "platform/system/ErrorOutput.h"
#include "platform/system/Settings.h"

namespace nolvaret {
namespace {

using GetClassObject = decltype(&DllGetClassObject);

// What the registration of a class led to.
struct Server {
    GUID classId;
    uint64_t version;    // of the settings
    // S_OK goes with a getClassObject that is set; with any other value it is null, and
    // CreateRegistered returns the value before it would call it.
    HRESULT state;
    GetClassObject getClassObject;
};

struct Servers {
    std::shared_mutex lock;
    std::vector<Server> known;
};

Servers& Known() {
    static Servers& servers = *new Servers;    // objects may still be made while the process ends
    return servers;
}

// The module's own entry point. dlsym also searches the libraries that it links, such as ours.
GetClassObject EntryOf(void* module) {
    void* entry = dlsym(module, "DllGetClassObject");
    link_map* own = nullptr;
    link_map* found = nullptr;
    Dl_info info;
    if (!entry || dlinfo(module, RTLD_DI_LINKMAP, &own) != 0 ||
        !dladdr1(entry, &info, reinterpret_cast<void**>(&found), RTLD_DL_LINKMAP) || found != own)
        return nullptr;
    return reinterpret_cast<GetClassObject>(entry);
}

Server Load(const GUID& classId) {
    Settings& settings = Settings::OfUser();
    const std::string name = kClassesRoot + ("CLSID\\" + ToText(classId)) + "\\InprocServer32";
    settings.Read(name);    // sees a change, so that the version fits what is read next
    // Taken before the read that counts: a change in between leaves the older version on the
    // entry, so Find just loads it again.
    const uint64_t version = settings.Version();
    auto key = settings.Read(name);
    auto value = key->find("");
    const std::string* path = value == key->end() ? nullptr : std::get_if<std::string>(&value->second);
    if (!path) return {classId, version, REGDB_E_CLASSNOTREG, nullptr};
    // The handle is never closed, so the remembered entry point stays valid. RTLD_NOW makes a
    // missing symbol fail here and not in a later call.
    void* module = dlopen(path->c_str(), RTLD_NOW | RTLD_LOCAL);
    if (!module) {
        PrintError("nolvaret: class %s: %s\n", ToText(classId).c_str(), dlerror());
        return {classId, version, Z_E_NO_ENTRY, nullptr};
    }
    GetClassObject entry = EntryOf(module);
    return {classId, version, entry ? S_OK : Z_E_NO_PROCEDURE, entry};
}

Server Find(const GUID& classId) {
    Servers& servers = Known();
    auto isClass = [&](const Server& server) { return server.classId == classId; };
    {
        std::shared_lock hold(servers.lock);
        auto found = std::find_if(servers.known.begin(), servers.known.end(), isClass);
        if (found != servers.known.end() && found->version == Settings::OfUser().Version()) return *found;
    }
    Server server = Load(classId);    // runs foreign code, so no lock is held
    // Two threads may have loaded the same class meanwhile. Erasing before adding keeps one entry
    // for each class, the last one, and also drops an outdated one.
    std::lock_guard hold(servers.lock);
    std::erase_if(servers.known, isClass);
    servers.known.push_back(server);
    return server;
}

}    // namespace

std::string ToText(const GUID& id) {
    // The text has 38 characters, 32 digits with four hyphens and two braces, and a closing zero.
    char text[40];
    const uint8_t* d = id.Data4;
    std::snprintf(text, sizeof text, "{%08X-%04X-%04X-%02X%02X-%02X%02X%02X%02X%02X%02X}", id.Data1, id.Data2, id.Data3,
                  d[0], d[1], d[2], d[3], d[4], d[5], d[6], d[7]);
    return text;
}

std::optional<GUID> ClassIdFromText(std::string_view text) {
    GUID id{};
    uint8_t* last = id.Data4;
    // sscanf also takes shorter fields, so its result isn't asked; the comparison below decides.
    // "{1-2-3-0405-060708090A0B}" is parsed, but comes back as "{00000001-0002-0003-...", which
    // differs, so nothing is returned.
    std::sscanf(std::string(text).c_str(), "{%8x-%4hx-%4hx-%2hhx%2hhx-%2hhx%2hhx%2hhx%2hhx%2hhx%2hhx}", &id.Data1,
                &id.Data2, &id.Data3, last, last + 1, last + 2, last + 3, last + 4, last + 5, last + 6, last + 7);
    return EqualNoCase(ToText(id), text) ? std::optional(id) : std::nullopt;
}

HRESULT CreateRegistered(const GUID& classId, IUnknown* outer, const GUID& id, void** object) {
    return ComCall([&] {
        Server server = Find(classId);
        if (FAILED(server.state)) return server.state;
        ComPtr<IClassFactory> factory;
        HRESULT hr = server.getClassObject(classId, IID_IClassFactory, factory.PutVoid());
        return FAILED(hr) ? hr : factory->CreateInstance(outer, id, object);
    });
}

}    // namespace nolvaret
