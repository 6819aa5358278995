/*
 * Checks how an object's state goes as XML into files and strings and back, and how an object's
 * default options are merged with stored settings. The persistence calls of Player end in its two
 * private hooks, which copy its one node and note the base path and parameters they were given.
 * The fixtures put their files under the temporary directory, with the process number in the name,
 * and remove them afterwards. Stored points the user's settings at such a file through the
 * environment before an option is read.
 */
#include <gmock/gmock.h>
#include <nolvaret/BStr.h>
#include <sys/resource.h>
#include <sys/stat.h>
#include <unistd.h>

#include <csignal>
#include <filesystem>

#include "framework/IZPersistImpl.h"
#include "framework/StoredOptions.h"
#include "platform/system/File.h"
#include "platform/system/Settings.h"
#include "proptree/Merge.h"
#include "proptree/XmlReader.h"
#include "proptree/XmlWriter.h"

namespace nolvaret {
namespace {

using XMLParse::XMLNodePtr;

// An object whose whole state is one node.
class Player final : public ComObject<Player, IZPersistImpl> {
public:
    using Exposes = Interfaces<IZPersist>;

    XMLNodePtr state = XMLParse::CreateNode("state");
    // As long as this reads "(none)" no hook has been called, since a call replaces it by a path
    // or an empty text.
    std::string basePath = "(none)", pathParam;
    HRESULT answer = S_OK;

private:
    // The document is filled before the answer is given, so with a failing answer the caller holds
    // a complete document that it must still not store.
    HRESULT PersistSave_I(const XMLNodePtr& document, const std::string& base, const XMLNodePtr& params) override {
        Note(base, params);
        MergeNodes(state, document, false, eZUT_ClearDest);
        return answer;
    }
    HRESULT PersistLoad_I(const XMLNodePtr& document, const std::string& base, const XMLNodePtr& params) override {
        Note(base, params);
        MergeNodes(document, state, true, eZUT_ClearDest);
        return answer;
    }
    void Note(const std::string& base, const XMLNodePtr& params) {
        basePath = base;
        // The parameters carry the path as an attribute too. A missing one is noted as an empty
        // text.
        pathParam = GetNodeAttribute(params, "path", "");
    }
};

class Folder : public testing::Test {
protected:
    Folder() { std::filesystem::create_directories(folder); }
    ~Folder() override { std::filesystem::remove_all(folder); }
    std::string Text(const std::string& path) {
        std::string text;
        EXPECT_EQ(ReadFile(path, text), S_OK);
        return text;
    }

    // Members are set before the constructor's body runs, so the folder can be made there. The
    // process number keeps test runs side by side apart.
    const std::string folder = testing::TempDir() + "nolvaret-framework-" + std::to_string(getpid());
};

class Documents : public Folder {
protected:
    HRESULT Save(const char* params = nullptr) { return player->PersistSaveToFile(nullptr, BStr(file), BStr(params)); }

