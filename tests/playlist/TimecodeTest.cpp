// Timecodes that clients give and see, at rates with and without a flag of their own.
#include "foundation/Timecode.h"
#include "tests/playlist/PictureRuns.h"

using namespace nolvaret;

namespace {

// A fraction keeps rates such as 30000/1001 exact for the clip maker, while the timecode functions
// take the rounded double from PerSecond, here about 29.97.
struct Rate {
    int rate, divisor;
    double PerSecond() const { return double(rate) / divisor; }
};

constexpr Rate kRates[] = {{24000, 1001}, {25, 1}, {30000, 1001}, {60000, 1001}, {15, 1}, {25, 2}, {100, 1}};

// Both halves of the fraction go into the name, so {25, 1} and {25, 2} get different clips. With
// 120 frames a clip lasts 4.8 s at 25 a second but just 1.2 s at 100, and points chosen in a test
// have to lie within that.
std::string Film(const Rate& rate) {
    const std::string name = std::to_string(rate.rate) + "-" + std::to_string(rate.divisor) + ".mp4";
    return MakeClip({.name = name, .frames = 120, .rate = rate.rate, .rateDivisor = rate.divisor});
}

// What leaves the list with frames.
std::vector<Z_TIMECODE> TimecodesOf(OnePass& list) {
    // The watcher fills this local through a reference, so the result is complete only because
    // Play comes back after the pass.
    std::vector<Z_TIMECODE> codes;
    list.Watch([&](IZFrame* frame) {
        Z_TIME time{};
        frame->FrameTimeGet(&time);
        // Frames that arrive while the list is stopped are left out, so that an index into the
        // result counts frames of the pass itself.
        if (list.State() > eZS_Stopped) codes.push_back(time.tcFrame);
    });
    list.Play();
    return codes;
}

// The list's own timecode, at this rate.
void CountFrames(TestList& list, const Rate& output, const char* mode) {
    list.Set("active_frc", mode);
    list.Set("object::playlist.override_timecode", "true");
    Z_VID_PROPS format{};    // in which the numbers can be read
    // The list now numbers its frames at this rate, whatever the films have, so a caller must turn
    // the timecodes back into numbers with the same output.PerSecond().
    format.nWidth = 64, format.nHeight = 48, format.dblRate = output.PerSecond();
    list.playlist.As<IZFormat>()->FormatVideoSet(eZFT_Convert, &format);
}

}    // namespace

TEST(Timecodes, PointsAreExactInBothDirections) {
    for (const Rate& rate : kRates)
        for (int first : {30, 31, 32}) {
            SCOPED_TRACE(Film(rate) + " from " + std::to_string(first));
            const Z_TIMECODE in = FpsTimeToTimecode(first, rate.PerSecond(), false);
            // The out point is exclusive: with first = 30 the points are frames 30 and 41, and the
            // pictures 30 to 40 are played, eleven of them. A rounding error in either conversion
            // would move an end by one and show in the text that Play returns.
            const Z_TIMECODE out = FpsTimeToTimecode(first + 11, rate.PerSecond(), false);
            for (bool isReverse : {false, true}) {
                OnePass list;
                const ComPtr<IZItem> item = list.Add(Film(rate));
                ASSERT_EQ(item->FileInOutSetTC(&in, &out), S_OK);
                // Backwards the same eleven pictures are expected from the other end, "40-30" for
                // first = 30, so the out point stays exclusive and the in point inclusive.
                if (isReverse) list.file->FileRateSet(-1);
                const std::string from = std::to_string(first), to = std::to_string(first + 10);
                EXPECT_EQ(list.Play(), isReverse ? to + "-" + from : from + "-" + to);
            }
        }
}

