#include "platform/system/SettingsText.h"

#include <algorithm>
#include <charconv>
#include <cstdio>
#include <cstring>
#include <optional>

namespace nolvaret {
namespace {

constexpr std::string_view kBlanks = " \t\r";

// What a backslash and a letter stand for inside a quoted text.
constexpr struct {
    char letter, meaning;
} kEscapes[] = {{'\\', '\\'}, {'"', '"'}, {'n', '\n'}, {'r', '\r'}, {'0', '\0'}};

// Whether a name needs no quotes for it.
bool IsPlain(char c) {
    return (c >= '0' && c <= '9') || (c >= 'A' && c <= 'Z') || (c >= 'a' && c <= 'z') || std::strchr("_.:-", c);
}

std::string_view Trim(std::string_view text) {
    size_t first = text.find_first_not_of(kBlanks);
    if (first == text.npos) return {};
    return text.substr(first, text.find_last_not_of(kBlanks) - first + 1);
}

std::string Quote(std::string_view text) {
    std::string quoted = "\"";
    for (char c : text) {
        auto escape = std::find_if(std::begin(kEscapes), std::end(kEscapes), [&](auto& e) { return e.meaning == c; });
        if (escape != std::end(kEscapes))
            quoted.append({'\\', escape->letter});
        else
            quoted += c;
    }
    return quoted + '"';
}

// Takes a quoted text from the front.
std::optional<std::string> TakeQuoted(std::string_view& text) {
    std::string plain;
    for (size_t at = 1; at < text.size(); ++at) {
        char c = text[at];
        if (c == '"') {
            text.remove_prefix(at + 1);
            return plain;
        }
        if (c == '\\') {
            if (++at == text.size()) return std::nullopt;
            auto escape =
                std::find_if(std::begin(kEscapes), std::end(kEscapes), [&](auto& e) { return e.letter == text[at]; });
            if (escape == std::end(kEscapes)) return std::nullopt;
            c = escape->meaning;
        }
        plain += c;
    }
    return std::nullopt;
}

std::optional<std::string> TakeName(std::string_view& text) {
    if (text.starts_with('"')) return TakeQuoted(text);
    size_t length = std::find_if_not(text.begin(), text.end(), IsPlain) - text.begin();
    if (length == 0) return std::nullopt;
    std::string name(text.substr(0, length));
    text.remove_prefix(length);
    return name;
}

template <class Number>
std::optional<SettingsValue> ParseNumber(std::string_view text, int base) {
    Number number;
    auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), number, base);
    if (error != std::errc() || end != text.data() + text.size()) return std::nullopt;
    return SettingsValue(number);
}

std::optional<SettingsValue> ParseValue(std::string_view text) {
    if (text.starts_with("0x")) return ParseNumber<uint64_t>(text.substr(2), 16);
    if (!text.starts_with('"')) return ParseNumber<uint32_t>(text, 10);
    std::optional<std::string> value = TakeQuoted(text);
    if (!value || !text.empty()) return std::nullopt;
    return SettingsValue(std::move(*value));
}

std::string ValueLine(std::string_view name, const SettingsValue& value) {
    std::string line =
        name.empty() || !std::all_of(name.begin(), name.end(), IsPlain) ? Quote(name) : std::string(name);
    line += " = ";
    if (auto* text = std::get_if<std::string>(&value)) {
        line += Quote(*text);
    } else if (auto* wide = std::get_if<uint64_t>(&value)) {
        char digits[24];
        std::snprintf(digits, sizeof digits, "0x%016llX", static_cast<unsigned long long>(*wide));
        line += digits;
    } else {
        line += std::to_string(std::get<uint32_t>(value));
    }
    return line + '\n';
}

struct Line {
    enum Kind { Nothing, Key, Value, Bad } kind = Bad;
    std::string name;
    SettingsValue value;
};

Line ParseLine(std::string_view text) {
    text = Trim(text);
    if (text.empty() || text[0] == '#' || text[0] == ';') return {Line::Nothing, {}, {}};
    if (text[0] == '[') {
        if (text.size() < 3 || text.back() != ']') return {};
        return {Line::Key, std::string(text.substr(1, text.size() - 2)), {}};
    }
    std::optional<std::string> name = TakeName(text);
    text = Trim(text);
    if (!name || !text.starts_with('=')) return {};
    std::optional<SettingsValue> value = ParseValue(Trim(text.substr(1)));
    if (!value) return {};
    return {Line::Value, std::move(*name), std::move(*value)};
}

// Takes the next line with its end from the front.
std::string_view TakeLine(std::string_view& text) {
    std::string_view line = text.substr(0, std::min(text.find('\n'), text.size() - 1) + 1);
    text.remove_prefix(line.size());
    return line;
}

}    // namespace

int ParseSettings(std::string_view text, SettingsKeys& keys) {
    SettingsKey* key = nullptr;
    for (int number = 1; !text.empty(); ++number) {
        std::string_view whole = TakeLine(text);
        if (whole.back() != '\n') return number;    // a number may have lost its last digits
        Line line = ParseLine(whole.substr(0, whole.size() - 1));
        if (line.kind == Line::Bad || (line.kind == Line::Value && !key)) return number;
        if (line.kind == Line::Key) key = &keys[line.name];
        if (line.kind == Line::Value) (*key)[line.name] = std::move(line.value);
    }
    return 0;
}

std::string ChangeSettings(std::string_view text, std::string_view key, SettingsKey changes) {
    std::string changed;
    size_t end = std::string::npos;    // where the key's last value ends, and new ones go
    bool inside = false;
    SettingsKey missing = changes;
    while (!text.empty()) {
        std::string_view whole = TakeLine(text);
        Line line = ParseLine(whole.substr(0, whole.size() - 1));
        if (line.kind == Line::Key) inside = EqualNoCase(line.name, key);
        auto change = inside && line.kind == Line::Value ? changes.find(line.name) : changes.end();
        if (change != changes.end()) {
            changed += ValueLine(line.name, change->second);
            missing.erase(line.name);
        } else {
            changed += whole;
        }
        if (inside && line.kind != Line::Nothing) end = changed.size();
    }
    if (missing.empty()) return changed;
    std::string added;
    if (end == std::string::npos) {
        added = (changed.empty() ? "[" : "\n[") + std::string(key) + "]\n";
        end = changed.size();
    }
    for (auto& [name, value] : missing) added += ValueLine(name, value);
    return changed.insert(end, added);
}

std::string RemoveSettings(std::string_view text, std::string_view key) {
    std::string left;
    bool inside = false;
    while (!text.empty()) {
        std::string_view whole = TakeLine(text);
        Line line = ParseLine(whole.substr(0, whole.size() - 1));
        if (line.kind == Line::Key)
            inside = EqualNoCase(std::string_view(line.name).substr(0, key.size()), key) &&
                     (line.name.size() == key.size() || line.name[key.size()] == '\\');
        if (!inside) left += whole;
    }
    return left;
}

}    // namespace nolvaret
