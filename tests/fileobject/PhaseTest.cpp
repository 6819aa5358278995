// Whether a file object knows if frames can still come, and gives them again once a client has asked for more.
#include <gmock/gmock.h>

#include <future>
#include <thread>

#include "tests/fileobject/FileTools.h"

using namespace nolvaret;

namespace {

// The clip is made at the first call and shared by all tests here. C++ guards the start of a local
// static, so other threads may call this too. Its 20 frames last 0.8 seconds.
const std::string& TwentyFrames() {
    static const std::string path = MakeClip({.name = "phase.mp4", .frames = 20});
    return path;
}

}    // namespace

TEST(FilePhase, FollowsStartEndAndClose) {
    TestFile player;
    EXPECT_EQ(player.Phase(), ePP_Closed);
    ASSERT_EQ(player.Load(TwentyFrames()), S_OK);
    ASSERT_EQ(player.object->ObjectStart(nullptr), S_OK);
    EXPECT_EQ(player.Phase(), ePP_Stopped);
    // Written on the thread that reports the end, hence atomic. It starts with a phase that isn't
    // expected at the end, so a handler that was never called would show.
    std::atomic<ePlayPhase> atEnd{ePP_Failed};
    player.owner->onEnd = [&] {
        atEnd = player.Phase();
        return S_OK;
    };
    ASSERT_EQ(player.Play(), S_OK);
    EXPECT_EQ(player.Phase(), ePP_Running);
    player.record.WaitForEvent("EOF stop");
    EXPECT_EQ(atEnd, ePP_Ended);    // told when it was so already
    EXPECT_EQ(player.Phase(), ePP_Ended);
    // A stop takes the object out of the ended phase without closing it.
    player.file->FilePlayStop(0);
    EXPECT_EQ(player.Phase(), ePP_Stopped);
    player.object->ObjectClose();
    EXPECT_EQ(player.Phase(), ePP_Closed);
    player.Load("/missing.mp4");
    EXPECT_TRUE(FAILED(player.Play()));
    // A start that fails leaves a phase of its own, which a client can tell from a file that was
    // closed.
    EXPECT_EQ(player.Phase(), ePP_Failed);
}

// Every request gives an ended film something more to show, after which it must play on and end
// once more by itself. At 0.37 that is a single frame, the one from 0.36 to the out point at 0.4.
TEST(FilePhase, AnEndIsOverOnceThereIsMoreToShow) {
    const struct {
        const char* what;
        std::function<void(TestFile&)> ask;
    } cases[] = {
        {"a seek", [](TestFile& player) { player.file->FilePosSet(0.2, 0); }},
        {"a seek to the last frame", [](TestFile& player) { player.file->FilePosSet(0.37, 0); }},
        {"a turn", [](TestFile& player) { player.file->FileRateSet(-1); }},
        {"another target", [](TestFile& player) { player.Load(TwentyFrames(), "in=0.4"); }},
        {"a later out point", [](TestFile& player) { player.file->FileInOutSet(0, 0.7); }},
    };
    for (const auto& [what, ask] : cases) {
        SCOPED_TRACE(what);
        TestFile player;
        player.Load(TwentyFrames(), "out=0.4");
        ASSERT_EQ(player.Play(), S_OK);
        player.record.WaitForEvent("EOF stop");
        // Phase also hands out a number that grows when playback takes up again. It lets a client
        // tell a new end from the old one, although the phase reads the same.
        uint64_t before = 0, after = 0;
        ASSERT_EQ(player.Phase(&before), ePP_Ended);
        // Forgotten before the request, or the wait below would be met by the first end.
        player.record.Forget();
        ask(player);
        // The phase itself isn't checked here, as the short rest may be running or over already.
        // Only the number is certain.
        player.Phase(&after);
        EXPECT_GT(after, before);
        player.record.WaitForEvent("EOF stop");
        EXPECT_GE(player.record.Frames().size(), 1U);
        EXPECT_EQ(player.Phase(), ePP_Ended);
    }
}

// A target set behind the playing one brings its own loop and aspect ratio, which may take hold
// only when its turn comes. After a break the first film returns, and its settings with it: 4, 16
// and 4 again.
TEST(FilePhase, WhatATargetBringsHoldsOnlyWhileItPlays) {
    const std::string other = MakeClip({.name = "settings.mp4", .frames = 10});
    const struct {
        const char* how;
        std::vector<int> aspects;
        const std::string loops, brings;    // the film, and what is set behind it
        const char* atEnd;
    } cases[] = {{"next", {4, 16}, "false", "true", "true"},
                 {"next_no_cache", {4, 16}, "false", "true", "true"},
                 {"break", {4, 16, 4}, "true", "false", "true"}};
    for (const auto& [how, aspects, loops, brings, atEnd] : cases) {
        SCOPED_TRACE(how);
        TestFile player;
        player.Load(TwentyFrames(), "aspect_ratio=4:3 loop=" + loops);
        std::vector<std::string> loopsAtOnce;
        player.owner->onFrame = [&, done = false](const Record::Entry& frame) mutable {
            // A looping film shows its frame 5 again, so the flag lets the load happen once. The
            // number is tested first, so other frames don't use the flag up.
            if (frame.number != 5 || std::exchange(done, true)) return S_OK;
            player.Load(other, "aspect_ratio=16:9 loop=" + brings + " change_type=" + how);
            // Right after the load the playing film's own value must still be read. A break is
            // left out, since it doesn't wait for the film's end.
            if (std::string(how) != "break") loopsAtOnce.push_back(player.Get("loop"));
            return S_OK;
        };
        ASSERT_EQ(player.Play(), S_OK);
        // The 20 frames of the film and the 10 of the other, enough to see a break go and come
        // back.
        player.record.WaitForFrames(20 + 10);
        for (const std::string& text : loopsAtOnce) EXPECT_EQ(text, "false");
        EXPECT_EQ(player.Get("loop"), atEnd);
        std::vector<int> seen;
        // Keeps one entry for each run of equal aspects, so 4, 4, 16, 16, 4 becomes 4, 16, 4.
        for (const Record::Entry& frame : player.record.Frames())
            if (seen.empty() || seen.back() != frame.aspect) seen.push_back(frame.aspect);
        EXPECT_EQ(seen, aspects);
        player.object->ObjectClose();
    }
}