TEST(Timecodes, AnItemTellsThatOfItsPosition) {
    OnePass list;
    // The in point is 1.02 * 15 = 15.3 frames into the film, yet the timecode is expected to stay
    // at zero until a position is set.
    const ComPtr<IZItem> item = list.Add(Film({15, 1}), "in=1.02");    // inside frame 15
    auto code = [&] {
        Z_TIMECODE at{};
        EXPECT_EQ(item->FilePosGetTC(&at), S_OK);
        return FormatTimecode(at);
    };
    EXPECT_EQ(code(), "00:00:00:00");    // it hasn't played yet
    item.As<IZObject>()->ObjectStart(nullptr);
    EXPECT_EQ(code(), "00:00:00:00");
    // 1.1 * 15 = 16.5, which is cut to frame 16: one second of 15 frames and one frame more, hence
    // 00:00:01:01.
    item->FilePosSet(1.1, 0);    // in frame 16
    EXPECT_EQ(code(), "00:00:01:01");
}

TEST(Timecodes, AListBeginsWithItsOwn) {
    for (const Rate& rate : kRates) {
        SCOPED_TRACE(Film(rate));
        OnePass list;
        list.Set("object::playlist.override_timecode", "true");
        list.Set("object::playlist.start_timecode", "10:00:00:00");
        list.Add(Film(rate));
        const std::vector<Z_TIMECODE> codes = TimecodesOf(list);
        // The film has 120 frames and the loop reads index 100, so a pass that is too short has to
        // end the test here.
        ASSERT_GT(codes.size(), 110u);
        for (int frame : {0, 1, 100}) {
            // The sum is made in frame numbers and turned back into a timecode, so that rates
            // which skip some timecodes are handled too. At 25 a second, frame 100 is wanted as
            // 10:00:04:00.
            const Z_TIMECODE wanted = FpsTimeToTimecode(frame + TimecodeToFrames({10, 0, 0, 0, 0, 0}, rate.PerSecond()),
                                                        rate.PerSecond(), false);
            EXPECT_EQ(FormatPoint(codes[frame]), FormatPoint(wanted));
        }
    }
}

// Whatever the films' rates: each number once, until a position asks for another one.
TEST(Timecodes, AListCountsTheFramesThatGoOut) {
    constexpr Rate kOutputs[] = {{30000, 1001}, {60000, 1001}};
    for (const Rate& output : kOutputs)
        for (const char* mode : {"0", "1"}) {
            SCOPED_TRACE(std::to_string(output.rate) + ", active_frc " + mode);
            OnePass list;
            CountFrames(list, output, mode);
            // Both parts end between two frames of a film, as 0.51 * 25 = 12.75 and 1.27 * 25 =
            // 31.75, so a list that rounded at each item would drift or repeat a number at the
            // joins.
            for (const char* part : {"in=0 out=0.51", "in=1 out=1.27"})
                for (const Rate& rate : {Rate{25, 1}, Rate{60000, 1001}, Rate{24000, 1001}, output})
                    list.Add(Film(rate), part);
            const std::vector<Z_TIMECODE> codes = TimecodesOf(list);
            // Four films with 0.51 s and 0.27 s each make 3.12 s, about 93 frames at the lower
            // output rate. The limit leaves room for rounding at the eight items but catches a
            // pass that breaks off.
            ASSERT_GT(codes.size(), 80u);
            for (size_t i = 0; i < codes.size(); ++i) {
                ASSERT_EQ(TimecodeToFrames(codes[i], output.PerSecond()), int(i));
                // The flag has to be the same from the first frame to the last, since a change
                // halfway would make clients read the same digits as another frame.
                ASSERT_EQ(codes[i].eTCFlags & eZTCF_DropFrame, codes[0].eTCFlags & eZTCF_DropFrame);
            }
        }
}

