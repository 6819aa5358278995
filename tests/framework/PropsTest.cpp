/*
 * Exercises the calls by which clients read, write, remove, list and describe an object's
 * properties, which are kept as a tree of nodes and attributes. The test object notes each write
 * its hook hears and can hand out other objects as peers, so a test sees both where a name went
 * and under what name it arrived. The first tests use an object without routing, the route tests
 * give it a table of names that peers answer. The last one reads, lists and replaces from several
 * threads, which have to be joined before the object goes.
 */
#include <gmock/gmock.h>
#include <nolvaret/BStr.h>
#include <unistd.h>

#include <atomic>
#include <map>
#include <thread>

#include "framework/IZPropsImpl.h"
#include "proptree/Option.h"
#include "proptree/Schema.h"

namespace nolvaret {
namespace {

using testing::ElementsAre;
using Set = std::pair<std::string, std::string>;

// An object with properties, and with whatever others a test gives it.
class Player final : public ComObject<Player, IZPropsImpl> {
public:
    using Exposes = Interfaces<IZProps>;
    explicit Player(const PropsRouting* routing = nullptr) {
        if (routing) InitProps(*routing);
    }

    // Folds result and value into one text. A value that is there but empty gives "", which
    // differs from "(none)" for S_FALSE and "(failed)" for any other code.
    std::string Get(std::string_view name) {
        BStr value;
        HRESULT hr = PropsGet(BStr(name), value.Put());
        return hr == S_OK ? value.Utf8() : hr == S_FALSE ? "(none)" : "(failed)";
    }
    HRESULT Put(std::string_view name, std::string_view value) { return PropsSet(BStr(name), BStr(value)); }
    HRESULT Remove(std::string_view name) { return PropsRemove(BStr(name)); }

