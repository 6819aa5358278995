// Documents of the playout format in the list's own form.
#include <gtest/gtest.h>

#include "playlist/PlayoutDocument.h"
#include "proptree/XmlReader.h"
#include "proptree/XmlWriter.h"

using namespace nolvaret;

namespace {

// The parse result goes into an EXPECT, as a function that returns a value can't use ASSERT; a
// malformed text is reported and the node is returned all the same.
XMLParse::XMLNodePtr Parse(const std::string& xml) {
    XMLParse::XMLNodePtr node = XMLParse::CreateNode("document");
    EXPECT_EQ(ParseText(node, xml), S_OK);
    return node;
}

XMLParse::XMLNodePtr Convert(const std::string& files) {
    return LoadPlayoutDocument(Parse("<vellplayout><files>" + files + "</files></vellplayout>"));
}

}    // namespace

TEST(PlayoutDocument, BecomesAList) {
    const std::string end = "<item>End-List</item>";
    // The texts in "files" stand between the files tags of a document, those in "want" are the
    // children of the converted list. In the ADS case the name is found as "ads", whatever its
    // case, behind the first end mark. The break then becomes file b, keeps its own out='2' and
    // gets break_pos='5.0', while its path='c' is dropped. In the last case the sublist names
    // itself, and the inner breaks stay empty.
    const struct {
        std::string files, want;
    } cases[] = {
        {"<FILE path='a' in='1'><video rate='25'/><other/><user-props><t>x</t></user-props></FILE>",
         "<file path='a' in='1'><video rate='25'/><zitem_props><cg><t>x</t></cg></zitem_props></file>"},
        {"<item>loop 1</item><item>LOOP</item><item>DANCE 1</item>", "<command param='1'>loop</command>"},
        {"<file path='a'/><item>\n  STOP\n </item><item>\n  CG  \n</item><item>\n  LOOP 1\n </item><item>\n  "
         "END-LIST\n "
         "</item><file path='b'/>",
         "<file path='a'/><command param='1'>LOOP</command>"},
        {"<item>LOOP  </item>", "<command param=''>LOOP</command>"},
        {"<item>PAUSE-NEXT a=1</item><item>cue-out 2</item>",
         "<command a='1'>pause</command><command param='2'>pause-out</command>"},
        {"<file path='a'><breaks><cg time='3' display='L'/><break sublist='none'/><break/></breaks></file>" + end +
             "<file path='b'/>",
         "<file path='a'><breaks><command display='L' break_pos='3.0'>cg</command></breaks></file>"},
        {"<file path='a'><breaks><break sublist='ADS' time='5' out='2' path='c'/></breaks></file>" + end +
             "<list>ads</list><file path='b'/>" + end + "<file path='c'/>",
         "<file path='a'><breaks><file path='b' out='2' break_pos='5.0'/></breaks></file>"},
        {"<file path='a'><breaks><break sublist='s' time='5' name='x'/></breaks></file>" + end +
             "<item>s</item><item>PAUSE 2.5</item><item>PAUSE time=2.5</item>",
         "<file path='a'><breaks><command param='2.5' break_pos='5.0'>pause</command>"
         "<command time='2.5' name='x' break_pos='5.0'>pause</command></breaks></file>"},
        {"<file path='a'><breaks><break sublist='s'/></breaks></file>" + end +
             "<item>s</item><file path='b'><breaks><break sublist='s'/></breaks></file>",
         "<file path='a'><breaks><file path='b' break_pos='0.0'><breaks/></file></breaks></file>"},
    };
    // Both sides go through the same parser or tree and the same writer, so the layout and the
    // quotes of the literals don't count.
    for (const auto& c : cases)
        EXPECT_EQ(SaveToString(Convert(c.files)), SaveToString(Parse("<z-props>" + c.want + "</z-props>"))) << c.files;

    // The first has no files node around its file, the second has another root. Such a document
    // comes back as the very same node, not as a copy.
    for (const char* other : {"<vellplayout><file path='a'/></vellplayout>", "<list><files/></list>"}) {
        const XMLParse::XMLNodePtr document = Parse(other);
        EXPECT_EQ(LoadPlayoutDocument(document), document);
    }
}

// Each level names the next one twice, so a full expansion would have 2^40 entries, about 10^12.
// The test passes only if the conversion stops long before that.
TEST(PlayoutDocument, EndsWhenSublistsMultiply) {
    std::string files;
    for (int level = 0; level < 40; ++level) {
        const std::string next = "<break sublist='s" + std::to_string(level + 1) + "'/>";
        files += "<item>s" + std::to_string(level) + "</item><file path='a'><breaks>" + next + next +
                 "</breaks></file><item>END-LIST</item>";
    }
    // Just what stands before the first END-LIST is the list itself: the item "s0", which is no
    // command and is dropped like DANCE 1, and one file.
    EXPECT_EQ(Convert(files)->GetChildCount(), 1);
}
