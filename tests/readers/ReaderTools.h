// What the tests of readers play with: a receiver that keeps what it got, and picture files.
#pragma once
#include <gtest/gtest.h>
#include <nolvaret/BStr.h>
#include <nolvaret/Ids.h>
#include <unistd.h>

#include <algorithm>
#include <condition_variable>
#include <cstring>
#include <filesystem>
#include <fstream>
#include <functional>
#include <memory>
#include <mutex>
#include <vector>

#include "foundation/RefTime.h"
#include "tests/exchange/ExchangeTools.h"

namespace nolvaret {

// The audio and video pointers are those FrameAllGet_I gave for this frame and are not freed here.
// Keep `frame` as long as they are used.
struct Taken {
    ComPtr<IZFFrame_I> frame;
    Z_TIME time{};
    Z_AV_PROPS props{};
    int32_t audioSize = 0;
    uint8_t *audio = nullptr, *video = nullptr;

    double Start() const { return ToSeconds(time.rtStartTime); }
    // Another bit of the mask set beside eZFF_Break makes it no plain break.
    bool IsBreak() const { return (time.eFFlags & 0x31) == eZFF_Break; }
    bool IsLast() const { return time.eFFlags & eZFF_Last; }
    int Samples() const {
        // Bytes divided by the size of one sample over all channels: 7680 bytes of 2 channels with
        // 16 bits are 7680 / 4 = 1920. Bit depths may be negative, hence abs, and without audio
        // the divisor is 1 instead of 0.
        return audioSize / std::max(1, props.audProps.nChannels * std::abs(props.audProps.nBitsPerSample) / 8);
    }
    uint32_t Pixel(int x, int y) const {    // of a top-down picture with 4 bytes a pixel
        uint32_t pixel;
        // Rows follow each other without padding. Copying the bytes needs no alignment of the
        // buffer.
        std::memcpy(&pixel, video + (size_t(y) * size_t(props.vidProps.nWidth) + size_t(x)) * 4, 4);
        return pixel;
    }
};

// Frames come in on the reader's thread while a test waits on its own. One lock guards all that
// they share except onEnd, and each change a wait looks for wakes the waiting threads.
class FrameReceiver final : public ComObject<FrameReceiver, IZReceiver_I> {
public:
    using Exposes = Interfaces<IZReceiver_I>;

    HRESULT ReceiverPutFrame_I(const char16_t*, IUnknown* sender, IZFFrame_I* frame) override {
        Taken taken;
        taken.frame = frame;
        int32_t videoSize = 0;
        frame->FrameAllGet_I(&taken.time, &taken.props, &taken.audioSize, &taken.audio, &videoSize, &taken.video);
        std::unique_lock hold(lock_);
        // The copied pointer keeps the function alive if OnFrame replaces it during the call. The
        // lock is let go because the function may block or call the reader, which may flush this
        // receiver in turn.
        const std::shared_ptr<Answer> answerer = answer_;
        hold.unlock();
        const HRESULT answer = *answerer ? (*answerer)(taken, sender) : S_OK;
        hold.lock();
        // S_FALSE is a success too and keeps the frame; a frame with a failing answer is dropped.
        if (SUCCEEDED(answer)) frames_.push_back(std::move(taken));
        changed_.notify_all();
        return answer;
    }
    HRESULT ReceiverPutEOS_I(const char16_t* channel, IUnknown*, uint32_t) override {
        if (channel && onEnd) onEnd();
        std::lock_guard hold(lock_);
        if (channel) ++ends_;    // without one it is only disconnected
        changed_.notify_all();
        return S_OK;
    }
    HRESULT ReceiverPutFlush_I(const char16_t*, IUnknown*, uint32_t flags) override {
        std::lock_guard hold(lock_);
        // Flags other than 0 begin a flush, 0 ends it.
        flushing_ = flags != 0;
        changed_.notify_all();
        return S_OK;
    }

    std::function<void()> onEnd;    // set before it is connected

    // What answers each frame, with no lock held. None: S_OK.
    using Answer = std::function<HRESULT(const Taken& taken, IUnknown* sender)>;
    void OnFrame(Answer answer) {
        std::lock_guard hold(lock_);
        answer_ = std::make_shared<Answer>(std::move(answer));
    }

    // Returns a copy of all frames since the last Forget, which may be more than `count`.
    std::vector<Taken> WaitFor(size_t count) {
        std::unique_lock hold(lock_);
        changed_.wait(hold, [&] { return frames_.size() >= count; });
        return frames_;
    }
    std::vector<Taken> WaitForLast() {
        std::unique_lock hold(lock_);
        // Looks at the newest frame only, so a last frame that another has already followed is
        // missed.
        changed_.wait(hold, [&] { return !frames_.empty() && frames_.back().IsLast(); });
        return frames_;
    }
    void WaitForEnd(int ends = 1) {
        std::unique_lock hold(lock_);
        changed_.wait(hold, [&] { return ends_ >= ends; });
    }
    // As a receiver does that can't take a frame now: returns while a flush lasts.
    HRESULT BlockUntilFlush() {
        std::unique_lock hold(lock_);
        changed_.wait(hold, [&] { return flushing_; });
        return E_ABORT;
    }
    void Forget() {
        std::lock_guard hold(lock_);
        // Only the frames go; the count of ends and the answer function stay.
        frames_.clear();
    }

private:
    std::mutex lock_;
    std::condition_variable changed_;
    std::shared_ptr<Answer> answer_ = std::make_shared<Answer>();
    std::vector<Taken> frames_;
    bool flushing_ = false;
    int ends_ = 0;
};

// The path depends on the process alone, so two of these alive at once share a folder, and the
// first to go removes the files of both.
class TestFolder {
public:
    TestFolder() { std::filesystem::create_directories(path_); }
    ~TestFolder() { std::filesystem::remove_all(path_); }

    std::string Write(const std::string& name, const std::string& content) const {
        std::ofstream(path_ / name, std::ios::binary) << content;
        return path_ / name;
    }
    // 24 bits a pixel, which `colour` gives as 0xRRGGBB.
    std::string WritePicture(const std::string& name, int width, int height,
                             const std::function<uint32_t(int x, int y)>& colour) const {
        // An uncompressed TGA: 18 bytes of header, then the pixels. Sizes are stored low byte
        // first: 1920 = 0x780 is written as 0x80, 0x07.
        std::string file(18, 0);
        file[2] = 2;
        file[12] = char(width), file[13] = char(width >> 8), file[14] = char(height), file[15] = char(height >> 8);
        file[16] = 24;
        file[17] = 0x20;    // rows from the top
        // Each pixel goes out as blue, green, red, and `colour` is called once for each of these
        // bytes, so it must give the same answer every time.
        for (int y = 0; y < height; ++y)
            for (int x = 0; x < width; ++x)
                for (int shift : {0, 8, 16}) file += char(colour(x, y) >> shift);
        return Write(name, file);
    }

private:
    const std::filesystem::path path_ =
        std::filesystem::temp_directory_path() / ("readers." + std::to_string(getpid()));
};

}    // namespace nolvaret
