// Several channels side by side in one picture: monitors OUT.ppm ITEM ITEM...
#include <nolvaret/nolvaret.h>

#include <cstdio>
#include <cstdlib>
#include <fstream>
#include <semaphore>
#include <string>
#include <vector>

using namespace nolvaret;

static void Check(HRESULT hr, const char* what) {
    if (SUCCEEDED(hr)) return;
    std::fprintf(stderr, "%s: error 0x%08X\n", what, static_cast<unsigned>(hr));
    std::exit(1);
}

static Z_VID_PROPS Picture(int width, int height) {
    Z_VID_PROPS format{};
    format.eVideoFormat = eZVF_Custom;
    format.fccType = eZFCC_RGB32;
    format.nWidth = width;
    format.nHeight = -height;    // RGB from the top down
    format.dblRate = 25;
    format.nAspectX = 16;
    format.nAspectY = 9;
    return format;
}

// Prepares a channel with a single item but doesn't start it, so that main can put the plugin in
// place first.
static ComPtr<IZPlaylist> Play(const char* item, const Z_VID_PROPS& format) {
    ComPtr<IZPlaylist> list;
    Check(CoCreateInstance(CLSID_ZPlaylist, nullptr, 0, IID_IZPlaylist, list.PutVoid()), "the engine");
    Check(list.As<IZFormat>()->FormatVideoSet(eZFT_Convert, &format), "the format");
    Check(list->PlaylistAdd(nullptr, BStr(item)), item);
    return list;
}

// Draws the newest picture of each channel. One that has none keeps its last one.
class Monitors : public Plugin {
public:
    Monitors() : Plugin(Frames) {}

    // Call it only before the output channel starts: OnMediaReceive walks through the same vector
    // without a lock.
    void Add(const ComPtr<IZPlaylist>& channel) { channels_.push_back({channel.As<IZSource>()}); }

    HRESULT OnMediaReceive(int64_t, IUnknown*, IUnknown* frame, IUnknown**) override {
        Z_AV_PROPS small{};
        // The size of one tile. The channels deliver 640 by 360, so each new picture is scaled
        // down once and can then be drawn repeatedly.
        small.vidProps = Picture(320, 180);
        double x = 0;
        for (Channel& channel : channels_) {
            ComPtr<IZFrame> newest;
            // Only S_OK counts as a new picture. After any other result the one converted earlier
            // stays and is drawn again.
            if (channel.source->SourceFrameGetEx(&channel.reader, 0, newest.Put(), eFGT_FlushBuffers) == S_OK)
                newest.As<IZFFrame>()->ZFConvert(channel.picture.Put(), &small);
            if (channel.picture)
                QueryFor<IZFFrame>(frame)->ZFOverlay(channel.picture.Get(), nullptr, x, 0, 1, nullptr, nullptr);
            // Also for a channel without a picture, so that each keeps its own column: the third
            // begins at 640.
            x += 320;
        }
        bool isWhole = true;
        for (const Channel& channel : channels_) isWhole &= bool(channel.picture);
        // The count passes 2 just once, so there is one release; a binary semaphore mustn't be
        // raised above 1.
        if (isWhole && ++wholeFrames_ == 2) whole_.release();    // now the first of them has gone out
        return S_OK;
    }

    // For main's thread. Returns only after every channel has had a picture, however long that
    // takes.
    void WaitUntilWhole() { whole_.acquire(); }

private:
    struct Channel {
        ComPtr<IZSource> source;
        int64_t reader = 0;
        // Empty until the channel's first picture has been converted.
        ComPtr<IZFFrame> picture{};
    };
    std::vector<Channel> channels_;
    int wholeFrames_ = 0;
    std::binary_semaphore whole_{0};
};

// Expects 32-bit pixels, top row first and without gaps between rows, as Picture() sets them up
// for the output channel.
static void WritePicture(IZFrame* frame, int width, int height, const char* path) {
    int32_t size = 0;
    uint8_t* pixel = nullptr;
    Check(frame->FrameVideoGetBytes(&size, &pixel), "a picture");
    std::ofstream file(path, std::ios::binary);
    file << "P6 " << width << ' ' << height << " 255\n";
    // Memory holds blue, green, red and a fourth byte, which is dropped; PPM wants red first.
    for (int i = 0; i < width * height; ++i, pixel += 4) file.put(pixel[2]).put(pixel[1]).put(pixel[0]);
}

int main(int argc, char** argv) {
    if (argc < 3) return std::fputs("monitors OUT.ppm ITEM...\n", stderr), 1;
    // Items begin at argv[2], behind the output's path. Three of them make a picture 960 wide.
    const int count = argc - 2, width = 320 * count;
    auto monitors = MakeObject<Monitors>();
    std::vector<ComPtr<IZPlaylist>> lists;
    for (int i = 0; i < count; ++i) {
        lists.push_back(Play(argv[i + 2], Picture(640, 360)));
        monitors->Add(lists.back());
    }
    // The canvas that the plugin draws on. It goes in last, so lists.back() means the output from
    // here on, and the loop below starts it after the channels it shows.
    lists.push_back(Play("black", Picture(width, 180)));
    Check(lists.back().As<IZPlugins>()->PluginsAdd(monitors.Get()), "the monitors");
    for (const auto& list : lists) Check(list.As<IZFile>()->FilePlayStart(), "start");

    monitors->WaitUntilWhole();
    ComPtr<IZFrame> frame;
    // Only after the wait, or some tiles could still be black.
    Check(lists.back().As<IZObject>()->ObjectFrameGet(frame.Put()), "a frame");
    WritePicture(frame.Get(), width, 180, argv[1]);
    for (const auto& list : lists) Check(list.As<IZObject>()->ObjectClose(), "close");
}
