// What the object that plays a reader does to it: positions, rates, answers, and all of that from inside a put.
#include <gtest/gtest.h>

#include <algorithm>
#include <ctime>
#include <fstream>
#include <latch>
#include <random>
#include <thread>

#include "family/decoder/LocalSource.h"
#include "family/decoder/Playback.h"
#include "foundation/FrameRuntime.h"
#include "packer/Passage.h"
#include "proptree/PropertyTree.h"
#include "tests/decoder/Player.h"
#include "tests/media/Clips.h"

namespace nolvaret {
namespace {

constexpr HRESULT kDealtWith = HRESULT(0x80070019);
constexpr double kFrame = 0.04;

const std::string& Film() {
    static const std::string path = MakeClip({});    // 100 pictures, key frames at 0 and 50
    return path;
}

std::vector<int> Numbers(const std::vector<Taken>& frames) {
    std::vector<int> numbers;
    for (const Taken& frame : frames) numbers.push_back(frame.number);
    return numbers;
}

// A key frame that stands for long comes in several frames.
std::vector<int> Pictures(const std::vector<Taken>& frames) {
    std::vector<int> numbers = Numbers(frames);
    numbers.erase(std::unique(numbers.begin(), numbers.end()), numbers.end());
    return numbers;
}

// Counts up or down as needed: Range(3, 1) is 3 2 1. If both ends are equal, it is that one
// number.
std::vector<int> Range(int from, int to) {    // both ends
    std::vector<int> numbers;
    for (int i = from; from <= to ? i <= to : i >= to; i += from <= to ? 1 : -1) numbers.push_back(i);
    return numbers;
}

// Finds a place only when it may.
struct SlowSource : MediaSource {
    // The latch is held by reference: it belongs to the test and has to outlive the source.
    explicit SlowSource(std::latch& mayFind) : mayFind(mayFind) {}
    HRESULT Open() override { return S_OK; }
    // Each frame lasts a second and has no content, since the outputs here look at times at most.
    // A seek to 0 doesn't wait, so play can begin while the latch still holds up each later place.
    ReadStatus Next(const Steering& steering, ReadyFrame* next) override {
        if (steering.seek && steering.seek->time > 0) mayFind.wait();
        if (steering.seek) time = steering.seek->time;
        Z_AV_PROPS props{};
        if (FAILED(FactoryCreateFrameFromMem(props, nullptr, 0, nullptr, next->frame.Put()))) return ReadStatus::End;
        next->start = std::exchange(time, time + kSecond);
        next->end = time;
        return ReadStatus::Ok;
    }
    void WaitForBuffer(int64_t) override {}
    bool Close() override { return true; }
    void Stop() override {}
    void Interrupt(bool) override {}
    bool IsNetwork() override { return false; }
    MediaStatus Status() override { return {}; }

