/*
 * Tables of inputs and wanted results test the path functions and the decoding of text bytes.
 * Paths are handled as plain text, with slashes, backslashes, drive letters and URLs side by side.
 * A relative path is made from a base file and then resolved against the same base, which has to
 * give the first path again.
 */
#include <gtest/gtest.h>

#include "foundation/Paths.h"
#include "foundation/TextDecoding.h"

namespace nolvaret {
namespace {

TEST(Paths, FindsNameAndExtension) {
    struct {
        const char *path, *name, *extension;
    } cases[] = {
        {"/media/clip.MP4", "clip.MP4", ".MP4"},
        {"a/b\\c.tar.gz", "c.tar.gz", ".gz"},
        {"/file", "file", ""},
        {"D:clip.mp4", "clip.mp4", ".mp4"},
        {"dir.d/file", "file", ""},
        {"/home/.profile", ".profile", ""},
        {"name.", "name.", "."},
        {"", "", ""},
    };
    // Only a dot inside the last name starts an extension, so "dir.d/file" has none. Nor does
    // ".profile", where the dot is the first character, while "name." gives the bare dot.
    for (auto& c : cases) {
        EXPECT_EQ(GetFileNamePart(c.path), c.name);
        EXPECT_EQ(FindFileExtension(c.path), c.extension) << c.path;
    }
}

TEST(Paths, KnowsAbsoluteOnes) {
    for (const char* path : {"/", "/x", "rtsp://h/x", "udp://a", "D:\\x", "d:/x", "\\\\srv\\share"})
        EXPECT_TRUE(IsAbsolutePathOrUrl(path)) << path;
    for (const char* path : {"", "x/y", "D:", "../x", "a:b://c", "\\\\?\\D:\\x"})
        EXPECT_FALSE(IsAbsolutePathOrUrl(path)) << path;
}

TEST(Paths, ResolvesAgainstTheFileThatNamesThem) {
    // The base is a file, so its last name goes before the path is added: "/media/list.zpl" with
    // "../clip.mp4" becomes "/media/", then "/", then "/clip.mp4". A path that climbs above the
    // root or the host comes back unchanged, as does any path with a base that isn't absolute.
    struct {
        const char *base, *path, *want;
    } cases[] = {
        {"/media/list.zpl", "../clip.mp4", "/clip.mp4"},
        {"/list.zpl", "clip.mp4", "/clip.mp4"},
        {"/media/list.zpl", "/x/c.mp4", "/x/c.mp4"},
        {"/media/list.zpl", "../../clip.mp4", "../../clip.mp4"},
        {"/media/list.zpl", "\\sub\\clip.mp4", "/media/sub\\clip.mp4"},
        {"rtsp://h/dir/list", "x.ts", "rtsp://h/dir/x.ts"},
        {"rtsp://h/dir/list", "../../x.ts", "../../x.ts"},
        {"list.zpl", "clip.mp4", "clip.mp4"},
        {"/media/list.zpl", "", ""},
        {"D:\\a\\b\\list.zpl", "..\\c.mp4", "D:\\a\\c.mp4"},
    };
    for (auto& c : cases) EXPECT_EQ(MakeAbsolutePathText(c.base, c.path), c.want) << c.base << " + " << c.path;
}

TEST(Paths, AreNamedFromAFileAndFoundAgain) {
    // One ".." stands for each folder of the base below the common part. Names are compared whole
    // and by case, so "b" shares nothing with "b2" or "B". Where only the root, or nothing, is
    // shared, the full path stays.
    struct {
        const char *base, *path, *want;
    } cases[] = {
        {"/a/list.zpl", "/a/clip.mp4", "clip.mp4"},
        {"/a/b/list.zpl", "/a/b2/c.mp4", "../b2/c.mp4"},    // whole names count
        {"/a/b/list.zpl", "/a/B/c.mp4", "../B/c.mp4"},
        {"/a/b/c/list.zpl", "/a/c.mp4", "../../c.mp4"},
        {"/a/b.zpl", "/a/b.zpl/c.mp4", "b.zpl/c.mp4"},
        {"/a/list.zpl", "/b/c.mp4", "/b/c.mp4"},    // only "/" in common
        {"rtsp://h/a/list", "rtsp://h/b/x.ts", "../b/x.ts"},
        {"rtsp://h/a/list", "rtsp://h2/a/x.ts", "rtsp://h2/a/x.ts"},
        {"/a/list.zpl", "rtsp://h/x", "rtsp://h/x"},
    };
    for (auto& c : cases) {
        EXPECT_EQ(MakeRelativePathText(c.base, c.path), c.want);
        EXPECT_EQ(MakeAbsolutePathText(c.base, c.want), c.path);
    }
    EXPECT_EQ(MakeRelativePathText("list.zpl", "/a/c.mp4"), "/a/c.mp4");
    EXPECT_EQ(MakeRelativePathText("/a/list.zpl", "/a/"), "/a/");
}

TEST(TextDecoding, ReadsWhatPeopleHave) {
    using namespace std::string_view_literals;
    // The sv suffix keeps the zeros inside the literals, where a plain C string would end. A byte
    // that isn't valid UTF-8 is read as Windows-1252, unless a UTF-8 mark or other valid sequences
    // speak for UTF-8; then it stays as it is. UTF-16 without a mark is known by the zero beside
    // the first "<".
    struct {
        std::string_view bytes, want;
    } cases[] = {
        {"\xEF\xBB\xBF\xC3\xA9"sv, "é"},
        {"\xFF\xFE\xE9\0b\0"sv, "éb"},
        {"\xFE\xFF\0\xE9\0b"sv, "éb"},
        {"<\0a\0/\0>\0"sv, "<a/>"},
        {"\0<\0a\0/\0>"sv, "<a/>"},
        {"<\0\x2D\x4E\x2D\x4E\x2D\x4E\x2D\x4E\x2D\x4E\x2D\x4E\x2D\x4E\x2D\x4E\x2D\x4E\x2D\x4E"sv,
         "<中中中中中中中中中中"},
        {"caf\xC3\xA9"sv, "café"},
        {"caf\xE9 \x80\x81"sv, "café €\u0081"},
        {"<?xml encoding='UTF-8'?>\xE9"sv, "<?xml encoding='UTF-8'?>é"},    // it isn't
        {"\xEF\xBB\xBF\xE9"sv, "\xE9"},
        {"\xC3\xA9\xE9\xC3\xBC"sv, "\u00E9\xE9\u00FC"},
        {"one damaged \0 byte in a text of many"sv, "one damaged   byte in a text of many"},
        {"+/v8-a+AOk-"sv, "aé"},
        {"text with zeros behind it\0\0"sv, "text with zeros behind it"},
        {""sv, ""},
    };
    for (auto& c : cases) EXPECT_EQ(DecodeTextBytes(c.bytes), c.want);
}

}    // namespace
}    // namespace nolvaret
