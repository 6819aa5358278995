// Media decoded in a server process, as a client of the file object and the list sees it.
#include <fcntl.h>

#include <fstream>
#include <latch>
#include <set>

#include "tests/server/ServerTools.h"

namespace nolvaret {
namespace {

using testing::Contains;
using testing::Not;

// Joins picture, sound and time so that two frames compare with ==. The time goes in up to
// eFFlags, so flags that differ don't make two frames unequal.
std::string Bytes(IZFrame* frame) {
    int32_t videoSize = 0, audioSize = 0;
    uint8_t *video = nullptr, *audio = nullptr;
    Z_TIME time{};
    frame->FrameVideoGetBytes(&videoSize, &video);
    frame->FrameAudioGetBytes(&audioSize, &audio);
    frame->FrameTimeGet(&time);
    return std::string(video, video + videoSize) + std::string(audio, audio + audioSize) +
           std::string(reinterpret_cast<const char*>(&time), offsetof(Z_TIME, eFFlags));
}

// Our descriptors are counted, not compared by name, as the name of a socket carries an inode that
// changes from one to the next. Zombies are children too, so a dead server must also have been
// reaped. Both callers ask within WaitUntil, which gives the closing time to finish.
bool NothingIsLeft(const std::vector<std::string>& filesBefore) {
    const auto isOurs = [](const std::string& name) {
        return name.starts_with("socket:") || name.find("pidfd") != name.npos || name.find("memfd") != name.npos;
    };
    const std::vector<std::string> files = OpenFiles();
    return Children().empty() && std::count_if(files.begin(), files.end(), isOurs) <=
                                     std::count_if(filesBefore.begin(), filesBefore.end(), isOurs);
}

TEST(Server, IsTheFirstToGoWhereMemoryRunsOut) {
    const auto points = [](const std::string& process) {
        // The kernel allows -1000 to 1000. Where the file can't be opened the number stays below
        // any real value, so a server that has gone fails the comparison.
        int number = -1001;
        std::ifstream("/proc/" + process + "/oom_score_adj") >> number;
        return number;
    };
    TestFile player(TestFile::Client);
    player.Load(MakeClip({.name = "memory.mov"}));
    ASSERT_EQ(player.file->FilePlayStart(), S_OK);
    EXPECT_GT(points(std::to_string(ServerOf(player.object.Get()))), points("self"));
}

TEST(Server, GivesTheSameBytesAsThisProcessAndItsFramesOutliveIt) {
    const std::string film = MakeClip({.name = "timecode.mov", .more = "-timecode 10:00:00:00"});
    const std::vector<std::string> filesBefore = OpenFiles();
    // Indexed by isHosted. Declared outside the loop, so the frames live on after their player and
    // its server.
    std::vector<ComPtr<IZFrame>> kept[2];
    for (bool isHosted : {true, false}) {
        TestFile player(TestFile::Client);
        player.Set("object::external_process", isHosted ? "true" : "false");
        player.Set("active_frc", "0");
        // The grab below must not run into this limit on a slow machine; with 300 a grab can end
        // in Z_E_TIMEOUT.
        player.Set("object::watch_dog.frameget_maxtime", "60000");
        const auto keep = [&](IZFrame* frame) { kept[isHosted].push_back(ComPtr<IZFrame>(frame)); };
        player.object.As<IZPlugins>()->PluginsAdd(ComPtr<IZPlugin>::Attach(new FrameWatcher(keep)).Get());
        player.Load(film);
        ASSERT_EQ(player.file->FilePlayStart(), S_OK);
        const pid_t server = ServerOf(player.object.Get());
        ASSERT_EQ(server != 0, isHosted);
        EXPECT_THAT(OpenFiles(isHosted ? server : getpid()), Contains(film));
        if (isHosted) {
            EXPECT_THAT(Children(), Contains(server));
            EXPECT_THAT(OpenFiles(), Not(Contains(film)));
        }
        player.record.WaitForEvent("EOF stop");
        ComPtr<IZFrame> grabbed;
        ASSERT_EQ(player.file->FileFrameGet(2.5, 0, grabbed.Put()), S_OK);
        player.object->ObjectClose();
        kept[isHosted].push_back(grabbed);
        EXPECT_EQ(player.Get("object::zserver_pid"), "0");
    }
    WaitUntil([&] { return NothingIsLeft(filesBefore); });
    // The 100 pictures of the film and the one grabbed at 2.5 s.
    ASSERT_EQ(kept[true].size(), 101);
    ASSERT_EQ(kept[false].size(), 101);
    for (size_t i = 0; i < 101; ++i) ASSERT_TRUE(Bytes(kept[true][i].Get()) == Bytes(kept[false][i].Get())) << i;
    EXPECT_GT(MappedPictures(), 0);    // not copied
    // The frames decoded in this process are still held, so a count of 0 also shows that they map
    // no such picture.
    kept[true].clear();
    WaitUntil([] { return MappedPictures() == 0; });
}

TEST(Server, OpensRelativeNamesInThePresentFolderAndLeavesOurDescriptorsToUs) {
    const std::filesystem::path film = MakeClip({}), before = std::filesystem::current_path();
    const int descriptor = open(film.c_str(), O_RDONLY | O_CLOEXEC);
    // The flag says whether a server is expected. A name below /dev/fd or /proc/self/fd means the
    // descriptors of whichever process opens it, so a server would find something else there or
    // nothing. The doubled slash is the same folder in another spelling.
    const std::pair<std::string, bool> cases[] = {{film, true},    // from now on servers wait in the old folder
                                                  {film.filename(), true},
                                                  {"/dev/fd/" + std::to_string(descriptor), false},
                                                  {"/proc//self/fd/" + std::to_string(descriptor), false}};
    for (const auto& [target, isHosted] : cases) {
        TestFile player;
        player.Load(target);
        EXPECT_EQ(player.object->ObjectStart(nullptr), S_OK) << target;
        EXPECT_EQ(ServerOf(player.object.Get()) != 0, isHosted) << target;
        std::filesystem::current_path(film.parent_path());
    }
    std::filesystem::current_path(before);
    close(descriptor);
}

TEST(Server, ServesTheNextFileUnlessItMetDamage) {
    std::string damaged = ReadWholeFile(MakeClip({.name = "clip.ts"}));
    // Changes the bytes 5000, 5999, 6998 and so on. The beginning stays whole, so the file still
    // opens and the damage is met while it plays.
    for (size_t at = 5000; at < damaged.size(); at += 999) damaged[at] = 0x55;
    const auto serverFor = [](const std::string& film) {
        TestFile player;
        player.Load(film);
        player.Play();
        player.record.WaitForEvent("EOF stop");
        const pid_t server = ServerOf(player.object.Get());
        for (int end : {SIGINT, SIGHUP, SIGTERM}) kill(server, end);    // the client may not heed them
        return server;
    };
    // On a busy machine one may miss the time for its close.
    const std::string film = MakeClip({});
    WaitUntil([&] { return serverFor(film) == serverFor(film); });
    const pid_t spoilt = serverFor(MakeFile("damaged.ts", damaged));
    EXPECT_NE(serverFor(film), spoilt);
}

TEST(Server, AFileThatKillsItInTheOpeningFailsAndStaysOutOfThisProcess) {
    EndlessOpening file;
    TestFile player;
    player.Load(MakeClip({}));
    player.object->ObjectStart(nullptr);
    player.object->ObjectClose();    // leaves a used server

    std::atomic<bool> done{false};
    std::set<pid_t> killed;
    std::thread killer([&] {
        // WaitUntil serves as a loop until `done` is set. The set has each server killed once,
        // though it may be seen again before it is dead.
        WaitUntil([&] {
            if (const pid_t server = file.Server(); server && killed.insert(server).second) kill(server, SIGKILL);
            return done.load();
        });
    });
    player.Load(file.path, "open_file.max_wait=60000 decode.fallback=true");
    EXPECT_EQ(player.object->ObjectStart(nullptr), Z_E_PEER_FAILED);
    done = true;
    killer.join();
    EXPECT_THAT(killed.size(), testing::AnyOf(1, 2));
}

TEST(Server, AGrabGivesUpByItselfAndItsServerIsKilled) {
    EndlessOpening file;
    TestFile player;
    player.Set("object::watch_dog.frameget_maxtime", "300");
    player.Load(file.path);
    ComPtr<IZFrame> frame;
    EXPECT_EQ(player.file->FileFrameGet(0, 0, frame.Put()), Z_E_TIMEOUT);
    // Nothing here signals the server, so its end is the work of the player's own time limit.
    WaitUntil([&] { return file.Server() == 0; });
}

// A reader whose server is stopped takes a second to close.
TEST(Server, AFilmEndsOnlyOnceWhileTheReaderBesideItIsBeingClosed) {
    const std::string film = MakeClip({});
    TestFile player;
    std::latch isAtEnd{1}, isClosing{1};
    player.owner->onFrame = [&](const Record::Entry& frame) {
        // A latch must not be counted below zero, so this happens just the first time.
        if (frame.number == 9 && !isAtEnd.try_wait()) isAtEnd.count_down();
        if (frame.number == 9) isClosing.wait();
        return S_OK;
    };
    player.Load(film, "out=0.4");
    player.Play();
    // Picture 9, the last before out=0.4 at 25 a second, is now held in its delivery. Meanwhile a
    // next film is loaded, its server stopped and another put in its place. The picture is let go
    // once the player names a different server, so the end can come while the stopped reader is
    // still closing.
    isAtEnd.wait();
    player.Load(film, "change_type=next");
    const pid_t stopped = SignalServer(player.object.Get(), SIGSTOP, "object::zserver_pid.loop");
    std::jthread client([&] { player.Load(film, "change_type=next in=2 out=2.08"); });
    WaitUntil([&] { return ServerOf(player.object.Get(), "object::zserver_pid.loop") != stopped; });
    isClosing.count_down();
    player.record.WaitForEvent("EOF stop");
    // in=2 out=2.08 gives the pictures 50 and 51.
    EXPECT_THAT(Numbers(player.record), testing::ElementsAre(0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 50, 51));
    EXPECT_THAT(player.record.Events(), Contains("EOF next").Times(1));
}

TEST(Server, AListWhoseServersAreStoppedClosesAndLeavesNothing) {
    const std::string film = MakeClip({});
    const std::vector<std::string> filesBefore = OpenFiles();
    {
        TestList list;
        list.Set("rate_control", "1");
        std::thread([&] { list.Add(film), list.Add(film); }).join();
        list.Start();
        list.record.WaitForFrames(1);
        // A stopped process answers nothing, so a close that relied on its answer would hang.
        // SIGKILL still ends it.
        SignalServer(list.object.Get(), SIGSTOP);
        SignalServer(list.object.Get(), SIGSTOP, "object::zserver_pid.next");
    }
    WaitUntil([&] { return NothingIsLeft(filesBefore) && MappedPictures() == 0; });
}

}    // namespace
}    // namespace nolvaret
