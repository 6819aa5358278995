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
#include <memory>
#include <string>
#include <string_view>
#include <type_traits>

#include "proptree/PropertyTree.h"
#include "proptree/Slot.h"

namespace nolvaret {

struct Binding;

template <class T>
using OptionValue = std::conditional_t<std::is_same_v<T, std::string>, std::string_view, T>;

// To add one for each frame of the output: a line in output/OutputOptions.h, a row in the tables of CCoZFile.cpp and
// CCoZPlaylist.cpp, a Bound member where it is read, and a row in docs/reference.md.

// An option that its object writes when it binds it, unless it has a value already. T: bool, int32_t, uint32_t,
// int64_t, double, FourCC, Color or std::string.
template <class T>
struct Option {
    std::string_view path;
    OptionValue<T> declared;
    OptionValue<T> absent = declared;    // what a read gives once a client removed it
};

// One that is there only once it has been set: a statistic, or an option without a default to see.
template <class T>
struct Undeclared {
    std::string_view path;
    OptionValue<T> absent{};
};

// What handles of all types have in common. A cache line of its own: the neighbours may be written by other threads.
class alignas(64) BoundSlot {
public:
    BoundSlot() = default;
    ~BoundSlot() { Unbind(); }
    BoundSlot(const BoundSlot&) = delete;
    BoundSlot& operator=(const BoundSlot&) = delete;

protected:
    void Bind(PropertyTree& tree, std::string_view node, std::string_view path, const XMLParse::AttributeValue& absent);

    void Declare(const XMLParse::AttributeValue& value);
    void SetThroughTree(const XMLParse::AttributeValue& value);
    std::string GetText() const;

    Slot slot_;

private:
    void Unbind();

    std::shared_ptr<Bindings> bindings_;    // also when the tree ends before the handle
    Binding* binding_ = nullptr;
};

template <class T>
class Bound : BoundSlot {
public:
    Bound() = default;
    Bound(PropertyTree& tree, const auto& option, std::string_view node = {}) { Bind(tree, option, node); }

    // `node` is the path of the node where the option's path begins. While no other thread uses the handle.
    void Bind(PropertyTree& tree, const Option<T>& option, std::string_view node = {}) {
        BoundSlot::Bind(tree, node, option.path, option.absent);
        Declare(option.declared);
    }
    void Bind(PropertyTree& tree, const Undeclared<T>& option, std::string_view node = {}) {
        BoundSlot::Bind(tree, node, option.path, option.absent);
    }

    T Get() const { return XMLParse::FromBits<T>(slot_.value.load()); }
    void Set(T value) {
        slot_.value.store(XMLParse::ToBits(value));
        if (!slot_.direct.load()) SetThroughTree(value);
    }
};

// A text. Get copies it, so a caller that parses it does that only after a change:
//   if (device_.Changed(seen_)) OpenDevice(device_.Get());
template <>
class Bound<std::string> : BoundSlot {
public:
    Bound() = default;
    Bound(PropertyTree& tree, const auto& option, std::string_view node = {}) { Bind(tree, option, node); }

    void Bind(PropertyTree& tree, const Option<std::string>& option, std::string_view node = {}) {
        BoundSlot::Bind(tree, node, option.path, option.absent);
        Declare(option.declared);
    }
    void Bind(PropertyTree& tree, const Undeclared<std::string>& option, std::string_view node = {}) {
        BoundSlot::Bind(tree, node, option.path, option.absent);
    }

    std::string Get() const { return GetText(); }
    void Set(std::string_view text) { SetThroughTree(text); }

    // Whether the text changed since the reader's own `seen`, which starts at 0: true the first time.
    bool Changed(uint64_t& seen) const {
        uint64_t now = slot_.value.load();
        return now != seen && (seen = now, true);
    }
};

}    // namespace nolvaret
