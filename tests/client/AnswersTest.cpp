// What a client is answered, by every method of every interface.
#include <dlfcn.h>
#include <gtest/gtest.h>
#include <pthread.h>

#include <atomic>
#include <cerrno>
#include <climits>
#include <cmath>
#include <thread>

#include "tests/client/AnyCall.h"
#include "tests/media/Clips.h"

using namespace nolvaret;

namespace {

// How many threads may still be made; INT_MAX means no limit. The pthread_create below counts it
// down, in whichever thread calls it.
std::atomic<int> threadsLeft{INT_MAX};

// A list on air with one of each kind of item, and whatever else a client gets hold of.
struct Station {
    ComPtr<IZPlaylist> list;
    ComPtr<IZItem> items[6];
    ComPtr<IZAudioTrack> tracks[2];

    Station() {
        CoCreateInstance(CLSID_ZPlaylist, nullptr, 0, IID_IZPlaylist, list.PutVoid());
        list->PlaylistAdd(nullptr, u"colorbars-pal", nullptr, nullptr, items[0].Put());
        list->PlaylistAdd(nullptr, u"red", nullptr, nullptr, items[1].Put());
        list->PlaylistAdd(nullptr, nullptr, u"playlist", nullptr, items[2].Put());
        list->PlaylistCommandAdd(u"stop", nullptr, nullptr, nullptr, items[3].Put());
        items[0].As<IZBreaks>()->BreaksAdd(9, nullptr, u"blue", nullptr, items[4].Put());
        const Z_DATETIME night{0, 0, 0, 3, 0, 0, 0};
        list.As<IZScheduler>()->SchedulerCommandAdd(&night, u"stop", nullptr, nullptr, items[5].Put());
        EXPECT_EQ(list.As<IZFile>()->FilePlayStart(), S_OK);
        items[0].As<IZAudio>()->AudioTrackGetByIndex(0, nullptr, tracks[0].Put());
        items[0].As<IZAudio>()->AudioTrackAdd(-1, u"", nullptr, tracks[1].Put());
    }
    std::vector<ComPtr<IUnknown>> Objects() const {
        std::vector<ComPtr<IUnknown>> objects{list};
        objects.insert(objects.end(), std::begin(items), std::end(items));
        objects.insert(objects.end(), std::begin(tracks), std::end(tracks));
        return objects;
    }
    // Runs before the members are released, so the list is closed while the station still holds
    // its items and tracks.
    ~Station() { list.As<IZObject>()->ObjectClose(); }
};

ComPtr<IZFFrame> MakeFrame() {
    ComPtr<IZFFactory> factory;
    ComPtr<IZFFrame> frame;
    CoCreateInstance(CLSID_ZFFactory, nullptr, 0, IID_IZFFactory, factory.PutVoid());
    factory->ZFFrameCreatePlain(0, frame.Put());
    return frame;
}

}    // namespace

// The system's, for this whole program.
extern "C" __attribute__((visibility("default"))) int pthread_create(pthread_t* thread, const pthread_attr_t* how,
                                                                     void* (*run)(void*), void* argument) noexcept {
    // RTLD_NEXT finds the definition that comes after this one, the system's; a plain call by name
    // would end up here again.
    static const auto create = reinterpret_cast<decltype(&pthread_create)>(dlsym(RTLD_NEXT, "pthread_create"));
    // With INT_MAX the count isn't touched. With 2, the first calls leave 1 and 0 and go through;
    // the third leaves -1 and gets EAGAIN, as if the system had run out.
    return threadsLeft == INT_MAX || --threadsLeft >= 0 ? create(thread, how, run, argument) : EAGAIN;
}