    // The name holds a letter outside ASCII, so paths must survive the way through UTF-16 and
    // back.
    const std::string file = folder + "/\xC3\xBC.xml";
    ComPtr<Player> player = MakeObject<Player>(), other = MakeObject<Player>();
};

TEST_F(Documents, WhatIsSavedIsLoaded) {
    // One character takes three bytes in UTF-8, the other four, which makes it a surrogate pair in
    // UTF-16.
    SetNodeAttribute(player->state, "name", "\xE6\x96\x87 \xF0\x9F\x8E\xAC");
    // The root comes back under the document's name, m_config, although the node was made as
    // "state".
    const std::string xml = "<m_config name='\xE6\x96\x87 \xF0\x9F\x8E\xAC'/>";
    for (const char* params : {"", "xml_header=1", "unicode=1", "unicode=true xml_header=true"}) {
        ASSERT_EQ(Save(params), S_OK) << params;
        ASSERT_EQ(other->PersistLoad(nullptr, BStr(file), nullptr), S_OK) << params;
        EXPECT_EQ(SaveToString(other->state), xml) << params;
        EXPECT_EQ(other->basePath, file);
        EXPECT_EQ(other->pathParam, file);
    }
    // This is the file of the last round, in UTF-16 with the low byte first. The length is given
    // because the text contains zero bytes.
    EXPECT_EQ(Text(file).substr(0, 6), std::string("<\0?\0x\0", 6));    // no mark before it
    ASSERT_EQ(Save("xml_header=1"), S_OK);
    EXPECT_EQ(Text(file), "<?xml version=\"1.0\"?>\r\n" + xml);

    BStr text;
    // Without a file, the path among the parameters serves as the base path. A text that is loaded
    // without one has an empty base path.
    EXPECT_EQ(player->PersistSaveToString(nullptr, text.Put(), u"path=/lists/a.xml"), S_OK);
    EXPECT_EQ(player->basePath, "/lists/a.xml");
    EXPECT_EQ(text.Utf8(), xml);
    EXPECT_EQ(other->PersistLoad(nullptr, text, nullptr), S_OK);
    EXPECT_EQ(other->basePath, "");
    EXPECT_EQ(SaveToString(other->state), xml);
}

TEST_F(Documents, WrongArgumentsReachNobody) {
    EXPECT_EQ(player->PersistSaveToFile(nullptr, u"", nullptr), E_INVALIDARG);
    EXPECT_EQ(player->PersistSaveToFile(nullptr, BStr(folder), nullptr), E_ACCESSDENIED);
    EXPECT_EQ(player->PersistSaveToString(nullptr, nullptr, nullptr), E_POINTER);
    EXPECT_EQ(player->PersistLoad(nullptr, nullptr, nullptr), E_INVALIDARG);
    EXPECT_EQ(player->PersistLoad(nullptr, BStr(file), nullptr), E_INVALIDARG);    // no such file: a text without XML
    EXPECT_EQ(player->PersistLoad(nullptr, BStr(folder), nullptr), E_ACCESSDENIED);
    // The hooks were not reached by any of these calls.
    EXPECT_EQ(player->basePath, "(none)");
}

TEST_F(Documents, AFailedSaveLeavesTheOldFile) {
    SetNodeAttribute(player->state, "old", 1);
    ASSERT_EQ(Save(), S_OK);
    const std::string old = Text(file);

    player->answer = Z_E_BUSY;
    // The hook's own error comes back unchanged, and the file is untouched although the document
    // had been filled.
    EXPECT_EQ(Save(), Z_E_BUSY);
    EXPECT_EQ(Text(file), old);

    player->answer = S_OK;
    SetNodeAttribute(player->state, "long", std::string(100'000, 'x'));
    rlimit before;
    getrlimit(RLIMIT_FSIZE, &before);
    // A write beyond the limit raises this signal, which by default would end the process. When it
    // is ignored, the write fails with an error instead.
    auto handler = signal(SIGXFSZ, SIG_IGN);
    // Just the soft limit is lowered, as a process without privileges could not raise the hard one
    // again.
    rlimit small{1000, before.rlim_max};    // as on a full disk
    setrlimit(RLIMIT_FSIZE, &small);
    HRESULT hr = Save();
    // The limit goes back before anything is checked, so that test reports can be written.
    setrlimit(RLIMIT_FSIZE, &before);
    signal(SIGXFSZ, handler);
    EXPECT_EQ(hr, HRESULT_FROM_WIN32(223));
    EXPECT_EQ(Text(file), old);
    EXPECT_EQ(std::distance(std::filesystem::directory_iterator(folder), {}), 1);    // and nothing beside it
}

// ---- Stored options ----

class Stored : public testing::Test {
protected:
    Stored() {
        setenv("NOLVARET_SETTINGS", file.c_str(), 1);
        std::filesystem::remove(file);
    }
    ~Stored() override { std::filesystem::remove(file); }

    // The options of a new object with these defaults.
    std::string Make(const char* defaults, StoredNames names = StoredNames::Attributes) {
        XMLNodePtr node = XMLParse::CreateNode("o");
        XMLParse::ParseText(node, defaults);
        // This works both ways: stored values replace those of the node, and options not yet
        // stored are written with their defaults.
        LoadOptionsFromRegistry(node, kFileKey, names);
        return SaveToString(node, -1);
    }
    // Reads the key afresh at each call. It has to exist by then, as the result is dereferenced.
    static SettingsKey Values() { return *Settings::OfUser().Read(kFileKey); }

    const std::string file = testing::TempDir() + "nolvaret-options-" + std::to_string(getpid()) + ".ini";
};

TEST_F(Stored, EveryOptionIsWrittenAndThenWins) {
    // "1" is stored as a 32-bit number and the hexadecimal form as a 64-bit one. -1, 007 and
    // 2147483648 stay texts.
    Make("<o on='1' below='-1' word='auto' none='' zeros='007' big='0x00000001FFFFFFFF' point.in='2147483648'/>");
    EXPECT_EQ(Values(), (SettingsKey{{"on", 1u},
                                     {"below", "-1"},
                                     {"word", "auto"},
                                     {"none", ""},
                                     {"zeros", "007"},
                                     {"big", uint64_t{0x1FFFFFFFF}},
                                     {"point.in", "2147483648"}}));
    // 4294967295 is 0xFFFFFFFF and is read as the signed -1. The value without a name does not
    // become an option.
    Settings::OfUser().Write(kFileKey, {{"on", 4294967295u}, {"word", "42"}, {"", "unnamed"}});
    // "new" has nothing stored and keeps its default. Stored values that the defaults lack are
    // added behind the others.
    EXPECT_EQ(Make("<o on='1' word='auto' new='2'/>"),
              "<o on='-1' word='42' new='2' below='-1' big='8589934591' none='' point.in='2147483648' zeros='007'/>");
    // The text "42" has been written back as a number.
    EXPECT_EQ(Values()["word"], SettingsValue(42u));

    // If the file is replaced by a new one its inode changes, so the same number means that it was
    // left alone.
    auto inode = [&] {
        struct stat info{};
        stat(file.c_str(), &info);
        return info.st_ino;
    };
    auto before = inode();
    Make("<o on='1' word='auto' new='2'/>");
    EXPECT_EQ(inode(), before);    // nothing had changed
}

TEST_F(Stored, PointsLeadIntoTheTree) {
    Settings::OfUser().Write(kFileKey, {{"MP3", 1u}, {"MP3.Splitter", "mine"}, {"AVI", 1u}, {"TS.a.b", 2u}});
    // "MP3" finds the node mp3 despite the case and sets its text, and "MP3.Splitter" sets an
    // attribute of it. "TS.a.b" makes the nodes TS and a for its attribute b. "AVI" has neither a
    // node nor a point and adds nothing.
    EXPECT_EQ(Make("<o><mp3 Splitter='default'>0</mp3></o>", StoredNames::Paths),
              "<o><mp3 Splitter='mine'>1</mp3><TS><a b='2'/></TS></o>");
    EXPECT_EQ(Values(), (SettingsKey{{"MP3", 1u}, {"MP3.Splitter", "mine"}, {"AVI", 1u}, {"TS.a.b", 2u}}));
}

}    // namespace
}    // namespace nolvaret
