/*
 * Hands out names that are unique in the process. A name is folded to a key, and SplitKey parts
 * that into root and number, under which Claims keeps it. UniqueName::Change searches for a free
 * candidate and exchanges the claims under one hold of the lock, so no other thread can take the
 * name in between.
 */
#include "exchange/UniqueNames.h"

#include <algorithm>
#include <charconv>
#include <climits>
#include <cstdint>
#include <map>
#include <span>
#include <vector>

#include "foundation/TextTools.h"
#include "platform/system/Lock.h"

namespace nolvaret {
namespace {

constexpr int kNoNumber = -1;

// At least three digits: 7 gives "-007", and 1000 gives "-1000".
std::string Numbered(const std::string& root, int number) {
    std::string digits = std::to_string(number);
    return root + '-' + std::string(digits.size() < 3 ? 3 - digits.size() : 0, '0') + digits;
}

// A key as Numbered would have made it. Any other is a root without a number.
struct SplitKey {
    explicit SplitKey(const std::string& key) : root(key) {
        const size_t dash = key.rfind('-');
        int digits = kNoNumber;
        if (dash != key.npos) std::from_chars(key.data() + dash + 1, key.data() + key.size(), digits);
        // Building the key again shows whether it has the exact form: "cam-007" is split into
        // "cam" and 7, but "cam-7" and "cam-12x" stay whole roots. A number too large for an int
        // leaves `digits` unset and ends here as well.
        if (digits == kNoNumber || Numbered(key.substr(0, dash), digits) != key) return;
        root.resize(dash);
        number = digits;
    }

    std::string root;
    int number = kNoNumber;
};

// The keys that are taken, by root: the thousands of items of a playlist all ask for the same name.
class Claims {
public:
    void Add(const SplitKey& key) REQUIRES(lock) {
        std::vector<int>& taken = numbers_[key.root];
        // Inserted in its place, since the searches below need ascending order. A root without a
        // number is kept as -1, in front of the others.
        taken.insert(std::ranges::lower_bound(taken, key.number), key.number);
    }
    void Remove(const SplitKey& key) REQUIRES(lock) {
        // The key must have been added before: at() throws for an unknown root.
        std::vector<int>& taken = numbers_.at(key.root);
        taken.erase(std::ranges::lower_bound(taken, key.number));
        if (taken.empty()) numbers_.erase(key.root);
    }
    bool Contains(const SplitKey& key) const REQUIRES(lock) {
        const auto found = numbers_.find(key.root);
        return found != numbers_.end() && std::ranges::binary_search(found->second, key.number);
    }

    // The lowest number from `from` on that isn't taken.
    int FirstFree(const std::string& root, int from) const REQUIRES(lock) {
        const auto found = numbers_.find(root);
        if (found == numbers_.end()) return from;
        const std::span<const int> above(std::ranges::lower_bound(found->second, from), found->second.end());
        // In a run without gaps each number is `from` plus its index, which is taken from the
        // element's address; hence the reference. With 1, 2 and 5 taken and `from` 1, the run ends
        // at index 2, so 3 is free. This needs numbers without doubles, which Change ensures by
        // adding only keys that aren't there.
        auto followsWithoutGap = [&](const int& number) { return number - int64_t{from} == &number - above.data(); };
        return from + static_cast<int>(std::ranges::partition_point(above, followsWithoutGap) - above.begin());
    }

    Lock lock;

private:
    std::map<std::string, std::vector<int>> numbers_ GUARDED_BY(lock);    // ascending
};

Claims& AllClaims() {
    static Claims& claims = *new Claims;    // objects may end after the statics
    return claims;
}

}    // namespace

std::string UniqueName::Key(std::string_view name) {
    std::string key = FoldCase(name);
    std::replace_if(key.begin(), key.end(), [](char c) { return c == '\\' || c == '/'; }, '|');
    return key;
}

UniqueName::UniqueName(std::string_view name, Rule rule) { Change(name, rule); }

bool UniqueName::Change(std::string_view name, Rule rule,
                        const std::function<bool(const std::string&)>& isFreeElsewhere) {
    const std::string root(name.empty() ? "ZObject" : name), rootKey = Key(root), own = Key(name_);
    const SplitKey held(own);
    Claims& claims = AllClaims();
    Hold hold(claims.lock);
    auto isFree = [&](const std::string& candidate) REQUIRES(claims.lock) {
        const std::string key = Key(candidate);
        // The key that this object holds counts as free for it. `isFreeElsewhere` is asked last
        // and with the claims locked.
        return (key == own || !claims.Contains(SplitKey(key))) && (!isFreeElsewhere || isFreeElsewhere(key));
    };
    std::string candidate = rule == Rule::Numbered ? Numbered(root, 0) : root;
    for (int number = 0; !isFree(candidate); candidate = Numbered(root, number)) {
        if (rule == Rule::Exact) return false;
        // FirstFree passes over our own number, as it is among the taken ones. If we hold
        // "cam-002" and "cam", 1 and 3 are taken by others, it gives 4, and the minimum brings
        // back 2, so the object keeps its number.
        const bool holdsHigherOne = held.root == rootKey && held.number > number;
        number = std::min(claims.FirstFree(rootKey, number + 1), holdsHigherOne ? held.number : INT_MAX);
    }
    // A change of case alone leaves the key the same: the claim stays and only the spelling in
    // `name_` changes.
    if (const std::string key = Key(candidate); key != own) {
        claims.Add(SplitKey(key));
        if (!own.empty()) claims.Remove(held);
    }
    name_ = std::move(candidate);
    return true;
}

void UniqueName::Release() {
    if (name_.empty()) return;
    Claims& claims = AllClaims();
    Hold hold(claims.lock);
    claims.Remove(SplitKey(Key(name_)));
    name_.clear();
}

}    // namespace nolvaret
