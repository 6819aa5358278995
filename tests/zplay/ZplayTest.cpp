/*
 * Runs a command-line player and several example programs as child processes and checks the text
 * they print and the files they leave. Each test gets a fresh temporary folder as working
 * directory, so a file written by one run can be read by the next under its bare name. Play adds
 * --fast and hands over to Run, which goes through the shell, checks the exit code and splits the
 * output into lines. Result then picks single values out of those lines, and tests mostly compare
 * the crc values of two runs instead of fixed numbers.
 */
#include <gmock/gmock.h>
#include <stdlib.h>
#include <sys/wait.h>

#include <algorithm>
#include <cstdio>
#include <filesystem>
#include <fstream>
#include <set>
#include <sstream>
#include <string>
#include <vector>

namespace {

using namespace std::string_literals;
using testing::AllOf;
using testing::Contains;
using testing::Each;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::SizeIs;
using testing::StartsWith;

using Texts = std::vector<std::string>;

struct Result {
    Texts lines;    // with those of the errors

    // What stands behind `name` in each line, up to the next blank.
    Texts All(const std::string& name) const {
        // Lines without the name are skipped, so the result can be shorter than the output. Only
        // the first hit in a line counts, and a value at the end of a line is taken whole because
        // find then returns npos.
        Texts values;
        for (const std::string& line : lines) {
            const size_t at = line.find(name);
            if (at == std::string::npos) continue;
            const std::string rest = line.substr(at + name.size());
            values.push_back(rest.substr(0, rest.find(' ')));
        }
        return values;
    }
};

// Each test has a folder of its own, in which the client runs.
class Zplay : public testing::Test {
protected:
    Zplay() {
        // mkdtemp overwrites the six X in place, so it needs a writable string and not a literal.
        std::string name = (std::filesystem::temp_directory_path() / "zplay-XXXXXX").string();
        folder_ = mkdtemp(name.data());
    }
    ~Zplay() override { std::filesystem::remove_all(folder_); }

    Result Play(const std::string& arguments, int exitCode = 0) const {
        return Run(ZPLAY, "--fast " + arguments, exitCode);
    }
    Result Run(const std::string& program, const std::string& arguments, int exitCode = 0) const {
        Result run;
        // The arguments are left unquoted so that the shell splits them and honours quotes inside
        // them; some tests pass whole scripts this way.
        FILE* output =
            popen(("cd '" + folder_.string() + "' && '" + program + "' " + arguments + " 2>&1").c_str(), "r");
        std::string text;
        // The pipe is read to its end before pclose, or a child with much to say could block on a
        // full pipe. The int keeps EOF apart from a byte of 0xFF.
        for (int c; (c = fgetc(output)) != EOF;) text += static_cast<char>(c);
        const int status = pclose(output);
        // An unexpected exit code marks the test as failed but still returns the lines, so the
        // caller's checks run as well.
        EXPECT_TRUE(WIFEXITED(status) && WEXITSTATUS(status) == exitCode) << arguments << '\n' << text;
        std::istringstream stream(text);
        for (std::string line; std::getline(stream, line);) run.lines.push_back(line);
        return run;
    }

