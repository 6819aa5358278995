// An operator's hands on a list: pause, jog, shuttle, marks. Whatever the order of the calls, the picture that was
// asked for is the one that stands.
#include <cmath>
#include <mutex>
#include <thread>

#include "foundation/Timecode.h"
#include "platform/system/Thread.h"
#include "platform/system/WorkPool.h"
#include "tests/playlist/PictureRuns.h"

using namespace nolvaret;

namespace {

// Adds to the list what an operator sees and does. The checks wait for what the record shows
// instead of for a time, so they hold on slow machines too.
struct Operator : OnePass {
    // A pause shows the picture. It comes at all: else the test's time runs out.
    void Stands(int number, const std::string& where) {
        SCOPED_TRACE(where);
        record.WaitUntil([&](const std::vector<Record::Entry>& entries) {
            const size_t count = entries.size();
            auto isIt = [&](const Record::Entry& entry) {
                return entry.event.empty() && entry.number == number && (entry.flags & eZFF_Pause) == eZFF_Pause;
            };
            // One frame could be the last of a movement. Two in a row with the same number and the
            // pause flag show that the picture stands.
            return count > 1 && isIt(entries[count - 1]) && isIt(entries[count - 2]);
        });
        EXPECT_EQ(Count("EOF"), 0);
        EXPECT_EQ(State(), eZS_Paused);
    }
    // The pause is asked for while the given picture goes out, and a later one is held: PauseAt(5)
    // stands on 6 or beyond. The wait is for a higher number, so this serves play forwards and not
    // backwards.
    void PauseAt(int number) {
        AtPicture(*this, number, [this] { file->FilePlayPause(0); });
        ASSERT_EQ(Start(), S_OK);
        record.WaitUntil([&](auto& entries) { return entries.back().number > number; });
    }
    // Makes the list convert its output to a small picture at the given rate. At 50 a picture of a
    // film with 25 goes out as two frames.
    void ConvertTo(double rate) {
        Z_VID_PROPS format{};
        format.nWidth = 320, format.nHeight = 180, format.dblRate = rate;
        playlist.As<IZFormat>()->FormatVideoSet(eZFT_Convert, &format);
    }
    // The picture that a pause shows.
    int Held() {
        // For tests that can't know beforehand which picture the pause will catch. They take the
        // number from here and count on from it.
        int held = -1;
        record.WaitUntil([&](auto& entries) {
            const size_t count = entries.size();
            held = entries.back().number;
            return (entries.back().flags & eZFF_Pause) == eZFF_Pause && entries[count - 2].number == held;
        });
        return held;
    }
};

// Frame gives the seconds of one picture, by which tests turn numbers into positions: with 30000 /
// 1001 pictures a second, number 60 lies at 60 * 1001 / 30000 = 2.002 s.
struct FilmKind {
    Clip clip;
    double Frame() const { return double(clip.rateDivisor) / clip.rate; }
};

// The films differ in what it takes to reach a picture. The first has key frames so rarely that
// decoding must begin at its start, the MPEG-2 ones have one every 12 pictures, and in ProRes each
// picture stands for itself. B-frames add pictures that are stored in another order than they are
// shown.
const FilmKind kFilms[] = {
    {{.name = "rare.mp4", .video = "-c:v libx264 -preset ultrafast -g 999 -bf 2 -pix_fmt yuv420p"}},
    {{.name = "mpeg2.ts",
      .rate = 30000,
      .rateDivisor = 1001,
      .video = "-c:v mpeg2video -q:v 3 -g 12 -bf 2",
      .sound = "-c:a mp2"}},
    {{.name = "intra.mov", .rate = 24000, .rateDivisor = 1001, .video = "-c:v prores_ks", .sound = "-c:a pcm_s16le"}},
    {{.name = "fast.mkv", .rate = 60000, .rateDivisor = 1001, .video = "-c:v mpeg2video -q:v 3 -g 12 -bf 2"}},
};

// Ten pictures, numbered from 200 on.
void AddAdvert(const ComPtr<IZItem>& item, double time) {
    // The time counts in seconds of the item. The function returns nothing because a fatal
    // assertion needs that, and it leaves this function and not the test.
    ComPtr<IZItem> advert;
    ASSERT_EQ(item.As<IZBreaks>()->BreaksAdd(time, nullptr, BStr(LongFilm()), BStr(Pictures(200, 209)), advert.Put()),
              S_OK);
}

}    // namespace

TEST(Operator, APositionInAPauseIsTheSamePictureAtEveryRate) {
    for (const FilmKind& film : kFilms) {
        Operator list;
        list.Add(MakeClip(film.clip));
        list.PauseAt(5);
        for (double rate : {1, -1, 8, -8}) {
            list.file->FileRateSet(rate);
            // The order leads back and forth and includes both ends. At 99 nothing follows for a
            // decoder to wait for, and at 0 nothing lies before.
            for (int number : {60, 0, 99, 33}) {
                list.file->FilePosSet(number * film.Frame(), 0);
                list.Stands(number, film.clip.name + " at " + std::to_string(rate));
            }
        }
    }
}

// The out mark is the time at which the range has ended, so going to 80 shows 79, while the in
// mark belongs to the range and shows 20. The second film is there to be gone to by mistake.
TEST(Operator, AMarkThatIsGoneToStaysOnAir) {
    for (const FilmKind& film : kFilms) {
        const double frame = film.Frame();
        Operator list;
        const ComPtr<IZItem> item = list.Add(MakeClip(film.clip));
        list.Add(MakeClip({.name = "next.mp4"}));
        list.PauseAt(25);
        item->FileInOutSet(20 * frame, 80 * frame);
        for (double rate : {1, -1}) {
            list.file->FileRateSet(rate);
            // Exactly at the out mark the item is over, and backwards or forwards the list could
            // move on from there. It has to stay on the last picture instead.
            item->FilePosSet(80 * frame, 0);
            list.Stands(79, film.clip.name + ", out");
            item->FilePosSet(20 * frame, 0);
            list.Stands(20, film.clip.name + ", in");
        }
    }
}

// A change to an item must reach the picture on hold without a step. Each option is set and taken
// back, and the same picture has to return as it was.
TEST(Operator, WhatIsSetOnAnItemInAPauseIsSeenAtOnce) {
    for (const char* byReference : {"false", "true"}) {
        Operator list;
        list.Set("object::pause.use_reference", byReference);
        const auto item = list.Add(LongFilm()).As<IZProps>();
        list.PauseAt(30);
        list.file->FilePosSet(4, 0);
        for (double rate : {1, -1, 1}) {    // a turn moves nothing either
            list.Stands(100, "before");
            list.file->FileRateSet(rate);
            item->PropsSet(u"object::mirror", u"horz");
            // The mirrored picture can't be read as 100 any more, which is how the record shows
            // that the change has arrived.
            list.record.WaitUntil([](auto& entries) { return entries.back().number != 100; });
            item->PropsSet(u"object::mirror", u"");
            list.Stands(100, "after");
        }
        // Copies the bytes while the frame is held, since the pointer belongs to it. An overlay
        // leaves the number readable, so the comparison has to be of the whole picture.
        auto look = [&] {
            ComPtr<IZFrame> frame;
            int32_t bytes = 0;
            uint8_t* video = nullptr;
            if (list.object->ObjectFrameGet(frame.Put()) == S_OK) frame->FrameVideoGetBytes(&bytes, &video);
            return std::vector<uint8_t>(video, video + bytes);
        };
        const std::vector<uint8_t> plain = look();
        item->PropsSet(u"object::overlay_timecode", u"true");
        while (look() == plain) std::this_thread::yield();
        item->PropsSet(u"object::overlay_timecode", u"false");
        while (look() != plain) std::this_thread::yield();
        item->PropsSet(u"file::aspect_ratio", u"16:9");
        // The shape isn't part of the bytes, so it is asked from the frame's properties until the
        // new one shows up.
        for (Z_AV_PROPS shown{}; shown.vidProps.nAspectX != 16; std::this_thread::yield()) {
            ComPtr<IZFrame> frame;
            if (list.object->ObjectFrameGet(frame.Put()) == S_OK) frame->FrameAVPropsGet(&shown);
        }
        // In a pause this call is a step by one picture in the direction of the rate. The last
        // rate above is 1, so it leads from 100 to 101.
        list.file->FilePlayPause(0);
        list.Stands(101, "a step");
    }
}

TEST(Operator, AnotherTrackIsHeardBetweenTwoPictures) {
    for (Clip clip : {kFilms[0].clip, kFilms[3].clip}) {
        clip.name = "tracks.mkv";
        clip.sound = "-c:a pcm_s16le";
        // The sound is taken twice, and the second track is mixed down to one channel. The number
        // of channels then tells which track is heard.
        clip.more = "-map 0:v -map 1:a -map 1:a -ac:a:1 1";
        for (int step : {1, -1}) {
            SCOPED_TRACE(clip.video + " by " + std::to_string(step));
            Operator list;
            list.Set("rate_control", "1");
            // The film loops, so there are pictures for as long as the change of track takes.
            const auto item = list.Add(MakeClip(clip), "loop=true").As<IZProps>();
            list.file->FileRateSet(step);
            ASSERT_EQ(list.Start(), S_OK);
            list.record.WaitForFrames(3);
            for (int track : {1, 0}) {
                item->PropsSet(u"file::audio_track", track ? u"1" : u"0");
                // Track 1 has 2 - 1 = 1 channel and track 0 has two. Waiting for each makes sure
                // that both changes happen during play.
                list.record.WaitUntil([&](auto& entries) { return entries.back().channels == 2 - track; });
            }
            list.Close();
            std::vector<Record::Entry> frames = list.record.Frames();
            std::erase_if(frames, [](auto& frame) { return (frame.flags & eZFF_Pause) == eZFF_Pause; });
            // Neighbours must differ by exactly one step, also across the end of the loop:
            // backwards 0 is followed by 0 - 1 + frames, the last one. A picture left out or
            // repeated while the track changes would break this.
            for (size_t i = 1; i < frames.size(); ++i)    // a slow machine lets a picture stand
                ASSERT_EQ(frames[i].number, (frames[i - 1].number + step + clip.frames) % clip.frames) << i;
        }
    }
}

