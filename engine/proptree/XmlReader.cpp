#include "proptree/XmlReader.h"

#include <algorithm>
#include <charconv>

#include "foundation/TextDecoding.h"
#include "foundation/TextTools.h"
#include "foundation/ValueText.h"
#include "platform/system/File.h"
#include "proptree/XmlNames.h"

namespace nolvaret::XMLParse {
namespace {

// A document holds whole trees, and has levels of its own.
constexpr int kMaxDepth = 2 * kMaxTreeDepth;
constexpr std::string_view kLineSpace = "\r\n\t";
constexpr std::string_view kNoNameCharacters = " \t\r\n;,<>/\\=";

// ---- Entities ----

void AppendUtf8(std::string& text, uint32_t code) {
    if (code < 0x80) {
        text += static_cast<char>(code);
        return;
    }
    int more = code < 0x800 ? 1 : code < 0x10000 ? 2 : 3;
    text += static_cast<char>((0xFF00 >> (more + 1) & 0xFF) | code >> 6 * more);
    while (more-- > 0) text += static_cast<char>(0x80 | (code >> 6 * more & 0x3F));
}

// "&#65;" or "&#x41;" at the start of the text. A number that is no character gives nothing.
void TakeNumericReference(std::string_view& text, std::string& out) {
    text.remove_prefix(2);
    int base = text.starts_with('x') ? 16 : 10;
    if (base == 16) text.remove_prefix(1);
    uint32_t code = 0;
    auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), code, base);
    text.remove_prefix(end - text.data());
    if (text.starts_with(';')) text.remove_prefix(1);
    bool isCharacter = error == std::errc() && code > 0 && code <= 0x10FFFF && (code < 0xD800 || code > 0xDFFF);
    if (isCharacter) AppendUtf8(out, code);
}

// The text between two tags. Blanks alone are no text, unless one of them is written as "&nbsp;".
std::string DecodeEntities(std::string_view text) {
    static constexpr struct {
        std::string_view entity, text;
    } kEntities[] = {{"&lt;", "<"},    {"&gt;", ">"},   {"&amp;", "&"},       {"&apos;", "'"},
                     {"&quot;", "\""}, {"&nbsp;", " "}, {"&copy;", "\u00A9"}, {"&reg;", "\u00AE"}};
    std::string out;
    out.reserve(text.size());
    bool blanksCount = false;
    while (!text.empty()) {
        size_t plain = std::min(text.find('&'), text.size());
        for (char c : text.substr(0, plain)) out += kLineSpace.find(c) == kLineSpace.npos ? c : ' ';
        text.remove_prefix(plain);
        if (text.starts_with("&#")) {
            TakeNumericReference(text, out);
        } else if (!text.empty()) {
            auto known = std::find_if(std::begin(kEntities), std::end(kEntities),
                                      [&](auto& each) { return text.starts_with(each.entity); });
            bool found = known != std::end(kEntities);
            if (found) out += known->text;
            blanksCount |= text.starts_with("&nbsp;");
            text.remove_prefix(found ? known->entity.size() : 1);    // an "&" that begins no entity is dropped
        }
    }
    return blanksCount || out.find_first_not_of(' ') != out.npos ? out : std::string();
}

// ---- Names ----

std::string DecodeName(std::string_view name) {
    std::string out;
    while (!name.empty()) {
        const int code = NameCode(name);
        if (code != 0) out += code < 0 ? name[0] : static_cast<char>(code);
        name.remove_prefix(code < 0 ? 1 : kNameCodeLength);
    }
    return out;
}

// One letter of a tag was damaged.
bool IsAlmost(std::string_view name, std::string_view other) {
    if (name.size() != other.size() || name.size() < 3) return false;
    auto [at, there] = std::mismatch(name.begin(), name.end(), other.begin());
    return at != name.end() && std::equal(at + 1, name.end(), there + 1);
}

// ---- Tags ----

// From `at` on; an apostrophe or a quotation mark hides everything up to the next one of its kind.
size_t FindOutsideQuotes(std::string_view text, char wanted, size_t at) {
    for (; at < text.size() && text[at] != wanted; ++at) {
        if (text[at] != '\'' && text[at] != '"') continue;
        at = text.find(text[at], at + 1);
        if (at == text.npos) return at;
    }
    return at < text.size() ? at : text.npos;
}