    std::latch& mayFind;
    int64_t time = 0;
};

struct FlushedOutput final : FrameOutput {
    HRESULT PutFrame(IZFFrame_I*) override { return ++frames, S_OK; }
    HRESULT PutEnd() override { return S_OK; }
    void PutFlush(bool begin) override {
        if (!begin) ++ended;
    }
    void EndWaits() override {}
    void Recall() override {}
    std::atomic<int> frames{0}, ended{0};
};

// Hands the playback back through a parameter because ASSERT_EQ needs a function that returns
// void. If Open fails, started stays empty, so callers stop with ASSERT_NO_FATAL_FAILURE.
void Play(std::unique_ptr<MediaSource> source, PropertyTree& tree, const std::shared_ptr<FrameOutput>& output,
          std::shared_ptr<Playback>* started) {
    const auto playback =
        std::make_shared<Playback>(std::move(source), std::make_shared<ReaderOptions>(tree), output, false);
    ASSERT_EQ(playback->Open(Playback::Deadline::max()), S_OK);
    playback->SetConnected(true);
    playback->Play(true);
    *started = playback;
}

// What receives the frames sends none in a flush, not even the last one again.
TEST(Steering, AFlushDoesNotLastUntilThePlaceIsFound) {
    std::latch mayFind(1);
    PropertyTree tree;
    const auto output = std::make_shared<FlushedOutput>();
    std::shared_ptr<Playback> playback;
    ASSERT_NO_FATAL_FAILURE(Play(std::make_unique<SlowSource>(mayFind), tree, output, &playback));
    while (output->frames == 0) std::this_thread::yield();
    // The source now hangs in Next for second 1000 with the latch closed. The flush has to end all
    // the same; if it lasted until the frame came, the loop below would wait for ever. Then the
    // latch opens, and one more frame must arrive.
    playback->SetPosition(1000, 0);
    while (output->ended == 0) std::this_thread::yield();
    const int before = output->frames;
    mayFind.count_down();
    while (output->frames == before) std::this_thread::yield();
    playback->Close();
}

// Needs longer for each place than a wheel for its next position.
struct FarSource final : SlowSource {
    using SlowSource::SlowSource;
    // A place takes at least 50 ms, in steps of 1 ms so that an interrupt is noticed soon; frames
    // without a seek come at once. The start time goes onto the frame because PausedOutput tells
    // the position by it.
    ReadStatus Next(const Steering& steering, ReadyFrame* next) override {
        for (int i = 0; steering.seek && i < 50; ++i) {
            if (isInterrupted) return ReadStatus::Interrupted;
            std::this_thread::sleep_for(std::chrono::milliseconds(1));
        }
        const ReadStatus status = SlowSource::Next(steering, next);
        Z_TIME time{};
        time.rtStartTime = next->start;
        next->frame->FrameTimeSet(&time);
        return status;
    }
    void Interrupt(bool interrupt) override { isInterrupted = interrupt; }
    std::atomic<bool> isInterrupted{false};
};

struct PausedOutput final : FrameOutput {
    // Plays a receiver that is paused or on air. On air a frame with a newer position behind it is
    // refused at once; in a pause it is counted in onTheWay. A frame that nothing has overtaken
    // sets standsAt in both cases. Then the put blocks until a flush begins, as a pause holds its
    // frame, and gives the frame up.
    HRESULT PutFrame(IZFFrame_I* frame) override {
        Z_TIME time{};
        frame->FrameTimeGet(&time);
        const bool isOvertaken = Passage::AnyIsOvertaken();
        if (isOvertaken && !isPaused) return ++refused, E_ABORT;
        if (isOvertaken)
            ++onTheWay;
        else
            standsAt = time.rtStartTime;
        if (isPaused) Passage::TellHeld();
        isFlushing.wait(false);
        return E_ABORT;
    }
    HRESULT PutEnd() override { return S_OK; }
    void PutFlush(bool begin) override {
        isFlushing = begin;
        // Without this the put would go on sleeping in isFlushing.wait.
        isFlushing.notify_all();
    }
    void EndWaits() override {}
    void Recall() override {}
    std::atomic<bool> isPaused{true}, isFlushing{false};
    std::atomic<int> onTheWay{0}, refused{0};
    std::atomic<int64_t> standsAt{-1};
};

TEST(Steering, ThePictureInAPauseFollowsAWheelThatIsFasterThanTheDecoder) {
    std::latch mayFind(0);
    PropertyTree tree;
    const auto output = std::make_shared<PausedOutput>();
    std::shared_ptr<Playback> playback;
    ASSERT_NO_FATAL_FAILURE(Play(std::make_unique<FarSource>(mayFind), tree, output, &playback));
    int wheel = 0;
    const auto turnUntil = [&](const std::atomic<int>& pictures, int count) {
        // A new position comes every 5 ms, but the source needs 50 for one. If each interrupted
        // the one before, no picture would come until the wheel stops. At the end the picture of
        // the last position stands, so the counters are at rest for the checks.
        while (pictures < count) {
            playback->SetPosition(wheel += 10, 0);
            std::this_thread::sleep_for(std::chrono::milliseconds(5));
        }
        while (output->standsAt != wheel * kSecond) std::this_thread::yield();
    };
    turnUntil(output->onTheWay, 5);
    output->isPaused = false;
    const int before = output->onTheWay;
    turnUntil(output->refused, 1);
    EXPECT_EQ(output->onTheWay, before) << "on air only the last position counts";
    // The last frame is still blocked in its put; the flush lets it go so that Close can come
    // back.
    output->PutFlush(true);
    playback->Close();
}

TEST(Steering, ManyPositionsWhileAPutIsBlockedAreOneFlush) {
    Player player(Film());
    std::latch blocked{1}, asked{1};
    player.receiver->onFrame = [&](const Taken& frame) {
        if (frame.number != 3) return S_OK;
        blocked.count_down();
        // Frame 3 stays in its put for 200 ms after the flush has begun, and the flush must not be
        // over before the put returns.
        player.receiver->WaitForFlush();
        std::this_thread::sleep_for(std::chrono::milliseconds(200));
        EXPECT_TRUE(player.receiver->IsFlushing()) << "a put that is held up would bring its old frame after the flush";
        return E_ABORT;
    };
    player.receiver->onFlush = [&] { asked.wait(); };
    player.Start();
    blocked.wait();
    // The last position is (90 - 38) * 0.04 s, frame 52. None of the calls may wait for the flush,
    // which hangs in onFlush until asked is counted down behind the loop.
    for (int i = 0; i < 20; ++i) player.file->FilePosSet((90 - 2 * i) * kFrame, 0);
    asked.count_down();
    // 0, 1 and 2 were taken and 3 was refused, so the fourth frame is the first one behind the
    // flush.
    const Taken next = player.receiver->WaitFor(4);
    EXPECT_EQ(next.number, 52);
    EXPECT_TRUE(next.IsBreak());
    EXPECT_EQ(player.receiver->Flushes(), 1);
}

TEST(Steering, EverythingMayBeDoneInsideAPut) {
    const std::function<void(Player&)> actions[] = {
        [](Player& player) { player.file->FilePlayStop(); },
        [](Player& player) { player.packer->PackerReceiverSet_I(nullptr, 0); },
        [](Player& player) { player.packer->PackerClose_I(); },
        [](Player& player) {    // the next film with the same reader
            // An open reader takes no other name, so it is closed first.
            player.packer->PackerClose_I();
            player.file->FileNameSet(BStr(Film()), nullptr);
            player.packer->PackerOpen_I(player.receiver.Get());
            player.file->FilePlayStart();
        },
        [](Player& player) { player.packer = nullptr, player.file = nullptr, player.props = nullptr; }};
    for (auto& action : actions) {
        Player player(Film());
        std::latch done{1};
        bool acts = true;
        player.receiver->onFrame = [&](const Taken& frame) {
            // Acts once: the action that opens the film again brings another frame 5.
            if (frame.number != 5 || !std::exchange(acts, false)) return S_OK;
            action(player);
            done.count_down();
            return E_ABORT;
        };
        player.Start();
        done.wait();
    }
}

// The object switches or rewinds by itself at the end: then nobody wants to hear of it again.
TEST(Steering, ALoopLosesNoFrameAndTellsNoEnd) {
    Player player(Film());
    int rounds = 0;
    player.receiver->onFrame = [&](const Taken& frame) {
        // rounds counts just the last frames, as other frames don't get as far as the increment.
        // Twice the put goes back to 0 and answers that it has dealt with it, so no end is told;
        // the third time S_OK lets the film end.
        if (!(frame.flags & eZFF_Last) || ++rounds == 3) return S_OK;
        player.file->FilePosSet(0, 0);
        return kDealtWith;
    };
    std::vector<int> expected;
    for (int i = 0; i < 300; ++i) expected.push_back(i % 100);
    EXPECT_EQ(Numbers(player.PlayToEnd()), expected);
    EXPECT_EQ(player.receiver->Ends(), 1);
}

TEST(Steering, ARefusedFrameComesFirstAfterTheNextStart) {
    for (HRESULT refusal : {PACKER_E_NOT_CURRENT, PACKER_E_STOPPED, E_ABORT}) {
        Player player(Film());
        std::latch refused{1};
        bool refuses = true;
        player.receiver->onFrame = [&](const Taken& frame) {
            if (frame.number != 10 || !std::exchange(refuses, false)) return S_OK;
            refused.count_down();
            return refusal;
        };
        player.Start();
        refused.wait();
        // refused is counted down before the put returns, so a start can come too early and find
        // the reader still playing, which S_FALSE tells. It is repeated until one takes effect or
        // frame 10 has come again as the eleventh.
        while (player.file->FilePlayStart() == S_FALSE && player.receiver->Frames().size() < 11) {
        }
        player.receiver->WaitForEnd();
        EXPECT_EQ(Numbers(player.receiver->Frames()), Range(0, 99));
    }
}

TEST(Steering, AFailureLosesOneFrame) {
    Player player(Film());
    // Unlike the answers above, E_FAIL doesn't stop the play, and the frame isn't offered again.
    player.receiver->onFrame = [](const Taken& frame) { return frame.number == 10 ? E_FAIL : S_OK; };
    std::vector<int> expected = Range(0, 99);
    expected.erase(expected.begin() + 10);
    EXPECT_EQ(Numbers(player.PlayToEnd()), expected);
}

TEST(Steering, TurnsRoundWithoutLosingAFrame) {
    Player player(Film());
    player.file->FileRateSet(-1);
    // -1 is the end of the film, where play backwards begins.
    player.file->FilePosSet(-1, 0);
    int turns = 0;
    player.receiver->keepsSound = true;
    player.receiver->onFrame = [&](const Taken& frame) {
        EXPECT_EQ(!!(frame.flags & eZFF_Reverse), turns != 1);
        EXPECT_LT(frame.start, frame.end);
        EXPECT_EQ(frame.samples, 1920);
        // Turns at 30 to rate 1 and at 60 to -2 / 2.0 = -1. The picture at which it turns doesn't
        // come twice: 31 follows 30, and 59 follows 60.
        if (frame.number == 30 && turns == 0) player.file->FileRateSet(++turns);
        if (frame.number == 60 && turns == 1) player.file->FileRateSet(-(++turns) / 2.0);
        return S_OK;
    };
    std::vector<int> expected = Range(99, 30);
    for (int i : Range(31, 60)) expected.push_back(i);
    for (int i : Range(59, 0)) expected.push_back(i);
    EXPECT_EQ(Numbers(player.PlayToEnd()), expected);

    // Backwards a beep ends at its second, which lies at the end of the frame's samples.
    const std::vector<int16_t>& sound = player.receiver->sound;
    // Frame 75 is the 25th to come, 99 being the first, and has 1920 samples for each of two
    // channels. 100 samples earlier is just behind 3 s of the film, in the beep; 200 later is just
    // before 3 s, in the silence.
    const size_t second = 24 * 1920 + 1919;    // of frame 75, which begins at 3 s
    EXPECT_GT(std::abs(sound[2 * (second - 100)]), 3000);
    EXPECT_LT(std::abs(sound[2 * (second + 200)]), 3000);
}

// Where each picture can be decoded by itself, none waits for many others.
TEST(Steering, AFilmOfWholePicturesTurnsRoundAtOnce) {
    for (const char* codec : {"prores_ks", "dnxhd -profile:v dnxhr_sq -pix_fmt yuv422p"}) {
        PropertyTree tree;
        LocalSource source(MakeClip({.name = std::string("whole-") + codec[0] + ".mov",
                                     .frames = 50,
                                     .width = 1280,
                                     .height = 720,
                                     .video = std::string("-c:v ") + codec}),
                           std::make_shared<ReaderOptions>(tree), {}, false);
        ASSERT_EQ(source.Open(), S_OK);
        ReadyFrame next;
        for (int number = 0; number < 8; ++number) ASSERT_EQ(source.Next({}, &next), ReadStatus::Ok);
        // The place is the end of picture 48, so 48 comes first. exchange passes the seek on with
        // the first call alone; the others go on from there.
        Steering steering{.seek = SeekTarget{.time = 49 * kSecond / 25, .isReverse = true, .isNeighbour = true}};
        std::clock_t longest = 0, all = 0;    // of the processor's time, which other processes don't lengthen
        for (int number = 48; number >= 0; --number) {
            const std::clock_t begin = std::clock();
            ASSERT_EQ(source.Next(std::exchange(steering, {}), &next), ReadStatus::Ok);
            const std::clock_t taken = std::clock() - begin;
            EXPECT_EQ(NumberOf(next.frame.Get()), number);
            longest = std::max(longest, taken);
            all += taken;
        }
        // Even steps would take a 49th of the time each. If one had to decode a long run of
        // pictures first, it would go beyond two fifths of the whole.
        EXPECT_LT(longest, 2 * all / 5) << codec;
        source.Close();
    }
}

// Then no field is left out: 6 7 8 9, 9 8 7 6.
TEST(Steering, AnInterlacedPictureComesAgainWhenItsFilmTurnsRound) {
    Player player(MakeClip({.name = "fields.mov",
                            .frames = 50,
                            .video = "-c:v mpeg2video -b:v 5M -flags +ilme+ildct -top 1 -pix_fmt yuv420p"}));
    int turns = 0;
    player.receiver->onFrame = [&](const Taken& frame) {
        // Turns at 30 to -1 and, on the way back, at 20 to 2 / 2.0 = 1. Both pictures come twice,
        // in contrast to a film without fields.
        if (frame.number == 30 && turns == 0) player.file->FileRateSet(-(++turns));
        if (frame.number == 20 && turns == 1 && (frame.flags & eZFF_Reverse)) player.file->FileRateSet(++turns / 2.0);
        return S_OK;
    };
    std::vector<int> expected = Range(0, 30);
    for (int i : Range(30, 20)) expected.push_back(i);
    for (int i : Range(20, 49)) expected.push_back(i);
    EXPECT_EQ(Numbers(player.PlayToEnd()), expected);
}

// While a pause holds a frame, what comes before it is decoded already. If the frame isn't taken after all, it was
// never shown.
TEST(Steering, TurnsRoundWhileAFrameIsHeld) {
    for (HRESULT answer : {S_OK, E_ABORT}) {
        Player player(Film());
        player.receiver->onFrame = [&](const Taken& frame) {
            if (frame.number != 60 || (frame.flags & eZFF_Reverse)) return S_OK;
            // Three turns while the put holds frame 60 leave the film going backwards. The loop
            // waits until the next frame is ready, so the answer comes after that choice: 59 is
            // right if 60 is taken, but 58 if it is refused, since then 59 was the last to be
            // shown.
            for (double rate : {-1, 1, -1}) player.file->FileRateSet(rate);
            while (!Passage::AllHaveNext()) std::this_thread::yield();
            return answer;
        };
        std::vector<int> expected = Range(0, answer == S_OK ? 60 : 59);
        for (int i : Range(expected.back() - 1, 0)) expected.push_back(i);
        player.Start();
        player.receiver->WaitForEnd();
        std::vector<int> taken = Numbers(player.receiver->Frames());
        if (answer != S_OK) std::erase(taken, 60);    // offered, and refused
        EXPECT_EQ(taken, expected);
    }
}

// It waits for its turn, and its list turns back and on again. One that a pause has shown doesn't come again.
TEST(Steering, ALastPictureThatWasNotShownComesAgainBehindATurn) {
    for (int count : {1, 3})
        for (bool isHeld : {false, true}) {
            Player player(MakeClip({.name = "short.mov", .frames = count}));
            bool refuses = true;
            player.receiver->onFrame = [&](const Taken& frame) {
                if (frame.number != count - 1 || !std::exchange(refuses, false)) return S_OK;
                if (isHeld) Passage::TellHeld();
                for (double rate : {-1, 1}) player.file->FileRateSet(rate);
                return E_ABORT;
            };
            player.Start();
            player.receiver->WaitForEnd();
            // A refused frame isn't among these. Of 3 pictures the last comes again and makes 3;
            // if the pause has shown it, 2 remain.
            EXPECT_EQ(player.receiver->Frames().size(), count - isHeld) << count << (isHeld ? " held" : "");
        }
}

TEST(Steering, APositionIsTheSamePictureAtEveryRate) {
    const std::pair<double, std::vector<int>> cases[] = {
        {1, Range(60, 99)}, {-1, Range(60, 0)}, {8, {60}}, {-8, {60, 50, 0}}};    // behind it only key frames
    for (const auto& [rate, expected] : cases)
        for (double position : {2.4, 2.42}) {
            // 2.4 s is where picture 60 begins and 2.42 s is its middle; both mean the whole
            // picture. No key frame follows it, so at 8 it stands until the end, while at -8 the
            // key frames 50 and 0 are left.
            Player player(Film());
            player.file->FilePosSet(position, 0);
            player.file->FileRateSet(rate);
            const std::vector<Taken> frames = player.PlayToEnd();
            EXPECT_EQ(Pictures(frames), expected) << rate;
            EXPECT_TRUE(frames[0].IsBreak());
            EXPECT_EQ(frames.back().end, rate > 0 ? 4 * kSecond : frames.back().end);
        }
}

TEST(Steering, AFilmThatHasGrownGoesBackFromItsPlace) {
    const std::string film = ReadWholeFile(MakeClip({.name = "growing.ts"}));
    for (const auto& [rate, expected] : {std::pair{-1, Range(80, 0)}, {-8, {80, 50, 0}}}) {
        // The reader opens half of the film. Picture 80, at 3.2 s, lies in what is added after
        // that, so the place has to be looked for in the file as it is now.
        const std::string path = MakeFile("growing.ts", film.substr(0, film.size() / 2));
        Player player(path, {}, rate);
        std::ofstream(path, std::ios::binary | std::ios::app) << film.substr(film.size() / 2);
        player.file->FilePosSet(3.2, 0);
        EXPECT_EQ(Pictures(player.PlayToEnd()), expected) << rate;
    }
}

TEST(Steering, FastRatesShowOnlyKeyFrames) {
    const std::string film = MakeClip({.video = "-c:v libx264 -preset ultrafast -g 10 -pix_fmt yuv420p"});
    Player forward(film, {}, 8);
    forward.file->FilePosSet(0, 0);
    std::vector<Taken> frames = forward.PlayToEnd();
    EXPECT_EQ(Pictures(frames), (std::vector<int>{0, 10, 20, 30, 40, 50, 60, 70, 80, 90}));
    // Key frames are 10 pictures apart, 0.4 s, and at 48000 samples a second that is 19200.
    EXPECT_EQ(frames[3].samples, 19200);
    Player backward(film, {}, -4);
    backward.file->FilePosSet(-1, 0);
    EXPECT_EQ(Pictures(backward.PlayToEnd()), (std::vector<int>{99, 90, 80, 70, 60, 50, 40, 30, 20, 10, 0}));
}

TEST(Steering, FastPlayEndsWhereAFilmIsCutOff) {
    const std::string film = ReadWholeFile(MakeClip({.name = "keys.mkv", .video = "-c:v mpeg2video -g 12"}));
    const std::string path = MakeFile("cut-off.mkv", film.substr(0, film.size() / 2));
    // The end is taken from play at normal speed. Rate 8 has to come to the same one, from the
    // beginning and from three pictures before it.
    const int64_t end = Player(path).PlayToEnd().back().end;
    EXPECT_LT(end, 3 * kSecond);
    for (double from : {0.0, ToSeconds(end) - 3 * kFrame}) {
        Player player(path, {}, 8);
        player.file->FilePosSet(from, 0);
        EXPECT_EQ(player.PlayToEnd().back().end, end) << from;
    }
}

// Their times are their own, also where the file doesn't tell them, and nothing of what lies between them is shown.
TEST(Steering, KeyFramesStandAloneInEveryFile) {
    const std::string h264 = "-c:v libx264 -preset ultrafast -pix_fmt yuv420p -g 25 -bf 3 -x264-params open-gop=1";
    struct {
        Clip clip;
        std::vector<int> numbers;
    } cases[] = {
        {{.name = "open.mp4", .video = h264}, {0, 25, 50, 75}},
        {{.name = "open.mkv", .video = h264}, {0, 25, 50, 75}},
        {{.name = "unfinished.mkv", .video = h264, .more = "-live 1"}, {0, 25, 50, 75}},
        {{.name = "raw.h264", .video = h264, .soundSeconds = 0}, {0, 25, 50, 75}},
        {{.name = "program.mpg",
          .video = "-c:v mpeg2video -g 15 -bf 2 -b:v 4M -vf noise=alls=20:allf=t",
          .sound = "-c:a mp2"},
         {0, 3, 15, 30, 45, 60, 75, 90}},    // FFmpeg takes the second one for a key frame too
    };
    for (auto& c : cases)
        for (double rate : {8, -8}) {
            Player player(MakeClip(c.clip), {}, rate);
            player.file->FilePosSet(rate < 0 ? -1 : 0, 0);
            std::vector<int> expected = c.numbers;
            if (rate < 0) std::reverse(expected.begin(), expected.end());
            if (rate < 0) expected.insert(expected.begin(), 99);    // where it begins
            const std::vector<Taken> frames = player.PlayToEnd();
            EXPECT_EQ(Pictures(frames), expected) << c.clip.name;
            for (size_t i = 0; i < frames.size(); ++i) {    // they come in their own time, and stand behind it
                if (i > 0 && frames[i - 1].number == frames[i].number) continue;
                // Backwards a picture stands at the late end of its frame, so its own time is 40
                // ms before that end. Further frames of the same picture were passed over above,
                // as they lie at other times.
                const int64_t own = rate < 0 ? frames[i].end - 400000 : frames[i].start;
                EXPECT_NEAR(own, frames[i].number * 400000, 1) << c.clip.name;
            }
        }
}

// Its key frame stands for the whole film.
const Clip kRareKeys{
    .name = "rare.mp4", .frames = 200, .video = "-c:v libx264 -preset ultrafast -g 500 -pix_fmt yuv420p"};

// Each frame lasts about as long as one of the film at normal speed, so that a pause or another rate comes in time.
TEST(Steering, InFastPlayAKeyFrameComesInShortFrames) {
    for (double rate : {5, -5, 20}) {
        Player player(MakeClip(kRareKeys), {}, rate);
        player.file->FilePosSet(rate < 0 ? -1 : 0, 0);
        const std::vector<Taken> frames = player.PlayToEnd();
        int64_t next = rate < 0 ? 8 * kSecond : 0;
        for (const Taken& frame : frames) {
            const int64_t length = frame.end - frame.start;
            // At 5 a frame covers less than 10 pictures, 0.4 s of the film, which pass in 80 ms.
            EXPECT_LT(length, 2 * std::abs(rate) * 400000) << rate;
            EXPECT_EQ(frame.samples, length * 48 / 10000) << rate;
            EXPECT_EQ(frame.IsBreak(), &frame == &frames.front()) << rate;
            EXPECT_EQ((frame.flags & eZFF_Last) != 0, &frame == &frames.back()) << rate;
            // The frames join without gap or overlap: next is the border at which the following
            // one has to begin, or to end when going backwards from 8 s.
            EXPECT_EQ(rate < 0 ? frame.end : frame.start, next) << rate;
            next = rate < 0 ? frame.start : frame.end;
        }
        EXPECT_EQ(next, rate < 0 ? 0 : 8 * kSecond) << rate;
    }
}

TEST(Steering, APauseInFastPlayShowsThePictureOfItsPlace) {
    for (const auto& [rate, next] : {std::pair(8, 8), {-8, -8}, {8, 1}, {8, -1}, {-8, -1}}) {
        SCOPED_TRACE(testing::Message() << rate << ", then " << next);
        Player player(MakeClip(kRareKeys), {}, rate);
        player.file->FilePosSet(rate < 0 ? -1 : 0, 0);
        player.receiver->onFrame = [&, count = 0](const Taken&) mutable {
            // The fourth frame comes with the picture that stands in fast play, and the rate
            // changes in its put. The reader then prepares it anew with the picture of its place;
            // AnyHasNewLook tells when that is there, and E_ABORT gives the old one back so that
            // the new one is sent.
            if (++count != 4) return S_OK;
            player.file->FileRateSet(next);
            while (!Passage::AnyHasNewLook()) std::this_thread::yield();
            return E_ABORT;    // the pause asks for it
        };
        const std::vector<Taken> frames = player.PlayToEnd();
        ASSERT_GT(frames.size(), 4);
        EXPECT_EQ(frames[2].number, rate < 0 ? 199 : 0);
        EXPECT_GT(frames[3].number, 0);
        EXPECT_EQ(frames[3].number, frames[3].start / 400000);
        // Backwards ends at 0 and rate 1 at 199. At 8 no other key frame follows, so the picture
        // of the fourth frame stands to the end.
        EXPECT_EQ(frames.back().number, next < 0 ? 0 : next == 1 ? 199 : frames[3].number);
    }
}

// A film or a list ends by the times of the frames, wherever its in point is. Forwards a key frame comes again after
// each second, as at 2 s.
TEST(Steering, FastPlayShowsNoKeyFrameFromBeforeItsRange) {
    for (const Clip& clip : {kRareKeys, Clip{.video = "-c:v libx264 -preset ultrafast -g 10 -pix_fmt yuv420p"}})
        for (double rate : {5, -5}) {
            Player player(MakeClip(clip), {}, rate);
            // 1.96 s is picture 49, or 19600000, and no earlier one may be shown from there.
            // Backwards no picture may lie before the frame that shows it.
            player.file->FilePosSet(rate > 0 ? 1.96 : 3.2, 0);
            for (const Taken& frame : player.PlayToEnd())
                EXPECT_GE(frame.number * 400000, rate > 0 ? 19600000 : frame.start) << clip.name << " " << rate;
        }
}

TEST(Steering, GoesOnWhereFastPlayHasCome) {
    const std::string film = MakeClip(kRareKeys);
    const std::pair<double, std::vector<int>> cases[] = {{1, Range(36, 199)}, {-1, Range(26, 0)}};
    for (const auto& [rate, expected] : cases) {
        Player player(film, {}, 8);
        player.file->FilePosSet(0.44, 0);
        player.receiver->onFrame = [&, next = rate, count = 0](const Taken&) mutable {
            if (++count == 3) player.file->FileRateSet(next);
            return S_OK;
        };
        std::vector<int> numbers = Numbers(player.PlayToEnd());
        ASSERT_GT(numbers.size(), 3);
        // Forwards goes on behind the third frame and backwards in front of it, so 36 and 26 lie
        // on either side of what that frame covered.
        EXPECT_EQ(std::vector(numbers.begin() + 3, numbers.end()), expected) << rate;
    }
}

TEST(Steering, TurnsRoundWhereNoKeyFrameFollows) {
    Player player(Film());
    player.receiver->onFrame = [&](const Taken& frame) {
        // The last key frame is 50, so at 8 none comes after 60 that could replace the next
        // picture.
        if (frame.number == 60 && !(frame.flags & eZFF_Reverse)) player.file->FileRateSet(8);
        return S_OK;
    };
    player.receiver->onEnd = [&, turned = false]() mutable {
        // Turns at the first end alone. The second one, for which WaitForEnd(2) waits, is at the
        // beginning of the film.
        if (!std::exchange(turned, true)) player.file->FileRateSet(-1);
        return S_OK;
    };
    player.Start();
    player.receiver->WaitForEnd(2);
    std::vector<int> expected = Range(0, 61);    // which stands until the end
    // Backwards goes on in front of the last short frame, hence from 85 and not from 99.
    for (int i : Range(85, 0)) expected.push_back(i);
    EXPECT_EQ(Pictures(player.receiver->Frames()), expected);
}

// On the way there, pictures that nobody refers to are left out.
TEST(Steering, ALongWayToAPositionDoesNotChangeTheRate) {
    Player player(
        MakeClip({.frames = 99, .rate = 50, .video = "-c:v libx264 -preset ultrafast -g 250 -bf 3 -pix_fmt yuv420p"}));
    // Asks for the last picture. Key frames may be 250 apart, so the way there begins at 0, and
    // nothing on it may be delivered. The gaps of what is left out mustn't make the film seem
    // slower: 48000 / 50 is 960 samples.
    player.file->FilePosSet(98 / 50.0, 0);
    const std::vector<Taken> frames = player.PlayToEnd();
    ASSERT_EQ(Numbers(frames), std::vector<int>{98});
    EXPECT_EQ(frames[0].samples, 960);
}

// Whatever several clients do at once: it goes on afterwards, and every call comes back.
TEST(Steering, SurvivesCallsFromAllSides) {
    Player player(Film());
    player.receiver->onFrame = [&, count = 0](const Taken&) mutable {
        // The put steers too, while three threads do, and its answers accept, refuse, fail and
        // deal with frames in turn.
        if (++count % 7 == 0) player.file->FilePosSet(count % 4, 0);
        const HRESULT answers[] = {S_OK, S_OK, S_OK, E_ABORT, kDealtWith, E_FAIL, S_OK, PACKER_E_NOT_NOW};
        return answers[count % 8];
    };
    auto steer = [&](unsigned seed) {
        std::mt19937 random(seed);
        for (int i = 0; i < 150; ++i) {
            switch (random() % 9) {
                case 0:
                    player.packer->PackerClose_I();
                    break;
                case 1:
                    player.packer->PackerOpen_I(nullptr);
                    break;
                case 2:
                    player.packer->PackerReceiverSet_I(nullptr, random() % 2);
                    break;
                case 3:
                    player.file->FilePlayStop(0);
                    break;
                case 4:
                    // -5.5 to 5.5 in steps of 1, so 0 is left out.
                    player.file->FileRateSet(int(random() % 12) - 5.5);
                    break;
                case 5:
                    player.file->FilePosSet(random() % 5, 1);
                    break;
                case 6:
                    player.props->PropsSet(u"audio_track", random() % 2 ? u"0" : u"-1");
                    break;
                // 7 and 8 both come here, so that play is started more often than the reader is
                // closed.
                default:
                    player.Start();
            }
        }
    };
    std::thread others[] = {std::thread(steer, 1), std::thread(steer, 2), std::thread(steer, 3)};
    for (std::thread& other : others) other.join();

    // Closed first, so that no put is in onFrame when it is taken away. Forget drops the frames
    // noted so far, so the 100 are those of the new play alone.
    player.packer->PackerClose_I();
    player.receiver->onFrame = nullptr;
    player.file->FileRateSet(1);
    ASSERT_EQ(player.packer->PackerOpen_I(nullptr), S_OK);
    player.receiver->Forget();
    EXPECT_EQ(player.PlayToEnd().size(), 100);
}

TEST(Steering, KnowsItsState) {
    Player player(Film());
    // Player has opened the film already, so the name is fixed until PackerClose_I, and a second
    // open or start gives S_FALSE instead of an error.
    EXPECT_EQ(player.file->FileNameSet(u"other.mp4", nullptr), HRESULT(0x80040227));
    EXPECT_EQ(player.packer->PackerOpen_I(nullptr), S_FALSE);
    EXPECT_EQ(player.file->FilePlayStart(), S_OK);
    EXPECT_EQ(player.file->FilePlayStart(), S_FALSE);
    EXPECT_EQ(player.file->FilePlayPause(0), E_NOTIMPL);
    player.packer->PackerClose_I();
    // The name of a missing file is taken; opening it is what fails, with the code for a file not
    // found.
    EXPECT_EQ(player.file->FileNameSet(u"/nowhere/to be found.mp4", nullptr), S_OK);
    EXPECT_EQ(player.packer->PackerOpen_I(nullptr), HRESULT(0x80070002));
}

}    // namespace
}    // namespace nolvaret
