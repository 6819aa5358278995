/*
 * Stores the text of each name once and counts its uses, and searches short lists of names. A
 * SharedName looks its text up in the table its hash selects and joins the entry there or adds
 * one; Leave gives the use back and deletes the entry with the last.
 */
#include "proptree/NameList.h"

#include <algorithm>
#include <functional>
#include <memory>
#include <unordered_map>

#include "foundation/TextTools.h"
#include "platform/system/Lock.h"

namespace nolvaret {

size_t HashName(std::string_view name) {
    char folded[64];
    if (name.size() > sizeof folded) return std::hash<std::string>()(FoldCase(name));
    std::transform(name.begin(), name.end(), folded, [](char c) { return FoldCase(c); });
    return std::hash<std::string_view>()({folded, name.size()});
}

// Names by their hash, in parts that have a lock each.
struct SharedName::Table {
    static Table& Of(uint32_t hash) {
        static Table* const all = new Table[16];    // outlives the last name
        return all[hash % 16];
    }
    Lock lock;
    std::unordered_multimap<uint32_t, Known*> names GUARDED_BY(lock);
};

SharedName::SharedName(std::string_view name) {
    const auto hash = uint32_t(HashName(name));
    Table& table = Table::Of(hash);
    Hold hold(table.lock);
    const auto [first, last] = table.names.equal_range(hash);
    // The hash folds case but this comparison doesn't: Rate and rate share a table and a hash, yet
    // stay two entries with their own spelling.
    const auto found = std::find_if(first, last, [&](const auto& each) { return each.second->text == name; });
    if (found != last) {
        known_ = found->second;
        known_->uses.fetch_add(1);
        return;
    }
    // Owned here until the table has it, so a failing emplace leaks nothing.
    auto fresh = std::unique_ptr<Known>(new Known{std::string(name), hash});
    table.names.emplace(hash, fresh.get());
    known_ = fresh.release();
}

// The last use ends under the lock, or another thread might find the name just then.
void SharedName::Leave(Known* known) {
    for (uint32_t uses = known->uses.load(); uses > 1;)
        if (known->uses.compare_exchange_weak(uses, uses - 1)) return;
    Table& table = Table::Of(known->hash);
    Hold hold(table.lock);
    // A constructor may have raised the count from 1 to 2 before the lock was taken; then
    // fetch_sub gives 2 and the entry stays.
    if (known->uses.fetch_sub(1) > 1) return;
    const auto [first, last] = table.names.equal_range(known->hash);
    table.names.erase(std::find_if(first, last, [&](const auto& each) { return each.second == known; }));
    delete known;
}

int Names::Find(std::string_view name) const {
    auto at = std::find_if(begin(), end(), [&](std::string_view each) { return EqualNoCase(each, name); });
    return at == end() ? -1 : static_cast<int>(at - begin());
}

bool Names::Has(std::string_view exactly) const { return std::find(begin(), end(), exactly) != end(); }

}    // namespace nolvaret
