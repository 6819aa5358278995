// A run that is checked against the checksums of an earlier one.
#include <unistd.h>

#include <filesystem>
#include <fstream>
#include <map>

#include "tests/playlist/ListTools.h"

namespace nolvaret {
namespace {

namespace fs = std::filesystem;

// Gives each test an empty folder of its own and removes it with all its files afterwards. The
// process id in the name keeps test programs that run at the same time apart.
class Checksums : public testing::Test {
protected:
    Checksums() { fs::create_directories(folder); }
    ~Checksums() override { fs::remove_all(folder); }

    // Ten frames. Gives the counters.
    std::string Run(const std::string& target, const std::string& params = {}, bool reset = false) {
        // A new list for each run, so that checksums can pass from one run to the next through the
        // file alone.
        TestList list;
        list.Set("loop", "false");
        list.Set("object::cs.path", folder / "run");
        list.Set("object::cs.reset", reset ? "true" : "false");
        // Picture and sound formats are fixed because they become part of the checksum file's
        // name.
        const Z_AUD_PROPS sound{2, 48000, 16, 0};
        Z_VID_PROPS video{};
        video.eVideoFormat = eZVF_PAL;
        list.playlist.As<IZFormat>()->FormatVideoSet(eZFT_Convert, &video);
        list.playlist.As<IZFormat>()->FormatAudioSet(eZFT_Convert, &sound);
        list.Add(target, "duration=0.4 " + params);
        EXPECT_EQ(list.Start(), S_OK);
        list.record.WaitForEvent("EOL");
        // Closed before the return, since the tests go on to measure, change or remove the file.
        list.Close();
        return list.Get("cs");
    }
    // The order of a directory is not defined, so callers take the first entry just where a single
    // file is expected.
    std::vector<fs::path> Files() { return {fs::directory_iterator(folder), fs::directory_iterator()}; }