bool BeginsAnother(std::string_view text, size_t quote) {
    const std::string_view behind = text.substr(quote + 1);
    return text[quote - 1] == '=' && !behind.empty() && kWhiteSpace.find(behind[0]) == behind.npos &&
           behind[0] != '>' && !behind.starts_with("/>");
}

// The ">" of the tag that begins there, or what stands for a lost one: the blank before the next tag. Only quotes
// around values hide either. When the second quote of a value is missing, the next one opens a value of another tag.
size_t FindTagEnd(std::string_view text, size_t start) {
    bool isValue = false;    // right behind a "="
    for (size_t at = start + 1; at < text.size(); ++at) {
        const char c = text[at];
        const bool isBlank = kWhiteSpace.find(c) != kWhiteSpace.npos;
        if (c == '>' || (isBlank && text.substr(at + 1, 1) == "<")) return at;
        if (isValue && (c == '\'' || c == '"')) {
            const size_t end = text.find(c, at + 1);
            const bool isLost =
                end == text.npos || (text.substr(at, end - at).find('<') != text.npos && BeginsAnother(text, end));
            if (!isLost) at = end;
        }
        if (!isBlank) isValue = c == '=';
    }
    return text.npos;
}

struct Tag {
    enum class Kind { Start, Empty, End, Section };
    Kind kind;
    std::string name;    // in lower case; without one the tag means nothing
    std::string_view written;
    std::string_view content;    // its attributes, or the text of a section
};

class Reader {
public:
    Reader(std::string_view text, bool isDocument) : text_(text.substr(0, text.find('\0'))), isDocument_(isDocument) {}

    // Empty when there is no element, or when elements are nested too deep.
    XMLNodePtr Read() {
        Tag tag;
        std::string ignored;
        do {
            if (!NextTag(&tag, &ignored) || tag.name.empty()) return nullptr;
        } while (tag.kind == Tag::Kind::End || tag.kind == Tag::Kind::Section);
        return ReadElement(tag, 1);
    }

    // Whether another element follows the one that was read.
    bool HasMore() {
        Tag tag;
        for (std::string ignored; NextTag(&tag, &ignored);)
            if (!tag.name.empty() && (tag.kind == Tag::Kind::Start || tag.kind == Tag::Kind::Empty)) return true;
        return false;
    }

    // Whether the text has the end of its first element, and whether it ends in the middle of a tag.
    bool IsWhole() const { return isWhole_; }
    bool IsTorn() const { return isTorn_; }

private:
    XMLNodePtr ReadElement(const Tag& start, int depth) {
        if (depth > kMaxDepth) return nullptr;
        // A character generator knows its titles by the names that the client gave them.
        const bool isTitle = std::find(open_.begin(), open_.end(), "cg") != open_.end();
        XMLNodePtr node = CreateNode(DecodeName(isTitle ? start.written : std::string_view(start.name)));
        ParseAttributes(node, start.content);
        if (start.kind == Tag::Kind::Empty) return node;
        open_.push_back(start.name);
        while (ended_.empty()) {
            Tag tag;
            std::string text;
            const bool more = NextTag(&tag, &text);
            node->AppendText(DecodeEntities(TrimText(text, kLineSpace)));
            if (!more) {
                isWhole_ = false;
                break;
            }
            if (tag.kind == Tag::Kind::Section) {
                node->AppendText(DecodeEntities(tag.content));
            } else if (tag.kind == Tag::Kind::End) {
                ended_ = WhatEnds(tag.name);
            } else if (!tag.name.empty()) {
                XMLNodePtr child = ReadElement(tag, depth + 1);
                if (!child) return nullptr;
                node->InsertChild(child);
            }
        }
        open_.pop_back();
        if (ended_ == start.name || depth == 1) {
            ended_.clear();
            for (const XMLNodePtr& follower : std::exchange(followers_, {})) node->InsertChild(follower);
        } else if (isDocument_ && !isTitle) {    // the words of a title stay in their order
            GiveUpChildren(*node);
        }
        return node;
    }