TEST(Answers, AGetterThatSucceedsHasWrittenItsTexts) {
    Station station;
    // The seed is fixed, so each run draws the same arguments.
    Arguments arguments(1);
    arguments.objects = station.Objects();
    arguments.indexes = {0, 1, 2};
    arguments.words = {u"", u"object", u"rate_control", u"stat", u"playlist::on_next", u"loop", u"object::background"};
    for (const Method& method : kMethods) {
        // The result of a command is none of its own.
        if (method.texts == 0 || std::string_view(method.name) == "IZObject::ObjectCommandExecute") continue;
        for (const ComPtr<IUnknown>& object : arguments.objects)
            for (int times = 0; times < 20; ++times) {
                // Only S_OK binds a method to write its texts; S_FALSE or a missing interface
                // doesn't. The check is about the last call, so it has to come before the next one
                // clears the texts.
                const bool isDone = method.call(arguments, object.Get()) == S_OK;
                EXPECT_TRUE(!isDone || arguments.HasWrittenTexts()) << method.name;
            }
    }
}

TEST(Answers, RefusesWhatIsNoNumber) {
    Station station;
    Arguments arguments(1);
    arguments.objects = station.Objects();
    arguments.words = {u"red"};
    for (const Method& method : kMethods)
        for (size_t at = 0; at < method.numbers; ++at) {
            // One number at a time is wrong and the other stays 0, so each has to be checked by
            // itself. There is room for two; a method that takes more needs a longer list here.
            arguments.numbers = {0, 0};
            arguments.numbers[at] = std::nan("");
            for (const ComPtr<IUnknown>& object : arguments.objects)
                EXPECT_TRUE(FAILED(method.call(arguments, object.Get()))) << method.name << " " << at;
        }
}

TEST(Answers, SayThatThereAreNoMoreThreads) {
    Station station;
    const std::pair<const char*, std::function<HRESULT()>> calls[] = {
        {"add", [&] { return station.list->PlaylistAdd(nullptr, u"colorbars-hd"); }},
        {"background", [&] { return station.list->PlaylistBackgroundSet(nullptr, u"colorbars-hd", nullptr, nullptr); }},
        {"change", [&] { return station.items[0]->FileNameSet(u"colorbars-hd"); }},
        {"break",
         [&] { return station.items[0].As<IZBreaks>()->BreaksAdd(8, nullptr, u"colorbars-hd", nullptr, nullptr); }},
    };
    for (const auto& [name, call] : calls) {
        // Even the first thread that the call wants is refused. The limit is lifted before the
        // check, so that it covers nothing but the call.
        threadsLeft = 0;
        const HRESULT result = call();
        threadsLeft = INT_MAX;
        EXPECT_EQ(result, E_OUTOFMEMORY) << name;
    }
}

TEST(Answers, AGrabThatLacksThreadsSaysSo) {
    const std::string film = MakeClip({.frames = 10});
    ComPtr<IZPlaylist> list;
    CoCreateInstance(CLSID_ZPlaylist, nullptr, 0, IID_IZPlaylist, list.PutVoid());
    HRESULT result = E_FAIL;
    for (int threads = 0; result != S_OK; ++threads) {    // what is missing is another one each time
        ComPtr<IZItem> item;
        ComPtr<IZFrame> frame;
        ASSERT_EQ(list->PlaylistAdd(nullptr, BStr(film), nullptr, nullptr, item.Put()), S_OK);
        // threadsLeft counts in this process alone, so the grab's threads have to be made here for
        // the limit to be felt.
        item.As<IZProps>()->PropsSet(u"object::external_process", u"false");
        // Each round lets one more thread through, until the grab has all it needs; each failure
        // on the way has to be E_OUTOFMEMORY.
        threadsLeft = threads;
        result = item.As<IZFile>()->FileFrameGet(0.2, 0, frame.Put());
        threadsLeft = INT_MAX;
        ASSERT_TRUE(result == S_OK || result == E_OUTOFMEMORY) << threads << " threads: " << std::hex << result;
        // The same item has to work as soon as there are threads again, so a failed grab must not
        // spoil it.
        EXPECT_EQ(item.As<IZFile>()->FileFrameGet(0.2, 0, frame.Put()), S_OK) << threads;
    }
    list.As<IZObject>()->ObjectClose();
}

