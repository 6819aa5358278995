/*
 * Reads settings text line by line and edits it in place of rewriting it from the map, so that
 * lines which a change doesn't concern keep their spelling. ParseSettings, ChangeSettings and
 * RemoveSettings cut lines off the front with TakeLine and let ParseLine classify them. The first
 * fills the map; the other two copy lines to a new text and track in `inside` whether the current
 * key is the wanted one. ValueLine writes a value so that ParseLine reads it back with the same
 * type.
 */
#include "platform/system/SettingsText.h"

#include <algorithm>
#include <charconv>
#include <cstdio>
#include <cstring>
#include <optional>

namespace nolvaret {
namespace {

// With \r among the blanks, lines that end in \r\n read like the others.
constexpr std::string_view kBlanks = " \t\r", kComment = "#;";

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

// Escaping \n keeps a value on one line, which TakeLine relies on.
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
    // The caller has seen the opening quote, hence the start at 1. `text` moves on only once the
    // closing quote is found; a missing one or an unknown escape such as \t fails.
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

// Without quotes a name ends at the first character that isn't plain and can't be empty, so the
// unnamed value has to stand as "".
std::optional<std::string> TakeName(std::string_view& text) {
    if (text.starts_with('"')) return TakeQuoted(text);
    size_t length = std::find_if_not(text.begin(), text.end(), IsPlain) - text.begin();
    if (length == 0) return std::nullopt;
    std::string name(text.substr(0, length));
    text.remove_prefix(length);
    return name;
}

bool EndsLine(std::string_view text) {
    text = Trim(text);
    return text.empty() || kComment.find(text[0]) != text.npos;
}

// The digits must fill the whole text: 12a fails, and so does a number too large for the type.
template <class Number>
bool ReadsAs(std::string_view text, Number* number, int base) {
    auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), *number, base);
    return error == std::errc() && end == text.data() + text.size();
}

// A number that fits neither type is the text that it is written as: -1, 2.5.
std::optional<SettingsValue> ParseNumber(std::string_view text) {
    // With 0x a number is 64 bits wide however small it is: 0x5 gives a uint64_t. One that
    // overflows is bad, not a text.
    uint64_t wide;
    if (text.starts_with("0x"))
        return ReadsAs(text.substr(2), &wide, 16) ? std::optional(SettingsValue(wide)) : std::nullopt;
    if (uint32_t number; ReadsAs(text, &number, 10)) return SettingsValue(number);
    // The index of the first character that is no sign: 1 for -2.5, but 2 for --2, which fails. An
    // empty text or a lone sign gives npos and fails too.
    const size_t digits = text.find_first_not_of("+-");
    const bool isNumber = digits <= 1 && text.find_first_not_of("0123456789.", digits) == text.npos &&
                          text.find_first_of("0123456789") != text.npos &&
                          std::count(text.begin(), text.end(), '.') <= 1;
    return isNumber ? std::optional(SettingsValue(std::string(text))) : std::nullopt;
}

// Takes a value from the front.
std::optional<SettingsValue> TakeValue(std::string_view& text) {
    if (text.starts_with('"')) return TakeQuoted(text);
    const std::string_view number = text.substr(0, text.find_first_of(" \t\r#;"));
    text.remove_prefix(number.size());
    return ParseNumber(number);
}

// The spelling carries the type: 5 as a uint32_t is written 5, as a uint64_t 0x0000000000000005,
// and as a text "5".
std::string ValueLine(std::string_view name, const SettingsValue& value, std::string_view comment = {}) {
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
    return line.append(comment) + '\n';
}

// ParseSettings relies on the order: Bad and the kinds after it are lines that weren't understood.
struct Line {
    // What stands below a key that can't be read belongs to no other.
    enum Kind { Nothing, Key, Value, Bad, BadKey } kind = Bad;
    // The path for a Key. A Bad line has a name when only what follows the = was unreadable, so
    // that ChangeSettings can find it.
    std::string name{};
    SettingsValue value{};
    // Points into the text given to ParseLine, which must outlive it.
    std::string_view comment{};    // behind the value, with the blanks before it
};