TEST(FilePhase, AFileThatWasClosedByForceStartsAgain) {
    for (const char* buffers : {"0", "5"}) {
        SCOPED_TRACE(buffers);
        TestFile player;
        player.Set("object::experimental.buffers", buffers);
        player.Load(TwentyFrames(), "loop=true");
        ASSERT_EQ(player.Play(), S_OK);
        // More than the 20 frames of the film, so it has gone round once.
        player.record.WaitForFrames(30);
        // force_close gives up the playing film before the new one is opened. When that fails
        // there is nothing to return to: the phase is failed while the state reads stopped, and a
        // start repeats the same error.
        EXPECT_EQ(player.Load("/missing.mp4", "force_close=true"), Z_E_NO_ENTRY);
        EXPECT_EQ(player.Phase(), ePP_Failed);
        EXPECT_EQ(player.State(), eZS_Stopped);
        EXPECT_EQ(player.file->FilePlayStart(), Z_E_NO_ENTRY);
        // With nothing else to play, it comes at once.
        ASSERT_EQ(player.Load(TwentyFrames(), "change_type=next"), S_OK);
        player.record.Forget();
        EXPECT_EQ(player.Play(), S_OK);
        // The last load didn't ask for a loop, so frames beyond the 20th show that the setting
        // outlived the failure.
        player.record.WaitForFrames(30);
    }
}

// Or its list would leave it.
TEST(FilePhase, AFilmThatMakesRoomForAnotherHasntFailed) {
    TestFile player;
    player.Load(TwentyFrames());
    std::future<HRESULT> change;
    ePlayPhase phase = ePP_Running;
    // Holds the playing film inside a frame, so that the change of phase can be watched while
    // another film waits for its place.
    struct Busy : Plugin {
        explicit Busy(std::function<void()> onFrame) : Plugin(Frames), onFrame(std::move(onFrame)) {}
        HRESULT OnMediaReceive(int64_t, IUnknown*, IUnknown*, IUnknown**) override { return onFrame(), S_OK; }
        std::function<void()> onFrame;
    };
    const auto busy = MakeObject<Busy>([&] {
        // The future is valid from the first frame on, so later frames pass through without
        // another load.
        if (change.valid()) return;
        // The load needs another thread, because it has to close the film whose frame is being
        // held here.
        change = std::async(std::launch::async, [&] { return player.Load(TwentyFrames(), "force_close=true"); });
        while ((phase = player.Phase()) == ePP_Running) std::this_thread::yield();
    });
    player.object.As<IZPlugins>()->PluginsAdd(busy.Get());
    ASSERT_EQ(player.Play(), S_OK);
    player.record.WaitForEvent("EOF stop");
    EXPECT_EQ(change.get(), S_OK);
    // The first phase seen after running has to be opening, not failed.
    EXPECT_EQ(phase, ePP_Opening);
}

// Their pictures are no second eye of those before.
TEST(FilePhase, SilentTargetsFollowOneAnother) {
    const std::string silent = MakeClip({.name = "silent.mp4", .soundSeconds = 0});
    TestFile player;
    // Targets with and without sound of their own take turns in one object that isn't closed in
    // between, and all have to deliver frames.
    for (const std::string& target : {std::string("red"), silent, std::string("blue"), silent}) {
        SCOPED_TRACE(target);
        ASSERT_EQ(player.Load(target), S_OK);
        player.record.Forget();
        player.Play();
        player.record.WaitForFrames(5);
    }
}

TEST(FilePhase, AStartAfterAnEndBeginsAgain) {
    TestFile player;
    player.Load(TwentyFrames(), "in=0.4");
    ASSERT_EQ(player.Play(), S_OK);
    player.record.WaitForEvent("EOF stop");
    player.file->FilePlayStop(0);
    player.record.Forget();
    ASSERT_EQ(player.Play(), S_OK);
    player.record.WaitForEvent("EOF stop");
    // From 0.4 seconds on, 10 of the 20 frames are left. Fewer would mean that the second start
    // went on from the old end instead of the in point.
    EXPECT_EQ(player.record.Frames().size(), 10U);
}

TEST(FilePhase, APluginThatKnowsNoEndsDoesntHoldThemUp) {
    struct Deaf : Plugin {
        using Plugin::Plugin;
        // The answer of a plugin that doesn't handle ends. It must be passed over, so that both a
        // loop and a stop are still reported.
        HRESULT OnMediaEnd(int64_t, IUnknown*, uint32_t) override { return E_NOTIMPL; }
    };
    for (const char* loop : {"false", "true"}) {
        TestFile player;
        player.Load(TwentyFrames(), std::string("loop=") + loop);
        player.object.As<IZPlugins>()->PluginsAdd(MakeObject<Deaf>(Plugin::Frames).Get());
        ASSERT_EQ(player.Play(), S_OK);
        // The text is compared as a std::string, since comparing two char pointers would compare
        // their addresses.
        player.record.WaitForEvent(std::string("EOF ") + (loop == std::string("true") ? "loop" : "stop"));
    }
}