TEST(Operator, EachStepCounts) {
    Operator list;
    list.Add(LongFilm());
    list.PauseAt(5);
    auto step = [&](int times) {
        while (times-- > 0) list.file->FilePlayPause(0);
    };
    // The position of 4 s is picture 100. The steps may be given before it has been shown, and
    // they count from it all the same: 103, then 108.
    list.file->FilePosSet(4, 0);
    step(3);
    list.Stands(103, "behind a position");
    step(5);
    list.Stands(108, "at once");
    step(5);
    // A position replaces the steps that came before it and may still be under way: 2 s is picture
    // 50, not 55.
    list.file->FilePosSet(2, 0);
    list.Stands(50, "before a position");
}

TEST(Operator, EachStepShowsItsPictureOnceAtEveryRate) {
    for (const char* mode : {"0", "1"})
        for (double rate : {0.01, 0.3, 3.0, -2.0, 8.0, -8.0}) {
            SCOPED_TRACE(testing::Message() << "rate " << rate << " in mode " << mode);
            Operator list;
            list.Set("active_frc", mode);
            list.Add(LongFilm());
            list.PauseAt(5);
            list.file->FileRateSet(rate);
            list.file->FilePosSet(4, 0);
            list.Stands(100, "a position");
            // Forgets the way to picture 100, so that the runs below hold the steps and nothing
            // else.
            list.record.Forget();
            for (int i = 0; i < 5; ++i) list.file->FilePlayPause(0);
            list.Stands(rate > 0 ? 105 : 95, "steps");
            // Five steps from 100 end on 105, which is held. The pictures passed on the way are
            // expected once each, from 100 to 104, or down to 96 when going back.
            EXPECT_EQ(list.Runs(), rate > 0 ? "100-104" : "100-96");
        }
}

TEST(Operator, TheFirstStepsBehindFastPlayLeaveNothingOut) {
    const struct {
        // A turn of 0 means that the rate stays as it is. Else the direction changes right before
        // the pause, while pictures of the fast play are still on their way.
        double rate, turn = 0;    // just before the pause
    } cases[] = {{3}, {4}, {-2}, {2, -1}, {3, -1}, {4, -1}, {-2, 1}};
    for (const auto [rate, turn] : cases) {
        SCOPED_TRACE(testing::Message() << rate << ", then " << turn);
        Operator list;
        list.Set("active_frc", "1");
        list.Set("rate_control", "1");
        list.Add(LongFilm());
        list.file->FilePosSet(4, 0);
        list.file->FileRateSet(rate);
        ASSERT_EQ(list.Start(), S_OK);
        list.record.WaitForFrames(8);
        if (turn != 0) list.file->FileRateSet(turn);
        list.file->FilePlayPause(0);
        // The picture before stands until then.
        while (static_cast<CCoZPlaylist*>(list.playlist.Get())->PauseAwaitsPicture()) std::this_thread::yield();
        // What was recorded so far may stem from the time before the pause had its picture. Two
        // new entries are awaited so that Held looks at what stands now.
        list.record.Forget();
        list.record.WaitUntil([](auto& entries) { return entries.size() > 1; });
        int stands = list.Held();
        for (int i = 0; i < 4; ++i) {
            list.file->FilePlayPause(0);
            // The turn, if there is one, decides the direction, else the rate does. From 40 after
            // {4, -1} the steps have to show 39, 38, 37 and 36, and not every fourth picture.
            list.Stands(stands += (turn != 0 ? turn : rate) > 0 ? 1 : -1, "a step");
        }
    }
}

// The picture there was read for a speed at which it stands for many.
TEST(Operator, TheFirstStepBehindAJumpAtHighSpeedLeavesNothingOut) {
    Operator list;
    list.Set("active_frc", "1");
    list.Set("rate_control", "1");
    list.Add(LongFilm());
    list.Add(LongFilm());
    ASSERT_EQ(list.Start(), S_OK);
    for (int number : {105, 127, 150, 171}) {
        list.file->FileRateSet(8);
        list.Start();
        // Going to the other film and back while the rate is 8 makes the list read picture 105 and
        // the rest for that speed. The rate of 1 and the pause follow before it has been used.
        list.playlist->PlaylistPosSet(1, 0, 0);
        list.playlist->PlaylistPosSet(0, number / 25.0, 0);
        list.file->FileRateSet(1);
        list.file->FilePlayPause(0);
        list.Stands(number, "the jump");
        // The step must find the very next picture, though at a rate of 8 the reading may have
        // passed over it.
        list.file->FilePlayPause(0);
        list.Stands(number + 1, "a step");
    }
}

TEST(Operator, StepsCountThatHaventBeenShownWhenTheWheelTurns) {
    Operator list;
    list.Add(LongFilm());
    // Acts at two pictures and once at each: next goes from 100 to 102 and then to -1, which no
    // picture has.
    list.listener->onFrame = [&, next = 100](const Record::Entry& frame) mutable {
        if (frame.number != next) return;
        next = next == 100 ? 102 : -1;
        // The calls come from another thread, as a client's would, while the frame's own callback
        // waits for them. So no further picture can slip in between.
        std::async(std::launch::async, [&] {
            if (frame.number == 102) list.file->FileRateSet(-1);
            // The first of the six calls pauses on 101 and the other five are steps, which makes
            // 106. At 102 some of them are still to be shown when the direction changes.
            for (int i = 0; frame.number == 100 && i < 6; ++i) list.file->FilePlayPause(0);
        }).get();
    };
    ASSERT_EQ(list.Start(), S_OK);
    list.Stands(106, "the turn");
    list.file->FilePlayPause(0);
    list.Stands(105, "a step back");
    // From 102 the list goes straight to 106: the turn brings the goal of the steps at once
    // instead of dropping those that are left.
    EXPECT_EQ(list.Runs(), "0-102 106 106");
    auto jog = [&](int rate, int steps) {
        list.file->FileRateSet(rate);
        while (steps-- > 0) list.file->FilePlayPause(0);
    };
    // Steps add up over several turns, whether they have been shown or not: 105 + 5 - 1 = 109.
    jog(1, 5), jog(-1, 1);
    list.Stands(109, "on and back");
    // Again by sum: 109 + 3 - 7 + 2 - 1 = 106.
    jog(1, 3), jog(-1, 7), jog(1, 2), jog(-1, 1);
    list.Stands(106, "to and fro");
}

TEST(Operator, StepsLeadIntoTheNextFilmWhenTheWheelTurns) {
    Operator list;
    list.Add(LongFilm(), Pictures(20, 29));
    list.Add(LongFilm(), Pictures(100, 109));
    list.PauseAt(25);
    const int stands = list.Held();
    for (int i = 0; i < 8; ++i) list.file->FilePlayPause(0);
    list.file->FileRateSet(-1);
    // The steps are counted across the border of the films. From 26 eight of them lead to 34,
    // which is 4 behind the last picture of the first film, and so to 104.
    list.Stands(100 + stands + 8 - 30, "on");
    for (int i = 0; i < 8; ++i) list.file->FilePlayPause(0);
    list.file->FileRateSet(1);
    list.Stands(stands, "back");
}

// Its three calls come at once.
TEST(Operator, AStepBackLeadsIntoABreakAndIntoThePassBefore) {
    // The break at 0.2 s comes behind picture 5, which begins at that time. So 5 lies before its
    // first picture, 200, and 6 behind its last one, 209. In a loop the pass before ends with 9.
    const struct {
        const char* name;
        bool hasBreak;
        int from, to;
    } cases[] = {{"a loop's first picture", false, 0, 9},
                 {"the first one of a break", true, 200, 5},
                 {"the first one behind it", true, 6, 209}};
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        Operator list;
        const ComPtr<IZItem> item = list.Add(LongFilm(), Pictures(0, 9));
        if (c.hasBreak)
            AddAdvert(item, 0.2);
        else
            list.Set("loop", "true");
        list.PauseAt(2);
        // Steps forward until the wanted picture stands. Each round waits for another number, as a
        // step given too early would lead past it.
        for (int held = list.Held(); held != c.from; held = list.Held()) {
            list.file->FilePlayPause(0);
            list.record.WaitUntil(
                [&](auto& entries) { return entries.back().event.empty() && entries.back().number != held; });
        }
        // Back, a step, and forward again. The step has to be taken in the direction that held
        // when it was given, though the rate is 1 again before its picture comes.
        list.file->FileRateSet(-1);
        list.file->FilePlayPause(0);
        list.file->FileRateSet(1);
        list.record.Forget();
        list.record.WaitUntil([&](auto& entries) { return entries.size() > 1; });
        EXPECT_EQ(list.Held(), c.to);
    }
}

// Nothing follows it in the film's buffer.
TEST(Operator, TheLastPictureOfAnotherFilmComesAtOnce) {
    Operator list;
    list.Add(MakeClip({.frames = 50}));
    list.Add(LongFilm());
    // Begins in the second film, so the jump below has to go to a film that isn't on air.
    ASSERT_EQ(list.playlist->PlaylistPosSet(1, 0, 0), S_OK);
    list.PauseAt(100);
    const auto begin = std::chrono::steady_clock::now();
    // 1.96 s is picture 49, the last of 50. Whoever waits for a further picture behind it, to be
    // sure of having the right one, gets none.
    EXPECT_EQ(list.playlist->PlaylistPosSet(0, 1.96, 0), S_OK);
    EXPECT_LT(std::chrono::steady_clock::now() - begin, std::chrono::seconds(8));    // it would wait for ten
    list.Stands(49, "its last picture");
}