    // Without its end it isn't known which elements belong to this one: they follow it instead.
    void GiveUpChildren(CoXMLNode& node) {
        std::vector<XMLNodePtr> followers = node.GetChildren();
        std::erase_if(followers, [](const XMLNodePtr& child) { return child->IsText(); });
        const std::string text = node.GetValueText();
        node.RemoveNodes();
        node.AppendText(text);
        followers.insert(followers.end(), followers_.begin(), followers_.end());
        followers_ = std::move(followers);
    }

    // The open element that an end tag closes, with all in it whose own end is missing; empty when it fits none.
    std::string WhatEnds(const std::string& name) const {
        if (std::find(open_.begin(), open_.end(), name) != open_.end()) return name;
        return IsAlmost(name, open_.back()) ? open_.back() : std::string();
    }

    // Goes on behind the next tag. What stands before it is appended to `before`, without comments and declarations.
    // False at the end of the text.
    bool NextTag(Tag* tag, std::string* before) {
        for (;;) {
            size_t start = std::min(text_.find('<', at_), text_.size());
            before->append(text_, at_, start - at_);
            at_ = start;
            if (at_ == text_.size()) return false;
            size_t end = EndOfDeclaration();
            if (end == 0) break;
            at_ = end;
        }
        ReadTag(tag);
        return true;
    }

    // Behind the comment, processing instruction or declaration that begins here; 0 when it is something else.
    size_t EndOfDeclaration() const {
        std::string_view rest = text_.substr(at_);
        auto behind = [&](size_t end, size_t length) { return end == text_.npos ? text_.size() : end + length; };
        if (rest.starts_with("<!--")) return behind(text_.find("-->", at_), 3);
        if (rest.starts_with("<?")) return behind(FindOutsideQuotes(text_, '>', at_), 1);
        bool isDeclaration = rest.size() > 2 && rest[1] == '!' && FoldCase(rest[2]) >= 'a' && FoldCase(rest[2]) <= 'z';
        if (!isDeclaration) return 0;
        // A document type may bring declarations of its own in square brackets.
        size_t end = FindOutsideQuotes(text_, '>', at_);
        size_t bracket = FindOutsideQuotes(text_.substr(0, end), '[', at_);
        if (bracket != text_.npos)
            end = FindOutsideQuotes(text_, '>', std::min(text_.find(']', bracket), text_.size()));
        return behind(end, 1);
    }

    void ReadTag(Tag* tag) {
        *tag = {};
        size_t at = SkipSpaces(at_ + 1);
        if (text_.substr(at).starts_with("![")) {
            ReadSection(tag, at);
            return;
        }
        size_t end = FindTagEnd(text_, at_);
        if (end == text_.npos) {    // cut off
            end = text_.size() - 1;
            isWhole_ = false;
            isTorn_ = true;
        }
        at_ = end + 1;
        tag->kind = Tag::Kind::Start;
        if (at < end && text_[at] == '/') {
            tag->kind = Tag::Kind::End;
            at = SkipSpaces(at + 1);
        }
        size_t nameEnd = std::min(text_.find_first_of(kNoNameCharacters, at), end);
        if (nameEnd <= at) return;
        tag->written = text_.substr(at, nameEnd - at);
        tag->name = FoldCase(tag->written);
        if (tag->name == "br" || tag->name == "tab") {    // never have content, not even when written as end tags
            tag->kind = Tag::Kind::Empty;
        } else if (tag->kind == Tag::Kind::Start) {
            tag->content = TrimText(text_.substr(nameEnd, end - nameEnd));
            if (tag->content.ends_with('/')) {
                tag->kind = Tag::Kind::Empty;
                tag->content.remove_suffix(1);
            }
        }
    }

    // "<![CDATA[...]]>"
    void ReadSection(Tag* tag, size_t at) {
        tag->kind = Tag::Kind::Section;
        size_t nameEnd = std::min(text_.find_first_of(kNoNameCharacters, at), text_.size());
        size_t bracket = text_.substr(0, nameEnd).find('[', at + 2);
        size_t start = bracket == text_.npos ? at + 2 : bracket + 1;
        size_t end = text_.find("]]>", start);
        tag->name = text_.substr(at, start - at);
        tag->content = text_.substr(start, end == text_.npos ? end : end - start);
        at_ = end == text_.npos ? text_.size() : end + 3;
    }

    size_t SkipSpaces(size_t at) const { return std::min(text_.find_first_not_of(kWhiteSpace, at), text_.size()); }

