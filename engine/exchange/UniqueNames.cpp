#include "exchange/UniqueNames.h"

#include <algorithm>
#include <set>

#include "foundation/TextTools.h"
#include "platform/system/Lock.h"

namespace nolvaret {
namespace {

struct Claims {
    Lock lock;
    std::set<std::string> keys GUARDED_BY(lock);
};

Claims& AllClaims() {
    static Claims& claims = *new Claims;    // objects may end after the statics
    return claims;
}

std::string Numbered(const std::string& root, int number) {
    std::string digits = std::to_string(number);
    return root + '-' + std::string(digits.size() < 3 ? 3 - digits.size() : 0, '0') + digits;
}

}    // namespace

std::string UniqueName::Key(std::string_view name) {
    std::string key = FoldCase(name);
    std::replace_if(
        key.begin(), key.end(), [](char c) { return c == '\\' || c == '/'; }, '|');
    return key;
}

UniqueName::UniqueName(std::string_view name, Rule rule) { Change(name, rule); }

bool UniqueName::Change(std::string_view name, Rule rule,
                        const std::function<bool(const std::string&)>& isFreeElsewhere) {
    std::string root(name.empty() ? "ZObject" : name);
    Claims& claims = AllClaims();
    Hold hold(claims.lock);
    std::string own = name_.empty() ? std::string() : Key(name_);
    auto isFree = [&](const std::string& candidate) REQUIRES(claims.lock) {
        std::string key = Key(candidate);
        return (key == own || !claims.keys.contains(key)) && (!isFreeElsewhere || isFreeElsewhere(key));
    };
    std::string candidate = rule == Rule::Numbered ? Numbered(root, 0) : root;
    for (int number = 1; !isFree(candidate); ++number) {
        if (rule == Rule::Exact) return false;
        candidate = Numbered(root, number);
    }
    claims.keys.insert(Key(candidate));
    if (!own.empty() && own != Key(candidate)) claims.keys.erase(own);
    name_ = std::move(candidate);
    return true;
}

void UniqueName::Release() {
    if (name_.empty()) return;
    Claims& claims = AllClaims();
    Hold hold(claims.lock);
    claims.keys.erase(Key(name_));
    name_.clear();
}

}    // namespace nolvaret
