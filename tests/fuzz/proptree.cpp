// Texts for the XML reader and attribute lists, and changes to a tree with bound handles.
#include <cstdint>
#include <cstdlib>
#include <iostream>
#include <string>
#include <string_view>

#include "proptree/Option.h"
#include "proptree/XmlReader.h"
#include "proptree/XmlWriter.h"

namespace nolvaret {
namespace {

using namespace XMLParse;

// Prints the texts at fault and aborts, which the fuzzer counts as a crash and keeps the input
// for. It works in builds where assert does nothing.
void Check(bool holds, std::string_view what, std::string_view a = {}, std::string_view b = {}) {
    if (holds) return;
    std::cerr << what << "\n" << a << "\n" << b << "\n";
    std::abort();
}

// The reader takes names that the writer can't write so that they come back.
bool HasPlainNames(const CoXMLNode& node) {
    // Accepts lower-case letters, digits, "_" and "." only, and no empty name. Inputs with other
    // names are passed over, not reported.
    auto isPlain = [](std::string_view name) {
        return !name.empty() && name.find_first_not_of("abcdefghijklmnopqrstuvwxyz0123456789_.") == name.npos;
    };
    // A text node is let through without a look at its name.
    if (!node.IsText() && !isPlain(node.GetName())) return false;
    for (auto& [name, value] : node.GetAttributes())
        if (!isPlain(name)) return false;
    for (auto& child : node.GetChildren())
        if (!HasPlainNames(*child)) return false;
    return true;
}

// What was saved once is read and saved without a change.
void TryXml(std::string_view text) {
    XMLNodePtr node = CreateNode("n");
    if (ParseText(node, text) != S_OK || !HasPlainNames(*node)) return;
    for (int indent : {-1, 0}) {
        std::string first = SaveToString(node, indent);
        XMLNodePtr copy = CreateNode("n");
        Check(ParseText(copy, first) == S_OK, "saved and not read", first);
        std::string second = SaveToString(copy, indent);
        ParseText(copy, second);
        std::string third = SaveToString(copy, indent);
        // The first saved text may still differ from the second, since reading can settle blanks
        // and the like. From the second on, nothing may change any more.
        Check(second == third, "changed by saving", second, third);
    }
}

void TryAttributes(std::string_view text) {
    XMLNodePtr node = CreateNode("n"), copy = CreateNode("n");
    // The length of the text decides about paths, so both ways are tried without a byte of input
    // set aside for it: four characters read "a::b" as a path, five don't.
    ParseAttributes(node, text, {.bareNames = true, .paths = text.size() % 2 == 0});
    // Paths can make nodes, which a plain list of attributes has no place for. Only the attributes
    // are to be compared.
    node->RemoveNodes();
    if (!HasPlainNames(*node)) return;
    std::string saved = SaveToStream(node);
    ParseAttributes(copy, saved);
    Check(SaveToStream(copy) == saved, "changed by saving", saved, SaveToStream(copy));
}

// Each line changes the tree; afterwards every handle shows what its path gives.
void TryTree(std::string_view text) {
    // The paths overlap on purpose: a may be an attribute or the node above b, and one path goes
    // through an index. The default -1 is never written by a handle or by case 0, as count is at
    // least 1 there, so it can be told from a value set in those ways.
    static constexpr Undeclared<int> kOptions[] = {{"a", -1}, {"a::b", -1}, {"a::a::b", -1}, {"b[1]::a", -1}};
    PropertyTree tree, other;
    Bound<int> handles[std::size(kOptions)];
    for (size_t i = 0; i < std::size(kOptions); ++i) handles[i].Bind(tree, kOptions[i]);
    int count = 0;
    while (!text.empty() && ++count < 50) {
        // A line is one character for the action and the rest as its path: "0ab\n" has end 3 and
        // the path "ab". The limit of size - 1 keeps the later remove_prefix(end + 1) within the
        // text, and an empty line, with end 0, gives an empty path.
        size_t end = std::min(text.find('\n'), text.size() - 1);
        std::string_view path = text.substr(1, end > 0 ? end - 1 : 0);
        // Fetched anew for each line, because some actions put another root in place.
        XMLNodePtr root = tree.FindPropsNode();
        // '7' is 55 and gives 0, '0' is 48 and gives 4. Where char is signed, bytes above 127 give
        // zero or a negative remainder, and a negative one matches no case.
        switch (text[0] % 11) {
            case 0:
                if (SetNodeAttribute(root, path, count, true))
                    Check(path.find('[') != path.npos || GetNodeAttribute(root, path, -1) == count, "not there", path);
                break;
            case 1:
                AddNode(root, path, "text");
                break;
            case 2:
                RemoveNode(root, path);
                break;
            case 3:
                RemoveNodeAttribute(root, path);
                break;
            case 4:
                tree.ParseText(path);
                break;
            case 5:
                GetNode(root, path, true);
                break;
            case 6:
                // Announces a write that didn't take place. The handles must still show what the
                // tree holds.
                if (XMLNodePtr node = GetNode(root, path)) node->OnAttributeSet(count % 2 ? "a" : "b");
                break;
            case 7:
                // After this both trees share one root, and the handles bound to the first must
                // follow to it.
                tree.SetPropsNode(other.FindPropsNode());
                break;
            case 8:
                handles[path.size() % std::size(handles)].Set(count);
                break;
            case 9:
                // Moves the first handle to another path and back, so it must leave both places
                // properly before it is compared with its first path again.
                handles[0].Bind(tree, kOptions[path.size() % std::size(kOptions)]), handles[0].Bind(tree, kOptions[0]);
                break;
            case 10:
                if (XMLNodePtr node = GetNode(root, path)) node->RemoveNodes({}, {"b"});
                break;
        }
        // Compares all handles after each line, so a difference is found at the very change that
        // caused it. The path is looked up afresh for the comparison.
        for (size_t i = 0; i < std::size(handles); ++i) {
            int shown = GetNodeAttribute(tree.FindPropsNode(), kOptions[i].path, -1);
            Check(handles[i].Get() == shown, "handle and tree differ", kOptions[i].path, std::to_string(shown));
        }
        text.remove_prefix(end + 1);
    }
}

}    // namespace
}    // namespace nolvaret

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    if (size == 0) return 0;
    // The first byte only picks the test, so an input of one byte leaves an empty text.
    std::string_view text(reinterpret_cast<const char*>(data) + 1, size - 1);
    switch (data[0] % 3) {
        case 0:
            nolvaret::TryXml(text);
            break;
        case 1:
            nolvaret::TryAttributes(text);
            break;
        case 2:
            nolvaret::TryTree(text);
            break;
    }
    return 0;
}