Line ParseLine(std::string_view text) {
    if (text.starts_with("\xEF\xBB\xBF")) text.remove_prefix(3);    // some editors begin the file with it
    if (text.ends_with('\n')) text.remove_suffix(1);
    text = Trim(text);
    if (EndsLine(text)) return {Line::Nothing};
    if (text[0] == '[') {
        // A path may contain a ]: the header ends at the first one with nothing but blanks or a
        // comment behind it. [a]b] names a]b, while [a] # b] names a.
        size_t end = text.find(']');
        while (end != text.npos && !EndsLine(text.substr(end + 1))) end = text.find(']', end + 1);
        if (end == text.npos || end == 1) return {Line::BadKey};
        return {Line::Key, std::string(text.substr(1, end - 1))};
    }
    std::optional<std::string> name = TakeName(text);
    text = Trim(text);
    if (!name || !text.starts_with('=')) return {};
    text = Trim(text.substr(1));
    std::optional<SettingsValue> value = TakeValue(text);
    if (!value || !EndsLine(text)) return {Line::Bad, std::move(*name)};
    return {Line::Value, std::move(*name), std::move(*value), text};
}

// Takes the next line with its end from the front.
std::string_view TakeLine(std::string_view& text) {
    // A last line without \n makes find return npos; then size() - 1 is the smaller and the whole
    // rest is taken.
    std::string_view line = text.substr(0, std::min(text.find('\n'), text.size() - 1) + 1);
    text.remove_prefix(line.size());
    return line;
}

}    // namespace

std::vector<SettingsLine> ParseSettings(std::string_view text, SettingsKeys& keys) {
    std::vector<SettingsLine> skipped;
    SettingsKey* key = nullptr;
    for (int number = 1; !text.empty(); ++number) {
        const std::string_view whole = TakeLine(text);
        Line line = ParseLine(whole);
        // A header that comes again continues the same key, and the last of several values with
        // one name wins. The pointer stays valid, as a std::map doesn't move its elements.
        if (line.kind == Line::Key) key = &keys[line.name];
        if (line.kind == Line::BadKey) key = nullptr;
        if (line.kind >= Line::Bad || (line.kind == Line::Value && !key))
            skipped.push_back({number, std::string(whole)});
        else if (line.kind == Line::Value)
            (*key)[line.name] = std::move(line.value);
    }
    return skipped;
}

std::string ChangeSettings(std::string_view text, std::string_view key, SettingsKey changes) {
    std::string changed;
    size_t end = std::string::npos;    // where the key's last value ends, and new ones go
    bool inside = false;
    // Only this copy shrinks. `changes` stays complete, so that a name that stands twice is
    // changed in both lines; else the later one would win with its old value.
    SettingsKey missing = changes;
    while (!text.empty()) {
        const std::string_view whole = TakeLine(text);
        const Line line = ParseLine(whole);
        if (line.kind == Line::Key) inside = EqualNoCase(line.name, key);
        if (line.kind == Line::BadKey) inside = false;
        auto change = inside && line.kind == Line::Value ? changes.find(line.name) : changes.end();
        if (change != changes.end()) {
            changed += ValueLine(line.name, change->second, line.comment);
            missing.erase(line.name);
        } else {
            // The user will mend a bad line, which then wins as the later one.
            if (auto value = missing.find(line.name); inside && line.kind == Line::Bad && value != missing.end()) {
                changed += ValueLine(line.name, value->second);
                missing.erase(value);
            }
            changed += whole;
            if (!whole.ends_with('\n')) changed += '\n';    // more may follow
        }
        // The header counts too, so a key without values gets them right below it. Blank lines and
        // comments don't: a new value goes before the blank line that parts this key from the
        // next.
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
        const std::string_view whole = TakeLine(text);
        const Line line = ParseLine(whole);
        if (line.kind == Line::BadKey) inside = false;
        // A\B takes A\B\C with it but not A\BC, since a longer path must go on with a backslash.
        if (line.kind == Line::Key)
            inside = EqualNoCase(std::string_view(line.name).substr(0, key.size()), key) &&
                     (line.name.size() == key.size() || line.name[key.size()] == '\\');
        if (!inside) left += whole;
    }
    return left;
}

}    // namespace nolvaret
