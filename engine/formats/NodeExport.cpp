/*
 * Passes the attributes of property nodes on to another COM object and turns rich text nodes into
 * plain strings. Both forms of FlattenNodeTree wrap the object in an OptionTarget, which settles
 * on an interface once, and then push pairs of name and text through it. MarkupToText is
 * independent of them and collects its text by recursion in AppendText.
 */
#include "formats/NodeExport.h"

#include <nolvaret/Frames.h>
#include <nolvaret/Interfaces.h>
#include <nolvaret/Text.h>

#include <algorithm>

namespace nolvaret {
namespace {

using XMLParse::XMLNodePtr;

class OptionTarget {
public:
    // IZFProps is the second choice for the same slot; the attributes only serve when both queries
    // fail.
    explicit OptionTarget(IUnknown* object)
        : props_(QueryFor<IZProps>(object)), attributes_(QueryFor<IZAttributes>(object)) {
        if (!props_) props_ = QueryFor<IZFProps>(object);
    }

    explicit operator bool() const { return props_ || attributes_; }

    // Needs a target that tests true: without props_, attributes_ is used unchecked.
    void Set(std::string_view name, std::string_view text) const {
        std::u16string key = ToUtf16(name), value = ToUtf16(text);
        if (props_)
            props_->PropsSet(key.c_str(), value.c_str());
        else
            attributes_->AttributesStringSet(key.c_str(), value.c_str());
    }

private:
    ComPtr<IZProps> props_;
    ComPtr<IZAttributes> attributes_;
};

void SetAll(const XMLNodePtr& node, const OptionTarget& target, const std::string& prefix) {
    for (auto& [name, text] : node->GetAttributes()) target.Set(prefix + name, text);
}

struct MarkupSigns {
    std::string_view lineBreak, tab;
};

void AppendText(const XMLNodePtr& node, const MarkupSigns& signs, std::string* out) {
    for (const XMLNodePtr& child : node->GetChildren()) {
        if (child->IsText()) {
            std::string text = child->GetTextRef();
            // Each raw break or tab becomes one space, so that breaks in the result come from
            // elements alone.
            std::replace_if(text.begin(), text.end(), [](char c) { return c == '\r' || c == '\n' || c == '\t'; }, ' ');
            *out += text;
            continue;
        }
        std::string name = child->GetName();
        bool isParagraph = name == "p", hasContent = child->GetChildCount() > 0;
        // A paragraph with content has a break on both sides, so two in a row give
        // "\r\na\r\n\r\nb\r\n"; an empty one gives a single break.
        if (isParagraph || name == "br") *out += signs.lineBreak;
        if (name == "tab") *out += signs.tab;
        if (name == "br" || name == "tab" || !hasContent) continue;
        AppendText(child, signs, out);
        if (isParagraph) *out += signs.lineBreak;
    }
}

}    // namespace

int FlattenNodeTree(const XMLNodePtr& node, IUnknown* object, Names names) {
    OptionTarget target(object);
    if (!node || !target) return 0;
    int count = 0;
    for (std::string_view name : names) {
        bool found = false;
        // `found` decides, not the text: an attribute that is there but empty is still handed
        // over.
        std::string text = GetNodeAttribute(node, name, std::string_view(), &found);
        if (!found) continue;
        target.Set(name, text);
        ++count;
    }
    return count;
}

void FlattenNodeTree(const XMLNodePtr& node, IUnknown* object, std::string_view prefix, bool withChildren) {
    OptionTarget target(object);
    if (!node || !target) return;
    std::string path(prefix);
    SetAll(node, target, path);
    if (!withChildren) return;
    // One level only, grandchildren are left out. With the prefix "a::", attribute "c" of child
    // "b" arrives as "a::b::c".
    for (const XMLNodePtr& child : node->GetChildren())
        if (!child->IsText()) SetAll(child, target, path + child->GetName() + "::");
}

std::string MarkupToText(const XMLNodePtr& node, bool markupForm) {
    std::string text;
    if (node) AppendText(node, markupForm ? MarkupSigns{"<br/>", "<tab/>"} : MarkupSigns{"\r\n", "\t"}, &text);
    return text;
}

}    // namespace nolvaret
