// The shortest useful client: plays its arguments over and over until you press Enter.
#include <nolvaret/nolvaret.h>

#include <cstdio>

using namespace nolvaret;

int main(int argc, char** argv) {
    ComPtr<IZPlaylist> playlist;
    if (CoCreateInstance(CLSID_ZPlaylist, nullptr, 0, IID_IZPlaylist, playlist.PutVoid()) != S_OK) return 1;
    playlist.As<IZProps>()->PropsSet(u"object::on_frame.sync", u"true");    // frames with picture and sound
    playlist.As<IZObject>()->ObjectCallbackSetFunc(
        [](int64_t, const char16_t*, const char16_t* event, const char16_t*, IUnknown*) {
            std::puts(ToUtf8(event).c_str());
            return S_OK;
        },
        [](int64_t, const char16_t*, IUnknown* frame) {
            uint8_t* pixels = nullptr;
            return QueryFor<IZFrame>(frame)->FrameVideoGetBytes(nullptr, &pixels);    // show them
        });
    for (int i = 1; i < argc; ++i) playlist->PlaylistAdd(nullptr, BStr(argv[i]));
    playlist.As<IZFile>()->FilePlayStart();
    std::getchar();
}