// A picture that begins where a break lies comes before it, for as many frames as its film is slower.
TEST(Timecodes, AListCountsOnAroundABreakInAFilmOfAnotherRate) {
    constexpr std::pair<Rate, Rate> kRatesOfOutputAndFilm[] = {
        {{50, 1}, {25, 1}}, {{60000, 1001}, {30000, 1001}}, {{60000, 1001}, {24000, 1001}}, {{25, 1}, {50, 1}},
        {{50, 1}, {15, 1}},
    };
    for (const auto& [output, rate] : kRatesOfOutputAndFilm)
        for (const char* mode : {"0", "1"})
            for (const Rate& other : {output, rate}) {
                // The break's film has either the output's rate or that of the film around it, so
                // the count is tried with a change of rate at the break and without one.
                SCOPED_TRACE(Film(rate) + " with " + Film(other) + ", active_frc " + mode);
                OnePass list;
                CountFrames(list, output, mode);
                const ComPtr<IZBreaks> film = list.Add(Film(rate), "in=0 out=1").As<IZBreaks>();
                for (int picture : {3, 9})
                    ASSERT_EQ(
                        film->BreaksAdd(picture / rate.PerSecond(), nullptr, BStr(Film(other)), u"out=0.4", nullptr),
                        S_OK);
                std::vector<int> numbers, wanted;
                for (const Z_TIMECODE& code : TimecodesOf(list)) {
                    // The wanted number is the index of the frame, taken before its own number is
                    // added. Comparing whole vectors afterwards shows the complete sequence when a
                    // number is missing or comes twice.
                    wanted.push_back(int(numbers.size()));
                    numbers.push_back(int(TimecodeToFrames(code, output.PerSecond())));
                }
                // 1.8 s at 50 a second are 90 frames, and more than 85 are asked for, so a lost
                // break of 0.4 s can't go unnoticed.
                EXPECT_GT(numbers.size(), 1.7 * output.PerSecond());
                EXPECT_EQ(numbers, wanted);
            }
}

TEST(Timecodes, AListCountsOnInNews) {
    for (const char* part : {"out=0.4", "in=1 out=1.4"})
        for (const char* mode : {"0", "1"}) {
            SCOPED_TRACE(std::string(part) + ", active_frc " + mode);
            OnePass list;
            CountFrames(list, {25, 1}, mode);
            const ComPtr<IZItem> film = list.Add(Film({25, 1}), "in=0 out=1");
            // The counter lives in the callback, which is why it is mutable. The news arrives with
            // the eighth frame, number 7.
            list.listener->onFrame = [&, shown = 0](const Record::Entry&) mutable {
                if (++shown != 8) return;
                // The call is made on another thread, and get() holds this frame's callback until
                // it is done, so the news always comes at the same frame.
                std::async(std::launch::async, [&] {
                    const std::string news = std::string("change_type=break ") + part;
                    EXPECT_EQ(film->FileNameSet(BStr(Film({25, 1})), BStr(news)), S_OK);
                }).get();
            };
            const std::vector<Z_TIMECODE> codes = TimecodesOf(list);
            // The film gives 25 frames and the news 10, as both parts last 0.4 s at 25 a second.
            ASSERT_EQ(codes.size(), 35u);
            for (size_t i = 1; i < codes.size(); ++i) EXPECT_NE(FormatPoint(codes[i]), FormatPoint(codes[i - 1])) << i;
            // Eight frames of the film and ten of the news are counted on without a gap, 0 to 17.
            // For the frames behind them, just a difference between neighbours is asked, as the
            // film needn't carry on that count.
            for (int i = 0; i < 18; ++i) EXPECT_EQ(TimecodeToFrames(codes[i], 25), i);    // then the film goes on
        }
}

