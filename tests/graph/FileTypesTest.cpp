/*
 * Checks how the table of file types finds the type of a target: by extension, by scheme or device
 * name and, for local files, by their first bytes. The one test first asks an empty table, then
 * stores a user's options, loads the defaults and runs a list of targets through ParseOpenTarget.
 * Real files in a folder named after the process id supply the contents.
 */
#include <gtest/gtest.h>
#include <sys/stat.h>
#include <unistd.h>

#include <filesystem>
#include <fstream>

#include "framework/StoredOptions.h"
#include "graph/CDecodeParser.h"
#include "platform/filters/GraphClasses.h"
#include "platform/system/Settings.h"

namespace nolvaret {
namespace {

TEST(FileTypes, AreKnownByNameSchemeAndBeginning) {
    CDecodeParser table;
    EXPECT_EQ(table.ParseOpenTarget("a.mp4"), nullptr);    // the first file object fills the table

    // What a user stored: another reader, another list of marks, a type of his own.
    Settings::OfUser().Write("Key\\Decode", {{"MKV.Decode", "dshow"}, {"MXF", ".mxf,.op1a"}, {"IMG.Decode", "dshow"}});
    RegisterGraphClasses();
    EXPECT_EQ(table.InitDecoderDefaults("Key"), S_OK);
    EXPECT_EQ(table.InitDecoderDefaults("Key"), S_FALSE);

    const std::filesystem::path folder = std::filesystem::temp_directory_path() / ("types." + std::to_string(getpid()));
    std::filesystem::create_directories(folder);
    // The content is a view so that it can hold zero bytes; as a plain C string the beginning of
    // "program" would have length 0.
    auto file = [&](const char* name, std::string_view content) {
        std::ofstream(folder / name, std::ios::binary) << content;
        return (folder / name).string();
    };
    mkfifo((folder / "pipe").c_str(), 0600);

    using namespace std::string_view_literals;
    // Names and schemes match in either case, beginnings only exactly: "avi" at byte 8 gives no
    // type, nor does a header cut after 11 bytes.
    const struct {
        std::string target;
        const char* type;    // null: none
    } cases[] = {
        {"/x/a.MP4?x=1", "MP4"},
        {"http://h/a.wmv", "ASF"},
        {"MMS://server/stream", "ASF"},
        {"rtsp://h/a.mp4", nullptr},
        {"BCBridge://x", "BCBRIDGE"},
        {"a.op1a", "MXF"},
        {"bars", "IMG"},
        {file("program", "\0\0\1\xBAxyz"sv), "MPEG-PS"},
        {file("video.xyz", "RIFF....AVI LIST"), "AVI"},
        {file("wrong case", "RIFF....avi LIST"), nullptr},
        {file("short", "RIFF....AVI"), nullptr},
        {file("brand", "....ftypisom...."), "MP4"},
        {folder / "pipe", nullptr},    // opening it would wait for a writer
        {folder / "missing", nullptr},
    };
    for (auto& c : cases) {
        const XMLParse::XMLNodePtr type = table.ParseOpenTarget(c.target);
        EXPECT_EQ(type ? type->GetName() : "none", c.type ? c.type : "none") << c.target;
    }
    // The stored "MKV.Decode" arrives as the attribute "decode" of the type MKV.
    EXPECT_EQ(GetNodeAttribute(table.ParseOpenTarget("a.mkv"), "decode", ""), "dshow");
    std::filesystem::remove_all(folder);
}

}    // namespace
}    // namespace nolvaret
