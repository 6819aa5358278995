// Keeps docs/reference.md in step with the options that a new list, item and file object have.
#include <gtest/gtest.h>
#include <nolvaret/nolvaret.h>

#include <algorithm>
#include <cctype>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <map>
#include <regex>
#include <set>
#include <sstream>
#include <string>
#include <string_view>
#include <vector>

namespace nolvaret {
namespace {

using Options = std::map<std::string, std::string>;    // path and value

// Empty for a line that is no row of a table.
std::vector<std::string> CellsOf(const std::string& line) {
    std::vector<std::string> cells;
    if (!line.starts_with('|')) return cells;
    std::istringstream row(line.substr(1));
    for (std::string cell; std::getline(row, cell, '|');) {
        cell.erase(0, cell.find_first_not_of(' '));
        cell.erase(cell.find_last_not_of(' ') + 1);
        cells.push_back(cell);
    }
    return cells;
}

std::string WithoutQuotes(const std::string& cell) { return cell.substr(1, cell.size() - 2); }

// From all tables that begin with the column "option" and have one for this kind of object. There `value` and "empty"
// say that a new object has the option; any other text says that it hasn't.
Options ReadPage(std::string_view kind) {
    std::ifstream page(REFERENCE_PAGE);
    EXPECT_TRUE(page) << REFERENCE_PAGE;
    Options options;
    size_t column = 0;    // 0: not in such a table
    for (std::string line; std::getline(page, line);) {
        const std::vector<std::string> cells = CellsOf(line);
        if (cells.size() <= column) {
            column = 0;
        } else if (cells[0] == "option") {
            const auto found = std::find(cells.begin(), cells.end(), kind);
            column = found == cells.end() ? 0 : static_cast<size_t>(found - cells.begin());
        } else if (const std::string& cell = cells[column]; column > 0 && (cell == "empty" || cell.starts_with('`'))) {
            const bool isNew =
                options.emplace(WithoutQuotes(cells[0]), cell == "empty" ? "" : WithoutQuotes(cell)).second;
            EXPECT_TRUE(isNew) << cells[0] << " stands twice on the page";
        }
    }
    return options;
}

void Collect(IZProps& object, const std::string& node, const std::set<std::string>& skipped, Options* options) {
    int32_t count = 0;
    ASSERT_EQ(object.PropsGetCount(BStr(node), &count), S_OK) << node;
    for (int32_t index = 0; index < count; ++index) {
        BStr name, value;
        int32_t isNode = 0;
        ASSERT_EQ(object.PropsGetByIndex(BStr(node), index, name.Put(), value.Put(), &isNode), S_OK) << node << index;
        const std::string path = node.empty() ? name.Utf8() : node + "::" + name.Utf8();
        if (skipped.contains(path)) continue;
        if (isNode)
            Collect(object, path, skipped, options);
        else
            (*options)[path] = value.Utf8();
    }
}

void ExpectInStep(std::string_view kind, IUnknown* object, const std::set<std::string>& skipped = {}) {
    SCOPED_TRACE(kind);
    Options declared, told = ReadPage(kind);
    Collect(*QueryFor<IZProps>(object).Get(), "", skipped, &declared);
    EXPECT_FALSE(declared.empty());
    for (const auto& [path, value] : declared) {
        if (const auto row = told.extract(path))
            EXPECT_EQ(row.mapped(), value) << path << " has another default than the page says";
        else
            ADD_FAILURE() << "the page lacks " << path << " with the default '" << value << "'";
    }
    for (const auto& [path, value] : told) ADD_FAILURE() << "a new object lacks " << path << ", which the page has";
}

TEST(Reference, NamesEveryDeclaredOptionWithItsDefault) {
    std::filesystem::remove(std::getenv("NOLVARET_SETTINGS"));    // with the longer limits that other tests have
    ComPtr<IZPlaylist> list;
    ASSERT_EQ(CoCreateInstance(CLSID_ZPlaylist, nullptr, 0, IID_IZPlaylist, list.PutVoid()), S_OK);
    ExpectInStep("list", list.Get());

    // The first two items are opened at once, and then hold what was found in their media too.
    ASSERT_EQ(list.As<IZProps>()->PropsSet(u"object::file.check_at_add", u"false"), S_OK);
    ComPtr<IZItem> item;
    for (int i = 0; i < 3; ++i) ASSERT_EQ(list->PlaylistAdd(nullptr, u"black", nullptr, nullptr, item.Put()), S_OK);
    ExpectInStep("item", item.Get(), {"file", "device", "object", "audio"});    // those are its file object's

    ComPtr<IUnknown> file;
    ASSERT_EQ(item->ItemInnerGet(file.Put()), S_OK);
    ExpectInStep("file", file.Get(), {"stat"});
    list.As<IZObject>()->ObjectClose();
}

std::string ReadText(const std::filesystem::path& path) {
    std::ifstream file(path);
    EXPECT_TRUE(file) << path;
    return {std::istreambuf_iterator<char>(file), {}};
}

// Both ways: what the engine's code fires, and what the tables tell.
TEST(Reference, NamesEveryEvent) {
    const std::filesystem::path page = REFERENCE_PAGE;
    std::set<std::string> fired, told;
    // The name is the first or second argument, or one of two texts there.
    const std::regex call(R"re(Fire(?:List|File|Own)?Event\((?:[^;{",]*,)?[^;{",]*"([\w-]+)"(?: : "([\w-]+)")?)re");
    for (const auto& entry :
         std::filesystem::recursive_directory_iterator(page.parent_path().parent_path() / "engine")) {
        if (entry.path().extension() != ".cpp") continue;
        const std::string code = ReadText(entry.path());
        for (std::sregex_iterator found(code.begin(), code.end(), call), end; found != end; ++found)
            for (const int name : {1, 2})
                if ((*found)[name].matched) fired.insert(found->str(name));
    }
    std::ifstream lines(page);
    bool isTable = false;
    for (std::string line; std::getline(lines, line);) {
        const std::vector<std::string> cells = CellsOf(line);
        isTable = !cells.empty() && (isTable || cells[0] == "event");
        if (isTable && cells[0].starts_with('`')) told.insert(WithoutQuotes(cells[0]));
    }
    told.insert("command-execute");    // stands in the column "channel"
    EXPECT_EQ(fired, told);
}

// So all of it is compiled, and run by a test.
TEST(Reference, ItsCodeStandsInTheExamples) {
    const std::filesystem::path page = REFERENCE_PAGE, project = page.parent_path().parent_path();
    std::string examples;
    for (const auto& entry : std::filesystem::directory_iterator(project / "examples"))
        if (entry.path().extension() == ".cpp") examples += ReadText(entry.path());
    int blocks = 0;
    for (const auto& path : {page, project / "docs/guide.md", project / "README.md"}) {
        const std::string text = ReadText(path);
        const std::string begin = "```cpp\n";
        for (size_t at = 0; (at = text.find(begin, at)) != text.npos; ++blocks) {
            at += begin.size();
            const std::string code = text.substr(at, text.find("```", at) - at);
            EXPECT_NE(examples.find(code), examples.npos) << path << " has code of its own:\n" << code;
        }
    }
    EXPECT_GE(blocks, 20);
}

// The headings of a page, as links name them.
std::set<std::string> AnchorsOf(const std::filesystem::path& page) {
    std::set<std::string> anchors;
    std::istringstream text(ReadText(page));
    for (std::string line; std::getline(text, line);) {
        if (!line.starts_with('#')) continue;
        std::string anchor;
        for (const char c : line.substr(line.find(' ') + 1))
            if (std::isalnum(static_cast<unsigned char>(c)) || c == '-' || c == ' ')
                anchor += c == ' ' ? '-' : static_cast<char>(std::tolower(c));
        anchors.insert(anchor);
    }
    return anchors;
}

TEST(Reference, LinksLeadToHeadings) {
    const std::filesystem::path docs = std::filesystem::path(REFERENCE_PAGE).parent_path();
    const std::regex link(R"re(\]\(([^)#:]*)#([^)]+)\))re");
    for (const auto& page : {docs / "reference.md", docs / "guide.md", docs / "threads.md"}) {
        const std::string text = ReadText(page);
        for (std::sregex_iterator found(text.begin(), text.end(), link), end; found != end; ++found) {
            const std::string file = found->str(1);
            EXPECT_TRUE(AnchorsOf(file.empty() ? page : docs / file).contains(found->str(2))) << page << found->str();
        }
    }
}

}    // namespace
}    // namespace nolvaret
