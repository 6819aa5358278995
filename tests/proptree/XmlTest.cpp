/*
 * Holds the XML reader and writer against each other: what is written must be read back, and
 * markup with mistakes must give a fixed tree or a refusal. Many tests parse into a node made as
 * "n", which takes on the name and content of the parsed element, and compare its form in one
 * line. The tests on XmlFiles do the same through a file on disk, with other encodings, damaged
 * characters, cut-off copies and saves that fail.
 */
#include <gtest/gtest.h>
#include <sys/resource.h>

#include <csignal>
#include <cstdio>
#include <filesystem>
#include <fstream>

#include "platform/system/File.h"
#include "proptree/XmlReader.h"
#include "proptree/XmlWriter.h"

namespace nolvaret {
namespace {

using namespace XMLParse;

// In one line, as the writer puts it; empty when the text was refused.
std::string Reread(std::string_view xml) {
    XMLNodePtr node = CreateNode("n");
    return ParseText(node, xml) == S_OK ? SaveToString(node, -1) : std::string();
}

TEST(XmlWriter, EveryNameComesBack) {
    XMLNodePtr root = CreateNode("list");
    // Many of these can't stand in XML as they are. "_x0020_" looks like an escape and must come
    // back as it is, not as a space; "br" is a name that the reader ends by itself within text.
    for (const char* name :
         {"it's", "two words", "a>b/c", "x=\"y;", "!--", "?q", "", "_x0020_", "_x00", "br", "tab", "\xE9\n\\", "::"}) {
        XMLNodePtr child = CreateNode(name);
        SetNodeAttribute(child, "x", 1);
        child->SetAttributeT(name, 1);
        root->InsertChild(child);
    }
    for (int indent : {-1, 0}) {
        const std::string saved = SaveToString(root, indent);
        XMLNodePtr copy = CreateNode("n");
        ASSERT_EQ(ParseText(copy, saved), S_OK);
        ASSERT_EQ(copy->GetChildCount(), root->GetChildCount()) << saved;
        for (int i = 0; i < copy->GetChildCount(); ++i) {
            EXPECT_EQ(copy->GetChildByIndex(i)->GetName(), root->GetChildByIndex(i)->GetName()) << saved;
            EXPECT_EQ(copy->GetChildByIndex(i)->GetAttributes(), root->GetChildByIndex(i)->GetAttributes()) << saved;
        }
    }
}

TEST(XmlWriter, EveryTextComesBack) {
    for (const char* text : {" ", "  ", " x ", "a\r\n\tb\n", "\t", "&nbsp; <b>", "a&#10;"}) {
        XMLNodePtr root = CreateNode("n"), copy = CreateNode("n");
        AddNode(root, "b", "one");
        // This text stands between two elements, where a reader could take blanks for layout. The
        // default layout adds line breaks of its own, and these must not end up in the value.
        root->AppendText(text);
        AddNode(root, "i", text);
        ASSERT_EQ(ParseText(copy, SaveToString(root)), S_OK);
        EXPECT_EQ(copy->GetValueText(), text);
        EXPECT_EQ(XMLParse::GetNode(copy, "i")->GetValueText(), text);
    }
}

TEST(XmlWriter, RichTextStaysOnItsLine) {
    XMLNodePtr root = CreateNode("n");
    ASSERT_EQ(ParseText(root, "<t a='1' b='2'><p c='3'>x<b>y</b>z</p><box d='4'/>end</t>"), S_OK);
    // The text of p and the b within it share a line, while the children of t get one each. With
    // -1 there are no lines, so the layout makes no difference.
    EXPECT_EQ(SaveToString(root, 0, Layout::RichText),
              "<t a='1' b='2'>\r\n\t<p c='3'>x\t<b>y</b>z</p>\r\n\t<box d='4'/>\r\n\tend\r\n</t>");
    EXPECT_TRUE(SaveToString(root, 0, Layout::AttributeLines).starts_with("<t a='1'\r\n\t\t\tb='2'>\r\n\t<p c='3'>x"));
    EXPECT_EQ(SaveToString(root, -1, Layout::RichText), SaveToString(root, -1));
    EXPECT_EQ(EscapeText("<'\"&>", true), "&lt;&apos;&quot;&amp;&gt;");
}

TEST(XmlReader, TakesWhatPeopleWrite) {
    // Element names become lower case while attribute names keep theirs. A second x written as X
    // gives the first one its value. The end of a also ends b and c within it, and an end without
    // a start is skipped. An unfinished CDATA part takes the rest, so the end tag in it is text. A
    // name followed by a space is an element already, a name cut off before that isn't. An empty
    // wanted text means that the input was refused.
    struct {
        const char *xml, *wanted;
    } cases[] = {
        {"<?xml version='1.0'?><!-- <x> --><A Bc='1'>t</A>", "<a Bc='1'>t</a>"},
        {"<!DOCTYPE a [<!ELEMENT b (c)> <!ENTITY d '>'>]><a b=1/>", "<a b='1'/>"},
        {"<!doctype html><a>x<!-- no -->y<?no?>z</a>", "<a>xyz</a>"},
        {"<a>\r\n\t one\ttwo \n<b/>  \n</a>", "<a> one two <b/></a>"},
        {"<a> &nbsp;</a>", "<a>&nbsp; </a>"},
        {"<a><b>x<c>y</a>", "<a><b>x<c>y</c></b></a>"},
        {"<a>x</b>y</A>z", "<a>xy</a>"},
        {"<a>1<br>2</br><tab x=1/>3</a>", "<a>1<br/>2<br/><tab/>3</a>"},
        {"<a><![CDATA[1 < [2] &amp; 3]]>4<![cdata[5</a>", "<a>1 &lt; [2] &amp; 345&lt;/a&gt;</a>"},
        {"<a x=1 y='it\"s' z = \"a'b\" w", "<a x='1' y='it\"s' z=\"a'b\"/>"},
        {"<a x=http://h/p y='&lt;&amp;'>1</a>", "<a x='http://h/p' y='&lt;&amp;'>1</a>"},
        {"<a b='>'>1 <> 2</a>", "<a b='>'>1  2</a>"},
        {"<a x='1' X='2'/>", "<a x='2'/>"},
        {"</x><a ", "<a/>"},
        {"<a", ""},
        {"", ""},
        {"text", ""},
        {"<!-- <a/> ", ""},
        {"</a>", ""},
        {"< ><a/>", ""},
        {"a=1 <", ""},
        {"<![CDATA[x]]>", ""},
    };
    for (auto& c : cases) EXPECT_EQ(Reread(c.xml), c.wanted) << c.xml;
}

TEST(XmlReader, AnOpenElementInADocumentEndsBeforeTheNextOneButInATitle) {
    const XMLNodePtr node = CreateNode("n");
    // Both f and the cg become siblings although neither f was ended, while b within t keeps the i
    // and the text after it, and ends with t.
    ASSERT_EQ(ParseDocument(node, "<l><f a='1'><f><cg><t><b>x <i>y</i> z</t></cg></l>"), S_OK);
    EXPECT_EQ(SaveToString(node, -1), "<l><f a='1'/><f/><cg><t><b>x <i>y</i> z</b></t></cg></l>");
    // The root itself has to be ended here, unlike in ParseText.
    EXPECT_EQ(ParseDocument(node, "<l><f/>"), E_INVALIDARG);
}

TEST(XmlReader, ADocumentIsOneElement) {
    const XMLNodePtr node = CreateNode("n");
    EXPECT_EQ(ParseDocument(node, "</f><!-- a --><l><f/></l>\r\n<!-- <b/> --></l>\n"), S_OK);
    for (const char* text : {"<l><f/></l><f/></l>", "<f/><l></l>", "<l></l><f "})
        EXPECT_EQ(ParseDocument(node, text), E_INVALIDARG) << text;
}

TEST(XmlReader, DecodesReferences) {
    // The semicolon may be missing. Numbers that are no character vanish: zero, a surrogate such
    // as D800, what lies above 10FFFF and what is too large altogether. Decoding happens once, so
    // an escaped ampersand before "lt;" doesn't turn into a bracket. An unknown name loses just
    // its ampersand.
    struct {
        const char *text, *wanted;
    } cases[] = {{"x&#65;y", "xAy"},
                 {"x&#65", "xA"},
                 {"x&#0065y", "xAy"},
                 {"&#x41;&#x1F600;", "A😀"},
                 {"a&#;b&#x;c", "abc"},
                 {"a&#0;b", "ab"},
                 {"a&#xD800;b", "ab"},
                 {"a&#x110000;b", "ab"},
                 {"a&#99999999999;b", "ab"},
                 {"&amp;lt;", "&lt;"},
                 {"R&D &unknown;", "RD unknown;"},
                 {"&lt;&gt;&quot;&apos;&copy;&reg;", "<>\"'©®"}};
    for (auto& c : cases) {
        XMLNodePtr node = CreateNode("n");
        // The element is left open, so that a text can also end the input in the middle of a
        // reference.
        EXPECT_EQ(ParseText(node, std::string("<a>") + c.text), S_OK);
        EXPECT_EQ(node->GetValueText(), c.wanted) << c.text;
    }
}

TEST(XmlReader, AFailureChangesNothing) {
    XMLNodePtr node = CreateNode("n");
    ASSERT_EQ(ParseText(node, "<a x='1'><b/>text</a>"), S_OK);
    std::string deep;
    for (int i = 0; i < 100'000; ++i) deep += "<a>";
    // One text has no element and the other nests 100,000 deep; both are refused, and the node
    // keeps what it had.
    for (std::string xml : {std::string("a=1 <"), deep}) {
        EXPECT_EQ(ParseText(node, xml), E_INVALIDARG);
        EXPECT_EQ(SaveToString(node, -1), "<a x='1'><b/>text</a>");
    }
    // Three characters an element, so this nests 512 deep, which has to be accepted still.
    EXPECT_EQ(ParseText(node, deep.substr(0, 3 * 512)), S_OK);
}

TEST(AttributeLists, SetByUpdateType) {
    // Each list meets a node with a=5 and c=7. The sign tells whether anything was taken over, and
    // the number counts the names read. With eZUT_AddNew a list of a=1 ends in "-1": the 5 stays,
    // yet the name is listed. The second option lets in a name without a value, the third lets
    // p::q go to a child node.
    auto set = [](std::string_view list, const AttributeListOptions& options) {
        XMLNodePtr node = CreateNode("n");
        ParseAttributes(node, "a=5 c=7");
        std::vector<std::string> names;
        bool any = ParseAttributes(node, list, options, &names);
        return SaveToString(node, -1) + (any ? " +" : " -") + std::to_string(names.size());
    };
    EXPECT_EQ(set("a=1 b='x y'", {eZUT_AddNew}), "<n a='5' c='7' b='x y'/> +2");
    EXPECT_EQ(set("a=1 b=\"2\"bare d=", {eZUT_Update}), "<n a='1' c='7' b='2'/> +2");
    EXPECT_EQ(set("a = 1 bare", {eZUT_ClearDest, true}), "<n a='1' bare=''/> +2");
    EXPECT_EQ(set("a=1 p::q='2", {eZUT_AddNew, false, true}), "<n a='5' c='7'><p q='2'/></n> +2");
    EXPECT_EQ(set("a=1", {eZUT_AddNew, false, true}), "<n a='5' c='7'/> -1");
    EXPECT_EQ(set("nothing", {}), "<n a='5' c='7'/> -0");
}

TEST(AttributeLists, AreTextsWithAnEqualsSignOutsideOfQuotes) {
    struct {
        const char* text;
        bool want;
    } cases[] = {{"time=2.5", true}, {"title='a=b'", true}, {"'a=b'", false}, {"2.5", false}, {"", false}};
    for (auto& c : cases) EXPECT_EQ(IsAttributeList(c.text), c.want) << c.text;
}

TEST(XmlWriter, WritesOneElementALine) {
    XMLNodePtr node = CreateNode("a");
    SetNodeAttribute(node, "b::x", 1, true);
    AddNode(node, "c", "t");
    EXPECT_EQ(SaveToString(node), "<a>\r\n\t<b x='1'/>\r\n\t<c>t</c>\r\n</a>");
    // An indent of 70 puts just 64 characters before the element, so the writer has a limit there.
    EXPECT_EQ(SaveToString(node, 70).find('<'), 64u);
    ParseText(node, "<a>1<b/>2 &lt; 3</a>");
    EXPECT_EQ(SaveToString(node), "<a>\r\n\t1\r\n\t<b/>\r\n\t2 &lt; 3\r\n</a>");
    EXPECT_EQ(Reread(SaveToString(node)), SaveToString(node, -1));
}

TEST(XmlWriter, KeepsEveryAttributeValue) {
    // A value with an apostrophe goes into double quotes, where double quotes are escaped, and an
    // ampersand too if it begins a reference; the lone one in the third value stays. A value
    // without an apostrophe goes into single quotes as it is, even with a reference in it.
    struct {
        const char *value, *written;
    } cases[] = {{"Joe's \"Best\"", "\"Joe's &quot;Best&quot;\""},
                 {"it's &quot;", "\"it's &amp;quot;\""},
                 {"it's &amp; & &amp;amp;", "\"it's &amp;amp; & &amp;amp;amp;\""},
                 {"a & b", "'a & b'"},
                 {"&quot; <\n\t>", "'&quot; <\n\t>'"}};
    for (auto& c : cases) {
        XMLNodePtr node = CreateNode("n"), copy = CreateNode("n");
        node->SetAttributeT("v", c.value);
        EXPECT_EQ(SaveToStream(node), std::string(" v=") + c.written);
        EXPECT_EQ(ParseText(copy, SaveToString(node)), S_OK);
        EXPECT_EQ(GetNodeAttribute(copy, "v", ""), c.value);
    }
}

TEST(XmlWriter, ChoosesAttributes) {
    XMLNodePtr node = CreateNode("n");
    ParseText(node, "<n a='1' b='2' c='3'>text</n>");
    EXPECT_EQ(SaveToStream(node, {.withValue = true, .prefix = "p.", .exclude = {"B"}}),
              " _node_value='text' p.a='1' p.c='3'");
    // The order is that of include, which also wins over exclude: c is written although it is
    // excluded, x isn't there and is skipped, and b isn't asked for. Names match in any case.
    EXPECT_EQ(SaveToStream(node, {.exclude = {"c"}, .include = {"C", "x", "a"}}), " c='3' a='1'");
}

class XmlFiles : public testing::Test {
protected:
    XmlFiles() {
        folder_ = std::filesystem::temp_directory_path() / ("nolvaret-xml-" + std::to_string(getpid()));
        std::filesystem::create_directory(folder_);
        path_ = folder_ / "list.zpl";
        // The é is what tells the encodings apart; the other characters are the same bytes in
        // UTF-8 and Latin-1.
        ParseText(node_, "<a><b x='1'/><c>é</c></a>");
    }
    ~XmlFiles() override { std::filesystem::remove_all(folder_); }

    // One string for both results: the tree in one line, or the number of the error.
    std::string Load() {
        XMLNodePtr node = CreateNode("n");
        HRESULT hr = LoadXMLFromFile(node, path_);
        return hr == S_OK ? SaveToString(node, -1) : std::to_string(hr);
    }

    std::filesystem::path folder_;
    std::string path_;
    XMLNodePtr node_ = CreateNode("n");
};

TEST_F(XmlFiles, LoadInEveryEncoding) {
    const std::string wanted = SaveToString(node_, -1);
    ASSERT_EQ(SaveXMLToFile(node_, path_, {.header = "<?xml version=\"1.0\"?>\r\n"}), S_OK);
    EXPECT_EQ(Load(), wanted);
    ASSERT_EQ(SaveXMLToFile(node_, path_, {.unicode = true}), S_OK);
    EXPECT_EQ(Load(), wanted);
    std::string little, big;
    ReadFile(path_, little);
    EXPECT_EQ(little.substr(0, 4), std::string("<\0a\0", 4));
    // Swaps the two bytes of each UTF-16 unit. The inputs below are then little and big endian
    // with a byte order mark, big endian without one, and Latin-1, where the single byte for é
    // would be no valid UTF-8.
    for (size_t i = 0; i < little.size(); i += 2) big += {little[i + 1], little[i]};
    for (const std::string& bytes :
         {"\xFF\xFE" + little, "\xFE\xFF" + big, big, std::string("<a><b x='1'/><c>\xE9</c></a>")}) {
        ReplaceFile(path_, bytes);
        EXPECT_EQ(Load(), wanted);
    }
    EXPECT_EQ(LoadXMLFromFile(node_, folder_ / "missing"), Z_E_NO_ENTRY);
    EXPECT_EQ(SaveToString(node_, -1), wanted);
}

// Each damage is one character of the item "b" in a list of three.
TEST_F(XmlFiles, DamageCostsOnlyWhatIsDamaged) {
    const std::string a = "<file path='a' in='0'>\r\n\t\t<v x='1'/>\r\n\t</file>", c = "<file path='/c' in='0'/>",
                      b = "<file path='b' in='0'>\r\n\t\t<v x='1'>t</v>\r\n\t</file>";
    for (size_t at = 0; at < b.size(); ++at)
        for (char damage : {'#', ' ', '"', '\'', '<', '>', '/', 'x', '\xE9'}) {
            std::string damaged = b;
            damaged[at] = damage;
            const std::string xml = "<list>\r\n\t" + a + "\r\n\t" + damaged + "\r\n\t" + c + "\r\n</list>";
            std::ofstream(path_, std::ios::binary) << xml;
            XMLNodePtr node = CreateNode("n");
            ASSERT_EQ(LoadXMLFromFile(node, path_), S_OK) << xml;
            std::string read;
            // The damaged item may change, vanish or fall apart, so the children are joined and
            // just the two ends are checked: a first and c last, both whole and both still
            // directly in the list.
            for (const XMLNodePtr& child : node->GetChildren()) read += SaveToString(child, -1);
            EXPECT_EQ(read.find("<file path='a' in='0'><v x='1'/></file>"), 0) << xml << "\n" << read;
            EXPECT_TRUE(read.ends_with("<file path='/c' in='0'/>")) << xml << "\n" << read;
        }
}

TEST_F(XmlFiles, ACopyThatWasCutOffIsRefused) {
    ASSERT_EQ(SaveXMLToFile(node_, path_), S_OK);
    std::string whole;
    ReadFile(path_, whole);
    // ParseText ends what is left open, but a load refuses each shorter piece, so a list that lost
    // its end can't pass for a whole one.
    for (size_t length = 1; length < whole.size(); ++length) {
        std::ofstream(path_, std::ios::binary) << whole.substr(0, length);
        EXPECT_EQ(Load(), std::to_string(E_INVALIDARG)) << length;
    }
}

TEST_F(XmlFiles, AFailedSaveLeavesTheOldFile) {
    ASSERT_EQ(SaveXMLToFile(node_, path_), S_OK);
    const std::string before = Load();
    EXPECT_EQ(SaveXMLToFile(CreateTextNode("x"), path_), E_UNEXPECTED);
    XMLNodePtr large = CreateNode("n");
    large->SetValue(std::string(100'000, 'x'));
    // Past the limit the system sends SIGXFSZ, which would end the process. Ignored, it lets the
    // write fail with an error instead.
    auto old = std::signal(SIGXFSZ, SIG_IGN);
    rlimit usual{}, small{};
    getrlimit(RLIMIT_FSIZE, &usual);
    // Only the soft limit falls to 4096 bytes, far below the 100,000 of the text. The hard one
    // stays, so that the limit can be raised again below.
    small = {4096, usual.rlim_max};
    setrlimit(RLIMIT_FSIZE, &small);
    HRESULT hr = SaveXMLToFile(large, path_);
    setrlimit(RLIMIT_FSIZE, &usual);
    std::signal(SIGXFSZ, old);
    EXPECT_TRUE(FAILED(hr));
    EXPECT_EQ(Load(), before);
    EXPECT_TRUE(FAILED(SaveXMLToFile(node_, folder_ / "no" / "such")));
}

}    // namespace
}    // namespace nolvaret
