/*
 * Tests how attributes and whole nodes are merged into another node, and how descriptions under
 * attributes_info are looked up, listed and replaced. Trees are read from short XML texts and
 * mostly compared as saved text, so the order of attributes counts too. The description tests
 * share a fixture whose tree is built anew for each of them.
 */
#include <gtest/gtest.h>

#include "proptree/Merge.h"
#include "proptree/Schema.h"
#include "proptree/XmlReader.h"
#include "proptree/XmlWriter.h"

namespace nolvaret {
namespace {

using namespace XMLParse;

XMLNodePtr Parse(std::string_view xml) {
    // The root element's name replaces "unread", so seeing it in a result means that the text
    // wasn't read.
    XMLNodePtr node = CreateNode("unread");
    EXPECT_EQ(ParseText(node, xml), S_OK) << xml;
    return node;
}

TEST(MergeAttributes, FollowsTypeAndLists) {
    struct {
        eZUpdateType update;
        // An include list lets only its names through and an exclude list holds its names back,
        // both by exact case: "B" doesn't stop b. A name in both lists cancels out, and a and b
        // are both copied.
        std::vector<std::string_view> include, exclude;
        const char* wanted;
    } cases[] = {{eZUT_AddNew, {}, {}, "<n a='5' c='7' b='2'/>"},   {eZUT_Update, {}, {}, "<n a='1' c='7' b='2'/>"},
                 {eZUT_ClearDest, {}, {}, "<n a='1' b='2'/>"},      {eZUT_ClearDest, {"b"}, {}, "<n b='2'/>"},
                 {eZUT_ClearDest, {}, {"b"}, "<n a='1'/>"},         {eZUT_ClearDest, {}, {"B"}, "<n a='1' b='2'/>"},
                 {eZUT_ClearDest, {"b"}, {"b"}, "<n a='1' b='2'/>"}};
    // Against a='5' c='7', AddNew keeps a and adds b, Update also overwrites a, and ClearDest
    // drops c as well.
    XMLNodePtr source = Parse("<s a='1' b='2'/>");
    for (auto& c : cases) {
        XMLNodePtr node = Parse("<n a='5' c='7'/>");
        MergeAttributes(source, node, c.update, c.include, c.exclude);
        EXPECT_EQ(SaveToString(node), c.wanted);
    }
    // Clearing the destination would empty the source too, so the same node on both sides is
    // refused and left unchanged.
    EXPECT_EQ(MergeAttributes(source, source, eZUT_ClearDest), -1);
    EXPECT_EQ(SaveToString(source), "<s a='1' b='2'/>");
}

TEST(MergeNodes, CopiesEverythingBelow) {
    XMLNodePtr source = Parse("<s a='1'>1<x><y b='2'/></x>2<z/></s>"), node = Parse("<n c='3'><old/></n>");
    // The result counts the copied nodes x, y and z, not the texts. Update governs the attributes
    // only: c stays, but the old child is replaced.
    EXPECT_EQ(MergeNodes(source, node, false, eZUT_Update), 3);
    EXPECT_EQ(SaveToString(node, -1), "<n c='3' a='1'>1<x><y b='2'/></x>2<z/></n>");
    // True takes over the name as well. The listed x is left out with everything below it, so the
    // texts 1 and 2 join.
    EXPECT_EQ(MergeNodes(source, node, true, eZUT_ClearDest, {"x"}), 1);
    EXPECT_EQ(SaveToString(node, -1), "<s a='1'>12<z/></s>");
}

TEST(MergeNodes, NotIntoItself) {
    XMLNodePtr node = Parse("<n><x><y/></x></n>");
    // A copy into its own descendant would have no end.
    EXPECT_EQ(MergeNodes(node, GetNode(node, "x::y"), true, eZUT_Update), -1);
    EXPECT_EQ(MergeNodes(node, node, true, eZUT_Update), -1);
    EXPECT_EQ(SaveToString(node, -1), "<n><x><y/></x></n>");
    // A side node belongs to the node but isn't among its children, so it may receive a copy of x
    // and y.
    EXPECT_EQ(MergeNodes(node, node->PropsNodeGetOrCreate("break", true), true, eZUT_Update), 2);
    // The source lies inside the destination here and is itself replaced by the copy of its y.
    EXPECT_EQ(MergeNodes(GetNode(node, "x"), node, false, eZUT_Update), 1);
    EXPECT_EQ(SaveToString(node, -1), "<n><y/></n>");
}

class Descriptions : public testing::Test {
protected:
    std::string Text(const char* path, eZInfoType type) {
        // The dash marks a missing text and so tells it from an empty one.
        return GetAttributeInfoText(root_, path, type).value_or("-");
    }

