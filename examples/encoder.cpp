// Records what a channel sends, with a logo: encoder OUT.mkv LOGO.png ITEM...
#include <fcntl.h>
#include <nolvaret/nolvaret.h>
#include <sys/wait.h>
#include <unistd.h>

#include <csignal>
#include <cstdio>
#include <cstdlib>
#include <deque>
#include <semaphore>
#include <string>

using namespace nolvaret;

static void Check(HRESULT hr, const char* what) {
    if (SUCCEEDED(hr)) return;
    std::fprintf(stderr, "%s: error 0x%08X\n", what, static_cast<unsigned>(hr));
    std::exit(1);
}

class Logo : public Plugin {
public:
    explicit Logo(const char* path) : Plugin(Frames) {
        ComPtr<IZFFactory> factory;
        Check(CoCreateInstance(CLSID_ZFFactory, nullptr, 0, IID_IZFFactory, factory.PutVoid()), "the factory");
        Check(factory->ZFFrameCreateFromFile(BStr(path), picture_.Put(), nullptr), path);
    }
    HRESULT OnMediaReceive(int64_t, IUnknown*, IUnknown* frame, IUnknown**) override {
        QueryFor<IZFFrame>(frame)->ZFOverlay(picture_.Get(), nullptr, 40, 30, 0.8, nullptr, nullptr);
        return S_OK;    // also for a frame without a picture, on which nothing can be drawn
    }

private:
    ComPtr<IZFFrame> picture_;
};

// An ffmpeg process that reads the picture from one pipe and the sound from another.
class Encoder {
public:
    explicit Encoder(const std::string& path) {
        int picture[2], sound[2];
        if (pipe2(picture, O_CLOEXEC) != 0 || pipe2(sound, O_CLOEXEC) != 0) std::exit(1);
        fcntl(sound[1], F_SETPIPE_SZ, 1 << 20);    // seconds: ffmpeg reads one of the two at a time
        const std::string pictures = "pipe:" + std::to_string(picture[0]), sounds = "pipe:" + std::to_string(sound[0]);
        process_ = fork();
        if (process_ == 0) {
            for (int end : {picture[0], sound[0]}) fcntl(end, F_SETFD, 0);    // these two stay open in ffmpeg
            execlp("ffmpeg", "ffmpeg", "-v", "error", "-y", "-probesize", "32", "-f", "s16le", "-ar", "48000", "-ac",
                   "2", "-i", sounds.c_str(), "-probesize", "32", "-f", "rawvideo", "-pix_fmt", "uyvy422", "-s",
                   "1920x1080", "-r", "25", "-i", pictures.c_str(), path.c_str(), nullptr);
            _exit(127);
        }
        close(picture[0]);
        close(sound[0]);
        picture_ = picture[1];
        sound_ = sound[1];
    }
    ~Encoder() {
        close(sound_);
        while (!waiting_.empty()) WritePicture();
        close(picture_);
        waitpid(process_, nullptr, 0);
        std::printf("frames=%d\n", frames_);
    }

    // The output's clock is the number of frames that have come, whatever their own times say.
    void Take(IZFrame* frame) {
        int32_t size = 0;
        uint8_t* bytes = nullptr;
        frame->FrameAudioGetBytes(&size, &bytes);
        Write(sound_, bytes, size);
        ++frames_;
        waiting_.emplace_back(frame);
        if (waiting_.size() > kPicturesBehind) WritePicture();
    }

private:
    // ffmpeg wants 0.1 s of sound before it takes the first picture, and nobody sends it while we wait for that.
    static constexpr size_t kPicturesBehind = 5;

    void WritePicture() {
        int32_t size = 0;
        uint8_t* bytes = nullptr;
        waiting_.front()->FrameVideoGetBytes(&size, &bytes);
        Write(picture_, bytes, size);
        waiting_.pop_front();
    }
    static void Write(int pipe, const uint8_t* bytes, int32_t size) {
        for (ssize_t written; size > 0 && (written = write(pipe, bytes, size)) > 0; size -= written) bytes += written;
    }

    pid_t process_;
    int picture_, sound_, frames_ = 0;
    std::deque<ComPtr<IZFrame>> waiting_;    // their pictures aren't written yet
};

static std::binary_semaphore ended{0};

static HRESULT OnEvent(int64_t, const char16_t*, const char16_t* event, const char16_t*, IUnknown*) {
    if (ToUtf8(event) == "EOL") ended.release();
    return S_OK;
}

static HRESULT OnFrame(int64_t encoder, const char16_t*, IUnknown* frame) {
    reinterpret_cast<Encoder*>(encoder)->Take(QueryFor<IZFrame>(frame).Get());
    return S_OK;
}

int main(int argc, char** argv) {
    if (argc < 4) return std::fputs("encoder OUT.mkv LOGO.png ITEM...\n", stderr), 1;
    ComPtr<IZPlaylist> list;
    Check(CoCreateInstance(CLSID_ZPlaylist, nullptr, 0, IID_IZPlaylist, list.PutVoid()), "the engine");
    Check(list.As<IZPlugins>()->PluginsAdd(MakeObject<Logo>(argv[2]).Get()), "the logo");

    Z_VID_PROPS video{};
    video.eVideoFormat = eZVF_HD1080_25p;
    video.fccType = eZFCC_UYVY;
    const Z_AUD_PROPS audio{2, 48000, 16, 0};
    Check(list.As<IZFormat>()->FormatVideoSet(eZFT_Convert, &video), "the picture's format");
    Check(list.As<IZFormat>()->FormatAudioSet(eZFT_Convert, &audio), "the sound's format");
    Check(list.As<IZAudio>()->AudioChannelsPerTrackSet(2), "mono on both sides");
    for (const auto& [name, value] :
         {std::pair(u"loop", u"false"), {u"object::background", u""}, {u"object::on_frame.sync", u"true"}})
        Check(list.As<IZProps>()->PropsSet(name, value), "an option");

    std::signal(SIGPIPE, SIG_IGN);    // should ffmpeg end, the channel goes on
    Encoder encoder(argv[1]);
    Check(list.As<IZObject>()->ObjectCallbackSetFunc(OnEvent, OnFrame, reinterpret_cast<int64_t>(&encoder)),
          "callbacks");
    for (int i = 3; i < argc; ++i) Check(list->PlaylistAdd(nullptr, BStr(argv[i])), argv[i]);
    Check(list.As<IZFile>()->FilePlayStart(), "start");
    ended.acquire();
    Check(list.As<IZObject>()->ObjectClose(), "close");    // no frame comes any more
}