// The same count as in a list: 4 s is picture 100, five steps make 105 even though the turn
// follows at once, and a step back gives 104.
TEST(Operator, AFilmWithoutAListCountsTheStepsToo) {
    TestFile film(TestFile::Client);
    ASSERT_EQ(film.Load(LongFilm()), S_OK);
    auto awaitPause = [&](int number) {
        film.record.WaitUntil([&](auto& entries) {
            return entries.back().number == number && (entries.back().flags & eZFF_Pause) == eZFF_Pause;
        });
    };
    film.file->FilePlayStart();
    film.record.WaitForFrames(3);
    film.file->FilePlayPause(0);
    film.file->FilePosSet(4, 0);
    awaitPause(100);
    for (int i = 0; i < 5; ++i) film.file->FilePlayPause(0);
    film.file->FileRateSet(-1);
    awaitPause(105);
    film.file->FilePlayPause(0);
    awaitPause(104);
}

// The pause may hold a picture that came before the turn.
TEST(Operator, FieldsFollowEachOtherWhenThePauseComesWithATurn) {
    // Brightness carries the number of the field: picture N has 40 + 2 * N in its even rows and
    // one more in the odd ones. FFV1 loses nothing, so the values arrive exactly.
    const std::string film = MakeClip({.name = "fields.mkv",
                                       .frames = 50,
                                       .width = 64,
                                       .height = 48,
                                       .video = "-vf \"format=yuv422p,geq=lum='40+2*N+mod(Y,2)':cb=128:cr=128,"
                                                "setfield=tff\" -c:v ffv1 -field_order tt"});
    for (int way : {1, -1}) {
        SCOPED_TRACE(way);
        std::mutex lock;
        std::vector<int> held;    // the fields that a pause has shown
        Operator list;
        list.Set("active_frc", "1");
        list.Set("rate_control", "1");
        list.Watch([&](IZFrame* frame) {
            int32_t bytes = 0;
            uint8_t* video = nullptr;
            Z_TIME time{};
            frame->FrameVideoGetBytes(&bytes, &video);
            frame->FrameTimeGet(&time);
            if (bytes == 0) return;
            // A row takes 128 bytes, two for each of 64 pixels, so this is a brightness in row 20.
            // Less 40 it is the field's number: 20 and 21 for the two fields of picture 10.
            const int shown = video[20 * 128 + 1] - 40;
            std::lock_guard hold(lock);
            const bool stands = (time.eFFlags & eZFF_Pause) == eZFF_Pause;
            // A standing field comes with many frames but is noted once, so the list holds just
            // the changes. The lock is needed because the frames arrive on another thread than the
            // one that reads them.
            if (stands && (held.empty() || held.back() != shown)) held.push_back(shown);
        });
        auto fields = [&] {
            std::lock_guard hold(lock);
            return held;
        };
        list.Add(film);
        list.file->FilePosSet(1, 0);
        // Plays away from the later direction first. The turn and the pause then come together,
        // with pictures of the old direction still in hand.
        list.file->FileRateSet(-way);
        ASSERT_EQ(list.Start(), S_OK);
        list.record.WaitForFrames(8);
        list.file->FileRateSet(way);
        list.file->FilePlayPause(0);
        while (fields().empty()) std::this_thread::yield();
        const int first = fields()[0];
        // Each step waits for its field before the next is given. So it shows if one step brings
        // none, or brings more than one.
        for (size_t steps = 1; steps < 5; ++steps) {
            list.file->FilePlayPause(0);
            while (fields().size() <= steps) std::this_thread::yield();
        }
        // One step is one field here, not one picture of two fields, and the first step already
        // follows the new direction.
        EXPECT_THAT(fields(),
                    testing::ElementsAre(first, first + way, first + 2 * way, first + 3 * way, first + 4 * way));
    }
}

TEST(Operator, AStepToAnItemThatPausesByItselfShowsItsFirstPicture) {
    for (const bool isEntry : {false, true}) {
        SCOPED_TRACE(isEntry ? "behind an entry `pause`" : "pause_in");
        OnePass list;
        for (int first : {0, 100}) {
            // Each film has two pictures, so four steps cover both and cross the border once.
            const ComPtr<IZItem> item = list.Add(LongFilm(), Pictures(first, first + 1));
            if (!isEntry)
                item.As<IZProps>()->PropsSet(u"pause_in", u"0.04");
            else if (first == 0)
                list.playlist->PlaylistCommandAdd(u"pause", u"0.04");
        }
        std::vector<int> stood;
        for (int step = 0; step < 4; ++step) {
            list.file->FilePlayPause(0);    // the first one starts the list
            list.record.WaitUntil([&](const std::vector<Record::Entry>& entries) {
                const Record::Entry& last = entries.back();
                const bool isHeld = last.event.empty() && (last.flags & eZFF_Pause) == eZFF_Pause;
                // The picture that stood before may still come in further frames. Just a held one
                // with another number ends the wait and is noted.
                if (!isHeld || (!stood.empty() && stood.back() == last.number)) return false;
                stood.push_back(last.number);
                return true;
            });
        }
        // The item's own pause falls on the picture that the step leads to. It must neither show
        // it twice nor use up a step: each call brings the next of the four.
        EXPECT_THAT(stood, testing::ElementsAre(0, 1, 100, 101));
    }
}

TEST(Operator, StepsLeaveAHaltInsideANestedList) {
    const struct {
        int item;
        const char16_t* halt;
        // A pause at the end of film 0 holds 9. A stop at its end, or a pause at the start of film
        // 1, holds 100 already, so the steps lead on from there.
        std::vector<int> pictures;    // that stand: in the halt, and behind each step
    } cases[] = {{0, u"pause_out", {9, 100, 101, 102}},
                 {0, u"stop_out", {100, 101, 102, 103}},
                 {1, u"pause_in", {100, 101, 102, 103}}};
    for (const auto& c : cases) {
        SCOPED_TRACE(&c - cases);
        Operator list;
        list.ConvertTo(50);
        const auto nested = list.Add("", "playlist").As<IZPlaylist>();
        ComPtr<IZItem> items[2];
        for (int i : {0, 1})
            nested->PlaylistAdd(nullptr, BStr(LongFilm()), BStr(Pictures(100 * i, 100 * i + 9)), nullptr,
                                items[i].Put());
        items[c.item].As<IZProps>()->PropsSet(c.halt, u"60");
        ASSERT_EQ(list.Start(), S_OK);
        ASSERT_EQ(list.Held(), c.pictures[0]);
        // This call isn't counted as a step: in the first case it and the one after it lead
        // together from 9 to 100. It makes the halt inside the nested list a pause of the outer
        // one.
        list.file->FilePlayPause(0);
        for (size_t i = 1; i < c.pictures.size(); ++i) {
            list.file->FilePlayPause(0);
            list.Stands(c.pictures[i], "a step");
        }
        // Three steps and a turn without waiting in between, as behind a film: in the first case
        // 102 + 3 = 105, and a step back then gives 104.
        for (int step = 0; step < 3; ++step) list.file->FilePlayPause(0);
        list.file->FileRateSet(-1);
        list.Stands(c.pictures.back() + 3, "steps and a turn");
        list.file->FilePlayPause(0);
        list.Stands(c.pictures.back() + 2, "a step back");
    }
}

// As behind a film, in both directions.
TEST(Operator, ATurnOrAStepLeavesThePauseBehindANestedList) {
    const Z_DATETIME farAhead{2200, 1, 1, 0, 0, 0, 0};
    const struct {
        const char *option, *value;
        bool isOfList = false;
    } cases[] = {{"pause_out", "true"},
                 {"pause_out", "60"},
                 {"playlist.on_next", "pause_out", true},
                 {"object::schedule_waitstart", "pause-out", true}};
    for (const auto& c : cases)
        for (const bool isForward : {true, false})
            for (const bool turns : {true, false}) {
                const bool awaits = c.option == std::string("object::schedule_waitstart");
                if (awaits && !turns) continue;    // a step doesn't end that wait
                SCOPED_TRACE(testing::Message() << c.option << " " << c.value << ", " << isForward << turns);
                Operator list;
                const ComPtr<IZItem> before = list.Add(LongFilm(), Pictures(0, 4)), item = list.Add("", "playlist"),
                                     behind = list.Add(LongFilm(), Pictures(40, 44));
                item.As<IZPlaylist>()->PlaylistAdd(nullptr, BStr(LongFilm()), BStr(Pictures(20, 24)));
                // The same pause can come from an option of the nested item, from one of the whole
                // list, or from a wait for the start time of what follows.
                const auto options = c.isOfList ? list.playlist.As<IZProps>() : item.As<IZProps>();
                if (!isForward) {
                    list.file->FileRateSet(-1);
                    list.file->FilePosSet(-1, 0);
                }
                // The start time goes to the item that follows in the direction of play: the one
                // behind when forwards, the one before when backwards.
                if (awaits) (isForward ? behind : before)->ItemStartTimeSet(&farAhead, eZST_Specified);
                // With the nested list on air: the film before it isn't to pause.
                AtPicture(list, 22, [&] { options->PropsSet(BStr(c.option), BStr(c.value)); });
                ASSERT_EQ(list.Start(), S_OK);
                // The nested list has ended with its last picture in the direction of play, and
                // that one is held.
                ASSERT_EQ(list.Held(), isForward ? 24 : 20);
                // Taken back so that the same option can't halt the list again on its way out.
                options->PropsSet(BStr(c.option), u"");
                if (turns) {
                    list.record.Forget();
                    list.file->FileRateSet(isForward ? -1 : 1);
                    ASSERT_EQ(list.Start(), S_OK);
                    list.record.WaitForEvent("EOL");
                    // The turn leads back through the nested list and into the item on its other
                    // side. The picture that was held may be repeated or left at once, so the
                    // first number has two possible values.
                    EXPECT_THAT(list.Runs(), testing::MatchesRegex(isForward ? "2[34]-20 4-0" : "2[01]-24 40-44"));
                } else {
                    list.file->FilePlayPause(0);
                    const int next = isForward ? 40 : 4;
                    // A step leaves in the direction of play: to the first picture of the film
                    // behind, or to the last of the film before.
                    list.record.WaitUntil([&](auto& entries) { return entries.back().number == next; });
                    EXPECT_EQ(list.Held(), next);
                }
            }
}

