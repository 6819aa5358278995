/*
 * Tests the module from outside, through its exported entry points and CoCreateInstance. They
 * cover which classes it hands out, how events reach a sink, what a forked or oddly started
 * process gets, when it may be unloaded and what it writes when it registers itself. Each test
 * makes its own objects, but the module's count of uses and the user's settings belong to more
 * than one test, so objects have to be released and keys removed again.
 */
#include <gtest/gtest.h>
#include <nolvaret/BStr.h>
#include <nolvaret/ClientObjects.h>
#include <nolvaret/ComPtr.h>
#include <nolvaret/Frames.h>
#include <nolvaret/Interfaces.h>
#include <sys/wait.h>
#include <unistd.h>

#include <atomic>
#include <filesystem>
#include <thread>

#include "platform/system/Settings.h"

namespace nolvaret {
namespace {

TEST(Module, ServesZPlaylistAlone) {
    ComPtr<IClassFactory> factory;
    EXPECT_EQ(DllGetClassObject(CLSID_ZFile, IID_IClassFactory, factory.PutVoid()), CLASS_E_CLASSNOTAVAILABLE);
    EXPECT_EQ(DllGetClassObject(CLSID_ZFFactory, IID_IClassFactory, factory.PutVoid()), CLASS_E_CLASSNOTAVAILABLE);
    EXPECT_EQ(DllGetClassObject(CLSID_ZPlaylist, IID_IDispatch, factory.PutVoid()), E_NOINTERFACE);
    // Class and interface are valid here, so the null pointer alone accounts for the error.
    EXPECT_EQ(DllGetClassObject(CLSID_ZPlaylist, IID_IClassFactory, nullptr), E_POINTER);
    EXPECT_EQ(DllGetClassObject(CLSID_ZPlaylist, IID_IClassFactory, factory.PutVoid()), S_OK);
}

// The way of a client that loads the module itself.
TEST(Module, ItsFactoryMakesListsThatTellAnAdvisedSink) {
    // The count is atomic because the test's thread sleeps on it in wait() while the event may
    // come from another thread.
    struct Counter : EventSink {
        void OnEvent(std::string_view, std::string_view event, std::string_view, IUnknown*) override {
            if (event == "start") ++starts;
            // Waking the waiter for other events too does no harm: wait(0) looks at the value
            // again and sleeps on while it is 0.
            starts.notify_all();
        }
        std::atomic<int> starts{0};
    };
    ComPtr<IClassFactory> factory;
    ComPtr<IZPlaylist> list;
    ASSERT_EQ(DllGetClassObject(CLSID_ZPlaylist, IID_IClassFactory, factory.PutVoid()), S_OK);
    // The factory itself is fine, but a playlist has no such interface, so nothing is made.
    EXPECT_EQ(factory->CreateInstance(nullptr, IID_IClassFactory, list.PutVoid()), E_NOINTERFACE);
    ASSERT_EQ(factory->CreateInstance(nullptr, IID_IZPlaylist, list.PutVoid()), S_OK);

    ComPtr<IEnumConnectionPoints> points;
    ComPtr<IConnectionPoint> point;
    ASSERT_EQ(list.As<IConnectionPointContainer>()->EnumConnectionPoints(points.Put()), S_OK);
    ASSERT_EQ(points->Next(1, point.Put(), nullptr), S_OK);
    const auto stays = MakeObject<Counter>(), leaves = MakeObject<Counter>();
    uint32_t cookie = 0;
    ASSERT_EQ(point->Advise(stays.Get(), &cookie), S_OK);
    // The second call overwrites the cookie, so Unadvise takes away the sink that leaves, and the
    // first one stays advised.
    ASSERT_EQ(point->Advise(leaves.Get(), &cookie), S_OK);
    EXPECT_EQ(point->Unadvise(cookie), S_OK);

    ASSERT_EQ(list->PlaylistAdd(nullptr, u"red"), S_OK);
    ASSERT_EQ(list.As<IZFile>()->FilePlayStart(), S_OK);
    // Returns at once if the event has already come, and hangs if it never does. The other sink is
    // checked after this, because its zero means something only once a start has been told.
    stays->starts.wait(0);
    EXPECT_EQ(list.As<IZObject>()->ObjectClose(), S_OK);
    EXPECT_EQ(leaves->starts, 0);
}

// As the workers of Python's multiprocessing are.
TEST(Module, RefusesAForkedCopyOfAProcessThatPlays) {
    ComPtr<IZPlaylist> list, other;
    ASSERT_EQ(CoCreateInstance(CLSID_ZPlaylist, nullptr, 0, IID_IZPlaylist, list.PutVoid()), S_OK);
    ASSERT_EQ(list->PlaylistAdd(nullptr, u"red"), S_OK);
    ASSERT_EQ(list.As<IZFile>()->FilePlayStart(), S_OK);
    // The copy has the memory of the parent but just the thread that called fork, so the threads
    // that play the list don't exist in it.
    const pid_t copy = fork();
    if (copy == 0) {
        // All three ways are tried: a new object, a change to the old list, and playing it. The
        // copy can't report through the test framework of its parent, so the answer travels in the
        // exit code.
        const bool isRefused =
            CoCreateInstance(CLSID_ZPlaylist, nullptr, 0, IID_IZPlaylist, other.PutVoid()) == Z_E_FORKED &&
            list->PlaylistAdd(nullptr, u"blue") == Z_E_FORKED && list.As<IZFile>()->FilePlayStart() == Z_E_FORKED;
        list.Reset();    // ends nothing, and waits for no thread
        // _exit leaves out static destructors and exit handlers, which would otherwise run in the
        // copy as well.
        _exit(isRefused ? 0 : 1);
    }
    // The start value isn't 0, so a waitpid that fails doesn't pass for success. A copy that dies
    // by a signal also leaves something other than 0.
    int status = -1;
    waitpid(copy, &status, 0);
    EXPECT_EQ(status, 0);
    EXPECT_EQ(list.As<IZObject>()->ObjectClose(), S_OK);
}

// As old daemons do. What the program prints would go into a file or socket of the engine.
TEST(Module, TakesNoNumberOfAStandardFileThatIsClosed) {
    // In this style the program is started afresh for the statement, so the module hasn't been
    // used yet when the file is closed, and this process keeps its own output.
    GTEST_FLAG_SET(death_test_style, "threadsafe");
    const auto run = [] {
        // The system gives a new file the lowest free number, so 1 is now the next to be handed
        // out. The link in /proc tells what has taken it.
        close(STDOUT_FILENO);
        ComPtr<IZPlaylist> list;
        CoCreateInstance(CLSID_ZPlaylist, nullptr, 0, IID_IZPlaylist, list.PutVoid());
        std::exit(std::filesystem::read_symlink("/proc/self/fd/1") == "/dev/null" ? EXIT_SUCCESS : EXIT_FAILURE);
    };
    EXPECT_EXIT(run(), testing::ExitedWithCode(EXIT_SUCCESS), "");
}

TEST(Module, MakesTheClassesOfItsTable) {
    ComPtr<IZFFactory> frames;
    // CoCreateInstance makes the frame factory although DllGetClassObject refuses it in the first
    // test. ZFile is refused both ways.
    EXPECT_EQ(CoCreateInstance(CLSID_ZFFactory, nullptr, 0, IID_IZFFactory, frames.PutVoid()), S_OK);
    EXPECT_EQ(CoCreateInstance(CLSID_ZFile, nullptr, 0, IID_IUnknown, frames.PutVoid()), REGDB_E_CLASSNOTREG);
    EXPECT_EQ(DllCanUnloadNow(), S_OK);    // the frame factory lives as long as the process and doesn't count
}

TEST(Module, IsInUseWhileAPlaylistLives) {
    ComPtr<IZPlaylist> playlist;
    ASSERT_EQ(CoCreateInstance(CLSID_ZPlaylist, nullptr, 0, IID_IZPlaylist, playlist.PutVoid()), S_OK);
    ASSERT_EQ(playlist->PlaylistAdd(nullptr, u"red"), S_OK);    // fills tables that stay
    EXPECT_EQ(DllCanUnloadNow(), S_FALSE);
    // The count may still be above zero when Reset returns, so the loop polls until it has fallen.
    // A playlist that leaked would keep it running.
    playlist.Reset();
    while (DllCanUnloadNow() != S_OK) std::this_thread::yield();
}

TEST(Module, HasAPreviewThatKeepsItsOptions) {
    ComPtr<IZProps> preview;
    ASSERT_EQ(CoCreateInstance(CLSID_ZPreview, nullptr, 0, IID_IZProps, preview.PutVoid()), S_OK);
    EXPECT_TRUE(preview.As<IZObject>());
    EXPECT_EQ(preview->PropsSet(u"preview.type", u"dx11"), S_OK);
    BStr value;
    EXPECT_EQ(preview->PropsGet(u"preview.type", value.Put()), S_OK);
    EXPECT_EQ(value.Utf8(), "dx11");
}

TEST(Module, RegistersItselfAndLeavesNothingBehind) {
    // The module has a store of its own on the same file.
    Settings& settings = Settings::OfUser();
    const std::string root = "Software\\Classes\\", classId = "{34CE4E54-20ED-4811-A3A2-80738A171F20}";
    const std::string classKey = root + "CLSID\\" + classId;
    // An empty name stands for the default value of a key. The result is "none" for a value that
    // isn't there, and std::get throws if the value isn't text.
    auto text = [&](const std::string& key, const char* name = "") {
        auto values = settings.Read(key);
        auto value = values->find(name);
        return value == values->end() ? "none" : std::get<std::string>(value->second);
    };
    // Two entries that are there beforehand: the neighbour has to outlive both registering and
    // unregistering, while the old key below the module's own class has to vanish with the
    // registering.
    ASSERT_EQ(settings.Write(root + "CLSID\\{other}", {{"", "stays"}}), S_OK);
    ASSERT_EQ(settings.Write(classKey + "\\Old", {{"", "from an older version"}}), S_OK);

    ASSERT_EQ(DllRegisterServer(), S_OK);
    EXPECT_EQ(text(root + "Nolvaret.ZPlaylist.1\\CLSID"), classId);
    EXPECT_EQ(text(root + "Nolvaret.ZPlaylist\\CurVer"), "Nolvaret.ZPlaylist.1");
    EXPECT_EQ(text(classKey), "Brimlecore ZPlaylist Class");
    EXPECT_EQ(text(classKey + "\\InprocServer32", "ThreadingModel"), "Free");
    EXPECT_TRUE(text(classKey + "\\InprocServer32").ends_with("/ZPlaylist.so"));
    EXPECT_EQ(text(classKey + "\\Old"), "none");

    ASSERT_EQ(DllUnregisterServer(), S_OK);
    for (const char* key : {"Nolvaret.ZPlaylist.1", "Nolvaret.ZPlaylist", "Nolvaret.ZPlaylist\\CurVer"})
        EXPECT_TRUE(settings.Read(root + key)->empty()) << key;
    EXPECT_EQ(text(classKey + "\\InprocServer32"), "none");
    EXPECT_EQ(text(root + "CLSID\\{other}"), "stays");
}

}    // namespace
}    // namespace nolvaret