// Ties objects into circles and lets go of them. The inner block has to end first, since its
// ComPtrs keep objects alive too; then the loop waits until DllCanUnloadNow finds none left. An
// object that a circle keeps alive shows as a test that never ends, not as a failed check.
TEST(Answers, NothingKeepsItselfAlive) {
    {
        const ComPtr<IZFFrame> one = MakeFrame(), other = MakeFrame();
        const auto onOne = one.As<IZFSideData>(), onOther = other.As<IZFSideData>();
        EXPECT_EQ(onOne->ZFObjSet(u"itself", one.Get()), E_INVALIDARG);
        // From here on one holds other, so attaching one to other would close a circle and has to
        // be refused.
        EXPECT_EQ(onOne->ZFObjSet(u"other", other.Get()), S_OK);
        EXPECT_EQ(onOther->ZFObjSet(u"one", one.Get()), E_INVALIDARG);
        EXPECT_EQ(onOther->ZFObjSet(nullptr, one.Get()), E_INVALIDARG);    // all that is attached to it

        Station station;
        ComPtr<IZItem> first, second;
        ComPtr<IUnknown> target;
        station.list->PlaylistCommandAdd(u"stop", nullptr, nullptr, nullptr, first.Put());
        station.list->PlaylistCommandAdd(u"stop", nullptr, first.Get(), nullptr, second.Put());
        EXPECT_EQ(first->ItemCommandSet(u"stop", nullptr, first.Get()), S_OK);
        // Commands, unlike attached data, may point at themselves and at each other; the wait at
        // the end shows that this keeps neither alive.
        EXPECT_EQ(first->ItemCommandSet(u"stop", nullptr, second.Get()), S_OK);
        EXPECT_EQ(first->ItemCommandGet(nullptr, nullptr, target.Put()), S_OK);
        EXPECT_EQ(target.As<IZItem>(), second);
        for (IZItem* each : {first.Get(), second.Get()})
            EXPECT_EQ(station.list->PlaylistCommandAdd(u"stop", nullptr, each), S_OK);
    }
    while (DllCanUnloadNow() != S_OK) std::this_thread::yield();
}

TEST(Answers, ListsThatWereStartedAsEachOthersReceiversPlayOn) {
    ComPtr<IZPlaylist> lists[2];
    for (ComPtr<IZPlaylist>& list : lists) {
        CoCreateInstance(CLSID_ZPlaylist, nullptr, 0, IID_IZPlaylist, list.PutVoid());
        for (const char16_t* colour : {u"red", u"blue"}) list->PlaylistAdd(nullptr, colour, u"out=0.2");
    }
    // Each list gets the other as its receiver, the first of them before the other has been
    // started itself.
    for (int i : {0, 1}) EXPECT_EQ(lists[i].As<IZObject>()->ObjectStart(lists[1 - i].Get()), S_OK);
    for (const ComPtr<IZPlaylist>& list : lists) EXPECT_EQ(list.As<IZFile>()->FilePlayStart(), S_OK);
    // Waits until each list has moved on to its second item; one that stands still makes the test
    // hang, not fail.
    for (const ComPtr<IZPlaylist>& list : lists)
        for (int32_t index = 0; index != 1; std::this_thread::yield())
            list->PlaylistPosGet(&index, nullptr, nullptr, nullptr);
    for (const ComPtr<IZPlaylist>& list : lists) list.As<IZObject>()->ObjectClose();
}

TEST(Answers, AListOfCommandsAloneMayRunBackwards) {
    ComPtr<IZPlaylist> list;
    CoCreateInstance(CLSID_ZPlaylist, nullptr, 0, IID_IZPlaylist, list.PutVoid());
    // With a command as its only entry the list has no media to run backwards, yet neither the
    // rate of -1 nor the index of -1 may fail.
    list->PlaylistCommandAdd(u"loop");
    EXPECT_EQ(list.As<IZFile>()->FileRateSet(-1), S_OK);
    EXPECT_TRUE(SUCCEEDED(list->PlaylistGetByIndex(-1, nullptr, nullptr, nullptr)));
}
