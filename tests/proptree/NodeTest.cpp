/*
 * Tests the node tree itself: attributes and their conversions, paths, texts between children,
 * lifetimes, side nodes and counters, and also the helpers that read words and target schemes.
 * Most tests build a small tree, change it and compare values or saved text. Three of them run
 * threads at once on shared names, on parents that are being released, and on one counter. These
 * repeat their work many times, since a clash shows up only with certain timing.
 */
#include <gmock/gmock.h>

#include <latch>
#include <thread>

#include "proptree/Node.h"
#include "proptree/TargetText.h"
#include "proptree/TypedAccess.h"
#include "proptree/XmlReader.h"
#include "proptree/XmlWriter.h"

namespace nolvaret {
namespace {

using namespace XMLParse;
using testing::ElementsAre;
using testing::Pair;

XMLNodePtr Parse(std::string_view xml) {
    XMLNodePtr node = CreateNode("unread");
    EXPECT_EQ(ParseText(node, xml), S_OK) << xml;
    return node;
}

// Names are shared by all nodes that have them, and end with the last one.
TEST(Attributes, NamesStayWhileOtherThreadsDropThem) {
    // Must equal the number of threads started below, or they would wait forever.
    std::latch begin{4};
    auto useNames = [&] {
        begin.arrive_and_wait();
        // Each pass ends with the node released, so the names, which the threads have in common
        // through i % 3, are dropped by one while another sets them.
        for (int i = 0; i < 2000; ++i) {
            const XMLNodePtr node = CreateNode("n");
            // "First" finds the attribute "first" and only changes its value, so three calls leave
            // two names.
            for (const char* name : {"first", "First", "a name that is too long for its place"})
                node->SetAttributeT(name + std::to_string(i % 3), i);
            std::vector<std::string> names;
            node->ListAttributeNames(&names);
            const std::string end = std::to_string(i % 3);
            ASSERT_THAT(names, ElementsAre("first" + end, "a name that is too long for its place" + end));
        }
    };
    // Declared last, so the threads are joined before the latch and the lambda they use go away.
    std::vector<std::jthread> threads;
    for (int i = 0; i < 4; ++i) threads.emplace_back(useNames);
}

TEST(Attributes, NamesAreWholeAndFoldOnlyLetters) {
    XMLNodePtr node = CreateNode("n");
    node->SetAttributeT("中", "1");
    // In UTF-8 the two characters differ only in the bit 0x20 of their last byte, as do [ and {.
    // That bit tells upper from lower case in ASCII letters, so folding it everywhere would merge
    // these names.
    node->SetAttributeT("不", "2");
    node->SetAttributeT("a[", "3");
    node->SetAttributeT("a{", "4");
    node->SetAttributeT("width", "5");
    // Replaces the value 5, but the first spelling of the name stays.
    node->SetAttributeT("Width", "6");
    // False forbids overwriting, so 6 remains.
    EXPECT_FALSE(node->SetAttributeT("WIDTH", "7", false));
    EXPECT_THAT(node->GetAttributes(),
                ElementsAre(Pair("中", "1"), Pair("不", "2"), Pair("a[", "3"), Pair("a{", "4"), Pair("width", "6")));
}

TEST(Attributes, TextsReadAsNumbersAndStayTexts) {
    XMLNodePtr node = CreateNode("n");
    // The type of the wanted value chooses the conversion. Reading the text again afterwards shows
    // that the conversion didn't replace what is stored.
    auto read = [&]<class T>(const char* text, T wanted) {
        SetNodeAttribute(node, "a", text);
        EXPECT_EQ(GetNodeAttribute(node, "a", T()), wanted) << text;
        EXPECT_EQ(GetNodeAttribute(node, "a", ""), text);
    };
    read("10K", 10000);
    read("0x1F", 31);
    // A leading 0 means octal, so 010 is 8.
    read("010", 8);
    // 5,000,000,000 doesn't fit into 32 bits; less 4,294,967,296 it leaves 705,032,704.
    read("5G", 705032704);
    read("50%", 0.5);
    read("3T", int64_t{3'000'000'000'000});
    read("on", true);
    // The first character is the lowest byte: 0x59 is Y, 0x55 is U and 0x32 is 2.
    read("YUY2", FourCC{0x32595559});
    read("Red", Color{0xFF0000FF});
    read("", 0.0);
}

TEST(Attributes, NumbersReadAsTexts) {
    XMLNodePtr node = CreateNode("n");
    struct {
        AttributeValue value;
        // A double keeps a decimal place even when whole, and an unsigned number becomes eight hex
        // digits, so 31 is 0x0000001F.
        const char* text;
    } cases[] = {{3.0, "3.0"}, {0.1, "0.1"},        {true, "true"},
                 {-5, "-5"},   {31u, "0x0000001F"}, {int64_t{1} << 40, "1099511627776"}};
    for (auto& c : cases) {
        SetNodeAttribute(node, "a", c.value);
        EXPECT_EQ(GetNodeAttribute(node, "a", ""), c.text);
    }
    // The low 32 bits of 1 << 40 are all 0, so cutting it to an int would give false.
    EXPECT_TRUE(GetNodeAttribute(node, "a", false));    // an integer through its text
    EXPECT_EQ(GetNodeAttribute(node, "a", ""), "1099511627776");
}

TEST(Attributes, ElapsedTimeRunsOnWhenRead) {
    XMLNodePtr node = CreateNode("n");
    // A negative start lies in the past: 50,000,000 units must read as at least 5.0 seconds, which
    // makes ten million units a second.
    SetNodeAttributeElapsed(node, "since", -50'000'000);
    double first = GetNodeAttribute(node, "since", 0.0);
    EXPECT_GE(first, 5.0);
    SetNodeAttributeElapsed(node, "other", 0);
    // The second attribute serves as the clock: once it has passed a millisecond, the first must
    // have grown too.
    while (GetNodeAttribute(node, "other", 0.0) < 0.001) {
    }
    EXPECT_GT(GetNodeAttribute(node, "since", 0.0), first);
}

TEST(Attributes, PositionAndKeepExisting) {
    XMLNodePtr node = CreateNode("n");
    EXPECT_TRUE(SetNodeAttribute(node, "b", 1));
    // The last argument is the position, so a goes before b.
    EXPECT_TRUE(SetNodeAttribute(node, "a", 2, false, true, 0));
    // A position past the end appends.
    EXPECT_TRUE(SetNodeAttribute(node, "c", 3, false, false, 9));
    // The fifth argument keeps an existing value, so b stays 1 and the call reports false.
    EXPECT_FALSE(SetNodeAttribute(node, "b", 4, false, true));
    EXPECT_FALSE(SetNodeAttribute(node, "", 5, true));
    // Without leave to create nodes, a path through a missing one stores nothing.
    EXPECT_FALSE(SetNodeAttribute(node, "missing::x", 6));
    EXPECT_THAT(node->GetAttributes(), ElementsAre(Pair("a", "2"), Pair("b", "1"), Pair("c", "3")));
}

TEST(Attributes, RemovalByLists) {
    // Names to remove match in any case, names to keep only exactly: "A" removes a but doesn't
    // keep it. Keeping wins over removing, and an empty first list means all attributes.
    auto left = [](Names names, Names keep) {
        XMLNodePtr node = Parse("<n a='' b='' c=''><item/>text<Item/><other/></n>");
        node->RemoveAttributes(names, keep);
        std::vector<std::string> attributes;
        node->ListAttributeNames(&attributes);
        std::string all;
        for (auto& name : attributes) all += name;
        return all;
    };
    EXPECT_EQ(left({"A", "c"}, {}), "b");
    EXPECT_EQ(left({"a", "b"}, {"a"}), "ac");
    EXPECT_EQ(left({}, {"A", "b"}), "b");
    EXPECT_EQ(left({}, {}), "");
}

TEST(Paths, LeadToNodes) {
    XMLNodePtr root = Parse("<r><a><b n='0'/><b n='1'><c n='2'/></b></a><x:y n='3'/><_><z n='4'/></_></r>");
    // XML allows no brackets in a name, so the third child gets its name by renaming.
    root->GetChildByIndexFiltered(2)->OnAttributeSet("[x]");
    struct {
        const char* path;
        // The default -1 marks a path that leads nowhere. An index counts only nodes of the same
        // name, and one that isn't a number counts as 0. Text after the closing bracket is
        // ignored, a single colon belongs to the name, and a part that begins with a bracket is a
        // name as a whole.
        int wanted;
    } cases[] = {{"a::b::n", 0},
                 {"A::B[0]::N", 0},
                 {"a::b[x]::n", 0},
                 {"a::b[1]::n", 1},
                 {"a::b[0x1]::c::n", 2},
                 {"a::b[2]::n", -1},
                 {"a::b[-1]::n", -1},
                 {"a[0]junk::b::n", 0},
                 {"x:y::n", 3},
                 {"[x]::z::n", 4},
                 {"a::b[1]:", -1},
                 {"a::b[1", -1},
                 {"::", -1},
                 {"", -1}};
    for (auto& c : cases) EXPECT_EQ(GetNodeAttribute(root, c.path, -1), c.wanted) << c.path;
    EXPECT_EQ(GetNode(root, ""), root);
    // The path leaves out indexes, so the second b appears simply as b.
    EXPECT_EQ(GetNodePath(GetNode(root, "a::b[1]::c")), "a::b::c");
    EXPECT_EQ(GetNodePath(GetNode(root, "a::b[1]::c"), GetNode(root, "a").Get()), "b::c");
    EXPECT_EQ(GetNodePath(root), "");
}

TEST(Paths, MakeWhatIsMissing) {
    XMLNodePtr root = CreateNode("r");
    EXPECT_TRUE(SetNodeAttribute(root, "a::b::x", 1, true));
    EXPECT_TRUE(GetNode(root, "a::b"));
    // An index past the end appends one node and fills no gap: the two calls add two nodes, which
    // makes three named a.
    GetNode(root, "a[5]", true);
    GetNode(root, "a[5]", true);
    // AddNode reuses list but makes a new item each time.
    XMLNodePtr second = AddNode(root, "list::item");
    second = AddNode(root, "list::item", "text");
    EXPECT_EQ(GetNode(root, "list::item[1]"), second);
    EXPECT_EQ(SaveToString(root, -1), "<r><a><b x='1'/></a><a/><a/><list><item/><item>text</item></list></r>");
    std::string deep = "a";
    for (int i = 0; i < 100'000; ++i) deep += "::a";
    // A path of 100,001 parts is refused, even when asked to create what is missing.
    EXPECT_FALSE(GetNode(root, deep, true));
    EXPECT_FALSE(SetNodeAttribute(root, deep, 1, true));
    EXPECT_TRUE(RemoveNode(root, "list::item"));
    // The path without an index means the first item, so after its removal it leads to the second.
    EXPECT_EQ(GetNode(root, "list::item"), second);
    // An empty path means the root itself, which can't be removed this way.
    EXPECT_FALSE(RemoveNode(root, ""));
    EXPECT_FALSE(RemoveNode(root, "nothing"));
}

TEST(Texts, JoinWhenNothingIsBetweenThem) {
    XMLNodePtr node = Parse("<n>one<x/>two<y/>three</n>");
    // Texts are counted by themselves, so 1 is the one after x.
    EXPECT_EQ(node->GetValueText(1), "two");
    // Replaces only the first text and leaves the others.
    node->SetValue("1");
    // With x gone nothing separates "1" and "two", so they become one text and "three" moves from
    // place 2 to 1.
    RemoveNode(node, "x");
    EXPECT_EQ(node->GetValueText(), "1two");
    EXPECT_EQ(node->GetValueText(1), "three");
    node->RemoveNodes({"Y"});
    // The one joined text counts as a child.
    EXPECT_EQ(node->GetChildCount(), 1);
    EXPECT_EQ(node->GetValueText(), "1twothree");
}

TEST(Nodes, RenameKeepsThemFound) {
    XMLNodePtr root = Parse("<r><a/><b/></r>");
    XMLNodePtr b = GetNode(root, "b");
    // The name it already has is no change.
    EXPECT_FALSE(b->OnAttributeSet("b"));
    EXPECT_TRUE(b->OnAttributeSet("C"));
    // The parent must find the node by its new name, in any case, and no longer by the old one.
    EXPECT_EQ(GetNode(root, "c"), b);
    EXPECT_FALSE(GetNode(root, "b"));
    EXPECT_FALSE(b->GetChildByIndex(0));
    // A negative index gives the last child.
    EXPECT_EQ(root->GetChildByIndex(-1), b);
}

TEST(Nodes, AChildOutlivesItsTree) {
    XMLNodePtr root = Parse("<r><a><b x='1'/></a></r>");
    XMLNodePtr a = GetNode(root, "a"), b = GetNode(a, "b");
    // The tree lets go of the node, and only the pointer a still holds it.
    RemoveNode(root, "a");
    EXPECT_FALSE(a->GetParent());
    a.Reset();
    // The parent ended with its last reference, so the child must forget it, while its own
    // attributes live on.
    EXPECT_FALSE(b->GetParent());
    EXPECT_EQ(GetNodeAttribute(b, "x", 0), 1);
}

TEST(Nodes, ParentsMayEndWhileOthersAskForThem) {
    for (int round = 0; round < 300; ++round) {
        XMLNodePtr root = CreateNode("r");
        XMLNodePtr child = root->CreateChildNode("a"), side = root->PropsNodeGetOrCreate("next", true);
        // Three take part: the two asking threads and this one, which releases the root.
        std::latch start{3};
        auto ask = [&](const XMLNodePtr& node) {
            // GetParent must return either a parent that stays whole while it is held or null,
            // which ends the loop.
            start.arrive_and_wait();
            while (XMLNodePtr parent = node->GetParent()) EXPECT_EQ(parent->GetName(), "r");
        };
        std::jthread one(ask, child), two(ask, side);
        start.arrive_and_wait();
        // An asking thread may hold the parent at this moment, so the last reference can go in any
        // of the three.
        root.Reset();
    }
}

TEST(Nodes, SideNodesAreNoChildren) {
    XMLNodePtr owner = CreateNode("file");
    bool created = false;
    EXPECT_FALSE(owner->PropsNodeGetOrCreate("next", false));
    XMLNodePtr next = owner->PropsNodeGetOrCreate("next", true, &created);
    EXPECT_TRUE(created);
    // The side node takes its owner's name, not the key "next".
    EXPECT_EQ(next->GetName(), "file");
    EXPECT_EQ(next->GetParent(), owner);
    EXPECT_EQ(owner->GetChildCount(), 0);
    // The key matches in any case and already holds this node, so nothing changes.
    EXPECT_FALSE(owner->SetObjectVal("NEXT", next));
    // A value of another type counts as missing.
    EXPECT_FALSE(owner->GetObjectVal<std::shared_ptr<int>>("next"));
    EXPECT_TRUE(owner->SetObjectVal("next", CreateNode("other")));
    // The replaced node is still held here but no longer belongs to the owner.
    EXPECT_FALSE(next->GetParent());
    EXPECT_TRUE(owner->RemoveObjectVal("next"));
    EXPECT_FALSE(owner->RemoveObjectVal("next"));
}

TEST(Counters, LoseNothing) {
    XMLNodePtr root = CreateNode("r");
    EXPECT_EQ(IncrementNodeAttribute(root, "stat::n", 3), 3);    // no node, nothing stored
    XMLNodePtr stat = GetNode(root, "stat", true);
    // With creation off, a missing attribute stays missing and the result is -1.
    EXPECT_EQ(IncrementNodeAttribute(stat, "n", 1, false), -1);
    {
        // The inner block joins the threads before the total is read.
        std::vector<std::jthread> threads;
        for (int i = 0; i < 8; ++i)
            threads.emplace_back([&, byPath = i % 2 == 0] {
                // Half of the threads go by path and half directly to the node, yet no step may be
                // lost: 8 times 100,000 is 800,000.
                for (int n = 0; n < 100'000; ++n)
                    byPath ? IncrementNodeAttribute(root, "stat::n", 1) : IncrementNodeAttribute(stat, "n", 1);
            });
    }
    EXPECT_EQ(GetNodeAttribute(root, "stat::n", ""), "800000");
    // With 1000 as the limit the result is 3 and not 800003.
    EXPECT_EQ(IncrementNodeAttribute(stat, "n", 3, true, 1000), 3);
    EXPECT_EQ(IncrementNodeAttribute(stat, "sum", 0.5), 0.5);
    EXPECT_EQ(IncrementNodeAttribute(stat, "sum", 0.5), 1.0);
}

TEST(Words, HaveNumbers) {
    XMLNodePtr node = Parse("<n mode='DShow' a='yes' b='off' c='12' d='x'/>");
    // Words compare in any case, so DShow matches the third option, index 2.
    EXPECT_EQ(GetOptionIndex(node, "mode", {"auto", "ffmpeg", "dshow"}), 2);
    EXPECT_EQ(GetOptionIndex(node, "a", {"auto"}), -1);
    // The default is returned for a missing attribute.
    EXPECT_EQ(PropsGetEnum(node, "missing", {"auto"}, 7), 7);
    struct {
        const char* name;
        // Words for yes and no become 1 and 0, and a number stands for itself. An unknown word
        // gives -1, while only a missing attribute gives the default 5.
        int wanted;
    } cases[] = {{"a", 1}, {"b", 0}, {"c", 12}, {"d", -1}, {"missing", 5}};
    for (auto& c : cases) EXPECT_EQ(PropsGetIntByName(node, c.name, 5), c.wanted) << c.name;
}

TEST(Targets, HaveASchemeBeforeTwoSlashes) {
    std::string scheme, rest;
    EXPECT_TRUE(SplitAndMatchKey("ABC://x/y", "abc", &scheme, &rest));
    // The scheme comes back in lower case, whatever the target's spelling.
    EXPECT_EQ(scheme + "|" + rest, "abc|x/y");
    EXPECT_FALSE(SplitAndMatchKey("udp://a", "rtp"));
    EXPECT_FALSE(SplitAndMatchKey("D:\\x"));
    // The first colon must be the one before the slashes, so a scheme with a colon in it is
    // refused.
    EXPECT_FALSE(SplitAndMatchKey("a:b://c"));
}

}    // namespace
}    // namespace nolvaret
