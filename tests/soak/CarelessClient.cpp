// Clients that call any method with anything: nothing, the wrong object, the object itself, infinities, 300 KB of text,
// on several threads and in every state. No call may crash or hang, and afterwards a new list plays.
#include <unistd.h>

#include <cmath>
#include <filesystem>

#include "tests/client/AnyCall.h"
#include "tests/media/Clips.h"
#include "tests/soak/Soak.h"

using namespace nolvaret;

namespace {

// Calls methods picked at random, with random arguments, on two playing lists from several
// threads. Each round copies the film anew, lets the threads make 300 calls each, closes both
// lists and then demands a frame from a new one. Objects that calls give back become targets and
// arguments of later calls. The exit code is 1 as soon as a new list doesn't play.
constexpr int kThreads = 3;

Watch watch;

ComPtr<IZPlaylist> MakeList() {
    ComPtr<IZPlaylist> list;
    CoCreateInstance(CLSID_ZPlaylist, nullptr, 0, IID_IZPlaylist, list.PutVoid());
    return list;
}

// Half of it is sensible, so that the rest is reached.
void Offer(Arguments& arguments, const std::string& film) {
    const std::u16string path = ToUtf16(film);
    arguments.omits = true;
    // Small indexes come twice, so that many calls hit an item that exists; the rest are negative,
    // too large or at the ends of the range.
    arguments.indexes = {0, 0, 1, 1, 2, 3, -1, -2, 40, INT32_MAX, INT32_MIN};
    arguments.numbers = {0, 0.2, 1, -1, 0.5, 1e-9, -0.0, 1e300, HUGE_VAL, -HUGE_VAL, std::nan("")};
    arguments.words = {u"",
                       path,
                       path,
                       u"red",
                       u"colorbars-pal",
                       u"playlist",
                       u"out=0.4",
                       u"loop",
                       u"false",
                       u"true",
                       u"object",
                       u"stat",
                       u"skip",
                       u"pause",
                       u"start",
                       u"seek",
                       u"current",
                       u"::",
                       u"a::b::c",
                       u"<a",
                       u"<l><file path='red'/></l>",
                       u"0.1",
                       u"'",
                       u"object::background",
                       u"rate_control",
                       std::u16string(300'000, u'x')};
}

// Objects come and go, as a client meets them.
void Keep(Arguments& arguments) {
    for (const ComPtr<IUnknown>& given : arguments.Given()) {
        if (!given) continue;
        // The first two objects, the lists of the round, are never replaced. Once there are 20, a
        // new one takes a place from 2 to 17, since & 15 turns even a negative index into 0 to 15.
        if (arguments.objects.size() < 20)
            arguments.objects.push_back(given);
        else
            arguments.objects[2 + size_t(arguments.Any(arguments.indexes) & 15)] = given;
    }
}

}    // namespace

int main(int argc, char** argv) {
    uint64_t seed = argc > 1 ? std::strtoull(argv[1], nullptr, 10) : std::random_device()();
    const auto end = Clock::now() + std::chrono::seconds(argc > 2 ? std::atoi(argv[2]) : 60);
    // What is saved goes here, also over the film.
    const std::filesystem::path folder =
        std::filesystem::temp_directory_path() / ("careless" + std::to_string(getpid()));
    std::filesystem::create_directories(folder);
    std::filesystem::current_path(folder);
    const std::string made = MakeClip({.frames = 50}), film = folder / "film";
    for (; Clock::now() < end; ++seed) {
        // Printed and flushed before the round, so that the seed is known even if the process dies
        // in it.
        std::printf("seed %llu\n", static_cast<unsigned long long>(seed));
        std::fflush(stdout);
        // A call may have saved over the film in the round before.
        std::filesystem::copy_file(made, film, std::filesystem::copy_options::overwrite_existing);
        const ComPtr<IZPlaylist> list = MakeList(), other = MakeList();
        list->PlaylistAdd(nullptr, BStr(film));
        list->PlaylistAdd(nullptr, u"red", u"out=0.5");
        list.As<IZFile>()->FilePlayStart();
        std::vector<std::thread> clients;
        for (uint64_t i = 0; i < kThreads; ++i)
            clients.emplace_back([&, i] {
                // Every thread of every round gets its own seed: 7 gives 21 to 23, and 8 goes on
                // with 24.
                Arguments arguments(seed * kThreads + i);
                Offer(arguments, film);
                arguments.objects = {list, other};
                for (int calls = 0; calls < 300; ++calls) {
                    const Method& method = arguments.Any(kMethods);
                    // Only the order changes, so that other values come to stand in the first two
                    // places.
                    for (size_t at : {0, 1}) std::swap(arguments.numbers[at], arguments.Any(arguments.numbers));
                    const ComPtr<IUnknown> object = arguments.Any(arguments.objects);
                    Watch::Scope call(watch, method.name);
                    // Only a call that succeeded has objects worth keeping.
                    if (method.call(arguments, object.Get()) >= 0) Keep(arguments);
                }
            });
        for (std::thread& client : clients) client.join();
        for (const ComPtr<IZPlaylist>& closed : {list, other}) closed.As<IZObject>()->ObjectClose();
        const ComPtr<IZPlaylist> fresh = MakeList();
        ComPtr<IZFrame> frame;
        // Plays the clip as it was made, not the copy that calls may have spoiled.
        fresh->PlaylistAdd(nullptr, BStr(made));
        fresh.As<IZFile>()->FilePlayStart();
        if (fresh.As<IZObject>()->ObjectFrameGet(frame.Put(), u"max_wait=10000") != S_OK)
            return std::puts("a new list doesn't play"), 1;
        fresh.As<IZObject>()->ObjectClose();
    }
    // Leaves the folder before it is removed.
    std::filesystem::current_path("/");
    std::filesystem::remove_all(folder);
    return 0;
}
