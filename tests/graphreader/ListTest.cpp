// "decode" and "decode.fallback", as a client of the playlist has them.
#include "tests/graphreader/GraphTools.h"
#include "tests/playlist/ListTools.h"

namespace nolvaret {
namespace {

std::vector<int> Joined(std::initializer_list<std::vector<int>> parts) {
    std::vector<int> all;
    for (const std::vector<int>& part : parts) all.insert(all.end(), part.begin(), part.end());
    return all;
}

struct GraphList : testing::Test {
    GraphList() { UseFilters(); }
    static size_t Graphs() { return ListRunning("FilterGraph").size(); }

    // The default clip has 25 frames a second for 4 seconds, so a time multiplied by 25 is the
    // number of a frame, and the last one is 99.
    const std::string film = MakeClip({});
};

TEST_F(GraphList, PlaysRangesAndWholeFilesOneAfterTheOther) {
    const std::string items[] = {"in=1 out=1.4", "in=3.6", "out=0.2"};
    std::vector<std::string> events[2];
    // The same list plays once without and once with a graph, and both runs must give the same
    // frames and the same events.
    for (bool isGraph : {false, true}) {
        TestList list;
        list.Set("loop", "false");
        for (const std::string& range : items) list.Add(film, range + (isGraph ? " decode=dshow" : ""));
        // Nothing has been started yet: adding an item with "decode=dshow" already builds its
        // graph.
        EXPECT_EQ(Graphs() > 0, isGraph);
        list.Start();
        list.record.WaitForEvent("EOL");
        // The end of a range is not part of it: 1 to 1.4 gives frames 25 to 34, and 0 to 0.2 gives
        // 0 to 4.
        EXPECT_EQ(NumbersOf(list.record.Frames()), Joined({Sequence(25, 10), Sequence(90, 10), Sequence(0, 5)}));
        events[isGraph] = list.record.Events();
        // Only what was reported before the first "EOL" is compared.
        events[isGraph].erase(std::find(events[isGraph].begin(), events[isGraph].end(), "EOL"), events[isGraph].end());
    }
    EXPECT_EQ(events[1], events[0]);
}

TEST_F(GraphList, PlaysARangeByTimecode) {
    const std::string timed = MakeClip({.name = "timed.mov", .more = "-timecode 10:00:00:00"});
    TestList list;
    list.Set("loop", "false");
    list.Add(timed, "decode=dshow tc_in=10:00:01:00 tc_out=10:00:01:10");
    // The clip's timecode starts at 10:00:00:00, so 3 seconds and 15 frames are frame 3 * 25 + 15
    // = 90, and the end, 95, is left out again.
    const Z_TIMECODE in{10, 0, 3, 15, 0, 0}, out{10, 0, 3, 20, 0, 0};
    ASSERT_EQ(list.Add(timed, "decode=dshow")->FileInOutSetTC(&in, &out), S_OK);
    list.Start();
    list.record.WaitForEvent("EOL");
    EXPECT_EQ(NumbersOf(list.record.Frames()), Joined({Sequence(25, 10), Sequence(90, 5)}));
}

TEST_F(GraphList, GoesOnBehindFilesThatDontOpenOrAreCut) {
    const std::string stream = ReadWholeFile(MakeClip({.name = "a.ts", .sound = "-c:a mp2"}));
    const std::string bad[] = {
        MakeFile("empty.mp4", ""), MakeFile("no-index.mp4", ReadWholeFile(film).substr(0, 3000)),
        MakeFile("no-streams.ts", stream.substr(0, 3 * 188)),    // only its tables
    };
    TestList list;
    list.Set("loop", "false");
    // Lets files that can't be opened into the list, so that they fail only when their turn comes.
    list.Set("object::file.check_at_add", "false");
    list.Add(film, "decode=dshow in=3.8");
    for (const std::string& path : bad) list.Add(path, "decode=dshow");
    list.Add(MakeFile("cut.ts", stream.substr(0, stream.size() / 2)), "decode=dshow");
    list.Add(film, "decode=dshow in=3.6 out=3.8");
    list.Start();
    list.record.WaitForEvent("EOL");

    const std::vector<int> numbers = NumbersOf(list.record.Frames());
    // How many frames the cut file yields is left open, so only both ends are compared: 5 of the
    // first item with 20 of the cut file, and the last 5. More than 30 in all keeps the two parts
    // from overlapping.
    ASSERT_GT(numbers.size(), 30u);
    EXPECT_EQ(std::vector(numbers.begin(), numbers.begin() + 25), Joined({Sequence(95, 5), Sequence(0, 20)}));
    EXPECT_EQ(std::vector(numbers.end() - 5, numbers.end()), Sequence(90, 5));
    EXPECT_THAT(list.record.Events(), testing::Contains(testing::StartsWith("openfailed")).Times(testing::Ge(3)));
}

TEST_F(GraphList, AnAddedItemHasItsFormatsAndLength) {
    TestList list;
    // The list is never started: formats and length have to be known from adding alone.
    const ComPtr<IZItem> item = list.Add(film, "decode=dshow");
    Z_VID_PROPS video{};
    Z_AUD_PROPS audio{};
    int32_t index = 0;
    item.As<IZFormat>()->FormatVideoGet(eZFT_Input, &video, &index, nullptr);
    item.As<IZFormat>()->FormatAudioGet(eZFT_Input, &audio, &index, nullptr);
    EXPECT_EQ(video.nWidth, 320);
    EXPECT_EQ(audio.nSamplesPerSec, 48000);
    double duration = 0;
    item.As<IZFile>()->FileInOutGet(nullptr, nullptr, &duration);
    EXPECT_NEAR(duration, 4, 0.001);
}

TEST_F(GraphList, TheBuildersReportsAreAmongTheReadersProperties) {
    TestFile file;
    ASSERT_EQ(file.Load(film, "decode=dshow"), S_OK);
    file.Play();
    file.record.WaitForFrames(1);
    EXPECT_EQ(file.Get("file::ffmaudio-tracks"), "1");    // the reader is asked for what follows "file::ffm"
}

TEST_F(GraphList, LoopsExactly) {
    for (const auto& [range, first] : {std::pair{"in=1 out=1.4", 25}, {"in=3.6", 90}}) {
        TestFile file;
        ASSERT_EQ(file.Load(film, std::string(range) + " decode=dshow loop=true"), S_OK);
        file.Play();
        file.record.WaitForFrames(50);
        EXPECT_GT(Graphs(), 0u);
        file.object->ObjectClose();
        const std::vector<int> numbers = NumbersOf(file.record.Frames());
        // Both ranges are 10 frames long, so 50 frames are five rounds. In the first one 34 must
        // be followed by 25, with no frame missing or shown twice at the seam.
        for (size_t i = 0; i < 50; ++i) ASSERT_EQ(numbers[i], first + static_cast<int>(i % 10)) << range << " " << i;
    }
}

TEST_F(GraphList, ShowsTheLastOfManyPositionsInAPauseAndEndsOnce) {
    TestFile file(TestFile::Client);
    file.Set("loop", "false");
    ASSERT_EQ(file.Load(film, "decode=dshow out=3"), S_OK);
    file.file->FilePlayPause(0);
    file.record.WaitForFrames(1);
    // One frame lasts 0.04 seconds, so these are the positions of frames 31 to 60, set without
    // waiting in between. Only the last one has to appear.
    for (int number = 31; number <= 60; ++number) file.file->FilePosSet(number * 0.04, 0);
    file.record.WaitUntil([](const std::vector<Record::Entry>& entries) { return entries.back().number == 60; });
    // Whatever the pause has shown is dropped, so that the record holds only what playing adds.
    file.record.Forget();
    file.file->FilePlayStart();
    file.record.WaitForEvent("EOF stop");
    file.object->ObjectClose();
    std::vector<int> numbers = NumbersOf(file.record.Frames());
    std::erase(numbers, 60);    // the pause repeats it
    // The range ends at 3 seconds, frame 75, which is left out: 61 to 74 are 14 frames.
    EXPECT_EQ(numbers, Sequence(61, 14));
    EXPECT_THAT(file.record.Events(), testing::Contains("EOF stop").Times(1));
}

TEST_F(GraphList, FallsBackOnAGraphFile) {
    // The clip is named without its folder, so it has to lie beside the graph file.
    const std::string graph = MakeFile("hand.GRF", "[ActiveMovieGraph\\Film]\nfilter = \"AVI Splitter\"\nfile = \"" +
                                                       std::filesystem::path(film).filename().string() +
                                                       "\"\n[ActiveMovieGraph\\Screen]\nfilter = \"Video Renderer\"\n"
                                                       "from = \"Film\"\npin = \"Video 1\"\n");
    TestList list;
    // Without the fallback a graph file is refused when it is added.
    EXPECT_TRUE(FAILED(list.playlist->PlaylistAdd(nullptr, BStr(graph), nullptr, nullptr, nullptr)));
    list.Set("loop", "false");
    list.Add(graph, "decode.fallback=true out=0.4");
    list.Start();
    list.record.WaitForEvent("EOL");
    EXPECT_EQ(NumbersOf(list.record.Frames()), Sequence(0, 10));
}

TEST_F(GraphList, FallsBackOnTheMediaReader) {
    // No frames, only sound: once the options disable that too, a graph has nothing left to
    // render.
    const std::string song = MakeClip({.name = "a.wav", .frames = 0, .soundSeconds = 4, .sound = "-c:a pcm_s16le"});
    const std::string options = "decode=dshow audio.disabled=true";    // leaves the graph nothing to play
    TestList list;
    EXPECT_EQ(list.playlist->PlaylistAdd(nullptr, BStr(song), BStr(options), nullptr, nullptr), E_UNEXPECTED);
    list.Add(song, options + " decode.fallback=true");
    // Shows both that the item does without a graph and that the one tried first is gone.
    EXPECT_EQ(Graphs(), 0u);
}

TEST_F(GraphList, LeavesNothingBehindHoweverItIsClosed) {
    const std::string small = MakeClip({.name = "small.mp4", .frames = 50, .width = 64, .height = 48});
    for (int round = 0; round < 20; ++round) {
        TestFile file(TestFile::Client);
        ASSERT_EQ(file.Load(small, "decode=dshow"), S_OK);
        // Shared with the callback, which may still be inside Set when the wait below returns and
        // the round ends.
        const auto closed = std::make_shared<Event>();
        // Every fourth round closes the object from inside its own frame callback. The others
        // leave it to the end of the round, while frames may still be coming.
        const bool inside = round % 4 == 0;
        file.listener->onFrame = [closed, inside, object = file.object.Get()](const Record::Entry& frame) {
            if (frame.number != 9) return;
            if (inside) object->ObjectClose();
            closed->Set();
        };
        file.file->FilePlayStart();
        closed->Wait(kForever);
    }
    // This wait has no time limit, so a graph, thread or open file left behind shows as a test
    // that doesn't end.
    WaitUntilNoGraphIsLeft(small);
}

}    // namespace
}    // namespace nolvaret
