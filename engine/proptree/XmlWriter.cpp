#include "proptree/XmlWriter.h"

#include <nolvaret/Text.h>

#include <algorithm>

#include "platform/system/File.h"

namespace nolvaret::XMLParse {
namespace {

constexpr int kMaxTabs = 64;

std::string EscapeText(std::string_view text) {
    std::string out;
    out.reserve(text.size());
    for (char c : text) {
        if (c == '<') {
            out += "&lt;";
        } else if (c == '>') {
            out += "&gt;";
        } else if (c == '&') {
            out += "&amp;";
        } else {
            out += c;
        }
    }
    return out;
}

// Apostrophes unless the value has one. Then a quotation mark inside becomes an entity, and so does an "&" that the
// reader would take for the beginning of one.
void AppendQuoted(std::string& out, std::string_view value) {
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
            out += "&amp;";
        } else {
            out += rest[0];
        }
    }
    out += '"';
}

void AppendAttribute(std::string& out, std::string_view prefix, std::string_view name, std::string_view value) {
    ((out += ' ').append(prefix).append(name)) += '=';
    AppendQuoted(out, value);
}

void AppendTabs(std::string& out, int count) { out.append(std::clamp(count, 0, kMaxTabs), '\t'); }

void WriteText(std::string& out, const CoXMLNode& node, int indent) {
    const bool lines = indent >= 0;
    const std::string name = node.GetName();
    AppendTabs(out, indent);
    (out += '<') += name;
    for (auto& [attribute, value] : node.GetAttributes()) AppendAttribute(out, {}, attribute, value);
    const std::vector<XMLNodePtr> children = node.GetChildren();
    if (children.empty()) {
        out += "/>";
        return;
    }
    out += '>';
    const bool onlyText = std::all_of(children.begin(), children.end(), [](auto& child) { return child->IsText(); });
    for (auto& child : children) {
        if (lines && !onlyText) out += "\r\n";
        if (!child->IsText()) {
            WriteText(out, *child, lines ? indent + 1 : -1);
        } else {
            if (lines && !onlyText) AppendTabs(out, indent + 1);
            out += EscapeText(child->GetTextRef());
        }
    }
    if (lines && !onlyText) {
        out += "\r\n";
        AppendTabs(out, indent);
    }
    (out += "</").append(name) += '>';
}

std::string ToUtf16Bytes(std::string_view text) {
    std::string bytes;
    for (char16_t unit : ToUtf16(text)) {
        bytes += static_cast<char>(unit & 0xFF);
        bytes += static_cast<char>(unit >> 8);
    }
    return bytes;
}

}    // namespace

std::string SaveToString(const XMLNodePtr& node, int indent) {
    std::string out;
    if (node && !node->IsText()) WriteText(out, *node, indent);
    return out;
}

std::string SaveToStream(const XMLNodePtr& node, const SaveOptions& options) {
    std::string out;
    if (!node) return out;
    if (std::string value = options.withValue ? node->GetValueText() : std::string(); !value.empty())
        AppendAttribute(out, {}, "_node_value", value);
    if (options.include.empty()) {
        for (auto& [name, value] : node->GetAttributes())
            if (options.exclude.Find(name) < 0) AppendAttribute(out, options.prefix, name, value);
        return out;
    }
    const auto attributes = node->GetAttributes();
    for (std::string_view name : options.include) {
        auto at = std::find_if(attributes.begin(), attributes.end(),
                               [&](auto& each) { return EqualNoCase(each.first, name); });
        if (at != attributes.end()) AppendAttribute(out, options.prefix, at->first, at->second);
    }
    return out;
}

HRESULT SaveXMLToFile(const XMLNodePtr& node, const std::string& path, const XMLFileOptions& options,
                      std::string* text) {
    std::string xml = SaveToString(node);
    if (!path.empty()) {
        if (xml.empty()) return E_UNEXPECTED;
        std::string content = std::string(options.header) + xml;
        if (HRESULT hr = ReplaceFile(path, options.unicode ? ToUtf16Bytes(content) : content); FAILED(hr)) return hr;
    }
    if (text) *text = std::move(xml);
    return S_OK;
}

}    // namespace nolvaret::XMLParse