// In play the film's only key frame stands for it.
TEST(Operator, AStepAtAFastRateShowsNoOtherPicture) {
    Operator list;
    list.Add(MakeClip(kFilms[0].clip));
    list.PauseAt(5);
    list.file->FilePosSet(60 * kFilms[0].Frame(), 0);
    list.Stands(60, "a position");
    list.record.Forget();
    // From the second on, at a rate of -4, a decoder may save work by showing key frames alone.
    // The steps have to give 59 and 58 all the same.
    list.file->FileRateSet(-4);
    for (int number : {59, 58}) {
        list.file->FilePlayPause(0);
        list.Stands(number, "a step");
    }
    // The key frame at the start has number 0. It may be needed to decode the pictures but must
    // not appear among them.
    for (const Record::Entry& frame : list.record.Frames()) EXPECT_GE(frame.number, 50);
}

TEST(Operator, AFilmWhoseTimesRunOnKeepsItsPlace) {
    Operator list;
    const ComPtr<IZItem> item = list.Add(LongFilm());
    item.As<IZProps>()->PropsSet(u"file::no_breaks", u"true");
    list.PauseAt(5);
    list.file->FilePosSet(8, 0);
    // 8 s is picture 200 at 25 a second. The position that the item tells has to agree with the
    // picture, within half of one.
    list.Stands(200, "a position");
    double position = 0;
    item->FilePosGet(&position);
    EXPECT_NEAR(position, 8, 0.02);
    // The new range still holds the picture, but begins elsewhere. A place counted from the in
    // mark would jump here, while the right step goes to 201.
    item->FileInOutSet(2, 9.9);
    list.file->FilePlayPause(0);
    list.Stands(201, "behind new marks");
}

// At the slowest rate each one stands for a hundred frames.
TEST(Operator, WhatComesNextDoesntWaitForASlowPicture) {
    using Act = std::function<void(OnePass&, IZFile & film)>;
    // For each of these acts the wanted picture differs: another item begins with 100, a position
    // of 1 s gives 25, news begin with 200, and normal speed or a new start go on with 1.
    const auto toNext = [](OnePass& list, auto&) { list.playlist->PlaylistPosSet(1, 0, 0); };
    const struct {
        const char* name;
        Act act;
        int next;
    } cases[] = {
        {"another item", toNext, 100},
        {"another item at normal speed", [&](auto& list, auto& film) { toNext(list, film), list.file->FileRateSet(1); },
         100},
        {"normal speed", [](auto& list, auto&) { list.file->FileRateSet(1); }, 1},
        {"a position", [](auto& list, auto&) { list.file->FilePosSet(1, 0); }, 25},
        {"news",
         [](auto&, auto& film) {
             EXPECT_EQ(film.FileNameSet(BStr(LongFilm()), BStr("change_type=break " + Pictures(200, 204))), S_OK);
         },
         200},
        {"a stop", [](auto& list, auto&) { list.file->FilePlayStop(0), list.file->FilePlayStart(); }, 1},
    };
    for (const char* mode : {"0", "1"})
        for (const auto& c : cases) {
            SCOPED_TRACE(std::string(c.name) + " in mode " + mode);
            OnePass list;
            list.Set("active_frc", mode);
            const ComPtr<IZFile> film = list.Add(LongFilm(), Pictures(0, 49)).As<IZFile>();
            list.Add(LongFilm(), Pictures(100, 149));
            // A rate of 0 is taken as the slowest one, not as a standstill: picture 0 stays for
            // very long but time goes on.
            list.file->FileRateSet(0);
            list.listener->onFrame = [&, shown = 0](const Record::Entry&) mutable {
                // Acts in the middle of the long picture, from another thread, and holds up the
                // output until the calls are made.
                if (++shown == 20) std::async(std::launch::async, [&] { c.act(list, *film.Get()); }).get();
            };
            ASSERT_EQ(list.Start(), S_OK);
            list.record.WaitUntil(
                [](auto& entries) { return entries.back().event.empty() && entries.back().number > 0; });
            const std::vector<Record::Entry> frames = list.record.Frames();
            // 20 frames of picture 0 have gone out when the act comes. Fewer than five more may
            // follow, far from the hundred that its time would fill.
            EXPECT_LT(std::ranges::count(frames, 0, &Record::Entry::number), 25);
            EXPECT_EQ(std::ranges::find_if(frames, [](auto& frame) { return frame.number > 0; })->number, c.next);
        }
}

// It converts for itself what the list doesn't.
TEST(Operator, TheRateOfAListCountsOnceInAnItemThatConverts) {
    OnePass list;
    const ComPtr<IZItem> item = list.Add(LongFilm(), Pictures(0, 99));
    item.As<IZProps>()->PropsSet(u"object::internal.convert_frame", u"true");
    // A hundred pictures at double speed make about 50 frames. If both the list and the item
    // applied the rate, there would be about 25.
    list.file->FileRateSet(2);
    list.Play();
    EXPECT_NEAR(list.record.Frames().size(), 50, 2);
}

// It gives its frames other times than they have in the film, and the list converts them once more.
TEST(Operator, AnItemWithItsOwnRateKeepsItsPlace) {
    // The item's own rate and that of the list work together, and the output rate adds another
    // conversion. The place must be told and kept in the film's own time through all of them.
    for (const auto& [own, rate, output] :
         {std::tuple(0.5, 1, 50), {0.5, -1, 50}, {2.0, 1, 50}, {2.0, 1, 25}, {2.0, -1, 25}}) {
        SCOPED_TRACE(testing::Message() << own << " in a list at " << rate << " with " << output);
        Operator list;
        list.ConvertTo(output);
        const ComPtr<IZItem> film = list.Add(LongFilm());
        film.As<IZProps>()->PropsSet(u"object::internal.convert_frame", u"true");
        ASSERT_EQ(film.As<IZFile>()->FileRateSet(own), S_OK);
        list.file->FileRateSet(rate);
        list.listener->onFrame = [&, shown = 0](const Record::Entry&) mutable {
            if (++shown == 30) std::async(std::launch::async, [&] { list.file->FilePlayPause(0); }).get();
        };
        ASSERT_EQ(list.Start(), S_OK);
        // The pause is asked for at the 30th frame, so the one after it is waited for before
        // looking at what is held.
        list.record.WaitForFrames(31);
        const int held = list.Held();
        double position = 0;
        list.file->FilePosGet(&position);
        // The position, in seconds of the film, must be that of the picture on hold, give or take
        // one.
        EXPECT_NEAR(position * 25, held, 1);

        const auto leads = [&](int way, const std::function<void()>& act) {
            const int from = list.Held();
            const size_t before = list.record.Frames().size();
            act();
            list.record.WaitUntil([&](auto& entries) { return entries.back().number != from; });
            const std::vector<Record::Entry> frames = list.record.Frames();
            // Looks at each frame since the act. None may lie on the wrong side of the held
            // picture or more than eight beyond it, which would mean that the place was lost for a
            // moment and found again.
            for (size_t i = before; i < frames.size(); ++i) {
                const int steps = (frames[i].number - from) * way;
                EXPECT_TRUE(steps >= 0 && steps <= 8) << frames[i].number << " from " << from;
            }
        };
        const auto step = [&] {
            for (int i = 0; i < 4; ++i) list.file->FilePlayPause(0);
        };
        const int way = rate > 0 ? 1 : -1;
        leads(way, [&] { step(), list.file->FileRateSet(-rate); });    // some are still to be shown
        leads(-way, step);
        // The list is turned back to its first direction and waits until that has settled. So
        // these steps begin from a standstill, unlike the first ones, which a turn overtakes.
        leads(way, [&] {
            list.file->FileRateSet(rate);
            list.record.WaitForFrames(list.record.Frames().size() + 5);    // it stands
            step();
        });
    }
}

// At high speed a picture stands for many, in the next film too.
TEST(Operator, NormalSpeedBehindAPauseLeavesOutNoPicture) {
    Operator list;
    list.Add(LongFilm(), Pictures(0, 149));
    const ComPtr<IZItem> next = list.Add(LongFilm(), Pictures(200, 229));
    list.file->FileRateSet(8);
    EXPECT_EQ(list.file->FilePlayPause(0), S_OK);
    list.Stands(0, "at high speed");
    // Waits until the next film has been opened, which happens at a rate of 8. What was prepared
    // for that speed must not be used when the rate is 1 again.
    for (eZState state = eZS_Closed; state <= eZS_Closed; next->FileStateGet(&state, nullptr))
        std::this_thread::yield();
    list.file->FileRateSet(1);
    list.Stands(0, "at normal speed");
    const std::string runs = list.Play();
    // Both films have to come whole, from 0 to 149 and 200 to 229, though both were opened for a
    // speed that leaves most pictures out.
    EXPECT_TRUE(runs.ends_with("0-149 200-229")) << runs;    // the pause may have begun with picture 0 twice
}

