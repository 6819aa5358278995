/*
 * Guesses how the bytes of a text were encoded and turns them into UTF-8. Marks and the XML
 * declaration are tried first, then the pattern of zero bytes, and last the balance of valid
 * characters against stray bytes. DecodeTextBytes runs this choice and then cleans up what is the
 * same for every encoding: a leading mark and zero characters.
 */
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

// Whether the XML declaration of an 8-bit text names the encoding.
bool Declares(std::string_view bytes, std::string_view encoding) {
    bytes = bytes.substr(0, 4095);
    // Without a closing "?>" in the first 4095 bytes nothing is declared. UTF-16 never matches
    // here, as zero bytes separate its letters.
    size_t end = bytes.find("?>");
    return end != std::string_view::npos && FindNoCase(bytes.substr(0, end), encoding) != std::string_view::npos;
}

// Characters beyond ASCII, and bytes that belong to none.
struct Utf8Count {
    size_t characters = 0, strayBytes = 0;
};

Utf8Count CountUtf8(std::string_view bytes) {
    Utf8Count count;
    bool afterHigh = false;
    for (char16_t unit : ToUtf16(bytes)) {
        // ToUtf16 gives a byte that fits nowhere as 0xDC00 plus its value, so 0xE9 appears as
        // 0xDCE9. The same unit after a high surrogate is the second half of a real character.
        const bool isStray = unit >= 0xDC80 && unit < 0xDD00 && !afterHigh;
        count.strayBytes += isStray;
        count.characters += unit >= 0x80 && !isStray;
        afterHigh = unit >= 0xD800 && unit < 0xDC00;
    }
    return count;
}

std::optional<std::string> DecodeUtf7(std::string_view bytes) {
    iconv_t converter = iconv_open("UTF-8", "UTF-7");
    if (converter == reinterpret_cast<iconv_t>(-1)) return std::nullopt;
    std::string text(bytes.size() * 2, '\0');    // 8 characters of base 64 hold 3 units, at most 9 bytes
    char *from = const_cast<char*>(bytes.data()), *to = text.data();
    size_t fromLeft = bytes.size(), toLeft = text.size();
    size_t result = iconv(converter, &from, &fromLeft, &to, &toLeft);
    iconv_close(converter);
    // Any invalid or cut-off sequence rejects the whole text, and Decode goes on with the UTF-8
    // count.
    if (result == static_cast<size_t>(-1)) return std::nullopt;
    text.resize(text.size() - toLeft);
    return text;
}

enum class ByteOrder { None, Little, Big };

// By the mark, the "<" of a document, or the zero bytes of Latin letters. A few zeros are damage, and those at the very
// end don't count.
ByteOrder DetectUtf16(std::string_view bytes) {
    if (bytes.starts_with("\xFF\xFE")) return ByteOrder::Little;
    if (bytes.starts_with("\xFE\xFF")) return ByteOrder::Big;
    using namespace std::string_view_literals;
    // The suffix keeps the zero byte in the pattern; a plain literal would end before it.
    if (bytes.starts_with("<\0"sv)) return ByteOrder::Little;
    if (bytes.starts_with("\0<"sv)) return ByteOrder::Big;
    size_t examined = bytes.size() - bytes.size() / 10, big = 0, little = 0;
    for (size_t at = 0; at + 2 < examined; at += 2) {
        big += bytes[at] == 0 && bytes[at + 1] != 0;
        // A Latin letter has a zero high byte, which comes second in little endian.
        little += bytes[at] != 0 && bytes[at + 1] == 0;
    }
    // Of 1000 bytes 900 are examined: 56 pairs with a zero give 896 and are taken as damage, 57
    // give 912 and mean UTF-16. An empty text ends here too.
    if (std::max(big, little) * 16 <= examined) return ByteOrder::None;
    return big > little ? ByteOrder::Big : ByteOrder::Little;
}

std::string DecodeUtf16(std::string_view bytes, ByteOrder order) {
    std::u16string text;
    text.reserve(bytes.size() / 2);
    // An odd last byte is dropped.
    for (size_t at = 0; at + 1 < bytes.size(); at += 2) {
        auto low = static_cast<uint8_t>(bytes[at]), high = static_cast<uint8_t>(bytes[at + 1]);
        // The euro sign in big endian is 0x20, 0xAC; swapped, it gives 0x20AC.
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
        // Outside the table a byte is its own code point: 0xE9 is U+00E9, while 0x80 becomes
        // U+20AC. Undefined bytes such as 0x81 stand for themselves in the table.
        text += byte >= 0x80 && byte < 0xA0 ? kFrom80To9F[byte - 0x80] : byte;
    }
    return ToUtf8(text);
}

std::string Decode(std::string_view bytes) {
    if (bytes.starts_with(kUtf8Mark)) return std::string(bytes.substr(kUtf8Mark.size()));
    // A text that declares UTF-8 skips both other guesses, but its bytes are still counted below.
    if (!Declares(bytes, "utf-8")) {
        if (bytes.starts_with("+/v") || Declares(bytes, "utf-7")) {
            if (auto text = DecodeUtf7(bytes)) return *text;
        } else if (ByteOrder order = DetectUtf16(bytes); order != ByteOrder::None) {
            return DecodeUtf16(bytes, order);
        }
    }
    // A few stray bytes are damage, or names in an old encoding, and spoil no others.
    const Utf8Count count = CountUtf8(bytes);
    // Three characters against two stray bytes stay UTF-8. A lone 0xE9 in an ASCII text is 0
    // against 1, so it is read as Windows-1252.
    const bool isUtf8 = count.strayBytes == 0 || count.characters > count.strayBytes;
    return isUtf8 ? std::string(bytes) : DecodeWindows1252(bytes);
}

}    // namespace

bool IsUtf8(std::string_view bytes) { return CountUtf8(bytes).strayBytes == 0; }

std::string DecodeTextBytes(std::string_view bytes) {
    std::string text = Decode(bytes);
    // Decoding UTF-16 or UTF-7 carries the mark over as a character, which is these three bytes in
    // UTF-8.
    if (text.starts_with(kUtf8Mark)) text.erase(0, kUtf8Mark.size());
    // When there are only zeros, or nothing, the search returns npos, and npos + 1 is 0: the text
    // becomes empty.
    text.resize(text.find_last_not_of('\0') + 1);
    std::replace(text.begin(), text.end(), '\0', ' ');    // damage
    return text;
}

}    // namespace nolvaret