    const std::string_view text_;
    const bool isDocument_;
    size_t at_ = 0;
    std::vector<std::string> open_;    // names of the elements that are being read
    std::string ended_;                // the one of them that ends here
    std::vector<XMLNodePtr> followers_;
    bool isWhole_ = true, isTorn_ = false;
};

HRESULT Parse(const XMLNodePtr& node, std::string_view xml, bool isDocument, bool mustEnd) {
    Reader reader(xml, isDocument);
    XMLNodePtr fresh = reader.Read();
    if (!node || !fresh || (mustEnd && !reader.IsWhole())) return E_INVALIDARG;
    if (isDocument && (reader.IsTorn() || reader.HasMore())) return E_INVALIDARG;
    node->TakeContent(*fresh);
    return S_OK;
}

// ---- Attribute lists ----

// The writer puts a value with both kinds of quote between quotation marks, and only there escapes anything.
std::string DecodeQuotes(std::string_view value) {
    std::string out;
    for (size_t at = 0; at < value.size(); ++at) {
        std::string_view rest = value.substr(at);
        bool quote = rest.starts_with("&quot;"), ampersand = rest.starts_with("&amp;");
        out += quote ? '"' : value[at];
        at += quote ? 5 : ampersand ? 4 : 0;
    }
    return out;
}

// Takes the value at the start of the list off it.
std::string TakeValue(std::string_view& list) {
    char quote = list[0];
    if (quote != '\'' && quote != '"') {
        size_t end = std::min(list.find_first_of(kWhiteSpace), list.size());
        std::string value(list.substr(0, end));
        list.remove_prefix(end);
        return value;
    }
    list.remove_prefix(1);
    size_t end = std::min(list.find(quote), list.size());
    std::string_view value = list.substr(0, end);
    list.remove_prefix(std::min(end + 1, list.size()));
    return quote == '"' ? DecodeQuotes(value) : std::string(value);
}

void SkipSpaces(std::string_view& text) {
    text.remove_prefix(std::min(text.find_first_not_of(kWhiteSpace), text.size()));
}

}    // namespace

int NameCode(std::string_view name) {
    if (name.size() < kNameCodeLength || !name.starts_with("_x00") || name[6] != '_') return -1;
    const int high = HexDigitValue(name[4]), low = HexDigitValue(name[5]);
    return high < 0 || low < 0 ? -1 : high * 16 + low;
}

HRESULT ParseText(const XMLNodePtr& node, std::string_view xml) { return Parse(node, xml, false, false); }

HRESULT ParseDocument(const XMLNodePtr& node, std::string_view xml, bool mustEnd) {
    return Parse(node, xml, true, mustEnd);
}

HRESULT LoadXMLFromFile(const XMLNodePtr& node, const std::string& path) {
    std::string bytes;
    if (HRESULT hr = ReadFile(path, bytes); FAILED(hr)) return hr;
    return ParseDocument(node, DecodeTextBytes(bytes));
}

bool IsAttributeList(std::string_view text) { return FindOutsideQuotes(text, '=', 0) < text.size(); }

bool ParseAttributes(const XMLNodePtr& node, std::string_view list, const AttributeListOptions& options,
                     std::vector<std::string>* names) {
    if (!node || list.empty()) return false;
    if (options.update == eZUT_ClearDest) node->RemoveAttributes();
    const bool keep = options.update == eZUT_AddNew;
    bool any = false;
    auto set = [&](std::string_view written, const std::string& value) {
        const std::string name = DecodeName(written);
        if (names) names->emplace_back(name);
        any |=
            options.paths ? SetNodeAttribute(node, name, value, true, keep) : node->SetAttributeT(name, value, !keep);
    };
    for (SkipSpaces(list); !list.empty(); SkipSpaces(list)) {
        size_t end = std::min(list.find_first_of(" \t\r\n="), list.size());
        std::string_view name = list.substr(0, end);
        list.remove_prefix(end);
        SkipSpaces(list);
        if (list.starts_with('=')) {
            list.remove_prefix(1);
            SkipSpaces(list);
            if (list.empty()) break;
            set(name, TakeValue(list));
        } else if (options.bareNames) {
            set(name, {});
        }
    }
    return any;
}

}    // namespace nolvaret::XMLParse
