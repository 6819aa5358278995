// How fast a film is read, decoded and converted: bench_decoder FILM...
// The same work by the ffmpeg tool, run before each, is the measure.
#include <nolvaret/BStr.h>
#include <nolvaret/Ids.h>

#include <chrono>
#include <condition_variable>
#include <cstdio>
#include <cstdlib>
#include <mutex>
#include <string>

#include "family/decoder/ZDecoderReader.h"
#include "family/frames/FrameFactory.h"
#include "platform/com/ClassTable.h"

namespace nolvaret {
namespace {

class Receiver final : public ComObject<Receiver, IZReceiver_I> {
public:
    using Exposes = Interfaces<IZReceiver_I>;

    HRESULT ReceiverPutFrame_I(const char16_t*, IUnknown*, IZFFrame_I*) override { return ++frames, S_OK; }
    HRESULT ReceiverPutEOS_I(const char16_t* channel, IUnknown*, uint32_t) override {
        std::lock_guard hold(lock_);
        ended_ = ended_ || channel;
        changed_.notify_all();
        return S_OK;
    }
    HRESULT ReceiverPutFlush_I(const char16_t*, IUnknown*, uint32_t) override { return S_OK; }
    void WaitForEnd() {
        std::unique_lock hold(lock_);
        changed_.wait(hold, [&] { return ended_; });
    }

    int frames = 0;

private:
    std::mutex lock_;
    std::condition_variable changed_;
    bool ended_ = false;
};

template <class Work>
double Seconds(Work&& work) {
    const auto start = std::chrono::steady_clock::now();
    work();
    return std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
}

int Play(const std::string& film) {
    auto packer = CreateClass<IZPacker_I>(CLSID_ZDecoderReader);
    auto receiver = MakeObject<Receiver>();
    packer.As<IZFile>()->FileNameSet(BStr(film), nullptr);
    if (FAILED(packer->PackerOpen_I(receiver.Get()))) return 0;
    packer.As<IZFile>()->FilePlayStart();
    receiver->WaitForEnd();
    packer->PackerClose_I();
    return receiver->frames;
}

}    // namespace
}    // namespace nolvaret

int main(int count, char** films) {
    using namespace nolvaret;
    RegisterClasses({{CLSID_ZFFactory, CreateFrameFactory}, {CLSID_ZDecoderReader, CreateObject<ZDecoderReader>}});
    for (int i = 1; i < count; ++i) {
        const std::string film = films[i];
        const std::string command = "ffmpeg -v error -nostdin -i '" + film +
                                    "' -s 1920x1080 -pix_fmt uyvy422 -c:v rawvideo -ar 48000 -c:a pcm_s16le -f null -";
        int frames = 0;
        const double theirs = Seconds([&] {
            if (std::system(command.c_str()) != 0) std::puts("ffmpeg failed");
        });
        const double ours = Seconds([&] { frames = Play(film); });
        std::printf("%s: %d frames, %.0f per second, %.2f times the speed of ffmpeg\n", film.c_str(), frames,
                    frames / ours, theirs / ours);
    }
}
