// UTF-8 and UTF-16. Nothing is refused, and all comes back: a byte that is no UTF-8, as a file name may hold it, is a
// lone low surrogate 0xDC80 to 0xDCFF in UTF-16; any other half of a surrogate pair is three bytes in UTF-8.
#pragma once
#include <string>
#include <string_view>

namespace nolvaret {

inline std::u16string ToUtf16(std::string_view text) {
    std::u16string out;
    out.reserve(text.size());
    for (size_t at = 0; at < text.size();) {
        auto byte = [&](size_t i) -> unsigned { return at + i < text.size() ? static_cast<unsigned char>(text[at + i]) : 0; };
        unsigned lead = byte(0);
        size_t length = lead < 0x80 ? 1 : lead >= 0xC2 && lead < 0xE0 ? 2 : lead >= 0xE0 && lead < 0xF0 ? 3
                      : lead >= 0xF0 && lead < 0xF5 ? 4 : 0;
        unsigned code = length < 2 ? lead : lead & (0x7F >> length);
        for (size_t i = 1; i < length; ++i) {
            if ((byte(i) & 0xC0) != 0x80) length = 0;
            code = code << 6 | (byte(i) & 0x3F);
        }
        bool overlong = (length == 3 && code < 0x800) || (length == 4 && code < 0x10000);
        if (length == 0 || overlong || code > 0x10FFFF || (code >= 0xDC80 && code < 0xDD00)) {
            length = 1;
            code = 0xDC00 + lead;
        }
        bool isLow = code >= 0xDC00 && code < 0xE000;
        if (isLow && !out.empty() && out.back() >= 0xD800 && out.back() < 0xDC00) {
            // Together they would be a character: the high half stays the three bytes that it was.
            unsigned high = out.back();
            out.back() = 0xDCED;
            out += static_cast<char16_t>(0xDC80 | (high >> 6 & 0x3F));
            out += static_cast<char16_t>(0xDC80 | (high & 0x3F));
        }
        if (code >= 0x10000) {
            out += static_cast<char16_t>(0xD7C0 + (code >> 10));
            code = 0xDC00 + (code & 0x3FF);
        }
        out += static_cast<char16_t>(code);
        at += length;
    }
    return out;
}

inline std::string ToUtf8(std::u16string_view text) {
    std::string out;
    out.reserve(text.size());
    for (size_t at = 0; at < text.size(); ++at) {
        unsigned code = text[at];
        if (code >= 0xDC80 && code < 0xDD00) {
            out += static_cast<char>(code - 0xDC00);
            continue;
        }
        if (code >= 0xD800 && code < 0xDC00 && at + 1 < text.size() && text[at + 1] >= 0xDC00 && text[at + 1] < 0xE000)
            code = 0x10000 + ((code - 0xD800) << 10) + (text[++at] - 0xDC00);
        if (code < 0x80) {
            out += static_cast<char>(code);
            continue;
        }
        int more = code < 0x800 ? 1 : code < 0x10000 ? 2 : 3;
        out += static_cast<char>((0xFF00 >> (more + 1) & 0xFF) | code >> (6 * more));
        while (more-- > 0) out += static_cast<char>(0x80 | (code >> (6 * more) & 0x3F));
    }
    return out;
}

// The text that a call was given: null is empty.
inline std::string ToUtf8(const char16_t* text) { return text ? ToUtf8(std::u16string_view(text)) : std::string(); }

}    // namespace nolvaret