// The converter sends each picture twice: once more after that, too.
TEST(Timecodes, OfAFilmAreItsOwnWhileNewsComeAndGo) {
    std::map<int, std::function<void()>> acts;    // while this picture is shown for the first time
    int last = 0;
    // The position asked for last, zero until then. It is written on another thread, but the
    // callback waits for that thread before it reads the value again.
    double place = 0;
    OnePass list;
    CountFrames(list, {50, 1}, "1");
    const ComPtr<IZItem> film = list.Add(LongFilm(), Pictures(0, 19));
    acts[8] = [&] {
        const std::string news = "change_type=break " + Pictures(100, 149);
        EXPECT_EQ(film->FileNameSet(BStr(LongFilm()), BStr(news)), S_OK);
    };
    acts[110] = [&] {
        EXPECT_EQ(list.playlist->PlaylistPosGet(nullptr, nullptr, &place, nullptr), S_OK);
        // The step of 0.04 s is one picture at 25 a second, so the position moves while the news
        // is on.
        EXPECT_EQ(list.playlist->PlaylistPosSet(0, place += 0.04, 0), S_OK);
    };
    list.Watch([&](IZFrame* frame) {
        const int picture = NumberOf(frame);
        if (picture < 0) return;
        Z_TIME time{};
        frame->FrameTimeGet(&time);
        const int number = int(TimecodeToFrames(time.tcFrame, 50));
        // A picture of the film has to carry twice its number or one more, so picture 7 comes with
        // 14 or 15. The news may begin at any number, since 100 is compared with itself, but from
        // 101 on each frame must follow the one before.
        const int wanted = picture < 100 ? 2 * picture + number % 2 : picture > 100 ? last + 1 : number;
        EXPECT_EQ(number, wanted) << picture;
        last = number;
        double now = 0;
        list.playlist->PlaylistPosGet(nullptr, nullptr, &now, nullptr);
        // The position mustn't fall behind the one that was set; the thousandth allows for
        // rounding.
        EXPECT_GE(now + 0.001, place) << picture;
        // Taking the act out of the map before it runs keeps the second showing of the same
        // picture from starting it again, and lets the empty map prove at the end that both acts
        // took place.
        if (const auto due = acts.extract(picture)) std::async(std::launch::async, due.mapped()).get();
    });
    list.Play();
    EXPECT_TRUE(acts.empty());
}

// Its first picture comes behind that of the film at the same time.
TEST(Timecodes, OfABreakAreItsOwnWhateverHappensInIt) {
    enum Act { PositionInIt, PositionFromTheFilm, News };
    for (const Act act : {PositionInIt, PositionFromTheFilm, News})
        for (const char* mode : {"0", "1"}) {
            SCOPED_TRACE(std::to_string(act) + ", active_frc " + mode);
            OnePass list;
            CountFrames(list, {25, 1}, mode);
            const ComPtr<IZItem> film = list.Add(LongFilm(), Pictures(0, 19));
            ComPtr<IZItem> inFilm;
            // The break lies at 0.4 s, the time of picture 10, which is still shown before it. The
            // item handed back is needed to interrupt the break itself and not the film.
            film.As<IZBreaks>()->BreaksAdd(0.4, nullptr, BStr(LongFilm()), BStr(Pictures(100, 119)), inFilm.Put());
            auto interrupt = [&](const std::string& pictures) {
                EXPECT_EQ(inFilm.As<IZFile>()->FileNameSet(BStr(LongFilm()), BStr("change_type=break " + pictures)),
                          S_OK);
            };
            std::map<int, std::function<void()>> acts;    // while this picture is shown
            if (act == News) {
                acts[105] = [&] { interrupt(Pictures(200, 209)); };
                acts[204] = [&] { interrupt(Pictures(220, 229)); };
            } else {
                // At 25 a second, second 1 is number 25, which by the sums below belongs to
                // picture 114 in the break. It is reached once from picture 105 of the break and
                // once from picture 5 of the film.
                acts[act == PositionInIt ? 105 : 5] = [&] { EXPECT_EQ(list.playlist->PlaylistPosSet(0, 1, 0), S_OK); };
            }
            int last = 0, news = 0;    // the number of the latest picture, and of the first one that interrupts
            list.Watch([&](IZFrame* frame) {
                const int picture = NumberOf(frame);
                if (picture < 0) return;
                Z_TIME time{};
                frame->FrameTimeGet(&time);
                const int number = int(TimecodeToFrames(time.tcFrame, 25)), place = picture % 100;
                // This has to come before last is overwritten, as the first picture of the news
                // continues the count of the break.
                if (picture == 200) news = last + 1;
                // Picture 105 is wanted as 11 + 5 = 16, and picture 12 of the film as 32, because
                // the 20 pictures of the break lie before it. The remainder by 20 makes 220 start
                // at the same number as 200, so the second news counts from where the first one
                // began.
                const int wanted = picture >= 200   ? news + place % 20
                                   : picture >= 100 ? 11 + place
                                                    : place + (place > 10 ? 20 : 0);
                EXPECT_EQ(number, wanted) << picture;
                last = number;
                if (const auto due = acts.extract(picture)) std::async(std::launch::async, due.mapped()).get();
            });
            // Whatever happened, the break must run to its last picture and the film go on with
            // 11, the one after the picture shown before the break.
            EXPECT_TRUE(list.Play().ends_with("-119 11-19"));
            EXPECT_TRUE(acts.empty());
        }
}