    // The root describes four attributes, with a taking its values from loop and b from c. The
    // child other overrides loop and adds d, while alone refuses to inherit.
    XMLNodePtr root_ = Parse(R"(<r own='1'>
        <attributes_info>
            <loop type='bool' default='true' min='0'>Plays it again.<x/><y help='1'>why</y></loop>
            <a select_from='loop'/><b select_from='c'/><c values='1|2'/>
        </attributes_info>
        <child mine='1'/>
        <other><attributes_info><loop default='false'/><d/></attributes_info></other>
        <alone><attributes_info inherit='no'/></alone></r>)");
};

TEST_F(Descriptions, GiveTexts) {
    struct {
        const char* path;
        eZInfoType type;
        // Values listed as child nodes come with a bar after each, "x|y|", while a values
        // attribute comes as written, "1|2".
        const char* wanted;
    } cases[] = {{"loop", eZIT_Help, "Plays it again."},
                 {"loop", eZIT_Type, "bool"},
                 {"loop", eZIT_Default, "true"},
                 {"loop", eZIT_Values, "x|y|"},
                 {"loop", eZIT_Min, "0"},
                 {"loop", eZIT_Max, "-"},
                 {"a", eZIT_Values, "x|y|"},
                 {"b", eZIT_Values, "1|2"},
                 {"missing", eZIT_Values, "-"},
                 {"child::loop", eZIT_Values, "x|y|"},
                 {"other::loop", eZIT_Default, "false"},
                 {"other::a", eZIT_Values, "x|y|"},
                 {"alone::loop", eZIT_Default, "-"},
                 {"nothing::loop", eZIT_Default, "-"}};
    for (auto& c : cases) EXPECT_EQ(Text(c.path, c.type), c.wanted) << c.path << " " << c.type;
    // The value is found regardless of case, through the parent's description and on through
    // select_from.
    EXPECT_EQ(GetValueInfoNode(root_, "child::a", "Y")->GetValueText(), "why");
    EXPECT_FALSE(GetValueInfoNode(root_, "loop", "z"));
}

TEST_F(Descriptions, CountTheParentsFirst) {
    XMLNodePtr other = GetNode(root_, "other");
    std::string all;
    for (int i = 0; i < 7; ++i) {
        int index = i, count = 0;
        // The index goes in as a place in the joined list and comes out as a place in the returned
        // node: 4 passes the root's four entries and becomes 0, the loop of other.
        XMLNodePtr info = ResolveAttributesInfo(other, &count, &index);
        EXPECT_EQ(count, 6);
        XMLNodePtr entry = info->GetChildByIndexFiltered(index);
        all += entry ? entry->GetName() + " " : "none";
    }
    EXPECT_EQ(all, "loop a b c loop d none");
    AttributeNameSet names;
    ResolveAttributesInfo(GetNode(root_, "child"), nullptr, nullptr, &names);
    // Four described names and then the child's own attribute, mine, which no description names.
    ASSERT_EQ(names.Count(), 5);
    EXPECT_TRUE(names[0].value);
    EXPECT_EQ(std::string_view(names[4].name), "mine");
    EXPECT_FALSE(names[4].value);
}

TEST_F(Descriptions, AreWrittenAnew) {
    DescribeOption(root_, "loop", {"x", "z"});
    // Nothing of the old description remains, neither its help nor its default.
    EXPECT_EQ(SaveToString(GetAttributeInfoNode(root_, "loop")), "<loop values='x|z' type='option_fixed'/>");
    DescribeOption(GetNode(root_, "child"), "new", {});
    // An empty list still leaves a description, with an empty text instead of the dash.
    EXPECT_EQ(Text("child::new", eZIT_Values), "");
}

}    // namespace
}    // namespace nolvaret
