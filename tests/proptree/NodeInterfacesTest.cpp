/*
 * Drives nodes through their interfaces IZNode and IZAttributes and checks both the returned codes
 * and the effects. The fixture holds one fresh node twice, as an object and as an interface
 * pointer, so a change made through one shows in the other. Results land in the shared text_ and
 * number_, so the checks depend on the order of the calls before them. S_FALSE stands for valid
 * calls with nothing to do, such as removing a node that isn't there, while a wrong argument gives
 * an error.
 */
#include <gtest/gtest.h>
#include <nolvaret/BStr.h>

#include "proptree/Node.h"
#include "proptree/XmlReader.h"
#include "proptree/XmlWriter.h"

namespace nolvaret {
namespace {

using namespace XMLParse;

class NodeInterfaces : public testing::Test {
protected:
    // With -1 the text has no line breaks or indentation, unlike that of NodeSave.
    std::string Xml() { return SaveToString(object_, -1); }

    XMLNodePtr object_ = CreateNode("top");
    ComPtr<IZNode> node_ = object_.As<IZNode>();
    BStr text_;
    int32_t number_ = 7;
};

TEST_F(NodeInterfaces, Attributes) {
    EXPECT_EQ(node_->AttributesGetCount(&number_), S_FALSE);
    // Setting by path creates the nodes a and b on the way.
    EXPECT_EQ(node_->AttributesStringSet(u"a::b::x", u"10K"), S_OK);
    EXPECT_EQ(node_->AttributesStringSet(u"", u"1"), E_INVALIDARG);
    EXPECT_EQ(node_->AttributesIntGet(u"a::b::x", &number_), S_OK);
    EXPECT_EQ(number_, 10000);
    EXPECT_EQ(node_->AttributesIntGet(u"missing", &number_), Z_E_NOT_FOUND);
    // A failed read resets the result, so the 10000 from before is gone.
    EXPECT_EQ(number_, 0);
    // The missing pointer is reported ahead of the missing name.
    EXPECT_EQ(node_->AttributesIntGet(u"missing", nullptr), E_POINTER);
    EXPECT_EQ(node_->AttributesStringGet(u"missing", text_.Put()), Z_E_NOT_FOUND);
    EXPECT_FALSE(text_);
    // A number other than 0 is stored as the text "true".
    EXPECT_EQ(node_->AttributesBoolSet(u"flag", 5), S_OK);
    // The node itself has only flag, since x belongs to a::b; that is why index 1 is already out
    // of range. Outputs that aren't wanted may be null.
    EXPECT_EQ(node_->AttributesGetByIndex(0, nullptr, text_.Put()), S_OK);
    EXPECT_EQ(text_.Utf8(), "true");
    EXPECT_EQ(node_->AttributesGetByIndex(1, nullptr, nullptr), Z_E_INDEX);
    EXPECT_EQ(node_->AttributesRemove(u"flag"), S_OK);
    EXPECT_EQ(node_->AttributesRemove(u"flag"), Z_E_NOT_FOUND);
}

TEST_F(NodeInterfaces, TypedValuesAndTheNodesOwnNameAndText) {
    double real = 0;
    EXPECT_EQ(node_->AttributesIntSet(u"count", 3), S_OK);
    EXPECT_EQ(node_->AttributesDoubleSet(u"a::rate", 29.97), S_OK);
    EXPECT_EQ(node_->AttributesDoubleGet(u"a::rate", &real), S_OK);
    EXPECT_EQ(real, 29.97);
    EXPECT_EQ(node_->AttributesBoolGet(u"count", &number_), S_OK);
    // The stored 3 reads as true, which arrives as 1.
    EXPECT_EQ(number_, 1);
    EXPECT_EQ(node_->NodeNameSet(u""), E_INVALIDARG);
    EXPECT_EQ(node_->NodeNameSet(u"other"), S_OK);
    EXPECT_EQ(node_->NodeNameGet(text_.Put()), S_OK);
    EXPECT_EQ(text_.Utf8(), "other");
    EXPECT_EQ(node_->NodeValueSet(u"1 < 2"), S_OK);
    EXPECT_EQ(node_->NodeValueGet(text_.Put()), S_OK);
    EXPECT_EQ(text_.Utf8(), "1 < 2");
    // Only the node's own attributes go: count disappears, while rate in the child a stays.
    EXPECT_EQ(node_->AttributesRemoveAll(), S_OK);
    EXPECT_EQ(Xml(), "<other><a rate='29.97'/>1 &lt; 2</other>");
}

TEST_F(NodeInterfaces, AttributesFromAnotherNode) {
    struct {
        eZUpdateType type;
        const char* wanted;
    } cases[] = {{eZUT_AddNew, "<n a='5' c='7' b='2'/>"},
                 {eZUT_Update, "<n a='1' c='7' b='2'/>"},
                 {eZUT_ClearDest, "<n a='1' b='2'/>"}};
    node_->AttributesMultipleSet(u"a=1 b=2", eZUT_Update);
    for (auto& c : cases) {
        // Attributes given as text must have the same effect as those taken from a node.
        for (bool asList : {false, true}) {
            XMLNodePtr other = CreateNode("n");
            ParseAttributes(other, "a=5 c=7");
            EXPECT_EQ(
                asList ? other->AttributesMultipleSet(u"a=1 b=2", c.type) : other->AttributesSet(node_.Get(), c.type),
                S_OK);
            EXPECT_EQ(SaveToString(other), c.wanted);
        }
    }
    // Taking its own attributes must not clear them first, even with ClearDest.
    EXPECT_EQ(node_->AttributesSet(node_.Get(), eZUT_ClearDest), S_OK);
    EXPECT_EQ(Xml(), "<top a='1' b='2'/>");
    // The name a exists already, so AddNew has nothing to change.
    EXPECT_EQ(node_->AttributesMultipleSet(u"a=3", eZUT_AddNew), S_FALSE);
    EXPECT_EQ(node_->AttributesMultipleSet(nullptr, eZUT_AddNew), E_INVALIDARG);
    ComPtr<IZAttributes> clone;
    EXPECT_EQ(node_->AttributesClone(clone.Put()), S_OK);
    EXPECT_EQ(clone->AttributesSave(text_.Put()), S_OK);
    // A space stands before each attribute, the first included.
    EXPECT_EQ(text_.Utf8(), " a='1' b='2'");
}

TEST_F(NodeInterfaces, Descriptions) {
    node_->NodeParse(u"<top><attributes_info><a default='5'><x/><y/></a></attributes_info><child/></top>", 1);
    EXPECT_EQ(node_->NodeGetCount(&number_), S_OK);
    // The attributes_info node isn't counted, so child has the index 0.
    EXPECT_EQ(number_, 1);
    ComPtr<IZNode> child;
    EXPECT_EQ(node_->NodeGetByIndex(0, text_.Put(), child.Put()), S_OK);
    // The child has no descriptions of its own and must answer with its parent's.
    for (auto& each : {node_, child}) {
        EXPECT_EQ(each->AttributesInfoGet(u"a", eZIT_Values, text_.Put()), S_OK);
        EXPECT_EQ(text_.Utf8(), "x|y|");
        // The attribute is described but not set: the code and the 0 say so, and the text brings
        // the default.
        EXPECT_EQ(each->AttributesHave(u"a", &number_, text_.Put()), S_FALSE);
        EXPECT_EQ(number_, 0);
        EXPECT_EQ(text_.Utf8(), "5");
        EXPECT_EQ(each->AttributesInfoGetCount(&number_), S_OK);
        EXPECT_EQ(number_, 1);
        EXPECT_EQ(each->AttributesInfoGetByIndex(0, text_.Put()), S_OK);
        EXPECT_EQ(text_.Utf8(), "a");
        EXPECT_EQ(each->AttributesInfoGetByIndex(1, text_.Put()), Z_E_INDEX);
    }
    // No information type has the number 7, so the call fails before the null output matters.
    EXPECT_EQ(node_->AttributesInfoGet(u"a", eZInfoType(7), nullptr), E_INVALIDARG);
    EXPECT_EQ(node_->AttributesInfoGet(u"a", eZIT_Min, text_.Put()), S_FALSE);
    EXPECT_EQ(node_->AttributesValuesInfoGet(u"a", u"z", nullptr, text_.Put()), S_FALSE);
    // The value x exists, so asking for an attribute that it lacks succeeds with an empty text.
    EXPECT_EQ(node_->AttributesValuesInfoGet(u"a", u"x", u"missing", text_.Put()), S_OK);
    EXPECT_FALSE(text_);
}

TEST_F(NodeInterfaces, Nodes) {
    ComPtr<IZNode> b, other;
    // The second argument decides whether missing nodes are created.
    EXPECT_EQ(node_->NodeGet(u"a::b", 0, b.Put()), Z_E_NOT_FOUND);
    EXPECT_EQ(node_->NodeGet(u"a::b", 1, b.Put()), S_OK);
    // Adds a second b beside the first instead of returning the one that exists.
    EXPECT_EQ(node_->NodeAdd(u"a::b", u"two", other.Put()), S_OK);
    EXPECT_FALSE(IsSameObject(b.Get(), other.Get()));
    EXPECT_EQ(b->NodePathGet(text_.Put(), nullptr), S_OK);
    EXPECT_EQ(text_.Utf8(), "a::b");
    ComPtr<IZNode> a;
    EXPECT_EQ(b->NodeParentGet(a.Put()), S_OK);
    // Counted from the given ancestor a, the path has only the last name left.
    EXPECT_EQ(b->NodePathGet(text_.Put(), a.Get()), S_OK);
    EXPECT_EQ(text_.Utf8(), "b");
    EXPECT_EQ(node_->NodePathGet(text_.Put(), nullptr), S_OK);
    EXPECT_FALSE(text_);
    EXPECT_EQ(node_->NodeGetByIndex(-1, nullptr, nullptr), Z_E_INDEX);
    EXPECT_EQ(node_->NodeParse(u"<x y='1'><a><b/></a></x>", 0), S_OK);
    // Parsing replaces the attributes and children but here keeps the node's name, top.
    EXPECT_EQ(Xml(), "<top y='1'><a><b/></a></top>");
    // Refused text leaves the node as it was, which the clone below shows.
    EXPECT_EQ(node_->NodeParse(u"a=1 <", 1), E_INVALIDARG);
    EXPECT_EQ(node_->NodeClone(other.Put()), S_OK);
    EXPECT_EQ(other->NodeSave(text_.Put()), S_OK);
    EXPECT_EQ(text_.Utf8(), "<top y='1'>\r\n\t<a>\r\n\t\t<b/>\r\n\t</a>\r\n</top>");
    EXPECT_EQ(node_->NodeRemove(u"a::c"), S_FALSE);
    EXPECT_EQ(node_->NodeRemove(u"a::b"), S_OK);
    EXPECT_EQ(node_->NodeSet(other.Get(), eZUT_Update), E_NOTIMPL);
    // The value is plain text, so its brackets are escaped on saving and make no node.
    EXPECT_EQ(node_->NodeValueSet(u"<b>"), S_OK);
    EXPECT_EQ(Xml(), "<top y='1'><a/>&lt;b&gt;</top>");
    // With 1 the attributes go too, along with the children and the text.
    EXPECT_EQ(node_->NodeRemoveAll(1), S_OK);
    EXPECT_EQ(Xml(), "<top/>");
}

TEST_F(NodeInterfaces, Detach) {
    XMLNodePtr child = object_->CreateChildNode("a", "text");
    child->SetAttributeT("x", 1);
    // A node without a parent has nothing to leave.
    EXPECT_EQ(node_->NodeDetach(), S_FALSE);
    EXPECT_EQ(child->NodeDetach(), S_OK);
    EXPECT_EQ(Xml(), "<top/>");
    // Detaching empties the node as well: its text and its x are gone.
    EXPECT_EQ(SaveToString(child), "<a/>");
    ComPtr<IZNode> parent;
    EXPECT_EQ(child->NodeParentGet(parent.Put()), S_FALSE);
}

}    // namespace
}    // namespace nolvaret
