// One value of a property node: a number of some type, its text, or both. Whichever was set last holds; the other is made
// when it is asked for.
#pragma once
#include <bit>
#include <concepts>
#include <cstdint>
#include <string>
#include <string_view>
#include <type_traits>
#include <vector>

namespace nolvaret {

struct Slot;

enum class FourCC : uint32_t {};    // a pixel format's code; its text is the format's name
enum class Color : uint32_t {};     // 0xAABBGGRR

namespace XMLParse {

enum class ValueType : uint8_t {
    Text = 0,
    Bool = 1,
    Int = 2,
    Hex = 3,
    Int64 = 4,
    Double = 7,
    FourCC = 9,
    Color = 10,
    Elapsed = 12,    // the seconds since a moment; the number is that moment, in 100 ns of the process's clock
};

// A number travels as its type and 64 bits.
template <class T>
inline constexpr ValueType kTypeOf = ValueType::Text;
template <> inline constexpr ValueType kTypeOf<bool> = ValueType::Bool;
template <> inline constexpr ValueType kTypeOf<int32_t> = ValueType::Int;
template <> inline constexpr ValueType kTypeOf<uint32_t> = ValueType::Hex;
template <> inline constexpr ValueType kTypeOf<int64_t> = ValueType::Int64;
template <> inline constexpr ValueType kTypeOf<double> = ValueType::Double;
template <> inline constexpr ValueType kTypeOf<FourCC> = ValueType::FourCC;
template <> inline constexpr ValueType kTypeOf<Color> = ValueType::Color;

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
struct Value {
    template <Number T>
    Value(T number) : type(kTypeOf<T>), bits(ToBits(number)) {}
    Value(ValueType type, uint64_t bits) : type(type), bits(bits) {}
    Value(std::string_view text) : text(text) {}
    Value(const std::string& text) : text(text) {}
    Value(const char* text) : text(text ? text : "") {}

    ValueType type = ValueType::Text;
    uint64_t bits = 0;
    std::string_view text;
};

// Guarded by the lock of its node, for reading too: a read may convert.
class XMLAttribute {
public:
    XMLAttribute() = default;
    explicit XMLAttribute(const Value& value) { Set(value); }

    void Set(const Value& value);
    const std::string& GetText();
    // The value as that type. The attribute stays of that type, but keeps a text that was set: "10K" read as an integer
    // is 10000 and still "10K". An elapsed time gives the number of this moment and runs on.
    uint64_t GetTypedValue(ValueType type);

    // Handles that show this value (Option.h).
    void Attach(Slot& slot);
    bool Detach(Slot& slot);
    void DetachAll();    // the attribute leaves its node: they show what they show without it
    void TakeSlots(XMLAttribute& other);

private:
    void Pull();
    void Push();

    std::string text_;
    uint64_t bits_ = 0;
    uint64_t shown_ = 0;    // what the only slot holds as long as nobody wrote there
    ValueType type_ = ValueType::Text;
    bool textValid_ = true;
    std::vector<Slot*> slots_;
};

}    // namespace XMLParse
}    // namespace nolvaret
