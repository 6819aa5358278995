// The smallest useful client: plays what it is given.
#include <nolvaret/nolvaret.h>

#include <cstdio>

using namespace nolvaret;

int main() {
    ComPtr<IZPlaylist> playlist;
    HRESULT hr = CoCreateInstance(CLSID_ZPlaylist, nullptr, 0, IID_IZPlaylist, playlist.PutVoid());
    std::printf("ZPlaylist: 0x%08X\n", static_cast<unsigned>(hr));
    return FAILED(hr);
}
