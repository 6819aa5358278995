// One value of a property node: a number of some type, its text, or both. Whichever was set last holds; the other is
// made when it is asked for.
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

// The lock of its node guards it, for reading too: a read may convert.
class XMLAttribute {
public:
    explicit XMLAttribute(const AttributeValue& value) { Set(value); }

    void Set(const AttributeValue& value);
    const std::string& GetText();
    // The value as that type. The attribute stays of that type but keeps a text that was set: "10K" read as an integer
    // is 10000 and still "10K". An elapsed time gives the number of this moment and runs on.
    uint64_t GetTypedValue(ValueType type);

    // The handles that show this value (Option.h). A number that only one of them shows lives in its slot: the handle
    // writes there without a lock, and we look there before we answer.
    void Attach(Slot& slot);
    void Detach(Slot& slot);
    void DetachAll();                          // the attribute goes; its handles show what they show without it
    void TakeSlots(XMLAttribute& replaced);    // this one takes the other's place

private:
    const std::string& Text();
    void SetText(std::string_view text);
    Slot* OnlySlot() const { return slots_ && !slots_->next ? slots_ : nullptr; }
    uint64_t Convert(ValueType type);
    void Pull();
    void Show(Slot& slot);

    std::unique_ptr<std::string> text_;    // none is empty
    uint64_t bits_ = 0;
    Slot* slots_ = nullptr;    // a chain of them
    ValueType type_ = ValueType::Text;
    bool textValid_ = true;
};

}    // namespace XMLParse
}    // namespace nolvaret
