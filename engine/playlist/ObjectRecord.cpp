/*
 * Keeps one shared record per object in a process-wide table, with links to the items that joined
 * it as players or owners. Join finds or creates the record, and Leave takes it out of the table
 * once both lists are empty. The table's one lock also guards the lists inside the records.
 */
#include "playlist/ObjectRecord.h"

#include <unordered_map>

namespace nolvaret {
namespace {

struct Table {
    Lock lock;
    std::unordered_map<IUnknown*, std::shared_ptr<ObjectRecord>> records GUARDED_BY(lock);
    int32_t lastNumber GUARDED_BY(lock) = 0;
};

Table& AllRecords() {
    static Table& table = *new Table;    // items may end after the process's own objects
    return table;
}

void AddAlive(const std::vector<ComPtr<IZLink_I>>& links, std::vector<ComPtr<IUnknown>>* alive) {
    alive->reserve(alive->size() + links.size());
    // Attach takes over the reference that the call returns; a link that yields null is skipped.
    for (const ComPtr<IZLink_I>& link : links)
        if (IUnknown* item = link->LinkedObject_I()) alive->push_back(ComPtr<IUnknown>::Attach(item));
}

}    // namespace

std::shared_ptr<ObjectRecord> ObjectRecord::Join(IUnknown* object, IZLink_I* item, Role role) {
    Table& table = AllRecords();
    Hold hold(table.lock);
    std::shared_ptr<ObjectRecord> own;
    // Without an object the record stays out of the table, so Find can't reach it and no other
    // item shares it.
    std::shared_ptr<ObjectRecord>& record = object ? table.records[object] : own;
    if (!record) {
        record = std::make_shared<ObjectRecord>();
        record->object_ = object;
        // Runs from 1 to INT32_MAX and then begins at 1 again, so it is never 0 and can't
        // overflow.
        table.lastNumber = table.lastNumber % INT32_MAX + 1;
        record->number_ = table.lastNumber;
    }
    record->In(role).emplace_back(item);
    return record;
}

bool ObjectRecord::Leave(IZLink_I* item, Role role) {
    Table& table = AllRecords();
    Hold hold(table.lock);
    // Drops every link of this item in that role, even if it joined more than once.
    std::erase_if(In(role), [item](const ComPtr<IZLink_I>& link) { return link.Get() == item; });
    if (players_.empty() && owners_.empty()) table.records.erase(object_);
    // True even while owners remain, and the record is then still in the table.
    return players_.empty();
}

std::shared_ptr<ObjectRecord> ObjectRecord::Find(IUnknown* object) {
    Table& table = AllRecords();
    Hold hold(table.lock);
    const auto found = table.records.find(object);
    return found == table.records.end() ? nullptr : found->second;
}

std::vector<ComPtr<IUnknown>> ObjectRecord::Items() const {
    std::vector<ComPtr<IUnknown>> alive;
    Hold hold(AllRecords().lock);
    AddAlive(players_, &alive);
    return alive;
}

std::vector<ComPtr<IUnknown>> ObjectRecord::Holders() const {
    std::vector<ComPtr<IUnknown>> alive;
    Hold hold(AllRecords().lock);
    AddAlive(players_, &alive);
    // An item in both lists is returned twice.
    AddAlive(owners_, &alive);
    return alive;
}

}    // namespace nolvaret