TEST(Timecodes, APauseHoldsThatOfTheList) {
    constexpr Rate kOutputs[] = {{25, 1}, {30000, 1001}, {50, 1}};
    for (const Rate& output : kOutputs)
        for (const char* mode : {"0", "1"}) {
            SCOPED_TRACE(std::to_string(output.rate) + ", active_frc " + mode);
            OnePass list;
            CountFrames(list, output, mode);
            // One item is held at its start and the other at its end, 0.2 s each, so the pass
            // shows 0.8 s of film and 0.4 s of standing pictures.
            for (const char* halt : {"pause_in", "pause_out"})
                list.Add(Film({25, 1}), "in=0 out=0.4").As<IZProps>()->PropsSet(ToUtf16(halt).c_str(), u"0.2");
            std::vector<int> numbers;
            for (const Z_TIMECODE& code : TimecodesOf(list))
                numbers.push_back(int(TimecodeToFrames(code, output.PerSecond())));
            const size_t frames = numbers.size();
            // Only neighbours that are equal are merged. A number that came back later would
            // survive this and fail in the count at the end.
            numbers.erase(std::unique(numbers.begin(), numbers.end()), numbers.end());
            // At 25 a second there must be at least 10 frames more than numbers, which proves that
            // the pauses were really sent out, and 20 numbers, give or take one.
            EXPECT_GE(frames, numbers.size() + size_t(0.4 * output.PerSecond()));
            EXPECT_NEAR(double(numbers.size()), 0.8 * output.PerSecond(), 1);
            for (size_t i = 0; i < numbers.size(); ++i) ASSERT_EQ(numbers[i], int(i));
        }
}

// Also with the frames that are on their way when the speed changes.
TEST(Timecodes, AtAnotherSpeedAListTellsThatOfEachPicture) {
    for (int repeats : {1, 2})    // of each picture, at the normal speed
        for (const char* mode : {"0", "1"}) {
            SCOPED_TRACE(std::to_string(repeats) + ", active_frc " + mode);
            OnePass list;
            CountFrames(list, {25 * repeats, 1}, mode);
            list.Add(LongFilm(), Pictures(0, 99));
            // Turns are taken from the back, so the one at picture 30 comes first.
            std::vector<std::pair<int, double>> turns{{90, 0.5}, {80, 1}, {20, -1}, {60, 1}, {30, 2}};
            double speed = 1;
            std::vector<int> late;    // by how many frames each one's number lies behind its picture's
            list.Watch([&](IZFrame* frame) {
                const int picture = NumberOf(frame);
                if (picture < 0) return;
                Z_TIME time{};
                frame->FrameTimeGet(&time);
                // With two repeats, picture 10 may carry number 20 or 21, which gives 0 or 1; with
                // one repeat nothing but 0 is allowed.
                late.push_back(int(TimecodeToFrames(time.tcFrame, 25 * repeats)) - picture * repeats);
                // Multiplying by the speed turns the comparison round when the list runs
                // backwards: a turn is due once its picture is reached or passed in the current
                // direction.
                if (turns.empty() || (picture - turns.back().first) * speed < 0) return;
                speed = turns.back().second;
                turns.pop_back();
                std::async(std::launch::async, [&] { list.file->FileRateSet(speed); }).get();
            });
            list.Play();
            list.Close();
            EXPECT_GT(late.size(), 90u);
            EXPECT_THAT(late, testing::Each(testing::AllOf(testing::Ge(0), testing::Lt(repeats))));
        }
}

