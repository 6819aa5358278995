// A recording that is on air while it is still being written.
#include <fstream>
#include <thread>

#include "tests/playlist/PictureRuns.h"

using namespace nolvaret;

namespace {

// Six seconds, of which two are there when the list opens them. The rest comes soon after that.
struct Recording {
    // Byte by byte until this list shows it.
    void GoOnFor(OnePass& list, std::chrono::milliseconds pause = std::chrono::milliseconds(1)) {
        recorder = std::jthread([this, &list, pause] {
            std::ofstream file(path, std::ios::binary | std::ios::app);
            for (size_t at = film.size() / 3; at < film.size();) {
                const size_t step = list.record.Frames().empty() ? 1 : film.size() / 500;
                file << film.substr(at, step) << std::flush;
                at += step;
                std::this_thread::sleep_for(pause);
            }
        });
    }

    static inline int count = 0;
    // Its rate is steady, so that its size tells its length.
    const std::string film = ReadWholeFile(MakeClip({.name = "recorded.ts", .frames = 150, .more = "-muxrate 3M"}));
    const std::string path = MakeFile(std::to_string(++count) + ".ts", film.substr(0, film.size() / 3));
    std::jthread recorder;
};

}    // namespace

TEST(GrowingFile, IsAsLongAsItIsByNow) {
    const struct {
        const char* params;
        double breakAt, position;    // 0: none
        const char* runs;            // the end is only known as exactly as the file's rate is steady
    } cases[] = {
        {"", 4, 0, "0-100 200-204 101-149 0-4"},
        {"", -1, 0, "0-1[0-3]. 200-204 1[0-3].-149 0-4"},
        {"out=-1", 0, 0, "0-1[0-3]. 0-4"},
        {"", 0, 4, "0-50 100-149 0-4"},
    };
    std::vector<OnePass> lists(std::size(cases));
    std::vector<Recording> recordings(std::size(cases));
    std::vector<ComPtr<IZItem>> next;
    for (size_t i = 0; const auto& c : cases) {
        OnePass& list = lists[i];
        list.Set("rate_control", "1");
        recordings[i].GoOnFor(list);
        const ComPtr<IZItem> talk = list.Add(recordings[i].path, std::string("read_file.max_wait=3000 ") + c.params);
        next.push_back(list.Add(LongFilm(), Pictures(0, 4)));
        if (c.breakAt != 0)
            talk.As<IZBreaks>()->BreaksAdd(c.breakAt, nullptr, BStr(LongFilm()), BStr(Pictures(200, 204)), nullptr);
        if (c.position > 0) AtPicture(list, 50, [&] { list.playlist->PlaylistPosSet(-1, c.position, 0); });
        EXPECT_EQ(list.Start(), S_OK);
        ++i;
    }
    for (size_t i = 0; const auto& c : cases) {
        lists[i].record.WaitForEvent("EOL");
        EXPECT_THAT(lists[i].Runs(), testing::MatchesRegex(c.runs)) << c.params << " " << c.breakAt;
        double offset = 0;
        next[i]->ItemPosGet(&offset, nullptr);
        EXPECT_NEAR(offset + 0.2, lists[i].Duration(), 0.01);
        ++i;
    }
}

// As operators get to what is being recorded just now.
TEST(GrowingFile, APositionBehindItsEndLeadsToItsNewestPicture) {
    OnePass list;
    Recording recording;
    list.Set("rate_control", "1");
    recording.GoOnFor(list, std::chrono::milliseconds(12));    // as fast as it plays
    list.Add(recording.path, "read_file.max_wait=2000");
    AtPicture(list, 10, [&] { list.playlist->PlaylistPosSet(-1, 5, 0); });
    // Else it stands until picture 125 is there.
    EXPECT_THAT(list.Play(), testing::MatchesRegex("0-10 [4-9][0-9]-149"));
}
