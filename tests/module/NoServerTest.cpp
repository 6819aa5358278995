// The module in a folder without a working server program.
#include <gtest/gtest.h>
#include <nolvaret/BStr.h>
#include <nolvaret/ComPtr.h>
#include <nolvaret/Interfaces.h>
#include <unistd.h>

#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <string>
#include <thread>

#include "tests/media/Clips.h"

namespace nolvaret {
namespace {

namespace fs = std::filesystem;

// Gives what went wrong, or nothing.
std::string PlayAndGrab() {
    ComPtr<IZPlaylist> list;
    ComPtr<IZItem> item;
    int32_t index = -1;
    CoCreateInstance(CLSID_ZPlaylist, nullptr, 0, IID_IZPlaylist, list.PutVoid());
    if (list->PlaylistAdd(nullptr, BStr(MakeClip({})), nullptr, &index, item.Put()) != S_OK) return "no item";
    list.As<IZFile>()->FilePlayStart();
    ComPtr<IZFrame> frame;
    // Goes on while there is no frame, while the number can't be read (it is negative then) and
    // until the fourth picture, so the film is really running before the grab.
    while (FAILED(list.As<IZObject>()->ObjectFrameGet(frame.Put(), nullptr)) || NumberOf(frame.Get()) < 3)
        std::this_thread::sleep_for(std::chrono::milliseconds(10));

    BStr server;
    item.As<IZProps>()->PropsGet(u"object::zserver_pid", server.Put());
    item.As<IZProps>()->PropsSet(u"object::watch_dog.frameget_maxtime", u"60000");
    // The default film has 25 pictures a second, numbered from 0, so the one at 2.0 seconds
    // carries 50. It lasts 4 seconds, so that place exists.
    const HRESULT grabbed = item.As<IZFile>()->FileFrameGet(2.0, 0, frame.Put());
    list.As<IZObject>()->ObjectClose();
    if (server.Utf8() != "0") return "a server has the film";
    return grabbed == S_OK && NumberOf(frame.Get()) == 50 ? "" : "no grab";
}

// This program runs once more, and then loads the module from the other folder.
class NoServer : public testing::TestWithParam<const char*> {
protected:
    // Runs in both processes. The first one builds the folder and sets the environment. The second
    // inherits the mark and returns here, or it would build a folder of its own.
    void SetUp() override {
        GTEST_FLAG_SET(death_test_style, "threadsafe");
        if (std::getenv(kSecondRun)) return;
        folder_ = fs::path(MODULE).parent_path() / ("no-server-" + std::to_string(getpid()));
        fs::create_directory(folder_);
        fs::create_hard_link(MODULE, folder_ / fs::path(MODULE).filename());    // it would see through a symbolic one
        // An empty parameter means that there is no server file at all.
        if (*GetParam()) {
            std::ofstream(folder_ / "ZServer") << GetParam();
            fs::permissions(folder_ / "ZServer", fs::perms::owner_all);
        }
        if (const char* libraries = std::getenv(kLibraries)) libraries_ = libraries;
        // The loader reads this variable when a program starts, so it takes effect in the second
        // run. The new folder comes first to win over the others. The colon is left out without an
        // old value, since an empty entry would mean the current directory.
        setenv(kLibraries, (folder_.string() + (libraries_.empty() ? "" : ":") + libraries_).c_str(), 1);
        setenv(kSecondRun, "1", 1);
    }
    void TearDown() override {
        unsetenv(kSecondRun);
        setenv(kLibraries, libraries_.c_str(), 1);
        fs::remove_all(folder_);
    }

private:
    static constexpr char kSecondRun[] = "NO_SERVER_TEST", kLibraries[] = "LD_LIBRARY_PATH";
    fs::path folder_;
    std::string libraries_;
};

TEST_P(NoServer, FilmsPlayAndAreGrabbedInThisProcess) {
    const auto run = [] {
        const std::string fault = PlayAndGrab();
        // The death test compares stderr with its pattern, and shows it when the test fails.
        std::fputs(fault.c_str(), stderr);
        std::exit(fault.empty() ? EXIT_SUCCESS : EXIT_FAILURE);
    };
    // The folder in the pattern shows that the module was loaded from the copy, and that it tried
    // the server there before it did the work itself.
    EXPECT_EXIT(run(), testing::ExitedWithCode(EXIT_SUCCESS), "/no-server-[0-9]+/ZServer doesn't start");
}

INSTANTIATE_TEST_SUITE_P(Module, NoServer, testing::Values("", "#!/bin/sh\n"),
                         [](const auto& test) { return *test.param ? "OneThatEndsAtOnce" : "None"; });

}    // namespace
}    // namespace nolvaret