    std::filesystem::path folder_;
};

// At 29.97 frames a second 0.1 s makes three frames, so the two items give six. The blank at the
// end lets further options follow directly.
constexpr char kTwoColours[] = "-l red -p duration=0.1 blue -p duration=0.1 ";

TEST_F(Zplay, PlaysItemsOneAfterAnother) {
    const Result run = Play(kTwoColours + std::string("-s object::pause.fields=1 -g loop -g object::pause.fields"));
    const Texts pictures = run.All(" crc=");
    ASSERT_THAT(pictures, SizeIs(6));
    // Compared with itself, the list shows that the first three pictures are alike and the last
    // three are alike.
    EXPECT_EQ(pictures, (Texts{pictures[0], pictures[0], pictures[0], pictures[3], pictures[3], pictures[3]}));
    EXPECT_NE(pictures[0], pictures[3]);
    EXPECT_THAT(run.All("video="), Each("720x486/RGB32/29.97"));
    EXPECT_THAT(run.All("event "), AllOf(Contains("start"), Contains("EOF"), Contains("EOL")));
    EXPECT_THAT(run.All("loop="), ElementsAre("false"));
    EXPECT_THAT(run.All("pause.fields="), ElementsAre("1"));
    // Six frames of 1001/30000 s each last 0.2002 s.
    EXPECT_EQ(run.lines.back(), "frames=6 seconds=0.2002");
}

TEST_F(Zplay, PutsInBreaksAndSetsPropertiesOfItems) {
    const Result run = Play("-l red -p duration=0.1 -b -0.05:blue -p duration=0.03 green -P skip=true");
    const Texts pictures = run.All(" crc=");
    ASSERT_THAT(pictures, SizeIs(4));
    // The break of 0.03 s fills one frame and comes after the second of red's three; the skipped
    // green adds none.
    EXPECT_EQ(pictures, (Texts{pictures[0], pictures[0], pictures[2], pictures[0]}));
    EXPECT_NE(pictures[0], pictures[2]);
    EXPECT_THAT(run.All("event "), AllOf(Contains("break-start"), Contains("break-done")));
}

// Only the whole module has the filters beside the graph layer.
TEST_F(Zplay, FiltersPictureAndSound) {
    const std::string bars = "-l -f PAL -a 2 -n 2 colorbars-pal -p img.tone=1000 ";
    const Texts plain = Play(bars).All(" crc=");
    const Texts filtered = Play(bars + "-s object::vfilter=hflip -s object::afilter=volume=0.5").All(" crc=");
    ASSERT_THAT(plain, SizeIs(2));
    ASSERT_THAT(filtered, SizeIs(2));
    EXPECT_NE(filtered[0], plain[0]);
}

TEST_F(Zplay, RecordsWhatItShows) {
    const Result shown = Play("-l -f PAL -a 2 -n 5 colorbars-pal -p img.tone=1000 -o all.mkv");
    // One PAL frame lasts 1/25 s, which is 48000 / 25 = 1920 samples.
    EXPECT_THAT(shown.All("audio="), Each("2/48000/16/1920"));
    const Result recorded = Play("-l all.mkv");
    // Equal crc values demand that the recording gives back the very same pixels, not just similar
    // ones.
    EXPECT_EQ(recorded.All(" crc="), shown.All(" crc="));
    EXPECT_EQ(recorded.All("audio="), shown.All("audio="));
}

TEST_F(Zplay, CompletesTheRecordingWhenItIsToldToEnd) {
    // The script waits until the file has content before it sends the signal. Its last wait passes
    // on the player's exit code, so the player must end with 0 even though it was told to stop.
    // The single quotes keep the outer shell from expanding $! itself.
    const Result told = Run("/bin/bash", "-c '" ZPLAY
                                         " -l -f PAL red -o all.mkv & until [ -s all.mkv ]; do sleep 0.05; done; "
                                         "kill $!; wait $!'");
    EXPECT_EQ(Play("-l all.mkv").All(" crc="), told.All(" crc="));
}

TEST_F(Zplay, WritesPictures) {
    const Result shown = Play("-l -f PAL -n 3 white -i 2:second.png");
    EXPECT_EQ(Play("-l -f PAL -n 3 second.png").All(" crc="), shown.All(" crc="));
}

TEST_F(Zplay, StopsWhereItIsTold) {
    EXPECT_EQ(Play("-n 7 red").lines.back(), "frames=7 seconds=0.233567");
    // Half a second at 25 frames a second is 12.5 frames, which is rounded up to 13, or 0.52 s.
    EXPECT_EQ(Play("-t 0.5 -f PAL red").lines.back(), "frames=13 seconds=0.52");
}

TEST_F(Zplay, TakesFramesItself) {
    // The playlist waits for us, however busy this machine is.
    const std::string pull = "--pull -s pull_mode.put_wait=1 -s pull_mode.wait_till_get=60000";
    // The lists must agree in length and order too, so a dropped or repeated frame fails the test.
    EXPECT_EQ(Play(kTwoColours + pull).All(" crc="), Play(kTwoColours).All(" crc="));
}

TEST_F(Zplay, ShowsItThroughASecondPlaylist) {
    const Result relayed = Play("-l -n 5 red --relay");
    EXPECT_EQ(relayed.All(" crc="), Play("-l -n 5 red").All(" crc="));
    EXPECT_EQ(Play(kTwoColours + std::string("--fast --relay")).All(" crc="), Play(kTwoColours).All(" crc="));
}

TEST_F(Zplay, PlaysWhatItSaved) {
    const Result saved = Play(kTwoColours + std::string("--save list.zpl"));
    EXPECT_EQ(Play("-l list.zpl").All(" crc="), saved.All(" crc="));
}

TEST_F(Zplay, SaysInOneLineWhatFailed) {
    // Some cases fail only after the start: /dev/full can be opened but refuses every write, and
    // frame 3 never comes when -n 2 ends the run.
    struct {
        const char *arguments, *why;
    } cases[] = {{"missing.mp4", "missing.mp4"},
                 {"-f HD1080 red", "HD1080"},
                 {"-a two red", "two"},
                 {"red -o nowhere/all.mkv", "nowhere/all.mkv"},
                 {"-n 2 red -i 3:third.png", "frame 3"},
                 {"red -p duration=0.1 blue -o /dev/full", "/dev/full"},
                 {"-s object::file.check_at_add=false red -p duration=0.1 gone.mp4 red -p duration=0.1",
                  "gone.mp4: no such file"}};
    for (auto& c : cases) {
        const Result run = Play(c.arguments, 1);
        Texts errors;
        for (const std::string& line : run.lines)
            if (line.starts_with("zplay: ")) errors.push_back(line);
        // A single matcher in ElementsAre demands exactly one error line, while other output may
        // stand beside it.
        EXPECT_THAT(errors, ElementsAre(HasSubstr(c.why))) << c.arguments;
    }
}

TEST_F(Zplay, PlaysOnWithNothingToShowOn) {
    // The child inherits both settings from this process, where they also stay in force for tests
    // that run later. With an empty ALSA configuration no sound device can be found.
    unsetenv("DISPLAY");
    setenv("ALSA_CONFIG_PATH", "/dev/null", 1);
    EXPECT_THAT(Play("--show -n 3 red").lines,
                AllOf(Contains(HasSubstr("no display")), Contains(HasSubstr("no sound device")),
                      Contains(StartsWith("frames=3 "))));
}

TEST_F(Zplay, TheEncoderExampleRecordsEveryFrameWithItsLogo) {
    // 0.2 s at 25 frames a second makes the five frames that the encoder has to deliver at least.
    Play("-f HD1080_25p -a 2/48000 -o film.mkv -i 1:black.png black -p duration=0.2");
    Play("-i 1:white.png white -p duration=0.1");
    std::set<std::string> pictures;
    for (const char* logo : {"black.png", "white.png"}) {
        // While the machine is too slow for the film, the channel repeats a picture.
        const Texts sent = Run(ENCODER, std::string("out.mkv ") + logo + " film.mkv").All("frames=");
        ASSERT_THAT(sent, SizeIs(1));
        const size_t frames = std::stoul(sent[0]);
        EXPECT_GE(frames, 5);
        const Texts recorded = Play("-l out.mkv").All(" crc=");
        ASSERT_THAT(recorded, SizeIs(frames));
        pictures.insert(recorded.front());
    }
    // Both runs differ only in the logo, so two different first pictures show that the logo
    // reaches the recording.
    EXPECT_THAT(pictures, SizeIs(2));
}

TEST_F(Zplay, TheStationExampleIsOnAirAgainAfterItWasKilled) {
    Play("-o film.mkv red -p duration=1");
    // Left open at the end: each use adds the number of changes to white that it waits for, and
    // the closing bracket.
    const std::string waitFor = "until grep -q '^1 ' day/place && [ $(grep -c 'to white' day/as-run.log) = ";
    // Descriptor 3 holds the pipe open for writing, so the station's input does not end after each
    // echo. Because kill -9 leaves no time to tidy up, the second start, which names no items, has
    // only what is already on disk.
    std::ofstream(folder_ / "day.sh") << "mkfifo typed\n"
                                      << STATION " day film.mkv white <typed & exec 3>typed\n"
                                      << "until grep -q 'to film' day/as-run.log; do sleep 0.05; done\n"
                                      << "echo 'news blue' >&3\n"
                                      << "until grep -q 'to blue' day/as-run.log; do sleep 0.05; done; echo back >&3\n"
                                      << waitFor << "1 ]; do sleep 0.05; done\n"
                                      << "kill -9 $!; wait $!\n"
                                      << STATION " day <typed & exec 3>typed\n"
                                      << waitFor << "2 ]; do sleep 0.05; done\n"
                                      << "echo end >&3; wait $! && cat day/as-run.log\n";
    Texts onAir = Run("/bin/bash", "day.sh").All(" to ");
    std::erase(onAir, "colorbars-ntsc");    // on air if a start takes longer than a frame
    // The film returns after the news, and the second white is put on air by the restarted
    // station.
    EXPECT_THAT(onAir, ElementsAre("film.mkv", "blue", "film.mkv", "white", "white"));
}

// Also where summer time has begun or ended since the film's start.
TEST_F(Zplay, TheStationExampleJoinsItsDayAndTellsWhatFollows) {
    // Shell text, worked out only when the script runs. In a TZ rule a plain day number counts
    // from 0 but %j from 1, hence the - 1, and 10# keeps a padded 089 from being read as octal.
    const std::string day = "$((10#$(date -u -d @$changed +%j) - 1))", time = "$(date -u -d @$changed +%T)";
    const auto secondsOf = [](const std::string& line) {
        int hours = 0, minutes = 0, seconds = 0;
        std::sscanf(line.c_str(), "%d:%d:%d", &hours, &minutes, &seconds);
        return hours * 3600 + minutes * 60 + seconds;
    };
    // No summer time, then summer time that has just begun, then one that has just ended. The
    // other change is put 100 days ahead, out of the way.
    for (const std::string& zone : {"UTC0"s, "A0B," + day + "/" + time + ",$((($(date -u +%-j) + 99) % 365))",
                                    "A0B,$((($(date -u +%-j) + 99) % 365))," + day + "/" + time}) {
        const bool hasEnded = zone.ends_with(time);
        // The day began 100 s ago and the clocks changed 50 s after that. A rule gives the end of
        // summer time in summer time, one hour ahead, so there 3600 + 50 is needed. Black lies
        // over a day ahead and is therefore written with its date. The loop at the end prints the
        // expected times for comparison.
        std::ofstream(folder_ / "day.sh")
            << "begun=$(($(date +%s) - 100)) changed=$((begun + " << (hasEnded ? 3650 : 50) << ")); export TZ=" << zone
            << "\nat() { date -d @$((begun + $1)) +$2%T; }\n"
            << "echo \"$(at 0) 3600 red\n- 600 white\n$(at 5000) 60 blue\n$(at 86450 %FT) 3600 black\" >day.txt\n"
            << "rm -rf day typed; mkfifo typed; " << STATION " day <typed >shown & exec 3>typed\n"
            << "onAir() { until grep -qs \"to $1\" day/as-run.log; do sleep 0.05; done; }\n"
            << "echo day day.txt >&3; onAir red; echo list >&3; echo live yellow >&3; onAir yellow\n"
            << "echo end >&3; wait $!; sed -E 's/, 3(500|4..) s left.*/ plays/' shown\n"
            << "for i in '3600 white' '5000 blue' '86450 black'; do echo \"$(at ${i% *}) ${i#* }\"; done\n";
        const Texts lines = Run("/bin/bash", "day.sh").lines;
        ASSERT_THAT(lines, SizeIs(7)) << zone;
        EXPECT_EQ(lines[0], "red plays") << zone;
        EXPECT_THAT(lines[1], HasSubstr(" white")) << zone;
        // White has a dash instead of a time and follows red, so its start may be some seconds
        // off.
        EXPECT_NEAR(secondsOf(lines[1]), secondsOf(lines[4]), 10) << zone;
        EXPECT_EQ(lines[2], lines[5]) << zone;    // their own start times
        EXPECT_EQ(lines[3], lines[6]) << zone;
    }
}

TEST_F(Zplay, TheMonitorsExampleShowsAllChannels) {
    Run(MONITORS, "out.ppm red white");
    std::ifstream file(folder_ / "out.ppm", std::ios::binary);
    const std::string picture{std::istreambuf_iterator<char>(file), {}}, head = "P6 640 180 255\n";
    ASSERT_EQ(picture.size(), head.size() + 640 * 180 * 3);
    // The s suffix keeps the zero bytes, at which a plain literal would end. The first pixel
    // belongs to red and the last to white.
    EXPECT_EQ(picture.substr(head.size(), 3), "\xFF\0\0"s);
    EXPECT_EQ(picture.substr(picture.size() - 3), "\xFF\xFF\xFF");
}

}    // namespace
