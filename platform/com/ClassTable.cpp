/*
 * Keeps this process's classes in one table and makes objects from it. RegisterClasses changes the
 * table under an exclusive lock, FindClass reads it under a shared one, and CoCreateInstance falls
 * back to CreateRegistered when the table has no entry.
 */
#include "platform/com/ClassTable.h"

#include <shared_mutex>
#include <vector>

#include "platform/com/Registration.h"
#include "platform/system/ErrorOutput.h"
#include "platform/system/Forks.h"

namespace nolvaret {
namespace {

struct Table {
    std::shared_mutex lock;
    std::vector<ClassEntry> classes;
};

Table& Classes() {
    static Table& table = *new Table;    // objects may still be made while the process ends
    return table;
}

}    // namespace

void RegisterClasses(std::initializer_list<ClassEntry> classes) {
    Table& table = Classes();
    std::lock_guard hold(table.lock);
    for (const ClassEntry& entry : classes) {
        // Erasing first keeps one entry for an id, also when the list names it twice: the last one
        // wins.
        std::erase_if(table.classes, [&](const ClassEntry& old) { return old.classId == entry.classId; });
        table.classes.push_back(entry);
    }
}

CreateFunction FindClass(const GUID& classId) {
    Table& table = Classes();
    std::shared_lock hold(table.lock);
    for (const ClassEntry& entry : table.classes)
        if (entry.classId == classId) return entry.create;
    return nullptr;
}

}    // namespace nolvaret

HRESULT CoCreateInstance(const GUID& classId, IUnknown* outer, uint32_t, const GUID& id, void** object) {
    if (!object) return E_POINTER;
    *object = nullptr;
    [[maybe_unused]] static const bool hasStandardFiles = nolvaret::OpenStandardFiles();
    if (HRESULT hr = nolvaret::Forks::Watch(); FAILED(hr)) return hr;
    // FindClass has dropped the lock by now, so a create function may itself call CoCreateInstance
    // or RegisterClasses without a deadlock.
    if (nolvaret::CreateFunction create = nolvaret::FindClass(classId)) return create(outer, id, object);
    return nolvaret::CreateRegistered(classId, outer, id, object);
}
