// One value of a property node: a text, or a number of some type. Either is read as the other: "10K" as an integer is
// 10000, and stays "10K".
#pragma once
#include <bit>
#include <cstdint>
#include <memory>
#include <string>
#include <string_view>
#include <type_traits>

#include "proptree/Slot.h"

namespace nolvaret {

enum class FourCC : uint32_t {};    // a pixel format's code; its text is the format's name
enum class Color : uint32_t {};     // 0xAABBGGRR

namespace XMLParse {

// A number travels as its type and 64 bits.
template <class T>
inline constexpr ValueType kTypeOf = ValueType::Text;
template <>
inline constexpr ValueType kTypeOf<bool> = ValueType::Bool;
template <>
inline constexpr ValueType kTypeOf<int32_t> = ValueType::Int;
template <>
inline constexpr ValueType kTypeOf<uint32_t> = ValueType::HexInt;
template <>
inline constexpr ValueType kTypeOf<int64_t> = ValueType::Int64;
template <>
inline constexpr ValueType kTypeOf<double> = ValueType::Double;
template <>
inline constexpr ValueType kTypeOf<FourCC> = ValueType::FourCC;
template <>
inline constexpr ValueType kTypeOf<Color> = ValueType::Color;

template <class T>
concept Number = kTypeOf<T> != ValueType::Text;

template <Number T>
constexpr uint64_t ToBits(T value) {
    if constexpr (std::is_same_v<T, double>) {
        return std::bit_cast<uint64_t>(value);
    } else {
        return static_cast<uint64_t>(value);
    }
}
template <Number T>
constexpr T FromBits(uint64_t bits) {
    if constexpr (std::is_same_v<T, double>) {
        return std::bit_cast<double>(bits);
    } else {
        return static_cast<T>(bits);
    }
}

// A number or a text on its way into an attribute. The text is lent for the call.
struct AttributeValue {
    template <Number T>
    AttributeValue(T number) : type(kTypeOf<T>), bits(ToBits(number)) {}
    AttributeValue(ValueType type, uint64_t bits) : type(type), bits(bits) {}
    AttributeValue(std::string_view text) : text(text) {}
    AttributeValue(const std::string& text) : text(text) {}
    AttributeValue(const char* text) : text(text ? text : "") {}

    ValueType type = ValueType::Text;
    uint64_t bits = 0;
    std::string_view text;
};

// The lock of its node guards it, for reading too: a handle may have written meanwhile.
class XMLAttribute {
public:
    explicit XMLAttribute(const AttributeValue& value) { Set(value); }

    void Set(const AttributeValue& value);
    std::string GetText();
    uint64_t GetTypedValue(ValueType type);    // an elapsed time gives the number of this moment and runs on

    // The handles that show this value (Option.h). A number that only one of them shows lives in its slot: the handle
    // writes there without a lock, and we look there before we answer.
    void Attach(Slot& slot);
    void Detach(Slot& slot);
    void DetachAll();                          // the attribute goes; its handles show what they show without it
    void TakeSlots(XMLAttribute& replaced);    // this one takes the other's place

private:
    std::string Text() const;
    Slot* OnlySlot() const { return slots_ && !slots_->next ? slots_ : nullptr; }
    uint64_t Convert(ValueType type) const { return type == type_ ? bits_ : ParseBits(Text(), type); }
    static uint64_t ParseBits(std::string_view text, ValueType type);
    void Pull();
    void Show(Slot& slot);

    std::unique_ptr<std::string> longText_;    // what doesn't fit into bits_
    uint64_t bits_ = 0;                        // of a short text: its characters, and their number in the last byte
    Slot* slots_ = nullptr;                    // a chain of them
    ValueType type_ = ValueType::Text;
};

}    // namespace XMLParse
}    // namespace nolvaret
