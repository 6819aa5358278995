#include "foundation/TextDecoding.h"

#include <iconv.h>
#include <nolvaret/Text.h>

#include <algorithm>
#include <cstdint>
#include <optional>
#include <utility>

#include "foundation/TextTools.h"

namespace nolvaret {
namespace {

constexpr std::string_view kUtf8Mark = "\xEF\xBB\xBF";

// Whether the XML declaration of an 8-bit text names the encoding.
bool Declares(std::string_view bytes, std::string_view encoding) {
    bytes = bytes.substr(0, 4095);
    size_t end = bytes.find("?>");
    return end != std::string_view::npos && FindNoCase(bytes.substr(0, end), encoding) != std::string_view::npos;
}

std::optional<std::string> DecodeUtf8(std::string_view bytes) {
    std::u16string text = ToUtf16(bytes);    // a byte that is no UTF-8 becomes a low surrogate without a high one
    for (size_t i = 0; i < text.size(); ++i) {
        bool high = i > 0 && text[i - 1] >= 0xD800 && text[i - 1] < 0xDC00;
        if (text[i] >= 0xDC00 && text[i] < 0xE000 && !high) return std::nullopt;
    }
    return std::string(bytes);
}

std::optional<std::string> DecodeUtf7(std::string_view bytes) {
    iconv_t converter = iconv_open("UTF-8", "UTF-7");
    if (converter == reinterpret_cast<iconv_t>(-1)) return std::nullopt;
    std::string text(bytes.size() * 2, '\0');    // 8 characters of base 64 hold 3 units, at most 9 bytes
    char *from = const_cast<char*>(bytes.data()), *to = text.data();
    size_t fromLeft = bytes.size(), toLeft = text.size();
    size_t result = iconv(converter, &from, &fromLeft, &to, &toLeft);
    iconv_close(converter);
    if (result == static_cast<size_t>(-1)) return std::nullopt;
    text.resize(text.size() - toLeft);
    return text;
}

enum class ByteOrder { None, Little, Big };

// By the mark, or by the zero bytes of Latin letters. Zeros at the very end of an 8-bit text don't count.
ByteOrder DetectUtf16(std::string_view bytes) {
    if (bytes.starts_with("\xFF\xFE")) return ByteOrder::Little;
    if (bytes.starts_with("\xFE\xFF")) return ByteOrder::Big;
    size_t examined = bytes.size() - bytes.size() / 10;
    for (size_t at = 0; at + 2 < examined; at += 2) {
        if (bytes[at] == 0) return ByteOrder::Big;
        if (bytes[at + 1] == 0) return ByteOrder::Little;
    }
    return ByteOrder::None;
}

std::string DecodeUtf16(std::string_view bytes, ByteOrder order) {
    std::u16string text;
    text.reserve(bytes.size() / 2);
    for (size_t at = 0; at + 1 < bytes.size(); at += 2) {
        auto low = static_cast<uint8_t>(bytes[at]), high = static_cast<uint8_t>(bytes[at + 1]);
        if (order == ByteOrder::Big) std::swap(low, high);
        text += static_cast<char16_t>(high << 8 | low);
    }
    return ToUtf8(text);
}

std::string DecodeWindows1252(std::string_view bytes) {
    constexpr char16_t kFrom80To9F[] = {0x20AC, 0x81,   0x201A, 0x0192, 0x201E, 0x2026, 0x2020, 0x2021,
                                        0x02C6, 0x2030, 0x0160, 0x2039, 0x0152, 0x8D,   0x017D, 0x8F,
                                        0x90,   0x2018, 0x2019, 0x201C, 0x201D, 0x2022, 0x2013, 0x2014,
                                        0x02DC, 0x2122, 0x0161, 0x203A, 0x0153, 0x9D,   0x017E, 0x0178};
    std::u16string text;
    text.reserve(bytes.size());
    for (char c : bytes) {
        auto byte = static_cast<uint8_t>(c);
        text += byte >= 0x80 && byte < 0xA0 ? kFrom80To9F[byte - 0x80] : byte;
    }
    return ToUtf8(text);
}

std::string Decode(std::string_view bytes) {
    if (bytes.starts_with(kUtf8Mark) || Declares(bytes, "utf-8")) {
        if (auto text = DecodeUtf8(bytes)) return *text;
    } else if (bytes.starts_with("+/v") || Declares(bytes, "utf-7")) {
        if (auto text = DecodeUtf7(bytes)) return *text;
    } else if (ByteOrder order = DetectUtf16(bytes); order != ByteOrder::None) {
        return DecodeUtf16(bytes, order);
    }
    if (auto text = DecodeUtf8(bytes)) return *text;
    return DecodeWindows1252(bytes);
}

}    // namespace

std::string DecodeTextBytes(std::string_view bytes) {
    std::string text = Decode(bytes);
    if (text.starts_with(kUtf8Mark)) text.erase(0, kUtf8Mark.size());
    text.resize(std::min(text.find('\0'), text.size()));
    return text;
}

}    // namespace nolvaret