// The frames that a higher speed leaves out have passed the film by then.
TEST(Operator, NormalSpeedGoesOnFromThePictureThatAPauseHolds) {
    for (double rate : {2, 3, 4}) {
        Operator list;
        list.Set("active_frc", "1");
        list.Add(LongFilm(), Pictures(0, 79));
        list.file->FileRateSet(rate);
        list.PauseAt(24);
        const int held = list.Held();
        list.file->FileRateSet(1);
        // The change of speed moves nothing: the picture on hold stays, even if the film has been
        // read beyond it.
        list.Stands(held, "at normal speed");
        list.Play();
        int last = 0;
        for (const Record::Entry& frame : list.record.Frames()) {
            EXPECT_GE(frame.number, last) << list.Runs();
            // Up to the held picture the numbers may grow by up to 4, the highest of the rates.
            // From there on each must follow the one before it, so a gap right behind the pause
            // would show.
            EXPECT_LE(frame.number, last + (last < held ? 4 : 1)) << list.Runs();
            last = frame.number;
        }
    }
}

TEST(Operator, AStepAtAFastRateStandsAtNormalSpeed) {
    for (double rate : {2, -2}) {
        Operator list;
        list.Set("active_frc", "1");
        list.Add(LongFilm());
        list.file->FileRateSet(rate);
        list.file->FilePosSet(4, 0);
        // From picture 100 the list plays in either direction, and pauses after a good distance at
        // double speed.
        AtPicture(list, rate > 0 ? 120 : 80, [&] { list.file->FilePlayPause(0); });
        ASSERT_EQ(list.Start(), S_OK);
        const int next = list.Held() + (rate > 0 ? 1 : -1);
        list.file->FilePlayPause(0);
        list.Stands(next, "a step");
        list.file->FileRateSet(1);
        list.record.Forget();
        // The step's picture must stay when the speed changes. Forgetting the record first makes
        // sure that it is seen again after that.
        list.Stands(next, "at normal speed");
        double position = 0;
        list.file->FilePosGet(&position);
        // The told position belongs to the picture too, and not to a place that the fast play had
        // reached ahead of it.
        EXPECT_NEAR(position, next / 25.0, 0.01);
    }
}

// Each picture stands there for up to a second of the film, and the step would wait for that.
TEST(Operator, AStepAboveFourTimesTheSpeedLeavesItsPictureAtOnce) {
    Operator list;
    list.Set("active_frc", "1");
    list.ConvertTo(25);
    list.Add(LongFilm());
    list.file->FileRateSet(8);
    list.PauseAt(0);
    for (int step = 0; step < 3; ++step) {
        const int held = list.Held();
        list.record.Forget();
        list.file->FilePlayPause(0);
        list.record.WaitUntil([&](auto& entries) { return entries.back().number > held; });
        const std::vector<Record::Entry> frames = list.record.Frames();
        // Counts how often the old picture goes out as a moving one after the step. Once is
        // allowed; waiting for the rest of its time would send it again and again.
        EXPECT_LE(
            std::ranges::count_if(
                frames, [&](auto& frame) { return frame.number == held && (frame.flags & eZFF_Pause) != eZFF_Pause; }),
            1);
    }
}

TEST(Operator, AStopInThePauseOfAnItemsFirstPictureEndsThatPause) {
    Operator list;
    const ComPtr<IZItem> item = list.Add(LongFilm(), Pictures(0, 49));
    item.As<IZProps>()->PropsSet(u"pause_in", u"true");
    ASSERT_EQ(list.Start(), S_OK);
    list.Stands(0, "its own pause");
    // The stop ends the pause that the item made by itself. The start after it goes on into the
    // film, so no second pause is reported.
    list.file->FilePlayStop(0);
    ASSERT_EQ(list.Start(), S_OK);
    EXPECT_EQ(list.Count("pause 0.000"), 1);
    list.file->FilePlayStop(0);
    // A position at the start makes the item begin anew, and then its own pause is due once more.
    list.file->FilePosSet(0, 0);
    ASSERT_EQ(list.Start(), S_OK);
    list.Stands(0, "from its start once more");
}

// The picture on air waits for the rest of its time while the film has already sent the next one.
TEST(Operator, APauseInAnOutputOfAnotherRateGoesOnFromItsPicture) {
    for (double rate : {24, 30}) {
        SCOPED_TRACE(rate);
        Operator list;
        list.Set("active_frc", "1");
        list.Set("rate_control", "1");
        list.ConvertTo(rate);
        const ComPtr<IZItem> item = list.Add(LongFilm());
        for (int from : {21, 22, 25}) {
            list.file->FilePosSet(0, 0);
            list.record.Forget();
            ASSERT_EQ(list.Start(), S_OK);
            // Picture 5 must have been recorded since the last start. A number of at least `from`
            // alone could come from the pause before, and the new pause would come too early.
            list.record.WaitUntil([&](auto& entries) {    // the pause before may still show its own picture
                return std::ranges::count(entries, 5, &Record::Entry::number) > 0 && entries.back().number >= from;
            });
            list.file->FilePlayPause(0);
            const int held = list.Held();
            // The filter makes the list prepare the held picture again. The place that it goes on
            // from must not slip to the picture that the film has sent ahead.
            item.As<IZProps>()->PropsSet(u"object::vfilter", u"hue=s=0");
            list.file->FileRateSet(-1);
            // Counted from what was on air: with 23 on hold the steps back give 22 and 21, and the
            // step on gives 22 again.
            for (int next : {held - 1, held - 2}) {
                list.file->FilePlayPause(0);
                list.Stands(next, "a step back");
            }
            list.file->FileRateSet(1);
            list.file->FilePlayPause(0);
            list.Stands(held - 1, "a step on");
            item.As<IZProps>()->PropsSet(u"object::vfilter", u"");
        }
    }
}

// In fast play one picture stands for all that is left of it.
const Clip kOneKeyFrame{
    .name = "rare.mp4", .frames = 200, .video = "-c:v libx264 -preset ultrafast -g 500 -pix_fmt yuv420p"};

TEST(Operator, APauseInFastPlayComesBeforeTheEndOfTheFilm) {
    for (double rate : {5, -5}) {
        Operator list;
        list.Add(MakeClip(kOneKeyFrame));
        list.file->FileRateSet(rate);
        // Starts near the end of 200 pictures, or near the beginning when backwards: 7 s is
        // picture 175 and 0.88 s picture 22. The rest of the way would pass in a moment at this
        // speed.
        list.file->FilePosSet(rate > 0 ? 7 : 0.88, 0);
        AtPicture(list, rate > 0 ? 175 : 22, [&] { list.file->FilePlayPause(0); });
        ASSERT_EQ(list.Start(), S_OK);
        list.record.WaitUntil([&](auto& entries) {    // for the picture of its place, or the end
            const Record::Entry& last = entries.back();
            // The starting picture and the key frame, 0, don't count. The wait ends with a picture
            // that belongs to the place of the pause, or with the end that must not come.
            return last.event == "EOL" || (last.number > 0 && last.number != 175 && last.number != 22);
        });
        EXPECT_EQ(list.State(), eZS_Paused) << rate;
        EXPECT_EQ(list.Count("EOF"), 0) << rate;
    }
}

TEST(Operator, APauseHoldsTheLastPictureThatIsOnAir) {
    const std::string film = MakeClip({.frames = 15});
    // The last picture depends on the case: 14 of 15 forwards, 0 backwards, and 9 with an out mark
    // at 0.4 s. Behind it may come another film or nothing, and the film may lie in a nested list.
    const struct {
        double rate, out;
        int last;
        bool hasNext = false, isNested = false;
    } cases[] = {{1, 0, 14}, {-1, 0, 0}, {1, 0.4, 9}, {1, 0, 14, true}, {1, 0, 14, false, true}};
    for (const auto& is : cases)
        for (double seconds : {0.0, 0.4}) {
            SCOPED_TRACE(testing::Message() << "case " << &is - cases << " for " << seconds << " s");
            Operator list;
            const ComPtr<IZItem> first = list.Add(is.isNested ? "" : film, is.isNested ? "playlist" : "");
            if (is.isNested) first.As<IZPlaylist>()->PlaylistAdd(nullptr, BStr(film), nullptr, nullptr, nullptr);
            if (is.hasNext) list.Add(film);
            list.file->FileInOutSet(0, is.out);
            if (is.rate < 0) list.file->FilePosSet(0.5, 0);
            list.file->FileRateSet(is.rate);
            // The pause is asked for when no further picture follows, so there is no later frame
            // of the item to take it. It has to hold this one before the list goes on or ends.
            AtPicture(list, is.last, [&] { list.file->FilePlayPause(seconds); });
            ASSERT_EQ(list.Start(), S_OK);
            // A length of 0 stands for a pause without an end, which takes a start to leave. One
            // of 0.4 s ends by itself.
            if (seconds == 0) {
                EXPECT_EQ(list.Held(), is.last);
                EXPECT_EQ(list.State(), eZS_Paused);
                ASSERT_EQ(list.Start(), S_OK);
            }
            list.record.WaitForEvent("EOL");
            const std::vector<Record::Entry> frames = list.record.Frames();
            const auto repeats = std::ranges::count_if(frames, [&](const Record::Entry& frame) {
                return frame.number == is.last && (frame.flags & eZFF_Pause) == eZFF_Pause;
            });
            // 0.4 s at 25 pictures a second are ten frames, and nine are asked for at least. The
            // pause without an end has been seen to stand, which takes two.
            EXPECT_GE(repeats, seconds > 0 ? 9 : 2);
            EXPECT_EQ(list.Count("EOF"), is.hasNext ? 2 : 1);
        }
}