TEST(Timecodes, AFilmCountsFromItsStartAtItsOwnRate) {
    for (const Rate& rate : {Rate{15, 1}, Rate{100, 1}}) {
        OnePass list;
        const ComPtr<IZItem> item = list.Add(Film(rate), "start_timecode=00:00:10:00");
        // One second after the start timecode is frame 15 or 100. The rate itself can serve as
        // that index because both divisors are 1.
        const Z_TIMECODE second = ParseTimeText("00:00:11:00", rate.PerSecond());
        ComPtr<IZFrame> frame;
        ASSERT_EQ(item->FileFrameGetByTC(&second, frame.Put()), S_OK);
        EXPECT_EQ(NumberOf(frame.Get()), rate.rate);
        const std::vector<Z_TIMECODE> codes = TimecodesOf(list);
        EXPECT_EQ(FormatTimecode(codes.at(0)), "00:00:10:00");
        EXPECT_EQ(FormatTimecode(codes.at(rate.rate)), "00:00:11:00");
    }
}

TEST(Timecodes, PointsInTextsCountAtTheFilmsRate) {
    for (const auto& [rate, pictures] : {std::pair(Rate{30, 1}, "45-62"), std::pair(Rate{24000, 1001}, "39-50")}) {
        OnePass list;
        // The same text means different pictures: at 30 a second the points are 45 and 63, at
        // 24000/1001 they count 24 to the second and are 39 and 51. The out point isn't shown.
        list.Add(Film(rate), "in=00:00:01:15 out=00:00:02:03");
        EXPECT_EQ(list.Play(), pictures);
    }
}

// Also where the film has been opened before, as the next one always is.
TEST(Timecodes, PointsThatAreOptionsHoldInTheFirstPass) {
    const std::string film = MakeClip({.name = "timecode.mov", .more = "-timecode 10:00:00:00"});
    for (const char* isOpened : {"false", "true"})
        for (const bool isNext : {false, true}) {
            SCOPED_TRACE(std::string(isOpened) + (isNext ? " next" : " first"));
            OnePass list;
            list.Set("object::file.check_at_add", isOpened);
            if (isNext) list.Add(Film({25, 1}), Pictures(100, 104));
            const auto item = list.Add(film).As<IZProps>();
            // The film's own timecode starts at ten hours, so these points are frames 20 and 30.
            // They are set after the item was added, and must hold whether or not it was opened by
            // then.
            EXPECT_EQ(item->PropsSet(u"file::tc_in", u"10:00:00:20"), S_OK);
            EXPECT_EQ(item->PropsSet(u"file::tc_out", u"10:00:01:05"), S_OK);
            EXPECT_EQ(list.Play(), isNext ? "100-104 20-29" : "20-29");
            // Ten pictures at 25 a second last 0.4 s, and the five of the film in front add 0.2 s.
            EXPECT_NEAR(list.Duration(), isNext ? 0.6 : 0.4, 1e-6);
        }
}

// It has been opened at its first picture before.
TEST(Timecodes, PointsThatAreOptionsHoldForTheFirstFilmOfANestedList) {
    const std::string film = MakeClip({.name = "timecode.mov", .more = "-timecode 10:00:00:00"});
    // Both ranges name the same pictures, once as timecodes and once in seconds: 0.8 * 25 = 20 and
    // 1.2 * 25 = 30.
    const std::pair<const char16_t*, const char16_t*> ranges[][2] = {
        {{u"file::tc_in", u"10:00:00:20"}, {u"file::tc_out", u"10:00:01:05"}},
        {{u"file::in", u"0.8"}, {u"file::out", u"1.2"}}};
    for (const auto& range : ranges) {
        OnePass list;
        const auto nested = list.Add("", "playlist").As<IZPlaylist>();
        ComPtr<IZItem> item;
        ASSERT_EQ(nested->PlaylistAdd(nullptr, BStr(film), nullptr, nullptr, item.Put()), S_OK);
        for (const auto& [option, value] : range) EXPECT_EQ(item.As<IZProps>()->PropsSet(option, value), S_OK);
        EXPECT_EQ(list.Play(), "20-29");
    }
}

