// One message between two processes: values one after the other, and perhaps a descriptor.
#pragma once
#include <cstdint>
#include <cstring>
#include <span>
#include <string>
#include <string_view>
#include <type_traits>
#include <vector>

#include "platform/link/Descriptor.h"

namespace nolvaret {

// Both ends are one build, so records cross as they lie in memory. The receiver takes the values in the order in which
// they were put. Taking more than there is gives zeros and marks the message: ask IsIntact before anything is used.
class Message {
public:
    Message() = default;
    template <class Kind>
    explicit Message(Kind kind, uint32_t number = 0) : kind(static_cast<uint32_t>(kind)), number(number) {}

    template <class Kind>
    bool Is(Kind other) const {
        return kind == static_cast<uint32_t>(other);
    }

    template <class T>
    void Put(const T& value) {
        static_assert(std::is_trivially_copyable_v<T> && !std::is_pointer_v<T>);
        Append(&value, sizeof value);
    }
    void PutFlag(bool flag) { Put(uint8_t{flag}); }
    void PutBytes(const void* bytes, size_t size);
    void PutText(std::string_view text) { PutBytes(text.data(), text.size()); }
    void PutText(std::u16string_view text) { PutBytes(text.data(), text.size() * sizeof(char16_t)); }

    template <class T>
    T Take() {
        static_assert(std::is_trivially_copyable_v<T> && !std::is_same_v<T, bool>);    // not every byte is a bool
        T value{};
        if (const uint8_t* bytes = Advance(sizeof value)) std::memcpy(static_cast<void*>(&value), bytes, sizeof value);
        return value;
    }
    bool TakeFlag() { return Take<uint8_t>() != 0; }
    std::span<const uint8_t> TakeBytes();    // they stay in the message
    std::string TakeText();
    std::u16string TakeText16();
    // The number of entries that follow; 0, and marked, when the rest of the message can't hold so many.
    uint32_t TakeCount();

    bool IsIntact() const { return isIntact_; }
    bool IsTakenWhole() const { return isIntact_ && taken_ == body_.size(); }

    uint32_t kind = 0;
    uint32_t number = 0;    // an answer has that of its request
    Descriptor descriptor;

private:
    friend class Link;
    void Append(const void* bytes, size_t size);
    const uint8_t* Advance(size_t size);    // null when there aren't so many

    std::vector<uint8_t> body_;
    size_t taken_ = 0;
    bool isIntact_ = true;
};

}    // namespace nolvaret