// Of a film, a nested list and the list.
TEST(Operator, AMarkInsideAPictureBeginsWithTheNextOneUnlessTheRangeEndsThere) {
    // A mark at 0.41 s lies within picture 10, which lasts from 0.40 to 0.44. The range then
    // begins with 11. With an out mark at 0.42 that would leave nothing, so 10 is shown.
    for (const auto& [out, runs] : {std::pair{0.0, "11-14"}, {0.42, "10"}})
        for (int level : {0, 1, 2}) {
            OnePass list;
            const ComPtr<IZItem> nested = list.Add("", "playlist");
            ComPtr<IZItem> film;
            nested.As<IZPlaylist>()->PlaylistAdd(nullptr, BStr(MakeClip({.frames = 15})), nullptr, nullptr, film.Put());
            // The same mark is set on the film, on the list around it and on the outer one. The
            // film is alone in both lists, so the times agree on all three levels.
            const ComPtr<IZFile> marked[] = {film.As<IZFile>(), nested.As<IZFile>(), list.file};
            marked[level]->FileInOutSet(0.41, out);
            EXPECT_EQ(list.Play(), runs) << level;
        }
}

// That key frame lies before them.
TEST(Operator, FastPlayBackwardsShowsNothingFromBeforeTheMarks) {
    for (int level : {0, 1, 2}) {
        OnePass list;
        const ComPtr<IZItem> nested = list.Add("", "playlist");
        ComPtr<IZItem> film;
        nested.As<IZPlaylist>()->PlaylistAdd(nullptr, BStr(MakeClip(kOneKeyFrame)), nullptr, nullptr, film.Put());
        const ComPtr<IZFile> marked[] = {film.As<IZFile>(), nested.As<IZFile>(), list.file};
        // An in mark at 2 s is picture 50. Backwards that is where the range ends, on whichever
        // level it is set.
        marked[level]->FileInOutSet(2, 0);
        list.file->FileRateSet(-5);
        list.file->FilePosSet(-1, 0);
        list.Play();
        // From 199 down to 50 a rate of 5 leaves about 30 frames. The lower bound makes sure that
        // the fast play wasn't simply cut off, which would also show nothing below 50.
        EXPECT_GE(list.record.Frames().size(), 20) << level;
        for (const Record::Entry& frame : list.record.Frames()) EXPECT_GE(frame.number, 50) << level;
    }
}