    const fs::path folder = fs::temp_directory_path() / ("checksums." + std::to_string(getpid()));
};

TEST_F(Checksums, AreRecordedOnceAndCheckedFromThenOn) {
    // -1 says that there was no file to load, as opposed to a file with no records.
    EXPECT_EQ(Run("red"), " cs_loaded='-1' cs_added='10'");
    ASSERT_EQ(Files().size(), 1);
    const fs::path file = Files()[0];
    EXPECT_EQ(file.filename(), "run.PAL_UYVY_720x576_25.00iT_4_348000_Hz__2_Ch__16-bit.cs");
    // Ten frames of 64 bytes each.
    EXPECT_EQ(fs::file_size(file), 640);

    // Set back by an hour, so that any rewriting by the next three runs would show in the file's
    // time. Runs that check, even those that fail, must leave the record as it is.
    const auto written = fs::last_write_time(file) - std::chrono::hours(1);
    fs::last_write_time(file, written);
    EXPECT_EQ(Run("red"), " cs_loaded='10' cs_checked='10'");
    EXPECT_EQ(Run("blue"), " cs_loaded='10' cs_video_fail='10'");
    EXPECT_EQ(Run("red", "img.tone=1000"), " cs_loaded='10' cs_audio_fail='10'");
    EXPECT_TRUE(fs::last_write_time(file) == written);

    // A reset drops the ten old records and takes ten new ones, against which blue then passes.
    EXPECT_EQ(Run("blue", "", true), " cs_reset='10' cs_added='10'");
    EXPECT_EQ(Run("blue"), " cs_loaded='10' cs_checked='10'");
}

TEST_F(Checksums, AFileThatIsCutForeignOrNoFileCostsNoFrame) {
    Run("red");
    const fs::path file = Files().at(0);
    // Four whole records and 60 bytes of a fifth. The torn one is ignored, and the six frames
    // without a record are added.
    fs::resize_file(file, 4 * 64 + 60);
    EXPECT_EQ(Run("red"), " cs_loaded='4' cs_checked='4' cs_added='6'");
    // Two of these three records count as loaded, but none fits a frame, so all ten frames are
    // added.
    std::ofstream(file) << std::string(64, 'z') + std::string(64, 'a') + std::string(64, 'z');
    EXPECT_EQ(Run("red"), " cs_loaded='2' cs_added='10'");
    fs::remove(file);
    // A folder in the file's place cannot be read or written as a file, and the run must still get
    // through its ten frames.
    fs::create_directory(file);
    EXPECT_EQ(Run("red"), " cs_loaded='-1' cs_added='10'");
}

TEST_F(Checksums, EachTargetOfAFileObjectHasItsOwn) {
    const std::string first = folder / "a.mp4", second = folder / "b.mp4";
    // The copies differ just in name, so the first letter of a checksum file tells which target it
    // belongs to.
    fs::copy_file(MakeClip({.name = "short.mp4", .frames = 50}), first);
    fs::copy_file(first, second);
    TestFile test;
    test.Set("object::cs.enabled", "true");
    ASSERT_EQ(test.Load(first, "out=0.2"), S_OK);
    ASSERT_EQ(test.file->FilePlayStart(), S_OK);
    ASSERT_EQ(test.Load(second, "change_type=next out=0.4"), S_OK);
    test.Connect();
    test.record.WaitForEvent("EOF stop");
    test.object->ObjectClose();
    std::map<char, uintmax_t> records;
    // The clips lie in the same folder, hence the look at the extension. At 25 frames a second,
    // 0.2 s give 5 records and 0.4 s give 10.
    for (const fs::path& file : Files())
        if (file.extension() == ".cs") records[file.filename().string()[0]] = fs::file_size(file) / 64;
    EXPECT_EQ(records, (std::map<char, uintmax_t>{{'a', 5}, {'b', 10}}));
}

TEST_F(Checksums, AFilmAndItsBreaksMayHaveTheSameTimes) {
    struct Case {
        std::string format;    // of the breaks
        std::vector<uintmax_t> records;
    };
    // In the film's format, the breaks share its file: 10 + 5 + 5 = 20 records. In another format
    // they get a file of their own with 5 + 5. Both counts are then 10, so the order of the files
    // does not matter.
    for (const Case& c : {Case{"PAL", {20}}, Case{"HD1080-25p", {10, 10}}}) {
        SCOPED_TRACE(c.format);
        auto run = [&] {
            TestList list;
            list.Set("loop", "false");
            list.Set("object::cs.path", folder / c.format / "run");
            const auto breaks = list.Add("red", "duration=0.4 video_format=PAL").As<IZBreaks>();
            for (const char16_t* colour : {u"blue", u"green"}) {
                ComPtr<IZItem> added;
                const BStr params("duration=0.2 video_format=" + c.format);
                // Both breaks have the same position and length, so blue and green frames can
                // carry equal times and must not be checked against each other.
                EXPECT_EQ(breaks->BreaksAdd(0.16, nullptr, colour, params, added.Put()), S_OK);
            }
            EXPECT_EQ(list.Start(), S_OK);
            list.record.WaitForEvent("EOL");
            list.Close();
            return list.Get("cs");
        };
        fs::create_directory(folder / c.format);
        // The first run finds no file, so a failure here would mean that it was checked against
        // its own records. The second run checks against the first.
        EXPECT_THAT(run(), testing::Not(testing::HasSubstr("fail")));
        EXPECT_THAT(run(), testing::AllOf(testing::HasSubstr("checked"), testing::Not(testing::HasSubstr("fail"))));
        std::vector<uintmax_t> records;
        for (const fs::path& file : fs::directory_iterator(folder / c.format))
            records.push_back(fs::file_size(file) / 64);
        EXPECT_EQ(records, c.records);
    }
}

TEST_F(Checksums, APathHoldsForItsFilmAndNotForTheNext) {
    TestFile test;
    ASSERT_EQ(test.Load("red", "duration=0.2"), S_OK);
    test.Set("object::cs.path", folder / "run");
    ASSERT_EQ(test.file->FilePlayStart(), S_OK);
    // A break belongs to the film that it interrupts, so the path stays; the plain load after it
    // begins a new film and clears the path.
    ASSERT_EQ(test.Load("blue", "change_type=break duration=0.2"), S_OK);
    EXPECT_EQ(test.Get("object::cs.path"), folder / "run");
    ASSERT_EQ(test.Load("green", "duration=0.2"), S_OK);
    EXPECT_EQ(test.Get("object::cs.path"), "");
}

TEST_F(Checksums, APauseIsNotRecorded) {
    TestList list;
    list.Set("rate_control", "3");
    list.Set("object::cs.path", folder / "run");
    list.Add("colorbars-pal");
    ASSERT_EQ(list.Start(), S_OK);
    while (list.Get("cs").find("cs_added") == std::string::npos) std::this_thread::yield();    // the list is loaded
    ASSERT_EQ(list.file->FilePlayPause(0), S_OK);
    // Lets frames that were under way at the pause be counted first. Frames go on arriving after
    // that, but the counters must stand still.
    list.record.WaitForFrames(list.record.Frames().size() + 3);
    const std::string counters = list.Get("cs");
    list.record.WaitForFrames(list.record.Frames().size() + 3);
    EXPECT_THAT(counters, testing::HasSubstr("cs_added"));
    EXPECT_EQ(list.Get("cs"), counters);
}

}    // namespace
}    // namespace nolvaret
