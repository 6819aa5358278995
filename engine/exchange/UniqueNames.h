// Names that only one object of the process can have: of objects, of senders and of input channels.
#pragma once
#include <functional>
#include <string>
#include <string_view>
#include <utility>

namespace nolvaret {

// Holds a name until it ends. Names that differ only in case, or in "\", "/" and "|", count as one.
class UniqueName {
public:
    enum class Rule {
        Exact,       // the name itself or none
        Free,        // the name itself, else "name-001" and so on
        Numbered,    // always with a number, from "name-000" on
    };

    UniqueName() = default;
    // An empty name stands for "ZObject".
    UniqueName(std::string_view name, Rule rule);
    ~UniqueName() { Release(); }
    UniqueName(UniqueName&& other) noexcept : name_(std::exchange(other.name_, {})) {}
    UniqueName& operator=(UniqueName&& other) noexcept {
        std::swap(name_, other.name_);
        return *this;
    }

    // The other name takes this one's place in one step; false when it is taken, and this one stays. `isFreeElsewhere`
    // gets the key of each candidate that is free here; the first that it accepts is taken.
    bool Change(std::string_view name, Rule rule,
                const std::function<bool(const std::string& key)>& isFreeElsewhere = {});
    void Release();

    static std::string Key(std::string_view name);    // equal for names that count as one

    const std::string& Get() const { return name_; }    // as it was claimed; empty: nothing
    explicit operator bool() const { return !name_.empty(); }

private:
    std::string name_;
};

}    // namespace nolvaret
