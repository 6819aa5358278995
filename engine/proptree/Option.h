// Options as tables, and handles that read and write them in nanoseconds.
//
//   inline constexpr Option<bool>        kLoop{"loop", false};
//   inline constexpr Option<double>      kBufferMin{"packer.buffer_min", 10.0, 0.0};    // ms
//   inline constexpr Option<std::string> kDevice{"device", "auto"};
//   inline constexpr Undeclared<int>     kSkipped{"video.skipped"};                     // a statistic
//
//   Bound<bool> loop_;                      // a member
//   loop_.Bind(tree, kLoop);                // in the constructor: writes the option
//   if (loop_.Get()) ...                    // one load
//   skipped_.Bind(tree, kSkipped, "stat");  // below the node "stat", which comes with the first Set
//
// A handle shows what a client set under that name a moment ago, whatever happened to the tree meanwhile: replaced as a
// whole, nodes and attributes removed, renamed and added again. Any thread may call Get and Set.
#pragma once
#include <atomic>
#include <memory>
#include <string>
#include <string_view>
#include <type_traits>

#include "proptree/PropertyTree.h"

namespace nolvaret {

template <class T>
using OptionValue = std::conditional_t<std::is_same_v<T, std::string>, std::string_view, T>;

// An option that its object writes when it is made. T: bool, int32_t, uint32_t, int64_t, double, FourCC, Color or
// std::string.
template <class T>
struct Option {
    std::string_view path;
    OptionValue<T> declared;
    OptionValue<T> absent = declared;    // what a read gives once a client removed it
};

// One that is there only when somebody set it: a statistic, or an option without a default to see.
template <class T>
struct Undeclared {
    std::string_view path;
    OptionValue<T> absent{};
};

// What a handle and the attribute that it shows share. The value has a cache line of its own, because others may be
// written by other threads.
struct alignas(64) Slot {
    std::atomic<uint64_t> value{0};      // of a text option: how often the text changed
    std::atomic<bool> direct{false};     // a number stored here is the attribute's
    XMLParse::ValueType type = XMLParse::ValueType::Text;
    uint64_t absent = 0;
};

// The part of a handle that is the same for all types.
class BoundSlot {
public:
    BoundSlot() = default;
    ~BoundSlot();
    BoundSlot(const BoundSlot&) = delete;
    BoundSlot& operator=(const BoundSlot&) = delete;

protected:
    void Bind(PropertyTree& tree, std::string_view node, std::string_view path, const XMLParse::Value& absent,
              const XMLParse::Value* declared);
    void SetThroughTree(const XMLParse::Value& value);
    std::string GetText() const;

    Slot slot_;

private:
    friend class Bindings;
    void Unbind();

    std::shared_ptr<Bindings> bindings_;
};

template <class T>
class Bound : BoundSlot {
public:
    Bound() = default;
    Bound(PropertyTree& tree, const Option<T>& option, std::string_view node = {}) { Bind(tree, option, node); }

    // `node` is the path of the node that the option's path starts from. Before other threads know the handle, or when it
    // is known that none uses it.
    void Bind(PropertyTree& tree, const Option<T>& option, std::string_view node = {}) {
        XMLParse::Value declared(option.declared);
        BoundSlot::Bind(tree, node, option.path, option.absent, &declared);
    }
    void Bind(PropertyTree& tree, const Undeclared<T>& option, std::string_view node = {}) {
        BoundSlot::Bind(tree, node, option.path, option.absent, nullptr);
    }

    T Get() const { return XMLParse::FromBits<T>(slot_.value.load()); }
    void Set(T value) {
        slot_.value.store(XMLParse::ToBits(value));
        if (!slot_.direct.load()) SetThroughTree(value);
    }
};

// A text. Get copies it, so whoever parses it does that only when it changed:
//   if (device_.Changed(seen_)) OpenDevice(device_.Get());
template <>
class Bound<std::string> : BoundSlot {
public:
    Bound() = default;
    Bound(PropertyTree& tree, const Option<std::string>& option, std::string_view node = {}) { Bind(tree, option, node); }

    void Bind(PropertyTree& tree, const Option<std::string>& option, std::string_view node = {}) {
        XMLParse::Value declared(option.declared);
        BoundSlot::Bind(tree, node, option.path, option.absent, &declared);
    }
    void Bind(PropertyTree& tree, const Undeclared<std::string>& option, std::string_view node = {}) {
        BoundSlot::Bind(tree, node, option.path, option.absent, nullptr);
    }

    std::string Get() const { return GetText(); }
    void Set(std::string_view text) { SetThroughTree(text); }

    // Whether the text changed since `seen`, which starts at 0 and is the reader's own. True the first time.
    bool Changed(uint64_t& seen) const {
        uint64_t now = slot_.value.load();
        return now != seen && (seen = now, true);
    }
};

}    // namespace nolvaret