TEST(Timecodes, AreKeptOrRefusedUntilTheRateIsKnown) {
    OnePass list;
    const Z_TIMECODE in = ParseTimeText("00:00:01:10", 30), out = ParseTimeText("00:00:01:20", 30);
    // The list is still empty, so there is no rate by which a timecode could become a time, and
    // the call must fail instead of guessing.
    EXPECT_EQ(list.file->FileInOutSetTC(&in, &out), FILE_E_WRONG_STATE);
    EXPECT_EQ(list.file->FilePosSetTC(&in), FILE_E_WRONG_STATE);
    list.Set("object::file.check_at_add", "false");
    const ComPtr<IZItem> item = list.Add(Film({30, 1}));
    // This item hasn't been opened either, but it accepts the points and applies them later: at 30
    // a second they are frames 40 and 50.
    ASSERT_EQ(item->FileInOutSetTC(&in, &out), S_OK);
    EXPECT_EQ(list.Play(), "40-49");
}

TEST(Timecodes, OfASongCountAtTwentyFive) {
    const std::string song = MakeClip({.name = "song.mp3", .frames = 0, .soundSeconds = 4, .sound = "-c:a libmp3lame"});
    // At 25 a second the points are 35 / 25 = 1.4 s and 55 / 25 = 2.2 s.
    const Z_TIMECODE in = ParseTimeText("00:00:01:10", 25), out = ParseTimeText("00:00:02:05", 25);
    for (const char* isOpened : {"true", "false"}) {
        SCOPED_TRACE(isOpened);
        OnePass list;
        list.Set("object::file.check_at_add", isOpened);
        const ComPtr<IZItem> item = list.Add(song);
        ComPtr<IZFrame> picture;
        EXPECT_EQ(item->FileFrameGet(1, 0, picture.Put()), FILE_E_NO_VIDEO);
        ASSERT_EQ(item->FileInOutSetTC(&in, &out), S_OK);
        list.Play();
        double from = 0, to = 0;
        // The points are read after the pass, when the song has been opened in both cases. The 0.8
        // s between them make the 24 frames expected below.
        item->FileInOutGet(&from, &to, nullptr);
        EXPECT_THAT(std::pair(from, to), testing::Pair(1.4, 2.2));
        EXPECT_EQ(list.FramesBetween("start", "EOF"), 24);    // 30 a second
    }
}

TEST(ListTime, IsOnEveryFrameAroundASkip) {
    OnePass list;
    list.Set("active_frc", "1");
    Z_VID_PROPS format{};
    format.eVideoFormat = eZVF_HD720_50p;    // the pacing thread shows each picture twice
    list.playlist.As<IZFormat>()->FormatVideoSet(eZFT_Convert, &format);
    for (int first : {0, 50, 100}) list.Add(LongFilm(), Pictures(first, first + 49));
    list.playlist->PlaylistPosSet(1, 0, 0);
    AtPicture(list, 60, [&] { list.playlist->PlaylistPosSet(2, 0, 0); });
    list.Play();
    for (const Record::Entry& frame : list.record.Frames())
        ASSERT_NEAR(frame.start - frame.number / 25.0, frame.number / 50 * 2, 0.03) << frame.number;
}

// The converter still has it behind a switch.
TEST(Timecodes, APictureOfTheItemBeforeBeginsAStretchUnlessAPauseHeldIt) {
    TestList list, other;
    list.Set("active_frc", "1");
    // The cast reaches past the interface to the timecode object inside the list, so that a frame
    // can be handed to it directly, without playing.
    PlaylistTimecode& timecode = static_cast<CCoZPlaylist*>(list.playlist.Get())->List().timecode;
    for (const auto& [flags, wanted] : {std::pair<uint32_t, uint32_t>(0, eZFF_Break),
                                        {eZFF_Dup, eZFF_Break},
                                        {eZFF_Break, eZFF_Break},
                                        {eZFF_Pause, eZFF_Pause}}) {
        Z_TIME time{0, 0, {}, flags};
        // The time is presented as coming from another list's object, and the answer must be
        // S_FALSE. A repeat flag gives way to the break flag, while a pause flag stays as it is.
        EXPECT_EQ(timecode.ApplyPlaylistTimecode(other.playlist.Get(), &time, nullptr), S_FALSE);
        EXPECT_EQ(time.eFFlags, wanted) << flags;
    }
}
