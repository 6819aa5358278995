/*
 * Keeps a table of names for the whole process, in which each entry holds a link to its object and
 * not the object itself. FindRunning and ListRunning copy the matching entries under the lock,
 * then ask the links with the lock free and pass over those whose object has gone. An entry stays
 * until RevokeRunning gets its cookie, even when its object has ended before.
 */
#include "platform/com/RunningObjects.h"

#include <algorithm>

#include "platform/system/Lock.h"
#include "platform/system/NoCase.h"

namespace nolvaret {
namespace {

struct Entry {
    uint32_t cookie;
    std::string name;
    ComPtr<IZLink_I> link;
};

struct RunningTable {
    Lock lock;
    std::vector<Entry> entries GUARDED_BY(lock);
    uint32_t lastCookie GUARDED_BY(lock) = 0;
};

RunningTable& Running() {
    static RunningTable& table = *new RunningTable;    // objects may still end while the process does
    return table;
}

// The entries whose names begin with the prefix. Their objects are asked by the caller, with the table free: the
// Release that follows may be the last one.
std::vector<Entry> Matching(std::string_view prefix) {
    auto matches = [&](const Entry& entry) {
        // substr stops at the end of a name that is shorter than the prefix. The empty prefix
        // matches every name.
        return EqualNoCase(std::string_view(entry.name).substr(0, prefix.size()), prefix);
    };
    std::vector<Entry> found;
    RunningTable& table = Running();
    Hold hold(table.lock);
    std::copy_if(table.entries.begin(), table.entries.end(), std::back_inserter(found), matches);
    return found;
}

ComPtr<IUnknown> ObjectOf(const Entry& entry) { return ComPtr<IUnknown>::Attach(entry.link->LinkedObject_I()); }

}    // namespace

HRESULT RegisterRunning(std::string_view name, IUnknown* object, uint32_t* cookie) {
    if (!object || !cookie) return E_POINTER;
    return ComCall([&] {
        ComPtr<IZLink_I> link = QueryFor<IZLink_I>(object);
        if (!link) return E_NOINTERFACE;
        RunningTable& table = Running();
        Hold hold(table.lock);
        // push_back may throw, so the count and the caller's cookie change only after it. The
        // first cookie is 1.
        table.entries.push_back({table.lastCookie + 1, std::string(name), std::move(link)});
        *cookie = ++table.lastCookie;
        return S_OK;
    });
}

void RevokeRunning(uint32_t cookie) {
    RunningTable& table = Running();
    Hold hold(table.lock);
    std::erase_if(table.entries, [&](const Entry& entry) { return entry.cookie == cookie; });
}

ComPtr<IUnknown> FindRunning(std::string_view name) {
    // "Graph" also finds "Graph 2" as a prefix; the comparison of sizes drops it. An entry whose
    // object has gone doesn't hide a later one of the same name.
    for (const Entry& entry : Matching(name))
        if (entry.name.size() == name.size())
            if (ComPtr<IUnknown> object = ObjectOf(entry)) return object;
    return nullptr;
}

std::vector<std::string> ListRunning(std::string_view prefix) {
    std::vector<std::string> names;
    for (Entry& entry : Matching(prefix))
        if (ObjectOf(entry)) names.push_back(std::move(entry.name));
    return names;
}

}    // namespace nolvaret