    std::map<PropsPeer, ComPtr<Player>> peers;
    std::vector<Set> changes;
    // What the hook answers to each write. PropsSet hands it on to the client, so a test can tell
    // a refusal by the owner from other failures.
    HRESULT answer = S_OK;

private:
    // The map gives a null pointer for a peer that no test has set, and then the name is the
    // object's own.
    ComPtr<IUnknown> GetPropsRedirect(PropsPeer peer) override { return peers[peer]; }
    HRESULT OnPropsSet(std::string_view path, std::string_view value) override {
        changes.emplace_back(path, value);
        return answer;
    }
};

class Props : public testing::Test {
protected:
    ComPtr<Player> player = MakeObject<Player>();
};

TEST_F(Props, ValuesAreFoundAsAttributesThenAsNodes) {
    EXPECT_EQ(player->Get("a"), "(none)");
    EXPECT_EQ(player->PropsGet(u"a", nullptr), E_POINTER);
    player->Put("a", "1");
    player->Put("x::y", "2");
    EXPECT_EQ(player->Get("x::y"), "2");
    // A node without text of its own reads as its attributes, each with a blank before it.
    EXPECT_EQ(player->Get("x"), " y='2'");
    EXPECT_EQ(player->Get(""), "<z-props a='1'>\r\n\t<x y='2'/>\r\n</z-props>");

    // The attribute makes room for a node of its name.
    player->Put("a::b", "3");
    EXPECT_EQ(player->Get("a"), "1");
    EXPECT_EQ(player->Get("a::b"), "3");
    EXPECT_FALSE(NodeAttributeExists(player->Tree().GetPropsNode(), "a"));
    // The node a exists now, so this write changes its text and makes no new attribute beside it.
    player->Put("a", "4");
    EXPECT_EQ(player->Tree().GetPropsNode("a")->GetValueText(), "4");
}

TEST_F(Props, TheOwnerHearsOfEveryWriteAndAnswersForIt) {
    player->Put("a", "1");
    player->Put("", "b=2");
    player->answer = Z_E_BUSY;
    // The value is the same as before, yet the hook is called again and its answer is what the
    // client gets.
    EXPECT_EQ(player->Put("a", "1"), Z_E_BUSY);
    // Neither of these two reaches the hook: an empty text for the whole tree is refused before
    // it, and a removal is no write. So the list below has just three entries.
    player->Put("", "");
    player->Remove("a");
    EXPECT_THAT(player->changes, ElementsAre(Set("a", "1"), Set("", "b=2"), Set("a", "1")));
}

TEST_F(Props, AWholeTreeIsTakenOrLeft) {
    Bound<std::string> bound(player->Tree(), Undeclared<std::string>{"object::mode", "default"});
    player->Put("a", "old");
    // The rows run on one tree, each starting from what the row above left. "a=1 <" begins well
    // and still leaves a='old', so a refused text changes nothing. A list of attributes is merged
    // into the tree, as c and b::x come to stand beside a, while an element such as <all d='1'/>
    // takes the place of the whole tree. A null tree means the result isn't compared.
    struct {
        const char* text;
        HRESULT want;
        const char* tree;
    } cases[] = {
        {"", E_INVALIDARG, "<z-props a='old'/>"},
        {"a=1 <", E_INVALIDARG, "<z-props a='old'/>"},
        {"a=b <!-- c -->", E_INVALIDARG, "<z-props a='old'/>"},
        {" = ", E_FAIL, "<z-props a='old'/>"},
        {"b::x='two words' c=\"<\"", S_OK, "<z-props a='old' c='<'>\r\n\t<b x='two words'/>\r\n</z-props>"},
        {"<plain/>", S_OK, nullptr},    // no "=": a text like any other
        {"<all d='1'/>", S_OK, "<all d='1'/>"},
    };
    for (auto& c : cases) {
        EXPECT_EQ(player->Put("", c.text), c.want) << c.text;
        if (c.tree) {
            EXPECT_EQ(player->Get(""), c.tree) << c.text;
        }
    }
    player->Put("object::mode", "new");    // what the object bound before is still what clients set
    EXPECT_EQ(bound.Get(), "new");
}

TEST_F(Props, RemovingTakesTheAttributeBeforeTheNode) {
    // The name x stands for both an attribute of the root and a node, so the calls below can show
    // which goes first.
    player->Put("", "<all x='1' a='2'><x y='3'/><z/></all>");
    EXPECT_EQ(player->Remove("x"), S_OK);
    EXPECT_EQ(player->Get("x::y"), "3");
    // The attribute went with the first call, so the second takes the node with its y, and the
    // third finds nothing and fails.
    EXPECT_EQ(player->Remove("x"), S_OK);
    EXPECT_EQ(player->Remove("x"), E_INVALIDARG);
    EXPECT_EQ(player->Remove(""), E_INVALIDARG);
    // Takes the remaining node z and leaves the attribute a. Its counterpart below takes
    // attributes only. Both names are known in any case.
    EXPECT_EQ(player->Remove("_ALL_nodes_"), S_OK);
    EXPECT_EQ(player->Get(""), "<all a='2'/>");
    EXPECT_EQ(player->Remove("_all_props_"), S_OK);
    EXPECT_EQ(player->Get(""), "<all/>");
}

TEST_F(Props, TheProcessAnswersForEveryObject) {
    // The write doesn't hide the answer of the process: the name is read from there even after the
    // object was given a value for it.
    player->Put("_process_pid_", "mine");
    EXPECT_EQ(player->Get("_PROCESS_pid_"), std::to_string(getpid()));
    EXPECT_THAT(player->Get("_process_name_"), testing::EndsWith("/test_framework"));
    EXPECT_EQ(player->Get("DLL-PATH"), player->Get("_process_name_"));    // the tests have no module
    EXPECT_THAT(player->Get("dll-version"), testing::MatchesRegex("[0-9]+\\.[0-9]+\\.[0-9]+\\.0"));
    // The dots leave the characters of month, day and year open, so a day padded with a blank
    // matches too.
    EXPECT_THAT(player->Get("dll-date"), testing::MatchesRegex("... .. 20.. ..:..:.."));
}

TEST_F(Props, ListsGiveDescribedNamesThenAttributesThenNodes) {
    player->Put("",
                "<z p='1'><plain a='1' b='2'><x>text</x><y/></plain>"
                "<told a='1' b='2'><attributes_info><c/><a/></attributes_info><n/></told></z>");
    // Reads a node's whole list and, for each node it is used on, also checks that the index just
    // past the end and -1 are refused. An entry whose value stays null is written without "=".
    auto list = [&](std::string_view node) {
        std::vector<std::string> entries;
        int32_t count = 0;
        EXPECT_EQ(player->PropsGetCount(BStr(node), &count), S_OK);
        for (int32_t i = 0; i < count; ++i) {
            BStr name, value;
            // Neither 0 nor 1, so a call that forgot to set it would turn an attribute into a
            // "node" entry and fail the comparison.
            int32_t isNode = 7;
            EXPECT_EQ(player->PropsGetByIndex(BStr(node), i, name.Put(), value.Put(), &isNode), S_OK);
            entries.push_back((isNode ? "node " : "") + name.Utf8() + (value ? "=" + value.Utf8() : ""));
        }
        EXPECT_EQ(player->PropsGetByIndex(BStr(node), count, nullptr, nullptr, nullptr), Z_E_INDEX);
        EXPECT_EQ(player->PropsGetByIndex(BStr(node), -1, nullptr, nullptr, nullptr), Z_E_INDEX);
        return entries;
    };
    EXPECT_THAT(list(""), ElementsAre("p=1", "node plain", "node told"));
    // Only x has text, so only x shows a value among the nodes. In the list before, plain and told
    // show none although they have attributes and children.
    EXPECT_THAT(list("plain"), ElementsAre("a=1", "b=2", "node x=text", "node y"));
    // The described names come first in the order of their description: c without a value, since
    // no such attribute is stored, then a with its own. b isn't described and follows, and
    // attributes_info itself isn't listed.
    EXPECT_THAT(list("told"), ElementsAre("c", "a=1", "b=2", "node n"));

    // Two nodes read by turns don't mix.
    BStr name;
    player->PropsGetByIndex(u"plain", 0, name.Put(), nullptr, nullptr);
    EXPECT_EQ(name.Utf8(), "a");
    // The same index on another node must start from that node's entries, even if the list of the
    // node read last is still at hand.
    player->PropsGetByIndex(u"told", 0, name.Put(), nullptr, nullptr);
    EXPECT_EQ(name.Utf8(), "c");

    int32_t count = 0;
    EXPECT_EQ(player->PropsGetCount(u"none", &count), E_INVALIDARG);
    EXPECT_EQ(player->PropsGetCount(u"", nullptr), E_POINTER);
    EXPECT_EQ(player->PropsGetByIndex(u"none", 0, nullptr, nullptr, nullptr), E_INVALIDARG);
}

TEST_F(Props, DescribedOptionsOfTheRootHaveAListOfTheirOwn) {
    DescribeOption(player->Tree().GetPropsNode(), "mode", {"auto", "on"});
    player->Put("mode", "on");
    BStr name, value;
    int32_t isNode = 7;
    // The name stands for the described options of the root, with the values stored now, and is
    // known in any case.
    EXPECT_EQ(player->PropsGetByIndex(u"_INFO_", 0, name.Put(), value.Put(), &isNode), S_OK);
    EXPECT_EQ(name.Utf8() + "=" + value.Utf8(), "mode=on");
    EXPECT_EQ(isNode, 0);
    // Past the end this list answers E_INVALIDARG, unlike the list of a node, which answers
    // Z_E_INDEX.
    EXPECT_EQ(player->PropsGetByIndex(u"_info_", 1, name.Put(), value.Put(), &isNode), E_INVALIDARG);
}

TEST_F(Props, AnOptionIsAListOfChoices) {
    // Choices come from three forms: values split at "|" for mode, values split at blanks and
    // commas for listed, and child nodes for speed. The comma and blank in "on, off" count as one
    // gap, so listed has three choices and no empty one. The attribute free has no description and
    // so has none, which is no failure.
    player->Put("",
                "<z mode='On' free='1'><attributes_info>"
                "<mode values='auto|on|off' default='auto'>What it does<on>Always</on></mode>"
                "<listed values='auto on, off'/><speed><fast>Quick</fast><slow/></speed>"
                "</attributes_info></z>");
    auto count = [&](const char16_t* name) {
        int32_t count = -1;
        EXPECT_EQ(player->PropsOptionGetCount(name, &count), S_OK);
        return count;
    };
    EXPECT_EQ(count(u"mode"), 3);
    EXPECT_EQ(count(u"listed"), 3);
    EXPECT_EQ(count(u"speed"), 2);
    EXPECT_EQ(count(u"free"), 0);

    BStr value, help;
    int32_t index = 7;
    EXPECT_EQ(player->PropsOptionGet(u"mode", &index, value.Put(), help.Put()), S_OK);
    EXPECT_EQ(index, -1);    // "On" is none of them, as it is stored
    EXPECT_EQ(value.Utf8(), "On");
    // Index 1 of auto, on, off is stored as the word "on" and goes through the same hook as any
    // write by name.
    EXPECT_EQ(player->PropsOptionSetByIndex(u"mode", 1), S_OK);
    EXPECT_EQ(player->changes.back(), Set("mode", "on"));
    EXPECT_EQ(player->PropsOptionGet(u"mode", &index, value.Put(), help.Put()), S_OK);
    EXPECT_EQ(index, 1);
    // The help is that of the chosen value, taken from the child node on, and not the help of the
    // option, "What it does".
    EXPECT_EQ(help.Utf8(), "Always");
    EXPECT_EQ(player->PropsOptionGetByIndex(u"mode", 2, value.Put(), nullptr), S_OK);
    EXPECT_EQ(value.Utf8(), "off");
    for (int32_t wrong : {-1, 3}) {
        EXPECT_EQ(player->PropsOptionSetByIndex(u"mode", wrong), Z_E_INDEX);
        EXPECT_EQ(player->PropsOptionGetByIndex(u"mode", wrong, nullptr, nullptr), Z_E_INDEX);
    }
    // speed has two choices but no stored value, which gives S_FALSE and no index.
    EXPECT_EQ(player->PropsOptionGet(u"speed", &index, nullptr, nullptr), S_FALSE);
    EXPECT_EQ(index, -1);

    // Takes the type as a plain number, so that a number outside the known types, such as 7 below,
    // can be tried as well.
    auto info = [&](const char16_t* name, int type) {
        BStr text;
        HRESULT hr = player->PropsInfoGet(name, static_cast<eZInfoType>(type), text.Put());
        return hr == S_OK ? text.Utf8() : hr == S_FALSE ? "(none)" : "(failed)";
    };
    EXPECT_EQ(info(u"mode", eZIT_Help), "What it does");
    EXPECT_EQ(info(u"mode", eZIT_Default), "auto");
    EXPECT_EQ(info(u"mode", eZIT_Min), "(none)");
    // Made from the names of the child nodes, with a "|" after each one, the last included.
    EXPECT_EQ(info(u"speed", eZIT_Values), "fast|slow|");
    EXPECT_EQ(info(u"free", eZIT_Type), "(none)");
    EXPECT_EQ(info(u"mode", 7), "(failed)");
    EXPECT_EQ(info(u"", eZIT_Help), "(failed)");
}

// ---- Names that other objects answer ----

struct Route {
    const PropsRouting& routing;
    PropsPeer peer;
    const char* name;
    const char* seen;    // what the peer is asked for; null: it stays here
    // False where writes and removals go to the peer while reads still give the object's own
    // value.
    bool alsoGet = true;
};

TEST(PropsRoutes, EachNameGoesToWhoeverAnswersIt) {
    // The leading words match in any case but only as whole names: "loop" goes to the peer and
    // "loops" stays. What is cut off depends on the rule: "file::stat::x" loses "file::",
    // "FILE::FFM::x" keeps the colons as "::x", and "loop" arrives unchanged.
    const Route cases[] = {
        {kFileProps, PropsPeer::Reader, "file::stat::x", "stat::x"},
        {kFileProps, PropsPeer::Reader, "FILE::FFM::x", "::x"},
        {kFileProps, PropsPeer::Reader, "file::info::x", nullptr},
        {kFileProps, PropsPeer::Preview, "Preview::x", "x"},
        {kFileProps, PropsPeer::Preview, "previews", nullptr},
        {kItemProps, PropsPeer::Inner, "loop", "loop"},
        {kItemProps, PropsPeer::Inner, "loops", nullptr},
        {kItemProps, PropsPeer::Inner, "file::info::x", "file::info::x"},
        {kItemProps, PropsPeer::Inner, "file", "file", false},
        {kItemProps, PropsPeer::Inner, "in", nullptr},
        {kPlaylistProps, PropsPeer::CurrentItem, "current::file::x", "file::x"},
        {kPlaylistProps, PropsPeer::CurrentItem, "object::current::x", "x"},
        {kPlaylistProps, PropsPeer::NextItem, "next::x", "x"},
        {kPlaylistProps, PropsPeer::BackgroundItem, "Object::Background::x", "x"},
        {kPlaylistProps, PropsPeer::CurrentItem, "current", nullptr},
    };
    for (auto& c : cases) {
        auto player = MakeObject<Player>(&c.routing), peer = MakeObject<Player>();
        // This value stays in the object after the peer is set, so a later read that gives
        // "before" was answered here and one that gives "now" was answered by the peer.
        player->Put(c.name, "before");    // without a peer the name is the object's own
        EXPECT_EQ(player->Get(c.name), "before") << c.name;
        player->peers[c.peer] = peer;
        player->Put(c.name, "now");
        if (!c.seen) {
            EXPECT_TRUE(peer->changes.empty()) << c.name;
            continue;
        }
        EXPECT_THAT(peer->changes, ElementsAre(Set(c.seen, "now"))) << c.name;
        EXPECT_EQ(player->Get(c.name), c.alsoGet ? "now" : "before") << c.name;
        // A refused write comes back with the peer's own code, while a failed removal comes back
        // as S_FALSE. The first removal still finds the value that was written as "now", and the
        // second finds nothing there.
        peer->answer = Z_E_BUSY;
        EXPECT_EQ(player->Put(c.name, "now"), Z_E_BUSY) << c.name;
        EXPECT_EQ(player->Remove(c.name), S_OK) << c.name;
        EXPECT_EQ(player->Remove(c.name), S_FALSE) << c.name;    // a failure there
    }
}

TEST(PropsRoutes, LiveValuesAreReadWhereTheyAre) {
    auto file = MakeObject<Player>(&kFileProps), reader = MakeObject<Player>(), preview = MakeObject<Player>();
    // Stored while the object has no peers, so these stay its own values whatever the routes say
    // later.
    file->Put("file::info::cc_type", "stored");
    file->Put("file::info::name", "clip");
    file->Put("preview.type", "stored");
    file->peers = {{PropsPeer::Reader, reader}, {PropsPeer::Preview, preview}};
    reader->Put("info::cc_type", "live");
    preview->Put("preview.type", "window");
    // The reader is asked for info::cc_type, without the leading "file::", and its value wins over
    // the stored one.
    EXPECT_EQ(file->Get("file::info::cc_type"), "live");
    // This check does look at the case: with capitals the name isn't taken for a live one and the
    // stored value is given.
    EXPECT_EQ(file->Get("FILE::info::cc_type"), "stored");
    EXPECT_EQ(file->Get("preview.type"), "window");

    BStr name, value;
    EXPECT_EQ(file->PropsGetByIndex(u"file::info", 0, name.Put(), value.Put(), nullptr), S_OK);
    // The entry comes from the object's own list, but its value is the live one. The entry after
    // it has no live value and keeps what was stored.
    EXPECT_EQ(name.Utf8() + "=" + value.Utf8(), "cc_type=live");
    EXPECT_EQ(file->PropsGetByIndex(u"file::info", 1, name.Put(), value.Put(), nullptr), S_OK);
    EXPECT_EQ(name.Utf8() + "=" + value.Utf8(), "name=clip");
    // An index that isn't there gives E_UNEXPECTED for this node, and not the Z_E_INDEX of an
    // object's own list.
    EXPECT_EQ(file->PropsGetByIndex(u"preview", 5, name.Put(), value.Put(), nullptr), E_UNEXPECTED);
}

TEST(PropsRoutes, NamesGoOnFromObjectToObject) {
    auto list = MakeObject<Player>(&kPlaylistProps), item = MakeObject<Player>(&kItemProps);
    auto file = MakeObject<Player>(&kFileProps);
    list->peers[PropsPeer::CurrentItem] = item;
    item->peers[PropsPeer::Inner] = file;
    file->Put("file::info::width", "1920");
    // The list cuts off "current::" and asks the item, which passes "file::info::width" on whole,
    // and the file finds it in its own tree.
    EXPECT_EQ(list->Get("current::file::info::width"), "1920");
    item->Tree().GetPropsNode("audio");    // an item has it to show where its file's options are
    item->Put("audio", "0");
    EXPECT_EQ(item->Get("audio"), "0");
}

TEST(PropsThreads, ClientsReadListAndReplaceAtOnce) {
    auto player = MakeObject<Player>();
    // Declared before the threads and used by only one of them. It writes to the same tree that
    // the loop below keeps replacing.
    Bound<int32_t> frames(player->Tree(), Undeclared<int32_t>{"stat::frames"});
    std::atomic<bool> stop{false};
    std::thread frameThread([&] {
        for (int32_t i = 0; !stop; ++i) frames.Set(i);
    });
    std::thread lister([&] {
        while (!stop) {
            int32_t count = 0;
            player->PropsGetCount(u"object", &count);
            // The tree may be replaced between the count and these reads, so an index can be out
            // of date. The results aren't checked for that reason; what counts is that the calls
            // get through.
            for (int32_t i = 0; i < count; ++i) {
                BStr name, value;
                player->PropsGetByIndex(u"object", i, name.Put(), value.Put(), nullptr);
            }
        }
    });
    for (int i = 0; i < 300; ++i) {
        std::string text = std::to_string(i);
        // Only this thread replaces the tree, so the read that follows must give this round's
        // number, in both attributes. The checks don't return on failure, because leaving with the
        // threads unjoined would end the program.
        EXPECT_EQ(player->Put("", "<z><object a='" + text + "' b='" + text + "'/></z>"), S_OK);
        EXPECT_EQ(player->Get("object"), " a='" + text + "' b='" + text + "'");
    }
    // Both loops watch this flag. The joins must come before frames and player are destroyed, as
    // the threads use them until then.
    stop = true;
    frameThread.join();
    lister.join();
}

}    // namespace
}    // namespace nolvaret
