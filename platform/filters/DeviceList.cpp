#include "platform/filters/DeviceList.h"

#include <algorithm>

#include "platform/system/Lock.h"
#include "platform/system/NoCase.h"

namespace nolvaret {

namespace {

struct Table {
    Lock lock;
    std::vector<FilterEntry> entries GUARDED_BY(lock);
};

Table& TheTable() {
    static Table& table = *new Table;    // threads may still ask while the process ends
    return table;
}

std::vector<FilterEntry> Entries() {
    Table& table = TheTable();
    Hold hold(table.lock);
    return table.entries;
}

}    // namespace

void RegisterFilters(std::initializer_list<FilterEntry> entries) {
    Table& table = TheTable();
    Hold hold(table.lock);
    for (const FilterEntry& entry : entries) {
        std::erase_if(table.entries, [&](const FilterEntry& old) {
            return old.category == entry.category && EqualNoCase(old.friendlyName, entry.friendlyName);
        });
        table.entries.push_back(entry);
    }
}

std::vector<GUID> FilterClasses(FilterRole role) {
    std::vector<GUID> classes;
    for (const FilterEntry& entry : Entries())
        if (entry.role == role && std::find(classes.begin(), classes.end(), entry.classId) == classes.end())
            classes.push_back(entry.classId);
    return classes;
}

}    // namespace nolvaret
