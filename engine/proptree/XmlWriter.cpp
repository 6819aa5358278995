/*
 * Turns property nodes into text that the reader can take back: an element with everything below
 * it, or the attributes of one node. WriteText writes a tag and hands the children to
 * WriteChildren, which calls it again for each child element, so the text grows depth first in one
 * string passed along by reference. Names, attribute values and texts each have their own way of
 * replacing what the reader would trip over. SaveXMLToFile puts a header before the result and
 * stores it in the chosen encoding. Nothing is kept between calls.
 */
#include "proptree/XmlWriter.h"

#include <nolvaret/Text.h>

#include <algorithm>

#include "foundation/TextDecoding.h"
#include "foundation/TextTools.h"
#include "platform/system/File.h"
#include "proptree/XmlNames.h"

namespace nolvaret::XMLParse {
namespace {

// Levels deeper than this get the same indent, which bounds what nesting adds to a line.
constexpr int kMaxTabs = 64;

// The reader would stop at these, and lose the rest of the document. The name of an element ends at some more.
constexpr std::string_view kNotInNames = "<>/='\"", kNotInElementNames = "<>/='\";,\\";

// The cast keeps bytes from 0x80 up from turning negative, which would print more than four
// digits. "=" gives "_x003D_".
std::string CodeOf(char c) { return FormatText("_x%04X_", static_cast<unsigned char>(c)); }

// A name without any character is the one with the code 0.
std::string ReadableName(std::string_view name, std::string_view forbidden) {
    if (name.empty()) return CodeOf(0);
    std::string readable;
    for (size_t at = 0; at < name.size(); ++at) {
        const auto c = static_cast<unsigned char>(name[at]);
        // A name may itself hold something that NameCode takes for a code. Its first character is
        // coded then, so "_x0041_" is written as "_x005F_x0041_" and isn't read back as "A". Bytes
        // from 0x80 up pass unchanged, which keeps UTF-8 sequences whole.
        if (c <= ' ' || c == 0x7F || forbidden.find(name[at]) != forbidden.npos || NameCode(name.substr(at)) >= 0)
            readable += CodeOf(name[at]);
        else
            readable += name[at];
    }
    return readable;
}

// Apostrophes unless the value has one. Then a quotation mark inside becomes an entity, and so does an "&" that the
// reader would take for the beginning of one.
void AppendQuoted(std::string& out, std::string_view value) {
    // Between apostrophes the value goes out byte for byte, quotation marks and "&" included.
    if (value.find('\'') == value.npos) {
        (out += '\'').append(value) += '\'';
        return;
    }
    out += '"';
    for (size_t at = 0; at < value.size(); ++at) {
        std::string_view rest = value.substr(at);
        if (rest[0] == '"') {
            out += "&quot;";
        } else if (rest.starts_with("&quot;") || rest.starts_with("&amp;")) {
            // Only the "&" is replaced; the rest follows in the next rounds as plain characters.
            // The value it's &quot; becomes "it's &amp;quot;", while an "&" before anything else
            // stays as it is.
            out += "&amp;";
        } else {
            out += rest[0];
        }
    }
    out += '"';
}

void AppendAttribute(std::string& out, std::string_view prefix, std::string_view name, std::string_view value,
                     std::string_view separator = " ") {
    out.append(separator).append(prefix).append(ReadableName(name, kNotInNames)) += '=';
    AppendQuoted(out, value);
}

// The lower bound matters as well: a negative indent, which asks for a single line, comes through
// here and must add nothing.
void AppendTabs(std::string& out, int count) { out.append(std::clamp(count, 0, kMaxTabs), '\t'); }

bool HasElementChildren(const std::vector<XMLNodePtr>& children) {
    return std::any_of(children.begin(), children.end(), [](auto& child) { return !child->IsText(); });
}

enum class RichTextKind { Block, LineBreak, Tab, Markup, Leaf };    // from Tab on they stay on the line

// In the plain layout even a text counts as a block. In the others the test for a leaf comes
// before the names, so an element with neither attributes nor child elements is a leaf whatever it
// is called.
RichTextKind GetRichTextKind(const CoXMLNode& node, Layout layout) {
    if (layout == Layout::Plain) return RichTextKind::Block;
    if (node.IsText() || (node.GetAttributes().empty() && !HasElementChildren(node.GetChildren())))
        return RichTextKind::Leaf;
    const std::string name = node.GetName();
    if (EqualNoCase(name, "br")) return RichTextKind::LineBreak;
    if (EqualNoCase(name, "tab")) return RichTextKind::Tab;
    return Names{"i", "b", "u", "p", "font", "span"}.Find(name) >= 0 ? RichTextKind::Markup : RichTextKind::Block;
}

std::string ReadableElementName(const CoXMLNode& node) {
    const std::string name = node.GetName();
    std::string readable = ReadableName(name, kNotInElementNames);
    // These would begin a comment or a declaration; and these two never have content.
    const bool isMark = name.starts_with('!') || name.starts_with('?');
    const bool isEmptyName = EqualNoCase(name, "br") || EqualNoCase(name, "tab");
    // Replacing exactly one character is right because ReadableName leaves "!", "?" and the
    // letters of these two names alone. "?a" becomes "_x003F_a", and a "br" with attributes
    // becomes "_x0062_r", which no longer reads as the empty element.
    if (isMark || (isEmptyName && (node.HasAttributes() || node.GetChildCount() > 0)))
        readable.replace(0, 1, CodeOf(name[0]));
    return readable;
}

// The reader drops blanks alone, and makes blanks of line breaks and tabs.
std::string ReadableText(const CoXMLNode& node) {
    const std::string text = node.GetTextRef();
    std::string readable;
    // Escaping has to come first: the "&" of a code such as "&#13;" would otherwise be escaped
    // itself and come back as visible text.
    for (char c : EscapeText(text)) {
        if (c == '\r' || c == '\n' || c == '\t')
            readable += FormatText("&#%d;", c);
        else
            readable += c;
    }
    // Blanks pass the loop unchanged, so the first character of the result is the blank to
    // replace: three blanks become "&nbsp;" and two blanks. An empty text stays empty.
    if (!text.empty() && text.find_first_not_of(' ') == text.npos) readable.replace(0, 1, "&nbsp;");
    return readable;
}

void WriteText(std::string& out, const CoXMLNode& node, int indent, Layout layout);

void WriteChildren(std::string& out, const std::vector<XMLNodePtr>& children, bool ofBlock, int indent, Layout layout) {
    const bool lines = indent >= 0;
    bool afterBlock = ofBlock;
    for (auto& child : children) {
        const RichTextKind kind = GetRichTextKind(*child, layout);
        // The first child opens a line if the parent is a block. A later one does so if the child
        // before it was a block, or if it is a block or line break itself. In the plain layout
        // that holds for each child.
        const bool newLine = lines && (afterBlock || kind < RichTextKind::Tab);
        afterBlock = kind == RichTextKind::Block;
        if (newLine) out += "\r\n";
        if (!child->IsText()) {
            // With a negative indent newLine is false, so the same negative value goes down
            // through all levels and none of them starts a line for a child.
            WriteText(out, *child, newLine ? indent + 1 : indent, layout);
            continue;
        }
        if (lines && ofBlock) AppendTabs(out, indent + 1);
        out += ReadableText(*child);
    }
    // The end tag gets a line of its own only in a block; after inline markup it has to follow the
    // content directly.
    if (!lines || !ofBlock) return;
    out += "\r\n";
    AppendTabs(out, indent);
}

void WriteText(std::string& out, const CoXMLNode& node, int indent, Layout layout) {
    const std::string name = ReadableElementName(node);
    AppendTabs(out, indent);
    (out += '<') += name;
    std::string separator = " ";
    for (auto& [attribute, value] : node.GetAttributes()) {
        AppendAttribute(out, {}, attribute, value, separator);
        if (layout != Layout::AttributeLines) continue;
        // Takes effect from the second attribute on, as the first has been written already. At
        // indent 1 the further ones begin with four tabs.
        separator = "\r\n";
        AppendTabs(separator, indent + 3);
    }
    const std::vector<XMLNodePtr> children = node.GetChildren();
    // This asks for children, not for content: an element whose only child is an empty text still
    // gets a start and an end tag.
    if (children.empty()) {
        out += "/>";
        return;
    }
    out += '>';
    // An element that holds only texts gets no breaks or tabs around them in any layout, since
    // these would become part of its value.
    if (HasElementChildren(children))
        WriteChildren(out, children, GetRichTextKind(node, layout) == RichTextKind::Block, indent, layout);
    else
        for (auto& child : children) out += ReadableText(*child);
    (out += "</").append(name) += '>';
}

// Low byte first, whatever the byte order of the machine: "A" gives 41 00. Characters beyond 16
// bits come as two units, each written this way.
std::string ToUtf16Bytes(std::string_view text) {
    std::string bytes;
    for (char16_t unit : ToUtf16(text)) {
        bytes += static_cast<char>(unit & 0xFF);
        bytes += static_cast<char>(unit >> 8);
    }
    return bytes;
}

}    // namespace

std::string EscapeText(std::string_view text, bool quotes) {
    // Both lists must keep the same order, as the position in one picks the entity from the other.
    // The first three are those that are escaped without `quotes`.
    static constexpr std::string_view kEscaped = "<>&'\"", kEntities[] = {"&lt;", "&gt;", "&amp;", "&apos;", "&quot;"};
    const std::string_view escaped = quotes ? kEscaped : kEscaped.substr(0, 3);
    std::string out;
    out.reserve(text.size());
    for (char c : text) {
        if (const size_t entity = escaped.find(c); entity != escaped.npos)
            out += kEntities[entity];
        else
            out += c;
    }
    return out;
}

std::string SaveToString(const XMLNodePtr& node, int indent, Layout layout) {
    std::string out;
    // A null node or a text node gives an empty string, which SaveXMLToFile treats as an error
    // when it has a file to write.
    if (node && !node->IsText()) WriteText(out, *node, indent, layout);
    return out;
}

std::string SaveToStream(const XMLNodePtr& node, const SaveOptions& options) {
    std::string out;
    if (!node) return out;
    // An empty value is left out, and "_node_value" is written without the prefix.
    if (std::string value = options.withValue ? node->GetValueText() : std::string(); !value.empty())
        AppendAttribute(out, {}, "_node_value", value);
    if (options.include.empty()) {
        for (auto& [name, value] : node->GetAttributes())
            if (options.exclude.Find(name) < 0) AppendAttribute(out, options.prefix, name, value);
        return out;
    }
    const auto attributes = node->GetAttributes();
    for (std::string_view name : options.include) {
        // The name is compared in any case but written as the node spells it. Names that the node
        // lacks are passed over.
        auto at = std::find_if(attributes.begin(), attributes.end(),
                               [&](auto& each) { return EqualNoCase(each.first, name); });
        if (at != attributes.end()) AppendAttribute(out, options.prefix, at->first, at->second);
    }
    return out;
}

HRESULT SaveXMLToFile(const XMLNodePtr& node, const std::string& path, const XMLFileOptions& options,
                      std::string* text) {
    std::string xml = SaveToString(node, 0, options.layout);
    // Without a path no file is written, and the call only fills `text`.
    if (!path.empty()) {
        if (xml.empty()) return E_UNEXPECTED;
        std::string content = std::string(options.header) + xml;
        // Names of files may be in an old encoding: the mark has the reader take them as they are.
        if (!options.unicode && !IsUtf8(content)) content.insert(0, kUtf8Mark);
        if (HRESULT hr = ReplaceFile(path, options.unicode ? ToUtf16Bytes(content) : content); FAILED(hr)) return hr;
    }
    // Comes without header and mark. After a failed write `text` keeps what it had.
    if (text) *text = std::move(xml);
    return S_OK;
}

}    // namespace nolvaret::XMLParse
