/*
 * Checks that options in an XML tree are copied as attributes to a target node, and that markup is
 * flattened to plain text or to text with break and tab tags.
 */
#include <gtest/gtest.h>

#include "formats/NodeExport.h"
#include "proptree/PropertyTree.h"

namespace nolvaret {
namespace {

using XMLParse::CreateNode;
using XMLParse::XMLNodePtr;

// The tree is destroyed on return, so the returned pointer must keep the node alive by itself.
XMLNodePtr Parse(std::string_view xml) {
    PropertyTree tree;
    EXPECT_EQ(tree.ParseText(xml), S_OK);
    return tree.GetPropsNode();
}

TEST(NodeExport, HandsOptionsOver) {
    XMLNodePtr node = Parse("<video crop='10%' rotate='left'><device name='a'><deeper x='1'/></device></video>");
    XMLNodePtr some = CreateNode("target"), all = CreateNode("target");
    // The result counts the options that were found; "mirror" is missing and adds nothing.
    EXPECT_EQ(FlattenNodeTree(node, some.Get(), {"crop", "mirror", "device::name"}), 2);
    EXPECT_EQ(GetNodeAttribute(some, "crop", std::string_view()), "10%");
    EXPECT_FALSE(XMLParse::NodeAttributeExists(some, "rotate"));

    FlattenNodeTree(node, all.Get(), "", true);
    EXPECT_EQ(GetNodeAttribute(all, "rotate", std::string_view()), "left");
    EXPECT_EQ(all->GetAttributes().size(), 2u);    // the target makes no nodes for "device::name"
    EXPECT_EQ(FlattenNodeTree(node, nullptr, {"crop"}), 0);
    EXPECT_EQ(FlattenNodeTree(nullptr, some.Get(), {"crop"}), 0);
}

TEST(NodeExport, MarkupBecomesText) {
    XMLNodePtr node = Parse("<text><p>one<br/><b>two\tand\nmore</b><tab/></p><p/></text>");
    // Tabs and newlines inside the text become spaces, so those in the result come from the
    // elements.
    EXPECT_EQ(MarkupToText(node, false), "\r\none\r\ntwo and more\t\r\n\r\n");
    EXPECT_EQ(MarkupToText(node, true), "<br/>one<br/>two and more<tab/><br/><br/>");
    EXPECT_EQ(MarkupToText(nullptr, false), "");
}

}    // namespace
}    // namespace nolvaret
