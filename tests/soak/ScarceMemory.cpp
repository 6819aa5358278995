// Memory that runs out now and then: a list loses frames and items, but the process stays, and once there is memory
// again the list plays on. Beside it another list loads documents: each comes whole, or leaves the old list whole. The
// servers aren't touched.
#include <dlfcn.h>
#include <nolvaret/nolvaret.h>

#include <cerrno>
#include <string_view>

#include "tests/media/Clips.h"
#include "tests/soak/Soak.h"

namespace {

std::atomic<uint32_t> failsOnceIn{0};    // 0: never
std::atomic<int> failures{0};

// The C library ends the process when it can't have its own few bytes, as for a thread's variables.
bool IsForTheSystem(void* caller) {
    Dl_info module{};
    if (!dladdr(caller, &module) || !module.dli_fname) return true;
    const std::string_view name = module.dli_fname;
    return name.find("/libc.") != name.npos || name.find("/ld-") != name.npos || name.find("/libgcc") != name.npos;
}

bool Fails(void* caller) {
    const uint32_t times = failsOnceIn.load(std::memory_order_relaxed);
    if (times == 0) return false;
    thread_local uint32_t random = static_cast<uint32_t>(reinterpret_cast<uintptr_t>(&random) >> 4);
    random = random * 1664525 + 1013904223;
    if ((random >> 8) % times != 0 || IsForTheSystem(caller)) return false;
    ++failures;
    errno = ENOMEM;
    return true;
}

}    // namespace

// In place of the C library's, for all modules of this program.
extern "C" {
void* __libc_malloc(size_t size);
void* __libc_realloc(void* old, size_t size);
void* __libc_memalign(size_t alignment, size_t size);

void* malloc(size_t size) { return Fails(__builtin_return_address(0)) ? nullptr : __libc_malloc(size); }
void* realloc(void* old, size_t size) {
    return Fails(__builtin_return_address(0)) ? nullptr : __libc_realloc(old, size);
}
int posix_memalign(void** made, size_t alignment, size_t size) {
    *made = Fails(__builtin_return_address(0)) ? nullptr : __libc_memalign(alignment, size);
    return *made ? 0 : ENOMEM;
}
void* aligned_alloc(size_t alignment, size_t size) {
    return Fails(__builtin_return_address(0)) ? nullptr : __libc_memalign(alignment, size);
}
}

using namespace nolvaret;

static std::atomic<int> frames{0};

static HRESULT OnFrame(int64_t, const char16_t*, IUnknown*) {
    ++frames;
    return S_OK;
}

// Gives up after half a minute: a server may take ten seconds to start.
static bool PlaysOn() {
    const int before = frames;
    const auto end = Clock::now() + std::chrono::seconds(30);
    while (frames < before + 50 && Clock::now() < end) std::this_thread::sleep_for(std::chrono::milliseconds(10));
    return frames >= before + 50;
}

static std::string Targets(IZPlaylist* list) {
    std::string all;
    BStr path;
    for (int32_t i = 0; list->PlaylistGetByIndex(i, nullptr, path.Put(), nullptr) == S_OK; ++i)
        all += path.Utf8() + " ";
    return all;
}

// Loads two documents in turn, and gives the number of those that have left a part of one.
static int CountTornLoads(std::chrono::seconds duration, uint32_t onceIn) {
    const std::pair<std::u16string, std::string> documents[] = {
        {u"<l><file path='red'/><file path='green'/><file path='blue'/></l>", "red green blue "},
        {u"<l><file path='white'/><playlist><file path='red'/></playlist><file path='black'/></l>", "white  black "}};
    ComPtr<IZPlaylist> list;
    CoCreateInstance(CLSID_ZPlaylist, nullptr, 0, IID_IZPlaylist, list.PutVoid());
    list.As<IZProps>()->PropsSet(u"object::file.check_at_add", u"false");
    int torn = 0;
    const auto end = Clock::now() + duration;
    for (size_t i = 0; Clock::now() < end; ++i) {
        const auto& [document, targets] = documents[i % 2];
        const std::string before = Targets(list.Get());
        failsOnceIn = onceIn;
        const HRESULT loaded = list.As<IZPersist>()->PersistLoad(nullptr, document.c_str(), nullptr);
        failsOnceIn = 0;
        torn += Targets(list.Get()) != (FAILED(loaded) ? before : targets);
    }
    list.As<IZObject>()->ObjectClose();
    return torn;
}

int main(int count, char** arguments) {
    const int seconds = count > 2 ? std::atoi(arguments[2]) : 20;
    const int onceIn = count > 3 ? std::atoi(arguments[3]) : 1000;
    ComPtr<IZPlaylist> list;
    CoCreateInstance(CLSID_ZPlaylist, nullptr, 0, IID_IZPlaylist, list.PutVoid());
    list.As<IZProps>()->PropsSet(u"object::on_frame.sync", u"true");
    list.As<IZObject>()->ObjectCallbackSetFunc(nullptr, OnFrame, 0);
    Z_VID_PROPS format{};
    format.eVideoFormat = eZVF_HD1080_50i;
    list.As<IZFormat>()->FormatVideoSet(eZFT_Convert, &format);
    for (const std::string& film : {MakeClip({}), MakeClip({.name = "other.ts", .video = "-c:v mpeg2video"})})
        list->PlaylistAdd(nullptr, BStr(film), u"out=2");
    list->PlaylistAdd(nullptr, u"colorbars-hd", u"duration=1");
    list.As<IZFile>()->FilePlayStart();

    const int torn = CountTornLoads(std::chrono::seconds(seconds), static_cast<uint32_t>(onceIn));
    const bool playsOn = PlaysOn();
    std::printf("%d failures, %d frames, %s, %d torn loads\n", failures.load(), frames.load(),
                playsOn ? "plays on" : "SILENT", torn);
    std::fflush(stdout);
    if (!playsOn && std::getenv("SOAK_STAY")) pause();
    list.As<IZObject>()->ObjectClose();
    return playsOn && torn == 0 ? 0 : 1;
}
