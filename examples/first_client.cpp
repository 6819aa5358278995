// The shortest useful client: plays its arguments once.
#include <nolvaret/nolvaret.h>

#include <cstdio>
#include <cstdlib>
#include <semaphore>

using namespace nolvaret;

// Carries the end of the list from the callback to main; a release that comes before the acquire
// isn't lost.
static std::counting_semaphore<> ended{0};

// Ends the program at the first failure. Success codes other than S_OK pass.
static void Check(HRESULT hr, const char* what) {
    if (SUCCEEDED(hr)) return;
    std::fprintf(stderr, "%s: error 0x%08X\n", what, static_cast<unsigned>(hr));
    std::exit(1);
}

static HRESULT OnEvent(int64_t, const char16_t*, const char16_t* event, const char16_t* param, IUnknown*) {
    std::printf("%s %s\n", ToUtf8(event).c_str(), ToUtf8(param).c_str());
    if (ToUtf8(event) == "EOL") ended.release();
    return S_OK;
}

static HRESULT OnFrame(int64_t, const char16_t*, IUnknown* frame) {
    uint8_t* pixels = nullptr;
    return QueryFor<IZFrame>(frame)->FrameVideoGetBytes(nullptr, &pixels);    // show them
}

int main(int argc, char** argv) {
    ComPtr<IZPlaylist> list;
    Check(CoCreateInstance(CLSID_ZPlaylist, nullptr, 0, IID_IZPlaylist, list.PutVoid()), "the engine");
    // Main waits for the end of the list, so the list mustn't begin again.
    Check(list.As<IZProps>()->PropsSet(u"loop", u"false"), "loop");
    Check(list.As<IZProps>()->PropsSet(u"object::on_frame.sync", u"true"), "frames with picture and sound");
    // Set before the start, or an early EOL could go unseen and main would wait for good.
    Check(list.As<IZObject>()->ObjectCallbackSetFunc(OnEvent, OnFrame), "callbacks");
    // Without arguments the list would be empty, so a short test picture takes their place.
    if (argc < 2) Check(list->PlaylistAdd(nullptr, u"colorbars-hd", u"duration=1"), "bars");
    for (int i = 1; i < argc; ++i) Check(list->PlaylistAdd(nullptr, BStr(argv[i])), argv[i]);
    Check(list.As<IZFile>()->FilePlayStart(), "start");
    ended.acquire();
    Check(list.As<IZObject>()->ObjectClose(), "close");
}