TEST(Operator, NumbersThatNothingPlaysAtChangeNothing) {
    OnePass list;
    const ComPtr<IZItem> item = list.Add(LongFilm(), Pictures(0, 9));
    // Not a number, both infinities and all beyond 10000 are refused, and the list keeps the rate
    // that it had. 10001 is just above the bound.
    for (double rate : {std::nan(""), HUGE_VAL, -HUGE_VAL, 1e300, 10'001.0}) {
        EXPECT_EQ(list.file->FileRateSet(rate), E_INVALIDARG) << rate;
        EXPECT_EQ(item->FileRateSet(rate), E_INVALIDARG) << rate;
    }
    EXPECT_EQ(item->FilePosSet(std::nan(""), 0), E_INVALIDARG);
    EXPECT_EQ(list.Play(), "0-9");
}

TEST(Operator, TheHighestRatesLeadToTheEndInAMoment) {
    for (double rate : {150, 10'000, -10'000}) {
        OnePass list;
        // The item and the list are both set to high rates, so the two work together. 10000 is the
        // highest that is accepted.
        EXPECT_EQ(list.Add(LongFilm())->FileRateSet(10'000), S_OK);
        EXPECT_EQ(list.file->FileRateSet(rate), S_OK);
        list.Play();
        EXPECT_LT(list.record.Frames().size(), 5u) << rate;
    }
}

// The picture before the new mark isn't shown once more.
TEST(Operator, AMarkBehindThePictureOnAirEndsTheItem) {
    for (double rate : {1, -1}) {
        OnePass list;
        const ComPtr<IZItem> item = list.Add(LongFilm(), Pictures(0, 199));
        list.file->FileRateSet(rate);
        // The new range ends at picture 49 while 100 is on air, or begins at 150 when backwards.
        // The film is already past its end, so nothing of it may follow.
        AtPicture(list, 100, [&] { rate > 0 ? item->FileInOutSet(0, 2) : item->FileInOutSet(6, 8); });
        EXPECT_EQ(list.Play(), rate > 0 ? "0-100" : "199-100");
    }
}

TEST(Operator, TurnedRoundOutsideItsNewMarksAFilmGoesOnBetweenThem) {
    for (double rate : {1, -1}) {
        OnePass list;
        const ComPtr<IZItem> item = list.Add(LongFilm(), Pictures(0, 199));
        list.file->FileRateSet(rate);
        AtPicture(list, 100, [&] {
            // The film lies beyond the end of its new range, and the turn makes that range lie
            // ahead of it: 49 down to 25 from above, or 150 up to 174 from below.
            rate > 0 ? item->FileInOutSet(1, 2) : item->FileInOutSet(6, 7);
            list.file->FileRateSet(-rate);
        });
        EXPECT_EQ(list.Play(), rate > 0 ? "0-100 49-25" : "199-100 150-174");
    }
}

// Those that leave out the place where it has stopped.
TEST(Operator, AStoppedFilmGoesOnWhereItWasWhenMarksAreTakenBack) {
    for (double rate : {1, -1}) {
        OnePass list;
        list.Set("rate_control", "1");
        const ComPtr<IZItem> item = list.Add(LongFilm(), Pictures(0, 149));
        list.file->FileRateSet(rate);
        ASSERT_EQ(list.Start(), S_OK);
        list.record.WaitUntil([&](auto& entries) { return entries.back().number == (rate > 0 ? 40 : 109); });
        EXPECT_EQ(list.file->FilePlayStop(0), S_OK);
        // These marks leave out the place of the stop: 5.6 s is picture 140 while the film stands
        // near 40, and 0.4 s is picture 10 while it stands near 109.
        EXPECT_EQ(rate > 0 ? item->FileInOutSet(5.6, 6) : item->FileInOutSet(0, 0.4), S_OK);
        // The old range returns before the next start. The place must have survived, so that the
        // whole run has no gap and no repeat.
        EXPECT_EQ(item->FileInOutSet(0, 6), S_OK);
        EXPECT_EQ(list.Play(), rate > 0 ? "0-149" : "149-0");
    }
}

// It plays the pictures 50 to 99, and stands on the last of them when its range grows there.
TEST(Operator, FromItsLastPictureAFilmGoesOnToANewMark) {
    struct {
        const char* name;
        double rate;
        // Brings the film to its last picture and leaves it there, each time by another way. That
        // picture may have been marked as the end, which must no longer hold when the range grows.
        std::function<void(Operator&, IZItem&)> stand;
    } cases[] = {
        {"a position", 1,
         [](Operator& list, IZItem& film) {
             list.PauseAt(60);
             film.FilePosSet(99 / 25.0, 0);
         }},
        {"a position backwards", -1,
         [](Operator& list, IZItem& film) {
             // PauseAt waits for a higher number and so can't be used backwards. The pause is
             // asked for at 90 and holds 89.
             AtPicture(list, 90, [&] { list.file->FilePlayPause(0); });
             list.Start();
             list.record.WaitUntil([](auto& entries) { return entries.back().number == 89; });
             film.FilePosSet(50 / 25.0, 0);
         }},
        {"a step", 1,
         [](Operator& list, IZItem& film) {
             list.PauseAt(60);
             // Goes to the picture before the last, so that the step reaches the end instead of
             // the position doing so.
             film.FilePosSet(98 / 25.0, 0);
             list.Stands(98, "before the step");
             list.file->FilePlayPause(0);
         }},
        {"a shorter range", 1,
         [](Operator& list, IZItem& film) {
             // The range is wider at first and reaches to 199. When it is cut to 4 s, the pause
             // beyond it has to come back to 99.
             film.FileInOutSet(2, 8);
             list.PauseAt(120);
             film.FileInOutSet(2, 4);
         }},
        {"the pause at its end", 1,
         [](Operator& list, IZItem& film) {
             const ComPtr<IZProps> options = QueryFor<IZProps>(&film);
             options->PropsSet(u"pause_out", u"true");
             // Lets the film play to its end and pause there by itself. The option is then taken
             // back, so that it doesn't pause again at the new mark.
             list.Start();
             list.record.WaitForEvent("pause 0.000");
             options->PropsSet(u"pause_out", u"false");
         }},
    };
    for (auto& c : cases) {
        SCOPED_TRACE(c.name);
        const bool isForward = c.rate > 0;
        Operator list;
        if (!isForward) list.Add(LongFilm(), Pictures(200, 204));
        const ComPtr<IZItem> film = list.Add(LongFilm(), Pictures(50, 99));
        if (isForward) list.Add(LongFilm(), Pictures(200, 204));
        list.playlist->PlaylistPosSet(isForward ? 0 : 1, isForward ? 0 : 1.9, 0);
        list.file->FileRateSet(c.rate);
        c.stand(list, *film.Get());
        list.record.WaitUntil([&](auto& entries) { return entries.back().number == (isForward ? 99 : 50); });
        // The out mark moves from 4 to 4.4 s, which adds the pictures 100 to 109. Backwards the in
        // mark moves from 2 to 1.6 s and adds 49 to 40.
        film->FileInOutSet(isForward ? 2 : 1.6, isForward ? 4.4 : 4);
        const std::string runs = list.Play();
        // Behind the new pictures the other film has to follow as usual. What comes before depends
        // on how the film was brought to a stand, so just the end is compared.
        EXPECT_TRUE(runs.ends_with(isForward ? "-109 200-204" : "-40 204-200")) << runs;
    }
}

// A turn before the first start moves the list nowhere.
TEST(Operator, AListBeginsAtThePositionThatItWasGivenInEitherDirection) {
    struct {
        std::vector<double> rates;
        std::string wanted;
    } cases[] = {{{-1}, "50-0"}, {{-1, 1}, "50-99"}};
    for (auto& c : cases) {
        OnePass list;
        list.Add(LongFilm(), Pictures(0, 99));
        // 2 s is picture 50. The turns come before anything has been opened or shown, and must
        // neither send the list to an end nor shift it by a picture.
        list.file->FilePosSet(2, 0);
        for (double rate : c.rates) list.file->FileRateSet(rate);
        EXPECT_EQ(list.Play(), c.wanted);
    }
}

// The list has stopped in front of it, has been sent there, or is to begin with it once more.
TEST(Operator, AFilmThatHasYetToBeginDoesSoAtItsNewMark) {
    for (const char* way : {"stop", "position", "again"}) {
        OnePass list;
        const ComPtr<IZItem> first = list.Add(LongFilm(), Pictures(0, 4)),
                             next = list.Add(LongFilm(), Pictures(50, 59));
        if (way == std::string("stop")) {
            first.As<IZProps>()->PropsSet(u"stop_out", u"true");
            ASSERT_EQ(list.Start(), S_OK);
            list.record.WaitForEvent("stop 0.000");
        } else if (way == std::string("position")) {
            EXPECT_EQ(list.playlist->PlaylistPosSet(1, 0, 0), S_OK);
        } else {
            // The film that remains has played once to the end of the list, and the next start
            // begins with it again. Its marks are changed in between.
            EXPECT_EQ(list.playlist->PlaylistRemove(first.Get()), S_OK);
            list.Play();
        }
        // A first mark at 3 s and then an earlier one at 1 s, so the film must not keep the place
        // that it took from the first. The range 1 to 2.4 s is 25 to 59.
        next->FileInOutSet(3, 0);
        next->FileInOutSet(1, 2.4);
        ASSERT_EQ(list.Start(), S_OK);
        // In the third case the run before has already reported an end, so the second one is
        // awaited.
        list.record.WaitForEvent("EOL", way == std::string("again") ? 2 : 1);
        EXPECT_THAT(list.Runs(), testing::EndsWith("25-59")) << way;
    }
}

// Its first film is open and waits. The marks are that film's, or those of the nested list.
TEST(Operator, ANestedListThatComesNextBeginsAtItsNewMark) {
    for (const bool isOfFilm : {true, false}) {
        OnePass list;
        list.Add(LongFilm(), Pictures(100, 109));
        const ComPtr<IZItem> nested = list.Add("", "playlist");
        ComPtr<IZItem> film;
        nested.As<IZPlaylist>()->PlaylistAdd(nullptr, BStr(LongFilm()), BStr(Pictures(50, 99)), nullptr, film.Put());
        // The pause holds the list at its beginning while the nested film is opened in advance.
        // The marks must change after that, when its first picture is already waiting.
        ASSERT_EQ(list.file->FilePlayPause(0), S_OK);
        for (eZState state = eZS_Closed; state < eZS_Stopped; film->FileStateGet(&state, nullptr)) SleepMillisecond();
        if (isOfFilm) {
            film->FileInOutSet(1, 4);
        } else {
            // A range that is set and taken back must leave no trace. The nested list begins with
            // 50 again and not a second later.
            nested->FileInOutSet(1, 0);
            nested->FileInOutSet(0, 0);
        }
        EXPECT_THAT(list.Play(), testing::EndsWith(isOfFilm ? "-109 25-99" : "-109 50-99"));
    }
}

// Its length is learned at once, and not by the next command that needs it.
TEST(Operator, AnotherFilmFurtherUpMovesThoseBehindIt) {
    OnePass list;
    const ComPtr<IZItem> before = list.Add(MakeClip({.frames = 50})), after = list.Add(LongFilm());
    EXPECT_EQ(list.playlist->PlaylistPosSet(1, 0, 0), S_OK);
    EXPECT_EQ(before->FileNameSet(BStr(MakeClip({.frames = 100})), nullptr), S_OK);
    // The film before grows from 50 pictures to 100, so the offset of the one behind it has to go
    // from 2 to 4 s. No other command is given meanwhile that could cause this.
    for (double offset = 0; offset != 4; after->ItemPosGet(&offset, nullptr)) SleepMillisecond();
}

// Also where it ends before its out mark.
TEST(Operator, AnotherFilmBetweenMarksHasItsLengthBeforeItsTurn) {
    const struct {
        // Two stills of one second lie before. In the first case the film of 4 s begins at 1 and
        // ends before its out mark, so 3 s are added: 2 + 3 = 5. In the second the marks give 0.6
        // s, hence 2.6.
        const char *marks, *params;
        double offset;    // of the film behind it
    } cases[] = {{"in=1 out=5", "change_type=replace", 5}, {"", "in=0.2 out=0.8", 2.6}};
    for (const auto& c : cases) {
        OnePass list;
        for (int i = 0; i < 2; ++i) list.Add("red", "out=1");    // the list opens its first two items by itself
        const ComPtr<IZItem> film = list.Add(LongFilm(), c.marks), after = list.Add(LongFilm());
        EXPECT_EQ(film->FileNameSet(BStr(MakeClip({.frames = 100})), BStr(c.params)), S_OK) << c.params;
        // Waits for the offset and for the full length of the new film, which must be 4 s whatever
        // the marks are.
        for (double offset = 0, length = 0; std::abs(offset - c.offset) > 1e-6 || length != 4;) {
            SleepMillisecond();
            after->ItemPosGet(&offset, nullptr);
            film->FileInOutGet(nullptr, nullptr, &length);
        }
    }
}

// In front of what a pause holds, which may also be the item's own break.
TEST(Operator, APlaceInANestedListFollowsWhatIsEditedThere) {
    using Edit = void (*)(IZPlaylist&);
    // Inserting 50 pictures in front moves the place by 2 s. Removing the first ten, or putting
    // them behind the second film, moves it back by 0.4 s.
    const struct {
        Edit edit;
        double moves;
    } edits[] = {
        {[](IZPlaylist& nested) {
             int32_t index = 0;
             nested.PlaylistAdd(nullptr, BStr(LongFilm()), BStr(Pictures(150, 199)), &index, nullptr);
         },
         2},
        {[](IZPlaylist& nested) { nested.PlaylistRemoveByIndex(0, 0); }, -0.4},
        {[](IZPlaylist& nested) { nested.PlaylistReorder(0, 1); }, -0.4},
    };
    for (const auto& c : edits) {
        for (const int paused : {40, 203}) {
            SCOPED_TRACE(testing::Message() << &c - edits << ' ' << paused);
            Operator list;
            list.ConvertTo(25);
            const ComPtr<IZItem> item = list.Add({}, "playlist");
            ComPtr<IUnknown> inner;
            // The edits go to the list inside the item, so the outer list isn't told of them by
            // the call itself.
            item->ItemInnerGet(inner.Put());
            const auto nested = inner.As<IZPlaylist>();
            for (const std::string& range : {Pictures(0, 9), Pictures(20, 69), Pictures(100, 109)})
                nested->PlaylistAdd(nullptr, BStr(LongFilm()), BStr(range), nullptr, nullptr);
            // In the second round the pause holds a picture of a break. At 1.2 s it comes behind
            // ten pictures of the first film and the ones up to 40 of the second.
            if (paused == 203) AddAdvert(item, 1.2);
            list.PauseAt(paused);
            const int held = list.Held();
            double before = 0, after = 0;    // the break stays at its time
            list.file->FilePosGet(&before);
            c.edit(*nested.Get());
            // Two frames more must have gone out since the edit, so that the position isn't read
            // before the list has taken it in.
            const size_t edited = list.record.Frames().size();
            list.record.WaitForFrames(edited + 2);
            list.file->FilePosGet(&after);
            EXPECT_NEAR(after - before, paused == 203 ? 0 : c.moves, 0.03);
            // 0.08 s are two pictures. That they lead to exactly held + 2 shows that the place
            // still fits the picture, not just the number told.
            list.playlist.As<IZObject>()->ObjectCommandExecute(u"skip", u"0.08", nullptr, nullptr);
            list.record.WaitUntil([&](auto& entries) { return entries.back().number == held + 2; });
            list.file->FilePlayStart();
            list.record.WaitForEvent("EOL");
            EXPECT_THAT(list.Runs(), testing::HasSubstr(paused == 203 ? "209 41-69 " : "-69 "));
        }
    }
}

// Of the list, whose range is pictures 25 to 149.
TEST(Operator, AListPlaysBetweenItsOwnMarksFromBothEnds) {
    auto add = [](OnePass& list) {
        list.Add(LongFilm(), Pictures(0, 99));
        list.Add(LongFilm(), Pictures(100, 199));
        list.file->FileInOutSet(1, 6);
    };
    {
        OnePass list;
        add(list);
        // 0.9 s lies before the in mark at 1 s, and the list says so instead of moving to the
        // mark.
        EXPECT_EQ(list.playlist->PlaylistPosSet(0, 0.9, 0), PLAYLIST_E_BEFORE_IN);
        EXPECT_EQ(list.playlist->PlaylistPosSet(0, 3, 0), S_OK);
        EXPECT_EQ(list.Play(), "75-149");
    }
    OnePass list;
    add(list);
    list.file->FileRateSet(-1);
    // Going to the second film in backward play leads to where it begins in that direction. That
    // is 149, the last picture before the out mark, and not 100 or 199.
    EXPECT_EQ(list.playlist->PlaylistPosSet(1, 0, 0), S_OK);
    EXPECT_EQ(list.Play(), "149-25");
    list.Start();    // from where it begins backwards
    list.record.WaitForEvent("EOL", 2);
    EXPECT_EQ(list.Runs(), "149-25 149-25");
}

TEST(Operator, BehindItsNewOutPointAListGoesBackThere) {
    auto add = [](OnePass& list) {
        list.Add(LongFilm(), Pictures(0, 99));
        list.Add(LongFilm(), Pictures(100, 199));
    };
    {
        OnePass list;
        add(list);
        list.file->FileRateSet(-1);
        // Picture 180 lies behind the new range of 25 to 149. Going backwards the list is still to
        // reach that range, so it jumps to its end and plays it whole.
        AtPicture(list, 180, [&] { list.file->FileInOutSet(1, 6); });
        EXPECT_EQ(list.Play(), "199-180 149-25");
    }
    for (double rate : {1, -1}) {
        Operator list;
        add(list);
        list.PauseAt(60);
        list.file->FileRateSet(rate);
        list.file->FileInOutSet(1, 2);
        // 60 is outside of the range from 25 to 49. The pause shows the nearest picture that still
        // belongs to it, whichever direction is set.
        list.Stands(49, "in a pause");
    }
}

// Backwards it begins at its end, and waits there.
TEST(Operator, ABreakPlaysWholeBehindAJogBack) {
    Operator list;
    const ComPtr<IZItem> item = list.Add(LongFilm(), Pictures(0, 74));
    ComPtr<IZItem> advert;
    const BStr params(Pictures(100, 109));
    ASSERT_EQ(item.As<IZBreaks>()->BreaksAdd(1, nullptr, BStr(LongFilm()), params, advert.Put()), S_OK);
    // With a rate of -1 the break is opened for play from its end. The loop waits until that has
    // happened, as else there would be nothing to undo.
    AtPicture(list, 40, [&] {
        list.file->FileRateSet(-1);
        ComPtr<IZFrame> last;
        while (FAILED(advert.As<IZObject>()->ObjectFrameGet(last.Put(), u"max_wait=0"))) std::this_thread::yield();
        list.file->FileRateSet(1);
        // 0.8 s is picture 20, before the break at 1 s. Forwards again, the break must begin with
        // 100, though it was waiting at 109.
        list.playlist->PlaylistPosSet(0, 0.8, 0);
    });
    EXPECT_THAT(list.Play(), testing::EndsWith("20-25 100-109 26-74"));
}

TEST(Operator, ABreakBeforeAnItemDoesntComeAgainBehindItsFirstPicture) {
    Operator list;
    AddAdvert(list.Add(LongFilm(), Pictures(50, 79)), 0);
    auto waitFor = [&](int number) {
        list.record.WaitUntil([&](auto& entries) { return entries.back().number == number; });
    };
    AtPicture(list, 53, [&] { list.file->FilePlayPause(0); });
    ASSERT_EQ(list.Start(), S_OK);
    waitFor(54);
    // Steps back to the very first picture of the item, behind which, in this direction, lies the
    // break that has already played.
    list.file->FileRateSet(-1);
    for (int number : {53, 52, 51, 50}) {
        list.file->FilePlayPause(0);
        waitFor(number);
    }
    list.file->FileRateSet(1);
    list.record.Forget();
    // The film goes on from 50 and no picture of the break, 200 to 209, comes before it: it lies
    // behind the list now that play is forwards.
    EXPECT_EQ(list.Play(), "50-79");
}

// No picture follows in the other direction, and no break lies there.
TEST(Operator, TurnedRoundOnItsFirstPictureAnItemEndsWithoutItsBreaks) {
    for (double rate : {1, -1}) {
        Operator list;
        AddAdvert(list.Add(LongFilm(), Pictures(0, 49)), 1);
        list.file->FileRateSet(rate);
        list.file->FilePlayPause(0);
        list.Stands(rate > 0 ? 0 : 49, "at its beginning");
        // On its first picture the item has nothing left in the other direction. The break at 1 s
        // lies on the side that is now behind, so the next start shows nothing at all.
        list.file->FileRateSet(-rate);
        list.file->FilePlayStop(0);
        list.record.Forget();
        EXPECT_EQ(list.Play(), "") << rate;
    }
}

// As an item does.
TEST(Operator, ABreakInAPauseShowsThePictureNextToItsNewMark) {
    Operator list;
    const ComPtr<IZItem> item = list.Add(LongFilm(), Pictures(0, 49));
    ComPtr<IZItem> advert;
    ASSERT_EQ(item.As<IZBreaks>()->BreaksAdd(1, nullptr, BStr(LongFilm()), BStr(Pictures(100, 149)), advert.Put()),
              S_OK);
    list.PauseAt(130);
    // The break keeps 4 to 4.8 s, which are the pictures 100 to 119. The pause stood beyond them,
    // so it goes to 119 and not to the start of the break.
    advert->FileInOutSet(4, 4.8);
    list.record.WaitUntil([](auto& entries) { return entries.back().number == 119; });
}

TEST(Operator, TurnedRoundFromAStandstillTheListGoesOnBeforeAFilmsFirstPicture) {
    OnePass list;
    list.Add(LongFilm(), Pictures(100, 109));
    list.Add(LongFilm());
    AtPicture(list, 0, [&] {
        // A rate of 0 keeps picture 0 on air for long, and the turn then comes in the midst of it.
        // It must leave that picture and go on with 109, without showing it again or ending.
        list.file->FileRateSet(0);
        list.file->FileRateSet(-1);
    });
    EXPECT_EQ(list.Play(), "100-109 0 109-100");
}

TEST(Operator, TurnedRoundOnItsOuterPictureAStillIsLeftWithTheNextStep) {
    for (double rate : {1, -1}) {
        Operator list;
        list.ConvertTo(25);
        list.Add(LongFilm(), Pictures(0, 9));
        list.Add("red", "duration=1");
        list.Add(LongFilm(), Pictures(100, 109));
        list.PauseAt(5);
        list.file->FileRateSet(rate);
        // The still lasts from 0.4 to 1.4 s. Its outer pictures are the one at 0.4 and the one at
        // 1.36 s, by which it is entered in each direction.
        list.file->FilePosSet(rate > 0 ? 0.4 : 1.36, 0);
        // A still has no number to read, which the record gives as -1.
        list.Stands(-1, "the still");
        list.file->FileRateSet(-rate);
        list.file->FilePlayPause(0);
        const int next = rate > 0 ? 9 : 100;
        list.record.WaitUntil([&](auto& entries) { return entries.back().number == next; });
        double position = 0;
        list.file->FilePosGet(&position);
        // The position has to tell the same as the picture: 9 lies at 0.36 s and 100 at 1.4 s.
        // Inside the still all pictures look alike, so a step that stays in it would be seen just
        // here.
        EXPECT_NEAR(position, rate > 0 ? 0.36 : 1.4, 0.01);
    }
}

TEST(Operator, TurnedRoundInATimedStopTheListGoesBackIntoTheItemBeforeIt) {
    OnePass list;
    list.Add(LongFilm(), Pictures(0, 9)).As<IZProps>()->PropsSet(u"stop_out", u"0.4");
    list.Add(LongFilm(), Pictures(100, 109));
    list.listener->onEvent = [&](const std::string& event) {
        // The turn is left to another thread, since the event comes from the list itself in the
        // middle of its stop. The copy of the pointer keeps the list alive until the work is done.
        if (event == "stop 0.400") QueueWork([file = list.file] { file->FileRateSet(-1); });
    };
    // The stop at the end of the first film would lead to 100. The turn sends the list back from 9
    // instead, with the rest of the stop given up.
    EXPECT_EQ(list.Play(), "0-9 9-0");
}

TEST(Operator, ASoundFileTellsWhereItPlaysBackwards) {
    Operator list;
    const ComPtr<IZItem> item =
        list.Add(MakeClip({.name = "voice.wav", .frames = 0, .soundSeconds = 4, .sound = "-c:a pcm_s16le"}));
    // There are no pictures to read a number from, so the position that the item tells is the only
    // witness of where it plays.
    auto place = [&] {
        double seconds = -1;
        item->FilePosGet(&seconds);
        return seconds;
    };
    list.file->FilePosSet(3, 0);
    list.file->FileRateSet(-1);
    list.Start();
    while (place() > 2) std::this_thread::yield();
    list.file->FilePlayPause(0);
    auto waitForRepeats = [&] {
        // Repeats of the pause are counted by frames. Six new ones give a late frame the time to
        // arrive.
        const size_t before = list.record.Frames().size();
        list.record.WaitUntil([&](auto& entries) { return entries.size() > before + 5; });
    };
    double paused;
    do {    // It comes to a stand, if the frame that was on its way is late: else the test's time runs out.
        paused = place();
        waitForRepeats();
    } while (place() != paused);
    // The place was at 2 s or less when the pause came. Backwards it can't have grown since, or
    // the direction was mistaken somewhere.
    EXPECT_LE(paused, 2);
}

TEST(Operator, ATimecodeTakesTheListToItsItem) {
    for (const char* opensAtOnce : {"true", "false"}) {
        Operator list;
        list.Set("object::file.check_at_add", opensAtOnce);
        list.Add(LongFilm());
        list.Add("red", "out=1");
        const ComPtr<IZItem> item = list.Add(LongFilm(), "start_timecode=10:00:00:00");
        list.PauseAt(10);
        // The item begins at ten hours, so this is 3 s and 5 pictures into it: 3 * 25 + 5 = 80.
        const Z_TIMECODE position = ParseTimeText("10:00:03:05", 25);
        // The call goes to an item that isn't on air, and the still lies between. It must move the
        // whole list there, even if the item hasn't been opened yet.
        ASSERT_EQ(item->FilePosSetTC(&position), S_OK);
        list.Stands(80, opensAtOnce);
        EXPECT_EQ(list.Index(), 2);

        const ComPtr<IZItem> nested = list.Add(LongFilm(), "playlist");    // counts from zero
        const Z_TIMECODE inside = ParseTimeText("00:00:02:00", 25);
        // 2 s into the nested list is picture 50 of its film. It was added while the list stood in
        // a pause, and can be gone to right away.
        ASSERT_EQ(nested->FilePosSetTC(&inside), S_OK);
        list.Stands(50, opensAtOnce);
        EXPECT_EQ(list.Index(), 3);
    }
}
